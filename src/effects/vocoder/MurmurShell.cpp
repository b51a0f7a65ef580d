// The vocoder whose carrier may follow the voice
#include "effects/dynamics/SideChainLayouts.h"
#include "effects/vocoder/MurmurShellBasis.h"
#include "effects/vocoder/VocoderParams.h"
#include "params/CTRLMenu.h"
#include "platform/MusicTheory.h"

inline namespace vxdsp {

namespace {
// These numbers index the controllers and kSettingPlaces. ControlChange tests kQuantizeC to kScale
// as one range, so notes, root and scale must stay together in this order. Number 47 is free.
enum EMurmurParam : int {
    kAnalysisIn = 1, kSynthesisIn, kBands, kLowFrequency, kHighFrequency, kFormantShift, kLfoRate, kLfoWave,
    kLfoToFormant, kVibrato, kStretch, kResonance, kLowBandMode, kHighBandMode, kFreeze, kAttack, kRelease,
    kStereo, kUnvoiced, kSensitivity, kUnvoicedLevel, kOscPitch, kOscRatio, kFM, kMaxFrequency, kGlide,
    kStrength, kQuantizeC, kQuantizeB = kQuantizeC + 11, kRootNote, kScale, kTune, kOut, kOutputLevel,
    kStereoMode, kTrackMode, kOscWave = 48, kFixedNote, kNumParams
};
} // namespace

// The place of each parameter in a saved setting; it has to agree with EPlace in
// MurmurShellBasis.cpp. "LFO Rate" is parameter 7 but has place 42, while "Formant Stretch" is
// parameter 11 and has place 7. A place that moves would load saved values into another parameter;
// 0 keeps the number 47 out of settings.
static constexpr uint8_t kSettingPlaces[kNumParams] = {
    0,  1,  2,  3,  4,  5,  6,  42, 43, 44, 45, 7,  8,  111, 112, 9,  10, 11, 12, 13,  14,  15, 16, 17, 18,
    67, 68, 69, 70, 71, 72, 73, 74, 75, 76, 77, 78, 79,  80,  81, 115, 116, 82, 19, 20, 87, 118, 0, 120, 121
};

static constexpr int kSwitch = CCTRLController::kFlagSwitch, kFree = CCTRLController::kFlagUnrestricted;

// The twelve note switches and the scale menu have no row here: OnSetup makes the switches in a
// loop and builds the menu from kChords.
static constexpr TParamRow kParams[] = {
    { kAnalysisIn,    EParamKind::Menu,      "Analysis In",     "Analysis",    "",   0,    0,    0,   0, "%f",
      { .softMute = true, .menu = { { "Track" }, { "Side Chain" } } } },
    { kSynthesisIn,   EParamKind::Menu,      "Synthesis In",    "Synthesis",   "",   0,    0,    0,   0, "%f",
      { .softMute = true, .menu = { { "Track" }, { "Side Chain" }, { "Oscillator  " } } } },
    { kBands,         EParamKind::Linear,    "Bands",           nullptr,       "",   5,    20,   15,  10 },
    { kLowFrequency,  EParamKind::Log,       "Low Frequency",   "Low Freq",    "Hz", 75,   750,  100, 80,   "%f", { .digits = -2 } },
    { kHighFrequency, EParamKind::Log,       "High Frequency",  "High Freq",   "Hz", 800,  8000, 100, 8000, "%f", { .digits = -2 } },
    { kFormantShift,  EParamKind::Linear,    "Formant Shift",   "Shift",       "",   -1,   1,    100, 0 },
    { kLfoRate,       EParamKind::SyncLfo,   "LFO Rate",        nullptr,       "Hz", 0.1f, 100,  200, 1, "%3.2f", { .digits = 3, .scaledNotes = true } },
    { kLfoWave,       EParamKind::Menu,      "LFO Waveform",    "LFO Wave",    "",   0,    0,    0,   0, "%f", { .sharedMenu = kLfoWaves } },
    { kLfoToFormant,  EParamKind::Linear,    "LFO -> Formant",  "LFO Formant", "",   0,    1,    100, 0 },
    { kVibrato,       EParamKind::Poly,      "TO Vibrato",      "TO Vib",      "",   0,    1,    120, 0, "%f", { .digits = 3, .exponent = 3 } },
    { kStretch,       EParamKind::Log,       "Formant Stretch", "Stretch",     "",   0.5f, 2,    100, 1, "%f", { .digits = -2 } },
    { kResonance,     EParamKind::Log,       "Resonance",       nullptr,       "",   0.5f, 4,    100, 1, "%f", { .digits = -2 } },
    { kLowBandMode,   EParamKind::Menu,      "Low Band Mode",   "LB Mode",     "",   0,    0,    0,   0, "%f", { .sharedMenu = kLowBandModes } },
    { kHighBandMode,  EParamKind::Menu,      "High Band Mode",  "HB Mode",     "",   0,    0,    0,   0, "%f", { .sharedMenu = kHighBandModes } },
    { kFreeze,        EParamKind::Menu,      "Freeze",          nullptr,       "",   0,    0,    0,   0, "%f", { .flags = kSwitch, .sharedMenu = kOnOff } },
    { kAttack,        EParamKind::Log,       "Attack",          nullptr,       "ms", 0.2f, 200,  100, 20, "%f", { .digits = -2 } },
    { kRelease,       EParamKind::Log,       "Release",         nullptr,       "ms", 2,    2000, 100, 40, "%f", { .digits = -2 } },
    { kStereo,        EParamKind::TwoLinear, "Stereo",          nullptr,       "",   0,    5,    100, 1, "%f", { .breakValue = 1, .breakPosition = 50 } },
    { kUnvoiced,      EParamKind::Menu,      "U/V Source",      "U/V Src,",    "",   0,    0,    0,   0, "%f",
      { .menu = { { "Off" }, { "Noise" }, { "Noise + Synth" }, { "Blend" } } } },
    { kSensitivity,   EParamKind::Linear,    "U/V Sensitivity", "U/V Sens",    "%",  0,    100,  100, 40 },
    { kUnvoicedLevel, EParamKind::Linear,    "U/V Level",       nullptr,       "%",  0,    100,  100, 30 },
    { kOscPitch,      EParamKind::Linear,    "Osc. Pitch",      "OscPitch",    "",   -24,  24,   48,  0 },
    { kOscRatio,      EParamKind::Linear,    "Osc. Ratio",      nullptr,       "",   0.5f, 3.5f, 120, 1 },
    { kFM,            EParamKind::Linear,    "FM Intensity",    "FM Int",      "%",  0,    100,  100, 0 },
    { kMaxFrequency,  EParamKind::Log,       "Max. Frequency",  "max. Freq",   "Hz", 40,   4000, 100, 200, "%f", { .digits = -2 } },
    { kGlide,         EParamKind::Poly,      "Glide",           nullptr,       "ms", 0,    1000, 120, 0, "%f", { .digits = 3, .exponent = 3 } },
    { kStrength,      EParamKind::Linear,    "Qtz. Strength",   "Qtz.Str.",    "%",  0,    100,  100, 0 },
    { kRootNote,      EParamKind::RootNote,  "Root Note",       "Root",        "",   0,    0,    0,   0 },
    { kTune,          EParamKind::Linear,    "Tune",            nullptr,       "Hz", 425,  455,  120, 440, "%f", { .flags = CCTRLController::kFlagSymmetric } },
    { kOut,           EParamKind::Menu,      "Out",             nullptr,       "",   0,    0,    0,   1, "%f", { .sharedMenu = kOutModes } },
    { kOutputLevel,   EParamKind::Linear,    "Output Level",    "Out Level",   "dB", -60,  60,   120, -5 },
    { kStereoMode,    EParamKind::Menu,      "Stereo Mode",     nullptr,       "",   0,    0,    0,   0, "%f", { .softMute = true, .sharedMenu = kStereoModes } },
    { kTrackMode,     EParamKind::Menu,      "Track Mode",      "PTMode",      "",   0,    0,    0,   2, "%f",
      { .flags = kFree, .softMute = true, .menu = { { "Old" }, { "Cepstrum" }, { "AKF" } } } },
    { kOscWave,       EParamKind::Linear,    "Oscillator Wave", "OscWav",      "",   0,    102,  102, 0, "%f", { .flags = kFree } },
    { kFixedNote,     EParamKind::Linear,    "Fixed Note",      "Fixed",       "",   0,    127,  127, 0, "%f", { .flags = kFree, .path = "track mode" } },
};

// Row i belongs to parameter kQuantizeC + i and to bit i of the note masks.
static constexpr char const* kNoteNames[12][2] = {
    { "Quantize C", "Qtz C" },   { "Quantize C♯", "Qtz C♯" }, { "Quantize D", "Qtz D" },   { "Quantize D♯", "Qtz D♯" },
    { "Quantize E", "Qtz E" },   { "Quantize F", "Qtz F" },   { "Quantize F♯", "Qtz F♯" }, { "Quantize G", "Qtz G" },
    { "Quantize G♯", "Qtz G♯" }, { "Quantize A", "Qtz A" },   { "Quantize A♯", "Qtz A♯" }, { "Quantize B", "Qtz B" },
};

namespace {
// The notes that the pitch may be pulled to: four scales, then chords made of a basic one and intervals above the root
enum EScale : int { kOwnNotes, kChromatic, kMajor, kMinor, kMajorChord, kFirstChord };
// The intervals are semitones above the root. A zero among them is an empty place and not the
// root, since the short lists are filled up with zeros.
struct TChord
{
    char const* m_pName;
    TBasicChord m_Basic; // 0: none
    int8_t m_aIntervals[4];
};
} // namespace
// The menu value of a chord is kFirstChord plus its row, so "6" is 5 and "Min" is 20. Settings and
// automation carry that value, so a new chord belongs at the end; a row put in between would
// change the chords of saved songs.
static constexpr TChord kChords[] = {
    { "6", 1, { 9 } },
    { "6/9", 1, { 9, 2 } },
    { "7", 1, { 10 } },
    { "7sus4", 6, { 10 } },
    { "7/♭5", 0, { 0, 4, 6, 10 } },
    { "7/♭9", 1, { 10, 1 } },
    { "7/9", 1, { 10, 2 } },
    { "7/♯9", 1, { 10, 3 } },
    { "7/♯11", 1, { 10, 6 } },
    { "7/♭13", 1, { 10, 8 } },
    { "7/13", 1, { 10, 9 } },
    { "Maj7", 1, { 11 } },
    { "Maj7/9", 1, { 11, 2 } },
    { "Maj7/♯11", 1, { 11, 6 } },
    { "Add9", 1, { 2 } },
    { "Min", 2, {} },
    { "Min6", 2, { 9 } },
    { "Min7", 2, { 10 } },
    { "Min7/♭5", 5, { 10 } },
    { "Min7/9", 2, { 10, 2 } },
    { "Min7/11", 2, { 10, 5 } },
    { "Min/maj7", 2, { 11 } },
    { "Min/maj7/9", 2, { 11, 2 } },
    { "Min add9", 2, { 2 } },
    { "Dim", 5, {} },
    { "Dim 7", 5, { 9 } },
    { "Aug", 3, {} },
    { "Aug 7", 3, { 10 } },
    { "Aug j7", 3, { 11 } },
    { "Sus2", 7, {} },
    { "Sus4", 6, {} },
    { "Drone", 8, {} },
    { "Single", 0, { 0 } },
};

// Returns a mask with one bit a note, for a root from 0 to 11. C major gives the bits 0, 2, 4, 5,
// 7, 9 and 11, which is 2741. "User Scale" would come out as chromatic, so ScaleChange doesn't ask
// for it.
static unsigned NotesOf(int iScale, int iRoot) // C = 0
{
    CMySet<int> keys;
    if (iScale <= kMinor) {
        keys = CScaleHeavy(iRoot, iScale == kMajor   ? kMajorScale
                                  : iScale == kMinor ? kMinorScale
                                                     : kChromaticScale)
                   .ToKeyNrSet();
    } else {
        CChordHeavy chord(CChordHeavy::DefaultWrapIntvl);
        chord.SetRootKeyNr(iRoot);
        const TChord major = { nullptr, 1, {} };
        // For "Major Chord" this is -1, which wraps to a huge number. The test of iScale in the
        // next line comes first and picks the plain major chord; the test against the table's size
        // does the same for values beyond its end.
        const size_t uChord = size_t(iScale - kFirstChord);
        const TChord& shape = iScale >= kFirstChord && uChord < std::size(kChords) ? kChords[uChord] : major;
        // Without a basic chord the root has to be added here, because the loop below skips zeros.
        // "Single" would otherwise have no note at all, and "7/♭5" would lack its root.
        if (shape.m_Basic)
            chord.SetBasicChord(shape.m_Basic);
        else
            chord.AddIntvl(0);
        for (const int8_t i : shape.m_aIntervals)
            if (i)
                chord.AddIntvl(i);
        keys = chord.KeyNrSet();
    }
    // The shift needs keys below 32, and SetNotes looks at the bits 0 to 11 only.
    unsigned uNotes = 0;
    for (const int i : keys)
        uNotes |= 1u << i;
    return uNotes;
}

namespace {
// A parameter change takes two paths. ControlChange works on the controllers' values: it keeps
// notes, root and scale in agreement and greys out stereo parameters. ControllerChange reads the
// values that EngineChange stored and hands the vocoder a complete set. The vocoder hears nothing
// of root and scale: a scale first becomes twelve switches, and these make the oscillator's note
// mask.
class CMurmurShell final : public CMurmurShellBasis
{
public:
    CMurmurShell() : CMurmurShellBasis("Murmur 20 TrackOscillator", "Murmur TO", nullptr, kSettingPlaces)
    {
        SetPluginInfo(EPlugInID(188), kHasEditor | kFlag17, s_pFilterPath, nullptr);
        m_pWhat = "vocoder: robot voices, talking instruments";
    }

    long GetNumControllers() const override { return kNumParams; }
    std::vector<int> GetMostImportantParameterIDs() override { return { kLowFrequency, kHighFrequency }; }
    tIOConfig const* const* GetIOConfigList() const override { return kSideChainIntoStereo; }
    long OnSetup() override;
    void ControlChange(long lIndex, EventSource eSource) override;
    void ControllerChange(CCTRLController*) override;
    void OnExecute(TProcessInfo* pInfo) override { m_pCore->Process(pInfo); }
    void OnReset() override { m_pCore->Reset(); }
    bool OnSetSettings(void const* pBlob, long lSize, long lFlags) override;
    void const* OnGetProperty(void const* pID) override
    {
        return VXPropertyIDCpp(pID).GetMainID() == kBandsProperty
                   ? BandsProperty(kLowFrequency, kHighFrequency, kBands, kFormantShift, kStretch)
                   : CPlugInShell::OnGetProperty(pID);
    }

private:
    CMurmur* Vocoder() override { return m_pCore.get(); }
    int Value(int i) const { return int(CtrlValue(i)); }
    void Show(int iIndex, int iValue) // without a report, and without ControlChange
    {
        // If this led to ControlChange, ScaleChange would take the notes that it sets itself for
        // choices of the user and turn the scale back to "User Scale".
        GetController(iIndex)->SetValue(float(iValue), CCTRLController::kSnap | CCTRLController::kFilter);
    }
    // Opens or closes "no root" and the twelve roots in the menu, without changing the selection.
    void OfferRoots(bool bNone, bool bNotes);
    void LeaveRoot();
    void SetNotes(unsigned uNotes);
    unsigned Notes() const;
    void ScaleChange(long lIndex, bool bBySong);
    void GreyOut();

    std::unique_ptr<CMurmur> m_pCore;
    TShared<unsigned> m_uUserNotes{ 0 }; // the notes of "User Scale"
    // From 1 (C) to 12 (B), never 0, so that a scale which needs a root can always take this one.
    TShared<int> m_iLastRoot{ 1 };
    TShared<bool> m_bRootLeft{ false };   // because a scale without one was chosen
    // Off until OnSetup has set the defaults, and while a setting is loaded.
    TShared<bool> m_bScaleRules{ false }; // notes, root and scale follow each other
};
} // namespace

long CMurmurShell::OnSetup()
{
    // The side chain is the second input bus. Without one the vocoder is told of zero channels.
    const long lKeys = GetNumInputBusses() > 1 ? GetNumChannelsOnInputBus(1) : 0;
    // Made before the controllers, because ControllerChange, OnExecute and OnReset use it without
    // a test for null.
    m_pCore = std::make_unique<CMurmur>(GetSampleRate(), NumInputChannels(), lKeys, NumOutputChannels(), this,
                                        GetMaxFrames());
    AddControllers(kParams);
    // The switches start at 1, in agreement with the default "Chromatic Scale". The rules are
    // still off here, so nothing else would bring the two together.
    for (int i = 0; i < 12; ++i) {
        auto pSwitch = MakeController({ kQuantizeC + i,
                                        EParamKind::Menu,
                                        kNoteNames[i][0],
                                        kNoteNames[i][1],
                                        "",
                                        0,
                                        0,
                                        0,
                                        1,
                                        "%f",
                                        { .flags = kSwitch, .sharedMenu = kOnOff } },
                                      this);
        AddController(kQuantizeC + i, 1.0f, std::move(pSwitch));
    }
    // The numbers are those of EScale, and ScaleChange compares them with it. The chords go on
    // from kFirstChord.
    std::vector<std::pair<char const*, float>> vScales = { { "User Scale", 0.0f },
                                                           { "Chromatic Scale", 1.0f },
                                                           { "Major Scale", 2.0f },
                                                           { "Minor Scale", 3.0f },
                                                           { "Major Chord", 4.0f } };
    for (size_t i = 0; i < std::size(kChords); ++i)
        vScales.emplace_back(kChords[i].m_pName, float(kFirstChord + i));
    auto pScales = std::make_unique<CCTRLMenu>("Scale/Chord Type", "Scale/Chord", "", this, 0, vScales);
    pScales->SetSelectionName(kChromatic, "Chromatic Scale", "Chromatic", nullptr, float(kChromatic), false);
    AddController(kScale, float(kChromatic), std::move(pScales));

    OfferFreeRatesOnly({ kLfoRate });
    // Selection 1 is what ControllerChange takes for stereo, and a single input channel has
    // nothing to offer for it.
    if (NumInputChannels() == 1)
        static_cast<CCTRLMenu*>(GetController(kStereoMode))->EnableSelection(1, false, true);
    // The rules come on only after the defaults are set. Otherwise the default of a note could
    // count as a choice and lead to "User Scale".
    ResetAllControllersToDefaultValue();
    m_bScaleRules = true;
    return 0;
}

// Notes, root and scale

void CMurmurShell::OfferRoots(bool bNone, bool bNotes)
{
    // Entry 0 means no root and the entries 1 to 12 are C to B, so a menu value is one more than
    // the root that NotesOf expects.
    auto* const pMenu = static_cast<CCTRLMenu*>(GetController(kRootNote));
    pMenu->EnableSelection(0, bNone, true);
    for (int i = 1; i <= 12; ++i)
        pMenu->EnableSelection(i, bNotes, true);
}

// Shows "no root", but remembers the old one for the next scale that needs it. If there is no root
// already, nothing happens, so a second call can't overwrite the remembered root with 0.
void CMurmurShell::LeaveRoot()
{
    if (const int iRoot = Value(kRootNote); iRoot > 0) {
        m_iLastRoot = iRoot;
        m_bRootLeft = true;
        // Entry 0 is closed while a scale has a root, so it is opened before it gets selected.
        OfferRoots(true, true);
        Show(kRootNote, 0);
    }
}

// The counterpart of SetNotes: C is bit 0 and B is bit 11. With C, E and G on, the result is 1 +
// 16 + 128 = 145.
unsigned CMurmurShell::Notes() const
{
    unsigned uNotes = 0;
    for (int i = 0; i < 12; ++i)
        uNotes |= unsigned(CtrlValue(kQuantizeC + i) == 1.0f) << i;
    return uNotes;
}

void CMurmurShell::SetNotes(unsigned uNotes)
{
    for (int i = 0; i < 12; ++i) {
        Show(kQuantizeC + i, int(uNotes >> i & 1));
        // Show reports nothing, so each switch that was set here is passed on separately.
        RememberControlChange(kQuantizeC + i);
    }
}

// The parameter that was moved wins, and the other two follow. A note leads to "User Scale"
// without a root; a root leads to a scale that has one; a scale brings or removes the root and
// then sets the notes. Choosing D (3) under "Chromatic Scale" gives "Major Scale" and the notes of
// D major.
void CMurmurShell::ScaleChange(long lIndex, bool bBySong)
{
    int iScale = Value(kScale), iRoot = Value(kRootNote);
    if (lIndex >= kQuantizeC && lIndex <= kQuantizeB) { // a single note
        // The switches as they are now, with the new one included, become the user's scale. If C♯
        // is switched on in C major, it consists of these eight notes.
        m_uUserNotes = Notes();
        Show(kScale, kOwnNotes);
        return LeaveRoot();
    }
    if (lIndex == kRootNote) {
        if (iRoot > 0) {
            // Taken as a choice, a root under a rootless scale would bring "Major Scale" and
            // overwrite the notes. After a root was left, one from automation is therefore only
            // remembered, and the scale that follows picks it up from m_iLastRoot.
            if (iScale <= kChromatic && m_bRootLeft && bBySong) { // automation also brings the next scale
                m_iLastRoot = iRoot;
                return Show(kRootNote, 0);
            }
            // With a root in force "no root" can't be selected; LeaveRoot opens it again.
            OfferRoots(false, true);
            if (iScale <= kChromatic)
                Show(kScale, iScale = kMajor);
        }
    } else if (iScale <= kChromatic) {
        // "User Scale" and "Chromatic Scale" have no root. The first gets its own notes back here,
        // the second gets all twelve from NotesOf below.
        LeaveRoot();
        iRoot = 0;
        if (iScale == kOwnNotes)
            SetNotes(m_uUserNotes);
    } else if (iRoot == 0) {
        // A scale with a root was chosen while none was shown, so the last one returns, or C if
        // there hasn't been one.
        OfferRoots(false, true);
        Show(kRootNote, iRoot = m_iLastRoot);
    }
    // The notes of "User Scale" are left alone, as NotesOf would replace them by all twelve. A
    // root of 0 counts as C: max(0 - 1, 0) is 0.
    if (iScale != kOwnNotes)
        SetNotes(NotesOf(iScale, std::max(iRoot - 1, 0)));
}

void CMurmurShell::GreyOut() // disables the stereo parameters, unless the vocoder itself is heard
{
    const bool bHeard = Value(kOut) == CMurmur::kVocoder;
    bool bChanged = false;
    // The flag call stands to the left of ||. On the right it would be skipped for the second
    // parameter as soon as the first one had changed.
    for (const int i : { int(kStereo), int(kStereoMode) })
        if (CCTRLController* const p = GetController(i))
            bChanged =
                (bHeard ? p->ClrFlag(CCTRLController::kFlagDisabled) : p->SetFlag(CCTRLController::kFlagDisabled)) ||
                bChanged;
    // One announcement for both parameters, and none if the flags were already right.
    if (bChanged)
        AutomationCallback(-1, kHintDescriptionsChanged, -1, kSourceLibrary);
}

// Runs for the controllers' side only and gives nothing to the vocoder. Where a change comes from
// matters just to ScaleChange, which treats a root from automation differently.
void CMurmurShell::ControlChange(long lIndex, EventSource eSource)
{
    if (lIndex == kOut)
        GreyOut();
    else if (m_bScaleRules && lIndex >= kQuantizeC && lIndex <= kScale)
        ScaleChange(lIndex, eSource == kSourceAutomation);
}

bool CMurmurShell::OnSetSettings(void const* pBlob, long lSize, long lFlags)
{
    // Notes, root and scale are loaded one after the other. With the rules on, the scale would
    // overwrite the saved notes, or a note would remove the scale.
    m_bScaleRules = false; // the notes are as they were saved
    const bool bDone = CMurmurShellBasis::OnSetSettings(pBlob, lSize, lFlags);
    if (bDone) {
        // The rules didn't run, so their state is made to fit what was loaded: "no root" stays
        // open only if it is selected, and the loaded notes become the user's, whatever the scale.
        OfferRoots(Value(kRootNote) == 0, true);
        m_uUserNotes = Notes();
        m_bRootLeft = false;
    }
    // Also after a setting was refused, or the three would no longer follow each other.
    m_bScaleRules = true;
    return bDone;
}

// Builds the complete settings whichever parameter has changed. Set thus gets a consistent whole,
// and there is no list of which parameter affects what.
void CMurmurShell::ControllerChange(CCTRLController*)
{
    // The basis fills in what the family shares; the lines below add the side chain, the carrier,
    // the vibrato and the oscillator.
    CMurmur::TSettings s = VocoderSettings();
    s.m_bVoiceFromSideChain = Engine(kAnalysisIn) != 0.0f;
    s.m_eCarrier = CMurmur::ECarrier(int(Engine(kSynthesisIn)));
    s.m_bStereo = Engine(kStereoMode) == 1.0f;
    s.m_fVibrato = Engine(kVibrato);
    CTrackOscillator::TSettings& o = s.m_Oscillator;
    o.m_eTracker = CTrackOscillator::ETracker(int(Engine(kTrackMode)));
    o.m_fMaxFrequency = Engine(kMaxFrequency);
    o.m_fGlide = Engine(kGlide);
    o.m_fStrength = 0.01f * Engine(kStrength);
    // The same bit order as in Notes, but from the engine's values. Notes reads the controllers,
    // which may already be ahead of the audio.
    o.m_uNotes = 0;
    for (int i = 0; i < 12; ++i)
        o.m_uNotes |= unsigned(Engine(kQuantizeC + i) == 1.0f) << i;
    o.m_fTune = Engine(kTune);
    o.m_iFixedNote = int(Engine(kFixedNote));
    o.m_fTranspose = Engine(kOscPitch);
    o.m_fRatio = Engine(kOscRatio);
    o.m_fFM = 0.01f * Engine(kFM);
    o.m_iWave = int(Engine(kOscWave));
    m_pCore->Set(s);
    // Half a second in frames, for example 24000 at 48 kHz.
    SetRegionGate(long(0.5f * GetSampleRate()));
}
}

CPlugInShell* NewInstanceCMurmurShell() { return new CMurmurShell; }
