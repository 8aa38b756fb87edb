// Makes updates and gives them to a radio over the air: what stands behind `./radio update`.
#include <netinet/in.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <cstdio>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <map>
#include <random>
#include <utility>

#include "personality/pagePlaces.h"
#include "personality/pages.h"
#include "personality/unitLabel.h"
#include "sim/net/loopbackBridge.h"
#include "tools/stateDirectory.h"
#include "tools/update/imagePatch.h"
#include "tools/update/server.h"
#include "tools/update/settingsPatch.h"

namespace {

namespace fs = std::filesystem;
using Words = std::vector<std::string>;

constexpr char USAGE[] =
    "./radio update image VERSION IMAGE [FILE]  makes an image, such as 1.01.00.0000, of FILE's "
    "bytes\n"
    "./radio update make U                      writes an update into the directory U:\n"
    "        --pages OLD NEW                    what differs between two directories of pages\n"
    "        --image OLD NEW                    the patch from one image to another\n"
    "        --unit N                           for that radio of the fleet alone\n"
    "./radio update send U                      gives the running radio its files\n"
    "./radio update activate U [--ask]          the radio takes it, at once or when its user "
    "agrees\n"
    "./radio update rollback U                  the radio goes back to what it was before\n"
    "./radio update status                      its active update, last answer and discovery file\n"
    "./radio update fetch NUMBER FILE           gets a file of an update back\n"
    "./radio update key                         the lines for the pages that give a fleet this "
    "key\n"
    "    --state DIR    the radio that runs with DIR\n"
    "    --key FILE     signs with this key, not with DIR/update.key\n"
    "    --via PORT     over PPP, where ./radio ppp --udp PORT:5690 runs\n"
    "    --entity N     the radio's address for updates, if it isn't that of the default pages\n";

constexpr uint32_t FIRST_ENTITY = 256;  // of the default pages
constexpr uint32_t LARGEST_IMAGE = 0x540000;
constexpr unsigned OPERATION_MS = 180'000, USER_MS = 600'000;

struct Request {
    Words words;
    std::map<std::string, Words> options;

