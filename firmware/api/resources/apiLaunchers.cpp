#include "api/resources/apiLaunchers.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <optional>

#include "pers/interface/functionMessages.h"
#include "pers/lists/listSvc.h"
#include "platform/osClock.h"
#include "platform/osHeap.h"
#include "platform/osTimer.h"

namespace {

constexpr std::string_view SELECTION = "launchers/v0/selection";
constexpr uint32_t EXPIRY_CHECK_MS = 10'000;
constexpr uint32_t LIFE_MS = 60'000;  // after the last PUT
constexpr uint32_t CHOICE_MS = 5000;  // for the application to take it

struct Launcher {
    char uid[256];
    char label[sizeof api_Launcher::label];
    uint64_t endMs;
};

struct Selection {
    ListKey list;
    const ListProviderState* cursor;
    uint16_t index;
};

constinit struct {
    Launcher* launchers[20];  // in the order of their making
    uint16_t count;
    uint32_t openCursors;  // while the user sees the list, it stays as it is
    std::optional<Selection> selection;
    SoftTimer* expiry;
    SoftTimer* choice;
} self{};

std::span<Launcher*> launchers() { return {self.launchers, self.count}; }

Launcher* find(std::string_view uid) {
    const auto found =
        std::ranges::find_if(launchers(), [&](Launcher* one) { return one->uid == uid; });
    return found == launchers().end() ? nullptr : *found;
}
bool exists(std::string_view uid) { return find(uid); }

void tellMenu() {
    pers_Post(FunctionIndication{.function = FUNCTION_LAUNCHERS,
                                 .state = self.count > 0 ? FUNCTION_IS_ON : FUNCTION_IS_OFF});
}

void removeExpired() {
    if (self.count == 0) return;
    if (self.openCursors == 0) {
        for (Launcher*& launcher : launchers()) {
            if (osClock_Milliseconds() < launcher->endMs) continue;
            osHeap_Free(launcher);
            launcher = nullptr;
        }
        self.count -= std::ranges::remove(launchers(), nullptr).size();
    }
    if (self.count == 0) {
        tellMenu();
    } else {
        osTimer_Start(self.expiry, EXPIRY_CHECK_MS);
    }
}

// --- The user's choice

void endSelection(ListResult result) {
    osTimer_Stop(self.choice);
    listSvc_SendOperationResult(self.selection->list, 0, result);
    self.selection.reset();
    coap_ResourceChanged(SELECTION);
}

void onNotTaken() {
    if (self.selection && !osTimer_IsRunning(self.choice)) endSelection(LIST_FAILED);
}

bool readLabel(const ListProviderState& cursor, std::span<char> text, ListItemInfo* info) {
    constexpr uint8_t NO_ICON = 255;
    info->attribute = NO_ICON;
    const ListPosition index = listRange_GetPosition(cursor);
    if (index >= self.count) return false;
    baseLib_StrlcpyUtf8(text.data(), self.launchers[index]->label, text.size());
    return true;
}

bool isChosen(const ListProviderState& cursor) {
    return self.selection && self.selection->index == listRange_GetPosition(cursor);
}

void closeCursor(ListProviderState& cursor) {
    self.openCursors--;
    if (self.selection && self.selection->cursor == &cursor) endSelection(LIST_FAILED);
    listRange_Destroy(cursor);
}

constexpr ListProviderOps listOps = {
    .getItem = readLabel, .isMarked = isChosen, .destroy = closeCursor};

// --- Resources

void locate(const Launcher& launcher, ApiAnswer& answer) {
    snprintf(answer.location, sizeof answer.location, "launchers/v0/%s", launcher.uid);
}

ApiResult refuseWhileOpen() { return api_Refuse(COAP_PRECONDITION_FAILED, "Edition while opened"); }
ApiResult refuseMalformed() { return api_Refuse(COAP_BAD_REQUEST, "pb_Launcher decoding error"); }

// It becomes the last part of a path.
bool isUid(std::string_view uid) {
    const auto fits = [](unsigned char one) { return one > ' ' && one != '/' && one != '?'; };
    return !uid.empty() && uid.size() < sizeof Launcher::uid && uid != "selection" &&
           std::ranges::all_of(uid, fits);
}

// The menu shows its label.
bool decode(api_Launcher* launcher, CoapBytes payload) {
    size_t characters;
    return pbw_Decode(launcher, payload) &&
           baseLib_TextCharCount(&characters, TEXT_CODEC_UTF8,
                                 {launcher->label, strlen(launcher->label)}) == TEXT_OK;
}

ApiResult api_LauncherCreateRequest(const ApiQuery& query, ApiAnswer& answer) {
    const std::string_view uid = api_QueryText(query, "uid=");
    if (!isUid(uid)) return api_Refuse(COAP_BAD_REQUEST, "UID not provided");
    api_Launcher in{};
    if (!decode(&in, query.request.payload)) return refuseMalformed();
    if (!*in.label) return api_Refuse(COAP_BAD_REQUEST, "Label cannot be empty");
    if (const Launcher* known = find(uid)) {
        locate(*known, answer);
        answer.code = COAP_CHANGED;
        return API_DONE;
    }
    if (self.count == std::size(self.launchers)) {
        return api_Refuse(COAP_UNAVAILABLE, "Too many launchers");
    }
    if (self.openCursors > 0) return refuseWhileOpen();

    Launcher* launcher = self.launchers[self.count++] = osHeap_New<Launcher>();
    uid.copy(launcher->uid, uid.size());
    baseLib_StrlcpyUtf8(launcher->label, in.label, sizeof launcher->label);
    launcher->endMs = osClock_Milliseconds() + LIFE_MS;
    locate(*launcher, answer);
    if (self.count == 1) {
        tellMenu();
        osTimer_Start(self.expiry, EXPIRY_CHECK_MS);
    }
    return API_DONE;
}

// Without a label it keeps the one that it has.
ApiResult refresh(const ApiQuery& query) {
    Launcher& launcher = *find(query.member);
    api_Launcher in{};
    if (!decode(&in, query.request.payload)) return refuseMalformed();
    launcher.endMs = osClock_Milliseconds() + LIFE_MS;
    if (self.openCursors > 0) return refuseWhileOpen();
    if (*in.label) baseLib_StrlcpyUtf8(launcher.label, in.label, sizeof launcher.label);
    return API_DONE;
}

ApiResult withdraw(const ApiQuery& query) {
    if (self.openCursors > 0) return refuseWhileOpen();
    find(query.member)->endMs = 0;
    removeExpired();
    return API_DONE;
}

ApiResult getSelection(const ApiQuery&, ApiAnswer& answer) {
    if (self.selection) locate(*self.launchers[self.selection->index], answer);
    return API_DONE;
}

ApiResult takeSelection(const ApiQuery& query) {
    const Launcher* launcher = find(api_QueryText(query, "uid="));
    if (!launcher) return api_Refuse(COAP_BAD_REQUEST, "No active selection");
    if (!self.selection || self.launchers[self.selection->index] != launcher) {
        return api_Refuse(COAP_BAD_REQUEST, "Requested is not the active selection");
    }
    endSelection(LIST_DONE);
    return API_DONE;
}

constexpr ApiResource resources[] = {
    {.path = "launchers/v0", .post = acts<api_LauncherCreateRequest>},
    {.path = "launchers/v0/*", .put = acts<refresh>, .del = acts<withdraw>, .has = exists},
    {.path = SELECTION, .observable = true, .get = acts<getSelection>, .del = acts<takeSelection>},
};

void start() {
    self.expiry = osTimer_CreateCall([] { osMsg_Call<removeExpired>(TASK_ID_PERS); });
    self.choice = osTimer_CreateCall([] { osMsg_Call<onNotTaken>(TASK_ID_PERS); });
}

}  // namespace

constexpr ApiFamily api_Launchers = {.resources = resources, .start = start};

ListProvider launcherList_Open() {
    auto* cursor = osHeap_New<ListRangeState>();
    if (self.selection) cursor->position = self.selection->index;
    listRange_Set(*cursor, 0, self.count);
    self.openCursors++;
    return {cursor, &listOps};
}

void api_LauncherChoice(const ListAction& action) {
    if (!action.arrived || (self.selection && self.selection->cursor != &action.state)) {
        listSvc_SendOperationResult(action.key, 0, LIST_FAILED);
        return;
    }
    if (self.selection) endSelection(LIST_FAILED);
    const auto index = static_cast<uint16_t>(listRange_GetPosition(action.state));
    self.selection = {action.key, &action.state, index};
    osTimer_Start(self.choice, CHOICE_MS);
    coap_ResourceChanged(SELECTION);
}
