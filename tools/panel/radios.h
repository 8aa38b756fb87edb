// The radios that a page shows: the one that has started the server, and the others of its air.
#pragma once
#include <string>

// Fellows: the folder in which each radio of the air has a link to its state directory, named by
// its process. Empty: the radio is alone.
void radios_Open(const std::string& ownDirectory, const std::string& fellows);

std::string radios_Json();

struct HttpAnswer {
    unsigned status;
    std::string body;
    const char* type = "text/plain; charset=utf-8";
};
HttpAnswer radios_Do(const std::string& id, const std::string& command);

// Lets go of the keys that no page holds any more, or of all.
void radios_LetGo(bool all);
