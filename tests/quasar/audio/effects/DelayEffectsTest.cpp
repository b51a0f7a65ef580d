/*
 * Sends impulses, ramps and sines through the delay, its switched filter, the flanger, the classic
 * reverb and the waveshaper, and compares the output with values worked out from their settings.
 * Blocks of 64 frames are processed in place, and the effects keep their state between them.
 * Several tests rely on that: they first play silence or turn a setting over some blocks, and only
 * then measure. Clicks are found with repeated differences, which nearly cancel a smooth sound but
 * not a sudden step or corner.
 */
#include "quasar/FilterInfo.h"
#include "quasar/audio/effects/AudioDelay.h"
#include "quasar/audio/effects/Flanger.h"
#include "quasar/audio/effects/Reverb.h"
#include "quasar/audio/effects/Waveshaper.h"
#include "quasar/audio/signals/Envelope.h"
#include <algorithm>
#include <cmath>
#include <doctest/doctest.h>
#include <vector>

using namespace QuasarAudioLib2;

namespace {
struct Sound
{
    std::vector<float> m_vLeft, m_vRight;
};
}

// What comes out when a single sample goes in
template <class Effect, class Settings>
static Sound Response(Effect& effect, const Settings& settings, int iFrames, float fLeft = 1.0f, float fRight = 1.0f)
{
    // Rounds up to whole blocks, so 12064 frames become 12096. The effect isn't reset here: what
    // it still holds from earlier calls sounds along.
    Sound sound{ std::vector<float>(size_t(iFrames + 63) / 64 * 64), {} };
    sound.m_vRight = sound.m_vLeft;
    sound.m_vLeft[0] = fLeft;
    sound.m_vRight[0] = fRight;
    for (size_t i = 0; i < sound.m_vLeft.size(); i += 64) {
        // Some effects take the number of frames and others don't. The call that compiles is
        // chosen here, and the other branch is dropped for that type.
        if constexpr (requires { effect.process(settings, 64, &sound.m_vLeft[i], &sound.m_vRight[i]); })
            effect.process(settings, 64, &sound.m_vLeft[i], &sound.m_vRight[i]);
        else
            effect.process(settings, &sound.m_vLeft[i], &sound.m_vRight[i]);
    }
    return sound;
}

