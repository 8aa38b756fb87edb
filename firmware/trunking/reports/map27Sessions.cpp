#include "trunking/reports/map27Sessions.h"

#include "pers/messages/dataPortReg.h"
#include "settings/links.h"
#include "storage/config/paramDb.h"
#include "trunking/dialling/trunkSettings.h"
#include "trunking/mpt1327/mptMessages.h"

namespace {

constexpr uint16_t CLOSES = 0x8000;

enum SessionReply : uint8_t {
    REPLY_OPENED = 0,
    REPLY_NONE_FREE = 1,
    REPLY_NOT_OPENED = 2,
    REPLY_OTHER_IS_OPEN = 4,
    REPLY_CLOSED = 5,
    REPLY_NOT_OPEN = 6,
    REPLY_TAKEN = 7,
    REPLY_SENT = 8,
    REPLY_WRONG_LENGTH = 9,
    REPLY_NOT_TAKEN = 10,
    REPLY_HAS_MODEM = 11,
    REPLY_MODEM_RETURNED = 12,
    REPLY_MODEM_LOST = 13,
};

enum SessionState : uint8_t {
    SESSION_NONE,
    SESSION_OPENING,
    SESSION_ABANDONED,  // while it opened
    SESSION_OPEN,
};

constinit struct {
    SessionState state;
    uint16_t session;
} self{};

// On DMR there is no modem to lend.
bool canBorrow() { return tcfg_GetSignalling() == TRUNK_SIGNALLING_MPT; }

bool isOpen(uint16_t session) { return self.state == SESSION_OPEN && self.session == session; }
uint16_t sessionOf(TermBytes fields) { return fields[0] << 8 | fields[1]; }
void reply(uint16_t session, SessionReply what) {
    TermMessage(0x90).add16(session).add({what}).send();
}

void callMgr_TermSessionData(TermBytes data) { TermMessage(0x91).add16(self.session).send(data); }

void onStatus(uint16_t session, LinkPortStatus status) {
    switch (status) {
        case LINK_PORT_OPENED:
            if (self.state == SESSION_OPEN) sysErr_Record(462, session, self.session);
            if (self.state == SESSION_ABANDONED) dataPortReg_Close(session);
            self = {SESSION_OPEN, session};
            return reply(session, REPLY_OPENED);
        case LINK_PORT_NOT_OPENED:
            self.state = SESSION_NONE;
            return reply(session, REPLY_NOT_OPENED);
        case LINK_PORT_CLOSED:
            if (!isOpen(session)) return;
            self.state = SESSION_NONE;
            return reply(session, REPLY_CLOSED);
        case LINK_PORT_WRITTEN:
            return reply(session, REPLY_TAKEN);
        case LINK_PORT_NOT_WRITTEN:
            return reply(session, REPLY_NOT_TAKEN);
        case LINK_PORT_WRONG_LENGTH:
            return reply(session, REPLY_WRONG_LENGTH);
        case LINK_PORT_SENT:
            return reply(session, REPLY_SENT);
        case LINK_PORT_READY:
        case LINK_PORT_DETACHED:
            return;
    }
}

void open(uint16_t session) {
    if (self.state != SESSION_NONE) return reply(session, REPLY_OTHER_IS_OPEN);
    if (!canBorrow() || session >= paramDb_RecordCount(table_dataLink)) {
        return reply(session, REPLY_NOT_OPENED);
    }
    if (!dataPortReg_Open(session, onStatus, callMgr_TermSessionData))
        return reply(session, REPLY_NONE_FREE);
    self.state = SESSION_OPENING;
}

}  // namespace

void callMgr_TermControlSession(TermBytes fields) {
    const uint16_t session = sessionOf(fields) & ~CLOSES;
    if (!(sessionOf(fields) & CLOSES)) return open(session);
    if (!isOpen(session)) return reply(session, REPLY_NOT_OPEN);
    dataPortReg_Close(session);
}

void callMgr_TermAbandonSession() {
    if (self.state == SESSION_OPENING) self.state = SESSION_ABANDONED;
    if (self.state == SESSION_OPEN) dataPortReg_Close(self.session);
}

void callMgr_TermWriteSession(TermBytes fields) {
    const uint16_t session = sessionOf(fields);
    const TermBytes data = fields.subspan(2);
    if (!isOpen(session) || !canBorrow()) return reply(session, REPLY_NOT_TAKEN);
    if (data.size() > sizeof LinkPortWrite::data) return reply(session, REPLY_WRONG_LENGTH);
    dataPortReg_Write(session, data);
}

void callMgr_TermOnModemEvent(const TaskEvent& event) {
    const uint8_t loan = event.value;
    if (loan == MODEM_LENT || loan == MODEM_LENT_ALREADY) reply(0, REPLY_HAS_MODEM);
    if (loan == MODEM_RETURNED || loan == MODEM_NOT_LENT) reply(0, REPLY_MODEM_RETURNED);
    if (loan == MODEM_TAKEN_BACK) reply(0, REPLY_MODEM_LOST);
    if (loan == MODEM_LENT || loan == MODEM_TAKEN_BACK) dataPortReg_Attach(loan == MODEM_LENT);
}
