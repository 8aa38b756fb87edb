// Serves the front panel's page to a browser of this machine, and to no other web page in it.
#pragma once
#include <string>

// On a socket that listens at 127.0.0.1, until SIGTERM. Gives the exit code.
int server_Run(int listener, const std::string& ownDirectory, const std::string& fellows);
