// A parameter database as the radio stores it: 16-bit words, big-endian, the records as one stream
// of bits behind their table's descriptor, sealed by a checksum.
#pragma once
#include "personality/personality.h"

size_t image_MostRecords(const SchemaTable& table);  // that its database has room for

// The image of a database, in whole blocks of 512 bytes.
std::vector<uint8_t> image_Pack(const Personality& personality, uint8_t database,
                                Complaints& complaints);

// For a program that packs the databases of many radios which differ little from this one.
void image_KeepPatterns(const Personality& radio);

// Takes over the values of an image, whatever widths it was built with; records keep their names,
// and fields that it lacks their values. False when it is damaged: then nothing has changed.
bool image_Unpack(const std::vector<uint8_t>& image, uint8_t database, Personality& personality);
