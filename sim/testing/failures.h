// Failed expectations of all processes of a test. Each is counted where it happens, in memory that
// they share, so it is known however its process ends: restart, fatal stop, power cut or kill.
#pragma once

void failures_StartCounting();  // before the first process is forked
unsigned failures_Count();
void failures_Forget();  // for a test that wants one
