// An application that calls and writes through the device API, and says in words what it reads.
#pragma once
#include "sim/sim.h"
#include "sim/testing/simClient.h"

struct SimBearer;

struct SimApplication : SimClient {
    using SimClient::SimClient;

    // These give the answer's code, with the text of a refusal or the place of what was made.
    std::string dial(const char* target, uint32_t priority = 0, bool emergency = false);
    std::string sendText(const char* to, const std::string& text, const char* encoding = "");
    std::string sendStatus(const char* to, uint32_t status);

    // "delivered 'Hello' dmr-unit:2001 > dmr-unit:2002", "received 5 dmr-unit:2001 > ...". The path
    // may be the answer that has named it.
    std::string text(const std::string& path);
    std::string status(const std::string& path);
    std::string latestText();  // empty: none has come
    std::string latestStatus();

    // Of the current session, or of the last one once it is over: "180 in dmr-unit:2001 >
    // dmr-unit:2002", and "remote dmr-unit:2001" or "own"; empty: there is none, or nobody talks.
    std::string session();
    std::string talker();
    std::string answer();
    std::string hangUp();

    std::string talkState();  // "silent", "waiting", "talking" or "ended"

    // Sends requests to every resource, most of them spoiled somewhere, 500 in a second. A bearer
    // meanwhile has calls and messages for the radio, and every second of its datagrams goes wrong.
    void pester(uint32_t seed, uint32_t requests, SimBearer* bearer = nullptr);

    std::string sessionPath;
};
