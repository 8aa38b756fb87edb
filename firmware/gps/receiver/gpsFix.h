// Where the radio is.
#pragma once

bool gps_IsEnabled();
