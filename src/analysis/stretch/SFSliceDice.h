#pragma once
#include "analysis/stretch/EAPhaseVocoder.h"
#include "analysis/stretch/StretchFeeder.h"

inline namespace vxdsp {

// Slices, also backwards. Gaps are filled with the end of the slice; in modes up to PreRenderHighPriority, a phase
// vocoder renders the whole slice instead, until there is a copy of the loop that is stretched already.
class CSFSliceDice final : public CStretchFeeder
{
public:
    CSFSliceDice(eElasticAudioType eType, bool bFollowWarpMarkerProvider, unsigned uChannels, unsigned uMaxFrames);
    void SetAudioDataProvider(CAudioDataProvider* pProvider) override;
    void SetFileData(FileData* pFile) override;
    void reset() override;

private:
    void SetVocoderSource(CAudioDataProvider* pSource);
    void MakeInstructions(TFeederSlot const& slot, float fDecay, CFeederInstructions& list) override;
    void RenderByPhaseVocoder(int64_t iPosition, unsigned uFrames, float** ppTo) override;
    static void RepeatEnd(TFeederSlot const& slot, CFeederInstructions& list);
    static void SwingEnd(TFeederSlot const& slot, CFeederInstructions& list);

    CEAPhaseVocoder m_Vocoder; // in the client's time of our resampler, whose map it follows
    CStretchStreamAudio m_Unstretched;
};
}
