// The radio as a router: which packets go on to another interface, and what hosts behind the radio
// look like from an interface with address translation. Belongs to the network task.
#pragma once
#include <cstdint>

#include "lwip/netif.h"

// Strict: an answer must also come from the port that was asked.
err_t ipnat_add_interface(netif* outside, bool strict);
void ipnat_remove_interface(netif* outside);  // and all its entries
void sock_IfEnableNat(uint16_t index);

enum ForwardProtocols : uint32_t { FORWARD_UDP, FORWARD_TCP, FORWARD_BOTH };
struct PortForwardRule {
    ForwardProtocols protocols;
    uint16_t outsidePort;
    uint16_t insidePort;
    uint32_t insideAddress;
};
void nat_SetStaticEntry(uint16_t index, const PortForwardRule& rule);
err_t nat_AddStaticEntry(netif* outside, uint16_t outsidePort, bool tcp, uint16_t insidePort,
                         uint32_t insideAddress);

// Both rewrite the packet where it has to be translated, and say so. It lies in one piece.
bool ipnat_input_trans(pbuf* packet, netif* input);
bool ipnat_output_trans(pbuf* packet, netif* output);

void ipnat_set_forwarding(bool on);
bool ipnat_forwarding();

void ipnat_AgeEntries();  // once a second

// Takes what isn't for the radio itself, or not worth its stack's attention. True: the packet is
// dealt with, and gone.
bool ipnat_TakeInput(pbuf* packet, netif* input);
