// The settings of a radio that doesn't run: read and changed in a process of its own, where the
// radio's storage runs and nothing else, as somebody with the programming software would do it.
#pragma once
#include <cstdint>
#include <initializer_list>

#include "storage/config/paramField.h"

constexpr int SETTINGS_MISSING = 100;  // the radio has none
constexpr int SETTINGS_FAILED = 101;

// What the body answers, which is below 100, or one of the two above.
int settingsApart_Run(int (*body)(), bool keepsChanges);

// For such a body: fields of a table's first record. False: they can't be stored.
struct SettingValue {
    ParamField field;
    uint32_t value;
};
[[nodiscard]] bool settingsApart_Write(std::initializer_list<SettingValue> values);

// True for an answer of 0; else false, with a line that says why the option had no effect.
[[nodiscard]] bool settingsApart_Succeeded(const char* option, int answer);
