/*
 * Feeds noise, constant signals and single impulses through filters that work in blocks and
 * compares the result with directly computed values. Run drives a filter in place, so a test that
 * needs its input or a reference afterwards prepares it first. The first half covers convolution:
 * channel layouts, strides, cross-fades, reworked responses and loading from a second thread. The
 * rest measures designed responses, a curve with an adjustable amount and a chain of bells that
 * can run at double rate, mostly as dB at chosen frequencies.
 */
#include "Response.h"
#include "dsp/filters/BiquadChainDualRateFX.h"
#include "dsp/filters/ScalableFIRFilter.h"
#include <doctest/doctest.h>
#include <atomic>
#include <thread>

// Runs a filter in place on its channels, in blocks of changing length
static void Run(CProcData& procData, CGen& filter, std::vector<std::vector<float>>& vChannels,
                const std::vector<long>& vBlocks)
{
    const long lFrames = long(vChannels[0].size());
    for (long i = 0, b = 0; i < lFrames; ++b) {
        // The list of lengths is used round and round, and the last block is cut to what is left.
        // With { 480, 7 } and 2000 frames, four rounds make 1948, and the ninth block has 52
        // frames instead of 480.
        const long lBlock = std::min(vBlocks[size_t(b) % vBlocks.size()], lFrames - i);
        for (size_t c = 0; c < vChannels.size(); ++c) {
            // Input and output are the same memory, so the filter overwrites what it reads. The
            // pointers move with i and have to be set again for each block.
            filter.SetInput(long(c), vChannels[c].data() + i);
            filter.SetOutput(long(c), vChannels[c].data() + i);
        }
        // Process gets no length here; the block length travels through procData, which the filter
        // was built with, so this call has to come first.
        procData.BeginBlock(lBlock);
        filter.Process();
        i += lBlock;
    }
}

static void Raw(CFIRFilter& filter) // plays responses as they are
{
    // With levelling a response of one tap 0.25 would come out as 1, and with a window its ends
    // would be faded. Both have to be off where the output is compared tap by tap.
    filter.SetAutoScaleMode(CFIRFilter::kNone);
    filter.SetRelWindowWidth(0.0f);
}

TEST_CASE("FIR filter: plain convolution in every channel layout, for any block and response length")
{
    // The seeds below show what the modes mean: in 0 the channels share one response, in 1 each
    // channel has its own, and in 2 each pair of input and output has one, mixed into the outputs.
    for (const long lMode : { 0L, 1L, 2L })
        for (const long lChannels : { 1L, 2L, 3L })
            for (const long lTaps : { 1L, 40L, 256L, 257L, 1500L })
                for (const std::vector<long>& vBlocks :
                     { std::vector<long>{ 512 }, { 1, 255, 300 }, { 64 }, { 480, 7 } }) {
                    CAPTURE(lMode);
                    CAPTURE(lChannels);
                    CAPTURE(lTaps);
                    CAPTURE(vBlocks[0]);
                    CProcData procData(512, 48000.0f, 0.0004f);
                    CFIRFilter filter(procData, lMode, lChannels, lChannels, lTaps);
                    Raw(filter);
                    // The 2000 frames are longer than the longest response of 1500 taps, so even
                    // its last tap is heard.
                    std::vector<std::vector<float>> vIn, vWanted(size_t(lChannels), std::vector<float>(2000));
                    for (long i = 0; i < lChannels; ++i)
                        vIn.push_back(Noise(2000, 0.5f, uint32_t(i + 1)));
                    // In mode 2 the seeds 9 + 3 * i + j differ for each pair, up to 17 for three
                    // channels, so a swapped input and output would show. They also stay clear of
                    // the seeds 1 to 3 of the input noise.
                    for (long i = 0; i < lChannels; ++i)
                        for (long j = 0; j < lChannels; ++j) {
                            const std::vector<float> vIR = Noise(size_t(lTaps), 0.5f,
                                                                 uint32_t(lMode == 0   ? 9
                                                                          : lMode == 1 ? 9 + i
                                                                                       : 9 + 3 * i + j));
                            // In modes 0 and 1 this is also called for i != j, with the same taps
                            // as for i == j. Such a call must not add a path between channels, so
                            // the reference skips those pairs.
                            filter.SetIR(i, j, lTaps, 0, vIR.data(), 1.0f);
                            if (lMode != 2 && i != j)
                                continue;
                            for (size_t n = 0; n < 2000; ++n) {
                                double dSum = 0.0;
                                // Stopping at n treats the time before the first frame as silence
                                // and keeps n - k from wrapping below 0. The sum is kept in double
                                // so that its own rounding stays far below the tolerance.
                                for (size_t k = 0; k <= std::min(n, vIR.size() - 1); ++k)
                                    dSum += double(vIR[k]) * vIn[size_t(i)][n - k];
                                vWanted[size_t(j)][n] += float(dSum);
                            }
                        }
                    // From here on vIn holds the output, which is why the reference had to be
                    // finished before.
                    Run(procData, filter, vIn, vBlocks);
                    float fWorst = 0.0f;
                    for (size_t c = 0; c < vIn.size(); ++c)
                        for (size_t n = 0; n < 2000; ++n)
                            KeepLargest(fWorst, vIn[c][n] - vWanted[c][n]);
                    CHECK(fWorst < 1e-4f);
                }
}

