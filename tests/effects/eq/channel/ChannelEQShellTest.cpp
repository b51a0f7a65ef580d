/*
 * Tests the equaliser plug-ins from the host's and the editor's side: how parameters depend on
 * each other, which saved settings and automation they accept, and what they hand to the graph.
 * Setting builds saved data of other ages and variants out of today's, and the tests load it
 * through SetSettings or have automation converted by it. Property and Floats unpack what the
 * graph is drawn from; their callers keep a KolxReleaseScope open meanwhile.
 */
#include "effects/eq/channel/ChannelEQParams.h"
#include "PlayedEQ.h"
#include <cstring>
#include <doctest/doctest.h>

using namespace ChannelEQ;

using C = CCTRLController;

// A setting as another version or variant wrote it: so many values, and its mark
static std::vector<char> Setting(uint32_t uPlugIn, uint32_t uCount, std::vector<TKnob> const& vValues,
                                 char const* pMark)
{
    tSetHeader header;
    // Values that the caller does not name come from a fresh Channel EQ, even if uPlugIn names a
    // sibling.
    const std::vector<char> vNow = SettingOf(*CPlayedEQ(NewInstanceCChannelEQShell()));
    std::memcpy(&header, vNow.data(), sizeof header);
    header.plugInID = uPlugIn;
    header.count = uCount;
    // The size covers the header, 4 bytes for each value and, if there is a mark, 8 bytes at the
    // end.
    header.size = uint32_t(sizeof header) + 4 * uCount + (pMark ? 8 : 0);
    std::vector<char> v(header.size);
    std::memcpy(v.data(), &header, sizeof header);
    // uCount must not exceed the number of values that today's setting holds, and each index in
    // vValues must be below uCount, or the copies run over the ends or into the mark.
    std::memcpy(v.data() + sizeof header, vNow.data() + sizeof header, 4 * uCount);
    for (TKnob const& value : vValues)
        std::memcpy(v.data() + sizeof header + 4 * size_t(value.m_iIndex), &value.m_fValue, 4);
    if (pMark) {
        // The mark is stored with its bytes reversed, "HSXT" as "TXSH", followed by its length of
        // 8 as a number.
        const uint32_t aMark[2] = { __builtin_bswap32(*reinterpret_cast<uint32_t const*>(pMark)), 8 };
        std::memcpy(v.data() + header.size - 8, aMark, 8);
    }
    return v;
}

TEST_CASE("Channel EQ: a peak narrows as it boosts, and changes of the coupling leave it as it sounds")
{
    CPlayedEQ eq(NewInstanceCChannelEQShell());
    // Compares the Q that the peak really has with the factor that the knob shows. The tolerance
    // of 3 % covers half a step of 5.6 %.
    const auto CheckQs = [&](float fReal, float fFactor) {
        // Steps of the Q-Factor are 5.6 % apart
        CHECK(eq->CtrlValue(EQRealQ(kEQPeak1)) == doctest::Approx(fReal).epsilon(0.03));
        CHECK(eq->CtrlValue(EQParam(kEQPeak1, kEQQ)) == doctest::Approx(fFactor).epsilon(0.03));
    };
    CheckQs(0.6f, 0.6f);
    // At 12 dB this mode multiplies the factor by 2.53: 0.6 becomes 1.518. The knob itself stays.
    eq->CtrlSetValue(EQParam(kEQPeak1, kEQGain), 12);
    CheckQs(1.518f, 0.6f);
    // Without coupling the knob shows the real Q, so it has to take over 1.518; switching back
    // divides by 2.53 again. The sound stays the same both times.
    eq->CtrlSetValue(kEQGainQ, 0);
    CheckQs(1.518f, 1.518f);
    eq->CtrlSetValue(kEQGainQ, 1);
    CheckQs(1.518f, 0.6f);
    eq->CtrlSetValue(kEQGainQMode, 2);
    // This mode multiplies by 4.06 at 12 dB, so the knob goes down to about 0.374 to keep the real
    // Q at 1.518.
    CheckQs(1.518f, 0.6f * 2.53f / 4.06f);
    eq->CtrlSetValue(kEQGainQMode, -1);
    eq->CtrlSetValue(EQParam(kEQPeak1, kEQGain), -12);
    eq->CtrlSetValue(EQParam(kEQPeak1, kEQQ), 1);
    CheckQs(5.59f, 1.0f);
    eq->CtrlSetValue(kEQGainQMode, 10);
    eq->CtrlSetValue(EQParam(kEQPeak1, kEQGain), 6);
    eq->CtrlSetValue(EQParam(kEQPeak1, kEQQ), 1);
    // In this mode the real Q follows the gain as a plain factor: 6 dB are 1.995.
    CheckQs(1.995f, 1.0f);
    eq->CtrlSetValue(kEQGainQMode, 1);
    eq->CtrlSetValue(EQParam(kEQPeak1, kEQGain), 12);
    eq->GetController(EQRealQ(kEQPeak1))
        ->SetValue(0.15f, C::kModeHost, nullptr, -1, kSourceUser); // dragged on the graph
    // A real Q of 0.15 would need a factor of 0.15 / 2.53 = 0.06. The factor stops at 0.1, so the
    // real Q springs back to 0.253.
    CheckQs(0.253f, 0.1f);
}

