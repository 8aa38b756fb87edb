// Reports of the radio's position and state to a dispatcher on a trunked system (posRpt_): what
// they hold, their queue, and the positions that other radios report. In the task PERS.
#pragma once
#include "trunking/calls/callRecord.h"
#include "trunking/dialling/trunkDirectory.h"

bool posRpt_IsPositionAvailable();
bool posRpt_GetPosition(PositionFix* position);  // false: there is no receiver
RadioSnapshot posRpt_BuildSnapshot();

// For whoever has the radio. False: the signalling has no way to send it.
enum ReportForm : uint32_t {  // of MPT1327
    REPORT_FORM_SHORT,
    REPORT_FORM_ALARM,
    REPORT_FORM_LONG,
    REPORT_FORM_NETWORK,  // only the snapshot
    REPORT_FORM_HISTORY,
};
bool posRpt_SendAsShortData(const ReportBlock* block, ReportForm form, TrunkAddress to,
                            uint16_t callFlags);
bool posRpt_SendAsReport(const ReportBlock& block, uint32_t reportKind, TrunkAddress to,
                         uint16_t callFlags, uint32_t bearer);

void posRpt_StartQueue();
TrunkOutcome posRpt_Enqueue(const TrunkCallRecord& record);  // of a dialled position report

// Where reports go that name nobody.
void posRpt_PostAddress(const TrunkTarget& target);
TrunkTarget posRpt_GetAddress();

// Any task.
void posRpt_PostReceived(TrunkAddress sender, const PositionBlock& position);
