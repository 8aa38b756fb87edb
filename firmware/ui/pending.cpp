#include "ui/engine/mmi.h"

void mmi_PostUiStart() {}
