#include "api/calls/apiTalk.h"

#include <gtest/gtest.h>

#include "api/core/apiStart.h"
#include "pers/interface/dialMessages.h"
#include "pers/interface/keyMessages.h"
#include "pers/interface/modeMessages.h"
#include "pers/interface/trunkNotices.h"
#include "sim/sim.h"
#include "sim/testing/simClient.h"
#include "storage/config/paramEdit.h"

TEST(ApiTalk, OnlyWhatConcernsTheKeyEndsAnIntentAtATrunkingSite) {
    const auto refuse = [](Requester requester) { pers_PostAnswer(requester, TRUNK_REFUSED); };
    const struct {
        const char* what;
        std::function<void()> happens;
        bool ends;
    } cases[] = {
        {"the key's call is accepted", [] { pers_PostAnswer(pers_OwnRequester(), TRUNK_ACCEPTED); },
         false},
        {"the key's call is refused", [&] { refuse(pers_OwnRequester()); }, true},
        {"an application's call is refused", [&] { refuse(api_Requester(API_HOST_CALLS)); }, true},
        {"its status has failed", [&] { refuse(api_Requester(API_HOST_MESSAGES)); }, false},
        {"its text has failed", [&] { refuse(api_Requester(API_HOST_TRUNKED_TEXTS)); }, false},
        {"the key is refused", [] { pers_Post(TransmitKeyState{.state = KEY_NOT_GRANTED}); }, true},
        {"the transmission breaks off", [] { pers_Post(TransmitNotice{.on = TRANSMIT_ABORTED}); },
         true},
    };
    paramDb_Init(true);
    sim_StartTask(TASK_ID_PERS, [](const TaskMessageBody& body) {
        api_OnPersMessage(body);
        return true;
    });
    api_AddFamily(api_Talk);
    SimClient client;
    pers_Post(ModeNotice{.mode = MODE_STATUS_TRUNKED});
    for (const auto& row : cases) {
        SCOPED_TRACE(row.what);
        EXPECT_EQ(client.put("voice/v0/talk/intent"), "2.01");
        row.happens();
        sim_RunFor(100);
        constexpr uint32_t WAITING = 2, ENDED = 4;
        EXPECT_EQ(sim_Decoded<api_TalkStatus>(client.get("voice/v0/talk")).state,
                  row.ends ? ENDED : WAITING);
        client.del("voice/v0/talk/intent");
    }
}
