/*
 * Checks the parameter controllers through doctest cases: how a fader position becomes a value and
 * a text and finds its way back, and what a change reports to the delegate. Most cases build
 * controllers on the stack, move them, and compare the result with a table of expected rows. Where
 * reports matter, the delegate is a CRecorder, whose Take() hands over the reports gathered since
 * the last call as one string, so a case calls it first to drop those of its own setup. Two cases
 * let a change arrive in the middle of a read or a notification.
 */
#include "Recorder.h"
#include "params/CTRLMenu.h"
#include "params/DEPDependency.h"
#include "params/ScaleControllers.h"
#include "params/StringMappers.h"
#include "platform/Preferences.h"
#include <doctest/doctest.h>
#include <clocale>
#include <cmath>
#include <functional>
#include <memory>
#include <stdexcept>
#include <string>
#include <thread>

// Shared by the cases that don't look at reports; controllers keep its address, so it has to
// outlive them
static CCTRLBlindDelegate s_Blind;

TEST_CASE("Scales: positions, values and texts, and every shown value finds its way back")
{
    PrefsUseMemoryStore();
    std::vector<float> vTable = { 1.0f, 2.0f, 4.0f };
    // Position 20 lies halfway between 10 and 30, so the "points" row expects 150, halfway between
    // 100 and 200
    float aX[] = { 0.0f, 10.0f, 30.0f }, aY[] = { 0.0f, 100.0f, 200.0f };
    const auto Make = [](CCTRLController* p) { return std::shared_ptr<CCTRLController>(p); };
    // Each row gives a position with the value and text expected there. Rounding to digits can be
    // traced by hand: "logarithmic, rounded" is 20 * 1000^0.5 = 632.5 at its middle, which two
    // digits turn into 630. "rounded to the top" works out about 125.5 at position 237; two digits
    // would make that 130, above the scale, so it ends at 127. "logarithmic, cut text" shows
    // 0.258952 as 0.258, cut and not rounded up.
    const struct { char m_aWhat[24]; std::shared_ptr<CCTRLController> m_pCtrl; long m_lPosition; float m_fValue; std::string m_sText; } aCases[] = {
        { "whole numbers", Make(new CCTRLLinear("a", "a", "", 0, 10, 10, &s_Blind, false, "%f", 0)), 3, 3.0f, "3" },
        { "quarters", Make(new CCTRLLinear("a", "a", "", 0, 1, 4, &s_Blind, false, "%f", 0)), 1, 0.25f, "0.25" },
        { "falling", Make(new CCTRLLinear("a", "a", "", 10, 0, 20, &s_Blind, false, "%.1f", 0)), 1, 9.5f, "9.5" },
        { "plus sign", Make(new CCTRLLinear("a", "a", "dB", -1, 1, 4, &s_Blind, true, "%f", 0)), 3, 0.5f, "+0.5" },
        { "no sign for zero", Make(new CCTRLLinear("a", "a", "dB", -1, 1, 4, &s_Blind, true, "%f", 0)), 2, 0.0f, "0.0" },
        { "two segments", Make(new CCTRL2Linear("a", "a", "", 0, 10, 110, 10, 20, &s_Blind, false, "%.0f", 0)), 11, 20.0f, "20" },
        { "logarithmic, top", Make(new CCTRLLog("a", "a", "Hz", 20, 20000, 1000, &s_Blind, false, "%.0f", 3)), 1000, 20000.0f, "20000" },
        { "logarithmic, rounded", Make(new CCTRLLog("a", "a", "Hz", 20, 20000, 1000, &s_Blind, false, "%.0f", 2)), 500, 630.0f, "630" },
        { "logarithmic, cut text", Make(new CCTRLLog("a", "a", "", 0.1f, 127, 999, &s_Blind, false, "%f", 0)), 133, 0.258952f, "0.258" },
        { "no minus before zero", Make(new CCTRLLinear("a", "a", "", -96, 0.5f, 99, &s_Blind, false, "%.0f", 0)), 98, -0.474747f, "0" },
        { "power", Make(new CCTRLPoly("a", "a", "", 0, 100, 2, 100, &s_Blind, false, "%.0f", 0, 0.0f)), 50, 25.0f, "25" },
        { "tenths without noise", Make(new CCTRLLinear("a", "a", "", 0, 20, 200, &s_Blind, false, "%f", 0)), 193, 19.3f, "19.3" },
        { "tens with two digits", Make(new CCTRLLinear("a", "a", "", -144, 144, 999, &s_Blind, false, "%.1f", 2)), 464, -10.0f, "-10.0" },
        { "segments, two digits", Make(new CCTRL2Linear("a", "a", "", 50, 1040, 5000, 63, 127, &s_Blind, false, "%.0f", -2)), 61, 1000.0f, "1000" },
        { "rounded to the top", Make(new CCTRLLog("a", "a", "", 48, 127, 240, &s_Blind, false, "%.0f", 2)), 237, 127.0f, "127" },
        { "power, two digits", Make(new CCTRLPoly("a", "a", "", 0, 100, 3, 200, &s_Blind, false, "%.2f", 2, 0.3f)), 100, 24.0f, "24.00" },
        { "both sides, centre", Make(new CCTRLPoly2("a", "a", "", 1, 5000, 3, 100, false, true, &s_Blind, true, "%.0f", 0)), 50, 0.0f, "Off" },
        { "both sides, reversed", Make(new CCTRLPoly2("a", "a", "", 1, 5000, 3, 100, false, true, &s_Blind, true, "%.0f", 0)), 49, -5000.0f, "-5000" },
        { "square", Make(new CCTRLSquare("a", "a", "", 0, 100, 100, &s_Blind, false, "%.0f", 0)), 50, 25.0f, "25" },
        { "square, three digits", Make(new CCTRLSquare("a", "a", "", 1, 999, 500, &s_Blind, false, "%.1f", 3)), 499, 995.0f, "995.0" },
        { "volume, mute", Make(new CCTRLVolume("a", "a", -144, -96, -60, -30, -12, -6, 6, &s_Blind, nullptr)), 0, -144.0f, "Mute" },
        { "volume, first step", Make(new CCTRLVolume("a", "a", -144, -96, -60, -30, -12, -6, 6, &s_Blind, nullptr)), 2, -94.0f, "-94.0" },
        { "volume, whole decibels", Make(new CCTRLVolume("a", "a", -100, -30, -30, 10, 10, 10, 10, &s_Blind, "%2.0f")), 36, 5.0f, "+5" },
        { "volume, odd segments", Make(new CCTRLVolume("a", "a", -96, -96, -60, -30, -12, -6, 0, &s_Blind, nullptr)), 97, -9.6f, "-9.6" },
        { "points", Make(new CCTRLInterpol("a", "a", "", 3, aX, aY, &s_Blind, false, "%.0f", 0)), 20, 150.0f, "150" },
        { "preferred numbers", Make(new CCTRLRenard("a", "a", "Hz", 20, 20000, CCTRLRenard::R10, 1, &s_Blind, false, "%.1f", 0)), 2, 31.5f, "31.5" },
        { "table", Make(new CCTRLTable("a", "a", "", 2, &s_Blind, false, "#3.1", vTable, 48000.0f)), 2, 4.0f, "4.0" },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_aWhat);
        CCTRLController& ctrl = *c.m_pCtrl;
        float fValue = -1.0f;
        CHECK(ctrl.MapFaderPosToValue(c.m_lPosition, fValue));
        // doctest adds 1 to the magnitude before it applies epsilon, so rows that expect 0 still
        // have a tolerance
        CHECK(fValue == doctest::Approx(c.m_fValue).epsilon(1e-5));
        CHECK(Text(ctrl, c.m_lPosition) == c.m_sText);
        // The last failing position is kept instead of a check per position, so a broken scale
        // gives one failure that names a position
        long lLost = -1, lUnread = -1;
        for (long p = 0; p <= ctrl.GetMaxPosition(); ++p) {
            // fBack starts far outside these scales, so a mapping that leaves it alone counts as a
            // mismatch
            float fShown, fBack = -1e9f;
            long lBack = -1;
            ctrl.MapFaderPosToValue(p, fShown);
            ctrl.MapValueToFaderPos(fShown, lBack);
            ctrl.MapFaderPosToValue(lBack, fBack);
            // Values are compared, not positions, because rounding can give several positions one
            // value: both 237 and 240 of "rounded to the top" are 127. The comparison can be
            // exact, as both sides come from the same mapping.
            if (fBack != fShown)
                lLost = p;
            // Texts likewise only have to lead to a position that shows the same text
            const std::string sText = Text(ctrl, p);
            if (!ctrl.MapStringToFaderPos(sText.c_str(), lBack) || Text(ctrl, lBack) != sText)
                lUnread = p;
        }
        CHECK(lLost == -1);
        CHECK(lUnread == -1);
        CHECK(!ctrl.MapFaderPosToValue(ctrl.GetMaxPosition() + 1, fValue));
    }
}

