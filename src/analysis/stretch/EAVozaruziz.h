#pragma once
#include "analysis/stretch/EAFrames.h"
#include "platform/Shared.h"

inline namespace vxdsp {

// Stretches by grains: windowed pieces of the source, each half over the one before; the user sets their length. Grains
// with a transient put it in its place, and no other grain repeats it.
class CEAVozaruziz final : public CEAFrames
{
public:
    CEAVozaruziz(eElasticAudioType eType, int iChannels, int iMaxFrames);
    void SetSamplerate(double dFs) override;

private:
    enum EControl : int { kGrainSize, kCrossfade };
    static constexpr unsigned kMaxSize = 96000;

    void OnControlChange(long lIndex) override;
    int64_t StartAt(int64_t iPosition) override;
    unsigned RenderFrame(int64_t iPosition) override;
    int64_t PlaceGrain(int64_t iPosition, unsigned uRise, unsigned uSize);
    void ApplyWindow(unsigned uRise, unsigned uFall);

    TShared<unsigned> m_uHalf{ 1 };      // of a grain, in frames
    TShared<float> m_fCrossfade{ 1.0f }; // share of half a grain in which two grains fade into each other
    unsigned m_uRise = 0;                // how long the next grain rises: half of the last one
    float m_fRiseCrossfade = 1.0f;
    int64_t m_iAhead = 0; // the source's lead over the output at the last grain
};
}
