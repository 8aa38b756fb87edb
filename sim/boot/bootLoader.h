// What runs before each start of the radio: it mends what is damaged, puts updated images in place
// and tells the firmware why it starts. Works on the state files, before the firmware's process.
#pragma once

enum BootCause {
    BOOT_POWER_ON,  // also after power off
    BOOT_RESTART,   // the firmware asked for it: jump to CPU_ENTRY_BOOT_LOADER
    BOOT_CRASH,     // fatal stop (jump to CPU_ENTRY_RESET), watchdog, killed process
};

struct BootStart {
    BootCause cause;
    // At power-on: '%' starts the console on uart0, '#' programming, 0 the radio.
    char command = 0;
    // A firmware image whose version text holds this crashes instead of starting. Null: none.
    const char* failingImage = nullptr;
    // Waits so many ms for a byte on uart0 that isn't 0, and gives it; 0: none came. Null: nobody
    // can be listened to.
    char (*listen)(unsigned ms) = nullptr;
};

// False: the radio has no image that starts.
[[nodiscard]] bool bootLoader_Prepare(const BootStart& start);
