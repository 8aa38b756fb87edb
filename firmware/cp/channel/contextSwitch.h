// The radio works in one context at a time: a channel, a trunked or DMR one, or none. This takes it
// from one to the next (ctxSw_), step by step. In the CP task.
#pragma once
#include "cp/channel/ctxKind.h"

struct ChannelHandlerSet {               // from the context's owner; an empty operation is skipped
    bool (*waitsForOthers)(bool stays);  // false: may follow at once, before waiting messages
    ContextRecord* (*create)();
    void (*prepare)(ContextRecord* record);
    void (*entered)(ContextRecord* record);
    bool (*release)(ContextRecord* record, void (*released)());  // false: released comes later
    void (*destroy)(ContextRecord* record);
};

enum ContextRequest : uint32_t {
    CONTEXT_ENTER,
    CONTEXT_LEAVE,  // no context afterwards
    CONTEXT_PROBE,  // tuned to and forgotten, the present one stays
};
enum ContextAnswer : uint32_t {
    CONTEXT_SWITCHES,
    CONTEXT_CHANGES_ALREADY,
    CONTEXT_TRANSMITS,
    CONTEXT_HAS_NONE,  // to leave or to stay in
};

void ctxSw_Init();
[[nodiscard]] ContextAnswer ctxSw_RequestSwitch(ContextRequest request,
                                                const ChannelHandlerSet& handlers);
bool ctxSw_IsSwitchIdle();  // no context, and none comes
bool ctxSw_IsActive();
bool ctxSw_IsChanging();
