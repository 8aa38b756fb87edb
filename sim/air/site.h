// What the simulated sites share: carriers, pace, trace and typed lines. A process holds one site,
// in real time (siteProgram) or in the simulated time of a test (SimSite).
//
// A site is the radio's witness: it takes no table and no check code from the firmware.
#pragma once
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "sim/air/airMessage.h"

using SiteWords = std::vector<std::string>;
struct SiteCommand {
    const char* name;
    const char* arguments;
    const char* meaning;
    bool (*run)(const SiteWords& arguments);  // false: they are wrong
};

struct SiteKind {
    const char* name;
    const char* meaning;
    const char* addresses;  // how units and groups are typed; null: no line names any
    unsigned numbers;       // so many of this kind can stand on one air
    struct {
        uint32_t beats;
        uint32_t inMs;
    } pace;
    std::string (*start)(unsigned number);  // from 1; gives identity and channels in words
    void (*beat)(uint64_t number);          // after a stall numbers are left out
    // A tone, word or burst where a carrier listens. It isn't clear if another sender is in its
    // way.
    void (*hear)(unsigned carrier, const AirMessage& message, bool isClear);
    std::span<const SiteCommand> commands;             // beside those of every site
    std::span<const SiteCommand> (*sharedCommands)();  // with another kind; null: none
    int channelWidth = -5;                             // in the trace, as printf takes it
};
std::span<const SiteKind* const> site_Kinds();
const SiteKind* site_FindKind(const std::string& name);  // null: there is none

// --- For whoever runs it

struct SiteSetting {
    unsigned number;
    bool isSimulated;
    void (*print)(const std::string& line);
};
void site_Start(const SiteKind& kind, const SiteSetting& setting);
bool site_Type(const std::string& line);  // false: a wrong one, which has been told the right form

// --- For the sites

bool site_IsSimulated();  // then a request outside its slot is `late`
uint64_t site_Ms();       // since the site's start
uint32_t site_Random();   // 16 bits, the same in every run

// Carriers are numbered from 0. Each listens from when it is tuned, also while it is silent.
void site_Tune(unsigned carrier, uint32_t sendHz, uint32_t listenHz);
void site_Key(unsigned carrier, AirModulation modulation);
bool site_HearsCarrier(unsigned carrier);
// Sends the CTCSS or DCS that it hears now, or none; and speech only if it hears some.
void site_RepeatSubAudible(unsigned carrier);

// True for the share of calls that `errors` has asked for. Bursts are spoilt without the site's
// help.
bool site_IsToSpoil();
void site_SendWord(unsigned carrier, uint16_t word);
void site_RepeatTone(unsigned carrier, const AirMessage& heard);
using SiteBurst = decltype(AirMessage::burst);
void site_SendBurst(unsigned carrier, SiteBurst burst);  // sync and origin follow by themselves

enum SiteEvent : char { SITE_HEARD = '<', SITE_SENT = '>', SITE_NOTE = ' ' };
void site_Trace(const std::string& channel, SiteEvent event, const std::string& text);
std::string site_Column(std::string text, size_t width, size_t leastGap);

template <class Item>
Item site_TakeFirst(std::vector<Item>& items) {
    Item item = std::move(items.front());
    items.erase(items.begin());
    return item;
}

std::optional<long> site_Number(const std::string& word, long least, long most, int base = 10);