TEST_CASE("Test oscillator table: sizes, and a typed value that is not in it shows exactly until the fader moves")
{
    CRecorder recorder;
    // Declared after the recorder, so the tables are destroyed before the delegate they point to
    const std::unique_ptr<CCTRLTable> pTable(CCTRLTable::CreateTestOscTable(&recorder, 48000.0f)),
        pRates(CCTRLTable::CreateAutoFilterTable(&recorder, 48000.0f));
    pTable->SetIndex(1);
    CHECK(pTable->GetMaxPosition() == 225);
    CHECK(pRates->GetMaxPosition() == 489);
    // 441 falls on the position whose own entry is 450, as the end of this case shows, yet value
    // and text stay at 441
    CHECK(pTable->SetValueFromString("441", CCTRLController::kModeHostText));
    CHECK(pTable->GetValue() == 441.0f);
    CHECK(Text(*pTable, pTable->GetPosition()) == "441.00");
    // The position stays the same, so there is no "dirty" or "hint", but the new value must still
    // be reported
    for (const float f : { 445.0f, 450.0f }) { // at the same position
        recorder.Take();
        CHECK(pTable->SetValue(f, CCTRLController::kModeHost, nullptr, -1, kSourceUser));
        CHECK(pTable->GetValue() == f);
        CHECK(recorder.Take() == "show remember1 change1 ");
    }
    // One step up and one back drops the typed 441, and the position gives its own 450 again
    pTable->SetValue(441.0f, CCTRLController::kModeHost, nullptr, -1, kSourceUser);
    pTable->SetFaderPosition(pTable->GetPosition() + 1, CCTRLController::kModeHost, nullptr, -1, kSourceUser, false);
    pTable->SetFaderPosition(pTable->GetPosition() - 1, CCTRLController::kModeHost, nullptr, -1, kSourceUser, false);
    CHECK(pTable->GetValue() == 450.0f);
    // Half of the 48000 that the table was created with is already refused
    CHECK(!pTable->SetValueFromString("24000", CCTRLController::kModeHostText));
}

