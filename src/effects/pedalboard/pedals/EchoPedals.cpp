// Slate Echo, Real-Reel Delay and Batik Delay: a tape echo in front of a clipper and a compressor. The last two also
// play the sound backwards.
#include "dsp/blocks/Reverser.h"
#include "dsp/blocks/TrueTapeProc.h"
#include "effects/delay/TapeDelay.h"
#include "effects/distortion/TS9Distortion.h"
#include "effects/pedalboard/PedalStages.h"
#include <limits>
#include <utility>

// Builds three echo pedals on a common base: sound passes a tape echo, a clipper and a compressor,
// and in two of the pedals a reverser first. CEchoPedal takes all parameter changes; it handles
// mix, time and repeats itself and hands the rest to the pedal's OwnChange. Except for the mix,
// each change ends in SetTape, where a pedal fills in its feedback and levels and then calls its
// base class, which sends m_Settings to the tape. So OwnChange only has to store values, and an
// override of SetTape has to write its fields before it calls on.
inline namespace vxdsp {

namespace {
// Common to the three pedals, whose own parameters count on from kFirstOwn. kSync has no row in
// the tables; AddSync gets its index instead.
enum EEchoPedalParam : int { kSync = 2, kTime, kRepeats, kMix, kFirstOwn };
} // namespace

// clang-format off
#define VXDSP_ECHO_TIME \
    { kTime, EParamKind::PolySync, "Time", "Time", "ms", 20, 1500, 127, 250, "#3.2f", { .digits = 2, .exponent = 4, .linearShare = 0.2f, .notes = 21 } }
// clang-format on

namespace {
// Plays segments of the sound backwards, with the colour of tape
class CReverseTape final : public CBasicFX
{
public:
    CReverseTape(float fFs, long lChannels, long lMaxFrames)
        : CBasicFX(fFs, lChannels, lChannels, nullptr, lMaxFrames), m_ProcData(lMaxFrames, fFs, 0.0004f),
          m_Reverser(m_ProcData, lChannels), m_Tape(m_ProcData, lChannels, nullptr) // the echo behind it compresses
    {
        // Only the reversed sound may come out, because the pedal mixes in the straight sound.
        m_Reverser.SetDelaySmooth(-1, 310.0f);
        m_Reverser.SetDry(-1, 0.0f);
        m_Reverser.SetWet(-1, 100.0f);
    }
    void Set(float fMilliseconds, float fLowHz, float fHighHz)
    {
        m_Reverser.SetDelay(-1, fMilliseconds);
        m_Tape.SetBandpass(fLowHz, fHighHz);
    }
    CReverser& GetReverser() { return m_Reverser; }
    void Reset() override
    {
        m_Reverser.Reset();
        m_Tape.Reset();
    }
    long OnProcess(TProcessInfo* pInfo) override
    {
        // The reverser goes from input to output, then the tape works in place on that output, so
        // the input buffers are only read.
        Node_Processing(pInfo, m_ProcData, m_Reverser);
        TProcessInfo tape(pInfo->m_lPosition, pInfo->m_lFrames, pInfo->m_ppOutputs, pInfo->m_ppOutputs);
        Node_Processing(&tape, m_ProcData, m_Tape);
        return pInfo->m_lFrames;
    }

private:
    CProcData m_ProcData;
    CReverser m_Reverser;
    CTrueTapeProc m_Tape;
};

// Keeps the settings common to the echoes and decides when they reach the tape. A pedal supplies
// OwnChange, builds its stages in AddStages with AddEcho, and sets its feedback in SetTape.
class CEchoPedal : public CStagesPedal
{
public:
    using CStagesPedal::CStagesPedal;
    unsigned GetPeculiarities() const override { return kRemembersLoudness; } // it may feed itself

    long SubclassSetup() override
    {
        CStagesPedal::SubclassSetup();
        AddSync(kSync, kTime);
        SetRegionGate(std::numeric_limits<long>::max()); // echoes may go on for ever
        return 0;
    }
    void PedalChange(long lIndex, float fValue) final
    {
        if (lIndex == kMix) { // constant power
            // At 50 both gains are about 0.71; at 33 the dry gain is about 0.9 and the wet one
            // 0.44. The sum under the root is at least 5000, so there is no division by zero. The
            // tape is not involved, hence the early return.
            const float fDry = 100.0f - fValue, fScale = 1.0f / std::sqrt(fValue * fValue + fDry * fDry);
            SetDryScale(fScale * fDry);
            SetWetScale(fScale * fValue);
            return;
        }
        if (lIndex == kTime) {
            // A zero from FollowSync leaves the period as it is; the song's duration arrives
            // through OnSyncDurationChange.
            if (const float fTime = FollowSync(kTime, fValue))
                m_fPeriod = fTime;
        } else if (lIndex == kRepeats)
            m_fRepeats = fValue;
        else
            OwnChange(lIndex, fValue);
        SetTape();
    }
    void OnSyncDurationChange() final
    {
        m_fPeriod = GetSyncTime();
        SetTape();
    }
    virtual void OwnChange(long lIndex, float fValue) = 0;
    virtual void SetTape()
    {
        // A period too long for the tape is played as a shorter echo that still fits the beat:
        // 12000 ms becomes 3000 ms.
        m_Settings.m_fTime = m_fPeriod / Parts(kLongestMs);
        // Set goes before Jump, so that the jump leads to the new time and not to the old one.
        m_pTape->Set(m_Settings);
        if (m_bLoaded.Take())
            m_pTape->Jump(); // old echoes would chirp in a glide
    }
    using CStagesPedal::OnSetSettings;
    bool OnSetSettings(void const* pBlob, long lSize, long lFlags) override
    {
        if (!CStagesPedal::OnSetSettings(pBlob, lSize, lFlags))
            return false;
        // Raised only after the base class has accepted the settings; the next SetTape takes the
        // flag and jumps.
        m_bLoaded = true;
        return true;
    }

protected:
    static constexpr float kLongestMs = 5000.0f; // on tape

    // The number of equal parts that the period is divided into, so that none is longer than fLongestMs. It is a power
    // of two, so that each part starts on a beat.
    float Parts(float fLongestMs) const
    {
        float f = 1.0f;
        // With a limit of 5000, a period of 12000 doubles f twice: 12000 is above 5000 and 10000
        // but not above 20000, so the result is 4. A period equal to the limit stays whole.
        while (m_fPeriod > f * fLongestMs)
            f *= 2.0f;
        return f;
    }

    // The order of the Add calls is the order in the sound. The compressor's settings are fixed,
    // so its pointer is not kept; the clipper gets its coefficients only from SetDrive, which each
    // pedal has to call.
    void AddEcho(long lChannels)
    {
        using C = CCompressorBase;
        m_pTape = Add<CTapeDelay>(GetSampleRate(), lChannels, GetMaxFrames(), CTapeDelay::EFeedbackLaw::Soft);
        m_pDrive = Add<CTS9Distortion>(GetSampleRate(), lChannels, 512L, IsRenderQualityOne());
        Add(NewPedalCompressor(*this, lChannels, CCompressor::eLP,
                               { { C::kThresholdDb, -20.0f },
                                 { C::kRatio, 3.1f },
                                 { C::kAttackMs, 18.0f },
                                 { C::kReleaseMs, 140.0f },
                                 { C::kReleaseFactor, 0.5f },
                                 { C::kMakeUpDb, 3.0f },
                                 { C::kKnee, 1.0f },
                                 { C::kDetector, 1.0f },
                                 { C::kAutoGainPointDb, 1.0f },
                                 { C::kClipMode, 2.0f } }));
    }
    void SetDrive(float fDriveDb, float fInputGainDb)
    {
        m_pDrive->Coefficients({ .m_fDriveDb = fDriveDb,
                                 .m_fToneHz = 460.0f,
                                 .m_fSymmetry = -44.0f,
                                 .m_fMix = 50.0f,
                                 .m_fClipFilterHz = 390.0f,
                                 .m_fLowPassHz = 1200.0f,
                                 .m_fInputDb = fInputGainDb },
                               GetSampleRate());
    }

    CTapeDelay* m_pTape = nullptr;
    // Values that a pedal has no knob for stay as given here, such as the low cut of 200 in Batik
    // Delay.
    CTapeDelay::TSettings m_Settings{
        .m_fTime = 200.0f, .m_fHighCut = 1700.0f, .m_fLowCut = 200.0f, .m_fSmoothing = 310.0f
    };
    // As on the knob, 0 to 140; each pedal's SetTape scales it down to the feedback.
    float m_fRepeats = 0.0f;
    float m_fPeriod = 200.0f; // ms: the knob's time, or the song's

private:
    CTS9Distortion* m_pDrive = nullptr;
    TShared<bool> m_bLoaded{ false };
};
} // namespace

// Slate Echo: warm; muted, it lets its echoes die away

namespace {
enum ESlateEchoParam : int { kToneCut = kFirstOwn, kMute };
} // namespace

// The TwoLinear knobs change their step at breakPosition. Repeats goes in steps of 1 up to 90 and
// then of 0.5 up to 140; Mix goes in steps of 0.5 up to 33, reached at position 66, and then of
// 0.25 up to 50.
static constexpr TParamRow kSlateParams[] = {
    // index     kind                   name        short      unit  min max  positions preset format
    VXDSP_ECHO_TIME,
    { kRepeats,  EParamKind::TwoLinear, "Repeats",  "Repeats", "%",  0,  140, 190,      93,    "%f",   { .breakValue = 90, .breakPosition = 90 } },
    { kMix,      EParamKind::TwoLinear, "Mix",      "Mix",     "%",  0,  50,  134,      33.5f, "%.2f", { .breakValue = 33, .breakPosition = 66 } },
    { kToneCut,  EParamKind::Menu,      "Tone Cut", "Tone",    "",   0,  0,   0,        2,     "%f",   { .menu = { { "Hi" }, { "Low" }, { "Off" } } } },
    { kMute,     EParamKind::OnOff,     "Mute",     "Mute",    "",   0,  0,   0,        0 },
};

namespace {
class CStompBoxEcho final : public CEchoPedal
{
public:
    explicit CStompBoxEcho(bool bStandAlone) : CEchoPedal(eSBBaseTypeEcho, bStandAlone, kSlateParams) {}
    std::vector<int> GetMostImportantParameterIDs() override { return { kTime, kRepeats, kMix }; }

    void AddStages(long lChannels) override
    {
        AddEcho(lChannels);
        SetDrive(5.0f, 0.0f);
        // The glide counts in frames, so its length has to be worked out once the sample rate is
        // known.
        m_Input.SetLength(CGlide::Frames(10.0f, GetSampleRate()));
    }
    void OwnChange(long lIndex, float fValue) override
    {
        // Mute closes the input and leaves the stages running, which is what lets the echoes ring
        // out.
        if (lIndex == kMute)
            m_Input.Set(fValue == 0.0f ? 1.0f : 0.0f);
        else if (lIndex == kToneCut) {
            // Hi lowers the high cut to 770 and Low raises the low cut to 690. Off matches neither
            // test and leaves the full band of 200 to 1700.
            m_Settings.m_fHighCut = fValue == 0.0f ? 770.0f : 1700.0f;
            m_Settings.m_fLowCut = fValue == 1.0f ? 690.0f : 200.0f;
        }
    }
    void SetTape() override
    {
        // Repeats of 93 give a feedback of 46.5, and the knob's end at 140 gives 70.
        m_Settings.m_fFeedback = 0.5f * m_fRepeats;
        CEchoPedal::SetTape();
    }
    void SubclassExecute(TProcessInfo* pInfo) override
    {
        // Has to be fetched for each block, even with the input fully open, because this moves the
        // fade along.
        const TRamp input = m_Input.Next(pInfo->m_lFrames);
        if (input.Is(1.0f))
            return CEchoPedal::SubclassExecute(pInfo);
        // While muted or fading, the scaled input is written to the outputs and the stages then
        // work in place there. That leaves the caller's input buffers unchanged.
        for (long c = 0; c < NumOutputChannels(); ++c)
            input.Scale(pInfo->m_ppInputs[c], pInfo->m_ppOutputs[c], pInfo->m_lFrames);
        TProcessInfo info(pInfo->m_lPosition, pInfo->m_lFrames, pInfo->m_ppOutputs, pInfo->m_ppOutputs);
        CEchoPedal::SubclassExecute(&info);
    }
    void OnReset() override
    {
        CEchoPedal::OnReset();
        // Ends a fade under way, so that the sound after a reset starts at the level Mute asks
        // for.
        m_Input.Jump();
    }

private:
    CGlide m_Input{ 0, 1.0f };
};

// Echoes that can also play the sound backwards, in segments that start with the song's notes if they are synced
class CReverseEchoPedal : public CEchoPedal
{
public:
    using CEchoPedal::CEchoPedal;

    void AddStages(long lChannels) override
    {
        // Added before the echo, so that the tape repeats sound that is already reversed.
        m_pReverse = Add<CReverseTape>(GetSampleRate(), lChannels, GetMaxFrames());
        AddEcho(lChannels);
    }
    void SetTape() override
    {
        // Segments may be longer than the tape's time: a period of 12000 ms is reversed in one
        // piece, while the echo behind it runs at 3000 ms.
        m_pReverse->Set(m_fPeriod / Parts(kLongestSegmentMs), m_Settings.m_fLowCut, m_Settings.m_fHighCut);
        CEchoPedal::SetTape();
    }
    void OnSyncPositionReceived(long lOffset) override { m_pReverse->GetReverser().SetSyncPoint(lOffset); }
    void OnSyncPhaseInit(float fPhase) override
    {
        // Turns the position in the period into one in the segment. A period of 24000 ms has two
        // segments of 12000, so a phase of 0.75 becomes 1.5, and without the whole part 0.5:
        // halfway through the second segment.
        const float f = Parts(kLongestSegmentMs) * fPhase;
        m_pReverse->GetReverser().SetSyncPhase(f - std::floor(f));
    }

protected:
    static constexpr float kLongestSegmentMs = 16000.0f;

    CReverseTape* m_pReverse = nullptr;
};

enum ERealReelParam : int { kHiCut = kFirstOwn, kLoCut, kDirt, kFlutter, kMode };
} // namespace

static constexpr TParamRow kReelParams[] = {
    // index     kind                   name        short       unit  min  max   positions preset format
    VXDSP_ECHO_TIME,
    { kRepeats,  EParamKind::TwoLinear, "Feedback", "Feedabck", "%",  0,   140,  190,      93,   "%f",   { .breakValue = 90, .breakPosition = 90 } },
    { kMix,      EParamKind::TwoLinear, "Mix",      "Mix",      "%",  0,   100,  133,      33,   "%.1f", { .breakValue = 33, .breakPosition = 66 } },
    { kHiCut,    EParamKind::Log,       "Hi Cut",   "Hi Cut",   "Hz", 850, 3400, 127,      2800, "%f",   { .digits = -2 } },
    { kLoCut,    EParamKind::Log,       "Lo Cut",   "Lo Cut",   "Hz", 20,  500,  127,      200,  "%f",   { .digits = -2 } },
    { kDirt,     EParamKind::Linear,    "Dirt",     "Dirt",     "",   0,   100,  100,      40,   "%.0f" },
    { kFlutter,  EParamKind::Linear,    "Flutter",  "Flutter",  "",   0,   100,  100,      40,   "%.0f" },
    { kMode,     EParamKind::Menu,      "Mode",     "Mode",     "",   0,   0,    0,        0,    "%f",   { .softMute = true, .menu = { { "Normal" }, { "Reverse" } } } },
};

namespace {
class CStompBoxTapeDelay final : public CReverseEchoPedal
{
public:
    explicit CStompBoxTapeDelay(bool bStandAlone) : CReverseEchoPedal(eSBBaseTypeTapeDelay, bStandAlone, kReelParams)
    {
        m_Settings.m_fFlutterRate = 1.0f;
    }
    std::vector<int> GetMostImportantParameterIDs() override { return { kDirt, kFlutter, kMix }; }

    void AddStages(long lChannels) override
    {
        CReverseEchoPedal::AddStages(lChannels);
        // Needed at the start, because OwnChange skips a Mode that equals m_bReverse and so would
        // never bypass the reverser for a pedal that begins in Normal.
        m_pReverse->SetBypass(!m_bReverse);
    }
    void OwnChange(long lIndex, float fValue) override
    {
        switch (lIndex) {
        case kHiCut: m_Settings.m_fHighCut = fValue; break;
        case kLoCut: m_Settings.m_fLowCut = fValue; break;
        // Dirt 0 to 100 gives 0 to 30 dB of drive; the preset of 40 gives 12 dB.
        case kDirt: SetDrive(0.3f * fValue, 0.5f); break;
        case kFlutter: m_Settings.m_fFlutter = fValue; break;
        case kMode:
            // Setting the same mode again must not reset the stages, as that would cut off the
            // echoes.
            if (m_bReverse == (fValue != 0.0f))
                break;
            m_bReverse = !m_bReverse;
            m_pReverse->SetBypass(!m_bReverse);
            m_pReverse->Reset();
            m_pTape->Reset();
            break;
        }
    }
    void SetTape() override
    {
        m_Settings.m_fFeedback = 0.5f * m_fRepeats;
        // Backwards, the tape passes its reversed input at full level and the echoes follow lower:
        // Feedback 93 gives 100 dry and 46.5 wet. Forwards, it gives only echoes, because the
        // pedal adds the straight sound. m_bReverse is up to date here, as PedalChange calls
        // OwnChange first.
        m_Settings.m_fDry = m_bReverse ? 100.0f : 0.0f;
        m_Settings.m_fWet = m_bReverse ? m_Settings.m_fFeedback : 100.0f;
        CReverseEchoPedal::SetTape();
    }

private:
    bool m_bReverse = false;
};
} // namespace

// Batik Delay: always backwards. It can listen while it is off, so that there is something to play at once.

namespace {
enum EBatikParam : int { kTone = kFirstOwn, kType, kListen };
} // namespace

static constexpr TParamRow kBatikParams[] = {
    // index     kind                   name            short       unit min max  positions preset format
    VXDSP_ECHO_TIME,
    { kRepeats,  EParamKind::TwoLinear, "Feedback",     "Feedabck", "%", 0,  140, 190,      93, "%f",   { .breakValue = 90, .breakPosition = 90 } },
    { kMix,      EParamKind::TwoLinear, "Mix",          "Mix",      "%", 0,  100, 133,      33, "%.1f", { .breakValue = 33, .breakPosition = 66 } },
    { kTone,     EParamKind::Linear,    "Tone",         "Tone",     "",  0,  100, 100,      40, "%.0f" },
    { kType,     EParamKind::Menu,      "Type",         "Type",     "",  0,  0,   0,        1,  "%f",   { .menu = { { "Dark" }, { "Bright" } } } },
    { kListen,   EParamKind::OnOff,     "Input Listen", "InListen", "",  0,  0,   0,        0 },
};
#undef VXDSP_ECHO_TIME

namespace {
class CStompBoxReverseDelay final : public CReverseEchoPedal
{
public:
    explicit CStompBoxReverseDelay(bool bStandAlone)
        : CReverseEchoPedal(eSBBaseTypeReverseDelay, bStandAlone, kBatikParams)
    {}
    std::vector<int> GetMostImportantParameterIDs() override { return { kTime, kTone, kMix }; }

    void OwnChange(long lIndex, float fValue) override
    {
        // Despite its name, Tone sets the clipper's drive, from 0 to 30 dB; the filter is chosen
        // by Type.
        if (lIndex == kTone)
            SetDrive(0.3f * fValue, 0.5f);
        else if (lIndex == kType)
            m_Settings.m_fHighCut = fValue != 0.0f ? 1700.0f : 770.0f;
        else if (lIndex == kListen)
            m_bListens = fValue != 0.0f;
    }
    void SetTape() override
    {
        m_Settings.m_fDry = 100.0f;
        // With the wet level equal to the feedback, the first echo drops by about the same factor
        // as those after it. Feedback 93 gives about 51 for both, 140 gives 77.
        m_Settings.m_fWet = m_Settings.m_fFeedback = 0.55f * m_fRepeats;
        CReverseEchoPedal::SetTape();
    }
    bool GetNeedsProcessingWhenInactive() override { return m_bListens; }
    void SubclassExecute(TProcessInfo* pInfo) override
    {
        // Switched off and faded out, it forgets the sound so far
        if (const bool bHeard = IsOn() || IsHeard(); std::exchange(m_bHeard, bHeard) && !bHeard)
            OnReset();
        CReverseEchoPedal::SubclassExecute(pInfo);
    }

private:
    bool m_bListens = false, m_bHeard = true;
};
} // namespace
}

VXDSP_PEDAL(CStompBoxEcho, 8)
VXDSP_PEDAL(CStompBoxTapeDelay, 28)
VXDSP_PEDAL(CStompBoxReverseDelay, 33)
