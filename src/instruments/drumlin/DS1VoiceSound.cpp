// How a drum sounds
#include "dsp/Units.h"
#include "framework/ControlSteps.h"
#include "framework/ProcessInfo.h"
#include "instruments/drumlin/DS1Voice.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <bit>
#include <cmath>
#include <utility>

// Turns a group of drum voices into sound, one block at a time. FramesFor tells how many frames a
// voice needs, Render takes the group through controls, sources, filter path, filters and direct
// path, and TakeSound adds level and pan and hands over the block. Sound is made in whole control
// blocks where possible, and what is too much waits in the voice for the next call. Changed values
// glide from block to block, while m_bJump makes them start at their targets until RenderOutput
// clears it. A voice in which nothing glides keeps its routes and levels from the block before.
inline namespace vxdsp {

// The same as the pan in RenderOutput gives for 0: q is 0.5, and 1 - 0.25 = 0.75 on either side.
// Mix applies it to sources with one channel; those with two go in at 1.
static constexpr float kCentre = 0.75f;         // gain on each side for a source in the middle
static constexpr long kHighPass = 2;            // a filter mode
// Lower bits are numbered like the entries of the source menu, up to 7, so the two kinds can't
// meet in one word.
static constexpr unsigned kFirstVia = 1u << 16; // the first controller's bit among the sources
// Strings of more elements are softer: gains that make up for it, from one element on
static constexpr float kModelLevel[30] = { 0.2f, 0.26f, 0.5f, 0.7f, 0.63f, 0.75f, 0.85f, 0.85f, 1.1f, 1.2f,
                                           1.3f, 1.3f,  1.3f, 1.4f, 1.4f,  1.4f,  1.6f,  1.6f,  1.7f, 1.8f,
                                           1.8f, 1.8f,  1.9f, 2.0f, 2.1f,  2.2f,  2.2f,  2.3f,  2.4f, 2.5f };

// The ring modulation doesn't count, as it is the product of both oscillators and silent without
// them.
bool CDS1Voice::AnySourceActive() const { return m_aOn[kOsc1] || m_aOn[kOsc2] || m_aOn[kNoise]; }

// Spares the work for a route whose target makes no sound. The source levels, pitches and shapes
// depend on their source, cutoff and resonance on a filter that is on and gets something, and the
// pan on its mode. What is left, such as the amp, is always heard.
bool CDS1Voice::IsHeard(ERoute e) const
{
    switch (e) {
    case kOsc1Level:
    case kOsc1Pitch:
    case kOsc1Shape: return IsRendered(kOsc1);
    case kOsc2Level:
    case kOsc2Pitch:
    case kOsc2Saturation: return IsRendered(kOsc2);
    case kNoiseLevel:
    case kDirt:
    case kNoiseCutoff: return IsRendered(kNoise);
    case kRingLevel: return IsRendered(kRing);
    case kCutoff:
    case kResonance: return m_Path.m_bFilter && UsesFilterPath();
    case kPan: return m_lPanMode == kPanModulated;
    default: return true;
    }
}

bool CDS1Voice::UsesFilterPath() const
{
    // The second condition keeps the path open for a source that is still sent here although its
    // switches say otherwise, since its share glides out.
    for (long s = 0; s < kNumSources; ++s)
        if ((m_aOn[s] && m_aFiltered[s]) || IsSent(kFilterPath, s))
            return true;
    return false;
}

long CDS1Voice::FramesFor(long lFrames) const
{
    // Frames left from the last call are used first. With 100 wanted, 10 left and control blocks
    // of 16, 90 are missing and 96 are made, so 6 stay for the next call. A side chain gets
    // exactly what is missing, since its input doesn't reach beyond this block. A voice whose
    // fourth envelope has ended needs nothing unless it is a preview.
    const long lMissing = lFrames - m_lLeft, lBlock = m_ProcData.m_lControlBlockSize;
    if (lMissing < 1 || !(m_bPreview || m_aEnv[3].GetSignal()))
        return 0;
    return IsRendered(kOsc1) && m_lOsc1Type == kSideChain ? lMissing : (lMissing + lBlock - 1) / lBlock * lBlock;
}

void CDS1Voice::TakeController(long lIndex)
{
    const long lSteps = m_ProcData.m_lNumSubBlocks, lBlock = m_ProcData.m_lControlBlockSize;
    float* const pLine = Line(kControllerLine + lIndex);
    if (!m_pControllers)
        return Vec::Clear(pLine, Vec::TLen(lSteps));
    // The voice's first new frame lies m_lLeft behind the start of the block, so the index into
    // the controller's values counts from there. Behind the last value that one is held.
    TControllers const& from = *m_pControllers;
    const TControlSteps steps(m_ProcData);
    float fAhead = m_afAhead[lIndex];
    for (long j = 0; j < lSteps; ++j) {
        const long i = (m_lLeft + (j + 1) * lBlock - from.m_lNext) / lBlock;
        const float fValue = from.m_apValues[lIndex][std::min(i, from.m_lLast)];
        // A hit starts at the controller's target even if the controller itself is still gliding
        // there. fAhead is that distance; it shrinks with each step while the controller catches
        // up, so both meet without a jump.
        if (m_lPlayed == 0 && j == 0)
            fAhead = from.m_afTargets[lIndex] - fValue;
        else if (i <= from.m_lLast) // else the value stays
            fAhead *= 1.0f - WeightOfShare(from.m_fWeight, steps.Share(j));
        pLine[j] = fValue + fAhead;
    }
    m_afAhead[lIndex] = std::abs(fAhead) > 1e-6f ? fAhead : 0.0f;
}

// Renders a route. Amounts that have changed glide to their new values in steps of a control block.
void CDS1Voice::RenderRoute(TRoute& route, float* pLine)
{
    // A change that has arrived needs no glide, and the router does the work alone. Before that
    // the amounts are mixed here from the old and the new ones.
    if (route.m_Change.Value() == 1.0f)
        return route.m_Router.Process();
    float const *const pSource = route.m_Router.GetInput(0), *const pVia = route.m_Router.GetModulation(0);
    const long lFrames = m_ProcData.m_lFrames;
    const TRamp change = route.m_Change.To(1.0f, lFrames);
    for (long j = 0; j < m_ProcData.m_lNumSubBlocks; ++j) {
        const float f = change.At(std::min((j + 1) * m_ProcData.m_lControlBlockSize, lFrames) - 1);
        const auto amount = [&](int i) {
            return route.m_afBefore[i] + f * (route.m_afAmount[i] - route.m_afBefore[i]);
        };
        // The via source moves the amount from the first to the second, and the source scales the
        // result. Amounts of 0.2 and 0.8 with a via of 0.5 give 0.5, times the source. Without a
        // via the first amount counts, and a missing source counts as 1.
        pLine[j] = (amount(0) + (pVia ? pVia[j] * (amount(1) - amount(0)) : 0.0f)) * (pSource ? pSource[j] : 1.0f);
    }
}

void CDS1Voice::RenderShapes()
{
    const long lFrames = m_ProcData.m_lFrames;
    for (long i = 0; i < kNumShapes; ++i) {
        TShape& shape = m_aShapes[i];
        if (m_bJump)
            shape.m_Way.JumpTo(shape.m_fValue);
        const TRamp way = shape.m_Way.To(shape.m_fValue, lFrames);
        float* const pLine = Line(kShapeLine + i);
        // The line holds the distance from the new value, not the value itself: on the way from
        // 0.2 to 0.6 it runs from about -0.4 to 0. The oscillator therefore has to have the new
        // value already. At rest it gets no modulation.
        for (long j = 0; way.Moves() && j < m_ProcData.m_lNumSubBlocks; ++j)
            pLine[j] = way.At(std::min((j + 1) * m_ProcData.m_lControlBlockSize, lFrames) - 1) - shape.m_fValue;
        shape.m_Osc.SetModulation(shape.m_lModulation, way.Moves() ? pLine : nullptr);
    }
}

float CDS1Voice::ShiftOf(long e) const
{
    if (e == kOsc1Pitch || e == kOsc2Pitch)
        return PitchShift();
    if ((e != kCutoff && e != kNoiseCutoff) || m_fKeyTracking == 0.0f)
        return 0.0f;
    // Keys more than 24 away from 60 shift no further. Key 72 with a tracking of 1 and no bend
    // gives 12 / 128, about 0.094; key 100 gives 24 / 128. Without tracking the bend has no effect
    // here either.
    return std::clamp(m_fKey - 60.0f, -24.0f, 24.0f) * (0.5f * m_fBend + m_fKeyTracking) / 128.0f;
}

// Finds the routes that something listens to. Answers the modulation sources that are needed.
unsigned CDS1Voice::FindRoutes()
{
    // Bit 6 is the fourth envelope. It always runs, since FramesFor asks it whether the drum still
    // sounds.
    unsigned uSources = 1u << 6;
    m_uRunning = 0;
    for (long e = 0; e < kNumRoutes; ++e) {
        TRoute& route = m_aRoute[e];
        if (Glides(e)) {
            // The glide's target contains the shift, so RenderControls must not add the shift
            // again while this moves.
            const float fTo = Base(ERoute(e)) + ShiftOf(e);
            if (m_bJump)
                route.m_Place.JumpTo(fTo);
            route.m_Way = route.m_Place.To(fTo, m_ProcData.m_lFrames);
        }
        route.m_bRuns = false;
        // A source level with a steady amount needs no line; RenderControls adds the amount to the
        // source's gain instead. This relies on the four source levels being the first routes.
        if (e <= kRingLevel && IsSteady(route))
            continue;
        if (m_bJump || (route.m_lSource == 0 && e != kAmp))
            route.m_Change.JumpTo(1.0f);
        const bool bMoves = route.m_bMoves || route.m_Change.Value() != 1.0f;
        route.m_bRuns = (bMoves || ShiftOf(e) != 0.0f || route.m_Way.Moves()) && IsHeard(ERoute(e));
        m_uRunning |= unsigned(route.m_bRuns) << e;
        if (!route.m_bRuns || !bMoves)
            continue;
        uSources |= 1u << route.m_lSource;
        if (route.m_lVia > 1)
            uSources |= kFirstVia << (route.m_lVia - 2);
    }
    return uSources;
}

bool CDS1Voice::IsStill() const
{
    // Covers what glides from block to block in the controls and the mix. A new kind of glide has
    // to be added here, or it would stop halfway once the voice counts as still.
    const auto sendMoves = [](TSend const& send) { return send.m_Share.Moves(); };
    return m_NextPath == m_Path && !m_Dip.Moves() &&
           std::none_of(
               m_aRoute, m_aRoute + kNumRoutes,
               [](TRoute const& r) { return r.m_Place.Moves() || (r.m_bRuns && r.m_Change.Value() != 1.0f); }) &&
           std::none_of(m_aShapes, m_aShapes + kNumShapes, [](TShape const& s) { return s.m_Way.Moves(); }) &&
           std::none_of(m_aLevel, m_aLevel + kNumSources, [](CGlide const& level) { return level.Moves(); }) &&
           std::none_of(m_aaSend[0], m_aaSend[0] + kNumSources, sendMoves) &&
           std::none_of(m_aaSend[1], m_aaSend[1] + kNumSources, sendMoves);
}

float CDS1Voice::Rested(long lModulator, long lUntil)
{
    // Answers in control blocks how long a modulator hasn't run, and notes the end of this run.
    // One that ran up to frame 416 and is needed again at 480, with blocks of 16, has missed 4;
    // one that runs without a break gets 0.
    return float(m_lPlayed - std::exchange(m_alRunUntil[lModulator], lUntil)) / float(m_ProcData.m_lControlBlockSize);
}

void CDS1Voice::RenderLfo(long i)
{
    TLfo& lfo = m_aLfo[i];
    if (!lfo.m_bOn)
        return Vec::Clear(Line(kLfoLine + i), Vec::TLen(m_ProcData.m_lNumSubBlocks));
    const long lFrames = m_ProcData.m_lFrames;
    // The last two places belong to the LFOs, those before them to the first three envelopes.
    const float fRested = Rested(kNumResting - 2 + i, m_lPlayed + lFrames);
    long lSync = -1;
    if (lfo.m_bSynced && lfo.m_Sync.Process(m_ProcData.m_lPosition + m_lLeft, lFrames, lSync))
        lfo.m_Lfo.SetRate(lfo.m_Sync.GetPeriodRate());
    // Comes before the phase is set below, so that the song's phase has the last word.
    if (fRested > 0.0f)
        lfo.m_Lfo.CatchUp(double(fRested));
    // If a period began in the song while the LFO rested, it takes the song's phase. At the start of a note this looks
    // back one control block more, since a beat may fall between two frames: the hit begins behind it.
    if (const float fSince = fRested + float(m_lPlayed == 0);
        lfo.m_bSynced && lfo.m_Sync.IsRunning() && lfo.m_Sync.GetBlockPhase() < fSince * lfo.m_Lfo.GetRate())
        lfo.m_Lfo.SetPhase(lfo.m_Sync.GetBlockPhase());
    if (lSync >= 0)
        lfo.m_Lfo.SetSyncPoint(lSync, false);
    lfo.m_Lfo.Process();
}

void CDS1Voice::RenderControls()
{
    const long lSteps = m_ProcData.m_lNumSubBlocks, lFrames = m_ProcData.m_lFrames;
    // The exchange stands first so that the flag is cleared in a jump too.
    const bool bFresh = std::exchange(m_bFresh, false) || m_bJump, bSame = m_bStill && !bFresh;
    if (!bSame) {
        // New filter settings would click, so the dip first takes the drum's level down to 0, the
        // settings change in silence, and the dip goes back to 1. There is no need to wait in a
        // jump or while nothing uses the filter.
        if (m_NextPath != m_Path && (m_bJump || m_Dip.Value() == 0.0f || !UsesFilterPath()))
            SetFilterPath(m_NextPath);
        if (m_bJump)
            m_Dip.JumpTo(1.0f);
        m_DipRamp = m_Dip.To(m_NextPath == m_Path ? 1.0f : 0.0f, lFrames);
        m_abWide[kOsc1] = IsRendered(kOsc1) && m_lOsc1Type == kSideChain;
        m_abWide[kOsc2] = m_bStereoSamples && PlaysSamples();
        m_bWide = m_abWide[kOsc1] || m_abWide[kOsc2];
        m_uSources = FindRoutes();
    }

    // Adds a glide's values at the end of each control block
    const auto addWay = [=, this](TRamp const& way, float fAdd, float* pLine) {
        for (long j = 0; j < lSteps; ++j)
            pLine[j] += way.At(std::min((j + 1) * m_ProcData.m_lControlBlockSize, lFrames) - 1) + fAdd;
    };
    const unsigned uSources = m_uSources;
    for (long i = 0; i < 4; ++i)
        if (uSources & (kFirstVia << i))
            TakeController(i);
    for (long i = 0; i < 2; ++i)
        if (uSources & (2u << i))
            RenderLfo(i);
    for (long i = 0; i < 4; ++i)
        if (uSources & (8u << i)) {
            // The fourth envelope never rests, so it has nothing to skip.
            if (i < 3)
                m_aEnv[i].Skip(Rested(i, m_lPlayed + lFrames));
            m_aEnv[i].BezierProcess(false);
        }
    // Has to follow the LFOs and envelopes, as Rested measures from the start of this block, and
    // TakeController knows a new note by the 0.
    m_lPlayed += lFrames;
    Vec::Fill(m_fVelocity, Line(kVelocityLine), Vec::TLen(lSteps));

    // Takes the lowest bit that is set and clears it, so routes that don't run cost nothing.
    for (unsigned u = m_uRunning; u != 0; u &= u - 1) {
        const long e = std::countr_zero(u);
        TRoute& route = m_aRoute[e];
        float* const pLine = RouteLine(e);
        if (route.m_bMoves || route.m_Change.Value() != 1.0f)
            RenderRoute(route, pLine);
        else
            Vec::Clear(pLine, Vec::TLen(lSteps));
        const float f = ShiftOf(e);
        // The line is an offset from the base value, which is why the base is taken off a glide
        // between full values.
        if (route.m_Way.Moves())
            addWay(route.m_Way, -Base(ERoute(e)), pLine);
        else if (f != 0.0f)
            Vec::AddScalar(pLine, f, pLine, Vec::TLen(lSteps));
        if (f != 0.0f && (e == kCutoff || e == kNoiseCutoff))
            Vec::Clip(pLine, -1.0f, 1.0f, pLine, Vec::TLen(lSteps));
    }
    // What follows keeps its results from the last block. The level ramps are flat by then,
    // because m_bStill needs two blocks at rest in a row; otherwise a ramp would be played twice.
    if (bSame)
        return;
    RenderShapes();
    for (long s = 0; s < kNumSources; ++s) {
        TRoute const& route = m_aRoute[kOsc1Level + s];
        const float fLevel = m_afSourceGain[s] + (IsSteady(route) ? SteadyAmount(route) : 0.0f);
        if (m_bJump)
            m_aLevel[s].JumpTo(fLevel);
        m_aLevelRamp[s] = m_aLevel[s].To(fLevel, lFrames);
    }
    // A value that was set just now may only start to glide, and one that has just arrived was gliding in this block
    const bool bRested = std::exchange(m_bRests, IsStill());
    m_bStill = !bFresh && bRested && m_bRests;
}

// Oscillator 2 comes before oscillator 1, because FM takes its sound as modulation and the ring
// modulation needs both. A source that is rendered but can't play gets silence written, since Mix
// reads its line in any case and would find old sound there.
void CDS1Voice::RenderSources(long lValid)
{
    const auto mod = [this](ERoute e) { return m_aRoute[e].m_bRuns ? RouteLine(e) : nullptr; };
    const Vec::TLen uFrames = Vec::TLen(m_ProcData.m_lFrames);
    if (IsRendered(kNoise)) {
        m_Noise.SetModulation(3, mod(kDirt));
        m_Noise.SetModulation(0, mod(kNoiseCutoff));
        m_Noise.Generate(); // its filter follows
    }

    const bool bWide2 = m_abWide[kOsc2];
    float* const pOsc2 = Audio(bWide2 ? kSampleLine : kOsc2Line);
    const bool bPlays2 = IsRendered(kOsc2) && m_abStarted[1] && (m_lOsc2Type != kSampler || PlaysSamples());
    if (bPlays2 && m_lOsc2Type == kShaper2) {
        m_Shaper2.SetModulation(0, mod(kOsc2Pitch));
        m_Shaper2.SetModulation(2, mod(kOsc2Saturation));
        m_Shaper2.Process();
    } else if (bPlays2 && m_lOsc2Type == kSampler) {
        m_Sampler.SetModulation(0, mod(kOsc2Pitch));
        m_Sampler.Process();
    } else if (bPlays2) {
        TuneString();
        m_String.Process();
        // 15 elements with the first exciter get 1.4 * 4 = 5.6, with the other one 1.4 * 1.5 =
        // 2.1. The resolution has to stay within 1 to 30.
        Vec::Scale(pOsc2, kModelLevel[m_lResolution - 1] * (m_lExciterType == 0 ? 4.0f : 1.5f), pOsc2, uFrames);
    } else if (IsRendered(kOsc2)) {
        Vec::Clear(pOsc2, uFrames);
        Vec::Clear(pOsc2 + m_ProcData.m_lMaxFrames, bWide2 ? uFrames : 0);
    }

    const bool bWide1 = m_abWide[kOsc1], bPlays1 = IsRendered(kOsc1) && m_abStarted[0];
    float* const pOsc1 = Audio(bWide1 ? kSideLine : kOsc1Line);
    if (!bPlays1) {
        if (IsRendered(kOsc1))
            for (long c = 0; c <= long(bWide1); ++c)
                Vec::Clear(pOsc1 + c * m_ProcData.m_lMaxFrames, uFrames);
    } else if (bWide1) {
        for (long c = 0; c < 2; ++c) {
            float* const p = Audio(kSideLine + c);
            // Of the input, lValid frames exist, and the first m_lLeft of them were due before
            // this sound. A missing channel or a short input is filled up with silence.
            const long n = m_apInput[c] ? std::clamp(lValid - m_lLeft, 0L, m_ProcData.m_lFrames) : 0;
            if (n > 0)
                std::copy_n(m_apInput[c] + m_lLeft, n, p);
            Vec::Clear(p + n, uFrames - Vec::TLen(n));
        }
    } else if (m_lOsc1Type == kFM) {
        m_FM.SetModulation(0, mod(kOsc1Pitch));
        m_FM.SetModulation(3, mod(kOsc1Shape));
        m_FM.SetModulation(2, bPlays2 ? pOsc2 : nullptr);
        m_FM.Process();
    } else {
        m_Shaper1.SetModulation(0, mod(kOsc1Pitch));
        m_Shaper1.SetModulation(1, mod(kOsc1Shape));
        m_Shaper1.Process();
    }
    if (IsRendered(kRing) && bPlays1 && bPlays2)
        Vec::Mul(pOsc1, pOsc2, Audio(kRingLine), uFrames);
    else if (IsRendered(kRing))
        Vec::Clear(Audio(kRingLine), uFrames);
}

// Adds a sound whose gain moves in a straight line
static void Add(float const* pIn, float* pOut, float fFrom, float fTo, long lFrames)
{
    // The first frame is one step on and the last has exactly fTo: from 0 to 1 in four frames
    // gives 0.25, 0.5, 0.75 and 1. The next call can go on from fTo without using a gain twice.
    const float fStep = (fTo - fFrom) / float(lFrames);
    for (int i = 0; i < int(lFrames); ++i)
        pOut[i] += (fFrom + fStep * float(i + 1)) * pIn[i];
}

// The sources that take this path, added to the mix
void CDS1Voice::Mix(EPath ePath, bool bWide)
{
    static constexpr long kLines[kNumSources] = { kOsc1Line, kOsc2Line, kNoiseLine, kRingLine };
    static constexpr long kWideLines[2] = { kSideLine, kSampleLine };
    const long lFrames = m_ProcData.m_lFrames, lBlock = m_ProcData.m_lControlBlockSize;
    const TControlSteps steps(m_ProcData);
    for (long s = 0; s < kNumSources; ++s) {
        TSend& send = m_aaSend[ePath][s];
        if (m_bStill && send.m_Share.Value() == 0.0f) {
            send.m_fGain = 0.0f;
            continue;
        }
        // A source has a share of 1 on one path and 0 on the other. When it changes its path, one
        // share glides down while the other glides up, so the two calls of Mix make a crossfade.
        const float fShare = IsWanted(s) && m_aFiltered[s] == (ePath == kFilterPath) ? 1.0f : 0.0f;
        if (m_bJump)
            send.m_Share.JumpTo(fShare);
        const TRamp share = send.m_Share.To(fShare, lFrames), &level = m_aLevelRamp[s];
        if (share.Is(0.0f)) {
            send.m_fGain = 0.0f;
            continue;
        }
        const bool bPair = s <= kOsc2 && m_abWide[s];
        float const* const pIn = Audio(bPair ? kWideLines[s] : kLines[s]);
        const float fCentre = bPair ? 1.0f : kCentre;
        TRoute const& route = m_aRoute[kOsc1Level + s];
        float const* const pMod = route.m_bRuns ? RouteLine(kOsc1Level + s) : nullptr;
        const bool bMoves = pMod || share.Moves() || level.Moves();
        if (m_bJump && pMod)
            send.m_fMod = pMod[0];
        float fFrom = send.m_fGain;
        // The quick way, for a gain that stays the same over the whole block.
        if (const float fGain = fCentre * share.m_fTo * level.m_fTo; !bMoves && (fFrom == fGain || m_bJump)) {
            for (long c = 0; c <= long(bWide); ++c)
                Vec::ScaleAdd(pIn + (bPair ? c * m_ProcData.m_lMaxFrames : 0), fGain, Audio(kMixLine + c),
                              Audio(kMixLine + c), Vec::TLen(lFrames));
            send.m_fGain = fGain;
            continue;
        }
        for (long lStart = 0, j = 0, n = 0; lStart < lFrames; lStart += n, ++j) {
            // While something moves, the gain takes one straight line per control block. Otherwise
            // the first block goes to the new gain and the rest follows in one piece.
            n = std::min(bMoves || lStart == 0 ? lBlock : lFrames, lFrames - lStart);
            const long lLast = lStart + n - 1;
            if (pMod)
                send.m_fMod += steps.Share(j) * (pMod[j] - send.m_fMod);
            const float fTo = fCentre * share.At(lLast) * (level.At(lLast) + (pMod ? send.m_fMod : 0.0f));
            if (lStart == 0 && m_bJump)
                fFrom = fTo;
            if (!bMoves && fFrom == fTo)
                n = lFrames - lStart;
            for (long c = 0; c <= long(bWide); ++c)
                Add(pIn + (bPair ? c * m_ProcData.m_lMaxFrames : 0) + lStart, Audio(kMixLine + c) + lStart, fFrom, fTo,
                    n);
            fFrom = fTo;
        }
        send.m_fGain = fFrom;
    }
}

void CDS1Voice::RenderEffect(bool bWide)
{
    const long lFrames = m_ProcData.m_lFrames;
    float* const apMix[2] = { Audio(kMixLine), Audio(kMixLine + 1) };
    if (m_Path.m_lEffect == 1) {
        for (long c = 0; c <= long(bWide); ++c) {
            float* pMix = apMix[c];
            TProcessInfo info(m_ProcData.m_lPosition, lFrames, &pMix, &pMix);
            m_aCrusher[c].Process(&info);
        }
    } else if (m_Path.m_lEffect == 2) {
        if (m_bJump)
            m_Wet.Jump();
        // The distortion works on the mix itself, so the dry sound has to be kept before it for
        // blending below.
        for (long c = 0; c <= long(bWide); ++c)
            std::copy_n(apMix[c], lFrames, Audio(kDryLine + c));
        m_Tone.SetNumChannels(1 + bWide);
        m_DistortOut.SetNumChannels(1 + bWide);
        m_Shaper.SetOutput(1, bWide ? apMix[1] : nullptr);
        m_Tone.Process();
        m_Shaper.Process();
        m_DistortOut.Process();
        const TRamp wet = m_Wet.Next(lFrames);
        for (long c = 0; c <= long(bWide); ++c)
            wet.Mix(Audio(kDryLine + c), apMix[c], apMix[c], lFrames);
    }
}

// A high pass may overshoot
void CDS1Voice::LimitHighPass(long lStage)
{
    // Asks for the same jobs again to find the sound just filtered; there are none if the stage
    // didn't run. Clipping after each stage keeps an overshoot of the first from reaching the
    // second.
    TFilterJob aJobs[2];
    if (m_Path.m_lMode == kHighPass)
        for (long c = 0, n = GetFilterJobs(lStage, aJobs); c < n; ++c)
            Vec::Clip(aJobs[c].m_pSound, -2.0f, 2.0f, aJobs[c].m_pSound, Vec::TLen(m_ProcData.m_lFrames));
}

long CDS1Voice::GetFilterJobs(long lStage, TFilterJob* pJobs)
{
    // The second stage runs for the steep slope alone. m_bFiltered comes from MixFilterPath, which
    // has to be called before. pJobs needs room for two jobs, one for each channel.
    if (!m_bFiltered || !m_Path.m_bFilter || lStage > long(m_Path.m_bSteep))
        return 0;
    const auto mod = [this](ERoute e) { return m_aRoute[e].m_bRuns ? RouteLine(e) : nullptr; };
    const long lChannels = 1 + m_bWide;
    for (long c = 0; c < lChannels; ++c)
        pJobs[c] = { &m_aaFilter[lStage][c], Audio(kMixLine + c), { mod(kCutoff), mod(kResonance) } };
    return lChannels;
}

void CDS1Voice::TakeSound(bool bStereo, long lFrames)
{
    // The new sound goes in behind the frames that are left, so this must come before m_lLeft
    // changes. With 10 left, 96 rendered and 100 wanted, 6 are kept; the outputs therefore need
    // room for more than lFrames. If there is too little, the rest is silence.
    if (m_lRendered > 0)
        RenderOutput(bStereo, false);
    const long lAll = m_lLeft + m_lRendered;
    for (long c = 0; c <= long(bStereo); ++c) {
        std::copy_n(m_aLeft[c].data(), m_lLeft, m_apOutput[c]);
        std::fill(m_apOutput[c] + std::min(lAll, lFrames), m_apOutput[c] + lFrames, 0.0f);
    }
    m_lLeft = std::max(lAll - lFrames, 0L);
    m_lRendered = 0;
    // In mono both stores get the same channel, so a change to stereo finds sound on both sides.
    for (long c = 0; c < 2; ++c)
        std::copy_n(m_apOutput[bStereo ? c : 0] + lFrames, m_lLeft, m_aLeft[c].data());
}

// Level and pan, from the mix into the outputs, behind the frames that are left from the last block
void CDS1Voice::RenderOutput(bool bStereo, bool bFade)
{
    if (IsBarePreview()) {
        const TRamp fade = bFade ? TRamp{ 1.0f, -1.0f / float(m_ProcData.m_lFrames), 0.0f, m_ProcData.m_lFrames }
                                 : TRamp{ .m_fTo = 1.0f };
        for (long c = 0; c <= long(bStereo); ++c)
            fade.Scale(Audio(m_bStereoSamples ? long(kSampleLine) + c : long(kOsc2Line)), m_apOutput[c] + m_lLeft,
                       m_ProcData.m_lFrames);
        return;
    }
    const bool bPair = m_bWide || m_lPanMode == kSpread;
    const long lFrames = m_ProcData.m_lFrames, lBlock = m_ProcData.m_lControlBlockSize;
    const TControlSteps steps(m_ProcData);
    if (const float fDB = m_fLevel + m_fPreGain + m_fAccent; fDB != m_fMasterdB) {
        m_fMasterdB = fDB;
        m_fMaster = GainFromDb(fDB);
    }
    if (m_bJump) {
        m_Master.JumpTo(m_fMaster);
        m_PanGlide.JumpTo(m_fPan);
    }
    const TRamp master = m_Master.To(m_fMaster, lFrames), pan = m_PanGlide.To(m_fPan, lFrames);
    float const* const pAmp = RouteLine(kAmp);
    float const* const pPanMod = m_aRoute[kPan].m_bRuns ? RouteLine(kPan) : nullptr;
    float const* const apIn[2] = { Audio(kMixLine), Audio(kMixLine + 1) };
    // With an attack the drum rises from 0; without one it starts at full level, so that the hit
    // keeps its edge.
    if (m_bJump)
        m_fAmp = m_afAttack[3] > 0.0f ? 0.0f : pAmp[0];
    const auto place = [](float fPan, float* pGains) { // to left and right
        // At -1 the left gain is 1 and the right 0, at 0 both are 0.75. Modulation may go beyond
        // the ends and is held there.
        const float q = 0.5f + 0.5f * std::clamp(fPan, -1.0f, 1.0f);
        pGains[0] = 1.0f - q * q;
        pGains[1] = 1.0f - (1.0f - q) * (1.0f - q);
    };
    float aaPlace[2][2] = {};
    for (long lStart = 0, j = 0; lStart < lFrames; lStart += lBlock, ++j) {
        const long n = std::min(lBlock, lFrames - lStart), lLast = lStart + n - 1;
        m_fAmp += steps.Share(j) * (pAmp[j] - m_fAmp); // a short step takes its share of the way
        const float fGain = m_fAmp * master.At(lLast) * m_DipRamp.At(lLast) *
                            (bFade ? 1.0f - float(j + 1) / float(steps.m_lCount) : 1.0f);
        if (j == 0 || pPanMod || pan.Moves()) {
            const float fPan = pan.At(lLast), fMod = pPanMod ? pPanMod[j] : 0.0f;
            // Each channel has its own place. In the middle they are at -1 and 1. A pan of -0.5
            // leaves the left one and moves the right one to 0; at -1 both are on the left.
            if (bPair) // turns the image: one side stays where it is
                place((fPan < 0.0f ? 2.0f * fPan + 1.0f : 1.0f) + fMod, aaPlace[1]);
            place((!bPair ? fPan : fPan < 0.0f ? -1.0f : 2.0f * fPan - 1.0f) + fMod, aaPlace[0]);
        }
        float aaTo[2][2];
        for (long i = 0; i < 2; ++i) {
            // Mono takes the mean of both sides, so the pan changes its level little.
            aaTo[i][0] = fGain * (bStereo ? aaPlace[i][0] : 0.5f * (aaPlace[i][0] + aaPlace[i][1]));
            aaTo[i][1] = fGain * aaPlace[i][1];
        }
        if (m_bJump && j == 0)
            for (long i = 0; i < 2; ++i)
                for (long c = 0; c < 2; ++c)
                    m_aafGain[i][c] = m_afAttack[3] > 0.0f ? 0.0f : aaTo[i][c];
        for (long c = 0; c <= long(bStereo); ++c) {
            float* const pOut = m_apOutput[c] + m_lLeft + lStart;
            const float fFrom = m_aafGain[0][c], fStep = (aaTo[0][c] - fFrom) / float(n);
            float const* const pIn = apIn[0] + lStart;
            for (int i = 0; i < int(n); ++i)
                pOut[i] = (fFrom + fStep * float(i + 1)) * pIn[i];
            if (bPair)
                Add(apIn[1] + lStart, pOut, m_aafGain[1][c], aaTo[1][c], n);
        }
        std::copy_n(&aaTo[0][0], 4, &m_aafGain[0][0]);
    }
    // The last stage to use the flag clears it, after controls, mix and effect have seen it in the
    // same block.
    m_bJump = false;
}

void CDS1Voice::MixFilterPath()
{
    const bool bWide = m_bWide;
    for (long c = 0; c <= long(bWide); ++c)
        Vec::Clear(Audio(kMixLine + c), Vec::TLen(m_ProcData.m_lFrames));
    // Kept for the filters and MixDirectPath, so that they agree within the block.
    m_bFiltered = UsesFilterPath();
    Mix(kFilterPath, bWide);
    if (m_bFiltered && m_Path.m_bEffectFirst)
        RenderEffect(bWide);
}

void CDS1Voice::MixDirectPath()
{
    const bool bWide = m_bWide, bSpread = m_lPanMode == kSpread;
    const long lFrames = m_ProcData.m_lFrames;
    float* apMix[2] = { Audio(kMixLine), Audio(kMixLine + 1) };
    if (m_bFiltered && !m_Path.m_bEffectFirst)
        RenderEffect(bWide);
    if (m_bFiltered && !bWide)
        Vec::Scale(apMix[0], kCentre, apMix[0], Vec::TLen(lFrames));
    // These sources join behind filter and effect and so pass neither; the EQ and the spread below
    // take both paths.
    Mix(kDirectPath, bWide);
    // Once more after it is switched off, while it fades
    if (const bool bEQ = m_abEQ[0] || m_abEQ[1]; bEQ || m_bEQRan) {
        m_EQ.SetNumChannels(1 + bWide);
        m_EQ.Process();
        m_bEQRan = bEQ;
    }
    if (!bSpread)
        return;
    // The spread works on two channels, so a mono mix is doubled first.
    if (!bWide)
        std::copy_n(apMix[0], lFrames, apMix[1]);
    TProcessInfo info(m_ProcData.m_lPosition, lFrames, apMix, apMix);
    m_Spread.Process(&info);
}

// Step by step for all of them, so that their filters can share the time
void CDS1Voice::Render(CDS1Voice** ppVoices, long lCount, long lFrames, long lPosition, long lValid,
                       CFilterLanes* pLanes)
{
    if (lFrames < 1)
        return;
    // Once for the group, which shares these data; hence its voices render the same number of
    // frames.
    ppVoices[0]->m_ProcData.BeginBlock(lFrames, lPosition);
    for (long i = 0; i < lCount; ++i) {
        ppVoices[i]->m_lRendered = lFrames;
        ppVoices[i]->m_lNextPosition = lPosition + ppVoices[i]->m_lLeft + lFrames;
    }
    // Up to two jobs for each voice, so lCount may not exceed kMaxGroup. The lanes take kMaxGroup
    // jobs at a time, which can mean two runs when voices are stereo; without lanes the jobs run
    // one by one.
    TFilterJob aJobs[2 * kMaxGroup];
    long lJobs = 0;
    const auto filter = [&] {
        for (long k = 0; k < lJobs; k += pLanes ? kMaxGroup : 1)
            pLanes ? pLanes->Run(aJobs + k, std::min(lJobs - k, kMaxGroup)) : CFilterLanes::RunAlone(aJobs[k]);
        lJobs = 0;
    };
    const auto each = [=](auto&& f) {
        for (long i = 0; i < lCount; ++i)
            if (!ppVoices[i]->IsBarePreview())
                f(*ppVoices[i]);
    };
    for (long i = 0; i < lCount; ++i)
        if (ppVoices[i]->IsBarePreview())
            ppVoices[i]->m_Sampler.Process();
    // The noise filters have to run before MixFilterPath reads the noise.
    each([&](CDS1Voice& v) {
        v.RenderControls();
        v.RenderSources(lValid);
        if (v.IsRendered(kNoise))
            aJobs[lJobs++] = v.m_Noise.GetFilterJob();
    });
    filter();
    each([](CDS1Voice& v) { v.MixFilterPath(); });
    // Both stages work on the same sound in place, so the first has to be done for the group
    // before the second is collected.
    for (long lStage = 0; lStage < 2; ++lStage) {
        each([&](CDS1Voice& v) { lJobs += v.GetFilterJobs(lStage, aJobs + lJobs); });
        filter();
        each([=](CDS1Voice& v) { v.LimitHighPass(lStage); });
    }
    each([](CDS1Voice& v) { v.MixDirectPath(); });
}
}
