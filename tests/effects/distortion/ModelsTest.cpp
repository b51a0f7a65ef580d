// Stages that stand for a circuit, and others with a memory
#include "effects/distortion/Energizer.h"
#include "effects/distortion/FloatCrusher.h"
#include "effects/distortion/OpAmpSim.h"
#include "effects/distortion/PhaseDistortion.h"
#include "effects/distortion/TS9Distortion.h"
#include "effects/distortion/VariDistortion.h"
#include "../dynamics/Run.h"
#include <doctest/doctest.h>

TEST_CASE("Energizer: never above full scale, also while the look-ahead changes, and late by it")
{
    CEnergizerFX fx(48000.0f, 2, 512, 50.0f);
    fx.Coefficients(CEnergizerFX::kInputGain, 24.0f);
    fx.Reset();
    TSound sound = { Noise(4800), Noise(4800, 0.2f, 7) };
    // There is no Reset between the look-ahead times, so each change meets sound that is still
    // inside the effect.
    for (float fLookahead : { 0.0f, 50.0f, 10.0f, 30.0f }) {
        CAPTURE(fLookahead);
        fx.Coefficients(CEnergizerFX::kLookahead, fLookahead);
        fx.Coefficients(CEnergizerFX::kRelease, 10.0f * fLookahead);
        const TSound out = Run(fx, sound, { 512, 33 });
        CHECK(Peak(out) < 1.00001f);
        // The longest look-ahead, 50 ms or 2400 frames, has passed by frame 3000, so an output
        // that had merely fallen silent would fail here.
        CHECK(Peak(out[0], 3000) > 0.3f);
    }
    const std::vector<float> vQuiet = Noise(4800, 0.05f);
    fx.Reset();
    const TSound out = Run(fx, { vQuiet, vQuiet });
    // The last look-ahead of 30 ms is 1440 frames, and 24 dB are a factor of 15.8489. A level of
    // 0.05 becomes 0.79, below full scale, so nothing but gain and delay may be left.
    CHECK(Largest(1440, 4800, [&](size_t i) { return out[1][i] - 15.8489f * vQuiet[i - 1440]; }) < 1e-4f);
}

TEST_CASE("Op-amp: gain, supply and slew rate, also as a follower")
{
    COpAmpSim fx(48000.0f, 2, 512);
    for (const auto& [iParameter, fValue] : { std::pair(int(COpAmpSim::kDiffVoltage), 0.25f),
                                              { int(COpAmpSim::kInputCutoff), 1000.0f },
                                              { int(COpAmpSim::kSlewRate), 0.36f },
                                              { int(COpAmpSim::kCommonModeCutoff), 790.0f },
                                              { int(COpAmpSim::kSupply), 4.0f } })
        fx.Coefficients(iParameter, fValue);
    // The second channel gets a sine of level 0, which is silence, so that anything leaking over
    // from the first channel shows. The Reset keeps one measurement out of the next.
    const auto play = [&](float fGain, float fHz, float fLevel) {
        fx.Coefficients(COpAmpSim::kGain, fGain);
        fx.Reset();
        return Run(fx, { Sine(9600, fHz, fLevel), Sine(9600, fHz, 0.0f) }, { 512, 63 });
    };
    for (float fGain : { 0.0f, 3.0f, 6.0f, 20.0f, 40.0f }) {
        CAPTURE(fGain);
        // Even 40 dB only turn 0.01 into 1.0, well inside the supply of 4, so clipping doesn't
        // disturb the gain. A setting of 0 dB is the follower.
        const float fExpected = 0.01f * std::pow(10.0f, fGain / 20.0f);
        const TSound out = play(fGain, 500.0f, 0.01f);
        CHECK(std::abs(Partial(out[0].data() + 4800, 4800, 500.0 / 48000.0)) ==
              doctest::Approx(fExpected).epsilon(0.05));
        CHECK(Peak(out[1]) == 0.0f);
    }
    // 0.5 at 40 dB asks for 50, so the output runs against the supply of 4.
    CHECK(Peak(play(40.0f, 100.0f, 0.5f)[0], 1000) == doctest::Approx(4.0f).epsilon(0.2));
    fx.Coefficients(COpAmpSim::kSlewRate, 0.01f); // 0.2083 V a frame
    // The rate counts volts per microsecond: 0.01 * 1000000 / 48000 = 0.2083. Left alone, the
    // amplified sine would climb by up to 50 * 2 pi * 500 / 48000 = 3.3 V a frame, so the slew
    // rate decides the largest jump.
    CHECK(LargestJump(play(40.0f, 500.0f, 0.5f)[0], 1000) == doctest::Approx(0.2083f).epsilon(0.05));
}

