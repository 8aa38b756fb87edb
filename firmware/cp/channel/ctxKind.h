// Kinds of context: what it takes to work conventionally, in DMR, and so on. Each has an owner, who
// registers its operations; one kind may stand on another one. In the CP task.
#pragma once
#include "cp/channel/channelParams.h"

enum ContextReport : uint32_t {
    CONTEXT_STARTED,
    CONTEXT_STOPPED,
};

// What all kinds hear of.
enum ContextSource : uint32_t { SOURCE_TX_BLOCKED, SOURCE_RX_LOCK, SOURCE_TX_LOCK };

// A scan leaves the channel to look at others; later it is there again, or on another one.
enum LookNotice : uint32_t { LOOK_BEGINS, LOOK_STAYED, LOOK_MOVED };

struct ContextKindEntry {  // an empty operation is skipped
    ContextKind parent;
    void (*start)(const ContextRecord* record);  // reports CONTEXT_STARTED, now or later
    void (*stop)();                              // reports CONTEXT_STOPPED
    void (*enter)();
    void (*end)();
    void (*abort)();  // ends all transmissions
    bool (*isBusy)();
    void (*notify)(LookNotice notice);
    void (*state)(bool isCurrent, ContextSource source, bool troubled);
};
void ctxKind_Register(ContextKind contextKind, const ContextKindEntry& entry);
bool ctxKind_IsRegistered(ContextKind contextKind);
ContextKind ctxKind_CurrentIndex();
void ctxKind_OnEvent(ContextKind contextKind, ContextReport report);

// For contextSwitch. False: there is no such kind.
[[nodiscard]] bool ctxKind_Start(ContextKind contextKind, const ContextRecord* record,
                                 void (*started)());
[[nodiscard]] bool ctxKind_Stop(void (*stopped)());
[[nodiscard]] bool ctxKind_Enter(ContextKind contextKind);
[[nodiscard]] bool ctxKind_End();

bool ctxKind_IsBusy();  // nobody may switch: the radio transmits
void ctxKind_Notify(LookNotice notice);
void ctxKind_AbortAll();

void ctxKind_RegisterMonitors();
void ctxKind_OnTxBlock(uint32_t block);  // a TxBlock