TEST_CASE("Quasar delay: echoes come when, where and as loud as they should")
{
    CHECK(AudioDelay::convertParamToDelaySec(0.5f, true, 120.0f) == 0.75f);
    CHECK(AudioDelay::convertParamToDelaySec(0.52f, true, 120.0f) == 0.75f);
    CHECK(AudioDelay::convertParamToDelaySec(0.52f, false, 120.0f) == doctest::Approx(0.64f));
    CHECK(AudioDelay::convertParamToDelaySec(1.0f, false, 60.0f) == doctest::Approx(1.0f / 12.0f));

    for (const float fFs : { 44100.0f, 48000.0f, 96000.0f }) {
        const struct
        {
            char m_aWhat[40];
            float m_fSeconds, m_fFeedback, m_fCross, m_fPan;
            bool m_bMono;
            // The second echo is the first times the feedback: in "both sides" the pan halves the
            // sample to 0.5, and 0.5 * 0.8 gives 0.4. With a full cross it also changes sides.
            float m_aEchoes[2][2]; // the first two, left and right, of a sample on the left
        } aCases[] = {
            { "plain", 0.25f, 0.5f, 0.0f, 0.5f, false, { { 1.0f, 0.0f }, { 0.5f, 0.0f } } },
            { "from side to side", 0.25f, 0.5f, 1.0f, 0.5f, false, { { 1.0f, 0.0f }, { 0.0f, 0.5f } } },
            { "both sides", 0.1f, 0.8f, 0.0f, 0.5f, true, { { 0.5f, 0.5f }, { 0.4f, 0.4f } } },
            { "on the right", 0.1f, 0.8f, 0.0f, 1.0f, true, { { 0.0f, 1.0f }, { 0.0f, 0.8f } } },
            { "as short as can be", 0.0f, 0.5f, 0.0f, 0.5f, false, { { 1.0f, 0.0f }, { 0.5f, 0.0f } } },
        };
        for (const auto& c : aCases) {
            CAPTURE(c.m_aWhat);
            AudioDelay::TSettings s;
            s.m_aSeconds[0] = s.m_aSeconds[1] = c.m_fSeconds;
            s.m_aFeedback[0] = s.m_aFeedback[1] = { c.m_fFeedback, c.m_fFeedback };
            s.m_Mix = { 1.0f, 1.0f };
            s.m_Cross = { c.m_fCross, c.m_fCross };
            s.m_Pan = { c.m_fPan, c.m_fPan };
            s.m_bMono = c.m_bMono;
            // Times are cut to whole frames and are at least one block: 0.25 s at 44100 Hz are
            // 11025 frames, and 0 s becomes 64.
            const size_t uTime = std::max(size_t(c.m_fSeconds * fFs), size_t(64));
            AudioDelay delay(fFs);
            for (int iTime = 0; iTime < 2; ++iTime) { // a reset leaves nothing
                delay.reset(fFs);
                const Sound sound = Response(delay, s, int(2 * uTime) + 64, 1.0f, 0.0f);
                for (size_t e = 0; e < 2; ++e) {
                    CHECK(sound.m_vLeft[(e + 1) * uTime] == doctest::Approx(c.m_aEchoes[e][0]));
                    CHECK(sound.m_vRight[(e + 1) * uTime] == doctest::Approx(c.m_aEchoes[e][1]));
                }
                // Counts exact zeros from frame 0 on, so neither the dry sample nor anything from
                // before the reset may be heard.
                CHECK(std::count(sound.m_vLeft.begin(), sound.m_vLeft.begin() + long(uTime), 0.0f) == long(uTime));
            }
        }
    }

    // A time that is set in a long silence holds for the first echo
    AudioDelay rested(48000.0f);
    AudioDelay::TSettings quiet;
    quiet.m_Mix = { 1.0f, 1.0f };
    Response(rested, quiet, 48000 * 14);
    quiet.m_aSeconds[0] = 0.25f;
    CHECK(Response(rested, quiet, 12064).m_vLeft[12000] == doctest::Approx(1.0f));

    // A knob gets there step by step, but echoes only come where it ends
    Response(rested, quiet, 48000, 0.0f, 0.0f);
    for (int i = 1; i <= 11; ++i) {
        quiet.m_aSeconds[0] = 0.25f + 0.25f / 11.0f * float(i);
        Response(rested, quiet, 64, 0.0f, 0.0f);
    }
    const Sound turned = Response(rested, quiet, 24064);
    CHECK(turned.m_vLeft[24000] > 0.9f);
    // The time grew over 11 blocks from 0.25 to 0.5 s, or 24000 frames. Echoes at places it passed
    // on the way would raise this count above two.
    CHECK(std::count_if(turned.m_vLeft.begin(), turned.m_vLeft.end(), [](float f) { return f != 0.0f; }) == 2);

    // As loud as filters and feedback may make it, and after damaged samples
    AudioDelay delay(48000.0f);
    AudioDelay::TSettings s;
    s.m_aSeconds[0] = s.m_aSeconds[1] = 0.01f;
    s.m_aFeedback[0] = s.m_aFeedback[1] = { 1.0f, 1.0f };
    s.m_Mix = { 1.0f, 1.0f };
    float fPeak = 0.0f;
    for (int b = 0; b < 20000; ++b) {
        float aLeft[64], aRight[64];
        std::fill_n(aLeft, 64, b == 10 ? NAN : 1.0f);
        std::fill_n(aRight, 64, 1.0f);
        delay.process(s, aLeft, aRight);
        // NaN is turned into infinity because std::max would keep fPeak and hide it; infinity
        // fails the upper bound. With full feedback each round of 480 frames adds 1, so about 2667
        // rounds would go far beyond 1000 without a limit. The first blocks are left out, to let
        // the damaged sample pass.
        fPeak = b > 100 ? std::max(fPeak, std::isfinite(aLeft[5]) ? std::abs(aLeft[5]) : INFINITY) : 0.0f;
    }
    CHECK(fPeak > 500.0f);
    CHECK(fPeak <= 1000.0f);
}

