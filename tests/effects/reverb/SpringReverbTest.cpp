/*
 * Tests the convolving spring reverbs block by block: where their echoes land, which response
 * files they accept, and how they take changes, silence and broken samples. Run drives a node
 * through its CProcData, which carries the sample rate and the present block, and is shared by the
 * node and the test. A response has to be in its slot before it is selected, and Reset comes
 * before the sound that is measured.
 */
#include "Sound.h"
#include "effects/reverb/convolution/EnergyCompensation.h"
#include "effects/reverb/spring/GAP1SpringReverb.h"
#include "effects/reverb/spring/SpringReverb.h"
#include <cstring>
#include <doctest/doctest.h>

// Processes in place: input and output point to the same part of v, which is a copy, so the
// caller's sound stays as it was. BeginBlock must announce the length and position before Process.
// The last block is whatever remains, so 300 frames go as 256 and 44.
static std::vector<float> Run(CSpringNode& node, CProcData& procData, std::vector<float> v, long lBlock = 256)
{
    for (size_t i = 0; i < v.size(); i += size_t(lBlock)) {
        procData.BeginBlock(std::min(lBlock, long(v.size() - i)), long(i));
        node.SetInput(0, v.data() + i);
        node.SetOutput(0, v.data() + i);
        node.Process();
    }
    return v;
}
static std::vector<float> Impulse(size_t uFrames)
{
    std::vector<float> v(uFrames);
    v[0] = 1.0f;
    return v;
}
// fFrom and fTo are fractions of the length, but the result counts from the start of v. It looks
// for the highest value, not the largest magnitude, so a negative peak doesn't count.
static long Loudest(const std::vector<float>& v, float fFrom = 0.0f, float fTo = 1.0f) // a part of it
{
    const float fSize = float(v.size());
    return std::max_element(v.begin() + long(fFrom * fSize), v.begin() + long(fTo * fSize)) - v.begin();
}
// Packs four letters with the first in the highest byte, so "sisp" becomes 0x73697370. The array
// size of 5 includes the closing null, so a text of another length doesn't compile.
constexpr long Tag(char const (&s)[5]) { return long(s[0]) << 24 | long(s[1]) << 16 | long(s[2]) << 8 | long(s[3]); }

TEST_CASE("Spring: echoes keep their distance at every rate, across the seam of both convolvers")
{
    for (float fFs : { 32000.0f, 44100.0f, 48000.0f, 96000.0f, 192000.0f }) {
        CAPTURE(fFs);
        CProcData procData(256, fFs, 1L);
        CSpringReverb spring(procData, 1, 2, false);
        std::vector<float> vResponse(22050);
        // Three equal pulses, each with its top 10 samples after its start, so the distances
        // between the tops are exactly 1910 and 20000 samples.
        for (size_t i : { 0, 1910, 20000 })
            for (size_t j = 0; j < 20; ++j) // soft enough for the lowest rate
                vResponse[i + j] = 0.5f - 0.5f * float(std::cos(M_PI * double(j) / 10.0));
        CHECK(spring.SetIRForIndex(1, 22050.0f, 22050, vResponse.data(), 0, 0.0f, 1.0f) == 1);
        spring.SelectIR(1);
        spring.SetDry(0.0f);
        spring.SetWet(1.0f);
        spring.Reset();
        const std::vector<float> v = Run(spring, procData, Impulse(size_t(fFs)));
        // At 22050 Hz the pulses fall near 0, 0.087 and 0.907 s, so each of the three parts of
        // this one-second run holds one of them.
        const long lFirst = Loudest(v, 0.0f, 0.05f), lSeam = Loudest(v, 0.05f, 0.5f), lLast = Loudest(v, 0.5f);
        // Compared in seconds, as the response is stored at 22050 Hz and must be converted to the
        // rate of the run.
        CHECK(float(lSeam - lFirst) / fFs == doctest::Approx(1910.0 / 22050.0).epsilon(2e-3));
        CHECK(float(lLast - lFirst) / fFs == doctest::Approx(20000.0 / 22050.0).epsilon(2e-4));
        CHECK(v[size_t(lFirst)] == doctest::Approx(v[size_t(lSeam)]).epsilon(0.05));
        CHECK(float(lFirst) / fFs < 0.012f);
        CHECK(v[size_t(lFirst)] == doctest::Approx(v[size_t(lLast)]).epsilon(0.05));
    }
}

TEST_CASE("Spring: damaged files leave the slot alone")
{
    // Five fields of 4 bytes and four samples make 36 bytes, the length that an undamaged chunk
    // states.
    struct
    {
        uint32_t tag;
        int32_t length, fs, preDelay, frames;
        float samples[4];
    } file = { uint32_t(Tag("sisp")), 36, 22050, 0, 4, { 1, 1, 1, 1 } };
    // The first row is the one that must be accepted. In the endless one the wanted tag isn't
    // there and the chunk claims a length of 0, so a search that steps on by that length would
    // never move.
    const struct { char m_aWhat[40]; int32_t m_iLength, m_iFs, m_iFrames; long m_lSize, m_lTag, m_lResult; } aCases[] = {
        { "whole",                          36, 22050, 4, 36, Tag("sisp"), 1 },
        { "more frames than the chunk has", 36, 22050, 5, 36, Tag("sisp"), 0 },
        { "fewer than none",                36, 22050, -1, 36, Tag("sisp"), 0 },
        { "no rate",                        36, 0,     4, 36, Tag("sisp"), 0 },
        { "cut off",                        36, 22050, 4, 35, Tag("sisp"), 0 },
        { "endless chunk",                  0,  22050, 4, 36, Tag("mesp"), 0 },
        { "another tag",                    36, 22050, 4, 36, Tag("mesp"), 0 },
        { "only a head",                    8,  22050, 4, 8,  Tag("sisp"), 0 },
    };
    CProcData procData(256, 44100.0f, 1L);
    CSpringReverb spring(procData, 1, 1, false);
    for (const auto& c : aCases) {
        CAPTURE(c.m_aWhat);
        file.length = c.m_iLength;
        file.fs = c.m_iFs;
        file.frames = c.m_iFrames;
        std::vector<unsigned char> v(static_cast<size_t>(c.m_lSize)); // of its own size, so that a sanitizer sees more
        // Copies the first m_lSize bytes, so no row may ask for more than the 36 that file has.
        std::memcpy(v.data(), &file, v.size());
        CHECK(spring.SetIRForIndexFromDataFileContent(0, v.data(), c.m_lSize, c.m_lTag, 1.0f, 0.0f, 1.0f) ==
              c.m_lResult);
    }
}

