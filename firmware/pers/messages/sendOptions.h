// The ways to dial that a conventional channel offers (persMsgOpt_), and what the radio makes of
// short messages without a type. In the task PERS.
#pragma once
#include "pers/interface/dialMessages.h"
#include "storage/config/channelNumbers.h"

void persMsgOpt_Publish(uint16_t profile);
void persMsgOpt_PublishForChannel(ChannelEntry channel, uint32_t option);
void persMsgOpt_OnListRequest(const DialServiceQuery& query);
void persMsgOpt_OnSendRequest(const DialRequest& request);

enum SdmDataMode : uint32_t {
    SDM_ONLY_MESSAGES,
    SDM_ONLY_POSITIONS,
    SDM_BOTH_TYPED,
    SDM_POSITIONS_TYPED,
    SDM_MESSAGES_TYPED,
};
void persMsgOpt_LoadDataMode();
SdmDataMode persMsgOpt_DataMode();
bool persMsgOpt_TakesTypedPositions();
bool persMsgOpt_UntypedMayBePosition();
bool persMsgOpt_UntypedIsMessage();
