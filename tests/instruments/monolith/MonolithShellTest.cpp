// The plug-in around the physical-modelling synthesizer
#include "instruments/monolith/MonolithParams.h"
#include "instruments/monolith/shell/MonolithShell.h"
#include "Sound.h"
#include "framework/TestPlayer.h"
#include <cstring>
#include <doctest/doctest.h>
#include <set>
#include <sstream>

using namespace Monolith;

// Holds the whole plug-in in a test host: layout 0 is stereo and 1 is surround. The arrow reaches
// the shell itself, while the other members shorten what the cases do most. A failed set-up ends
// the case at once.
struct TMonolith
{
    explicit TMonolith(long lLayout = 0, float fFs = 48000.0f) : m_PlugIn(new CMonolithShell, lLayout, fFs)
    {
        REQUIRE(m_PlugIn.m_lStatus == 0);
    }
    CPlugInShell* operator->() { return &*m_PlugIn; }
    void Set(long i, float f) { m_PlugIn->CtrlSetValue(i, f); }
    float operator[](long i) { return m_PlugIn->CtrlValue(i); }
    std::string Values(std::initializer_list<long> indices)
    {
        std::ostringstream s;
        for (long i : indices)
            s << std::round((*this)[i] * 100.0f) / 100.0f << " ";
        return s.str();
    }
    // Gives path, name, short name and value, split by bars. The last is the text for the fader's
    // position, not for the value itself, so it shows what that position stands for.
    std::string Text(long i) // of the value, with its parameter's names
    {
        char aaText[4][100];
        m_PlugIn->CtrlGetPath(i, aaText[0], 100);
        m_PlugIn->CtrlGetName(i, aaText[1], 100);
        m_PlugIn->CtrlGetShortName(i, aaText[2], 100);
        m_PlugIn->CtrlGetValueString(i, aaText[3], 100, m_PlugIn->CtrlGetFaderPosition(i));
        return std::string(aaText[0]) + "|" + aaText[1] + "|" + aaText[2] + "|" + aaText[3];
    }
    bool Offers(long i, long lEntry) { return m_PlugIn->GetController(int(i))->GetFaderPosEnabled(lEntry); }

    CTestPlayer m_PlugIn;
};

// A setting that can be written again as older or broken ones were
struct TSetting
{
    // The bytes begin with a header of 24: the whole size at 0, the version at 4 and the number of
    // values at 8. Then come the values, four bytes each, and the chunks. Whatever changes the
    // length must also write the new size at 0.
    explicit TSetting(TMonolith& from) : m_v(from.m_PlugIn.Settings()) {}
    long Load(TMonolith& to, long lFlags = 0) { return to->SetSettings(m_v.data(), long(m_v.size()), lFlags, nullptr); }
    void Put(size_t uAt, uint32_t u) { std::memcpy(m_v.data() + uAt, &u, 4); }
    // The head holds the type, the chunk's size in bytes and its own fields. The size counts head
    // and values together: six numbers and nine values make 24 + 36 = 60.
    void Insert(std::initializer_list<int32_t> head, std::vector<float> const& vValues = {}) // a chunk, as the first
    {
        auto const *const pHead = reinterpret_cast<char const*>(head.begin()), *const pValues =
                                                                                   reinterpret_cast<char const*>(
                                                                                       vValues.data());
        // The values go in first and the head then at the same place, which pushes them behind it.
        // In the same way, the chunk of a later call lies before those of earlier calls.
        m_v.insert(m_v.begin() + kChunks, pValues, pValues + 4 * vValues.size());
        m_v.insert(m_v.begin() + kChunks, pHead, pHead + 4 * head.size());
        Put(0, uint32_t(m_v.size()));
    }
    // Drops all that follows the first lCount values and corrects size and count: 470 values leave
    // 24 + 1880 = 1904 bytes.
    void KeepValues(long lCount) // without any chunk
    {
        m_v.resize(size_t(24 + 4 * lCount));
        Put(0, uint32_t(m_v.size()));
        Put(8, uint32_t(lCount));
    }

