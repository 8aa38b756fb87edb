#include "storage/config/dbGet.h"

uint8_t dbGet_Field6a05() { return 3; }
