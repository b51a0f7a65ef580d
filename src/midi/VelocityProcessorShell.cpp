// Changes how hard notes are played
#include "midi/HeldNotes.h"
#include "midi/MidiEffectProperties.h"
#include "midi/MidiPlugInShell.h"
#include "midi/RecentValues.h"
#include <cmath>

inline namespace vxdsp {

using C = CCTRLController;

namespace {
// The numbers index the controllers. 0 and 5 have no row in kParams, and kNumParams comes to 19
// because it counts these gaps too. ControlChange tests kThreshold to kAutoGainVelocity as one
// range, so an enumerator put between them joins that test.
enum EVelocityParam : int {
    kNoteOn = 1, kNoteOff, kNoteMin, kNoteMax, kMode = 6, kThreshold, kRatio, kAutoGain, kMakeUp, kAutoGainVelocity,
    kRangeOn, kRangeMin, kRangeMax, kFix, kAdd, kScale, kSoftKnee, kNumParams
};
// The order has to match the values 0, 1 and 2 in kMode's menu, because Change and ControlChange
// compare the controller's value with these.
enum EVelocityMode : int { kCompress, kValueOrRange, kAddAndScale };
} // namespace

// Span and positions together give the step: 1 to 127 in 126 positions moves by 1, the ratio by (8
// - 0.125) / 63 = 0.125. A ratio below 1 expands, because Static divides by it.
static constexpr TParamRow kParams[] = {
    // index            kind                name              short             unit  min     max  positions preset format
    { kNoteOn,           EParamKind::OnOff,  "Note ON",        "Note ON",        "",   0,      0,   0,   1,   "%f", { .flags = C::kFlagSwitch } },
    { kNoteOff,          EParamKind::OnOff,  "Note OFF",       "Note OFF",       "",   0,      0,   0,   0,   "%f", { .flags = C::kFlagSwitch } },
    { kNoteMin,          EParamKind::Linear, "Note Range Min", "Note Range Min", "",   0,      127, 127, 0,   "%f", { .flags = C::kFlagUnrestricted } },
    { kNoteMax,          EParamKind::Linear, "Note Range Max", "Note Range Max", "",   0,      127, 127, 127, "%f", { .flags = C::kFlagUnrestricted } },
    { kMode,             EParamKind::Menu,   "Mode",           "Mode",           "",   0,      0,   0,   0,   "%f",
        { .flags = C::kFlagTakenOver, .menu = { { "Compress or Expand", 0, "Comp./Exp." }, { "Value or Range", 1, "Value/Range" }, { "Add and Scale", 2, "Add/Scale" } } } },
    { kThreshold,        EParamKind::Linear, "Threshold",      "Threshold",      "",   1,      127, 126, 1 },
    { kRatio,            EParamKind::Linear, "Ratio",          "Ratio",          "",   0.125f, 8,   63,  1 },
    { kAutoGain,         EParamKind::OnOff,  "Auto Gain",      "Auto Gain",      "",   0,      0,   0,   0,   "%f", { .flags = C::kFlagSwitch | C::kFlagTakenOver } },
    { kMakeUp,           EParamKind::Linear, "Make-Up",        "Make-Up",        "",   -126,   126, 252, 0 },
    { kAutoGainVelocity, EParamKind::Linear, "Auto Gain",      "Auto Gain",      "",   1,      127, 126, 80 },
    { kRangeOn,          EParamKind::Menu,   "Value/Range",    "Value/Range",    "",   0,      0,   0,   0,   "%f", { .flags = C::kFlagTakenOver, .menu = { { "Value" }, { "Range" } } } },
    { kRangeMin,         EParamKind::Linear, "Range Min",      "Min",            "",   1,      127, 126, 1 },
    { kRangeMax,         EParamKind::Linear, "Range Max",      "Max",            "",   1,      127, 126, 127 },
    { kFix,              EParamKind::Linear, "Fix",            "Fix",            "",   1,      127, 126, 80 },
    { kAdd,              EParamKind::Linear, "Add",            "Add",            "",   -126,   126, 252, 0,   "%f", { .flags = C::kFlagSymmetric } },
    { kScale,            EParamKind::Linear, "Scale",          "Scale",          "%",  0,      200, 200, 100, "%f", { .flags = C::kFlagSymmetric } },
    { kSoftKnee,         EParamKind::Linear, "Soft Knee",      "Soft Knee",      "",   0,      50,  50,  10,  "%f", { .flags = C::kFlagsInternal } },
};

namespace {
// ProcessMidi rewrites velocities through Change, which in compressor mode also leaves them in
// m_Recent. The editor is served from the same curve: UserIdle announces that the curve or the
// recent notes have changed, and OnGetProperty computes the values from the controllers when
// asked.
class CMidiVelocityDynamicShell final : public CMidiPlugInShell
{
public:
    CMidiVelocityDynamicShell() : CMidiPlugInShell("Velocity Processor", "Velocity", nullptr, 0)
    {
        SetPluginInfo(EPlugInID(307), kHasEditor | kMidiEffect, "", nullptr);
        m_pWhat = "makes notes softer, harder or more even";
    }
    long GetNumControllers() const override { return kNumParams; }
    std::vector<int> GetMostImportantParameterIDs() override
    {
        return { kRatio, kFix, kRangeMin, kRangeMax, kScale, kAdd };
    }
    bool SupportsEditorViewControllers() override { return true; }
    long OnSetup() override
    {
        AddControllers(kParams);
        ResetAllControllersToDefaultValue();
        return 0;
    }
    void ControlChange(long lIndex) override;
    void OnReset() override
    {
        CMidiPlugInShell::OnReset();
        m_Recent.Clear();
    }
    void ProcessMidi(CMidiEventQueue& in, CMidiEventQueue& out, long lPosition, long lFrames) override;

    void const* OnGetProperty(void const* pID) override;
    void const* GetPropertyInfo(void const* pID) override
    {
        // The range test depends on the numeric order of the property enumerators.
        const long lID = VXPropertyIDCpp(pID).GetMainID();
        return lID >= kCurve && lID <= kThresholdPoint ? VXPlugInUserDataCpp_PropertyInfo(false, true)
                                                       : CMidiPlugInShell::GetPropertyInfo(pID);
    }
    void UserIdle() override
    {
        // ControlChange just sets a flag, so a burst of changes between two idle calls costs one
        // broadcast. It carries no value; the curve is fetched through OnGetProperty.
        if (m_bCurveChanged.Take())
            BroadcastPropertyChange(MakePropertyID(kCurve), nullptr, false);
        if (m_Recent.HasNews())
            BroadcastPropertyChange(MakePropertyID(kRecentNotes), nullptr, false);
    }

private:
    using enum VelocityProcessor::EProperty;

    float Static(float fVelocity, float fKneeWidth);
    float Curve(int iVelocity);
    int Change(int iVelocity, bool bOff);

    CRecentValues<128> m_Recent; // velocities that were compressed; 128 more for a note's end
    TShared<bool> m_bCurveChanged{ false };
};
} // namespace

void CMidiVelocityDynamicShell::ControlChange(long lIndex)
{
    // kSoftKnee is tested apart because its index, 18, lies outside the range 7 to 11. The mode
    // isn't among them: Curve doesn't depend on it.
    if ((lIndex >= kThreshold && lIndex <= kAutoGainVelocity) || lIndex == kSoftKnee)
        m_bCurveChanged = true;
    // What follows only shows and hides controllers, and that depends on these three alone.
    if (lIndex != kMode && lIndex != kAutoGain && lIndex != kRangeOn)
        return;
    const int iMode = int(CtrlValue(kMode));
    const bool bAuto = CtrlValue(kAutoGain) != 0.0f, bRange = CtrlValue(kRangeOn) != 0.0f;
    const auto show = [this](int iIndex, bool bShow) {
        if (C* p = GetController(iIndex))
            bShow ? p->ClrFlag(C::kFlagHidden | C::kFlagTakenOver) : p->SetFlag(C::kFlagHidden | C::kFlagTakenOver);
    };
    for (int i : { kThreshold, kRatio, kAutoGain })
        show(i, iMode == kCompress);
    // In compressor mode one of the two gain controls shows: the fixed make-up, or the velocity
    // that the automatic gain refers to.
    show(kMakeUp, iMode == kCompress && !bAuto);
    show(kAutoGainVelocity, iMode == kCompress && bAuto);
    show(kRangeOn, iMode == kValueOrRange);
    for (int i : { kRangeMin, kRangeMax })
        show(i, iMode == kValueOrRange && bRange);
    show(kFix, iMode == kValueOrRange && !bRange);
    for (int i : { kAdd, kScale })
        show(i, iMode == kAddAndScale);
    // Sent once, after the last flag is set, so that a listener doesn't see a half-changed set.
    AutomationCallback(-1, kHintDescriptionsChanged, -1, kSourceLibrary);
}

// The compressor's curve, without make-up gain. The knee is a curve that touches both lines.
float CMidiVelocityDynamicShell::Static(float fVelocity, float fKneeWidth)
{
    const float fThreshold = CtrlValue(kThreshold), fKnee = CtrlValue(kSoftKnee), fRatio = CtrlValue(kRatio);
    // Above the knee the distance to the threshold is divided: with threshold 60, knee 10 and
    // ratio 2, a velocity of 100 becomes 40 / 2 + 60 = 80.
    if (fVelocity > fThreshold + fKnee)
        return (fVelocity - fThreshold) / fRatio + fThreshold;
    // With a knee of 0 this test and the one above cover both sides of the threshold, so the
    // division by a width of 0 below isn't reached.
    if (fVelocity <= fThreshold - fKnee)
        return fVelocity;
    // t runs through the knee from 0 at its lower end. With the same numbers and a width of 20,
    // velocity 60 gives t = 0.5, the inner values 55 and 62.5, and the result 58.75. At 70 it
    // gives 65, where the upper line goes on.
    const float t = (fVelocity - (fThreshold - fKnee)) / fKneeWidth;
    return std::lerp(std::lerp(fThreshold - fKnee, fThreshold, t),
                     std::lerp(fThreshold, fThreshold + fKnee / fRatio, t), t);
}

float CMidiVelocityDynamicShell::Curve(int iVelocity)
{
    const float fKnee = 2.0f * CtrlValue(kSoftKnee), fReference = CtrlValue(kAutoGainVelocity);
    // Automatic gain lifts the reference velocity back to about where it was: if Static turns 100
    // into 80, 20 is added to each velocity. The gain is cut to a whole number.
    const float fGain =
        CtrlValue(kAutoGain) != 0.0f ? std::trunc(fReference - Static(fReference, fKnee + 1.0f)) : CtrlValue(kMakeUp);
    return Static(float(iVelocity), fKnee) + fGain;
}

// The result can lie outside 0 to 127; ProcessMidi limits it.
int CMidiVelocityDynamicShell::Change(int iVelocity, bool bOff)
{
    const int iMin = int(CtrlValue(kRangeMin)), iMax = int(CtrlValue(kRangeMax));
    switch (int(CtrlValue(kMode))) {
    // The velocity is recorded as it came in, before the curve. Adding 128 marks the end of a
    // note, so both kinds share one list.
    case kCompress: m_Recent.Add(iVelocity | (bOff ? 128 : 0)); return int(std::lround(Curve(iVelocity)));
    case kValueOrRange:
        if (CtrlValue(kRangeOn) == 0.0f)
            return int(CtrlValue(kFix));
        // std::clamp is undefined when its lower limit exceeds the upper one, so swapped limits
        // are handled separately.
        if (iMax >= iMin)
            return std::clamp(iVelocity, iMin, iMax);
        // With a minimum of 100 and a maximum of 20, velocity 10 gives 100, 30 gives 100 + 20 - 30
        // = 90, and 110 gives 20.
        return iVelocity < iMax ? iMin : iVelocity < iMin ? iMin + iMax - iVelocity : iMax; // soft notes become loud
    // The fraction is dropped, not rounded: velocity 101 at 50 % with nothing added is 50.5 and
    // becomes 50.
    case kAddAndScale: return int(float(int(CtrlValue(kScale)) * iVelocity) / 100.0f + CtrlValue(kAdd));
    default: return iVelocity;
    }
}

void CMidiVelocityDynamicShell::ProcessMidi(CMidiEventQueue& in, CMidiEventQueue& out, long, long)
{
    // The loop's last clause passes the event on, so "continue" means "leave it unchanged", not
    // "drop it".
    for (TEvent event; in.Out(event, true) == CMidiEventQueue::kDone; out.In(event, false)) {
        const bool bOff = IsNoteOff(event);
        if (!IsProcessing() || !(bOff ? CtrlValue(kNoteOff) != 0.0f : IsNoteOn(event) && CtrlValue(kNoteOn) != 0.0f) ||
            !IsInRange(event.GetData1(), int(CtrlValue(kNoteMin)), int(CtrlValue(kNoteMax))))
            continue;
        // A note-on that means note-off can't keep its status: any velocity above 0 would start a
        // note. 0x93 becomes 0x83, and 64 is put in as the release velocity that Change then works
        // on.
        if (bOff && (event.status & 0xF0) == 0x90) {
            event.status = uint8_t(0x80 | event.Channel());
            event.noteOffMark = false;
            event.value = event._M1toM2Data(64);
        }
        // A note-on stays at 1 or more, since MIDI takes velocity 0 as a note-off and the note
        // would be lost. A real note-off may have 0.
        event.value = event._M1toM2Data(std::clamp(Change(event.GetData2(), bOff), bOff ? 0 : 1, 127));
    }
}

void const* CMidiVelocityDynamicShell::OnGetProperty(void const* pID)
{
    const auto level = [this](int iVelocity) { return std::clamp(Curve(iVelocity) / 127.0f, 0.0f, 1.0f); };
    switch (VXPropertyIDCpp(pID).GetMainID()) {
    case kCurve: {
        float af[128];
        // The index is the velocity; levels from 0 to 1 are stretched to -1 to 1, so 0.75 becomes
        // 0.5.
        for (int i = 0; i < 128; ++i)
            af[i] = 2.0f * level(i) - 1.0f;
        return VXPlugInUserDataCpp_Data(af, sizeof af);
    }
    case kRecentNotes: {
        const auto pAnswer = KolxAdopt(__KolxDictionary::CreateMutable());
        m_Recent.Take([&](int i) {
            // Keys from 0 to 1 are note starts, those from 2 to 3 note ends: velocity 127 gives 1
            // for a start and 3 for an end.
            const auto pKey = KolxAdopt(KolxNumberWithFloat(float(i & 127) / 127.0f + (i & 128 ? 2.0f : 0.0f)));
            // A velocity that occurs twice needs no second entry, because its level would be the
            // same.
            if (!pAnswer->Get(pKey.Get()))
                pAnswer->Set(pKey.Get(), KolxAdopt(KolxNumberWithFloat(level(i & 127))).Get());
        });
        return VXPlugInUserDataCpp_Dictionary(pAnswer.Get());
    }
    case kThresholdPoint: return KolxLend(KolxNumberWithFloat(level(int(CtrlValue(kThreshold)))));
    default: return CMidiPlugInShell::OnGetProperty(pID);
    }
}
}

CPlugInShell* NewInstanceCMidiVelocityDynamicShell() { return new CMidiVelocityDynamicShell; }
