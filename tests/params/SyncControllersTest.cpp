/*
 * Switches times and rates between free values and note values at a tempo set by the test, and
 * checks that values, positions and texts find their way back. A controller remembers its free
 * value and default while it is synced and restores them, unless a new one is set meanwhile. The
 * tempo lies outside the controllers, so tests that change it reset it at their end. The MIDI
 * selector's list is checked last.
 */
#include "Recorder.h"
#include "params/CTRLMIDICtrlSelect.h"
#include "params/SyncControllers.h"
#include "platform/MusicalContext.h"
#include <doctest/doctest.h>
#include <cmath>
#include <limits>

static void SetTempo(double dBPM, long lNumerator, long lDenominator)
{
    TransportState state;
    // The state counts thousandths of a BPM, so 120 becomes 120000.
    state.lTempo = std::lround(dBPM * 1000.0);
    state.lNumerator = lNumerator;
    state.lDenominator = lDenominator;
    SetTransportState(state);
}

static std::unique_ptr<CCTRLPolySync> MakePolySync(CCTRLDelegate& delegate, char const* pUnit, float fMin, float fMax,
                                                   bool bBackwards, bool bSynced)
{
    return std::make_unique<CCTRLPolySync>("Time", "Time", pUnit, fMin, fMax, 1, 10000, &delegate, false, "%.2f", 0,
                                           0.0f, 0, nullptr, 1.0f, bBackwards, bSynced);
}

TEST_CASE("Free values become note values at the host's tempo, and come back")
{
    CRecorder recorder;
    // At 120 BPM a quarter lasts 500 ms, which is also one turn at 2 Hz. 0.25 Hz takes 4 s, two
    // bars of 4/4. 0 Hz has no length and gets the longest entry, 32 bars of 2 s, so it comes back
    // as 1/64 Hz and not as 0.
    const struct { char m_aUnit[4]; float m_fFree; double m_dBPM; long m_lNumerator, m_lDenominator; char m_aNote[8]; float m_fBack; } aCases[] = {
        { "ms", 500.0f,  120, 4, 4, "1/4",     500.0f },
        { "ms", 3000.0f, 120, 3, 4, "2 Bars",  3000.0f },   // a bar of 3/4 lasts 1.5 s
        { "s",  0.5f,    120, 4, 4, "1/4",     0.5f },
        { "Hz", 2.0f,    120, 4, 4, "1/4",     2.0f },
        { "Hz", 0.25f,   120, 4, 4, "2 Bars",  0.25f },
        { "Hz", 0.0f,    120, 4, 4, "32 Bars", 1.0f / 64 },                 // no motion is the longest there is
    };
    for (const auto& c : aCases)
        for (const bool bBackwards : { false, true }) {
            CAPTURE(c.m_aNote);
            CAPTURE(bBackwards);
            SetTempo(c.m_dBPM, c.m_lNumerator, c.m_lDenominator);
            const auto pCtrl =
                MakePolySync(recorder, c.m_aUnit, 0.0f, c.m_aUnit[0] == 'm' ? 5000.0f : 5.0f, bBackwards, false);
            pCtrl->SetPresetValue(c.m_fFree);
            pCtrl->SetValue(c.m_fFree, CCTRLController::kModeHost, nullptr, -1, kSourceUser);
            pCtrl->m_pSpecialText = "As set";
            pCtrl->m_fSpecialValue = pCtrl->GetValue();
            CHECK(Text(*pCtrl, pCtrl->GetPosition()) == "As set"); // a text without a unit
            pCtrl->m_pSpecialText = nullptr;
            // SetSync answers false on the way to note values and true on the way back.
            CHECK(!pCtrl->SetSync(true, true));
            CHECK(Text(*pCtrl, pCtrl->GetPosition()) == c.m_aNote);
            CHECK(pCtrl->GetValueType(pCtrl->GetValue()) ==
                  (std::string(c.m_aNote).find("Bar") != std::string::npos ? 1 : 2));
            pCtrl->SetValue(pCtrl->GetValue()); // or else the old value would come back
            CHECK(pCtrl->SetSync(false, true));
            // The value was converted to a note and back, hence 2 percent of leeway. The default
            // wasn't set in between, so it returns as it was, even 0 Hz.
            CHECK(pCtrl->GetValue() == doctest::Approx(c.m_fBack).epsilon(0.02));
            CHECK(pCtrl->GetPresetValue() == doctest::Approx(c.m_fFree).epsilon(1e-4));
        }
    ResetTransportState();
}

