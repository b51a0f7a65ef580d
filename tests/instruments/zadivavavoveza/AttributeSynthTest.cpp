#include "../Player.h"
#include "dsp/Units.h"
#include "instruments/zadivavavoveza/AttributeVoice.h"
#include "TestHome.h"
#include <doctest/doctest.h>
#include <cstdio>
#include <cstring>

CPlugInShell* NewInstanceCZadivavavOvezaShellFFM();
CPlugInShell* NewInstanceCZadivavavOvezaShellAnalog();

enum : long {
    kUserLevel = 2,
    kUnison = 5,
    kFix = 11,
    kXAttribute,
    kXValue,
    kVelocityA = 17,
    kVelocityScalingA,
    kFirstBase = 1001,
    kWriteOffsets = 2003,
    kEditedAttribute,
    kFirstOffset
};

static void SetNamed(CTestPlugIn& plugIn, char const* pName, float f, int iFirst = kFirstBase)
{
    for (int i = iFirst; i < iFirst + 200; ++i)
        if (CCTRLController* const p = plugIn->GetController(i);
            p && p->m_pShortName && !std::strcmp(p->m_pName, pName)) {
            plugIn->CtrlSetValue(i, f);
            return;
        }
    FAIL(pName);
}

TEST_CASE("Attribute data: files come back as they were written, and damaged ones move nothing")
{
    const CTestHome home("Desktop");
    const CFileRef file("~/Desktop/a.plist");
    CHECK(CZadivavavOvezaData(AnalogParameters(), file).NumAttributes() == 20);
    const auto pText = [&](char const* p) {
        const std::string sPath = file.ExpandedPath();
        FILE* const pFile = std::fopen(sPath.c_str(), "w");
        std::fputs(p, pFile);
        std::fclose(pFile);
    };
    pText("<?xml version=\"1.0\"?><plist "
          "version=\"1.0\"><array><dict><key>AttName</key><string>Warm</string><key>AttID</key>"
          "<integer>7</integer><key>eParaFilterCutoffBase</key><real>-0.5</real><key>eParaNoiseLevel</key><real>nan</"
          "real></dict>"
          "<string>?</string></array></plist>");
    const CZadivavavOvezaData data(AnalogParameters(), file);
    const auto check = [](CZadivavavOvezaData const& d) {
        REQUIRE(d.GetAttributeIndex(7) == 0);
        CHECK(std::string(d.GetAttributeName(0)) == "Warm");
        CHECK(d.GetOffset(0, 21) == -0.5f);
        CHECK(d.GetOffset(0, 19) == 0.0f);
        CHECK(d.GetAttributeID(1) == 1001);
    };
    check(data);
    REQUIRE(data.WriteOffsets(file));
    check(CZadivavavOvezaData(AnalogParameters(), file));
}

