// Received DMR positions and reports as the records that a data terminal gets (dmrUdtRec_): a field
// in each octet, or in two with the high one first. In the CP task.
#pragma once
#include "dmr/formats/dmrLc.h"
#include "dmr/formats/dmrUdt.h"
#include "trunking/system/signallingOps.h"

TrunkDataBlock dmrUdtRec_Nmea(const DmrPosReport& position);
// Of the format DMR_UDT_OWN. TRUNK_DATA_UNKNOWN: its sub-format has no record.
TrunkDataBlock dmrUdtRec_OwnFormat(const DmrUdt& udt);
// Of a position beside speech; the same for other link control.
TrunkDataBlock dmrUdtRec_LinkControl(const DmrMsg& linkControl);

TrunkDataBlock dmrUdtRec_Octets(TrunkDataType type, const DmrUdt& udt);  // its payload as it is
TrunkDataBlock dmrUdtRec_Digits(const DmrUdt& udt);                      // one in each octet
TrunkDataBlock dmrUdtRec_Characters(const DmrUdt& udt);                  // of 16 bits
uint8_t dmrUdtRec_DigitCount(const DmrUdt& udt);

// The other way: a position that the terminal wants sent. Its fields of two octets begin at even
// places.
DmrPosReport dmrUdtRec_ReadPosition(DmrPosFormat format, const TrunkDataBlock& block);
