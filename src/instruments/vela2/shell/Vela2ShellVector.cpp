// Actions on the vector envelope and the matrix as a whole: copy, paste, clear, set out loops
#include "instruments/vela2/Vela2Params.h"
#include "instruments/vela2/shell/Vela2Shell.h"
#include <algorithm>
#include <numeric>

// Carries out menu commands on the whole vector envelope and the modulation matrix, and answers
// editors that ask for or change points. The envelope methods write straight into the synth's
// point array, call SetVectorData afterwards and then bring the knobs into line with the selected
// point. Copies of the envelope and the matrix lie in static memory with a flag that says whether
// they are filled, and pasting does nothing until a copy has been made. Values outside the points
// go through SetParam or ResetToDefault, often in an order that matters.
inline namespace vxdsp {

using C = CCTRLController;
using namespace Vela2Param;

// Being static, these are shared by all shells in the process, so an envelope or matrix copied in
// one can be pasted in another.
TShared<bool> CVela2Shell::m_bStaticVecEnvClipboardOK, CVela2Shell::m_bStaticModMatrixClipboardOK;
CVela2Shell::TPoint CVela2Shell::m_atStaticVecEnvClipboard[];
float CVela2Shell::m_afStaticVecEnvParams[];
CVela2Shell::TRoute CVela2Shell::m_atStaticModMatrixClipboard[];

// Parameters that belong to the envelope, beside its points
static constexpr long m_salVecEnvClipboardFaderIDs[] = { kTimeScale,   kLoopSmooth, kLoopRate, kSelectPoint, kPointSolo,
                                                         kEndSeg,      kSustainSeg, kStopMode, kLoopMode,    kLoopCount,
                                                         kLoopSeg,     kVectorMode, kVectorCurve };

// Vector envelope

static void CopyPlace(CVela2::TVectorSegData& to, CVela2::TVectorSegData const& from) // all but the time
{
    // The whole point is assigned and its own time put back, so a pasted place does not change the
    // length of the envelope.
    const float fTime = to.fTime;
    to = from;
    to.fTime = fTime;
}

void CVela2Shell::DoVectorAction(long lAction)
{
    const long lPoint = m_pSynth->GetSelectedPoint();
    TPoint* const pPoints = m_pSynth->m_atVecSegData;
    switch (lAction) {
    case kDeletePoint: m_pSynth->VecEnvDeleteBreakpoint(lPoint); break;
    case kInsertPoint: m_pSynth->VecEnvInsertBreakpoint(lPoint, 0.5f); break;
    case kCopyPoint:
        // A copy by value, so later edits of the point do not change what is pasted.
        m_CopiedPoint = pPoints[lPoint];
        m_bPointCopied = true;
        EnableEntry(kVectorMenu, kPastePoint, true);
        EnableEntry(kVectorMenu, kPasteToAllPoints, true);
        break;
    case kPastePoint:
    case kPasteToAllPoints:
        // The flag is tested here as well, so the action does not rely on the menu entries being
        // disabled.
        if (!m_bPointCopied)
            break;
        for (long i = 0; i < CVela2Controls::kPoints; ++i)
            if (lAction == kPasteToAllPoints || i == lPoint)
                CopyPlace(pPoints[i], m_CopiedPoint);
        m_pSynth->SetVectorData();
        // The selected point is among those changed in both cases, so its knobs must follow. The
        // time knobs are set only after a single paste, and to the point's own time, which
        // CopyPlace has kept.
        SetVectorFadersFromData(pPoints[lPoint], lAction == kPastePoint, C::kModeHost);
        break;
    case kAverageTime: SetSegmentsToAverageTime(lPoint); break;
    case kInit8: InitLoop(lPoint, 8); break;
    case kInit16: InitLoop(lPoint, 16); break;
    case kClearEnvelope: ClearEnvelope(); break;
    case kCopyEnvelope: CopyEnvelope(); break;
    case kPasteEnvelope: PasteEnvelope(); break;
    default: break;
    }
}

// Gives all segments of the loop, with the way back to its start, their average time. Without a loop: all segments.
void CVela2Shell::SetSegmentsToAverageTime(long lPoint)
{
    enum { kOff, kForward, kBackward };
    const long lMode = long(CtrlValue(kLoopMode)), lSustain = long(CtrlValue(kSustainSeg)),
               lLoop = long(CtrlValue(kLoopSeg));
    // A point's time belongs to the segment that leads to it, so the loop's segments begin one
    // after its first point. With loop point 2 and sustain point 5 they are 3, 4 and 5.
    const long lFirst = lMode == kOff ? 1 : std::min(lSustain, lLoop) + 1;
    const long lLast = lMode == kOff ? long(CtrlValue(kEndSeg)) : std::max(lSustain, lLoop);
    // Happens when loop and sustain point are the same, or when there is no loop and the end point
    // is 0. It also keeps the division below from having no segments.
    if (lLast < lFirst)
        return;
    const bool bWayBack = lMode == kForward || lMode == kBackward;
    // The way back has its time in kLoopSmooth and counts as one more segment. Times of 100, 200
    // and 300 with a way back of 200 give 800 / 4 = 200.
    float fSum = bWayBack ? CtrlValue(kLoopSmooth) : 0.0f;
    for (long i = lFirst; i <= lLast; ++i)
        fSum += m_pSynth->m_atVecSegData[i].fTime;
    const float fAverage = fSum / float(lLast - lFirst + 1 + bWayBack);
    for (long i = lFirst; i <= lLast; ++i) {
        // The point has to be selected first, since the time knob acts on the selected one. What
        // is stored is the value that the control reports, so knob and point agree.
        SetParam(kSelectPoint, float(i));
        SetParam(kTime, fAverage);
        m_pSynth->m_atVecSegData[i].fTime = CtrlValue(kTime); // the knob may have shown it already
    }
    m_pSynth->SetVectorData();
    if (bWayBack)
        SetParam(kLoopSmooth, fAverage);
    // The loop above has moved the selection, so the caller's point is selected again.
    SetParam(kSelectPoint, float(lPoint));
}

// Makes steps that all sound as the selected point does now, to be changed from there
void CVela2Shell::InitLoop(long lPoint, long lSteps)
{
    constexpr float kWholeNote = -20.0f, kStep = -1.0f;
    // Steps and way back together last 2000: 8 steps give 250 each, 16 give 125. The time is read
    // back from the control, so every step matches the way back exactly.
    SetParam(kLoopSmooth, 2000.0f / float(lSteps));
    // Copied before the fill, which may overwrite the selected point itself.
    TPoint point = m_pSynth->m_atVecSegData[lPoint];
    point.fTime = CtrlValue(kLoopSmooth);
    std::fill_n(m_pSynth->m_atVecSegData, lSteps, point);
    m_pSynth->SetVectorData();
    // With 8 steps the end and sustain points are both 7 and the loop returns to 0, so the loop
    // runs through all steps. lSteps must not exceed kPoints.
    const float fLast = float(lSteps - 1);
    for (auto [lIndex, fValue] : { std::pair(kTimeScale, 100.0f),
                                   { kEndSeg, fLast },
                                   { kSustainSeg, fLast },
                                   { kLoopSeg, 0.0f },
                                   { kLoopMode, 1.0f },
                                   { kLoopCount, 0.0f },
                                   { kVectorCurve, kStep },
                                   { kLoopRate, kWholeNote } })
        SetParam(lIndex, fValue);
    // A mode that is already on is kept. Only when it is off is one chosen that uses both mix and
    // pad.
    if (CtrlValue(kVectorMode) == float(kVectorOff))
        SetParam(kVectorMode, float(kVectorMixAndPad));
    SetVectorFadersFromData(point, true, C::kSnap | C::kFilter);
    SetParam(kSelectPoint, 0.0f);
    SetParam(kPointSolo, 0.0f);
}

void CVela2Shell::ClearEnvelope()
{
    // Takes the preset values and not the current ones, because the knobs still show the selected
    // point of the old envelope.
    const auto preset = [this](int iIndex) { return GetController(iIndex)->GetPresetValue(); };
    std::fill_n(m_pSynth->m_atVecSegData, CVela2Controls::kPoints,
                TPoint{ preset(kOscX), preset(kOscY), preset(kPadX), preset(kPadY), preset(kTime) });
    m_pSynth->SetVectorData();
    for (long l : m_salVecEnvClipboardFaderIDs)
        ResetToDefault(l, C::kModeHost);
    m_pSynth->SetVectorFaders(); // the selected point may be the same, but it has changed
}

void CVela2Shell::CopyEnvelope()
{
    // Copies every point, including those beyond the end point, so that a paste replaces the whole
    // array.
    std::copy_n(m_pSynth->m_atVecSegData, CVela2Controls::kPoints, m_atStaticVecEnvClipboard);
    std::transform(std::begin(m_salVecEnvClipboardFaderIDs), std::end(m_salVecEnvClipboardFaderIDs),
                   m_afStaticVecEnvParams, [this](long l) { return CtrlValue(l); });
    // Set last, when points and parameters are both in place.
    m_bStaticVecEnvClipboardOK = true;
}

void CVela2Shell::PasteEnvelope()
{
    // Values and parameter numbers are matched by index alone, so the list and the array must have
    // the same length.
    static_assert(std::size(m_salVecEnvClipboardFaderIDs) == kEnvelopeParams);
    if (!m_bStaticVecEnvClipboardOK)
        return;
    // The points go in before the parameters, because kSelectPoint is among these and makes the
    // knobs show a point. The refresh at the end covers the case where the selection stays the
    // same.
    std::copy_n(m_atStaticVecEnvClipboard, CVela2Controls::kPoints, m_pSynth->m_atVecSegData);
    m_pSynth->SetVectorData();
    for (size_t i = 0; i < kEnvelopeParams; ++i)
        SetParam(m_salVecEnvClipboardFaderIDs[i], m_afStaticVecEnvParams[i]);
    m_pSynth->SetVectorFaders();
}

void CVela2Shell::SetVectorFadersFromData(TPoint const& point, bool bWithTime, long lMode)
{
    const TPoint data = point; // the parameters write into the point that they show
    // Only knobs that the vector mode uses are set: the pad from kVectorPad on, the mix in the two
    // mix modes. The others keep their positions.
    const long lVector = long(CtrlValue(kVectorMode));
    if (lVector >= kVectorPad) {
        SetParam(kPadX, data.fPadX, lMode);
        SetParam(kPadY, data.fPadY, lMode);
    }
    if (lVector == kVectorMix || lVector == kVectorMixAndPad) {
        SetParam(kOscX, data.fX, lMode);
        SetParam(kOscY, data.fY, lMode);
    }
    if (bWithTime) {
        SetParam(kTime, data.fTime, lMode);
        SetParam(kRelTime, data.fTime, lMode);
    }
}

// Matrix

void CVela2Shell::ModMatrixClear()
{
    // Bypass and invert switches lie two apart, the other controls kPerRoute apart. Route 3 thus
    // has its bypass at kRouteBypass + 6.
    for (long r = 0; r < kRoutes; ++r)
        for (long l : { kTarget + r * kPerRoute, // without a target every source can be chosen
                        kRouteBypass + 2 * r, kViaInvert + 2 * r, kSource + r * kPerRoute, kVia + r * kPerRoute,
                        kAmount + r * kPerRoute, kAmountVia + r * kPerRoute })
            ResetToDefault(l, C::kModeHost);
}

void CVela2Shell::ModMatrixClipboardCopy()
{
    for (long r = 0; r < kRoutes; ++r) {
        const long l = r * kPerRoute;
        // Menu values are floats, so half is added before the cut to an integer: 2.9999 gives 3
        // and not 2.
        const auto entry = [this](long lMenu) { return int(CtrlValue(lMenu) + 0.5f); };
        // The values must stand in the order of TRoute's members. The bypass switch is turned
        // round here, so a 0 is kept as active, and the paste turns it back.
        m_atStaticModMatrixClipboard[r] = { CtrlValue(kRouteBypass + 2 * r) == 0.0f,
                                            CtrlValue(kViaInvert + 2 * r) == 1.0f,
                                            entry(kSource + l),
                                            entry(kVia + l),
                                            entry(kTarget + l),
                                            CtrlValue(kAmount + l),
                                            CtrlValue(kAmountVia + l) };
    }
    m_bStaticModMatrixClipboardOK = true;
}

void CVela2Shell::ModMatrixClipboardPaste()
{
    if (!m_bStaticModMatrixClipboardOK)
        return;
    for (long r = 0; r < kRoutes; ++r) {
        TRoute const& route = m_atStaticModMatrixClipboard[r];
        const long l = r * kPerRoute;
        // Clearing the old target first keeps it from restricting the new source. The copied
        // target follows only when source and via are set.
        SetParam(kTarget + l, 0.0f); // without a target every source can be chosen
        SetParam(kRouteBypass + 2 * r, route.m_bActive ? 0.0f : 1.0f);
        SetParam(kViaInvert + 2 * r, route.m_bInverted ? 1.0f : 0.0f);
        SetParam(kSource + l, float(route.m_iSource));
        SetParam(kVia + l, float(route.m_iVia));
        // Surround has more targets, which rest in stereo
        SetParam(kTarget + l, float(route.m_iTarget), C::kModeHost & ~C::kSnap);
        SetParam(kAmount + l, route.m_fAmount);
        SetParam(kAmountVia + l, route.m_fAmountVia);
    }
}

// Properties and notifications of editors

void const* CVela2Shell::GetProperty_VectorEnvTimeStrings()
{
    VXPlugInUserDataCpp_Dictionary points;
    // The end point is included, so the keys run from 0 to GetVecEnvEndSeg(). Without a synth the
    // loop does not start and the dictionary stays empty.
    for (long i = 0; m_pSynth && i <= m_pSynth->GetVecEnvEndSeg(); ++i) {
        char acValue[256], acUnit[32];
        m_pSynth->GetVecEnvTimeString(i, acValue, sizeof acValue, acUnit, sizeof acUnit);
        VXPlugInUserDataCpp_Dictionary texts;
        texts.SetValueForKey(KolxAdopt(KolxStringCreate(acValue)).Get(), "Value");
        texts.SetValueForKey(KolxAdopt(KolxStringCreate(acUnit)).Get(), "Unit");
        points.SetValueForKey(texts, i);
    }
    return points;
}

void const* CVela2Shell::OnGetProperty(void const* pID)
{
    switch (VXPropertyIDCpp(pID).GetMainID()) {
    // The end point is an index, so the number of points is one more: an end point of 7 means 8
    // points. This matches the keys that kPointTimes returns.
    case kNumPoints: return KolxLend(KolxNumberWithLong(m_pSynth ? m_pSynth->GetVecEnvEndSeg() + 1 : 0));
    case kPointTimes: return GetProperty_VectorEnvTimeStrings();
    default: return CPlugInShell::OnGetProperty(pID);
    }
}

void const* CVela2Shell::GetPropertyInfo(void const* pID)
{
    const long lID = VXPropertyIDCpp(pID).GetMainID();
    return lID == kNumPoints || lID == kPointTimes ? VXPlugInUserDataCpp_PropertyInfo(false, true)
                                                   : CPlugInShell::GetPropertyInfo(pID);
}

void CVela2Shell::Notify(long lCode, void const* pData)
{
    // Codes other than these two belong to the base class and are passed on unchanged.
    if (lCode != kInsertsPoint && lCode != kDeletesPoint) {
        CPlugInShell::Notify(lCode, pData);
        return;
    }
    const VXPlugInUserDataCpp_Dictionary data(pData);
    // Both actions need a segment, and inserting also needs a time. A message without them is
    // dropped before the synth is touched.
    if (!m_pSynth || !data.GetObject("segment") || (lCode == kInsertsPoint && !data.GetObject("time")))
        return;
    const long lPoint = data.GetLong("segment");
    // Editors are told of a new number of points only when the synth reports success, so a refused
    // edit causes no update.
    if (lCode == kInsertsPoint ? m_pSynth->VecEnvInsertBreakpoint(lPoint, data.GetFloat("time"))
                               : m_pSynth->VecEnvDeleteBreakpoint(lPoint)) {
        Tell(kNumPoints);
        BroadcastParameterValueChange(kLoopMode, nullptr, false);
    }
}
}