    // Where chunks begin in a setting with the present number of values. It no longer fits once
    // KeepValues has changed that number.
    static constexpr size_t kChunks = 24 + 4 * (kLegacySurround + 1);
    static constexpr int32_t kRecording = 0x46454E56, kPoint = 0x4D525048;
    std::vector<unsigned char> m_v;
};

static const std::vector<float> kRise = { 0.0f, 0.1f, 0.2f, 0.3f, 0.4f, 0.5f, 0.6f, 0.7f, 0.8f };

TEST_CASE("Monolith's parameters have the names and groups by which hosts show them")
{
    TMonolith m;
    long lCount = 0;
    // An index without a parameter gives null, so this counts those that exist in the stereo
    // layout.
    for (int i = 0; i < kNumParams; ++i)
        lCount += m->GetController(i) != nullptr;
    CHECK(lCount == 506);
    // A default value has to map to a position of its fader, and the fader of a new instance has
    // to stand there.
    for (int i = 1; i < 580; ++i)
        if (CCTRLController const* const p = m->GetController(i);
            p && i != kResolutionLow && i != kResolutionHigh) { // more for low keys
            CAPTURE(i);
            long lPreset = -1;
            CHECK((p->MapValueToFaderPos(p->GetPresetValue(), lPreset) && p->GetPosition() == lPreset));
        }
    CHECK(m.Values({ kResolutionLow, kResolutionHigh }) == "180 18 ");
    // Each text is that of the default value. A parameter that this layout lacks answers with four
    // empty strings, which leaves just the bars.
    const std::pair<long, const char*> kTexts[] = {
        { kBendDown, "Global|Bender Range Down|Bend Dn|0" },
        { kMonoBendRange, "Global|Mono Mode Bend Range|Mono Mode Pitch Bend Range|48" },
        { kTensionMod, "String|String TensMod|TensMod|0.00" },
        { kObject2Variation, "Object2|Object2 Variation|Object2 Variation|0.00" },
        { kPickupStereo, "Pickups|Pickup Stereo|PStereo|0.00" },
        { kLfo1RateModSource, "LFO1|LFO1 Rate Mod Src|LFO1 RSrc|Off" },
        { kLfo2Rate, "|LFO2 Rate|LFO2 Rate|10.0" },
        { kEnv2VariModAmount, "Envelope2|Env2 Vari Mod Amount|E2 VMAmt|0.00" },
        { kMorphRecord, "MorphEnv|Morph Record Enable|MrRec|Off" },
        { kMorphEnvTime1, "MorphEnv|MorphEnv Time 1|ME Tme1|500" },
        { kDelayBaseTime, "Delay|Delay Base Time|Dly Time|1/8" },
        { kCtrlATarget2, "CtrlA/CtrlB|CtrlA Target 2|CtrlA Tgt2|Pitch" },
        { MorphParam(4, kMorphTensionMod), "String:TensMod|MorphPnt D  String TensMod|MP D TensMod|0.00" },
        { kSurroundRange, "|||" }, // of surround only
        { kMorphEnvAutoZoom, "|||" },
    };
    for (auto const& [lIndex, pText] : kTexts)
        CHECK(m.Text(lIndex) == pText);
    // At zero these two show a word in place of a number.
    m.Set(kAmpAttackSoft, 0.0f);
    m.Set(kLfo1Delay, 0.0f);
    CHECK(m.Text(kAmpAttackSoft).ends_with("|retrigger"));
    CHECK(m.Text(kLfo1Delay).ends_with("|Off"));
    // The delay's fader also reaches values below zero: position 62 stands for -10000.
    m->CtrlSetFaderPosition(kLfo1Delay, 62, kSourceUser);
    CHECK(m[kLfo1Delay] == doctest::Approx(-10000.0f));

    TMonolith surround(1);
    CHECK(surround.Text(kPickupStereo) == "Pickups|Pickup Spread|PSpread|0.00");
    CHECK(surround.Text(kSurroundRange).starts_with("Global|Surround Range"));
    // This target is offered in surround only, so the stereo instance must not take it.
    surround.Set(kLfo1Target1, 39.0f); // diversity
    m.Set(kLfo1Target1, 39.0f);
    CHECK(surround[kLfo1Target1] == 39.0f);
    CHECK(m[kLfo1Target1] != 39.0f);
}

