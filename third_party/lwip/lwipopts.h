// The options of the TCP/IP stack: IPv4, UDP, TCP and PPP over serial lines, driven by one task.
#pragma once

// No threads of its own. The network task runs the stack; every task may take and free buffers.
#define NO_SYS 1
#define LWIP_NETCONN 0
#define LWIP_SOCKET 0
#define SYS_LIGHTWEIGHT_PROT 1
#define LWIP_ALLOW_MEM_FREE_FROM_OTHER_CONTEXT 1
#define LWIP_TIMERS_CUSTOM 1

// Memory comes from malloc, so that the address checks see every buffer.
#define MEM_LIBC_MALLOC 1
#define MEMP_MEM_MALLOC 1
#define MEM_ALIGNMENT 8

// PPP moves each option that it rejects to the front, where it may overlap its former place.
#define MEMCPY(to, from, length) memmove(to, from, length)

// How much of it is in use, and nothing else, is counted.
#define LWIP_STATS 1
#define MEM_STATS 1
#define MEMP_STATS 0
#define SYS_STATS 0
#define LINK_STATS 0
#define IP_STATS 0
#define IPFRAG_STATS 0
#define ICMP_STATS 0
#define UDP_STATS 0
#define TCP_STATS 0

#define LWIP_ARP 0  // no interface has link addresses
#define LWIP_ETHERNET 0
#define LWIP_IPV6 0
#define LWIP_RAW 0
#define LWIP_DHCP 0
#define LWIP_DNS 0
#define LWIP_NETIF_STATUS_CALLBACK 0
#define LWIP_MULTICAST_TX_OPTIONS 0

// Packets that are not for the radio itself are its own affair: address translation and forwarding
// stand before the stack's input.
#define IP_FORWARD 0
#define LWIP_HOOK_IP4_INPUT(packet, input) lwip_InputHook(packet, input)
#define LWIP_HOOK_IP4_ROUTE_SRC(source, destination) lwip_RouteHook(source, destination)

// 1,500 bytes over an interface that takes 200 at a time come in 9 pieces.
#define IP_REASSEMBLY 1
#define IP_FRAG 1
#define IP_REASS_MAX_PBUFS 64

#define LWIP_UDPLITE 1
#define LWIP_TCP 1
#define TCP_MSS 1460
#define TCP_WND (8 * TCP_MSS)
#define TCP_SND_BUF (8 * TCP_MSS)
#define TCP_SND_QUEUELEN 64
#define MEMP_NUM_TCP_SEG 64
#define TCP_LISTEN_BACKLOG 1

// Translated connections have the ports from 49152 on; the radio's own stay below.
#define TCP_LOCAL_PORT_RANGE_START 4096
#define TCP_LOCAL_PORT_RANGE_END 32767
#define TCP_ENSURE_LOCAL_PORT_RANGE(port) ((u16_t)((port) % 28672u + 4096u))
#define UDP_LOCAL_PORT_RANGE_START TCP_LOCAL_PORT_RANGE_START
#define UDP_LOCAL_PORT_RANGE_END TCP_LOCAL_PORT_RANGE_END
#define UDP_ENSURE_LOCAL_PORT_RANGE(port) TCP_ENSURE_LOCAL_PORT_RANGE(port)

#define PPP_SUPPORT 1
#define PPPOS_SUPPORT 1
#define MEMP_NUM_PPP_PCB 2
