// Numbered functions (api_): what a programmable key or an input line asks the radio to do. Table
// functionKey gives a function its action; some numbers have a fixed one. In PERS.
#pragma once
#include "pers/core/persEvents.h"
#include "pers/interface/functionKeyMessages.h"
#include "pers/interface/functionMessages.h"
#include "pers/interface/keyMessages.h"

void api_HandleRequest1C08(const FunctionState& request);         // a head takes part from now on
void api_HandleRequest1CCB(const TalkRouteNotice& notice);        // a PTT key is in use
void api_HandleRequest1C76(const FunctionListRequest& request);   // what functions are
void api_HandleRequest1C78(const FunctionUseRequest& request);    // runs one, or names it
void api_HandleRequest1D21(const FunctionKeyRequest& request);    // runs a fixed one
void api_HandleRequest1D52(const FixedFunctionRequest& request);  // the same, with an answer
void api_HandleRequest1D88(const FunctionTextRequest& request);   // a text of table functionText
void api_HandleNotice280F(const InputFunctionRequest& request);   // an input line has changed