TEST_CASE("Quasar delay: a filter that comes back has forgotten what it heard, and fades in")
{
    for (const int iType : { 0, 12, int(kFilterCombPos) }) { // low and high pass, comb
        CAPTURE(iType);
        SwitchedFilter filter(48000.0f);
        const TMMFilterSettings settings = { iType, true, 1, true, kSaturationDefault };
        int iFrame = 0;
        const auto run = [&](int iOffBlocks, float fLevel) { // then some in which it is on
            float aLast[3] = {}, fPeak = 0.0f, fSharp = 0.0f;
            for (int b = 0; b < iOffBlocks + 20; ++b) {
                float aLeft[64], aRight[64];
                for (int i = 0; i < 64; ++i)
                    aLeft[i] = aRight[i] = fLevel * std::cos(0.03f * float(iFrame++));
                filter.process(b >= iOffBlocks, settings, 0.5f, 0.5f, aLeft, aRight);
                for (int i = 0; i < 64; ++i) {
                    fPeak = std::max(fPeak, b > 0 ? std::abs(aLeft[i]) : 0.0f);
                    // Takes three differences in a row, with aLast holding the previous input of
                    // each. For the cosine at a level of 0.1 that leaves about 0.1 * 0.03^3 =
                    // 0.0000027, so a corner in the fade stands out. The first block isn't
                    // counted, as aLast starts at zero.
                    float f = aLeft[i];
                    for (float& fLast : aLast)
                        f -= std::exchange(fLast, f);
                    fSharp = std::max(fSharp, b > 0 ? std::abs(f) : 0.0f);
                }
            }
            return std::pair{ fPeak, fSharp };
        };
        run(0, 0.5f);
        // The filter has just heard the loud run. With no input after the break, any state it kept
        // would ring into this peak, which has to be exactly 0.
        CHECK(run(5, 0.0f).first == 0.0f);
        CHECK(run(5, 0.1f).second < 2e-4f); // with a corner it is 0.0016
    }
}

TEST_CASE("Quasar flanger: its sweep reaches from the delay to the depth above it, the other way on the right")
{
    for (const float fFs : { 22050.0f, 44100.0f, 96000.0f }) {
        CAPTURE(fFs);
        for (const float fDelay : { 0.0f, 0.005f }) { // the shortest is a sample
            Flanger flanger(fFs);
            Flanger::TSettings s;
            s.m_fDelay = fDelay;
            s.m_fDepth = 0.004f;
            s.m_Mix = { 1.0f, 1.0f };
            s.m_fRate = 5.0f;
            // A ramp tells how late it comes out
            float aLatest[2] = {}, aEarliest[2] = { 1e9f, 1e9f }, fApart = 0.0f;
            for (int b = 0; b < int(fFs) / 64; ++b) {
                float aLeft[64], aRight[64];
                for (int i = 0; i < 64; ++i)
                    aLeft[i] = aRight[i] = float(64 * b + i);
                flanger.process(s, 64, aLeft, aRight);
                // The input at a frame is the frame's own number, so the number of the last frame
                // minus the output is the delay in frames, fractions included.
                const float fLeft = float(64 * b + 63) - aLeft[63], fRight = float(64 * b + 63) - aRight[63];
                // Leaves out the first tenth of a second, before the delay line is filled and the
                // sweep has got going. The rest of the second covers more than four sweeps at 5
                // Hz.
                if (b < int(fFs) / 640)
                    continue;
                aLatest[0] = std::max(aLatest[0], fLeft);
                aEarliest[0] = std::min(aEarliest[0], fLeft);
                // If the left is x above the shortest delay, the right should be x below the
                // longest, so both add up to twice the shortest plus the depth. At 44100 Hz with
                // 0.005 s that is 2 * 219.5 + 176.4 = 615.4 frames.
                fApart = std::max(
                    fApart, std::abs(fLeft + fRight - 2.0f * (std::max(fDelay * fFs, 2.0f) - 1.0f) - s.m_fDepth * fFs));
            }
            const float fShortest = std::max(fDelay * fFs, 2.0f) - 1.0f;
            CHECK(std::abs(aEarliest[0] - fShortest) < 0.3f);
            CHECK(std::abs(aLatest[0] - fShortest - s.m_fDepth * fFs) < 0.3f);
            CHECK(fApart < 0.1f);
        }
    }
}

TEST_CASE("Quasar flanger: another delay in each sixteenth is heard in its own, and doesn't click")
{
    Flanger flanger(48000.0f), steady(48000.0f);
    Flanger::TSettings s;
    s.m_fDepth = s.m_fRate = 0.0f;
    s.m_Feedback = { 0.5f, 0.5f };
    s.m_Mix = { 1.0f, 1.0f };
    constexpr int kStep = 94; // blocks in an eighth of a second
    const float aDelays[] = { 0.002f, 0.0045f, 0.003f };
    float aLast[3] = {}, fSharp = 0.0f;
    for (int b = 0; b < 16 * kStep; ++b) {
        // Adding 2 before the remainder by 3 gives the previous delay without a negative index:
        // step 0 comes from 0.003 and goes to 0.002.
        const float fTo = aDelays[b / kStep % 3], fFrom = aDelays[(b / kStep + 2) % 3];
        float aaf[2][64], aaSteady[2][64];
        for (int i = 0; i < 64; ++i)
            aaf[0][i] = aaf[1][i] = aaSteady[0][i] = aaSteady[1][i] = 0.25f * std::sin(0.02f * float(64 * b + i));
        s.m_fDelay = fFrom + (fTo - fFrom) * std::min(float(b % kStep) / 11.0f, 1.0f); // as a knob gets there
        flanger.process(s, 64, aaf[0], aaf[1]);
        for (int i = 0; i < 64; ++i) {
            float f = aaf[0][i];
            for (float& fLast : aLast)
                f -= std::exchange(fLast, f);
            fSharp = std::max(fSharp, b > kStep / 2 ? std::abs(f) : 0.0f);
        }
        // Only now, after the flanger under test had its gliding value, does the steady one get
        // the target at once. It starts empty with each step, so agreement at the step's end means
        // that nothing of the old delay is left: feedback of 0.5 has by then gone round more than
        // 20 times.
        s.m_fDelay = fTo;
        if (b % kStep == 0)
            steady.reset(48000.0f);
        steady.process(s, 64, aaSteady[0], aaSteady[1]);
        if (b % kStep == kStep - 1)
            CHECK(std::abs(aaf[0][63] - aaSteady[0][63]) < 0.002f);
    }
    CHECK(fSharp < 0.001f);
}

