// For tests of chance with several people, who do anything at any moment. With DIARY=1 a test says
// what each of them does.
#pragma once
#include <random>
#include <vector>

#include "personality/personality.h"
#include "sim/board/panel.h"
#include "sim/testing/fleetUser.h"
#include "sim/testing/frontPanel.h"

struct AnyPerson {  // a test's own person begins with it
    unsigned self, people;
    std::mt19937 chance;

    uint32_t any(uint32_t n) { return static_cast<uint32_t>(chance() % n); }
    unsigned another() { return (self + 1 + any(people - 1)) % people; }
    void note(const std::string& what) const { fleetUser_Note(self + 1, what); }
    void panel(const char* command) const {
        note(std::string("> ") + command);
        panel_Do(command);
    }
    void press(const char* key) const {
        note(std::string("> presses ") + key + " at " + simPanel_Text());
        simPanel_Press(key);
    }
};

template <class Person>
struct PeopleDeed {
    unsigned weight;
    void (*perform)(Person& he);
};

// The weights of a seed's deeds, the same for all people: no day has everything.
template <class Person, size_t COUNT>
std::vector<unsigned> people_Weights(const PeopleDeed<Person> (&deeds)[COUNT], uint32_t seed) {
    std::mt19937 fashion(seed);
    std::vector<unsigned> weights;
    for (const auto& deed : deeds) weights.push_back(fashion() % 3 == 0 ? 0 : deed.weight);
    return weights;
}

// He pauses for so long at most, and often until a moment that others choose, too.
template <class Person, size_t COUNT>
void people_Play(Person& he, const PeopleDeed<Person> (&deeds)[COUNT],
                 const std::vector<unsigned>& weights, uint32_t untilMs, uint32_t pauseMs = 6000,
                 uint32_t spreadMs = 300) {
    constexpr uint32_t BEAT_MS = 2000;
    std::discrete_distribution<size_t> deed(weights.begin(), weights.end());
    const auto pause = [&] {
        uint32_t ms = fleetUser_NowMs() + he.any(pauseMs);
        if (he.any(2) == 0) ms = (ms / BEAT_MS + 1) * BEAT_MS + he.any(spreadMs);
        he.waitUntil(ms);
    };
    for (pause(); fleetUser_NowMs() < untilMs; pause()) deeds[deed(he.chance)].perform(he);
}

// What those who bought and programmed a radio have chosen.
struct PeopleTaste {
    ParamField field;
    uint16_t record;
    uint32_t values[4];
};
template <size_t COUNT>
void people_Choose(Personality& pages, const PeopleTaste (&tastes)[COUNT], std::mt19937 chance) {
    for (const auto& taste : tastes)
        pages.set(taste.field, taste.record, 0, taste.values[chance() % std::size(taste.values)]);
}
