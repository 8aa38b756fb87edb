// What a whole radio must be like when it has been left alone for a minute, whatever was before.
// Each answer is a complaint, or empty.
#pragma once
#include <string>

void fleetHealth_NoteHeap();     // soon after the start
std::string fleetHealth_Heap();  // who holds more of it than then

// It is in service with its transmitter off, has its heap as it was, and has recorded no error that
// faults of the air and of those around it don't explain.
std::string fleetHealth_Examine();
bool fleetHealth_IsInService();  // not while it looks at other sites
bool fleetHealth_Transmits();
std::string fleetHealth_Mailboxes();  // at any time: none has been more than three quarters full
