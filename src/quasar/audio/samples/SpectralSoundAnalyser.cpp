#include "quasar/audio/samples/SpectralSoundAnalyser.h"
#include <algorithm>

namespace QuasarAudioLib2 {

// Where the frequency lies, in bins from its own: frames are a quarter of the transform apart, so a bin turns by half
// of pi from one to the next
static float Deviation(int iBin, float fPhaseBefore, float fPhase)
{
    float f = fPhase - fPhaseBefore - 0.5f * float(iBin);
    int i = int(f);
    if (i & 1)
        i += i > 0 ? 1 : -1;
    return 2.0f * (f - float(i));
}

void SpectralSoundAnalyser::computeZoneSpectralPeakBinsForFrame(ZoneSpectralData& data, int iFrame, int iBins)
{
    static const std::vector<uint16_t> s_vNone;
    for (int c = 0; c < data.numChannels; ++c) {
        uint8_t* pRecord = data.record(iFrame, c);
        uint8_t const* pPhases = pRecord + data.phaseOffset;
        uint8_t const* pPhasesBefore = iFrame > 0 ? data.record(iFrame - 1, c) + data.phaseOffset : nullptr;
        std::vector<uint16_t> const& vBefore = iFrame > 0 ? data.peakBins[size_t(c)][size_t(iFrame) - 1] : s_vNone;
        std::vector<uint16_t>& vPeaks = data.peakBins[size_t(c)][size_t(iFrame)];
        vPeaks.clear();
        const auto uMost = size_t(data.frameBytes - data.freqDevOffset);
        auto before = vBefore.begin();
        for (int k = 0; k <= iBins && vPeaks.size() < uMost; ++k) {
            const uint32_t u = data.ampCode(pRecord, k);
            if ((k > 0 && data.ampCode(pRecord, k - 1) >= u) || (k < iBins && data.ampCode(pRecord, k + 1) >= u))
                continue;
            // A peak that only moved by one stays where it was, so that voices can follow it
            while (before != vBefore.end() && *before < k - 1)
                ++before;
            int iPeak = k;
            if (before != vBefore.end() && *before == k - 1)
                iPeak = k - 1;
            else if (k < iBins && std::find(before, vBefore.end(), k + 1) != vBefore.end()) {
                iPeak = k + 1;
                k += 2;
            }
            const float fBefore = pPhasesBefore ? data.phase(pPhasesBefore[iPeak]) : 0.0f;
            const float f = Deviation(iPeak, fBefore, data.phase(pPhases[iPeak]));
            pRecord[size_t(data.freqDevOffset) + vPeaks.size()] =
                uint8_t(std::clamp((f + 2.0f) * 0.25f * 255.0f, 0.0f, 255.0f));
            vPeaks.push_back(uint16_t(iPeak));
        }
        if (vPeaks.empty())
            vPeaks.push_back(0);
    }
}
}
