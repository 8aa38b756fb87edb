#include "gps/receiver/gpsInput.h"

#include <algorithm>
#include <cstring>
#include <string_view>
#include <utility>

#include "gps/receiver/gpsAiding.h"
#include "gps/receiver/ubx.h"
#include "platform/BaseLibrary/boundedList.h"
#include "platform/BaseLibrary/numbers.h"
#include "storage/config/persStore.h"

namespace {

constexpr int ERROR_ANTENNA = 1;
constexpr size_t LONGEST_PAYLOAD = 300;
constexpr size_t TALKER_AT = 2, TYPE_AT = 3;  // in "$GPRMC": the P, the R

enum Protocol : uint8_t { HUNTING, IN_SENTENCE, IN_FRAME };

constinit struct {
    Protocol protocol;
    BoundedList<char, SENTENCE_SIZE> line;
    BoundedList<uint8_t, sizeof(UbxHead) + LONGEST_PAYLOAD + UBX_CHECK_SIZE> frame;
    uint32_t checksumErrors;
    GnssMode rewrite;
    SentenceWanted wanted;
    bool awaitsGnssAck;
} self{};

// --- The fields of a sentence

struct Number {
    bool isPresent;
    bool isNegative;
    uint32_t whole;
    uint16_t fraction;  // 1/10000

    int16_t tenths() const { return static_cast<int16_t>(fraction / 1000); }
};

struct Fields {
    std::string_view rest;  // from a comma on
    PositionFix& fix;

