/*
 * Checks several equalizer plug-ins through their shells: the level at single frequencies, clicks
 * when parameters change, the curve that the Fat EQ gives its editor, and the choice of input
 * models by device name. Set() writes parameters, and Play() sends one channel through a plug-in
 * without resetting it, so that filter state carries over from call to call. LevelAt() resets
 * first and measures an impulse response, while the click test plays twice around a change.
 * Frequencies count on a sample rate of 48000 Hz.
 */
#include "Sound.h"
#include "effects/eq/simple/InputEQModels.h"
#include "framework/TestHost.h"
#include "platform/PlugInUsers.h"
#include <doctest/doctest.h>

CPlugInShell* NewInstanceCHiShelfShell();
CPlugInShell* NewInstanceCLoShelfShell();
CPlugInShell* NewInstanceCParEQShell();
CPlugInShell* NewInstanceCVovorEQShell();
CPlugInShell* NewInstanceC3BandEQShell();
CPlugInShell* NewInstanceCFatEQShell();
CPlugInShell* NewInstanceCHiPassShell();
CPlugInShell* NewInstanceCSingleBandEQShell();

using TValues = std::vector<std::pair<long, float>>;

static void Set(CTestPlugIn& eq, const TValues& values)
{
    for (const auto& [lIndex, fValue] : values)
        eq->CtrlSetValue(lIndex, fValue);
}

// The length has to be a multiple of 256, as each round copies a whole block in and out; a shorter
// rest would be read and written past the end. The tests use 32768 and 25600 frames, which are 128
// and 100 blocks.
static std::vector<float> Play(CTestPlugIn& eq, std::vector<float> v)
{
    for (size_t i = 0; i < v.size(); i += 256) {
        std::copy_n(&v[i], 256, eq.m_vIn[0].data());
        eq.Run(256);
        std::copy_n(eq.m_vOut[0].data(), 256, &v[i]);
    }
    return v;
}

static double LevelAt(CTestPlugIn& eq, double dHz) // in dB
{
    // The response has to start from silence, since whatever still rings would add to that of the
    // impulse.
    eq->Reset();
    std::vector<float> v(32768);
    v[0] = 1.0f;
    // ResponseAt() takes the frequency as a fraction of the sample rate: 1000 Hz is 1000 / 48000.
    return 20.0 * std::log10(std::abs(ResponseAt(Play(eq, v), dHz / 48000.0)));
}

TEST_CASE("Simple EQs: each band where its controls say")
{
    // Each case has pairs of parameter number and value, then the frequency to measure and the
    // level expected there. For the shelf formula below, 12 dB gives V^2 = 15.85, and (15.85 + 1)
    // / 2 = 8.42 is 9.26 dB, within the 0.1 dB that the check allows around 9.27.
    const struct { char m_aWhat[32]; CPlugInShell* (*m_pfnNew)(); TValues m_Values; double m_dHz, m_dLevel; } aCases[] = {
        // A first-order shelf has at its corner (V^2 + 1) / 2 in power
        { "high shelf, boost",     NewInstanceCHiShelfShell, { { 1, 12 }, { 2, 1000 } },            1000,  9.27 },
        { "high shelf, top",       NewInstanceCHiShelfShell, { { 1, 12 }, { 2, 1000 } },            20000, 11.99 },
        { "high shelf, cut",       NewInstanceCHiShelfShell, { { 1, -12 }, { 2, 1000 } },           20,    0.0 },
        { "low shelf, boost",      NewInstanceCLoShelfShell, { { 1, 12 }, { 2, 1000 } },            1000,  9.27 },
        { "low shelf, cut",        NewInstanceCLoShelfShell, { { 1, -18 }, { 2, 1000 } },           20,    -17.9 },
        { "peak",                  NewInstanceCParEQShell,   { { 1, 9 }, { 2, 5000 }, { 3, 2 } },   5000,  9.0 },
        { "peak, cut",             NewInstanceCParEQShell,   { { 1, -9 }, { 2, 15000 }, { 3, 2 } }, 15000, -9.0 },
        { "Vovor, middle",         NewInstanceCVovorEQShell, { { 3, 1000 }, { 5, 6 } },             1000,  6.0 },
        { "DJ, low",               NewInstanceC3BandEQShell, { { 5, 18 } },                         10,    17.85 },
        { "DJ, middle",            NewInstanceC3BandEQShell, { { 2, 1000 }, { 4, -30 } },           1000,  -30.0 },
        { "Fat, band 2 as shelf",  NewInstanceCFatEQShell,   { { 7, 1 }, { 8, 200 }, { 10, 6 } },   20,    6.0 },
        { "Fat, band 4 off",       NewInstanceCFatEQShell,   { { 15, 0 }, { 19, 12 } },             4000,  0.0 },
        { "Fat, low cut",          NewInstanceCFatEQShell,   { { 2, 1 }, { 3, 1000 }, { 4, 1 } },   1000,  -3.0 },
        { "Fat, low cut off",      NewInstanceCFatEQShell,   { { 1, 0 }, { 2, 1 }, { 3, 1000 } },   100,   0.0 },
        { "Fat, level",            NewInstanceCFatEQShell,   { { 25, -20 } },                       1000,  -20.0 },
        { "high pass, 12 orders",  NewInstanceCHiPassShell,  { { 1, 100 }, { 2, 12 } },             10000, 0.0 },
        { "single, peak",          NewInstanceCSingleBandEQShell, { { 1, 2 }, { 4, 12 } },          1000,  12.0 },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_aWhat);
        CTestPlugIn eq(c.m_pfnNew(), 0);
        Set(eq, c.m_Values);
        CHECK(std::abs(LevelAt(eq, c.m_dHz) - c.m_dLevel) < 0.1);
    }
}

