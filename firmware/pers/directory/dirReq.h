// What the user does with an entry of a directory: looks at its details, calls it, writes to it.
// Turns each into the request that the channel or the trunked system understands. In the task PERS.
#pragma once
#include "pers/calls/callRequests.h"
#include "pers/directory/dirList.h"
#include "storage/config/channelNumbers.h"

void dirReq_OnDetails(const ListAction& action);
void dirReq_SendProgrammedDetails(const DirectoryEntryQuery& query);
// Of a free entry, or one that isn't shown, only what stands before the name is filled.
DirectoryDetails dirReq_Details(const DirContext& context, DirEntry entry,
                                DirectoryDetailMode mode);
void dirReq_SendDetails(const ListKey& key, DirEntry entry, DirectoryDetailMode mode);

void dirReq_OnCall(const DirectoryCallRequest& request);
void dirReq_OnSendText(const DirectoryTextRequest& request);
void dirReq_OnBindingText(const DirectoryStatusRequest& request);

// For a PTT key: calls the programmed entry that the channel names. False: it names none that can
// be called; else the completion runs when the key may talk.
[[nodiscard]] bool dirReq_CallProgrammedEntry(ChannelEntry channel, CallCompletion done);
bool dirReq_NamesItself(ChannelEntry channel);  // a desk that shares its fleet's settings

// Who runs the sequence of a preset.
using TargetCallHook = void (*)(ChannelEntry channel, uint16_t preset, uint16_t value,
                                uint32_t data, Requester requester);
void dirReq_SetTargetCallHook(TargetCallHook hook);

// What an address stands for now.
struct ResolvedAddress {
    bool complete;       // false: it has no kind, or what it names is gone
    uint16_t reference;  // a record of channelEntry, scanList, group or remoteFunction
    DirParty party;
    uint32_t number;  // of the party
    uint16_t status;
};
ResolvedAddress dirReq_ResolveAddress(const DirAddress& address);
bool dirReq_KindText(const DirAddress& address, std::span<char> text);  // of a short name
