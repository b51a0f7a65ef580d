/*
 * Plays percussive hits that lie beside the beat through the quantizing plug-in and measures how
 * far they end up from the grid. LooseHits makes repeatable material, PlayAlong runs it through a
 * fresh plug-in with a transport, and Looseness finds the hits again in the output. While the song
 * plays, the output is one second late. That is a whole number of notes for each grid used here,
 * so the grid can be counted from the first output sample.
 */
#include "Material.h"
#include "framework/TestHost.h"
#include <doctest/doctest.h>

// Parameters, by the numbers that songs store
enum : int { kIntensity = 2, kGrid };

CPlugInShell* NewInstanceCAudioQuantizeShell();

static constexpr long kFs = 48000;
static constexpr double kEighth = 0.25; // seconds, at 120 beats a minute
enum EGrid : int { kSixteenths, kEighths = 2, kQuarters };

static std::vector<float> PlayAlong(const std::vector<float>& v, float fIntensity, long lBlock, bool bPlaying,
                                    EGrid eGrid = kEighths, double dWander = 0.0)
{
    CTestPlugIn plugIn(NewInstanceCAudioQuantizeShell(), 0);
    plugIn->CtrlSetValue(kIntensity, fIntensity);
    plugIn->CtrlSetValue(kGrid, float(eGrid));
    bPlaying ? plugIn.m_Transport.Play() : plugIn.m_Transport.Stop();
    std::vector<float> vOut;
    for (size_t u = 0; u + size_t(lBlock) <= v.size(); u += size_t(lBlock)) {
        // Even blocks get the lower tempo and odd blocks the higher one: a wander of 10 alternates
        // between 110 and 130, with 120 as the mean.
        plugIn.m_Transport.SetTempo(120.0 + (u / size_t(lBlock) % 2 ? dWander : -dWander));
        std::copy_n(v.begin() + long(u), lBlock, plugIn.m_vIn[0].begin());
        plugIn.Run(lBlock);
        vOut.insert(vOut.end(), plugIn.m_vOut[0].begin(), plugIn.m_vOut[0].begin() + lBlock);
    }
    return vOut;
}

// Hits a little beside every note
static std::vector<float> LooseHits(double dNote, double dSeconds)
{
    std::vector<float> v(size_t(8 * kFs));
    uint32_t u = 7;
    for (int i = 1; i * dNote < 7.7; ++i) {
        // Unsigned overflow is part of this generator, so the hits are the same on every run.
        u = u * 1664525u + 1013904223u;
        // The upper 24 bits divided by 2^23, less 1, lie from -1 to just below 1, so a hit is at
        // most dSeconds away from its note.
        const double dLoose = dSeconds * (double(u >> 8) / 8388608.0 - 1.0);
        AddHit(v, i * dNote + dLoose, float(kFs), 0.7f, 800.0f, 0.3f, 0.02, 7);
    }
    return v;
}

// How far hits are from the nearest note, in milliseconds: the largest distance, or that of a share of them
static double Looseness(const std::vector<float>& v, size_t uFrom, double dNote = kEighth, double dShare = 1.0)
{
    std::vector<double> vDistances;
    for (size_t i = uFrom; i + 1000 < v.size(); ++i)
        if (std::abs(v[i]) > 0.2f) {
            const double t = double(i) / double(kFs) / dNote;
            // A hit at 0.27 s on a grid of 0.25 s gives t = 1.08, which is 0.08 notes or 20 ms
            // away.
            vDistances.push_back(std::abs(t - std::round(t)) * dNote * 1000.0);
            // Jumps half a note ahead, so that the rest of the same hit is not counted as another.
            i += size_t(0.5 * dNote * kFs);
        }
    std::sort(vDistances.begin(), vDistances.end());
    // The share picks from the sorted distances: 0.7 gives the one that 70 percent of the hits do
    // not exceed. There has to be at least one hit, or the index has no meaning.
    return vDistances[size_t(dShare * double(vDistances.size() - 1))];
}

