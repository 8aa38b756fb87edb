// The IP links that are up. Updates come over the best one: that of the lowest metric, and of those
// the fastest. In FS_CLIENT, unless said.
#pragma once
#include "otap/transfer/otapUdp.h"

// Any task. The id is the radio's own address on the link.
void otap_PostBearerUp(uint32_t id, const OtapBearerInfo& info);
void otap_PostBearerDown(uint32_t id);
bool otap_HasBearer(uint32_t id);

void otap_EnableBearers(uint32_t entityAddress);  // until then links are only listed
void otap_DestroyBearers();