TEST_CASE("FIR filter: interleaved buffers")
{
    CProcData procData(512, 48000.0f, 0.0004f);
    CFIRFilter filter(procData, 0, 1, 1, 8);
    Raw(filter);
    // A single 1 at tap 3 is a pure delay of three frames, which makes a wrong stride easy to see.
    const float aIR[4] = { 0.0f, 0.0f, 0.0f, 1.0f };
    filter.SetIR(0, 0, 4, 0, aIR, 1.0f);
    std::vector<float> v = Noise(200, 0.5f);
    const std::vector<float> vIn = v;
    filter.SetInput(0, v.data());
    filter.SetOutput(0, v.data());
    procData.BeginBlock(100);
    // The stride is 2 and the start is sample 1, so 100 frames cover the odd ones of the 200
    // samples. Three frames are then six samples: v[7] gets vIn[1], v[1] to v[5] get the silence
    // before the start, and even samples must stay untouched.
    filter.Process(2, 1, nullptr);
    for (size_t i = 0; i < 200; ++i)
        CHECK(v[i] == doctest::Approx(i % 2 ? (i < 6 ? 0.0f : vIn[i - 6]) : vIn[i]));
}

TEST_CASE("FIR filter: a new response fades in without a click, and other responses play on")
{
    CProcData procData(512, 48000.0f, 0.0004f);
    CFIRFilter filter(procData, CFIRFilter::kSeparate, 2, 2, 600);
    Raw(filter);
    std::vector<float> vIR(600, 0.0f);
    // Two taps of 0.5 turn a constant 1 into 1 again, but only once 400 frames of history are
    // there.
    vIR[0] = vIR[400] = 0.5f;
    for (long c = 0; c < 2; ++c)
        filter.SetIR(c, c, 600, 0, vIR.data(), 1.0f);
    std::vector<std::vector<float>> v(2, std::vector<float>(1000, 1.0f));
    Run(procData, filter, v, { 100 });
    CHECK(v[0][999] == doctest::Approx(1.0));
    // Without taps, a length of 1 and a gain of 0.25 act as a single tap of 0.25. The input stays
    // at 1, so the old response still gives 1 and the output shows nothing but the fade.
    filter.SetIR(0, 0, 1, 0, nullptr, 0.25f);
    v.assign(2, std::vector<float>(500, 1.0f));
    Run(procData, filter, v, { 100 });
    for (size_t i = 1; i < 500; ++i)
        CHECK(std::abs(v[0][i] - v[0][i - 1]) < 0.0035f); // 0.75 over 240 frames
    // Frame 120 is the 121st step of a straight fade: 1 - 0.75 * 121 / 240 = 0.622.
    CHECK(v[0][120] == doctest::Approx(0.622).epsilon(0.01));
    CHECK(v[0][499] == doctest::Approx(0.25));
    for (size_t i = 0; i < 500; ++i)
        CHECK(v[1][i] == doctest::Approx(1.0));

    filter.m_lUpdateLock += 1; // held back until the lock is gone, then at most every 50 ms
    filter.SetIR(0, 0, 1, 0, nullptr, 1.0f);
    // 4800 frames are 100 ms, twice the interval, so only the lock can be what keeps the old gain
    // of 0.25.
    v.assign(2, std::vector<float>(4800, 1.0f));
    Run(procData, filter, v, { 100 });
    CHECK(v[0][4799] == doctest::Approx(0.25));
    filter.m_lUpdateLock -= 1;
    // The waiting response has to start without another SetIR. 480 frames are 10 ms, so the 50 ms
    // must have run out during the locked stretch, and the fade of 240 frames still fits in.
    v.assign(2, std::vector<float>(480, 1.0f));
    Run(procData, filter, v, { 100 });
    CHECK(v[0][479] == doctest::Approx(1.0));
}

