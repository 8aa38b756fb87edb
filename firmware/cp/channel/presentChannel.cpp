#include "cp/channel/presentChannel.h"

#include "settings/channels.h"
#include "storage/config/paramDb.h"

namespace {

constinit struct {
    bool (*channelOfJob)(uint16_t* channel);
    uint16_t (*channelOfScan)();
    uint16_t chosenChannel = PROVIDER_VALUE_NONE;
} self{};

}  // namespace

uint16_t radioSvc_QueryProviderValue16() {
    uint16_t channel;
    if (self.channelOfJob && self.channelOfJob(&channel)) return channel;
    return self.channelOfScan ? self.channelOfScan() : self.chosenChannel;
}
void radioSvc_SetDefaultValue16(uint16_t channel) { self.chosenChannel = channel; }
void radioSvc_SetQueryHook(bool (*query)(uint16_t* channel)) { self.channelOfJob = query; }
void radioSvc_SetGetterHook(uint16_t (*getter)()) { self.channelOfScan = getter; }
void radioSvc_ClearGetterHook() { self.channelOfScan = nullptr; }
void radioSvc_InitProviderHooks() {
    self.channelOfJob = nullptr;
    self.channelOfScan = nullptr;
}

bool cp_ReadSourceValue(uint16_t channel, uint16_t* reportChannel) {
    switch (static_cast<ParamChannelReportTo>(paramDb_ReadField(channel_reportTo, channel))) {
        case CHANNEL_REPORT_TO_NOWHERE:
            break;
        case CHANNEL_REPORT_TO_THIS_CHANNEL:
            *reportChannel = radioSvc_QueryProviderValue16();
            return true;
        case CHANNEL_REPORT_TO_REPORT_CHANNEL:
            *reportChannel =
                static_cast<uint16_t>(paramDb_ReadField(channel_reportChannel, channel));
            return true;
    }
    return false;
}
