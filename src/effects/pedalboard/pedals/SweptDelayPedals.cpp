// Choruses, flangers and a phaser, all around a short delay that sweeps
#include "dsp/RingFrames.h"
#include "effects/distortion/Distortion.h"
#include "effects/modulation/ModulationDelay.h"
#include "effects/pedalboard/PedalStages.h"

// Builds five pedals on one modulated delay. The base class owns the common part: it creates the
// delay, passes the rate on or lets it follow the song, and hands the other knobs to OwnChange.
// Each pedal lists its stages in AddStages, in the order in which the sound passes them, and must
// call AddDelay there, because the base uses the delay without a null check. Pedals whose feedback
// is a knob also work out how long they ring, using the same width formula as the knob.
inline namespace vxdsp {

using namespace ModulationDelay;

namespace {
// Every pedal here numbers its own knobs from kFirstOwn on. Names such as kMix, kFeedback and
// kDelayMs are parameters of the delay, so the knobs carry prefixes to stay distinct from them.
enum ESweptDelayParam : int { kSync = 2, kRate, kFirstOwn };

// One setting for the delay, so that several can be written as a list.
struct TDelayValue
{
    TParaID m_eID;
    float m_fValue;
};

// The base of these pedals: the delay, and a rate that may follow the song
class CSweptDelayPedal : public CStagesPedal
{
public:
    using CStagesPedal::CStagesPedal;
    std::vector<int> GetMostImportantParameterIDs() override { return { kRate, kFirstOwn }; }
    bool SupportsMonoToStereo() const override { return true; }

    long SubclassSetup() override
    {
        CStagesPedal::SubclassSetup();
        // The sync switch has no row in the tables; it is tied to the rate by index once the base
        // setup is done.
        AddSync(kSync, kRate);
        return 0;
    }
    void SubclassExecute(TProcessInfo* pInfo) override
    {
        // Handed over before the stages run, so that the sweep of this block already follows the
        // song.
        if (IsSynced())
            m_pDelay->FollowSong(0, GetSyncRate(), GetSyncPhase());
        CStagesPedal::SubclassExecute(pInfo);
    }
    void PedalChange(long lIndex, float fValue) final
    {
        // A rate of zero from FollowSync sends nothing to the delay, since SubclassExecute then
        // provides the rate. Otherwise left and right get the same value. The method is final, so
        // pedals handle their knobs in OwnChange and cannot bypass this.
        if (lIndex != kRate)
            OwnChange(lIndex, fValue);
        else if (const float fRate = FollowSync(kRate, fValue))
            Set({ { kLfo1RateL, fRate }, { kLfo1RateR, fRate } });
    }
    // Gets every index except kRate, so an implementation has to ignore those it does not know.
    virtual void OwnChange(long lIndex, float fValue) = 0;

protected:
    void AddDelay(float fMaxDelayMs, std::initializer_list<TDelayValue> values)
    {
        // Takes input channels and delivers output channels. Stages added before it must therefore
        // use NumInputChannels(), and those after it the output count.
        m_pDelay = Add<CModulationDelay>(GetSampleRate(), NumInputChannels(), NumOutputChannels(), 512L, fMaxDelayMs,
                                         kBusNone, false);
        Set({ { kSmoothTime, 52.1f }, { kUnlinkLfos, 0.0f }, { kPhaseSpread, 180.0f } });
        // The pedal's own values come after the common ones, so they win where both name the same
        // parameter.
        Set(values);
        m_pDelay->SetLfoSyncPhase(0, 0.0f, 1, -1);
    }
    void Set(std::initializer_list<TDelayValue> values)
    {
        for (const TDelayValue& v : values)
            m_pDelay->SetParameter(v.m_eID, v.m_fValue);
    }

private:
    CModulationDelay* m_pDelay = nullptr;
};
} // namespace

// Amber Chorus: lush; it is added to the dry sound

namespace {
enum EAmberChorusParam : int { kAmberDepth = kFirstOwn };
} // namespace

static constexpr TParamRow kAmberParams[] = {
    // index        kind                  name     short    unit  min   max  positions preset format
    { kRate,        EParamKind::PolySync, "Rate",  "Rate",  "Hz", 0.1f, 10,  103,      1.8f,  "#3.2f", { .digits = 2, .exponent = 4, .linearShare = 0.25f, .notes = 21, .noteTable = CStompBoxBaseShell::m_pPolySyncEntryData16up, .notesBackwards = true } },
    { kAmberDepth,  EParamKind::Linear,   "Depth", "Depth", "%",  0,    100, 100,      51 },
};

namespace {
class CStompBoxChorus final : public CSweptDelayPedal
{
public:
    explicit CStompBoxChorus(bool bStandAlone) : CSweptDelayPedal(eSBBaseTypeChorus, bStandAlone, kAmberParams) {}

    void AddStages(long lChannels) override
    {
        using C = CCompressorBase;
        // The delay is fully wet here, and the dry sound is added at full level outside the
        // stages. The overdrive and compressor that follow therefore color only the chorus.
        SetDryScale(1.0f);
        AddDelay(
            60.0f,
            { { kMix, 100.0f }, { kDelayMs, 0.3f }, { kWidthMs, 9.13f }, { kFeedback, 1.0f }, { kDeWarble, 1.0f } });
        Add<COverdrive>(GetSampleRate(), lChannels)->Coefficients(4.5f, 2800.0f, -6.5f, 0.0f);
        Add(NewPedalCompressor(*this, lChannels, CCompressor::eLP,
                               { { C::kThresholdDb, -32.5f },
                                 { C::kRatio, 4.2f },
                                 { C::kAttackMs, 10.0f },
                                 { C::kReleaseMs, 48.0f },
                                 { C::kReleaseFactor, 1.0f },
                                 { C::kMakeUpDb, 4.0f },
                                 { C::kKnee, 0.7f },
                                 { C::kDetector, 1.0f },
                                 { C::kAutoGainPointDb, 1.0f },
                                 { C::kClipMode, 2.0f } }));
    }
    void OwnChange(long lIndex, float fValue) override
    {
        // Depth changes how loud the chorus is, not how far it sweeps: the width stays at 9.13 ms.
        // The gain runs from 0.125 at 0 % to 1.0 at 100 %, so some chorus remains at the bottom.
        // The preset of 51 gives about 0.57.
        if (lIndex == kAmberDepth)
            SetWetScale(0.125f + 0.00875f * fValue);
    }
};
} // namespace

// Lumen Chorus: clean and crisp

namespace {
enum ELumenChorusParam : int { kLumenDepth = kFirstOwn, kLumenFeedback, kDensity, kBright };
} // namespace

// Each pair in the feedback points is a position and a value. The first 40 steps are thus 0.5 %
// each, the next 20 are 1 % and the last 20 are 2 %.
static constexpr TParamRow kLumenParams[] = {
    // index          kind                  name        short      unit  min   max  positions preset format
    { kRate,          EParamKind::PolySync, "Rate",     "Rate",    "Hz", 0.1f, 10,  103,      0.5f,  "#3.2f", { .digits = 2, .exponent = 4, .linearShare = 0.01f, .notes = 21, .noteTable = CStompBoxBaseShell::m_pPolySyncEntryData16up, .notesBackwards = true } },
    { kLumenDepth,    EParamKind::Linear,   "Depth",    "Depth",   "%",  0,    100, 100,      50 },
    { kLumenFeedback, EParamKind::Points,   "Feedback", "Fdback",  "%",  0,    80,  80,       20,    "#3.2f", { .points = { { 0, 0 }, { 40, 20 }, { 60, 40 }, { 80, 80 } } } },
    { kDensity,       EParamKind::Linear,   "Density",  "Density", "%",  0,    100, 100,      50 },
    { kBright,        EParamKind::OnOff,    "Bright",   "Bright",  "",   0,    0,   0,        1 },
};

// The first two bands belong together as one steeper high-pass, for which AddStages sets the Q.
// OwnChange switches all four together.
static constexpr TVoicingBand kBrightBands[] = {
    { eBQHighPass, 52.0f, 0.0f },
    { eBQHighPass, 52.0f, 0.0f },
    { eBQPeak, 200.0f, 1.8f, -3.5f },
    { eBQHighShelf2, 2000.0f, 0.71f, 3.5f },
};

namespace {
class CStompBoxLumenChorus final : public CSweptDelayPedal
{
public:
    explicit CStompBoxLumenChorus(bool bStandAlone)
        : CSweptDelayPedal(eSBBaseTypeLumenChorus, bStandAlone, kLumenParams)
    {}

    void AddStages(long lChannels) override
    {
        using C = CCompressorBase;
        // In front of the delay, so it has as many channels as the input, while the filter behind
        // the delay uses lChannels.
        Add(NewPedalCompressor(*this, NumInputChannels(), CCompressor::eLP,
                               { { C::kThresholdDb, -18.5f },
                                 { C::kRatio, 1.5f },
                                 { C::kAttackMs, 10.0f },
                                 { C::kReleaseMs, 48.0f },
                                 { C::kReleaseFactor, 1.0f },
                                 { C::kMakeUpDb, 2.0f },
                                 { C::kKnee, 0.7f },
                                 { C::kDetector, 1.0f },
                                 { C::kAutoGainPointDb, 1.0f },
                                 { C::kClipMode, 0.0f } }));
        AddDelay(60.0f, { { kDelayMs, 0.3f }, { kLfo1Curve, -0.38f } });
        m_pBright = Add(NewVoicing(GetSampleRate(), lChannels, kBrightBands))->GetChain();
        m_pBright->SetQ_VariButtN(-1, 1, 0.71f, 4, 1, true);
    }
    void OwnChange(long lIndex, float fValue) override
    {
        switch (lIndex) {
        case kLumenDepth: Set({ { kWidthMs, WidthMs(fValue) } }); break;
        case kLumenFeedback: Set({ { kFeedback, fValue } }); break;
        // Halved, so that full density is a mix of 50 %, equal parts of dry and delayed sound. The
        // preset gives 25 %.
        case kDensity: Set({ { kMix, 0.5f * fValue } }); break;
        case kBright:
            // Bright off bypasses the bands one by one and leaves their frequencies and gains as
            // they are.
            for (int b = 0; b < int(std::size(kBrightBands)); ++b)
                m_pBright->SetActive(-1, b, fValue != 0.0f, false);
            break;
        }
    }

    long SubclassGetRegionGate() override
    {
        // The same WidthMs as in OwnChange, so the ringing time follows the real sweep. The
        // presets give 5 ms with a feedback of 0.2.
        return RingFrames(WidthMs(CtrlValue(kLumenDepth)), 0.01f * CtrlValue(kLumenFeedback), GetSampleRate());
    }

private:
    // The square gives fine control at small depths: 10 % is 0.2 ms, 50 % is 5 ms and 100 % is 20
    // ms.
    static float WidthMs(float fDepth) { return 0.002f * fDepth * fDepth; }

    CBiquadChain* m_pBright = nullptr;
};
} // namespace

// Gizmo Flanger, and Flange Mill, which adds the shape of the sweep and a band limit

namespace {
// The two flangers share depth and feedback, then part ways: index 6 is Manual in one and Mix in
// the other. Each table uses only its own names, so the equal numbers do not meet.
enum EFlangerPedalParam : int {
    kFlangerDepth = kFirstOwn, kFlangerFeedback,
    kGizmoManual,
    kFlangerMix = kGizmoManual, kWave, kShape, kCurve, kMillManual, kLow, kHigh
};
} // namespace

static constexpr TParamRow kGizmoParams[] = {
    // index            kind                   name        short     unit  min    max  positions preset format
    { kRate,            EParamKind::PolySync,  "Rate",     "Rate",   "Hz", 0.01f, 10,  102,      0.23f, "#4.3f", { .digits = 2, .exponent = 8, .linearShare = 0.02f, .notes = 28, .noteTable = CStompBoxBaseShell::m_pPolySyncEntryData16up, .notesBackwards = true } },
    { kFlangerDepth,    EParamKind::TwoLinear, "Depth",    "Depth",  "%",  0,     100, 280,      31.5f, "%.1f",  { .breakValue = 10, .breakPosition = 100 } },
    { kFlangerFeedback, EParamKind::Points,    "Feedback", "Fdback", "%",  0,     100, 115,      28,    "#3.2f", { .points = { { 0, 0 }, { 25, 50 }, { 50, 75 }, { 90, 95 }, { 115, 100 } } } },
    { kGizmoManual,     EParamKind::TwoLinear, "Manual",   "Manual", "ms", 0,     50,  300,      0,     "%.1f",  { .breakValue = 10, .breakPosition = 100 } },
};

// Low and High also change step at their breaks: Low goes by 2 Hz up to 220 and by 5.8 Hz above,
// High by 20 Hz up to 3000 and by 50 Hz above. The wave entries carry the CPolyLfo constants as
// values, which is why the preset is given as a value and not as a position.
static constexpr TParamRow kMillParams[] = {
    // index            kind                   name      short     unit  min    max   positions preset format
    { kRate,            EParamKind::PolySync,  "Rate",   "Rate",   "Hz", 0.01f, 10,   102,      0.23f, "#4.3f", { .digits = 2, .exponent = 8, .linearShare = 0.02f, .notes = 28, .noteTable = CStompBoxBaseShell::m_pPolySyncEntryData16up, .notesBackwards = true } },
    { kFlangerDepth,    EParamKind::TwoLinear, "Depth",  "Depth",  "%",  0,     100,  280,      31.5f, "%.1f",  { .breakValue = 10, .breakPosition = 100 } },
    { kFlangerFeedback, EParamKind::Points,    "Reso",   "Reso",   "%",  0,     100,  115,      28,    "#3.2f", { .points = { { 0, 0 }, { 25, 50 }, { 50, 75 }, { 90, 95 }, { 115, 100 } } } },
    { kFlangerMix,      EParamKind::TwoLinear, "Mix",    "Mix",    "%",  0,     100,  300,      50,    "%.1f",  { .breakValue = 50, .breakPosition = 150 } },
    { kWave,            EParamKind::Menu,      "Wave",   "Wave",   "",   0,     0,    0,        7,     "%f",    { .flags = CCTRLController::kFlagTakenOver, .menu = { { "Sine", CPolyLfo::kSine }, { "Tri", CPolyLfo::kTriangle }, { "Up", CPolyLfo::kRisingRamp }, { "Down", CPolyLfo::kFallingRamp } } } },
    { kShape,           EParamKind::TwoLinear, "Shape",  "Shape",  "",   -100,  100,  200,      0,     "%.1f",  { .breakValue = 0, .breakPosition = 100 } },
    { kCurve,           EParamKind::TwoLinear, "Curve",  "Curve",  "%",  -100,  100,  200,      0,     "%.1f",  { .breakValue = 0, .breakPosition = 100 } },
    { kMillManual,      EParamKind::TwoLinear, "Manual", "Manual", "ms", 0,     100,  300,      0,     "%.1f",  { .breakValue = 10, .breakPosition = 100 } },
    { kLow,             EParamKind::TwoLinear, "Low",    "Low",    "Hz", 20,    800,  200,      80,    "%.1f",  { .breakValue = 220, .breakPosition = 100 } },
    { kHigh,            EParamKind::TwoLinear, "High",   "High",   "Hz", 1000,  8000, 200,      3450,  "%.1f",  { .breakValue = 3000, .breakPosition = 100 } },
};

// Used by both flangers for the sweep and for the ringing time. Full depth is 25 ms, and the
// preset of 31.5 % is about 7.9 ms.
static float FlangerWidthMs(float fDepth) { return 0.25f * fDepth; }

namespace {
class CStompBoxFlanger final : public CSweptDelayPedal
{
public:
    explicit CStompBoxFlanger(bool bStandAlone) : CSweptDelayPedal(eSBBaseTypeFlanger, bStandAlone, kGizmoParams) {}
    unsigned GetPeculiarities() const override { return kRemembersLoudness; } // its feedback may ring for long

    // The mix is fixed at equal parts, as this pedal has no knob for it. The longest delay, 50 ms
    // from Manual and 25 ms from Depth, fits within the 100 ms reserved.
    void AddStages(long) override { AddDelay(100.0f, { { kMix, 50.0f } }); }
    void OwnChange(long lIndex, float fValue) override
    {
        switch (lIndex) {
        case kFlangerDepth: Set({ { kWidthMs, FlangerWidthMs(fValue) } }); break;
        case kFlangerFeedback: Set({ { kFeedback, fValue } }); break;
        case kGizmoManual: Set({ { kDelayMs, fValue } }); break;
        }
    }
    long SubclassGetRegionGate() override
    {
        // One trip through the feedback takes at most the manual delay plus the full width, so
        // their sum is the time to count with. The presets give 0 + 7.875 ms.
        return RingFrames(CtrlValue(kGizmoManual) + FlangerWidthMs(CtrlValue(kFlangerDepth)),
                          0.01f * CtrlValue(kFlangerFeedback), GetSampleRate());
    }
};
} // namespace

// Band 0 is the lower limit and band 1 the upper; OwnChange addresses them by these numbers. The
// frequencies match the presets of Low and High.
static constexpr TVoicingBand kBandLimit[] = { { eBQHighPass1, 80.0f, 0.71f }, { eBQLowPass1, 3450.0f, 0.71f } };

namespace {
class CStompBoxFlangeMill final : public CSweptDelayPedal
{
public:
    explicit CStompBoxFlangeMill(bool bStandAlone) : CSweptDelayPedal(eSBBaseTypeFlangeMill, bStandAlone, kMillParams)
    {}
    unsigned GetPeculiarities() const override { return kRemembersLoudness; } // its feedback may ring for long
    std::vector<int> GetMostImportantParameterIDs() override { return { kRate, kFlangerDepth, kFlangerMix }; }

    void AddStages(long lChannels) override
    {
        // No values of its own: mix, delay, width and the shape of the sweep all come from knobs.
        // The band limit follows the delay, whose output already contains the dry share, so Low
        // and High affect that too.
        AddDelay(100.0f, {});
        m_pBand = Add(NewVoicing(GetSampleRate(), lChannels, kBandLimit))->GetChain();
    }
    void OwnChange(long lIndex, float fValue) override
    {
        switch (lIndex) {
        case kFlangerDepth: Set({ { kWidthMs, FlangerWidthMs(fValue) } }); break;
        case kFlangerFeedback: Set({ { kFeedback, fValue } }); break;
        case kFlangerMix: Set({ { kMix, fValue } }); break;
        case kWave: Set({ { kLfo1Wave, fValue } }); break;
        // Shape and Curve go from percent to the range -1 to 1, while mix and feedback are passed
        // to the delay in percent.
        case kShape: Set({ { kLfo1Asymmetry, 0.01f * fValue } }); break;
        case kCurve: Set({ { kLfo1Curve, 0.01f * fValue } }); break;
        case kMillManual: Set({ { kDelayMs, fValue } }); break;
        case kLow: m_pBand->SetFrequency(-1, 0, fValue, true); break;
        case kHigh: m_pBand->SetFrequency(-1, 1, fValue, true); break;
        }
    }
    long SubclassGetRegionGate() override
    {
        return RingFrames(CtrlValue(kMillManual) + FlangerWidthMs(CtrlValue(kFlangerDepth)),
                          0.01f * CtrlValue(kFlangerFeedback), GetSampleRate());
    }

private:
    CBiquadChain* m_pBand = nullptr;
};
} // namespace

// Whirl Phase: watery

namespace {
enum EWhirlPhaseParam : int { kIntensity = kFirstOwn, kType };
} // namespace

// The values given to the Type entries differ from their positions: Vintage is 1 and Modern 0, so
// OwnChange can use the number directly as an on switch for the filter.
static constexpr TParamRow kWhirlParams[] = {
    // index      kind                  name         short       unit  min    max  positions preset format
    { kRate,      EParamKind::PolySync, "Rate",      "Rate",     "Hz", 0.25f, 6,   103,      1,     "#3.2f", { .digits = 2, .exponent = 4, .linearShare = 0.01f, .notes = 21, .noteTable = CStompBoxBaseShell::m_pPolySyncEntryData16up, .notesBackwards = true } },
    { kIntensity, EParamKind::Linear,   "Intensity", "Intensty", "",   0,     100, 100,      50 },
    { kType,      EParamKind::Menu,     "Type",      "Type",     "",   0,     0,   0,        1,     "%f",    { .menu = { { "Vintage", 1 }, { "Modern", 0 } } } },
};

// A fixed coloring behind the delay, active for Vintage only.
static constexpr TVoicingBand kVintage[] = {
    { eBQLowShelf2, 200.0f, 0.84f, -4.0f },
    { eBQPeak, 400.0f, 1.5f, 3.5f },
    { eBQPeak, 2000.0f, 1.7f, 1.5f },
    { eBQLowPass1, 3450.0f, 0.71f },
};

namespace {
class CStompBoxWhirlPhase final : public CSweptDelayPedal
{
public:
    explicit CStompBoxWhirlPhase(bool bStandAlone) : CSweptDelayPedal(eSBBaseTypeWhirlPhase, bStandAlone, kWhirlParams)
    {}

    void AddStages(long lChannels) override
    {
        using C = CCompressorBase;
        // Placed before the delay, hence the input channel count. Its own mix of 46.5 % leaves
        // part of the uncompressed signal in.
        Add(NewPedalCompressor(*this, NumInputChannels(), CCompressor::eSSL,
                               { { C::kThresholdDb, -24.5f },
                                 { C::kRatio, 3.1f },
                                 { C::kRatioPosition, 28.0f / 85 },
                                 { C::kAttackMs, 15.5f },
                                 { C::kReleaseMs, 48.0f },
                                 { C::kReleaseFactor, 0.5f },
                                 { C::kMakeUpDb, 3.0f },
                                 { C::kKnee, 0.7f },
                                 { C::kDetector, 1.0f },
                                 { C::kAutoGainPointDb, 1.0f },
                                 { C::kClipMode, 2.0f },
                                 { CCompressor::kMixPercent, 46.5f } }));
        // Delay and width together stay at 2.3 ms, well within the 10 ms reserved. No knob changes
        // the sweep except Rate.
        AddDelay(10.0f, { { kDelayMs, 0.59f },
                          { kWidthMs, 1.71f },
                          { kFeedback, 57.0f },
                          { kDeWarble, 1.0f },
                          { kLfo1Wave, CPolyLfo::kBipolarSquare },
                          { kLfo1Curve, 0.76f },
                          { kLfo1Asymmetry, -0.32f } });
        m_pVintage = Add(NewVoicing(GetSampleRate(), lChannels, kVintage))->GetChain();
    }
    void OwnChange(long lIndex, float fValue) override
    {
        if (lIndex == kIntensity) {
            // t runs from -1 to 1 with 0 in the middle, where the mix is 85 %. The two factors
            // differ so that both ends come out even: 85 * 10^-0.2304 is 50 and 85 * 10^0.0706 is
            // 100. An intensity of 25 gives about 65 %.
            const float t = 0.02f * (fValue - 50.0f);
            Set({ { kMix, 85.0f * std::pow(10.0f, (t < 0.0f ? 0.23044892f : 0.07058107f) * t) } }); // 50 to 100 %
        } else if (lIndex == kType)
            for (int b = 0; b < int(std::size(kVintage)); ++b)
                m_pVintage->SetActive(-1, b, fValue != 0.0f, false);
    }

private:
    CBiquadChain* m_pVintage = nullptr;
};
} // namespace
}

VXDSP_PEDAL(CStompBoxChorus, 4)
VXDSP_PEDAL(CStompBoxFlanger, 5)
VXDSP_PEDAL(CStompBoxWhirlPhase, 20)
VXDSP_PEDAL(CStompBoxLumenChorus, 21)
VXDSP_PEDAL(CStompBoxFlangeMill, 31)
