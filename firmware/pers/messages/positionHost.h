// What the radio's core does for the position modules, which stand before it: sends their reports
// and sentences, and goes where a location zone wants it. In the task PERS.
#pragma once

void positionHost_Init();
