#include "tools/bearer/exampleBearer.h"

#include <cstdio>
#include <cstdlib>
#include <sstream>

namespace {

using std::string;
using std::to_string;

constexpr uint32_t TALK_SILENT = 1, TALK_TALKING = 3;
constexpr uint32_t RINGING = 180, CONNECTED = 200, OVER = 487;
constexpr int32_t MESSAGE_ON_ITS_WAY = 1, MESSAGE_RECEIVED = 5, MESSAGE_ANSWERED = 7;
constexpr int32_t RESPONSE_TAKEN = 1;
constexpr uint32_t IDS_KEPT = 20;  // calls and sent messages can be read for so many further ones
const char* const services[] = {"statuses", "texts", "data"};

// --- Payloads

template <size_t Size>
void setText(bool* has, char (&field)[Size], const string& text) {
    *has = true;
    field[text.copy(field, Size - 1)] = '\0';
}

api_AddressInfo addressOf(const string& uri, const string& text = "") {
    api_AddressInfo address = {.uri_count = 1};
    setText(&address.has_text, address.text, text);
    snprintf(address.uri[0], sizeof address.uri[0], "%s", uri.c_str());
    return address;
}

// In the radio's own numbering: "dmr" or "mpt".
string uriOf(const ExampleBearer& self, const string& rest) {
    return self.radio.substr(0, 3) + rest;
}
api_AddressInfo partnerOf(const ExampleBearer& self) {
    return addressOf(self.partner.empty() ? uriOf(self, "-unit:9001") : self.partner, "Partner");
}

// One item of a list that is the first field of its message.
template <class Item>
string listed(const Item& item) {
    const string bytes = example_Encode(item);
    return string{'\x0A', static_cast<char>(bytes.size())} + bytes;
}

// --- Resources

void show(ExampleBearer& self, const string& path, const string& payload,
          const string& location = "") {
    self.resources[path] = {205, payload, location};
    self.changed(path);
}

// With all that is below it.
void drop(ExampleBearer& self, const string& path) {
    for (const char* below : {"", "/talker", "/content", "/response"}) {
        if (self.resources.erase(path + below) != 0) self.changed(path + below);
    }
}

uint32_t newId(ExampleBearer& self) {
    const uint32_t old = ++self.lastId - IDS_KEPT;
    if (old != self.sessionId) drop(self, "voice/sessions/" + to_string(old));
    for (const string service : services) drop(self, service + "/messages/send/" + to_string(old));
    return self.lastId;
}

void showNetwork(ExampleBearer& self) {
    api_RadioNetworkStatus status = {.has_detail = true,
                                     .detail = self.hasService ? 1u : 5u,
                                     .has_sub_detail = true,
                                     .sub_detail = self.hasService,
                                     .has_type = true,
                                     .type = self.networkType};
    setText(&status.has_name, status.name, self.name);
    show(self, "network", example_Encode(status));
}

// --- Calls

string sessionPath(const ExampleBearer& self) {
    return "voice/sessions/" + to_string(self.sessionId);
}

void showTalk(ExampleBearer& self, bool talks) {
    api_RadioStatus status = {.has_transmitting = true,
                              .transmitting = talks,
                              .has_rssi = true,
                              .rssi = -60,
                              .has_percent = true,
                              .percent = 80};
    setText(&status.has_name, status.name, "RSSI");
    show(self, "voice/talk",
         example_Encode(api_TalkStatus{true, talks ? TALK_TALKING : TALK_SILENT}));
    show(self, "radio", example_Encode(status));
}

void setTalk(ExampleBearer& self, bool talks) {
    const auto before = example_Decode<api_TalkStatus>(self.resources["voice/talk"].payload);
    if (talks != (before.state == TALK_TALKING)) self.print(talks ? "talk" : "talk over");
    showTalk(self, talks);
}

void showTalker(ExampleBearer& self, bool talks) {
    const api_TalkerStatus status = {
        .has_talker = talks, .talker = partnerOf(self), .has_remote = true, .remote = talks};
    show(self, sessionPath(self) + "/talker", example_Encode(status));
}

void showProgress(ExampleBearer& self, uint32_t progress) {
    self.session.progress = progress;
    show(self, sessionPath(self), example_Encode(self.session));
    const api_SessionRef entry = {true, self.sessionId, true, progress};
    show(self, "voice/sessions", progress == OVER ? "" : listed(entry));
}

void endCall(ExampleBearer& self) {
    if (self.sessionId == 0) return;
    setTalk(self, false);
    showProgress(self, OVER);
    self.sessionId = 0;
    self.print("call over");
}

void beginCall(ExampleBearer& self, const api_SessionInfo& session, uint32_t progress) {
    endCall(self);
    self.sessionId = newId(self);
    self.session = session;
    self.session.has_progress = self.session.has_calling = self.session.has_called = true;
    showTalker(self, false);
    showProgress(self, progress);
}

ExampleAnswer dial(ExampleBearer& self, const api_Dial& dial) {
    if (!self.hasService) return {503};
    if (!dial.has_target) return {400};
    beginCall(self,
              {.has_incoming = true,
               .incoming = true,
               .calling = addressOf(self.radio),
               .called = addressOf(dial.target),
               .has_emergency = true,
               .emergency = dial.emergency,
               .has_caller_talks_only = true,
               .caller_talks_only = dial.caller_talks_only},
              self.partnerAnswers);
    self.print(string(dial.emergency ? "emergency call to " : "call to ") + dial.target);
    return {201, "", sessionPath(self)};
}

void callRadio(ExampleBearer& self, const string& group) {
    const string called = group.empty() ? self.radio : uriOf(self, "-group:" + group);
    beginCall(self, {.calling = partnerOf(self), .called = addressOf(called)},
              group.empty() ? RINGING : CONNECTED);
}

ExampleAnswer takeMembership(ExampleBearer& self, uint32_t code) {
    constexpr uint32_t NOT_NOW = 182;
    if (code == RINGING) {
        self.print("ringing");
    } else if (code == CONNECTED) {
        self.print("answered");
        showProgress(self, CONNECTED);
    } else if (code != NOT_NOW) {
        self.print("not answered (" + to_string(code) + ")");
        endCall(self);
    }
    return {204};
}

ExampleAnswer serveVoice(ExampleBearer& self, ExampleMethod method, const string& path,
                         const string& payload) {
    const bool deletes = method == EXAMPLE_DELETE;
    const ExampleAnswer done = {deletes ? 202 : 204};
    if (path == "voice/dialler") return dial(self, example_Decode<api_Dial>(payload));
    if (path == "voice/talk/intent") {
        if (self.sessionId == 0 && !deletes) return {403};
        setTalk(self, !deletes);
        return done;
    }
    if (path == "voice/dtmf-tone") {
        if (!deletes) self.print(string("tone ") + example_Decode<api_DtmfTone>(payload).tone);
        return done;
    }
    if (path != sessionPath(self) + "/membership") return {deletes ? 202 : 404};
    if (!deletes) return takeMembership(self, example_Decode<api_MembershipAnswer>(payload).code);
    const bool isOfGroup = string(self.session.called.uri[0]).find("-group:") != string::npos;
    if (isOfGroup && self.groupsTalkOn) {
        self.print("goes on without the radio");
    } else {
        endCall(self);
    }
    return done;
}

// --- Messages

void showReceived(ExampleBearer& self, const string& service) {
    api_MessageList list{};
    for (const uint32_t id : self.received[service]) {
        if (list.id_count < 10) list.id[list.id_count++] = id;
    }
    show(self, service + "/messages/received", example_Encode(list));
}

// To the radio. A status has no content beside it.
void deliver(ExampleBearer& self, const string& service, const string& message,
             const string& content) {
    self.received[service].push_back(newId(self));
    const string path = service + "/messages/received/" + to_string(self.lastId);
    show(self, path, message);
    if (!content.empty()) show(self, path + "/content", content);
    showReceived(self, service);
}

void deliverContent(ExampleBearer& self, const string& service, const string& content) {
    const api_BearerMessageInfo info = {true, MESSAGE_RECEIVED, true, addressOf(self.radio),
                                        true, partnerOf(self)};
    deliver(self, service, example_Encode(info), content);
}

void deliverText(ExampleBearer& self, const string& words) {
    api_BearerTextContent content{};
    setText(&content.has_text, content.text, words);
    deliverContent(self, "texts", example_Encode(content));
}

void deliverStatus(ExampleBearer& self, uint32_t status, bool isAlarm = false) {
    constexpr int32_t ALARM = 3;
    api_StatusMessage message = {true, MESSAGE_RECEIVED,      true, status,
                                 true, addressOf(self.radio), true, partnerOf(self)};
    message.has_origin = isAlarm;
    message.origin = ALARM;
    deliver(self, "statuses", example_Encode(message), "");
}

// From the radio: it has arrived at once, if the partner is there.
ExampleAnswer takeMessage(ExampleBearer& self, const string& service, const string& payload) {
    if (!self.hasService) return {503};
    const string path = service + "/messages/send/" + to_string(newId(self));
    if (service == "statuses") {
        const auto sent = example_Decode<api_StatusMessageSendRequest>(payload);
        self.print(string("status to ") + sent.to + ": " + to_string(sent.status));
        show(self, path, example_Encode(api_StatusMessage{true, MESSAGE_RECEIVED}));
        if (!sent.has_origin) deliverStatus(self, sent.status);
        return {201, "", path};
    }
    if (!self.delivers) {
        show(self, path, example_Encode(api_BearerMessageInfo{true, MESSAGE_ON_ITS_WAY}));
        return {201, "", path};
    }
    show(self, path, example_Encode(api_BearerMessageInfo{true, MESSAGE_ANSWERED}));
    show(self, path + "/response", example_Encode(api_BearerMessageResponse{true, RESPONSE_TAKEN}));
    if (service == "texts") {
        const auto sent = example_Decode<api_BearerTextSend>(payload);
        self.print(string("text to ") + sent.to + ": " + sent.content.text);
        deliverText(self, sent.content.text);
    } else {
        const auto sent = example_Decode<api_BearerMessageSend>(payload);
        self.print(string("data to ") + sent.to + ": " + to_string(sent.content.content.size) +
                   " bytes");
        deliverContent(self, service, example_Encode(sent.content));
    }
    return {201, "", path};
}

ExampleAnswer serveMessages(ExampleBearer& self, const string& service, ExampleMethod method,
                            const string& path, const string& payload) {
    if (path == service + "/messages/send") return takeMessage(self, service, payload);
    if (method == EXAMPLE_DELETE) return {202};
    for (const uint32_t id : self.received[service]) {
        const string message = service + "/messages/received/" + to_string(id);
        if (path != message + "/response") continue;
        // The first field of both kinds of response.
        const int32_t response = example_Decode<api_BearerMessageResponse>(payload).response;
        if (response != RESPONSE_TAKEN) self.print("not taken (" + to_string(response) + ")");
        std::erase(self.received[service], uint32_t{id});
        drop(self, message);
        showReceived(self, service);
        return {204};
    }
    return {404};
}

// --- The rest

ExampleAnswer takePresence(ExampleBearer& self, bool present) {
    if (present != self.isTaken) self.print(present ? "taken" : "released");
    self.isTaken = present;
    return {204};
}

ExampleAnswer takePosition(ExampleBearer& self, const api_BearerLocationReport& report) {
    char line[160];
    snprintf(line, sizeof line, "position to %s: %.5f %.5f%s", report.to, report.location.lat,
             report.location.lon, report.emergency ? ", in an emergency" : "");
    self.print(line);
    return {201};
}

ExampleAnswer divert(ExampleBearer& self, ExampleMethod method, const string& path,
                     const string& payload) {
    if (method == EXAMPLE_DELETE) {
        self.print(path.substr(path.find('/') + 1) + " diversion cancelled");
        return {202};
    }
    self.print(string("diversion to ") + example_Decode<api_AddressUri>(payload).uri);
    return {201};
}

void offerGroups(ExampleBearer& self, const string& numbers) {
    std::istringstream words(numbers);
    string list;
    for (uint32_t group; words >> group;) {
        api_SubscriptionItem item{};
        setText(&item.has_uri, item.uri, uriOf(self, "-group:" + to_string(group)));
        setText(&item.has_text, item.text, "Group " + to_string(group));
        list += listed(item);
    }
    const string path = "groups/" + to_string(newId(self));
    drop(self, self.resources["groups"].location);
    show(self, path, list);
    show(self, "groups", "", path);
}

bool isNumber(const string& text) {
    return !text.empty() && text.size() < 9 && text.find_first_not_of("0123456789") == text.npos;
}

}  // namespace

