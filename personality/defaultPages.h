// For a program that forks many radios: reads what pages_Default() gives for the first so many of
// them, and keeps it for itself and the processes to come.
#pragma once

void defaultPages_Keep(unsigned radios);
