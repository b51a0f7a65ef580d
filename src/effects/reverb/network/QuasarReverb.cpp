/*
 * Puts a double-precision reverb and two shelf filters behind an interface that takes all settings
 * with each block. A block first passes its settings on; then the reverb overwrites the input
 * buffers with wet sound, and the equaliser reads those and fills the outputs. The reverb splits
 * long blocks itself, while the equaliser is fed pieces of at most m_lMaxFrames.
 */
#include "effects/reverb/network/QuasarReverb.h"
#include "effects/reverb/network/Reverb.h"
#include <cmath>

inline namespace vxdsp {

namespace {
class QuasarReverb final : public schroederReverb
{
public:
    QuasarReverb(int iChannels, int iMaxFrames, float fFs)
        : m_lMaxFrames(std::clamp(long(iMaxFrames), 1L, CGen::kMaxFrames)), m_lChannels(std::clamp(iChannels, 1, 2)),
          m_ProcData(m_lMaxFrames, fFs, 1L), m_EQ(int(m_lChannels), 2, m_ProcData, false, false)
    {
        for (int i = 0; i < 2; ++i) {
            m_EQ.SetType(-1, i, i == kHigh ? eBQHighShelf2 : eBQLowShelf2, false);
            m_EQ.SetQ(-1, i, 0.707f, 3.0f, true);
        }
        m_EQ.SetDoublePrecision(true);
        // Goes in before SetSampleRate, whose reset then starts the network at 96000 Hz; set
        // later, the rate would change inside the first process call.
        m_Reverb.SetQuality(2);
        m_Reverb.SetRoomType(0);
        m_Reverb.SetSpread(0.5f);
        m_Reverb.SetEcho(1.0f, 100.0f);
        m_Reverb.SetAutoModulation(0.1f);
        m_Reverb.SetSampleRate(fFs);
    }
    void reset() override
    {
        m_Reverb.Reset();
        m_EQ.Reset();
    }
    void process(int iFrames, float** ppIn, float** ppOut, float fDecaySeconds, float fPreDelaySeconds, float fSize,
                 float fWidth, float fDiffusion, float fLowMidHz, float fLowRatio, float fMidHighHz, float fHighRatio,
                 float fLowShelfHz, float fLowShelfDB, float fHighShelfHz, float fHighShelfDB, float fDensity,
                 float fSeed) override
    {
        m_Reverb.SetPreDelay(1000.0f * fPreDelaySeconds);
        m_Reverb.SetDecayTime(fDecaySeconds);
        m_Reverb.SetRoomSize(fSize);
        m_Reverb.SetRoomWidth(fWidth);
        m_Reverb.SetDiffusion(fDiffusion);
        m_Reverb.SetDensity(fDensity);
        m_Reverb.SetRandomSeed(fSeed);
        m_Reverb.SetCrossoverAndDamping(fLowMidHz, fMidHighHz, fHighRatio, 1.0f, fLowRatio);
        SetShelf(kHigh, fHighShelfHz, fHighShelfDB);
        SetShelf(kLow, fLowShelfHz, fLowShelfDB);

        // Works in place and clears first. The dry gain is 0 by default, so the input's own sound
        // is gone afterwards. A null second input falls back on the first.
        m_Reverb.Process(ppIn, ppIn, iFrames, 1);
        for (long lDone = 0, n; lDone < iFrames; lDone += n) {
            n = std::min(iFrames - lDone, m_lMaxFrames);
            m_ProcData.BeginBlock(n);
            for (long c = 0; c < m_lChannels; ++c) {
                m_EQ.SetInput(c, ppIn[c] + lDone);
                m_EQ.SetOutput(c, ppOut[c] + lDone);
            }
            m_EQ.Process();
        }
    }

private:
    enum { kHigh, kLow };
    void SetShelf(int iBand, float fHz, float fDB)
    {
        // Settings come with each block, so unchanged ones stop here. The stored 0 Hz lets the
        // first real frequency through.
        if (m_aaShelves[iBand][0] == fHz && m_aaShelves[iBand][1] == fDB)
            return;
        m_EQ.SetFrequency(-1, iBand, m_aaShelves[iBand][0] = fHz, false);
        m_EQ.SetGaindB(-1, iBand, m_aaShelves[iBand][1] = fDB, true);
    }

    // The order of declaration is the order of construction: m_EQ needs the channel count and
    // m_ProcData, which needs the frame limit.
    const long m_lMaxFrames, m_lChannels;
    CProcData m_ProcData;
    CReverb<double> m_Reverb;
    CBiquadChain m_EQ;
    float m_aaShelves[2][2] = {}; // Hz and dB
};
} // namespace

schroederReverb* schroederReverb::CreateReverb(int iChannels, int iMaxFrames, float fFs)
{
    return new QuasarReverb(iChannels, iMaxFrames, fFs);
}

void schroederReverb::DestroyReverb(schroederReverb* pReverb) { delete pReverb; }
}