    std::string_view text() {
        if (!rest.starts_with(',')) {
            fix.parseError = true;
            return {};
        }
        const std::string_view field = rest.substr(1, rest.find(',', 1) - 1);
        rest.remove_prefix(1 + field.size());
        return field;
    }
    char letter() {  // 0: none; '?': more than one
        const std::string_view field = text();
        if (field.size() > 1) return '?';
        return field.empty() ? '\0' : field[0];
    }
    Number number();
    void require(bool holds) { fix.parseError |= !holds; }
};

Number Fields::number() {
    constexpr uint32_t BEYOND_ALL = 99'999'999;
    std::string_view field = text();
    Number value{.isPresent = !field.empty(), .isNegative = field.starts_with('-')};
    if (value.isNegative || field.starts_with('+')) field.remove_prefix(1);
    bool isBehindPoint = false;
    unsigned weight = 1000;
    for (const char character : field) {
        const auto digit = static_cast<unsigned>(character - '0');
        if (character == '.' && !isBehindPoint) {
            isBehindPoint = true;
        } else if (digit > 9) {
            fix.parseError = true;
            break;
        } else if (isBehindPoint) {
            value.fraction += static_cast<uint16_t>(digit * weight);
            weight /= 10;
        } else {
            value.whole = std::min(value.whole * 10 + digit, BEYOND_ALL);
        }
    }
    return value;
}

Fields fieldsOf(std::string_view text, PositionFix* fix) {
    fix->position.status = FIX_VALID;
    fix->parseError = false;
    return {text.substr(0, text.find_first_of("*$\r\n")), *fix};
}

void readTime(Fields& fields) {
    const Number time = fields.number();
    const uint32_t hour = time.whole / 10'000, minute = time.whole / 100 % 100;
    const uint32_t second = time.whole % 100;
    if (time.isNegative || hour > 23 || minute > 59 || second > 59) return fields.require(false);
    PositionBlock& at = fields.fix.position;
    at.hour = static_cast<uint8_t>(hour);
    at.minute = static_cast<uint8_t>(minute);
    at.second = static_cast<uint8_t>(second);
}

void readDate(Fields& fields) {
    const Number date = fields.number();
    const uint32_t day = date.whole / 10'000, month = date.whole / 100 % 100;
    if (date.isNegative || day < 1 || day > 31 || month < 1 || month > 12) {
        return fields.require(false);
    }
    PositionBlock& at = fields.fix.position;
    at.day = static_cast<uint8_t>(day);
    at.month = static_cast<uint8_t>(month);
    at.year = static_cast<uint8_t>(date.whole % 100);
}

struct Axis {
    uint32_t mostDegrees;
    char positiveLetter, negativeLetter;
    Hemisphere positive, negative;
};
constexpr Axis LATITUDE{89, 'N', 'S', HEMISPHERE_NORTH, HEMISPHERE_SOUTH};
constexpr Axis LONGITUDE{179, 'E', 'W', HEMISPHERE_EAST, HEMISPHERE_WEST};

// False: there is none, or none that exists.
bool readCoordinate(Fields& fields, const Axis& axis, GeoPosPart* part) {
    const Number value = fields.number();
    const char letter = fields.letter();
    const bool hasSide = letter == axis.positiveLetter || letter == axis.negativeLetter;
    if (value.isNegative || value.whole / 100 > axis.mostDegrees || value.whole % 100 > 59 ||
        (letter != 0 && !hasSide)) {
        *part = {.hemisphere = axis.positive};
        fields.require(false);
        return false;
    }
    part->degrees = static_cast<uint16_t>(value.whole / 100);
    part->minutes = static_cast<uint16_t>(value.whole % 100);
    part->fraction = value.fraction;
    if (hasSide) part->hemisphere = letter == axis.positiveLetter ? axis.positive : axis.negative;
    return value.isPresent;
}

bool readPlace(Fields& fields) {
    PositionBlock& at = fields.fix.position;
    const bool hasLatitude = readCoordinate(fields, LATITUDE, &at.latitude);
    return readCoordinate(fields, LONGITUDE, &at.longitude) && hasLatitude;
}

// What is out of range stays zero.
bool readDecimal(Fields& fields, uint32_t most, int16_t* whole, int16_t* tenths) {
    const Number value = fields.number();
    const bool fits = !value.isNegative && value.whole <= most;
    fields.require(fits);
    *whole = static_cast<int16_t>(fits ? value.whole : 0);
    *tenths = fits ? value.tenths() : 0;
    return fits;
}

void readVariation(Fields& fields) {
    PositionBlock& at = fields.fix.position;
    const bool fits = readDecimal(fields, 359, &at.variationDegrees, &at.variationTenths);
    const char letter = fields.letter();
    at.variationDirection = fits && letter == 'W' ? HEMISPHERE_WEST : HEMISPHERE_EAST;
    if (letter == 0 || letter == 'E' || letter == 'W') return;
    at.variationDegrees = at.variationTenths = 0;
    fields.require(false);
}

Number readMetres(Fields& fields) {
    const Number metres = fields.number();
    const char unit = fields.letter();
    fields.require(unit == 0 || unit == 'M');
    return metres;
}

// --- Sentences

void setTalker(char* sentence, char talker) {
    char* digits = strrchr(sentence, '*');
    uint32_t sum;
    if (!digits || strlen(++digits) < 2 || !baseLib_ParseHex(2, digits, &sum)) return;
    const char before = std::exchange(sentence[TALKER_AT], talker);
    baseLib_ByteToHex(static_cast<uint8_t>(sum ^ before ^ talker), digits);
}

char talkerOf(const char* name) {
    return name[0] == 'G' && (name[1] == 'L' || name[1] == 'N') ? name[1] : 'P';
}

bool isWanted(std::string_view type) {
    return self.wanted.listener && type == std::string_view(self.wanted.name + 2, 3);
}

void tellListener(char* sentence) {
    const char spoken = talkerOf(sentence + 1), wanted = talkerOf(self.wanted.name);
    if (spoken == 'P' && wanted == 'L') return;
    if (spoken != wanted) setTalker(sentence, wanted);
    std::exchange(self.wanted.listener, nullptr)(sentence);
}

SentenceKind kindOf(std::string_view type) {
    if (type == "RMC") return SENTENCE_RMC;
    if (type == "GGA") return SENTENCE_GGA;
    return type == "GSA" ? SENTENCE_GSA : SENTENCE_NONE;
}

bool hasRightChecksum(std::string_view sentence) {
    uint8_t sum = 0;
    for (const char character : sentence.substr(1, sentence.size() - 4)) sum ^= character;
    uint32_t given;
    return baseLib_ParseHex(2, &sentence[sentence.size() - 2], &given) && given == sum;
}

// A sentence that was cut stands before the one that ends the line.
bool onLine() {
    constexpr size_t SHORTEST = sizeof "$GPRMC,*00" - 1;
    const std::string_view line(self.line.items, self.line.size() - 1);
    self.line.back() = '\0';
    if (line.size() < SHORTEST || line[line.size() - 3] != '*') return false;
    for (size_t at = 0; at <= line.size() - SHORTEST; at++) {
        if (line[at] != '$') continue;
        const std::string_view sentence = line.substr(at), type = sentence.substr(TYPE_AT, 3);
        const SentenceKind sentenceKind = kindOf(type);
        if (!hasRightChecksum(sentence) || sentence.rfind('$') != 0) {
            self.checksumErrors += sentenceKind != SENTENCE_NONE;
            continue;
        }
        if (sentenceKind != SENTENCE_NONE) gps_HandleSentence(sentenceKind, &self.line[at]);
        if (isWanted(type)) tellListener(&self.line[at]);
        return true;
    }
    return false;
}

// --- Frames

void onHardwareState(uint8_t antenna) {
    constexpr uint8_t ANTENNA_SHORTED = 3;  // and 4: open
    if (antenna >= ANTENNA_SHORTED) sysErr_Record(ERROR_ANTENNA, antenna);
    gps_StartAidingUpload();
}

void onAcknowledgement(bool isTaken, UbxBytes payload) {
    if (!std::exchange(self.awaitsGnssAck, false) || payload.size() < 2) return;
    if (!std::ranges::equal(payload.first(2), Be16{UBX_CFG_GNSS}.bytes)) return;
    uint8_t stored;
    if (!persStore_ReadItem(PERS_ITEM_POSITION_OPTION, &stored, sizeof stored)) stored = true;
    if (stored == isTaken || !persStore_BeginWrite()) return;
    stored = isTaken;
    persStore_WriteItem(PERS_ITEM_POSITION_OPTION, &stored, sizeof stored);
    persStore_EndWrite();
}

void onFrame(uint16_t message, UbxBytes payload) {
    switch (message) {
        case UBX_MON_HW:
            if (payload.size() == 60 || payload.size() == 68) onHardwareState(payload[20]);
            return;
        case UBX_MON_RF:
            if (payload.size() > 27) onHardwareState(payload[6]);
            return;
        case UBX_MON_VER:
            return ubx_OnMonVer(payload);
        case UBX_AID_ALM:
        case UBX_AID_EPH:
        case UBX_AID_HUI:
            return gps_OnAidingAnswer(static_cast<UbxMessage>(message), payload);
        case UBX_MGA_DBD:
            return gps_OnDatabaseRecord(payload);
        case UBX_MGA_ACK:
            return gps_OnDatabaseAck(payload);
        case UBX_ACK_ACK:
        case UBX_ACK_NAK:
            return onAcknowledgement(message == UBX_ACK_ACK, payload);
    }
}

// --- The stream. Each gives true at the end of something intact.

void hunt(uint8_t byte) {
    self.protocol = HUNTING;
    if (byte == '$') self.protocol = IN_SENTENCE;
    if (byte == UBX_SYNC_1) self.protocol = IN_FRAME;
    self.line[0] = '$';
    self.frame[0] = UBX_SYNC_1;
    self.line.count = self.frame.count = 1;
}

bool continueSentence(uint8_t byte) {
    if (!self.line.add(static_cast<char>(byte))) {
        hunt(byte);
        return false;
    }
    if (byte != '\r' && byte != '\n') return false;
    self.protocol = HUNTING;
    return onLine();
}

bool continueFrame(uint8_t byte) {
    self.frame.add(byte);
    if (self.frame[1] != UBX_SYNC_2) hunt(byte);
    if (self.frame.size() < sizeof(UbxHead)) return false;
    UbxHead head;
    memcpy(&head, self.frame.items, sizeof head);
    if (head.length > LONGEST_PAYLOAD) self.protocol = HUNTING;
    if (self.frame.size() < sizeof head + head.length + UBX_CHECK_SIZE) return false;
    self.protocol = HUNTING;
    if (!ubx_IsIntact({self.frame.items, self.frame.size()})) return false;
    onFrame(head.message, {self.frame.items + sizeof head, head.length});
    return true;
}

}  // namespace

