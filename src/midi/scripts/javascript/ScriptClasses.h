#pragma once
#include "midi/scripts/MidiProcessorEvent.h"
#include <JavaScriptCore/JavaScript.h>

inline namespace vxdsp {

class CMusicalContext;

// The classes that scripts see: events, and the song position of a block. An event object owns a CMidiProcessorEvent,
// which its properties read and write.
namespace ScriptClasses {
enum EClass {
    kEvent, kTargetEvent, kNote, kNoteOff, kNoteOn, kPolyPressure, kControlChange, kProgramChange, kChannelPressure,
    kPitchBend, kTimingInfo, kNumClasses
};
void AddConstructors(JSContextRef context);       // to the global object
EClass ClassOf(CMidiProcessorEvent const& event); // kNumClasses: none
JSObjectRef MakeEvent(JSContextRef context, EClass eClass, CMidiProcessorEvent const& event);
CMidiProcessorEvent* EventOf(JSContextRef context, JSValueRef value); // null for everything else
// Holds a copy of the block
JSObjectRef MakeTimingInfo(JSContextRef context, CMusicalContext const& block, bool bPlaying);
}
}
