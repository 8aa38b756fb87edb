// The parameters of the console's commands, as the command table writes them:
//     -                                    none
//     n                                    a number, as 12, -12 or 0x1F
//     [0..3]                               a number from 0 to 3
//     f                                    0 or 1
//     {RT}                                 a keyword of the list RT
//     2xn                                  two numbers; the same before [ ], f and { }
//     bytes 2..128                         so many bytes, as 01FF20
//     text c4 1..340                       so many characters of a class, see TextClass
//     num 0..1 + words 0..32               a number, then 16-bit words, as 01FF0220
//     num 1..9, num 1..9, text 0..120      two numbers and a word
//     line                                 whatever follows, split at blanks
// Commands that take several forms have them separated by |, and the first that fits counts.
#pragma once
#include "platform/BaseLibrary/sidata.h"

[[nodiscard]] bool cmdText_ParseParameters(const char* grammar, const char* line,
                                           SidataContainer* parameters);
