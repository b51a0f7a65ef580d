/*
 * Plays synthetic tones, noise and drum hits through the compressors and checks the level,
 * smoothness and repeatability of what comes out. The CCompressor cases build one with Make,
 * change settings or the circuit, send audio through Run and measure the result; the smaller
 * processors are driven directly, by sample or by block. A processor keeps its state from one Run
 * to the next, so a case that needs a fresh start calls Reset, while one that looks for clicks
 * makes its change between two runs and joins their outputs. Expected levels follow from threshold
 * and ratio.
 */
#include "../../Material.h"
#include "effects/dynamics/ClipCompressor.h"
#include "effects/dynamics/DynAmp.h"
#include "effects/dynamics/NE570Compandor.h"
#include "effects/dynamics/ZestCompressor.h"
#include "Run.h"
#include <doctest/doctest.h>
#include <utility>

using Param = CCompressorBase;

// The floor of 1e-9 turns silence into -180 dB, so the logarithm never sees zero. A negative
// sample lands on that floor as well, which is why callers pass peaks or the last value of a
// positive constant signal.
static float dB(float f) { return 20.0f * std::log10(std::max(f, 1e-9f)); }

// A compressor that is set up like the plug-in, without make-up
static std::unique_ptr<CCompressor> Make(CCompressor::eCompType eType, float fThreshold, float fRatio, float fPosition,
                                         float fKnee = 0.0f, long lChannels = 1)
{
    // At 48000 Hz, 48 samples last one millisecond; the sample counts in the cases below build on
    // that rate.
    auto p = std::make_unique<CCompressor>(48000.0f, 0, lChannels, nullptr, 512, false);
    // The auto gain point of 1 keeps the automatic make-up out, so that a measured level shows the
    // bare reduction. Cases that want auto gain set a lower point afterwards.
    for (auto const& [lParam, f] : { std::pair<long, float>{ Param::kThresholdDb, fThreshold },
                                     { Param::kRatioPosition, fPosition },
                                     { Param::kRatio, fRatio },
                                     { Param::kKnee, fKnee },
                                     { Param::kAttackMs, 5.0f },
                                     { Param::kReleaseMs, 50.0f },
                                     { Param::kAutoGainPointDb, 1.0f } })
        p->Coefficients(-1, lParam, f);
    // This addresses channel 0 alone, while the parameters above go to channel -1, which stands
    // for all of them. A case that needs the circuit on further channels has to call SetType
    // again. Reset follows last, so that these settings hold from the first sample instead of
    // gliding in.
    p->SetType(0, eType);
    p->Reset();
    return p;
}

TEST_CASE("every circuit reduces a loud tone and leaves a quiet one alone")
{
    // Both limits are output levels in dB, and m_fLoudest is the lower one. The signal is 20 dB
    // over the threshold, so an exact 4:1 gives -20 + 20 / 4 = -15 dB. eLP has to meet that within
    // 0.1 dB; the other circuits get room for curves of their own.
    struct { CCompressor::eCompType m_eType; float m_fLoudest, m_fQuietest; } const kTypes[] = {       // reduction of a full-scale square wave
        { CCompressor::eLP, -15.1f, -14.9f }, { CCompressor::eClassA1, -25.0f, -8.0f }, { CCompressor::eClassA0, -25.0f, -8.0f }, { CCompressor::eClassA2, -25.0f, -3.0f },
        { CCompressor::eSSL, -18.0f, -6.0f }, { CCompressor::eFET, -18.0f, -6.0f }, { CCompressor::eOpto, -18.0f, -6.0f }, { CCompressor::eDBX, -15.0f, -14.0f }
    };
    for (auto const& type : kTypes) {
        CAPTURE(int(type.m_eType));
        auto pFX = Make(type.m_eType, -20.0f, 4.0f, 0.8f);
        const std::vector<float> vLoud(48000, 1.0f), vQuiet(48000, 0.01f);
        const TSound loud = Run(*pFX, { vLoud });
        CHECK(dB(loud[0].back()) > type.m_fLoudest);
        CHECK(dB(loud[0].back()) < type.m_fQuietest);
        pFX->Reset();
        // 0.01 is -40 dB, which is 20 dB under the threshold. Approx scales its tolerance with the
        // value, epsilon * (1 + 40), so this allows about 0.4 dB.
        CHECK(dB(Run(*pFX, { vQuiet })[0].back()) == doctest::Approx(-40.0f).epsilon(0.01));
        const std::vector<float> vBelow(48000, 0.0316228f); // below the threshold nothing gets louder, either
        CHECK(dB(Run(*pFX, { vBelow })[0].back()) < -29.95f);
    }
}

