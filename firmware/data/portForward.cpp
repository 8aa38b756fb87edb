#include "data/portForward.h"

#include <algorithm>

#include "data/nat.h"
#include "platform/BaseLibrary/bigEndian.h"
#include "platform/osHeap.h"
#include "platform/sysErr.h"
#include "settings/links.h"
#include "storage/config/paramDb.h"

namespace {

constexpr uint16_t NO_GROUP = 0xFFFF;  // never applied; nor is 0

struct PortForwardGroup {
    uint16_t id;
    uint16_t ruleCount;
    PortForwardRule* rules;
};

constinit struct {
    uint16_t groupCount;
    PortForwardGroup* groups;
} self{};

constexpr ForwardProtocols protocols[] = {FORWARD_BOTH, FORWARD_UDP, FORWARD_TCP};  // by setting

// False: the rule can't be read, or has no port.
bool readRule(uint16_t record, PortForwardRule* rule) {
    uint16_t protocol[1];
    if (!paramDb_FillArray(forwardRule_protocol, record, protocol) ||
        protocol[0] >= std::size(protocols)) {
        sysErr_Record(231, record);
        return false;
    }
    Be32 address;
    uint16_t outsidePort[1];
    uint16_t insidePort[1];
    if (!paramDb_FillArray(forwardRule_inside, record, address.bytes) ||
        !paramDb_FillArray(forwardRule_outsidePort, record, outsidePort) ||
        !paramDb_FillArray(forwardRule_insidePort, record, insidePort)) {
        sysErr_Record(232, record);
        return false;
    }
    *rule = {protocols[protocol[0]], outsidePort[0], insidePort[0], address};
    return rule->outsidePort != 0 && rule->insidePort != 0;
}

PortForwardGroup readGroup(uint16_t id, PortForwardRule* room, uint16_t ruleRecords) {
    uint16_t count = 0;
    for (uint16_t record = 0; record < ruleRecords; record++) {
        if (paramDb_ReadField(forwardRule_group, record) == id && readRule(record, &room[count])) {
            count++;
        }
    }
    if (count == 0) return {NO_GROUP, 0, nullptr};
    auto* rules = static_cast<PortForwardRule*>(osHeap_Calloc(count, sizeof(PortForwardRule)));
    std::copy_n(room, count, rules);
    return {id, count, rules};
}

}  // namespace

void dataPort_LoadPortForwards() {
    if (self.groups) {
        sysErr_Record(233, self.groupCount);
        return;
    }
    const uint16_t groups = paramDb_RecordCount(table_forwardGroup);
    const uint16_t rules = paramDb_RecordCount(table_forwardRule);
    self.groupCount = std::max<uint16_t>(groups, 1);
    self.groups =
        static_cast<PortForwardGroup*>(osHeap_Calloc(self.groupCount, sizeof(PortForwardGroup)));
    self.groups[0].id = NO_GROUP;
    if (groups == 0) return;
    auto* room = static_cast<PortForwardRule*>(osHeap_Calloc(rules + 1u, sizeof(PortForwardRule)));
    for (uint16_t i = 0; i < groups; i++) {
        const auto id = static_cast<uint16_t>(paramDb_ReadField(forwardGroup_group, i));
        self.groups[i] = readGroup(id, room, rules);
    }
    osHeap_Free(room);
}

void dataPort_ApplyPortForwards(uint16_t index, uint16_t group) {
    if (!self.groups) {
        sysErr_Record(234, index, group);
        return;
    }
    if (group == 0 || group == NO_GROUP) return;
    for (uint16_t i = 0; i < self.groupCount; i++) {
        const PortForwardGroup& loaded = self.groups[i];
        if (loaded.id != group) continue;
        for (uint16_t rule = 0; rule < loaded.ruleCount; rule++) {
            nat_SetStaticEntry(index, loaded.rules[rule]);
        }
    }
}