TEST_CASE("Monolith's parameters that belong together move together")
{
    TMonolith m;
    // Mode 4 has both the pad and the envelope on. Without the pad it becomes 2, the envelope
    // alone, and then 0: the morph may have neither.
    m.Set(kMorphRunMode, 4.0f); // the envelope, and the pad sets its point
    CHECK(m.Values({ kMorphByPad, kMorphByEnv, kMorphPadMode, kMorphShown }) == "1 1 4 0 ");
    m.Set(kPointClicked, 1.0f);
    CHECK(m[kMorphShown] == 1.0f);
    m.Set(kMorphByPad, 0.0f);
    CHECK(m[kMorphRunMode] == 2.0f);
    m.Set(kMorphByEnv, 0.0f);
    CHECK(m[kMorphRunMode] == 0.0f);

    m.Set(kMorphRunMode, 1.0f);
    // The main parameters are a view of the selected point. Selecting one copies its values here,
    // and an edit here is written back to it.
    m.Set(kSelectedPoint, 2.0f); // the panel shows a corner
    CHECK(m[kStiffness] == m[MorphParam(2, kMorphStiffness)]);
    m.Set(kStiffness, 0.25f);
    CHECK(m.Values({ kStiffness, MorphParam(2, kMorphStiffness) }) == "0.25 0.25 ");
    m.Set(kSelectedPoint, 0.0f);
    CHECK(m[kStiffness] == m[MorphParam(0, kMorphStiffness)]);

    const auto hidden = [&](long i) { return m->ControllerHidden(i); };
    // kScaling reveals the values for low and high keys, but the one for the release stays hidden
    // either way.
    CHECK((hidden(kResolutionLow) && hidden(kMediaLossHigh) && hidden(kInnerLossRelease)));
    m.Set(kScaling, 1.0f);
    CHECK((!hidden(kResolutionLow) && !hidden(kMediaLossHigh) && hidden(kInnerLossRelease)));

    // The menu of sources names the controller behind Ctrl A, so the text of entry 5 has to follow
    // the assignment.
    m.Set(kCtrlAAssign, 2.0f);
    char acVia[100];
    m->CtrlGetValueString(kMorphEnvDepthModSource, acVia, sizeof acVia, 5);
    CHECK(std::string(acVia) == "Ctrl A (2 Breath)");

    // This brings back the stored assignments, so Ctrl A goes from 2 to 1.
    m.Set(kAssignments, 1.0f); // from the setting, though none was loaded yet
    CHECK(m.Values({ kVibratoAssign, kCtrlAAssign, kCtrlBAssign, kMorphXAssign }) == "130 1 4 16 ");
}

