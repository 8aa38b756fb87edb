// The example bearer of tools/bearer beside a radio, with no network in between, and with bad
// manners on request.
#pragma once
#include <random>

#include "sim/testing/simClient.h"
#include "tools/bearer/exampleBearer.h"

struct SimBearer : ExampleBearer {
    explicit SimBearer(const std::string& id = "example", uint16_t port = 50'000);
    ~SimBearer();

    // These give the radio's answer.
    std::string join();  // as after a start of the application: nobody observes it
    std::string choose(bool lasting = true);
    std::string withdraw();

    void typeAnything();    // a line, by chance
    void partnerLiftsUp();  // after `partnerAnswers` was 180: he rings
    // From now on a dial that is printed so does, since others are in such a call already.
    void leadIntoOthersCall(const std::string& dialled);

    bool hearsRadio();                         // its user talks
    void writeDiary(const std::string& what);  // for DIARY=1, behind its lines since the last time

    std::string printed(
        uint32_t afterMs = 1500);  // its lines since the last time: "talk, talk over"
    // Lets the radio run until such a line has come, and gives the time that it took; 0: it hasn't.
    uint32_t await(const std::string& line, uint32_t mostMs = 5000);

    std::map<std::string, int> codes;  // "presence": what it answers there, and does nothing
    // Instead of the example's answer, unless it gives the code 0.
    std::function<ExampleAnswer(ExampleMethod, const std::string& path, const std::string& payload)>
        servesItself = [](auto...) { return ExampleAnswer{}; };
    bool isSilent = false;
    uint32_t delayMs = 0;
    // So many of a hundred datagrams are lost, late, doubled, or spoiled somewhere.
    uint32_t faultPercent = 0;
    // So many in either direction are lost, doubled, or overtaken within 0.3 s.
    uint32_t lossPercent = 0;
    std::mt19937 random;

    SimClient client;  // towards the radio's own resources
    SimClient server;
    std::map<std::string, CoapToken> observers;
    std::map<uint16_t, Datagram> answers;  // a repeated request gets the same one
    std::vector<std::string> lines;
    uint16_t lastMessageId = 0;
};
