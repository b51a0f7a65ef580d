#pragma once
#include "analysis/stretch/EAPhaseVocoder.h"

inline namespace vxdsp {

class EAPitchProvider;

// Stretches a voice by phase vocoder, with separate levels for its harmonics and for the rest, such as breath and
// noise. It keeps its pitch, whatever the edits of its notes.
class CEAPliantPitch_PV final : public CEAPhaseVocoder
{
public:
    CEAPliantPitch_PV(eElasticAudioType eType, int iChannels, int iMaxFrames);
    void SetEAPliantDataAndFileToRegionOffset(void* pData, unsigned long long ullOffset) override;
    void SetTransposeAndTempo(double, float fTempo, eElasticPreRenderMode eMode) override
    {
        CEAPhaseVocoder::SetTransposeAndTempo(0.0, fTempo, eMode); // no transposition; a stretch factor still applies
    }

private:
    enum EControl : int { kPeakScale = 5, kResidualScale };

    void OnControlChange(long lIndex) override;
    void PrepareFrame(int64_t iSource) override;

    EAPitchProvider const* m_pPitch = nullptr;
    TShared<float> m_fPeaks{ 1.0f }, m_fResidual{ 1.0f };
};
}
