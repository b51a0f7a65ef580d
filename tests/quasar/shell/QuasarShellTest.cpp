/*
 * Runs the whole synthesizer as a host would and checks parameters, automation, MIDI, saved
 * settings, old projects, modulation and files. CQuasar wraps an instance with its shell and
 * preset: tests make changes through the shell or straight in the preset, call Run to render, and
 * read the output, the preset or the reports that the test host has gathered. What the audio side
 * has to tell others arrives with Idle, so Run comes before it. Played and Difference compare the
 * sound of instances. SetBeingTested and the transport state are shared by the whole process, so
 * tests that set them put them back.
 */
#include "TestHome.h"
#include "framework/TestHost.h"
#include "platform/AudioContainer.h"
#include "platform/FileTools.h"
#include "platform/MainLoop.h"
#include "platform/SystemServices.h"
#include "quasar/FilterInfo.h"
#include "quasar/ParamIDs.h"
#include "quasar/preset/QuasarPreset.h"
#include "quasar/preset/assets/AudioAssetManager.h"
#include "quasar/preset/legacy/OldPresets.h"
#include "quasar/preset/text/QuasarLoadManager.h"
#include "quasar/preset/zones/QuasarZone.h"
#include "quasar/shell/EntryPoints.h"
#include "quasar/shell/Quasar2Shell.h"
#include <doctest/doctest.h>
#include <chrono>
#include <limits>
#include <set>
#include <thread>

using namespace QuasarParams;

class CQuasar : public CTestPlugIn
{
public:
    // The comma operator has ConfigureForTryout done before CreateQ2Instance makes the instance.
    // The base class is built first, so m_pPlugIn is there when the two references are bound.
    explicit CQuasar(float fFs = 48000.0f)
        : CTestPlugIn((CRuntimeFeatures::ConfigureForTryout(), CreateQ2Instance()), 0, fFs),
          m_Shell(static_cast<Quasar2Shell&>(*m_pPlugIn)),
          m_Preset(*static_cast<QuasarSharedLib2::QuasarPreset*>(m_Shell.getPreset()))
    {}
    void Controller(int iNumber, int iValue, int iChannel = 0)
    {
        // The channel, 0 to 15, goes into the low four bits of the status byte: channel 3 gives
        // 0xB3. Stamped with the current position, the event belongs to what the next Run renders.
        CMidiEvent<ZeroExtension> event(m_lPosition, uint8_t(0xB0 | iChannel), iNumber, iValue);
        m_Shell.MidiEvent(&event);
    }
    std::string Text(long id, long lPosition)
    {
        char aText[256];
        m_Shell.CtrlGetValueString(id, aText, sizeof aText, lPosition);
        return aText;
    }
    // m_Preset is fetched through m_Shell, and members are initialized in the order of their
    // declaration, so m_Shell has to stay first.
    Quasar2Shell& m_Shell;
    QuasarSharedLib2::QuasarPreset& m_Preset;
};

TEST_CASE("Quasar: the host's positions and what the preset stores")
{
    // Declared before the instance and therefore destroyed after it, so the folder is there for
    // the instance's whole life. The other tests keep this order, too.
    const CTestHome home("x");
    CQuasar quasar;
    REQUIRE(quasar.m_lStatus == 0);
    // Hosts see positions from 0 to m_lRange, while the preset may store something else: position
    // 12 of kPbDown is stored as -12, position 2 of kMidiMonoMode as 16. Setting must convert one
    // way and reading back the other.
    const struct
    {
        long m_id, m_lRange, m_lPosition;
        int m_iStored;
    } aCases[] = {
        { kMidiMonoMode, 2, 2, 16 }, { kMIDICtrlA, 122, 11, 7 }, { kPbDown, 36, 12, -12 }, { kPbUp, 36, 12, 12 },
        { kRmOctKey, 11, 3, 2 },     { kAVAOn, 1, 0, 0 },        { kArpCur, 15, 3, 3 },    { kCSCur, 3524, 3524, 3524 },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_id);
        CHECK(quasar.m_Shell.CtrlGetRange(c.m_id) == c.m_lRange);
        quasar.m_Shell.CtrlSetFaderPosition(c.m_id, c.m_lPosition, kSourceUser);
        CHECK(quasar.m_Preset.getParamInt(int(c.m_id), true) == c.m_iStored);
        CHECK(quasar.m_Shell.CtrlGetFaderPosition(c.m_id) == c.m_lPosition);
    }
    CHECK(quasar.Text(kMidiMonoMode, 2) == "On (Base Channel 16)");
    // Continuous parameters have 10000 steps: 2500 is stored as 0.25, and 0.5 set as a value reads
    // back as 5000.
    quasar.m_Shell.CtrlSetFaderPosition(kF1Cut, 2500, kSourceUser);
    CHECK(quasar.m_Preset.getParamFloat(kF1Cut, true) == 0.25f);
    CHECK(quasar.m_Shell.CtrlGetFaderPosition(kF1Cut) == 2500);
    CHECK(quasar->CtrlSetValue(kF1Cut, 0.5f)); // as a host calls it
    CHECK(quasar.m_Shell.CtrlGetFaderPosition(kF1Cut) == 5000);
    // Nothing is checked afterwards: it is enough that numbers between, above and below the
    // parameters do no harm.
    for (const long id : { 0L, 4000L, 100000L, -5L }) // no parameters
        quasar.m_Shell.CtrlSetFaderPosition(id, 1, kSourceUser);
}

TEST_CASE("Quasar: changes reach the host, those from the audio thread with the next idle work")
{
    const CTestHome home("x");
    CQuasar quasar;
    // Empties the list, so that reports from the set-up don't get into the comparison below.
    quasar.m_Host.TakeReports();
    quasar.m_Shell.notifyControlChanged(kF1Cut, kSourceUser, -1);
    quasar.m_Shell.notifyControlChanged(kF1Cut, kSourceUser, -1);
    // Reports read as number:hint. The first change also brings -1:8, which says that the song has
    // changed; the second one brings just its own.
    CHECK(quasar.m_Host.TakeReports() == "-1:8 263:2 263:2 ");
    quasar.Controller(1, 127);
    quasar.Run(512);
    CHECK(quasar.m_Preset.ModWheel == 1.0f);
    // Run stands for the audio thread here: the wheel has already moved in the preset, but the
    // host may not hear of it before Idle.
    CHECK(quasar.m_Host.TakeReports().find(std::to_string(kModWheel) + ":3") == std::string::npos);
    quasar.m_Shell.Idle();
    CHECK(quasar.m_Host.TakeReports().find(std::to_string(kModWheel) + ":3") != std::string::npos);
}

TEST_CASE("Quasar: editors hear of everything that a snapshot moves")
{
    // Notes which parameters it was told of; a set, since being told twice does no harm.
    struct TEditor : VXPlugInUser
    {
        void ParameterValueChanged(long lID, void const*) override { m_Told.insert(lID); }
        std::set<long> m_Told;
    };
    const CTestHome home("x");
    enum EWay { kByHand, kBySong, kByKey };
    for (const EWay eWay : { kByHand, kBySong, kByKey }) {
        CAPTURE(int(eWay));
        CQuasar quasar;
        TEditor editor;
        // Gives snapshot 3 its own values for the 16 controls and the volume, so that choosing it
        // has something to move.
        for (int k = 0; k < 16; ++k)
            quasar.m_Preset.performValues[k].snapshot[3] = 0.3f;
        quasar.m_Preset.performVolume.snapshot[3] = 0.3f;
        const auto values = [&] {
            std::vector<float> v(size_t(quasar.m_Shell.GetNumControllers()));
            // Begins at 1, as 0 is no parameter; v[0] stays 0 in both lists and is never compared.
            for (size_t i = 1; i < v.size(); ++i)
                quasar.m_Shell.CtrlGetValue(long(i), v[i]);
            return v;
        };
        const long long llUser = quasar.m_Shell.ConnectUser(&editor, true);
        quasar.Run(512);
        const std::vector<float> vBefore = values();
        // The lowest key of the octave PerOctav chooses snapshot 0, so 3 is added for the fourth
        // one. With PerOctav at 1 that is key 3.
        if (eWay == kByKey)
            quasar.Note(quasar.m_lPosition, 12 * quasar.m_Preset.PerOctav - 12 + 3, 100);
        else
            quasar.m_Shell.CtrlSetFaderPosition(kPerCur, 3, eWay == kByHand ? kSourceUser : kSourceAutomation);
        // The order matters: the block carries out the key or the automation, then Idle and
        // IdleTick pass on to the editor what has moved.
        quasar.Run(512);
        quasar.m_Shell.Idle();
        quasar.m_Shell.IdleTick();
        const std::vector<float> vAfter = values();
        int iMoved = 0;
        for (size_t i = 1; i < vAfter.size(); ++i)
            if (vAfter[i] != vBefore[i] && !(quasar.m_Shell.CtrlGetFlags(long(i)) & CCTRLController::kFlagHidden)) {
                ++iMoved;
                CHECK_MESSAGE(editor.m_Told.contains(long(i)), quasar.m_Preset.getParamName(int(i), true, false, true));
            }
        // The 16 controls and the volume make 17. Without this the test would also pass if the
        // snapshot had moved nothing.
        CHECK(iMoved > 16);
        // The editor is declared after the instance and is destroyed before it, so it has to be
        // disconnected while it still exists.
        quasar.m_Shell.DisconnectUser(llUser);
    }
}