TEST_CASE("Op-amp: long blocks, parts of which run side by side, sound like short ones")
{
    const TSound sound = { Noise(24000, 0.1f), Sine(24000, 300.0f, 0.01f) };
    for (float fGain : { 10.0f, 40.0f, 50.0f, 80.0f }) {
        CAPTURE(fGain);
        const auto play = [&](std::vector<long> vBlocks) {
            // Each run gets an effect of its own with the same settings, so the block lengths are
            // all that differs between two results.
            COpAmpSim fx(48000.0f, 2, 512);
            for (const auto& [iParameter, fValue] : { std::pair(int(COpAmpSim::kDiffVoltage), 0.25f),
                                                      { int(COpAmpSim::kInputCutoff), 100.0f },
                                                      { int(COpAmpSim::kSlewRate), 0.36f },
                                                      { int(COpAmpSim::kCommonModeCutoff), 100.0f },
                                                      { int(COpAmpSim::kSlewAsymmetry), 0.1f },
                                                      { int(COpAmpSim::kSupply), 4.0f },
                                                      { int(COpAmpSim::kGain), fGain } })
                fx.Coefficients(iParameter, fValue);
            fx.Reset();
            return Run(fx, sound, vBlocks);
        };
        // Blocks of 24 frames serve as the reference for the long ones. The gains reach from 10
        // dB, where the quiet sine stays far below the supply, to 80 dB, where both channels are
        // driven hard against it.
        const TSound parts = play({ 512, 300 }), steps = play({ 24 });
        for (size_t c = 0; c < 2; ++c)
            CHECK(Largest(0, 24000, [&](size_t i) { return parts[c][i] - steps[c][i]; }) < 3e-5f);
    }
}

TEST_CASE("Phase distortion: the delay at rest, and where the sound moves it")
{
    using P = CPhaseDistortion;
    P fx(48000.0f, 2, 512);
    // Coefficients takes the value first and the parameter second here, the other way round from
    // COpAmpSim and CEnergizerFX.
    fx.Coefficients(0.0f, P::kResonance);
    for (float fDelay : { 0.0f, 10.0f, 100.0f }) {
        CAPTURE(fDelay);
        fx.Coefficients(fDelay, P::kDelay);
        fx.Coefficients(0.0f, P::kMix);
        fx.Reset();
        const std::vector<float> vIn = Noise(9600, 0.5f);
        // With the mix at 0 the dry sound is still held back by the mean delay and one more frame.
        // The check expects exactly that, at the second channel.
        const size_t uLate = 1 + size_t(P::MeanDelay(fDelay, 48000.0f));
        const TSound dry = Run(fx, { vIn, vIn }, { 512, 1, 100 });
        CHECK(Largest(uLate, 9600, [&](size_t i) { return dry[1][i] - vIn[i - uLate]; }) < 1e-6f);
        // A constant moves it by as much for ever
        fx.Coefficients(100.0f, P::kMix);
        fx.Coefficients(50.0f, P::kIntensity);
        fx.Reset();
        std::vector<float> vStep(9600, -1.0f);
        // A single frame stands 0.5 above the constant, late enough for the delay to have settled.
        // Where this bump comes out shows how long the delayed path is.
        vStep[8000] = -0.5f;
        const TSound wet = Run(fx, { vStep, vStep });
        // At an intensity of 50 a constant of -1 shortens the delay to half its mean, hence the
        // factor 0.5. The bump may be spread over neighbouring frames, so three of them are
        // searched, with the constant added back.
        const size_t uTap = 1 + size_t(std::lround(0.5f * P::MeanDelay(fDelay, 48000.0f)));
        // A tap that falls behind the end of the buffer can't be seen, so that delay is left out
        // of the check.
        if (8000 + uTap + 2 < 9600)
            CHECK(Peak({ wet[0][8000 + uTap - 1] + 1.0f, wet[0][8000 + uTap] + 1.0f, wet[0][8000 + uTap + 1] + 1.0f }) >
                  0.1f);
    }
}

