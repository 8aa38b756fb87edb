// ./radio bearer: the example bearer as a CoAP server, and as a client of the radio's device API.
#include <arpa/inet.h>
#include <coap3/coap.h>
#include <poll.h>
#include <unistd.h>

#include <chrono>
#include <csignal>
#include <cstdio>
#include <cstring>
#include <set>
#include <sstream>

#include "tools/bearer/exampleBearer.h"

namespace {

using Clock = std::chrono::steady_clock;
using namespace std::literals;

constexpr char USAGE[] =
    "./radio bearer        an application that carries a trunked radio's calls and messages over\n"
    "                      a network of its own; it prints what passes and reads typed lines\n"
    "    --coap PORT       the radio whose device API has this port, not 5683\n"
    "    --name ID         it registers under this name, not as \"example\"\n";
constexpr char LINES[] =
    "call [GROUP], talk on|off, hangup, text WORDS, status N, alarm, service on|off, groups N...";
constexpr char THIS_MACHINE[] = "192.0.2.1";  // as the radio sees it
constexpr auto SILENCE = 7s;                  // a radio asks its bearers every 3 s
constexpr auto RETRY = 3s;

enum Request : uint8_t { REGISTER = 1, WITHDRAW, IDENTITY, SUBSCRIPTIONS };  // as tokens

struct {
    ExampleBearer bearer;
    coap_context_t* context;
    coap_session_t* radio;  // the client's side
    uint16_t radioPort = 5683;
    std::string base;
    std::set<std::string> gone;  // resources