TEST_CASE("Quasar: each entry of a menu chooses itself")
{
    const CTestHome home("x");
    CQuasar quasar;
    const KolxReleaseScope scope;
    // The setting kFxWSPrRoll in the list below belongs to the waveshaper, so that has to be in
    // the slot before its menu is asked for.
    quasar.m_Preset.setEffectType(0, 0, kEffectWaveshaper, false);
    for (const long id :
         { long(kSAArpMod), long(kSAArpLat), long(QuasarEffectSetting(0, 0, kFxWSPrRoll)), long(kF1Type) }) {
        const VXPlugInUserDataCpp_ParameterMenuItems items(quasar.m_Shell.GetParameterMenuItems(id));
        REQUIRE(items.Count() > 2);
        for (long i = 0; i < items.Count(); ++i) {
            const VXPlugInUserDataCpp_ParameterMenuItem item(items.At(i));
            // These can't be chosen and have no value to compare with.
            if (item.IsEnd() || item.IsSeparator() || !item.IsEnabled())
                continue;
            // The tag, not the row, says which value an entry stands for; separators would put the
            // two out of step.
            quasar.m_Shell.SetParameterPositionValue(id, item.GetTag());
            CHECK(quasar.Text(id, quasar.m_Shell.CtrlGetFaderPosition(id)) == item.GetTitle()->Text());
            // Fetched anew, because the mark has to be where the choice is now; items still holds
            // the list from before.
            const VXPlugInUserDataCpp_ParameterMenuItems now(quasar.m_Shell.GetParameterMenuItems(id));
            CHECK(VXPlugInUserDataCpp_ParameterMenuItem(now.At(i)).IsMarked());
        }
    }
}

TEST_CASE("Quasar: hosts don't record what they have moved themselves, nor what is loaded")
{
    const CTestHome home("x");
    CQuasar quasar;
    // Gathers the numbers of the changes that a host would write into its automation, which leaves
    // out those that came from automation, and empties the list for the next step.
    const auto recorded = [&] {
        std::string s;
        for (const CTestHost::TReport& report : quasar.m_Host.m_vReports)
            if (report.m_eHint == kHintChanged && report.m_eSource != kSourceAutomation)
                s += std::to_string(report.m_lID) + " ";
        quasar.m_Host.TakeReports();
        return s;
    };
    const std::vector<char> vSetting = SettingOf(quasar.m_Shell);
    // The result is dropped; the call just clears away what the set-up and the save have reported.
    recorded();
    quasar.m_Shell.CtrlSetFaderPosition(kF1Cut, 1000, kSourceUser); // the first change after a save
    CHECK(recorded() == std::to_string(kF1Cut) + " ");
    quasar.m_Shell.CtrlSetFaderPosition(kF1Cut, 1000, kSourceUser); // else linked knobs answer each other without end
    CHECK(quasar.m_Host.TakeReports() == "");
    for (const long id : { kF1Cut, kRemixX, kPerCur, kAVAOn }) // the pad moves the controls
        quasar.m_Shell.CtrlSetFaderPosition(id, 1, kSourceAutomation);
    // Without it reports that wait for idle work would be missed, and the empty list would prove
    // nothing.
    quasar.m_Shell.Idle();
    CHECK(recorded() == "");
    quasar.m_Shell.CtrlSetFaderPosition(kF1Cut, 2000, kSourceUser);
    CHECK(recorded() == std::to_string(kF1Cut) + " ");
    // The report -1:8 comes with the first change after a save. Had the song still counted as
    // changed, its absence below would say nothing about loading.
    SettingOf(quasar.m_Shell); // a save
    REQUIRE(quasar.m_Shell.SetSettings(vSetting.data(), long(vSetting.size()), 0, nullptr) == 0);
    CHECK(quasar.m_Host.TakeReports().find("-1:8 ") == std::string::npos); // nor is the song changed
}

TEST_CASE("Quasar: an effect that the song chooses takes the knobs that come with it, in any order")
{
    const CTestHome home("x");
    // Each case is a menu that chooses an effect, the effect, one of its knobs and a position that
    // isn't the knob's own start value.
    const struct
    {
        QuasarParamID m_eMenu;
        int m_iEffect;
        QuasarParamID m_eKnob;
        long m_lPosition;
    } aCases[] = {
        { QuasarSlotType(1, 2), kEffectDistortion, QuasarEffectParam(1, 2, 2), 8000 },
        // Has as few positions as there are filters only once it is chosen
        { QuasarSlotType(0, 0), kEffectFilter, QuasarEffectSetting(0, 0, kFxFilType), 12 },
        { kBAdEfT2, kAdditiveAmpHarmonic, kBAdEP6, 9000 },
        { kASpEfT1, kSpectralFreqShift, kASpEP2, 9000 },
    };
    for (const auto& c : aCases)
        for (const bool bKnobFirst : { true, false }) {
            CAPTURE(c.m_eMenu);
            CAPTURE(bKnobFirst);
            CQuasar quasar;
            const auto send = [&](QuasarParamID id, long l) {
                quasar.m_Shell.CtrlSetFaderPosition(id, l, kSourceAutomation);
            };
            // At this moment the slot doesn't have the effect yet, so the position has to be kept
            // until the menu follows and then be read with the new effect's range.
            if (bKnobFirst)
                send(c.m_eKnob, c.m_lPosition);
            send(c.m_eMenu, c.m_iEffect);
            if (!bKnobFirst)
                send(c.m_eKnob, c.m_lPosition);
            CHECK(quasar.m_Shell.CtrlGetFaderPosition(c.m_eKnob) == c.m_lPosition);
            // Closes the block. What was sent before it belongs together; the knob's position may
            // not be carried over to a choice that comes later.
            quasar.Run(512);
            send(c.m_eMenu, 0);
            send(c.m_eMenu, c.m_iEffect); // alone it begins with its own values
            CHECK(quasar.m_Shell.CtrlGetFaderPosition(c.m_eKnob) != c.m_lPosition);
        }
}

TEST_CASE("Quasar: an untouched resonance rests where a filter that is chosen by hand has its middle")
{
    const CTestHome home("x");
    // A step and the resonance that must be there after it. For kTurn the last field is also the
    // position to set.
    struct TStep
    {
        int m_iType; // below 0: turns the resonance, clears it, or saves and opens the song
        EventSource m_eSource;
        long m_lResonance; // from then on
    };
    // The actions are negative so that they can't be taken for filter types, which start at 0.
    constexpr int kTurn = -1, kClear = -2, kSave = -3, kLowPass = 1, kFormant = kFilterFormant, kComb = kFilterCombPM;
    // A resonance nobody has touched goes to 5000 for the formant and comb filters when they are
    // chosen by hand, and back to 0 with the low-pass; chosen by automation it goes to 0. Once
    // turned it stays, even if it was turned to 5000 itself, as in the third list: 5000, 3000,
    // 5000, and the low-pass keeps 5000. Clearing makes it untouched again. The last two lists
    // check that a saved song remembers which of the two it was, since the value 5000 alone
    // doesn't tell.
    const std::vector<TStep> aCases[] = {
        { { kFormant, kSourceUser, 5000 }, { kComb, kSourceUser, 5000 }, { kLowPass, kSourceUser, 0 } },
        { { kTurn, kSourceUser, 5000 }, { kFormant, kSourceUser, 5000 }, { kLowPass, kSourceUser, 5000 } },
        { { kComb, kSourceUser, 5000 },
          { kTurn, kSourceUser, 3000 },
          { kTurn, kSourceUser, 5000 },
          { kLowPass, kSourceUser, 5000 } },
        { { kFormant, kSourceAutomation, 0 }, { kComb, kSourceUser, 5000 }, { kLowPass, kSourceAutomation, 0 } },
        { { kFormant, kSourceUser, 5000 }, { kComb, kSourceAutomation, 0 } },
        { { kFormant, kSourceUser, 5000 }, { kTurn, kSourceAutomation, 5000 }, { kComb, kSourceAutomation, 5000 } },
        { { kFormant, kSourceUser, 5000 }, { kClear, kSourceUser, 0 }, { kComb, kSourceUser, 5000 } },
        { { kFormant, kSourceUser, 5000 }, { kSave, kSourceUser, 5000 }, { kLowPass, kSourceUser, 0 } },
        { { kTurn, kSourceUser, 5000 },
          { kFormant, kSourceUser, 5000 },
          { kSave, kSourceUser, 5000 },
          { kLowPass, kSourceUser, 5000 } },
    };
    // Two filters with parameters of their own and one inside an effect; for the last the slot has
    // to hold a delay, which is set for each instance below.
    const std::pair<QuasarParamID, QuasarParamID> aFilters[] = {
        { kF2Type, kF2Res },
        { kBF3Type, kBF3Res },
        { QuasarEffectSetting(1, 0, kFxDelF2Typ), QuasarEffectParam(1, 0, kFxDelF2Res) },
    };
    for (const auto& [eType, eResonance] : aFilters)
        for (const auto& vSteps : aCases) {
            CAPTURE(eType);
            CAPTURE(&vSteps - aCases);
            CQuasar quasar;
            quasar.m_Preset.setEffectType(1, 0, kEffectDelay, false);
            for (const TStep& step : vSteps) {
                // Taken before the step, to tell afterwards whether the step has moved the
                // resonance.
                const long lBefore = quasar.m_Shell.CtrlGetFaderPosition(eResonance);
                // Also the song that a kSave step opens, so it has to be taken before anything
                // changes.
                const std::vector<char> vSetting = SettingOf(quasar.m_Shell);
                quasar.m_Host.TakeReports();
                // Sets the value through the host's door, so it counts as touched, whereas kClear
                // goes straight to the preset's default.
                if (step.m_iType == kTurn)
                    quasar.m_Shell.CtrlSetFaderPosition(eResonance, step.m_lResonance, step.m_eSource);
                else if (step.m_iType == kClear)
                    quasar.m_Preset.setParamToDefault(eResonance);
                else if (step.m_iType == kSave)
                    REQUIRE(quasar.m_Shell.SetSettings(vSetting.data(), long(vSetting.size()), 0, nullptr) == 0);
                else
                    quasar.m_Shell.CtrlSetFaderPosition(eType, step.m_iType, step.m_eSource);
                CHECK(quasar.m_Shell.CtrlGetFaderPosition(eResonance) == step.m_lResonance);
                if (step.m_iType >= 0 && step.m_eSource == kSourceUser) { // recordings need it
                    // The spaces keep one number from being found in the end of another: "63:2 "
                    // is in "263:2 ", but " 63:2 " isn't.
                    const std::string sReport = " " + std::to_string(eResonance) + ":2 ";
                    const bool bTold = (" " + quasar.m_Host.TakeReports()).find(sReport) != std::string::npos;
                    // Told exactly if it has moved: a report without a movement would be recorded
                    // as well.
                    CHECK(bTold == (lBefore != step.m_lResonance));
                }
            }
        }
}

