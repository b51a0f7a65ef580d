/*
 * Tests the whole instrument and its eight small relatives through what a host can do: set
 * parameters, save and load settings, send MIDI and render notes. Values and SettingOf take
 * snapshots of parameters and of saved bytes, which are compared before and after an action or
 * between two instances. Older settings are made by patching a current one with Put and PutSlot
 * and go in through Load, which gives 0 when they are accepted. The entries of kMatrixMenu and
 * kVectorMenu are commands that act as soon as they are set, and Idle is called between copying a
 * whole matrix or envelope and pasting it.
 */
#include "../Player.h"
#include "instruments/vela2/Vela2Params.h"
#include "platform/Collections.h"
#include <cstring>
#include <limits>
#include <tuple>
#include <doctest/doctest.h>

using namespace Vela2Param;

CPlugInShell* NewInstanceCVela2Shell();
CPlugInShell* NewInstanceCVela2Shell_67();
CPlugInShell* NewInstanceCVela2Shell_68();
CPlugInShell* NewInstanceCVela2Shell_69();
CPlugInShell* NewInstanceCVela2Shell_70();
CPlugInShell* NewInstanceCVela2Shell_71();
CPlugInShell* NewInstanceCVela2Shell_72();
CPlugInShell* NewInstanceCVela2Shell_73();
CPlugInShell* NewInstanceCVela2Shell_74();

// Both ends are included. Tests compare these floats exactly, so a parameter has to return to the
// very same value, not just close to it.
static std::vector<float> Values(CTestPlugIn& plugIn, long lFirst = 1, long lLast = kMacroSelection)
{
    std::vector<float> v;
    for (long l = lFirst; l <= lLast; ++l)
        v.push_back(plugIn->CtrlValue(l));
    return v;
}

// What a macro moves may push others out of its way; they have to come back too
TEST_CASE("Vela2: a macro that goes to either end and back leaves every parameter as it was")
{
    CTestPlugIn plugIn(NewInstanceCVela2Shell(), 0);
    const std::vector<float> vBefore = Values(plugIn);
    for (long l = kMacroCutoff; l <= kMacroRelease; ++l) {
        CAPTURE(l);
        bool bMoved = false;
        for (float f : { -1.0f, 1.0f, 0.5f }) {
            CAPTURE(f);
            plugIn->CtrlSetValue(l, f);
            bMoved = bMoved || Values(plugIn) != vBefore;
            plugIn->CtrlSetValue(l, 0.0f);
            CHECK(Values(plugIn) == vBefore);
        }
        // A macro without any effect would pass the comparisons above, so at least one of the
        // positions must have moved something.
        CHECK(bMoved);
    }
}

TEST_CASE("Vela2: a parameter that people move under a macro stays there and goes on from there")
{
    CTestPlugIn plugIn(NewInstanceCVela2Shell(), 0);
    plugIn->CtrlSetValue(kMacroCutoff, 0.5f);
    plugIn->CtrlSetValue(kCutoff1, 0.7f);
    CHECK(plugIn->CtrlValue(kCutoff1) == doctest::Approx(0.7f));
    plugIn->CtrlSetValue(kMacroCutoff, 0.0f);
    CHECK(plugIn->CtrlValue(kCutoff1) == doctest::Approx(0.2f)); // half the way from 0 to 1 less

    // It stays on its side of the centre, or right there
    constexpr long kVia = kAmountVia + 5 * kPerRoute;
    // Here kVia hides the parameter of that name and means the second amount of the sixth route.
    // 0.3 at a depth of 0.4 becomes 0.4 at 0.5. Back at 0 it would be 0.3 - 0.4 = -0.1, but it
    // stops at the centre. The second case mirrors this, and 0 has no side to move to.
    for (auto [fSet, fMore, fNone] : { std::tuple(0.3f, 0.4f, 0.0f), { -0.3f, -0.4f, 0.0f }, { 0.0f, 0.0f, 0.0f } }) {
        CAPTURE(fSet);
        plugIn->CtrlSetValue(kMacroModDepth, 0.4f);
        plugIn->CtrlSetValue(kVia, fSet);
        plugIn->CtrlSetValue(kMacroModDepth, 0.5f);
        CHECK(plugIn->CtrlValue(kVia) == doctest::Approx(fMore));
        plugIn->CtrlSetValue(kMacroModDepth, 0.0f);
        CHECK(plugIn->CtrlValue(kVia) == doctest::Approx(fNone));
    }
}