    bool isRegistered;
    std::set<std::string> awaited;  // what the radio has yet to ask for before the bearer is ready
    bool saidWaiting;
    Clock::time_point registerAt;
    int exitCode = -1;
} self;

volatile sig_atomic_t interrupted;

void print(const std::string& line) {
    puts(line.c_str());
    fflush(stdout);
}

const uint8_t* bytesOf(const std::string& text) {
    return reinterpret_cast<const uint8_t*>(text.data());
}

std::string payloadOf(const coap_pdu_t* pdu) {
    size_t size;
    const uint8_t* data;
    return coap_get_data(pdu, &size, &data) ? std::string(data, data + size) : "";
}

void addPath(coap_pdu_t* pdu, coap_option_num_t option, const std::string& path) {
    std::istringstream segments(path);
    for (std::string segment; getline(segments, segment, '/');) {
        coap_add_option(pdu, option, segment.size(), bytesOf(segment));
    }
}

void addPayload(coap_pdu_t* pdu, const std::string& payload) {
    const uint8_t format = COAP_MEDIATYPE_APPLICATION_OCTET_STREAM;
    if (payload.empty()) return;
    coap_add_option(pdu, COAP_OPTION_CONTENT_FORMAT, 1, &format);
    coap_add_data(pdu, payload.size(), bytesOf(payload));
}

coap_address_t localAddress(uint16_t port) {
    coap_address_t address;
    coap_address_init(&address);
    address.size = sizeof address.addr.sin;
    address.addr.sin = {AF_INET, htons(port), {htonl(INADDR_LOOPBACK)}};
    return address;
}

// --- The server

void serve(coap_resource_t*, coap_session_t*, const coap_pdu_t* request, const coap_string_t*,
           coap_pdu_t* response) {
    coap_string_t* uri = coap_get_uri_path(request);
    const std::string path = uri ? std::string(uri->s, uri->s + uri->length) : "";
    coap_delete_string(uri);
    const auto method = static_cast<ExampleMethod>(coap_pdu_get_code(request));
    const ExampleAnswer answer = self.bearer.serve(method, path, payloadOf(request));
    coap_pdu_set_code(response, static_cast<coap_pdu_code_t>(COAP_RESPONSE_CODE(answer.code)));
    addPath(response, COAP_OPTION_LOCATION_PATH, answer.location);
    addPayload(response, answer.payload);

    if (self.isRegistered) self.registerAt = Clock::now() + SILENCE;
    if (self.awaited.erase(path) != 0 && self.awaited.empty()) print("ready");
}

void addResource(coap_resource_t* resource) {
    for (const coap_request_t method :
         {COAP_REQUEST_GET, COAP_REQUEST_POST, COAP_REQUEST_PUT, COAP_REQUEST_DELETE}) {
        coap_register_handler(resource, method, serve);
    }
    coap_add_resource(self.context, resource);
}

coap_resource_t* resourceAt(const std::string& path) {
    return coap_get_resource_from_uri_path(self.context, coap_make_str_const(path.c_str()));
}

void onChanged(const std::string& path) {
    if (!self.bearer.resources.contains(path)) {
        self.gone.insert(path);  // later: this may be its own handler
    } else if (coap_resource_t* known = resourceAt(path)) {
        coap_resource_notify_observers(known, nullptr);
    } else {
        coap_resource_t* resource =
            coap_resource_init(coap_make_str_const(path.c_str()), COAP_RESOURCE_FLAGS_NOTIFY_CON);
        coap_resource_set_get_observable(resource, 1);
        addResource(resource);
    }
}

// The port that was free; 0: none.
uint16_t listen() {
    const coap_address_t any = localAddress(0);
    const coap_endpoint_t* endpoint = coap_new_endpoint(self.context, &any, COAP_PROTO_UDP);
    const char* port = endpoint ? strchr(coap_endpoint_str(endpoint), ':') : nullptr;
    return port ? static_cast<uint16_t>(atoi(port + 1)) : 0;
}

// --- The client

void ask(Request request, coap_pdu_code_t method, const std::string& path,
         const std::string& payload = "") {
    coap_pdu_t* pdu = coap_new_pdu(COAP_MESSAGE_NON, method, self.radio);
    const uint8_t token = request;
    coap_add_token(pdu, 1, &token);
    if (method == COAP_REQUEST_CODE_GET) coap_add_option(pdu, COAP_OPTION_OBSERVE, 0, nullptr);
    addPath(pdu, COAP_OPTION_URI_PATH, path);
    addPayload(pdu, payload);
    coap_send(self.radio, pdu);
}

// Also after the radio has fallen silent: it has restarted, and forgotten its bearers.
void registerAtRadio() {
    if (self.isRegistered) print("the radio is silent");
    if (!self.isRegistered && self.registerAt != Clock::time_point{} && !self.saidWaiting) {
        print("waiting for a radio at port " + std::to_string(self.radioPort));
        self.saidWaiting = true;
    }
    self.isRegistered = false;
    self.bearer.type("hangup");
    self.bearer.isTaken = false;
    self.awaited = {"presence", "network", "radio"};
    self.registerAt = Clock::now() + RETRY;
    ask(REGISTER, COAP_REQUEST_CODE_POST, "bearer/v0", self.bearer.registration(self.base));
}

void onRegistered(const coap_pdu_t* answer) {
    if (coap_pdu_get_code(answer) != COAP_RESPONSE_CODE_CREATED) {
        const std::string text = payloadOf(answer);
        const bool isTrunked = coap_pdu_get_code(answer) != COAP_RESPONSE_CODE_SERVICE_UNAVAILABLE;
        fprintf(stderr, "bearer: the radio refuses: %s%s\n",
                text.substr(text.find(':') + 1).c_str(),
                isTrunked ? "" : "; ./radio run --system dmr starts it on another");
        // One that has only just started isn't on its system yet.
        if (!self.saidWaiting) self.exitCode = 1;
        return;
    }
    print("registered  bearer/v0/" + self.bearer.name);
    self.isRegistered = self.saidWaiting = true;
    self.registerAt = Clock::now() + SILENCE;
    ask(IDENTITY, COAP_REQUEST_CODE_GET, "identity/v0");
    ask(SUBSCRIPTIONS, COAP_REQUEST_CODE_GET, "subscriptions/v0");
}

coap_response_t onAnswer(coap_session_t*, const coap_pdu_t*, const coap_pdu_t* answer, coap_mid_t) {
    const coap_bin_const_t token = coap_pdu_get_token(answer);
    const int request = token.length == 1 ? token.s[0] : 0;
    const bool isContent = coap_pdu_get_code(answer) == COAP_RESPONSE_CODE_CONTENT;
    if (request == REGISTER) onRegistered(answer);
    if (request == WITHDRAW) self.isRegistered = false;
    if (request == IDENTITY && isContent) self.bearer.onIdentity(payloadOf(answer));
    if (request == SUBSCRIPTIONS && isContent) self.bearer.onSubscriptions(payloadOf(answer));
    return COAP_RESPONSE_OK;
}

void withdraw() {
    self.bearer.type("hangup");
    for (int tries = 0; tries < 5 && self.isRegistered; tries++) {
        coap_io_process(self.context, COAP_IO_NO_WAIT);
        ask(WITHDRAW, COAP_REQUEST_CODE_DELETE, "bearer/v0/" + self.bearer.name);
        coap_io_process(self.context, 300);
    }
}

// --- The user

// False: there will be no more.
bool readLines() {
    static std::string typed;
    char bytes[512];
    const ssize_t count = read(STDIN_FILENO, bytes, sizeof bytes);
    if (count <= 0) return false;
    typed.append(bytes, static_cast<size_t>(count));
    for (size_t end; (end = typed.find('\n')) != typed.npos; typed.erase(0, end + 1)) {
        if (end > 0 && !self.bearer.type(typed.substr(0, end))) print(LINES);
    }
    return true;
}

bool readOptions(int count, char** words) {
    for (int i = 1; i < count; i += 2) {
        if (i + 1 == count) return false;
        const std::string option = words[i];
        char* end;
        const long port = strtol(words[i + 1], &end, 10);
        if (option == "--name") {
            self.bearer.name = words[i + 1];
        } else if (option == "--coap" && *end == '\0' && port > 0 && port <= UINT16_MAX) {
            self.radioPort = static_cast<uint16_t>(port);
        } else {
            return false;
        }
    }
    return self.bearer.name.size() < sizeof(api_BearerRegistrationInfo::id);
}

void run() {
    pollfd inputs[] = {{coap_context_get_coap_fd(self.context), POLLIN}, {STDIN_FILENO, POLLIN}};
    while (!interrupted && self.exitCode < 0) {
        if (Clock::now() >= self.registerAt) registerAtRadio();
        poll(inputs, std::size(inputs), 100);
        if (inputs[1].revents != 0 && !readLines()) inputs[1].fd = -1;
        coap_io_process(self.context, COAP_IO_NO_WAIT);
        for (const std::string& path : self.gone)
            coap_delete_resource(self.context, resourceAt(path));
        self.gone.clear();
    }
}

}  // namespace