TEST_CASE("Quasar: controls that the song sends together with the transform pad or a snapshot stand where it has them")
{
    const CTestHome home("x");
    for (const bool bSnapshot : { false, true })
        for (const bool bControlFirst : { false, true }) {
            CAPTURE(bSnapshot);
            CAPTURE(bControlFirst);
            CQuasar quasar;
            const auto send = [&](QuasarParamID id, long l) {
                quasar.m_Shell.CtrlSetFaderPosition(id, l, kSourceAutomation);
            };
            // Both ways move kContrl6 and kPerVol. For the pad the two ends are opposite corners,
            // (10000, 0) and (0, 10000).
            const auto go = [&](bool bLast) { // to the first snapshot or the last one
                if (bSnapshot)
                    return send(kPerCur, bLast ? 7 : 0);
                send(kRemixX, bLast ? 10000 : 0);
                send(kRemixY, bLast ? 0 : 10000);
            };
            for (const QuasarParamID id : { kContrl6, kPerVol }) {
                CAPTURE(id);
                // The instance starts with what the first snapshot or corner gives, so this is
                // also the value to come back to.
                const long lBefore = quasar.m_Shell.CtrlGetFaderPosition(id);
                if (bControlFirst)
                    send(id, 3000);
                go(true);
                if (!bControlFirst)
                    send(id, 3000);
                // 3000 wins in both orders, because control and pad or snapshot were sent within
                // one block.
                CHECK(quasar.m_Shell.CtrlGetFaderPosition(id) == 3000);
                quasar.Run(512);
                // In a block of its own the pad or snapshot moves the control again; the 3000 sent
                // earlier no longer holds it.
                go(false);
                CHECK(quasar.m_Shell.CtrlGetFaderPosition(id) == lBefore);
                quasar.Run(512);
            }
        }
}

TEST_CASE("Quasar: the transform pad moves, also where the song sends the chosen snapshot before it in each block")
{
    const CTestHome home("x");
    CQuasar quasar;
    for (const long l : { 2000, 3500, 5000 }) {
        // The snapshot is the same in each round. If choosing it again put back the pad it has
        // stored, kRemixX would not follow from 2000 to 3500 and 5000.
        for (const auto& [id, lPosition] : { std::pair(kPerCur, 3L), { kRemixX, l }, { kRemixY, l / 2 } })
            quasar.m_Shell.CtrlSetFaderPosition(id, lPosition, kSourceAutomation);
        quasar.Run(512);
        CHECK(quasar.m_Shell.CtrlGetFaderPosition(kRemixX) == l);
        CHECK(quasar.m_Shell.CtrlGetFaderPosition(kRemixY) == l / 2);
    }
}

TEST_CASE("Quasar: a rack that nothing was sent to for a while begins with what is set now")
{
    const CTestHome home("x");
    CQuasar quasar;
    quasar.m_Preset.setEffectType(1, 0, kEffectWaveshaper, false);
    quasar.m_Shell.CtrlSetFaderPosition(QuasarSlotOn(1, 0), 1, kSourceUser);
    // bThere decides whether the sound goes through the waveshaper's rack. The gain is set in
    // either case, so it can change while the rack gets nothing.
    const auto play = [&](bool bThere, float fGain, int iBlocks) { // the peak
        quasar.m_Shell.CtrlSetFaderPosition(kF1EfxRot, bThere, kSourceUser);
        quasar.m_Preset.setParamFloat(QuasarEffectParam(1, 0, kFxWSPrGain), fGain, true, kSourceUser);
        float fPeak = 0.0f;
        for (; iBlocks > 0; --iBlocks) {
            quasar.Run(512);
            for (float f : quasar.m_vOut[0])
                fPeak = std::max(fPeak, std::abs(f));
        }
        return fPeak;
    };
    quasar.Note(0, 60, 100);
    const float fLoud = play(true, 1.0f, 20);
    // 1220 blocks of 512 frames at 48000 are 624640 frames. The gain stays at 1 all the time, so
    // the rack comes to rest with the loud setting.
    play(false, 1.0f, 1220); // 13 s
    // Lowers the gain while nothing is sent to the rack, and measures the sound without it.
    const float fPlain = play(false, 0.2f, 20);
    // Makes sure that a gain of 1 can be told from none; otherwise the last check would mean
    // little.
    CHECK(fLoud > 2.0f * fPlain);
    // A rack that still began with the old gain of 1, or glided down from it, would show in the
    // peak.
    CHECK(play(true, 0.2f, 20) < 1.2f * fPlain);
}

TEST_CASE("Quasar: controllers are learned once they have moved far enough, and set bend ranges")
{
    const CTestHome home("x");
    CQuasar quasar;
    // The menu position that starts learning; it stays there until a controller is found.
    constexpr long kLearn = 2;
    quasar.m_Shell.CtrlSetFaderPosition(kMIDICtrlB, kLearn, kSourceUser);
    CHECK(quasar.m_Shell.CtrlGetFaderPosition(kMIDICtrlB) == kLearn);
    // From 10 to 25 is a way of 15, which isn't enough. The next round goes from 10 to 60.
    for (const int i : { 10, 20, 25 })
        quasar.Controller(74, i);
    quasar.m_Shell.Idle();
    CHECK(quasar.m_Shell.CtrlGetFaderPosition(kMIDICtrlB) == kLearn);
    for (const int iController : { 74, 75 }) // both hands on an XY pad: the first one counts
        for (const int i : { 10, 60 })
            quasar.Controller(iController, i);
    quasar.m_Shell.Idle();
    // Position 77 stands for controller 74, not for 75, although both had moved as far before Idle
    // looked.
    CHECK(quasar.m_Shell.CtrlGetFaderPosition(kMIDICtrlB) == 77);

    quasar.m_Shell.CtrlSetFaderPosition(kMIDICtrlB, kLearn, kSourceUser);
    // Lets the waiting time run out without waiting for it; the choice from before learning has to
    // come back.
    MainLoop::Advance(21.0);
    quasar.m_Shell.Idle();
    CHECK(quasar.m_Shell.CtrlGetFaderPosition(kMIDICtrlB) == 77); // nobody moved anything

    // Saved and loaded while learning. The loaded song may neither go on learning nor take
    // controller 80, and shows the last choice.
    quasar.m_Shell.CtrlSetFaderPosition(kMIDICtrlB, kLearn, kSourceUser);
    const std::vector<char> vSong = SettingOf(quasar.m_Shell);
    REQUIRE(quasar.m_Shell.SetSettings(vSong.data(), long(vSong.size()), 0, nullptr) == 0);
    for (const int i : { 10, 60 }) // in another song
        quasar.Controller(80, i);
    quasar.m_Shell.Idle();
    CHECK(quasar.m_Shell.CtrlGetFaderPosition(kMIDICtrlB) == 77);

    // Controllers 101 and 100 at 0 select the pitch bend range, as MIDI defines it, and controller
    // 6 then sets it, here to 7 semitones. They work in this order alone: 6 refers to what was
    // selected before.
    const auto setRange = [&] {
        for (const auto& [iNumber, iValue] : { std::pair(101, 0), { 100, 0 }, { 6, 7 } })
            quasar.Controller(iNumber, iValue);
        quasar.Run(64);
        // One entry of each list is looked at, up and down; down is stored as a negative number.
        return quasar.m_Preset.PbUp[3] == 7 && quasar.m_Preset.PbDown[0] == -7;
    };
    // An instance that can't change its MIDI mode must leave the ranges alone, so the result has
    // to be false there.
    CHECK(setRange() == quasar.m_Shell.canChangeMIDIMonoMode());

    quasar.m_Preset.MidiMonoMode = 1;
    // Channel 0 gets 12 + iFirst and channel 1 gets 24 + iFirst. In the second round channel 1
    // comes first with 25, then channel 0 with 13. Each must land in its own parameter, whichever
    // comes first, and different numbers in each round show that the old ones aren't just left
    // over.
    for (const int iFirst : { 0, 1 }) { // controllers with a channel for each note send both at once
        for (const int iChannel : { iFirst, 1 - iFirst })
            for (const auto& [iNumber, iValue] : { std::pair(101, 0), { 100, 0 }, { 6, 12 + 12 * iChannel + iFirst } })
                quasar.Controller(iNumber, iValue, iChannel);
        quasar.Run(64);
        CHECK(quasar.m_Preset.PbUp[0] == 12 + iFirst);
        CHECK(quasar.m_Preset.getParamInt(kMidiMonoPitchbendRange, true) == 24 + iFirst);
    }
}