TEST_CASE("Channel EQ: a peak sounds as gain and Q have it, whatever the parameter says that shows it")
{
    for (auto* pNew : { NewInstanceCChannelEQShell, NewInstanceCLinearEQShell }) {
        const std::vector<TKnob> vKnobs = { { EQParam(kEQPeak1, kEQGain), 12 }, { EQParam(kEQPeak1, kEQQ), 10 } };
        CPlayedEQ eq(pNew(), vKnobs), late(pNew(), vKnobs);
        // As it is when gain and Q were turned on two threads at once
        late->GetController(EQRealQ(kEQPeak1))->SetValue(0.3f, C::kModeLoad, nullptr, -1, kSourceUser);
        REQUIRE(late->CtrlValue(EQParam(kEQPeak1, kEQQ)) == eq->CtrlValue(EQParam(kEQPeak1, kEQQ)));
        for (CPlayedEQ* p : { &eq, &late })
            (*p)->Reset();
        const TSound impulse{ UnitImpulse(24000), UnitImpulse(24000) };
        // Both must sound the same, so the filter has to be worked out from gain and knob and not
        // from the displayed Q.
        CHECK(Difference(late.Play(impulse), eq.Play(impulse)) < 1e-5f);
    }
}

// m_vSaved goes into the setting, m_vLoaded is what the plug-in must show afterwards. A setting of
// 42 values ends at index 41, so the coupling at 42 has to become 0; only then does the saved Q of
// 2 stay the real one (1001) at 12 dB. Values that are not finite are replaced: the gain at 7 by
// 0, the frequency at 10 by 100.
TEST_CASE("Channel EQ: settings of older versions and of its siblings")
{
    const struct { char m_aWhat[60]; uint32_t m_uPlugIn, m_uCount; char const* m_pMark; std::vector<TKnob> m_vSaved, m_vLoaded; } aCases[] = {
        { "as saved today",                      236, 52, "TZ8x", { { 7, 6 }, { 42, 1 }, { 38, 4 } },         { { 7, 6 }, { 42, 1 }, { 38, 0 } } },
        { "before gain and Q were coupled",      236, 42, nullptr, { { 11, 12 }, { 12, 2 } },                 { { 11, 12 }, { 42, 0 }, { 1001, 2 } } },
        { "a warped scale of old",               236, 40, nullptr, { { 37, 1.5f } },                          { { 48, -50 } } },
        { "a straight scale of old",             236, 40, nullptr, { { 37, 0.5f } },                          { { 48, 60 } } },
        { "of the four-band variant",            236, 52, "SX4x", { { 10, 0 }, { 11, 0 }, { 14, 500 } },      { { 10, 100 }, { 11, 0 }, { 14, 500 } } },
        { "of the Track EQ, which has one peak", 283, 52, "HSXT", { { 13, 0 }, { 15, 0 }, { 17, 0 }, { 19, 3 } }, { { 13, 1 }, { 17, 0 } } },
        { "of the Linear Phase EQ",              243, 52, "TZ8x", { { 27, -3 } },                             { { 27, -3 } } },
        { "damaged values",                      236, 52, "TZ8x", { { 7, NAN }, { 10, INFINITY } },           { { 7, 0 }, { 10, 100 } } },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_aWhat);
        // These knobs start away from the values that the cases expect for them, where they expect
        // a change; what is left over from before would be noticed.
        CPlayedEQ eq(NewInstanceCChannelEQShell(), { { 38, 3 }, { 42, 1 }, { 48, 12 } });
        const std::vector<char> v = Setting(c.m_uPlugIn, c.m_uCount, c.m_vSaved, c.m_pMark);
        CHECK(eq->SetSettings(v.data(), long(v.size()), 0, nullptr) == 0);
        for (TKnob const& knob : c.m_vLoaded) {
            CAPTURE(knob.m_iIndex);
            CHECK(eq->CtrlValue(knob.m_iIndex) == doctest::Approx(knob.m_fValue).epsilon(0.03));
        }
    }
    const std::vector<char> v = SettingOf(*CPlayedEQ(NewInstanceCHSXTrackEQShell()));
    CHECK(v.size() == 240);
    // The length is given because the text contains zero bytes, at which the string would
    // otherwise end.
    CHECK(std::string(v.end() - 8, v.end()) == std::string("TXSH\x08\0\0\0", 8));
}

