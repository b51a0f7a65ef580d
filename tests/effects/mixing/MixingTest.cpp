/*
 * Feeds mixing effects with constant levels, sines and noise, and compares what comes out with
 * gains worked out beforehand. Effect objects are run directly by Play, over whole sounds;
 * complete plug-ins come from their factories and are run in blocks of 512, where GainsFrom reads
 * what one input sends to each output. An effect object gets its settings first and then a Reset,
 * which starts the measurement afresh. Where Coefficients is called again without a Reset, the
 * state kept from the sound before is part of the test.
 */
#include "Sound.h"
#include "effects/mixing/DirectionMixer.h"
#include "effects/mixing/StereoSpread.h"
#include "framework/TestHost.h"
#include <doctest/doctest.h>

// Parameters, by the numbers that songs store
enum : int { kOldGain = 1, kOldPhase, kOldOptions = 4, kPhaseLeft = 6 };

CPlugInShell* NewInstanceCDownMixerShell();
CPlugInShell* NewInstanceCMatrixMixerShell();
CPlugInShell* NewInstanceCVolumeShell();

// Plays a stereo sound through an effect in blocks of odd lengths
static TSound Play(CBasicFX& fx, TSound sound)
{
    for (size_t i = 0; i < sound[0].size();) {
        // The lengths begin with 37, 74, 148, 296 and 291 and stay within 37 to 337, so block
        // borders fall at uneven places. The minimum cuts the last block down to what is left.
        const long lFrames = std::min(long(sound[0].size() - i), 37 + long(i % 301));
        float* ap[2] = { sound[0].data() + i, sound[1].data() + i };
        // Input and output are the same buffers, so the effect must work in place. The sound was
        // passed by value, which keeps the caller's copy intact for comparing.
        TProcessInfo info(long(i), lFrames, ap, ap);
        fx.Process(&info);
        i += size_t(lFrames);
    }
    return sound;
}

TEST_CASE("Direction mixer: turned, narrowed and decoded images")
{
    // The two levels differ in sign and size, so swapped, summed and subtracted channels can be
    // told apart: the sum is 0.3, the middle 0.15 and the side 0.35.
    const float L = 0.5f, R = -0.2f, M = 0.5f * (L + R);
    const struct
    {
        char m_aWhat[40];
        CDirectionMixer::TSettings m_Settings;
        float m_fLeft, m_fRight;
    } aCases[] = {
        { "as it is", {}, L, R },
        { "mono", { .m_Image = { 0, 0 } }, M, M },
        { "all to the left", { .m_Image = { 90, 1 } }, L + R, 0 },
        { "all to the right", { .m_Image = { -90, 1 } }, 0, L + R },
        { "middle and side", { .m_bMidSide = true }, M, 0.5f * (L - R) },
        { "both in split bands", { true, {}, 200, {} }, M, 0.5f * (L - R) },
        { "low band to the right", { false, {}, 2000, { -90, 1 } }, 0, L + R },
    };
    for (auto const& c : aCases) {
        CAPTURE(c.m_aWhat);
        CDirectionMixer fx(48000.0f, 2);
        CHECK(fx.Coefficients(c.m_Settings) == 0);
        fx.Reset();
        // A constant level is sound at 0 Hz and lies wholly in the low band. That is why turning
        // only the low band moves everything to the right. Just the last of the 9600 frames
        // counts, after filters have settled.
        const TSound out = Play(fx, { std::vector<float>(9600, L), std::vector<float>(9600, R) });
        // The tolerance of doctest is epsilon times one plus the larger value, so an expected 0
        // still leaves room for about 0.001.
        CHECK(out[0].back() == doctest::Approx(c.m_fLeft).epsilon(1e-3));
        CHECK(out[1].back() == doctest::Approx(c.m_fRight).epsilon(1e-3));
    }
}