TEST_CASE("Quasar: plays in the host's tuning, from the start and when it changes")
{
    const CTestHome home("x");
    CQuasar quasar;
    // Key 69 is 440 Hz; 100 cents higher is 440 * 2^(1/12), about 466.16.
    const auto tuned = [&] {
        return quasar.m_Preset.getNoteFrequencyTable()[69] == doctest::Approx(440.0 * 1.0594631);
    };
    quasar.m_Host.m_aNoteTuning[69] = 100.0f;
    // The tuning is already in the host when Reset is called, which must ask for it without a
    // message.
    quasar.m_Shell.Reset();
    CHECK(tuned());
    quasar.m_Host.m_aNoteTuning[69] = std::numeric_limits<float>::quiet_NaN(); // as good as none
    // NaN would spread through each frequency calculated from it. The key has to go back to 440,
    // and not keep the 466 from before.
    quasar.m_Shell.NotifyTuningChanged(0);
    CHECK(quasar.m_Preset.getNoteFrequencyTable()[69] == doctest::Approx(440.0));
}

TEST_CASE("Quasar: notes beyond the keyboard leave its keys in tune")
{
    const CTestHome home("x");
    CQuasar quasar;
    // The same pointer is read again at the end, so the table has to stay where it is for the
    // instance's life.
    float const* const pHz = quasar.m_Preset.getNoteFrequencyTable();
    const std::vector<float> vBefore(pHz, pHz + 128);
    // The table has 128 entries, 0 to 127. These keys lie below and above it, next to its ends and
    // farther away.
    for (const int iKey : { -24, -12, 128, 220 }) {
        quasar.Note(quasar.m_lPosition, iKey, 100);
        quasar.Run(512);
        CHECK(quasar.m_Shell.GetNumUsedVoices() == 0);
    }
    CHECK(std::vector<float>(pHz, pHz + 128) == vBefore);
}

TEST_CASE("Quasar: whoever loads a sound ends all notes, whether something plays or not, and whoever has the preset")
{
    const CTestHome home("x");
    CQuasar quasar;
    quasar.Note(0, 60, 100);
    quasar.Run(512);
    CHECK(quasar.m_Shell.GetNumUsedVoices() == 1);
    // With no block running, clearNotes can't leave the work to the next one: the voice has to be
    // gone when it returns.
    quasar.m_Shell.clearNotes(); // nothing plays meanwhile
    CHECK(quasar.m_Shell.GetNumUsedVoices() == 0);

    // Shared by the two threads and therefore atomic.
    std::atomic<bool> bStop{ false };
    std::atomic<int> iBlocks{ 0 };
    std::thread audio([&] {
        while (!bStop) {
            quasar.Note(quasar.m_lPosition, 60, 100);
            quasar.Run(64);
            ++iBlocks;
            std::this_thread::sleep_for(std::chrono::microseconds(100));
        }
    });
    // Waits until the audio thread is really playing, so that the calls below meet blocks under
    // way.
    while (iBlocks < 3)
        std::this_thread::yield();
    for (int i = 0; i < 20; ++i) {
        // If clearNotes waited for a block that itself waited for this mutex, neither would go on.
        // The audio thread starts a note in each round, and still the count has to be 0 after the
        // call.
        const std::lock_guard<std::recursive_mutex> lock(quasar.m_Preset.m_Mutex); // as loaders may have it
        quasar.m_Shell.clearNotes();
        CHECK(quasar.m_Shell.GetNumUsedVoices() == 0);
    }
    quasar.m_Shell.reset(true);
    // The loop ends with this flag alone, so it has to be set before join. While the thread runs
    // there are just CHECKs: a REQUIRE that failed would throw past a thread not yet joined, and
    // that ends the program.
    bStop = true;
    audio.join();
}

TEST_CASE("Quasar: a sound that is saved while its effects are automated loads again")
{
    const CTestHome home("x");
    CQuasar quasar, later;
    std::atomic<bool> bDone{ false };
    // Goes through the 16 slots of the first rack, emptying all in one round and filling them in
    // the next, without a pause, so saving meets changes in the middle of its work.
    std::thread automation([&] {
        for (int i = 0; !bDone; ++i)
            quasar.m_Preset.SltType[0][i % 16] = i / 16 % 2 ? kEffectWaveshaper : kEffectNone;
    });
    for (int i = 0; i < 20; ++i) {
        const std::vector<char> vSetting = SettingOf(quasar.m_Shell);
        // Loaded into a second instance, since the first one is being changed all the time. What
        // the effects are doesn't matter, just that the setting can be read.
        CHECK(later.m_Shell.SetSettings(vSetting.data(), long(vSetting.size()), 0, nullptr) == 0);
    }
    bDone = true;
    automation.join();
}

TEST_CASE("Quasar: a held note fades out when settings are loaded, and doesn't click")
{
    const CTestHome home("x");
    for (const bool bThread : { false, true }) {
        CAPTURE(bThread);
        CQuasar quasar;
        quasar.m_Preset.setParamFloat(kF1Cut, 0.2f, false, kSourceUser);
        const std::vector<char> vSetting = SettingOf(quasar.m_Shell);
        std::vector<float> v;
        // Adds 100 frames of the left channel for each block to v, so that what comes before and
        // after loading lies in one piece.
        const auto play = [&](int iBlocks) {
            for (int b = 0; b < iBlocks; ++b) {
                quasar.Run(100);
                v.insert(v.end(), quasar.m_vOut[0].begin(), quasar.m_vOut[0].begin() + 100);
            }
        };
        // The second difference: for a smooth wave it is small, for a jump about as large as the
        // jump. From -1 to 1 within one frame gives 2 or more where the wave itself gives much
        // less. It needs a neighbour on either side, hence the limits.
        const auto edge = [&](size_t uFrom, size_t uTo) { // the sharpest bend
            float fEdge = 0.0f;
            for (size_t i = std::max(uFrom, size_t(1)); i + 1 < uTo; ++i)
                fEdge = std::max(fEdge, std::abs(v[i - 1] - 2.0f * v[i] + v[i + 1]));
            return fEdge;
        };
        quasar.Note(0, 40, 100);
        // 250 blocks of 100 are the 25000 frames that the comparison below has as its border.
        play(250);
        long lStatus = -1;
        if (bThread) {
            std::atomic<bool> bDone{ false };
            std::atomic<int> iBlocks{ 0 };
            std::thread player([&] {
                for (; !bDone; ++iBlocks) {
                    play(1);
                    std::this_thread::sleep_for(std::chrono::microseconds(200));
                }
            });
            // The player must be in the middle of its blocks when loading begins; only it touches
            // v until it is joined.
            while (iBlocks < 2)
                std::this_thread::yield();
            lStatus = quasar.m_Shell.SetSettings(vSetting.data(), long(vSetting.size()), 0, nullptr);
            bDone = true;
            player.join();
        } else {
            lStatus = quasar.m_Shell.SetSettings(vSetting.data(), long(vSetting.size()), 0, nullptr);
            quasar.m_Shell.reset(true); // as imports end
        }
        // Checked after join, because a failed REQUIRE throws, and the thread has to be over by
        // then.
        REQUIRE(lStatus == 0);
        play(10);
        // Measures the held note from 10000 on, past its attack, and compares the rest, with the
        // seam itself, to it. The ten blocks since loading are long enough for the fade, so the
        // last frame has to be exactly 0.
        CHECK(edge(25000, v.size()) < 1.2f * edge(10000, 25000));
        CHECK(v.back() == 0.0f);
    }
}