TEST_CASE("Variable distortion: small sounds keep their level with any type and drive, silence stays")
{
    CProcData data(512, 48000.0f, 1L);
    for (long lType : { 0L, 1L, 2L })
        for (float fDrive : { 0.0f, 0.5f, 1.0f }) {
            CAPTURE(lType);
            CAPTURE(fDrive);
            CVariDistortion node(data);
            std::vector<float> v = Sine(9600, 1000.0f, 0.05f), vSilence(9600);
            node.SetTone(6.0f); // taken back behind the curve
            node.SetDrive(fDrive);
            node.SetType(lType);
            // Silence goes first through the fresh node; the sine follows without a reset.
            for (std::vector<float>* p : { &vSilence, &v })
                for (size_t i = 0; i < 9600; i += 480) {
                    // Input and output are the same memory, so the node has to work in place, and
                    // afterwards the vectors hold the results.
                    node.SetInput(0, p->data() + i);
                    node.SetOutput(0, p->data() + i);
                    data.BeginBlock(480);
                    node.Process();
                }
            CHECK(Peak(vSilence) < 1e-6f);
            const double dLevel = std::abs(Partial(v.data() + 4800, 4800, 1000.0 / 48000.0));
            CHECK(dLevel == doctest::Approx(0.05).epsilon(0.1));
        }
}

TEST_CASE("Float crusher: what was lost, and the sound itself without it")
{
    CFloatCrusher fx(48000.0f, 1);
    // A float stores 23 bits of fraction. Without them 0.75 falls to 0.5, and at an amount of 100
    // the output is the difference alone, 0.5 - 0.75 = -0.25.
    fx.Coefficients(CFloatCrusher::kCrush, 23.0f);
    fx.Coefficients(CFloatCrusher::kAmount, 100.0f);
    fx.Reset();
    CHECK(Run(fx, { std::vector<float>(1, 0.75f) })[0][0] == doctest::Approx(-0.25f)); // only powers of two are left
    CHECK(Run(fx, { std::vector<float>(1, 0.0f) })[0][0] == 0.0f);
    fx.Coefficients(CFloatCrusher::kAmount, 0.0f);
    fx.Reset();
    // Compared exactly: with an amount of 0 the sample must pass bit for bit.
    CHECK(Run(fx, { std::vector<float>(1, 0.7f) })[0][0] == 0.7f);
}

TEST_CASE("Simple overdrive: drive lifts quiet notes and flattens loud ones, and the shelf lifts the highs")
{
    CTS9Simple fx(48000.0f, 1, 512);
    // Gives the peak of the last 4800 frames divided by the input level, after the start has died
    // away. The Reset is needed because all measurements share one effect.
    const auto gain = [&](float fDrive, float fTone, float fHz, float fLevel) {
        CHECK(fx.Coefficients(fDrive, fTone, 48000.0f) == 0);
        fx.Reset();
        return Peak(Run(fx, { Sine(24000, fHz, fLevel) })[0], 19200) / fLevel;
    };
    const float fClean = gain(0.0f, 0.0f, 1000.0f, 1e-4f);
    CHECK(gain(30.0f, 0.0f, 1000.0f, 1e-4f) > 10.0f * fClean);
    // The same drive that lifts a quiet note more than tenfold may not even double a loud one,
    // which only a bent curve can do.
    CHECK(gain(30.0f, 0.0f, 1000.0f, 0.5f) < 2.0f * fClean);
    CHECK(gain(0.0f, 12.0f, 15000.0f, 1e-4f) / gain(0.0f, 0.0f, 15000.0f, 1e-4f) == doctest::Approx(3.9).epsilon(0.1));
    // A drive of 120 is answered with an error code, where the settings above return 0.
    CHECK(fx.Coefficients(120.0f, 0.0f, 48000.0f) == 1005);
}