void ExampleBearer::start() {
    showNetwork(*this);
    showTalk(*this, false);
    for (const char* path : {"voice/sessions", "affiliation", "groups"}) show(*this, path, "");
    for (const string service : services) showReceived(*this, service);
}

string ExampleBearer::registration(const string& base) const {
    api_BearerRegistrationInfo info = {.has_uris = true};
    api_BearerUris& uris = info.uris;
    setText(&info.has_id, info.id, name);
    setText(&uris.has_radio, uris.radio, base + "/radio");
    setText(&uris.has_network, uris.network, base + "/network");
    setText(&uris.has_voice, uris.voice, base + "/voice");
    setText(&uris.has_presence, uris.presence, base + "/presence");
    setText(&uris.has_affiliation, uris.affiliation, base + "/affiliation");
    setText(&uris.has_location, uris.location, base + "/location");
    setText(&uris.has_statuses, uris.statuses, base + "/statuses");
    setText(&uris.has_texts, uris.texts, base + "/texts");
    setText(&uris.has_groups, uris.groups, base + "/groups");
    setText(&uris.has_short_data, uris.short_data, base + "/data");
    setText(&uris.has_diversion, uris.diversion, base + "/diversion");
    return example_Encode(info);
}

void ExampleBearer::onIdentity(const string& payload) {
    const auto identity = example_Decode<api_Identity>(payload);
    if (identity.has_uri) radio = identity.uri;
}

