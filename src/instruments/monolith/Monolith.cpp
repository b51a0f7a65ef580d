/*
 * Renders the synthesizer in stretches of whole control blocks and passes settings on to the
 * backplane, the tempo syncs and the limiter. OnProcess collects the side chain, lets
 * CSynth::OnProcess render a stretch into m_vOut and hands it out in the sizes the host asks for;
 * a remainder waits for the next call. ProcessAux keeps the LFOs in step with the tempo, and
 * ProcessFX limits the outputs. Resets and new key scales only set flags on the calling thread,
 * which OnProcess takes up before it renders.
 */
#include "instruments/monolith/Monolith.h"
#include "instruments/monolith/MonolithParams.h"
#include "framework/ProcessInfo.h"
#include "params/SyncControllers.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

static constexpr float kControlTime = 0.0004f; // seconds
static constexpr float kLookAheadMs = 0.5f, kLimiterReleaseMs = 100.0f;

// The morph pad's envelope comes first in m_aEnvs, so envelope lEnv is found at lEnv + 1; it has
// -1 in place of a data mode parameter. m_vOut holds kStretch frames for each output, one channel
// after another.
CMonolith::CMonolith(float fFs, long lInputs, long lOutputs, CBasicFXHost* pHost, float const* pfAngles)
    : CSynth(fFs, lInputs, lOutputs, pHost, kStretch, kControlTime),
      m_aEnvs{ { Monolith::kMorphEnvLevelX0, -1, Monolith::kMorphEnvTimeScale, Monolith::kMorphEnvTimeMode,
                 Monolith::kMorphRunMode, Monolith::kMorphSustainPoint },
               { Monolith::kEnv1Level0, Monolith::kEnv1DataMode, Monolith::kEnv1TimeScale, Monolith::kEnv1TimeMode,
                 Monolith::kEnv1RunMode, Monolith::kEnv1SustainPoint },
               { Monolith::kEnv2Level0, Monolith::kEnv2DataMode, Monolith::kEnv2TimeScale, Monolith::kEnv2TimeMode,
                 Monolith::kEnv2RunMode, Monolith::kEnv2SustainPoint } },
      m_MorphWeights(m_ProcData, CMonolithBackplane::kMorphPoints - 1, CMonolithBackplane::kMorphPoints),
      m_aSync{ CTimeSync(fFs), CTimeSync(fFs), CTimeSync(fFs), CTimeSync(fFs) },
      m_Limiter(m_ProcData, int(std::max(lOutputs, 1L)), false), m_vOut(size_t(lOutputs * kStretch)),
      m_vIn(size_t(m_ProcData.m_lControlBlockSize + kStretch)), m_vpOut(size_t(lOutputs)),
      m_vpIn(size_t(lInputs)), m_aShownEnvs{ CSegEnv(m_ProcData, 5), CSegEnv(m_ProcData, 5) },
      m_ShownMorphEnv(m_ProcData, 9, 2)
{
    for (auto& f : m_afKeyScales)
        f = 1.0f;
    m_lNumVoices = m_lPolyphony = CMonolithBackplane::kNumVoices;
    m_fUnisonDetune = 0.01f;
    m_eKybdMode = kPolyRestart;
    SetBackplane(new CMonolithBackplane(m_ProcData, lOutputs, lInputs, pfAngles));
    CMonolithBackplane::PlaceMorphPoints(m_MorphWeights);
    // Dimension i - 1 carries the weight of point i. There is one dimension fewer than points, so
    // point 0 has none of its own.
    for (long i = 1; i < CMonolithBackplane::kMorphPoints; ++i)
        m_MorphWeights.SetValue(i, i - 1, 1.0f);
    for (CSegEnv& env : m_aShownEnvs)
        CMonolithVoice::SetUp(env);
    CMonolithVoice::SetUp(m_ShownMorphEnv);
    m_Limiter.Coefficients(CLimiter::eCoeffLookahead, kLookAheadMs);
    m_Limiter.Coefficients(CLimiter::eCoeffSoftKnee, 1.0f);
    m_Limiter.Coefficients(CLimiter::eCoeffRelease, kLimiterReleaseMs);
    LimiterCoeffs(0.0f);
    m_aSync[3].SetSyncPeriod(1.0f, 0.0f); // it reports the tempo with the first block, too
    Reset();
}

