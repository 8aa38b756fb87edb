// NAT: what hosts behind the radio look like from an interface with address translation: packets
// leave with the radio's address and a port of its own choice, and answers find the way back.
// Belongs to the network task.
#pragma once
#include <cstdint>

#include "lwip/netif.h"

// Strict: an answer must also come from the port that was asked.
err_t ipnat_add_interface(netif* outside, bool strict);
void ipnat_remove_interface(netif* outside);  // and all its entries
bool ipnat_has_interface(const netif* outside);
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

// Both rewrite a packet that has to be translated, and say so. It must be whole.
bool ipnat_input_trans(pbuf* packet, netif* input);
bool ipnat_output_trans(pbuf* packet, netif* output);

// The radio's own word on a packet that output couldn't take, on its way to whoever sent that.
// Frees it.
void ipnat_return_error(pbuf* error, netif* output);

void ipnat_age_entries();  // once a second

// Packets for others go on to the interface that leads to them; off: they are dropped.
void ipnat_set_forwarding(bool on);
bool ipnat_forwarding();