// Positions count fader steps. The old gain fader had its 0 dB at 48, today's has it at 240, so
// one old step is worth five. Position 0 stays 0, and with settings of 52 values nothing is
// converted.
TEST_CASE("Channel EQ: automation from coarser faders is scaled, that of today stays")
{
    const struct { uint32_t m_uPlugIn, m_uCount; long m_lIndex, m_lOld, m_lNew; size_t m_uConversions; } aCases[] = {
        { 236, 30, 7,  48,  240, 15 }, // gain: 0 dB
        { 236, 30, 2,  0,   0,   15 },
        { 236, 30, 10, 479, 1050, 15 },
        { 236, 52, 7,  240, 240, 0 },
        { 236, 52, 10, 600, 600, 0 },
        { 243, 30, 7,  240, 240, 8 },
        { 243, 30, 4,  7,   7,   8 },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_uPlugIn);
        CAPTURE(c.m_uCount);
        CAPTURE(c.m_lIndex);
        CPlayedEQ eq(NewInstanceCChannelEQShell());
        // The conversion learns the age of the automation from the setting that comes with it: the
        // plug-in's number and the count of values decide.
        const std::vector<char> v = Setting(c.m_uPlugIn, c.m_uCount, {}, nullptr);
        std::vector<TConvertAutoEvent> vOld = { { c.m_lIndex, c.m_lOld } }, vNew;
        std::vector<TConvertAutoParam> vConversions;
        CHECK(eq.EQ().ConvertLegacyAutomation(vOld, vNew, v.data(), long(v.size())));
        CHECK(vNew.size() == 1);
        CHECK(vNew[0].position == c.m_lNew);
        CHECK(static_cast<CPlugInShell&>(*eq).CheckCompatibility(static_cast<void const*>(v.data()), long(v.size()),
                                                                 &vConversions));
        CHECK(vConversions.size() == c.m_uConversions);
    }
}

