// The Bluetooth devices around the radio: a headset with a talk button, a laptop with a serial
// port, and a phone whose PIN the radio doesn't have. All are out of reach at first.
#pragma once
#include <deque>
#include <vector>

#include "sim/bluetooth/btPacket.h"
#include "sim/cpu/clock.h"

struct BtPeer {
    std::string name;
    uint64_t address;
    std::string pin;  // empty: it asks for none
    std::vector<KitProfile> profiles;
    std::vector<std::string> ports;  // the first one is channel 1

    std::string toRadio;  // over its serial link
    std::string fromRadio;
    int terminal = -1;  // of this machine, which fills and empties these two

    bool near;
    bool found;  // by the inquiry that is under way
    bool calls;
    bool hasAudio;
    KitHandle gateway;  // its links; 0: none
    KitHandle serial;
    BtMessage pairing;  // what it has yet to answer; ticket 0: nothing
    BtMessage poll;
    RawTime pollEnds;
};

std::deque<BtPeer>& btPeers_All();  // tests add more
BtPeer* btPeers_Find(std::string_view name);
bool btPeers_IsConnected(const BtPeer& peer);

void btPeers_SetNear(BtPeer& peer, bool near);
[[nodiscard]] bool btPeers_Call(BtPeer& peer);  // false: the radio doesn't hear it
void btPeers_Drop(BtPeer& peer);
void btPeers_EndAudio(BtPeer& peer);
void btPeers_Talk(BtPeer& peer, bool pressed);

// From the controller.
void btPeers_Reset();
void btPeers_Take(const BtMessage& message, std::string_view data);
