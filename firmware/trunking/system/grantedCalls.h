// The calls that a site has granted lately, for those who choose a group amid its call: not each
// site repeats its grants.
#pragma once
#include <algorithm>
#include <iterator>

#include "platform/osClock.h"

template <class Grant>
struct GrantedCalls {
    static constexpr uint32_t MOST_MS = 30'000;  // most are over by then

    struct Call {
        Grant grant;
        uint64_t untilMs;
    };
    Call latest[8];  // the latest one first

    void note(const Grant& grant) {
        std::shift_right(std::begin(latest), std::end(latest), 1);
        latest[0] = {grant, osClock_Milliseconds() + MOST_MS};
    }
    const Grant* find(auto isWanted) const {  // null: none, or it is over by now
        const auto call = std::ranges::find_if(latest, isWanted, &Call::grant);
        const bool goesOn = call != std::end(latest) && osClock_Milliseconds() < call->untilMs;
        return goesOn ? &call->grant : nullptr;
    }
    void forget(auto isOver) {
        std::ranges::fill(std::ranges::remove_if(latest, isOver, &Call::grant), Call{});
    }
};