TEST_CASE("Track EQ: takes its own settings only, with the values that are fixed")
{
    const struct { char m_aWhat[40]; uint32_t m_uPlugIn; char const* m_pMark; TKnob m_Saved; bool m_bTaken; } aCases[] = {
        { "its own",                        283, "HSXT", { 6, 300 },     true },
        { "a fixed value within rounding",  283, "HSXT", { 2, 20.05f },  true },
        { "another fixed value",            283, "HSXT", { 2, 20.2f },   false },
        { "its peak is off in old ones",    283, "HSXT", { 13, 0 },      true },
        { "by another plug-in",             236, "TZ8x", { 6, 300 },     false },
        { "without its mark",               283, nullptr, { 6, 300 },    false },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_aWhat);
        CPlayedEQ eq(NewInstanceCHSXTrackEQShell());
        CHECK(eq->CtrlValue(EQParam(kEQLowShelf, kEQFreq)) == doctest::Approx(200.0f).epsilon(0.01));
        // Setting starts from the Channel EQ's values, so those that are fixed in the Track EQ
        // have to be put in, or even its own setting would be refused. The value under test comes
        // last and would win over an equal index.
        const std::vector<TKnob> vFixed = { { 8, 0.71f }, { 9, 0 }, { 17, 0 }, { 21, 0 }, { 28, 0.5f }, c.m_Saved };
        const std::vector<char> v = Setting(c.m_uPlugIn, 52, vFixed, c.m_pMark);
        // SetSettings returns 0 if it takes the setting; both sides are compared as truth values,
        // so a wrong acceptance fails as well.
        CHECK((eq->SetSettings(v.data(), long(v.size()), 0, nullptr) == 0) == c.m_bTaken);
    }
}

TEST_CASE("Channel EQ: the small one of mobile hosts")
{
    struct CMobileHost : CRuntimeFeatures
    {
        // The flags hold as long as this object lives. The destructor clears them even if a
        // REQUIRE ends the test early, so later tests get the full plug-in again.
        CMobileHost() { m_bSimplifyPlugInsForSXMobix = m_bSimplifyPlugInsForSXdeskoOS = true; }
        ~CMobileHost() { m_bSimplifyPlugInsForSXMobix = m_bSimplifyPlugInsForSXdeskoOS = false; }
    };
    const CMobileHost host;
    // Has to be created after the host object, so that the plug-in finds the flags set.
    CPlayedEQ eq(NewInstanceCChannelEQShell(), { { 34, 1 }, { 19, 12 }, { 18, 1000 } });
    REQUIRE(eq.m_lStatus == 0);
    CHECK(eq->CtrlValue(EQParam(kEQLowShelf, kEQFreq)) == doctest::Approx(80.0f).epsilon(0.01));
    // Knob 34 was set to 1 above, but it must still read 0.
    CHECK(eq->CtrlValue(kEQAnalyzer) == 0.0f); // there is no analyser
    CHECK(eq->GetController(kEQScaleMode) == nullptr);
    CHECK(eq.EQ().GetdBValueAtFreq(-1, 1000.0f) == doctest::Approx(12.0f).epsilon(0.01));
    const std::vector<char> v = SettingOf(*eq);
    CHECK(eq->SetSettings(v.data(), long(v.size()), 0, nullptr) == 0);
    CHECK(std::string(v.end() - 8, v.end() - 4) == "eDIZ");
}

static __KolxDictionary const* Property(CPlayedEQ& eq, long lMain, long lSub = 0)
{
    return KolxCast<__KolxDictionary>(eq->GetProperty(MakeCompletePropertyID(lMain, lSub)));
}
static std::vector<float> Floats(__KolxDictionary const* p, char const* pKey)
{
    // Copies the numbers out, so the result outlives the property. Length counts bytes, 4 for each
    // float.
    __KolxData const* pData = KolxCast<__KolxData>(p->Get(pKey));
    float const* pFloats = static_cast<float const*>(pData->Bytes());
    return { pFloats, pFloats + pData->Length() / 4 };
}