TEST_CASE("A default comes back from the note values as it was, at any tempo, unless another was set there")
{
    CRecorder recorder;
    const auto pCtrl = MakePolySync(recorder, "ms", 0.0f, 5000.0f, false, false);
    pCtrl->SetPresetValue(500.0f);
    // 500 ms are a quarter at 120 BPM but an eighth at 60. The default is 0.25 all the same, since
    // the first result is kept, and it returns as 500 although a quarter lasts 300 ms at the 200
    // BPM on leaving.
    for (const double dBPM : { 120.0, 60.0, 90.0 }) {
        SetTempo(dBPM, 4, 4);
        pCtrl->SetSync(true, true);
        CHECK(pCtrl->GetPresetValue() == 0.25f); // as at the first time
        SetTempo(200.0, 4, 4);
        pCtrl->SetSync(false, true);
        CHECK(pCtrl->GetPresetValue() == 500.0f);
    }
    SetTempo(120.0, 4, 4);
    pCtrl->SetSync(true, true);
    // A default set as a note replaces the free one: a half note lasts 1000 ms at 120 BPM.
    pCtrl->SetPresetValue(0.5f);
    pCtrl->SetSync(false, true);
    CHECK(pCtrl->GetPresetValue() == 1000.0f);
    pCtrl->SetSync(true, true);
    // The free default can be set while synced too: 250 ms are 0.125 at 120 BPM. They come back as
    // 250 at 60 BPM, where an eighth lasts 500 ms.
    pCtrl->SetFreePreset(250.0f);
    CHECK(pCtrl->GetPresetValue() == 0.125f);
    SetTempo(60.0, 4, 4);
    pCtrl->SetSync(false, true);
    CHECK(pCtrl->GetPresetValue() == 250.0f);
    ResetTransportState();
}

TEST_CASE("A time comes back from the note values as it was, and its note from there, unless another was set")
{
    CRecorder recorder;
    const auto pCtrl = MakePolySync(recorder, "ms", 0.0f, 5000.0f, false, false);
    SetTempo(120.0, 4, 4);
    // The nearest note is a sixteenth, 125 ms at 120 BPM. When the tempo has halved, 110 ms would
    // be nearer to 1/32, but the sixteenth it had before must return.
    pCtrl->SetValue(110.0f);
    for (const bool bSynced : { true, false, true }) {
        pCtrl->SetSync(bSynced, true);
        CHECK(pCtrl->GetValue() == (bSynced ? 0.0625f : 110.0f));
        SetTempo(60.0, 4, 4);
    }
    // Setting the value it already has drops the remembered 110 ms, so leaving converts the
    // sixteenth: 250 ms at 60 BPM.
    pCtrl->SetValue(pCtrl->GetValue()); // somebody means this note
    pCtrl->SetSync(false, true);
    CHECK(pCtrl->GetValue() == 250.0f);

    // Several positions may have the same rounded value
    CCTRLPolySync rate("Rate", "Rate", "Hz", 0.5f, 10.0f, 1, 400, &recorder, false, "%.2f", 2, 0.1f, 0, nullptr, 1.0f,
                       false, false);
    // Positions are compared here, not values, because a search by value could end on a neighbour
    // of the old position.
    for (const long lPosition : { 200L, 201L, 202L, 203L }) {
        rate.SetFaderPosition(lPosition);
        for (const bool bSynced : { true, false })
            rate.SetSync(bSynced, true);
        CHECK(rate.GetPosition() == lPosition);
    }
    ResetTransportState();
}

