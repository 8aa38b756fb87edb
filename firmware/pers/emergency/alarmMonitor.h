// Alarms of somebody who works alone: no motion, no activity.
#pragma once
#include <cstdint>

void alarmMon_Configure(bool trunked, bool always);