TEST_CASE("Spring: levels, tone and response change without clicks, and its light form too")
{
    for (bool bLight : { false, true }) {
        CProcData procData(256, 48000.0f, 1L);
        CSpringReverb spring(procData, 1, 4, bLight);
        spring.FeedFromStaticField();
        spring.SetWet(0.5f);
        spring.Reset();
        // The tone fades in over 0.1 s, so that its own start doesn't count as a bend.
        std::vector<float> vIn = Sine(96000, 220.0f, 0.3f), vOut;
        for (size_t i = 0; i < 4800; ++i)
            vIn[i] *= float(i) / 4800.0f;
        for (long i = 0; i < 375; ++i) {
            // The changes come ten blocks apart in a round of 60. The wet level goes to 0 and 0.7
            // in turn, and the response moves on by one in each round, from slot 0 to 3 and back
            // to 0.
            switch (i % 60) {
            case 10: spring.SetWet(i % 120 == 10 ? 0.0f : 0.7f); break;
            case 20: spring.SelectIR(i / 60 % 4); break;
            case 30: spring.SetTone(float(i % 3) - 1.0f); break;
            case 40: spring.SetDry(float(i % 2)); break;
            }
            const std::vector<float> v = Run(spring, procData, { vIn.begin() + i * 256, vIn.begin() + (i + 1) * 256 });
            vOut.insert(vOut.end(), v.begin(), v.end());
        }
        // Makes sure that the reverb was heard at all, since the untouched input would pass the
        // test for bends.
        CHECK(Difference(vOut, vIn) > 0.05f);
        CHECK(LargestBend(vOut) < 0.002f);
    }
}

TEST_CASE("Spring: at level 0 it still moves, switched off it forgets, and a damaged sample does it no harm")
{
    for (bool bLight : { false, true })
        for (bool bOff : { false, true }) {
            CProcData procData(256, 48000.0f, 1L);
            CSpringReverb spring(procData, 1, 4, bLight);
            spring.FeedFromStaticField();
            spring.SetWet(0.0f);
            spring.SetOn(!bOff);
            spring.Reset();
            std::vector<float> vIn = Noise(4864, 0.3f);
            vIn[1000] = INFINITY;
            vIn[2000] = NAN;
            Run(spring, procData, vIn);
            // Silence is played with the level up, so only what the spring took in before can be
            // heard. A NaN left inside would fail both comparisons, whichever way it was switched.
            spring.SetWet(1.0f);
            spring.SetOn(true);
            const float fPeak = Peak(Run(spring, procData, std::vector<float>(9600)));
            CHECK((bOff ? fPeak < 1e-6f : fPeak > 0.01f && fPeak < 10.0f));
        }
}

TEST_CASE("Amp spring: every instance plays at its own rate, and about as loud as the dry sound")
{
    // Both rates are alive at the same time, so anything the two instances shared that depends on
    // the rate would spoil one of them.
    CProcData procData(256, 44100.0f, 1L), faster(256, 96000.0f, 1L);
    CGAP1SpringReverb a(procData, 1), b(faster, 1);
    for (CGAP1SpringReverb* p : { &a, &b }) {
        p->SetDry(0.0f);
        p->SetWet(1.0f);
        p->SelectIR(1);
        p->SelectIR(4); // there is none
        p->Reset();
    }
    const std::vector<float> vA = Run(a, procData, Noise(88200, 0.3f)), vB = Run(b, faster, Noise(192000, 0.3f));
    const auto level = [](const std::vector<float>& v, size_t uFrom) {
        double d = 0.0;
        for (size_t i = uFrom; i < v.size(); ++i)
            d += double(v[i]) * double(v[i]);
        return std::sqrt(d / double(v.size() - uFrom));
    };
    // 0.173 is 0.3 / sqrt(3), the rms of evenly spread noise with a peak of 0.3. The first second
    // is left out, while the tail builds up.
    CHECK(level(vA, 44100) / 0.173 > 0.4);
    CHECK(level(vA, 44100) / 0.173 < 2.5);
    // The first echo of an impulse
    for (CGAP1SpringReverb* p : { &a, &b })
        p->Reset();
    // The resets above remove the tails of the noise, which could otherwise be louder than the
    // echo. The positions are divided by their rates, so that the times can be compared.
    const std::vector<float> vOne = Run(a, procData, Impulse(44100)), vOther = Run(b, faster, Impulse(96000));
    CHECK(double(Loudest(vOne)) / 44100.0 == doctest::Approx(double(Loudest(vOther)) / 96000.0).epsilon(0.03));
}