TEST_CASE(
    "Note values: every entry finds its way back, forwards and backwards; a wrapped parameter keeps its own scale")
{
    CRecorder recorder;
    for (const bool bBackwards : { false, true }) {
        CCTRLSync ctrl(new CCTRLLinear("Rate", nullptr, "Hz", 0, 20, 120, &recorder, false, "%.1f", 0), 33, nullptr,
                       1.0f, bBackwards, true);
        long lLost = -1, p;
        // Positions may share a note value, so one may come back as another. What must hold is
        // that both have the same value; lLost keeps the last position that fails.
        for (long i = 0; i <= 120; ++i) {
            float fValue, fBack;
            ctrl.MapFaderPosToValue(i, fValue);
            ctrl.MapValueToFaderPos(fValue, p);
            ctrl.MapFaderPosToValue(p, fBack);
            if (fBack != fValue)
                lLost = i;
        }
        CHECK(lLost == -1);
        CHECK((ctrl.MapStringToFaderPos("1/4T", p) && Text(ctrl, p) == "1/4t"));
        CHECK((ctrl.MapStringToFaderPos("1.5", p) && Text(ctrl, p) == "1.5 Bars"));
        CHECK((ctrl.MapStringToFaderPos("2", p) && Text(ctrl, p) == "2 Bars"));
        CHECK(Text(ctrl, bBackwards ? 0 : 120) == "32 Bars");
        CHECK(!ctrl.SetSync(true, true));
        CHECK(ctrl.SetSync(false, false));
        char aUnit[8];
        CHECK((ctrl.GetUnitString(aUnit, sizeof aUnit) && std::string(aUnit) == "Hz"));
        // Free again, the wrapped parameter's own scale counts: 60 of 120 steps on 0 to 20 Hz.
        CHECK(Text(ctrl, 60) == "10.0");
    }
}

TEST_CASE("LFO rate: note values, DC and free rates on one fader")
{
    CRecorder recorder;
    // Note values come first on the fader, then DC, then free rates. Unscaled, the notes take
    // positions 0 to 34 and DC is 35. Scaled, they are spread over 0 to 100, so several positions
    // share a note, and 32 Bars is found at 1 instead of 0.
    const struct
    {
        bool m_bScaled;
        long m_lMax, m_lLongest, m_lQuarter, m_lDC, m_lMin;
        std::string m_sMin;
    } aLayouts[] = { { false, 134, 0, 21, 35, 36, "0.10" }, { true, 200, 1, 61, 101, 103, "0.11" } };
    for (const auto& c : aLayouts) {
        CAPTURE(c.m_bScaled);
        CCTRLSyncLfo ctrl("Rate", "Rate", "Hz", 0.1f, 20.0f, 100, &recorder, "%.2f", 0, c.m_bScaled);
        CHECK(ctrl.GetMaxPosition() == c.m_lMax);
        const struct { char m_aText[8]; long m_lPosition; std::string m_sShown; } aTexts[] = {
            { "1/4", c.m_lQuarter, "1/4" }, { "dc", c.m_lDC, "DC" }, { "32 bars", c.m_lLongest, "32 Bars" }, { "20", c.m_lMax, "20.00" },
            { "0.05", c.m_lMin, c.m_sMin },
        };
        for (const auto& t : aTexts) {
            CAPTURE(t.m_aText);
            long p = -1;
            CHECK(ctrl.MapStringToFaderPos(t.m_aText, p));
            CHECK(Text(ctrl, p) == t.m_sShown);
            float fValue;
            // The text may lead to another position with the same value, so the one compared is
            // the one that the value leads to.
            ctrl.MapFaderPosToValue(p, fValue);
            ctrl.MapValueToFaderPos(fValue, p);
            CHECK(p == t.m_lPosition);
        }
        // Positions far outside must not overflow: the largest long reads as the top end, the
        // smallest like -1.
        CHECK(Text(ctrl, std::numeric_limits<long>::max()) == "20.00");
        CHECK(Text(ctrl, std::numeric_limits<long>::min()) == Text(ctrl, -1));
        char aUnit[8];
        ctrl.SetFaderPosition(c.m_lDC, CCTRLController::kModeHost, nullptr, -1, kSourceUser, false);
        CHECK((ctrl.GetUnitString(aUnit, sizeof aUnit) && !*aUnit));
    }
}

