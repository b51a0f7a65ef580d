#pragma once
#include "midi/scripts/MidiProcessor.h"

inline namespace vxdsp {

// The processors that come with the library. Settings store the numbers.
enum eMidiProcessorID : int {
    eNoProcessor = 0, eTranslatedTapeloom = 2, eTranslatedParlorHorns = 3, eTranslatedParlorStrings = 4,
    eTranslatedBramble = 33, eTranslatedPiano = 39
};

struct TMidiProcessorEntry
{
    eMidiProcessorID m_eID;
    char const* m_pName;
    int m_aMainParameters[2]; // numbers of the controllers for pitch and velocity
    std::unique_ptr<CMidiProcessor> (*m_pCreate)(TMidiProcessorEntry const& entry); // null: events pass
};

namespace MidiProcessorList {
int GetNumEntries();
TMidiProcessorEntry const* GetEntry(int i);                    // null beyond the last one
TMidiProcessorEntry const* GetEntryByID(eMidiProcessorID eID); // null for an unknown one
}
}
