// A text of the personality, whole in any alphabet. It is stored as a byte a letter, of which UTF-8
// takes up to three, so nobody who reads a name should have to choose a buffer for it.
#pragma once
#include "storage/config/paramLinks.h"

struct ParamText {
    explicit ParamText(ParamField field, uint16_t record = 0) {  // empty without the record
        text[0] = '\0';
        if (paramDb_HasRecord(field, record)) paramDb_ReadText(field, record, text);
    }
    operator const char*() const { return text; }
    char text[3 * 128 + 1];
};