TEST_CASE("a circuit that is chosen later knows the auto gain from before")
{
    const std::vector<float> v = Sine(24000, 1000.0f, 0.5f);
    for (int iType = 0; iType < CCompressor::eNumTypes; ++iType) {
        CAPTURE(iType);
        // pBefore gets its auto gain point while it is still eLP and switches afterwards; pAfter
        // has the circuit from the start. The outputs are compared exactly, so the auto gain has
        // to be worked out again for the new curve, and nothing of eLP may outlive the Reset.
        auto pBefore = Make(CCompressor::eLP, -30.0f, 4.0f, 0.5f),
             pAfter = Make(CCompressor::eCompType(iType), -30.0f, 4.0f, 0.5f);
        for (auto* p : { pBefore.get(), pAfter.get() })
            p->Coefficients(-1, Param::kAutoGainPointDb, 0.0f);
        pBefore->SetType(0, CCompressor::eCompType(iType));
        pBefore->Reset();
        pAfter->Reset();
        CHECK(Run(*pBefore, { v }) == Run(*pAfter, { v }));
    }
}

TEST_CASE("equal drums come out equally loud, with the shortest attack, too")
{
    // Half a second, the distance between the hits, so hit i starts at sample i * kBeat.
    constexpr size_t kBeat = 24000;
    std::vector<float> vIn(8 * kBeat);
    for (int i = 0; i < 8; ++i)
        AddHit(vIn, 0.5 * i, 48000.0f, 0.5f, 180.0f, 0.8f, 0.05, 1);
    for (int iType = 0; iType < CCompressor::eNumTypes; ++iType) {
        CAPTURE(iType);
        auto pFX = Make(CCompressor::eCompType(iType), -24.0f, 4.0f, 0.8f, 1.0f);
        pFX->Coefficients(-1, Param::kAttackMs, 0.0f);
        // A release of 1000 ms outlasts the 500 ms between hits, so each hit after the first meets
        // reduction left over from the one before. This is where an uneven detector would make
        // equal hits differ.
        pFX->Coefficients(-1, Param::kReleaseMs, 1000.0f);
        const std::vector<float> vOut = Run(*pFX, { vIn })[0];
        // The window runs from 10 to 100 ms after the start of the hit, which leaves the very
        // onset out of the comparison.
        const auto level = [&](size_t uBeat) { return dB(Peak(vOut, uBeat * kBeat + 480, uBeat * kBeat + 4800)); };
        // Hit 0 is left out because it meets a compressor at rest. Hit 1 is the reference for the
        // remaining six.
        for (size_t i = 2; i < 8; ++i)
            CHECK(std::abs(level(i) - level(1)) < 1.0f);
    }
}

TEST_CASE("what comes out doesn't depend on the block length")
{
    for (int iType = 0; iType < CCompressor::eNumTypes; ++iType) {
        CAPTURE(iType);
        const std::vector<float> vIn = Noise(20000, 0.8f);
        auto a = Make(CCompressor::eCompType(iType), -20.0f, 3.0f, 0.5f),
             b = Make(CCompressor::eCompType(iType), -20.0f, 3.0f, 0.5f);
        // Two instances are needed because each run leaves its state behind. The mixed lengths
        // include single samples and the odd 37, so a gain or detector that moved one step per
        // block would drift away from the run in blocks of 512.
        CHECK(Difference(Run(*a, { vIn }, { 512 }), Run(*b, { vIn }, { 1, 37, 512, 256 })) < 1e-4f);
    }
}

TEST_CASE("linked channels get one gain, a mean ignores opposite phases")
{
    auto pFX = Make(CCompressor::eLP, -20.0f, 4.0f, 0.5f, 0.0f, 2);
    pFX->SetLink(0, 1, true);
    const std::vector<float> vLoud(24000, 1.0f), vQuiet(24000, 0.1f), vInverse(24000, -1.0f);
    TSound out = Run(*pFX, { vLoud, vQuiet });
    // The louder channel is 20 dB over and asks for 15 dB of reduction. Both channels get it: 0
    // becomes -15 dB and -20 becomes -35 dB, so their distance stays 20 dB.
    CHECK(dB(out[0].back()) == doctest::Approx(-15.0f).epsilon(0.01));
    CHECK(dB(out[1].back()) == doctest::Approx(-35.0f).epsilon(0.01));
    CHECK(pFX->GetSCAction(0) == 1.0f);
    CHECK(pFX->GetSCAction(1) == 0.0f);
    pFX->SetLinkMode(-1, CCompressor::kLinkMean);
    pFX->Reset();
    // Samples of 1 and -1 cancel in the mean, so the detector hears silence and the loud channel
    // passes at full level, although it is 20 dB over the threshold.
    CHECK(Run(*pFX, { vLoud, vInverse })[0].back() == doctest::Approx(1.0f));
    // Thresholds of -20 and -10 dB make -15; each channel counts relative to its own
    pFX->SetLinkMode(-1, CCompressor::kLinkMaximum);
    pFX->Coefficients(1, Param::kThresholdDb, -10.0f);
    pFX->Reset();
    // Channel 0 is at -20 dB, just at its own threshold; channel 1 is at 0 dB, 10 dB over its own.
    // The larger excess counts, and 4:1 takes off 10 * (1 - 1 / 4) = 7.5 dB. Measured against the
    // common -15 dB without that correction, it would be 15 * 0.75 = 11.25 dB.
    CHECK(dB(Run(*pFX, { vQuiet, vLoud })[1].back()) == doctest::Approx(-7.5f).epsilon(0.02));
}