TEST_CASE("Direction mixer: splitting and back are cross-fades between sounds that fit")
{
    CDirectionMixer fx(48000.0f, 2);
    fx.Coefficients({});
    fx.Reset();
    std::vector<float> v = Sine(4800, 100.0f, 0.5f);  // whole periods
    std::rotate(v.begin(), v.begin() + 120, v.end()); // every change meets a peak
    // Fills the effect's history with the sine before the first change. As the sound holds whole
    // periods, each further Play carries on without a seam.
    Play(fx, { v, v });
    for (float fCrossover : { 1000.0f, 0.0f, 1000.0f, 0.0f }) {
        CAPTURE(fCrossover);
        // No Reset here: the crossover has to change while sound is running, or there would be no
        // cross-fade to measure.
        fx.Coefficients({ .m_fCrossover = fCrossover });
        CHECK((fx.GetProcessDelay() > 0) == (fCrossover > 0.0f));
        const TSound out = Play(fx, { v, v });
        // Delayed and direct sound stand side by side for 20 ms, at most in opposition
        CHECK(LargestJump(out[0]) < 2.0f * LargestJump(v));
        CHECK(Difference(Play(fx, { v, v })[0], Play(fx, { v, v })[0]) < 1e-4f); // it has settled
    }
}

TEST_CASE("Stereo spread: bands lean to either side in turn, and the sum stays")
{
    const std::vector<float> v = Noise(48000, 0.3f);
    CStereoSpread fx(48000.0f, 2, 2, 12);
    // One band more than the 12 that the constructor was given has to be refused with a result
    // other than 0.
    CHECK(fx.Coefficients(200.0f, 2000.0f, 13.0f, 0.0f, 0.0f) != 0);
    fx.Reset();
    CHECK(Difference(Play(fx, { v, v }), { v, v }) < 1e-6f); // no intensity
    // Two bands from 500 to 2000 Hz: 500 Hz leans to the left, 1000 Hz to the right
    CHECK(fx.Coefficients(500.0f, 2000.0f, 2.0f, 100.0f, 100.0f) == 0);
    for (float fHz : { 500.0f, 1000.0f }) {
        fx.Reset();
        const std::vector<float> vTone = Sine(48000, fHz, 0.1f);
        const TSound out = Play(fx, { vTone, vTone });
        // Measures the second half only, when the resonators have settled. Its 24000 frames hold
        // 250 periods of 500 Hz or 500 of 1000 Hz.
        const double dLeft = std::abs(Partial(out[0].data() + 24000, 24000, fHz / 48000.0)),
                     dRight = std::abs(Partial(out[1].data() + 24000, 24000, fHz / 48000.0));
        CHECK((fHz == 500.0f ? dLeft / dRight : dRight / dLeft) > 1.5);
        // What a band adds to one side it takes from the other, so left plus right must remain
        // twice the input.
        CHECK(Largest(0, 48000, [&](size_t i) { return out[0][i] + out[1][i] - 2.0f * vTone[i]; }) < 1e-5f);
    }
    // Narrow bands that grow wide don't burst out with what they have stored
    for (int i = 0; i < 6; ++i) {
        // Even turns squeeze both bands onto 5000 Hz, odd ones spread them from 20 to 20000 Hz.
        // Without a Reset in between, the resonators take their stored energy into the new
        // setting.
        fx.Coefficients(i % 2 ? 20.0f : 5000.0f, i % 2 ? 20000.0f : 5000.0f, 2.0f, 100.0f, 100.0f);
        CHECK(Peak(Play(fx, { v, v })) < 2.5f);
    }
}

// What each output gets of one input channel
static std::vector<float> GainsFrom(CTestPlugIn& plugIn, size_t uInput)
{
    // One input stands at 1 and the others at 0, so the last frame of each output is directly its
    // gain for that input.
    for (size_t c = 0; c < plugIn.m_vIn.size(); ++c)
        std::fill(plugIn.m_vIn[c].begin(), plugIn.m_vIn[c].end(), c == uInput ? 1.0f : 0.0f);
    plugIn.Run(512);
    std::vector<float> v;
    for (auto const& vOut : plugIn.m_vOut)
        v.push_back(vOut.back());
    return v;
}

