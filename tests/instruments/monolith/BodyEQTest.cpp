/*
 * Measures an equalizer that imitates instrument bodies, by its stored responses and by playing
 * sound through it. TBody feeds it block by block and keeps the filter's state from one Play to
 * the next, which the tests need: they play silence until glides have ended, then an impulse for
 * the frequency response, or go on with a sine across a switch to look for clicks.
 */
#include "Sound.h"
#include "instruments/monolith/BodyEQ.h"
#include <doctest/doctest.h>
#include <algorithm>

// One channel, played in blocks
struct TBody
{
    explicit TBody(float fFs) : m_ProcData(512, fFs, 32L), m_EQ(m_ProcData, 1), m_vBlock(512)
    {
        m_EQ.SetInput(0, m_vBlock.data());
        m_EQ.SetOutput(0, m_vBlock.data());
        m_EQ.Reset();
    }
    std::vector<float> Play(std::vector<float> v, size_t uBlock = 512)
    {
        // A block may have at most 512 frames, the size of the buffer that serves as both input
        // and output. The last one is shorter if the length doesn't divide evenly.
        for (size_t i = 0; i < v.size(); i += uBlock) {
            const size_t n = std::min(uBlock, v.size() - i);
            std::copy_n(&v[i], n, m_vBlock.data());
            m_ProcData.BeginBlock(long(n));
            m_EQ.Process();
            std::copy_n(m_vBlock.data(), n, &v[i]);
        }
        return v;
    }
    // Must stay above m_EQ, which is constructed with it and takes each block's length from it.
    CProcData m_ProcData;
    CBodyEQ m_EQ;
    std::vector<float> m_vBlock;
};

static double ToDb(double d) { return 20.0 * std::log10(d); }

TEST_CASE("Body: responses are even, and loudest where the direct sound is")
{
    for (float fFs : { 44100.0f, 96000.0f }) {
        const auto p = GetBodyResponses(fFs);
        for (size_t m = 1; m < p->size(); ++m) {
            CAPTURE(m);
            TBodyResponse const& r = (*p)[m];
            const auto louder = [](float a, float b) { return std::abs(a) < std::abs(b); };
            CHECK(std::abs(std::max_element(r.m_v.begin(), r.m_v.end(), louder) - r.m_v.begin() - r.m_lPeak) <= 1);
            std::vector<double> vThirds;
            // Each band averages the power at 48 points from a sixth of an octave below f to a
            // sixth above, so narrow peaks and notches don't count as unevenness.
            for (double f = 63.0; f < 13000.0; f *= std::exp2(1.0 / 3.0)) {
                double dPower = 0.0;
                for (int i = 0; i < 48; ++i)
                    dPower += std::norm(ResponseAt(r.m_v, f * std::exp2((i / 47.0 - 0.5) / 3.0) / double(fFs))) / 48.0;
                vThirds.push_back(10.0 * std::log10(dPower));
            }
            const auto [pLow, pHigh] = std::minmax_element(vThirds.begin(), vThirds.end());
            CHECK(*pHigh - *pLow < 12.0);
        }
    }
}

TEST_CASE("Body: formants stand where the model and the tweaks put them")
{
    const struct { long m_lModel; float m_aTweaks[4]; double m_dHz, m_dGain; } aCases[] = {
        { 0, { 0.0f, 0.0f, 0.0f, 0.69f }, 1000.0, 0.0 },  { 0, { 1.0f, 0.0f, 0.0f, 0.69f }, 25.0, 23.0 },
        { 0, { 0.0f, 1.0f, 0.0f, 0.0f }, 100.0, 24.0 },   { 0, { 0.0f, 0.0f, -1.0f, 0.5f }, 23900.0, -24.0 },
        { 2, { 1.0f, 0.0f, 0.0f, 0.0f }, 192.0, 14.0 },   { 2, { 1.0f, 1.0f, 0.0f, 0.0f }, 1920.0, 14.0 },
        { 4, { 1.0f, 0.0f, 1.0f, 0.0f }, 1254.4, 12.0 }, { 13, { 0.0f, 0.3f, 0.3f, 0.0f }, 800.0, 0.0 },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_lModel);
        CAPTURE(c.m_dHz);
        TBody body(48000.0f);
        body.m_EQ.SetModel(c.m_lModel);
        for (long i = 0; i < 4; ++i)
            body.m_EQ.SetTweak(i + 1, c.m_aTweaks[i]);
        body.Play(std::vector<float>(9600)); // glides end
        std::vector<float> v(24000);
        // The spectrum of the output for a single 1 is the frequency response, so one run serves
        // both the formant and the graph.
        v[0] = 1.0f;
        v = body.Play(v, 100);
        CHECK(std::abs(ToDb(std::abs(ResponseAt(v, c.m_dHz / 48000.0))) - c.m_dGain) < 1.5);

        std::array<float, CBodyEQ::kGraphPoints> afGraph;
        CHECK(body.m_EQ.GetGraphData(afGraph.data()) == CBodyEQ::kGraphPoints);
        const auto& afHz = CBodyEQ::GetGraphFrequencies();
        for (size_t i = 15; i < afHz.size() - 3; i += 7) { // above the rumble filter
            CAPTURE(afHz[i]);
            CHECK(std::abs(ToDb(std::abs(ResponseAt(v, afHz[i] / 48000.0))) - afGraph[i]) < 0.5);
        }
    }
}

TEST_CASE("Body: a switch to another model, or off, doesn't click")
{
    TBody body(48000.0f);
    body.m_EQ.SetModel(10);
    body.m_EQ.SetTweak(1, 1.0f);
    const std::vector<float> vSine = Sine(24000, 300.0f, 0.5f);
    // At 48 kHz the 24000 frames hold 150 whole periods of 300 Hz, so playing the sine again
    // continues it without a break and any bend comes from the equalizer.
    body.Play(vSine);
    const float fBend = LargestBend(body.Play(vSine), 4800); // a sine that goes on is smooth
    body.m_EQ.SetModel(3);
    CHECK(LargestBend(body.Play(vSine, 64), 4) < 4.0f * fBend);
    body.m_EQ.SetUsed(false);
    std::array<float, CBodyEQ::kGraphPoints> afGraph;
    body.m_EQ.GetGraphData(afGraph.data());
    // The graph goes flat immediately, while the sound still needs time to fade over.
    CHECK(Largest(0, afGraph.size(), [&](size_t i) { return afGraph[i]; }) < 0.1f); // at once
    const std::vector<float> v = body.Play(vSine, 64);
    CHECK(LargestBend(v, 4) < 4.0f * fBend);
    // After a tenth of a second the input has to pass unchanged.
    CHECK(Largest(4800, v.size(), [&](size_t i) { return v[i] - vSine[i]; }) < 1e-6f);
}