void ExampleBearer::onSubscriptions(const string& payload) {
    if (payload == resources["affiliation"].payload) return;
    string line = "groups";
    const auto note = [](pb_istream_t* stream, const pb_field_t*, void** to) {
        api_SubscriptionItem item{};
        if (!pb_decode(stream, api_SubscriptionItem_fields, &item)) return false;
        *static_cast<string*>(*to) += string(" ") + item.uri;
        return true;
    };
    example_Decode(payload, api_Subscriptions{{{.decode = note}, &line}});
    print(line);
    show(*this, "affiliation", payload);  // it serves them all
}

ExampleAnswer ExampleBearer::serve(ExampleMethod method, const string& path,
                                   const string& payload) {
    if (method == EXAMPLE_GET)
        return resources.contains(path) ? resources[path] : ExampleAnswer{404};
    const string endpoint = path.substr(0, path.find('/'));
    if (path == "presence") {
        return takePresence(*this, example_Decode<api_BearerActivation>(payload).present);
    }
    if (path == "location")
        return takePosition(*this, example_Decode<api_BearerLocationReport>(payload));
    if (endpoint == "voice") return serveVoice(*this, method, path, payload);
    if (endpoint == "diversion") return divert(*this, method, path, payload);
    if (received.contains(endpoint)) return serveMessages(*this, endpoint, method, path, payload);
    if (endpoint != "groups") return {404};
    print(method == EXAMPLE_PUT ? "list taken" : "list refused");
    return {method == EXAMPLE_PUT ? 204 : 202};
}

bool ExampleBearer::type(const string& line) {
    const string word = line.substr(0, line.find(' '));
    const string rest = line.substr(std::min(line.size(), word.size() + 1));
    const bool isSwitch = rest == "on" || rest == "off";
    if (word == "call" && (rest.empty() || isNumber(rest))) {
        callRadio(*this, rest);
    } else if (word == "talk" && isSwitch) {
        if (sessionId != 0) showTalker(*this, rest == "on");
    } else if (line == "hangup") {
        endCall(*this);
    } else if (word == "text" && !rest.empty()) {
        deliverText(*this, rest);
    } else if (word == "status" && isNumber(rest)) {
        deliverStatus(*this, static_cast<uint32_t>(atoi(rest.c_str())));
    } else if (line == "alarm") {
        deliverStatus(*this, 0, true);
    } else if (word == "service" && isSwitch) {
        hasService = rest == "on";
        showNetwork(*this);
    } else if (word == "groups") {
        offerGroups(*this, rest);
    } else {
        return false;
    }
    return true;
}
