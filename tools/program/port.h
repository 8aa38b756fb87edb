// The radio's programming port at this end of the cable: messages in their binary form, and what
// the radio answers.
#pragma once
#include <cstdint>
#include <functional>
#include <string>
#include <vector>

struct Port {
    int terminal = -1;
    std::string received;  // and not taken yet
    std::string key;       // 16 bytes, for a radio that is locked; empty: none
    bool isGone = false;   // the radio has ended
};

enum PortMessage : uint8_t {
    PORT_BEGIN = 0x80,
    PORT_INSTALL = 0x81,
    PORT_EMPTY = 0x83,
    PORT_READ = 0x85,
    PORT_SET_RANGE = 0x88,
    PORT_WRITE = 0x89,
    PORT_WRITE_RANGE = 0x8B,
    PORT_SELECT = 0x91,
    PORT_CHECKSUM = 0x94,
    PORT_UNLOCK = 0x98,
    PORT_COPY_OTHERS = 0xA4,
};

// Two tables describe the others.
constexpr uint8_t PORT_TABLE_OF_TABLES = 1, PORT_TABLE_OF_FIELDS = 2;

std::string port_Line(PortMessage message, const std::string& parameters = {});  // as it is sent
// The parameters of the messages that write these values, each behind the prefix.
std::vector<std::string> port_Frames(const std::string& prefix, const std::string& values);

enum PortCode : uint8_t {  // of the radio, but for the last three
    PORT_DONE = 0,
    PORT_DISTURBED = 9,  // and all before it: the line was, or the radio has restarted
    PORT_WRONG_SCHEMA = 21,
    PORT_REFUSED = 25,
    PORT_WRONG_IDENTITY = 33,
    PORT_DISABLED = 34,
    PORT_LOCKED = 253,
    PORT_DAMAGED = 254,
    PORT_SILENT = 255,
};
std::string port_Reason(PortCode code);  // why something went wrong, as a sentence without its end

struct PortAnswer {
    PortCode code;
    std::string data;
};

// Opens the terminal for this program alone, and restarts the radio into programming mode when
// another of its functions has the port. The result is a complaint, empty when all went well.
std::string port_Connect(Port& port, const std::string& path);
// The radio starts with what it has got. Where the port is for commands then, this waits until the
// radio hears them.
void port_Leave(Port& port, bool isForCommands);

PortAnswer port_Ask(Port& port, PortMessage message, const std::string& parameters = {});

// The values of a table, as one stream of bytes. Progress hears of each part.
using PortProgress = std::function<void(size_t bytes)>;
PortAnswer port_Read(Port& port, uint8_t table, const PortProgress& progress);
PortCode port_Write(Port& port, uint8_t table, const std::string& values,
                    const PortProgress& progress);
