/*
 * Turns the oscillators of four voices, one per lane, into one sound: it mixes them, drives the
 * mix and feeds it to two filters. Begin finds the levels and the shares of the signal paths for
 * each control block and prepares the first filter's input, Continue prepares the second one's,
 * and Finish adds up what is heard. The owner runs each filter after the call that sets its input.
 * Paths whose shares add up to 0 over the whole call are left out. Oscillator lines are used again
 * for intermediate results, so their old contents can't be relied on after Begin.
 */
#include "instruments/vela2/Vela2Mixer.h"
#include "dsp/oscillators/LaneGroup.h"
#include "platform/LaneLimits.h"

inline namespace vxdsp {

using L = TVela2Lines;
using C = TVela2Common;
using V = CVela2Voice;

static constexpr float kNoDrive = 0.5f; // the gain at which the drive has faded out

CVela2Mixer::CVela2Mixer(CProcData& procData, CVela2Lines& common, CVela2Lines& own)
    : m_ProcData(procData), m_CommonLines(common), m_Lines(own), m_vLevels(size_t(procData.m_lNumControlBlocks + 2)),
      m_vPaths(m_vLevels.size())
{}

CVela2Mixer::TPaths CVela2Mixer::PathsFor(TFloat4 blend, float fParallel, float fBypass)
{
    // In series with a blend of -0.5, half the drive stands before the first filter and half
    // between the two; the first filter feeds the second in full, and each is heard at 0.5. With
    // 0.5, only the second is heard, fed half by the first and half directly. The two inputs of
    // the second filter always add up to 1, and so do the heard shares in series. Side by side,
    // both filters are heard in full at a blend of 0.
    const TFloat4 toFirst = Max4(-blend, TFloat4{}), toSecond = Max4(blend, TFloat4{}); // distance from the middle
    const float fSerial = 1.0f - fParallel, fOn = 1.0f - fBypass;
    TPaths paths;
    paths.m_av[kDriveFirst] = fSerial * toFirst + fParallel;
    paths.m_av[kDriveSecond] = fSerial * (1.0f - toFirst);
    paths.m_av[kFirstToSecond] = fSerial * (1.0f - toSecond);
    paths.m_av[kStraightToSecond] = fSerial * toSecond + fParallel;
    paths.m_av[kDry] = Splat4(fBypass);
    paths.m_av[kFirst] = fOn * fParallel * (1.0f - toSecond);
    paths.m_av[kBeforeSecond] = fOn * fSerial * toFirst;
    paths.m_av[kSecond] = fOn * (1.0f - toFirst);
    return paths;
}

static TFloat4 BlendAt(CVela2Lines& lines, long j)
{
    // Modulation can push the blend beyond its ends; the limit keeps the shares in PathsFor from
    // going below 0 or above 1.
    return Max4(Min4(Load4(lines[L::kBlend] + 4 * j), Splat4(1.0f)), Splat4(-1.0f));
}

void CVela2Mixer::FindPaths(TFloat4 reached, CVela2Common const& common, CVela2Router const& router)
{
    const auto paths = [&](long j, TFloat4 blend) {
        m_vPaths[j] = PathsFor(blend, common.Row(j)[C::kParallel], common.Row(j)[C::kBypass]);
    };
    paths(0, reached);
    // The sum starts with row 0, so that a path which only fades out during this call is still
    // rendered.
    m_Used = m_vPaths[0];
    // One row serves for all blocks if neither the common values nor a route move the paths and
    // the last call ended at this very blend. Otherwise the glide from there would be lost.
    m_bSamePaths = common.Rests() && !router.IsWritten(L::kBlend) && !AnyLane(reached != BlendAt(m_CommonLines, 0));
    for (long j = 1; j <= m_ProcData.m_lNumSubBlocks && !m_bSamePaths; ++j) {
        // Row 0 is the starting point, so that control block j - 1 belongs to row j.
        paths(j, BlendAt(m_CommonLines, j - 1));
        for (int i = 0; i < kNumPaths; ++i)
            m_Used.m_av[i] += m_vPaths[j].m_av[i];
    }
}

void CVela2Mixer::FindLevels(TGroup const& group, CVela2Common const& common, CVela2Router const& router)
{
    const long lBlocks = m_bSteady ? 1 : m_ProcData.m_lNumSubBlocks;
    const bool bScaled = router.IsWritten(L::kLevelScale);
    // Lanes without a voice get the level 0: their mix stays in a line that is mixed again, and must die away
    const TFloat4 used = TInt4{ 0, 1, 2, 3 } < int32_t(group.m_lCount) ? Splat4(1.0f) : TFloat4{};
    float fScaleShare = 0.0f;
    for (long j = 1; j <= lBlocks; ++j) {
        CVela2Common::TRow const& row = common.Row(j);
        const auto line = [this, j](L::EControl e) { return Load4(m_CommonLines[e] + 4 * (j - 1)); };
        TFloat4* const av = m_vLevels[j].m_av;
        for (int i = 0; i < 3; ++i)
            av[V::kLevel1 + i] = row[C::kOscShare + i] * line(L::EControl(L::kLevel1 + i));
        av[V::kLevelScale] = used;
        // With a share of 1 the modulation alone sets the level: a line at 0.25 gives 1, a line at
        // 0 gives silence. With a share of 0 and a line at 0 the level stays at 1.
        if (bScaled) {
            // The share depends on common values alone, so it is looked up again only while those
            // move.
            if (j == 1 || !common.Rests())
                fScaleShare = router.ShareOf(L::kLevelScale, row);
            av[V::kLevelScale] += used * (4.0f * line(L::kLevelScale) - fScaleShare);
        }
        av[V::kSineLevel] = used * line(L::kSineLevel);
    }

    // Row 0 and row 1 are equal here, so nothing glides. The voices keep the levels they stored
    // earlier, which still hold because a steady call repeats those of the last one.
    if (m_bSteady) {
        m_vLevels[0] = m_vLevels[1];
        m_Used = m_vPaths[0] =
            PathsFor(BlendAt(m_CommonLines, 0), common.Row(0)[C::kParallel], common.Row(0)[C::kBypass]);
        m_bSamePaths = true;
        return;
    }
    TFloat8 av[4];
    for (int k = 0; k < 4; ++k)
        av[k] = group.m_apVoices[k]->m_Levels;
    Transpose4(av);
    // After transposing, av[i] holds level i of the four voices in its lower half and level i + 4
    // in its upper half.
    const auto half = [&](int i) {
        const TFloat8 v = av[i & 3];
        return i < 4 ? __builtin_shufflevector(v, v, 0, 1, 2, 3) : __builtin_shufflevector(v, v, 4, 5, 6, 7);
    };
    TLevels& first = m_vLevels[0];
    for (int i = 0; i < 5; ++i)
        first.m_av[i] = half(i);
    TFloat4 reached = half(V::kBlend);
    // A new voice has no earlier levels to glide from. It starts at those of the first block, or
    // its attack would be blurred.
    for (int k = 0; k < 4; ++k)
        if (group.m_apVoices[k]->m_bBegins) {
            for (int i = 0; i < 5; ++i)
                first.m_av[i][k] = m_vLevels[1].m_av[i][k];
            reached[k] = std::clamp(m_CommonLines[L::kBlend][k], -1.0f, 1.0f);
        }
    // Lanes without a voice took over the last voice's levels above and are silenced here. The
    // oscillators need no factor of their own, as MixOscillators multiplies them by kLevelScale.
    first.m_av[V::kLevelScale] *= used;
    first.m_av[V::kSineLevel] *= used;
    FindPaths(reached, common, router);

    // The last row is where the next call's row 0 starts, so the voices have to keep exactly these
    // values.
    const TFloat4 blend = BlendAt(m_CommonLines, lBlocks - 1);
    for (long k = 0; k < group.m_lCount; ++k) { // the other lanes repeat the last voice, but not its levels
        V& voice = *group.m_apVoices[k];
        for (int i = 0; i < 5; ++i)
            voice.m_Levels[i] = m_vLevels[lBlocks].m_av[i][k];
        voice.m_Levels[V::kBlend] = blend[k];
        voice.m_bBegins = false;
    }
}

void CVela2Mixer::MixOscillators()
{
    // The output may be the very line that oscillator 1 is read from. That works because each step
    // loads its frames before it stores them.
    float* const pOut = m_Lines[L::kOsc1];
    const auto input = [&](int i) {
        // An oscillator that doesn't play is read from the silent line, so that the loops need no
        // cases.
        return m_CommonLines[m_Parts.m_abOscs[i] ? L::EAudio(L::kOsc1 + i) : L::kSilence];
    };
    const float *const p1 = input(0), *const p2 = input(1), *const p3 = input(2);
    const auto levels = [this](long j, TFloat4* pv) {
        TLevels const& row = m_vLevels[j];
        for (int i = 0; i < 3; ++i)
            pv[i] = row.m_av[V::kLevelScale] * row.m_av[i];
    };
    // With the ring modulator, the level of oscillator 2 applies to its product with oscillator 1:
    // samples of 0.5 and -0.4 contribute -0.2. Oscillator 2 itself isn't heard then.
    if (m_Parts.m_bRing)
        ForFrames<3>(
            m_ProcData, levels,
            [=]<class TLanes>(long i, TLanes const* pv) {
                const TLanes x = LoadLanes<TLanes>(p1 + i);
                StoreLanes(pOut + i,
                           pv[0] * x + pv[1] * (x * LoadLanes<TLanes>(p2 + i)) + pv[2] * LoadLanes<TLanes>(p3 + i));
            },
            m_bSteady);
    else
        ForFrames<3>(
            m_ProcData, levels,
            [=]<class TLanes>(long i, TLanes const* pv) {
                StoreLanes(pOut + i, pv[0] * LoadLanes<TLanes>(p1 + i) + pv[1] * LoadLanes<TLanes>(p2 + i) +
                                         pv[2] * LoadLanes<TLanes>(p3 + i));
            },
            m_bSteady);
}

// Drives with a cubic curve, which clips softly. Answers the buffer that the sound is in afterwards: pIn or pOut.
float* CVela2Mixer::Drive(CVela2Common const& common, float* pIn, float* pOut, EPath e)
{
    // Nothing is copied in this case, so callers must go on with the returned pointer and not with
    // pOut.
    if (common.Stays(C::kDrive, kNoDrive) || !Uses(e))
        return pIn;
    const auto values = [&](long j, TFloat4* pv) {
        const float fGain = common.Row(j)[C::kDrive];
        pv[0] = Splat4(fGain);
        // The driven share grows from 0 at a gain of 0.5 to 1 at 0.54, so that switching the drive
        // on or off makes no step. At 0.52 it is half.
        pv[1] = std::clamp(25.0f * (fGain - kNoDrive), 0.0f, 1.0f) * Paths(j).m_av[e];
    };
    ForFrames<2>(
        m_ProcData, values,
        [=]<class TLanes>(long i, TLanes const* pv) {
            // The curve takes 0.5 to 0.6875 and arrives at 1 with slope 0, so that it meets the
            // clamped part without a corner.
            const TLanes x = LoadLanes<TLanes>(pIn + i), y = ClampLanes(pv[0] * x, -1.0f, 1.0f);
            StoreLanes(pOut + i, x + pv[1] * (y * (1.5f - 0.5f * y * y) - x));
        },
        m_bSteady);
    return pOut;
}

// Drives the first filter's sound, as far as it is heard behind the drive between the two
void CVela2Mixer::DriveHeard(CVela2Common const& common, float* pFirst)
{
    if (common.Stays(C::kDrive, kNoDrive) || !Uses(kDriveSecond))
        return;
    // The same line is heard by two paths, and only kBeforeSecond lies behind the drive. With
    // shares of 0.3 for it and 0.1 for kFirst, 0.75 of the line is driven. The lower limit of the
    // divisor prevents 0 / 0 where neither is heard.
    const auto values = [&](long j, TFloat4* pv) {
        const float fGain = common.Row(j)[C::kDrive];
        TPaths const& paths = Paths(j);
        pv[0] = Splat4(fGain);
        pv[1] = std::clamp(25.0f * (fGain - kNoDrive), 0.0f, 1.0f) * paths.m_av[kDriveSecond] *
                paths.m_av[kBeforeSecond] / Max4(paths.m_av[kBeforeSecond] + paths.m_av[kFirst], Splat4(1e-9f));
    };
    ForFrames<2>(
        m_ProcData, values,
        [=]<class TLanes>(long i, TLanes const* pv) {
            const TLanes x = LoadLanes<TLanes>(pFirst + i), y = ClampLanes(pv[0] * x, -1.0f, 1.0f);
            StoreLanes(pFirst + i, x + pv[1] * (y * (1.5f - 0.5f * y * y) - x));
        },
        m_bSteady);
}

void CVela2Mixer::Begin(TGroup const& group, CVela2Common const& common, CVela2Router const& router,
                        TParts const& parts, bool bSteady)
{
    // Set first, since FindLevels and the loops after it depend on it.
    m_bSteady = bSteady;
    m_Group = group;
    m_Parts = parts;
    FindLevels(group, common, router);
    MixOscillators();
    // With lines of its own, the mixer takes copies of the modulation, so that the filters needn't
    // read the common lines.
    if (&m_Lines != &m_CommonLines)
        for (L::EControl e : { L::kAmp, L::kAmpMod, L::kPan, L::kCutoff1, L::kCutoff2, L::kReso1, L::kReso2, L::kFM })
            std::copy_n(m_CommonLines[e], 4 * m_ProcData.m_lNumSubBlocks, m_Lines[e]);
    m_bSecond = Uses(kSecond);
    // The first filter is needed if it is heard itself, or if it feeds a second one that is heard.
    m_bFirst = Uses(kFirst) || Uses(kBeforeSecond) || (m_bSecond && Uses(kFirstToSecond));
    // Lines that are free by now take the intermediate results
    m_pStraight = m_pBefore = Drive(common, m_Lines[L::kOsc1], m_Lines[L::kOsc2], kDriveFirst);
    for (V* p : group.m_apVoices)
        p->m_Filter1.SetInput(0, m_pStraight);
}

void CVela2Mixer::Continue(CVela2Common const& common)
{
    float* const pFirst = m_Lines[L::kFiltered1];
    m_pHeardBefore = nullptr;
    if (m_bFirst)
        m_pBefore = m_Lines[L::kFiltered1];
    if (m_bSecond || Uses(kBeforeSecond)) {
        float* const pLine = m_Lines[L::kOsc3];
        // If the first filter feeds nothing to the second, that gets the straight signal. If it is
        // the only source, its output is taken as it is. Only with both is a mix needed, and one
        // share is enough for it because the two add up to 1.
        if (m_bFirst && !Uses(kFirstToSecond)) {
            m_pBefore = m_pStraight;
        } else if (m_bFirst && Uses(kStraightToSecond)) {
            const auto shares = [this](long j, TFloat4* pv) { pv[0] = Paths(j).m_av[kFirstToSecond]; };
            ForFrames<1>(
                m_ProcData, shares,
                [=, pStraight = m_pStraight]<class TLanes>(long i, TLanes const* pv) {
                    const TLanes x = LoadLanes<TLanes>(pStraight + i);
                    StoreLanes(pLine + i, x + pv[0] * (LoadLanes<TLanes>(pFirst + i) - x));
                },
                m_bSteady);
            m_pBefore = pLine;
            if (Uses(kBeforeSecond)) { // of the second filter's input, only the first one's sound is heard, too
                // This has to come after the mix above, since DriveHeard changes the first
                // filter's line in place and the mix needs it undriven. The mix gets its own drive
                // below.
                m_pHeardBefore = pFirst;
                DriveHeard(common, pFirst);
            }
        }
        // Input and output may be the same line here, which Drive allows.
        m_pBefore = Drive(common, m_pBefore, pLine, kDriveSecond);
    }
    for (V* p : m_Group.m_apVoices) {
        p->m_Filter2.SetInput(0, m_pBefore);
        p->m_Filter2.SetModulation(3, m_Parts.m_bFM ? m_Lines[L::kFM] : nullptr);
    }
}

float* CVela2Mixer::Finish()
{
    // The sounds that are heard, and where they are
    float* const pDry = m_Lines[L::kOsc1];
    const std::pair<EPath, float*> aHeard[] = { { kDry, pDry },
                                                { kFirst, m_Lines[L::kFiltered1] },
                                                { kBeforeSecond, m_pHeardBefore ? m_pHeardBefore : m_pBefore },
                                                { kSecond, m_Lines[L::kFiltered2] } };
    float* pOut = pDry;
    int iHeard = 0;
    // A sound that is heard alone has a share of 1, as follows from PathsFor. Its line can be
    // returned without scaling or copying.
    for (auto [e, p] : aHeard)
        if (Uses(e)) {
            pOut = p;
            ++iHeard;
        }
    if (iHeard > 1) {
        pOut = pDry; // the dry sound is already there, and the first to be added
        bool bBegun = false;
        for (auto [e, p] : aHeard) {
            if (!Uses(e))
                continue;
            const auto shares = [this, e](long j, TFloat4* pv) { pv[0] = Paths(j).m_av[e]; };
            ForFrames<1>(
                m_ProcData, shares,
                [=, pIn = p]<class TLanes>(long i, TLanes const* pv) {
                    const TLanes x = pv[0] * LoadLanes<TLanes>(pIn + i);
                    // The first sound replaces what the line held, and the others are added to it.
                    StoreLanes(pOut + i, bBegun ? LoadLanes<TLanes>(pOut + i) + x : x);
                },
                m_bSteady);
            bBegun = true;
        }
    }
    // The sine joins last, behind drive and filters, and kLevelScale doesn't act on it. It is
    // added to whichever line holds the result.
    if (m_Parts.m_bSine) {
        const float* const pSine = m_Lines[L::kSine];
        const auto levels = [this](long j, TFloat4* pv) { pv[0] = m_vLevels[j].m_av[V::kSineLevel]; };
        ForFrames<1>(
            m_ProcData, levels,
            [=]<class TLanes>(long i, TLanes const* pv) {
                StoreLanes(pOut + i, LoadLanes<TLanes>(pOut + i) + pv[0] * LoadLanes<TLanes>(pSine + i));
            },
            m_bSteady);
    }
    return pOut;
}
}
