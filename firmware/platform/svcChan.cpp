#include "platform/svcChan.h"

#include <cstddef>

#include "platform/osHeap.h"
#include "platform/osMsg.h"

namespace {

// Stands before the data of every request and reply.
struct Envelope {
    ServiceLink* link;
    ServiceLink* parentLink;  // of a request from a client under another one
};

bool hasService(const ServiceLink* link) { return link->service != nullptr || link->creating; }

void require(bool condition, const void* expected, const void* found) {
    if (condition) return;
    sysErr_FatalStop(reinterpret_cast<uintptr_t>(expected), reinterpret_cast<uintptr_t>(found));
}
void requireSame(const void* a, const void* b) { require(a == b, a, b); }
void requireSet(const void* address) { require(address != nullptr, address, nullptr); }

ServiceClient* clientOf(const doubleLinkNode* sibling) {
    const uintptr_t address = reinterpret_cast<uintptr_t>(sibling);
    return reinterpret_cast<ServiceClient*>(address - offsetof(ServiceClient, sibling));
}

bool isChild(const ServiceClient* parent, const ServiceClient* client) {
    const doubleLinkNode* node = parent->children.next;
    while (node != &parent->children && node != &client->sibling) node = node->next;
    return node == &client->sibling;
}

void checkClientSide(const ServiceLink* link) {
    requireSet(link);
    const ServiceClient* client = link->client;
    requireSet(client);
    osTask_AssertCurrent(link->clientTask);
    requireSame(client->link, link);
    if (cyg_scheduler_read_lock() > 0 && link->service != nullptr) {
        requireSame(link->service->link, link);
    }
    require(client->replyHandler != nullptr, client, nullptr);
    if (const ServiceClient* parent = client->parent) {
        requireSet(parent->link);
        require(isChild(parent, client), parent, client);
    }
    for (const doubleLinkNode* node = client->children.next; node != &client->children;
         node = node->next) {
        checkClientSide(clientOf(node)->link);
    }
}

void checkServiceSide(const ServiceLink* link) {
    requireSet(link);
    require(hasService(link), link, nullptr);
    osTask_AssertCurrent(link->serviceTask);
    if (link->service != nullptr) requireSame(link->service->link, link);
    if (cyg_scheduler_read_lock() > 0 && link->client != nullptr) {
        requireSame(link->client->link, link);
        if (link->client->parent != nullptr) requireSet(link->client->parent->link);
    }
}

// The side that lets go last frees the link. With the scheduler locked.
void freeIfUnused(ServiceLink* link) {
    if (link->client != nullptr || hasService(link)) return;
    if (link->repliesPending != 0 || link->requestsPending != 0) return;
    if (link->attached != nullptr) link->attachedRelease(link->attached);
    osHeap_Free(link);
}

void settle(ServiceLink* link, uint32_t ServiceLink::*pending) {
    require(link->*pending != 0, link, nullptr);
    (link->*pending)--;
    freeIfUnused(link);
}

struct EndedService {
    SvcChanRecord* service;
    ServiceDestructor destructor;
};

// What is left to do once the scheduler is unlocked.
EndedService detachService(ServiceLink* link) {
    if (link->service == nullptr) return {};
    const EndedService ended{link->service, link->destructor};
    svcChan_ServerClose(link);
    return ended;
}

void destroy(const EndedService& ended) {
    if (ended.service != nullptr) ended.destructor(ended.service);
}

void create(ServiceLink* link, SvcChanRecord* parent) {
    SvcChanRecord* service = link->factory(link);
    requireSet(service);
    service->parent = parent;
    const SchedulerLock lock;
    link->service = service;
    link->creating = false;
}

void deliverRequest(void* payload) {
    const Envelope& envelope = *static_cast<const Envelope*>(payload);
    ServiceLink* link = envelope.link;
    ServiceLink* parentLink = envelope.parentLink;
    SvcChanRecord* parent = parentLink != nullptr ? parentLink->service : nullptr;
    EndedService ended{};
    bool wanted = false;

    cyg_scheduler_lock();
    if (link->client == nullptr) {
        ended = detachService(link);
    } else if (parentLink == nullptr || parent != nullptr) {
        if (parentLink != nullptr) requireSet(parentLink->client);
        wanted = link->service != nullptr || !link->served;  // else it crossed the service's end
    }
    const bool first = wanted && link->service == nullptr;
    if (first) link->creating = link->served = true;
    settle(link, &ServiceLink::requestsPending);
    if (parentLink != nullptr) settle(parentLink, &ServiceLink::requestsPending);
    cyg_scheduler_unlock();

    destroy(ended);
    if (!wanted) return;
    if (first) create(link, parent);
    checkServiceSide(link);
    link->service->requestHandler(link->service, &envelope + 1);
}

void deliverCancel(void* payload) {
    ServiceLink* link = static_cast<const Envelope*>(payload)->link;
    cyg_scheduler_lock();
    requireSame(link->client, nullptr);
    const EndedService ended = detachService(link);
    settle(link, &ServiceLink::requestsPending);
    cyg_scheduler_unlock();
    destroy(ended);
}

void deliverReply(void* payload) {
    const Envelope& envelope = *static_cast<const Envelope*>(payload);
    cyg_scheduler_lock();
    ServiceClient* client = envelope.link->client;
    settle(envelope.link, &ServiceLink::repliesPending);
    cyg_scheduler_unlock();
    if (client == nullptr) return;
    checkClientSide(envelope.link);
    client->replyHandler(client, &envelope + 1);
}

// The scheduler stays locked until the message is posted.
void* reserve(TaskId task, void (*function)(void* payload), const Envelope& envelope, size_t size) {
    const size_t payloadSize = sizeof envelope + size;
    if (payloadSize > OS_MSG_LONGEST_PAYLOAD) sysErr_FatalStop(size, OS_MSG_LONGEST_PAYLOAD);
    void* payload = osMsg_ReserveCall(task, function, static_cast<uint16_t>(payloadSize));
    return new (payload) Envelope(envelope) + 1;
}

// Children first, so their services end before the one they stand under.
void close(ServiceClient* client) {
    ServiceLink* link = client->link;
    requireSet(link);
    const bool served = hasService(link);
    client->link = nullptr;
    link->client = nullptr;
    freeIfUnused(link);
    while (!doubleLinkNode_IsEmpty(&client->children)) close(clientOf(client->children.next));
    if (served) {
        reserve(link->serviceTask, deliverCancel, {link, nullptr}, 0);
        link->requestsPending++;
        osMsg_PostReserved(link->serviceTask);
    }
    if (client->parent != nullptr) doubleLinkNode_Remove(&client->sibling);
    client->parent = nullptr;
}

template <ServiceRefusal Refusal>
void refuse(SvcChanRecord* service, const void*) {
    ServiceLink* link = service->link;
    new (svcChan_ReserveReply(link, sizeof(ServiceRefusalReply)))
        ServiceRefusalReply{Refusal, SERVICE_REFUSAL_MARKER};
    destroy(detachService(link));
    svcChan_PostReply(link);
}

void freeService(SvcChanRecord* service) { osHeap_Free(service); }

}  // namespace

