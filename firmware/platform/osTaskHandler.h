// Lets somebody stand between a running task's mailbox and its handler, to trace its messages.
#pragma once
#include "platform/osTask.h"

TaskMessageHandler osTask_ExchangeHandler(TaskId task, TaskMessageHandler handler);