TEST_CASE("A change: reports in order, snapping, and what stays silent")
{
    CRecorder recorder;
    CCTRLLinear ctrl("a", "a", "", 0, 10, 10, &recorder, false, "%f", 0);
    ctrl.SetIndex(3);
    recorder.Take();
    // Ends with Take(), so each call returns the reports of its own move only
    const auto Set = [&](CCTRLController& c, long p, long lMode, EventSource eSource) {
        c.SetFaderPosition(p, lMode, nullptr, -1, eSource, false);
        return recorder.Take();
    };
    CHECK(Set(ctrl, 5, CCTRLController::kModeHost, kSourceAutomation) == "dirty show hint2 remember3 change3 ");
    // Under kModeHost a move to the position already held is silent; under kModeHostText it is
    // shown and reported again
    CHECK(Set(ctrl, 5, CCTRLController::kModeHost, kSourceAutomation) == "");
    CHECK(Set(ctrl, 5, CCTRLController::kModeHostText, kSourceAutomation) == "show remember3 change3 ");
    // 99 is beyond the end and is held at 10; this move by a rule reports no "dirty"
    CHECK(Set(ctrl, 99, CCTRLController::kModeRule, kSourceRule) == "show hint3 remember3 change3 ");
    CHECK(ctrl.GetValue() == 10.0f);
    ctrl.m_bSoftMute = true;
    // The mute comes before the change is announced
    CHECK(Set(ctrl, 1, CCTRLController::kModeHost, kSourceUser) == "dirty show hint3 remember3 mute change3 ");

    CCTRLMenu menu("m", "m", "", &recorder, 0, std::vector<char const*>{ "Low Cut", "High Cut", "Band", "Notch" });
    // Entries 1 and 2 can't be chosen from here on, so a move to them has to go on to another
    // entry
    menu.EnableSelection(1, false, true);
    menu.EnableSelection(2, false, true);
    // Snapping follows the direction of travel, not the distance: from 0 to 1 ends at 3 although 0
    // is nearer, and from 3 to 2 ends at 0
    const struct
    {
        long m_lFrom, m_lTo, m_lExpected;
    } aSnaps[] = { { 0, 1, 3 }, { 3, 2, 0 }, { 0, 2, 3 }, { 0, 3, 3 } };
    for (const auto& s : aSnaps) {
        Set(menu, s.m_lFrom, CCTRLController::kModeHost, kSourceUser);
        Set(menu, s.m_lTo, CCTRLController::kModeHost, kSourceUser);
        CHECK(menu.GetPosition() == s.m_lExpected);
    }
}

