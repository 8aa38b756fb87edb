// The key that the factory wrote beside the radio's identity: 16 bytes, at the start of the killed
// state's partition.
#pragma once

// Hands it to the credentials. In the DATABASE task's start.
void flashId_LoadKeyBlock();
