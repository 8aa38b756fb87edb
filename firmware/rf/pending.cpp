#include "rf/receiver/rxLevel.h"
#include "rf/synth/rfPath.h"
#include "rf/transmitter/txSupervision.h"

void rf_PostSelectAllSegments() {}
int16_t rx_GetLastLevel() { return -1300; }
uint16_t txSup_GetPowerValue() { return 0; }
