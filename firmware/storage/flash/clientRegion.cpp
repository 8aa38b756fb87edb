#include "storage/flash/clientRegion.h"

#include <algorithm>
#include <cstring>
#include <iterator>

#include "platform/BaseLibrary/bigEndian.h"
#include "platform/BaseLibrary/numbers.h"
#include "platform/BaseLibrary/sidata.h"
#include "platform/cpu.h"
#include "platform/sysErr.h"

namespace {

constexpr uint32_t UNIT = 8;
constexpr uint32_t AREA_UNITS = 241'075;
constexpr uint32_t AREA = CPU_KEPT_RAM + CPU_KEPT_RAM_SIZE - AREA_UNITS * UNIT;
constexpr uint32_t UNITS_KEPT_FREE = 64;
constexpr size_t LONGEST_NAME = 29;

constexpr ClientRegionClient defaultClients[] = {
    {.name = "eventJournal", .format = 0, .minimumSize = 512, .weight = 0},
    {.name = "groupCall", .format = 0, .minimumSize = 64, .weight = 0},
    {.name = "mptGroupCall", .format = 0, .minimumSize = 16, .weight = 0},
    {.name = "waitingMessage", .format = 0, .minimumSize = 1200, .weight = 0},
    {.name = "waitingRequest", .format = 0, .minimumSize = 336, .weight = 0},
};

// All of these lie in the kept RAM; what they point to is an address there.
struct ClientRegionManager {
    Be32 magic;
    Be32 area;
    Be32 lowEnd;  // of what is allocated
    Be32 units;
    Be32 version;
    uint8_t wipeAll;
    uint8_t unused[3];
    Be32 table;
    Be32 count;
    Be32 keptWhenLaidOut;
    uint8_t unused2[4];
};
static_assert(sizeof(ClientRegionManager) == 5 * UNIT);
constexpr uint32_t MAGIC = 0xEC57A71C;
constexpr uint32_t VERSION = 4;

struct ClientRegionDescriptor {
    Be32 data;
    char name[LONGEST_NAME + 1];
    uint8_t unused[2];
    Be32 units;
    Be16 format;
    uint8_t zeroed;
    uint8_t wipe;
};
static_assert(sizeof(ClientRegionDescriptor) == 44);

struct Guard {
    Be32 zero;
    Be32 mark;
};
constexpr uint32_t FRONT_GUARD = 0xC0FFEEEE;
constexpr uint32_t BACK_GUARD = 0xDECAFBAD;
constexpr uint32_t GUARD_UNITS = 2;

constinit struct {
    ClientRegionManager* manager;
    uint32_t managerAddress;
    uint32_t area;
    uint32_t units;
} self{};

template <class Record>
Record* at(uint32_t address) {
    return static_cast<Record*>(cpu_KeptRam(address, sizeof(Record)));
}

uint32_t unitsFor(uint32_t bytes) { return (bytes + UNIT - 1) / UNIT; }
uint32_t tableUnits(uint32_t count) {
    return unitsFor(count * static_cast<uint32_t>(sizeof(ClientRegionDescriptor)));
}

ClientRegionDescriptor* descriptors() {
    return at<ClientRegionDescriptor>(self.managerAddress - tableUnits(self.manager->count) * UNIT);
}

ClientRegionDescriptor* find(const char* name) {
    ClientRegionDescriptor* first = descriptors();
    ClientRegionDescriptor* end = first + self.manager->count;
    ClientRegionDescriptor* found = std::find_if(first, end, [name](const auto& descriptor) {
        return strncmp(descriptor.name, name, LONGEST_NAME) == 0;
    });
    return found != end ? found : nullptr;
}

bool isGuard(uint32_t address, uint32_t mark) {
    const Guard* guard = at<Guard>(address);
    return guard->zero == 0 && guard->mark == mark;
}

// Whatever the RAM holds: it is followed nowhere outside the area.
bool isRegionSound(const ClientRegionDescriptor& region) {
    const uint32_t room = self.manager->table - self.area;
    const uint32_t start = region.data - self.area;
    return region.data % UNIT == 0 && start >= UNIT && start <= room - UNIT &&
           region.units <= (room - UNIT - start) / UNIT &&
           isGuard(region.data - UNIT, FRONT_GUARD) && region.name[LONGEST_NAME] == 0 &&
           isGuard(region.data + region.units * UNIT, BACK_GUARD);
}

bool isLayoutSound() {
    const ClientRegionManager& manager = *self.manager;
    const uint32_t room = (self.units - sizeof manager / UNIT) * UNIT;
    if (manager.magic != MAGIC || manager.version != VERSION ||
        manager.count > (room - GUARD_UNITS * UNIT) / sizeof(ClientRegionDescriptor) ||
        manager.table != self.managerAddress - tableUnits(manager.count) * UNIT ||
        manager.table - self.area < GUARD_UNITS * UNIT)
        return false;
    return std::all_of(descriptors(), descriptors() + manager.count, isRegionSound);
}

bool knowsAll(const ClientRegionClient* clients, uint32_t count) {
    if (self.manager->wipeAll || self.manager->count < count) return false;
    return std::all_of(clients, clients + count, [](const ClientRegionClient& client) {
        const ClientRegionDescriptor* region = find(client.name);
        return region != nullptr && region->units * UNIT >= client.minimumSize;
    });
}

void initRegion(ClientRegionDescriptor* region, uint32_t start, uint32_t units,
                const ClientRegionClient& client) {
    if (units <= GUARD_UNITS || strlen(client.name) > LONGEST_NAME) {
        sysErr_FatalStop(units, GUARD_UNITS);
    }
    *region = {
        .data = start + UNIT, .units = units - GUARD_UNITS, .format = client.format, .zeroed = 1};
    strncpy(region->name, client.name, LONGEST_NAME);
    memset(cpu_KeptRam(region->data, region->units * UNIT), 0, region->units * UNIT);
    *at<Guard>(start) = {0, FRONT_GUARD};
    *at<Guard>(start + (units - 1) * UNIT) = {0, BACK_GUARD};
    if (!isRegionSound(*region)) sysErr_FatalStop(start, units);
}

void layOut(const ClientRegionClient* clients, uint32_t count, bool keep) {
    uint32_t needed = sizeof(ClientRegionManager) / UNIT + tableUnits(count);
    uint64_t weights = 0;
    for (uint32_t i = 0; i < count; i++) {
        needed += unitsFor(clients[i].minimumSize) + GUARD_UNITS;
        weights += clients[i].weight;
    }
    if (needed > self.units) sysErr_FatalStop(needed, self.units);
    const uint64_t spare = self.units - std::min(self.units, needed + UNITS_KEPT_FREE);

    uint32_t low = self.managerAddress - tableUnits(count) * UNIT;
    *self.manager = {.magic = MAGIC,
                     .area = self.area,
                     .lowEnd = low,
                     .units = self.units,
                     .version = VERSION,
                     .table = low,
                     .count = count,
                     .keptWhenLaidOut = keep};
    for (uint32_t i = 0; i < count; i++) {
        const uint64_t share = weights != 0 ? spare * clients[i].weight / weights : 0;
        const uint32_t units =
            unitsFor(clients[i].minimumSize) + GUARD_UNITS + static_cast<uint32_t>(share);
        low -= units * UNIT;
        initRegion(descriptors() + i, low, units, clients[i]);
    }
    self.manager->lowEnd = low;
    if (!isLayoutSound() || !knowsAll(clients, count)) sysErr_FatalStop(count, self.units);
}

ClientRegionDescriptor* findOrStop(const void* caller, const char* name) {
    ClientRegionDescriptor* region = find(name);
    if (region == nullptr) sysErr_FatalStopAt(caller, 0, 0);
    return region;
}

ClientRegionCursor cursorWith(uint32_t left) {
    return {left != 0 ? descriptors()[self.manager->count - left].name : nullptr, left};
}

// --- Console

enum ConsoleCommand : int { NO_COMMAND = -1, INVALIDATE, ASCII_DUMP, HEX_DUMP };
constexpr const char* commandNames[] = {"invalidate", "asciidump", "hexdump", nullptr};
constexpr char HELP[] =
    "invalidate\tclientName|all - Reformat client or  on next boot.\r\n"
    "asciidump\tclientName - Raw dump of client region as a stream of ascii\r\n"
    "hexdump\tclientName - Raw dump of client region as a stream of hex\r\n"
    "\rAvailable clients are...\r";

constexpr uint32_t BYTES_A_LINE = 16;

uint32_t endOfRegionWith(uint32_t address) {
    const ClientRegionDescriptor* first = descriptors();
    const ClientRegionDescriptor* region =
        std::find_if(first, first + self.manager->count, [address](const auto& descriptor) {
            return address - descriptor.data < descriptor.units * UNIT;
        });
    return region->data + region->units * UNIT;
}

// Each step fills a reply from the given address on.
void dumpAsText(TestCommandResult& result, uintptr_t from) {
    uint32_t address = static_cast<uint32_t>(from);
    const uint32_t end = endOfRegionWith(address);
    result.status = TEST_STATUS_OK;
    sidata_SetText(result.values, "");
    for (; address < end; address++) {
        const char character = *at<char>(address);  // a zero would end the reply's text
        if (character != 0 && sidata_AppendChar(result.values, character)) break;
    }
    if (address < end) sidata_SetContinuation(result, dumpAsText, address);
}

void dumpAsHex(TestCommandResult& result, uintptr_t from) {
    uint32_t address = static_cast<uint32_t>(from);
    const uint32_t end = endOfRegionWith(address);
    result.status = TEST_STATUS_OK;
    sidata_SetText(result.values, "");
    while (address < end) {
        const uint32_t count = std::min(BYTES_A_LINE, end - address);
        char line[2 * BYTES_A_LINE + 1];
        baseLib_BytesToHex(cpu_KeptRam(address, count), count, line);
        if (!sidata_AppendPrintf(result.values, "%s\r", line)) break;
        address += count;
    }
    if (address < end) sidata_SetContinuation(result, dumpAsHex, address);
}

void showHelp(SidataContainer& answer) {
    sidata_SetText(answer, HELP);
    ClientRegionCursor cursor;
    for (clientRegion_First(&cursor); !clientRegion_AtEnd(&cursor); clientRegion_Next(&cursor)) {
        sidata_AppendText(answer, cursor.name);
        sidata_AppendText(answer, "\r");
    }
}

}  // namespace

