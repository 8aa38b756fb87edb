// Somebody at the first serial port of a radio that was started for him: a technician at the test
// console, or a tool at the programming port.
#pragma once
#include <string>
#include <utility>

#include "platform/BaseLibrary/checksum.h"
#include "sim/sim.h"
#include "storage/config/paramField.h"

struct SimPrompted : SimTerminal {
    SimPrompted(char bootLetter, const char* itsPrompt) : SimTerminal(0), prompt(itsPrompt) {
        sim_StartRadio(bootLetter);
        greeting = answer();
    }

    std::string answer() {  // all up to the prompt; he waits 10 s for it
        for (int i = 0; i < 1000 && !written.ends_with(prompt); i++) sim_RunFor(10);
        return std::exchange(written, {});
    }
    std::string ask(const std::string& line) {
        type(line + '\r');
        return answer();
    }

    std::string prompt;
    std::string greeting;
};

struct Technician : SimPrompted {
    Technician() : SimPrompted('%', "\r-") {}
};

struct VoiceTool : SimPrompted {
    VoiceTool() : SimPrompted('#', ">") {}

    // The bytes and their check byte.
    static std::string hex(std::string bytes) {
        bytes += static_cast<char>(baseLib_Checksum8(bytes.size(), bytes.data()));
        std::string digits;
        for (const uint8_t byte : bytes) {
            for (const int digit : {byte >> 4, byte & 15}) digits += "0123456789ABCDEF"[digit];
        }
        return digits;
    }
    // Values of a record of the database that is open, in the port's form.
    std::string write(ParamField first, ParamField last, uint16_t record,
                      const std::string& values) {
        char range[20];
        snprintf(range, sizeof range, "x%02X%04X%04X%02X%02X", first >> 8 & 0xFF, record, record,
                 first & 0xFF, last & 0xFF);
        const std::string got = ask(range);
        if (got != prompt) return got;
        return ask("ws" + hex(std::string{0, static_cast<char>(values.size())} + values));
    }
    // In numbered parts, as messages have them in both directions.
    static std::string part(uint8_t slot, const std::string& data, size_t number, size_t size) {
        const std::string bytes = data.substr(number * size, size);
        return hex(std::string{0, static_cast<char>(slot), static_cast<char>(number),
                               static_cast<char>(bytes.size())} +
                   bytes);
    }

    // Up to 25 KB. Gives the first answer that is more than the prompt.
    std::string send(uint8_t slot, const std::string& data) {
        constexpr size_t SIZE = 200;
        for (size_t number = 0; number * SIZE < data.size(); number++) {
            const std::string got = ask("vaw" + part(slot, data, number, SIZE));
            if (got != prompt) return got;
        }
        return prompt;
    }
    bool holds(uint8_t slot, const std::string& data) {
        constexpr size_t SIZE = 255;
        std::string expected;
        for (size_t number = 0; number * SIZE < data.size(); number++) {
            expected += part(slot, data, number, SIZE) + '\r';
        }
        return ask("var000" + std::to_string(slot)) == expected + prompt;
    }
};