TEST_CASE("Monolith's settings come back with recordings, edits and exact key scaling, whatever was there before")
{
    TMonolith m, other;
    TSetting setting(m);
    CHECK(setting.m_v.size() == 2940);
    // Index 0 is the first envelope, with nine values, the key-off at 7 and one track. Index -1 is
    // the pad, with four values on each of two tracks and no key-off, hence eight floats or 32
    // bytes.
    setting.Insert({ TSetting::kRecording, 24 + 36, 0, 9, 7, 1 }, kRise);
    setting.Insert({ TSetting::kRecording, 24 + 32, -1, 4, -1, 2 }, { 0.0f, 0.5f, 1.0f, 0.5f, 1.0f, 0.5f, 0.0f, 0.5f });
    REQUIRE(setting.Load(m) == 0);
    CHECK(m.Values({ kEnv1DataMode, kEnv2DataMode, kCompare1 }) == "1 0 0 ");
    // kCompare1 switches between the recording and its edits. Without an edit there is nothing to
    // switch to, and it falls back to 0.
    m.Set(kCompare1, 1.0f); // nothing was edited
    CHECK(m[kCompare1] == 0.0f);

    m.Set(kEnv1Level2, -0.5f);
    CHECK(m.Values({ kEnv1DataMode, kCompare1 }) == "2 1 ");
    m.Set(kEnv1Point2, 3.0f);
    m.Set(kEnv1Point1, 6.0f); // it stops there
    m->Idle();
    CHECK(m.Values({ kEnv1Point1, kEnv1Point2 }) == "3 3 ");
    m.Set(kInnerLoss, 0.33f);
    m.Set(kInnerLossLow, 0.5f);
    m.Set(kEnv1RunMode, 2.0f);
    m.Set(kEnv1Record, 1.0f); // silences the envelope meanwhile
    // These leave traces in the other instance that loading has to wipe out.
    other.Set(kInnerLoss, 0.9f);
    other.Set(kEnv2ByEnv, 1.0f);
    TSetting edited(m);
    CHECK(edited.m_v.size() == setting.m_v.size());
    REQUIRE(edited.Load(other) == 0);
    // The values must be equal to the last bit, without a tolerance. Only the record switch
    // differs: it was on when the setting was saved, but loading must not start a recording.
    for (long i : { kInnerLoss, kInnerLossLow, kEnv1Record, kEnv1DataMode, kEnv1Level2, kCompare1 })
        CHECK(other[i] == (i == kEnv1Record ? 0.0f : m[i]));
    // Saving again what was just loaded gives the same bytes, so nothing drifts from one round to
    // the next.
    CHECK(TSetting(other).m_v == edited.m_v);
    // This is the mode chosen before the recording began, not the one that it forced meanwhile.
    CHECK(other[kEnv1RunMode] == 2.0f);

    TMonolith third;
    third.Set(kCtrlAAssign, 2.0f);
    TSetting song(third);
    third.Set(kCtrlAAssign, 3.0f);
    CHECK(song.Load(third, CPlugInShell::kLoadAsDefault) == 0);
    CHECK(third[kCtrlAAssign] == 2.0f);
    // The player's part brings the assignment along but leaves the sound alone: the envelope still
    // has its edited recording, mode 2.
    CHECK(song.Load(other, CPlugInShell::kLoadPlayersPart) == 0);
    CHECK(other.Values({ kCtrlAAssign, kEnv1DataMode }) == "2 2 ");

    other.Set(kCompare1, 0.0f); // as it was recorded
    CHECK(other[kEnv1DataMode] == 3.0f);
    CHECK(other.m_PlugIn->GetController(kCompare1)->CheckFlag(CCTRLController::kFlagDisabled) == false);

    // A recording has the times that it was stored with at every rate, and no edits but its own
    TMonolith slower(0, 44100.0f);
    // Read while kCompare1 is off, so this is the time of the recording itself.
    const float fTime = other[kEnv1Time1];
    TSetting original(other);
    REQUIRE(original.Load(slower) == 0);
    CHECK(slower[kEnv1Time1] == fTime);
    // The 900 is an edit of the loaded recording. Loading the same setting again has to drop it,
    // although the recording hasn't changed.
    slower.Set(kCompare1, 1.0f);
    slower.Set(kEnv1Time1, 900.0f);
    slower.Set(kCompare1, 0.0f);
    REQUIRE(original.Load(slower) == 0);
    slower.Set(kCompare1, 1.0f);
    CHECK(slower[kEnv1Time1] == fTime);
}

