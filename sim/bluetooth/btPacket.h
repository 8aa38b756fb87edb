// What kit and controller say to each other beyond HCI's commands. It is no Bluetooth: each
// operation is one ACL packet, and so is each event.
#pragma once
#include <cstring>
#include <string>
#include <string_view>

#include "bluetooth/kitport/btController.h"
#include "bluetooth/kitport/kit.h"
#include "platform/BaseLibrary/bigEndian.h"

constexpr KitHandle KIT_APPLICATION = 1;

// An operation has the number of the event that completes it. These have none.
enum BtOrder : uint16_t {
    BT_ORDER_DISCOVERABLE = 1,
    BT_ORDER_CONNECTABLE,
    BT_ORDER_INQUIRE,
    BT_ORDER_PIN
};

struct BtMessage {
    Le16 operation;
    Le16 ticket;  // an answer has that of its question; 0: nobody has asked
    Le16 handle;
    Le16 value;  // of an event: its status
    uint8_t address[BT_ADDRESS_SIZE];
};

struct BtPacketHead {
    H4Packet type;
    Le16 connection;
    Le16 length;      // of all that follows
    Le16 dataLength;  // these two as L2CAP has them, for programs that read a trace
    Le16 channel;
    BtMessage message;
};
static_assert(sizeof(BtPacketHead) == 23);
constexpr size_t H4_DATA_HEAD = 5;
constexpr size_t BT_PACKET_MOST_DATA = 1000;

inline std::string btPacket_Make(const BtMessage& message, std::string_view data) {
    constexpr uint16_t CONNECTION = 0x2001, CHANNEL = 0x40;
    const size_t length = sizeof(BtPacketHead) - H4_DATA_HEAD + data.size();
    const BtPacketHead head{H4_DATA,
                            CONNECTION,
                            static_cast<uint16_t>(length),
                            static_cast<uint16_t>(sizeof message + data.size()),
                            CHANNEL,
                            message};
    return std::string(reinterpret_cast<const char*>(&head), sizeof head).append(data);
}

// What stands for a PIN on the line, so that no trace shows one.
inline uint16_t btPacket_Proof(std::string_view pin) {
    uint32_t sum = 1;
    for (const char digit : pin) sum = (sum * 251 + static_cast<uint8_t>(digit)) % 65'521;
    return static_cast<uint16_t>(sum);
}
