// A readable log of what passes between the processor and its neighbours, with the radio's time.
#pragma once

void trace_Start(const char* path);
void trace_Stop();
bool trace_IsOn();
[[gnu::format(printf, 1, 2)]] void trace_Line(const char* format, ...);  // nothing while off