TEST_CASE("Vela2: the mix of the oscillators stays in its triangle, and the levels show it")
{
    CTestPlugIn plugIn(NewInstanceCVela2Shell(), 0);
    // The triangle has the corners (0, 0.577), (1, 0) and (1, 1.1547), and at a corner one
    // oscillator has it all. Y may go from 0.577 * (1 - X) to 0.577 * (1 + X), so at X = 0 the
    // first case's 1.0 is pulled to 0.577. X is set first because it decides this range.
    const struct
    {
        float m_fX, m_fY, m_fInside, m_afLevels[3];
    } aCases[] = { { 0.0f, 1.0f, 0.577f, { 0, 100, 0 } },
                   { 1.0f, 0.0f, 0.0f, { 0, 0, 100 } },
                   { 1.0f, 1.1547f, 1.1547f, { 100, 0, 0 } } };
    for (const auto& c : aCases) {
        CAPTURE(c.m_fX);
        plugIn->CtrlSetValue(kOscX, c.m_fX);
        plugIn->CtrlSetValue(kOscY, c.m_fY);
        CHECK(plugIn->CtrlValue(kOscY) == doctest::Approx(c.m_fInside).epsilon(0.01));
        for (int i = 0; i < 3; ++i)
            CHECK(std::abs(plugIn->CtrlValue(kOsc1Level + i) - c.m_afLevels[i]) < 0.5f);
    }
}

TEST_CASE("Vela2: a matrix goes from one instance to another, whatever stood there")
{
    enum { kClear = 1, kCopy, kPaste };
    CTestPlugIn from(NewInstanceCVela2Shell(), 1), to(NewInstanceCVela2Shell(), 0);
    for (auto [l, f] : { std::pair(long(kTarget), 19.0f),
                         { kSource + kPerRoute, 0.0f },
                         { kTarget + kPerRoute, 41.0f }, // only surround has it
                         { kSource, 0.0f },
                         { kVia, 15.0f },
                         { kAmount, -0.4f },
                         { kAmountVia, 0.3f },
                         { kViaInvert, 1.0f },
                         { kRouteBypass + 2, 1.0f } })
        from->CtrlSetValue(l, f);
    // This instance gets a route that is at odds with what comes: the copied source 0 is an LFO,
    // which can't reach target 24. A paste that sets one menu after the other passes through such
    // pairs and still has to end with the copied values.
    to->CtrlSetValue(kVia, 0.0f);
    to->CtrlSetValue(kSource, 7.0f);
    to->CtrlSetValue(kTarget, 24.0f); // which no LFO can reach
    from->CtrlSetValue(kMatrixMenu, kCopy);
    to->Idle(); // offers to paste
    to->CtrlSetValue(kMatrixMenu, kPaste);
    // A matrix lies in two ranges of numbers: the routes, up to kLfo1Wave, and their switches,
    // from kRouteBypass to kBendDown.
    const auto matrix = [](CTestPlugIn& p) {
        return std::pair(Values(p, kTarget, kLfo1Wave - 1), Values(p, kRouteBypass, kBendDown - 1));
    };
    CHECK(matrix(to) == matrix(from));
    to->CtrlSetValue(kMatrixMenu, kClear);
    CHECK(to->CtrlValue(kTarget) == 0.0f);
    CHECK(to->CtrlValue(kSource + kPerRoute) == to->CtrlValue(kSource));
    CHECK(to->CtrlValue(kMatrixMenu) == 0.0f); // a button
}

