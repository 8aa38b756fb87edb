#include "api/resources/apiIo.h"

#include "api/coap/coapOptions.h"
#include "hal/board/ioLine.h"
#include "pers/lines/lineService.h"
#include "settings/controls.h"
#include "storage/config/paramDb.h"

namespace {

constexpr std::string_view LINES = "io/v0";

struct NamedLine {
    const char* name;
    uint32_t id;  // by which the radio calls it
};
constexpr NamedLine lines[] = {
    {"AUX_GPI1", 22},  {"AUX_GPI2", 23},  {"AUX_GPI3", 24},  {"AUX_GPIO4", 25}, {"AUX_GPIO5", 26},
    {"AUX_GPIO6", 27}, {"AUX_GPIO7", 28}, {"IOP_GPIO1", 29}, {"IOP_GPIO2", 30}, {"IOP_GPIO3", 31},
    {"IOP_GPIO4", 32}, {"IOP_GPIO5", 33}, {"IOP_GPIO6", 34}, {"IOP_GPIO7", 35},
};
constexpr size_t LINE_COUNT = std::size(lines);

constinit struct { ParamIoLineDirection directions[LINE_COUNT]; } self{};

const NamedLine* findLine(const ApiQuery& query) {
    const std::string_view name = api_QueryText(query, "pin=");
    for (const NamedLine& line : lines) {
        if (line.name == name) return &line;
    }
    return nullptr;
}

// --- All lines

void addName(api_IOList& out, const NamedLine& line) {
    baseLib_StrlcpyUtf8(out.name[out.name_count++], line.name, sizeof *out.name);
}

// "type=IN" does for "type=INPUT"; nothing behind it asks for the outputs.
ApiResult listDirection(std::string_view type, api_IOList& out) {
    ParamIoLineDirection direction;
    if (std::string_view("OUTPUT").starts_with(type)) {
        direction = IO_LINE_DIRECTION_OUTPUT;
    } else if (std::string_view("INPUT").starts_with(type)) {
        direction = IO_LINE_DIRECTION_INPUT;
    } else {
        return api_Refuse(COAP_BAD_REQUEST, "Undef direction in query");
    }
    for (size_t i = 0; i < LINE_COUNT; i++) {
        if (self.directions[i] == direction) addName(out, lines[i]);
    }
    return API_DONE;
}

ApiResult listLines(const ApiQuery& query, api_IOList& out) {
    if (coap_HasOption(query.request, COAP_OBSERVE)) {
        return api_Refuse(COAP_BAD_REQUEST, "Observing GPIO lines are not supported");
    }
    constexpr std::string_view TYPE = "type=";
    for (const CoapOption& option : coap_Options(query.request)) {
        if (option.number == COAP_URI_QUERY && option.text().starts_with(TYPE)) {
            return listDirection(option.text().substr(TYPE.size()), out);
        }
    }
    if (api_QueryCount(query) > 0) {
        return api_Refuse(COAP_BAD_REQUEST, "Req should not contain URI queries");
    }
    for (const NamedLine& line : lines) addName(out, line);
    return API_DONE;
}

ApiResult refuseNoPin(const ApiQuery&) { return api_Refuse(COAP_BAD_REQUEST, "No pin supplied"); }

// --- One line

ApiResult getLine(const ApiQuery& query, api_IOStatus& out) {
    const NamedLine* line = findLine(query);
    if (!line) return api_Refuse(COAP_NOT_FOUND, "No line Map for this sysLineId");
    out = {.has_active = true,
           .active = ioLine_IsActive(ioLine_FromSystemLineId(line->id)),
           .has_changes = true,
           .changes = ioFn_ChangeCount(line->id),
           .has_kind = true,
           .kind = self.directions[line - lines] + 1u};
    pbw_SetText(&out.has_name, out.name, line->name);
    return API_DONE;
}

// False: it is no output.
bool drive(const NamedLine& line, bool active) {
    const uint32_t output = ioLine_FromSystemLineId(line.id);
    const bool wasActive = ioLine_IsOutputActive(output);
    if (ioLine_Drive(output, active) != IO_LINE_OK) return false;
    if (active != wasActive) ioFn_NoteChange(line.id);
    return true;
}

ApiResult setLine(const ApiQuery& query) {
    const NamedLine* line = findLine(query);
    if (!line) return api_Refuse(COAP_NOT_FOUND, "Line to set not found from ID");
    return drive(*line, true) ? API_DONE : api_Refuse(COAP_UNAVAILABLE, "Setting IO state Error");
}

ApiResult clearLine(const ApiQuery& query) {
    const NamedLine* line = findLine(query);
    if (!line) return api_Refuse(COAP_NOT_FOUND, "Line to clear not found from ID");
    return drive(*line, false) ? API_DONE : api_Refuse(COAP_UNAVAILABLE, "Clearing IO state Error");
}

void tellObservers() { coap_ResourceChanged(LINES); }

constexpr ApiResource resources[] = {
    {.path = LINES,
     .observable = true,  // not all at once, as the handler says
     .get = answers<listLines>,
     .put = acts<refuseNoPin>,
     .del = acts<refuseNoPin>},
    {.path = LINES,
     .query = "pin=",
     .observable = true,
     .get = answers<getLine>,
     .put = acts<setLine>,
     .del = acts<clearLine>},
};

void start() {
    ioFn_PostSetChangeHook([] { osMsg_Call<tellObservers>(TASK_ID_PERS); });
    const uint16_t count = paramDb_RecordCount(table_ioLine);
    for (uint16_t record = 0; record < count; record++) {
        const uint32_t id = paramDb_ReadField(ioLine_line, record);
        for (size_t i = 0; i < LINE_COUNT; i++) {
            if (lines[i].id != id) continue;
            self.directions[i] =
                static_cast<ParamIoLineDirection>(paramDb_ReadField(ioLine_direction, record));
        }
    }
}

}  // namespace

constexpr ApiFamily api_IoLines = {.resources = resources, .start = start};