TEST_CASE("Channel EQ: the graph")
{
    const KolxReleaseScope scope;
    CPlayedEQ eq(NewInstanceCChannelEQShell(), { { 18, 1000 }, { 19, 15 }, { 48, 30 } });
    // 15 dB is the top of a scale over 30 dB
    CHECK(eq->CtrlValue(EQHandleY(kEQPeak3)) == doctest::Approx(1.0f).epsilon(0.01));
    // The sub-index -1 asks for the curve of all bands together, -2, further down, for the
    // analyser's.
    const std::vector<float> vX = Floats(Property(eq, kEQPropCurve, -1), "curveX"),
                             vY = Floats(Property(eq, kEQPropCurve, -1), "curveY");
    REQUIRE(vX.size() == vY.size());
    CHECK(vX.size() < 300);
    const size_t uTip = size_t(std::max_element(vY.begin(), vY.end()) - vY.begin());
    // With fewer than 300 points for the whole range, the curve still needs one right at the
    // peak's frequency, or its tip would be cut off.
    CHECK(vX[uTip] == doctest::Approx(CVariEQBaseShell::Freq2RelX(1000.0f)).epsilon(1e-4));
    CHECK(vY[uTip] == doctest::Approx(1.0f).epsilon(0.005));
    CHECK(Property(eq, kEQPropAllCurves)->Count() == 11);
    CHECK(Property(eq, kEQPropFreqGridLines)->Count() == 28);
    CHECK(Property(eq, kEQPropFreqLabels)->Count() == 20);

    // A positive scale is straight and spans that many dB: with 60, 30 dB is at the top. A shift
    // of 5 brings 5 dB there, 25 dB higher, which is five of the 12 spaces between 13 lines. The
    // scale of -50 is warped: 12.5 dB stands at 0.853 and not at 0.75, halfway between middle and
    // top.
    const struct { float m_fScale, m_fShift, m_fdB, m_fY; long m_lLines; } aScales[] = {
        { 60,  0, 0,     0.5f, 13 },
        { 60,  0, 30,    1.0f, 13 },
        { 60,  5, 5,     1.0f, 13 },
        { 12,  0, 0,     0.5f, 13 },
        { -50, 0, 25,    1.0f, 11 },
        { -50, 0, 12.5f, 0.5f + 0.5f * 1.2f / 1.7f, 11 },
    };
    for (const auto& c : aScales) {
        CAPTURE(c.m_fScale);
        CAPTURE(c.m_fShift);
        eq->CtrlSetValue(kEQScaleMode, c.m_fScale);
        eq->CtrlSetValue(kEQScaleShift, c.m_fShift);
        CHECK(eq.EQ().dB2RelY(c.m_fdB) == doctest::Approx(c.m_fY).epsilon(1e-4));
        CHECK(Property(eq, kEQPropLevelGridLines)->Count() == c.m_lLines);
    }
}

TEST_CASE("Channel EQ: the analyser shows the sound before or behind the bands")
{
    const KolxReleaseScope scope;
    VXPlugInUser editor;
    for (const bool bBehind : { false, true }) {
        CAPTURE(bBehind);
        CPlayedEQ eq(NewInstanceCChannelEQShell(),
                     { { 34, 1 }, { 39, bBehind ? 2.0f : 1.0f }, { 18, 1000 }, { 19, 12 } });
        // The editor is connected before the sound is played, as the analyser's curve is read from
        // what has been played.
        const long long llUser = eq->ConnectUser(&editor, true);
        const std::vector<float> v = Sine(48000, 1000.0f, 0.1f);
        eq.Play({ v, v });
        const std::vector<float> vY = Floats(Property(eq, kEQPropCurve, -2), "curveY");
        REQUIRE(vY.size() > 10);
        // -20 dB, and 6 dB less by the window; the scale goes from -60 to 0 dB
        const float fdB = 60.0f * (*std::max_element(vY.begin(), vY.end()) - 1.0f);
        // Before the bands, -20 dB less 6 dB of the window make -26 dB; behind them the peak of 12
        // dB at the same frequency lifts this to -14 dB.
        CHECK(std::abs(fdB - (bBehind ? -14.0f : -26.0f)) < 1.5f);
        eq->CtrlSetValue(kEQAnalyzer, 0);
        CHECK(Floats(Property(eq, kEQPropCurve, -2), "curveY").empty());
        eq->DisconnectUser(llUser);
    }
}
