#pragma once
#include "params/CTRLMIDICtrlSelect.h"
#include "platform/MidiEvent.h"

// The event that takes back what an effect has done with a kind of event, numbered as in the selectors; on channel 1.
// False when there is nothing to take back.
inline bool MakeNeutral(int iKind, long lTime, CMidiEvent<ZeroExtension>& event)
{
    using S = CCTRLMIDICtrlSelect;
    if (iKind == S::kAftertouch)
        event = { lTime, 0xD0, 0, 0 };
    else if (iKind == S::kPitchBend || iKind == S::kPitchBendUp || iKind == S::kPitchBendDown)
        event = { lTime, 0xE0, 0, 64 };
    else if (iKind >= 0 && iKind < 128)
        event = { lTime, 0xB0, iKind, iKind == S::kVolume || iKind == 11 ? 127 : iKind == S::kPan ? 64 : 0 };
    else
        return false;
    return true;
}
