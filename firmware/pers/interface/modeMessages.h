// Messages of PERS: start, power, operating modes, stun and kill.
#pragma once
#include "pers/interface/persMessage.h"

// To the user interface: the radio starts, after a crash.
struct StartNotice : PersMessage {
    static constexpr uint16_t ID = 0x1C00;
    uint32_t code;
    uint8_t unused[11];
    uint8_t hardwareVariant;
};
static_assert(sizeof(StartNotice) == 28);

enum PersRequest : uint16_t {  // without fields
    PERS_REQUEST_STANDBY_RESTART = 0x1C01,
    PERS_REQUEST_BOOT_LOADER = 0x1C02,
    PERS_REQUEST_FIRST_REPORT = 0x1C07,
    PERS_REQUEST_ANSWER_CALL = 0x1C28,
    PERS_REQUEST_TONES_OVER = 0x1C44,
    PERS_REQUEST_ZONE_QUERY = 0x1D06,
    PERS_REQUEST_AVAILABILITY = 0x1D08,
    PERS_REQUEST_REFRESH = 0x1D40,
};

enum PowerDownReason : uint32_t {
    POWER_DOWN_USER,
    POWER_DOWN_IGNITION_OFF,
    POWER_DOWN_SUPPLY,
    POWER_DOWN_INACTIVE,
    POWER_DOWN_RESTART,
};

struct PowerDownRequest : PersMessage {
    static constexpr uint16_t ID = 0x1C66;
    PowerDownReason reason;
};

struct PowerDownWarning : PersMessage {  // nobody has used the radio for long
    static constexpr uint16_t ID = 0x1C68;
    uint32_t warns;
    uint8_t flag;
};

enum RestartReason : uint32_t {
    RESTART_NOT,  // it goes off
    RESTART_ASKED_FOR,
    RESTART_BY_USER,
    RESTART_NOT_UNATTENDED,  // it goes off, as nobody has used it for long
    RESTART_INTO_MODE,
};
struct RestartRequest : PersMessage {
    static constexpr uint16_t ID = 0x1C67;
    RestartReason reason;
};

// A unit has finished what it does before the power goes.
struct PowerDownReady : PersMessage {
    static constexpr uint16_t ID = 0x1C69;
    uint8_t confirmed;
    uint8_t unused[3];
};

struct UserInterfaceStarted : PersMessage {
    static constexpr uint16_t ID = 0x1C6D;
    uint32_t result;  // 0: ready
};

// Which mode a radio starts in. Item 57 remembers it over the restart.
enum StartMode : uint32_t {
    START_MODE_NONE = 0,
    START_MODE_CHANNEL = 3,
    START_MODE_CHANNEL_HELD = 4,
    START_MODE_TRUNKED = 5,
    START_MODE_CONVENTIONAL = 6,
    START_MODE_TRUNKED_OTHER = 7,
};
struct SystemChoice : PersMessage {
    static constexpr uint16_t ID = 0x1C64;
    uint32_t trunked;
    uint32_t otherSystem;
};
struct RestartNotice : PersMessage {  // the radio restarts into another mode
    static constexpr uint16_t ID = 0x1D38;
};

enum RadioState : uint32_t {  // 0 to 3: the transmitter's temperature, 3 the normal one
    RADIO_HEAT_1,
    RADIO_HEAT_2,
    RADIO_HEAT_3,
    RADIO_HEAT_NORMAL,
    RADIO_TX_SENSE_ALARM,
    RADIO_TX_SENSE_ALARM_OVER,
    RADIO_SUPPLY_LOW,
    RADIO_GPS_SILENT,  // the receiver has said nothing for its update period
    RADIO_GPS_TALKS,
    RADIO_DATA_IDLE = 10,
    RADIO_DATA_BUSY = 11,
    RADIO_GPS_NO_FIX,
    RADIO_GPS_FIX_LOST,  // for long
    RADIO_GPS_FIX,
    RADIO_GPS_OFF,
};
struct RadioStateNotice : PersMessage {
    static constexpr uint16_t ID = 0x1C65;
    RadioState state;
    uint16_t value;
};

