// Activation and rollback of an update, over the restarts that they need.
#pragma once
#include <cstdint>

bool otap_OperationRunning();
void otap_CheckOperationAtStart();
void otap_ReportOperationStatus(uint32_t status);
