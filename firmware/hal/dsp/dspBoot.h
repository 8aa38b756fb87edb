// Loads the DSP's program from flash, once and before the link to the DSP is set up.
#pragma once

// False: the image can't be read, or the DSP answers wrongly. A DSP that doesn't answer stops the
// radio.
[[nodiscard]] bool dsp_BootLoad();
