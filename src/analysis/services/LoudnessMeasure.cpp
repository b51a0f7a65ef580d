/*
 * Feeds a recording block by block to a loudness meter, and changes its level in place by a plain
 * gain or by two compressors. The meter gathers over successive Analyze calls until Reset. The
 * caller carries the result on: it reads Loudness, then works out a gain for Amplify or hands the
 * value to ApplyCompression.
 */
#include "analysis/services/LoudnessMeasure.h"
#include "dsp/Units.h"
#include "effects/dynamics/Compressor.h"
#include "platform/VectorDSP.h"
#include <algorithm>

inline namespace vxdsp {

static constexpr float kThresholdBelowLoudness = -26.5f; // dB

// The block size is held between 1 and kMaxFrames: Analyze steps by it, so zero would never end,
// and its stack buffers hold no more than kMaxFrames.
VXDSPLoudnessMeasure::VXDSPLoudnessMeasure(float fFs, long lLayout, long lMaxFrames)
    : m_lLayout(lLayout), m_fFs(fFs),
      m_ProcData(std::clamp(lMaxFrames, 1L, kMaxFrames), fFs, std::clamp(lMaxFrames, 1L, 16L)),
      m_Meter(m_ProcData, lLayout == kMono ? 1 : 2)
{
    m_Meter.Reset();
}

// Has to be defined here, where CCompressor is complete: the header only declares it, and
// unique_ptr needs the full type to delete it.
VXDSPLoudnessMeasure::~VXDSPLoudnessMeasure() = default;

void VXDSPLoudnessMeasure::Analyze(float* pLeft, float* pRight, long long llFrames)
{
    // A sound given only as the right channel is measured as the first one.
    if (!pLeft)
        std::swap(pLeft, pRight);
    if (!pLeft)
        return;
    const bool bInterleaved = m_lLayout == kInterleaved && !pRight;
    float aChannels[2][kMaxFrames];
    for (long long ll = 0; ll < llFrames; ll += m_ProcData.m_lMaxFrames) {
        const long lFrames = long(std::min<long long>(llFrames - ll, m_ProcData.m_lMaxFrames));
        float* apInputs[2] = { pLeft + ll, pRight ? pRight + ll : nullptr };
        if (bInterleaved)
            for (long c = 0; c < 2; ++c) {
                // Takes every second float: in the block at ll = 1024, the second channel starts
                // at float 2049. This replaces the pointers set above, which count one float per
                // frame.
                Vec::Copy(pLeft + 2 * ll + c, 2, aChannels[c], 1, (unsigned long)lFrames);
                apInputs[c] = aChannels[c];
            }
        m_ProcData.BeginBlock(lFrames, long(ll));
        for (long c = 0; c < 2; ++c) // a missing channel is silent, whatever the last call set
            m_Meter.SetInput(c, apInputs[c] ? apInputs[c] : CGen::m_pNullBuf);
        m_Meter.Process();
    }
}

void VXDSPLoudnessMeasure::Amplify(float* pLeft, float* pRight, long long llFrames, float fDB) const
{
    // Interleaved sound has two floats per frame, so 1000 frames are 2000 samples. A negative
    // length becomes 0 before the cast, which would otherwise turn it into a huge count.
    const unsigned long uSamples = (unsigned long)std::max(llFrames, 0LL) * (m_lLayout == kInterleaved ? 2 : 1);
    for (float* p : { pLeft, pRight })
        if (p)
            Vec::Scale(p, GainFromDb(fDB), p, uSamples);
}

void VXDSPLoudnessMeasure::SetupCompressors(bool bStereo)
{
    using C = CCompressorBase;
    // clang-format off
    static constexpr struct { long lIndex; float afValues[2]; } kParams[] = {
        { C::kThresholdDb,          { -26.0f,   -26.5f } },
        { C::kRatioPosition,        { 0.1176f,  0.2f } },
        { C::kRatio,                { 1.5f,     2.0f } },
        { C::kAttackMs,             { 20.0f,    15.0f } },
        { C::kReleaseMs,            { 220.0f,   77.0f } },
        { C::kMakeUpDb,             { 0.0f,     18.5f } },
        { C::kKnee,                 { 0.7f,     0.7f } },
        { C::kDetector,             { 1.0f,     1.0f } },
        { C::kAutoGainPointDb,      { 1.0f,     1.0f } }, // off
        { C::kClipMode,             { 0.0f,     0.0f } },
        { C::kLimiterThresholdDb,   { 0.0f,     0.0f } },
        { C::kLimiterOn,            { 0.0f,     0.0f } },
        { C::kReleaseFactor,        { 0.5f,     0.5f } },
        { CCompressor::kMixPercent, { 100.0f,   54.0f } },
    };
    // clang-format on
    static constexpr CCompressor::eCompType kTypes[] = { CCompressor::eClassA0, CCompressor::eLP };
    // Each column of the table belongs to one compressor. A further call replaces both, and
    // ApplyCompression overrides the thresholds given here.
    for (size_t i = 0; i < 2; ++i) {
        auto& pCompressor = m_apCompressors[i];
        pCompressor = std::make_unique<CCompressor>(m_fFs, 0, bStereo ? 2 : 1, nullptr, kMaxFrames, false);
        pCompressor->SetType(-1, kTypes[i]);
        pCompressor->SetLinkMode(-1, CCompressor::kLinkMaximum);
        if (bStereo)
            pCompressor->SetLink(0, 1, true);
        for (auto const& param : kParams)
            pCompressor->Coefficients(-1, param.lIndex, param.afValues[i]);
    }
}

void VXDSPLoudnessMeasure::ApplyCompression(float* pLeft, float* pRight, long long llFrames, float fLoudness)
{
    // The first compressor works through the whole recording before the second starts on its
    // result. Without SetupCompressors both are missing and the sound stays as it is.
    for (auto& pCompressor : m_apCompressors) {
        if (!pCompressor)
            continue;
        // Forgets the previous recording. A recording therefore has to come in one call, as a
        // second piece would start from a fresh state.
        pCompressor->Reset();
        // The threshold follows the measured loudness: -16 gives -42.5 dB for both compressors.
        pCompressor->Coefficients(-1, CCompressorBase::kThresholdDb, fLoudness + kThresholdBelowLoudness);
        ProcessBasicFXInplace(*pCompressor, pLeft, pRight, llFrames);
    }
}

void VXDSPLoudnessMeasure::ProcessBasicFXInplace(CBasicFX& fx, float* pLeft, float* pRight, long long llFrames)
{
    // The blocks match the size the compressors were created for. pLeft has to exist; only pRight
    // may be null.
    for (long long ll = 0; ll < llFrames; ll += kMaxFrames) {
        float* apChannels[4] = { pLeft + ll, pRight ? pRight + ll : nullptr }; // the last two stay null: no side chain
        TProcessInfo info(ll, std::min<long long>(llFrames - ll, kMaxFrames), apChannels, apChannels);
        fx.OnProcess(&info);
    }
}

void VXDSPLoudnessMeasure::Reset() { m_Meter.Reset(); }
// The missing right pointer is what makes Analyze take interleaved sound apart.
void VXDSPLoudnessMeasure::Analyze(float* pSound, long long llFrames) { Analyze(pSound, nullptr, llFrames); }
float VXDSPLoudnessMeasure::Loudness() const { return m_Meter.GetIntegrated(); }
void VXDSPLoudnessMeasure::Amplify(float* pSound, long long llFrames, float fDB) const
{
    Amplify(pSound, nullptr, llFrames, fDB);
}
}