int main(int count, char** words) {
    const bool asksHelp = count == 2 && (words[1] == "--help"sv || words[1] == "-h"sv);
    if (asksHelp || !readOptions(count, words)) {
        fprintf(asksHelp ? stdout : stderr, "%sThe lines: %s\n", USAGE, LINES);
        return asksHelp ? 0 : 2;
    }
    for (const int number : {SIGINT, SIGTERM}) signal(number, [](int) { interrupted = 1; });
    coap_startup();
    coap_set_log_level(LOG_EMERG);  // it takes the usual end of an observation for an alert
    self.context = coap_new_context(nullptr);
    const uint16_t port = self.context ? listen() : 0;
    const coap_address_t radio = localAddress(self.radioPort);
    if (port != 0)
        self.radio = coap_new_client_session(self.context, nullptr, &radio, COAP_PROTO_UDP);
    if (!self.radio) {
        fprintf(stderr, "bearer: no UDP port\n");
        return 1;
    }
    self.base = "coap://" + std::string(THIS_MACHINE) + ":" + std::to_string(port);
    coap_register_response_handler(self.context, onAnswer);
    addResource(coap_resource_unknown_init(serve));  // all that isn't observed
    self.bearer.print = print;
    self.bearer.changed = onChanged;
    self.bearer.start();

    run();
    withdraw();
    coap_free_context(self.context);
    coap_cleanup();
    return self.exitCode < 0 ? 0 : self.exitCode;
}
