// The two ways to ask something of BLUETOOTH_MAIN: a request, which is answered once, and a
// channel, whose service lasts as long as its endpoint is open. Answers come in the task that has
// asked.
#pragma once
#include "bluetooth/devices/btDeviceList.h"
#include "platform/BaseLibrary/timeout.h"
#include "platform/svcChan.h"

// --- Requests

struct BtResult {
    bool ok;
    bool portInUse;  // by another owner of the serial port, so that there is no controller
    BtServiceSet services;
    uint32_t count;
    void* list;  // of that many; it is freed after the callback
};
using BtCallback = void (*)(BtDeviceAddress address, const BtResult& result);

struct BtRequest {  // lives until it has been answered, so nobody waits before he asks again
    BtCallback callback;
    BtDeviceAddress address;
    const char* name;
    bool flag;
    TaskId requester;
};
void bt_PostRequest(void (*handler)(BtRequest* request), const BtRequest& request);
void bt_CompleteRequest(BtRequest* request, const BtResult& result);

// --- Channels

enum BtError : uint32_t {
    BT_NO_ERROR,
    BT_LINK_FAILED,
    BT_TIME_IS_UP,
    BT_BUSY = SERVICE_BUSY,
    BT_NOT_OFFERED = SERVICE_NOT_OFFERED,
};

struct BtReply {
    BtError error;  // these two as in a refusal
    uint32_t detail;
    bool last;
    uint32_t count;           // of bytes
    BtDeviceAddress address;  // of a device that was found, or calls
    char name[BT_NAME_SIZE];
};

struct BtCallbacks {  // the endpoint is closed before an error or a last reply is told
    void (*onResult)(const BtReply& reply);
    void (*onError)(BtError error);
};

struct BtEndpoint : ServiceClient, TimeoutHolder {
    BtCallbacks callbacks;
};

struct BtOpen {  // what a service is opened with
    BtDeviceAddress address;
    uint8_t* bytes;
    uint32_t number;
};

struct BtChannel {
    ServiceFactory factory;
    BtOpen open;
    uint32_t mostMs;  // 0: until it is closed
    BtEndpoint* parent;
};
void bt_OpenChannel(BtEndpoint* endpoint, const BtCallbacks& callbacks, const BtChannel& channel);
void bt_CloseChannel(BtEndpoint* endpoint);  // also one that isn't open
inline bool bt_IsOpen(const BtEndpoint& endpoint) { return endpoint.link != nullptr; }

// In BLUETOOTH_MAIN; nothing happens when the service has no client. An error or a last reply ends
// the service, and its destructor runs.
void bt_Reply(SvcChanRecord* service, const BtReply& reply);
