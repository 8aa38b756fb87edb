// For tests of hunting on its own: a whole radio that has loaded a trunked system, and starts no
// signalling. What needs a real one stands in tests/hunting_test.cpp.
#pragma once
#include <functional>
#include <initializer_list>
#include <string>

#include "sim/testing/dataTerminal.h"

void huntScene_Start(SimSystem system, const std::function<void(Personality& pages)>& change = {});
void huntScene_InCp(const std::function<void()>& steps);

// The trace since the last call, without its times: the lines that begin with one of the words, or
// all, each with "; " behind it.
std::string huntScene_Trace(std::initializer_list<const char*> beginnings = {""});

// Both protocols in the system of MPT1327: the DMR channels lie behind its own, from 101.
void huntScene_JoinProtocols(Personality& pages);

// These channels to try first, for that system alone.
void huntScene_SetList(Personality& pages, SimSystem system, const std::vector<uint16_t>& channels);
