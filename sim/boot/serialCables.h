// The cables between the board's serial ports and their terminals on this machine. A terminal that
// uses XON and XOFF (stty ixon) holds back what it sends as soon as the radio asks.
#pragma once

void serialCables_Plug();
