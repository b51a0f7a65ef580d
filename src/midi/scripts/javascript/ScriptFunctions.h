#pragma once
#include <JavaScriptCore/JavaScript.h>

inline namespace vxdsp {

// What scripts can call: on the global object, and on every event
extern const JSStaticFunction kGlobalFunctions[], kEventFunctions[];
extern char const* const kScriptPrelude; // run before each script: limits typed arrays, adds methods to events
}