TEST_CASE("Vela2: the vector envelope is set out, evened, copied and shown to editors")
{
    enum { kInsert = 2, kCopyPoint, kPasteToAll = 5, kAverage, kInit8, kClear = 9, kCopy, kPaste };
    CTestPlugIn plugIn(NewInstanceCVela2Shell(), 0);
    // Property 1000 is the number of points. Property 1001 holds a dictionary for each point, with
    // its time as text and the unit apart.
    const auto points = [](CTestPlugIn& p) { return LongFromKolxNumber(p->GetProperty(MakePropertyID(1000))); };
    const auto time = [&](long i) {
        const VXPlugInUserDataCpp_Dictionary all(plugIn->GetProperty(MakePropertyID(1001)));
        const VXPlugInUserDataCpp_Dictionary point(all.GetObject(i));
        return std::string(KolxStringUTF8(point.GetString("Value"))) + KolxStringUTF8(point.GetString("Unit"));
    };
    CHECK(points(plugIn) == 3);
    CHECK(time(0) == "---");

    plugIn->CtrlSetValue(kTime, 280.0f);
    plugIn->CtrlSetValue(kVectorMenu, kInsert);
    plugIn->CtrlSetValue(kVectorMenu, kAverage); // which lies between those that the knob can show
    CHECK(time(1) == time(2));
    CHECK(time(1) == time(3));

    // Eight points share the loop evenly, 100 / 8 = 12.5 percent each.
    plugIn->CtrlSetValue(kVectorMenu, kInit8);
    CHECK(points(plugIn) == 8);
    CHECK(plugIn->CtrlValue(kLoopMode) == 1.0f);
    CHECK(plugIn->CtrlValue(kSelectPoint) == 0.0f);
    CHECK(time(3) == "12.5%"); // of the loop, which lasts a whole note

    plugIn->CtrlSetValue(kLoopRate, 0.0f);
    // Point 2 is made to differ first, as times that were equal anyway would prove nothing. The
    // averaging has to leave the selection where it was.
    plugIn->CtrlSetValue(kSelectPoint, 2.0f);
    plugIn->CtrlSetValue(kTime, 1000.0f);
    CHECK(time(2) != time(3));
    plugIn->CtrlSetValue(kVectorMenu, kAverage);
    CHECK(time(2) == time(3));
    CHECK(plugIn->CtrlValue(kSelectPoint) == 2.0f);

    // kPadX shows the selected point, so reading it at point 5 tells whether the paste reached a
    // point other than the copied one.
    plugIn->CtrlSetValue(kPadX, 0.5f);
    plugIn->CtrlSetValue(kVectorMenu, kCopyPoint);
    plugIn->CtrlSetValue(kVectorMenu, kPasteToAll);
    plugIn->CtrlSetValue(kSelectPoint, 5.0f);
    CHECK(plugIn->CtrlValue(kPadX) == 0.5f);

    // Notification 1000 adds a point and 1001 removes one. A place needs both segment and time;
    // with the segment alone nothing may change.
    VXPlugInUserDataCpp_Dictionary place;
    place.SetValueForKey(KolxAdopt(KolxNumberWithLong(4)).Get(), "segment");
    plugIn->Notify(1000, place); // no time: nothing
    CHECK(points(plugIn) == 8);
    place.SetValueForKey(KolxAdopt(KolxNumberWithFloat(0.5f)).Get(), "time");
    plugIn->Notify(1000, place);
    CHECK(points(plugIn) == 9);
    plugIn->Notify(1001, place);
    CHECK(points(plugIn) == 8);

    plugIn->CtrlSetValue(kVectorMenu, kCopy);
    const std::vector<float> vBefore = Values(plugIn, kPadX, kVectorMode);
    plugIn->CtrlSetValue(kVectorMenu, kClear);
    CHECK(points(plugIn) == 3);
    CHECK(plugIn->CtrlValue(kPadX) == 0.0f);
    plugIn->Idle();
    plugIn->CtrlSetValue(kVectorMenu, kPaste);
    CHECK(Values(plugIn, kPadX, kVectorMode) == vBefore);
}

// Settings

template <class T> static void Put(std::vector<char>& v, size_t uAt, T value)
{
    // The offset counts bytes and may not suit the alignment of T, hence memcpy. Nothing checks
    // the size, so the caller has to see to it that the value fits into v.
    std::memcpy(v.data() + uAt, &value, sizeof value);
}
// The values follow a header of 24 bytes and take four bytes each, so slot 130 is at 24 + 520 =
// 544. In the header the tests change the size at 0, the version at 4 and the number of values at
// 8.
static void PutSlot(std::vector<char>& v, long lSlot, float f) { Put(v, size_t(24 + 4 * lSlot), f); }
static long Load(CTestPlugIn& plugIn, std::vector<char> const& v)
{
    return plugIn->SetSettings(v.data(), long(v.size()), 0, nullptr);
}

