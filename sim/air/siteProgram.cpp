#include "sim/air/siteProgram.h"

#include <poll.h>
#include <unistd.h>

#include <csignal>
#include <cstdio>
#include <cstdlib>

#include "sim/air/air.h"
#include "sim/air/airHub.h"
#include "sim/air/airLink.h"
#include "sim/air/site.h"
#include "sim/cpu/clock.h"

namespace {

void onTyping(HostPort* port, short);

constinit struct {
    HostPort keyboard{.fd = STDIN_FILENO, .events = POLLIN, .ready = onTyping};
    char line[1024];
    size_t length;
} self{};

void endLine() {
    site_Type({self.line, self.length});
    self.length = 0;
}

// The end of the input ends nothing else.
void onTyping(HostPort* port, short) {
    char typed[256];
    const ssize_t count = read(port->fd, typed, sizeof typed);
    for (ssize_t i = 0; i < count; i++) {
        if (typed[i] == '\n') {
            endLine();
        } else if (self.length < sizeof self.line) {
            self.line[self.length++] = typed[i];
        }
    }
    if (count > 0) return;
    endLine();
    simClock_Detach(port);
}

void print(const std::string& line) {
    puts(line.c_str());
    fflush(stdout);
}

int refuse(const std::string& reason) {
    fprintf(stderr, "radio: %s\n", reason.c_str());
    return 2;
}

void listKinds(FILE* out) {
    for (const SiteKind* kind : site_Kinds()) {
        fprintf(out, "  ./radio site %-8s --air NAME %-14s  %s\n", kind->name,
                kind->numbers > 1 ? "[--number 1|2]" : "", kind->meaning);
    }
}

int refuseKind(const std::string& reason) {
    const int status = refuse(reason + ". These exist:");
    listKinds(stderr);
    return status;
}

int run(const SiteKind& kind, const std::string& air, unsigned number) {
    const int hub = airHub_Join(air);
    if (hub < 0) return EXIT_FAILURE;
    signal(SIGTTIN, SIG_IGN);  // in the background nobody types, and the site goes on
    air_SetSender(static_cast<uint32_t>(getpid()));
    airLink_Follow(hub, air.c_str());
    simClock_Attach(&self.keyboard);
    site_Start(kind, {.number = number, .print = print});
    for (;;) simClock_Idle();
}

}  // namespace

int siteProgram_Run(const std::vector<std::string>& arguments) {
    std::string name, air, number = "1";
    for (size_t i = 0; i < arguments.size(); i++) {
        const std::string& word = arguments[i];
        if (word == "--air" || word == "--number") {
            if (++i == arguments.size()) return refuse(word + " needs a value");
            (word == "--air" ? air : number) = arguments[i];
        } else if (word == "--help" || word == "-h") {
            puts("A site joins the air of its radios, prints what passes and reads typed lines:");
            listKinds(stdout);
            return EXIT_SUCCESS;
        } else if (name.empty() && !word.starts_with("-")) {
            name = word;
        } else {
            return refuse("there is no option '" + word + "'; --help lists them");
        }
    }
    if (name.empty()) return refuseKind("say which site, and its air");
    const SiteKind* kind = site_FindKind(name);
    if (kind == nullptr) return refuseKind("there is no site '" + name + "'");
    if (air.empty()) return refuse("a site needs an air: --air NAME, as its radios have it");
    if (!airHub_IsName(air))
        return refuse("an air is called by up to 64 letters or digits, not '" + air + "'");
    const std::optional<long> chosen = site_Number(number, 1, kind->numbers);
    if (!chosen) return refuse(kind->numbers > 1 ? "--number is 1 or 2" : "there is one " + name);
    return run(*kind, air, static_cast<unsigned>(*chosen));
}
