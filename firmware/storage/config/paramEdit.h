// Opens, checks and edits the four parameter databases.
#pragma once

void paramDb_Init(bool holdBack);