TEST_CASE("FIR filter: shortening, fading, mixing and levelling of a response")
{
    // m_lPeak is the tap that shortening and fading are centred on, and the place of the dry
    // signal. Length 0.5 keeps two of four taps on either side, which brings the peak from tap 4
    // to frame 2. Width 1 takes off 0.25 per tap of distance; the first tap falls to 0 and drops
    // out, so the peak arrives at frame 3. Half dry gives 0.5 * 1 + 0.5 * 4 = 2.5 at the peak.
    const struct { const char* m_pWhat; float m_fLength, m_fWidth, m_fMix; long m_lScale; std::vector<float> m_vIR; long m_lPeak; std::vector<float> m_vWanted; } aCases[] = {
        { "as it is",              1.0f, 0.0f,  1.0f, 0, { 1, 2, 3, 2, 1 },          2, { 1, 2, 3, 2, 1, 0 } },
        { "half of either side",   0.5f, 0.0f,  1.0f, 0, { 1, 2, 3, 4, 5, 4, 3, 2, 1 }, 4, { 3, 4, 5, 4, 3, 0 } },
        { "ends faded",            1.0f, 1.0f,  1.0f, 0, { 1, 1, 1, 1, 1, 1, 1, 1 }, 4, { 0.25f, 0.5f, 0.75f, 1, 0.75f, 0.5f, 0.25f, 0 } },
        { "half dry",              1.0f, 0.0f,  0.5f, 0, { 0, 0, 4, 2 },             2, { 0, 0, 2.5f, 1, 0 } },
        { "dry",                   1.0f, 0.0f,  0.0f, 0, { 3, 4, 5, 6 },             2, { 0, 0, 1, 0 } },
        { "loudest part to 0 dB",  1.0f, 0.0f,  1.0f, 1, { 0.25f },                  0, { 1, 0 } },
        { "average to 0 dB",       1.0f, 0.0f,  1.0f, 2, { 0.25f },                  0, { 1, 0 } },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_pWhat);
        CProcData procData(512, 48000.0f, 0.0004f);
        CFIRFilter filter(procData, 0, 1, 1, 300);
        filter.SetAutoScaleMode(c.m_lScale);
        filter.SetIR(0, 0, long(c.m_vIR.size()), c.m_lPeak, c.m_vIR.data(), 1.0f);
        // These settings come after the response, so they have to be applied to taps the filter
        // already holds.
        filter.SetRelLength(c.m_fLength);
        filter.SetRelWindowWidth(c.m_fWidth);
        filter.SetMix(c.m_fMix);
        std::vector<std::vector<float>> v(1, std::vector<float>(400));
        // The impulse sits in the very first frame, so a first response has to play at full weight
        // at once, without a fade-in.
        v[0][0] = 1.0f;
        Run(procData, filter, v, { 400 });
        // Each list of wanted values ends with a 0, which also proves that the response stops
        // there.
        for (size_t i = 0; i < c.m_vWanted.size(); ++i)
            CHECK(v[0][i] == doctest::Approx(c.m_vWanted[i]).epsilon(1e-4));
        // The curve is multiplied onto fGain, hence the start at 1. The levelled cases have a
        // single tap, whose curve is flat, so the choice of frequency doesn't matter.
        float fFreq = 5000.0f, fGain = 1.0f;
        filter.FrequencyResponse(&fGain, &fGain, &fFreq, 1);
        if (c.m_lScale)
            CHECK(fGain == doctest::Approx(1.0).epsilon(0.001));
    }
}

