#include "api/resources/apiErrors.h"

#include <gtest/gtest.h>

#include "data/sockDev.h"
#include "personality/pages.h"
#include "platform/crashDump.h"
#include "sim/sim.h"
#include "sim/testing/simBoot.h"
#include "sim/testing/simClient.h"
#include "sim/testing/simNetwork.h"
#include "storage/files/flashFs.h"
#include "storage/flash/flash.h"

namespace {

constexpr uint32_t OWN = 0x0A000002;  // as the default settings have it
constexpr char INFO[] = "error-reporting/v0", REPORT[] = "error-reporting/v0/report";

// A crash record of two whole pieces.
constexpr size_t DUMP_SIZE = 2048;
void writeDump() {
    static FsRequest request{
        .done = [](FsStatus, FsFileRecord* file, FsRequest*) { flashFs_FreeHandleBuffer(&file); },
        .name = "err/1",
        .length = DUMP_SIZE};
    flashFs_RequestAllocate(&request);
    sim_RunFor(100);
}

std::string readAll(DeviceObject* device) {
    std::string all;
    char piece[500];
    while (const uint16_t length = dev_Read(device, piece, sizeof piece)) {
        all.append(piece, length);
        sim_RunFor(500);
    }
    return all;
}

// What stands in the two lists of a report.
struct Report {
    bool isWhole;
    std::string dump, log;
};
Report parse(const std::string& text) {
    const std::string head = "{\"devices\" : [{\"device type\": \"torso\",\"serial\": " +
                             std::to_string(static_cast<int32_t>(flash_FactoryValue())) +
                             ",\"errors\" : [";
    const std::string middle = "],\"event logs\" : [", tail = "]}]}";
    const size_t between = text.find(middle);
    if (!text.starts_with(head) || between == text.npos || !text.ends_with(tail)) return {};
    const size_t log = between + middle.size();
    return {true, text.substr(head.size(), between - head.size()),
            text.substr(log, text.size() - tail.size() - log)};
}

std::string port(uint32_t number) {
    return sim_Encoded(api_ErrorReportConfig{.has_port = true, .port = number});
}

}  // namespace

TEST(ApiErrors, ReportsAndClearsCrashRecordAndLog) {
    ASSERT_EQ(sim_Boot(~0u, [] { sim_StartDatabases(pages_Default()); }), SIM_FINISHED);
    const SimEnd end = sim_Boot(~0u, [] {
        constexpr char BUSY[] = "5.03 Error reporting service busy";
        constexpr char BAD[] = "4.00 Bad error reporting config";
        constexpr char FAILED[] = "5.03 No resource to create TCP socket";
        sim_StartRadio();
        sim_RunFor(2000);
        SimInterface wire("10.0.0.2");
        wire.comesBack = true;
        DeviceObject* server = sockDev_Open(200, SOCK_KIND_TCP, OWN, 7000);
        SimClient client;
        writeDump();
        sysErr_Record(1);
        sim_RunFor(1000);
        EXPECT_EQ(client.get(INFO), "2.05 08 01 10 01");

        EXPECT_EQ(client.post(REPORT), BAD);
        EXPECT_EQ(client.post(REPORT, port(0)), BAD);
        EXPECT_EQ(client.post(REPORT, port(65'536 + 7000)), BAD);
        EXPECT_EQ(client.post(REPORT, port(7001)), FAILED);  // nobody listens there

        EXPECT_EQ(client.post(REPORT, port(7000)), "2.01");
        EXPECT_EQ(client.post(REPORT, port(7000)), BUSY);
        EXPECT_EQ(client.get(INFO), BUSY);
        EXPECT_EQ(client.del(INFO), BUSY);
        sim_RunFor(2000);
        const Report report = parse(readAll(server));
        EXPECT_TRUE(report.isWhole);
        EXPECT_EQ(report.dump, std::string(DUMP_SIZE, '\xFF'));
        EXPECT_TRUE(report.log.starts_with("[{") && report.log.ends_with("}]\n")) << report.log;

        EXPECT_EQ(client.del(INFO), "2.02");
        EXPECT_EQ(client.get(INFO), "2.05 08 00 10 00");
        EXPECT_EQ(client.post(REPORT, port(7000)), "2.01");
        sim_RunFor(5000);
        EXPECT_EQ(parse(readAll(server)).dump, "\"No error dump found\"");

        wire.comesBack = false;  // the server is far away
        SimClient other(40'001);
        other.send(SimRequest{.method = COAP_POST, .path = REPORT, .payload = port(7000), .id = 9});
        sim_RunFor(1500);
        EXPECT_EQ(other.heard(), std::string("ACK 0.00, CON ") + BUSY);
        sim_RunFor(2000);
        EXPECT_EQ(client.post(REPORT, port(7000)), FAILED);
        EXPECT_EQ(client.get(INFO).substr(0, 4), "2.05");

        wire.sent.clear();
        other.send(
            SimRequest{.method = COAP_POST, .path = REPORT, .payload = port(7000), .id = 10});
        sim_RunFor(1500);
        wire.comesBack = true;
        // It is reached when nobody waits any more.
        wire.receive(simNetwork_Mirrored(std::exchange(wire.sent, {})[0]));
        sim_RunFor(1000);
        EXPECT_EQ(client.get(INFO), BUSY);
        sim_RunFor(30'000);
        EXPECT_EQ(client.get(INFO).substr(0, 4), "2.05");
    });
    EXPECT_EQ(end, SIM_FINISHED);
}

TEST(ApiErrors, SeveralMayClearAtOnce) {
    ASSERT_EQ(sim_Boot(~0u, [] { sim_StartDatabases(pages_Default()); }), SIM_FINISHED);
    const SimEnd end = sim_Boot(~0u, [] {
        sim_StartRadio();
        sim_RunFor(2000);
        writeDump();
        SimClient clients[] = {SimClient(40'001), SimClient(40'002), SimClient(40'003)};
        for (SimClient& client : clients) {
            client.send(SimRequest{.method = COAP_DELETE, .path = INFO, .id = 1});
        }
        sim_RunFor(10'000);
        for (SimClient& client : clients) EXPECT_EQ(client.heard(), "ACK 0.00, CON 2.02");
        EXPECT_FALSE(sysErr_DumpFileExists());
    });
    EXPECT_EQ(end, SIM_FINISHED);
}
