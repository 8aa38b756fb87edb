#include "api/resources/apiVersions.h"

#include "platform/BaseLibrary/numbers.h"
#include "platform/osVersion.h"
#include "storage/config/paramEdit.h"
#include "storage/flash/flash.h"

namespace {

// An image of the flash chips says its version behind a marker of 10 bytes.
constexpr uint32_t DSP_VERSION_AT = 10;
constexpr uint32_t LOGIC_VERSION_FROM_END = 0x100 - 10;
struct ImageVersion {
    char text[31 + 1];
    bool isErased() const { return text[0] == '\xFF'; }
};

ImageVersion versionOfLogic() {
    ImageVersion version{};
    const uint32_t end = osImage_BankStart(osImage_ActiveBank()) + osImage_BankSize();
    flash_SerialFlashLockedRead(end - LOGIC_VERSION_FROM_END, version.text,
                                sizeof version.text - 1);
    return version;
}

ImageVersion versionOfDsp() {
    ImageVersion version{};
    flash_ReadOrDie(FLASH_DSP_IMAGE, 0, DSP_VERSION_AT, sizeof version.text - 1, version.text);
    return version;
}

template <size_t Size>
void setVersion(bool* has, char (&field)[Size], const ImageVersion& version) {
    pbw_SetText(has, field, version.isErased() ? "" : version.text);
}

template <size_t Size>
void setVersion(bool* has, char (&field)[Size], uint8_t database) {
    char digits[4 + 1]{};
    baseLib_FourDigits(paramDb_HeaderValue(database), digits);
    pbw_SetText(has, field, digits);
}

ApiResult getVersions(const ApiQuery&, api_SystemVersions& out) {
    if (!baseLib_UnitTableReady()) {
        return api_Refuse(COAP_UNAVAILABLE, "Device information incomplete");
    }
    out.item_count = 1;
    api_SystemVersion& item = out.item[0];
    pbw_SetText(&item.has_board, item.board, baseLib_UnitBoardName(UNIT_VARIANT_RADIO));
    pbw_SetText(&item.has_firmware, item.firmware, baseLib_UnitVersion(UNIT_VARIANT_RADIO));
    setVersion(&item.has_image, item.image, versionOfLogic());
    setVersion(&item.has_dsp_image, item.dsp_image, versionOfDsp());
    item.has_serial_number = baseLib_U32ToDecimalString(paramDb_Db3Value(), item.serial_number,
                                                        sizeof item.serial_number) > 0;
    setVersion(&item.has_settings_version, item.settings_version, 1);
    setVersion(&item.has_radio_part_version, item.radio_part_version, 0);
    setVersion(&item.has_identity_version, item.identity_version, 3);
    item.has_settings_text =
        paramDb_HeaderText(1, sizeof item.settings_text, item.settings_text) > 0;
    return API_DONE;
}

constexpr ApiResource resources[] = {
    {.path = "system/v0/versions", .get = answers<getVersions>},
};

}  // namespace

constexpr ApiFamily api_Versions = {.resources = resources};
