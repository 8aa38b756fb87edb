#include "tools/panel/server.h"

#include <arpa/inet.h>
#include <microhttpd.h>

#include <csignal>
#include <cstdio>
#include <cstdlib>

#include "pageFiles.h"
#include "tools/panel/radios.h"

namespace {

constexpr size_t LONGEST_BODY = 256;
constexpr unsigned MOST_CONNECTIONS = 64;
constexpr unsigned IDLE_SECONDS = 10;
constexpr int LOOK_AT_KEYS_MS = 50;
constexpr std::string_view RADIOS = "/radios/";

constexpr struct {
    const char* path;
    const char* type;
    const char* content;
} files[] = {
    {"/", "text/html; charset=utf-8", PAGE_HTML},
    {"/panel.css", "text/css; charset=utf-8", PAGE_CSS},
    {"/panel.js", "text/javascript; charset=utf-8", PAGE_JS},
    {"/favicon.ico", "image/svg+xml", PAGE_SVG},
};

constexpr const char* headers[][2] = {
    {"Content-Security-Policy", "default-src 'self'; frame-ancestors 'none'"},
    {"X-Content-Type-Options", "nosniff"},
    {"Cross-Origin-Resource-Policy", "same-origin"},
    {"Cache-Control", "no-store"},
};

struct {
    std::string port;
    volatile sig_atomic_t ends;
} self;

// The Host keeps out a page whose name was made to lead here, the Origin one that names this place.
bool isOwnPage(MHD_Connection* connection) {
    const char* host = MHD_lookup_connection_value(connection, MHD_HEADER_KIND, "Host");
    const char* origin = MHD_lookup_connection_value(connection, MHD_HEADER_KIND, "Origin");
    if (host == nullptr) return false;
    if (host != "127.0.0.1:" + self.port && host != "localhost:" + self.port) return false;
    return origin == nullptr || origin == std::string("http://") + host;
}

HttpAnswer answerTo(const std::string& method, const std::string& path, const std::string& body) {
    if (method == "POST" && path.starts_with(RADIOS)) {
        return radios_Do(path.substr(RADIOS.size()), body);
    }
    if (method != "GET" && method != "HEAD") return {MHD_HTTP_FORBIDDEN, "not with this method\n"};
    if (path == "/radios") return {MHD_HTTP_OK, radios_Json(), "application/json"};
    for (const auto& file : files) {
        if (path == file.path) return {MHD_HTTP_OK, file.content, file.type};
    }
    return {MHD_HTTP_NOT_FOUND, "there is no such page\n"};
}

MHD_Result respond(MHD_Connection* connection, HttpAnswer answer) {
    MHD_Response* response = MHD_create_response_from_buffer(answer.body.size(), answer.body.data(),
                                                             MHD_RESPMEM_MUST_COPY);
    MHD_add_response_header(response, "Content-Type", answer.type);
    for (const auto& [name, value] : headers) MHD_add_response_header(response, name, value);
    const MHD_Result result = MHD_queue_response(connection, answer.status, response);
    MHD_destroy_response(response);
    return result;
}

// Called for a request's headers, for each piece of its body, and at its end.
MHD_Result onRequest(void*, MHD_Connection* connection, const char* path, const char* method,
                     const char*, const char* piece, size_t* pieceSize, void** kept) {
    if (*kept == nullptr) {
        if (!isOwnPage(connection)) {
            return respond(connection, {MHD_HTTP_FORBIDDEN, "only for the panel's own page\n"});
        }
        *kept = new std::string;
        return MHD_YES;
    }
    std::string& body = *static_cast<std::string*>(*kept);
    if (*pieceSize != 0) {
        if (body.size() <= LONGEST_BODY) body.append(piece, std::min(*pieceSize, LONGEST_BODY + 1));
        *pieceSize = 0;
        return MHD_YES;
    }
    if (body.size() > LONGEST_BODY) {
        return respond(connection, {MHD_HTTP_CONTENT_TOO_LARGE, "no command is so long\n"});
    }
    return respond(connection, answerTo(method, path, body));
}

void onRequestEnded(void*, MHD_Connection*, void** kept, MHD_RequestTerminationCode) {
    delete static_cast<std::string*>(*kept);
}

}  // namespace

int server_Run(int listener, const std::string& ownDirectory, const std::string& fellows) {
    sockaddr_in address{};
    socklen_t size = sizeof address;
    MHD_Daemon* daemon = nullptr;
    if (getsockname(listener, reinterpret_cast<sockaddr*>(&address), &size) == 0) {
        daemon = MHD_start_daemon(
            MHD_USE_AUTO, 0, nullptr, nullptr, onRequest, nullptr, MHD_OPTION_LISTEN_SOCKET,
            listener, MHD_OPTION_CONNECTION_LIMIT, MOST_CONNECTIONS, MHD_OPTION_CONNECTION_TIMEOUT,
            IDLE_SECONDS, MHD_OPTION_NOTIFY_COMPLETED, onRequestEnded, nullptr, MHD_OPTION_END);
    }
    if (daemon == nullptr) {
        perror("panel");
        return EXIT_FAILURE;
    }
    self.port = std::to_string(ntohs(address.sin_port));
    radios_Open(ownDirectory, fellows);
    signal(SIGTERM, [](int) { self.ends = true; });
    while (!self.ends) {
        MHD_run_wait(daemon, LOOK_AT_KEYS_MS);
        radios_LetGo(false);
    }
    radios_LetGo(true);  // the other radios go on
    MHD_stop_daemon(daemon);
    return EXIT_SUCCESS;
}
