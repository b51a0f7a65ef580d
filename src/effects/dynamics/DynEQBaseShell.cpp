/*
 * Connects the parameters, curves and meters of a plug-in with two cores of the same kind. m_pFX
 * processes the sound and gets its parameters through EngineChange; m_pShown gets them from the
 * controls just before a curve is drawn. Both go through Tell, which translates the indices.
 * MakeCore has to run before a reset, processing or a request for a curve, as these use the cores
 * without a check.
 */
#include "effects/dynamics/DynEQBaseShell.h"
#include "framework/MeterInfo.h"

inline namespace vxdsp {

CDynEQBaseShell::CDynEQBaseShell(char const* pName, char const* pShortName, EPlugInID eID, float fRange)
    : CPlugInShell(pName, pShortName, pName, 0), m_fRange(fRange)
{
    SetPluginInfo(eID, kHasEditor, s_pUnderDevelopmentPath, nullptr);
}

void CDynEQBaseShell::MakeCore(long lMaxBands)
{
    for (auto* p : { &m_pFX, &m_pShown })
        *p = std::make_unique<CDynEQFX>(GetSampleRate(), GetNumChannelsOnInputBus(1), NumOutputChannels(),
                                        GetMaxFrames(), lMaxBands, kGraphPoints);
    // Only the core that processes sound gets the meters; the one for drawing isn't connected to
    // them.
    const UISyncManager::Session session(UISyncManager::SharedInstance(0));
    m_Meters.Define(CDynEQFX::kLevel, "DynEQDetectorLevel", -30.0, 12.0, -12.0, kSyncMaximum, 20.0);
    m_Meters.Define(CDynEQFX::kGain, "DynEQTargetGain", double(-m_fRange), double(m_fRange), 0.0, kSyncMinimum, 20.0);
    m_pFX->m_pSyncValues = &m_Meters;
}

// Worked out from the controls and not asked of the core, so the answer doesn't depend on whether
// the core has received a change yet. 10 ms at 48 kHz are 480 frames; before MakeCore it is 0.
long CDynEQBaseShell::GetProcessDelay()
{
    return m_pFX ? CDynEQ::DelayWith(GetSampleRate(), CtrlValue(kLookahead), CtrlValue(kZeroLatency) != 0.0f) : 0;
}

void CDynEQBaseShell::OnReset()
{
    m_pFX->Reset();
    m_fPreviewGain = 0.0f;
    m_bTouched = false;
}

// A preview of 0 means none, so with "Gain Max" at 0 the curve goes on showing the present gain.
void CDynEQBaseShell::PreviewGain()
{
    m_fPreviewGain = CtrlValue(kGainMax);
    Redraw(kEQCurve);
}

void CDynEQBaseShell::ControlChange(long lIndex)
{
    if (lIndex == kGainMax)
        PreviewGain();
    else if (lIndex == kLookahead || lIndex == kZeroLatency)
        SetProcessDelayChanged();
}

// The indices of the controls differ from those of CDynEQ and can't be passed on as they are: 11
// is the lookahead here but the ratio there. Indices without a case do nothing.
void CDynEQBaseShell::Tell(CDynEQFX& fx, long lIndex, float fValue)
{
    switch (lIndex) {
    case kMonitor: fx.Coefficients(CDynEQ::kMonitor, fValue); break;
    case kThreshold: fx.Coefficients(CDynEQ::kThreshold, fValue); break;
    case kGainRatio: fx.Coefficients(CDynEQ::kRatio, fValue); break;
    case kGainMax: fx.Coefficients(CDynEQ::kRange, fValue); break;
    case kLookahead: fx.Coefficients(CDynEQ::kLookahead, fValue); break;
    case kRelease: fx.Coefficients(CDynEQ::kRelease, fValue); break;
    case kZeroLatency: fx.SetZeroLatency(fValue != 0.0f); break;
    }
}

void CDynEQBaseShell::Notify(long lCode, void const* pData)
{
    switch (lCode) {
    case kNewsTouchBegins: m_bTouched = true; break;
    case kNewsTouchEnds: m_bTouched = false; break;
    case kEditorSize: break; // nothing here depends on it
    case kDragsGain:
    case kDragsThreshold:
        // Data that isn't a number is ignored. The position goes to the controller and not
        // straight to the core.
        if (CCTRLController* p = GetController(lCode == kDragsGain ? kGainMax : kThreshold);
            p && KolxCast<__KolxNumber>(pData))
            p->SetFaderPosition(LongFromKolxNumber(pData));
        break;
    default: CPlugInShell::Notify(lCode, pData);
    }
}

void const* CDynEQBaseShell::MakeCurve(float const* pValues, float fScale, float fOffset)
{
    float aY[kGraphPoints];
    for (long i = 0; i < kGraphPoints; ++i)
        aY[i] = pValues[i] * fScale + fOffset;
    __KolxDictionary* pCurve = __KolxDictionary::CreateMutable();
    pCurve->Put("y", __KolxData::Create(aY, long(sizeof aY)));
    return KolxLend(pCurve);
}

void const* CDynEQBaseShell::OnGetProperty(void const* pID)
{
    const long lMain = VXPropertyIDCpp(pID).GetMainID();
    if (lMain != kDetectorCurve && lMain != kEQCurve)
        return CPlugInShell::OnGetProperty(pID);
    // The core for drawing isn't told of single changes, so it gets all parameters anew each time.
    // The gains of the moment come from m_pFX.
    for (int i = 1; i < GetNumControllers(); ++i)
        if (GetController(i))
            Tell(*m_pShown, i, CtrlValue(i));
    // The values are half the response in dB, so with a range of 42 a response of 42 dB arrives as
    // 21 and becomes 21 / 42 + 0.5 = 1, while 0 dB lies at 0.5.
    return MakeCurve(m_pShown->GetGraphData(lMain == kEQCurve, kGraphPoints, m_fRange, m_fPreviewGain, *m_pFX),
                     1.0f / m_fRange, 0.5f);
}

void const* CDynEQBaseShell::GetPropertyInfo(void const* pID)
{
    const long lMain = VXPropertyIDCpp(pID).GetMainID();
    return lMain == kDetectorCurve || lMain == kEQCurve
               ? static_cast<void const*>(VXPlugInUserDataCpp_PropertyInfo(false, true))
               : CPlugInShell::GetPropertyInfo(pID);
}

void const* CDynEQBaseShell::GetSyncValueInfo(void const* pID)
{
    switch (VXSyncValueIDCpp(pID).GetIndex()) {
    case 0: return MeterInfo("DetectorLevel", -30.0, 12.0, m_Meters.ID(CDynEQFX::kLevel));
    case 1: return MeterInfo("EQTargetGain", -24.0, 24.0, m_Meters.ID(CDynEQFX::kGain));
    default: return nullptr;
    }
}
}
