#include "pers/channel/scanListRequests.h"

#include <utility>

#include "cp/scan/scanList.h"
#include "pers/channel/channelNotices.h"
#include "pers/channel/scanControl.h"
#include "platform/osTimer.h"
#include "settings/scanning.h"
#include "storage/config/dbGet.h"

namespace {

constexpr uint32_t GUARD_MS = 100;  // after the last change

constinit struct {
    bool pending;  // its guard runs
    bool waits;    // for the CP task, which writes the list to the flash
    ScanMembersRequest request;
    uint32_t result;
    SoftTimer* guard;
} self{};

bool isEditable(uint16_t list) {
    return list < paramDb_RecordCount(table_scanList) &&
           paramDb_ReadField(scanList_editable, list) != 0;
}

void answerEdit(const ScanMembersRequest& request, uint32_t result) {
    pers_NoticeScanState(pers_RequesterOf(request), request.list, result, request.operation);
}

// A running scan begins anew with the changed list.
void onEditGuard() {
    if (self.waits || !std::exchange(self.pending, false)) return;
    osTimer_Delete(&self.guard);
    const ScanMembersRequest& request = self.request;
    if (persScan_IsActive() && persScan_ActiveList() == request.list &&
        scanEdit_HasChanged(self.result)) {
        persScan_RequestStart(pers_RequesterOf(request), request.list, nullptr, true, nullptr,
                              persScan_TalkChannel());
    }
}
void postEditGuard() { osMsg_Call<onEditGuard>(TASK_ID_PERS); }

void onEdited(uint32_t result) {
    self.waits = false;
    self.result = result;
    answerEdit(self.request, result);
    if (!self.guard) self.guard = osTimer_CreateFunction(postEditGuard);
    osTimer_Start(self.guard, GUARD_MS);
}

}  // namespace

void recQuery_Start(const ScanMembersRequest& request) {
    if (!isEditable(request.list)) return answerEdit(request, SCAN_EDIT_NOT_ALLOWED);
    const bool isForOther = self.pending && request.list != self.request.list;
    if (self.waits || isForOther) return answerEdit(request, SCAN_EDIT_BUSY);
    self.pending = self.waits = true;
    self.request = request;
    convScanList_PostEdit({
        .list = request.list,
        .channel = request.channel,
        .operation = request.operation,
        .done = [](uint32_t result) { osMsg_Call<onEdited>(TASK_ID_PERS, result); },
    });
}

void recQuery_AnswerRecordInfo(const ScanListQuery& query) {
    const uint16_t list = query.list;
    ScanListInfo info{.list = list, .value = query.value};
    if (isEditable(list)) {
        const uint32_t mode = paramDb_ReadField(scanList_mode, list);
        const uint16_t members = dbGet_MemberCount(list);
        info.editable = true;
        info.ownMembers = mode != SCAN_LIST_MODE_WITH_CHANNEL_LIST;
        info.hasRoom = members < paramDb_ReadField(scanList_regionSize, list);
        info.canSpareOne = members > convScanList_FewestMembers(list);
        info.choosesPriority1 =
            paramDb_ReadField(scanList_priority1, list) == SCAN_LIST_PRIORITY1_OTHER_FIXED;
        info.choosesPriority2 =
            paramDb_ReadField(scanList_priority2, list) == SCAN_LIST_PRIORITY2_OTHER_FIXED;
        info.choosesTalkChannel =
            paramDb_ReadField(scanList_talkOn, list) == SCAN_LIST_TALK_ON_TALK_CHANNEL;
    }
    pers_PostFor(pers_RequesterOf(query), info);
}
