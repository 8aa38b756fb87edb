// Opens and checks the parameter databases, and rewrites them in a copy that replaces the loaded
// one whole. One edit session a database; each step ends with the session's completion, and what
// the copy has no place for is refused. Any task may edit; only DATABASE must not wait.
#pragma once
#include <cstddef>
#include <cstdint>

#include "storage/config/paramDb.h"

struct ParamDbEditSession;
using ParamEditCallback = void (*)(ParamDbEditSession* session, uint32_t status,
                                   uintptr_t argument);

void paramDb_Init(bool holdBack);

// The newest stored version, to be released; null when it isn't acceptable.
LbmVersion* paramDb_OpenDatabase(uint8_t database, bool check);
uint8_t paramDb_VerifyHeader(const LbmVersion* version);  // the highest table number; 0: damaged
uint16_t paramDb_ComputeChecksum(const LbmVersion* version);
bool paramDb_CheckIdentity(const LbmVersion* version);
bool paramDb_CheckSchema(const LbmVersion* version);
bool paramDb_CheckDigest(const LbmVersion* version);

uint16_t paramDb_HeaderValue(uint8_t database);
size_t paramDb_HeaderText(uint8_t database, size_t size, char* buffer);
size_t paramDb_HeaderBlob(uint8_t database, size_t size, uint8_t* buffer);
size_t paramDb_HeaderField3(const LbmVersion* version, uint8_t* buffer, size_t size);
uint16_t paramDb_SchemaId(uint8_t database);
size_t paramDb_ExpectedIdentity(uint8_t database, size_t size, char* buffer);
size_t paramDb_ExpectedDigest(uint8_t database, size_t size, uint8_t* buffer);
uint8_t paramDb_SchemaFieldCount(uint8_t database, uint8_t table);
uint32_t paramDb_FileCapacity(uint8_t database);
uint32_t paramDb_Db3Value();

// Changes some values: begin, then each write followed by paramDb_WaitEdit, then commit or close.
// False: another session holds the database, or there is no room.
[[nodiscard]] bool paramDb_BeginEdit(uint8_t database, ParamDbEditSession** session, bool check);
// Of a copy that the block manager has granted; null: refused.
ParamDbEditSession* paramDb_OpenEditSession(LbmVersion** copy, ParamEditCallback callback,
                                            uintptr_t argument, bool check);
LbmVersion* paramDb_EditHandle(ParamDbEditSession* session);
void paramDb_WriteField(ParamDbEditSession* session, ParamField field, uint16_t record,
                        uint8_t element, uint32_t value);
void paramDb_WriteArray(ParamDbEditSession* session, ParamField field, uint16_t record,
                        uint16_t count, ParamElementKind kind, const void* source);
void paramDb_WriteCount(ParamDbEditSession* session, ParamField field, uint16_t record,
                        uint32_t count);
[[nodiscard]] uint32_t paramDb_WaitEdit(ParamDbEditSession* session);  // 0 done, 1 refused

// Builds a whole new database in the copy.
void paramDb_BeginSchema(ParamDbEditSession* session, uint8_t highestTable);
void paramDb_CreateTable(ParamDbEditSession* session, uint8_t table, const ParamTableInfo& info);
void paramDb_DefineFields(ParamDbEditSession* session, uint8_t table, uint8_t headerByte,
                          uint8_t firstField, uint8_t count, const ParamFieldInfo& shape);

// Seals and checks the copy, lets it replace the loaded database and stores it. The session is gone
// at once. The callback, if any, comes without a session: 0 when the database is on flash, 1 when
// the copy was refused and dropped.
void paramDb_StartCommit(ParamDbEditSession** session, ParamEditCallback callback,
                         uintptr_t argument);
// The same, waiting only until the database is replaced: 0, or 1 when the copy was refused.
[[nodiscard]] uint32_t paramDb_CommitEdit(ParamDbEditSession** session);
void paramDb_CloseEdit(ParamDbEditSession** session);  // abandons the copy

// Each database has the number of its edition, which stays the same unless an editor asks for the
// next one. Gives that of the copy, once it is committed.
uint32_t paramDb_StartEdition(ParamDbEditSession* session);
uint32_t paramDb_Edition(uint8_t database);  // of the newest version, damaged or not

// For steps that are waited for in a session with a completion: take it, then set it again.
void paramDb_TakeEditCallback(ParamDbEditSession* session, ParamEditCallback* callback,
                              uintptr_t* argument);
void paramDb_SetEditCallback(ParamDbEditSession* session, ParamEditCallback callback,
                             uintptr_t argument);
