// The DSP's detector of speech at the microphone, for hands-free keying.
#pragma once

struct DspCommand;

void speechDetector_Speak(bool speaks);  // somebody does, or stops

void speechDetector_Restart(DspCommand& command);