// Something changes while a reader computes the value
class COvertaken : public CCTRLController
{
public:
    explicit COvertaken(CCTRLDelegate* p) : CCTRLController("a", "a", "", 10, p, false, "%f", 0) {}
    bool MapFaderPosToValue(long p, float& fValue) const override
    {
        // Worked out before the change runs, so the caller gets a result that is already out of
        // date
        fValue = m_fScale * float(p);
        // The hook is emptied before it is called, because it moves the fader itself and a mapping
        // during that move would otherwise run it again
        if (m_Change)
            std::exchange(m_Change, nullptr)();
        return true;
    }
    float m_fScale = 1.0f;
    // Runs once, inside the next mapping; mutable because the mapping is const
    mutable std::function<void()> m_Change;
};

TEST_CASE("A value computed for something older never replaces a newer one")
{
    CRecorder recorder;
    COvertaken ctrl(&recorder);
    // kModeHostText, since the second change below sets position 4 while it is already held, which
    // kModeHost would pass over in silence
    const auto Set = [&](long p) {
        ctrl.SetFaderPosition(p, CCTRLController::kModeHostText, nullptr, -1, kSourceUser, false);
    };
    Set(3);
    // The read works out 3 for position 3, then the fader goes to 5 before the read ends. If the
    // read stored its 3 afterwards, the next one would return it.
    ctrl.m_Change = [&] { Set(5); };
    // The result is ignored, as only what later reads return is at issue
    ctrl.GetValue();
    CHECK(ctrl.GetValue() == 5.0f);
    Set(4);
    // The overtaken read has 4 * 1 = 4, the new value is 4 * 2 = 8. Comparing positions before and
    // after would not reveal the change, as both are 4.
    ctrl.m_Change = [&] { // the same position comes to mean another value
        ctrl.m_fScale = 2.0f;
        Set(4);
    };
    ctrl.GetValue();
    CHECK(ctrl.GetValue() == 8.0f);
}

