#include "../Player.h"
#include <doctest/doctest.h>

CPlugInShell* NewInstanceCClavinetShell();

enum EClavinetParam : long { kDamper = 8, kModel = 11, kPickupMode = 29, kPickupAB, kPickupCD };

static float LoudnessAt(const TSound& sound, double dFrom, double dFs)
{
    double dSum = 0.0;
    const long n = long(0.1 * dFs);
    for (long i = 0; i < n; ++i)
        dSum += double(sound[0][size_t(long(dFrom * dFs) + i)]) * double(sound[0][size_t(long(dFrom * dFs) + i)]);
    return float(10.0 * std::log10(dSum / double(n) + 1e-20));
}

TEST_CASE("Clavinet: strings are in tune, an octave down, and end with their key")
{
    for (float fFs : { 44100.0f, 96000.0f })
        for (float fModel : { 0.0f, 3.0f, 11.0f })
            for (int iKey : { 45, 62, 86 }) {
                CTestPlugIn plugIn(NewInstanceCClavinetShell(), 1, fFs);
                plugIn->CtrlSetValue(kModel, fModel);
                const TSound out = PlayNotes(plugIn, { { 0.0, 1.0, iKey } }, 2.0);
                CAPTURE(fFs);
                CAPTURE(fModel);
                CAPTURE(iKey);
                CHECK(std::abs(CentsOff(out[0], 0.4, 440.0 * std::exp2((iKey - 81) / 12.0), double(fFs))) < 2.0);
                CHECK(LoudnessAt(out, 0.8, double(fFs)) > -60.0f);
                CHECK(LoudnessAt(out, 1.8, double(fFs)) < -70.0f);
            }
}

TEST_CASE("Clavinet: the damper mutes sounding strings")
{
    CTestPlugIn plugIn(NewInstanceCClavinetShell(), 1, 48000.0f);
    const auto held = [&] {
        plugIn->Reset();
        return LoudnessAt(PlayNotes(plugIn, { { 0.0, 1.0, 57 } }, 0.9), 0.7, 48000.0);
    };
    const float fOpen = held();
    plugIn->CtrlSetValue(kDamper, 1.0f);
    CHECK(held() < fOpen - 15.0f);
}

TEST_CASE("Clavinet: the pickup switches and their mode show the same")
{
    CTestPlugIn plugIn(NewInstanceCClavinetShell(), 1, 48000.0f);
    CHECK(plugIn->CtrlValue(kPickupMode) == 3.0f);
    plugIn->CtrlSetValue(kPickupAB, 0.0f);
    CHECK(plugIn->CtrlValue(kPickupMode) == 2.0f);
    plugIn->CtrlSetValue(kPickupMode, 1.0f);
    CHECK(plugIn->CtrlValue(kPickupAB) == 1.0f);
    CHECK(plugIn->CtrlValue(kPickupCD) == 0.0f);
}