TEST_CASE("FIR filter: responses cross whole while it plays and the audio thread changes a setting")
{
    CProcData procData(512, 48000.0f, 0.0004f);
    CFIRFilter filter(procData, 0, 1, 1, 700);
    Raw(filter);
    // Without a waiting time new responses can be taken over as often as possible, which gives a
    // mixture the most chances to show.
    filter.SetUpdateInterval(0);
    filter.SetIR(0, 0, 1, 0, nullptr, 1.0f);
    std::vector<std::vector<float>> v(1, std::vector<float>(300, 1.0f));
    Run(procData, filter, v, { 300 }); // has a response before the loader may hold others back
    std::atomic<bool> bStarted{ false }, bStop{ false };
    std::thread loader([&] {
        for (int i = 0; !bStop; ++i) { // each response has a sum of 1: a mixture of two has not
            // The lengths run from 100 to 699, within the 700 the filter was built for. The vector
            // dies at the end of this statement, so SetIR must be done with the taps when it
            // returns.
            filter.SetIR(0, 0, 100 + i % 600, 0,
                         std::vector<float>(size_t(100 + i % 600), 1.0f / float(100 + i % 600)).data(), 1.0f);
            bStarted = true;
        }
    });
    while (!bStarted) // a busy machine may take its time
        std::this_thread::yield();
    float fWorst = 0.0f;
    for (int b = 0; b < 2000; ++b) {
        // At 0.25 the constant input gives 0.25 * 1 from the response and 0.75 * 1 dry, again 1.
        // Any departure from 1 therefore comes from a torn response or a setting applied halfway.
        filter.SetMix(b % 2 ? 0.25f : 1.0f); // the dry signal makes up for the rest
        v[0].assign(300, 1.0f);
        Run(procData, filter, v, { 300 });
        if (b >= 5) // until then the history fills
            KeepLargest(fWorst, Difference(v[0], std::vector<float>(300, 1.0f)));
    }
    // The loader loops until it sees this flag, so it must be set before the join, and the thread
    // must be joined before its object goes out of scope.
    bStop = true;
    loader.join();
    CHECK(fWorst < 0.001f);
    filter.Reset();
    v[0].assign(300, 0.0f);
    v[0][0] = 1.0f;
    Run(procData, filter, v, { 300 });
    // The last round, 1999, is odd and left the mix at 0.25. The dry part gives 0.75, and the
    // first tap adds at most 0.25 / 100 = 0.0025, which the tolerance covers.
    CHECK(v[0][0] == doctest::Approx(0.75).epsilon(0.005)); // the last setting is not lost
}

TEST_CASE("Impulse response design: magnitudes as asked, linear or minimum phase")
{
    const float aFreqs[] = { 0.0f, 1000.0f, 4000.0f, 24000.0f }, aMags[] = { 1.0f, 1.0f, 0.1f, 0.1f };
    for (const bool bMinPhase : { false, true }) {
        CAPTURE(bMinPhase);
        // 9 stands for 2^9 = 512 taps, and 8 further down for 256.
        CImpulseResponse ir(48000.0f, 9);
        ir.SetMagResponse(4, aFreqs, aMags, bMinPhase);
        const std::vector<float> v(ir.GetIRData(), ir.GetIRData() + 512);
        CHECK(std::abs(ResponsedB(v, 300.0)) < 0.1);
        // Magnitudes between two points are interpolated linearly, not in dB: 2500 Hz is halfway
        // from 1 to 0.1, so 0.55, which is -5.19 dB.
        CHECK(std::abs(ResponsedB(v, 2500.0) + 5.19) < 0.2);
        CHECK(std::abs(ResponsedB(v, 12000.0) + 20.0) < 0.2);
        // With linear phase the response is centred on tap 256; with minimum phase its largest tap
        // is the first.
        CHECK((std::max_element(v.begin(), v.end()) - v.begin()) == (bMinPhase ? 0 : 256));
    }
    CImpulseResponse ir(48000.0f, 8), other(48000.0f, 8);
    ir.SincLowpass(2.0f, false, true, 80.0f);
    const std::vector<float> v(ir.GetIRData(), ir.GetIRData() + 256);
    CHECK(std::abs(ResponsedB(v, 10000.0)) < 0.01);
    // The factor 2 puts the cutoff at half of the 24 kHz band. A windowed sinc has half its
    // amplitude there, which is -6.02 dB.
    CHECK(std::abs(ResponsedB(v, 12000.0) + 6.02) < 0.05);
    CHECK(ResponsedB(v, 14000.0) < -75.0);
    CHECK(std::abs(v[127 + 4]) < 1e-6f); // a half-band filter: every second tap is 0
    // Only the phase may change: the pass band of the low pass has to stay at 0 dB.
    other.MakeMinimalPhaseMatLab(256, v.data());
    CHECK(std::abs(ResponsedB(std::vector<float>(other.GetIRData(), other.GetIRData() + 256), 5000.0)) < 0.1);

    // 257 bins belong to a transform of 512, twice the 256 taps. A flat spectrum is a single 1,
    // which the delay moves to tap 64.
    std::vector<std::complex<float>> vFlat(257, 1.0f);
    ir.SetComplexSpectrum(vFlat, CImpulseResponse::eDelayed, 64);
    CHECK(ir.GetIRData()[64] == doctest::Approx(1.0));
}

