// The radio's serial ports as terminals of this machine. They are opened before the first start and
// outlast the others, so that a program outside stays connected.
#pragma once
#include <cstddef>

constexpr unsigned SERIAL_PORTS = 3;
constexpr unsigned SERIAL_PORT_OF_LAPTOP = SERIAL_PORTS;  // it reaches the radio by Bluetooth

// Each terminal has a link in the directory: uart0, uart1, uart2, bt0. False, with a line that says
// why.
[[nodiscard]] bool serialPorts_Open(const char* directory);
void serialPorts_Close(const char* directory);  // the links go

int serialPorts_Descriptor(unsigned port);  // doesn't block; -1: not open
bool serialPorts_Connected(unsigned port);  // a program outside has it open

// The next byte on uart0 that isn't 0, within so many ms; 0: none came, or nobody is connected.
char serialPorts_Listen(unsigned ms);
