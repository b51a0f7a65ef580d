/*
 * Presents the bucket brigade echo as a plug-in: declares its parameters, turns their values into
 * settings and hands the audio on. OnSetup builds the effect and the controllers for one or two
 * output channels and links those that depend on each other. From then on ControllerChange gathers
 * the values into one TSettings, while OnExecute passes on tempo and LFO phase ahead of each
 * block. Both rely on m_pFX and m_pSong, which are empty until OnSetup has run.
 */
#include "effects/delay/BBDDelay.h"
#include "effects/delay/DelayBaseShell.h"
#include "effects/delay/DelayNotes.h"
#include "effects/modulation/SongRate.h"
#include "params/LinkRules.h"
#include "params/MenuOf.h"
#include "params/ScaleControllers.h"
#include <limits>

inline namespace vxdsp {

using C = CCTRLController;

namespace {
// These numbers identify the parameters wherever one is read, set or linked. A new name in the
// middle would shift the ones after it, up to the next fixed number; 19 is free, as kFeedbackPart
// is set to 20. kNumParams has to stay last, because GetNumControllers returns it.
enum EBBDDelayParam : int {
    kDelayL = 1, kSync, kTimeL, kNoteL, kDeviationL, kHalveL, kDoubleL, kDelayR, kTimeR, kNoteR, kDeviationR, kHalveR,
    kDoubleR, kCharacter, kDrive, kStages, kLowCut, kHighCut, kFeedbackPart = 20, kFeedback, kModulation, kLfoSync,
    kRate, kDepth, kPhase, kWave, kOutput, kDry, kWet, kDev, kCompander, kCapacity, kLevelled, kNoise, kLengthL,
    kLengthR, kHighPass, kLevelDelay, kNumParams
};
} // namespace

// Both entries have the same text, so the label doesn't depend on the value.
static constexpr TParamEntry kHalveRight[] = { { "Halve R" }, { "Halve R" } },
                             kDoubleRight[] = { { "Double R" }, { "Double R" } };

// The value of kWave is an index into this table, and the menu is made from it as well, so names
// and waves can't get out of step. Changing the order gives existing values another wave; a new
// wave at the end doesn't.
static constexpr struct
{
    char const* m_pName;
    CPolyLfo::EWave m_eWave;
} kWaves[] = { { "Sine", CPolyLfo::kSine },
               { "Triangle", CPolyLfo::kTriangle },
               { "Square", CPolyLfo::kBipolarSquare },
               { "Sawtooth", CPolyLfo::kRisingRamp },
               { "Ramp", CPolyLfo::kFallingRamp },
               { "Random", CPolyLfo::kSampleAndHold },
               { "Smooth Random", CPolyLfo::kSmoothRandom },
               { "Ramp Random", CPolyLfo::kRandomRamps } };

// Parameters for both layouts. The last of the four numbers in a row is the default and agrees
// with the one in TSettings, so the two should be changed together. The limits of kTimeL are
// kShortest and kLongest, to which CBBDDelay clamps anyway. kRate has no row, since OnSetup makes
// its controller by hand. Only kCompander has softMute: the effect switches the compander from one
// piece to the next, without a glide.
static constexpr TParamRow kParams[] = {
    { kDelayL,       EParamKind::Plain,  "-DELAY L-",                "",                         "",   0,     0,     0,    0 },
    { kSync,         EParamKind::Menu,   "Tempo Sync",               "Sync",                     "",   0,     0,     0,    0,    "%f", { .menu = { { "Free", 0 }, { "Sync", 1 } } } },
    { kTimeL,        EParamKind::Linear, "Delay Left",               "Delay L",                  "ms", 15,    1000,  985,  35 },
    { kNoteL,        EParamKind::Menu,   "Note",                     "Note",                     "",   0,     0,     0,    4,    "%f", { .flags = kNoteMenu, .sharedMenu = kDelayNotes } },
    { kDeviationL,   EParamKind::Linear, "Deviation",                "Deviation L",              "%",  -34,   50,    252,  0,    "%.2f", { .plus = true } },
    { kHalveL,       EParamKind::Menu,   "Halve Time L",             "Halve Time L",             "",   0,     0,     0,    0,    "%f", { .flags = kTimeButton, .sharedMenu = kHalve } },
    { kDoubleL,      EParamKind::Menu,   "Double Time L",            "Double Time L",            "",   0,     0,     0,    0,    "%f", { .flags = kTimeButton, .sharedMenu = kDouble } },
    { kCharacter,    EParamKind::Plain,  "-CHARACTER-",              "",                         "",   0,     0,     0,    0 },
    { kDrive,        EParamKind::Linear, "Drive",                    "Drive",                    "dB", -20,   20,    200,  0,    "%.1f", { .plus = true } },
    { kStages,       EParamKind::Linear, "BBD Stages",               "BBD Stages",               "",   2048,  16384, 7,    8192 },
    { kLowCut,       EParamKind::Log,    "Low Cut",                  "Low Cut",                  "Hz", 20,    20000, 119,  20 },
    { kHighCut,      EParamKind::Log,    "Alias Filter",             "Alias Filter",             "Hz", 50,    20000, 119,  4000 },
    { kFeedbackPart, EParamKind::Plain,  "-FEEDBACK-",               "",                         "",   0,     0,     0,    0 },
    { kFeedback,     EParamKind::Linear, "Feedback",                 "Feedback",                 "%",  0,     200,   200,  0 },
    { kModulation,   EParamKind::Plain,  "-MODULATION-",             "",                         "",   0,     0,     0,    0 },
    { kLfoSync,      EParamKind::OnOff,  "LFO Sync",                 "LFO Sync",                 "",   0,     0,     0,    0 },
    { kDepth,        EParamKind::Points, "Depth",                    "Depth",                    "%",  0,     0,     0,    0,    "#3.2f", { .points = { { 0, 0 }, { 100, 1 }, { 180, 5 }, { 370, 100 } } } },
    { kWave,         EParamKind::Menu,   "Wave",                     "Wave",                     "",   0,     0,     0,    0,    "%f", { .sharedMenu = kMenuOf<kWaves> } },
    { kOutput,       EParamKind::Plain,  "-OUTPUT-",                 "",                         "",   0,     0,     0,    0 },
    { kDry,          EParamKind::Linear, "Dry",                      "Dry",                      "%",  0,     100,   100,  50 },
    { kWet,          EParamKind::Linear, "Wet",                      "Wet",                      "%",  0,     100,   100,  50 },
    { kDev,          EParamKind::Plain,  "-DEV Controls-",           "",                         "",   0,     0,     0,    0 },
    { kCompander,    EParamKind::OnOff,  "Compander On/Off",         "Compander On/Off",         "",   0,     0,     0,    1,    "%f", { .flags = C::kFlagUnrestricted, .softMute = true } },
    { kCapacity,     EParamKind::Linear, "Compander C_rect",         "Compander C_rect",         "uF", 0.01f, 2,     199,  0.82f, "%f", { .flags = C::kFlagUnrestricted } },
    { kLevelled,     EParamKind::OnOff,  "Level Compensation",       "Level Compensation",       "",   0,     0,     0,    1,    "%f", { .flags = C::kFlagUnrestricted } },
    { kNoise,        EParamKind::Linear, "Age (Noise)",              "Age",                      "dB", -100,  0,     100,  -60 },
    { kLengthL,      EParamKind::Points, "Sync Time Left",           "Sync Time L",              "",   0,     0,     0,    0.25f, "#3.2f", { .flags = C::kFlagNotSaved, .points = kShortDelayLengths } },
    { kHighPass,     EParamKind::OnOff,  "On: Highpass/ Off: Shelv", "On: Highpass/ Off: Shelv", "",   0,     0,     0,    0,    "%f", { .flags = C::kFlagUnrestricted } },
    { kLevelDelay,   EParamKind::Linear, "Comp Delay",               "Comp Delay",               "ms", 15,    2000,  1985, 35,   "%f", { .flags = C::kFlagUnrestricted } },
};

// Added only with two outputs. kPhase is among them, since a single LFO has no other to be ahead
// of. The ranges and defaults of time and deviation are those of the left side.
static constexpr TParamRow kRightParams[] = {
    { kDelayR,       EParamKind::Plain,  "-DELAY R-",                "",                         "",   0,     0,     0,    0 },
    { kTimeR,        EParamKind::Linear, "Delay Right",              "Delay Right",              "ms", 15,    1000,  985,  35 },
    { kNoteR,        EParamKind::Menu,   "Note",                     "Note",                     "",   0,     0,     0,    4,    "%f", { .flags = kNoteMenu, .sharedMenu = kDelayNotes } },
    { kDeviationR,   EParamKind::Linear, "Deviation",                "Deviation R",              "%",  -34,   50,    252,  0,    "%.2f", { .plus = true } },
    { kHalveR,       EParamKind::Menu,   "Halve Time R",             "Halve Time R",             "",   0,     0,     0,    0,    "%f", { .flags = kTimeButton, .sharedMenu = kHalveRight } },
    { kDoubleR,      EParamKind::Menu,   "Double Time R",            "Double Time R",            "",   0,     0,     0,    0,    "%f", { .flags = kTimeButton, .sharedMenu = kDoubleRight } },
    { kPhase,        EParamKind::Linear, "LFO Phase",                "LFO Phase",                "",   -180,  180,   360,  0,    "%f", { .flags = C::kFlagUnrestricted } },
    { kLengthR,      EParamKind::Points, "Sync Time Right",          "Sync Time R",              "",   0,     0,     0,    0.25f, "#3.2f", { .flags = C::kFlagNotSaved, .points = kShortDelayLengths } },
};

// Names of the left channel's parameters when it is the only one
static constexpr struct
{
    int m_iIndex;
    char const *m_pName, *m_pShortName;
} kMonoNames[] = { { kDelayL, "-DELAY-", "" },
                   { kTimeL, "Delay Time", "Delay Time" },
                   { kDeviationL, "Deviation", "Deviation" },
                   { kHalveL, "Halve Time", "Halve Time" },
                   { kDoubleL, "Double Time", "Double Time" } };

namespace {
// Stands between the host and CBBDDelay. The sound, the glides and the filters live in m_pFX; here
// are only the parameters, their links and the LFO's tie to the song. What needs the sample rate
// or the channel count waits for OnSetup and isn't done in the constructor.
class CBBDDelayShell final : public CDelayBaseShell
{
public:
    CBBDDelayShell() : CDelayBaseShell("Bucket Brigade Delay", "BBD Dly", EPlugInID(361), s_pUnderDevelopmentPath)
    {
        m_pWhat = "warm analog echo";
    }

    // One more than the highest number, so it also counts 0, the free 19 and, with one output, the
    // right channel's parameters that aren't added.
    long GetNumControllers() const override { return kNumParams; }
    std::vector<int> GetMostImportantParameterIDs() override { return {}; }
    tIOConfig const* const* GetIOConfigList() const override { return s_aptMonoToStereo; }
    unsigned GetPeculiarities() const override { return kIsDelay | kRemembersLoudness; } // feedback keeps loud moments

    long OnSetup() override
    {
        // Made before the controllers, because ControllerChange uses m_pFX and m_pSong without a
        // check.
        m_pFX = std::make_unique<CBBDDelay>(GetSampleRate(), NumInputChannels(), NumOutputChannels());
        m_pSong = std::make_unique<CSongRate>(GetSampleRate());
        AddControllers(kParams);
        if (IsStereo())
            AddControllers(kRightParams);
        else
            for (auto const& names : kMonoNames) {
                // Needs the controllers from kParams, so it comes after AddControllers. Only names
                // change; the numbers stay the same for one channel and two.
                GetController(names.m_iIndex)->m_pName = names.m_pName;
                GetController(names.m_iIndex)->m_pShortName = names.m_pShortName;
            }
        // Wraps a logarithmic control from 0.05 to 100 Hz, so that the rate can also follow the
        // song. m_pRate is kept beside AddController because ControllerChange hands the controller
        // itself to m_pSong, not just its value. This class doesn't delete it.
        m_pRate = new CCTRLSync(new CCTRLLog("Rate", "Rate", "Hz", 0.05f, 100.0f, 100, this, false, "%.2f", -2), 33,
                                nullptr, 1.0f, false, false);
        AddController(kRate, 0.05f, m_pRate);
        // The rules refer to controllers by number, so those have to be added first. The left
        // rules serve the single channel too.
        AddTimeRules(kLeft);
        if (IsStereo())
            AddTimeRules(kRight);
        auto pRule = std::make_unique<CDEPHandlePolySync>(this, kLfoSync);
        // Has to happen before the move, which leaves pRule empty.
        pRule->RegisterPolySync(m_pRate);
        NewDependency(std::move(pRule));
        // Comes last, when the controllers and the rules between them are complete.
        ResetAllControllersToDefaultValue();
        return 0;
    }

    void ControlChange(long lIndex) override
    {
        // Lets the level compensation arrive with the left echo: a new time of 400 ms sets Comp
        // Delay to 400 ms as well. A value set by hand thus lasts only until Delay Left changes
        // again. The right channel needs nothing here, as CBBDDelay adds the difference between
        // the two times.
        if (lIndex == kTimeL)
            SetParam(kLevelDelay, CtrlValue(kTimeL));
        // Without feedback the last echo starts at most kLongest after its input, which is 44100
        // frames at 44100 Hz. With feedback there is no such bound, so the largest long stands in
        // for it.
        if (lIndex == kFeedback) // feedback may be endless
            SetRegionGate(CtrlValue(kFeedback) > 0.0f ? std::numeric_limits<long>::max()
                                                      : long(0.001f * CBBDDelay::kLongest * GetSampleRate()));
    }
    void ControllerChange(CCTRLController*) override
    {
        // Comes first, because the settings below ask m_pSong whether it is on and for its rate.
        m_pSong->Set(*m_pRate, m_pRate->GetValue());
        // All settings are built anew whichever controller has changed, so the argument isn't
        // needed. The names have to stay in the order of TSettings, as designated initializers
        // demand. With one output the right time and the phase are 0 and go unused. The wave's
        // index is clamped, so that it can't leave kWaves.
        m_pFX->Set({ .m_fDry = CtrlValue(kDry),
                     .m_fWet = CtrlValue(kWet),
                     .m_afTime = { DelayTime(kLeft), IsStereo() ? DelayTime(kRight) : 0.0f },
                     .m_bSynced = CtrlValue(kSync) != 0.0f,
                     .m_fFeedback = CtrlValue(kFeedback),
                     .m_fDrive = CtrlValue(kDrive),
                     .m_lStages = long(CtrlValue(kStages)),
                     .m_fLowCut = CtrlValue(kLowCut),
                     .m_bHighPass = CtrlValue(kHighPass) != 0.0f,
                     .m_fHighCut = CtrlValue(kHighCut),
                     .m_fRate = m_pSong->IsOn() ? m_pSong->GetHertz() : CtrlValue(kRate),
                     .m_fDepth = CtrlValue(kDepth),
                     .m_fPhase = IsStereo() ? CtrlValue(kPhase) : 0.0f,
                     .m_eWave = kWaves[std::clamp(long(CtrlValue(kWave)), 0L, long(std::size(kWaves)) - 1)].m_eWave,
                     .m_fNoise = CtrlValue(kNoise),
                     .m_bCompander = CtrlValue(kCompander) != 0.0f,
                     .m_fCapacity = CtrlValue(kCapacity),
                     .m_bLevelled = CtrlValue(kLevelled) != 0.0f,
                     .m_fLevelDelay = CtrlValue(kLevelDelay) });
    }
    void OnExecute(TProcessInfo* pInfo) override
    {
        // Has to precede Process, which works out synced delay times from the tempo. SetTempo
        // takes 120 for a tempo of 0 or less, so the division by it holds.
        m_pFX->SetTempo(m_fBPM);
        if (m_pSong->IsOn()) {
            // BeginBlock gets the block's info before rate and phase are asked for. FollowSong
            // then replaces the rate from the last Set, so the LFO keeps to the song when the
            // tempo changes and no controller moves.
            m_pSong->BeginBlock(*pInfo);
            m_pFX->FollowSong(m_pSong->GetHertz(), m_pSong->GetPhase());
        }
        m_pFX->Process(pInfo);
    }
    // Empties the line and the filters but keeps the settings, so the next block starts at the
    // current values without a glide.
    void OnReset() override { m_pFX->Reset(); }

private:
    // Which parameters make up the delay time of one side. Both sides name the same kSync, so they
    // are synced or free together, while notes, deviations and times are their own.
    static constexpr TTimeParams kLeft = { kSync, kNoteL, kDeviationL, kTimeL, kHalveL, kDoubleL, kLengthL },
                                 kRight = { kSync, kNoteR, kDeviationR, kTimeR, kHalveR, kDoubleR, kLengthR };
    // Goes by the outputs: one input with two outputs counts as stereo and gets the right
    // channel's parameters.
    bool IsStereo() const { return NumOutputChannels() > 1; }

    std::unique_ptr<CBBDDelay> m_pFX;
    std::unique_ptr<CSongRate> m_pSong;
    // Set in OnSetup; ControllerChange dereferences it, so it must not run earlier.
    CCTRLSync* m_pRate = nullptr;
};
} // namespace
}

// The new shell has no effect inside yet: OnSetup has to run before it can take parameter changes,
// a reset or audio.
CPlugInShell* NewInstanceCBBDDelayShell() { return new CBBDDelayShell; }