TEST_CASE("When two threads move a fader at once, the value that it shows is in effect")
{
    // Stands for a receiver that takes its time: it reads the value first and puts it into effect
    // last
    struct CSlow : CCTRLBlindDelegate
    {
        void ControlChange(long) override
        {
            const float fValue = m_pCtrl->GetValue();
            // Only 3 starts the second thread, so the notification for 7 doesn't start another.
            // The join waits for that thread's whole move, so SetFaderPosition must not hold a
            // lock during this call that the other move needs.
            if (fValue == 3.0f) // overtaken before it is done
                std::thread([this] {
                    m_pCtrl->SetFaderPosition(7, CCTRLController::kModeHost, nullptr, -1, kSourceAutomation, false);
                }).join();
            // The overtaken call writes its old 3 here after the fader has reached 7, so another
            // notification has to follow to put 7 into effect
            m_fInEffect = fValue;
        }
        CCTRLController* m_pCtrl = nullptr;
        float m_fInEffect = 0.0f;
    } slow;
    CCTRLLinear ctrl("a", "a", "", 0, 10, 10, &slow, false, "%f", 0);
    // The two need each other's address, so this is set after construction but before the first
    // move, which uses it
    slow.m_pCtrl = &ctrl;
    ctrl.SetIndex(1);
    ctrl.SetFaderPosition(3, CCTRLController::kModeHost, nullptr, -1, kSourceUser, false);
    CHECK(ctrl.GetValue() == 7.0f);
    CHECK(slow.m_fInEffect == 7.0f);
}

TEST_CASE("Values that are not numbers, and texts, in any locale")
{
    CRecorder recorder;
    CCTRLLog ctrl("a", "a", "Hz", 20, 20000, 1000, &recorder, false, "%.1f", 3);
    ctrl.m_pSpecialText = "Off";
    ctrl.m_fSpecialValue = 20.0f;
    // Null if the locale is missing, and then the numeric locale stays as it was
    const char* pOld = std::setlocale(LC_NUMERIC, "de_DE.UTF-8"); // only where it is installed
    // A negative value marks a text that must be refused. Point and comma both count as decimal
    // separators, "of" is enough for the special text "Off", and "2 kHz" counts as 2, which ends
    // at the bottom of the scale.
    const struct
    {
        char m_aText[12];
        float m_fValue;
    } aCases[] = {
        { "1000.5", 1000.0f }, { "1000,5", 1000.0f }, { "nan", -1.0f },   { "inf", -1.0f },
        { "abc", -1.0f },      { "of", 20.0f },       { "2 kHz", 20.0f },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_aText);
        // Back to about 632 each time, so a result left by the row before can't pass for this one
        ctrl.SetFaderPosition(500, CCTRLController::kModeHost, nullptr, -1, kSourceUser, false);
        const float fBefore = ctrl.GetValue();
        CHECK(ctrl.SetValueFromString(c.m_aText, CCTRLController::kModeHostText) == (c.m_fValue >= 0.0f));
        // Typed values land on the grid: position 566 is about 998, the closest to 1000. After a
        // refused text the old value must remain.
        CHECK(std::abs(ctrl.GetValue() - (c.m_fValue >= 0.0f ? c.m_fValue : fBefore)) < 6.0f);
    }
    CHECK(!ctrl.SetValue(NAN, CCTRLController::kModeHost, nullptr, -1, kSourceUser));
    CHECK(Text(ctrl, 1) == "20.1");
    // Reached even after failed checks, since CHECK goes on where REQUIRE would leave the case
    // with the locale still switched
    if (pOld)
        std::setlocale(LC_NUMERIC, "C");
}