TEST_CASE("Attribute synths: in tune, attributes are heard, and fixing one keeps the sound")
{
    const CTestHome home("Desktop");
    {
        CZadivavavOvezaData data(AnalogParameters(), CFileRef("~/Desktop/none"));
        data.SetOffset(2, 21, 0.5f); // cutoff
        REQUIRE(data.WriteOffsets(CFileRef("~/Desktop/ZadivavavOvezaAnalog.plist")));
    }
    CTestPlugIn plugIn(NewInstanceCZadivavavOvezaShellAnalog(), 0, 48000.0f);
    SetNamed(plugIn, "Osc A Saw Level", 0.5f);
    SetNamed(plugIn, "Filter Cutoff Base", 0.4f);
    SetNamed(plugIn, "Env 1 (Ampl) Sustain", 1.0f);
    const auto play = [&] {
        plugIn->Reset();
        return PlayNotes(plugIn, { { 0.0, 0.8, 57, 127 } }, 1.0);
    };
    const auto bright = [](TSound const& sound) {
        return DbFromGain(float(std::abs(Partial(sound[0].data() + 12000, 16384, 4400.0 / 48000.0))));
    };
    const TSound plain = play();
    CHECK(std::abs(CentsOff(plain[0], 0.3, 220.0, 48000.0)) < 0.5);
    CHECK(Peak(plain[0], 45000) < 0.01f); // it ends with its key
    SetNamed(plugIn, "Env 1 (Ampl) Release", 0.8f);
    PlayNotes(plugIn, { { 0.0, 0.1, 57 }, { 0.2, 0.1, 57 }, { 0.4, 0.1, 57 }, { 0.6, 0.1, 57 } }, 0.8);
    CHECK(plugIn->GetNumUsedVoices() == 3); // no key piles up more
    SetNamed(plugIn, "Env 1 (Ampl) Release", 0.0f);
    plugIn->CtrlSetValue(kXAttribute, 1002.0f);
    plugIn->CtrlSetValue(kXValue, 1.0f);
    const TSound open = play();
    CHECK(bright(open) > bright(plain) + 15.0f);
    plugIn->CtrlSetValue(kFix, 1.0f);
    CHECK(plugIn->CtrlValue(kXValue) == 0.0f);
    CHECK(plugIn->CtrlValue(kFix) == 0.0f);
    CHECK(bright(play()) == doctest::Approx(bright(open)).epsilon(0.02));

    std::vector<char> vBlob = SettingOf(*plugIn);
    CTestPlugIn other(NewInstanceCZadivavavOvezaShellAnalog(), 0, 48000.0f);
    REQUIRE(other->SetSettings(vBlob.data(), long(vBlob.size()), 0, nullptr) == 0);
    CHECK(bright(PlayNotes(other, { { 0.0, 0.8, 57, 127 } }, 1.0)) == doctest::Approx(bright(open)).epsilon(0.02));

    CTestPlugIn fm(NewInstanceCZadivavavOvezaShellFFM(), 0, 48000.0f);
    SetNamed(fm, "Output Level Base", 1.0f);
    SetNamed(fm, "Filter Cutoff Base", 1.0f);
    SetNamed(fm, "Env 1 (Ampl) Sustain", 1.0f);
    const TSound sine = PlayNotes(fm, { { 0.0, 0.8, 69, 100 } }, 1.0, 100);
    CHECK(std::abs(CentsOff(sine[0], 0.3, 440.0, 48000.0)) < 0.5);
    CMidiEvent<ZeroExtension> bend(fm.m_lPosition, 0xE0, 127, 127); // up by a tone before the key
    fm->MidiEvent(&bend);
    CHECK(std::abs(CentsOff(PlayNotes(fm, { { 0.0, 0.8, 69, 100 } }, 1.0)[0], 0.0, 493.883, 48000.0)) < 2.0);
    fm->Reset();
    SetNamed(fm, "FM Mod A to A Base", 0.5f);
    CHECK(bright(PlayNotes(fm, { { 0.0, 0.8, 69, 100 } }, 1.0)) > bright(sine) + 20.0f);
}

TEST_CASE("Attribute synths: attributes are made in an editor, heard at once, and written to the user's file")
{
    const CTestHome home("Desktop");
    const auto make = [] { return CTestPlugIn(NewInstanceCZadivavavOvezaShellAnalog(), 0, 48000.0f); };
    const auto written = [] {
        return CZadivavavOvezaData(AnalogParameters(), CFileRef("~/Desktop/ZadivavavOvezaAnalog.plist"))
            .GetOffset(3, 3);
    };
    CTestPlugIn plugIn = make();
    SetNamed(plugIn, "Env 1 (Ampl) Sustain", 1.0f);
    SetNamed(plugIn, "Filter Cutoff Base", 0.5f);
    plugIn->CtrlSetValue(kXAttribute, 1003.0f);
    plugIn->CtrlSetValue(kXValue, 1.0f);
    VXPlugInUser editor;
    long long llUser = 0;
    for (const bool bEditor : { false, true }) { // automation alone changes neither attributes nor files
        if (bEditor)
            llUser = plugIn->ConnectUser(&editor, true);
        plugIn->CtrlSetValue(kEditedAttribute, 1003.0f);
        SetNamed(plugIn, "Osc A Saw Level", 0.0f, kFirstOffset);
        SetNamed(plugIn, "Osc A Saw Level", 0.5f, kFirstOffset);
        plugIn->CtrlSetValue(kWriteOffsets, 1.0f);
        plugIn->Idle();
        CHECK((Peak(PlayNotes(plugIn, { { 0.0, 0.3, 57 } }, 0.2)) > 0.05f) == bEditor);
        CHECK(written() == (bEditor ? 0.5f : 0.0f));
        CHECK(plugIn->CtrlValue(kWriteOffsets) == 0.0f);
    }
    plugIn->DisconnectUser(llUser);

    CTestPlugIn other = make();
    const auto shown = [&] { return other->CtrlValue(kFirstOffset + 4); };
    CHECK(shown() == 0.0f);
    other->CtrlSetValue(kEditedAttribute, 1003.0f);
    CHECK(shown() == 0.5f);
}