TEST_CASE("Quasar classic reverb: echoes of the combs, and how long they last")
{
    for (const float fFs : { 44100.0f, 48000.0f, 96000.0f }) {
        CAPTURE(fFs);
        Reverb reverb;
        reverb.reset(fFs);
        Reverb::TSettings s;
        s.m_fMix = 1.0f;
        s.m_fDamp = 0.0f;
        s.m_fLowCut = 16.0f;
        s.m_fHighCut = 0.45f * fFs;
        s.m_fPredelay = 0.1f;
        for (const float fSize : { 0.0f, 0.5f, 1.0f }) {
            s.m_fSize = fSize;
            // The tail of the previous size would otherwise reach into this response.
            reverb.reset(fFs);
            const Sound sound = Response(reverb, s, int(4.0f * fFs));
            const auto first =
                std::find_if(sound.m_vLeft.begin(), sound.m_vLeft.end(), [](float f) { return std::abs(f) > 1e-3f; }) -
                sound.m_vLeft.begin();
            // 1116 frames at 44100 Hz are scaled to the rate and added to the predelay: 4410 +
            // 1116 = 5526 there, and about 6015 at 48000 Hz.
            CHECK(std::abs(float(first) - fFs * (0.1f + 1116.0f / 44100.0f)) < 3.0f);

            // A comb of 1372 samples on average loses its feedback with each round
            const auto energy = [&](float fFrom) {
                double d = 0.0;
                for (size_t i = size_t(fFrom * fFs); i < size_t((fFrom + 0.2f) * fFs); ++i)
                    d += double(sound.m_vLeft[i] * sound.m_vLeft[i]);
                return 10.0 * std::log10(d);
            };
            // Decibels lost per round times the rounds in 0.3 s, the distance of the two windows.
            // For a size of 0.5 the feedback is 0.84, or -1.51 dB, and 0.3 * 44100 / 1372 = 9.64
            // rounds make -14.6 dB.
            const double dWanted = 20.0 * std::log10(0.7 + 0.28 * double(fSize)) * 0.3 * 44100.0 / 1372.0;
            CHECK(std::abs((energy(0.6f) - energy(0.3f)) / dWanted - 1.0) < 0.15);
        }
    }
    // A knob glides to a new predelay, which is heard after the fade: nothing comes earlier
    Reverb turned;
    turned.reset(48000.0f);
    Reverb::TSettings late;
    late.m_fMix = 1.0f;
    float aaf[2][64] = {};
    for (int b = 0; b < 420; ++b) { // 0.56 s
        late.m_fPredelay = 0.3f * std::min(float(b) / 11.0f, 1.0f);
        aaf[0][0] = aaf[1][0] = 1e-4f; // or it would rest
        turned.process(late, aaf[0], aaf[1]);
    }
    // 14400 frames are exactly the 0.3 s of predelay and whole blocks, so the result ends before
    // the first echo is due.
    const Sound hit = Response(turned, late, 14400);
    CHECK(std::all_of(hit.m_vLeft.begin(), hit.m_vLeft.end(), [](float f) { return std::abs(f) < 1e-3f; }));

    Reverb reverb;
    Reverb::TSettings s;
    s.m_fMix = 0.0f;
    const Sound sound = Response(reverb, s, 5000);
    CHECK(sound.m_vLeft[0] == 1.0f);
    CHECK(std::count(sound.m_vLeft.begin(), sound.m_vLeft.end(), 0.0f) == long(sound.m_vLeft.size()) - 1);
}

