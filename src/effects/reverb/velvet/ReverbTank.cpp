/*
 * Sends a stereo sound round a ring of delay paths and sums taps of their delays into two outputs.
 * Settings wait until no fade runs; Process then takes them and turns them into a plan of delays
 * in frames, gains and taps. While an old plan fades into a new one, both are read and mixed. A
 * block runs the paths' first halves, then the damping of all paths together, then their second
 * halves. The lines share one position, m_uNow, which moves on after each block.
 */
#include "effects/reverb/velvet/ReverbTank.h"
#include "dsp/Units.h"
#include "effects/reverb/velvet/TankDelays.h"
#include "effects/reverb/velvet/TapSum.h"
#include <cmath>

inline namespace vxdsp {

namespace {
// Indexes aDelays and apPlaces in Plan and apPlaces in GatherPath, so those arrays must keep this
// order.
enum EPlace { kFirst, kBack, kSecond };
struct TTap
{
    EPlace m_ePlace;
    float m_fFrames; // from the tap to the end of its delay, at 29800 Hz
    int m_iSide;
    float m_fGain;
};
} // namespace
// Taps of the even and the odd paths
static constexpr TTap kTapPlaces[2][7] = {
    { { kFirst,  266, 0, 1.0f },
      { kFirst, 2111, 1, -1.0f },
      { kFirst, 2974, 0, 1.0f },
      { kBack, 1313, 0, -1.0f },
      { kBack,  335, 1, -1.0f },
      { kSecond, 1996, 0, 1.0f },
      { kSecond,  121, 1, -1.0f } },
    { { kFirst, 1990, 0, -1.0f },
      { kFirst,  353, 1, 1.0f },
      { kFirst, 3627, 1, 1.0f },
      { kBack,  187, 0, -1.0f },
      { kBack,  628, 1, -1.0f },
      { kSecond, 1066, 0, -1.0f },
      { kSecond, 2673, 1, 1.0f } },
};
// The ring time is added to each path's way into the next. Run reads that sound before the block's
// second halves are written, so the extra delay helps to keep the reading behind the writing; at
// 48 kHz it is about 256 frames.
static constexpr float kFadeMs = 30.0f, kGlideMs = 20.0f, kRingMs = 5.3333f;
static constexpr double kMaxFactor = 1.25;

CReverbTank::CReverbTank(float fMaxFs) : m_ProcData(kMaxFrames, fMaxFs, 1L), m_Damping(8, 4, m_ProcData, true, false)
{
    const auto frames = [=](double dMs) { return long(0.001 * dMs * double(fMaxFs)) + 1; };
    for (size_t c = 0; c < 2; ++c)
        m_aInputs[c].Allocate(frames(250.0), c);
    for (size_t k = 0; k < kMaxPaths; ++k) {
        m_aFront[k].Allocate(frames(kMaxFactor * kTankDelays[k][0]), fMaxFs, 4 * k);
        m_aFirst[k].Allocate(frames(kMaxFactor * kTankDelays[k][1]), 4 * k + 1);
        m_aBack[k].Allocate(frames(kMaxFactor * kTankDelays[k][2]), fMaxFs, 4 * k + 2);
        // Longer by the ring time, because the next path reads this line at m_lSecond + m_lRing.
        m_aSecond[k].Allocate(frames(kMaxFactor * kTankDelays[k][3] + double(kRingMs)), 4 * k + 3);
        m_Damping.SetInput(long(k), m_aaPaths[k]);
        m_Damping.SetOutput(long(k), m_aaPaths[k]);
    }
    static constexpr long kTypes[] = { eBQLowShelf2, eBQPeak, eBQPeak, eBQHighShelf2 };
    for (int i = 0; i < kBands; ++i)
        m_Damping.SetType(-1, i, kTypes[i], true);
    SetRate(fMaxFs);
}

// fFs must not exceed the constructor's rate, which sized the lines. Plans hold delays in frames
// of the old rate, so Forget marks the tank as fresh, and the next block plans anew even if the
// settings are the same.
void CReverbTank::SetRate(float fFs)
{
    m_fFs = fFs;
    m_ProcData.SetFs(fFs);
    m_Fade.SetLength(CGlide::Frames(kFadeMs, fFs));
    m_Ring.SetLength(CGlide::Frames(kGlideMs, fFs));
    for (int i = 0; i < kBands; ++i)
        m_Damping.SetGlideTime(-1, i, kGlideMs);
    m_lRing = CGlide::Frames(kRingMs, fFs);
    Forget();
}

void CReverbTank::Forget()
{
    for (CReverbLine<float>& line : m_aInputs)
        line.Begin(m_uNow);
    for (long k = 0; k < kMaxPaths; ++k) {
        m_aFront[k].Begin(m_uNow);
        m_aFirst[k].Begin(m_uNow);
        m_aBack[k].Begin(m_uNow);
        m_aSecond[k].Begin(m_uNow);
    }
    m_Damping.Reset();
    m_Fade.Stop();
    m_bFresh = true;
}

void CReverbTank::TickleMemory() const
{
    for (const CReverbLine<float>& line : m_aInputs)
        line.TickleMemory();
    for (long k = 0; k < kMaxPaths; ++k)
        for (const CReverbLine<float>* p : { &m_aFront[k].Memory(), &m_aFirst[k], &m_aBack[k].Memory(), &m_aSecond[k] })
            p->TickleMemory();
}

// Called when the fade to the last settings is over: until then new ones wait
void CReverbTank::TakeSettings()
{
    if (m_bFrozen != m_bFreeze) {
        m_bFrozen = m_bFreeze;
        for (int i = 0; i < kBands; ++i)
            m_Damping.SetActive(-1, i, !m_bFrozen, true);
    }
    // A fresh tank needs a plan even when frozen; otherwise settings wait for the freeze to end,
    // and equal ones start no fade.
    if (!m_bFresh && (m_bFrozen || m_Settings == m_Playing))
        return;
    m_Playing = m_Settings;
    const TPlan next = Plan();
    m_Old = m_bFresh ? next : m_Now;
    m_Now = next;
    // Paths that join, such as 3 and 4 when three become five, start from here, without what their
    // lines held when they last ran.
    for (long k = m_Old.m_lPaths; k < m_Now.m_lPaths; ++k) {
        m_aFront[k].Begin(m_uNow);
        m_aFirst[k].Begin(m_uNow);
        m_aBack[k].Begin(m_uNow);
        m_aSecond[k].Begin(m_uNow);
    }
    if (m_bFresh)
        m_Ring.JumpTo(m_Now.m_fRing);
    else
        m_Fade.Start();
    m_bFresh = false;
}

// Works from m_Playing, and through PlanDecay also sets the filters. Unused paths get delays too,
// because a path that leaves or joins is read with the delays of both plans during the fade.
CReverbTank::TPlan CReverbTank::Plan()
{
    const TSettings& s = m_Playing;
    TPlan plan;
    plan.m_lPaths = std::clamp(s.m_lPaths, 1L, kMaxPaths);
    plan.m_fFront = s.m_fFront;
    plan.m_fBack = s.m_fBack;
    // The sum of many unlike sounds grows with the root of their number: three paths get 1/3,
    // eight about 0.204.
    plan.m_fOutput = 1.0f / std::sqrt(3.0f * float(plan.m_lPaths));
    const double dFactor = std::clamp(double(s.m_fDelayFactor), 0.01, kMaxFactor), dPerMs = 0.001 * double(m_fFs);
    double dLoopMs = double(kRingMs); // of a path, on average
    for (long k = 0; k < kMaxPaths; ++k) {
        TPath& path = plan.m_aPaths[k];
        path.m_lAttack = long(dPerMs * double(s.m_fOffset + 200.0f * s.m_fAttack * float(k) / 7.0f));
        long* const apDelays[] = { &path.m_lFront, &path.m_lFirst, &path.m_lBack, &path.m_lSecond };
        for (long i = 0; i < 4; ++i) {
            *apDelays[i] = std::max(long(dPerMs * dFactor * kTankDelays[k][i]), 1L);
            dLoopMs += dFactor * kTankDelays[k][i] / double(kMaxPaths);
        }
        for (long i = 0; i < kTaps; ++i) {
            const TTap& tap = kTapPlaces[k & 1][i];
            const long aDelays[] = { path.m_lFirst, path.m_lBack, path.m_lSecond };
            // Table frames scaled to this rate and factor: 2974 at 48 kHz and factor 1 become
            // 4790. They count back from the end of the delay, hence the subtraction below.
            const long lBefore = long(double(m_fFs) / 29800.0 * dFactor * double(tap.m_fFrames));
            path.m_aTaps[i] = std::max(aDelays[tap.m_ePlace] - lBefore, 0L);
            const CReverbLine<float>* const apPlaces[] = { &m_aFirst[k], &m_aBack[k].Memory(), &m_aSecond[k] };
            if (k < plan.m_lPaths)
                plan.m_aaOutputs[tap.m_iSide][plan.m_alOutputs[tap.m_iSide]++] = { apPlaces[tap.m_ePlace],
                                                                                   path.m_aTaps[i],
                                                                                   tap.m_fGain * plan.m_fOutput };
        }
    }
    PlanDecay(plan, float(0.001 * dLoopMs));
    return plan;
}

// Each time round, the ring lowers all bands by fAll, and the filters correct each band against that. So that they
// never make the sound louder, their output is lowered by the sum of all that they raise (fGiven), and the ring gives
// it back.
void CReverbTank::PlanDecay(TPlan& plan, float fLoop)
{
    const TSettings& s = m_Playing;
    // The decay time is the time to fall by 60 dB: a loop of 0.1 s and a decay of 1 s give -6 dB
    // each time round.
    const float fAll = s.m_fDecay > fLoop ? -60.0f * fLoop / s.m_fDecay : -100.0f; // dB
    float aGain[kBands], fRise = fAll;
    for (int i = 0; i < kBands; ++i) {
        // With fAll at -6 dB, a ratio of 0.5 needs -12 dB, so the filter adds -6; a ratio of 2
        // needs -3, so it adds +3.
        aGain[i] = fAll / std::max(s.m_aBands[i].m_fRatio, 0.01f) - fAll;
        fRise += std::max(aGain[i], 0.0f);
    }
    float fGiven = 0.0f;
    for (int i = 0; i < kBands; ++i) {
        // For example, fAll of -6 and two bands at +4.5 give an fRise of 3, so each loses 0.9 and
        // gets 3.6. Bands at exactly 0 are lowered too, to -0.9.
        if (fRise > 0.0f && aGain[i] >= 0.0f) // all together must not make the sound louder
            aGain[i] -= 0.3f * fRise;
        aGain[i] = std::clamp(aGain[i], -30.0f, 30.0f);
        fGiven += std::max(aGain[i], 0.0f);
        m_Damping.SetFrequency(-1, i, s.m_aBands[i].m_fHz, false);
        m_Damping.SetQ(-1, i, s.m_aBands[i].m_fQ, -3.0f, false);
        m_Damping.SetGaindB(-1, i, aGain[i], i < kBands - 1);
    }
    m_Damping.SetGain(-1, kBands - 1, GainFromDb(-fGiven), true);
    const float fRing = GainFromDb(fAll + fGiven);
    // In that example fGiven is 7.2 and the ring would be at +1.2 dB, so it is held at 0.99 to
    // keep it below 1.
    plan.m_fRing = s.m_fDecay <= 0.0f ? 0.0f : fRing < 1.0f ? fRing : 0.99f;
}

// lFrames may be up to kMaxFrames, the size of Run's buffers. The call is split where a fade ends,
// so that settings that waited can start at that frame.
void CReverbTank::Process(const float* const (&apIn)[2], float* const (&apOut)[2], const TSwing& swing, long lFrames)
{
    for (long lDone = 0, n; lDone < lFrames; lDone += n) {
        if (!m_Fade.Moves())
            TakeSettings();
        n = m_Fade.Next(lFrames - lDone);
        // The input is stored before Run writes any output, so the two may share buffers.
        for (long c = 0; c < 2; ++c)
            m_aInputs[c].Write(m_uNow, apIn[c] + lDone, n);
        float* const apSides[2] = { apOut[0] + lDone, apOut[1] + lDone };
        Run(apSides, swing.From(lDone), n);
        m_uNow += size_t(n);
        if (m_Fade.Advance(n))
            m_Old = m_Now;
    }
}

void CReverbTank::Run(float* const (&apOut)[2], const TSwing& swing, long lFrames)
{
    const TPlanShare<float> share = m_Fade.Share<float>();
    const TRamp ring = m_Ring.To(m_bFrozen ? 1.0f : m_Now.m_fRing, lFrames);
    const float fRange = 0.001f * CSwingAllpass::kRangeMs * m_fFs;
    const long lPaths = std::max(m_Old.m_lPaths, m_Now.m_lPaths);
    CSwingAllpass::TAim aFront[kMaxPaths], aBack[kMaxPaths];
    for (long k = 0; k < lPaths; ++k) { // half of them are modulated the other way
        const float fTurn = k & 2 ? -1.0f : 1.0f;
        aFront[k] = CSwingAllpass::Aim(m_Now.m_aPaths[k].m_lFront, swing.Times(fTurn), fRange, lFrames);
        aBack[k] = CSwingAllpass::Aim(m_Now.m_aPaths[k].m_lBack, swing.Times(-fTurn), fRange, lFrames);
    }

    const bool bDamps = !m_Damping.IsIdle();
    const float* apDamped[kMaxPaths]; // input of the paths' second halves
    float aRing[kMaxFrames], aBefore[kMaxFrames], aRead[kMaxFrames];
    ring.Write(aRing, lFrames);
    for (long k = 0; k < kMaxPaths; ++k) {
        float* const p = m_aaPaths[k];
        if (k >= lPaths) {
            // The filter chain has all eight buffers as inputs, so an unused one must hold
            // silence, not old sound.
            if (bDamps)
                std::fill_n(p, lFrames, 0.0f);
            continue;
        }
        const TPath &old = m_Old.m_aPaths[k], &now = m_Now.m_aPaths[k];
        // From the path before, which for the first path is the last one
        const auto before = [&](long lFrom, float* pScratch) {
            return m_aSecond[lFrom].Read(m_uNow, m_Old.m_aPaths[lFrom].m_lSecond + m_lRing,
                                         m_Now.m_aPaths[lFrom].m_lSecond + m_lRing, share, pScratch, lFrames);
        };
        const long lFrom = (k == 0 ? m_Now.m_lPaths : k) - 1, lFromOld = (k == 0 ? m_Old.m_lPaths : k) - 1;
        const float* pBefore = before(lFrom, aBefore);
        // Only path 0 can have another path before it than in the old plan: from five paths to
        // three, path 4 fades into path 2.
        if (lFrom != lFromOld) {
            float aOld[kMaxFrames];
            const float* const pOld = before(lFromOld, aOld);
            for (long i = 0; i < lFrames; ++i)
                aBefore[i] = share.Mix(pOld[i], pBefore[i], i);
            pBefore = aBefore;
        }
        const float* const pIn = m_aInputs[k & 1].Read(m_uNow, old.m_lAttack, now.m_lAttack, share, aRead, lFrames);
        const float fInput = 0.5f + 0.1f * float(k);
        for (long i = 0; i < lFrames; ++i)
            p[i] = aRing[i] * pBefore[i] + fInput * pIn[i];
        if (k >= m_Old.m_lPaths) // the input of a new path fades in: a sudden start would go round as a click
            for (long i = 0; i < lFrames; ++i)
                p[i] *= share.At(i);

        // The allpass writes straight into the first delay. After that p is free, so the read
        // below can use it as scratch.
        m_aFirst[k].Fill(m_uNow, lFrames, [&](float* pOut) {
            m_aFront[k].Process(m_uNow, old.m_lFront, now.m_lFront, m_Old.m_fFront, m_Now.m_fFront, share, aFront[k], p,
                                pOut, lFrames);
        });
        const float* const pFirst = m_aFirst[k].Read(m_uNow, old.m_lFirst, now.m_lFirst, share, p, lFrames);
        if (bDamps && pFirst != p)
            std::copy_n(pFirst, lFrames, p);
        apDamped[k] = bDamps ? p : pFirst;
    }
    if (bDamps) {
        m_ProcData.BeginBlock(lFrames);
        m_Damping.Process();
    }

    // A loop of its own, since the filters need the first halves of all paths. By now every path
    // has also read the one before it, so filling m_aSecond can't disturb that.
    for (long k = 0; k < lPaths; ++k) {
        const TPath &old = m_Old.m_aPaths[k], &now = m_Now.m_aPaths[k];
        m_aSecond[k].Fill(m_uNow, lFrames, [&](float* pOut) {
            m_aBack[k].Process(m_uNow, old.m_lBack, now.m_lBack, -m_Old.m_fBack, -m_Now.m_fBack, share, aBack[k],
                               apDamped[k], pOut, lFrames);
        });
    }
    // Without a fade the lists in m_Now already hold each tap's delay and its gain times
    // m_fOutput; in a fade the output gain is mixed in at the end.
    if (!share.Moves())
        return Gather(apOut, lFrames);
    for (long c = 0; c < 2; ++c)
        std::fill_n(apOut[c], lFrames, 0.0f);
    for (long k = 0; k < lPaths; ++k)
        GatherPath(k, share, apOut, lFrames);
    for (long c = 0; c < 2; ++c)
        for (long i = 0; i < lFrames; ++i)
            apOut[c][i] *= share.Mix(m_Old.m_fOutput, m_Now.m_fOutput, i);
}

void CReverbTank::Gather(float* const (&apOut)[2], long lFrames) const
{
    for (int c = 0; c < 2; ++c) {
        const auto& aOutputs = m_Now.m_aaOutputs[c];
        const auto tap = [&](long t) {
            return TTapSound{ aOutputs[t].m_pLine->Read(m_uNow, aOutputs[t].m_lDelay), aOutputs[t].m_fGain };
        };
        SumTaps(m_Now.m_alOutputs[c], tap, apOut[c], lFrames);
    }
}

// The same while a plan fades into the next
void CReverbTank::GatherPath(long lPath, const TPlanShare<float>& share, float* const (&apOut)[2], long lFrames) const
{
    const CReverbLine<float>* const apPlaces[] = { &m_aFirst[lPath], &m_aBack[lPath].Memory(), &m_aSecond[lPath] };
    const bool bLeaves = lPath >= m_Now.m_lPaths;
    for (long t = 0; t < kTaps; ++t) {
        const TTap& tap = kTapPlaces[lPath & 1][t];
        float aRead[kMaxFrames];
        const float* const p = apPlaces[tap.m_ePlace]->Read(m_uNow, m_Old.m_aPaths[lPath].m_aTaps[t],
                                                            m_Now.m_aPaths[lPath].m_aTaps[t], share, aRead, lFrames);
        float* const pOut = apOut[tap.m_iSide];
        const float fGain = tap.m_fGain;
        // A leaving path fades out at its taps. A joining one needs no fade here, because Run
        // fades its input in.
        if (bLeaves)
            for (long i = 0; i < lFrames; ++i)
                pOut[i] += fGain * (1.0f - share.At(i)) * p[i];
        else
            for (long i = 0; i < lFrames; ++i)
                pOut[i] += fGain * p[i];
    }
}
}
