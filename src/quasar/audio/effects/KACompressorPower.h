#pragma once
#include "quasar/audio/effects/BlockGain.h"
#include "quasar/audio/effects/KAEffect.h"
#include "quasar/audio/effects/PowerCompressor.h"

namespace QuasarAudioLib2 {

// A compressor with knobs for attack, release, threshold, ratio, input and output gain
class KACompressorPower final : public KAEffect
{
public:
    KACompressorPower() { reset(m_fSampleRate); }
    void reset(float fSampleRate) override;
    void forget() override {}
    void process(float* pLeft, float* pRight, int iFrames, const SProcessParams& params, float fTempo,
                 double dSongPosition) override;

private:
    PowerCompressor m_Compressor;
    BlockGain m_Input, m_Output;
};

} // namespace QuasarAudioLib2
