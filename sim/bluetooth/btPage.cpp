#include "sim/bluetooth/btPage.h"

#include <algorithm>
#include <map>

#include "sim/bluetooth/btChip.h"
#include "sim/bluetooth/btPeers.h"

namespace {

constexpr unsigned SETTING_CONTROLLER = 0;

constexpr char USAGE[] =
    "bt                          where the devices are\n"
    "bt near|away NAME           it comes into reach, or leaves\n"
    "bt connect NAME             it calls the radio\n"
    "bt drop|audio-off NAME      it ends its links, or only the sound\n"
    "bt talk NAME on|off         its talk button\n"
    "bt controller 13|15|silent  whose controller is fitted, by its number in HCI\n";

std::nullopt_t refuse(PanelAnswer& answer, const std::string& reason) {
    answer = {reason, true};
    return std::nullopt;
}

std::string whereTheyAre() {
    std::string text;
    for (const BtPeer& peer : btPeers_All()) {
        std::string name = peer.name;
        name.resize(std::max<size_t>(name.size(), 7), ' ');
        const char* place = peer.near ? "near" : "away";
        text += name + "  " + (btPeers_IsConnected(peer) ? "connected" : place) + "\n";
    }
    return text;
}

std::string unknown(const std::string& name) {
    std::string text = "there is no device '" + name + "'; these are there:";
    for (const BtPeer& peer : btPeers_All()) text += " " + peer.name;
    return text + "\n";
}

std::optional<unsigned> fit(const std::string& kind, PanelAnswer& answer) {
    const std::map<std::string, uint16_t> makers = {{"13", 13}, {"15", 15}, {"silent", 0}};
    if (!makers.contains(kind)) return refuse(answer, USAGE);
    btChip_SetMaker(makers.at(kind));
    return SETTING_CONTROLLER;
}

std::optional<unsigned> move(BtPeer& peer, bool near) {
    btPeers_SetNear(peer, near);
    for (unsigned setting = 1; setting < BT_PAGE_SETTINGS; setting++) {
        if (&btPeers_All()[setting - 1] == &peer) return setting;
    }
    return std::nullopt;
}

}  // namespace

std::optional<unsigned> btPage_Do(std::span<const char* const> words, PanelAnswer& answer) {
    if (words.empty()) {
        answer.text = whereTheyAre();
        return std::nullopt;
    }
    const std::string verb = words[0];
    if (words.size() != (verb == "talk" ? 3u : 2u)) return refuse(answer, USAGE);
    if (verb == "controller") return fit(words[1], answer);
    BtPeer* peer = btPeers_Find(words[1]);
    if (peer == nullptr) return refuse(answer, unknown(words[1]));
    if (verb == "near" || verb == "away") return move(*peer, verb == "near");

    if (verb == "connect") {
        if (!peer->near) return refuse(answer, peer->name + " is out of reach\n");
        if (!btPeers_Call(*peer)) {
            return refuse(answer, "the radio takes no calls: it does with mode 3 in 'bluetooth'\n");
        }
    } else if (verb == "drop") {
        btPeers_Drop(*peer);
    } else if (verb == "audio-off") {
        btPeers_EndAudio(*peer);
    } else if (verb == "talk") {
        const std::string button = words[2];
        if (button != "on" && button != "off") return refuse(answer, USAGE);
        if (peer->gateway == 0) return refuse(answer, peer->name + " is no connected headset\n");
        btPeers_Talk(*peer, button == "on");
    } else {
        return refuse(answer, USAGE);
    }
    return std::nullopt;
}
