#include "api/resources/apiLaunchers.h"
#include "pers/lists/listSvc.h"
#include "pers/lists/tableLists.h"

ListProvider launcherList_Open() { return listProv_CreateNoTexts(); }
void api_LauncherChoice(const ListAction& action) {
    listSvc_SendOperationResult(action.key, 0, LIST_FAILED);
}
