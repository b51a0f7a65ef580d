// The backplane's modulation: what is common to all voices, routing, the morph pad and the envelopes
#include "instruments/monolith/MonolithBackplane.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <cmath>
#include <utility>

// Computes the modulation that all voices share and hands routing, envelope and LFO settings on to
// the voices. ProcessCommon runs controllers, key pressure, morph pad, recorders, scan and LFOs in
// that order, so that each stage finds the values of the same stretch. Routers connect lines of
// one bus: GetSourceBuffer and GetDestBuffer turn menu entries into line pointers, and a null
// pointer stands for no connection. Recorded movements pass from a recorder through FreeEnvRefresh
// to TakeNewPaths, which gives the segments to the voices. As an envelope number, -1 is the morph
// envelope; 0 and 1 are the control envelopes.
inline namespace vxdsp {

void CMonolithBackplane::ProcessCommon()
{
    // The controllers come first because the LFOs further down may read the lines of controllers A
    // and B as rate modulation.
    for (CSource* p : { &m_Bend, &m_CtrlA, &m_CtrlB, &m_VibratoCtrl, &m_Pressure })
        p->Process();
    if (m_bPolyPressure) { // shared sources follow the key that is pressed hardest
        float fPressure = 0.0f;
        for (long v = 0; v < kNumVoices; ++v)
            fPressure = std::max(fPressure, GetVoice(int(v)).GetPressure());
        // Channel pressure is added to the hardest key, not compared with it: keys at 0.2 and 0.5
        // with a channel pressure of 0.1 give 0.6.
        fPressure += m_Pressure.GetValue(true);
        for (auto [eControl, pSource] : { std::pair(kForMorphX, &m_MorphX),
                                          { kForMorphY, &m_MorphY },
                                          { kForEnv1, &m_EnvCtrl1 },
                                          { kForEnv2, &m_EnvCtrl2 } }) {
            if (m_alControl[eControl] != CSynthBackplane::kPressure || pSource->GetValue(true) == fPressure)
                continue; // only a movement may start a recording
            if (eControl == kForEnv1 || eControl == kForEnv2)
                FollowController(eControl == kForEnv2, *pSource, fPressure);
            else
                SetMorphPad(*pSource, fPressure);
        }
        Vec::Copy(Line(kChannelPressure), Line(kPressure), Vec::TLen(m_pProcData.m_lNumControlBlocks));
    }
    // These four run only after the pressure has been handed to them above, so a new pressure
    // counts in the same call.
    for (CSource* p : { &m_MorphX, &m_MorphY, &m_EnvCtrl1, &m_EnvCtrl2 })
        p->Process();
    for (CModRecorder& recorder : m_aRecorders)
        recorder.Process();
    if (m_bScan)
        ProcessScan();
    for (CPolyLfo& lfo : m_aLfos)
        lfo.Process();
    // The length covers the lines numbered below kMorphEnvX, with m_lNumControlBlocks values each.
    // A new line that belongs to the common part therefore needs a number below kMorphEnvX.
    Vec::Copy(m_vBus.data(), m_vCommon.data(), size_t(kMorphEnvX * m_pProcData.m_lNumControlBlocks));
}

// ---- Low-frequency oscillators

void CMonolithBackplane::SetLfoPhaseRnd(long i, float f)
{
    // The value -1 has a meaning of its own: ForwardSyncPoints compares with it to tell the voices
    // whether they have a phase of their own.
    if (i >= 0 && i < kCommonLfos)
        m_afPhaseRnd[i] = f;
}

void CMonolithBackplane::SetLfoRateModSource(long i, long lSource)
{
    // The pointer is null for kFromNone and for numbers outside the menu, which removes the
    // modulation. The voices get the pointer for every source, and also for LFO numbers that have
    // no common LFO.
    float* const pBuffer = GetSourceBuffer(lSource);
    const bool bCommon = pBuffer == Line(kCtrlA) || pBuffer == Line(kCtrlB); // the other sources exist only in voices
    if (i >= 0 && i < kCommonLfos)
        m_aLfos[i].SetModulation(0, bCommon ? pBuffer : nullptr);
    All(&V::SetLfoRateModSource, i, pBuffer);
}

// fPhase is the place of the song within the LFO's cycle, and a negative value means that there is
// none to follow. lFrame counts from the start of the next stretch; -1 means that no cycle begins
// in this block.
void CMonolithBackplane::SetLfoSyncPoint(long i, long lFrame, float fPhase)
{
    if (i < 0 || i >= kCommonLfos)
        return;
    // After a jump of the song the cycle may have begun in a control block that is already rendered: synchronise at
    // once
    const float fJump = fPhase - std::exchange(m_afSongPhase[i], fPhase);
    // The rate is in cycles per control block, so a phase below it means that the cycle began less
    // than one control block ago. Whole cycles do not count as a jump: from an expected 0.9999 to
    // 0.0001 the rest is 0.0002 and nothing happens. From 0.5 to 0.004 the rest is 0.496, and at a
    // rate of 0.01 the sync point is set to frame 0.
    if (lFrame == -1 && fPhase >= 0.0f && fPhase < m_aLfos[i].GetRate() && std::abs(fJump - std::round(fJump)) > 1e-3f)
        lFrame = 0;
    m_alSync[i] = lFrame;
}

// Hands on each sync point when its frame is rendered: notes may divide a block into several stretches
void CMonolithBackplane::ForwardSyncPoints()
{
    const long lFrames = m_pProcData.m_lFrames;
    for (long i = 0; i < kCommonLfos; ++i) {
        if (float& fPhase = m_afSongPhase[i]; fPhase >= 0.0f) {
            // Keeps the expected phase up to date, so that SetLfoSyncPoint can tell a jump from
            // normal progress. With a rate of 0.01, 64 frames and control blocks of 32 it advances
            // by 0.02.
            fPhase += m_aLfos[i].GetRate() * float(lFrames) / float(m_pProcData.m_lControlBlockSize);
            fPhase -= std::floor(fPhase);
        }
        long& lSync = m_alSync[i];
        if (lSync < 0)
            continue;
        // A sync point beyond this stretch waits. Frame 100 with stretches of 64 becomes 36 after
        // the first, is handed on in the second and then becomes -1, which means none pending.
        if (lSync < lFrames) {
            const bool bOwnPhase = m_afPhaseRnd[i] != -1.0f;
            m_aLfos[i].SetSyncPoint(lSync, false);
            for (long lSet : { 0, 1 })
                for (auto& pVoice : m_aavpVoices[lSet])
                    if (pVoice->GetSignal())
                        pVoice->SetLfoSyncPoint(i, lSync << lSet, bOwnPhase);
        }
        lSync = std::max(lSync - lFrames, -1L);
    }
}

long CMonolithBackplane::GetLfoGraphData(long i, float* pOut, long lCount)
{
    // For a number outside the common LFOs pOut stays untouched and the result is 0.
    if (i < 0 || i >= kCommonLfos)
        return 0;
    m_aLfos[i].GetGraphData(pOut, lCount, 2.0f, 8.0f, 0.0f);
    return lCount;
}

// ---- Routing

float* CMonolithBackplane::GetSourceBuffer(long lSource)
{
    // In the order of Monolith::EModSource
    static constexpr long kSources[] = { -1, kVelocity, kCtrlA, kCtrlB, kConvex, kConcave, kKeyScale, kHeldA, kHeldB };
    // The table is indexed by the menu entry, so both must keep the same order: kFromCtrlB is 3
    // and finds kCtrlB. Entry 0 is caught before the lookup, and the -1 in the table is never used
    // as a line.
    return lSource > 0 && lSource < long(std::size(kSources)) ? Line(kSources[lSource]) : nullptr;
}

// Finds the bus lines that a menu entry modulates. Both pointers stay null if no range of the
// table holds the target, as for 0 or the gaps in EModTarget, or if its line is not below
// m_lBusLines. lPitch is 1 for kToPitch alone.
void CMonolithBackplane::GetDestBuffer(long lTarget, float*& pFirst, float*& pSecond, float& fFirst, float& fSecond,
                                       long& lPitch)
{
    using enum Monolith::EModTarget;
    // A range of targets that lies on consecutive lines. The targets from m_lFrom to m_lTo must
    // have the same order as the lines from m_lLine on.
    struct TTarget
    {
        long m_lFrom, m_lTo, m_lLine;
        bool m_bBoth = false; // also the next line
        float m_fSecond = 1.0f;
    };
    static constexpr TTarget kTargets[] = {
        { kToPitch, kToPitch, kPitch },
        { kToStiffness, kToMediaLoss, kStiffness },
        { kToObject1Position, kToObject1Variation, kObject },
        { kToObject2Position, kToObject2Variation, kObject + 4 },
        { kToObject3Position, kToObject3Variation, kObject + 8 },
        { kToPickupAPosition, kToPickupBPosition, kPickupPosition },
        { kToPositionDifference, kToPositionDifference, kPickupPosition, true, -1.0f },
        { kToBothPositions, kToBothPositions, kPickupPosition, true },
        { kToPickupAPan, kToPickupBPan, kPickupPan },
        { kToPanDifference, kToPanDifference, kPickupPan, true, -1.0f },
        { kToBothPans, kToBothPans, kPickupPan, true },
        { kToWaveShapeInScale, kToWaveShapeVariation, kWaveShape },
        { kToFilterCutoff, kToFilterResonance, kCutoff },
        { kToPickupADiversity, kToPickupBDiversity, kDiversity },
        { kToBothDiversities, kToBothDiversities, kDiversity, true },
    };
    pFirst = pSecond = nullptr;
    fFirst = fSecond = 1.0f;
    lPitch = lTarget == kToPitch;
    for (TTarget const& target : kTargets) {
        // For kToObject2Timbre, 12 in a range that starts at 10, this is kObject + 4 + 2. The
        // ranges do not overlap, so at most one entry of the table gets past the next check.
        const long lLine = target.m_lLine + lTarget - target.m_lFrom;
        if (lTarget < target.m_lFrom || lTarget > target.m_lTo || lLine >= m_lBusLines)
            continue;
        pFirst = Line(lLine);
        fSecond = target.m_fSecond;
        if (target.m_bBoth)
            pSecond = Line(lLine + 1);
    }
}

void CMonolithBackplane::SetRouterDest(long i, long lTarget)
{
    // Targets above the menu leave the router as it was, whereas 0 goes on and disconnects both
    // outputs.
    if (i < 0 || i >= kNumRouters || lTarget > Monolith::kToBothDiversities)
        return;
    float *pFirst, *pSecond, fFirst, fSecond;
    long lPitch;
    GetDestBuffer(lTarget, pFirst, pSecond, fFirst, fSecond, lPitch);
    CRouter& router = m_vRouters[i];
    router.SetOutput(0, pFirst);
    router.SetOutput(1, pSecond);
    // The scale of -1 makes the difference targets: what raises the value of the first pickup
    // lowers that of the second by the same amount.
    router.SetScaling(1, fSecond);
    router.SetAmtMode(lPitch);
}
void CMonolithBackplane::SetRouterSource(long i, long lSource)
{
    if (i >= 0 && i < kNumRouters)
        m_vRouters[i].SetInput(0, GetSourceBuffer(lSource));
}
void CMonolithBackplane::SetRouterVia(long i, long lSource)
{
    if (i >= 0 && i < kNumRouters)
        m_vRouters[i].SetModulation(0, GetSourceBuffer(lSource));
}
void CMonolithBackplane::SetRouterMin(long i, float f)
{
    if (i >= 0 && i < kNumRouters)
        m_vRouters[i].SetMin(f);
}
void CMonolithBackplane::SetRouterMax(long i, float f)
{
    if (i >= 0 && i < kNumRouters)
        m_vRouters[i].SetMax(f);
}

void CMonolithBackplane::SetWaveShapeType(long lEntry)
{
    using W = CWaveShaper;
    static constexpr W::eWSType kTypes[] = { W::kOff,     W::kTanh, W::kSine, W::kOff,  W::kOff,     W::kOff,  W::kOff,
                                             W::kLinCube, W::kOff,  W::kOff,  W::kTube, W::kSquared, W::kDiode };
    // Entries outside the table fall back to entry 0, which is kOff, as are the entries without a
    // shape of their own. Entry 10 gives kTube.
    All(&V::SetWaveShapeType, long(kTypes[lEntry > 0 && lEntry < long(std::size(kTypes)) ? lEntry : 0]));
}

// ---- The morph pad

float CMonolithBackplane::GetDistanceToMorphPoint(long lPoint)
{
    float x, y;
    m_Morph.GetMorphPoint(lPoint, x, y);
    // Measured from the pad's own sources, so a movement that the envelope adds does not count.
    return std::hypot(x - m_MorphX.GetValue(true), y - m_MorphY.GetValue(true));
}

void CMonolithBackplane::SetMorphPad(CSource& source, float f)
{
    CModRecorder& recorder = m_aRecorders[0];
    // Only a movement while a key is held starts a recording, and only in the trigger mode
    // kByMovement. The trigger is set before the new value goes to the source.
    if (IsKeyHeld() && m_alTrigger[0] == kByMovement && !recorder.IsRecording())
        recorder.SetRecordTrigger(true);
    source.SetValue(f, false);
}

// lMode: Monolith::EMorphRunMode
void CMonolithBackplane::SetMorphEnvRunMode(long lMode)
{
    using enum Monolith::EMorphRunMode;
    // In kPadOnly the morph reads the pad's lines directly and the two routers are off. With an
    // envelope it reads the lines from kMorphEnvX on, and the routers either write there or, in
    // kEnvAndPad, add their source. In kMorphOff the morph itself is unused.
    const bool bPad = lMode == kPadOnly || lMode == kEnvAndPad;
    m_bMorphEnv = lMode >= kEnvOnly && lMode <= kPointSolo;
    m_bPointSet = lMode == kPointSet || lMode == kPointSolo;
    m_bSolo = lMode == kPointSolo;
    All(&V::SetMorphEnvUsed, m_bMorphEnv);
    for (long i : { 0, 1 }) {
        CRouter& router = m_vRouters[kMorphRouters + i];
        router.SetUsed(m_bMorphEnv);
        router.SetAddMode(bPad ? CRouter::kAddSource : CRouter::kWrite);
        m_Morph.SetInput(i, Line((m_bMorphEnv ? kMorphEnvX : kMorphX) + i));
    }
    m_Morph.SetUsed(m_bMorphEnv || bPad);
    // m_bSolo may have changed above, so the selected point is sent again: the voices get either
    // its number or -1.
    SetMorphEnvSelectedPoint(m_lMorphEnvPoint);
}

void CMonolithBackplane::SetMorphEnvSelectedPoint(long lPoint)
{
    // The point is kept even when it is not held, because a later change to kPointSolo needs it.
    m_lMorphEnvPoint = lPoint;
    All(&V::SetMorphEnvSoloPoint, m_bSolo ? lPoint : -1L);
}

void CMonolithBackplane::SetMorphEnvTime(long lSegment, float f, long lMode)
{
    // Any other mode leaves the time of the segment as it was.
    if (lMode >= 0 && lMode <= 2)
        All(&V::SetMorphEnvTime, lSegment, f, lMode);
}

void CMonolithBackplane::SetMorphDepth(float fDepth, float fModulation)
{
    m_fMorphDepth = fDepth;
    m_fMorphDepthMod = fModulation;
    // Runs to the end of the numbering, so the morph routers have to stay the last ones. A depth
    // of 0.5 with a modulation of 0.25 gives them the limits 0.5 and 0.75.
    for (long i = kMorphRouters; i < kNumRouters; ++i) {
        SetRouterMin(i, fDepth);
        SetRouterMax(i, fDepth + fModulation);
    }
}

void CMonolithBackplane::SetMorphEnvSustainMode(long lMode)
{
    All(&V::SetMorphEnvSustainMode, lMode);
    // The scan is reset only when it is switched on or off; setting the same mode again does not
    // disturb a running one.
    if (const bool bScan = lMode == Monolith::kScan; bScan != m_bScan) {
        m_bScan = bScan;
        m_MorphScan.Reset();
    }
}

void CMonolithBackplane::ProcessScan()
{
    m_MorphScan.Process();
    // Envelope settings go to all voices alike, so voice 0 can supply the path for the scan. It is
    // fetched again only after a change.
    CSegEnvV& env = GetVoice(0).MorphEnv();
    if (!env.GetGraphDirty(-1))
        return;
    float* apPath[] = { m_avScanPath[0].data(), m_avScanPath[1].data() };
    const long lPoints = env.GetGraphData(apPath, long(m_avScanPath[0].size()), -1);
    if (lPoints < 1)
        return;
    // The number of points is set before their places and values. The places start at 0 with a
    // step of 1 / lPoints: 200 points give a step of 0.005.
    m_ScanShaper.SetNumActiveBreakpoints(lPoints);
    m_ScanShaper.SetBreakpoints(0.0f, 1.0f / float(lPoints), true);
    for (long i : { 0, 1 })
        m_ScanShaper.SetValues(i, apPath[i], true);
}

void CMonolithBackplane::PublishMorphPosition()
{
    // The defaults of p are published if a point is held solo or no voice has played yet, so that
    // no old position remains on show.
    TMorphPosition p;
    if (m_bScan && !m_bSolo) {
        p.m_fPosition = m_MorphScan.GetValue(true);
        const float fDuration = GetVoice(0).MorphEnv().GetDuration(&p.m_fNotes);
        p.m_fTime = p.m_fPosition * fDuration;
        // GetDuration has just put the whole length into m_fNotes; here it becomes the part
        // already passed. At position 0.25 a length of 8 becomes 2.
        p.m_fNotes *= p.m_fPosition;
        float* apXY[] = { &p.m_afXY[0], &p.m_afXY[1] };
        m_ScanShaper.ProcessBuffers(&p.m_fPosition, apXY, 1);
        p.m_bOn = true;
    } else if (m_lLastVoice >= 0 && !m_bSolo) {
        p.m_bOn = GetVoice(int(m_lLastVoice)).MorphEnv().GetActPos(p.m_fPosition, p.m_fTime, p.m_fNotes, p.m_afXY);
    }
    m_MorphPosition.Publish(p);
}

long CMonolithBackplane::GetMorphEnvActPos(float& fPosition, float& fTime, float& fNotes, float* pXY)
{
    // Reads what PublishMorphPosition left last and asks no voice. pXY must have room for two
    // values.
    TMorphPosition const& p = m_MorphPosition.Latest();
    fPosition = p.m_fPosition;
    fTime = p.m_fTime;
    fNotes = p.m_fNotes;
    std::copy_n(p.m_afXY, 2, pXY);
    return p.m_bOn;
}

// ---- Control envelopes and recordings

void CMonolithBackplane::SetFreeEnvTime(long lEnv, long lPoint, float f, long lMode)
{
    if (lMode >= 0 && lMode <= 2)
        All(&V::SetFreeEnvTime, lEnv, lPoint, f, lMode);
}

void CMonolithBackplane::SetFreeEnvRunMode(long lEnv, long lMode)
{
    using enum Monolith::EEnvRunMode;
    // The upper and lower limits matter because the mode is not checked again below.
    if (lEnv < 0 || lEnv > 1 || lMode < kByCtrl || lMode > kByCtrlAndEnv)
        return;
    All(&V::SetFreeEnvUsed, lEnv, lMode != kByCtrl);
    // Each control envelope has three routers in a row: the first adds controller and envelope,
    // the next two lead to the targets. The targets read the controller's line in kByCtrl and the
    // line after it in the two other modes.
    const size_t uAdder = lEnv == 0 ? kEnv1Router : kEnv2Router;
    m_vRouters[uAdder].SetUsed(lMode == kByCtrlAndEnv);
    for (size_t i : { uAdder + 1, uAdder + 2 })
        m_vRouters[i].SetInput(0, Line((lEnv == 0 ? kEnvCtrl1 : kEnvCtrl2) + (lMode != kByCtrl)));
}

void CMonolithBackplane::SetFreeEnvUseOriginal(long lEnv, bool bOn)
{
    // Shifted by one, because the morph envelope is -1.
    if (lEnv >= -1 && lEnv <= 1)
        m_abUseOriginal[lEnv + 1] = bOn;
}

void CMonolithBackplane::SetFreeEnvPointDef(long lEnv, long lPoint, long lPosition)
{
    if (CModRecorder* const p = GetRecorder(lEnv))
        p->SetSegmentStart(lPoint, lPosition, false);
}

bool CMonolithBackplane::SetFreeEnvRecordData(long lEnv, long lLength, long lChannels, float* pData, long lKeyOff,
                                              bool bRefresh)
{
    CModRecorder* const p = GetRecorder(lEnv);
    if (!p || !p->SetOrigPath(lLength, lChannels, pData, lKeyOff, bRefresh))
        return false;
    // The result says only whether the recorder took the data; what the refresh returns does not
    // change it.
    if (bRefresh)
        FreeEnvRefresh(lEnv);
    return true;
}

bool CMonolithBackplane::FreeEnvRefresh(long lEnv)
{
    CModRecorder* const p = GetRecorder(lEnv);
    if (!p)
        return false;
    // The morph envelope, and a control envelope whose recording has just finished, get new
    // segments. Otherwise the existing segments are recalculated, and only if something has
    // changed. That calculation runs even when m_abUseOriginal is off, which merely makes the
    // result false.
    if (lEnv == -1 || p->IsRecordingFinished())
        return p->AutoDefineSegments(true);
    return p->IsDirty() && p->CalcRelPath() && m_abUseOriginal[lEnv + 1];
}

void CMonolithBackplane::TakeNewPaths()
{
    for (long lEnv = -1; lEnv <= 1; ++lEnv) {
        CModRecorder& recorder = *GetRecorder(lEnv);
        if (!recorder.TakeNewPaths())
            continue;
        float* apPaths[CModRecorder::kMaxChannels];
        // Segments count from 1, and the first one without a path ends the loop. A path of 100
        // values gets a 0 at index 99; one with a single value stays as it is.
        for (long s = 1, lLength; s <= recorder.GetNumSegments() && recorder.GetRelPath(s, apPaths, lLength); ++s) {
            for (long c = 0; c < recorder.GetNumChannels() && lLength > 1; ++c)
                apPaths[c][lLength - 1] = 0.0f; // or the next segment would begin with an offset
            if (lEnv == -1)
                All(&V::SetMorphEnvMap, s, apPaths, lLength);
            else
                All(&V::SetFreeEnvMap, lEnv, s, apPaths[0], lLength);
        }
    }
}
}
