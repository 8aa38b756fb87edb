#include "ui/home/homeStatus.h"

#include "pers/interface/trunkNotices.h"
#include "platform/osTimer.h"
#include "ui/engine/uiEvents.h"
#include "ui/home/home.h"
#include "ui/home/homeCalls.h"
#include "ui/home/homeContent.h"
#include "ui/home/homeNames.h"
#include "ui/home/homeRows.h"

namespace {

constexpr uint8_t HOLD_SECONDS = 8;
constexpr uint8_t HOLD_AFTER_TALK_SECONDS = 3;
constexpr uint32_t CHANNEL_FREE_MS = 2000;

constinit struct {
    char heldText[99];
    char text[99];
    bool hold;
    uint8_t holdCount;  // seconds, counted by the call's timer or by countTimer
    SoftTimer* countTimer;
    bool showParty;

    UiText progress;
    SoftTimer* progressTimer;

    bool valueSet;
    uint16_t value;
    bool valueEnded;
} self{};

void endHold() {
    textStatus_Release();
    self.showParty = true;
    self.heldText[0] = self.text[0] = '\0';
    if (uiMode_Is0()) return home_Refresh();
    widget_ClearRowBufferB();
    textStatus_Show();
}

void onSecond() {
    if (!self.countTimer || osTimer_IsRunning(self.countTimer)) return;
    if (self.holdCount > 1) {
        self.holdCount--;
        return osTimer_Start(self.countTimer, 1000);
    }
    endHold();
}

void countDown(uint8_t seconds) {
    self.holdCount = seconds;
    if (!self.countTimer) self.countTimer = osTimer_CreateFunction(home_PostStep<onSecond>);
    osTimer_Start(self.countTimer, 1000);
}

void showRowB() {
    if (self.valueEnded) return call_ShowEnded(!self.valueSet);
    if (self.progress != TEXT_NONE) return widget_SetRowBText(self.progress);
    if (self.hold) {
        widget_SetRowB(self.heldText);
        if (!widget_RowsHold(names_WithoutZone(self.text))) widget_AddRowB(self.text);
        return;
    }
    char party[sizeof self.text];
    if (self.showParty && call_GetPartyText(party, sizeof party) != 0) widget_SetRowB(party);
}

}  // namespace

void textStatus_Show() {
    if (uiMode_Is0() && !self.hold) return;  // a late word of a call that is over
    home_Record().emphasis = uiState_CallIsGroupKind();
    if (self.valueSet) call_ShowTimer(self.value);
    showRowB();
    home_DrawRows();
}

void textStatus_OnText(const CallPresentation& talker) {
    constexpr uint32_t TALKS = 1;
    if (talker.shown != TALKS) {
        return uiCfg_TextCountdown() ? countDown(HOLD_AFTER_TALK_SECONDS) : endHold();
    }
    // At MPT1327 sites whoever hasn't begun his group's call talks under its number.
    if (call_IsToGroup(talker.caller.number)) return;
    const bool isHeld = talker.options[1];
    if ((uiCfg_TextHoldOff() && !isHeld) || uiMode_Is0()) return;
    self.hold = true;
    if (talker.caller.name.length != 0) {
        uiText_Copy(isHeld ? self.heldText : self.text, talker.caller.name.text);
    } else {
        uiSvc_GetText(TEXT_UNKNOWN_PARTY, self.text, sizeof self.text);
    }
    self.holdCount = uiState_UnitHoldFlag() ? 0 : HOLD_SECONDS;
    ui_DeleteTimer(&self.countTimer);
    textStatus_Show();
}

void textStatus_OnTimer(const CallTimer& timer) {
    if (!self.countTimer && self.holdCount != 0 && --self.holdCount == 0) endHold();
    if (timer.countsDown && timer.seconds == 0) return;
    const uint16_t flags = uiState_Call().flags;
    const bool isDue =
        uiState_TakeTickSkip() || uiState_ActivityMarked() || !uiState_Call().incoming;
    if ((flags & CALL_FLAG_DATA) || uiMode_Is0()) return;
    if (isDue && !(flags & TRUNK_CALL_KEYED)) {
        self.valueSet = true;
        self.value = timer.seconds;
    }
    if (timer.warning) {
        uiEvt_PostLatched(EVENT_START, EVENT_CALL_ENDS_SOON, !call_IndicationAllowed());
        self.valueEnded = true;
    }
    textStatus_Show();
}

void textStatus_OnProgress(const TalkProgress& progress) {
    constexpr UiText texts[] = {
        TEXT_NONE,
        TEXT_INTERRUPTING,
        TEXT_INTERRUPT_ASKED,
        TEXT_INTERRUPT_GRANTED,
        TEXT_CHANNEL_FREE,
        TEXT_INTERRUPT_NOT_OFFERED,
        TEXT_INTERRUPT_NOT_ALLOWED,
        TEXT_INTERRUPT_FAILED,
    };
    const UiText text = progress.code < std::size(texts) ? texts[progress.code] : TEXT_NONE;
    const bool hasPopup = progress.code >= TALK_INTERRUPT_NOT_OFFERED && text != TEXT_NONE;
    self.progress = hasPopup ? TEXT_NONE : text;
    if (hasPopup) {
        uiEvt_PopupWithEvent56(text);
        self.showParty = true;
    }
    if (progress.code == TALK_CHANNEL_FREE) {
        if (!self.progressTimer) self.progressTimer = osTimer_CreateEvent(SIGNAL_TALK_STATUS_OVER);
        osTimer_Start(self.progressTimer, CHANNEL_FREE_MS);
    }
    textStatus_Show();
}

void textStatus_OnTimeout() {
    ui_DeleteTimer(&self.progressTimer);
    self.progress = TEXT_NONE;
    self.showParty = true;
    textStatus_Show();
}

bool textStatus_Holding() { return self.hold; }

void textStatus_Release() {
    self.hold = false;
    self.holdCount = 0;
    ui_DeleteTimer(&self.countTimer);
}

bool textStatus_ShowsValue() { return self.valueSet; }

void textStatus_ClearFlags() {
    self.valueSet = self.valueEnded = self.showParty = false;
    self.progress = TEXT_NONE;
    ui_DeleteTimer(&self.progressTimer);
    // The call's timer counts no longer: only a countdown of its own can still end the hold.
    if (!self.countTimer) textStatus_Release();
}
