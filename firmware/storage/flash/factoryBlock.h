// The identity that the factory wrote into the parallel flash: board name, serial number and
// addresses. Read once at start; the values are kept with the flash chips (flash.h).
#pragma once

void persStore_ReadFactoryIdentity();