TEST_CASE("Formatters and mappers read back what they show")
{
    CRecorder recorder;
    CCTRLLog ctrl("a", "a", "Hz", 0.02f, 20000, 2000, &recorder, false, "%f", 0);
    // Uses whatever formatter or mapper the controller has at the time of the call. Neighbouring
    // positions are about 0.7 % apart, hence the tolerance of 1 %.
    const auto Check = [&](const char* pShown, double dValue) {
        long p = 0;
        float f = 0.0f;
        CAPTURE(std::string(pShown));
        CHECK(ctrl.MapStringToFaderPos(pShown, p));
        ctrl.MapFaderPosToValue(p, f);
        CHECK(f == doctest::Approx(dValue).epsilon(0.01));
    };
    ctrl.m_pFormatter = std::make_unique<CCTRLPrefixNumberFormatter>("Hz", 1.0f, 3);
    char aText[32], aUnit[32];
    const struct
    {
        float m_fValue;
        char m_aText[8], m_aUnit[8];
    } aShown[] = { { 440.0f, "440", "Hz" }, { 1500.0f, "1.50", "kHz" }, { 3000.0f, "3.0", "kHz" },
                   { 0.5f, "500", "mHz" },  { 0.0f, "0.0", "Hz" },      { -5.0f, "-5.0", "Hz" },
                   { 1e6f, "1.0", "MHz" } };
    for (const auto& s : aShown) {
        // The unit must be asked for after the value: GetUnitString gets no number, yet its prefix
        // has to match the one just formatted
        ctrl.m_pFormatter->MakeValueString(aText, sizeof aText, s.m_fValue);
        ctrl.GetUnitString(aUnit, sizeof aUnit);
        CHECK(std::string(aText) == s.m_aText);
        CHECK(std::string(aUnit) == s.m_aUnit);
    }
    Check("1.50 kHz", 1500.0);
    Check("440", 440.0);
    ctrl.m_pStringMapper = std::make_unique<CCTRLMapperFloatDisplay>(&ctrl);
    Check("1.50 k", 1500.0);
    Check("50.0 m", 0.05);
    CHECK(Text(ctrl, 0) == "20.0 m");

    // Position 150 is -1 + 150 * 2 / 200 = 0.5, shown as 50
    CCTRLLinear share("a", "a", "", -1, 1, 200, &recorder, false, "%.0f", 0);
    share.m_pStringMapper = std::make_unique<CCTRLMapperDisplayPercentage>(&share);
    CHECK(Text(share, 0) == "-100");
    CHECK(Text(share, 150) == "50");
    // Note 60 is C3 in this numbering, so 61 is C#3, and 0, five octaves lower, is C-2
    CCTRLNoteNumberFormatter notes(false);
    notes.MakeValueString(aText, sizeof aText, 61.0f);
    CHECK(std::string(aText) == "C#3 (61)");
    CHECK_THROWS_AS(notes.MakeValueString(aText, sizeof aText, 500.0f), std::out_of_range);
    // 2.0 is the value at 0 dB, so -6.02 dB reads as 2 * 10^(-6.02 / 20), about 1.0
    CCTRLDecibelNumberFormatter decibels(2.0f);
    const struct
    {
        CCTRLValueStringFormatter& m_Formatter;
        char const* m_pText;
        float m_fValue;
    } aRead[] = { { notes, "C#3 (61)", 61.0f },
                  { notes, "c-2", 0.0f },
                  { notes, "61", 61.0f },
                  { decibels, "-6.02 dB", 1.0f },
                  { decibels, "-inf", 0.0f } };
    for (const auto& r : aRead) {
        CAPTURE(std::string(r.m_pText));
        float f = -1.0f;
        CHECK(r.m_Formatter.ReadValue(r.m_pText, f));
        CHECK(f == doctest::Approx(r.m_fValue).epsilon(0.001));
    }
    float f;
    CHECK(!notes.ReadValue("H3", f));
}

