#include "platform/svcChan.h"

#include <gtest/gtest.h>

#include <string>

#include "platform/BaseLibrary/numbers.h"
#include "platform/osHeap.h"
#include "sim/sim.h"

namespace {

std::string trace;
TaskId clientTask = TASK_ID_CP;
TaskId serviceTask = TASK_ID_PERS;  // the less urgent one

struct Client : ServiceClient {
    char name;
};

struct Service : SvcChanRecord {
    char name;
};

void onReply(ServiceClient* client, const void* reply) {
    EXPECT_EQ(osTask_CurrentId(), clientTask);
    trace += {static_cast<Client*>(client)->name, *static_cast<const char*>(reply), ' '};
}

void reply(SvcChanRecord* service, char text) {
    *static_cast<char*>(svcChan_ReserveReply(service->link, 1)) = text;
    svcChan_PostReply(service->link);
}

void destroyService(SvcChanRecord* service) {
    trace += {'~', static_cast<Service*>(service)->name, ' '};
    osHeap_Free(service);
}

// The last reply of a service that ends by itself.
void replyAndEnd(SvcChanRecord* service) {
    ServiceLink* link = service->link;
    *static_cast<char*>(svcChan_ReserveReply(link, 1)) = 'e';
    svcChan_ServerClose(link);
    svcChan_PostReply(link);
    destroyService(service);
}

// A request is the client's name and what is wanted: a reply, or 'e' for the end.
void onRequest(SvcChanRecord* service, const void* request) {
    EXPECT_EQ(osTask_CurrentId(), serviceTask);
    const char* text = static_cast<const char*>(request);
    static_cast<Service*>(service)->name = text[0];
    if (text[1] == 'e') {
        replyAndEnd(service);
    } else {
        reply(service, text[1]);
    }
}

SvcChanRecord* createService(ServiceLink* link) {
    return svcChan_Bind(osHeap_New<Service>(), link, destroyService, onRequest);
}
SvcChanRecord* refuseService(ServiceLink* link) { return svcChan_Refuse(link, SERVICE_BUSY); }

void openClient(Client* parent, Client* client, ServiceFactory factory) {
    svcChan_InitEndpoint(parent, client, onReply);
    svcChan_Connect(client, serviceTask, factory);
}

void request(Client* client, char wanted) {
    char* text = static_cast<char*>(svcChan_ReserveOpen(client, 2));
    text[0] = client->name;
    text[1] = wanted;
    svcChan_PostOpen(client->link);
}

void closeClient(Client* client) { svcChan_CloseEndpoint(client); }

struct SvcChan : testing::Test {
    SvcChan() {
        sim_StartTask(TASK_ID_CP, nullptr);
        sim_StartTask(TASK_ID_PERS, nullptr);
    }
    const uint32_t blocks = osHeap_statistics.blocks;
    ~SvcChan() override { EXPECT_EQ(osHeap_statistics.blocks, blocks); }
};

}  // namespace

TEST_F(SvcChan, ClosingAClientEndsTheServicesUnderItFirst) {
    Client a{{}, 'a'}, b{{}, 'b'}, c{{}, 'c'};
    osMsg_Call<openClient>(TASK_ID_CP, nullptr, &a, createService);
    osMsg_Call<request>(TASK_ID_CP, &a, '1');
    osMsg_Call<openClient>(TASK_ID_CP, &a, &b, createService);
    osMsg_Call<openClient>(TASK_ID_CP, &a, &c, createService);
    osMsg_Call<request>(TASK_ID_CP, &b, '2');
    osMsg_Call<request>(TASK_ID_CP, &c, '3');
    osMsg_Call<request>(TASK_ID_CP, &a, '4');
    osMsg_Call<closeClient>(TASK_ID_CP, &a);
    EXPECT_EQ(trace, "a1 b2 c3 a4 ~b ~c ~a ");
}

TEST_F(SvcChan, WhatCrossesAnEndOnTheWayIsDropped) {
    Client a{{}, 'a'}, b{{}, 'b'};
    osMsg_Call<openClient>(TASK_ID_CP, nullptr, &a, createService);
    cyg_scheduler_lock();  // all of this is on its way at once
    osMsg_Call<request>(TASK_ID_CP, &a, 'e');
    osMsg_Call<request>(TASK_ID_CP, &a, '1');
    cyg_scheduler_unlock();
    EXPECT_EQ(trace, "ae ~a ");
    osMsg_Call<openClient>(TASK_ID_CP, &a, &b, createService);
    osMsg_Call<request>(TASK_ID_CP, &b, '2');  // under a service that has ended
    osMsg_Call<closeClient>(TASK_ID_CP, &a);
    EXPECT_EQ(trace, "ae ~a ");
}

namespace {

void onRefusal(ServiceClient* client, const void* reply) {
    const auto& refusal = *static_cast<const ServiceRefusalReply*>(reply);
    EXPECT_EQ(refusal.marker, SERVICE_REFUSAL_MARKER);
    trace += std::to_string(refusal.status);
    svcChan_CloseEndpoint(client);
}

void openRefused(Client* client) {
    openClient(nullptr, client, refuseService);
    client->replyHandler = onRefusal;
    request(client, '1');
}

}  // namespace

TEST_F(SvcChan, ARefusedClientIsTold) {
    Client a{{}, 'a'};
    osMsg_Call<openRefused>(TASK_ID_CP, &a);
    EXPECT_EQ(trace, "3");
    EXPECT_EQ(a.link, nullptr);
}

namespace {

// Opens, asks and closes at random; the checks of the module itself stop the test when a record is
// used beyond its end.
void actAtRandom(Client (*clients)[4]) {
    for (Client& client : *clients) {
        Client* parent = client.name == 'a' ? nullptr : &(*clients)[0];
        const uint32_t action = baseLib_Random(8);
        if (client.link == nullptr) {
            if (parent != nullptr && parent->link == nullptr) continue;
            openClient(parent, &client, baseLib_Random(4) == 0 ? refuseService : createService);
            client.replyHandler = [](ServiceClient*, const void*) {};
        } else if (action == 0) {
            closeClient(&client);
        } else {
            request(&client, action == 1 ? 'e' : 'r');
        }
    }
}

void closeAll(Client (*clients)[4]) {
    if ((*clients)[0].link != nullptr) closeClient(&(*clients)[0]);
}

}  // namespace

TEST_F(SvcChan, NothingIsLeftAfterAnyCourseOfEvents) {
    Client clients[] = {{{}, 'a'}, {{}, 'b'}, {{}, 'c'}, {{}, 'd'}};
    for (int i = 0; i < 3000; i++) {
        cyg_scheduler_lock();
        for (uint32_t n = baseLib_Random(4); n > 0; n--) {
            osMsg_Call<actAtRandom>(clientTask, &clients);
        }
        cyg_scheduler_unlock();
        if (i % 1000 != 999) continue;
        osMsg_Call<closeAll>(clientTask, &clients);
        std::swap(clientTask, serviceTask);  // now the other side hears of everything later
    }
}
