// Distortions among the choices of the synth filters
#include "dsp/ShaperCurves.h"
#include "dsp/synthfilters/MMFilterType.h"
#include "effects/distortion/WaveShaper.h"
#include "effects/distortion/WaveShaperCurves.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

namespace {
// The waveshaper: the cutoff is its input scale, the mode its curve
class CMMWaveShaper final : public CMMFilterType
{
public:
    explicit CMMWaveShaper(const TMMFilterArgs& args)
        : CMMFilterType(args.m_ProcData, args.m_lChannels, 20.0f, 20000.0f, false, 0), m_Shaper(args.m_ProcData)
    {}
    // Buffers, resets and processing go straight to m_Shaper, so this class holds no audio state
    // of its own and merely translates settings.
    void SetInput(long lChannel, float* pBuffer) override { m_Shaper.SetInput(lChannel, pBuffer); }
    void SetOutput(long lChannel, float* pBuffer) override { m_Shaper.SetOutput(lChannel, pBuffer); }
    void Reset() override { m_Shaper.Reset(); }
    void Process() override { m_Shaper.Process(); }
    void Process(long lStride, long lOffset, ICGen** ppNodes) override { m_Shaper.Process(lStride, lOffset, ppNodes); }
    // The value is used as an input scale, not as a frequency: with a gain of (f + 1)^3, 0 leaves
    // the level alone and 1 gives a gain of 8.
    void SetCutoff(float f) override { m_Shaper.SetInputScale(f); }
    void SetMode(long lMode) override
    {
        m_lMode = lMode;
        m_Shaper.SetType(CWaveShaper::eWSType(lMode));
        // The input that the modulation belongs to depends on the mode, so a buffer set earlier
        // has to be connected anew.
        Connect();
    }
    void SetModulation(long lIndex, float* pBuffer) override
    {
        // Other indices are ignored. The buffer stays in m_pfMod[0], where Connect finds it again
        // after a later change of mode.
        if (lIndex != 0)
            return;
        m_pfMod[0] = pBuffer;
        Connect();
    }

private:
    void Connect() // for curves that the shape drives, the modulation goes to the shape
    {
        // Relies on the order of eWSType, in which kZestTube to kZestBit2 follow each other as 11
        // to 14. The other input gets nullptr, or it would keep the buffer from the mode before.
        const bool bShape = m_lMode >= CWaveShaper::kZestTube && m_lMode <= CWaveShaper::kZestBit2;
        m_Shaper.SetModulation(0, bShape ? nullptr : m_pfMod[0]);
        m_Shaper.SetModulation(1, bShape ? m_pfMod[0] : nullptr);
    }
    CWaveShaper m_Shaper;
};
} // namespace

CMMFilterType* NewFilterModelWaveShaper(const TMMFilterArgs& args) { return new CMMWaveShaper(args); }

namespace {
// Two soft clippers and two bit reducers, mixed with the dry signal by the resonance
class CMMQuasarWaveShaper final : public CMMFilterType
{
public:
    explicit CMMQuasarWaveShaper(const TMMFilterArgs& args)
        : CMMFilterType(args.m_ProcData, args.m_lChannels, 20.0f, 20000.0f, false, 0)
    {}
    void Reset() override { m_bReset = true; }
    void Process() override { Process(1, 0, nullptr); }
    void Process(long lStride, long lOffset, ICGen** ppNodes) override;

private:
    enum EMode : long { kMech, kTube, kBits, kLegacyBits };
    // lFrom is an index into the buffers with the stride already multiplied in, while lFrames
    // counts frames: 32 frames at a stride of 4 visit i = 0, 4 and so on up to 124.
    template <class F> void Shape(long lFrom, long lFrames, long lStride, float fDry, float fWet, F&& shape) const
    {
        for (long c = 0; c < m_lNumChannels; ++c) {
            float const* const pIn = m_pfIn[c] + lFrom;
            float* const pOut = m_pfOut[c] + lFrom;
            for (long i = 0; i < lFrames * lStride; i += lStride)
                pOut[i] = fDry * pIn[i] + fWet * shape(pIn[i]);
        }
    }
};
} // namespace

void CMMQuasarWaveShaper::Process(long lStride, long lOffset, ICGen** ppNodes)
{
    const long lFrames = m_pProcData.m_lFrames, lBlock = m_pProcData.m_lControlBlockSize;
    lOffset = RunGroup(lStride, lOffset, ppNodes, lStride == 1 ? lFrames : 1);
    if (!GetUsed())
        return;
    for (long lStart = 0, k = 0; lStart < lFrames; lStart += lBlock, ++k) {
        // Modulation has one value per control block. With a stride of 1, an offset of 64 and
        // blocks of 32, the second block (k = 1) reads value 3; with a stride of 4 and an offset
        // of 1 it reads value 5.
        const long lMod = (lStride == 1 ? lOffset / lBlock : lOffset) + k * lStride,
                   n = std::min(lBlock, lFrames - lStart);
        const float a = Modulated(0, m_fCutoff, 1.0f, lMod), r = Modulated(1, m_fResonance, m_fResonanceClamp, lMod);
        // The mapping applies only with a modulation buffer: a modulated value of 0.5 becomes a
        // drive of 5, whereas the plain setting is taken as it is.
        const float d = m_pfMod[2] ? 1.5f + 7.0f * Modulated(2, m_fDrive, 1.0f, lMod) : m_fDrive;
        const auto Run = [&](float fWet, auto&& shape) {
            Shape(lOffset + lStart * lStride, n, lStride, 1.0f - r, fWet, shape);
        };
        switch (m_lMode) {
        case kMech: Run(r * d / (a + 1.0f), TMechCurve(a)); break;
        case kTube: Run(r * d / (a + 1.0f), TTubeCurve(a)); break;
        case kBits:
        case kLegacyBits: {
            // Between 2 and 65536 steps: a = 0.5 gives the exponent 8.5, rounded down to 8, hence
            // 256 steps. The clamp holds the exponent within 1 to 16.
            const float fSteps = std::exp2(std::floor(1.0f + 15.0f * (1.0f - std::clamp(a, 0.0f, 1.0f)))),
                        fInv = 1.0f / fSteps;
            // The two differ below zero. With 2 steps, -0.6 becomes -0.7 before rounding: floor
            // leads to -0.5, trunc to 0.
            if (m_lMode == kBits)
                Run(r * d, [=](float x) { return std::floor(x * fSteps + 0.5f) * fInv; });
            else
                Run(r * d, [=](float x) { return std::trunc(x * fSteps + 0.5f) * fInv; });
            break;
        }
        default: break;
        }
    }
}

CMMFilterType* NewFilterModelQuasarWaveShaper(const TMMFilterArgs& args) { return new CMMQuasarWaveShaper(args); }
}
