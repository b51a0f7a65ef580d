/*
 * Presents the attribute synthesizer as a plug-in, in two kinds that differ in parameters, voices
 * and attribute file. OnSetup builds the data, then the synth, then the controllers. From then on
 * ControlChange writes base values and offsets into the data, which the backplane reads as it
 * renders, while EngineChange hands the settings for playing to the synth. Menus hold attributes
 * by ID, and Attribute turns the ID into an index at each use. Base values are saved in a record
 * of their own within a setting, offsets only in the attribute file.
 */
#include "dsp/Units.h"
#include "framework/PlugInShell.h"
#include "instruments/zadivavavoveza/AttributeSynth.h"
#include "params/CTRLMIDICtrlSelect.h"
#include "params/DEPMIDICtrlLearn.h"
#include "params/LinkRules.h"
#include "params/ScaleControllers.h"
#include "platform/PropertyLists.h"
#include "synth/SynthMenus.h"

inline namespace vxdsp {

using C = CCTRLController;
using S = CCTRLMIDICtrlSelect;
using B = CZadivavavOvezaBackplane;

namespace {
// Indices below kNumSaved are the saved controllers. Base values may take 1001 to 2000 and offsets
// start at 2005; headings use up places in both ranges, so parameters and headings together must
// not exceed 1000. Skipped numbers, such as 3 and 6, have no controller.
enum EAttributeParam : int {
    kGlobal = 1,
    kUserLevel,
    kVoices = 4,
    kUnison,
    kTune = 7,
    kTranspose,
    kLevel,
    kXYHeading,
    kFix,
    kXAttribute,
    kXValue,
    kYAttribute,
    kYValue,
    kVelocityHeading,
    kVelocityA,
    kVelocityScalingA,
    kVelocityB,
    kVelocityScalingB,
    kSpreadHeading,
    kSpreadA,
    kSpreadScalingA,
    kSpreadB,
    kSpreadScalingB,
    kMidiHeading,
    // The pairs take 27 to 34, which is why kNumSaved is 35. A fifth pair would have to move that
    // limit, and the one in EngineChange as well.
    kMidiController, // followed by its attribute; four such pairs
    kNumSaved = 35,
    kBaseHeading = 1000,
    kFirstBase,
    kLastBase = 2000,
    kOffsetHeading = 2002,
    kWriteOffsets,
    kEditedAttribute,
    kFirstOffset, // in the order of the base values
    kNumParams = 3006
};
} // namespace

// MakeSetting writes under this tag and OnSetSettings looks for it. With another value, the base
// values in existing songs would no longer be found.
static constexpr uint32_t kBaseRecord = 0x42564344; // "DCVB": the base values as a property list

// clang-format off
static constexpr TParamRow kParams[] = {
    // index             kind                   name                  short                 unit     min     max  positions preset
    { kGlobal,           EParamKind::Plain,     "Global Controls",    "Global Controls",    "",       0.0f,  0.0f, 0,    0.0f },
    { kUserLevel,        EParamKind::Menu,      "Userlevel",          "Userlevel",          "",       0.0f,  0.0f, 0,    0.0f, "%f", { .flags = C::kFlagTakenOver | C::kFlagNotSaved, .restriction = C::kPlayersSetup, .menu = { { "End-User" }, { "Content Creator" }, { "Attribute Jigsaw" } } } },
    { kVoices,           EParamKind::Menu,      "Voices",             "Voices",             "",       0.0f,  0.0f, 0,    8.0f, "%f", { .flags = C::kFlagTakenOver, .softMute = true, .sharedMenu = std::span(kVoicesMenu).first(9) } },
    { kUnison,           EParamKind::Menu,      "Unison",             "Unison",             "",       0.0f,  0.0f, 0,    0.0f, "%f", { .flags = C::kFlagTakenOver | C::kFlagSwitch, .softMute = true, .sharedMenu = kOnOffMenu } },
    { kTune,             EParamKind::Linear,    "Tune",               "Tune",               "c",    -50.0f, 50.0f, 100,  0.0f },
    { kTranspose,        EParamKind::Linear,    "Transpose",          "Transpose",          "semi", -36.0f, 36.0f, 6,    0.0f },
    { kLevel,            EParamKind::TwoLinear, "Level",              "Level",              "dB",   -84.0f, 12.0f, 84,   0.0f, "%f", { .breakValue = -12.0f, .breakPosition = 36 } },
    { kXYHeading,        EParamKind::Plain,     "X/Y Controls",       "X/Y Controls",       "",       0.0f,  0.0f, 0,    0.0f },
    { kFix,              EParamKind::Menu,      "Fix and Reset",      "Fix and Reset",      "",       0.0f,  0.0f, 0,    0.0f, "%f", { .menu = { { "-" }, { "Fix" } } } },
    { kXValue,           EParamKind::Linear,    "X Control Value",    "X Value",            "",      -1.0f,  1.0f, 200,  0.0f },
    { kYValue,           EParamKind::Linear,    "Y Control Value",    "Y Value",            "",      -1.0f,  1.0f, 200,  0.0f },
    { kVelocityHeading,  EParamKind::Plain,     "Velocity Response",  "Velocity Response",  "",       0.0f,  0.0f, 0,    0.0f },
    { kVelocityScalingA, EParamKind::Linear,    "Velocity A Attribute Scaling", "Velo A Scaling", "", -1.0f, 1.0f, 200, 0.0f },
    { kVelocityScalingB, EParamKind::Linear,    "Velocity B Attribute Scaling", "Velo B Scaling", "", -1.0f, 1.0f, 200, 0.0f },
    { kSpreadHeading,    EParamKind::Plain,     "Unison Spread",      "Unison Spread",      "",       0.0f,  0.0f, 0,    0.0f },
    { kSpreadScalingA,   EParamKind::Linear,    "UnisonSpread A Attribute Scaling", "UnisonSpread A Attribute Scaling", "", -1.0f, 1.0f, 200, 0.0f },
    { kSpreadScalingB,   EParamKind::Linear,    "UnisonSpread B Attribute Scaling", "UnisonSpread B Attribute Scaling", "", -1.0f, 1.0f, 200, 0.0f },
    { kMidiHeading,      EParamKind::Plain,     "MIDI Control Change", "MIDI Control Change", "",     0.0f,  0.0f, 0,    0.0f },
    { kBaseHeading,      EParamKind::Plain,     "Parameter Base Values", "Parameter Base Values", "", 0.0f,  0.0f, 0,    0.0f },
    { kOffsetHeading,    EParamKind::Plain,     "Attribute Offsets",  "Attribute Offsets",  "",       0.0f,  0.0f, 0,    0.0f },
    { kWriteOffsets,     EParamKind::Menu,      "Write Attribute File", "Write Attributes", "",       0.0f,  0.0f, 0,    0.0f, "%f", { .menu = { { "-" }, { "Write" } } } },
};
// clang-format on
static constexpr char const* kMidiNames[][2] = { { "MIDI A Ctrl", "MIDI A Attribute Select" },
                                                 { "MIDI B Ctrl", "MIDI B Attribute Select" },
                                                 { "MIDI C Ctrl", "MIDI C Attribute Select" },
                                                 { "MIDI D Ctrl", "MIDI D Attribute Select" } };

namespace {
// What the two plug-ins differ in
struct TAttributeSynth
{
    char const *m_pName, *m_pShortName, *m_pMenuName, *m_pWhat;
    int m_iID;
    // Read in OnSetup, and overwritten when the user has the offsets written.
    char const* m_pFile; // of its attributes
    // Must fit m_pMakeVoice: a voice gets a bare array of values in the order of this list,
    // without keys or names.
    std::vector<TVoiceParameter> (*m_pParameters)();
    B::TMakeVoice m_pMakeVoice;
};

class CZadivavavOvezaShell final : public CPlugInShell
{
public:
    // Only a reference to the description is kept, so it has to outlive the shell. The static ones
    // at the end do.
    explicit CZadivavavOvezaShell(TAttributeSynth const& kind)
        : CPlugInShell(kind.m_pName, kind.m_pShortName, kind.m_pMenuName, 0), m_Kind(kind)
    {
        SetPluginInfo(EPlugInID(kind.m_iID), kInstrument, s_pUnderDevelopmentPath, nullptr);
        m_pWhat = kind.m_pWhat;
    }

    tIOConfig const* const* GetIOConfigList() const override { return s_aptStereoOut; }
    long GetNumControllers() const override { return kNumParams; }
    long GetNumSavedControllers() const override { return kNumSaved; }
    // Noise goes on, and feedback in the FM voice amplifies rounding errors
    unsigned GetPeculiarities() const override { return kGoesOnThroughReset; }

    long OnSetup() override;
    void ControlChange(long lIndex) override;
    void EngineChange(long lIndex, float fValue) override;
    long MidiEvent(CMidiEvent<ZeroExtension>* pEvent) override;
    void OnIdle() override;
    void OnExecute(TProcessInfo* pInfo) override { m_pSynth->Process(pInfo); }
    void OnReset() override { m_pSynth->Reset(); }
    // Can be asked for before OnSetup has made a synth; -1 says so.
    long GetMaxNumUsedVoices(bool bReset) override { return m_pSynth ? m_pSynth->GetMaxNumVoicesInUse(bReset) : -1; }
    long GetNumUsedVoices() override { return m_pSynth ? m_pSynth->GetNumVoicesInUse() : -1; }
    CMIDINoteDetuneTarget* GetMIDIDetuneTarget() override { return m_pSynth.get(); }

    using CPlugInShell::OnSetSettings;
    CStoredSetting MakeSetting() override;
    bool OnSetSettings(void const* pBlob, long lSize, long lFlags) override;

private:
    void AddAttributeMenu(int iIndex, char const* pName, bool bNone = true);
    void AddVoiceParameters(int iFirst, float fMin, long lPositions, char const* pPath);
    void RestrictParameterAccess(int iLevel);
    void Fix();
    void EditOffsets(long lIndex);
    void ShowBaseValues()
    {
        Show(kFirstBase, [this](int i) { return m_pData->GetBaseValue(i); });
    }
    void ShowOffsets()
    {
        // The edited attribute is looked up once, not for each controller. If its ID isn't found,
        // all offsets show as 0.
        Show(kFirstOffset, [this, iAttribute = Attribute(CtrlValue(kEditedAttribute))](int i) {
            return iAttribute >= 0 ? m_pData->GetOffset(iAttribute, i) : 0.0f;
        });
    }
    template <class F> void Show(int iFirst, F&& value);
    int VoiceParameter(long lIndex, int iFirst) const // -1: none, or a heading
    {
        // An index below iFirst wraps to a huge number here, and the comparison before the &&
        // rejects it as well. With iFirst = 1001, index 1003 asks for entry 2.
        const size_t i = size_t(lIndex - iFirst);
        return lIndex >= iFirst && i < m_vVoiceParameters.size() ? m_vVoiceParameters[i] : -1;
    }
    // A float holds whole numbers exactly up to 16777216, so IDs up to there survive the way
    // through a controller.
    int Attribute(float fID) const { return m_pData->GetAttributeIndex(int(fID)); }

    TAttributeSynth const& m_Kind;
    std::unique_ptr<CZadivavavOvezaData> m_pData; // outlives the synth
    std::unique_ptr<CZadivavavOveza> m_pSynth;
    CDEPMIDICtrlLearn* m_pLearn = nullptr;
    std::vector<int> m_vVoiceParameters; // by distance from kFirstBase or kFirstOffset; -1: a heading
    // Connects EditOffsets, which sets it, with OnIdle, which does the writing.
    TShared<bool> m_bWriteOffsets{ false };
};
} // namespace

long CZadivavavOvezaShell::OnSetup()
{
    // The backplane holds a reference to the data, so on a repeated set-up the old synth has to go
    // before the data is replaced.
    m_pSynth.reset();
    m_pData = std::make_unique<CZadivavavOvezaData>(m_Kind.m_pParameters(), CFileRef(m_Kind.m_pFile));
    m_pSynth = std::make_unique<CZadivavavOveza>(GetSampleRate(), this, *m_pData, m_Kind.m_pMakeVoice);
    // Controllers come after data and synth, because the attribute menus take their names and IDs
    // from the data and the callbacks use both.
    AddControllers(kParams);
    AddAttributeMenu(kXAttribute, "X Control Attribute Select");
    AddAttributeMenu(kYAttribute, "Y Control Attribute Select");
    AddAttributeMenu(kVelocityA, "Velocity A Attribute Select");
    AddAttributeMenu(kVelocityB, "Velocity B Attribute Select");
    AddAttributeMenu(kSpreadA, "UnisonSpread A Attribute Select");
    AddAttributeMenu(kSpreadB, "UnisonSpread B Attribute Select");
    auto pLearn = std::make_unique<CDEPMIDICtrlLearn>(this);
    for (int i = 0; i < 4; ++i) {
        auto pSelector = std::make_unique<S>(kMidiNames[i][0], kMidiNames[i][0], false, S::kPlayedGroups, this,
                                             C::kFlagTakenOver | C::kFlagUnrestricted, true);
        pSelector->m_uRestrictionMask = C::kPlayersControllers;
        pSelector->m_bLoadSetsPreset = true;
        // The bare pointer is needed because the selector is moved away before it can be
        // registered.
        S* const p = pSelector.get();
        // All four start with controller 1, the modulation wheel. This moves nothing until an
        // attribute is chosen for it.
        AddController(kMidiController + 2 * i, 1.0f, std::move(pSelector));
        pLearn->RegisterMIDICtrlSelect(p);
        AddAttributeMenu(kMidiController + 2 * i + 1, kMidiNames[i][1]);
    }
    // Taken before the move: the shell goes on calling this object in OnIdle and MidiEvent without
    // owning it.
    m_pLearn = pLearn.get();
    NewDependency(std::move(pLearn));
    AddAttributeMenu(kEditedAttribute, "Edited Attribute", false);
    // Both work as buttons that go back to 0. ControlChange and EditOffsets therefore act only on
    // values other than 0, so that the way back triggers nothing.
    for (const long lButton : { kFix, kWriteOffsets })
        NewDependency(std::make_unique<CDEPAutoOff>(this, lButton, 0.0f, false));
    // Both calls fill m_vVoiceParameters with the same list, so one list serves both ranges. 1000
    // positions from 0 to 1 and 2000 from -1 to 1 make the same step of 0.001.
    AddVoiceParameters(kFirstBase, 0.0f, 1000, nullptr);
    AddVoiceParameters(kFirstOffset, -1.0f, 2000, "Attribute Offsets");
    // Unused indices give null and are passed over. From kOffsetHeading on nothing is saved, since
    // offsets belong to the attribute file and not to a song.
    for (long i = 1; i < kNumParams; ++i)
        if (CCTRLController* const p = GetController(int(i)))
            p->SetFlag(C::kFlagUnrestricted | (i < kOffsetHeading ? 0 : int(C::kFlagNotSaved)));
    ResetAllControllersToDefaultValue();
    // The defaults have just put the offset controllers at 0, so they must now be set to what the
    // file holds.
    ShowOffsets();
    return 0;
}

// The value of each entry is the attribute's ID, not its place, so a stored choice still finds its
// attribute after the file has been reordered. bNone also counts as 1: with it, the attributes
// begin at entry 1 instead of 0.
void CZadivavavOvezaShell::AddAttributeMenu(int iIndex, char const* pName, bool bNone)
{
    auto pMenu =
        std::make_unique<CCTRLMenu>(pName, pName, "", m_pData->NumAttributes() + bNone, this, C::kFlagTakenOver, true);
    if (bNone)
        pMenu->SetSelectionName(0, "- none -", nullptr, nullptr, -1.0f, false);
    for (int i = 0; i < m_pData->NumAttributes(); ++i)
        pMenu->SetSelectionName(i + bNone, m_pData->GetAttributeName(i), nullptr, nullptr,
                                float(m_pData->GetAttributeID(i)), false);
    // Without a "none" the first attribute is preset. Index 0 is always there, as the data holds
    // at least kMinAttributes.
    AddController(iIndex, bNone ? -1.0f : float(m_pData->GetAttributeID(0)), std::move(pMenu));
}

// Adds a controller for each parameter that has a name, and a heading for each group
void CZadivavavOvezaShell::AddVoiceParameters(int iFirst, float fMin, long lPositions, char const* pPath)
{
    // Starts anew, as the list counts the distance from iFirst and must not continue the one of
    // the call before.
    m_vVoiceParameters.clear();
    std::string const* pGroup = nullptr;
    for (int i = 0; i < m_pData->NumParameters(); ++i) {
        TVoiceParameter const& parameter = m_pData->Parameter(i);
        // A parameter without a name keeps its base value and offsets but gets no controller, so
        // controllers and parameters are not numbered alike.
        if (parameter.m_sName.empty())
            continue;
        // Compares with the previous named parameter only: a group whose parameters don't stand
        // together gets a heading each time it comes up again.
        if (!pGroup || *pGroup != parameter.m_sGroup) {
            pGroup = &parameter.m_sGroup;
            AddController(iFirst + int(m_vVoiceParameters.size()), 0.0f,
                          std::make_unique<CCTRLController>(pGroup->c_str(), this));
            m_vVoiceParameters.push_back(-1);
        }
        const TParamRow row = { iFirst + int(m_vVoiceParameters.size()),
                                EParamKind::Linear,
                                parameter.m_sName.c_str(),
                                parameter.m_sName.c_str(),
                                "",
                                fMin,
                                1.0f,
                                lPositions,
                                0.0f,
                                "%f",
                                { .flags = C::kFlagTakenOver, .path = pPath } };
        AddControllers({ &row, 1 });
        // If parameter 0 has no name, 1 and 2 share a group and 3 has another, the list becomes
        // -1, 1, 2, -1, 3. Parameter 2 then has the base value controller 1003.
        m_vVoiceParameters.push_back(i);
    }
}

void CZadivavavOvezaShell::RestrictParameterAccess(int iLevel)
{
    // Begins at 3, so that the user level itself stays visible and can be changed back. Level 0
    // shows the saved controllers, level 1 also the base values, level 2 the offsets too.
    for (long i = 3; i < kNumParams; ++i)
        SetControllerHidden(i, iLevel < (i < kNumSaved ? 0 : i <= kLastBase ? 1 : 2));
    // One call after the loop, not one for each controller.
    AutomationCallback(-1, kHintDescriptionsChanged, -1, kSourceLibrary);
}

// What X and Y do now becomes part of the sound, and both return to the centre
void CZadivavavOvezaShell::Fix()
{
    // Base 0.5, offset 0.2 and X at 0.5 sound as 0.6. Afterwards the base is 0.6 and X adds
    // nothing, so the sound stays the same.
    for (auto [iAttribute, iValue] : { std::pair(kXAttribute, kXValue), std::pair(kYAttribute, kYValue) }) {
        const int i = Attribute(CtrlValue(iAttribute));
        if (i >= 0)
            m_pData->RenderAttributeIntoBaseValues(i, CtrlValue(iValue));
        // Also done when no attribute is chosen, where there is nothing to add to the base.
        GetController(iValue)->SetValue(0.0f);
    }
    // The data was changed directly, so the controllers still show the old base values.
    ShowBaseValues();
}

// value is called with the number of the parameter, not with that of the controller. Headings are
// left alone.
template <class F> void CZadivavavOvezaShell::Show(int iFirst, F&& value)
{
    for (size_t i = 0; i < m_vVoiceParameters.size(); ++i)
        if (m_vVoiceParameters[i] >= 0)
            GetController(iFirst + int(i))->SetValue(value(m_vVoiceParameters[i]), C::kSnap | C::kFilter);
}

// Base values need no counterpart in EngineChange: the backplane reads them from the data for each
// control block and glides to them. Offsets wait for IsSetUp, since the defaults that OnSetup
// sends would otherwise replace the offsets from the file with 0.
void CZadivavavOvezaShell::ControlChange(long lIndex)
{
    if (lIndex == kUserLevel)
        RestrictParameterAccess(int(CtrlValue(kUserLevel)));
    else if (lIndex == kFix && CtrlValue(kFix) != 0.0f)
        Fix();
    else if (const int iBase = VoiceParameter(lIndex, kFirstBase); iBase >= 0)
        m_pData->SetBaseValue(iBase, CtrlValue(lIndex));
    else if (IsSetUp())
        EditOffsets(lIndex);
}

// Songs don't hold the offsets: they are changed, and written to a file, only while an editor shows them
void CZadivavavOvezaShell::EditOffsets(long lIndex)
{
    if (lIndex == kEditedAttribute) {
        ShowOffsets();
    } else if (lIndex == kWriteOffsets) {
        // Only notes the wish, so that no file is written from within a controller change.
        if (CtrlValue(kWriteOffsets) != 0.0f && HasPlugInUser())
            m_bWriteOffsets = true;
    } else if (const int i = VoiceParameter(lIndex, kFirstOffset); i >= 0 && HasPlugInUser()) {
        // The same controllers serve every attribute, so the menu decides which one a change goes
        // to. An unknown ID drops the change.
        if (const int iAttribute = Attribute(CtrlValue(kEditedAttribute)); iAttribute >= 0)
            m_pData->SetOffset(iAttribute, i, CtrlValue(lIndex));
    }
}

void CZadivavavOvezaShell::OnIdle()
{
    m_pLearn->HandleIdle();
    // The flag is tested first, so the file is written only on request, and the alert appears only
    // if that fails.
    if (m_bWriteOffsets.Take() && !m_pData->WriteOffsets(CFileRef(m_Kind.m_pFile)))
        LocalizableAlert(KolxAdopt(KolxStringCreate("The attributes could not be written.")).Get(),
                         KolxAdopt(KolxStringCreate(m_Kind.m_pFile)).Get(), kTextsAsTheyAre);
}

// Hands on what concerns playing. Attributes arrive as IDs and are turned into indices here, so
// the backplane doesn't have to search while it renders.
void CZadivavavOvezaShell::EngineChange(long lIndex, float fValue)
{
    B& backplane = m_pSynth->Backplane();
    switch (lIndex) {
    case kVoices:
    // SetVoiceUsage needs both values whichever of the two has changed, so they are read from the
    // controllers instead of from fValue.
    case kUnison: m_pSynth->SetVoiceUsage(long(CtrlValue(kVoices)), CtrlValue(kUnison) > 0.0f); break;
    // From cents to semitones: 50 becomes 0.5.
    case kTune: m_pSynth->m_fTune = 0.01f * fValue; break;
    case kTranspose: m_pSynth->m_fTranspose = fValue; break;
    case kLevel: SetOutputGain(GainFromDb(fValue)); break;
    case kXAttribute: backplane.SetAttribute(B::kX, Attribute(fValue)); break;
    case kXValue: backplane.SetValue(B::kX, fValue); break;
    case kYAttribute: backplane.SetAttribute(B::kY, Attribute(fValue)); break;
    case kYValue: backplane.SetValue(B::kY, fValue); break;
    case kVelocityA:
    // The comparison gives the slot: 0 for A, 1 for B. The scalings and the spread below do the
    // same.
    case kVelocityB: backplane.SetAttribute(B::kVelocitySource, lIndex == kVelocityB, Attribute(fValue)); break;
    case kVelocityScalingA:
    case kVelocityScalingB: backplane.SetScaling(B::kVelocitySource, lIndex == kVelocityScalingB, fValue); break;
    case kSpreadA:
    case kSpreadB: backplane.SetAttribute(B::kSpreadSource, lIndex == kSpreadB, Attribute(fValue)); break;
    case kSpreadScalingA:
    case kSpreadScalingB: backplane.SetScaling(B::kSpreadSource, lIndex == kSpreadScalingB, fValue); break;
    default:
        // Even distances are controller numbers, odd ones attributes. Index 32 has distance 5, so
        // it sets the attribute of the third MIDI target. Base values and offsets also arrive here
        // and fall through.
        if (const long l = lIndex - kMidiController; l >= 0 && l < 8) {
            const int iTarget = B::kFirstMidi + int(l / 2);
            if (l % 2 == 0)
                backplane.SetController(iTarget, int(fValue));
            else
                backplane.SetAttribute(iTarget, Attribute(fValue));
        }
    }
}

long CZadivavavOvezaShell::MidiEvent(CMidiEvent<ZeroExtension>* pEvent)
{
    // Events may come before OnSetup. m_pLearn isn't set then either, so this test protects its
    // use below too.
    if (!m_pSynth)
        return -1;
    CheckAndHandleRPN(pEvent, -1);
    // The synth's answer is kept and returned, whatever the learning makes of the event.
    const long lStatus = m_pSynth->MidiEvent(pEvent, false);
    m_pLearn->HandleMidiEvent(*pEvent);
    return lStatus;
}

// The plain setting covers the controllers; the base values follow as XML, by key. A song thus
// keeps its sound when parameters are added or change places.
CStoredSetting CZadivavavOvezaShell::MakeSetting()
{
    CStoredSetting setting = PlainSetting();
    // Without data an empty dictionary is written, which on loading means 0 for every base value.
    const auto pBase = KolxAdopt(m_pData ? m_pData->CreateBaseValuePropertyList() : __KolxDictionary::CreateMutable());
    // If the list can't be turned into data, the setting goes out without this record.
    if (const auto pList = KolxAdopt(KolxPListCreateData(pBase.Get(), kPListXML)))
        setting.AddRecord(kBaseRecord, pList->Bytes(), size_t(pList->Length()));
    return setting;
}

// The base class deals with the controllers first and can refuse the whole setting. Only then are
// the base values replaced.
bool CZadivavavOvezaShell::OnSetSettings(void const* pBlob, long lSize, long lFlags)
{
    if (!CPlugInShell::OnSetSettings(pBlob, lSize, lFlags))
        return false;
    if (lFlags & kLoadPlayersPart)
        return true; // the sound stays
    const CStoredSetting setting(pBlob, lSize);
    const auto base = setting.Record(kBaseRecord);
    const auto pList = ReadPList(base.data(), long(base.size()));
    // Keys absent from the record set their parameters to 0. If there is no dictionary in it, the
    // base values stay and the controllers need no update.
    if (m_pData->SetBaseValuesFromPropertyList(pList.Get()))
        ShowBaseValues();
    return true;
}

// Shells refer to this description for as long as they live. Its file is both the source of the
// attributes and the target of writing, so the two kinds need different ones.
static const TAttributeSynth kFFM = { "ZadivavavOvezaFFM", "ZUziru F",  "ZadivavavOveza FFM",
                                      "FM synth",          327,         "~/Desktop/ZadivavavOvezaFFM.plist",
                                      FFMParameters,       MakeVoiceFFM };
static const TAttributeSynth kAnalog = { "ZadivavavOvezaAnalog",
                                         "ZUziru A",
                                         "ZadivavavOveza Analog",
                                         "analog synth",
                                         328,
                                         "~/Desktop/ZadivavavOvezaAnalog.plist",
                                         AnalogParameters,
                                         MakeVoiceAnalog };
}

// Each call makes a new shell that the caller owns. Data and synth follow in OnSetup.
CPlugInShell* NewInstanceCZadivavavOvezaShellFFM() { return new CZadivavavOvezaShell(kFFM); }
CPlugInShell* NewInstanceCZadivavavOvezaShellAnalog() { return new CZadivavavOvezaShell(kAnalog); }
