// Slots through which a client opens a bearer of IP packets, and switches it up and down, without
// knowing the bearer's code. Misuse stops the radio. In the client's task.
#pragma once
#include <cstdint>

constexpr uint8_t DATA_BEARER_NO_SLOT = 0xFF;
enum DataBearerKind : uint32_t { DATA_BEARER_DMR };

struct DataBearerClient {  // called in the network task
    void (*started)(uint8_t slot, bool failed, uint32_t address);
    void (*stopped)(uint8_t slot);
};

[[nodiscard]] uint8_t dataBearer_Open(DataBearerKind kind, const DataBearerClient* client,
                                      uint16_t key);
void dataBearer_Close(uint8_t slot);
void dataBearer_Up(uint8_t slot);
void dataBearer_Down(uint8_t slot);

struct DataBearerOps {  // of a kind
    bool (*open)(uint8_t slot, const DataBearerClient* client, uint16_t key);
    void (*close)();
    void (*up)();
    void (*down)();
    void (*setDefaultRoute)();
};
