#include "service/progport/credentials.h"
#include "service/progport/keyBlock.h"

void cred_Init() {}
void flashId_LoadKeyBlock() {}
