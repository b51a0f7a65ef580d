/*
 * Connects the parameters of the bass amplifier with the CBassAmp2Rig that makes the sound.
 * OnSetup builds the rig, then the controllers and their rules. ControlChange handles what follows
 * on the parameter side, such as trims, latency and the compressor's remembered knobs.
 * EngineChange passes single values to the devices, and ControllerChange sets what depends on
 * several parameters; EngineChange has to come first, because it leaves m_lAmp and m_bNewAmp for
 * ControllerChange. Settings also carry the compressor's knobs for both attacks, and the idle
 * methods feed the meters.
 */
#include "effects/amps/bass/BassAmp2Shell.h"
#include "dsp/Units.h"
#include "effects/amps/AmpDataSource.h"
#include "effects/amps/AmpSettings.h"
#include "effects/amps/bass/BassAmp2Params.h"
#include "effects/amps/bass/BassAmp2Rules.h"
#include "framework/MeterInfo.h"
#include "params/CTRLMenu.h"
#include "platform/Preferences.h"
#include <algorithm>
#include <cmath>
#include <limits>

inline namespace vxdsp {

using namespace BassAmp2;

using C = CCTRLController;
static constexpr uint32_t kMobileTag = SettingTag("ZIDe"), kCompressorTag = SettingTag("UCMP");
static constexpr long kCabinets[] = { 26, 27, 28, 31, 30, 29 };         // for the speaker menu's first six entries
static constexpr float kNone = std::numeric_limits<float>::quiet_NaN(); // no value waits

template <long N> CBassAmp2Shell::TDeviceValues<N>::TDeviceValues()
{
    std::fill(m_afValues, std::end(m_afValues), kNone);
}
// Takes only finite numbers, because NaN marks an empty slot. A second value for the same
// parameter replaces one that still waits.
template <long N> bool CBassAmp2Shell::TDeviceValues<N>::Put(long lParam, float fValue)
{
    const bool bFits = lParam >= 0 && lParam < N && std::isfinite(fValue);
    if (bFits)
        m_afValues[lParam] = fValue;
    return bFits;
}
template <long N> void CBassAmp2Shell::TDeviceValues<N>::Take(auto& device)
{
    // Exchange fetches the value and empties the slot in one step. A value that Put stores between
    // the test and the exchange is still delivered now, and a later one waits for the next call.
    for (long i = 0; i < N; ++i)
        if (!std::isnan(m_afValues[i]))
            device.Coefficients(i, m_afValues[i].Exchange(kNone));
}

CBassAmp2Shell::CBassAmp2Shell()
    : CPlugInShell("Bass Amp Jigsaw", "Bass Amp", nullptr, 0),
      m_AttackKnobs(*this, { kCompAttack }, { kCompAmount, kCompGain })
{
    SetPluginInfo(EPlugInID(297), kHasEditor | kHasSimpleEditor, s_pAmpModelingPath, nullptr);
    m_pWhat = "bass amps, cabinets, microphones, direct box";
}
long CBassAmp2Shell::GetNumControllers() const { return kNumParams; }
std::vector<int> CBassAmp2Shell::GetMostImportantParameterIDs() { return { kModel, kGain, kOutput }; }
void CBassAmp2Shell::GetSyncCtrlIDs(std::vector<int>& vIDs) // first those that change others
{
    vIDs = { kModel, kAmp, kChannel, kCompAttack };
}

static bool HasPedal(long lAmp) { return lAmp == kClassicAmp || lAmp == kClassicAmp + 1; }
long CBassAmp2Shell::AmpNumber() const { return std::lround(CtrlValue(kAmp) + CtrlValue(kChannel)); }
long CBassAmp2Shell::AmpLatency() const
{
    // Must use the same two conditions as SetPedal and SetSwitches in ControllerChange, or the
    // reported delay wouldn't match the devices that run.
    return m_pRig->AmpLatency(HasPedal(AmpNumber()), CtrlValue(kSpeaker) != float(kPreAmpOut));
}
// 0 before OnSetup has made the rig, and while compensation is off. ControllerChange also delays
// the direct sound by this number, so that it stays in step with the amplifier.
long CBassAmp2Shell::GetProcessDelay() { return m_pRig && CtrlValue(kCompensation) != 0.0f ? AmpLatency() : 0; }

float CBassAmp2Shell::TrimGain(int iIndex) const { return GainFromDb(CtrlValue(iIndex)); }

long CBassAmp2Shell::OnSetup()
{
    if (NumInputChannels() != NumOutputChannels() || NumOutputChannels() < 1)
        return kErrChannelCounts;
    m_pRig = std::make_unique<CBassAmp2Rig>(GetSampleRate(), NumInputChannels(), this, IsRenderQualityOne());
    {
        const UISyncManager::Session session(UISyncManager::SharedInstance(0));
        m_Meters.Define(0, "CompressorGainReduction", 0.0, 10.0, 0.0, kSyncMaximum);
        m_pRig->m_Compressor.m_Meters.m_Reduction = m_Meters.ID(0);
    }
    using P = CCompressorBase;
    CCompressor& compressor = m_pRig->m_Compressor;
    compressor.SetType(-1, CCompressor::eDBX);
    // These stay as they are; threshold, ratio and make-up gain follow the knobs in
    // ControllerChange.
    const std::pair<long, float> aFixed[] = { { P::kKnee, 0.7f },           { P::kReleaseFactor, 1.0f },
                                              { P::kAutoGainPointDb, -10.0f }, { P::kDetector, 1.0f },
                                              { P::kClipMode, 0.0f } };
    for (auto [lParam, fValue] : aFixed)
        compressor.Coefficients(-1, lParam, fValue);

    AddControllers(BassAmp2Params());
    AddControllers(BassAmp2HostParams(m_bFull));
    bool bExists = false;
    if (PrefsGetBool("BassAmp2GainSliders", bExists) && bExists)
        for (int i : { kPreGain, kPreampTrim, kPowerTrim, kOutTrim, kToCabinet })
            GetController(i)->ClrFlag(C::kFlagHidden);
    for (int i = 0; i < int(std::size(kCabinets)); ++i)
        if (!IsCabinetAvailable(kCabinets[i]))
            static_cast<CCTRLMenu*>(GetController(kSpeaker))->EnableValue(float(i), false, false, false);
    auto* pModel = static_cast<CCTRLMenu*>(GetController(kModel));
    pModel->EnableValue(-1.0f, false, false, false);
    pModel->EnableValue(0.0f, false, false, false);
    NewDependency(std::make_unique<CDEPMacroModelBass>(this, m_bFull));

    // The defaults would overwrite the parts of the rig, so the model is set after them. The
    // dependency has to exist by then, because it turns the model into parts.
    ResetAllControllersToDefaultValue();
    pModel->SetValue(1.0f, C::kModeReset); // sets its amplifier and cabinet, too
    if (!m_bFull) {
        static constexpr long kFree[] = { kGain,       kBass, kMids,   kTreble, kCompAmount,
                                          kCompAttack, kComp, kMaster, kOutput, kModel };
        static constexpr EFaderRestrictions::TValue kFixed[] = { { kChannel, 0 }, { kBright, 0 }, { kLow, 0 },
                                                                 { kMidRange, 1 }, { kHigh, 0 }, { kToneOn, 1 },
                                                                 { kEQ, 0 } };
        ApplyFaderRestrictions({ long(std::size(kFree)), kFree, long(std::size(kFixed)), nullptr, kFixed });
        for (int i : { kMix, kDIGain, kDITone }) { // shown, but hosts can't turn them
            GetController(i)->SetFlag(C::kFlagFixed | C::kFlagTakenOver);
            GetController(i)->ClrFlag(C::kFlagHidden);
        }
    }
    // Comes last, because TimedIdle uses the rig and the controllers.
    RegisterForTimedIdle();
    return 0;
}

// Each amplifier needs its own levels before and behind its devices
void CBassAmp2Shell::PresetTrims()
{
    static constexpr struct
    {
        float m_aIn[2], m_fPreamp, m_fPower, m_fOut; // dB
    } kTrims[] = { { { -6, -18 }, 20, -18, 18 }, { { -9, -4 }, 15, -15, 6 }, { { 12, 0 }, 12, -12, 9 } };
    // Two channels share a row and differ only in the gain before the preamp. Amplifier number 4
    // becomes 3, which picks row 1 and m_aIn[1], -4 dB. The clamp keeps numbers out of range
    // inside the table.
    const long lAmp = std::clamp(AmpNumber() - 1, 0L, kNumBassAmps - 1);
    const auto& trims = kTrims[lAmp / 2];
    SetParam(kPreGain, trims.m_aIn[lAmp % 2]);
    SetParam(kPreampTrim, trims.m_fPreamp);
    SetParam(kPowerTrim, trims.m_fPower);
    SetParam(kOutTrim, trims.m_fOut);
}

void CBassAmp2Shell::ShowEQType()
{
    const bool bParametric = CtrlValue(kEQType) != 0.0f;
    // Seven graphic sliders start at kGraphic, and the six parameters after them belong to the
    // parametric equaliser. A parameter is hidden if both sides of the comparison agree: with
    // bParametric true, those are the graphic ones.
    for (int i = kGraphic; i < kParametric + 6; ++i)
        SetControllerHidden(i, bParametric == (i < kParametric));
    AutomationCallback(-1, kHintDescriptionsChanged, -1, kSourceLibrary);
}

void CBassAmp2Shell::ControlChange(long lIndex)
{
    const long lAttack = CtrlValue(kCompAttack) != 0.0f;
    if (CtrlValue(kComp) == 0.0f) // the meter needs a last update, because UserIdle stops sending them
        BroadcastPropertyChange(MakePropertyID(kMeterProperty), nullptr, false);
    switch (lIndex) {
    // These can change the latency: the amplifier decides about the pedal, the speaker about the
    // power stage.
    case kAmp:
    case kChannel: PresetTrims(); [[fallthrough]];
    case kSpeaker:
    case kCompensation: SetProcessDelayChanged(); break;
    case kCompAmount: m_aaCompressor[lAttack][kAmount] = CtrlValue(kCompAmount); break;
    case kCompGain: m_aaCompressor[lAttack][kMakeUp] = CtrlValue(kCompGain); break;
    case kCompAttack: { // each attack has its own values for the knobs
        // Row lAttack is already that of the new attack. The other row keeps the old knobs,
        // because the two cases above stored them when they changed.
        const float fAmount = m_aaCompressor[lAttack][kAmount], fMakeUp = m_aaCompressor[lAttack][kMakeUp];
        SetParam(kCompAmount, fAmount);
        SetParam(kCompGain, fMakeUp);
        break;
    }
    case kEQType: ShowEQType(); break;
    default: break;
    }
}

long CBassAmp2Shell::MapCabinetFader2Speaker(float fValue)
{
    // The conversion to long cuts off the fraction: 3.0 gives 31, and -0.5 still gives entry 0,
    // which is 26. NaN and the entries without a cabinet fail the test and give 0.
    return fValue > -1.0f && fValue < float(std::size(kCabinets)) ? kCabinets[long(fValue)] : 0;
}
// The place in the table is the device's parameter number, the entry its controller. -1 marks
// parameters that these maps don't connect.
static constexpr long kAmpFaders[CBassAmp2FX::kNumParams] = { kAmp,  kBright,   kGain,   -1,    kBass, kLow,
                                                              kMids, kMidRange, kTreble, kHigh, -1,    kMaster };
long CBassAmp2Shell::MapFader2AmpPara(long lFader)
{
    const auto* const p = std::find(kAmpFaders, std::end(kAmpFaders), lFader);
    // Without the test for 0, a fader of -1 would find the first gap in the table.
    return lFader >= 0 && p != std::end(kAmpFaders) ? p - kAmpFaders : -1;
}
long CBassAmp2Shell::MapAmpPara2Fader(long lParam)
{
    return lParam >= 0 && lParam < long(std::size(kAmpFaders)) ? kAmpFaders[lParam] : -1;
}
void CBassAmp2Shell::SetAmpParameter(long lParam, float fValue)
{
    // The mute comes before the value can reach the device. Put only leaves it in m_AmpValues,
    // from where ControllerChange takes it.
    if (lParam == CBassAmp2FX::kModel || lParam == CBassAmp2FX::kToneOn)
        SetMute();
    if (m_AmpValues.Put(lParam, fValue))
        ControllerChanged();
}
void CBassAmp2Shell::SetCabinetParameter(long lParam, float fValue)
{
    if (m_CabinetValues.Put(lParam, fValue))
        ControllerChanged();
}
void CBassAmp2Shell::SetDIParameter(long lParam, float fValue)
{
    if (m_DIValues.Put(lParam, fValue))
        ControllerChanged();
}
void CBassAmp2Shell::SetGraphParEQActive(float fValue)
{
    if (m_pRig)
        SetParam(kEQ, fValue != 0.0f ? 1.0f : 0.0f);
}

// Parameters that need a mute, or belong to one device only. ControllerChange sets the rest.
void CBassAmp2Shell::EngineChange(long lIndex, float fValue)
{
    using A = CBassAmp2FX;
    using D = CBassAmp2DIFX;
    using S = CSpeakerAndMicFX;
    CBassAmp2FX& amp = m_pRig->m_Amp;
    switch (lIndex) {
    case kAmp:
    case kChannel:
        // Both parameters make one number, which ControllerChange needs later for the pedal and
        // the power stage. m_bNewAmp makes it reset and fade in the amplifier.
        m_lAmp = AmpNumber();
        m_bNewAmp = true;
        return amp.Coefficients(A::kModel, float(m_lAmp));
    case kToneOn: m_bNewAmp = true; return amp.Coefficients(A::kToneOn, fValue);
    case kBright: return amp.Coefficients(A::kBright, fValue);
    case kGain: return amp.Coefficients(A::kGain, fValue);
    case kBass: return amp.Coefficients(A::kBass, fValue);
    case kLow: return amp.Coefficients(A::kLow, fValue);
    case kMids: return amp.Coefficients(A::kMids, fValue);
    case kMidRange: return amp.Coefficients(A::kMidRange, fValue);
    case kTreble: return amp.Coefficients(A::kTreble, fValue);
    case kHigh: return amp.Coefficients(A::kHigh, fValue);
    case kDIGain: return m_pRig->m_Direct.Coefficients(D::kGain, fValue);
    case kDIHighCut: return m_pRig->m_Direct.Coefficients(D::kHighCut, fValue);
    // Off is sent as a tone of 0: with the knob at 5, kDIToneOn at 0 sends 0, and at 1 it sends 5
    // again.
    case kDITone: m_fTone = fValue; [[fallthrough]];
    case kDIToneOn: return m_pRig->m_Direct.Coefficients(D::kTone, CtrlValue(kDIToneOn) != 0.0f ? m_fTone : 0.0f);
    case kEQPosition: return m_pRig->SetEQBehindCompressor(fValue != 0.0f);
    case kSpeaker: return m_pRig->m_Speaker.Coefficients(S::kCabinet, float(MapCabinetFader2Speaker(fValue)));
    case kMicrophone: return m_pRig->m_Speaker.Coefficients(S::kMicrophone, fValue);
    case kPositionX: return m_pRig->m_Speaker.Coefficients(S::kPositionX, fValue);
    case kPositionZ: return m_pRig->m_Speaker.Coefficients(S::kPositionZ, fValue);
    case kOutput: return SetOutputGain(GainFromDb(fValue));
    default: return;
    }
}

void CBassAmp2Shell::ControllerChange(CCTRLController*)
{
    using P = CCompressorBase;
    // Amplifiers 1 and 2 make family 0, 3 and 4 family 1, 5 and 6 family 2.
    const long lSpeaker = long(CtrlValue(kSpeaker)), lFamily = (m_lAmp - 1) / 2;
    const bool bHard = CtrlValue(kCompAttack) != 0.0f;
    m_AmpValues.Take(m_pRig->m_Amp);
    m_CabinetValues.Take(m_pRig->m_Speaker);
    m_DIValues.Take(m_pRig->m_Direct);
    m_pRig->SetTrims(TrimGain(kPreGain), TrimGain(kPreampTrim));
    m_pRig->SetPedal(m_lAmp);
    m_pRig->SetSwitches(CtrlValue(kEQ) != 0.0f, CtrlValue(kComp) != 0.0f, lSpeaker != kPreAmpOut);
    m_pRig->SetMix(0.01f * CtrlValue(kMix));
    m_pRig->SetDirectDelay(GetProcessDelay());

    m_pRig->m_Power.SetTrims(TrimGain(kPowerTrim), TrimGain(kOutTrim));
    m_pRig->m_Power.SetMaster(lFamily, CtrlValue(kMaster));
    // The four modern speakers give cabinet 0, kClassic8x10 gives 4 - 3 = 1, kFlipTop1x15 gives 2,
    // and the outputs without a cabinet give -1.
    m_pRig->m_Power.SetCabinet(lFamily,
                               lSpeaker < kClassic8x10   ? 0
                               : lSpeaker < kPowerAmpOut ? lSpeaker - kModernDistant
                                                         : -1,
                               CtrlValue(kToCabinet));

    m_pRig->m_Compressor.Coefficients(-1, P::kThresholdDb, bHard ? -24.0f : -16.0f);
    // Amount 0 gives a ratio of 1, which doesn't compress, and 10 gives 10. The make-up gain is 0
    // dB with its knob at 5, and -12 dB at 0.
    m_pRig->m_Compressor.Coefficients(-1, P::kRatio, 1.0f + 0.9f * CtrlValue(kCompAmount));
    m_pRig->m_Compressor.Coefficients(-1, P::kMakeUpDb, 2.4f * CtrlValue(kCompGain) - 12.0f);

    CBassAmp2GraphParEQFX::TSettings eq;
    eq.m_bParametric = CtrlValue(kEQType) != 0.0f;
    for (int i = 0; i < CBassAmp2GraphParEQFX::kBands; ++i)
        eq.m_aGains[i] = CtrlValue(kGraphic + i);
    for (int i = 0; i < CBassAmp2GraphParEQFX::kMovingBands; ++i) {
        const int iFirst = kParametric + 3 * i;
        eq.m_aMoving[i] = { CtrlValue(iFirst), CtrlValue(iFirst + 1), CtrlValue(iFirst + 2) };
    }
    m_pRig->m_EQ.Set(eq);

    // Comes after the setters, because BeginAmp lets the glides jump to the targets that were just
    // set.
    if (m_bNewAmp) // the output is muted now, so all levels may jump
        m_pRig->BeginAmp();
    m_bNewAmp = false;
}

CStoredSetting CBassAmp2Shell::MakeSetting()
{
    CStoredSetting setting = PlainSetting();
    setting.AddRecord(m_bFull ? uint32_t(kEditionFull) : kMobileTag);
    // The floats follow their tag attack by attack, and OnSetSettings relies on that order.
    setting.AddRecord(kCompressorTag);
    for (auto const& aCompressor : m_aaCompressor)
        for (float f : aCompressor)
            setting.AddFloat(f);
    return setting;
}

bool CBassAmp2Shell::OnSetSettings(void const* pBlob, long lSize, long lFlags)
{
    const CStoredSetting setting(pBlob, lSize);
    // The test comes first, so that a refused setting leaves the parameters as they were.
    if (!m_bFull && FindEdition(setting) == kEditionFull)
        return false;
    if (!CPlugInShell::OnSetSettings(pBlob, lSize, lFlags))
        return false;
    GetController(kPage)->SetValue(CtrlValue(kPage), C::kModeLoad); // updates "Model"
    if (GetController(kCompAmount)->ValueLoadingBlockedByRestriction())
        return true;
    const std::span<unsigned char const> record = setting.Record(kCompressorTag);
    float aCompressor[2 * kNumCompressor];
    // The loaded knobs fill both attacks first, in case the setting has no record for them or too
    // short a one. i / kNumCompressor is the attack, and the remainder tells amount from gain.
    for (int i = 0; i < 2 * kNumCompressor; ++i)
        aCompressor[i] = CtrlValue(i % kNumCompressor == kAmount ? kCompAmount : kCompGain);
    if (record.size() >= sizeof aCompressor)
        std::memcpy(aCompressor, record.data(), sizeof aCompressor);
    for (int i = 0; i < 2 * kNumCompressor; ++i)
        m_aaCompressor[i / kNumCompressor][i % kNumCompressor] = aCompressor[i];
    // Puts the values for the loaded attack on the knobs.
    ControlChange(kCompAttack);
    return true;
}

void CBassAmp2Shell::UserIdle()
{
    if (CtrlValue(kComp) != 0.0f)
        BroadcastPropertyChange(MakePropertyID(kMeterProperty), nullptr, false);
}

void const* CBassAmp2Shell::OnGetProperty(void const* pID)
{
    if (VXPropertyIDCpp(pID).GetMainID() != kMeterProperty)
        return CPlugInShell::OnGetProperty(pID);
    // A reduction comes as a negative number: 0 gives 1, -6 gives 1.6, and from -10 on the meter
    // stays at 2. A result of 0 is sent while the compressor is off.
    const float fMeter = CtrlValue(kComp) == 0.0f
                             ? 0.0f
                             : std::clamp(1.0f - 0.1f * m_pRig->m_Compressor.GetGainReduction(0), 0.0f, 2.0f);
    return VXPlugInUserDataCpp_Data(&fMeter, sizeof fMeter);
}

void const* CBassAmp2Shell::GetSyncValueInfo(void const* pID)
{
    return VXSyncValueIDCpp(pID).GetIndex() == 0 ? MeterInfo("GainReduction", 0.0, 10.0, m_Meters.ID(0)) : nullptr;
}

void CBassAmp2Shell::TimedIdle()
{
    CCompressor& compressor = m_pRig->m_Compressor;
    // After half a second without processing the last reduction is stale, so 0 is shown.
    const float fReduction =
        CtrlValue(kComp) != 0.0f && compressor.SecondsSinceProcess() < 0.5 ? -compressor.GetGainReduction(0) : 0.0f;
    C* pShown = GetController(kGainReduction);
    long lPosition = 0;
    if (fReduction > 0.01f && pShown->MapValueToFaderPos(fReduction, lPosition))
        pShown->SetFaderPosition(std::max(lPosition, 1L));
    else
        pShown->SetValue(0.0f);
}

VXDSPBassAmp2DataSource::VXDSPBassAmp2DataSource(VXBaseViewDataSourceConnection* p) : VXDSPViewDataSourceBase(p) {}
CBassAmp2Shell* VXDSPBassAmp2DataSource::plugIn() { return dynamic_cast<CBassAmp2Shell*>(providingPlugIn()); }
void VXDSPBassAmp2DataSource::bypass(int iBypass)
{
    // Held for the whole call, so that whoever needs the lock exclusively has to wait until p is
    // no longer in use.
    const std::shared_lock lock(m_rwPlugInLock);
    if (CBassAmp2Shell* p = plugIn())
        p->BypassFromEditor(iBypass != 0);
}
void* VXDSPBassAmp2DataSource::editorWithPage(long lPage)
{
    const std::shared_lock lock(m_rwPlugInLock);
    CBassAmp2Shell* p = plugIn();
    // An existing view is used again, and a new one is made only if there is none. Without a
    // plug-in the result is null.
    void* pView = p ? p->GetEditorView(lPage) : nullptr;
    return pView || !p ? pView : p->MakeEditorView(lPage, kChannelEditor);
}

void* CBassAmp2Shell::MakeViewDataSource(VXDSPViewDataSourceType eType)
{
    return eType == kViewBassAmp ? new VXDSPBassAmp2DataSource(this) : nullptr;
}
}

CPlugInShell* NewInstanceCBassAmp2Shell() { return new CBassAmp2Shell; }