TEST_CASE("Quasar: volume, pedal and bender stay where the player has them when everything begins anew")
{
    const CTestHome home("x");
    for (const bool bLoads : { false, true }) {
        CQuasar quasar;
        // The loudest frame of a note over 20 blocks. Its key is released at the end, but while
        // the pedal is down the note goes on.
        const auto peak = [&] {
            float fPeak = 0.0f;
            quasar.Note(quasar.m_lPosition, 60, 100);
            for (int i = 0; i < 20; ++i) {
                quasar.Run(512);
                for (float f : quasar.m_vOut[0])
                    fPeak = std::max(fPeak, std::abs(f));
            }
            quasar.Note(quasar.m_lPosition, 60, 0);
            quasar.Run(512);
            return fPeak;
        };
        // Number 29 is replaced by the pedal, 64. Volume (7) and expression (11) go to 127, the
        // others to 0, on all 16 channels.
        for (int iChannel = 0; iChannel < 16; ++iChannel) // hosts set all of them when a song opens
            for (int iNumber = 7; iNumber < 30; ++iNumber)
                quasar.Controller(iNumber == 29 ? 64 : iNumber, iNumber == 7 || iNumber == 11 ? 127 : 0, iChannel);
        quasar.Controller(7, 20);
        // 64 is the lowest value that counts as pressed, as 63 below is the highest that counts as
        // released.
        quasar.Controller(64, 64);
        const float fBefore = peak();
        if (bLoads) {
            const std::vector<char> vSetting = SettingOf(quasar.m_Shell);
            REQUIRE(quasar.m_Shell.SetSettings(vSetting.data(), long(vSetting.size()), 0, nullptr) == 0);
        } else
            quasar.m_Shell.reset(true);
        // If the volume had gone back from 20 to full, the peak would be far above this.
        CHECK(peak() < 1.5f * fBefore);
        for (int i = 0; i < 200; ++i)
            quasar.Run(512);
        // Just the second note is left: the one from before has ended with the reset or the
        // loading, while the pedal holds this one after its key was released.
        CHECK(quasar.m_Shell.GetNumUsedVoices() == 1); // the pedal is down
        quasar.Controller(64, 63);                     // it needn't come back to 0
        for (int i = 0; i < 200; ++i)
            quasar.Run(512);
        CHECK(quasar.m_Shell.GetNumUsedVoices() == 0);
    }
}

TEST_CASE("Quasar: samples are where the preset says, or where the host finds them")
{
    // Counts how often it is asked and finds nothing: the comma operator raises the count and
    // returns -43.
    struct : CTestHost
    {
        int FindSampleFile(int, CFilePathStorage&, int, bool*, __KolxDictionary*) override { return ++m_iAsked, -43; }
        int m_iAsked = 0;
    } host;
    const CTestHome home("Music");
    CQuasar quasar;
    quasar.m_Shell.SetHost(&host);
    ReplaceFileContent(home.Path() + "/Music/a.wav", "x");
    std::string s = home.Path() + "/Music/a.wav";
    // Found at its own path. The host isn't asked, or the count below would be 3.
    CHECK(quasar.m_Shell.resolveSamplePath(s, s, false, true, false, nullptr) == 0);
    // Limits how many searches the host is asked for; loading a preset with many missing samples
    // would otherwise ask for each.
    quasar.m_Shell.setSampleSearchBudget(2);
    for (int i = 0; i < 4; ++i) // after two searches in vain nobody is asked again
        CHECK(quasar.m_Shell.resolveSamplePath("/missing.wav", s, false, true, false, nullptr) == 2);
    CHECK(host.m_iAsked == 2);
    // The old path has a folder "Libraries" that today's place hasn't got, so it has to be taken
    // out.
    CHECK(quasar.m_Shell.resolveResourcePath("Quasar/Libraries/WaveOsc/Basic/Saw.raw", s, false, false) == 0);
    CHECK(s.ends_with("/Quasar/WaveOsc/Basic/Saw.raw"));
    // 129 entries for 128 places: the first one, "/0", has to go.
    for (int i = 0; i < 129; ++i)
        quasar.m_Shell.addToImportHistory(CFileRef(("/" + std::to_string(i)).c_str()));
    CHECK(quasar.m_Shell.isInImportHistory(CFileRef("/0")) == -1);
    // Adding "/128" again makes no second entry but returns its place, 127, the last one.
    CHECK(quasar.m_Shell.addToImportHistory(CFileRef("/128")) == 127);
    quasar.m_Shell.SetHost(&quasar.m_Host);
}

TEST_CASE("Quasar: clipboards stay until the last instrument has gone")
{
    const CTestHome home("x");
    CPlugInShell *const pFirst = CreateQ2Instance(), *const pSecond = CreateQ2Instance();
    // Copied, because the instance it comes from is gone when the folder is looked for.
    const std::string sFolder = static_cast<Quasar2Shell*>(pFirst)->getSystemFeatures()->m_userTempFolder;
    std::filesystem::create_directories(sFolder);
    // A second owner, so the first release only lowers the count and the second one ends the
    // instance.
    static_cast<Quasar2Shell*>(pFirst)->Retain();
    ReleaseQuasarInstance(pFirst);
    ReleaseQuasarInstance(pFirst);
    CHECK(std::filesystem::exists(sFolder));
    ReleaseQuasarInstance(pSecond);
    CHECK_FALSE(std::filesystem::exists(sFolder));
}

static std::vector<float> Played(CQuasar& quasar)
{
    // Starts each run from the same state, whatever the instance has played before; the comparison
    // needs that.
    quasar.m_Shell.reset(false);
    quasar.Note(quasar.m_lPosition, 48, 100);
    std::vector<float> v;
    for (int i = 0; i < 40; ++i) {
        quasar.Run(512);
        v.insert(v.end(), quasar.m_vOut[0].begin(), quasar.m_vOut[0].end());
    }
    quasar.Note(quasar.m_lPosition, 48, 0);
    return v;
}

// In shares of the first one's peak
static float Difference(std::vector<float> const& vFirst, std::vector<float> const& vSecond)
{
    // vSecond has to be at least as long as vFirst, whose length sets the loop. Runs of Played
    // fit, as they have the same number of blocks.
    float fPeak = 0.0f, fDifference = 0.0f;
    for (size_t i = 0; i < vFirst.size(); ++i) {
        fPeak = std::max(fPeak, std::abs(vFirst[i]));
        fDifference = std::max(fDifference, std::abs(vFirst[i] - vSecond[i]));
    }
    // Two silent runs would agree perfectly, and the quotient below would be 0 / 0.
    CHECK(fPeak > 0.01f);
    return fDifference / fPeak;
}

TEST_CASE("Quasar: a project sounds as it was saved")
{
    const CTestHome home("x");
    // Set before the instances are made, and set back at the end, as it holds for the whole
    // process.
    SetBeingTested(true); // the same chance for all
    CQuasar first, second;
    first.m_Preset.setParamFloat(kAF1Cut, 0.4f, false, kSourceUser);
    first.m_Preset.setParamInt(kBOn, 1, false, kSourceUser);
    first.m_Preset.setParamFloat(kATunCrs, 0.6f, false, kSourceUser);
    first.m_Preset.setParamFloat(kAVASym, 0.2f, false, kSourceUser);
    // The middle, 48 / 96, is no transposition, and a step of 1 / 96 is a semitone. Times 9600
    // this gives cents: 49 / 96 is 4900, which the last check allows to be off by 0.1.
    first.m_Preset.sourceZones[0][0]->coarseTune = 49.0f / 96; // up a semitone
    const auto setting = SettingOf(*first);
    REQUIRE(second->SetSettings(setting.data(), long(setting.size()), 0, nullptr) == 0);
    CHECK(Difference(Played(first), Played(second)) < 0.01f);                            // texts have four digits
    CHECK(std::abs(9600 * second.m_Preset.sourceZones[0][0]->coarseTune - 4900) < 0.1f); // cents
    SetBeingTested(false);
}

TEST_CASE("Quasar: copied effects and saved modulators sound the same in another instance")
{
    const CTestHome home("x");
    SetBeingTested(true);
    CQuasar from, to, plain;
    QuasarSharedLib2::QuasarPreset& preset = from.m_Preset;
    preset.setEffectType(0, 3, kEffectFilter, false);
    preset.SltOn[0][3] = true;
    preset.effectParams[0][3][0].m_fValue = 0.25f;
    // The value 1 of this parameter is an action: it puts the effects on the clipboard. 2 fetches
    // them, and a different instance has to find them there.
    preset.setParamInt(kEffectFile, 1, true, kSourceUser);      // copy
    to.m_Preset.setParamInt(kEffectFile, 2, true, kSourceUser); // paste

    // An envelope out of the user's library, chosen from its menu
    preset.ahdsrs[0].Attck.m_fValue = 0.3f;
    // The menu offers what lies in this folder by its file name, so the file has to be saved there
    // before "Slow.ahd" can be chosen.
    const std::string sFolder = from.m_Shell.getSystemFeatures()->getUserLibraryPath("Ahdsr");
    REQUIRE(preset.saveAhdsr(0, sFolder + "/Slow.ahd", false));
    to.m_Preset.setParamString(kModAhdFileUser, "Slow.ahd", true, kSourceUser);
    CHECK(to.m_Preset.ahdsrs[0].presetName == "Slow.ahd");

    const std::vector<float> vSound = Played(from);
    // The effect came by the clipboard and the envelope by the file; if either were missing, the
    // sound would differ.
    CHECK(Difference(vSound, Played(to)) < 0.01f);
    // Shows that the two changes can be heard at all. Without it the check above would also pass
    // for changes that do nothing.
    CHECK(Difference(vSound, Played(plain)) > 0.1f);
    SetBeingTested(false);
}

