#pragma once
#include "quasar/Types.h"

inline namespace vxdsp {

// Note lengths of synchronised rates, and properties of each kind of modulator. All functions are pure

enum RateSyncTableType : int {
    kRateSyncAll,     // kStringsRates
    kRateSyncDelay,   // its entries 3 to 25
    kRateSyncLong,    // kStringsLongRates
    kRateSyncLongToo, // the same
    kNumRateSyncTables
};

// Beats, the longest first, but not quite sorted. Null and 0 beyond the last table
float const* getRateSyncTable(RateSyncTableType eType, int& iCount);
// Beats of a setting from 0 to 1; 0 outside
float getRateSyncTableEntryForValue(RateSyncTableType eType, float fValue, bool bInterpolate, bool bRound);
int getClosestRateSyncTableIndex(RateSyncTableType eType, float fBeats);
}

namespace QuasarAudioLib2 {
int getMaxModId(ModType eType); // highest index of a source of this kind
inline bool isModBiPolar(ModType eType, int iSource, bool const* pLfoBipolar, bool const* pMidiBipolar)
{
    constexpr unsigned kNoteProperties = 0x0c008006; // key following and pitch bend
    switch (eType) {
    case kModLfo: return pLfoBipolar[iSource];
    case kModNoteProperty: return iSource >= 0 && iSource < 28 && kNoteProperties >> iSource & 1;
    case kModMidi: return pMidiBipolar[iSource];
    default: return false;
    }
}
}
