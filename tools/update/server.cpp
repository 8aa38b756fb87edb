#include "tools/update/server.h"

#include <algorithm>
#include <utility>

#include "otap/transfer/otapBroadcast.h"
#include "otap/update/otapActivation.h"
#include "platform/BaseLibrary/checksum.h"

namespace {

constexpr char SILENT[] = "the radio doesn't answer; over PPP each command needs --via PORT";
constexpr size_t BLOCKS_A_ROUND = 8;  // the radio has room for a few more
constexpr unsigned PAUSE_MS = 200;

constexpr uint8_t DATAGRAM = 0x80, CONTROL = 0x10, WITH_CRC = 0x20, WANTS_REPLY = 0x01;
constexpr size_t BODY_AT = 6, HOLES_AT = 5, HOLE_SIZE = 5;
constexpr uint32_t BLOCK_BITS = 20, BLOCK_MASK = (1 << BLOCK_BITS) - 1;
constexpr uint32_t MANIFEST_FLAG = 1u << 31;

// --- Bytes, the highest first

std::string number(uint64_t value, size_t size) {
    std::string bytes;
    while (size-- > 0) bytes += static_cast<char>(value >> 8 * size);
    return bytes;
}

struct Packet {
    std::string bytes;

    uint64_t wide(size_t at, size_t size) const {  // 0 beyond its end
        uint64_t value = 0;
        for (size_t i = at; i < at + size; i++) {
            value = value << 8 | (i < bytes.size() ? static_cast<uint8_t>(bytes[i]) : 0);
        }
        return value;
    }
    uint32_t at(size_t place, size_t size = 1) const {
        return static_cast<uint32_t>(wide(place, size));
    }
    bool is(OtapDatagramType type) const { return at(0) == (DATAGRAM | type); }
    bool is(OtapBroadcastKind kind, uint32_t sufi) const {
        if (kind == OTAP_DATA)
            return at(0) < CONTROL && bytes.size() > OTAP_DATA_HEADER_SIZE && at(3, 4) == sufi;
        return at(0) == (CONTROL | kind) && at(1, 4) == sufi;
    }
    uint32_t abortCode() const { return at(8); }
};

void send(UpdateServer& server, OtapDatagramType type, const std::string& body = {},
          uint8_t flags = 0) {
    server.sequence = (server.sequence + 1) % 64;
    std::string bytes = number(DATAGRAM | type, 1) + number(flags, 1) + number(server.sequence, 1) +
                        number(server.entity, 3) + body;
    if (flags & WITH_CRC) bytes += number(baseLib_Crc16(bytes.data(), bytes.size()), 2);
    server.link.send(bytes);
}

void sendControl(UpdateServer& server, OtapBroadcastKind kind, uint32_t sufi,
                 const std::string& rest) {
    server.link.send(number(CONTROL | kind, 1) + number(sufi, 4) + rest);
}

// --- Waiting

using Wanted = std::function<bool(const Packet& packet)>;

// Nothing: the time is up, or the radio has only now registered and has to be asked again.
std::optional<Packet> await(UpdateServer& server, unsigned ms, const Wanted& wanted) {
    const UpdateLink& link = server.link;
    for (uint64_t now, end = link.nowMs() + ms; (now = link.nowMs()) < end;) {
        const Packet packet{link.receive(static_cast<unsigned>(end - now)).value_or("")};
        if (packet.is(OTAP_REGISTER_COMMAND)) {
            server.entity = packet.at(BODY_AT, 3);
            send(server, OTAP_REGISTER_RESPONSE, number(1, 1));
            return {};
        }
        if (!packet.bytes.empty() && wanted(packet)) return packet;
    }
    return {};
}

std::optional<Packet> ask(UpdateServer& server, unsigned patienceMs,
                          const std::function<void()>& question, const Wanted& wanted) {
    for (const uint64_t end = server.link.nowMs() + patienceMs; server.link.nowMs() < end;) {
        question();
        if (const auto answer = await(server, server.link.answerMs, wanted)) return answer;
    }
    return {};
}

// --- A file to the radio

std::string abortInWords(uint32_t code) {
    switch (code) {
        case OTAP_ABORT_STORE:
            return "the radio has no room for it";
        case OTAP_ABORT_BAD_FILE:
            return "it is damaged, or isn't signed with the radio's key";
        case OTAP_ABORT_NOT_ACCEPTABLE:
            return "the update is for another board, or another version of the software";
        case OTAP_ABORT_NO_FILE:
            return "the radio doesn't have it";
    }
    return "the radio has broken the transfer off";
}

std::string whySilent(UpdateServer& server, const UpdateFile& file) {
    UpdateStatus status;
    if (!server_Status(server, &status).empty()) return SILENT;
    if (status.active == file.sufi) return "the radio runs this update already";
    return "the radio ignores it: its manifest doesn't list it, or its user is still to decide";
}

// Gives how many are missing.
size_t sendMissing(UpdateServer& server, const UpdateFile& file, const Packet& holes,
                   size_t blocks) {
    const size_t size = server.link.blockSize;
    size_t missing = 0;
    for (size_t at = HOLES_AT; at + HOLE_SIZE <= holes.bytes.size(); at += HOLE_SIZE) {
        const uint64_t range = holes.wide(at, HOLE_SIZE);
        for (size_t block = range >> BLOCK_BITS; block <= (range & BLOCK_MASK) && block < blocks;
             block++) {
            if (missing++ >= BLOCKS_A_ROUND) continue;
            server.link.send(number(block, 3) + number(file.sufi, 4) +
                             file.bytes.substr(block * size, size));
        }
    }
    return missing;
}

// --- A file from the radio

std::string holesOf(const std::vector<std::string>& blocks, size_t most) {
    std::string holes;
    for (size_t first = 0; first < blocks.size() && holes.size() + HOLE_SIZE <= most; first++) {
        if (!blocks[first].empty()) continue;
        size_t last = first;
        while (last + 1 < blocks.size() && blocks[last + 1].empty()) last++;
        holes += number(uint64_t{first} << BLOCK_BITS | last, HOLE_SIZE);
        first = last;
    }
    return holes;
}

// --- Activation and rollback

struct Operation {
    OtapDatagramType command;
    OtapDatagramType response;
    uint32_t manifest;
    OtapRequestType type;
};

// The command is repeated until the radio answers, which it does when all is over. Where it says
// that it has put it off, it is only asked how things stand.
std::string carryOut(UpdateServer& server, const Operation& operation, unsigned patienceMs,
                     const std::function<void()>& waits) {
    bool isPutOff = false;
    uint32_t result;
    const auto question = [&] {
        if (isPutOff) return send(server, OTAP_QUERY_STATUS_COMMAND);
        send(server, operation.command, number(operation.manifest, 4) + number(operation.type, 1),
             WITH_CRC);
    };
    const auto isResult = [&](const Packet& packet) {
        const bool isStatus = isPutOff && packet.is(OTAP_QUERY_STATUS_RESPONSE);
        const size_t at = isStatus ? BODY_AT + 4 : BODY_AT;
        if ((!isStatus && !packet.is(operation.response)) || packet.at(at, 4) != operation.manifest)
            return false;
        result = packet.at(at + 4);
        if (result == OTAP_RESULT_PENDING && !std::exchange(isPutOff, true) && waits) waits();
        return result != OTAP_RESULT_PENDING;
    };
    const bool isRollback = operation.command == OTAP_ROLLBACK_COMMAND;
    if (!ask(server, patienceMs, question, isResult)) {
        return isPutOff ? server_ResultInWords(OTAP_RESULT_PENDING, isRollback) : SILENT;
    }
    return result == OTAP_RESULT_SUCCESS ? "" : server_ResultInWords(result, isRollback);
}

}  // namespace

