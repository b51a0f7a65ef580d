#pragma once
#include <JavaScriptCore/JavaScript.h>

// What scripts can call: on the global object, and on every event
extern const JSStaticFunction kGlobalFunctions[], kEventFunctions[];
extern char const* const kScriptPrelude; // methods of the event classes, written in the script's own language
