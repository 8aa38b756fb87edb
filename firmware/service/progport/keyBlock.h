// The key that the factory wrote beside the radio's identity.
#pragma once

void flashId_LoadKeyBlock();