TEST_CASE("Quasar: a copied source is complete in its new place, and the others stay as they are")
{
    const CTestHome home("x");
    CQuasar quasar;
    // On the heap, so that it can be ended in the middle of the test.
    auto pOther = std::make_unique<CQuasar>();
    QuasarSharedLib2::QuasarPreset& preset = quasar.m_Preset;
    preset.setParamFloat(kAEnd, 0.4f, false, kSourceUser);
    preset.setParamFloat(kATunCrs, 0.35f, false, kSourceUser); // whole semitones, which have no end in decimals
    preset.setParamInt(kAVAWideUnison, 0, false, kSourceUser);
    preset.setParamInt(kSAEfxRot, 3, false, kSourceUser);
    preset.setParamFloat(kASSTempo, 0.12f, false, kSourceUser);
    preset.setParamInt(kS1LegacySpectralNoiseGain, 1, false, kSourceUser);
    preset.setParamInt(kS1SourceFile, 3, true, kSourceUser); // copy
    // Copied after the other one: if both instances shared one clipboard, the paste below would
    // bring this source instead.
    pOther->m_Preset.setParamInt(kS1SourceFile, 3, true, kSourceUser);
    const std::string sOthers = pOther->m_Preset.m_sSourceClipboard;
    CHECK(std::filesystem::exists(sOthers));
    // The clipboard file goes with its instance, while the one that quasar has copied must still
    // be there for the paste.
    pOther.reset();
    CHECK_FALSE(std::filesystem::exists(sOthers));
    // The fourth source gets a value of its own, to see that pasting into the third leaves its
    // neighbour alone.
    preset.setParamInt(kSAEfxRot + 3, 7, false, kSourceUser);
    preset.setParamInt(kS3SourceFile, 4, true, kSourceUser); // paste
    // The parameters of the sources lie side by side, so id + 2 is the third source's copy of id.
    // The values are compared exactly, so the 0.35 must come through unrounded.
    for (const QuasarParamID id : { kAEnd, kATunCrs, kAVAWideUnison, kSAEfxRot, kASSTempo, kS1LegacySpectralNoiseGain })
        CHECK(preset.getParamFloat(id + 2, false) == preset.getParamFloat(id, false));
    CHECK(preset.sources[3].EfxRot == 7);
}

TEST_CASE("Quasar: automation of old projects finds today's parameters")
{
    const CTestHome home("x");
    CQuasar quasar;
    // Puts the second source, but not the first, into this loop mode. That is why old numbers 39
    // and 40, and kAStrtch and kBStrtch, go different ways below: to the stretch of the first
    // source and to the end of the second.
    quasar.m_Preset.setSourceLoopMode(1, kLoopStartEnd);
    // A preset's text, which tells its version, the number of parameters to be converted, and
    // pairs of old and expected new numbers. -1 stands for a parameter that no longer exists, and
    // stays -1 when it comes in. Texts of today or of a later version convert nothing.
    const struct
    {
        std::string m_sWhat, m_sText;
        size_t m_uConversions;
        std::vector<std::pair<long, long>> m_vIndices; // old and new
    } aCases[] = {
        { "first release",
          "<quasarpreset>\nVersion = 120\n",
          3136,
          { { 5, 1 },
            { 39, kAStrtch },
            { 40, kBEnd },
            { 360, kLfo1Rate },
            { 375, kLfo16Rate },
            { 3146, kRemixCellNames },
            { 3147, -1 },
            { -1, -1 } } },
        { "with voices for each source",
          "<quasarpreset>\nVersion = 120\n<master>\nPerSrcVc = 1\n",
          3139,
          { { 331, kS1Porta }, { 362, kVolume } } },
        { "second release", "<quasarpreset>\nVersion = 150\n<extensions>\nX = 0\n", 3174, { { 3187, kMIDICtrlA } } },
        { "third release",
          "<quasarpreset>\nVersion = 166\n<extensions>\nPresetMilestone = 2\n",
          4,
          { { kAStrtch, kAStrtch }, { kBStrtch, kBEnd }, { kF1Cut, kF1Cut } } },
        { "today", "<quasarpreset>\nVersion = 166\n<extensions>\nPresetMilestone = 3\n", 0, { { 360, 360 } } },
        { "from the future", "<quasarpreset>\nVersion = 167\n", 0, { { 360, 360 } } },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_sWhat);
        std::vector<TConvertAutoParam> vParams;
        CHECK(quasar.m_Shell.CheckCompatibility(c.m_sText.c_str(), -1, &vParams));
        CHECK(vParams.size() == c.m_uConversions);
        // One event more than there are pairs; the flag set on it below keeps it out of vOut, so
        // the sizes have to agree again.
        std::vector<TConvertAutoEvent> vIn(c.m_vIndices.size() + 1), vOut;
        for (size_t i = 0; i < c.m_vIndices.size(); ++i)
            vIn[i].index = c.m_vIndices[i].first;
        vIn.back().flags = 1; // not to be converted
        quasar.m_Shell.ConvertLegacyAutomation(vIn, vOut, nullptr, 0);
        REQUIRE(vOut.size() == c.m_vIndices.size());
        for (size_t i = 0; i < vOut.size(); ++i)
            CHECK(vOut[i].index == c.m_vIndices[i].second);
    }
    // Text that doesn't begin as a preset does is refused; no list is asked for, hence the null
    // pointer.
    CHECK_FALSE(quasar.m_Shell.CheckCompatibility("<lfo>\n", 6, nullptr));
}

TEST_CASE("Quasar: converts old automation before its set-up, too")
{
    // Straight from CreateQ2Instance, without the Reset and the test host that CQuasar's base
    // brings.
    const std::unique_ptr<CPlugInShell> pShell(CreateQ2Instance());
    std::vector<TConvertAutoParam> vParams;
    REQUIRE(pShell->CheckCompatibility("<quasarpreset>\nVersion = 120\n", -1, &vParams));
    // The first one keeps its position and changes its number. The second one changes both: 2500
    // counts from the other end and becomes 10000 - 2500 = 7500.
    std::vector<TConvertAutoEvent> vIn = { { .index = 360, .position = 2500 }, { .index = 332, .position = 2500 } },
                                   vOut;
    CHECK(pShell->ConvertLegacyAutomation(vIn, vOut, nullptr, 0));
    REQUIRE(vOut.size() == 2);
    CHECK(vOut[0].index == kLfo1Rate);
    CHECK(vOut[0].position == 2500);
    CHECK(vOut[1].index == kMorAllY); // old presets have it upside down
    CHECK(vOut[1].position == 7500);
}

TEST_CASE("Quasar: old automation of pads and of morphing goes up where the preset does")
{
    const CTestHome home("x");
    CQuasar quasar;
    // The direction of a pad's axis is turned because of what it drives, so the second pad gets
    // something to drive and the first one nothing.
    quasar.m_Preset.setModulatorType(kMorAllY, -1, -1, -1, kModPerform, 11, -1); // by the second pad
    for (const bool bTurned : { true, false }) {
        CAPTURE(bTurned);
        std::vector<TConvertAutoParam> vParams;
        // Version 154 is the last that has these axes upside down, 155 the first that has them as
        // today.
        REQUIRE(quasar.m_Shell.CheckCompatibility(
            bTurned ? "<quasarpreset>\nVersion = 154\n" : "<quasarpreset>\nVersion = 155\n", -1, &vParams));
        std::vector<TConvertAutoEvent> vIn, vOut;
        for (const long id : std::initializer_list<long>{ kRemixX, kXyPad1y, kXyPad2y, kRemixY, 332 }) {
            const auto isIt = [=](TConvertAutoParam const& param) { return param.index == id; };
            // The list tells the host which automation to bring for conversion. A parameter that
            // keeps its number but turns its direction must be in it, too.
            if (id != kRemixX && bTurned) // hosts may hand over nothing else
                CHECK(std::any_of(vParams.begin(), vParams.end(), isIt));
            vIn.push_back({ id, 2500 });
        }
        quasar.m_Shell.ConvertLegacyAutomation(vIn, vOut, nullptr, 0);
        REQUIRE(vOut[4].index == kMorAllY);
        // The first two, kRemixX and the first pad's y, stay as they are in both versions. From
        // the third on the old version gives 10000 - 2500.
        for (size_t i = 0; i < vOut.size(); ++i)
            CHECK(vOut[i].position == (i >= 2 && bTurned ? 7500 : 2500));
    }
}

