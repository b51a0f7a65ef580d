/*
 * Connects the reverb to its host and its editor. Parameter changes lead to SetEngine, which
 * rebuilds the complete settings from the current values, and to ControlChange, which keeps
 * dependent parameters, the reported latency and the drawn curves up to date. OnExecute follows
 * the song's tempo before it runs the effect. News for the host and the editor is left in shared
 * flags, which the idle methods take and announce; the editor then fetches the data as properties.
 * OnSetup has to run before the effect and the curves can be used.
 */
#include "dsp/filters/BiquadChainResponse.h"
#include "effects/reverb/classic/ReverbBaseShell.h"
#include "effects/reverb/velvet/VelvetParams.h"
#include "effects/reverb/velvet/VelvetVerbFX.h"
#include "params/LinkRules.h"
#include "params/SyncControllers.h"
#include "platform/MusicalContext.h"
#include <array>
#include <cmath>
#include <limits>

inline namespace vxdsp {

using namespace Velvet;

using C = CCTRLController;

namespace {
class CVelvetVerbShell final : public CReverbBaseShell
{
public:
    CVelvetVerbShell() : CReverbBaseShell("VelvetVerb", "Velvet", nullptr, 0)
    {
        SetPluginInfo(EPlugInID(287), m_bSimplifyPlugInsForSXdeskoOS ? kHasEditor | kNotOffered : kHasEditor,
                      s_pReverbPath, nullptr);
        m_pWhat = "reverb: rooms, halls, chambers and others";
    }

    long GetNumControllers() const override { return kNumParams; }
    std::vector<int> GetMostImportantParameterIDs() override { return { kDecay, kRoom, kDry, kWet }; }
    void GetSyncCtrlIDs(std::vector<int>& vIDs) override
    {
        vIDs.push_back(kPreDelaySync);
        vIDs.push_back(kDecaySync);
    }
    long GetProcessDelay() override { return m_lDelay; }
    long OnSetBypass() override { return long(0.1f * m_fSampleRate); }
    long OnClrBypass() override { return long(0.1f * m_fSampleRate); }
    long SetControlsForBusUsage() override;
    long OnSetup() override;
    void ControlChange(long lIndex) override;
    void EngineChange(long lIndex, float fValue) override;
    // SetEngine reads all parameters anew, so it doesn't matter which one has changed.
    void ControllerChange(CCTRLController*) override { SetEngine(); }
    void OnBPMChange(float) override { UpdateDelay(); }
    void OnExecute(TProcessInfo* pInfo) override;
    void OnReset() override
    {
        // The freeze ends before OnBegin reads the parameters; otherwise the cleared tank would
        // start frozen, with its input closed.
        SetParam(kFreeze, 0.0f);
        OnBegin();
    }
    void OnBegin() override // the song may freeze the room with its first block
    {
        // The settings come first, so that the reset jumps to their targets instead of gliding
        // from old values.
        SetEngine();
        m_pFX->Reset();
    }
    using CPlugInShell::OnSetSettings;
    bool OnSetSettings(void const* pBlob, long lSize, long lFlags) override;
    void OnTickleMemory() override { m_pFX->TickleMemory(); }
    void OnIdle() override
    {
        // Taking the flag clears it, so several changes of the delay between two calls are
        // reported as one.
        if (m_bNewDelay.Take())
            SetProcessDelayChanged();
    }

    // The editor
    void const* OnGetProperty(void const* pID) override;
    void const* GetPropertyInfo(void const* pID) override;
    void Notify(long lCode, void const* pData) override;
    void UserIdle() override;

private:
    static constexpr long kDampingBands = CReverbTank::kBands, kEQBands = CVelvetVerbFX::kEQBands;
    static constexpr long kPoints = CVelvetVerbFX::kSpectrumPoints;
    struct TSong // of the current block
    {
        // The lengths at 120 beats a minute in 4/4 time, used until a synced block brings others.
        float m_fWholeNote = 2.0f, m_fBar = 2.0f; // s
        bool operator==(const TSong&) const = default;
    };

    float DampingValue(long lBand, EDampingParam e) const
    {
        // The bands lie one after the other with three parameters each. The ratio of the last band
        // is 24 + 3 * 3 + 1 = 34.
        return CtrlValue(kDamping + kNumDampingParams * lBand + e);
    }
    float EQValue(long lBand, EEQParam e) const { return CtrlValue(kEQ + kNumEQParams * lBand + e); }
    CVelvetVerbFX::EQuality Quality() const { return CVelvetVerbFX::EQuality(long(CtrlValue(kQuality))); }
    float Synced(int iParam, const TSong& song, float fUnitsPerSecond) const;
    void SetEngine();
    void SetEQBand(long lBand);
    void SetDampingCurve(long lBand);
    void ShowRoom();
    void UpdateDelay();
    KolxRef<__KolxDictionary> MakeCurve(CBiquadChainResponse& response, long lBand);
    KolxRef<__KolxDictionary> MakeCurves(CBiquadChainResponse& response, long lBands);

    std::unique_ptr<CVelvetVerbFX> m_pFX;
    TSong m_Song;
    TShared<float> m_fDecay{ 1.0f };
    TShared<long> m_lDelay{ 0 };
    TShared<bool> m_bNewDelay{ false };

    // What the editor draws
    std::unique_ptr<CProcData> m_pCurveData;
    std::unique_ptr<CBiquadChain> m_pDampingEQ; // only for its response
    std::unique_ptr<CBiquadChainResponse> m_pDampingResponse, m_pEQResponse;
    std::array<TShared<bool>, kDampingBands> m_abDampingDirty;
    std::array<TShared<bool>, kEQBands> m_abEQDirty;
    TShared<bool> m_bDecayDirty{ false };
};
} // namespace

long CVelvetVerbShell::OnSetup()
{
    // The effect comes first because m_pEQResponse draws the equaliser inside it. All these
    // objects must exist before parameter changes arrive, since SetEQBand and SetDampingCurve use
    // them.
    m_pFX = std::make_unique<CVelvetVerbFX>(GetSampleRate(), NumInputChannels(), NumOutputChannels());
    m_pCurveData = std::make_unique<CProcData>(16, 2.0f * GetSampleRate(), 1L);
    m_pDampingEQ = std::make_unique<CBiquadChain>(1, int(kDampingBands), *m_pCurveData, false, false);
    // The damping is drawn with the equaliser's types from 1 to 4: a low shelf, two peaks and a
    // high shelf.
    for (int i = 0; i < kDampingBands; ++i)
        m_pDampingEQ->SetType(-1, i, CVelvetVerbFX::kEQTypes[i + 1], true);
    m_pDampingResponse = std::make_unique<CBiquadChainResponse>(m_pDampingEQ.get(), kPoints, 20.0f, 20000.0f);
    // The curve spans 6 dB down to -24 dB, like the range of the damping gains.
    m_pDampingResponse->m_fdBTop = 6.0f;
    m_pDampingResponse->m_fdBRange = 30.0f;
    m_pEQResponse = std::make_unique<CBiquadChainResponse>(&m_pFX->GetOutputEQ(), kPoints, 20.0f, 20000.0f);

    AddControllers(kVelvetParams);
    if (NumOutputChannels() < 2)
        for (int i : { kWidth, kMonoMaker, kMonoFreq })
            GetController(i)->SetFlag(C::kFlagDisabled);
    // Links each band's ratio with the parameter that shows it in dB. The editor's curve is
    // computed from the latter.
    for (int i = 0; i < kDampingBands; ++i)
        NewDependency(
            std::make_unique<CDEPDampingRatio>(this, kDamping + kNumDampingParams * i + kDampRatio, kDampingGain + i));
    for (const auto& [iSwitch, iTime] : { std::pair(kPreDelaySync, kPreDelay), { kDecaySync, kDecay } })
        NewDependency(std::make_unique<CDEPHandlePolySync>(this, GetController(iSwitch), GetController(iTime)));
    ResetAllControllersToDefaultValue();
    return 0;
}

long CVelvetVerbShell::SetControlsForBusUsage() // only the reverb
{
    SetParam(kDry, 0.0f);
    GetController(kDry)->SetPresetValue(0.0f);
    GetController(kWet)->SetPresetValue(100.0f);
    return 1;
}

void CVelvetVerbShell::ControlChange(long lIndex)
{
    switch (lIndex) {
    case kRoom:
        // A frozen tail can't move to another room. The engine that takes over starts empty, and
        // with its input closed nothing would be heard.
        SetParam(kFreeze, 0.0f);
        ShowRoom();
        // The tank's latency at low quality counts only in rooms that use the tank, so the delay
        // depends on the room as well.
        UpdateDelay();
        return;
    case kQuality:
        // Low quality has a tank of its own, which is cleared when it takes over. Left frozen, it
        // would get no input and the reverb would fade into silence.
        SetParam(kFreeze, 0.0f);
        UpdateDelay();
        return;
    // While the pre-delay is synced, it and the note parameter follow each other: this case copies
    // the value to the note, snapped, and the next one copies it back.
    case kPreDelay:
        if (CtrlValue(kPreDelaySync) > 0.0f)
            GetController(kPreDelayNote)->SetValue(CtrlValue(kPreDelay), C::kSnap | C::kFilter);
        UpdateDelay();
        return;
    case kPreDelayNote:
        if (CtrlValue(kPreDelaySync) > 0.0f)
            SetParam(kPreDelay, CtrlValue(kPreDelayNote));
        return;
    case kPreDelaySync:
        AutomationCallback(-1, kHintDescriptionsChanged, -1, kSourceLibrary);
        UpdateDelay();
        return;
    case kDecaySync: AutomationCallback(-1, kHintDescriptionsChanged, -1, kSourceLibrary); return;
    // The mono maker delays the wet sound when it is on, which can change the latency.
    case kMonoMaker: UpdateDelay(); return;
    }
    // Rounding down finds the band: parameter 47 is 9 past the start of the equaliser, and 9 / 4
    // gives band 2. The damping works alike in steps of 3, while its gains have one parameter a
    // band.
    if (lIndex >= kEQ && lIndex < kEQ + kEQBands * kNumEQParams)
        SetEQBand((lIndex - kEQ) / kNumEQParams);
    else if (lIndex >= kDamping && lIndex < kDamping + kDampingBands * kNumDampingParams)
        SetDampingCurve((lIndex - kDamping) / kNumDampingParams);
    else if (lIndex >= kDampingGain && lIndex < kDampingGain + kDampingBands)
        SetDampingCurve(lIndex - kDampingGain);
}

void CVelvetVerbShell::EngineChange(long lIndex, float fValue)
{
    if (lIndex == kEQOn)
        m_pFX->SetEQOn(fValue != 0.0f);
}

// Rooms of the network have fewer knobs
void CVelvetVerbShell::ShowRoom()
{
    const bool bTank = kRoomTypes[long(CtrlValue(kRoom))].m_bTank;
    const auto show = [&](int iParam, int iFlags) {
        bTank ? GetController(iParam)->ClrFlag(iFlags) : GetController(iParam)->SetFlag(iFlags);
    };
    for (int i : { kFreeze, kModSource, kModSmoothing })
        show(i, C::kFlagDisabled | C::kFlagTakenOver);
    // In rooms of the network only the frequency and ratio of the first and the last band stay
    // visible, because SetNetwork uses no others. These are parameters 24, 25, 33 and 34.
    for (int i = kDamping; i < kDamping + kDampingBands * kNumDampingParams; ++i)
        if (const int iFirst = kDamping, iLast = kDamping + (kDampingBands - 1) * kNumDampingParams;
            i != iFirst + kDampFreq && i != iFirst + kDampRatio && i != iLast + kDampFreq && i != iLast + kDampRatio)
            show(i, C::kFlagHidden);
    AutomationCallback(-1, kHintDescriptionsChanged, -1, kSourceLibrary);
}

// The output's equaliser takes settings from any thread
void CVelvetVerbShell::SetEQBand(long lBand)
{
    CBiquadChain& eq = m_pFX->GetOutputEQ();
    const int iBand = int(lBand);
    const float fQ = EQValue(lBand, kEQQ), fGainOrOrder = EQValue(lBand, kEQGainOrOrder);
    // The outer bands are cuts, so their third parameter is the order of the filter. For the bands
    // between them it is a gain in dB.
    if (lBand == 0 || lBand == kEQBands - 1) {
        eq.SetQ_VariButtN(-1, iBand, fQ, int(fGainOrOrder), 1, false);
    } else {
        eq.SetGaindB(-1, iBand, fGainOrOrder, false);
        eq.SetQ(-1, iBand, fQ, -3.0f, false);
    }
    eq.SetFrequency(-1, iBand, EQValue(lBand, kEQFreq), true);
    eq.SetActive(-1, iBand, EQValue(lBand, kEQSwitch) != 0.0f, false);
    // Only marks the curve as changed; UserIdle computes the level and tells the editor.
    m_abEQDirty[lBand] = true;
}

// Updates the drawn curve, not the sound, which gets its damping through SetEngine. The gain is
// read from the dB parameter, so ControlChange calls this for that one as well as for the band's
// own parameters.
void CVelvetVerbShell::SetDampingCurve(long lBand)
{
    const int iBand = int(lBand);
    m_pDampingEQ->SetFrequency(-1, iBand, DampingValue(lBand, kDampFreq), false);
    m_pDampingEQ->SetQ(-1, iBand, DampingValue(lBand, kDampQ), -3.0f, false);
    m_pDampingEQ->SetGaindB(-1, iBand, CtrlValue(kDampingGain + lBand), true);
    m_abDampingDirty[lBand] = true;
}

// A time parameter's value; if it is synced, the length of its notes or bars in the same unit
float CVelvetVerbShell::Synced(int iParam, const TSong& song, float fUnitsPerSecond) const
{
    // The cast holds only for parameters with note values, such as the pre-delay and the decay,
    // which are the ones passed here.
    const auto& param = static_cast<CCTRLPolySync const&>(*GetController(iParam));
    const float fValue = CtrlValue(iParam);
    const long lType = param.GetValueType(fValue);
    // Type 0 is a plain time, 1 counts bars and the others count whole notes. A quarter note at
    // 120 beats a minute, asked for in ms, is 1000 * 0.25 * 2 = 500.
    return lType == 0 ? fValue : fUnitsPerSecond * fValue * (lType == 1 ? song.m_fBar : song.m_fWholeNote);
}

void CVelvetVerbShell::UpdateDelay()
{
    const float fBPM = m_fBPM;
    TSong song;
    // A whole note has four beats, so 120 beats a minute give 2 s. Without a tempo the default
    // stays, which also avoids a division by zero.
    if (fBPM > 0.0f)
        song.m_fWholeNote = 240.0f / fBPM;
    // The latency is the part of the wet delay below 0, which is the delay that the effect gives
    // the dry sound. The conditions for mono lows must match those in CVelvetVerbFX::Set, or the
    // host would compensate by the wrong amount.
    const long lDelay = std::max(-CVelvetVerbFX::WetDelay(Synced(kPreDelay, song, 1000.0f),
                                                          NumOutputChannels() > 1 && CtrlValue(kMonoMaker) != 0.0f,
                                                          long(CtrlValue(kRoom)), Quality(), m_fSampleRate),
                                 0L);
    // Exchange returns the old value, so the flag is raised only when the latency really differs.
    if (m_lDelay.Exchange(lDelay) != lDelay)
        m_bNewDelay = true;
}

void CVelvetVerbShell::OnExecute(TProcessInfo* pInfo)
{
    // The tempo is looked up only when something is synced.
    if (CtrlValue(kDecaySync) != 0.0f || CtrlValue(kPreDelaySync) != 0.0f) {
        const CMusicalContext context(pInfo->m_lPosition, pInfo->m_lFrames, m_fSampleRate);
        // The tempo comes in thousandths of a beat per minute: 120000 gives a whole note of 2 s,
        // and in 3/4 time a bar of 1.5 s.
        const float fWholeNote = 240000.0f / float(context.lTempo);
        const TSong song = { fWholeNote, fWholeNote * float(context.lNumerator) / float(context.lDenominator) };
        // Rebuilding the settings for each block would be wasteful, so it happens only when the
        // tempo or the meter has changed, and before the block is processed.
        if (song != m_Song) {
            m_Song = song;
            SetEngine();
        }
    }
    m_pFX->Process(pInfo);
}

void CVelvetVerbShell::SetEngine()
{
    // Percentages become 0 to 1 here, except the width, which the rooms expect in percent. Times
    // are in the unit that the settings use: ms for the pre-delay, s for the decay.
    CVelvetVerbFX::TSettings s;
    s.m_fDry = 0.01f * CtrlValue(kDry);
    s.m_fWet = 0.01f * CtrlValue(kWet);
    s.m_fPreDelay = Synced(kPreDelay, m_Song, 1000.0f);
    s.m_lRoom = long(CtrlValue(kRoom));
    s.m_Macros[EMacro::Decay] = Synced(kDecay, m_Song, 1.0f);
    s.m_Macros[EMacro::Attack] = 0.01f * CtrlValue(kAttack);
    s.m_Macros[EMacro::Size] = 0.01f * CtrlValue(kSize);
    s.m_Macros[EMacro::Density] = 0.01f * CtrlValue(kDensity);
    s.m_Macros[EMacro::Distance] = 0.01f * CtrlValue(kDistance);
    s.m_Macros[EMacro::Width] = CtrlValue(kWidth);
    s.m_Macros[EMacro::Modulation] = 0.01f * CtrlValue(kModDepth);
    s.m_fBalance = 0.01f * CtrlValue(kBalance);
    s.m_bMonoLows = CtrlValue(kMonoMaker) != 0.0f;
    s.m_fMonoHz = CtrlValue(kMonoFreq);
    s.m_bFreeze = CtrlValue(kFreeze) != 0.0f && kRoomTypes[s.m_lRoom].m_bTank; // automation may set it in any room
    s.m_eQuality = Quality();
    // The depth goes in twice: as a macro that shapes the room's sound, and here as the amount of
    // the swing.
    s.m_Swing = { long(CtrlValue(kModSource)), 0.01f * CtrlValue(kModDepth), CtrlValue(kModSpeed),
                  0.01f * CtrlValue(kModSmoothing) };
    // The band's fields are in the order frequency, Q, ratio, whereas the parameters have the
    // ratio before the Q.
    for (long b = 0; b < kDampingBands; ++b)
        s.m_aDamping[b] = { DampingValue(b, kDampFreq), DampingValue(b, kDampQ), DampingValue(b, kDampRatio) };
    m_pFX->Set(s);
    // Starts at 1, so ratios below 1 don't shorten the tail that is reported.
    float fLongest = 1.0f; // of the bands' ratios
    for (const auto& band : s.m_aDamping)
        fLongest = std::max(fLongest, band.m_fRatio);
    const TRoomType& room = kRoomTypes[s.m_lRoom];
    // The tail is the pre-delay, the way through the room and the slowest band's decay: a decay of
    // 3 s with a highest ratio of 2 counts 6 s. Below it is rounded up, 6.32 s to 6.4 s, and a
    // frozen room gets the largest number because its tail doesn't end.
    const float fTail =
        0.001f * s.m_fPreDelay + room.Passage(room.Sound(s.m_Macros)) + fLongest * s.m_Macros[EMacro::Decay];
    // In tenths of a second: hosts needn't hear of every step
    SetRegionGate(s.m_bFreeze ? std::numeric_limits<long>::max()
                              : long(0.1f * std::ceil(10.0f * fTail) * m_fSampleRate));
    // The decay is kept apart from the settings so that the editor can ask for it, and it is
    // announced only when it has changed.
    if (m_fDecay.Exchange(s.m_Macros[EMacro::Decay]) != s.m_Macros[EMacro::Decay])
        m_bDecayDirty = true;
}

// The editor's page stays
bool CVelvetVerbShell::OnSetSettings(void const* pBlob, long lSize, long lFlags)
{
    // Loading overwrites all parameters, so the page is remembered first. If loading fails,
    // nothing is written back.
    const float fView = CtrlValue(kView);
    const bool bLoaded = CPlugInShell::OnSetSettings(pBlob, lSize, lFlags);
    if (bLoaded) {
        SetParam(kFreeze, 0.0f);
        SetParam(kView, fView);
    }
    return bLoaded;
}

static void PutAt(KolxRef<__KolxDictionary> const& dictionary, long lKey, KolxRef<__KolxDictionary> const& value)
{
    dictionary->Set(KolxAdopt(KolxNumberWithLong(lKey)).Get(), value.Get());
}

KolxRef<__KolxDictionary> CVelvetVerbShell::MakeCurve(CBiquadChainResponse& response, long lBand)
{
    long lCount = 0;
    float *pX = nullptr, *pY = nullptr;
    // Without a path the curve gets two empty entries, so the editor still finds both keys.
    if (!response.GetXYPath(lBand, lCount, &pX, &pY) || !pX || !pY)
        lCount = 0;
    auto curve = KolxAdopt(__KolxDictionary::CreateMutable());
    curve->Put("curveX", __KolxData::Create(pX, lCount * long(sizeof(float))));
    curve->Put("curveY", __KolxData::Create(pY, lCount * long(sizeof(float))));
    return curve;
}

KolxRef<__KolxDictionary> CVelvetVerbShell::MakeCurves(CBiquadChainResponse& response, long lBands)
{
    auto curves = KolxAdopt(__KolxDictionary::CreateMutable());
    // Key -1 holds the curve of all bands together, the others hold single bands.
    for (long b = -1; b < lBands; ++b)
        PutAt(curves, b, MakeCurve(response, b));
    return curves;
}

void const* CVelvetVerbShell::GetPropertyInfo(void const* pID)
{
    const long lID = VXPropertyIDCpp(pID).GetMainID();
    // Relies on the properties being numbered without gaps. A new one has to go between the first
    // and the last, or the base class will be asked about it.
    return lID >= kSpectrum && lID <= kDecayTime
               ? static_cast<void const*>(VXPlugInUserDataCpp_PropertyInfo(false, true))
               : CPlugInShell::GetPropertyInfo(pID);
}

void const* CVelvetVerbShell::OnGetProperty(void const* pID)
{
    const VXPropertyIDCpp id(pID);
    switch (id.GetMainID()) {
    case kSpectrum: {
        // The spectrum is read at the frequencies of the curves, so the editor can draw both over
        // the same axis.
        float const* const p = m_pFX->TakeSpectrum(m_pDampingResponse->GetFrequencies());
        return p ? static_cast<void const*>(VXPlugInUserDataCpp_Data(p, kPoints * sizeof(float))) : nullptr;
    }
    case kEQCurves: return KolxLendRef(MakeCurves(*m_pEQResponse, kEQBands));
    case kEQCurve: return KolxLendRef(MakeCurve(*m_pEQResponse, id.GetSubID()));
    case kDampingCurves: return KolxLendRef(MakeCurves(*m_pDampingResponse, kDampingBands));
    case kDampingCurve: return KolxLendRef(MakeCurve(*m_pDampingResponse, id.GetSubID()));
    case kDampingLevels: {
        long lCount = 0;
        float* pLevels = nullptr;
        // A failure gives data of length 0.
        if (!m_pDampingResponse->GetEQValues(lCount, &pLevels))
            lCount = 0;
        return VXPlugInUserDataCpp_Data(pLevels, size_t(lCount) * sizeof(float));
    }
    case kDecayTime: return KolxLend(KolxNumberWithFloat(m_fDecay));
    }
    return CPlugInShell::OnGetProperty(pID);
}

void CVelvetVerbShell::Notify(long lCode, void const* pData)
{
    const auto toPreset = [this](int iParam, long lMode) {
        C& c = *GetController(iParam);
        c.SetValue(c.GetPresetValue(), lMode);
    };
    // Before the setup there are no filters and parameters to work on. The code is then replaced
    // by 0, which leads to the default case, and the base class still gets the real code.
    switch (IsSetUp() ? lCode : 0) {
    case kPeaksOn:
        // Shows or hides the two peaks in the drawn curve; the sound doesn't change.
        for (int i : { 1, 2 }) {
            m_pDampingEQ->SetActive(-1, i, KolxBoolIsTrue(pData), true);
            m_abDampingDirty[i] = true;
        }
        break;
    case kResetDamping:
        for (int i = 0; i < kDampingBands * kNumDampingParams; ++i) // the ratios are also shown again
            toPreset(kDamping + i, i % kNumDampingParams == kDampRatio ? C::kModeHostText : C::kModeHost);
        break;
    case kResetEQ: // except the switches of the shelves and peaks
        // The undo step has to be made before the first value changes.
        TriggerFullSettingUndoStep();
        // The outer bands start at their switch, the inner ones at their frequency, so the inner
        // switches keep their state.
        for (int b = 0; b < kEQBands; ++b)
            for (int i = b == 0 || b == kEQBands - 1 ? kEQSwitch : kEQFreq; i < kNumEQParams; ++i)
                toPreset(kEQ + kNumEQParams * b + i, C::kModeHost);
        break;
    default: CPlugInShell::Notify(lCode, pData);
    }
}

void CVelvetVerbShell::UserIdle()
{
    const bool bSeen = HasPlugInUser();
    // Idle calls may come before the setup has made the effect.
    if (!m_pFX)
        return;
    m_pFX->SetAnalysing(bSeen);
    // Without an editor the flags stay up, so everything that has changed is announced once one is
    // open.
    if (!bSeen)
        return;
    const auto tell = [this](void const* pID) { BroadcastPropertyChange(pID, nullptr, false); };
    // Curves that have changed, and their levels at the bands' frequencies, where the editor has its handles
    const auto tellCurves = [&](auto& abDirty, CBiquadChainResponse& response, long lProperty, int iFreq, int iStep,
                                int iLevel) {
        bool bAny = false;
        for (int b = 0; b < int(abDirty.size()); ++b) {
            // The flag is cleared before the curve is read, so a change in between marks the band
            // again for the next round.
            if (!abDirty[b].Take())
                continue;
            // The level is set before the curve is announced, so the handle already has its new
            // height when the editor redraws.
            SetParam(iLevel + b, response.GetEQValueAtFreq(b, CtrlValue(iFreq + iStep * b)));
            tell(MakeCompletePropertyID(lProperty, b));
            bAny = true;
        }
        // Each band affects the curve of all together, so that one follows once, after the single
        // bands.
        if (bAny)
            tell(MakeCompletePropertyID(lProperty, -1));
        return bAny;
    };
    if (m_pFX->HasNewSpectrum())
        tell(MakePropertyID(kSpectrum));
    // The damping's common curve is also offered as plain levels, which have to be announced along
    // with it.
    if (tellCurves(m_abDampingDirty, *m_pDampingResponse, kDampingCurve, kDamping + int(kDampFreq), kNumDampingParams,
                   kDampingLevel))
        tell(MakePropertyID(kDampingLevels));
    tellCurves(m_abEQDirty, *m_pEQResponse, kEQCurve, kEQ + int(kEQFreq), kNumEQParams, kEQLevel);
    if (m_bDecayDirty.Take())
        tell(MakePropertyID(kDecayTime));
}
}

// The caller owns the new object.
CPlugInShell* NewInstanceCVelvetVerbShell() { return new CVelvetVerbShell; }