TEST_CASE("Overdrive: channels that run side by side sound as each does alone, also when one is damaged")
{
    const auto set = [](CTS9Distortion& fx, float fDrive) {
        CHECK(fx.Coefficients({ .m_fDriveDb = fDrive,
                                .m_fToneHz = 700.0f,
                                .m_fSymmetry = 30.0f,
                                .m_fMix = 80.0f,
                                .m_fClipFilterHz = 5000.0f,
                                .m_fLowPassHz = 4000.0f,
                                .m_fShelfDb = 6.0f,
                                .m_fShelfHz = 2000.0f,
                                .m_fInputDb = 3.0f,
                                .m_fOutputDb = -3.0f },
                              48000.0f) == 0);
    };
    TSound sound = { Sine(4800, 220.0f, 0.3f), Noise(4800, 0.2f), Sine(4800, 500.0f, 0.01f), Noise(4800, 0.5f, 3),
                     Sine(4800, 90.0f, 0.9f) };
    // The damaged sample sits in one channel only. The others must match their solo runs from the
    // first frame; this one is compared from frame 2000, when it has had time to recover.
    sound[1][1000] = NAN;
    CTS9Distortion all(48000.0f, 5, 512, false);
    set(all, 30.0f);
    TSound out = Run(all, sound, { 512, 33 });
    set(all, 10.0f); // glides
    // The second run starts from the state that the first one left, with the drive on its way from
    // 30 to 10 dB. The same damaged sound is used again.
    const TSound glided = Run(all, sound, { 512, 33 });
    for (size_t c = 0; c < sound.size(); ++c) {
        CAPTURE(c);
        // The solo effect must go through the same two runs in the same order, or its state and
        // its glide would differ from those of the joint one.
        CTS9Distortion one(48000.0f, 1, 512, false);
        set(one, 30.0f);
        const std::vector<float> vAlone = Run(one, { sound[c] }, { 512, 33 })[0];
        CHECK(Largest(c == 1 ? 2000 : 0, 4800, [&](size_t i) { return out[c][i] - vAlone[i]; }) < 1e-5f);
        set(one, 10.0f);
        const std::vector<float> vGlided = Run(one, { sound[c] }, { 512, 33 })[0];
        CHECK(Largest(c == 1 ? 2000 : 0, 4800, [&](size_t i) { return glided[c][i] - vGlided[i]; }) < 1e-5f);
        // Two silent outputs would also agree, so the damaged channel must be shown to sound
        // again.
        CHECK(Peak(vGlided, 2000) > 0.001f);
    }
}

TEST_CASE("Overdrive: what the shelf holds of low notes doesn't burst out when its frequency is turned up")
{
    CTS9Distortion fx(48000.0f, 1, 512, false);
    // The order matters: one effect goes on without a Reset, so the filter takes what it stored at
    // 20 Hz into the jump to 20000 Hz. Only the passage from one setting to the next can show a
    // burst.
    for (float fShelfHz : { 20.0f, 20000.0f, 200.0f }) {
        CAPTURE(fShelfHz);
        fx.Coefficients({ .m_fToneHz = fShelfHz,
                          .m_fMix = 0.0f,
                          .m_fClipFilterHz = 2000.0f,
                          .m_fShelfDb = 12.0f,
                          .m_fShelfHz = fShelfHz },
                        48000.0f);
        // The sine of 0.25 times 4 is 1.0, so the limit leaves a tenth for the transition.
        CHECK(Peak(Run(fx, { Sine(9600, 30.0f, 0.25f) }, { 512, 33 })) < 1.1f); // 12 dB are 4 times as much
    }
}