TEST_CASE("no change clicks")
{
    // Each row is a parameter with its value before and after the change. The row with -1 stands
    // for a change of circuit, which goes through SetType instead of Coefficients.
    struct { long m_lParam; float m_fFrom, m_fTo; } const kChanges[] = {
        { Param::kThresholdDb, -10.0f, -40.0f }, { Param::kRatio, 1.0f, 20.0f }, { Param::kMakeUpDb, 0.0f, 12.0f }, { Param::kKnee, 0.0f, 1.0f }, { Param::kClipMode, 0.0f, 1.0f },
        { CCompressor::kOutputGainDb, 0.0f, -12.0f }, { CCompressor::kMixPercent, 100.0f, 0.0f }, { CCompressor::kBypass, 0.0f, 1.0f },
        { CCompressor::kFilterState, CCompressor::kFilterOff, CCompressor::kFilterListen }, { Param::kAutoGainPointDb, 1.0f, 0.0f }, { -1, 0.0f, 0.0f }
    };
    for (auto const& change : kChanges)
        for (int iType = 0; iType < CCompressor::eNumTypes; ++iType) {
            CAPTURE(change.m_lParam);
            CAPTURE(iType);
            auto pFX = Make(CCompressor::eCompType(iType), -20.0f, 4.0f, 0.5f);
            // One period of 50 Hz is 960 samples, so 9600 samples are ten whole ones. The second
            // run can start the same wave again without adding a step of its own at the join.
            const std::vector<float> vIn = Sine(9600, 50.0f, 0.25f);
            pFX->Coefficients(-1, change.m_lParam, change.m_fFrom);
            std::vector<float> vOut = Run(*pFX, { vIn })[0];
            if (change.m_lParam < 0)
                pFX->SetType(0, CCompressor::eCompType((iType + 1) % CCompressor::eNumTypes));
            else
                pFX->Coefficients(-1, change.m_lParam, change.m_fTo);
            const std::vector<float> vAfter = Run(*pFX, { vIn })[0];
            vOut.insert(vOut.end(), vAfter.begin(), vAfter.end());
            // The window reaches from 10 ms before the change to 50 ms after it, so it catches a
            // jump at the join as well as a glide that starts or ends too sharply.
            CHECK(LargestBend(vOut, 9600 - 480, 9600 + 2400) < 0.01f);
        }
}

TEST_CASE("no change clicks while the output limiter works")
{
    struct { long m_lParam; float m_fFrom, m_fTo; } const kChanges[] = {
        { Param::kLimiterOn, 1.0f, 0.0f }, { Param::kLimiterOn, 0.0f, 1.0f }, { Param::kLimiterThresholdDb, 0.0f, -10.0f }, { Param::kAutoGainPointDb, 1.0f, 0.0f },
        { CCompressor::kFilterState, CCompressor::kFilterOff, CCompressor::kFilterOn }, { -1, 0.0f, 0.0f }
    };
    for (auto const& change : kChanges)
        for (int iType : { CCompressor::eLP, CCompressor::eClassA1, CCompressor::eClassA0, CCompressor::eSSL,
                           CCompressor::eFET, CCompressor::eOpto, CCompressor::eDBX }) {
            // The row's index is captured, not its parameter, because kLimiterOn occurs in two
            // rows.
            CAPTURE(&change - kChanges);
            CAPTURE(iType);
            auto pFX = Make(CCompressor::eCompType(iType), -20.0f, 4.0f, 0.5f);
            // The row's starting value comes last in this list, so it overrides the limiter
            // settings above it. By threshold and ratio, the tone's peak of -6 dB comes down to
            // about -16.5 dB and the make-up lifts it to -4.5 dB, well over the limiter's -10 dB.
            // The high-pass at 2000 Hz keeps most of the 50 Hz tone from the side chain, so
            // switching it on lets the reduction go.
            for (auto const& [lParam, f] : { std::pair<long, float>{ Param::kMakeUpDb, 12.0f },
                                             { Param::kLimiterThresholdDb, -10.0f },
                                             { Param::kLimiterOn, 1.0f },
                                             { Param::kClipMode, 1.0f },
                                             { CCompressor::kFilterType, eBQHighPass },
                                             { CCompressor::kFilterFrequency, 2000.0f },
                                             { change.m_lParam, change.m_fFrom } })
                pFX->Coefficients(-1, lParam, f);
            pFX->Reset();
            // 9840 samples are ten periods of 960 and a quarter, so the change falls on a crest,
            // where a jump in gain shows most. At a zero crossing it would be multiplied by almost
            // nothing. The second run continues with the rest of the same wave.
            std::vector<float> vIn = Sine(19200, 50.0f, 0.5f),
                               vOut = Run(*pFX, { { vIn.begin(), vIn.begin() + 9840 } })[0];
            if (change.m_lParam < 0) // at a peak
                pFX->SetType(0, CCompressor::eCompType((iType + 3) % CCompressor::eDownward));
            else
                pFX->Coefficients(-1, change.m_lParam, change.m_fTo);
            const std::vector<float> vAfter = Run(*pFX, { { vIn.begin() + 9840, vIn.end() } })[0];
            vOut.insert(vOut.end(), vAfter.begin(), vAfter.end());
            CHECK(LargestBend(vOut, 9840 - 480, 9840 + 2400) < 0.04f);
        }
}

