// Pictures of the display, 8-bit grey, four dots a pixel each way.
#pragma once
#include <string>
#include <vector>

// Each screen in the hexadecimal digits of "panel state". Several stand in rows of four, half as
// large. False: errno says why the file isn't written.
[[nodiscard]] bool picture_Write(const std::string& path, const std::vector<std::string>& screens);