enum ModeStatus : uint32_t {
    MODE_STATUS_CONVENTIONAL,
    MODE_STATUS_TRUNKED,
    MODE_STATUS_TRUNKED_OTHER,
    MODE_STATUS_MINIMAL,
    MODE_STATUS_OTHER,
    MODE_STATUS_RESTRICTED,
};
struct ModeNotice : PersMessage {
    static constexpr uint16_t ID = 0x1C6A;
    ModeStatus mode;
    uint32_t heldLine;
    uint32_t stunKill;
    uint32_t reportPending;
    uint32_t startInfo;
    uint8_t final;
    uint8_t startFlag;
};
constexpr auto pers_PostRequest1c6a = pers_PostFor<ModeNotice>;

struct ModeEntered : PersMessage {
    static constexpr uint16_t ID = 0x1C6B;
    uint32_t modeIndex;
    uint8_t detail;
    uint32_t status;
    uint32_t systemType;
    uint8_t trunkStart;
};
void pers_PostRequest1c6b(uint32_t modeIndex, uint32_t status, uint8_t detail);

constexpr uint32_t MODE_READY = 7;  // the status of a mode that works
struct ModeReady : PersMessage {
    static constexpr uint16_t ID = 0x1C6C;
};
constexpr auto pers_PostRequest1c6c = pers_PostFor<ModeReady>;

enum UnitSubject : uint32_t {
    UNIT_MONITORS = 1,  // it hears every channel, and sends on none
    UNIT_KILLED,        // at a trunking site stunned, too
    UNIT_STUNNED,
    UNIT_LISTENED_TO = 5,  // its microphone is open for somebody else
    UNIT_SUBJECT_6,        // a controller says so, and nobody heeds it
    UNIT_SHOWS_HOME,       // a controller asks for it
    UNIT_CHOOSES_BY_LINE,  // the channel: the user can't
};
enum UnitChange : uint32_t { UNIT_BEGINS = 1, UNIT_ENDS };
struct UnitNotice : PersMessage {
    static constexpr uint16_t ID = 0x1C0B;
    UnitSubject subject;
    UnitChange value;
    UnitChange secondValue;  // the one that counts
};
struct MonitorRequest : PersMessage {
    static constexpr uint16_t ID = 0x1C0A;
    uint32_t subject;  // UNIT_MONITORS
    uint32_t on;
};
struct CapabilityNotice : PersMessage {
    static constexpr uint16_t ID = 0x1CCE;
    uint32_t mask;
};
struct BatteryNotice : PersMessage {
    static constexpr uint16_t ID = 0x1C6F;
    uint32_t batteryKind;  // 1 to 3; 0: another one
    uint32_t batteryType;  // 0 to 5; 6: another one
    uint16_t reservedValue;
    uint8_t reservedFlag;
    uint8_t percentage;
    uint8_t present;
    uint8_t one;
    uint8_t bars;  // 0 to 5
};
struct PowerIndication : PersMessage {
    static constexpr uint16_t ID = 0x1C2A;
};
constexpr auto pers_PostRequest1c2a = pers_Post<PowerIndication>;

struct OtapOffer : PersMessage {  // what the user can do about updates
    static constexpr uint16_t ID = 0x1D13;
    uint8_t mayActivate;
    uint8_t isAsked;  // whether he wants that now
    uint8_t mayRollBack;
};

// To FS_CLIENT: activates or rolls back what came over the air.
struct OtapOperation : TaskMessageBody {
    static constexpr uint16_t ID = 0x1D14;
    uint32_t code;
};
static_assert(sizeof(OtapOperation) == 12);

enum OtapOperationCode : uint32_t { OTAP_ACTIVATE, OTAP_ROLL_BACK };
enum OtapOutcome : uint32_t { OTAP_RUNS, OTAP_SUCCEEDED, OTAP_FAILED };
enum OtapFailure : uint32_t {
    OTAP_FAILURE_NONE,
    OTAP_FAILURE_STEP,
    OTAP_FAILURE_NOT_POSSIBLE,  // nothing waits, or there is nothing to go back to
    OTAP_FAILURE_NOT_ALLOWED,   // the battery is low, or the radio killed or in an emergency
};
struct OtapNotice : PersMessage {  // how it goes
    static constexpr uint16_t ID = 0x1D15;
    OtapOperationCode operation;
    bool forced;
    OtapOutcome outcome;
    OtapFailure failure;
    uint8_t unused[36];
};
static_assert(sizeof(OtapNotice) == 64);
