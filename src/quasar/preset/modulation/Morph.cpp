#include "quasar/preset/QuasarPreset.h"

namespace QuasarSharedLib2 {

// The morph position of the granular elements isn't stored, so there is nothing to reset
void QuasarPreset::clearMorph()
{
    for (QuasarParamID id :
         { kMorAll, kMorLock, kMorLinMd, kMorAutoGain, kMorTimeAlign, kLegMorph, kLegPchMr, kEPXfade })
        setParamToDefault(id);
    setParamToDefault(kS1MorOn, kS4MorOn);
    for (QuasarParamID id : { kMorAllX, kMorTimeX, kMorPtchX, kMorAddX, kMorSpecX, kMorFiltX })
        setParamToDefault(id, id + 1);
    m_iTimeAlignStatus = 0;
}

void QuasarPreset::randomizeMorph(std::string&)
{
    const std::lock_guard lock(m_Mutex);
    randomizeCS(MorAllX, 0.2f);
    randomizeCS(MorAllY, 0.2f);
}

} // namespace QuasarSharedLib2
