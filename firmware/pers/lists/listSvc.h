// Serves the clients of the lists (pers/interface/listMessages.h), and knows for each type of list
// who provides its items and what acting on one does. In the task PERS.
#pragma once
#include "pers/lists/list.h"

void listSvc_Open(const ListOpenRequest& request);
void listSvc_FinishOpen(const ListKey& key);  // of a list that was pending
void listSvc_OnFetch(const ListReadRequest& request);
void listSvc_OnClose(const ListCloseRequest& request);
void listSvc_OnActivate(const ListSelectRequest& request);
void listSvc_OnOperate(const ListCommandRequest& request);

// Gives the list the filters of its type, and evaluates it.
void listSvc_Prepare(const ListKey& key, ListDone done);
void listSvc_Refresh(const ListKey& key);  // the same, then tells its client

// Answers a ListSelectRequest, also after its list was closed.
void listSvc_SendOperationResult(const ListKey& key, uint32_t operation, ListResult result,
                                 uint8_t attribute = 0);