TEST_CASE("a setting that changes groups, circuit and make-up at once doesn't click")
{
    const std::vector<float> vLoud = Sine(9840, 50.0f, 0.9f), vQuiet = Sine(9840, 50.0f, 0.1f); // they end at a peak
    // The four bits of iChange combine freely: 1 chooses between joining and leaving, 2 changes
    // the circuit, 4 adds make-up, 8 gives the groups different auto gains. That makes 16
    // combinations.
    for (int iChange = 0; iChange < 16; ++iChange) {
        CAPTURE(iChange);
        auto pFX = Make(CCompressor::eSSL, -30.0f, 10.0f, 0.8f, 0.0f, 3);
        const bool bJoins = iChange & 1; // the last channel leaves the loud one's group or joins it
        pFX->SetLinkTable(0, 2, !bJoins, true);
        if (iChange & 8) { // the groups have other auto gains
            // With the point at 0 dB, a threshold of -30 dB and 10:1 call for 30 * (1 - 1 / 10) =
            // 27 dB of auto gain. Channel 2, with its threshold at 0 dB, has nothing to make up
            // for. Changing groups therefore means moving between very different gains.
            pFX->Coefficients(-1, Param::kAutoGainPointDb, 0.0f);
            pFX->Coefficients(2, Param::kThresholdDb, 0.0f);
        }
        pFX->Reset();
        TSound sound = Run(*pFX, { vLoud, vQuiet, vQuiet });
        pFX->SetLinkTable(0, 2, bJoins, true);
        if (iChange & 2)
            pFX->SetType(-1, CCompressor::eOpto);
        if (iChange & 4)
            pFX->Coefficients(-1, Param::kMakeUpDb, 12.0f);
        // Played backwards, the wave starts on the crest where the first run ended and falls away
        // as a sine would, so the input has no corner at the join.
        const auto turned = [](std::vector<float> v) {
            std::reverse(v.begin(), v.end());
            return v;
        };
        const TSound after = Run(*pFX, { turned(vLoud), turned(vQuiet), turned(vQuiet) });
        for (size_t c = 0; c < 3; ++c) {
            sound[c].insert(sound[c].end(), after[c].begin(), after[c].end());
            // The limit is one percent of the channel's own peak, as the loud and the quiet
            // channels differ by 19 dB and a fixed limit would be too lax for the quiet ones.
            CHECK(LargestBend(sound[c], 9800, 9880) < 0.01f * Peak(sound[c], 9000));
        }
    }
}

TEST_CASE("auto gain comes together with the reduction that it makes up for")
{
    // With 4:1 and the point at 0 dB, going from -10 to -40 dB raises the auto gain from 7.5 to 30
    // dB. If it arrived ahead of the reduction, which takes its 20 ms attack, the tone would burst
    // out by up to 22.5 dB.
    struct
    {
        long m_lParam;
        float m_fFrom, m_fTo;
    } const kChanges[] = { { Param::kThresholdDb, -10.0f, -40.0f },
                           { Param::kRatio, 1.5f, 20.0f },
                           { -1, 0.0f, 0.0f } };
    const int kTypes[] = { CCompressor::eLP,  CCompressor::eClassA1, CCompressor::eClassA0, CCompressor::eSSL,
                           CCompressor::eFET, CCompressor::eOpto,    CCompressor::eDBX };
    const std::vector<float> vIn = Sine(96000, 1000.0f, 0.5f);
    for (auto const& change : kChanges)
        for (size_t i = 0; i < std::size(kTypes); ++i) {
            CAPTURE(change.m_lParam);
            CAPTURE(kTypes[i]);
            auto pFX = Make(CCompressor::eCompType(kTypes[i]), -30.0f, 4.0f, 0.5f, 0.0f, 2);
            pFX->SetLink(0, 1, true);
            pFX->Coefficients(-1, Param::kAttackMs, 20.0f);
            pFX->Coefficients(-1, Param::kAutoGainPointDb, 0.0f);
            pFX->Coefficients(-1, change.m_lParam, change.m_fFrom);
            // Make has set the circuit on channel 0 only. The linked partner gets the same one
            // here, so both start out alike.
            pFX->SetType(1, CCompressor::eCompType(kTypes[i]));
            pFX->Reset();
            const TSound before = Run(*pFX, { vIn, vIn });
            if (change.m_lParam < 0)
                pFX->SetType(0, CCompressor::eCompType(kTypes[(i + 1) % std::size(kTypes)]));
            else
                pFX->Coefficients(-1, change.m_lParam, change.m_fTo);
            pFX->Coefficients(-1, Param::kAutoGainPointDb, 0.0f); // as a loaded setting does
            const TSound after = Run(*pFX, { vIn, vIn }, { 64 });
            // The last 6000 samples of each run count as settled. At no moment after the change
            // may the output exceed the louder of the two settled peaks by more than a tenth.
            for (size_t c = 0; c < 2; ++c)
                CHECK(Peak(after[c]) < 1.1f * std::max(Peak(before[c], 90000), Peak(after[c], 90000)));
        }
}

