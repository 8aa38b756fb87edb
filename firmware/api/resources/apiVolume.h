// audio/v0/volume and audio/v0/output: applications set the volume and take the loudspeaker.
#pragma once
#include "api/core/apiHandler.h"

extern const ApiFamily api_Audio;
