#pragma once
#include "effects/eq/match/MatchEQ.h"

inline namespace vxdsp {

class CChunkReader;
class CStoredSetting;

// Spectra in settings, by their tags: TMMS, CUMS, MOMS
inline constexpr uint32_t kSpectrumTags[CMatchEQFX::kNumSpectra] = { 0x544D4D53, 0x43554D53, 0x4D4F4D53 };

void AddSpectrumRecord(CStoredSetting& setting, uint32_t uTag, CMatchEQFX::CSpecData const& spectrum);
// Reads the first record with that tag; null if there is none or if it is damaged
std::unique_ptr<CMatchEQFX::CSpecData> ReadSpectrumRecord(CChunkReader& reader, uint32_t uTag);
}
