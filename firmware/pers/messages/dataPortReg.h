// PERS's side of the data-link ports: their users know each by its record of table dataLink, and
// hear here what becomes of it. In the task PERS.
#pragma once
#include <span>

#include "cp/task/cpEvents.h"
#include "cp/task/cpMessages.h"

using DataPortCallback = void (*)(uint16_t record, LinkPortStatus status);
using DataPortReader = void (*)(std::span<const uint8_t> data);
// False: ten are open. Without a reader, what the port receives becomes a notice.
[[nodiscard]] bool dataPortReg_Open(uint16_t record, DataPortCallback callback,
                                    DataPortReader reader = nullptr);
void dataPortReg_Write(uint16_t record, std::span<const uint8_t> data);
void dataPortReg_Close(uint16_t record);
void dataPortReg_Escape(LinkControl control, bool on);  // for the one that was opened last

// Who gets the channel for a port, and answers with dataPortReg_Attach.
struct DataPortListener {
    void (*wantsChannel)();
    void (*leavesChannel)();
};
void dataPortReg_SetListener(const DataPortListener& listener);
void dataPortReg_Attach(bool hasChannel);

void dataPortReg_OnReply(const LinkPortReport& reply);
void dataPortReg_ForwardData(const LinkPortData& data);