TEST_CASE("Simple EQs: bands that are switched or turned while they play make no click")
{
    // m_Before is set ahead of the reset and m_After in the middle of the sound, so that the
    // second Play() has to make the transition.
    const struct { char m_aWhat[32]; CPlugInShell* (*m_pfnNew)(); TValues m_Before, m_After; } aCases[] = {
        { "DJ, low back to 0 dB",  NewInstanceC3BandEQShell, { { 5, 18 } },              { { 5, 0 } } },
        { "DJ, low from 0 dB",     NewInstanceC3BandEQShell, {},                         { { 5, 18 } } },
        { "high shelf",            NewInstanceCHiShelfShell, { { 1, 18 }, { 2, 50 } },   { { 1, -18 } } },
        { "Fat, shelf to cut",     NewInstanceCFatEQShell,   { { 5, 12 }, { 3, 200 } },  { { 2, 1 } } },
        { "Fat, cut off",          NewInstanceCFatEQShell,   { { 2, 1 }, { 3, 200 } },   { { 1, 0 } } },
        { "Fat, peak to shelf",    NewInstanceCFatEQShell,   { { 10, 12 }, { 8, 100 } }, { { 7, 1 } } },
        { "Fat, level",            NewInstanceCFatEQShell,   {},                         { { 25, 6 } } },
        { "single, cut to peak",   NewInstanceCSingleBandEQShell, { { 2, 50 } },         { { 1, 2 } } },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_aWhat);
        CTestPlugIn eq(c.m_pfnNew(), 0);
        Set(eq, c.m_Before);
        eq->Reset();
        // 93.75 Hz has a period of 512 frames, so 25600 frames are 50 whole periods. The second
        // pass thus continues the first without a jump of its own, which would be taken for a
        // click.
        const std::vector<float> vSine = Sine(25600, 93.75f, 0.1f);
        // The output is dropped: this pass lets the filters settle on the sine before anything
        // changes.
        Play(eq, vSine);
        Set(eq, c.m_After);
        const std::vector<float> v = Play(eq, vSine);
        CHECK(LargestBend(v, 1, 20000) < 3e-4f); // the sine itself, 20 dB up: 1.5e-4
    }
}

TEST_CASE("Fat EQ: the editor's picture follows the parameters")
{
    CTestPlugIn eq(NewInstanceCFatEQShell());
    const auto height = [&](long lPoint) { // of 325 from 20 Hz
        const VXPlugInUserDataCpp_Data data(eq->GetProperty(MakePropertyID(1000)));
        // 1396 bytes are 349 values of 32 bits: 24 that come first, then the 325 points of the
        // curve.
        REQUIRE(data.GetLength() == 1396);
        return static_cast<int32_t const*>(data.GetBytes())[24 + lPoint];
    };
    CHECK(height(100) == 0);
    Set(eq, { { 14, 18 } });
    // Upwards is negative: 18 dB of boost put the point 42 above the zero line.
    CHECK(height(186) == -42); // 1 kHz
    Set(eq, { { 25, 20 } });
    CHECK(height(0) == -47);
    // This point already stood at 42 before the level rose by 20 dB, yet it ends no higher than
    // point 0, so the boosts do not simply add up in the picture.
    CHECK(height(186) == -47);
}

TEST_CASE("Input EQ: the models that belong to a device, flat for all others")
{
    // Model 1 is the flat one. Names without a number ahead of the comma, or without anything at
    // all, have to end there too, and the last case shows that microphone and line are looked up
    // separately.
    const struct { char m_aDevice[16]; long m_lMic, m_lLine; } aCases[] = {
        { "ZoSlate2,5", 17, 15 }, { "ZoSlate2,8", 1, 1 }, { "ZoCall3,3", 6, 7 }, { "ZoCall7,1", 1, 1 },
        { "ZoSlate", 1, 1 },      { "ZoSlate,5", 1, 1 },  { "", 1, 1 },          { "ZoTune5,1", 1, 18 },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_aDevice);
        const TInputsOfDevice inputs = InputModelsOfDevice(c.m_aDevice);
        CHECK(inputs.m_lMic == c.m_lMic);
        CHECK(inputs.m_lLine == c.m_lLine);
    }
}
