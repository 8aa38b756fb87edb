// Over-the-air programming works in short steps, each a message to FS_CLIENT. These post one, at
// once or by a timer.
#pragma once
#include "platform/osMsg.h"
#include "platform/osTimer.h"

template <auto Step, class... Arguments>
void otap_Post(Arguments... arguments) {
    osMsg_Call<Step>(TASK_ID_FS_CLIENT, arguments...);
}

template <auto Step>
SoftTimer* otap_NewTimer() {
    return osTimer_CreateFunction([] { otap_Post<Step>(); });
}

// For a step that is about one file.
template <auto Step>
SoftTimer* otap_NewTimer(uint32_t sufi) {
    const auto post = [](const uintptr_t* file) { otap_Post<Step>(static_cast<uint32_t>(*file)); };
    return osTimer_CreateCallbackArg(post, sufi);
}
