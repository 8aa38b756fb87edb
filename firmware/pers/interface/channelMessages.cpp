#include "pers/interface/channelMessages.h"

#include "settings/powerUp.h"
#include "storage/config/paramDb.h"

namespace {

constinit struct { uint32_t features; } self{};

}  // namespace

void pers_PostRequest1c84(SelectionNotice message) {
    self.features = message.features;
    message.returnsToLast = !paramDb_IsLoaded(1) || paramDb_ReadField(powerUp_last) != 0;
    pers_Post(message);
}

uint32_t pers_SelectedFeatures() { return self.features; }
