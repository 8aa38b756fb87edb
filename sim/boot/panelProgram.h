// Starts tools/panel, which lies beside this program: as the server of the radio's page, or as
// ./radio panel.
#pragma once
#include <cstdint>
#include <string>
#include <vector>

// The server lives as long as this process, and shows the radios of the air too (null: none). On
// 127.0.0.1; port 0: the usual one, or the next that is free. Gives the port, or 0 and says why.
[[nodiscard]] uint16_t panelProgram_Serve(const char* state, const char* air, uint16_t port);
// Where another radio of the air has this number in the fleet; empty: none has.
std::string panelProgram_FindTwin(unsigned unit);
void panelProgram_Revive();  // after the end of a child: a server that was killed begins anew
void panelProgram_Leave();   // the pages of the air no longer show this radio

// Comes back only when that program can't be started.
int panelProgram_Send(const std::string& state, const std::vector<std::string>& words);