TEST_CASE("Down mixer: every channel reaches the speakers on its side")
{
    const struct
    {
        // The inputs of 5.1 are ordered left, right, left surround, right surround, centre, LFE.
        // In 6.1 the rear centre takes place 5 and the LFE moves on to 6. The gains follow the
        // order of the outputs.
        long m_lLayout, m_lInput;
        std::vector<float> m_vGains;
    } aCases[] = {
        { 89, 0, { 1, 0 } },                       // 5.1 to stereo: left
        { 89, 3, { 0, 0.766f } },                  // right surround
        { 89, 4, { 0.483f, 0.483f } },             // centre
        { 89, 5, { 0.5f, 0.5f } },                 // LFE
        { 88, 5, { 0.25f, 0.25f, 0.25f, 0.25f } }, // to quad
        { 90, 5, { 0, 0, 0.41f, 0.41f, 0, 0 } },   // 6.1 to 5.1: rear centre
        { 90, 6, { 0, 0, 0, 0, 0, 1 } },           // LFE
        { 87, 4, { 0, 0, 1, 0 } },                 // 5.1 to LCRS: centre
        { 87, 2, { 0, 0, 0, 0.41f } },             // left surround
    };
    for (auto const& c : aCases) {
        CAPTURE(c.m_lLayout);
        CAPTURE(c.m_lInput);
        CPlugInShell* const p = NewInstanceCDownMixerShell();
        // The layout number is an identifier and not a position, so the shell has to translate it
        // into the index that the plug-in is opened with.
        CTestPlugIn plugIn(p, p->GetIndexForIOConfigurationID(c.m_lLayout));
        CHECK(Difference(GainsFrom(plugIn, size_t(c.m_lInput)), c.m_vGains) < 2e-3f);
    }
}

TEST_CASE("Gain: settings of the first version still mean the same")
{
    CTestPlugIn plugIn(NewInstanceCVolumeShell(), 2);
    // Old gain, phase and options; then what left makes of left, and of right
    const struct
    {
        // Phase 1 inverts both sides, 2 the left and 3 the right. With phase 3 and option 1 the
        // left output gets the right input at -1: the inversion belongs to the input and comes
        // before the exchange. A gain of 6 dB is 10^(6/20), or 1.995.
        float m_fGain, m_fPhase, m_fOptions, m_fFromLeft, m_fFromRight;
    } aCases[] = {
        { 0, 0, 0, 1, 0 }, { 6, 0, 0, 1.995f, 0 }, { 0, 2, 0, -1, 0 }, { 0, 3, 1, 0, -1 }, { 0, 1, 2, -0.5f, -0.5f }
    };
    for (auto const& c : aCases) {
        // One plug-in serves all cases, so each case sets all three parameters, or the last one's
        // values would remain.
        plugIn->CtrlSetValue(kOldGain, c.m_fGain);
        plugIn->CtrlSetValue(kOldPhase, c.m_fPhase);
        plugIn->CtrlSetValue(kOldOptions, c.m_fOptions);
        plugIn->Reset();
        CHECK(GainsFrom(plugIn, 0)[0] == doctest::Approx(c.m_fFromLeft).epsilon(1e-3));
        CHECK(GainsFrom(plugIn, 1)[0] == doctest::Approx(c.m_fFromRight).epsilon(1e-3));
    }
    plugIn->CtrlSetValue(kOldPhase, 3.0f); // only the right side is inverted; now the left one too
    // The left side has a parameter of its own, yet the old one must reflect it: 3, right only,
    // becomes 1, both.
    plugIn->CtrlSetValue(kPhaseLeft, 1.0f);
    CHECK(plugIn->CtrlValue(kOldPhase) == 1.0f);
}

