// For tests of the lists and directories: a whole radio, and a client of its lists that also sees
// the requests which PERS sends itself.
#pragma once
#include <cstring>
#include <optional>
#include <string>

#include "pers/interface/listMessages.h"
#include "sim/sim.h"
#include "sim/testing/simRings.h"

// Channels of the default personality.
constexpr uint16_t SIM_CHANNEL_ANALOG = 1;
constexpr uint16_t SIM_CHANNEL_SELECTIVE = 5;
constexpr uint16_t SIM_CHANNEL_DMR = 6;

struct SimLists {
    SimLists();  // starts the radio as it was left
    explicit SimLists(const Personality& radio);

    template <class M>
    void post(M message) {
        pers_PostListRequest(client, message);
    }
    // Forgets what was seen before, and waits until all is done.
    template <class M>
    void ask(M message) {
        forget();
        post(message);
        sim_RunFor(50);
    }

    uint8_t open(ListOpenRequest request);  // LIST_NO_SLOT: refused
    // The rows, a marked one with an asterisk, behind the move if there was one: "+2: B*, C".
    std::string read(ListReadRequest request);
    std::string search(uint8_t slot, const char* text, ListMatchMode mode = LIST_MATCH_TEXT);
    // All items of a list that is opened for it, the cursor's in brackets: "A, [B*], C".
    std::string items(ListOpenRequest request);
    std::string items(uint8_t slot);

    // The oldest such message that PERS has had, and that hasn't been taken. What is said about
    // the lists of the radio's own clients is left out.
    template <class M>
    std::optional<M> take() {
        M message;
        if (!take(M::ID, &message, sizeof message)) return {};
        return message;
    }
    bool take(uint16_t id, void* message, size_t size);
    void forget();

    Requester client;
};