TEST_CASE("Vela2: loops of older settings play as they did, also when the same setting comes again")
{
    // The version decides how the modes are read. The row of version 4 comes through unchanged,
    // while in version 3 a loop of 2 becomes 1 and the vector mode 1 turns into 3, and in version
    // 2 a loop of 3 becomes 2 and a stop of 1 becomes 0.
    const struct
    {
        int m_iVersion;
        float m_fLoop, m_fStop, m_fLoopSeg, m_fSustainSeg, m_fVector, m_afExpected[3]; // loop, stop, vector
    } aCases[] = {
        { 4, 1, 1, 0, 1, 1, { 1, 1, 1 } }, { 3, 0, 1, 0, 1, 0, { 0, 0, 1 } }, { 3, 1, 0, 0, 1, 1, { 0, 1, 3 } },
        { 3, 2, 1, 0, 1, 1, { 1, 1, 3 } }, { 2, 3, 1, 2, 1, 1, { 2, 0, 3 } },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_iVersion);
        CAPTURE(c.m_fLoop);
        CTestPlugIn plugIn(NewInstanceCVela2Shell(), 0);
        std::vector<char> v = SettingOf(*plugIn);
        Put(v, 4, uint16_t(c.m_iVersion));
        for (auto [lSlot, f] : { std::pair(130L, c.m_fLoop),
                                 { 135, c.m_fStop },
                                 { 132, c.m_fLoopSeg },
                                 { 129, c.m_fSustainSeg },
                                 { 141, c.m_fVector } })
            PutSlot(v, lSlot, f);
        // v stays the same, so the second load has to translate it afresh, whatever the first one
        // left in the plug-in.
        for (int i = 0; i < 2; ++i) {
            REQUIRE(Load(plugIn, v) == 0);
            CHECK(plugIn->CtrlValue(kLoopMode) == c.m_afExpected[0]);
            CHECK(plugIn->CtrlValue(kStopMode) == c.m_afExpected[1]);
            CHECK(plugIn->CtrlValue(kVectorMode) == c.m_afExpected[2]);
        }
    }
}

TEST_CASE("Vela2: settings with fewer parameters, without chunks or cut off restore as far as they go")
{
    CTestPlugIn saved(NewInstanceCVela2Shell(), 0);
    for (auto [l, f] :
         { std::pair(long(kPadX), 0.5f), { kDisplay, 1.0f }, { kEndSeg, 9.0f }, { kTarget, 18.0f }, { kAmount, 0.5f } })
        saved->CtrlSetValue(l, f);
    const std::vector<char> vWhole = SettingOf(*saved);

    SUBCASE("no chunks: the points stand behind the values, and the filter's modulation counted from its amount")
    {
        // Header, 190 values and 300 bytes of points make 24 + 760 + 300 = 1084 bytes; the rest is
        // cut off, and the size in the header has to follow.
        std::vector<char> v(vWhole.begin(), vWhole.begin() + 24 + 4 * 190 + 300);
        Put(v, 0, uint32_t(v.size()));
        PutSlot(v, 35, 0.2f);
        CTestPlugIn plugIn(NewInstanceCVela2Shell(), 0);
        REQUIRE(Load(plugIn, v) == 0);
        CHECK(plugIn->CtrlValue(kPadX) == 0.5f);
        // The amount 0.5 with 0.2 in slot 35 comes to 0.5 * (0.2 - 1) = -0.4. In the next subcase
        // the same rule with 0 gives -0.5.
        CHECK(plugIn->CtrlValue(kAmount) == doctest::Approx(-0.4f));
    }
    SUBCASE("150 values: the others go to their defaults")
    {
        std::vector<char> v(vWhole.begin(), vWhole.begin() + 24 + 4 * 150);
        Put(v, 0, uint32_t(v.size()));
        Put(v, 8, uint32_t(150));
        CTestPlugIn plugIn(NewInstanceCVela2Shell(), 0);
        // Both are moved away from their defaults first, or a parameter that the load leaves alone
        // would look like a restored one.
        plugIn->CtrlSetValue(kEndSeg, 12.0f);
        plugIn->CtrlSetValue(kDisplay, 1.0f);
        REQUIRE(Load(plugIn, v) == 0);
        CHECK(plugIn->CtrlValue(kEndSeg) == 2.0f);
        CHECK(plugIn->CtrlValue(kDisplay) == 0.0f);
        CHECK(plugIn->CtrlValue(kAmount) == 0.5f * (0.0f - 1.0f));
    }
    SUBCASE("points that are no numbers")
    {
        std::vector<char> v = vWhole;
        // The last 320 bytes are taken as 80 floats; NAN is a float, so a step of 4 fills them
        // without gaps. The load accepts them, but they mustn't reach the sound.
        for (size_t u = v.size() - 320; u < v.size(); u += 4)
            Put(v, u, NAN);
        CTestPlugIn plugIn(NewInstanceCVela2Shell(), 0);
        REQUIRE(Load(plugIn, v) == 0);
        CHECK(std::isfinite(Peak(PlayNotes(plugIn, { { 0.0, 0.2, 60 } }, 0.3))));
    }
}

