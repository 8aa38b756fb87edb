#include "data/atModem.h"

#include <gtest/gtest.h>

#include "sim/simLine.h"

TEST(AtModem, AnswersWhatComputersSayBeforePpp) {
    const struct {
        std::string said;
        uint16_t rate;
        std::string answer;
    } rows[] = {
        {"ATZ\r", 4800, "OK\r"},
        {"atz\r", 4800, ""},
        {"noise ATZ\r", 4800, "OK\r"},
        {"ATZ\r\n", 4800, "OK\rOK\r"},
        {"AT&D2\r", 4800, "CONNECT 4800\r"},
        {"ATDT*99#\rATZ\r", 4800, "CONNECT 4800\r"},
        {"ATDT*99#\r", 0, "CONNECT\r"},
        {"AT" + std::string(41, 'x') + "\r", 4800, ""},
        {"XXCLIENT", 4800, "CLIENTSERVER"},
        {"CLIENTS CLIENT", 4800, "CLIENTSERVERCLIENTSERVER"},
        {"CLIEN CLIEN", 4800, ""},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.said);
        SimLine line;
        AtModem* modem = atModem_Create(&line, row.rate);
        ClientHandshake* handshake = clientHandshake_Create(&line);
        for (const char& letter : row.said) {  // however they are cut up
            const auto* byte = reinterpret_cast<const uint8_t*>(&letter);
            atModem_Input(modem, byte, 1);
            clientHandshake_Input(handshake, byte, 1);
        }
        atModem_Destroy(&modem);
        clientHandshake_Destroy(&handshake);
        EXPECT_EQ(line.written, row.answer);
    }
}

TEST(AtModem, IsOnlyConnectedWhenItsAnswerHasGoneOut) {
    SimLine line;
    line.room = 5;
    AtModem* modem = atModem_Create(&line, 4800);
    atModem_Input(modem, reinterpret_cast<const uint8_t*>("ATD\r"), 4);
    EXPECT_EQ(line.written, "OK\r");
    atModem_Destroy(&modem);
}