std::string server_Status(UpdateServer& server, UpdateStatus* status) {
    const auto answer = ask(
        server, server.link.patienceMs, [&] { send(server, OTAP_QUERY_STATUS_COMMAND); },
        [](const Packet& packet) { return packet.is(OTAP_QUERY_STATUS_RESPONSE); });
    if (!answer) return SILENT;
    *status = {answer->at(BODY_AT, 4), answer->at(BODY_AT + 4, 4), answer->at(BODY_AT + 8)};
    return {};
}

std::string server_Discovery(UpdateServer& server, std::string* bytes) {
    constexpr size_t DATA_AT = BODY_AT + 3;
    const size_t most = server.link.blockSize - 2u;
    for (bytes->clear();;) {
        const auto answer = ask(
            server, server.link.patienceMs,
            [&] {
                send(server, OTAP_GET_DISC_FILE_DATA, number(bytes->size(), 3) + number(most, 2));
            },
            [&](const Packet& packet) {
                return packet.is(OTAP_DISC_FILE_ERROR_RESP) ||
                       (packet.is(OTAP_DISC_FILE_DATA_RESP) && packet.bytes.size() >= DATA_AT &&
                        packet.at(BODY_AT, 3) == bytes->size());
            });
        if (!answer) return SILENT;
        if (answer->is(OTAP_DISC_FILE_ERROR_RESP))
            return "the radio can't write its discovery file";
        *bytes += answer->bytes.substr(DATA_AT);
        if (answer->bytes.size() - DATA_AT < most) return {};
    }
}