TEST_CASE("Vela2: a small instrument takes its own settings, and no others")
{
    CTestPlugIn basic(NewInstanceCVela2Shell_67(), 0), another(NewInstanceCVela2Shell_67(), 0);
    constexpr long kMix = kFirstEasy, kTuning = kMix + 1;
    basic->CtrlSetValue(kMix, 40.0f);
    basic->CtrlSetValue(kTuning, 70.0f);
    const std::vector<char> v = SettingOf(*basic);
    REQUIRE(Load(another, v) == 0);
    CHECK(Values(another, 1, kLastEasy) == Values(basic, 1, kLastEasy));

    std::vector<char> vOld = v; // of a time when the large one wrote it, with the controls in another order
    // 24 + 760 + 300 + 8 = 1092. The number of values is 8 bytes further on and the values begin
    // after 12, so the eighth is at 1092 + 12 + 28 = 1132. Loading has to bring it to the place
    // that the control has now.
    constexpr size_t kChunk = 24 + 4 * 190 + 300 + 8;
    vOld[7] = 0;
    Put(vOld, kChunk, uint32_t(0x4D414352));
    Put(vOld, kChunk + 8, int32_t(47));
    Put(vOld, kChunk + 12 + 4 * 7, 25.0f); // the mix was the eighth
    REQUIRE(Load(another, vOld) == 0);
    CHECK(another->CtrlValue(kMix) == 25.0f);

    CTestPlugIn mono(NewInstanceCVela2Shell_68(), 0), whole(NewInstanceCVela2Shell(), 0);
    // Other than 0 means refused: the setting of another small instrument, that of the large one,
    // and at last its own with slots 155 to 173 changed.
    CHECK(Load(mono, v) != 0);
    CHECK(Load(another, SettingOf(*whole)) != 0);
    std::vector<char> vOther = v;
    for (long lSlot = 155; lSlot < 174; ++lSlot) // the switches of the matrix
        PutSlot(vOther, lSlot, 1.0f);
    CHECK(Load(another, vOther) != 0);
}

TEST_CASE("Vela2: a small instrument starts where its controls stand")
{
    for (auto* pNew : { NewInstanceCVela2Shell_67, NewInstanceCVela2Shell_68, NewInstanceCVela2Shell_69,
                        NewInstanceCVela2Shell_70, NewInstanceCVela2Shell_71, NewInstanceCVela2Shell_72,
                        NewInstanceCVela2Shell_73, NewInstanceCVela2Shell_74 }) {
        CTestPlugIn plugIn(pNew(), 0);
        CAPTURE(plugIn->GetNameText());
        // Loading what was just saved must not change a byte. If the controls stood elsewhere than
        // the parameters they drive, the load would bring these in line and the second setting
        // would differ.
        const std::vector<char> v = SettingOf(*plugIn);
        REQUIRE(Load(plugIn, v) == 0);
        CHECK(SettingOf(*plugIn) == v);
    }
}

// Sounds