TEST_CASE("Display names take the form that fits")
{
    CNamedObj name("Frequency", "Freq");
    // n is the buffer size with the terminating zero and may not exceed the 40 bytes here.
    // "Frequency" needs 10, so 9 gives the short name.
    const auto Get = [&](unsigned long n) {
        char a[40];
        name.GetName(a, n);
        return std::string(a);
    };
    CHECK(Get(9) == "Freq");
    name.m_pNamePrefix = "Band 1";
    name.m_pShortNamePrefix = "B1";
    CHECK(Get(32) == "Band 1 Frequency");
    // One byte short, the full form loses its last letter instead of giving way to a shorter one
    CHECK(Get(16) == "Band 1 Frequenc");
    // The prefix is shortened before the name: "Band 1 Freq" would fit into 14 as well
    CHECK(Get(14) == "B1 Frequency");
    CHECK(Get(10) == "B1 Freq");
    // The sharp sign takes three bytes in UTF-8 and only two are left after "Wet ", so it is
    // dropped whole
    name = CNamedObj("Wet \u266F");
    CHECK(Get(7) == "Wet "); // never half a character
}

TEST_CASE("Menus: entries by value, by name and by part of it")
{
    CCTRLMenu menu("m", "m", "", &s_Blind, 0, std::vector<char const*>{ "Low Cut", "High Cut", "Band" });
    long p;
    // 1.5 goes to entry 1, not up to 2; a value that isn't found still sets the position to 0
    const struct
    {
        float m_fValue;
        bool m_bFound;
        long m_lPosition;
    } aValues[] = { { 1.4f, true, 1 }, { 1.5f, true, 1 }, { 5.0f, false, 0 }, { NAN, false, 0 } };
    for (const auto& v : aValues) {
        CHECK(menu.MapValueToFaderPos(v.m_fValue, p) == v.m_bFound);
        CHECK(p == v.m_lPosition);
    }
    CHECK((menu.MapStringToFaderPos("high cut", p) && p == 1));
    // Both "Low Cut" and "High Cut" contain it, and the first one wins
    CHECK((menu.MapStringToFaderPos("cut", p) && p == 0));
    CHECK(!menu.MapStringToFaderPos("peak", p));

    CCTRLMenu steps("s", "s", "", &s_Blind, 0,
                    std::vector<std::pair<char const*, float>>{ { "-2 Oct", -24.0f },
                                                                { "-21 s", -21.0f },
                                                                { "-20 s", -20.0f },
                                                                { "-1 Oct", -12.0f },
                                                                { "-1 s", -1.0f },
                                                                { "None", 0.0f },
                                                                { "+1 s", 1.0f },
                                                                { "+2 Octaves", 24.0f } });
    CCTRLMenu slopes("s", "s", "dB/Oct", &s_Blind, 0, std::vector<char const*>{ "1/6", "16", "6", "0\u00A0x" });
    // A whole number beats a longer one that starts with it, so "-2" finds "-2 Oct" and not "-21
    // s", which comes right after it. A missing sign counts as plus, a typed unit is ignored, and
    // a plain space matches a no-break space. "6" must find its own entry although "1/6" and "16"
    // come first and contain it.
    const struct
    {
        CCTRLMenu& m_Menu;
        char m_aTyped[16];
        std::string m_sShown;
    } aTyped[] = { { steps, "1 s", "+1 s" },     { steps, "1", "+1 s" },     { steps, "+1", "+1 s" },
                   { steps, "-1", "-1 s" },      { steps, "-2", "-2 Oct" },  { steps, "2 octave", "+2 Octaves" },
                   { steps, "1s", "+1 s" },      { steps, "0", "None" },     { steps, "-", "-2 Oct" },
                   { slopes, "6 dB/Oct", "6" },  { slopes, "6dB/oct", "6" }, { slopes, "1", "1/6" },
                   { slopes, "0 x", "0\u00A0x" } };
    for (const auto& t : aTyped) {
        CAPTURE(t.m_aTyped);
        CHECK(t.m_Menu.MapStringToFaderPos(t.m_aTyped, p));
        CHECK(Text(t.m_Menu, p) == t.m_sShown);
    }
    CCTRLText text("t", "t", "", &s_Blind, "Piano");
    CHECK(Text(text, 0) == "Piano");
}
