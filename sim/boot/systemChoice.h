// Where the radio operates: on its conventional channels, or in one of its trunked systems. It
// keeps the choice, as it does one that its user has made.
#pragma once
#include <optional>
#include <string>

enum SystemWish { WISH_CONVENTIONAL, WISH_DMR, WISH_MPT };

std::optional<SystemWish> systemChoice_Named(const std::string& name);

// False, with a line that says why: the radio's pages have no such system, or can't be changed.
[[nodiscard]] bool systemChoice_Make(SystemWish choice);
