// Long-lived services between tasks. A client opens a service in another task, sends it requests,
// gets replies in its own task, and may close it at any time, together with the services opened
// under it. Neither side touches the other's records.
#pragma once
#include <cstddef>
#include <cstdint>

#include "platform/BaseLibrary/doubleLinkNode.h"
#include "platform/osTask.h"

struct ServiceLink;

struct ServiceClient {  // begins a record of the client's task
    ServiceClient* parent;
    ServiceLink* link;
    void (*replyHandler)(ServiceClient* client, const void* reply);
    doubleLinkNode children;
    doubleLinkNode sibling;
};

struct SvcChanRecord {  // begins a record of the service's task
    ServiceLink* link;
    SvcChanRecord* parent;  // the service under which this one was opened
    void (*requestHandler)(SvcChanRecord* service, const void* request);
};

using ServiceFactory = SvcChanRecord* (*)(ServiceLink* link);
using ServiceDestructor = void (*)(SvcChanRecord* service);

struct ServiceLink {         // belongs to both tasks, changed with the scheduler locked
    ServiceClient* client;   // null once the client has let go
    SvcChanRecord* service;  // null while none is bound
    bool creating;           // the factory is running
    bool served;             // it has run: a link serves once
    TaskId clientTask;
    TaskId serviceTask;
    uint32_t repliesPending;
    uint32_t requestsPending;
    void* attached;  // released together with the link
    void (*attachedRelease)(void* attached);
    ServiceFactory factory;
    ServiceDestructor destructor;
};

// In the client's task.
void svcChan_InitEndpoint(ServiceClient* parent, ServiceClient* client,
                          void (*replyHandler)(ServiceClient* client, const void* reply));
ServiceLink* svcChan_Connect(ServiceClient* client, TaskId serviceTask, ServiceFactory factory);
// The request's place; the scheduler stays locked until PostOpen. The first request creates the
// service.
void* svcChan_ReserveOpen(ServiceClient* client, size_t size);
void svcChan_PostOpen(ServiceLink* link);
void svcChan_CloseEndpoint(ServiceClient* client);

// In the service's task. A factory answers with one of the first three.
SvcChanRecord* svcChan_Bind(SvcChanRecord* service, ServiceLink* link, ServiceDestructor destructor,
                            void (*requestHandler)(SvcChanRecord* service, const void* request));
SvcChanRecord* svcChan_NewService(ServiceLink* link, void (*requestHandler)(SvcChanRecord* service,
                                                                            const void* request));
enum ServiceRefusal : uint32_t { SERVICE_BUSY = 3, SERVICE_NOT_OFFERED = 4 };
SvcChanRecord* svcChan_Refuse(ServiceLink* link, ServiceRefusal refusal);
SvcChanRecord* svcChan_ParentService(const SvcChanRecord* service);
void* svcChan_ReserveReply(ServiceLink* link, size_t size);
void svcChan_PostReply(ServiceLink* link);
// With the scheduler locked; the caller calls the destructor afterwards.
void svcChan_ServerClose(ServiceLink* link);

// The reply of a refused service.
struct ServiceRefusalReply {
    ServiceRefusal status;
    uint32_t marker;
};
constexpr uint32_t SERVICE_REFUSAL_MARKER = 0x112358;
