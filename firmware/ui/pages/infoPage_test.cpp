#include "ui/pages/infoPage.h"

#include "pers/interface/trunkMessages.h"
#include "sim/testing/radioUser.h"
#include "storage/config/dbGet.h"

namespace {

std::string linesOf(const DirectoryDetails& contact) {
    infoPage_Store(contact);
    std::string text;
    for (const PopupItem writeLine : infoPage_BuildLines()) {
        char line[UI_TEXT_SIZE] = "";
        writeLine(line, sizeof line);
        text += (text.empty() ? "" : " / ") + std::string(line);
    }
    return text;
}

DirectoryDetails contact(DirectoryItemClass item, uint32_t number = 0, const char* address = "") {
    DirectoryDetails details{.addressing = DIR_BY_ADDRESS, .itemClass = item, .complete = true};
    details.name.set("Depot");
    details.number = number;
    details.addressText.set(address);
    return details;
}

DirectoryDetails onSystem(DirectoryItemClass item, uint32_t callKind, bool isBroadcast = false) {
    DirectoryDetails details = contact(item, 200, "21 200");
    details.addressing = DIR_BY_BINDING;
    details.callKind = callKind;
    details.flagOption = isBroadcast;
    return details;
}

DirectoryDetails preset(uint16_t level, const char* tones) {
    DirectoryDetails details = contact(DIR_ITEM_TONES, 0, tones);
    details.addressing = DIR_BY_PRESET;
    details.presetType = DIR_SENDS_SELECTIVE_CALL;
    details.presetLevel = level;
    details.hasReference = true;
    details.referenceNumber = 5;
    details.referenceName.set("Quarry");
    details.receiveHz = 146'012'500;
    details.transmitHz = 146'500'000;
    return details;
}

DirectoryDetails status(DirectoryItemClass item, uint32_t number, const char* party) {
    DirectoryDetails details = contact(item, number, number != 0 ? "102" : "");
    details.statusName.set("Busy");
    details.statusNumber = 2;
    details.partyName.set(party);
    return details;
}

}  // namespace

TEST(ContactDetails, SayWhomAContactReachesAndHow) {
    const std::string place =
        " / Sent on / Channel 5 / Quarry / RX MHz: 146.012500 / "
        "TX MHz: 146.500000";
    DirectoryDetails own = contact(DIR_ITEM_UNIT, 2001);
    own.isOwnNumber = true;
    DirectoryDetails withoutText = onSystem(DIR_ITEM_GROUP, 0);
    withoutText.addressText = {};
    withoutText.prefix = 21;
    DirectoryDetails lost = contact(DIR_ITEM_GROUP);
    lost.complete = false;
    const struct {
        DirectoryDetails contact;
        std::string lines;
    } cases[] = {
        {own, "Depot / Unit / 2001 / This radio"},
        {lost, "Depot / Cannot be called / Group"},
        {onSystem(DIR_ITEM_UNIT, TRUNK_KIND_PRIORITY), "Depot / 21 200 / Priority call / Unit"},
        {onSystem(DIR_ITEM_GROUP, TRUNK_KIND_EMERGENCY),
         "Depot / 21 200 / Emergency call / Group call"},
        {onSystem(DIR_ITEM_GROUP, 0, true), "Depot / 21 200 / Broadcast"},
        {withoutText, "Depot / Group call / Prefix: 21 / Ident: 200"},
        {preset(CALL_LEVEL_NONE, "1234567890123456789012345"),
         "Depot / Selective call / 123456789012 / 345678901234 / 5" + place + " / Level None"},
        {preset(3, "11345"), "Depot / Selective call / 11345" + place + " / Level 3"},
        {status(DIR_ITEM_STATUS_TO_GROUP, 0, ""),
         "Depot / Status / Busy / 2 / Sent to / Everybody"},
        {status(DIR_ITEM_STATUS_TO_GROUP, 102, "Drivers"),
         "Depot / Status / Busy / 2 / Sent to group / Drivers / 102"},
        {status(DIR_ITEM_STATUS_TO_UNIT, 2002, "Crane\n2002"),
         "Depot / Status / Busy / 2 / Sent to unit / Crane / 2002 / "},
        {status(DIR_ITEM_STATUS_TO_UNIT, 102, ""),
         "Depot / Status / Busy / 2 / Sent to unit / 102"},
    };
    user_WithRadio([&] {
        for (const auto& row : cases) EXPECT_EQ(linesOf(row.contact), row.lines);
    });
}
