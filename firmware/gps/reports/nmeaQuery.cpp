#include "gps/reports/nmeaQuery.h"

#include <algorithm>
#include <cctype>

#include "gps/receiver/gpsTimer.h"
#include "gps/reports/posReport.h"
#include "platform/BaseLibrary/numbers.h"
#include "settings/position.h"
#include "storage/config/paramDb.h"

namespace {

constexpr uint32_t LONGEST_WAIT_MS = 20'000;
constexpr size_t NAME_SIZE = sizeof SentenceWanted::name, ADDRESS_SIZE = 8;

enum QueryState : uint8_t { QUERY_IDLE, QUERY_WAITS, QUERY_SENDS };

constinit struct {
    QueryState state;
    char address[ADDRESS_SIZE + 1];
    char sentence[SENTENCE_SIZE];
    bool hasSentence;
    bool isDelayOver;
    SoftTimer* delayTimer;
    SoftTimer* lateTimer;
} self{};

bool isAll(std::string_view text, int (*test)(int)) {
    return std::ranges::all_of(text, [=](unsigned char character) { return test(character); });
}

void onSentence(const char* sentence) {
    baseLib_Strlcpy(self.sentence, sentence, sizeof self.sentence);
    osMsg_SendEvent(TASK_ID_PERS, PERS_SENTENCE_READY);
}

void stopWaiting() {
    gps_DeleteTimer(self.delayTimer);
    gps_DeleteTimer(self.lateTimer);
    osMsg_SendEvent(TASK_ID_PERS, PERS_SENTENCE_FORGET);
}

void sendWhenReady() {
    if (self.state != QUERY_WAITS || !self.hasSentence || !self.isDelayOver) return;
    stopWaiting();
    self.state = QUERY_SENDS;
    posReport_Host().sendSentence({.channel = posReport_GetReportChannel(),
                                   .address = self.address,
                                   .text = self.sentence,
                                   .leadMs = posReport_GetLeadMs(),
                                   .asksAnswer = paramDb_ReadField(gps_acknowledged) != 0,
                                   .done = [] { self.state = QUERY_IDLE; }});
}

void startWaiting(std::string_view name) {
    SentenceWanted wanted{.listener = onSentence};
    name.copy(wanted.name, NAME_SIZE);
    osMsg_Send(TASK_ID_PERS, wanted);

    const uint32_t delayMs = posReport_GetReplyDelayMs();
    self.state = QUERY_WAITS;
    self.hasSentence = false;
    self.isDelayOver = delayMs == 0;
    if (delayMs != 0) {
        self.delayTimer = osTimer_CreateEvent(PERS_SENTENCE_DELAY_OVER);
        osTimer_Start(self.delayTimer, delayMs);
    }
    self.lateTimer = osTimer_CreateEvent(PERS_SENTENCE_LATE);
    osTimer_Start(self.lateTimer, delayMs < LONGEST_WAIT_MS ? LONGEST_WAIT_MS : delayMs + 5);
}

}  // namespace

void gps_OnSentenceQuery(const SentenceQuery& query) {
    const std::string_view text(query.text, query.textLength);
    if (!gps_IsOptionSettingOn() || !gps_IsEnabled() || self.state != QUERY_IDLE) return;
    if (text.size() < NAME_SIZE || !isAll(text.substr(0, NAME_SIZE), isalpha)) return;
    posReport_GetIdentityText(self.address);
    if (text.size() == NAME_SIZE + 1 + ADDRESS_SIZE && text[NAME_SIZE] == ',') {
        const std::string_view address = text.substr(NAME_SIZE + 1);
        if (!isAll(address, isalnum)) return;
        address.copy(self.address, ADDRESS_SIZE);
    }
    startWaiting(text);
}

void gps_OnSentenceDelayOver() {
    self.isDelayOver = true;
    sendWhenReady();
}

void gps_OnSentenceReady() {
    self.hasSentence = true;
    sendWhenReady();
}

void gps_OnSentenceLate() {
    self.isDelayOver = true;  // also where both timers end in one tick
    sendWhenReady();
    gps_ResetSentenceQuery();
}

void gps_ResetSentenceQuery() {
    if (self.state != QUERY_WAITS) return;
    stopWaiting();
    self.state = QUERY_IDLE;
}

bool gps_IsSendingSentence() { return self.state == QUERY_SENDS; }