TEST_CASE("Vela2: each instrument has a sound of its own, as loud as the others, that ends when it says")
{
    std::vector<std::vector<double>> vSpectra;
    for (auto* pNew : { NewInstanceCVela2Shell, NewInstanceCVela2Shell_67, NewInstanceCVela2Shell_68,
                        NewInstanceCVela2Shell_69, NewInstanceCVela2Shell_70, NewInstanceCVela2Shell_71,
                        NewInstanceCVela2Shell_72, NewInstanceCVela2Shell_73, NewInstanceCVela2Shell_74 }) {
        CTestPlugIn plugIn(pNew(), 0);
        CAPTURE(plugIn->GetNameText());
        const double dTail = double(plugIn->GetRegionGate()) / 48000.0;
        // The note ends at 1 s and the tail after dTail more; the last 0.1 s is there to measure
        // the silence.
        const TSound out = PlayNotes(plugIn, { { 0.0, 1.0, 60 } }, 1.1 + dTail);
        const auto level = [&](double dFrom, double dTo) { // of both channels, in dB
            // The mean square of both channels. The tiny start value keeps silence finite: over
            // 0.1 s it gives about -240 dB.
            double d = 1e-20;
            for (auto const& v : out)
                for (size_t i = size_t(dFrom * 48000.0); i < size_t(dTo * 48000.0); ++i)
                    d += double(v[i] * v[i]);
            return 10.0 * std::log10(d / (2.0 * 48000.0 * (dTo - dFrom)));
        };
        CHECK(std::abs(level(0.1, 1.0) + 21.0) < 4.0);
        CHECK(level(1.0 + dTail, 1.1 + dTail) < level(0.1, 1.0) - 70.0);

        std::vector<double> vSpectrum; // of the partials, from an octave below
        double dSum = 0.0;
        for (int i = 1; i <= 16; ++i) {
            // 130.8128 Hz is key 48, an octave below the note, so sounds from down there count
            // too. Even i are the partials of the note itself. The window is half a second, from
            // 0.3 s on.
            vSpectrum.push_back(std::abs(Partial(out[0].data() + 14400, 24000, 130.8128 * i / 48000.0)));
            dSum += vSpectrum.back() * vSpectrum.back();
        }
        // Scaled to length 1, so that the sum of products below is the cosine between two spectra:
        // 1 for the same shape, however loud.
        for (double& d : vSpectrum)
            d /= std::sqrt(dSum);
        for (auto const& vOther : vSpectra) {
            double dAlike = 0.0;
            for (size_t i = 0; i < vOther.size(); ++i)
                dAlike += vSpectrum[i] * vOther[i];
            CHECK(dAlike < 0.999);
        }
        // Added after the comparison, so a spectrum never meets itself. Nine instruments make 36
        // pairs.
        vSpectra.push_back(vSpectrum);
    }
}

TEST_CASE("Vela2: a release that a route makes longer rings out, and no more than that is told")
{
    constexpr float kMax = 5.0f, kKeyboard = 6.0f;
    // The first source lengthens the release with a positive amount. With the keyboard the amount
    // is negative, so low keys ring longer, and key 0 is the extreme that the told time has to
    // cover.
    for (auto [fSource, fAmount, iKey] : { std::tuple(kMax, 0.5f, 48), { kKeyboard, -0.6f, 0 } }) {
        CAPTURE(fSource);
        CTestPlugIn plugIn(NewInstanceCVela2Shell(), 0);
        const long lPlain = plugIn->GetRegionGate();
        for (auto [l, f] :
             { std::pair(long(kTarget), 38.0f), { kSource, fSource }, { kVia, 0.0f }, { kAmount, fAmount } })
            plugIn->CtrlSetValue(l, f);
        const long lTail = plugIn->GetRegionGate();
        CHECK(lTail > lPlain);
        PlayNotes(plugIn, { { 0.0, 0.4, iKey } }, 0.4);
        // Velocity 0 ends the note at the first sample of this rendering, so positions in out
        // count from the release and can be compared with lTail.
        const TSound out = PlayNotes(plugIn, { { 0.0, 0.0, iKey, 0 } }, double(lTail) / 48000.0 + 0.1);
        // Exactly 0 from lTail on, but still something after a third of it: the told time is
        // neither too short nor far too long.
        CHECK(Peak(out[0], size_t(lTail)) == 0.0f);
        CHECK(Peak(out[0], size_t(lTail) / 3) > 1e-5f);
    }
}

TEST_CASE("Vela2: a song that is saved in its chorus has its own verse")
{
    CTestPlugIn song(NewInstanceCVela2Shell(), 0), other(NewInstanceCVela2Shell(), 0);
    const auto turn = [](CTestPlugIn& plugIn, std::initializer_list<std::pair<long, float>> values) {
        for (auto [l, f] : values)
            plugIn->CtrlSetValue(l, f);
    };
    // The mode goes first, since the values after it are meant for mode 0. What is read back
    // below, not what was set, is the verse to compare with, as the mix may have been moved into
    // its triangle.
    turn(song, { { kVectorMode, 0.0f }, { kOscX, 1.0f }, { kOscY, 1.1547f }, { kPadX, 0.6f }, { kPadY, -0.4f } });
    const std::vector<float> vVerse = Values(song, kOscX, kOscY), vPad = Values(song, kPadX, kPadY);
    const std::vector<char> vStart = SettingOf(*CTestPlugIn(NewInstanceCVela2Shell(), 0));
    for (const float fMode : { 0.0f, 1.0f, 2.0f, 3.0f }) {
        CAPTURE(fMode);
        turn(song, { { kVectorMode, fMode } });
        // Filled with other values before the load, so whatever the setting fails to bring would
        // show.
        turn(other, { { kVectorMode, 0.0f }, { kOscX, 0.2f }, { kPadX, 1.0f }, { kPadY, 1.0f } }); // tried before
        const std::vector<char> vSetting = SettingOf(*song);
        other->SetSettings(vSetting.data(), long(vSetting.size()), 0, nullptr);
        turn(other, { { kVectorMode, 0.0f } });
        CHECK(Values(other, kOscX, kOscY) == vVerse);
        CHECK(Values(other, kPadX, kPadY) == vPad);
    }
    // Settings of older versions don't tell: they mean the start sound's
    other->SetSettings(vStart.data(), long(vStart.size()), 0, nullptr);
    turn(other, { { kVectorMode, 0.0f } });
    CHECK(other->CtrlValue(kPadX) == 0.0f);
    CHECK(other->CtrlValue(kOscX) == doctest::Approx(0.667f).epsilon(0.01));
}