std::string server_Send(UpdateServer& server, const UpdateFile& file,
                        const UpdateProgress& progress) {
    const UpdateLink& link = server.link;
    const size_t blocks = (file.bytes.size() + link.blockSize - 1) / link.blockSize;
    if (blocks > BLOCK_MASK) return abortInWords(OTAP_ABORT_STORE);
    const uint32_t geometry = (file.isManifest() ? MANIFEST_FLAG : 0) |
                              uint32_t{link.blockSize} << BLOCK_BITS |
                              static_cast<uint32_t>(blocks);
    const auto announce = [&] {
        send(server, OTAP_PUT_FILE_COMMAND, number(file.sufi, 4) + number(geometry, 4),
             WITH_CRC | WANTS_REPLY);
    };
    const auto isEnd = [&](const Packet& packet) {
        return packet.is(OTAP_DONE, file.sufi) || packet.is(OTAP_ABORT, file.sufi);
    };
    const auto isReply = [&](const Packet& packet) {
        return isEnd(packet) || packet.is(OTAP_HOLE_LIST, file.sufi);
    };
    for (size_t missing = SIZE_MAX, stalls = 0; stalls < link.patienceMs;) {
        std::optional<Packet> reply = ask(server, link.patienceMs, announce, isReply);
        if (!reply) return whySilent(server, file);
        if (!isEnd(*reply)) {
            const size_t before = std::exchange(missing, sendMissing(server, file, *reply, blocks));
            if (progress) progress(blocks - missing, blocks);
            if (missing < before) stalls = 0;
            if (missing < before && missing != 0) continue;
            reply = await(server, PAUSE_MS, isEnd);  // it writes, or checks the file
        }
        if (reply &&
            (reply->is(OTAP_DONE, file.sufi) || reply->abortCode() == OTAP_ABORT_HAS_FILE)) {
            if (progress) progress(blocks, blocks);
            return {};
        }
        if (reply && reply->abortCode() != OTAP_ABORT_SILENCE &&
            reply->abortCode() != OTAP_ABORT_BUSY) {
            return abortInWords(reply->abortCode());
        }
        stalls += PAUSE_MS / 4;
    }
    return "the radio takes no more of it";
}