TEST_CASE("Quasar: where loading gives a sound to another element or control, its automation goes along")
{
    const CTestHome home("x");
    CQuasar quasar;
    // The flags of the second source lie one bit above those of the first. So the first source has
    // had its sound moved to the analog element and the second one to noise, as if loading had
    // just done it.
    quasar.m_Preset.m_uOtherElements = QuasarSharedLib2::kMadeAnalog | QuasarSharedLib2::kMadeNoise << 1;
    quasar.m_Preset.MorAll = 5;
    for (int s = 0; s < 2; ++s)
        quasar.m_Preset.sources[s].On = quasar.m_Preset.sources[s].GrOn = true;
    std::vector<TConvertAutoParam> vParams;
    REQUIRE(quasar.m_Shell.CheckCompatibility("<quasarpreset>\nVersion = 159\n<extensions>\nPresetMilestone = 3\n", -1,
                                              &vParams));
    // Old number and expected new one. kAAdVol moves for the first source and kASpVol for the
    // second; the same parameters of the other source, without a flag, stay.
    const std::pair<long, long> aMoves[] = { { kAAdVol, kAVAVol },         { kAAdVol + 1, kAAdVol + 1 },
                                             { kASpVol + 1, kANsVol + 1 }, { kASpVol, kASpVol },
                                             { kMorGranX, kMorSpecX },     { kF1Cut, kF1Cut } };
    std::vector<TConvertAutoEvent> vIn, vOut;
    for (const auto& [lOld, lNew] : aMoves) {
        const auto isIt = [lOld = lOld](TConvertAutoParam const& param) { return param.index == lOld; };
        // The second pair of brackets is needed: doctest takes expressions apart and can't do that
        // with ||.
        CHECK((lOld == kF1Cut || std::any_of(vParams.begin(), vParams.end(), isIt)));
        vIn.push_back({ lOld, 5000 });
    }
    quasar.m_Shell.ConvertLegacyAutomation(vIn, vOut, nullptr, 0);
    for (size_t i = 0; i < std::size(aMoves); ++i)
        CHECK(vOut[i].index == aMoves[i].second);
}

TEST_CASE("Quasar: beats have a length in hosts that tell no tempo, too")
{
    const CTestHome home("x");
    CQuasar quasar;
    // Measures the envelope's times in beats, which need a tempo that this host never gives.
    quasar.m_Preset.ahdsrs[0].Sync = true;
    quasar.Note(0, 60, 100);
    quasar.Run(512);
    for (int i = 0; i < 200; ++i)
        quasar.Run(512);
    // About 2.1 s after the start the note still sounds, and as long after its release it is gone.
    // Both need beats of a finite length.
    CHECK(std::abs(quasar.m_vOut[0][0]) > 1e-3f);
    quasar.Note(quasar.m_lPosition, 60, 0);
    for (int i = 0; i < 200; ++i)
        quasar.Run(512);
    CHECK(std::abs(quasar.m_vOut[0][0]) < 1e-6f);
}

TEST_CASE("Quasar: a new tempo counts from where the song has it, also when the host tells it late or never")
{
    const CTestHome home("x");
    SetBeingTested(true);
    // The tempo changes at block 20. kNever equals the number of blocks, which b doesn't reach, so
    // SetBPM isn't called a second time.
    constexpr long kBlock = 512, kChange = 20, kBlocks = 80, kNever = kBlocks;
    std::vector<float> vInTime;
    for (const long lTold : { kChange, kChange + 5, kNever }) {
        CAPTURE(lTold);
        CQuasar quasar;
        // With two keys held, the arpeggio turns the tempo into sound: steps at a wrong time would
        // show in the difference.
        quasar.m_Preset.setParamFloat(kArpMode, 1 / 7.0f, true, kSourceUser);
        quasar.m_Preset.setParamInt(kSAArpTrig, 1, true, kSourceUser);
        quasar.m_Shell.SetBPM(90.0f);
        quasar.Note(0, 48, 100);
        quasar.Note(0, 67, 100);
        TransportState song;
        song.bPlaying = true;
        std::vector<float> v;
        for (long b = 0; b < kBlocks; ++b) {
            song.lPosition = quasar.m_lPosition;
            // In thousandths of a beat per minute, unlike SetBPM. The song has the new tempo from
            // block 20 on, whenever the host tells it.
            song.lTempo = b < kChange ? 90000 : 180000;
            SetTransportState(song);
            if (b == lTold)
                quasar.m_Shell.SetBPM(180.0f);
            quasar.Run(kBlock);
            v.insert(v.end(), quasar.m_vOut[0].begin(), quasar.m_vOut[0].end());
            // Moved on after the block, since the position is that of its start. At 90 beats a
            // block of 512 frames is 90000 * 512 / (60000 * 48000) = 0.016 quarters, at 180 it is
            // 0.032.
            song.lSongPosition +=
                std::llround(kSongUnitsPerQuarter * double(song.lTempo * kBlock) / (60000.0 * 48000.0));
        }
        // The first run, told in time, is the measure for the other two; compared with itself it
        // differs by 0.
        if (vInTime.empty())
            vInTime = v;
        CHECK(Difference(vInTime, v) < 0.01f);
    }
    // The transport state holds for the whole process and would go on playing in later tests.
    ResetTransportState();
    SetBeingTested(false);
}

TEST_CASE("Quasar: modulators that are off for the moment stay in the song")
{
    const CTestHome home("x");
    CQuasar quasar, opened;
    quasar.m_Preset.setModulatorType(kAPan, -1, -1, -1, kModLfo, 2, -1);
    auto& pan = *quasar.m_Preset.getCSParamValue(kAPan, false);
    int n = 0;
    // setModulatorType chooses the row, so it is looked up. The loop has no other end and relies
    // on the LFO being there.
    while (pan.getSlotSelector(n) != kModLfo)
        ++n;
    pan.setSlotDepth(n, 0.85f);
    pan.setSlotActive(n, false);
    const std::vector<char> v = SettingOf(quasar.m_Shell);
    REQUIRE(opened.m_Shell.SetSettings(v.data(), long(v.size()), 0, nullptr) == 0);
    const auto& same = *opened.m_Preset.getCSParamValue(kAPan, false);
    // Looked for in the same row, n: a row that is off must keep its place, not just its contents.
    CHECK_FALSE(same.isSlotActive(n));
    CHECK(same.getSlotSelector(n) == kModLfo);
    CHECK(same.getSlotId(n) == 2);
    CHECK(same.getSlotDepth(n) == doctest::Approx(0.85f));
    // Saving what was opened gives the same bytes, so nothing is lost or added from one save to
    // the next.
    CHECK(SettingOf(opened.m_Shell) == v);
}

TEST_CASE("Quasar: envelope followers keep input and settings while what they move is off")
{
    const CTestHome home("x");
    const struct { float m_fGain; int m_iModulator; } aCases[] = {
        { 0.09f, kModNone }, // as in old songs, which don't save followers
        { 0.8f, kModNone },
        { 0.09f, kModLfo }, // off, too
    };
    for (const auto& [fGain, iModulator] : aCases) {
        CAPTURE(fGain);
        CAPTURE(iModulator);
        CQuasar quasar, opened;
        int aiSlots[2];
        for (int i : { 0, 1 }) {
            // Asks for a follower that listens to input 3 or 4; which one it gets is up to the
            // preset.
            const int iFollower = quasar.m_Preset.envFollowerForSource(i + 3);
            quasar.m_Preset.envFollowers[iFollower].Gain.m_fValue = fGain;
            quasar.m_Preset.envFollowers[iFollower].Gain.setSlotSelector(0, iModulator);
            aiSlots[i] = quasar.m_Preset.setModulatorType(kAPan + i, -1, -1, -1, kModEnvFollower, iFollower, -1);
        }
        // Turned off in a second loop, after both followers are in use, so that neither looks
        // unused while the other is chosen.
        for (int i : { 0, 1 })
            quasar.m_Preset.getCSParamValue(kAPan + i)->setSlotActive(aiSlots[i], false);
        // The rows were changed directly; this brings the preset's own record of them up to date
        // before it is saved.
        quasar.m_Preset.updatePerformModulationCache();
        const std::vector<char> v = SettingOf(quasar.m_Shell);
        REQUIRE(opened.m_Shell.SetSettings(v.data(), long(v.size()), 0, nullptr) == 0);
        for (int i : { 0, 1 }) {
            // The number is read again from the opened preset, as a follower may have another one
            // there. What counts is that the row leads to the same input, gain and modulator.
            const int iFollower = opened.m_Preset.getCSParamValue(kAPan + i)->getSlotId(aiSlots[i]);
            CHECK(opened.m_Preset.envFollowers[iFollower].Src == i + 3);
            CHECK(opened.m_Preset.envFollowers[iFollower].Gain.m_fValue == doctest::Approx(fGain));
            CHECK(opened.m_Preset.envFollowers[iFollower].Gain.getSlotSelector(0) == iModulator);
        }
    }
}

TEST_CASE("Quasar: effects that are loaded leave the envelope followers of what is off alone")
{
    const CTestHome home("x");
    const std::string sRack = home.Path() + "/rack";
    CQuasar quasar, other;
    // Gives a parameter a follower for the input and returns the row it went to.
    const auto follow = [](CQuasar& q, QuasarParamID id, int iInput) {
        return q.m_Preset.setModulatorType(id, -1, -1, -1, kModEnvFollower, q.m_Preset.envFollowerForSource(iInput),
                                           -1);
    };
    other.m_Preset.setEffectType(0, 0, kEffectDelay, false);
    // The saved rack brings a follower for input 5, which needs a place among quasar's own when it
    // is loaded.
    follow(other, QuasarEffectParam(0, 0, 0), 5);
    REQUIRE(other.m_Preset.saveEffects(sRack, true, true, 0));
    auto& pan = *quasar.m_Preset.getCSParamValue(kAPan);
    const int iSlot = follow(quasar, kAPan, 3);
    // Off, but still in the row. Loading must not take the follower for a free one.
    pan.setSlotActive(iSlot, false);
    quasar.m_Preset.updatePerformModulationCache();
    REQUIRE(quasar.m_Preset.loadEffects(sRack, 0, 120.0f));
    // Still input 3. If the rack had taken this follower over, there would be a 5 here.
    CHECK(quasar.m_Preset.envFollowers[pan.getSlotId(iSlot)].Src == 3);
}