bool gps_TakeReceiverBytes(std::span<const uint8_t> bytes) {
    bool isReadable = false;
    for (const uint8_t byte : bytes) {
        switch (self.protocol) {
            case HUNTING:
                hunt(byte);
                break;
            case IN_SENTENCE:
                isReadable |= continueSentence(byte);
                break;
            case IN_FRAME:
                isReadable |= continueFrame(byte);
                break;
        }
    }
    return isReadable;
}

void gps_ResetReceiverInput() { self.protocol = HUNTING; }
uint32_t gps_ChecksumErrorCount() { return self.checksumErrors; }

void gps_ParseRmc(const char* text, PositionFix* fix) {
    PositionBlock& at = fix->position;
    Fields fields = fieldsOf(text, fix);
    fix->hasRmc = true;
    readTime(fields);
    const char status = fields.letter();
    if (status != 'A') at.status = status == 'V' ? FIX_VOID : FIX_NONE;
    if (!readPlace(fields)) at.status = FIX_NONE;
    readDecimal(fields, INT16_MAX, &at.speedKnots, &at.speedTenths);
    readDecimal(fields, 359, &at.courseDegrees, &at.courseTenths);
    readDate(fields);
    readVariation(fields);
}

void gps_ParseGga(const char* text, PositionFix* fix) {
    PositionBlock& at = fix->position;
    Fields fields = fieldsOf(text, fix);
    fix->hasGga = true;
    readTime(fields);
    const bool hasPlace = readPlace(fields);
    const char quality = fields.letter();
    if (quality != '1' && quality != '2') at.status = quality == '0' ? FIX_VOID : FIX_NONE;
    if (!hasPlace) at.status = FIX_NONE;
    at.satellitesUsed = at.satellitesLatest = static_cast<uint16_t>(fields.number().whole);
    readDecimal(fields, INT16_MAX, &at.hdop, &at.hdopTenths);

    const Number altitude = readMetres(fields);
    const auto whole = static_cast<int32_t>(altitude.whole);
    const int32_t metres = altitude.isNegative ? -whole : whole;
    at.altitudeMetres = static_cast<int16_t>(std::clamp<int32_t>(metres, INT16_MIN, INT16_MAX));
    at.altitudeTenths = altitude.tenths();
    fields.require(at.altitudeMetres == metres);
    readMetres(fields);  // the geoid's height
}

void gps_SetSentenceListener(const SentenceWanted& wanted) {
    if (!self.wanted.listener) self.wanted = wanted;
}
void gps_ClearSentenceListener() { self.wanted.listener = nullptr; }

void gps_SetTalkerRewrite(GnssMode mode) { self.rewrite = mode; }

void gps_RewriteTalker(char* sentence) {
    if (self.rewrite == GNSS_MODE_NONE || strlen(sentence) <= TALKER_AT) return;
    if (sentence[TALKER_AT] == 'N') setTalker(sentence, self.rewrite == GNSS_MODE_GPS ? 'P' : 'L');
}

void gps_AwaitGnssAck() { self.awaitsGnssAck = true; }