TEST_CASE("Quasar waveshaper: follows its curve, and passes the sound as long as there is none")
{
    // What a sine of 400 Hz becomes at its top and at its bottom
    const auto extremes = [](Waveshaper& shaper, float fLevel, int iBlocks = 750) {
        std::pair<float, float> result;
        for (int b = 0; b < iBlocks; ++b) {
            float aLeft[64], aRight[64];
            // A period is 120 frames, and its quarter falls on a sample, so the true peak is met.
            // fmod keeps the argument small, and with it exact, however many blocks are played.
            for (int i = 0; i < 64; ++i)
                aLeft[i] = aRight[i] = fLevel * float(std::sin(2.0 * M_PI * std::fmod((64.0 * b + i) / 120.0, 1.0)));
            shaper.process(Waveshaper::TSettings(), aLeft, aRight);
            // The last 15 blocks are 8 whole periods. What comes earlier is ignored, to let the
            // shaper settle.
            if (b >= iBlocks - 15) {
                result.first = std::min(result.first, *std::min_element(aLeft, aLeft + 64));
                result.second = std::max(result.second, *std::max_element(aLeft, aLeft + 64));
            }
        }
        return result;
    };
    Envelope line(2), half(2);
    line.insert(0.0f, { 0.0f, 0.5f });
    line.insert(1.0f, { 1.0f, 0.5f });
    half.insert(0.0f, { 0.0f, 0.5f });
    half.insert(0.5f, { 0.5f, 0.5f }); // flat from here
    half.insert(1.0f, { 0.5f, 0.5f });

    Waveshaper shaper(48000.0f);
    // Without a curve even 3 passes, while the cases below stop at the end of their curve: 5
    // through the line gives 1.
    CHECK(extremes(shaper, 3.0f).second == doctest::Approx(3.0f));
    const struct
    {
        const Envelope& m_Curve;
        bool m_bBipolar;
        float m_fIn, m_fLow, m_fHigh;
    } aCases[] = {
        { line, false, 0.8f, -0.8f, 0.8f }, { line, true, 0.8f, -0.8f, 0.8f },  { line, false, 5.0f, -1.0f, 1.0f },
        { half, false, 0.4f, -0.4f, 0.4f }, { half, false, 1.0f, -0.5f, 0.5f },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_fIn);
        shaper.SetCurve(c.m_Curve, c.m_bBipolar, false);
        const auto [fLow, fHigh] = extremes(shaper, c.m_fIn);
        CHECK(std::abs(fLow - c.m_fLow) < 0.02f);
        CHECK(std::abs(fHigh - c.m_fHigh) < 0.02f);
    }
    // Only one half passes, and what that adds in the middle is taken out
    shaper.SetCurve(half, true, false);
    // The lower half of the curve carries the negative half of the sine and the flat part turns
    // the rest to 0. That wave runs from -0.5 to 0 with a mean of -0.5 / pi = -0.16; with the mean
    // taken out its top lies at 0.16, and its height stays 0.5. The removal is slow, hence 4 s.
    const auto [fLow, fHigh] = extremes(shaper, 0.5f, 3000);
    CHECK(std::abs(fHigh - fLow - 0.5f) < 0.02f);
    CHECK(std::abs(fHigh - 0.16f) < 0.03f);
}

TEST_CASE("Quasar waveshaper: the first hit after a reset sounds like any other")
{
    Envelope half(2);
    half.insert(0.0f, { 0.0f, 0.5f });
    half.insert(0.5f, { 0.5f, 0.5f });
    half.insert(1.0f, { 0.5f, 0.5f });
    for (const bool bBipolar : { false, true }) { // bipolar, the curve makes an offset of silence
        Waveshaper shaper(48000.0f);
        shaper.SetCurve(half, bBipolar, true);
        const auto play = [&](float fLevel) {
            std::vector<float> v(64), vRight;
            for (size_t i = 0; i < v.size(); ++i)
                v[i] = fLevel * std::sin(0.1f * float(i));
            vRight = v;
            shaper.process(Waveshaper::TSettings(), v.data(), vRight.data());
            return v;
        };
        const std::vector<float> vFirst = play(0.8f);
        // More than 2 s of silence give the shaper time to settle. If it only then reached its
        // resting state, the first hit, played straight after construction, would differ from the
        // later one.
        for (int i = 0; i < 2000; ++i)
            play(0.0f);
        const std::vector<float> vLater = play(0.8f);
        for (size_t i = 0; i < vFirst.size(); ++i)
            CHECK(std::abs(vLater[i] - vFirst[i]) < 1e-3f);
    }
}
