// This member's end of the way to its hub, in real time: what others send counts when it arrives.
#pragma once

// Once. When the hub is gone, the members of this air start a new one.
void airLink_Follow(int hub, const char* air);