std::string server_Fetch(UpdateServer& server, UpdateFile* file) {
    const uint32_t sufi = file->sufi;
    std::vector<std::string> blocks;
    const auto request = [&] {
        send(server, OTAP_GET_FILE_COMMAND, number(sufi, 4) + number(0, 2));
    };
    const auto isOfFile = [sufi](const Packet& packet) {
        // That it has the file is a late answer from when it was sent to the radio.
        const bool isRefused =
            packet.is(OTAP_ABORT, sufi) && packet.abortCode() != OTAP_ABORT_HAS_FILE;
        return isRefused || packet.is(OTAP_DATA, sufi) ||
               (packet.is(OTAP_PUT_FILE_COMMAND) && packet.at(BODY_AT, 4) == sufi);
    };
    for (size_t missing = SIZE_MAX; missing != 0;) {
        std::optional<Packet> packet =
            await(server, blocks.empty() ? 0 : server.link.answerMs, isOfFile);
        const bool hasStopped = !packet && !blocks.empty();
        if (hasStopped)
            sendControl(server, OTAP_HOLE_LIST, sufi, holesOf(blocks, server.link.blockSize));
        if (!packet) packet = ask(server, server.link.patienceMs, request, isOfFile);
        if (!packet) return SILENT;
        if (packet->is(OTAP_ABORT, sufi)) return abortInWords(packet->abortCode());
        if (packet->is(OTAP_PUT_FILE_COMMAND) && blocks.empty()) {
            missing = packet->at(BODY_AT + 4, 4) & BLOCK_MASK;
            blocks.resize(missing);
        }
        const size_t block = packet->at(0, 3);
        if (packet->is(OTAP_DATA, sufi) && block < blocks.size() && blocks[block].empty()) {
            blocks[block] = packet->bytes.substr(OTAP_DATA_HEADER_SIZE);
            missing--;
        }
    }
    sendControl(server, OTAP_DONE, sufi, number(OTAP_SERVER, 3));
    file->bytes.clear();
    for (const std::string& block : blocks) file->bytes += block;
    return {};
}

std::string server_Activate(UpdateServer& server, uint32_t manifest, OtapRequestType type,
                            unsigned patienceMs, const std::function<void()>& waits) {
    return carryOut(server, {OTAP_ACTIVATE_COMMAND, OTAP_ACTIVATE_RESPONSE, manifest, type},
                    patienceMs, waits);
}

std::string server_RollBack(UpdateServer& server, uint32_t manifest, unsigned patienceMs) {
    return carryOut(server, {OTAP_ROLLBACK_COMMAND, OTAP_ROLLBACK_RESPONSE, manifest, OTAP_AT_ONCE},
                    patienceMs, {});
}

std::string server_ResultInWords(uint32_t result, bool ofRollback) {
    switch (static_cast<OtapResult>(result)) {
        case OTAP_RESULT_SUCCESS:
            return "done";
        case OTAP_RESULT_NONE:
            return "the radio can't store the request";
        case OTAP_RESULT_FILES:
            return "the radio doesn't have all files of the update";
        case OTAP_RESULT_FAILED:
            return ofRollback ? "the radio has no copy of what it was before"
                              : "an image or a patch doesn't fit the radio, which is as it was";
        case OTAP_RESULT_SYSTEM_CHECK:
            return abortInWords(OTAP_ABORT_NOT_ACCEPTABLE);
        case OTAP_RESULT_OTHER_MANIFEST:
            return ofRollback ? "that is not the update that the radio runs"
                              : "that is not the update that the radio was sent last";
        case OTAP_RESULT_DID_NOT_START:
            return "the new software did not start; the radio has gone back to the old one";
        case OTAP_RESULT_ROLLED_BACK:
            return "the update has been rolled back; send it again";
        case OTAP_RESULT_PENDING:
            return "the radio has put it off until its user agrees, or until speech, a call or a "
                   "low battery is over";
    }
    return "the radio answers with code " + std::to_string(result);
}
