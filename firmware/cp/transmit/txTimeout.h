// Time-out timer (TOT): limits how long one transmission lasts on a channel, and how soon the next
// one may follow. PERS warns the user and ends the transmission. In the CP task.
#pragma once
#include <cstdint>

struct TxTimeLimit {
    bool armed;
    uint16_t seconds;         // 0: no limit
    uint16_t lockoutSeconds;  // 0: the user may talk on at once
};

void txTimeout_Init();
void txTimeout_Configure(const TxTimeLimit& limit);
void txTimeout_Clear();    // nobody is limited for now
void txTimeout_Restore();  // from here on the channel's limit counts, also for who transmits
                           // already
void txTimeout_Start();
void txTimeout_Stop();  // a lock-out goes on
bool txTimeout_IsRunning();
bool txTimeout_IsArmed();