TEST_CASE("LFO rate: every value finds its way back, however few positions a note value has")
{
    CRecorder recorder;
    for (long lFree : { 36L, 50L, 69L, 500L }) {
        CAPTURE(lFree);
        CCTRLSyncLfo ctrl("Rate", "Rate", "Hz", 0.1f, 20.0f, lFree, &recorder, "%.2f", 2, true);
        long lLost = -1;
        for (long p = 0; p <= ctrl.GetMaxPosition(); ++p) {
            float fValue, fBack;
            long lBack;
            ctrl.MapFaderPosToValue(p, fValue);
            ctrl.MapValueToFaderPos(fValue, lBack);
            ctrl.MapFaderPosToValue(lBack, fBack);
            lLost = fBack == fValue ? lLost : p;
        }
        CHECK(lLost == -1);
    }
}

TEST_CASE("MIDI selector: the set decides positions, texts and what can be chosen")
{
    CRecorder recorder;
    // Writes out the whole list, with a plus behind what can be chosen and a comma behind headings
    // and gaps, which take up positions too.
    const auto All = [&](long lSet, bool bShort) {
        CCTRLMIDICtrlSelect ctrl("a", "a", bShort, lSet, &recorder, 0, false);
        std::string sAll;
        for (long p = 0; p <= ctrl.GetMaxPosition(); ++p)
            sAll += Text(ctrl, p) + (ctrl.GetFaderPosEnabled(p) ? "+ " : ", ");
        return sAll;
    };
    CHECK(All(0x1001, false) == "Off+ -, MIDI CCs, 0 Bank Select+ ");
    CHECK(All(0x2, false) == "- Learn Plug-in Parameter -+ Undefined, ");
    CHECK(All(0x18, true) == "MIDI Events, Velocity+ Aftertouch+ ");

    CCTRLMIDICtrlSelect ctrl("a", "a", false, CCTRLMIDICtrlSelect::kAllGroups, &recorder, 0, false);
    CHECK(ctrl.GetMaxPosition() == 147);
    // Values aren't positions: 147 is the last position, but no entry has it as its value. A value
    // needn't be whole, as 141.6 shows. What isn't found has an empty text and can't be read back.
    const struct
    {
        float m_fValue;
        bool m_bFound;
        char m_aText[16];
    } aCases[] = { { -1.0f, true, "Off" }, { 141.6f, true, "- Learn MIDI -" },
                   { 3.0f, true, "3" },    { 127.0f, true, "127 Poly On" },
                   { 147.0f, false, "" },  { -3.0f, false, "" } };
    for (const auto& c : aCases) {
        long p = -1, lRead = -1;
        CHECK(ctrl.MapValueToFaderPos(c.m_fValue, p) == c.m_bFound);
        CHECK(Text(ctrl, p) == c.m_aText);
        CHECK((!c.m_bFound || (ctrl.MapStringToFaderPos(c.m_aText, lRead) && lRead == p)));
    }
    long p;
    ctrl.MapValueToFaderPos(CCTRLMIDICtrlSelect::kLearned, p);
    ctrl.SetLearnedName("Fader 3", "F3");
    CHECK(Text(ctrl, p) == "Fader 3");
    CHECK(ctrl.MapFaderPosToShortString(p) == std::string("F3"));
    ctrl.SetFaderPosition(8, CCTRLController::kModeHost, nullptr, -1, kSourceUser, false);
    ctrl.MapValueToFaderPos(CCTRLMIDICtrlSelect::kVolume, p);
    CHECK(!ctrl.GetFaderPosEnabled(p));
}