TEST_CASE("Vela2: a song that changes a route's menus together gets all of them, in any order")
{
    constexpr float kCutoff = 14, kEnv3Attack = 36, kGlideTime = 28, kLfo1 = 0, kVelocity = 7, kViaOff = 0,
                    kViaEnv1 = 17;
    constexpr long kLastRoute = kPerRoute * (kRoutes - 1);
    using TChange = std::vector<std::pair<long, float>>;
    const TChange verse{ { kTarget, kCutoff }, { kSource, kLfo1 }, { kVia, kViaEnv1 } };
    // The same three values in two orders. Not every source goes with every target, and the first
    // order sends the new target while the old source still stands; the second sends the source
    // first.
    const TChange aChorus[] = { { { kTarget, kEnv3Attack }, { kSource, kVelocity }, { kVia, kViaOff } },
                                { { kVia, kViaOff }, { kSource, kVelocity }, { kTarget, kEnv3Attack } } };
    CTestPlugIn plugIn(NewInstanceCVela2Shell(), 0);
    for (const TChange& chorus : aChorus)
        for (const TChange* p : { &verse, &chorus, &verse }) {
            for (auto [lMenu, fValue] : *p) {
                long l = -1;
                plugIn->GetController(int(lMenu))->MapValueToFaderPos(fValue, l);
                plugIn->CtrlSetFaderPosition(lMenu + kLastRoute, l, kSourceAutomation);
            }
            // Looked at when the three changes have come, not in between, because a value may have
            // to wait for its partner.
            for (auto [lMenu, fValue] : *p)
                CHECK(plugIn->CtrlValue(lMenu + kLastRoute) == fValue);
        }
    // The menu's last entry is diversity, which stereo doesn't have. Hosts may send positions beyond it.
    for (const long l : { plugIn->CtrlGetRange(kTarget), std::numeric_limits<long>::max() }) {
        // Back to the first position, so that the second round has to move as well. The result is
        // 28, though the routes above also use target 36: the menu isn't sorted by value.
        plugIn->CtrlSetFaderPosition(kTarget, 0, kSourceAutomation);
        plugIn->CtrlSetFaderPosition(kTarget, l, kSourceAutomation);
        CHECK(plugIn->CtrlValue(kTarget) == kGlideTime);
    }
}

TEST_CASE("Vela2: a segment that a deleted point has made longer than its knob can stays so in the song")
{
    CTestPlugIn song(NewInstanceCVela2Shell(), 0), other(NewInstanceCVela2Shell(), 0);
    // Point 1 has 8000 and point 2 has 7000. When point 1 goes, the joined segment lasts 15000,
    // more than the knob can show. A load that cut it to the knob's range would make the two
    // settings differ.
    constexpr float kDelete = 1.0f;
    for (auto [l, f] : { std::pair(long(kEndSeg), 4.0f),
                         { kSelectPoint, 1.0f },
                         { kTime, 8000.0f },
                         { kSelectPoint, 2.0f },
                         { kTime, 7000.0f },
                         { kSelectPoint, 1.0f },
                         { kVectorMenu, kDelete } })
        song->CtrlSetValue(l, f);
    const std::vector<char> vSetting = SettingOf(*song);
    other->SetSettings(vSetting.data(), long(vSetting.size()), 0, nullptr);
    CHECK(SettingOf(*other) == vSetting);
}

