#include "sim/testing/siteDialogue.h"

#include <gtest/gtest.h>

#include <iterator>
#include <sstream>

#include "platform/cpu.h"
#include "platform/osClock.h"
#include "sim/air/air.h"
#include "sim/air/inStep.h"
#include "sim/cpu/clock.h"

namespace {

constexpr uint32_t PATIENCE_MS = 4000;

SiteWords wordsOf(const std::string& line) {
    std::istringstream words(line);
    return {std::istream_iterator<std::string>(words), {}};
}

std::string joined(std::span<const std::string> words) {
    std::string text;
    for (const std::string& word : words) text += (text.empty() ? "" : " ") + word;
    return text;
}

// The site's lines behind `read` characters, with single blanks.
struct Reader {
    const SimSite& site;
    size_t read;

    std::optional<std::string> find(const std::string& text) {
        const std::string printed = site.printed();
        while (read < printed.size()) {
            const size_t end = printed.find('\n', read);
            const std::string line = joined(wordsOf(printed.substr(read, end - read)));
            read = end + 1;
            if (line.find(text) != std::string::npos) return line;
        }
        return std::nullopt;
    }
};

bool await(Reader& reader, const SiteDialogueAir& air, const std::string& text) {
    std::optional<std::string> line;
    for (uint32_t ms = 0; ms < PATIENCE_MS && !(line = reader.find(text)); ms += 4) {
        siteDialogue_Wait(4000);
    }
    return line && (line->find(" > ") == std::string::npos ||
                    siteDialogue_WaitUntil([&] { return air.hasHeard(*line); }, PATIENCE_MS));
}

bool step(Reader& reader, const SiteDialogueAir& air, const SiteWords& words) {
    const auto rest = std::span(words).subspan(1);
    if (words[0] == ">") return await(reader, air, joined(rest));
    if (words[0] == "never") return !Reader(reader).find(joined(rest));
    if (words[0] == "type") {
        reader.site.type(joined(rest));
        siteDialogue_Wait(20'000);
    } else if (words[0] == "wait") {
        siteDialogue_Wait(static_cast<uint32_t>(1000 * std::stol(rest[0])));
    } else if (words[0] == "<") {
        air.send("", siteBits_FromHex(rest).value());
    } else {
        air.send(words[0], siteBits_FromHex(rest.subspan(1)).value());
    }
    return true;
}

}  // namespace

bool siteDialogue_Play(const SimSite& site, const SiteDialogueAir& air, const std::string& script) {
    const size_t before = site.printed().size();
    const auto radios = [&] {
        air_Listen(air.hear);
        Reader reader{site, before};
        std::istringstream lines(script);
        for (std::string line; std::getline(lines, line);) {
            const SiteWords words = wordsOf(line.substr(0, line.find(" #")));
            if (!words.empty() && !step(reader, air, words)) {
                ADD_FAILURE() << "at " << osClock_RawToMs(simClock_Now()) << " ms: " << line;
                break;
            }
        }
        return !testing::Test::HasFailure();
    };
    return inStep_Run({radios}).passed;
}

bool siteDialogue_WaitUntil(const std::function<bool()>& isSo, uint32_t mostMs) {
    for (uint32_t ms = 0; ms < mostMs; ms += 2) {
        if (isSo()) return true;
        siteDialogue_Wait(2000);
    }
    return false;
}

void siteDialogue_Wait(uint32_t us) {
    cpu_WaitUntil(simClock_Now() + us * osClock_MsToRaw(1) / 1000);
}
