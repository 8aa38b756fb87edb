// The IP interfaces of the radio, and the packets that go through them.
#pragma once
#include <cstdint>

struct pbuf;

void sock_IfInitTable();

// Packets, in any task.
pbuf* sock_AllocBuffer(uint16_t length);  // null: no memory left for it
uint16_t sock_CopyToBuffer(pbuf* buffer, const void* source, uint16_t count);
uint8_t* sock_BufferToHeap(const pbuf* buffer, uint16_t* length);  // a copy from osHeap_
void sock_FreeBuffer(pbuf* buffer);
