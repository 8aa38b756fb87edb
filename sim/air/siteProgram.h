// A site as a program: what stands behind `./radio site`.
#pragma once
#include <string>
#include <vector>

// Comes back only when it can't start, with the program's exit status.
int siteProgram_Run(const std::vector<std::string>& arguments);
