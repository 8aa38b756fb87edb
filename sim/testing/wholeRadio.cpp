#include "sim/testing/wholeRadio.h"

#include <algorithm>
#include <cstdio>
#include <utility>

#include "platform/osTaskHandler.h"
#include "sim/board/stateFiles.h"
#include "sim/testing/largePages.h"
#include "sim/testing/simBoot.h"

namespace {

struct {
    std::function<void(const TaskMessageBody& body)> listener;
    TaskMessageHandler pers;
    size_t errorsRead;
} self;

void overhear(const TaskMessageBody& body) {
    self.listener(body);
    self.pers(body);
}

std::string readLog() {
    std::string text;
    char page[4096];
    uint32_t position = 0;
    for (bool end = false; !end; text += page) end = sysErr_LogToJson(page, sizeof page, &position);
    return text;
}

std::string valueBehind(const std::string& log, size_t from, const std::string& name) {
    const size_t begin = log.find(name, from) + name.size();
    return log.substr(begin, log.find_first_of("\",", begin) - begin);
}

}  // namespace

bool sim_WithNewRadio(const Personality& pages, const std::function<void()>& test) {
    stateFiles_Clear(STATE_NOR);
    stateFiles_Clear(STATE_RAM);
    sim_MakeRadio(pages);
    return sim_WithSameRadio(test);
}

bool sim_WithSameRadio(const std::function<void()>& test) {
    constexpr uint32_t START_MS = 2000;
    return SIM_FINISHED == sim_Boot(~0u, [&] {
               largePages_CopyVariables();
               sim_StartRadio();
               sim_RunFor(START_MS);
               test();
           });
}

void sim_OverhearPers(std::function<void(const TaskMessageBody& body)> listener) {
    self.listener = std::move(listener);
    if (!self.pers) self.pers = osTask_ExchangeHandler(TASK_ID_PERS, overhear);
}

std::vector<SimError> sim_ReadNewErrors() {
    const std::string log = readLog();
    const std::string code = "\"line\":";
    std::vector<SimError> errors;
    for (size_t at; (at = log.find(code, self.errorsRead)) != std::string::npos;) {
        errors.push_back({valueBehind(log, at, code), valueBehind(log, at, "\"aux1\":\""),
                          valueBehind(log, at, "\"aux2\":\"")});
        self.errorsRead = at + code.size();
        const size_t end = log.find('}', at);
        for (at = log.find('[', at); (at = log.find("0x", at)) < end; at++)
            errors.back().returns.push_back(static_cast<uint32_t>(strtoul(&log[at], nullptr, 16)));
    }
    return errors;
}

std::string sim_NewErrors() {
    std::string text;
    for (const SimError& error : sim_ReadNewErrors())
        text += error.code + "(" + error.a + "," + error.b + ") ";
    return text;
}