void CMonolith::Reset()
{
    // Reset may come from any thread, so the buffers are left to OnProcess, which may be using
    // them just now.
    m_bStartsAfresh = true;
    CSynth::Reset();
}

// ---- Rendering

// Renders whole control blocks on a grid of its own, so that the sound doesn't depend on the sizes of the host's
// blocks. The side chain comes one control block late, because the last control block may reach beyond the host's
// block.
long CMonolith::OnProcess(TProcessInfo* pInfo)
{
    const long lFrames = pInfo->m_lFrames, lGrid = m_ProcData.m_lControlBlockSize;
    if (m_bStartsAfresh.Take()) {
        m_lReady = 0;
        m_vIn.Clear();
    }
    TakeKeyScales();
    if (!m_bSustain) // a pedal that already holds notes does so until it is released
        m_bSustainAsController = Backplane().PedalRecords();
    // Only the first input is used. The new frames go behind the control block kept from the last
    // call; m_vIn has room for kStretch of them, so lFrames must not be larger.
    if (!m_vpIn.empty()) {
        float const* const pIn = pInfo->m_ppInputs ? pInfo->m_ppInputs[0] : nullptr;
        if (pIn)
            std::copy_n(pIn, lFrames, m_vIn.data() + lGrid);
        else
            std::fill_n(m_vIn.data() + lGrid, lFrames, 0.0f);
    }
    for (long lDone = 0; lDone < lFrames;) {
        if (m_lReady == 0) {
            // Rounded up to whole control blocks: with a grid of 16, a host block of 100 frames
            // renders 112 and leaves 12. The next 100 begin with these 12, then 88 are missing and
            // 96 are rendered.
            m_lReady = std::min((lFrames - lDone + lGrid - 1) / lGrid * lGrid, kStretch / lGrid * lGrid);
            m_lTaken = 0;
            for (size_t c = 0; c < m_vpOut.size(); ++c)
                m_vpOut[c] = m_vOut.data() + c * size_t(kStretch);
            // Frame lDone of m_vIn is the host's frame lDone - lGrid, so the delay stays one
            // control block wherever a stretch begins.
            std::fill(m_vpIn.begin(), m_vpIn.end(), m_vIn.data() + lDone);
            m_lPosition = pInfo->m_lPosition + lDone;
            TProcessInfo stretch(m_lPosition, m_lReady, m_vpIn.data(), m_vpOut.data(), pInfo->m_pEventSink);
            CSynth::OnProcess(&stretch);
        }
        const long n = std::min(m_lReady, lFrames - lDone);
        for (size_t c = 0; c < m_vpOut.size(); ++c)
            if (pInfo->m_ppOutputs[c])
                std::copy_n(m_vOut.data() + c * size_t(kStretch) + m_lTaken, n, pInfo->m_ppOutputs[c] + lDone);
        m_lReady -= n;
        m_lTaken += n;
        lDone += n;
    }
    // Keeps the newest control block for the next call. If lFrames is smaller than lGrid the
    // ranges overlap, which copying forwards to a lower address allows.
    std::copy_n(m_vIn.data() + lFrames, lGrid, m_vIn.data());
    return lFrames;
}

void CMonolith::ProcessAux(long lFrames, long lPosition)
{
    // A free LFO doesn't run its sync and gets -1 for both sync point and phase. For a synced one
    // the rate is set only when Process reports it, but the phase with every call.
    for (long i = 0; i < 3; ++i) {
        long lSync = -1;
        if (m_abLfoSynced[i] && m_aSync[i].Process(lPosition, lFrames, lSync))
            Backplane().SetLfoRate(i, m_aSync[i].GetPeriodRate());
        Backplane().SetLfoSyncPoint(i, lSync, m_abLfoSynced[i] ? m_aSync[i].GetBlockPhase() : -1.0f);
    }
    if (m_aSync[3].Process(lPosition, lFrames))
        Backplane().SetTempoData(m_aSync[3].m_fBarMs, m_aSync[3].m_fWholeNoteMs);
}

void CMonolith::ProcessFX(TProcessInfo* pInfo)
{
    if (!m_bLimiter)
        return;
    for (long c = 0; c < m_lNumOutputs; ++c) {
        m_Limiter.SetInput(c, pInfo->m_ppInputs[c]);
        m_Limiter.SetOutput(c, pInfo->m_ppOutputs[c]);
    }
    m_Limiter.Process();
}

// ---- Settings that need more than a setter

