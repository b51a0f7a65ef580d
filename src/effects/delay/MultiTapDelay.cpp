/*
 * A delay with many taps that read from shared delay lines, one line for each input channel. Each
 * tap has its own time, filters, pitch shift and place, and a mixer adds the taps to the dry
 * signal. One tap at a time may be chosen to feed the lines, so taps that feed run first, in short
 * pieces, and fill the lines for the block. The other taps then read the whole block at once.
 * Setters store values and raise m_bChoose, upon which the next block decides anew which taps have
 * to run.
 */
#include "effects/delay/MultiTapDelay.h"
#include "dsp/Units.h"
#include <algorithm>
#include <cmath>
#include <utility>

inline namespace vxdsp {

// kLongest is in seconds. The delay lines are made for it, and SetDelay holds the delays to it.
static constexpr float kLongest = 10.0f, kFadeMs = 20.0f;
static constexpr float kSilent = -62.5f; // dB; parameters call lower levels off

CMultiTapDelay::TFiltered::TFiltered(float fFs, long lChannels, CProcData& procData)
    : m_aFilters{ CBiquadChain(int(lChannels), 4, procData, true, false),
                  CBiquadChain(int(lChannels), 2, procData, true, false) },
      m_Pitch(fFs, lChannels, 10.0f)
{
    const long lFade = CGlide::Frames(kFadeMs, fFs);
    for (CBiquadChain& filter : m_aFilters)
        for (int iBand = 0; iBand < filter.NumBands(); ++iBand)
            filter.SetGlideTime(-1, iBand, kFadeMs);
    m_Shifted.SetLength(lFade);
    // Half the fade, because a change of the filters' arrangement closes and opens again, which
    // together takes the full 20 ms.
    m_Open.SetLength(lFade / 2);
    m_Open.Set(1.0f);
    for (auto& aBack : m_aaBack)
        for (CGlide& glide : aBack)
            glide.SetLength(lFade);
}

// Mixer inputs are numbered tap by tap, channel c of tap t being t * lInputs + c, and the dry
// channels come after the last tap. With more than two inputs the angles are required, and there
// must be at least as many outputs as inputs, because m_vAngles has one angle for each output and
// is read by input channel.
CMultiTapDelay::CMultiTapDelay(float fFs, long lInputs, long lOutputs, const float* pfAngles)
    : CBasicFX(fFs, lInputs, lOutputs, nullptr, kPiece), m_vMirror(size_t(lInputs)),
      m_vLines(size_t(lInputs), CDelayLine(long(kLongest * fFs) + kPiece, 0)),
      m_Buffers(size_t(kTaps * lInputs * kPiece)), m_Scratch(size_t(lInputs * kPiece)), m_TapData(kPiece, fFs, kPiece),
      m_MixData(kPiece, fFs, 0.0032f), m_Mixer(m_MixData, (kTaps + 1) * lInputs, lOutputs, pfAngles),
      m_vpWired(size_t(lInputs + lOutputs))
{
    if (pfAngles)
        m_vAngles.assign(pfAngles, pfAngles + lOutputs);
    const bool bSurround = lInputs > 2;
    if (bSurround)
        m_pDirection = std::make_unique<CSurroundGain>(pfAngles, nullptr, lInputs, true, true);
    // Finds the channel on the other side for flipped feedback. In stereo 0 and 1 change places,
    // and mono stays 0. In surround it's the speaker within one degree of the mirrored angle, so
    // 30 finds -30. The LFE and speakers without a counterpart keep themselves.
    for (long c = 0; c < lInputs; ++c) {
        long& lMirror = m_vMirror[c] = bSurround ? c : lInputs - 1 - c;
        for (long k = 0; bSurround && k < lInputs; ++k)
            if (std::abs(CSurroundGain::ViewAngle(pfAngles[k], -pfAngles[c])) < 1.0f && !IsLfe(c) && !IsLfe(k))
                lMirror = k;
    }
    // Makes pan values parts of a half circle, which is why angles are divided by 180 elsewhere.
    m_Mixer.SetPanAngle(180.0f);
    if (lOutputs > 2)
        m_Mixer.SetLfeLevel(0.0f);
    for (long i = 0; i < (kTaps + 1) * lInputs; ++i) {
        const long c = i % lInputs;
        const bool bDry = i >= kTaps * lInputs;
        // The dry channels are heard from the start, the taps only once SetTap switches them on.
        m_Mixer.SetInputActivity(i, bDry);
        if (!bDry)
            m_Mixer.SetInput(i, m_Buffers.data() + i * kPiece);
        if (bSurround)
            PlaceAtSpeaker(i, c, false);
        else if (bDry && lInputs == 2)
            m_Mixer.SetPan(i, (c == 0 ? -1.0f : 1.0f) * (lOutputs > 2 ? 0.25f : 1.0f));
        if (bDry && !bSurround && lOutputs > 2)
            m_Mixer.SetDiversity(i, 0.3f);
    }
    // Room for the largest number of running taps, so that ChooseTaps doesn't allocate while audio
    // runs.
    m_vRunning.reserve(kTaps);
    for (long t = 0; t < kTaps; ++t)
        m_vTaps.push_back(std::make_unique<TFiltered>(fFs, lInputs, m_TapData));
    // Levels first, because a tap's place and feedback are calculated from them.
    SetLevels({});
    for (long t = 0; t < kTaps; ++t)
        SetTap(t, {});
}

// The LFE has no direction and is routed instead of panned. Flipping turns the sign, so a channel
// at 110 degrees moves from 0.61 to -0.61.
void CMultiTapDelay::PlaceAtSpeaker(long lInput, long lChannel, bool bFlip)
{
    if (IsLfe(lChannel))
        m_Mixer.SetRouteToLfeOnly(lInput, true);
    else
        m_Mixer.SetPan(lInput, (bFlip ? -1.0f : 1.0f) * m_vAngles[lChannel] / 180.0f);
}

void CMultiTapDelay::SetTap(long lTap, const TTap& set)
{
    TFiltered& tap = *m_vTaps[lTap];
    // Stored before the calls below, as they read the tap's settings and not the argument.
    tap.m_Set = set;
    SetDelay(lTap);
    SetFilters(tap);
    SetPlace(lTap);
    SetFeedback(lTap);
    for (long c = 0; c < m_lNumInputs; ++c)
        m_Mixer.SetInputActivity(lTap * m_lNumInputs + c, set.m_bOn && set.m_fLevel >= kSilent);
    m_bChoose = true;
}

void CMultiTapDelay::SwitchOff(long lTap)
{
    TTap set = m_vTaps[lTap]->m_Set;
    set.m_bOn = false;
    SetTap(lTap, set);
}

// Needs no new choice of taps: RunTap compares the delay by itself and fades to it.
void CMultiTapDelay::SetTime(long lTap, float fMs)
{
    m_vTaps[lTap]->m_Set.m_fTime = fMs;
    SetDelay(lTap);
}

void CMultiTapDelay::SetLevels(const TLevels& levels)
{
    // The old levels are needed to find the tap that fed back until now. It has to fade out its
    // feedback and gets the other lower limit for its delay.
    const TLevels old = m_Levels;
    m_Levels = levels;
    for (long c = 0; c < m_lNumInputs; ++c)
        m_Mixer.SetLeveldB(kTaps * m_lNumInputs + c, levels.m_fDry, false);
    m_Mixer.SetLevelMode(levels.m_bLegacyLevels ? CSurroundGain::kFree : CSurroundGain::kConstantPower);
    if (m_lNumOutputs > 2)
        m_Mixer.SetCompensated(!levels.m_bLegacyLevels);
    m_bChoose = true;
    for (long t = 0; t < long(m_vTaps.size()); ++t) {
        if (old.m_fWet != levels.m_fWet)
            SetPlace(t);
        if (t == old.m_lFeedbackTap || t == levels.m_lFeedbackTap) {
            SetDelay(t);
            SetFeedback(t);
        }
    }
}

// Doesn't ask whether the tap is on. A chosen tap that is off isn't heard but still feeds the
// lines.
bool CMultiTapDelay::FeedsBack(long lTap) const
{
    return lTap == m_Levels.m_lFeedbackTap && m_Levels.m_fFeedback >= kSilent;
}

// The delay is shortened by the latency of the pitch shifter
void CMultiTapDelay::SetDelay(long lTap)
{
    TFiltered& tap = *m_vTaps[lTap];
    float fFrames = 0.001f * tap.m_Set.m_fTime * m_fFs;
    if (tap.m_Set.m_bPitch) {
        // The grain is two thirds of the time within 4.5 and 10: a tap at 12 ms gets about 8, one
        // at 500 ms gets 10. The latency depends on these settings, so they're made before it is
        // taken off.
        const CPitchShift::TSettings pitch = { .m_fSemitones = tap.m_Set.m_fSemitones,
                                               .m_fGrain = std::clamp(0.666f * tap.m_Set.m_fTime, 4.5f, 10.0f) };
        tap.m_Pitch.Set(pitch);
        fFrames -= float(CPitchShift::Latency(pitch, m_fFs));
    }
    // 500 ms at 48 kHz are 24000 frames. With a short time the latency can exceed the delay, and
    // the lower limit then catches the negative result. For taps that feed back that limit also
    // bounds how short the pieces in RunLoop become.
    tap.m_lDelay = std::clamp(long(fFrames + 0.5f), FeedsBack(lTap) ? kShortestLoop : kNearest, long(kLongest * m_fFs));
}

// One behind the other, both filters share a chain. Side by side, as a band stop, the low pass has a chain of its own.
void CMultiTapDelay::SetFilters(TFiltered& tap)
{
    const TTap& set = tap.m_Set;
    // A high pass at 2000 Hz over a low pass at 500 Hz makes a band stop. This is only the wanted
    // arrangement, while m_bParallel is the one in use. Filter changes over when the tap is
    // silent.
    tap.m_bBandStop = set.m_bFilter && set.m_fHighPass > set.m_fLowPass;
    // Resonance 0 gives a Q of 0.707 and a peak of 0 dB, as the formula falls just below 0 there.
    // Resonance 100 gives a Q of about 9.6 and a peak of about 21 dB.
    const float fQ = 1.0f / (1.4142f - 0.0131f * set.m_fResonance);
    const float fPeak = std::max(4.8f * std::log2(fQ - 0.28f) + 5.8f, 0.0f); // dB
    const auto design = [&](CBiquadChain& chain, int iFirst, EBranch eBranch, bool bOn) {
        const float fHz = eBranch == kHigh ? set.m_fHighPass : set.m_fLowPass;
        const long lType =
            eBranch == kHigh ? (set.m_bSteep ? eBQHighPass : eBQHighPass1) : (set.m_bSteep ? eBQLowPass : eBQLowPass1);
        for (int i : { 0, 1 }) { // the pass, and a peak for passes of first order, which have no resonance
            chain.SetType(-1, iFirst + i, i == 0 ? lType : long(eBQPeak), false);
            chain.SetFrequency(-1, iFirst + i, fHz, false);
            chain.SetGaindB(-1, iFirst + i, fPeak, false);
            chain.SetQ(-1, iFirst + i, fQ, -3.0f, true);
            chain.SetActive(-1, iFirst + i, bOn && (i == 0 || !set.m_bSteep), true);
        }
    };
    // In series, a high pass below 19.9 Hz or a low pass above 20100 Hz is left out. Side by side
    // both stay on, because a branch without its filter would let the whole signal through and
    // fill the stop band.
    design(tap.m_aFilters[kHigh], 0, kHigh, set.m_bFilter && (tap.m_bParallel || set.m_fHighPass >= 19.9f));
    design(tap.m_aFilters[kHigh], 2, kLow, set.m_bFilter && !tap.m_bParallel && set.m_fLowPass <= 20100.0f);
    design(tap.m_aFilters[kLow], 0, kLow, true);
}

// Sets level and place in the output
void CMultiTapDelay::SetPlace(long lTap)
{
    const TTap& set = m_vTaps[lTap]->m_Set;
    // Levels in dB add up: a tap at -6 dB with the wet level at -6 dB comes to -12 dB, about 0.25.
    const float fLevel = GainFromDb(set.m_fLevel + m_Levels.m_fWet);
    const long lFirst = lTap * m_lNumInputs;
    if (m_lNumInputs > 2) {
        float aGains[8];
        // m_pDirection is shared by the taps, so its position is set anew before each calculation.
        // Each channel keeps its own speaker, and the direction only weights them.
        m_pDirection->SetAzimuth(set.m_fDirection);
        m_pDirection->SetRadius(0.01f * set.m_fRadius);
        m_pDirection->CalcSurroundGain(fLevel, aGains);
        for (long c = 0; c < m_lNumInputs; ++c) {
            m_Mixer.SetLevel(lFirst + c, aGains[c]);
            PlaceAtSpeaker(lFirst + c, c, set.m_bFlip);
        }
        return;
    }
    for (long c = 0; c < m_lNumInputs; ++c) {
        m_Mixer.SetLevel(lFirst + c, fLevel);
        m_Mixer.SetPan(lFirst + c, Pan(set, c));
        m_Mixer.SetDiversity(lFirst + c, 1.0f - 0.01f * set.m_fRadius);
    }
}

// The place of one of up to two inputs: -1 to 1, in surround as parts of a half circle
float CMultiTapDelay::Pan(const TTap& set, long lChannel) const
{
    // In stereo, pan 20 with spread 50 puts the left input at -0.3 and the right at 0.7. In
    // surround, direction 90 with angle 60 puts them at 60 and 120 degrees, which is 0.33 and
    // 0.67. A single input has no side and sits in the middle.
    const float fSide = m_lNumInputs == 1 ? 0.0f : lChannel == 0 ? -1.0f : 1.0f, fSign = set.m_bFlip ? -1.0f : 1.0f;
    return fSign * (m_lNumOutputs > 2 ? (set.m_fDirection + 0.5f * fSide * set.m_fAngle) / 180.0f
                                      : 0.01f * (set.m_fPan + fSide * set.m_fSpread));
}

// Sets two gains for each channel, one into its own line and one into the line of the mirrored
// channel. A tap that doesn't feed back gets 0 for both and glides there.
void CMultiTapDelay::SetFeedback(long lTap)
{
    TFiltered& tap = *m_vTaps[lTap];
    const TTap& set = tap.m_Set;
    const float fLevel = FeedsBack(lTap) ? GainFromDb(m_Levels.m_fFeedback) : 0.0f;
    float aGains[8];
    if (m_pDirection) {
        m_pDirection->SetAzimuth(set.m_fDirection);
        m_pDirection->SetRadius(0.01f * set.m_fRadius);
        m_pDirection->CalcSurroundGain(1.0f, aGains);
    }
    for (long c = 0; c < m_lNumInputs; ++c) {
        float fOwn = 1.0f, fMirror = 0.0f;
        if (m_lNumInputs > 2) {
            (set.m_bFlip ? fMirror : fOwn) = aGains[c];
            (set.m_bFlip ? fOwn : fMirror) = 0.0f;
        } else if (m_lNumInputs == 2) {
            float fPan = Pan(set, c);
            // 135 degrees is 0.75, counts as 0.25 in front and becomes 0.5 at radius 100. Directly
            // at the side, 0.5 becomes a full 1.
            if (m_lNumOutputs > 2) // places behind count as in front, and radius 0 as the middle
                fPan = 0.02f * set.m_fRadius * (fPan > 0.5f ? 1.0f - fPan : fPan < -0.5f ? -1.0f - fPan : fPan);
            // fOther is the share towards the opposite channel. At 0 the signal stays in its own
            // line, at 1 it goes entirely to the other, and in the middle both get 0.75.
            const float fRight = 0.5f + 0.5f * std::clamp(fPan, -1.0f, 1.0f), fOther = c == 0 ? fRight : 1.0f - fRight;
            fOwn = 1.0f - fOther * fOther; // as the mixer pans
            fMirror = 1.0f - (1.0f - fOther) * (1.0f - fOther);
        }
        tap.m_aaBack[c][0].Set(fLevel * fOwn);
        tap.m_aaBack[c][1].Set(fLevel * fMirror);
    }
}

// The taps' filters and pitch shifters aren't touched here. m_bFresh makes ChooseTaps start each
// running tap anew.
void CMultiTapDelay::Reset()
{
    for (CDelayLine& line : m_vLines)
        line.Clear();
    m_Mixer.Reset();
    m_bFresh = m_bChoose = true;
}

long CMultiTapDelay::OnProcess(TProcessInfo* pInfo)
{
    const long lFrames = pInfo->m_lFrames;
    // Lowered before the call, because ChooseTaps raises it again while something still fades.
    if (std::exchange(m_bChoose, false))
        ChooseTaps();
    // Has to come before the other taps: it writes the whole block to the lines, from which they
    // read.
    RunLoop(*pInfo);
    for (long t : m_vRunning)
        if (!m_vTaps[t]->m_bFeeds)
            RunTap(t, 0, lFrames);
    // Moves on only after the last tap has read, as reading and writing positions count from the
    // start of the block.
    m_lWrite += lFrames;

    // Connects a buffer to the mixer only when its address has changed since the last block.
    const auto wire = [this](size_t i, float* p, auto&& connect) {
        if (m_vpWired[i] != p)
            connect(m_vpWired[i] = p);
    };
    for (long c = 0; c < m_lNumInputs; ++c)
        wire(size_t(c), pInfo->m_ppInputs[c], [&](float* p) { m_Mixer.SetInput(kTaps * m_lNumInputs + c, p); });
    for (long c = 0; c < m_lNumOutputs; ++c)
        wire(size_t(m_lNumInputs + c), pInfo->m_ppOutputs[c], [&](float* p) { m_Mixer.SetOutput(c, p); });
    m_MixData.BeginBlock(lFrames, m_lPosition);
    m_Mixer.Process();
    return lFrames;
}

void CMultiTapDelay::ChooseTaps()
{
    m_vRunning.clear();
    for (long t = 0; t < kTaps; ++t) {
        TFiltered& tap = *m_vTaps[t];
        if (m_bFresh)
            for (auto& aBack : tap.m_aaBack)
                for (CGlide& glide : aBack)
                    glide.Jump();
        const long lInput = t * m_lNumInputs;
        // A tap's channels are switched together, so the first one speaks for them all.
        const bool bFeeds = FeedsBack(t), bFades = m_Mixer.IsInputFadingOut(lInput);
        // A tap that no longer feeds stays in the loop until its feedback has glided to 0. Leaving
        // at once would cut the feedback off.
        tap.m_bFeeds = bFeeds || (tap.m_bFeeds && tap.GivesBack());
        const bool bRuns = tap.m_bFeeds || m_Mixer.IsInputActive(lInput) || bFades;
        // Only a tap that stood still is started, otherwise its filters would lose their state in
        // the middle of the sound.
        if (bRuns && (!tap.m_bRuns || m_bFresh))
            tap.Start();
        tap.m_bRuns = bRuns;
        if (bRuns)
            m_vRunning.push_back(t);
        m_bChoose = m_bChoose || bFades || tap.m_bFeeds != bFeeds; // fades end without a new setting
    }
    m_bFresh = false;
}

// Looks at where the glides are now, not where they're heading. Each pair arrives in the lambda as
// a pointer to its first glide.
bool CMultiTapDelay::TFiltered::GivesBack() const
{
    return std::any_of(std::begin(m_aaBack), std::end(m_aaBack),
                       [](const CGlide* p) { return p[0].Value() != 0.0f || p[1].Value() != 0.0f; });
}

// Clears what is left from the last time the tap ran. Nothing of it is heard yet, so pitch,
// opening and filter arrangement take their new state at once, without a fade.
void CMultiTapDelay::TFiltered::Start()
{
    m_Fade.Reset(m_lDelay);
    for (CBiquadChain& filter : m_aFilters)
        filter.Reset();
    m_Pitch.Reset();
    m_Shifted.Set(m_Set.m_bPitch);
    m_Shifted.Jump();
    m_Open.Set(1.0f);
    m_Open.Jump();
    if (m_bParallel != m_bBandStop) {
        m_bParallel = m_bBandStop;
        SetFilters(*this);
    }
}

// Fills the delay lines. Taps that are fed back run here, in pieces no longer than their delay; all other taps then
// find the whole block.
void CMultiTapDelay::RunLoop(const TProcessInfo& info)
{
    alignas(64) float aaFed[8][kPiece];
    for (long lFrom = 0, n; lFrom < info.m_lFrames; lFrom += n) {
        // A tap may only read what is already on the lines, so a piece is no longer than the
        // shortest delay in the loop, including those of a running fade. With a delay of 30
        // frames, a block of 50 would run as 30 and 20.
        n = info.m_lFrames - lFrom;
        for (long t : m_vRunning)
            if (const TFiltered& tap = *m_vTaps[t]; tap.m_bFeeds)
                n = std::min({ n, tap.m_lDelay, tap.m_Fade.ShorterDelay() });
        for (long c = 0; c < m_lNumInputs; ++c)
            std::copy_n(info.m_ppInputs[c] + lFrom, n, aaFed[c]);
        for (long t : m_vRunning) {
            TFiltered& tap = *m_vTaps[t];
            if (!tap.m_bFeeds)
                continue;
            // Reads from the lines before this piece is written to them, then its output joins the
            // input for the piece.
            RunTap(t, lFrom, n);
            for (long c = 0; c < m_lNumInputs; ++c) {
                tap.m_aaBack[c][0].Next(n).Add(Buffer(t, c) + lFrom, aaFed[c], n);
                tap.m_aaBack[c][1].Next(n).Add(Buffer(t, c) + lFrom, aaFed[m_vMirror[c]], n);
            }
        }
        // Feedback can build up from round to round, so the samples are bounded before they're
        // written and come back.
        for (long c = 0; c < m_lNumInputs; ++c) {
            for (long i = 0; i < n; ++i)
                aaFed[c][i] = BoundedSample(aaFed[c][i]);
            m_vLines[c].WriteAtPosition(m_lWrite + lFrom, aaFed[c], n);
        }
    }
}

void CMultiTapDelay::RunTap(long lTap, long lFrom, long lFrames)
{
    TFiltered& tap = *m_vTaps[lTap];
    float* apBuffers[8];
    alignas(64) float aOther[kPiece];
    // Picks up a changed delay. Until the fade is over, both the old and the new place are read
    // and mixed, because moving the reading place at once would click.
    tap.m_Fade.Begin(tap.m_lDelay, CGlide::Frames(kFadeMs, m_fFs));
    for (long c = 0; c < m_lNumInputs; ++c) {
        CDelayLine& line = m_vLines[c];
        float* const p = apBuffers[c] = Buffer(lTap, c) + lFrom;
        line.ReadAtPosition(m_lWrite + lFrom - tap.m_Fade.Delay(), p, lFrames);
        if (tap.m_Fade.Fades()) {
            line.ReadAtPosition(m_lWrite + lFrom - tap.m_Fade.OldDelay(), aOther, lFrames);
            tap.m_Fade.Mix(aOther, p, p, lFrames);
        }
    }
    // Advances the fade once for the piece, after the channels, so that they share the same
    // course.
    tap.m_Fade.End(lFrames);
    Filter(tap, apBuffers, lFrames);
    Shift(tap, apBuffers, lFrames);
}

void CMultiTapDelay::Filter(TFiltered& tap, float* const* ppInOut, long lFrames)
{
    // Series and band stop can't be exchanged while the tap sounds. It's closed first, which may
    // take several blocks, and the filters change over when it has reached 0. Then it opens again.
    if (tap.m_bParallel != tap.m_bBandStop) {
        tap.m_Open.Set(0.0f);
        if (tap.m_Open.Value() == 0.0f) {
            tap.m_bParallel = tap.m_bBandStop;
            SetFilters(tap);
            tap.m_Open.Set(1.0f);
        }
    }
    m_TapData.BeginBlock(lFrames);
    // The low pass goes first: it reads the signal and writes to the scratch buffer, whereas the
    // high pass then overwrites the signal in place.
    for (int i : { kLow, kHigh }) {
        if (i == kLow && !tap.m_bParallel)
            continue;
        for (long c = 0; c < m_lNumInputs; ++c) {
            tap.m_aFilters[i].SetInput(c, ppInOut[c]);
            tap.m_aFilters[i].SetOutput(c, i == kLow ? m_Scratch.data() + c * kPiece : ppInOut[c]);
        }
        tap.m_aFilters[i].Process();
    }
    const TRamp open = tap.m_Open.Next(lFrames);
    for (long c = 0; c < m_lNumInputs; ++c) {
        if (tap.m_bParallel)
            Vec::Add(ppInOut[c], m_Scratch.data() + c * kPiece, ppInOut[c], Vec::TLen(lFrames));
        open.Scale(ppInOut[c], ppInOut[c], lFrames);
    }
}

void CMultiTapDelay::Shift(TFiltered& tap, float* const* ppInOut, long lFrames)
{
    // The shifter stood still while it was faded out, so old sound is cleared before it's faded
    // in.
    if (tap.m_Set.m_bPitch && tap.m_Shifted.Value() == 0.0f)
        tap.m_Pitch.Reset();
    tap.m_Shifted.Set(float(tap.m_Set.m_bPitch));
    const TRamp shifted = tap.m_Shifted.Next(lFrames);
    // Skips the shifter when it isn't heard during this piece.
    if (shifted.Is(0.0f))
        return;
    float* apShifted[8];
    // The scratch buffer is free again, because Filter has already added the low pass branch to
    // the signal.
    for (long c = 0; c < m_lNumInputs; ++c)
        apShifted[c] = m_Scratch.data() + c * kPiece;
    TProcessInfo info(0, lFrames, const_cast<float**>(ppInOut), apShifted);
    tap.m_Pitch.OnProcess(&info);
    for (long c = 0; c < m_lNumInputs; ++c)
        shifted.Mix(ppInOut[c], apShifted[c], ppInOut[c], lFrames);
}
}
