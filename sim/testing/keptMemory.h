// Where the test program keeps what its tests share: GoogleTest's list of them, from before main()
// on, and the default settings. Apart from the heap, since the search for leaks at each test's end
// goes through all of that. Accesses are checked as in the heap; without address checks it is the
// heap.
#pragma once

void keptMemory_Open();  // `new` takes memory from there
void keptMemory_Close();
// In the process of a test: GoogleTest is about to change its list all over.
void keptMemory_CopyTests();
