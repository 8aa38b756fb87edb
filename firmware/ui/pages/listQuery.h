// A list of PERS as a screen sees it: opened, read a few rows at a time, acted on, closed. At most
// one read is under way.
#pragma once
#include "pers/interface/listMessages.h"
#include "storage/config/channelNumbers.h"

enum ListQueryState : uint32_t { QUERY_IDLE, QUERY_OPENING, QUERY_OPEN, QUERY_READING };
enum ListDirection : uint32_t { DIRECTION_NONE, DIRECTION_UP, DIRECTION_DOWN };

struct ListQuery {
    uint8_t slot;
    ListType listType;
    ListQueryState state;
    uint32_t argument;
    bool wrap;
    bool searchFlag;  // the keypad narrows it
    uint8_t searchLength;
    char searchText[33];
    ListMatchMode matchMode;
    bool rereadPending;
};

void listQuery_Init(ListQuery& query);
bool listQuery_SearchAllowed(ListType type);
// Channel 0xFFFF: the one that the radio is on.
void listQuery_Open(ListQuery& query, ListType type, uint32_t argument, ChannelEntry channel);
void listQuery_SendOpen(ListQuery& query, ChannelEntry channel);
bool listQuery_IsAnswerTo(const ListQuery& query, const ListOpenAnswer& answer);
[[nodiscard]] bool listQuery_TakeAnswer(ListQuery& query, const ListOpenAnswer& answer);  // opened
void listQuery_Close(ListQuery& query);
void listQuery_SendClose(uint8_t slot);
void listQuery_CloseUnwanted(const ListOpenAnswer& answer);  // unless it is another client's

void listQuery_Read(ListQuery& query, uint16_t rows, ListDirection direction, uint16_t count,
                    ListPageMode pageMode = LIST_ROWS_FROM_CURSOR, bool feedback = false);
void listQuery_Reread(ListQuery& query, uint16_t rows, bool feedback);
void listQuery_EndRead(ListQuery& query);

void listQuery_SendSelect(uint8_t slot, int16_t move = 0, uint32_t operation = 0,
                          uint32_t argument = 0);
void listQuery_SelectCurrent(const ListQuery& query);
void listQuery_SelectMoved(const ListQuery& query, int16_t move);
void listQuery_SendCommand(const ListQuery& query, int16_t move, uint32_t command);
