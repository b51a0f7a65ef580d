/*
 * Writes the input into one line per side, sums the echoes of the pattern from it, then mixes the
 * sides, diffuses and cuts the result. One frame counter, m_uNow, addresses all lines, so it moves
 * on only after a whole piece is done. Process cuts each call into pieces that end where a new
 * swing is due or the fade requires it. Level changes glide, and a new pattern fades in over the
 * old one.
 */
#include "effects/reverb/velvet/EarlyReverb.h"
#include "effects/reverb/velvet/TankDelays.h"
#include "effects/reverb/velvet/TapSum.h"
#include <cmath>

inline namespace vxdsp {

// The allpasses and delays are those of the tank, far shorter
static constexpr double kFactor = 0.05;
// Taps of the even and the odd paths: frames before the end of the delay, at 29800 Hz and without kFactor
static constexpr double kTaps[2][2] = { { 266.0, 2974.0 }, { 353.0, 3627.0 } };
static constexpr float kMaxPatternMs = 2000.0f;

CEarlyReverb::CEarlyReverb(float fFs)
    : m_fFs(fFs), m_SwingSource(fFs), m_ProcData(kChunk, fFs, 1L), m_Reverser(m_ProcData, 2, 300.0f),
      m_Tape(m_ProcData, 2, nullptr), m_Cuts(fFs, kChunk)
{
    m_Fade.SetLength(CGlide::Frames(30.0f, fFs));
    for (CGlide* p : { &m_Reversed, &m_Crossfeed, &m_Diffusion })
        p->SetLength(CGlide::Frames(20.0f, fFs));
    // Echoes can lie this far back: 96000 frames at 48 kHz. A pattern with a longer size needs a
    // larger kMaxPatternMs.
    for (size_t c = 0; c < 2; ++c)
        m_aInputs[c].Allocate(long(0.001f * kMaxPatternMs * fFs), c);
    for (size_t k = 0; k < kPaths; ++k) {
        const auto frames = [=](double dMs) { return long(0.001 * kFactor * dMs * double(fFs)); };
        const long lDelay = frames(kTankDelays[k][1]);
        TPath& path = m_aPaths[k];
        path.m_lSpread = std::max(frames(kTankDelays[k][0]), 1L);
        // Gives -0.5 to paths 0, 1, 6 and 7 and 0.5 to paths 2 to 5, so each side has two of
        // either sign, in opposite order.
        path.m_fGain = (k / 2 + 1) % 4 < 2 ? -0.5f : 0.5f;
        // Counted back from the end of the delay. At 48 kHz the first even tap lies long(21.4) =
        // 21 frames before it; very short delays stop at 0.
        for (long t = 0; t < 2; ++t)
            path.m_alTaps[t] = std::max(lDelay - long(double(fFs) / 29800.0 * kFactor * kTaps[k & 1][t]), 0L);
        path.m_Spread.Allocate(path.m_lSpread, fFs, 2 * k);
        path.m_Delay.Allocate(lDelay + 1, 2 * k + 1);
    }
    m_Reverser.Start();
    // Only the backward sound comes out, since AddReversed adds it to the input by itself.
    m_Reverser.SetDry(-1, 0.0f);
    m_Reverser.SetWet(-1, 100.0f);
    m_Reverser.SetDelaySmooth(-1, 310.0f);
    m_Tape.SetBandpass(200.0f, 1700.0f);
}

void CEarlyReverb::Set(const TSettings& s)
{
    // The pattern is only stored here; Process takes it over as soon as no fade is running.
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
    // Rounds up to a multiple of kChunk, which has to be a power of two for this mask. If it were
    // 64, 100 would become 128.
    m_uNow = (m_uNow + size_t(kChunk) - 1) & ~size_t(kChunk - 1); // begins with a new swing
    for (CReverbLine<float>& line : m_aInputs)
        line.Begin(m_uNow);
    for (long k = 0; k < kPaths; ++k) {
        m_aPaths[k].m_Spread.Begin(m_uNow);
        m_aPaths[k].m_Delay.Begin(m_uNow);
    }
    m_Cuts.Forget();
    m_SwingSource.Reset();
    m_Swing = {};
    // Ends the glides at their targets, so that the first block doesn't slide in from old
    // settings.
    for (CGlide* p : { &m_Reversed, &m_Crossfeed, &m_Diffusion })
        p->Jump();
    m_Fade.Stop();
    m_bFresh = true;
    m_bReverses = false;
}

void CEarlyReverb::Process(const float* const (&apIn)[2], float* const (&apOut)[2], long lFrames)
{
    for (long lDone = 0, n; lDone < lFrames; lDone += n) {
        // During a fade both patterns are in use, so a change has to wait. Changes that arrive
        // meanwhile are not queued: the latest settings count when the fade ends.
        if (!m_Fade.Moves() && (m_bFresh || m_Settings.m_Pattern != m_Playing)) {
            m_Playing = m_Settings.m_Pattern;
            m_Old = m_Now;
            m_Now = TEarlyPattern(m_Playing, m_fFs);
            if (!m_bFresh)
                m_Fade.Start();
            m_bFresh = false;
        }
        // Position within the current swing. A swing lasts kChunk frames even if the host's calls
        // are shorter, so it is kept in m_Swing across calls.
        const long lSwung = long(m_uNow % size_t(kChunk));
        if (lSwung == 0)
            m_Swing = m_SwingSource.Next();
        n = m_Fade.Next(std::min(lFrames - lDone, kChunk - lSwung));
        const TPlanShare<float> share = m_Fade.Share<float>();

        // The input is stored before this piece of the output is written, which is why apOut may
        // be apIn.
        for (long c = 0; c < 2; ++c)
            m_aInputs[c].Write(m_uNow, apIn[c] + lDone, n);
        const TRamp reversed = m_Reversed.Next(n);
        // Once the level has reached zero the reverser isn't run at all, and AddReversed clears it
        // before its next use.
        if (reversed.Is(0.0f))
            m_bReverses = false;
        else
            AddReversed({ apIn[0] + lDone, apIn[1] + lDone }, reversed, n);

        float aaSum[2][kChunk];
        for (long c = 0; c < 2; ++c) {
            const auto sum = [&](const TEarlyPattern& pattern, float* pOut) {
                const CReverbLine<float>& line = m_aInputs[c];
                const auto tap = [&, uNow = m_uNow, pTaps = pattern.m_aaTaps[c]](long k) {
                    return TTapSound{ line.Read(uNow, pTaps[k].m_lDelay), pTaps[k].m_fGain };
                };
                SumTaps(pattern.m_lTaps, tap, pOut, n);
            };
            sum(m_Now, aaSum[c]);
            if (share.Moves()) {
                float aOld[kChunk];
                sum(m_Old, aOld);
                for (long i = 0; i < n; ++i)
                    aaSum[c][i] = share.Mix(aOld[i], aaSum[c][i], i);
            }
        }

        float* const apSides[2] = { apOut[0] + lDone, apOut[1] + lDone };
        const TRamp crossfeed = m_Crossfeed.Next(n);
        // Both sums are complete before this, so each side gets the other's echoes without its
        // crossfeed.
        crossfeed.Mix(aaSum[0], aaSum[1], apSides[0], n);
        crossfeed.Mix(aaSum[1], aaSum[0], apSides[1], n);
        Diffuse(apSides, m_Swing.From(lSwung), n);
        m_Cuts.Process(apSides, n);
        m_uNow += size_t(n);
        m_Fade.Advance(n);
    }
}

void CEarlyReverb::AddReversed(const float* const (&apIn)[2], const TRamp& level, long lFrames)
{
    if (!m_bReverses) { // it was off, and holds old sound
        m_Reverser.Reset();
        m_Tape.Reset();
        m_bReverses = true;
    }
    float aaIn[2][kChunk], aaBack[2][kChunk];
    for (long c = 0; c < 2; ++c) {
        std::copy_n(apIn[c], lFrames, aaIn[c]);
        m_Reverser.SetInput(c, aaIn[c]);
        m_Reverser.SetOutput(c, aaBack[c]);
        // The tape works in place on the reverser's output, so the reverser has to run first.
        m_Tape.SetInput(c, aaBack[c]);
        m_Tape.SetOutput(c, aaBack[c]);
    }
    m_ProcData.BeginBlock(lFrames);
    m_Reverser.Process();
    m_Tape.Process();
    for (long c = 0; c < 2; ++c) {
        level.Add(aaBack[c], aaIn[c], lFrames);
        // Writes the same frames that Process has just written, now with the backward sound added;
        // m_uNow hasn't moved yet.
        m_aInputs[c].Write(m_uNow, aaIn[c], lFrames);
    }
}

// Four paths for each side, half of them inverted
void CEarlyReverb::Diffuse(float* const (&apSides)[2], const TSwing& swing, long lFrames)
{
    CSwingAllpass::TAim aAims[kPaths];
    // Paths 2, 3, 6 and 7 swing against the others, so the pairs of a side drift in opposite
    // directions.
    for (long k = 0; k < kPaths; ++k)
        aAims[k] = CSwingAllpass::Aim(m_aPaths[k].m_lSpread, swing.Times(k & 2 ? -1.0f : 1.0f),
                                      0.001f * CSwingAllpass::kRangeMs * m_fFs, lFrames);
    // All eight delays are filled before a side is changed below, as paths 0 to 3 read the left
    // side and 4 to 7 the right.
    for (long k = 0; k < kPaths; ++k)
        m_aPaths[k].m_Delay.Fill(m_uNow, lFrames, [&](float* p) {
            const long lSpread = m_aPaths[k].m_lSpread;
            m_aPaths[k].m_Spread.Process(m_uNow, lSpread, lSpread, 0.7f, 0.7f, {}, aAims[k], apSides[k / 4], p,
                                         lFrames);
        });
    const TRamp diffusion = m_Diffusion.Next(lFrames);
    for (long c = 0; c < 2; ++c) {
        float aSum[kChunk];
        const auto tap = [&](long t) {
            // Two taps for each path: for the right side t = 5 gives path 4 + 2 = 6 and its tap 1.
            const TPath& path = m_aPaths[4 * c + t / 2];
            return TTapSound{ path.m_Delay.Read(m_uNow, path.m_alTaps[t & 1]), path.m_fGain };
        };
        SumTaps(8, tap, aSum, lFrames);
        diffusion.Mix(apSides[c], aSum, apSides[c], lFrames);
    }
}
}
