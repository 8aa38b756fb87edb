#include "cp/channel/presentChannel.h"

#include "settings/channels.h"
#include "storage/config/dbGet.h"

namespace {

constinit struct {
    bool (*channelOfJob)(ChannelEntry* channel);
    ChannelEntry (*channelOfScan)();
    ChannelEntry chosenChannel = ENTRY_NONE;
} self{};

}  // namespace

ChannelEntry radioSvc_QueryProviderValue16() {
    ChannelEntry channel;
    if (self.channelOfJob && self.channelOfJob(&channel)) return channel;
    return self.channelOfScan ? self.channelOfScan() : self.chosenChannel;
}
void radioSvc_SetDefaultValue16(ChannelEntry channel) { self.chosenChannel = channel; }
void radioSvc_SetQueryHook(bool (*query)(ChannelEntry* channel)) { self.channelOfJob = query; }
void radioSvc_SetGetterHook(ChannelEntry (*getter)()) { self.channelOfScan = getter; }
void radioSvc_ClearGetterHook() { self.channelOfScan = nullptr; }
void radioSvc_InitProviderHooks() {
    self.channelOfJob = nullptr;
    self.channelOfScan = nullptr;
}

ChannelEntry radioSvc_EntryOf(RadioChannel channel) {
    ChannelEntry present;
    const bool leadsThere = dbGet_IsChannel(radioSvc_QueryProviderValue16(), &present) &&
                            dbGet_ChannelOfEntry(present) == channel;
    return leadsThere ? present : dbGet_EntryOfChannel(channel);
}

bool cp_ReadSourceValue(ChannelEntry channel, ChannelEntry* reportChannel) {
    const RadioChannel source = dbGet_ChannelOfEntry(channel);
    switch (static_cast<ParamChannelReportTo>(paramDb_ReadField(channel_reportTo, source))) {
        case CHANNEL_REPORT_TO_NOWHERE:
            break;
        case CHANNEL_REPORT_TO_THIS_CHANNEL:
            *reportChannel = channel;
            return true;
        case CHANNEL_REPORT_TO_REPORT_CHANNEL:
            *reportChannel = dbGet_EntryOfChannel(
                RadioChannel(paramDb_ReadField(channel_reportChannel, source)));
            return true;
    }
    return false;
}