TEST_CASE("no setting is louder than before and after while its attack and release still catch up")
{
    // Each row has the setting before and after. In the first, 20:1 from -50 dB gives 50 * 0.95 =
    // 47.5 dB of auto gain, which must be gone when the loud tone arrives. In the fourth, a ratio
    // of 0.5 lifts and the auto gain turns down; taking that away before the lift has faded would
    // be far too loud.
    struct
    {
        float m_fRatio, m_fThreshold, m_fAutoGainPoint, m_fLevel;
    } const kSettings[][2] = { { { 20.0f, -50.0f, 0.0f, 0.0001f }, { 20.0f, 0.0f, 0.0f, 0.5f } }, // quiet, then loud
                               { { 20.0f, -10.0f, 1.0f, 0.5f }, { 20.0f, -50.0f, 0.0f, 0.5f } },
                               { { 20.0f, -10.0f, -12.0f, 0.5f }, { 20.0f, -50.0f, 0.0f, 0.5f } },
                               { { 0.5f, -50.0f, 0.0f, 0.5f }, { 1.0f, -50.0f, 1.0f, 0.5f } }, // lifts
                               { { 0.5f, -1.0f, 0.0f, 0.001f }, { 0.5f, -50.0f, 0.0f, 0.001f } } };
    for (auto const& [from, to] : kSettings)
        for (int iType : { CCompressor::eLP, CCompressor::eClassA1, CCompressor::eSSL, CCompressor::eFET,
                           CCompressor::eOpto, CCompressor::eDBX }) {
            // Ratios below 1 are tried with eLP alone.
            if (from.m_fRatio < 1.0f && iType != CCompressor::eLP)
                continue;
            CAPTURE(from.m_fThreshold);
            CAPTURE(iType);
            auto pFX = Make(CCompressor::eCompType(iType), from.m_fThreshold, from.m_fRatio, 1.0f);
            pFX->Coefficients(-1, Param::kAttackMs, 200.0f);
            pFX->Coefficients(-1, Param::kReleaseMs, 200.0f);
            pFX->Coefficients(-1, Param::kAutoGainPointDb, from.m_fAutoGainPoint);
            pFX->Reset();
            // With attack and release at 200 ms, four seconds are plenty to settle; the peak is
            // read from the last 1000 samples, about 20 periods.
            const float fBefore = Peak(Run(*pFX, { Sine(192000, 1000.0f, from.m_fLevel) })[0], 191000);
            pFX->Coefficients(-1, Param::kThresholdDb, to.m_fThreshold);
            pFX->Coefficients(-1, Param::kRatio, to.m_fRatio);
            pFX->Coefficients(-1, Param::kAutoGainPointDb, to.m_fAutoGainPoint);
            // The new setting first meets 64 samples at the old level, then the level changes,
            // too. The output of this short run isn't checked.
            Run(*pFX, { Sine(64, 1000.0f, from.m_fLevel) });
            const std::vector<float> vAfter = Run(*pFX, { Sine(192000, 1000.0f, to.m_fLevel) }, { 64 })[0];
            CHECK(Peak(vAfter) < 1.5f * std::max(fBefore, Peak(vAfter, 191000)));
        }
}