TEST_CASE("Quasar: a control takes the number that is typed for what it drives")
{
    const CTestHome home("x");
    CQuasar quasar;
    quasar.m_Preset.setModulatorType(kAStrtch, -1, -1, -1, kModPerform, 3, -1);
    // The number is meant in the unit of the stretch, not of the control: "133.3" must give the
    // position at which the control shows 133, with or without a percent sign.
    for (const auto& [pTyped, pShown] : { std::pair("100 %", "100"), { "133.3", "133" }, { "250%", "250" } }) {
        CAPTURE(pTyped);
        long lPosition = -1;
        REQUIRE(quasar.m_Shell.CtrlMapStringToFaderPos(kContrl1 + 3, pTyped, lPosition));
        CHECK(quasar.Text(kContrl1 + 3, lPosition) == pShown);
    }

    auto& speed = *quasar.m_Preset.getCSParamValue(kAStrtch, false);
    int n = 0;
    // As before, the loop relies on the row being there.
    while (speed.getSlotSelector(n) != kModPerform)
        ++n;
    // Taken before the rows change, as the measure for the check at the end.
    const std::string sHighest = quasar.Text(kContrl1 + 3, 10000);
    speed.setSlotSelector(n + 1, kModPerform);
    speed.setSlotId(n + 1, 3);
    // Copied before the old row gets 0.6 below, so the new row has the depth that the old one had
    // at first.
    speed.setSlotDepth(n + 1, speed.getSlotDepth(n));
    speed.setSlotActive(n + 1, true);
    speed.setSlotDepth(n, 0.6f);
    speed.setSlotActive(n, false); // a row that is off doesn't count
    // The row that is on reaches as far as before. Were the other one counted, with 0.6, another
    // number would be shown.
    CHECK(quasar.Text(kContrl1 + 3, 10000) == sHighest);
}

TEST_CASE("Quasar: a player's controllers stay where they are when a preset is loaded")
{
    const CTestHome home("x");
    CQuasar quasar;
    const std::string sPreset = home.Path() + "/Pad.qvr";
    REQUIRE(quasar.m_Preset.save(sPreset, false, false, false));
    // Set after saving, so that the file has other values, which loading must not bring in.
    quasar.m_Preset.MIDICtrl[0] = 15;
    quasar.m_Preset.MIDICtrl[2] = 20;
    REQUIRE(quasar.m_Preset.load(sPreset, false, nullptr) == QuasarSharedLib2::kLoadOK);
    CHECK(quasar.m_Preset.MIDICtrl[0] == 15);
    CHECK(quasar.m_Preset.MIDICtrl[2] == 20);
}

TEST_CASE("Quasar: the wheel is no change to save, and stays where it is when a sound is loaded")
{
    const CTestHome home("x");
    CQuasar quasar;
    // Also serves as the save after which nothing has changed yet, so the check below sees just
    // the wheel.
    const std::vector<char> vSetting = SettingOf(quasar.m_Shell);
    quasar.Controller(1, 127);
    quasar.Run(512);
    quasar.m_Shell.Idle();
    CHECK_FALSE(quasar.m_Shell.IsSettingDirty());
    REQUIRE(quasar.m_Shell.SetSettings(vSetting.data(), long(vSetting.size()), 0, nullptr) == 0);
    // The setting was saved before the wheel was moved, and still the wheel stays up, where the
    // player's hand has it.
    CHECK(quasar.m_Preset.ModWheel == 1.0f);
}

TEST_CASE("Quasar: the editor's own note ends, whatever is played meanwhile")
{
    const CTestHome home("x");
    CQuasar quasar;
    quasar.m_Shell.triggerMidiNote(kTriggerNoteOn, 60, 100);
    quasar.Run(512);
    CHECK(quasar.m_Shell.GetNumUsedVoices() == 1);
    // Another key is pressed and, with velocity 0, released, while the editor's note is held.
    for (const int iVelocity : { 100, 0 }) {
        quasar.Note(quasar.m_lPosition, 70, iVelocity, 3);
        quasar.Run(512);
    }
    quasar.m_Shell.triggerMidiNote(kTriggerNoteOff, 60, 100);
    // Time for both notes to fade out before the voices are counted.
    for (int i = 0; i < 200; ++i)
        quasar.Run(512);
    CHECK(quasar.m_Shell.GetNumUsedVoices() == 0);
}

TEST_CASE("Quasar: a preset file has its sounds beside it")
{
    using namespace QuasarSharedLib2;
    const CTestHome home("Sounds");
    std::filesystem::create_directories(home.Path() + "/Presets");
    // A sine of 0.05 radians a frame, about 351 Hz at 44100, loud enough for the peak that is
    // asked for at the end.
    std::vector<short> vFrames(100000);
    for (size_t i = 0; i < vFrames.size(); ++i)
        vFrames[i] = short(20000 * std::sin(0.05 * double(i)));
    short const* pFrames = vFrames.data();
    QuasarAudioLib2::AudioFileTemplate<short> sound;
    const std::string sSound = home.Path() + "/Sounds/Bell.wav", sPreset = home.Path() + "/Presets/Bells.qvr";
    REQUIRE(sound.assign(&pFrames, 1, int(vFrames.size()), 44100, 0, false));
    REQUIRE(sound.saveAsFormat(sSound, kAudioFileTypeWave, 16, 0) == 0);
    {
        // In a block of its own, so that this instance and its hold on the sound are gone before
        // the file is removed.
        CQuasar quasar;
        quasar.m_Preset.setAudioAsset(0, 0, quasar.m_Shell.getAudioAssetManager()->getSampleAsset(sSound));
        quasar.m_Preset.initSourceForAnalysisType(kImportSampler, false, 0, false, true);
        quasar.m_Preset.updateZoneEndPoint(0, 0, true, true, true);
        REQUIRE(quasar.m_Preset.save(sPreset, false, false, false));
    }
    std::filesystem::remove(sSound);
    CQuasar quasar;
    // Drops sounds that are still in memory. Without this the preset could find the bell there and
    // the missing file wouldn't be noticed.
    quasar.m_Shell.getAudioAssetManager()->purgeUnusedAudioAssets(true);
    REQUIRE(quasar.m_Preset.load(sPreset, false, nullptr) == kLoadOK);
    const std::vector<float> v = Played(quasar);
    CHECK(*std::max_element(v.begin(), v.end()) > 0.1f);
}

TEST_CASE("Quasar: a preset finds shared content where it lies now")
{
    using namespace QuasarSharedLib2;
    const CTestHome home("Content/Samples");
    // Changes one field of the current configuration and leaves the others as they are.
    const auto setContent = [&](char const* pFolder) {
        PlatformConfig config = GetPlatformConfig();
        config.sharedContent = home.Path() + pFolder;
        SetPlatformConfig(config);
    };
    setContent("/Content");
    // A constant will do: here the place of the file counts, not its sound.
    const std::vector<short> vFrames(100000, 20000);
    short const* pFrames = vFrames.data();
    QuasarAudioLib2::AudioFileTemplate<short> sound;
    const std::string sSound = home.Path() + "/Content/Samples/Bell.wav", sPreset = home.Path() + "/Bells.qvr";
    REQUIRE(sound.assign(&pFrames, 1, int(vFrames.size()), 44100, 0, false));
    REQUIRE(sound.saveAsFormat(sSound, kAudioFileTypeWave, 16, 0) == 0);
    {
        CQuasar quasar;
        quasar.m_Preset.setAudioAsset(0, 0, quasar.m_Shell.getAudioAssetManager()->getSampleAsset(sSound));
        quasar.m_Preset.initSourceForAnalysisType(kImportSampler, false, 0, false, true);
        REQUIRE(quasar.m_Preset.save(sPreset, false, false, false));
        // As in the test before, the second instance may not find the sound in memory under its
        // old path.
        quasar.m_Shell.getAudioAssetManager()->purgeUnusedAudioAssets(true);
    }
    // Renamed and not copied, so nothing is left at the path that was valid when the preset was
    // saved. The configuration follows before the next instance is made.
    std::filesystem::rename(home.Path() + "/Content", home.Path() + "/Moved");
    setContent("/Moved");
    CQuasar quasar;
    REQUIRE(quasar.m_Preset.load(sPreset, false, nullptr) == kLoadOK);
    const AudioAssetRef pSound = quasar.m_Preset.getZoneSampleAsset(0, 0, true);
    // Has to hold before the name is asked for, which would go through a null reference otherwise.
    REQUIRE(pSound);
    CHECK(pSound->getFilename().ends_with("/Moved/Samples/Bell.wav"));
}