TEST_CASE("Monolith's older settings, and what is broken in one")
{
    TMonolith m, surround(1);
    // The old setting made below ends before the bend range and the diversity, so loading it must
    // give these their defaults, 48 and 0.3, and not leave what is set here. The resolution is
    // among the values that it keeps.
    m.Set(kSurroundDiversity, 0.9f);
    m.Set(kMonoBendRange, 24.0f);
    m.Set(kResolution, 90.0f);
    m.Set(kFirstMorphValue + 26, 1.0f);
    TSetting old(m);
    old.KeepValues(470);
    // As a float, 0x3F000000 is 0.5; 0x3F400000 in the chunk below is 0.75.
    old.Put(24 + 4 * 444, 0x3F000000); // the centre has a stiffness of a half
    const size_t uSize = old.m_v.size();
    // Five words of four bytes make the chunk of 20 that is added at the end. It is written by
    // hand because Insert only knows the place for the present number of values.
    old.m_v.resize(uSize + 20);
    for (size_t i = 0;
         uint32_t u : { uint32_t(TSetting::kPoint), 20u, 2u, 1u, 0x3F400000u }) // corner B: three quarters
        old.Put(uSize + 4 * i++, u);
    old.Put(0, uint32_t(old.m_v.size()));
    for (TMonolith* p : { &m, &surround }) {
        REQUIRE(old.Load(*p) == 0);
        CHECK(p->Values({ kResolution, kMonoBendRange, kSurroundDiversity, MorphParam(0, kMorphStiffness),
                          MorphParam(2, kMorphStiffness), MorphParam(2, kMorphInnerLoss) }) ==
              "90 48 0.3 0.5 0.75 0.35 ");
        CHECK((*p)[kLegacySurround] == (p == &surround));
    }

    TSetting broken(m);
    // The head claims 0x40000000 values, but its chunk has room for two. The length is cut to
    // these, so the recording is saved again with 24 + 8 bytes.
    broken.Insert({ TSetting::kRecording, 24 + 8, 0, 0x40000000, -5, 1 }, { 0.5f, NAN }); // more than there is
    broken.Insert({ TSetting::kRecording, 24 + 8, 1, 1, 0, 2 }, { 0.5f, 0.5f });          // two tracks are too many
    // A chunk of unknown type is stepped over by its size, 12 bytes for three numbers, and those
    // behind it are still read.
    broken.Insert({ 1, 12, 0 });
    REQUIRE(broken.Load(m) == 0);
    CHECK(m.Values({ kEnv1DataMode, kEnv2DataMode }) == "1 0 ");
    CHECK(TSetting(m).m_v.size() == 2940 + 24 + 8);
    // This chunk comes first and its size reaches far beyond the end, so the reading stops there
    // and the chunks behind it are lost. The recording from the load before must be gone as well,
    // which leaves the bare 2940 bytes.
    broken.Insert({ TSetting::kRecording, 0x7FFFFFFF, 0, 9, 0, 1 });
    REQUIRE(broken.Load(m) == 0);
    CHECK(TSetting(m).m_v.size() == 2940);
    broken.Put(4, 5); // another version
    CHECK(broken.Load(m) != 0);
}

TEST_CASE("Monolith copies points, envelopes with their recordings, and the delay")
{
    TMonolith m, other;
    // Offers counts by the position in the menu, Set by the value. This entry opens only after a
    // point has been copied; the action's parameter falls back to 0 once it is done.
    CHECK(!m.Offers(kPointAction, 2));
    m.Set(kPointAction, 1.0f);
    CHECK((m.Offers(kPointAction, 2) && m[kPointAction] == 0.0f));
    m.Set(MorphParam(2, kMorphStiffness), 0.6f);
    const float fCentre = m[MorphParam(0, kMorphStiffness)], fCorner = m[MorphParam(2, kMorphStiffness)];
    m.Set(kSelectedPoint, 2.0f);
    // Action 4 swaps the selected corner with the centre, so doing it twice brings both back.
    // Action 5 gives the centre's values to all corners.
    m.Set(kPointAction, 4.0f);
    CHECK(m[MorphParam(2, kMorphStiffness)] == fCentre);
    m.Set(kPointAction, 4.0f);
    CHECK(m[MorphParam(2, kMorphStiffness)] == fCorner);
    m.Set(kPointAction, 5.0f);
    for (long i : { MorphParam(0, kMorphStiffness), MorphParam(1, kMorphStiffness), MorphParam(2, kMorphStiffness),
                    MorphParam(3, kMorphStiffness), MorphParam(4, kMorphStiffness) })
        CHECK(m[i] == fCentre);

    TSetting setting(m);
    setting.Insert({ TSetting::kRecording, 24 + 36, 0, 9, 7, 1 }, kRise);
    setting.Load(m);
    m.Set(kEnv1TimeScale, 200.0f);
    m.Set(kEnv1Level2, -0.5f);
    m.Set(kDelayFeedback, 30.0f);
    // What one instance copies, another can paste. The other learns of it in Idle, so its entry is
    // still closed here.
    CHECK(!other.Offers(kEnv2Action, 1));
    m.Set(kEnv1Action, 2.0f);
    m.Set(kDelayAction, 2.0f);
    CHECK(m[kEnv1Action] == 0.0f);
    other->Idle();
    CHECK(other.Offers(kEnv2Action, 1));
    // Pastes the first envelope of one instance into the second of the other. The target then also
    // runs by its envelope, as mode 3 shows.
    other.Set(kEnv2Action, 3.0f);
    other.Set(kDelayAction, 3.0f);
    CHECK(other.Values({ kEnv2TimeScale, kEnv2Level2, kEnv2DataMode, kEnv2RunMode, kEnv2ByEnv, kDelayFeedback }) ==
          "200 -0.5 2 3 1 30 ");
    other.Set(kCompare2, 0.0f); // the recording came along
    CHECK(other[kEnv2Level2] > 0.0f);
    // Action 1 puts back the start values: a time scale of 100, no level, no recording and no
    // feedback.
    other.Set(kEnv2Action, 1.0f);
    other.Set(kDelayAction, 1.0f);
    CHECK(other.Values({ kEnv2TimeScale, kEnv2Level2, kEnv2DataMode, kDelayFeedback }) == "100 0 0 0 ");
}