TEST_CASE("Vela2: the player's part of a setting leaves the vector envelope alone")
{
    CTestPlugIn plugIn(NewInstanceCVela2Shell(), 0), other(NewInstanceCVela2Shell(), 0);
    other->CtrlSetValue(kPadX, 0.8f);
    const std::vector<char> vOther = SettingOf(*other), vBefore = SettingOf(*plugIn);
    plugIn->SetSettings(vOther.data(), long(vOther.size()), VXDSPPlugIn::kLoadPlayersPart, nullptr);
    CHECK(SettingOf(*plugIn) == vBefore);
}

TEST_CASE("Vela2: a loaded sound is the same, whatever was played before")
{
    std::vector<char> vSetting;
    {
        CTestPlugIn plugIn(NewInstanceCVela2Shell_68(), 0);
        plugIn->CtrlSetValue(kUnison, 1.0f);
        plugIn->CtrlSetValue(kOscStart, 0.0f); // free
        vSetting = SettingOf(*plugIn);
    }
    TSound aSounds[3];
    for (const int iCase : { 0, 1, 2 }) { // nothing, notes that have ended, and one that still rings
        CTestPlugIn plugIn(NewInstanceCVela2Shell_68(), 0);
        if (iCase > 0) {
            plugIn->CtrlSetValue(kUnison, 1.0f);
            plugIn->CtrlSetValue(kAnalog, 0.3f);
            // The last note begins at 0.5 s and ends at 0.7 s, or is held beyond the 3 s, so that
            // the setting is loaded while it sounds.
            PlayNotes(plugIn, { { 0.0, 0.3, 51 }, { 0.0, 0.4, 57 }, { 0.5, iCase == 1 ? 0.2 : 9.0, 63 } }, 3.0);
        }
        plugIn->SetSettings(vSetting.data(), long(vSetting.size()), 0, nullptr);
        PlayNotes(plugIn, {}, 0.3);
        // Velocity 0 lets go of key 63, which is held in the third case. The others get it as
        // well, so that steps and times are the same for all three.
        plugIn.Note(plugIn.m_lPosition, 63, 0);
        PlayNotes(plugIn, {}, 1.0);
        aSounds[iCase] = PlayNotes(plugIn, { { 0.0, 0.5, 48 } }, 0.3);
    }
    // Free oscillators needn't start at the same phase, so peaks from 0.1 s on are compared and
    // not samples.
    for (const size_t c : { 0, 1 })
        for (const size_t i : { 1, 2 })
            CHECK(Peak(aSounds[i][c], 4800) / Peak(aSounds[0][c], 4800) == doctest::Approx(1.0).epsilon(0.02));
}

TEST_CASE("Vela2: controller 74 opens the filter, unless it is assigned to something else")
{
    const auto play = [](int iValue, float fAssigned) {
        CTestPlugIn plugIn(NewInstanceCVela2Shell(), 0);
        // At 0 the oscillators would run free and two renderings could differ by themselves. This
        // way a difference comes from the controller.
        plugIn->CtrlSetValue(kOscStart, 1.0f);
        // One assignable controller is put on 16, which leaves 74 to the filter, or on 74 itself,
        // which takes it away.
        plugIn->CtrlSetValue(kCtrlA + 2, fAssigned);
        CMidiEvent<ZeroExtension> event(0, 0xB0, 74, iValue);
        plugIn->MidiEvent(&event);
        return PlayNotes(plugIn, { { 0.1, 1.0, 48 } }, 0.5);
    };
    CHECK(Difference(play(127, 16.0f), play(64, 16.0f)) > 0.05f);
    CHECK(Difference(play(127, 74.0f), play(64, 74.0f)) < 1e-4f);
}

TEST_CASE("Vela2: a registered parameter sets the bend range")
{
    CTestPlugIn plugIn(NewInstanceCVela2Shell(), 0);
    plugIn->CtrlSetValue(kBendDown, 5.0f);
    // In MIDI, controllers 101 and 100 select a registered parameter, here number 0, the bend
    // range, and 6 then sets it in semitones. The selection has to come before the value.
    for (auto [iController, iValue] : { std::pair(101, 0), { 100, 0 }, { 6, 12 } }) {
        CMidiEvent<ZeroExtension> event(0, 0xB0, iController, iValue);
        plugIn->MidiEvent(&event);
    }
    CHECK(plugIn->CtrlValue(kBendUp) == 12.0f);
    CHECK(plugIn->CtrlValue(kBendDown) == -1.0f); // as up
}