TEST_CASE("Loose hits move onto the grid, a second late")
{
    const std::vector<float> vLoose = LooseHits(kEighth, 0.05);
    CHECK(Looseness(vLoose, 0) > 40.0);
    const std::vector<float> vTight = PlayAlong(vLoose, 100.0f, 512, true);
    CHECK(Peak(vTight, 0, size_t(kFs)) == 0.0f);
    CHECK(Looseness(vTight, size_t(kFs) + 12000) < 9.0);
    // Most hits have to be nearly exact; only the remaining 30 percent may use the wider limit of
    // 9 ms.
    CHECK(Looseness(vTight, size_t(kFs) + 12000, kEighth, 0.7) < 1.0);
    CHECK(Peak(vTight) > 0.6f);
    // Blocks don't matter
    const std::vector<float> vOther = PlayAlong(vLoose, 100.0f, 100, true);
    CHECK(Largest(0, size_t(7.9 * kFs), [&](size_t i) { return vOther[i] - vTight[i]; }) < 1e-4f);
    // Nor does a tempo that never rests
    CHECK(Looseness(PlayAlong(vLoose, 100.0f, 512, true, kEighths, 10.0), size_t(kFs) + 12000) < 9.0);
    // Without intensity, and while the song stands, nothing moves
    const std::vector<float> vAsItWas = PlayAlong(vLoose, 0.0f, 512, true);
    // Exact equality: at no intensity the plug-in must hand on the very samples, only a second
    // later.
    CHECK(Largest(size_t(kFs), size_t(7 * kFs), [&](size_t i) { return vAsItWas[i] - vLoose[i - size_t(kFs)]; }) ==
          0.0f);
    const std::vector<float> vStanding = PlayAlong(vLoose, 100.0f, 512, false);
    // Compared at the same index, because the delay is absent as well while the song stands.
    CHECK(Largest(0, size_t(7 * kFs), [&](size_t i) { return vStanding[i] - vLoose[i]; }) == 0.0f);
    // Quick notes, and those so far apart that the next one is only just known
    for (auto [eGrid, dNote] : { std::pair(kSixteenths, 0.5 * kEighth), std::pair(kQuarters, 2.0 * kEighth) })
        CHECK(Looseness(PlayAlong(LooseHits(dNote, 0.2 * dNote), 100.0f, 512, true, eGrid), size_t(1.8 * kFs), dNote) <
              9.0);
}

TEST_CASE("Loose hits sound as they were played once nothing is to be moved any more")
{
    std::vector<float> v(size_t(12 * kFs));
    for (int i = 1; i < 47; ++i) // late for 5 seconds
        AddHit(v, i * kEighth + (i <= 20 ? 0.03 : 0.0), float(kFs), 0.7f, 800.0f, 0.3f, 0.02, 7);
    CTestPlugIn plugIn(NewInstanceCAudioQuantizeShell(), 0);
    plugIn->CtrlSetValue(kIntensity, 100.0f);
    plugIn.m_Transport.SetTempo(120.0);
    plugIn.m_Transport.Play();
    std::vector<float> vOut;
    for (size_t u = 0; u + 512 <= v.size(); u += 512) {
        // Integer division finds the block that contains the fifth second: 240000 / 512 is 468, so
        // u is 239616.
        if (u == 5 * size_t(kFs) / 512 * 512)
            plugIn->CtrlSetValue(kIntensity, 0.0f);
        std::copy_n(&v[u], 512, plugIn.m_vIn[0].begin());
        plugIn.Run(512);
        vOut.insert(vOut.end(), plugIn.m_vOut[0].begin(), plugIn.m_vOut[0].end());
    }
    // From 7 s on the output is the input from 6 s on. That leaves two seconds after the switch
    // for shifts still under way to run out, and then not a single sample may differ.
    CHECK(Largest(size_t(7 * kFs), size_t(11.9 * kFs), [&](size_t i) { return vOut[i] - v[i - size_t(kFs)]; }) == 0.0f);
}
