#include "platform/sysErr.h"

int sysErr_Record(int code, uintptr_t a, uintptr_t b) {
    return sysErr_RecordAt(__builtin_return_address(0), code, a, b);
}

int sysErr_RecordAt(const void*, int code, uintptr_t, uintptr_t) { return code; }
