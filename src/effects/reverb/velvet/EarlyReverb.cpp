#include "effects/reverb/velvet/EarlyReverb.h"
#include "effects/reverb/velvet/TankDelays.h"
#include <cmath>

// The allpasses and delays are those of the tank, far shorter
static constexpr double kFactor = 0.05;
static constexpr double kTaps[2][2] = { { 266.0, 2974.0 },
                                        { 353.0, 3627.0 } }; // frames at 29800 Hz, by even and odd path
static constexpr float kMaxPatternMs = 2000.0f;

CEarlyReverb::CEarlyReverb(float fFs)
    : m_fFs(fFs), m_SwingSource(fFs), m_ProcData(kChunk, fFs, 1L), m_Reverser(m_ProcData, 2, 300.0f),
      m_Tape(m_ProcData, 2, nullptr), m_Cuts(fFs, kChunk)
{
    m_Fade.SetLength(CGlide::Frames(30.0f, fFs));
    for (CGlide* p : { &m_Reversed, &m_Crossfeed, &m_Diffusion })
        p->SetLength(CGlide::Frames(20.0f, fFs));
    for (size_t c = 0; c < 2; ++c)
        m_aInputs[c].Allocate(long(0.001f * kMaxPatternMs * fFs), c);
    for (size_t k = 0; k < kPaths; ++k) {
        m_aSpread[k].Allocate(long(0.001 * kFactor * kTankDelays[k][0] * double(fFs)) + 1, fFs, 2 * k);
        m_aDelays[k].Allocate(long(0.001 * kFactor * kTankDelays[k][1] * double(fFs)) + 1, 2 * k + 1);
    }
    m_Reverser.Start();
    m_Reverser.SetDry(-1, 0.0f);
    m_Reverser.SetWet(-1, 100.0f);
    m_Reverser.SetDelaySmooth(-1, 310.0f);
    m_Tape.SetBandpass(200.0f, 1700.0f);
}

void CEarlyReverb::Set(const TSettings& s)
{
    m_Settings = s;
    m_Crossfeed.Set(s.m_fCrossfeed);
    m_Diffusion.Set(s.m_fDiffusion);
    m_Reversed.Set(s.m_fReversed);
    m_Reverser.SetDelay(-1, s.m_fReversedTime);
    m_SwingSource.Set(s.m_Swing);
    m_Cuts.Set(s.m_fLowCut, s.m_fHighCut);
}

void CEarlyReverb::Reset()
{
    m_uNow = (m_uNow + size_t(kChunk) - 1) & ~size_t(kChunk - 1); // a new swing begins
    for (CReverbLine<float>& line : m_aInputs)
        line.Begin(m_uNow);
    for (long k = 0; k < kPaths; ++k) {
        m_aSpread[k].Begin(m_uNow);
        m_aDelays[k].Begin(m_uNow);
    }
    m_Cuts.Forget();
    m_SwingSource.Reset();
    m_Swing = {};
    for (CGlide* p : { &m_Reversed, &m_Crossfeed, &m_Diffusion })
        p->Jump();
    m_Fade.Stop();
    m_bFresh = true;
    m_bReverses = false;
}