void svcChan_InitEndpoint(ServiceClient* parent, ServiceClient* client,
                          void (*replyHandler)(ServiceClient* client, const void* reply)) {
    client->parent = parent;
    client->link = nullptr;
    client->replyHandler = replyHandler;
    client->sibling = {};
    doubleLinkNode_Init(&client->children);
    if (parent != nullptr) doubleLinkNode_InsertBefore(&parent->children, &client->sibling);
}

ServiceLink* svcChan_Connect(ServiceClient* client, TaskId serviceTask, ServiceFactory factory) {
    requireSame(client->link, nullptr);
    ServiceLink* link = osHeap_New<ServiceLink>();
    link->client = client;
    link->clientTask = osTask_CurrentId();
    link->serviceTask = serviceTask;
    link->factory = factory;
    client->link = link;
    checkClientSide(link);
    return link;
}

void* svcChan_ReserveOpen(ServiceClient* client, size_t size) {
    ServiceLink* link = client->link;
    requireSet(link);
    ServiceLink* parentLink = client->parent != nullptr ? client->parent->link : nullptr;
    if (client->parent != nullptr) requireSet(parentLink);
    void* request = reserve(link->serviceTask, deliverRequest, {link, parentLink}, size);
    link->requestsPending++;
    if (parentLink != nullptr) parentLink->requestsPending++;
    return request;
}

void svcChan_PostOpen(ServiceLink* link) { osMsg_PostReserved(link->serviceTask); }

void svcChan_CloseEndpoint(ServiceClient* client) {
    checkClientSide(client->link);
    const SchedulerLock lock;
    close(client);
}

SvcChanRecord* svcChan_Bind(SvcChanRecord* service, ServiceLink* link, ServiceDestructor destructor,
                            void (*requestHandler)(SvcChanRecord* service, const void* request)) {
    *service = {.link = link, .parent = nullptr, .requestHandler = requestHandler};
    link->destructor = destructor;
    checkServiceSide(link);
    return service;
}

SvcChanRecord* svcChan_NewService(ServiceLink* link, void (*requestHandler)(SvcChanRecord* service,
                                                                            const void* request)) {
    return svcChan_Bind(osHeap_New<SvcChanRecord>(), link, freeService, requestHandler);
}

SvcChanRecord* svcChan_Refuse(ServiceLink* link, ServiceRefusal refusal) {
    return svcChan_NewService(
        link, refusal == SERVICE_BUSY ? refuse<SERVICE_BUSY> : refuse<SERVICE_NOT_OFFERED>);
}

SvcChanRecord* svcChan_ParentService(const SvcChanRecord* service) {
    requireSet(service->parent);
    checkServiceSide(service->parent->link);
    return service->parent;
}

void* svcChan_ReserveReply(ServiceLink* link, size_t size) {
    void* reply = reserve(link->clientTask, deliverReply, {link, nullptr}, size);
    link->repliesPending++;
    return reply;
}

void svcChan_PostReply(ServiceLink* link) { osMsg_PostReserved(link->clientTask); }

void svcChan_ServerClose(ServiceLink* link) {
    if (cyg_scheduler_read_lock() == 0) sysErr_FatalStop();
    checkServiceSide(link);
    link->service->link = nullptr;
    link->service = nullptr;
    freeIfUnused(link);
}