TEST_CASE("Monolith follows the bend range that a keyboard sends, at once and in its parameters")
{
    TMonolith m;
    const auto send = [&](int iChannel) {
        // Controllers 101 and 100 at 0 select the bend range among MIDI's registered parameters,
        // and controller 6 sets it to 7 semitones. The order matters, since data goes to the
        // parameter that was selected last.
        for (auto [iControl, iValue] : { std::pair(101, 0), { 100, 0 }, { 6, 7 } }) {
            CMidiEvent<ZeroExtension> event(0, uint8_t(0xB0 | iChannel), iControl, iValue);
            m->MidiEvent(&event);
        }
    };
    send(0);
    CHECK(m.Values({ kBendUp, kBendDown }) == "2 0 "); // the audio thread leaves them alone
    m->Idle();
    CHECK(m.Values({ kBendUp, kBendDown }) == "7 -1 ");

    TMonolith other;
    TSetting setting(other); // loaded after it, but before the parameters have followed
    send(0);
    // The range that was sent still waits for Idle here. The setting is newer, so the waiting
    // value has to be dropped and not written over it.
    REQUIRE(setting.Load(m) == 0);
    m->Idle();
    CHECK(m.Values({ kBendUp, kBendDown }) == "2 0 ");
}

TEST_CASE("Monolith sounds as in a new instance, whatever was played before")
{
    using TValues = std::vector<std::pair<long, float>>;
    // In each case a used instance plays with m_vSound, changed by m_vBefore, and gets a
    // controller's movement during the note. Then a fresh one and the used one are both set to
    // m_vSound, and the same note must sound alike in them. m_vBefore holds what was different
    // earlier, such as wave shape 1 before 2.
    const struct
    {
        char m_aWhat[40];
        int m_iStatus, m_iData; // what is pressed while the note before sounds
        TValues m_vSound, m_vBefore = {};
    } aCases[] = {
        { "wheel on the strength",
          0xB0,
          1,
          { { kMonoMode, 0 }, { kCtrlAOn1, 1 }, { kCtrlATarget1, 6 }, { kCtrlAAmount1, 0.5f } } },
        { "key's pressure on the filter",
          0xA2,
          48,
          { { kAssignments, 1 },
            { kCtrlAAssign, 130 },
            { kFilterOn, 1 },
            { kCtrlAOn1, 1 },
            { kCtrlATarget1, 35 },
            { kCtrlAAmount1, 1 } } },
        { "wheel sampled for the pitch",
          0xB0,
          1,
          { { kLfo1Waveform, 10 },
            { kLfo1Rate, 1 },
            { kLfo1PhaseVari, 1 },
            { kLfo1On1, 1 },
            { kLfo1Target1, 1 },
            { kLfo1Amount1, 0.4f } } },
        { "another wave shape",
          0xB0,
          1,
          { { kWaveShapeOn, 1 }, { kWaveShapeInScale, 1 }, { kWaveShapeType, 2 } },
          { { kWaveShapeType, 1 } } },
        { "no body", 0xB0, 1, { { kEQOn, 1 }, { kEQLow, 0.5f } }, { { kEQOn, 0 } } },
        { "a recorded movement",
          0xB0,
          1,
          { { kEnv1Action, 1 }, { kEnv1RunMode, 2 }, { kEnv1On1, 1 }, { kEnv1Target1, 1 }, { kEnv1Amount1, 1 } } },
    };
    const auto set = [](TMonolith& m, TValues const& vValues) {
        for (auto [lIndex, fValue] : vValues)
            m.Set(lIndex, fValue);
    };
    const auto play = [](TMonolith& m, int iStatus, int iData1, int iData2) {
        CMidiEvent<ZeroExtension> event(m.m_PlugIn.m_lPosition, uint8_t(iStatus), iData1, iData2);
        m->MidiEvent(&event);
        return m.m_PlugIn.Play(std::vector<float>(19200));
    };
    for (auto const& c : aCases) {
        CAPTURE(c.m_aWhat);
        TMonolith used, fresh;
        TSetting recorded(used);
        // Thirteen values take 52 bytes. The envelope's points are then set from the last to the
        // first, because a point can't pass its neighbour: 12 makes room for 9, and 9 for 6.
        recorded.Insert({ TSetting::kRecording, 24 + 52, 0, 13, 7, 1 }, { 0, 1, 1, 0, 1, 1, 0, 1, 1, 0, 1, 1, 0 });
        REQUIRE(recorded.Load(used) == 0);
        set(used, { { kEnv1Point4, 12 }, { kEnv1Point3, 9 }, { kEnv1Point2, 6 }, { kEnv1Point1, 3 } });
        used->Idle();
        set(used, c.m_vSound);
        set(used, c.m_vBefore);
        // With this short release the note dies away during the five stretches below, which last 5
        // * 19200 frames or two seconds.
        used.Set(kAmpRelease, 50.0f);
        play(used, 0x92, 48, 100);
        play(used, c.m_iStatus, c.m_iData, 127);
        for (int i = 0; i < 5; ++i) // until it is silent
            play(used, 0x82, 48, 0);
        // The wheel has to go back to 0, where it stands in the fresh instance, or the two would
        // rightly differ.
        play(used, 0xB0, 1, 0);
        for (TMonolith* p : { &used, &fresh }) {
            set(*p, c.m_vSound);
            p->Set(kAmpRelease, 2500.0f);
            p->m_PlugIn.Play(std::vector<float>(9600));
        }
        CHECK(Difference(play(used, 0x92, 48, 100), play(fresh, 0x92, 48, 100)) < 1e-4f);
    }
}

