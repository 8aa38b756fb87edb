// Text strings of a Bluetooth accessory (accKey_) that stand for keys or for PTT.
#pragma once
#include <cstdint>

struct ByteFifo;

struct HeadsetLinkOps {
    bool (*isUp)();
    void (*connect)();
};
void accKey_SetHeadsetLink(const HeadsetLinkOps* ops);  // without it, the link counts as up

void accKey_LoadTable(uint64_t deviceAddress);
uint32_t accKey_OnReceive(uint64_t deviceAddress, ByteFifo* fifo);
void accKey_OnLinkClosed(uint64_t deviceAddress);
bool accKey_IsMatched();  // a string was recognised since the table was loaded
void accKey_UpdateMode();
void accKey_PostTalkRequest(bool pressed);
