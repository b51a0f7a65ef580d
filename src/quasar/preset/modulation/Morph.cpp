#include "quasar/preset/QuasarPreset.h"
#include <algorithm>

namespace QuasarSharedLib2 {

// The places of the granular elements have no value of their own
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
    for (ControlSignalCSD* pPlace : { &MorAllX, &MorAllY }) {
        const float fStep = std::clamp(float(0.2f * gaussian()), -1.0f, 1.0f);
        pPlace->m_fValue = std::clamp(pPlace->m_fValue + fStep, 0.0f, 1.0f);
    }
}

} // namespace QuasarSharedLib2