TEST_CASE("Scalable FIR: the amount stretches the curve and 0 switches it off")
{
    float aFreqs[] = { 0.0f, 500.0f, 1000.0f, 2000.0f, 24000.0f }, adB[] = { 0.0f, 0.0f, 6.0f, 0.0f, 0.0f };
    for (const float fAmount : { 0.0f, 1.0f, 2.0f, -1.0f }) {
        CAPTURE(fAmount);
        CScalableFIRFilterFX fx(48000.0f, 2, nullptr, 512, 2048);
        fx.SetMagResponse(5, aFreqs, adB, 0);
        fx.SetApplyAmount(fAmount, true);
        const std::vector<float> v = ImpulseOf(fx, 4096, 2);
        // The amount multiplies the curve in dB: 2 gives 12 dB at 1 kHz and -1 gives -6.
        // Subtracting the level at 10 kHz, where the curve is 0, removes any overall gain.
        CHECK(std::abs(ResponsedB(v, 1000.0) - ResponsedB(v, 10000.0) - 6.0 * double(fAmount)) < 0.5);
        if (fAmount == 0.0f)
            CHECK(v[0] == doctest::Approx(1.0));
    }
}

TEST_CASE("Double-rate chain: a high bell keeps its shape, the delay is as told, and large blocks work")
{
    CBiquadChainDualRateFX fx(44100.0f, 2, 8192, 8, true, false);
    // Only band 3 of the eight is active, so the measured curve is that of a single bell.
    for (int b = 0; b < 8; ++b)
        fx.SetActive(-1, b, b == 3);
    fx.SetType(-1, 3, eBQPeak, false);
    fx.SetFrequency(-1, 3, 10000.0f, false);
    fx.SetQ(-1, 3, 1.0f, false);
    fx.SetGaindB(-1, 3, 12.0f, true);
    // What the analog bell has at 16 kHz
    const double w = 1.6,
                 dAnalog = 10.0 * std::log10((std::pow(1.0 - w * w, 2) + std::pow(std::pow(10.0, 0.6) * w, 2)) /
                                             (std::pow(1.0 - w * w, 2) + w * w));
    // The single rate has to be measured before the switch. w is 16000 / 10000, and the formula
    // gives about 9.35 dB. At 44.1 kHz this lies near the upper end of the band, where a digital
    // bell gets squeezed.
    const double dSingle = ResponsedB(ImpulseOf(fx, 16384, 2, 8192), 16000.0, 44100.0);
    fx.SetDoubleRate(true);
    const std::vector<float> v = ImpulseOf(fx, 16384, 2, 8192);
    const double dDouble = ResponsedB(v, 16000.0, 44100.0);
    CHECK(std::abs(dDouble - dAnalog) < 0.6);
    CHECK(std::abs(dSingle - dAnalog) > 1.5);

    std::vector<float> vFreqs{ 16000.0f }, vMags{ 1.0f };
    // The table has to be filled after the switch to the double rate, as the curve read from it is
    // compared with the sound at that rate.
    std::vector<double> vLUT(size_t(fx.GetResponseLUTSize(1)));
    CHECK(fx.FillResponseLUT(1, vFreqs.data(), vLUT.data()) == 8);
    fx.FrequencyResponse(vMags.data(), vMags.data(), vLUT.data(), 1);
    CHECK(std::abs(20.0 * std::log10(vMags[0]) - dDouble) < 0.1);

    CHECK(fx.GetProcessDelay() == 15);
    fx.SetChannelBypass(0, true);
    fx.Reset();
    // A bypassed channel still has to come 15 frames late, so that it stays in line with the
    // processed ones.
    const std::vector<float> vBypassed = ImpulseOf(fx, 1024, 2);
    CHECK(std::max_element(vBypassed.begin(), vBypassed.end()) - vBypassed.begin() == 15);
    fx.SetDoubleRate(false);
    CHECK(ImpulseOf(fx, 1024, 2)[0] == 1.0f);
}
