/*
 * Runs a pitch detector on the sound and brings its readings to the editors. Audio goes straight
 * to CTuner, while TimedIdle reads the results at intervals, smooths them, keeps them in the shell
 * and sends out news codes. A view data source turns these codes into named notifications and
 * fetches the values from the shell when its view asks. In the other direction, the host's tuning
 * moves the reference pitch. OnSetup has to come first, because it makes the tuner.
 */
#include "effects/metering/MeterShell.h"
#include "analysis/pitch/Tuner.h"
#include "framework/ViewDataSourceBase.h"
#include <cmath>

inline namespace vxdsp {

extern char const* const VXDSPTunerDataSourceNoteChangedNotification = "VXDSPTunerDataSourceNoteChangedNotification";
extern char const* const VXDSPTunerDataSourceCentsChangedNotification = "VXDSPTunerDataSourceCentsChangedNotification";
extern char const* const VXDSPTunerDataSourceOctaveChangedNotification =
    "VXDSPTunerDataSourceOctaveChangedNotification";

namespace {
// The count is set by hand: rows exist for 1 to 4, and none for 0 and 5.
enum ETunerParam : int { kReference = 1, kDeviation, kNote, kMute, kNumParams = 6 };
// The data source tests for a range from the first to the last of these, so a new code belongs
// between them.
enum ETunerNews : unsigned { kValidityChanged = 1, kNoteChanged, kDeviationChanged, kOctaveChanged };
} // namespace

static constexpr TParamRow kParams[] = {
    // index       kind                name           short   unit     min  max  positions preset format
    { kReference, EParamKind::Linear, "Reference",   "Ref",  "Hz",    410, 470, 600, 440, "%3.1f" },
    { kDeviation, EParamKind::Linear, "Deviation",   "Dev",  "cents", -50, 50,  100, 0,   "%.0f", { .flags = CCTRLController::kFlagFixed | CCTRLController::kFlagNotSaved } },
    { kNote,      EParamKind::Menu,   "Note",        "Note", "",      0,   0,   0,   0,   "%f",
        { .flags = CCTRLController::kFlagFixed | CCTRLController::kFlagNotSaved, .menu = { { "None" }, { "C" }, { "C#" }, { "D" }, { "D#" }, { "E" }, { "F" }, { "F#" }, { "G" }, { "G#" }, { "A" }, { "A#" }, { "B" } } } },
    { kMute,      EParamKind::OnOff,  "Output Mute", "Mute", "",      0,   0,   0,   0,   "%f", { .flags = CCTRLController::kFlagNotSaved } },
};

namespace {
class CTunerShell final : public CMeterShell
{
public:
    CTunerShell() : CMeterShell("Tuner", nullptr, nullptr, 0)
    {
        SetPluginInfo(EPlugInID(239), kHasEditor | kHasSimpleEditor, s_pMeteringPath, nullptr);
        m_pWhat = "shows how far an instrument is out of tune";
    }
    ~CTunerShell() override { UnregisterFromTimedIdle(); }

    tIOConfig const* const* GetIOConfigList() const override { return kThroughLayouts; }
    long GetNumControllers() const override { return kNumParams; }
    std::vector<int> GetMostImportantParameterIDs() override { return { kNote, kDeviation, kReference }; }
    unsigned GetPeculiarities() const override { return kFollowsHost; } // and its mute isn't saved

    // The tuner must exist before the controllers are reset, since ControllerChange uses it, and
    // before the idle calls begin, since TimedIdle does too.
    long OnSetup() override
    {
        m_pFX = std::make_unique<CTuner>(GetSampleRate(), NumOutputChannels(), 1024);
        AddControllers(kParams);
        ResetAllControllersToDefaultValue();
        // The reset has put the reference at 440 Hz, which is 0 cents, so just a different host
        // tuning needs to be applied.
        m_fHostTuning = 0.0f;
        FollowHostTuning();
        RegisterForTimedIdle();
        return 0;
    }
    void ControllerChange(CCTRLController*) override
    {
        m_pFX->Coefficients(CtrlValue(kReference));
        m_pFX->SetMute(CtrlValue(kMute) != 0.0f);
    }
    void OnExecute(TProcessInfo* pInfo) override { m_pFX->Process(pInfo); }
    void OnReset() override { m_pFX->Reset(); }
    // Nothing is loaded: the reference follows the host, the mute isn't saved, and the rest is display
    bool OnSetSettings(void const*, long, long) override { return true; }

    void TimedIdle() override;
    void* MakeViewDataSource(VXDSPViewDataSourceType) override;

    bool IsShown() const { return m_bValid; }
    int ShownNote() const { return m_iNote; }
    int ShownOctave() const { return m_iOctave; }
    float ShownDeviation() const { return m_fDeviation; }

private:
    // Acts when the host's value changes, so a reference set by hand stays until then. 10 cents
    // give 440 * 2^(10/1200), about 442.5 Hz.
    void FollowHostTuning()
    {
        const float fCents = GetTuningReference();
        if (fCents == m_fHostTuning)
            return;
        m_fHostTuning = fCents;
        GetController(kReference)->SetValue(440.0f * std::exp2(fCents / 1200.0f));
    }
    // The news carries no value; receivers ask the shell for it. So store a reading before telling
    // of it.
    void Tell(ETunerNews eNews) { m_DataSources.Iterate(eNews, nullptr); }
    bool Change(int& iShown, int iNew, ETunerNews eNews);

    std::unique_ptr<CTuner> m_pFX;
    float m_fHostTuning = 0.0f; // cents
    // Readings that editors show; only for the main thread
    bool m_bValid = false;
    int m_iNote = 0, m_iOctave = 0;
    float m_fDeviation = 0.0f;
};
} // namespace

bool CTunerShell::Change(int& iShown, int iNew, ETunerNews eNews)
{
    if (iShown == iNew)
        return false;
    iShown = iNew;
    Tell(eNews);
    return true;
}

void CTunerShell::TimedIdle()
{
    static constexpr double kPatience = 1.5;                             // seconds without a block from the host
    // Assumes a call about every 50 ms. Each call closes 0.32 of the gap, and after six a tenth is
    // left.
    static const float kGlide = 1.0f - std::exp(-2.3f * 50.0f / 300.0f); // nine tenths of the way in 300 ms
    FollowHostTuning();
    // The time is tested too, as otherwise a valid reading could stay on show after the host stops
    // sending blocks.
    const bool bValid = m_pFX->IsValid() && m_pFX->SecondsSinceProcess() < kPatience;
    // Validity is told before the readings, because a data source drops other news while it
    // believes there is no valid note.
    if (bValid != m_bValid) {
        m_bValid = bValid;
        Tell(kValidityChanged);
    }
    if (bValid) {
        const float fCents = std::clamp(m_pFX->Cent(), -50.0f, 50.0f);
        // Note and octave are each changed in a statement of their own. Inside the || below, a new
        // note would keep the octave from being updated.
        const bool bNewNote = Change(m_iNote, int(m_pFX->Note()), kNoteChanged);
        const bool bNewOctave = Change(m_iOctave, std::min(int(m_pFX->Octave()), 7), kOctaveChanged);
        // A new note or octave jumps to its deviation instead of sliding through values that
        // belong to neither. On the same note, 10 cents with a target of 20 become about 13.2.
        m_fDeviation += (bNewNote || bNewOctave ? 1.0f : kGlide) * (fCents - m_fDeviation);
        Tell(kDeviationChanged);
    } else
        m_fDeviation = 0.0f;
    // Entry 0 of the menu is "None", so note 9 is shown as entry 10, "A".
    Show(kNote, bValid ? m_iNote + 1 : 0);
    Show(kDeviation, double(m_fDeviation));
}

namespace {
class VXDSPTunerViewDataSource final : public VXDSPViewDataSourceBase
{
public:
    explicit VXDSPTunerViewDataSource(VXBaseViewDataSourceConnection* p) : VXDSPViewDataSourceBase(p) {}

    // When a note becomes valid, all three notifications go out. When it is lost, just the one for
    // the note does, and note() then returns 0.
    void handleShellNotify_arguments(int iCode, void* pArgument) override
    {
        if (iCode < int(kValidityChanged) || iCode > int(kOctaveChanged)) {
            VXDSPViewDataSourceBase::handleShellNotify_arguments(iCode, pArgument);
            return;
        }
        const bool bAll = iCode == kValidityChanged;
        if (bAll) {
            const bool bValid = Ask([](CTunerShell& shell) { return shell.IsShown(); }, false);
            if (bValid == m_isValid)
                return;
            m_isValid = bValid;
            postNotificationName(VXDSPTunerDataSourceNoteChangedNotification);
        }
        if (!m_isValid)
            return;
        if (iCode == kNoteChanged)
            postNotificationName(VXDSPTunerDataSourceNoteChangedNotification);
        if (bAll || iCode == kDeviationChanged)
            postNotificationName(VXDSPTunerDataSourceCentsChangedNotification);
        if (bAll || iCode == kOctaveChanged)
            postNotificationName(VXDSPTunerDataSourceOctaveChangedNotification);
    }

    int note() // 1 is C; 0: none
    {
        return m_isValid ? Ask([](CTunerShell& shell) { return shell.ShownNote() + 1; }, 0) : 0;
    }
    float cents()
    {
        return m_isValid ? Ask([](CTunerShell& shell) { return shell.ShownDeviation(); }, 0.0f) : 0.0f;
    }
    int octave()
    {
        return m_isValid ? Ask([](CTunerShell& shell) { return shell.ShownOctave(); }, 1) : 1;
    }

private:
    // The shared lock is held while the question runs, so a writer of that lock can't change the
    // plug-in meanwhile. Without a plug-in, or with one of another type, the cast gives null and
    // the fallback is returned.
    template <class F, class T> T Ask(F&& question, T withoutPlugIn)
    {
        const std::shared_lock lock(m_rwPlugInLock);
        auto* const p = dynamic_cast<CTunerShell*>(providingPlugIn());
        return p ? question(*p) : withoutPlugIn;
    }
    bool m_isValid = false;
};
} // namespace

void* CTunerShell::MakeViewDataSource(VXDSPViewDataSourceType) { return new VXDSPTunerViewDataSource(this); }
}

CPlugInShell* NewInstanceCTunerShell() { return new CTunerShell; }
