// Keeps the IP bearer of trunked DMR up or down as registration wishes, with one request under way
// at a time. In the CP task.
#pragma once

void dmrBearer_Register();  // nothing if it is
void dmrBearer_SetWanted(bool wanted);
void dmrBearer_Release();
