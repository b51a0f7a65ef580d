/*
 * Plays clicks and measures their start, pitch, level and smoothness, then checks the raw bytes of
 * settings, also in an older layout. Parameters are set by number before PlayNotes renders the
 * sound. Where one instance is measured several times, Reset comes first so that no earlier voice
 * sounds on.
 */
#include "../Player.h"
#include "dsp/Units.h"
#include <doctest/doctest.h>
#include <cstring>

CPlugInShell* NewInstanceCKnockShell();

enum EKnockParam : long { kLevel = 1, kLevelViaVel, kSemitone, kDetune, kTonality, kDamp, kMode, kMinLevel };

TEST_CASE("Tocsin: clicks begin on their frame and ring at the pitch of their note")
{
    for (float fFs : { 44100.0f, 96000.0f })
        for (int iKey : { 48, 60, 84 }) {
            CTestPlugIn plugIn(NewInstanceCKnockShell(), 0, fFs);
            plugIn->CtrlSetValue(kTonality, 1.0f);
            // The extra half frame keeps rounding of the seconds from moving the start to frame
            // 1000. The click may then begin at frame 1001 or 1002, but not earlier.
            const double dStart = 1001.5 / double(fFs);
            const TSound out = PlayNotes(plugIn, { { dStart, 0.9, iKey } }, 1.0, 300);
            CAPTURE(fFs);
            CAPTURE(iKey);
            CHECK(Peak(out[0], 0, 1001) == 0.0f);
            CHECK(Peak(out[0], 1001, 1003) > 0.0f);
            CHECK(std::abs(CentsOff(out[0], 0.1, 440.0 * std::exp2((iKey - 69) / 12.0), double(fFs))) < 12.0);
        }
}

TEST_CASE("Tocsin: the level follows the velocity between its two levels, and the next click ends none with a jump")
{
    CTestPlugIn plugIn(NewInstanceCKnockShell(), 0, 48000.0f);
    const auto peak = [&](int iVelocity) {
        plugIn->Reset();
        return Peak(PlayNotes(plugIn, { { 0.0, 0.1, 60, iVelocity } }, 0.2));
    };
    plugIn->CtrlSetValue(kMinLevel, -12.0f);
    // The two parameters are tied: -12 dB is a gain of 0.2512, and 1 - 0.2512 = 0.7488.
    CHECK(plugIn->CtrlValue(kLevelViaVel) == doctest::Approx(0.7488f).epsilon(0.01));
    CHECK(DbFromGain(peak(1) / peak(127)) == doctest::Approx(-12.0f).epsilon(0.02));

    plugIn->CtrlSetValue(kMode, 0.0f); // mono: the second click takes the voice of the first
    plugIn->CtrlSetValue(kTonality, 1.0f);
    plugIn->Reset();
    std::vector<float> vSound = PlayNotes(plugIn, { { 0.0, 0.5, 60 }, { 0.0101, 0.5, 60 } }, 0.1)[0];
    // Controller 120 is All Sound Off. Both recordings are joined before the jumps are measured,
    // so a hard cut at the border would show; 1000 frames later there must be silence.
    CMidiEvent<ZeroExtension> soundOff(plugIn.m_lPosition, 0xB0, 120, 0);
    plugIn->MidiEvent(&soundOff);
    const std::vector<float> vRest = PlayNotes(plugIn, {}, 0.1)[0];
    vSound.insert(vSound.end(), vRest.begin(), vRest.end());
    CHECK(LargestJump(vSound) < 0.05f);
    CHECK(Peak(vRest, 1000) < 1e-6f);
}

TEST_CASE("Tocsin: settings keep their own order, and older ones lack the lowest level")
{
    CTestPlugIn plugIn(NewInstanceCKnockShell(), 0, 48000.0f);
    plugIn->CtrlSetValue(kSemitone, 7.0f);
    plugIn->CtrlSetValue(kMinLevel, -6.0f);
    std::vector<char> vBlob(size_t(plugIn->GetSettings(nullptr, nullptr)));
    REQUIRE(vBlob.size() == 64);
    plugIn->GetSettings(vBlob.data(), nullptr);
    float fValue = 0.0f;
    // The place in the settings isn't the parameter's number: kSemitone is 3 but lies at byte 48.
    std::memcpy(&fValue, &vBlob[48], 4);
    CHECK(fValue == 7.0f);

    CTestPlugIn other(NewInstanceCKnockShell(), 0, 48000.0f);
    REQUIRE(other->SetSettings(vBlob.data(), 64, 0, nullptr) == 0);
    CHECK(other->CtrlValue(kSemitone) == 7.0f);
    CHECK(other->CtrlValue(kMinLevel) == -6.0f);

    const uint32_t uOldCount = 9;
    std::memcpy(&vBlob[8], &uOldCount, 4);
    fValue = 0.5f;
    std::memcpy(&vBlob[32], &fValue, 4);
    REQUIRE(other->SetSettings(vBlob.data(), 64, 0, nullptr) == 0);
    // With a count of 9 the lowest level is derived from the 0.5 written at byte 32: 1 - 0.5 is
    // about -6.02 dB, which must come out as exactly -6.
    CHECK(other->CtrlValue(kMinLevel) == -6.0f); // half of the gain
    CHECK(other->SetSettings(vBlob.data(), 40, 0, nullptr) != 0);
}
