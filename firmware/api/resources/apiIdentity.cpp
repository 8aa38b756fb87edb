#include "api/resources/apiIdentity.h"

#include "cp/channel/presentChannel.h"
#include "pers/interface/textMessages.h"
#include "storage/config/dbGet.h"

namespace {

constexpr std::string_view IDENTITY = "identity/v0";
constexpr uint32_t LAST_ALIAS_KIND = 4;

constinit struct {
    char alias[32];
    uint32_t aliasKind = 0xFF;  // nobody has told it
} self{};

// Only a trunked system knows the radio by one address; on conventional channels there is no
// answer.
ApiResult getIdentity(const ApiQuery&, api_Identity& out) {
    const AddressScheme scheme = addr_TrunkUnitScheme(radioSvc_QueryProviderValue16());
    if (scheme == SCHEME_NONE) return API_DONE;
    ApiAddress own{.scheme = scheme};
    own.number = dbGet_OwnSystemAddress();
    out.has_uri = addr_ToUri(out.uri, sizeof out.uri, own);
    pbw_SetText(&out.has_alias, out.alias, self.alias);
    out.has_alias_kind = out.has_alias && self.aliasKind <= LAST_ALIAS_KIND;
    out.alias_kind = self.aliasKind;
    return API_DONE;
}

void takeAlias(const char* alias) {
    baseLib_StrlcpyUtf8(self.alias, alias, sizeof self.alias);
    coap_ResourceChanged(IDENTITY);
}

void onTextSettings(const TextSettings& settings) { takeAlias(settings.alias.text); }

void onAlias(const AliasNotice& notice) {
    if (!notice.flag && !notice.options[0]) return;
    self.aliasKind = notice.aliasKind;
    takeAlias(notice.alias.text);
}

constexpr ApiResource resources[] = {
    {.path = IDENTITY, .observable = true, .get = answers<getIdentity>},
};

constexpr MsgRow notices[] = {
    on<TextSettings::ID, onTextSettings>,
    on<AliasNotice::ID, onAlias>,
};

}  // namespace

constexpr ApiFamily api_OwnAddress = {.resources = resources, .notices = notices};