    bool has(const char* option) const { return options.contains(option); }
    std::string value(const char* option, const std::string& otherwise = {}) const {
        return has(option) ? options.at(option)[0] : otherwise;
    }
    std::string state() const { return value("--state", stateDirectory_Default()); }
    std::string keyFile() const { return value("--key", state() + UPDATE_KEY_FILE); }
};

[[noreturn]] void refuse(const std::string& reason, int status = EXIT_FAILURE) {
    fflush(stdout);
    fprintf(stderr, "radio: %s\n", reason.c_str());
    exit(status);
}
void require(const std::string& complaint, const std::string& about = {}) {
    if (!complaint.empty()) refuse(about + complaint);
}

// --- Files

std::string readFile(const std::string& path) {
    std::error_code error;
    std::ifstream file(path, std::ios::binary);
    if (!file || fs::is_directory(path, error))
        refuse(path + ": " + strerror(file ? EISDIR : errno));
    return {std::istreambuf_iterator<char>(file), {}};
}

void writeFile(const std::string& path, const std::string& bytes) {
    std::ofstream file(path, std::ios::binary);
    if (!(file << bytes << std::flush)) refuse(path + ": " + strerror(errno));
}

std::string nameOf(uint32_t sufi) {
    char name[9];
    snprintf(name, sizeof name, "%08X", sufi);
    return name;
}

std::optional<uint32_t> sufiOf(const std::string& name) {
    if (name.size() != 8 || !std::ranges::all_of(name, isxdigit)) return {};
    return static_cast<uint32_t>(std::stoul(name, nullptr, 16));
}

std::map<uint32_t, fs::path> filesIn(const std::string& directory) {
    std::map<uint32_t, fs::path> files;
    std::error_code error;
    for (const fs::directory_entry& entry : fs::directory_iterator(directory, error)) {
        const fs::path& path = entry.path();
        const std::optional<uint32_t> sufi = sufiOf(path.stem());
        if (sufi && path.extension() == ".dat") files[*sufi] = path;
    }
    return files;
}

// The manifest first.
std::vector<UpdateFile> readUpdate(const std::string& directory) {
    std::vector<UpdateFile> files;
    for (const auto& [sufi, path] : filesIn(directory)) files.push_back({sufi, readFile(path)});
    std::ranges::stable_partition(files, &UpdateFile::isManifest);
    if (files.empty() || !files[0].isManifest())
        refuse(directory + " holds no update; ./radio update make writes one");
    return files;
}

// --- Making

void makeImage(const Request& request) {
    const Words& words = request.words;
    if (!updateFiles_IsVersion(words[1]))
        refuse("a version looks like 1.01.00.0000, not like " + words[1]);
    const std::string image =
        updateFiles_Image(words[1], words.size() > 3 ? readFile(words[3]) : "");
    if (image.size() > LARGEST_IMAGE)
        refuse(words[3] + " is larger than the radio's room for its software");
    writeFile(words[2], image);
}

Personality readPages(const std::string& directory, unsigned unit) {
    Complaints complaints;
    Personality pages = pages_Read(SCHEMA_PAGE, directory, complaints, unit);
    for (const std::string& complaint : complaints) fprintf(stderr, "%s\n", complaint.c_str());
    if (!complaints.empty()) exit(EXIT_FAILURE);
    return pages;
}

bool haveSameName(const Personality& one, const Personality& other) {
    const SchemaTable& header = *one.schema->find("header");
    return one.of(header)[0].fields == other.of(header)[0].fields;
}

std::string settingsPayload(const Request& request) {
    const Words& directories = request.options.at("--pages");
    const std::optional<unsigned> unit = unitLabel_Parse(request.value("--unit", "1"));
    if (!unit) refuse("--unit is a number from 1 to " + std::to_string(FLEET_UNITS));
    const unsigned otherUnit = *unit == 1 ? 2 : 1;  // the pages may be for a small fleet
    const Personality before = readPages(directories[0], *unit),
                      after = readPages(directories[1], *unit),
                      other = readPages(directories[0], otherUnit);
    const bool isForOne = request.has("--unit");
    const std::string patch = settingsPatch_Make(before, after, isForOne ? &other : nullptr);
    if (patch.empty()) refuse(directories[0] + " and " + directories[1] + " say the same");
    if (!isForOne && patch != settingsPatch_Make(other, readPages(directories[1], otherUnit))) {
        refuse("this change differs from radio to radio; make an update for each with --unit N");
    }
    if (haveSameName(before, after)) {
        fprintf(stderr,
                "Give %s another name (personality, in the table header): then a radio that misses "
                "this update refuses the next one, and doesn't end between the two\n",
                directories[1].c_str());
    }
    return patch;
}

std::string versionOfImage(const std::string& path) {
    const std::string version = updateFiles_VersionOf(readFile(path));
    if (version.empty()) refuse(path + " is no image; ./radio update image makes one");
    return version;
}

UpdateKey readKey(const Request& request) {
    std::error_code error;
    if (!request.has("--key") && !fs::exists(request.keyFile(), error))
        refuse("no radio has run in " + request.state() +
               ", so it has no key; ./radio run starts one");
    const std::optional<UpdateKey> key = updateKey_Read(request.keyFile());
    if (!key) exit(EXIT_FAILURE);
    return *key;
}

void make(const Request& request) {
    if (!request.has("--pages") && !request.has("--image"))
        refuse("make needs --pages OLD NEW, --image OLD NEW or both", 2);
    const UpdateKey key = readKey(request);
    const uint32_t manifest = std::random_device()() % 0x0FFFFFFF << 4;
    std::vector<UpdateFile> files;
    std::string version;
    if (request.has("--pages")) {
        files.push_back(updateFiles_Signed(manifest + 1, OTAP_FILE_DATABASE_PATCH,
                                           settingsPayload(request), key));
    }
    if (request.has("--image")) {
        const Words& images = request.options.at("--image");
        version = versionOfImage(images[0]);
        versionOfImage(images[1]);
        const std::string patch = imagePatch_Make(fs::absolute(images[0]), fs::absolute(images[1]));
        if (patch.empty()) exit(EXIT_FAILURE);
        files.push_back(updateFiles_Signed(
            manifest + 2, OTAP_FILE_INSTALLABLE,
            updateFiles_Installable(OTAP_IMAGE_PATCH, OTAP_REGION_FIRMWARE, patch), key));
    }
    files.insert(files.begin(), updateFiles_Signed(manifest, OTAP_FILE_MANIFEST,
                                                   updateFiles_Manifest(files, version), key));

    const std::string& directory = request.words[1];
    std::error_code error;
    fs::create_directories(directory, error);
    for (const auto& [sufi, path] : filesIn(directory)) fs::remove(path, error);
    for (const UpdateFile& file : files) {
        const std::string path = directory + "/" + nameOf(file.sufi) + ".dat";
        const char* const contents[] = {"manifest", "settings", "image"};
        writeFile(path, file.bytes);
        printf("%-8s %s, %zu bytes\n", contents[file.sufi - manifest], path.c_str(),
               file.bytes.size());
    }
}

void printKey(const Request& request) {
    const char* separator = "\notap\n   publicKey  ";  // a page's tables are paragraphs
    for (const uint8_t byte : readKey(request).point)
        printf("%s%u", std::exchange(separator, ","), byte);
    printf("\n");
}

// --- The link

sockaddr_in onThisMachine(uint16_t port) {
    return {.sin_family = AF_INET, .sin_port = htons(port), .sin_addr = {htonl(INADDR_LOOPBACK)}};
}

uint32_t numberOf(const Request& request, const char* option, uint32_t otherwise, uint32_t most) {
    if (!request.has(option)) return otherwise;
    const auto number = text_Number(request.value(option));
    if (!number || *number < 0 || *number > most)
        refuse(std::string(option) + " needs a number up to " + std::to_string(most), 2);
    return static_cast<uint32_t>(*number);
}

UpdateServer connect(const Request& request) {
    const std::string state = request.state();
    require(stateDirectory_CheckRunning(state));
    uint16_t ownPort = 0;
    std::ifstream(state + BRIDGE_UPDATE_PORT_FILE) >> ownPort;
    const sockaddr_in radio =
        onThisMachine(static_cast<uint16_t>(numberOf(request, "--via", ownPort, UINT16_MAX)));
    // Over PPP the radio answers to the port that its pages name.
    const sockaddr_in own = onThisMachine(request.has("--via") ? BRIDGE_UPDATE_PORT : 0);
    const int fd = socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    if (bind(fd, reinterpret_cast<const sockaddr*>(&own), sizeof own) != 0) {
        refuse("port " + std::to_string(ntohs(own.sin_port)) + ": " + strerror(errno));
    }
    UpdateLink link;
    link.send = [=](const std::string& datagram) {
        sendto(fd, datagram.data(), datagram.size(), 0, reinterpret_cast<const sockaddr*>(&radio),
               sizeof radio);
    };
    link.receive = [=](unsigned ms) -> std::optional<std::string> {
        pollfd looked{fd, POLLIN, 0};
        char bytes[2048];
        const ssize_t size =
            poll(&looked, 1, static_cast<int>(ms)) > 0 ? recv(fd, bytes, sizeof bytes, 0) : -1;
        if (size >= 0) return std::string(bytes, static_cast<size_t>(size));
        if (!stateDirectory_CheckRunning(state).empty())
            refuse("the radio has ended; the same command goes on where this one was");
        return {};
    };
    link.nowMs = [] {
        const auto time = std::chrono::steady_clock::now().time_since_epoch();
        return static_cast<uint64_t>(
            std::chrono::duration_cast<std::chrono::milliseconds>(time).count());
    };
    return {link, numberOf(request, "--entity", FIRST_ENTITY + unitLabel_Read(state), 0xFFFFFF)};
}

// --- With the radio

void showProgress(uint32_t sufi, size_t done, size_t all) {
    constexpr size_t WIDTH = 30;
    const size_t filled = all == 0 ? WIDTH : done * WIDTH / all;
    printf("\r%s [%s%s]", nameOf(sufi).c_str(), std::string(filled, '#').c_str(),
           std::string(WIDTH - filled, ' ').c_str());
    fflush(stdout);
}

void send(const Request& request) {
    const std::vector<UpdateFile> files = readUpdate(request.words[1]);
    UpdateServer server = connect(request);
    for (const UpdateFile& file : files) {
        const bool isSeen = isatty(STDOUT_FILENO);
        const std::string complaint = server_Send(server, file, [&](size_t done, size_t all) {
            if (isSeen) showProgress(file.sufi, done, all);
        });
        if (isSeen) printf("\n");
        require(complaint, nameOf(file.sufi) + ".dat: ");
    }
    printf("sent\n");
}

void activate(const Request& request) {
    const uint32_t manifest = readUpdate(request.words[1])[0].sufi;
    const bool asks = request.has("--ask");
    UpdateServer server = connect(request);
    const auto waits = [asks] {
        printf("%s\n", asks ? "waiting for the radio's user"
                            : "the radio prepares it, or waits for the end of speech, a call "
                              "or a low battery");
        fflush(stdout);
    };
    require(server_Activate(server, manifest, asks ? OTAP_ASK_USER : OTAP_AT_ONCE,
                            asks ? USER_MS : OPERATION_MS, waits));
    printf("activated\n");
}

void rollBack(const Request& request) {
    const uint32_t manifest = readUpdate(request.words[1])[0].sufi;
    UpdateServer server = connect(request);
    require(server_RollBack(server, manifest, OPERATION_MS));
    printf("rolled back\n");
}

void status(const Request& request) {
    UpdateServer server = connect(request);
    UpdateStatus told;
    require(server_Status(server, &told));
    printf("active     %s\n", told.active == OTAP_NO_SUFI ? "none" : nameOf(told.active).c_str());
    const std::string answer = nameOf(told.last) + ": " + server_ResultInWords(told.result, false);
    printf("answer     %s\n", told.last == OTAP_NO_SUFI ? "none" : answer.c_str());
    std::string discovery;
    require(server_Discovery(server, &discovery));
    const std::string path = request.state() + "/discovery";
    writeFile(path, discovery);
    printf("discovery  %s, %zu bytes\n", path.c_str(), discovery.size());
}

void fetch(const Request& request) {
    const std::optional<uint32_t> sufi = sufiOf(request.words[1]);
    if (!sufi) refuse("a file's number has eight hex digits, as in its name", 2);
    UpdateServer server = connect(request);
    UpdateFile file{*sufi};
    require(server_Fetch(server, &file), request.words[1] + ": ");
    writeFile(request.words[2], file.bytes);
}

struct Command {
    const char* name;
    size_t leastWords;
    size_t mostWords;
    void (*run)(const Request& request);
};
constexpr Command commands[] = {
    {"image", 3, 4, makeImage},   {"make", 2, 2, make},         {"send", 2, 2, send},
    {"activate", 2, 2, activate}, {"rollback", 2, 2, rollBack}, {"status", 1, 1, status},
    {"fetch", 3, 3, fetch},       {"key", 1, 1, printKey},
};

// What USAGE says about the command, or all of it when there is none of that name.
std::string formOf(const Words& words) {
    const std::string usage = USAGE, beginning = "./radio update ";
    const size_t at = words.empty() ? usage.npos : usage.find(beginning + words[0] + " ");
    if (at == usage.npos) return usage;
    return usage.substr(at, usage.find(beginning, at + 1) - at);
}

Request parse(const Words& arguments) {
    const std::map<std::string, int> values = {{"--state", 1},  {"--key", 1},   {"--via", 1},
                                               {"--unit", 1},   {"--pages", 2}, {"--image", 2},
                                               {"--entity", 1}, {"--ask", 0},   {"--help", 0}};
    Request request;
    for (auto word = arguments.begin(); word != arguments.end(); ++word) {
        if (!word->starts_with("--")) {
            request.words.push_back(*word);
            continue;
        }
        if (!values.contains(*word))
            refuse("there is no option '" + *word + "'; --help lists them", 2);
        const int count = values.at(*word);
        if (arguments.end() - word <= count)
            refuse(*word + (count == 1 ? " needs a value" : " needs two values"), 2);
        request.options[*word] = {word + 1, word + 1 + count};
        word += count;
    }
    return request;
}

}  // namespace

int main(int count, char** arguments) {
    const Request request = parse({arguments + 1, arguments + count});
    const Words& words = request.words;
    for (const Command& command : commands) {
        if (request.has("--help") || words.size() < command.leastWords ||
            words.size() > command.mostWords || words[0] != command.name) {
            continue;
        }
        command.run(request);
        return EXIT_SUCCESS;
    }
    if (request.has("--help")) {
        fputs(USAGE, stdout);
        return EXIT_SUCCESS;
    }
    fputs(formOf(words).c_str(), stderr);
    return 2;
}
