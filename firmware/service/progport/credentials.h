// The keys that open the programming port.
#pragma once

void cred_Init();