TEST_CASE("Matrix mixer: settings go by speakers, and damaged ones change nothing")
{
    // Left to right and to the centre in 5.1
    CTestPlugIn from(NewInstanceCMatrixMixerShell(), 4);
    // Parameter numbers run through six inputs for each output, starting at 1: left to right is 7,
    // left to centre 25.
    const auto gain = [](int iFrom, int iTo) { return 1 + iFrom + 6 * iTo; };
    from->CtrlSetValue(gain(0, 1), 1.0f);
    from->CtrlSetValue(gain(0, 4), 1.0f);
    std::vector<char> v = SettingOf(*from);
    CHECK(v[4] == 2); // the version that all stored settings have

    CTestPlugIn to(NewInstanceCMatrixMixerShell(), 12); // 7.1.2, where the centre has another place
    CHECK(to->SetSettings(v.data(), long(v.size()), 0, nullptr) == 0);
    for (auto& vIn : to.m_vIn)
        std::fill(vIn.begin(), vIn.end(), 0.0f);
    // Only the left input sounds. Output 0 gets it without any setting made here, 1 and 6 through
    // the two restored gains; the centre has moved from place 4 to 6.
    std::fill(to.m_vIn[0].begin(), to.m_vIn[0].end(), 0.5f);
    for (int i = 0; i < 4; ++i)
        to.Run(512);
    for (size_t c = 0; c < to.m_vOut.size(); ++c)
        CHECK(to.m_vOut[c].back() == (c == 0 || c == 1 || c == 6 ? 0.5f : 0.0f));

    const std::vector<char> vBefore = SettingOf(*to);
    // The length, the version, the count
    for (const auto& [uAt, uValue] : { std::pair(24u, 0x7FFFFFFFu), { 29u, 2u }, { 33u, 0x7FFFFFFFu } }) {
        std::vector<char> vBad = v;
        // Each turn damages one field of a fresh copy. The offsets 29 and 33 aren't multiples of
        // four, so the bytes are copied and not written through an integer pointer.
        std::memcpy(vBad.data() + uAt, &uValue, 4);
        CHECK(to->SetSettings(vBad.data(), long(vBad.size()), 0, nullptr) != 0);
        CHECK(SettingOf(*to) == vBefore);
    }
}

TEST_CASE("Stereo spread: high bands are as wide as low ones")
{
    CStereoSpread fx(48000.0f, 2, 2, 12);
    fx.Coefficients(20.0f, 20000.0f, 8.0f, 100.0f, 100.0f);
    const double dRatio = std::pow(1000.0, 0.125);
    for (float fHz : { 3000.0f, 10000.0f, 18000.0f }) {
        std::complex<double> sum = 0.0; // resonators with their poles half the bandwidth inside the circle
        for (int b = 0; b < 8; ++b) {
            // The bandwidth is the distance to the next band. The top band lies at 8434 Hz, which
            // gives r = 0.243, so the limit at 0 isn't reached with these numbers.
            const double dBand = 20.0 * std::pow(dRatio, b) / 48000.0,
                         r = std::max(1.0 - M_PI * dBand * (dRatio - 1.0), 0.0);
            const auto z = std::polar(1.0, -2.0 * M_PI * double(fHz) / 48000.0);
            // With the factor 0.5 a resonator has a gain of exactly 1 at its own frequency. The
            // sign alternates as the bands lean to the left and right in turn.
            sum += (b % 2 ? -0.5 : 0.5) * (1.0 - r * r) * (1.0 - z * z) /
                   (1.0 - (1.0 + r * r) * std::cos(2.0 * M_PI * dBand) * z + r * r * z * z);
        }
        fx.Reset();
        const std::vector<float> vTone = Sine(48000, fHz, 0.1f);
        TSound out = Play(fx, { vTone, vTone });
        for (size_t i = 0; i < 48000; ++i)
            out[0][i] -= vTone[i];
        // The input has been subtracted, so only the bands' share is left. The factor 0.2 is the
        // tone's 0.1 times the 2 that full intensity applies.
        CHECK(std::abs(Partial(out[0].data() + 24000, 24000, fHz / 48000.0)) / (0.2 * std::abs(sum)) ==
              doctest::Approx(1.0).epsilon(0.03));
    }
}