void clientRegion_InitDefault(bool keep) {
    clientRegion_Setup(AREA, AREA_UNITS, defaultClients, std::size(defaultClients), keep);
}

void clientRegion_Setup(uint32_t area, uint32_t units, const ClientRegionClient* clients,
                        uint32_t count, bool keep) {
    constexpr uint32_t managerUnits = sizeof(ClientRegionManager) / UNIT;
    if (self.manager != nullptr || units <= managerUnits ||
        cpu_KeptRam(area, size_t{units} * UNIT) == nullptr)
        sysErr_FatalStop(area, units);
    self.area = area;
    self.units = units;
    self.managerAddress = area + (units - managerUnits) * UNIT;
    self.manager = at<ClientRegionManager>(self.managerAddress);
    if (!keep || !isLayoutSound() || !knowsAll(clients, count)) {
        layOut(clients, count, keep);
        return;
    }
    self.manager->keptWhenLaidOut = 0;
    for (const ClientRegionClient* client = clients; client != clients + count; client++) {
        ClientRegionDescriptor* region = find(client->name);
        if (region->format == client->format && !region->wipe) {
            region->zeroed = 0;
        } else {
            initRegion(region, region->data - UNIT, region->units + GUARD_UNITS, *client);
        }
    }
}

[[gnu::noinline]] void* clientRegion_Get(const char* name, uint32_t* size, bool* zeroed) {
    const ClientRegionDescriptor* region = findOrStop(__builtin_return_address(0), name);
    *size = region->units * UNIT;
    *zeroed = region->zeroed;
    return cpu_KeptRam(region->data, *size);
}