void CMonolith::SetLimiterMode(long lMode)
{
    using enum Monolith::ELimiterMode;
    if (lMode < kLimiterOff || lMode > kLimitBoth)
        return;
    // This relies on the order of ELimiterMode: the modes that limit voices have to be the last
    // ones.
    Backplane().SetWSLimiterType(lMode >= kLimitVoices);
    const bool bOn = lMode == kLimitSum || lMode == kLimitBoth;
    // Reset only when it is switched on, so that nothing from its last use remains; choosing a
    // running mode again doesn't interrupt it.
    if (bOn && !m_bLimiter)
        m_Limiter.Reset();
    m_bLimiter = bOn;
}

// Drives the sound into the limiter and takes as much off afterwards
void CMonolith::LimiterCoeffs(float fDB)
{
    m_Limiter.Coefficients(CLimiter::eCoeffInputGain, fDB);
    m_Limiter.Coefficients(CLimiter::eCoeffOutputCeiling, -fDB);
}

// Without an attack a key that is struck again restarts its string in place
void CMonolith::SetKybdMode()
{
    const bool bRestarts = Value(Monolith::kAmpAttackSoft) == 0.0f && Value(Monolith::kAmpAttackHard) == 0.0f;
    // The parameter holds one of the restarting modes; with an attack, its plain counterpart is
    // set instead. The result depends on both attack parameters too, so a change of these has to
    // lead here as well.
    switch (long(Value(3))) {
    case kPolyRestart: SetKeyboardMode(bRestarts ? kPolyRestart : kPoly); break;
    case kMonoRestart: SetKeyboardMode(bRestarts ? kMonoRestart : kMono); break;
    case kLegatoRestart: SetKeyboardMode(bRestarts ? kLegatoRestart : kLegato); break;
    }
}

void CMonolith::SetBendRanges(float fUp, float fDown)
{
    // The parameters are kept as they were given, because m_fBendDown loses the negative value
    // that means linked: 2 up and -1 down give 2 both ways.
    m_fBendUpParam = fUp;
    m_fBendDownParam = fDown;
    m_fBendUp = fUp;
    m_fBendDown = fDown < 0.0f ? fUp : fDown; // linked
}

void CMonolith::GetPolySyncTimeValAndMode(long lIndex, float fValue, long& lMode, float& fTime) const
{
    // Null for a missing parameter or one of another kind, which then counts as free. The division
    // by the bar value is reached only for type 1, when p isn't null.
    const auto* const p = dynamic_cast<CCTRLPolySync*>(Param(lIndex));
    const long lType = p ? p->GetValueType(fValue) : 0;
    lMode = lType == 2 ? 1 : lType == 1 ? 2 : 0; // note values, bars, free
    fTime = lType == 1 ? fValue / p->GetBarValue() : fValue;
}

// A time parameter has too few steps for the exact duration of a recorded segment. As long as it stands on the step
// nearest to that duration, the exact one is used.
void CMonolith::GetSegmentTime(long lEnv, long lSegment, float fValue, long& lMode, float& fTime) const
{
    const long lIndex = TimeParam(lEnv, lSegment);
    GetPolySyncTimeValAndMode(lIndex, fValue, lMode, fTime);
    CCTRLController const* const p = Param(lIndex);
    // Segments count from 1, the recorded times from 0. A time of 0 means that none is known, and
    // the parameter's value stays.
    const float fRecorded = m_aEnvs[lEnv + 1].m_afTimes[lSegment - 1];
    long lShown, lRecorded;
    if (p && lMode == 0 && fRecorded > 0.0f && p->MapValueToFaderPos(fValue, lShown) &&
        p->MapValueToFaderPos(fRecorded, lRecorded) && lShown == lRecorded)
        fTime = fRecorded;
}

void CMonolith::SetSyncableLfoRate(long lIndex, long lLfo, float fValue)
{
    long lMode;
    float fTime;
    GetPolySyncTimeValAndMode(lIndex, fValue, lMode, fTime);
    // ProcessAux runs the sync only if this is set. For a synced LFO no rate is set here; it
    // follows from the period once the sync reports it.
    m_abLfoSynced[lLfo] = lMode != 0;
    if (lMode == 0)
        Backplane().SetLfoRate(lLfo, fValue);
    else
        m_aSync[lLfo].SetSyncPeriod(lMode == 2 ? fTime : 0.0f, lMode == 1 ? fTime : 0.0f);
}

