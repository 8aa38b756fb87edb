// What the user changes in the stored scan lists. Each change is one new version of the database.
#include "cp/scan/scanList.h"
#include "pers/interface/scanMessages.h"
#include "settings/scanning.h"
#include "settings/zones.h"
#include "storage/config/dbGet.h"
#include "storage/config/paramEdit.h"

namespace {

constexpr uint8_t DATABASE = 1;

// Reads see what has been written so far. Nothing counts before the commit.
struct Edit {
    ParamDbEditSession* session;
    bool failed;

    uint16_t read(ParamField field, uint16_t record) {
        return paramDb_ReadField(paramDb_EditHandle(session), field, record);
    }
    void write(ParamField field, uint16_t record, uint32_t value) {
        paramDb_WriteField(session, field, record, 0, value);
        failed |= paramDb_WaitEdit(session) != 0;
    }
};

template <class Change>
ScanEditResult inOneEdit(Change change) {
    Edit edit{};
    if (!paramDb_BeginEdit(DATABASE, &edit.session, true)) return SCAN_EDIT_FAILED;
    const ScanEditResult result = change(edit);
    if (edit.failed || !scanEdit_HasChanged(result)) {
        paramDb_CloseEdit(&edit.session);
        return edit.failed ? SCAN_EDIT_FAILED : result;
    }
    return paramDb_CommitEdit(&edit.session) == 0 ? result : SCAN_EDIT_FAILED;
}

uint16_t read(ParamField field, uint16_t record) { return paramDb_ReadField(field, record); }

// How many members the ring has; 0 also when it is broken.
uint16_t lengthOfRing(uint16_t list) {
    const uint16_t records = paramDb_RecordCount(table_scanMember);
    const uint16_t first = read(scanList_firstMember, list);
    uint16_t member = first;
    for (uint16_t length = 1; length < records && member != 0 && member < records; length++) {
        const uint16_t next = read(scanMember_next, member);
        if (next >= records || read(scanMember_previous, next) != member) break;
        if (next == first) return length;
        member = next;
    }
    return 0;
}

uint16_t freeMemberOf(uint16_t list) {
    const uint32_t first = read(scanList_region, list);
    const uint32_t end = first + read(scanList_regionSize, list);
    for (uint32_t member = first; member < end; member++) {
        if (member >= paramDb_RecordCount(table_scanMember)) break;
        if (member != 0 && read(scanMember_next, member) == 0) return member;
    }
    return 0;
}

ScanEditResult convScanList_AddMember(uint16_t list, ChannelEntry channel) {
    const uint16_t member = freeMemberOf(list);
    if (lengthOfRing(list) >= read(scanList_regionSize, list) || member == 0) return SCAN_EDIT_FULL;
    const uint16_t first = read(scanList_firstMember, list);
    const uint16_t last = read(scanMember_previous, first);
    return inOneEdit([&](Edit& edit) {
        edit.write(scanMember_entry, member, channel);
        edit.write(scanMember_next, member, first);
        edit.write(scanMember_previous, member, last);
        edit.write(scanMember_next, last, member);
        edit.write(scanMember_previous, first, member);
        return SCAN_EDIT_ADDED;
    });
}

void unlink(Edit& edit, uint16_t list, uint16_t member) {
    const uint16_t next = edit.read(scanMember_next, member);
    const uint16_t previous = edit.read(scanMember_previous, member);
    edit.write(scanMember_next, previous, next);
    edit.write(scanMember_previous, next, previous);
    for (const ParamField field : {scanMember_entry, scanMember_next, scanMember_previous}) {
        edit.write(field, member, 0);
    }
    if (edit.read(scanList_firstMember, list) == member) {
        edit.write(scanList_firstMember, list, next);
    }
}

bool isFixedPriority(uint16_t list, ParamField kindField, ParamField channelField,
                     ChannelEntry channel) {
    const uint16_t priorityKind = read(kindField, list);
    return priorityKind != SCAN_LIST_PRIORITY1_NONE &&
           priorityKind != SCAN_LIST_PRIORITY1_SELECTED && read(channelField, list) == channel;
}
bool isFixedPriority2(uint16_t list, ChannelEntry channel) {
    return isFixedPriority(list, scanList_priority2, scanList_priorityChannel2, channel);
}

ScanEditResult convScanList_RemoveMember(uint16_t list, ChannelEntry channel) {
    const uint16_t length = lengthOfRing(list);
    if (length <= convScanList_FewestMembers(list)) return SCAN_EDIT_TOO_SHORT;
    return inOneEdit([&](Edit& edit) {
        if (isFixedPriority2(list, channel)) {
            edit.write(scanList_priority2, list, SCAN_LIST_PRIORITY2_NONE);
        }
        uint16_t left = length;
        uint16_t member = read(scanList_firstMember, list);
        for (uint16_t i = 0; i < length; i++, member = read(scanMember_next, member)) {
            if (read(scanMember_isList, member) || read(scanMember_entry, member) != channel) {
                continue;
            }
            if (left == 1) return SCAN_EDIT_REMOVED_BUT_LAST;
            unlink(edit, list, member);
            left--;
        }
        return left == length ? SCAN_EDIT_NO_MEMBER : SCAN_EDIT_REMOVED;
    });
}

bool isTalkChannel(uint16_t list, ChannelEntry channel) {
    const uint16_t talkOn = read(scanList_talkOn, list);
    const bool isInUse = talkOn == SCAN_LIST_TALK_ON_TALK_CHANNEL ||
                         talkOn == SCAN_LIST_TALK_ON_PRIORITY1 ||
                         talkOn == SCAN_LIST_TALK_ON_PRIORITY2;
    return isInUse && read(scanList_talkChannel, list) == channel;
}

ScanEditResult toggle(uint16_t list, ChannelEntry channel) {
    uint16_t member;
    if (!dbGet_IsMember(list, channel, &member)) return convScanList_AddMember(list, channel);
    if (!read(scanMember_removable, member)) return SCAN_EDIT_NOT_REMOVABLE;
    if (isFixedPriority(list, scanList_priority1, scanList_priorityChannel1, channel)) {
        return SCAN_EDIT_IS_PRIORITY_1;
    }
    if (isFixedPriority2(list, channel) && !read(scanList_priority2Removable, list)) {
        return SCAN_EDIT_NOT_REMOVABLE;
    }
    if (isTalkChannel(list, channel)) return SCAN_EDIT_IS_TALK_CHANNEL;
    return convScanList_RemoveMember(list, channel);
}

struct Priority {
    ParamField kindField;
    ParamField channelField;
    ParamScanListTalkOn talkOn;  // with which PTT goes to it
    ScanEditResult done;
};
constexpr Priority FIRST = {scanList_priority1, scanList_priorityChannel1,
                            SCAN_LIST_TALK_ON_PRIORITY1, SCAN_EDIT_PRIORITY_1_SET};
constexpr Priority SECOND = {scanList_priority2, scanList_priorityChannel2,
                             SCAN_LIST_TALK_ON_PRIORITY2, SCAN_EDIT_PRIORITY_2_SET};

ScanEditResult setPriority(const Priority& priority, uint16_t list, ChannelEntry channel) {
    return inOneEdit([&](Edit& edit) {
        edit.write(priority.kindField, list, SCAN_LIST_PRIORITY1_OTHER_FIXED);
        edit.write(priority.channelField, list, channel);
        if (read(scanList_talkOn, list) == priority.talkOn) {
            edit.write(scanList_talkChannel, list, channel);
        }
        return priority.done;
    });
}

ScanEditResult setTalkChannel(uint16_t list, ChannelEntry channel) {
    return inOneEdit([&](Edit& edit) {
        edit.write(scanList_talkChannel, list, channel);
        return SCAN_EDIT_TALK_CHANNEL_SET;
    });
}

ScanEditResult perform(const ScanListEdit& request) {
    const uint16_t list = request.list;
    const ChannelEntry channel = request.channel;
    const bool exists = list < paramDb_RecordCount(table_scanList) && channel != 0 &&
                        channel < paramDb_RecordCount(table_channelEntry);
    if (exists && lengthOfRing(list) != 0) {
        switch (static_cast<ScanEditOperation>(request.operation)) {
            case SCAN_EDIT_ADD:
                return convScanList_AddMember(list, channel);
            case SCAN_EDIT_REMOVE:
                return convScanList_RemoveMember(list, channel);
            case SCAN_EDIT_TOGGLE:
                return toggle(list, channel);
            case SCAN_EDIT_SET_PRIORITY_1:
                return setPriority(FIRST, list, channel);
            case SCAN_EDIT_SET_PRIORITY_2:
                return setPriority(SECOND, list, channel);
            case SCAN_EDIT_SET_TALK_CHANNEL:
                return setTalkChannel(list, channel);
        }
    }
    sysErr_Record(123, request.operation, list);
    return SCAN_EDIT_FAILED;
}

void convScanList_Edit(ScanListEdit request) { request.done(perform(request)); }

}  // namespace

uint16_t convScanList_FewestMembers(uint16_t list) {
    return read(scanList_withSelected, list) ? 1 : 2;
}

void convScanList_PostEdit(const ScanListEdit& edit) {
    if (!edit.done) sysErr_FatalStop(edit.list, edit.operation);
    osMsg_Call<convScanList_Edit>(TASK_ID_CP, edit);
}
