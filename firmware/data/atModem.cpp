#include "data/atModem.h"

#include <cstdio>
#include <cstring>
#include <utility>

#include "platform/osClock.h"
#include "platform/osHeap.h"

// A buffer that begins anew at a certain letter; what comes behind its end is dropped.
template <size_t Size>
struct StartedText {
    char text[Size];
    size_t length = Size;

    bool add(char letter, char first) {
        if (letter == first) length = 0;
        if (length == Size) return false;
        text[length++] = letter;
        return true;
    }
};

struct AtModem {
    StartedText<43> line;
    DeviceObject* device;
    uint16_t connectRate;
    bool connected;
    uint64_t heardMs;  // when the last bytes came
};

struct ClientHandshake {
    StartedText<6> window;
    DeviceObject* device;
};

namespace {

constexpr uint64_t HANGS_UP_AFTER_MS = 3000;
constexpr char GREETING[] = {'C', 'L', 'I', 'E', 'N', 'T'};
constexpr char ANSWER[] = "CLIENTSERVER";

bool write(DeviceObject* device, const char* text, size_t length) {
    return dev_Write(device, text, static_cast<uint32_t>(length)) == length;
}

bool writeConnect(const AtModem& modem) {
    char text[20];
    const int length = modem.connectRate != 0
                           ? snprintf(text, sizeof text, "CONNECT %hu\r", modem.connectRate)
                           : snprintf(text, sizeof text, "CONNECT\r");
    return write(modem.device, text, static_cast<size_t>(length));
}

// Any D after "AT" dials.
void answerLine(AtModem& modem) {
    const char* line = modem.line.text;
    if (modem.connected || memcmp(line, "AT", 2) != 0) return;
    for (const char* next = line + 2; *next; next++) {
        if (*next != 'D' || !writeConnect(modem)) continue;
        modem.connected = true;
        return;
    }
    write(modem.device, "OK\r", 3);
}

}  // namespace

AtModem* atModem_Create(DeviceObject* device, uint16_t connectRate) {
    auto* modem = osHeap_New<AtModem>();
    *modem = {.line = {}, .device = device, .connectRate = connectRate};
    return modem;
}

void atModem_Destroy(AtModem** modem) {
    osHeap_Free(*modem);
    *modem = nullptr;
}

void atModem_Input(AtModem* modem, const uint8_t* data, uint16_t length) {
    // A computer that has given up dials again, and PPP never ends by itself before it has begun.
    const uint64_t nowMs = osClock_Milliseconds();
    const uint64_t quietMs = nowMs - std::exchange(modem->heardMs, nowMs);
    if (quietMs > HANGS_UP_AFTER_MS) modem->connected = false;
    if (modem->connected) return;
    for (uint16_t i = 0; i < length; i++) {
        const char letter = static_cast<char>(data[i]);
        const bool ends = letter == '\r' || letter == '\n';
        if (modem->line.add(ends ? '\0' : letter, 'A') && ends) answerLine(*modem);
    }
}

ClientHandshake* clientHandshake_Create(DeviceObject* device) {
    auto* handshake = osHeap_New<ClientHandshake>();
    *handshake = {.window = {}, .device = device};
    return handshake;
}

void clientHandshake_Destroy(ClientHandshake** handshake) {
    osHeap_Free(*handshake);
    *handshake = nullptr;
}

void clientHandshake_Input(ClientHandshake* handshake, const uint8_t* data, uint16_t length) {
    auto& window = handshake->window;
    for (uint16_t i = 0; i < length; i++) {
        if (window.add(static_cast<char>(data[i]), 'C') && window.length == sizeof GREETING &&
            memcmp(window.text, GREETING, sizeof GREETING) == 0) {
            write(handshake->device, ANSWER, sizeof ANSWER - 1);
        }
    }
}
