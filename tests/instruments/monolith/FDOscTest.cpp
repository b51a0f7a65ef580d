/*
 * Plays a string oscillator in blocks and compares its outputs, how long it rings and its peak
 * level. Play sets the modulation, the outputs and the start values before Start, then collects
 * one of the two outputs. Each call starts the note anew, but settings such as the material stay.
 */
#include "Sound.h"
#include "instruments/monolith/FDOsc.h"
#include <doctest/doctest.h>

static std::vector<float> Play(CProcData& procData, CFDOsc& osc, long lOutput, long lFrames = 12000)
{
    std::vector<float> avOut[2] = { std::vector<float>(512), std::vector<float>(512) }, v,
                       vNote(size_t(procData.m_lNumControlBlocks), 57.0f);
    osc.SetModulation(0, vNote.data());
    osc.SetOutput(0, avOut[0].data());
    osc.SetOutput(1, avOut[1].data());
    osc.SetStart(57.0f, 0.8f, 1.0f, 0.0f);
    osc.Start();
    for (long n; lFrames > 0; lFrames -= n) {
        n = std::min(lFrames, 512L);
        procData.BeginBlock(n);
        osc.Process();
        v.insert(v.end(), avOut[lOutput].begin(), avOut[lOutput].begin() + n);
    }
    return v;
}

TEST_CASE("String oscillator: pickups apart, or together in one output")
{
    CProcData procData(512, 48000.0f, 32L);
    CFDOsc apart(procData, 1, 2, true), together(procData, 1, 2, false);
    for (CFDOsc* p : { &apart, &together }) {
        p->SetMediaLoss(0.3f);
        p->SetPickupPos(0, 0.1f);
        p->SetPickupPos(1, 0.7f);
    }
    const std::vector<float> v1 = Play(procData, apart, 0), v2 = Play(procData, apart, 1),
                             v = Play(procData, together, 0);
    CHECK(Peak(v1) > 1e-3f);
    CHECK(Difference(v1, v2) > 0.1f * Peak(v1));
    // The way pickups are put out must not change the string: both taken apart add up to the joint
    // output, whose second channel stays silent.
    CHECK(Difference(Sum(v1, v2), v) < 1e-4f);
    CHECK(Peak(Play(procData, together, 1)) == 0.0f);
}

TEST_CASE("String oscillator: the middle of the materials rings shortest, and a limiter holds the level")
{
    CProcData procData(512, 48000.0f, 32L);
    CFDOsc osc(procData, 1, 1, false);
    const auto ringing = [&](float fMaterial) {
        osc.SetMaterial(fMaterial);
        const std::vector<float> v = Play(procData, osc, 0, 24000);
        // The late peak is divided by the overall one, so a quieter material isn't mistaken for a
        // shorter one.
        return Peak(v, 20000) / Peak(v);
    };
    CHECK(osc.MaterialFunc(0.5f) == 1.0f);
    CHECK(ringing(0.5f) < 0.5f * ringing(0.05f));
    osc.SetMaterialLossless(true);
    CHECK(ringing(0.5f) > 0.2f);
    osc.SetExciteStrength(0, 1.0f);
    osc.SetLimiterUsed(true);
    const float fPeak = Peak(Play(procData, osc, 0));
    CHECK(fPeak > 0.3f);
    CHECK(fPeak < 0.96f);
    osc.SetExciteType(0, 0);
    // With this type the sound must reach exact zero, although the lossless setting from above is
    // still on.
    CHECK(Peak(Play(procData, osc, 0, 48000), 40000) == 0.0f);
}
