#include "ui/pages/listQuery.h"

#include <algorithm>

#include "ui/engine/uiState.h"

namespace {

constexpr uint16_t PRESENT_CHANNEL = 0xFFFF;
constexpr uint8_t searchable[] = {LIST_TRUNK_NUMBERS, LIST_GROUPS, LIST_CONTACTS, LIST_STATUSES,
                                  LIST_SHORT_NAMES, LIST_TRUNK_ZONES, LIST_TRUNK_GROUPS,
                                  LIST_DIRECTORY, LIST_DIRECTORY_TEAMS, LIST_USER_DIRECTORY,
                                  LIST_NO_ITEMS,
                                  // and some that this radio doesn't have
                                  33, 60, 61};

template <class Request>
void send(Request request) {
    pers_PostListRequest({baseLib_OwnUnitAddress(), baseLib_HostUnitAddress()}, request);
}

void read(ListQuery& query, ListReadRequest request) {
    query.state = QUERY_READING;
    query.rereadPending = false;
    request.slot = query.slot;
    request.rows = std::min(request.rows, LIST_MOST_ROWS);
    request.matchMode = query.searchFlag ? query.matchMode : LIST_MATCH_TEXT;
    if (query.searchFlag) request.search.set(query.searchText);
    send(request);
}

}  // namespace

void listQuery_Init(ListQuery& query) {
    query = {.slot = LIST_NO_SLOT, .listType = LIST_NONE, .wrap = uiCfg_ListsWrap()};
}

bool listQuery_SearchAllowed(ListType type) {
    return uiSvc_AnyFlag() && std::ranges::count(searchable, type) != 0;
}

void listQuery_Open(ListQuery& query, ListType type, uint32_t argument, ChannelEntry channel) {
    listQuery_Init(query);
    query.listType = type;
    query.argument = argument;
    query.searchFlag = listQuery_SearchAllowed(type);
    listQuery_SendOpen(query, channel);
}

void listQuery_SendOpen(ListQuery& query, ChannelEntry channel) {
    query.state = QUERY_OPENING;
    send(
        ListOpenRequest{.type = query.listType,
                        .wraps = query.wrap,
                        .hasKeypad = uiSvc_AnyFlag(),
                        .option = query.argument,
                        .channel = channel != PRESENT_CHANNEL ? channel : uiState_UnitListParam()});
}

bool listQuery_IsAnswerTo(const ListQuery& query, const ListOpenAnswer& answer) {
    return uiState_MatchesNotice(answer) && query.state == QUERY_OPENING &&
           query.listType == answer.type;
}

bool listQuery_TakeAnswer(ListQuery& query, const ListOpenAnswer& answer) {
    const bool opened = answer.opened && answer.slot != LIST_NO_SLOT;
    query.slot = opened ? answer.slot : LIST_NO_SLOT;
    query.state = opened ? QUERY_OPEN : QUERY_IDLE;
    return opened;
}

void listQuery_Close(ListQuery& query) {
    listQuery_SendClose(query.slot);
    listQuery_Init(query);
}

void listQuery_SendClose(uint8_t slot) {
    if (slot != LIST_NO_SLOT) send(ListCloseRequest{.slot = slot});
}

void listQuery_CloseUnwanted(const ListOpenAnswer& answer) {
    if (answer.opened && uiState_MatchesNotice(answer)) listQuery_SendClose(answer.slot);
}

void listQuery_Read(ListQuery& query, uint16_t rows, ListDirection direction, uint16_t count,
                    ListPageMode pageMode, bool feedback) {
    if (query.state != QUERY_OPEN) return;
    const int sign = (direction == DIRECTION_DOWN) - (direction == DIRECTION_UP);
    const auto move = static_cast<int16_t>(sign * count);
    read(query, {.move = move, .pageMode = pageMode, .rows = rows, .feedback = feedback});
}

void listQuery_Reread(ListQuery& query, uint16_t rows, bool feedback) {
    if (query.state == QUERY_READING) query.rereadPending = true;
    if (query.state == QUERY_OPEN)
        read(query, {.rows = rows, .restart = true, .feedback = feedback});
}

void listQuery_EndRead(ListQuery& query) {
    if (query.state == QUERY_READING) query.state = QUERY_OPEN;
}

void listQuery_SendSelect(uint8_t slot, int16_t move, uint32_t operation, uint32_t argument) {
    if (slot == LIST_NO_SLOT) return;
    send(ListSelectRequest{
        .slot = slot, .move = move, .operation = operation, .argument = argument});
}
void listQuery_SelectCurrent(const ListQuery& query) { listQuery_SendSelect(query.slot); }
void listQuery_SelectMoved(const ListQuery& query, int16_t move) {
    listQuery_SendSelect(query.slot, move);
}

void listQuery_SendCommand(const ListQuery& query, int16_t move, uint32_t command) {
    if (query.slot == LIST_NO_SLOT) return;
    send(ListCommandRequest{.slot = query.slot, .move = move, .command = command});
}