TEST_CASE("what is set between a reset and the first block is there from the start")
{
    for (int iType = 0; iType < CCompressor::eNumTypes; ++iType) {
        CAPTURE(iType);
        // The Reset inside Make sees a setting without any reduction. The ones below come after it
        // and before any audio, so nothing has been heard yet that they would have to glide away
        // from.
        auto pFX = Make(CCompressor::eLP, 0.0f, 1.0f, 0.0f, 0.0f, 2);
        pFX->SetLink(0, 1, true);
        for (auto const& [lParam, f] : { std::pair<long, float>{ Param::kThresholdDb, -50.0f },
                                         { Param::kRatio, 20.0f },
                                         { Param::kRatioPosition, 1.0f },
                                         { Param::kAttackMs, 0.0f },
                                         { Param::kAutoGainPointDb, 0.0f } })
            pFX->Coefficients(-1, lParam, f);
        pFX->SetType(-1, CCompressor::eCompType(iType));
        const std::vector<float> v = Sine(512, 1000.0f, 0.5f);
        const TSound first = Run(*pFX, { v, v });
        pFX->Reset();
        // The second run starts from a Reset with everything in place. If the first one had still
        // faded in from the old ratio, threshold or circuit, the two would differ.
        CHECK(Difference(Run(*pFX, { v, v }), first) < 1e-6f);
    }
}

// A model whose threshold another thread lowers while the auto gain for the old one is being computed
class CInterrupted final : public CCompressorBase
{
public:
    using CCompressorBase::CCompressorBase;
    void OnReset() override {}
    float GetCurrentAttenuation() override { return 1.0f; }
    void SetCurrentAttenuation(float, float, float) override {}
    void GainRedCurve(float* pGains, float*, long) override
    {
        // The curve reports the threshold itself as its gain, so the auto gain, its reciprocal,
        // tells which threshold was used. It is written before the exchange, so the first call
        // still delivers the old one.
        pGains[0] = m_fThreshold;
        // The nested call takes the place of the other thread and makes the test repeatable. It
        // happens once: from then on the exchange returns 0.25, which ends the recursion.
        if (std::exchange(m_fThreshold, 0.25f) != 0.25f)
            CalcAutoGain();
    }

private:
    float m_fThreshold = 0.5f;
};

TEST_CASE("the auto gain knows every change, also one that comes while it is computed")
{
    CProcData procData(512, 48000.0f, 1L);
    CInterrupted model(procData);
    model.SetAutoGainPoint(0.0f);
    // 1 / 0.25 = 4 belongs to the new threshold. A result of 2 would mean that the outer
    // computation, finishing last, had overwritten it with 1 / 0.5.
    CHECK(model.GetAutoGain() == 4.0f);
}

TEST_CASE("leaving the side chain's sound doesn't click")
{
    auto pFX = Make(CCompressor::eLP, -20.0f, 4.0f, 0.5f, 0.0f, 2);
    pFX->SetLink(0, 1, true);
    // Ten whole periods, so only the switch from the filtered to the processed sound can bend the
    // wave at the join.
    const std::vector<float> vIn = Sine(9600, 50.0f, 0.25f);
    pFX->Coefficients(-1, CCompressor::kFilterState, CCompressor::kFilterListen);
    pFX->Reset();
    TSound sound = Run(*pFX, { vIn, vIn });
    pFX->Coefficients(-1, CCompressor::kFilterState, CCompressor::kFilterOff);
    const TSound after = Run(*pFX, { vIn, vIn }, { 64 });
    for (size_t c = 0; c < 2; ++c) {
        std::vector<float>& v = sound[c];
        v.insert(v.end(), after[c].begin(), after[c].end());
        CHECK(LargestBend(v, 9000, 12000) < 0.01f);
    }
}

TEST_CASE("a side-chain filter that jumps doesn't pump, whatever the blocks are")
{
    // Each tone has 0.1, which is -20 dB and thus just at the threshold. Whatever the band-pass
    // lets through on its own calls for next to no reduction, so a drop in level can only come
    // from the filter overshooting as it moves.
    const std::vector<float> v = Sum(Sine(24000, 500.0f, 0.1f), Sine(24000, 6000.0f, 0.1f));
    const auto play = [&](std::vector<long> vBlocks) {
        auto pFX = Make(CCompressor::eLP, -20.0f, 10.0f, 0.5f);
        // With a release of one second, a single burst from the filter would hold the gain down
        // long enough to be seen in the second half of the run.
        pFX->Coefficients(-1, Param::kReleaseMs, 1000.0f);
        pFX->Coefficients(-1, CCompressor::kFilterType, eBQBandPass);
        pFX->Coefficients(-1, CCompressor::kFilterFrequency, 6000.0f);
        pFX->Coefficients(-1, CCompressor::kFilterState, CCompressor::kFilterOn);
        pFX->Reset();
        Run(*pFX, { v }, vBlocks);
        pFX->Coefficients(-1, CCompressor::kFilterFrequency, 100.0f);
        return Run(*pFX, { v }, vBlocks)[0];
    };
    const std::vector<float> out = play({ 512 });
    // The two tones together peak near 0.2, so 0.15 allows a loss of about 2.5 dB.
    CHECK(Peak(out, 12000) > 0.15f);
    CHECK(Difference(play({ 32 }), out) < 0.001f);
}