TEST_CASE("Monolith's echoes keep the tempo of a song that was there before it")
{
    // The tempo counts in thousandths: at 60 beats a minute an eighth lasts half a second, or
    // 24000 frames. At 120 the echo would come after 12000 frames, inside the stretch that is
    // checked for quiet. The state is set before the instance is made, so no change of tempo
    // reaches it later.
    TransportState slow;
    slow.lTempo = 60000;
    SetTransportState(slow);
    TMonolith m;
    m.Set(kDelayOn, 1.0f); // after an eighth
    m.Set(kAmpRelease, 10.0f);
    m.m_PlugIn.Note(0, 60, 100);
    m.m_PlugIn.Note(2400, 60, 0);
    const std::vector<float> v = m.m_PlugIn.Play(std::vector<float>(48000));
    // The transport state outlives the instance, so it is put back for the cases that follow.
    ResetTransportState();
    CHECK(Peak(v, 9600, 23900) < 0.01f * Peak(v));
    CHECK(Peak(v, 23900) > 0.1f * Peak(v));
}

// Collects the IDs of the properties that are reported as changed. Hears first forgets the earlier
// ones and then lets IdleTick deliver what is due, so it answers for this one tick only.
struct TEditor : VXPlugInUser
{
    void PropertyChanged(void const* pID, void const*) override { m_Told.insert(VXPropertyIDCpp(pID).GetMainID()); }
    bool Hears(TMonolith& m, long lID)
    {
        m_Told.clear();
        m->IdleTick();
        return m_Told.contains(lID);
    }
    std::set<long> m_Told;
};

