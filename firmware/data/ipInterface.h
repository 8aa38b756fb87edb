// IP interfaces that other modules drive, and the packets that go through all of them. What an
// interface can't deliver is answered to its sender. Belongs to the network task; what any task may
// call says so.
#pragma once
#include <cstdint>

#include "lwip/netif.h"
#include "platform/BaseLibrary/bufChain.h"

constexpr uint16_t SOCK_INTERFACES = 2;

void sock_IfInitTable();  // once, after sock_Init

// Gives the interface's number. transmit copies the packet that it is given; once the next one may
// come, its owner says so by sock_IfTransmitDone.
using InterfaceTransmit = void (*)(pbuf* packet);
uint16_t sock_IfAdd(InterfaceTransmit transmit, netif_input_fn input, netif_output_fn output,
                    netif_linkoutput_fn linkOutput = nullptr);
uint16_t sock_IfAddIp(InterfaceTransmit transmit);
void sock_IfRemove(uint16_t index);

// All four are needed before the interface goes up.
void sock_IfSetIpAddress(uint16_t index, uint32_t address);
void sock_IfSetNetmask(uint16_t index, uint32_t mask);
void sock_IfSetGateway(uint16_t index, uint32_t gateway);
void sock_IfSetMtu(uint16_t index, uint16_t mtu);

void sock_IfSetDefault(uint16_t index);  // the way to all that no other interface leads to
void sock_IfSetQueue(uint16_t index, uint16_t limit, uint32_t lifeSeconds);
void sock_IfUp(uint16_t index);
void sock_IfDown(uint16_t index);
bool sock_IfIsUp(uint16_t index);

void sock_IfInput(uint16_t index, pbuf* packet);  // the packet is the stack's from now on
enum RejectReason : uint32_t {
    REJECT_NETWORK_UNREACHABLE,
    REJECT_HOST_UNREACHABLE,
    REJECT_TOO_MANY,
    REJECT_TOO_OLD,
};
void sock_IfReject(uint16_t index, pbuf* packet, RejectReason reason);  // frees the packet
void sock_IfTransmitDone(uint16_t index);                               // any task

netif* sock_IfNetif(uint16_t index);

// --- Packets, in any task. One may lie in several pieces.

[[nodiscard]] pbuf* sock_AllocBuffer(uint16_t length);  // null: no memory left for it
void sock_FreeBuffer(pbuf* buffer);
uint16_t sock_BufferLength(const pbuf* buffer);

// Both give how many bytes they have copied.
uint16_t sock_CopyToBuffer(pbuf* buffer, const void* source, uint16_t count);
uint16_t sock_ReadBuffer(const pbuf* buffer, void* destination, uint16_t count);

pbuf* sock_BufferCopy(const pbuf* buffer);                         // in one piece
uint8_t* sock_BufferToHeap(const pbuf* buffer, uint16_t* length);  // a copy from osHeap_
void sock_BufferConcat(pbuf* head, pbuf* tail);
// Reads on where the last call ended, and frees what it has read to its end.
void sock_BufferConsume(pbuf** chain, void* destination, uint16_t count, uint16_t* offset);

// Those with "Free" free what they have copied from.
BufChainElement* sock_BufferToChain(const pbuf* buffer);
pbuf* sock_BufferFromChain(const BufChainElement* chain);
pbuf* sock_BufferFromChainFree(BufChainElement* chain);
