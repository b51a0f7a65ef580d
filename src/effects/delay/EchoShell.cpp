/*
 * Wraps a single tape delay as a plug-in whose time is a note of the song. Parameter changes are
 * gathered into one set of settings for the delay, with a single colour control turned into a low
 * cut or a high cut. Each block hands over the tempo first and then processes the audio. The rest
 * deals with settings: those of another sub-identifier are refused, and times from old ones are
 * converted to the present menu.
 */
#include "effects/delay/DelayBaseShell.h"
#include "effects/delay/DelayNotes.h"
#include "effects/delay/TapeDelay.h"
#include "params/CTRLMenu.h"
#include "params/GroupRules.h"
#include <cmath>

inline namespace vxdsp {

namespace {
// The numbers have gaps. kNumParams is 28, one more than the highest number, while the table below
// has seven parameters.
enum EEchoParam : int {
    kTime = 17, kFeedback, kColor, kDry, kWet, kHalveTime = 26, kDoubleTime, kNumParams
};
} // namespace

// Notes are stored by numbers of their own, from -1 on
static constexpr TParamEntry kTimes[] = {
    { "1/16 triplet", 11 },
    { "1/32 dotted", 12 },
    { "1/16", 10 },
    { "1/8 triplet", 8 },
    { "1/16 dotted", 9 },
    { "1/8", 7 },
    { "1/4 triplet", 5 },
    { "1/8 dotted", 6 },
    { "1/4", 4 },
    { "1/2 triplet", 2 },
    { "1/4 dotted", 3 },
    { "1/2", 1 },
    { "1/1 triplet", -1 },
    { "1/2 dotted", 0 },
};
// Must stay in step with the numbers in kTimes. 1/8 has the number 7, so index 8 gives 30000 ms,
// which is 250 ms at 120 beats a minute. The exact 1/1 triplet would be 160000.
static constexpr float kMsAtOneBeat[] = { // index: the number + 1. Triplets are a little shorter than exact ones.
    158400, 180000, 120000, 79200, 90000, 60000, 39600, 45000, 30000, 19800, 22500, 15000, 9900, 11250
};

static constexpr TParamRow kParams[] = {
    { kTime,       EParamKind::Menu,   "Time",        "Time",        "",  0,    0,   0,   4,  "%f", { .flags = kNoteMenu, .sharedMenu = kTimes } },
    { kFeedback,   EParamKind::Linear, "Feedback",    "Feedback",    "%", 0,    100, 100, 20 },
    { kColor,      EParamKind::Linear, "Color",       "Color",       "",  -100, 100, 200, 0 },
    { kDry,        EParamKind::Linear, "Dry",         "Dry",         "%", 0,    100, 100, 50 },
    { kWet,        EParamKind::Linear, "Wet",         "Wet",         "%", 0,    100, 100, 50 },
    { kHalveTime,  EParamKind::Menu,   "Halve Time",  "Halve Time",  "",  0,    0,   0,   0,  "%f", { .flags = kTimeButton, .sharedMenu = kHalve } },
    { kDoubleTime, EParamKind::Menu,   "Double Time", "Double Time", "",  0,    0,   0,   0,  "%f", { .flags = kTimeButton, .sharedMenu = kDouble } },
};

namespace {
// A tape echo in time with the song, with few knobs
class CEchoShell final : public CDelayBaseShell
{
public:
    CEchoShell() : CDelayBaseShell("Echo", "Echo", EPlugInID(147), s_pDelayPath, kEchoSubID)
    {
        m_pWhat = "simple delay in time with the song";
    }

    long GetNumControllers() const override { return kNumParams; }
    std::vector<int> GetMostImportantParameterIDs() override { return { kTime, kFeedback, kDry, kWet }; }
    unsigned GetPeculiarities() const override { return kIsDelay; }
    long SetControlsForBusUsage() override // only the echoes
    {
        SetParam(kDry, 0.0f);
        SetParam(kWet, 100.0f);
        return 1;
    }

    // ControllerChange uses m_pFX without a check, so the delay is made before there are
    // controllers. The defaults come last, when the rule for the buttons is in place.
    long OnSetup() override
    {
        m_pFX = std::make_unique<CTapeDelay>(GetSampleRate(), NumOutputChannels(), GetMaxFrames(),
                                             CTapeDelay::EFeedbackLaw::Soft);
        AddControllers(kParams);
        // Notes in kTimes double in length every three entries: 1/16 is entry 2, 1/8 entry 5 and
        // 1/4 entry 8. New entries would have to keep that spacing.
        NewDependency(std::make_unique<CDEPDoubleHalveValue>(this, kTime, kHalveTime, kDoubleTime, 3, -1, false));
        ResetAllControllersToDefaultValue();
        return 0;
    }

    // Only whether there is feedback at all counts for the gate, not how much.
    void ControlChange(long lIndex) override
    {
        if (lIndex == kFeedback)
            SetRegionGate(CTapeDelay::RegionGate(GetSampleRate(), CtrlValue(kFeedback) > 0.0f));
    }
    void ControllerChange(CCTRLController*) override
    {
        // The colour takes away the lows or the highs
        const float fColor = CtrlValue(kColor);
        // Turns steps from 0 to 119 into 20 to 20000 Hz on a logarithmic scale, rounded to 1, 10
        // or 100 Hz depending on the size. Colour 50 gives step 57, 547 Hz, hence a low cut of 550
        // Hz. Colour -50 gives step 60, 651 Hz, hence a high cut of 650 Hz. In the middle the cuts
        // rest at 20 and 20000 Hz.
        const auto corner = [](long lStep) {
            const float f = 20.0f * std::pow(10.0f, 3.0f * float(lStep) / 119.0f), fUnit = f >= 1000.0f  ? 100.0f
                                                                                           : f >= 100.0f ? 10.0f
                                                                                                         : 1.0f;
            return fUnit * std::floor(f / fUnit + 0.5f);
        };
        // The 1.5 added to the time is 1 for the index, because numbers start at -1, and 0.5 for
        // rounding. The root lifts low feedback: 25% becomes 27.5 and 100% becomes 55.
        m_pFX->Set({ .m_fDry = CtrlValue(kDry),
                     .m_fWet = CtrlValue(kWet),
                     .m_fTime = kMsAtOneBeat[long(CtrlValue(kTime) + 1.5f)],
                     .m_bSynced = true,
                     .m_fFeedback = 55.0f * std::sqrt(0.01f * CtrlValue(kFeedback)),
                     .m_fHighCut = fColor >= 0.0f ? 20000.0f : corner(119 + long(1.2f * fColor + 0.5f)),
                     .m_fLowCut = fColor >= 0.0f ? corner(long(1.14f * fColor + 0.5f)) : 20.0f,
                     .m_fClip = 1.0f });
        // Jumps to the settings just made, so it has to follow Set.
        if (TakeLoaded())
            m_pFX->Jump();
    }
    void OnExecute(TProcessInfo* pInfo) override
    {
        // The time is given for one beat a minute and needs the current tempo before the block
        // runs.
        m_pFX->SetTempo(m_fBPM);
        m_pFX->Process(pInfo);
    }
    void OnReset() override { m_pFX->Reset(); }

    // Settings of the tape delay, which has the same identifier, are refused
    static constexpr long kOldCount = 25;
    using CPlugInShell::CheckCompatibility;
    bool CheckCompatibility(tSetHeader const& header) override
    {
        return CPlugInShell::CheckCompatibility(header) && header.subType == kEchoSubID;
    }
    // The list may be null, then only the answer matters. Settings with fewer than 25 controllers
    // ask for a conversion of the time.
    bool CheckCompatibility(tSetHeader const& header, std::vector<TConvertAutoParam>* pConversions) override
    {
        if (!CheckCompatibility(header))
            return false;
        if (pConversions && header.count < kOldCount)
            pConversions->push_back({ kTime, 11 });
        return true;
    }

    // In old settings the menu went from 11, the shortest note, down to 0
    bool OnConvertLegacyAutomation(std::vector<TConvertAutoEvent>& vIn, std::vector<TConvertAutoEvent>& vOut,
                                   void const* pBlob, long lSize) override
    {
        if (!IsOldSetting(pBlob, lSize, kOldCount))
            return false;
        // Works on copies, as the position is overwritten. Only events of the time are passed on,
        // and those with a negative position are dropped.
        for (TConvertAutoEvent event : vIn)
            if (event.index == kTime && event.position >= 0) {
                // Old position 4 becomes the number 7, which is 1/8 and entry 5 of the present
                // menu. Positions above 11 count as 11, so the number doesn't fall below 0.
                GetController(kTime)->MapValueToFaderPos(float(11 - std::min(event.position, 11L)), event.position);
                vOut.push_back(event);
            }
        return true;
    }

private:
    std::unique_ptr<CTapeDelay> m_pFX;
};
} // namespace
}

CPlugInShell* NewInstanceCEchoShell_33() { return new CEchoShell; }
