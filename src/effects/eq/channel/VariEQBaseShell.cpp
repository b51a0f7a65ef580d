/*
 * Builds the parts of a channel equaliser and carries parameter changes to them. OnSetup makes the
 * audio objects, then the parameters, then the dependencies between these. A change takes two
 * ways: ControlChange marks curves for redrawing, adjusts the analyser and requests linear-phase
 * responses, while ControllerChange hands all settings to m_pFX. Both read the bands through Band,
 * so that drawing and sound use the same heard Q. OnExecute chooses the analyser's tap and then
 * processes the block.
 */
#include "effects/eq/channel/VariEQBaseShell.h"
#include "dsp/Units.h"
#include "effects/eq/channel/DEPGainQCoupling.h"
#include "effects/eq/channel/DEPQPointRelY.h"
#include "platform/MainLoop.h"
#include "platform/Preferences.h"
#include <cmath>

inline namespace vxdsp {

using namespace ChannelEQ;

using C = CCTRLController;

static constexpr long kMaxAnalyzerOrder = 13;

CVariEQBaseShell::CVariEQBaseShell(TVariEQModel const& model)
    : CPlugInShell(model.m_pName, model.m_pShortName, nullptr, 0), m_Model(model)
{
    SetPluginInfo(EPlugInID(model.m_lID), model.m_lInfoFlags, s_pEQPath, nullptr);
    m_pWhat = model.m_pWhat;
}

CVariEQBaseShell::~CVariEQBaseShell() = default;

long CVariEQBaseShell::OnSetup()
{
    const float fFs = GetSampleRate();
    const long lChannels = NumOutputChannels();
    const bool bSimple = m_bSimplifyPlugInsForSXdeskoOS;
    // Made before any parameter, because ControlChange and ControllerChange use m_pFX without
    // testing it.
    m_pFX = std::make_unique<CChannelEQ>(fFs, lChannels, IsLinear());
    std::vector<float> vFreqs(size_t(m_Model.m_lGridPoints));
    // Neighbouring points have a constant ratio: 480 points from 20 to 20000 Hz are each about
    // 1.45 % apart. The last index gives exponent 1, so the model needs at least two points.
    for (size_t i = 0; i < vFreqs.size(); ++i)
        vFreqs[i] = float(m_Model.m_fGridFrom * std::pow(double(m_Model.m_fGridTo) / double(m_Model.m_fGridFrom),
                                                         double(i) / double(vFreqs.size() - 1)));
    m_pGrid = std::make_unique<CEQGrid>(std::move(vFreqs), double(fFs));
    if (m_Model.m_bHasAnalyzer) {
        m_pAnalyzer = std::make_unique<CSpectrumAnalyzerFX>(fFs, lChannels, GetMaxFrames(), m_Model.m_lGridPoints,
                                                            int(kMaxAnalyzerOrder));
        // Takes the table from m_pGrid, since vFreqs was moved into it; the grid has to exist
        // first.
        m_pAnalyzer->GetAnalyzer()->SetFrequencyTable(m_pGrid->Freqs());
    }
    // ControlChange returns before its own SetRegionGate for the linear model, so this length
    // stays in force there.
    if (IsLinear())
        SetRegionGate(m_pFX->Linear()->GetLength() + 1024);

    AddControllers(kChannelEQParams);
    // The two tables differ in length, so they cannot be the two results of one conditional
    // argument as on the next line.
    bSimple ? AddControllers(kChannelEQViewFixed) : AddControllers(kChannelEQViewParams);
    AddControllers(lChannels > 1 ? kChannelEQStereoParams : kChannelEQMonoFixed);
    bool bExists = false;
    PrefsSynchronize();
    // PrefsGetBool fills bExists before the right side of && reads it. The window parameter is
    // only adjustable if the preference exists and is true.
    AddControllers(PrefsGetBool("ZivuzUdiru", bExists) && bExists ? kChannelEQWindow : kChannelEQWindowFixed);
    if (!m_pAnalyzer)
        for (int i : { kEQAnalyzer, kEQAnalyzerPosition, kEQAnalyzerResolution, kEQAnalyzerMode, kEQAnalyzerDecay,
                       kEQAnalyzerTop })
            GetController(i)->SetFlag(C::kFlagHidden);
    if (IsLinear() && !bSimple)
        GetController(kEQOversampling)->SetFlag(C::kFlagHidden);
    if (bSimple)
        for (int i : { kEQGainQ, kEQGainQMode })
            GetController(i)->SetFlag(C::kFlagHidden | C::kFlagFixed);

    for (long b = 0; b < kNumEQBands; ++b)
        NewDependency(std::make_unique<CDEPQPointRelY>(
            this, b, kEQHandleY + b,
            std::initializer_list<long>{ EQParam(b, kEQOn), EQParam(b, kEQGain), EQParam(b, kEQQ), kEQWarp,
                                         kEQScaleMode, kEQScaleShift }));
    auto pCoupling = std::make_unique<CDEPGainQCoupling>(this, kEQGainQ, kEQGainQMode);
    // For kEQPeak1 this registers gain 11, Q-Factor 12 and heard Q 1001. All of them must have
    // been added by now, or RegisterControlSet skips the peak.
    for (long b = kEQPeak1; b <= kEQPeak4; ++b)
        pCoupling->RegisterControlSet(EQParam(b, kEQGain), EQParam(b, kEQQ), EQRealQ(b));
    NewDependency(std::move(pCoupling));
    ResetAllControllersToDefaultValue();
    // Comes after the reset, so that the models' fixed values and presets are the ones that
    // remain.
    ApplyFaderRestrictionsIfNeeded();
    if (IsLinear())
        m_pFX->Linear()->WaitOffline();
    return 0;
}

TEQBand CVariEQBaseShell::Band(long b) const
{
    // Gain and Q are read once and passed on, so that the heard Q belongs to the gain returned
    // with it, even if another thread moves them.
    const float fGain = CtrlValue(EQParam(b, kEQGain)), fQ = CtrlValue(EQParam(b, kEQQ));
    return { CtrlValue(EQParam(b, kEQOn)) != 0.0f, CtrlValue(EQParam(b, kEQFreq)), fGain,
             IsEQPeak(b) ? RealQ(b, fGain, fQ) : fQ };
}

// The heard Q, rounded to the steps of the parameter that shows it. The parameter itself may lag while gain and Q move
// on two threads.
float CVariEQBaseShell::RealQ(long b, float fGain, float fQ) const
{
    float fReal = fQ * CDEPGainQCoupling::QScale(fGain, CtrlValue(kEQGainQ), CtrlValue(kEQGainQMode));
    C const* const pShown = GetController(EQRealQ(b));
    // If the parameter is missing or the value cannot be mapped, the unrounded Q stays.
    if (long lPosition = 0; pShown && pShown->MapValueToFaderPos(fReal, lPosition))
        pShown->MapFaderPosToValue(lPosition, fReal);
    return fReal;
}

TEQBands CVariEQBaseShell::Bands() const
{
    TEQBands bands;
    for (long b = 0; b < kNumEQBands; ++b)
        bands[b] = Band(b);
    return bands;
}

// Answers 0 as long as OnSetup has not made m_pFX.
long CVariEQBaseShell::GetProcessDelay() { return m_pFX ? m_pFX->GetDelay(CtrlValue(kEQOversampling) == 2.0f) : 0; }

void CVariEQBaseShell::SetBandDirty(long b)
{
    // Set before the broadcast, so that a listener that fetches the curve at once finds it marked.
    m_abBandDirty[b] = true;
    if (HasPlugInUser() && IsMainThread()) { // property IDs allocate; for other threads UserIdle tells
        const KolxReleaseScope scope;
        BroadcastPropertyChange(MakeCompletePropertyID(kEQPropCurve, b), nullptr, false);
    }
}

void CVariEQBaseShell::SetAllBandsDirty()
{
    for (TShared<bool>& bDirty : m_abBandDirty)
        bDirty = true;
}

void CVariEQBaseShell::ControlChange(long lIndex)
{
    const bool bRealQ = lIndex >= kEQRealQ && lIndex < kEQHandleY;
    if (bRealQ || lIndex < kEQMasterGain) {
        // Undoes EQParam and EQRealQ: 14 gives (14 - 1) / 4 = 3, which is kEQPeak2, and 1002 gives
        // the same band.
        const long lBand = bRealQ ? kEQPeak1 + lIndex - kEQRealQ : (lIndex - kEQBands) / 4;
        SetBandDirty(lBand);
        if (IsLinear())
            return m_pFX->Linear()->Update([this] { return Bands(); });
        bool bHeard = false;
        // All bands are looked at, because the gate depends on whether any is still heard, not on
        // the one that changed. At 48000 Hz the gate is 9600 frames, and 0 if every band is off or
        // flat.
        for (long b = 0; b < kNumEQBands; ++b)
            bHeard |= Band(b).IsHeard();
        SetRegionGate(bHeard ? long(GetSampleRate() * 0.2f) : 0);
        return;
    }
    CSpectrumAnalyzer* const pAnalyzer = m_pAnalyzer ? m_pAnalyzer->GetAnalyzer() : nullptr;
    const float fValue = CtrlValue(lIndex);
    switch (lIndex) {
    case kEQMasterGain:
    case kEQVisualizeGain:
    case kEQAnalyzer: m_bGraphDirty = true; break;
    case kEQAnalyzerTop:
    case kEQAnalyzerRange: TellProperty(kEQPropAnalyzerLabels); break;
    case kEQOversampling:
        if (IsLinear())
            break;
        SetAllBandsDirty();
        // GetProcessDelay depends on this parameter, so the host has to ask again.
        SetProcessDelayChanged();
        break;
    case kEQScaleMode:
    case kEQScaleShift:
        SetAllBandsDirty();
        for (long l : { kEQPropAllCurves, kEQPropLevelGridLines, kEQPropGainLabels, kEQPropZeroDBRelY })
            TellProperty(l);
        break;
    case kEQAnalyzerResolution: // the order of the transform, and behind the decimal point that of the overlap
        if (pAnalyzer) {
            pAnalyzer->SetOrder(long(fValue));
            // 12.2 gives order 12 and overlap 1 << 2 = 4. Adding 0.49 before cutting off the
            // decimals makes up for a fraction stored slightly too small, such as 1.99999 for 2.
            pAnalyzer->SetOverlap(1L << long((fValue - std::floor(fValue)) * 10.0f + 0.49f));
        }
        break;
    case kEQAnalyzerMode:
        if (pAnalyzer)
            fValue != 0.0f ? pAnalyzer->StartAveraging() : pAnalyzer->StopAveraging();
        break;
    case kEQAnalyzerDecay:
        if (pAnalyzer) {
            pAnalyzer->SetPeakDecay(fValue);
            pAnalyzer->SetAverageDecay(fValue);
        }
        break;
    case kEQWindowType:
        if (pAnalyzer)
            pAnalyzer->SetWindowType(long(fValue));
        break;
    }
}

// Sets everything again whichever parameter changed, so the argument is not needed.
void CVariEQBaseShell::ControllerChange(CCTRLController*)
{
    for (long b = 0; b < kNumEQBands; ++b)
        m_pFX->SetBand(b, Band(b));
    m_pFX->SetMasterGain(GainFromDb(CtrlValue(kEQMasterGain)));
    m_pFX->SetDoubleRate(CtrlValue(kEQOversampling) == 2.0f);
    m_pFX->SetProcessing(CChannelEQ::EProcessing(long(CtrlValue(kEQProcessing))));
}

void CVariEQBaseShell::OnReset()
{
    if (IsLinear())
        m_pFX->Linear()->WaitOffline(); // the next block may be live
    m_pFX->Reset();
    if (!m_pAnalyzer)
        return;
    m_pAnalyzer->Reset();
    // Averaging is started again after the analyser's reset, since ControlChange only does so when
    // the mode itself changes.
    if (CtrlValue(kEQAnalyzerMode) != 0.0f)
        m_pAnalyzer->GetAnalyzer()->StartAveraging();
    m_pAnalyzer->SetDirty();
}

void CVariEQBaseShell::OnExecute(TProcessInfo* pInfo)
{
    if (IsLinear())
        m_pFX->Linear()->WaitOffline();
    // Without an editor the analyser is only needed if its levels never decay
    const bool bListens =
        m_pAnalyzer && CtrlValue(kEQAnalyzer) != 0.0f && (HasPlugInUser() || CtrlValue(kEQAnalyzerDecay) == 0.0f);
    // Set for each block before Process, so that opening an editor or switching the analyser takes
    // effect with the next one.
    m_pFX->SetAnalyzer(m_pAnalyzer.get(),
                       bListens ? CChannelEQ::ETap(long(CtrlValue(kEQAnalyzerPosition))) : CChannelEQ::kTapOff);
    m_pFX->Process(pInfo);
}
}
