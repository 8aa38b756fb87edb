// The GNSS receiver on the third serial port, of either generation. While it is enabled it sends
// RMC, GGA and GSA each second and answers UBX polls; at any speed but its own both sides hear
// noise.
#pragma once
#include <cstdint>
#include <string>
#include <vector>

constexpr unsigned GNSS_PORT = 2;

void gnssChip_PowerOn();
void gnssChip_Plug();  // it has its port again, after another program
void gnssChip_SetEnabled(bool enabled);
void gnssChip_SetTime(int64_t seconds);  // since 1970; usually it begins with the host's

struct GnssPlace {
    double latitude, longitude;  // degrees
    double metres = 400;
    double knots = 0, course = 0;
};
enum GnssSky : uint8_t { GNSS_HAS_FIX, GNSS_NO_FIX, GNSS_SILENT };
void gnssChip_SetPlace(const GnssPlace& place);  // and it has a fix there
void gnssChip_SetPlaceOfUnit(unsigned unit);     // where that radio of the fleet begins
void gnssChip_SetSky(GnssSky sky);
void gnssChip_SetGeneration(unsigned generation);  // 1 or 2: another receiver is fitted

std::string gnssChip_Text();
// The intact frames since the last call, up to a thousand, without sync and check bytes.
std::vector<std::vector<uint8_t>> gnssChip_TakeFrames();
std::string gnssChip_Sentence(const std::string& fields);  // with "$", checksum and line end