TEST_CASE("Monolith's editors get its graphs, and hear when these change")
{
    TMonolith m;
    TEditor editor;
    const long long llUser = m->ConnectUser(&editor, true);
    const auto get = [&](long lID) { return m->GetProperty(MakePropertyID(lID)); };
    struct TGraph
    {
        long m_lID, m_lChange; // a parameter that changes it
        float m_fValue;
        unsigned m_uPoints;
        bool m_bPair = false;
    };
    // Each graph is read once, must then be quiet, and has to be reported after its parameter
    // changes. The lengths are in bytes, four for each point: 30 points are 120. The first graph
    // comes as a dictionary, and its part under 1 is measured.
    for (TGraph const& graph : { TGraph{ 1005, kMorphEnvShape, -0.5f, 30, true },
                                 { 1013, kEnv1Curve1, 0.5f, 50 },
                                 { 1021, kEnv2Curve4, 0.5f, 50 },
                                 { 1024, kLfo1Curve, 0.5f, 100 },
                                 { 1025, kLfo2Curve, 0.5f, 100 },
                                 { 1026, kVibratoCurve, 0.5f, 100 },
                                 { 1027, kEQMid, 0.5f, 100 } }) {
        CAPTURE(graph.m_lID);
        const KolxReleaseScope scope;
        get(graph.m_lID);
        CHECK(!editor.Hears(m, graph.m_lID));
        m.Set(graph.m_lChange, graph.m_fValue);
        m.m_PlugIn.Run(64);
        CHECK(editor.Hears(m, graph.m_lID));
        void const* p = get(graph.m_lID);
        if (graph.m_bPair)
            p = VXPlugInUserDataCpp_Dictionary(p).GetObject(1L);
        CHECK(VXPlugInUserDataCpp_Data(p).GetLength() == 4 * graph.m_uPoints);
    }
    const KolxReleaseScope scope;
    CHECK(LongFromKolxNumber(get(1001)) == 8);
    // The record switch of the second envelope is reported under 1022, while 1017 must stay quiet.
    m.Set(kEnv2Record, 1.0f);
    CHECK(editor.Hears(m, 1022));
    CHECK(!editor.Hears(m, 1017));

    // The string is shown while it swings, and once more
    CHECK(!editor.Hears(m, 1004));
    // A changed stiffness alone is reported too, before any note has been played.
    m.Set(kStiffness, 0.3f);
    CHECK(editor.Hears(m, 1004));
    m.m_PlugIn.Note(m.m_PlugIn.m_lPosition, 60, 100);
    for (int i = 0; i < kLimiterMode; ++i)
        m.m_PlugIn.Run(512);
    CHECK(editor.Hears(m, 1004));
    const VXPlugInUserDataCpp_Data high(VXPlugInUserDataCpp_Dictionary(get(1004)).GetObject(1L));
    REQUIRE(high.GetLength() == 4 * 1004);
    auto const* const pHigh = static_cast<float const*>(high.GetBytes());
    CHECK(Peak(std::vector<float>(pHigh, pHigh + 1004)) > 0.0f);
    // Reset silences the string. One more report lets the editors show it at rest, and the next
    // tick brings none.
    m->Reset();
    m.m_PlugIn.Run(512);
    CHECK(editor.Hears(m, 1004));
    CHECK(!editor.Hears(m, 1004));
    // The editor was declared after the instance and so is destroyed before it; it has to be
    // disconnected while both still exist.
    m->DisconnectUser(llUser);
}