bool clientRegion_Exists(const char* name) { return find(name) != nullptr; }

void clientRegion_MarkAllForWipe() { self.manager->wipeAll = 1; }

[[gnu::noinline]] void clientRegion_MarkForWipe(const char* name) {
    findOrStop(__builtin_return_address(0), name)->wipe = 1;
}

void clientRegion_First(ClientRegionCursor* cursor) { *cursor = cursorWith(self.manager->count); }
void clientRegion_Next(ClientRegionCursor* cursor) { *cursor = cursorWith(cursor->left - 1); }
bool clientRegion_AtEnd(const ClientRegionCursor* cursor) { return cursor->left == 0; }

void flash_ClientConsole(const TestCommandBlock& command, TestCommandResult& result) {
    SidataContainer& answer = result.values;
    const auto wanted =
        static_cast<ConsoleCommand>(sidata_MatchFirstArg(command.parameters, commandNames));
    const char* name = sidata_GetArg(command.parameters, 1);
    result.status = TEST_STATUS_OK;
    if (wanted == NO_COMMAND) {
        showHelp(answer);
    } else if (name == nullptr) {
        sidata_SetText(answer, "Please specify a client");
    } else if (wanted == INVALIDATE && strcmp(name, "all") == 0) {
        clientRegion_MarkAllForWipe();
        sidata_SetText(answer, "Marked all client data for wipe at next boot");
    } else if (const ClientRegionDescriptor* region = find(name); region == nullptr) {
        sidata_PrintfText(answer, "No such client '%s'", name);
    } else if (wanted == INVALIDATE) {
        clientRegion_MarkForWipe(name);
        sidata_PrintfText(answer, "Client '%s' has been invalidated, will be zeroed on next boot.",
                          name);
    } else {
        sidata_PrintfText(answer, "Client '%s' was %s on boot.", name,
                          region->zeroed ? "zeroed" : "preserved");
        sidata_SetContinuation(result, wanted == HEX_DUMP ? dumpAsHex : dumpAsText, region->data);
    }
}
