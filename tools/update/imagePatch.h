// The patch from one image to another: Debian's bsdiff finds it, and its streams are packed anew.
#pragma once
#include <string>

// Of two files. Empty, with a line that says why: there is none.
std::string imagePatch_Make(const std::string& oldImage, const std::string& newImage);