void CMonolith::DelayTimeCoeffs()
{
    // Groove shortens one side and leaves the other: 0.25 gives 0.75 for the first and 1 for the
    // second, -0.25 gives 1 and 0.75.
    const auto first = [](float f) { return 1.0f - std::max(f, 0.0f); };
    const auto second = [](float f) { return 1.0f + std::min(f, 0.0f); };
    const float fLeft = first(m_fSideGroove) / m_fSpread, fRight = second(m_fSideGroove) * m_fSpread;
    const bool bSurround = m_lNumOutputs > 2;
    const float fFront = bSurround ? first(m_fDepthGroove) : 1.0f, fRear = second(m_fDepthGroove);
    Backplane().SetDelayTimeScale(0, fLeft * fFront);
    Backplane().SetDelayTimeScale(1, fRight * fFront);
    if (bSurround) {
        // The rear lines get the spread twice. Without groove, a spread of 2 scales the front
        // lines by 0.5 and 2 and the rear ones by 0.25 and 4. The spread must not be 0.
        Backplane().SetDelayTimeScale(2, fLeft / m_fSpread * fRear);
        Backplane().SetDelayTimeScale(3, fRight * m_fSpread * fRear);
    }
}

void CMonolith::DelayCrossfeedCoeffs(bool bAll)
{
    using TPaths = std::array<std::pair<long, long>, 4>;
    // Pairs of the line that feeds and the line that is fed. In each mode every line feeds exactly
    // one other and is fed by exactly one.
    static constexpr TPaths kModes[] = {
        { { { 0, 1 }, { 1, 0 }, { 2, 3 }, { 3, 2 } } }, // left and right
        { { { 0, 2 }, { 2, 0 }, { 1, 3 }, { 3, 1 } } }, // front and rear
        { { { 0, 1 }, { 1, 3 }, { 3, 2 }, { 2, 0 } } }, // clockwise
        { { { 0, 2 }, { 2, 3 }, { 3, 1 }, { 1, 0 } } }, // counter-clockwise
        { { { 0, 3 }, { 3, 1 }, { 1, 2 }, { 2, 0 } } }, // zigzag
    };
    const bool bSurround = m_lNumOutputs > 2;
    // Needed when the mode changes, or the paths of the old mode would go on feeding. A line's
    // feedback into itself isn't crossfeed and is left alone.
    for (long i = 0; i < 4 && bAll && bSurround; ++i)
        for (long j = 0; j < 4; ++j)
            if (i != j)
                Backplane().SetDelayFeedback(i, j, 0.0f);
    const long lMode = bSurround ? m_lCrossfeedMode : 0; // a stereo delay has no third and fourth line
    if (lMode >= 0 && lMode < long(std::size(kModes)))
        for (auto [lFrom, lTo] : kModes[lMode])
            Backplane().SetDelayFeedback(lFrom, lTo, m_fCrossfeed);
}

void CMonolith::SetKeyScale(long i, float fRatio)
{
    // The value is written before the flag is set, so that the audio thread finds it when it sees
    // the flag. i has to be 0 to 11.
    m_afKeyScales[i] = fRatio;
    m_bNewKeyScales.Exchange(true);
}

void CMonolith::TakeKeyScales()
{
    // The flag is taken before the values are read: a change that comes in between sets it again
    // and is passed on with the next block.
    if (!m_bNewKeyScales.Take())
        return;
    using B = CMonolithBackplane;
    static constexpr struct
    {
        void (B::*m_pSet)(long, float);
        long m_lLow, m_lHigh;
    } kScales[] = {
        { &B::SetNumElemKeyScale, 0, 1 },   { &B::SetTensionModKeyScale, 2, 3 }, { &B::SetStiffnessKeyScale, 4, 5 },
        { &B::SetInnerLossKeyScale, 6, 7 }, { &B::SetMediaLossKeyScale, 9, 10 },
    };
    // Each setter takes 0 for the low keys and 2 for the high ones. Ratios 8 and 11 are missing in
    // the table because they belong to the release and have setters of their own.
    for (auto const& scale : kScales) {
        (Backplane().*scale.m_pSet)(0, m_afKeyScales[scale.m_lLow]);
        (Backplane().*scale.m_pSet)(2, m_afKeyScales[scale.m_lHigh]);
    }
    Backplane().SetInnerLossReleaseScale(m_afKeyScales[8]);
    Backplane().SetMediaLossReleaseScale(m_afKeyScales[11]);
}
}
