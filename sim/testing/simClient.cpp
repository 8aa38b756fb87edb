#include "sim/testing/simClient.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <utility>

#include "api/coap/coapExchange.h"
#include "api/coap/coapOptions.h"
#include "api/core/apiStart.h"
#include "sim/sim.h"

namespace {

constinit struct {
    bool started;
    uint16_t lastId;
    std::vector<SimClient*> clients;
} self{};

constexpr uint32_t LONGEST_WAIT_MS = 40'000;

void receive(CoapPeer peer, Datagram* datagram) {
    coap_ReceiveDatagram(peer, *datagram);
    delete datagram;
}

// The radio's datagrams; what a client says to them comes back by itself, as over a network.
bool sendToClient(const CoapPeer& peer, CoapBytes datagram) {
    for (SimClient* client : self.clients) {
        if (client->peer != peer) continue;
        if (client->serves) {
            client->serves(datagram);
            return true;
        }
        client->received.emplace_back(datagram.begin(), datagram.end());
        CoapMessage message;
        if (coap_ParseMessage(datagram, &message) != COAP_PARSE_SUCCESS) return false;
        if (message.type == COAP_CON && client->manner != SimClient::IS_SILENT) {
            const uint8_t type = client->manner == SimClient::RESETS ? 0x70 : 0x60;
            client->send({type, 0, datagram[2], datagram[3]});
        }
        return true;
    }
    return false;
}

std::string payloadText(const CoapMessage& message) {
    std::string text(message.payload.begin(), message.payload.end());
    if (coap_ClassOf(message.code) != 2) {  // without the place that refused
        return text.starts_with("0x") ? text.substr(text.find(':') + 1) : text;
    }
    std::string hex;
    for (const uint8_t byte : message.payload) {
        char digits[4];
        snprintf(digits, sizeof digits, "%02x ", byte);
        hex += digits;
    }
    if (!hex.empty()) hex.pop_back();
    return hex;
}

std::string locationText(const CoapMessage& message) {
    std::string text;
    for (const CoapOption& option : coap_Options(message)) {
        const bool isPath = option.number == COAP_LOCATION_PATH;
        if (!isPath && option.number != COAP_LOCATION_QUERY) continue;
        if (!text.empty()) text += isPath ? "/" : text.find('?') == text.npos ? "?" : "&";
        text += option.text();
    }
    return text;
}

}  // namespace

Datagram sim_CoapDatagram(const SimRequest& request) {
    const uint16_t number = request.token ? request.token : request.id;
    const CoapToken token = {2, {static_cast<uint8_t>(number >> 8), static_cast<uint8_t>(number)}};
    CoapDatagram* datagram = coap_BeginMessage(request.type, request.method, request.id, token);
    if (request.observe >= 0) coap_AddNumber(datagram, COAP_OBSERVE, request.observe);
    coap_AddPath(datagram, COAP_URI_PATH, request.path);
    coap_AddQuery(datagram, COAP_URI_QUERY, request.path);
    if (request.block >= 0) coap_AddNumber(datagram, COAP_BLOCK2, request.block);
    coap_AddPayload(datagram, {reinterpret_cast<const uint8_t*>(request.payload.data()),
                               request.payload.size()});
    return {datagram->bytes, datagram->bytes + datagram->size};
}

std::string sim_CoapText(CoapBytes datagram) {
    constexpr const char* types[] = {"CON", "NON", "ACK", "RST"};
    CoapMessage message;
    if (coap_ParseMessage(datagram, &message) != COAP_PARSE_SUCCESS) return "malformed";
    char text[64];
    snprintf(text, sizeof text, "%s %u.%02u", types[message.type], coap_ClassOf(message.code),
             message.code & 0x1F);
    std::string all = text;
    if (const std::string location = locationText(message); !location.empty())
        all += " " + location;
    CoapBlock block;
    if (coap_GetBlock(message, COAP_BLOCK2, &block) == BLOCK_FOUND) {
        snprintf(text, sizeof text, " block %u of %u%s", block.number, block.size,
                 block.more ? "+" : "");
        all += text;
    }
    if (!message.payload.empty()) all += " " + payloadText(message);
    return all;
}

std::vector<uint8_t> sim_ContentOf(const std::string& answer) {
    std::vector<uint8_t> bytes;
    if (!answer.starts_with("2.05 ")) return bytes;
    for (size_t at = strlen("2.05 "); at < answer.size(); at += strlen("08 ")) {
        bytes.push_back(static_cast<uint8_t>(std::stoi(answer.substr(at, 2), nullptr, 16)));
    }
    return bytes;
}

SimClient::SimClient(uint16_t port) : peer{0x0A000001, port} {
    if (!self.started) api_StartEngine(sendToClient);
    self.started = true;
    self.clients.push_back(this);
}
SimClient::~SimClient() { std::erase(self.clients, this); }

void SimClient::send(const Datagram& datagram) {
    // A radio that has waited for its ignition has started its own engine since.
    if (api_IsEnabled()) api_StartEngine(sendToClient);
    osMsg_Call<::receive>(TASK_ID_PERS, peer, new Datagram(datagram));
}

void SimClient::send(const SimRequest& request) { send(sim_CoapDatagram(request)); }

std::string SimClient::ask(const SimRequest& request) {
    SimRequest numbered = request;
    if (numbered.id == 0) numbered.id = ++self.lastId;
    const Datagram asked = sim_CoapDatagram(numbered);
    const size_t before = received.size();
    send(asked);
    for (uint32_t waitedMs = 0; waitedMs < LONGEST_WAIT_MS; waitedMs += 1000) {
        for (auto answer = received.begin() + before; answer != received.end(); ++answer) {
            constexpr size_t TOKEN = 4, TOKEN_SIZE = 2;
            if (answer->size() < TOKEN + TOKEN_SIZE ||
                !std::equal(&asked[TOKEN], &asked[TOKEN + TOKEN_SIZE], &(*answer)[TOKEN])) {
                continue;
            }
            const std::string text = sim_CoapText(*answer).substr(strlen("ACK "));
            received.erase(received.begin() + before, answer + 1);
            return text;
        }
        sim_RunFor(1000);
    }
    return "";
}

std::string SimClient::heard() {
    std::string all;
    for (const Datagram& datagram : std::exchange(received, {})) {
        all += (all.empty() ? "" : ", ") + sim_CoapText(datagram);
    }
    return all;
}
