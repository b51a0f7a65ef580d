#pragma once
#include "params/CTRLMIDICtrlSelect.h"
#include "platform/MidiEvent.h"

inline namespace vxdsp {

// Makes the event, on channel 1, that sets a controller or bend back to neutral after an effect has moved it. iKind: as
// in the selectors. False: there is nothing to set back.
inline bool MakeNeutral(int iKind, long lTime, CMidiEvent<ZeroExtension>& event)
{
    using S = CCTRLMIDICtrlSelect;
    constexpr int kBalance = 8, kExpression = 11;
    if (iKind == S::kAftertouch)
        event = { lTime, 0xD0, 0, 0 };
    else if (iKind == S::kPitchBend || iKind == S::kPitchBendUp || iKind == S::kPitchBendDown)
        event = { lTime, 0xE0, 0, 64 };
    else if (iKind >= 0 && iKind < 128)
        event = { lTime, 0xB0, iKind,
                  iKind == S::kVolume || iKind == kExpression ? 127
                  : iKind == S::kPan || iKind == kBalance     ? 64
                                                              : 0 };
    else
        return false;
    return true;
}
}