TEST_CASE("the side-chain filter's mode changes while it plays")
{
    // A ratio of 1 rules out any reduction, so the level heard depends on the filter alone. The
    // tone at 500 Hz lies far below the 5000 Hz corner: the low-pass lets it through, the
    // high-pass doesn't.
    auto pFX = Make(CCompressor::eLP, 0.0f, 1.0f, 0.5f);
    const std::vector<float> v = Sine(9600, 500.0f, 0.25f);
    pFX->Coefficients(-1, CCompressor::kFilterState, CCompressor::kFilterListen);
    pFX->Coefficients(-1, CCompressor::kFilterFrequency, 5000.0f);
    pFX->Reset();
    for (const auto& [eType, bHeard] : { std::pair(eBQLowPass, true), { eBQHighPass, false }, { eBQLowPass, true } }) {
        CAPTURE(int(eType));
        pFX->Coefficients(-1, CCompressor::kFilterType, float(eType));
        // There is no Reset between the modes, so the filter has to change with its state in
        // place. The first 100 ms are left out for the transition.
        CHECK((Peak(Run(*pFX, { v })[0], 4800) > 0.1f) == bHeard);
    }
}

TEST_CASE("a damaged input doesn't stay")
{
    for (int iType = 0; iType < CCompressor::eNumTypes; ++iType) {
        CAPTURE(iType);
        auto pFX = Make(CCompressor::eCompType(iType), -20.0f, 4.0f, 0.5f);
        std::vector<float> vIn = Sine(48000, 1000.0f, 0.5f);
        // The release is longer than the whole second of sound, so a detector that took in the
        // infinity couldn't count on the release to bring the gain back before the check.
        pFX->Coefficients(-1, Param::kReleaseMs, 1200.0f);
        vIn[100] = NAN;
        vIn[2000] = INFINITY;
        const std::vector<float> vOut = Run(*pFX, { vIn })[0];
        CHECK(Peak(vOut, vOut.size() - 4800) > 0.01f);
        CHECK(Peak(vOut, vOut.size() - 4800) < 1.0f);
    }
}

TEST_CASE("the output limiter holds its threshold")
{
    for (int iType : { CCompressor::eLP, CCompressor::eClassA0, CCompressor::eSSL, CCompressor::eFET,
                       CCompressor::eOpto, CCompressor::eDBX }) {
        CAPTURE(iType);
        auto pFX = Make(CCompressor::eCompType(iType), 0.0f, 1.0f, 0.0f);
        pFX->Coefficients(-1, Param::kMakeUpDb, 12.0f);
        pFX->Coefficients(-1, Param::kLimiterThresholdDb, -6.0f);
        pFX->Coefficients(-1, Param::kLimiterOn, 1.0f);
        pFX->Reset();
        // The make-up of 12 dB would bring 0.9 to about 3.6. The threshold of -6 dB is 0.5012, so
        // the limit leaves hardly any room, and it applies from the very first sample.
        CHECK(Peak(Run(*pFX, { Sine(24000, 200.0f, 0.9f) })[0]) < 0.502f);
        CHECK(pFX->GetLimiterAction(0) > 1.1f);

        // It turns down and doesn't clip
        pFX->Coefficients(-1, Param::kMakeUpDb, 0.0f);
        pFX->Reset();
        std::vector<float> v = Run(*pFX, { Sine(24000, 1000.0f, 0.7f) })[0];
        v.erase(v.begin(), v.end() - 4800);
        double dAll = 0.0;
        for (float f : v)
            dAll += double(f) * double(f);
        // For a pure tone, twice the squared magnitude at its frequency equals 4800 * dAll, so the
        // root is zero. What remains is the share of everything else, and clipping would raise it.
        // The 4800 samples hold exactly 100 periods, so none of the tone leaks into the remainder.
        CHECK(std::sqrt(1.0 - 2.0 * std::norm(ResponseAt(v, 1000.0 / 48000.0)) / (4800.0 * dAll)) < 0.02);
    }
}

TEST_CASE("compandor: 2:1 and back")
{
    CNE570Compandor compressor(1.0f / 48000.0f, 1.0f), expander(1.0f / 48000.0f, 1.0f);
    const std::vector<float> vIn = Sine(48000, 440.0f, 0.3f);
    float fPressed = 0.0f, fBack = 0.0f;
    for (size_t i = 0; i < vIn.size(); ++i) {
        // The expander works on what the compressor has just put out and follows that level with a
        // state of its own. A level of 0.3 is pressed to its square root, about 0.55, and squared
        // again on the way back.
        const float f = compressor.Compress(vIn[i]), g = expander.Expand(f);
        if (i > 40000) {
            fPressed = std::max(fPressed, f);
            fBack = std::max(fBack, g);
        }
    }
    CHECK(fPressed == doctest::Approx(std::sqrt(0.3f)).epsilon(0.03));
    CHECK(fBack == doctest::Approx(0.3f).epsilon(0.05));
    compressor.Compress(NAN);
    expander.Expand(NAN);
    // A NaN that stayed in either state would turn all later samples into NaN, and the comparison
    // below would fail, as NaN equals nothing.
    for (float f : vIn)
        fBack = expander.Expand(compressor.Compress(f));
    CHECK(fBack == doctest::Approx(vIn.back()).epsilon(0.05));
}