void CEarlyReverb::Process(const float* const (&apIn)[2], float* const (&apOut)[2], long lFrames)
{
    for (long lDone = 0, n; lDone < lFrames; lDone += n) {
        if (!m_Fade.Moves() && (m_bFresh || m_Settings.m_Pattern != m_Playing)) {
            m_Playing = m_Settings.m_Pattern;
            m_Old = m_Now;
            m_Now = TEarlyPattern(m_Playing, m_fFs);
            if (!m_bFresh)
                m_Fade.Start();
            m_bFresh = false;
        }
        const long lSwung = long(m_uNow % size_t(kChunk));
        if (lSwung == 0)
            m_Swing = m_SwingSource.Next();
        n = m_Fade.Next(std::min(lFrames - lDone, kChunk - lSwung));
        const TPlanShare<float> share = m_Fade.Share<float>();

        float aaIn[2][kChunk], aaSum[2][kChunk] = {};
        for (long c = 0; c < 2; ++c)
            std::copy_n(apIn[c] + lDone, n, aaIn[c]);
        AddReversed({ aaIn[0], aaIn[1] }, n);
        for (long c = 0; c < 2; ++c) {
            m_aInputs[c].Write(m_uNow, aaIn[c], n);
            const auto add = [&](const TEarlyPattern& pattern, float* pSum) {
                for (long k = 0; k < pattern.m_lTaps; ++k) {
                    const TEarlyPattern::TTap& tap = pattern.m_aaTaps[c][k];
                    float aRead[kChunk];
                    const float* const p = m_aInputs[c].Read(m_uNow, tap.m_lDelay, aRead, n);
                    for (long i = 0; i < n; ++i)
                        pSum[i] += tap.m_fGain * p[i];
                }
            };
            add(m_Now, aaSum[c]);
            if (share.Moves()) {
                float aOld[kChunk] = {};
                add(m_Old, aOld);
                for (long i = 0; i < n; ++i)
                    aaSum[c][i] = share.Mix(aOld[i], aaSum[c][i], i);
            }
        }

        float* const apSides[2] = { apOut[0] + lDone, apOut[1] + lDone };
        const TRamp crossfeed = m_Crossfeed.Next(n);
        crossfeed.Mix(aaSum[0], aaSum[1], apSides[0], n);
        crossfeed.Mix(aaSum[1], aaSum[0], apSides[1], n);
        Diffuse(apSides, m_Swing.From(lSwung), n);
        m_Cuts.Process(apSides, n);
        m_uNow += size_t(n);
        m_Fade.Advance(n);
    }
}

void CEarlyReverb::AddReversed(float* const (&apSides)[2], long lFrames)
{
    const TRamp level = m_Reversed.Next(lFrames);
    if (level.Is(0.0f)) {
        m_bReverses = false;
        return;
    }
    if (!m_bReverses) { // what it last heard is long gone
        m_Reverser.Reset();
        m_Tape.Reset();
        m_bReverses = true;
    }
    float aaBack[2][kChunk];
    for (long c = 0; c < 2; ++c) {
        m_Reverser.SetInput(c, apSides[c]);
        m_Reverser.SetOutput(c, aaBack[c]);
        m_Tape.SetInput(c, aaBack[c]);
        m_Tape.SetOutput(c, aaBack[c]);
    }
    m_ProcData.BeginBlock(lFrames);
    m_Reverser.Process();
    m_Tape.Process();
    for (long c = 0; c < 2; ++c)
        level.Add(aaBack[c], apSides[c], lFrames);
}

// Four paths for each side, half of them turned over
void CEarlyReverb::Diffuse(float* const (&apSides)[2], const TSwing& swing, long lFrames)
{
    float aaSum[2][kChunk] = {};
    for (long k = 0; k < kPaths; ++k) {
        const long lSide = k / 4;
        const float fSign = (k / 2 + 1) % 4 < 2 ? -0.5f : 0.5f;
        float aPath[kChunk], aRead[kChunk];
        for (long i = 0; i < lFrames; ++i)
            aPath[i] = fSign * apSides[lSide][i];
        const long lSpread = long(0.001 * kFactor * kTankDelays[k][0] * double(m_fFs)),
                   lDelay = long(0.001 * kFactor * kTankDelays[k][1] * double(m_fFs));
        m_aSpread[k].Process(m_uNow, std::max(lSpread, 1L), std::max(lSpread, 1L), 0.7f, 0.7f, {},
                             swing.Times(k & 2 ? -1.0f : 1.0f), 0.001f * CSwingAllpass::kRangeMs * m_fFs, aPath, aPath,
                             lFrames);
        m_aDelays[k].Write(m_uNow, aPath, lFrames);
        for (const double dTap : kTaps[k & 1]) {
            const long lBefore = long(double(m_fFs) / 29800.0 * kFactor * dTap);
            const float* const p = m_aDelays[k].Read(m_uNow, std::max(lDelay - lBefore, 0L), aRead, lFrames);
            for (long i = 0; i < lFrames; ++i)
                aaSum[lSide][i] += p[i];
        }
    }
    const TRamp diffusion = m_Diffusion.Next(lFrames);
    for (long c = 0; c < 2; ++c)
        diffusion.Mix(apSides[c], aaSum[c], apSides[c], lFrames);
}
