#pragma once
#include "analysis/stretch/EAFrames.h"
#include "analysis/stretch/PhaseVocoderProcessor.h"
#include "platform/Shared.h"

inline namespace vxdsp {

// Stretches any music by phase vocoder. Around transients the source plays unstretched, so that they stay sharp and in
// their place.
class CEAPhaseVocoder : public CEAFrames
{
public:
    CEAPhaseVocoder(eElasticAudioType eType, int iChannels, int iMaxFrames);
    void SetSamplerate(double dFs) override;

protected:
    void OnControlChange(long lIndex) override;
    virtual void PrepareFrame(int64_t iSource) {} // before each frame; iSource: where it begins

    CEAPhaseVocoderProcessor m_Processor;

private:
    static constexpr int kComplex = 4;
    static constexpr float kHop = 0.25f; // of a frame

    struct TPlace
    {
        int64_t m_iSource; // where the frame begins in the source
        float m_fReset;    // 0: its phases continue; 1: they start anew
    };
    int64_t StartAt(int64_t iPosition) override;
    unsigned RenderFrame(int64_t iPosition) override;
    TPlace PlaceFrame(int64_t iPosition);
    unsigned Hop() const { return unsigned(kHop * float(m_Processor.FFTSize())); }

    TShared<bool> m_bTransients{ true };
    int64_t m_iLastSource = 0, m_iLastFrame = 0; // m_iLastSource: as if the source had been played in one go
    bool m_bNearEnd = false;                     // the last frame was in the stretch before a transient
};
}