TEST_CASE("Amplitude follower: falls to nothing after a click, whatever the click was")
{
    for (const float fClick : { 1.0f, 1e30f, INFINITY, NAN }) {
        CAPTURE(fClick);
        CDynAmp amp(48000.0f, 1.0f, 10.0f);
        amp.Calc1(fClick);
        // The result has to be exactly zero. Merely multiplying the level down would keep an
        // infinity or a NaN for ever, so these need handling of their own.
        CHECK(amp.Calc(1000, 0.0f) == 0.0f);
        CHECK(amp.Calc(48, 0.5f) == doctest::Approx(0.5f));
    }
}

TEST_CASE("the multi-effect's compressor: full scale stays, quiet parts rise")
{
    CProcData procData(512, 48000.0f, 32L);
    for (long lMode = 0; lMode <= 8; ++lMode) {
        CAPTURE(lMode);
        CZestCompressor zest(procData, 2, nullptr, 46.0f, 46.0f);
        // A period of 187.5 Hz is 256 samples, so the block holds two whole ones and can be played
        // again and again as an unbroken tone.
        std::vector<float> vL = Sine(512, 187.5f, 0.05f), vR = vL, vOutL(512), vOutR(512);
        zest.SetMode(lMode);
        zest.SetComp(0.8f);
        zest.SetRelease(0.3f);
        zest.SetInput(0, vL.data());
        zest.SetInput(1, vR.data());
        zest.SetOutput(0, vOutL.data());
        zest.SetOutput(1, vOutR.data());
        zest.Reset();
        for (int i = 0; i < 100; ++i) {
            procData.BeginBlock(512);
            zest.Process();
        }
        // Each block overwrites the output, so the peak is that of the hundredth block. Modes 0
        // and 1 also have to lift the 0.05 at least fourfold, by 12 dB.
        CHECK(Peak(vOutL) > 0.04f);
        CHECK(Peak(vOutL) < 1.01f);
        if (lMode < 2)
            CHECK(Peak(vOutL) > 0.2f);
    }
}

TEST_CASE("tape and bass compressors")
{
    CProcData procData(512, 48000.0f, 32L);
    CClipComp clip(procData, 1, 512, true);
    CBAComp bass(procData, 1);
    bass.Setup();
    std::vector<float> vIn = Sine(512, 187.5f, 0.5f), vOut(512), vBass(512);
    clip.SetInput(0, vIn.data());
    clip.SetOutput(0, vOut.data());
    bass.SetInput(0, vIn.data());
    bass.SetOutput(0, vBass.data());
    const auto run = [&] {
        for (int i = 0; i < 50; ++i) {
            procData.BeginBlock(512);
            clip.Process();
            bass.Process();
        }
    };
    run();
    CHECK(Peak(vOut) > 0.05f);
    CHECK(Peak(vOut) < 1.0f);
    // The comparison is exact: in this mode, the samples must come through bit for bit.
    CHECK(vBass == vIn); // mode 0
    bass.SetParam(CBAComp::kRatioPosition, 1.0f, false);
    bass.SetParam(CBAComp::kThresholdDb, -30.0f, false);
    bass.SetParam(CBAComp::kMode, 2.0f, true);
    run();
    // The tone's peak of -6 dB is 24 dB over the new threshold. Less than 0.35 means that at least
    // 3 dB are taken off.
    CHECK(Peak(vBass) < 0.35f);
}

TEST_CASE("linked channels have their own make-up, once")
{
    auto pFX = Make(CCompressor::eLP, 0.0f, 1.0f, 0.5f, 0.0f, 2);
    pFX->SetLink(0, 1, true);
    const std::vector<float> v(24000, 0.01f);
    // The second round swaps the roles without a Reset, so the make-up of the first must also go
    // away again. Counted twice, it would give -28 dB; shared by the pair, it would give -34 dB on
    // both.
    for (long lLouder : { 0L, 1L }) {
        pFX->Coefficients(lLouder, Param::kMakeUpDb, 6.0f);
        pFX->Coefficients(1 - lLouder, Param::kMakeUpDb, 0.0f);
        const TSound out = Run(*pFX, { v, v });
        CHECK(dB(out[size_t(lLouder)].back()) == doctest::Approx(-34.0f).epsilon(0.003));
        CHECK(dB(out[size_t(1 - lLouder)].back()) == doctest::Approx(-40.0f).epsilon(0.003));
    }
}
