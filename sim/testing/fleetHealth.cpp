#include "sim/testing/fleetHealth.h"

#include <algorithm>
#include <map>
#include <set>
#include <vector>

#include "lwip/stats.h"
#include "pers/channel/channelJobs.h"
#include "pers/channel/channelUsers.h"
#include "pers/core/modes.h"
#include "platform/osHeapBlocks.h"
#include "sim/air/air.h"
#include "sim/board/rfBlock.h"
#include "sim/cpu/codePlace.h"
#include "sim/testing/frontPanel.h"
#include "sim/testing/wholeRadio.h"
#include "trunking/hunting/huntChannel.h"

namespace {

constexpr struct {
    const char* error;  // how it begins
    const char* by;
} explained[] = {
    {"52(", "a site that announces what makes no sense"},
    {"81(", "a site whose messages have fields that nobody knows"},
    {"84(", "a site's announcement that was spoilt on the way, though its check fits"},
    {"88(", "a site that sends messages of unknown kinds"},
    {"153(", "a site that offers a call which nobody has asked for"},
    {"161(", "an application whose words aren't UTF-8"},
    {"168(0x11,", "interrupts at random moments, which slow all down that goes before BUSY_BEE"},
    {"170(", "a radio that goes back to its former settings, and starts without any on the way"},
    {"169(", "a bearer that has gone, or was silent as long as the radio was disabled"},
    {"236(", "a user who switches talk-around off before the radio has a channel"},
    {"325(", "somebody who wants the loudspeaker while another one has it, and gets it later"},
    {"380(0x6,", "a bearer that leaves while the radio begins to look for a site"},
    {"556(0x0,0x0", "a radio that goes off while it enters a DMR channel"},
    {"675(", "blocks of a packet whose header was lost, behind one that has fewer"},
    {"724(",
     "a site that still asks about a computer's registration after the radio has begun anew"},
    {"844(", "somebody who talks over a bearer before he has answered"},
    {"925(", "a terminal that goes away, so that its queue overflows"},
    {"1245(", "an application that wants RTS and CTS on a port without such lines"},
    {"1410(", "an application that has the serial port which Bluetooth needs"},
};

// Any place may keep a few blocks: a timer from its first use on, the last five sessions.
constexpr int FEW_BLOCKS = 5;
constexpr struct {
    const char* file;
    int mostBlocks;
} keepers[] = {
    {"osTimer.cpp", 30 + CHANNEL_USERS},  // for all who have one
    {"coapExchange.cpp", 128},            // answers, for requests that may come again
    {"coapResource.cpp", 128},            // refusals, likewise
    {"map27Terminal.cpp", 40},            // what waited for a terminal when it went
    {"huntTrace.cpp", 40},
    {"dial.cpp", 10},  // positions whose receiver is away: each is tried for ten minutes
};

using Holders = std::map<std::vector<uint32_t>, int>;  // blocks by the calls that took them

constexpr size_t MOST_PACKET_BYTES = 20'000;  // more than at the start: of open connections

struct {
    Holders atStart, counted;
    size_t packetBytesAtStart;
} self;

std::string placesOf(std::vector<uint32_t> returns) {
    for (uint32_t& address : returns) address--;  // a call lies before its return address
    std::string text;
    for (const CodePlace& place : codePlace_Find(returns)) text += " " + place.line;
    return text;
}

Holders holders() {
    self.counted.clear();
    osHeap_ForEachBlock([](const HeapHolding& block) {
        self.counted[{block.owner, block.ownersCaller}]++;
    });
    return self.counted;
}

std::string errors() {
    std::string complaint;
    std::set<std::string> known;
    for (const SimError& error : sim_ReadNewErrors()) {
        const std::string text = error.code + "(" + error.a + "," + error.b + ")";
        const auto explains = [&](const auto& row) { return text.starts_with(row.error); };
        if (std::ranges::any_of(explained, explains) || !known.insert(text).second) continue;
        complaint += "\n    error " + text + " at" + placesOf(error.returns);
    }
    return complaint;
}

}  // namespace

bool fleetHealth_IsInService() {
    if (sysman_GetModeHandlerIndex() == PERS_MODE_TRUNKED) return hunt_IsInService();
    return sysman_GetModeHandlerIndex() == PERS_MODE_NORMAL;
}

bool fleetHealth_Transmits() {
    const uint32_t hz = rfBlock_OnAir().transmitHz;
    const AirMessage* carrier = hz != 0 ? air_ReceptionAt(hz, 0).carrier : nullptr;
    return rfBlock_OnAir().keyed || (carrier != nullptr && carrier->sender == air_Sender());
}

void fleetHealth_NoteHeap() {
    self.atStart = holders();
    self.packetBytesAtStart = lwip_stats.mem.used;
}

std::string fleetHealth_Heap() {
    std::string complaint;
    for (const auto& [returns, blocks] : holders()) {
        const int more = blocks - self.atStart[returns];
        if (more <= FEW_BLOCKS) continue;
        const std::string places = placesOf(returns);
        // An emulated program doesn't know its own places, nor who may keep some.
        if (places.find(".cpp") == std::string::npos) continue;
        const auto allows = [&](const auto& keeper) {
            return places.find(keeper.file) != std::string::npos && more <= keeper.mostBlocks;
        };
        if (std::ranges::any_of(keepers, allows)) continue;
        complaint += "\n    " + std::to_string(more) + " more blocks are held by" + places;
    }
    if (lwip_stats.mem.used > self.packetBytesAtStart + MOST_PACKET_BYTES)
        complaint += "\n    packets take " + std::to_string(lwip_stats.mem.used) + " bytes";
    return complaint;
}

std::string fleetHealth_Examine() {
    std::string complaint;
    if (!fleetHealth_IsInService()) complaint += "\n    it is not in service";
    if (fleetHealth_Transmits()) complaint += "\n    it transmits";
    if (const ServiceKind service = pers_CurrentServiceKind(); service != SERVICE_NONE)
        complaint += "\n    it still has service " + std::to_string(service);
    complaint += fleetHealth_Heap() + errors();
    return complaint.empty() ? "" : "it shows " + simPanel_Text() + complaint;
}

std::string fleetHealth_Mailboxes() {
    std::string complaint;
    for (uint8_t number = 0; number < TASK_COUNT; number++) {
        const auto task = static_cast<TaskId>(number);
        if (!osTask_HasMailbox(task)) continue;
        const Mailbox& mailbox = *osTask_Mailbox(task);
        if (mailbox.mostUnits * 4 <= mailbox.capacity * 3) continue;
        complaint += std::string("the mailbox of ") + osTask_Entry(task)->name + " was " +
                     std::to_string(mailbox.mostUnits * 100 / mailbox.capacity) + " % full; ";
    }
    return complaint;
}
