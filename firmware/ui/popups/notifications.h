// The popup with the note of an application, which learns whether it was shown and how it went.
#pragma once
#include "pers/interface/notificationMessages.h"
#include "ui/popups/popup.h"

// A note comes, or is taken back. True: the message is used up.
bool popup_OnMessage1D57(PwWindow* window, const TaskMessageBody& notice);
bool popup_OnMessage1D59(PwWindow* window, const TaskMessageBody& notice);

void popup_AnswerNotification(NotificationShow& note, NotificationResult result);
void popup_ReleaseNotification(PwWindow* popup);
