/*
 * Tests a convolution reverb from its parts up to the finished plug-in. The tests of the parts
 * build a response by hand, read it from a file or synthesize it, and compare samples with values
 * worked out separately. The plug-in tests set controls, call Reset, run blocks and look in the
 * output 128 frames after the input, which is the latency at full rate. Files with one impulse of
 * a different height per channel show by the level heard which channel was played. s_lDriveFails
 * outlives a test, so whoever sets it must put kNeverFails back, or later tests can't read their
 * files.
 */
#include "FailingDrive.h"
#include "Sound.h"
#include "TempSoundFile.h"
#include "effects/reverb/convolution/AirReverb.h"
#include "effects/reverb/convolution/ConvReverbRecord.h"
#include "effects/reverb/convolution/ConvolverBank.h"
#include "effects/reverb/convolution/EnergyCompensation.h"
#include "effects/reverb/convolution/ResponseDecoder.h"
#include "effects/reverb/convolution/ResponseFile.h"
#include "effects/reverb/convolution/ResponseSettings.h"
#include "effects/reverb/convolution/ResponseShaping.h"
#include "effects/reverb/convolution/ResponseSynthesis.h"
#include "framework/TestHost.h"
#include "host/TemporaryFolder.h"
#include "platform/AudioFileIO.h"
#include "platform/FilePathStorage.h"
#include "platform/PropertyLists.h"
#include "platform/VectorDSP.h"
#include <atomic>
#include <chrono>
#include <doctest/doctest.h>
#include <fstream>
#include <thread>

using namespace ConvReverb;

// Walks the list of channel IDs, which ends with -1, for each of the two formats. The order of
// that list becomes the speaker index that the paths of a response use as source and sink.
static TReverbSpeakers Speakers(TAudioBusFormat eIn, TAudioBusFormat eOut)
{
    const auto find = [](TAudioBusFormat e) {
        std::vector<TReverbSpeakers::TSpeaker> v;
        for (int const* p = ChannelIDsForFormat(e); *p != -1; ++p)
            v.push_back({ *p, GetAngleForChannel(e, *p), GetElevationAngleForChannel(e, *p) });
        return v;
    };
    return { find(eIn), find(eOut) };
}

// Feeds the sound to the bank in blocks whose lengths go round in vBlocks, the last one cut to
// what is left. With { 64, 1, 333 } and 8192 frames, 20 rounds cover 7960, and the rest runs as
// 64, 1 and 167. The output is as long as the input, so the caller has to leave room there for the
// latency and the tail.
static TSound Play(CConvolverBank& bank, TSound in, size_t uOutputs, const std::vector<long>& vBlocks)
{
    TSound out(uOutputs, std::vector<float>(in[0].size()));
    long lDone = 0;
    for (size_t b = 0; lDone < long(in[0].size()); ++b) {
        const long n = std::min(vBlocks[b % vBlocks.size()], long(in[0].size()) - lDone);
        std::vector<float*> vpIn, vpOut;
        for (auto& v : in)
            vpIn.push_back(v.data() + lDone);
        for (auto& v : out)
            vpOut.push_back(v.data() + lDone);
        bank.Process(vpIn.data(), vpOut.data(), n);
        lDone += n;
    }
    return out;
}

TEST_CASE(
    "Convolvers: every source has its own response up to the split, and behind it all share what goes straight on")
{
    // The latest expected sample lands at 5999 + 10 + 128 = 6137, so the 8192 frames below hold
    // everything and the sums need no bounds check. A longer kLength needs longer buffers.
    constexpr long kLength = 6000, kDelay = 128;
    // A split of 0 shares the whole response and one of kLength shares nothing. 2500 is a multiple
    // of neither 512 nor 64, so the change doesn't fall on a round block border.
    for (long lSplit : { 0L, 2500L, kLength })
        for (const std::vector<long>& vBlocks : { std::vector<long>{ 512 }, { 64, 1, 333 } }) {
            CAPTURE(lSplit);
            TResponse response;
            response.m_bPerSource = true;
            response.m_lSplit = lSplit;
            response.m_fSumGain = 0.5f;
            // Pushed source by source, so the path from i to j sits at 2 * i + j, which the
            // expected values below rely on. Each path has its own noise seed, 10 to 13, so that a
            // mixed-up path shows.
            for (long i = 0; i < 2; ++i)
                for (long j = 0; j < 2; ++j)
                    response.m_vPaths.push_back({ i, j, Noise(kLength, 0.1f, uint32_t(10 + 2 * i + j)) });
            CConvolverBank bank(response, Speakers(2, 2), 48000.0f, 1);
            bank.Reset(100);
            TSound in(2, std::vector<float>(8192));
            // The two sources differ in time and level, so neither can stand in for the other in
            // the sum.
            in[0][3] = 1.0f;
            in[1][10] = 0.5f;
            const TSound out = Play(bank, in, 2, vBlocks);
            for (size_t j = 0; j < 2; ++j) {
                std::vector<float> vExpected(8192);
                for (size_t t = 0; t < size_t(kLength); ++t)
                    for (size_t i = 0; i < 2; ++i) {
                        const bool bOwn = long(t) < lSplit;
                        // Up to the split, output j hears each source through its own path. From
                        // there on, 3 * j picks path 0 or 3, the ones that go straight on, and
                        // both sources pass through it with m_fSumGain. With a split of 2500,
                        // sample 3000 of path 0 reaches output 0 from source 1 at frame 3000 + 10
                        // + 128 = 3138, scaled by 0.5 * 0.5.
                        const float f = bOwn ? response.m_vPaths[2 * i + j].m_vSamples[t]
                                             : 0.5f * response.m_vPaths[3 * j].m_vSamples[t];
                        vExpected[t + (i ? 10 : 3) + kDelay] += (i ? 0.5f : 1.0f) * f;
                    }
                CHECK(Difference(out[j], vExpected) < 1e-5f);
            }
        }
}

TEST_CASE("Convolvers: at a lower rate the sound is as late as they say")
{
    for (long lDivisor : { 1L, 2L, 4L, 8L }) {
        CAPTURE(lDivisor);
        TResponse response;
        // With a single 1 as the response, the output is the input made late, so that the place of
        // its peak gives the latency.
        response.m_vPaths = { { 0, 0, { 1.0f } } };
        CConvolverBank bank(response, Speakers(1, 1), 48000.0f, lDivisor);
        std::vector<float> v(8192);
        // One smooth bump with its top of 1 at frame 200, hence the 200 taken off below. At an
        // eighth of the rate it still spans 50 samples.
        for (size_t i = 0; i < 400; ++i) // slow enough for the lowest rate
            v[i] = 0.5f - 0.5f * float(std::cos(2.0 * M_PI * double(i) / 400.0));
        const std::vector<float> vOut = Play(bank, { v }, 1, { 500, 3 })[0];
        const long lLate = std::max_element(vOut.begin(), vOut.end()) - vOut.begin() - 200;
        // One frame of tolerance, because the top is flat: its neighbours are at about 0.99994,
        // and rounding may make one of them the largest.
        CHECK(std::abs(lLate - CConvolverBank::LatencyAt(lDivisor)) <= 1);
        CHECK(Peak(vOut) == doctest::Approx(1.0f).epsilon(0.02));
    }
}

// Channel c of the file is an impulse of 0.1 * (c + 1) at frame 5
static CFileRef WriteResponse(TFolder const& folder, long lChannels, std::vector<std::string> const& vPlaces)
{
    // The name is fixed, so a second call with the same folder replaces the first file. Use or
    // read one before writing the next.
    const CFileRef file((folder.m_Path / "response.wav").c_str());
    CAudioFileIO io;
    REQUIRE(io.CreateAndOpenChannels(file, lChannels, 32, 48000, 0x57415645) == 0);
    // Samples are interleaved. With two channels, frame 5 is at index 10 and 11, which get 0.1 and
    // 0.2.
    std::vector<float> v(size_t(1000 * lChannels));
    for (long c = 0; c < lChannels; ++c)
        v[size_t(5 * lChannels + c)] = 0.1f * float(c + 1);
    REQUIRE(io.Write(v.data(), 0, 1000) == 0);
    // Without places no chunk is written at all, so that the reader has to go by the number of
    // channels alone.
    if (!vPlaces.empty()) {
        const auto pPlaces = KolxAdopt(__KolxDictionary::CreateMutable());
        // vPlaces alternates between source and sink, one pair per channel: entries 0 and 1 become
        // Source1 and Sink1, entries 2 and 3 Source2 and Sink2.
        for (size_t i = 0; i < vPlaces.size(); ++i)
            pPlaces->Put(((i % 2 ? "Sink" : "Source") + std::to_string(i / 2 + 1)).c_str(),
                         KolxStringCreate(vPlaces[i]));
        const auto pData = KolxAdopt(KolxPListCreateData(pPlaces.Get(), kPListBinary));
        REQUIRE(io.AddChunk(0x534A4952, pData->Bytes(), pData->Length(), false) == 0);
    }
    REQUIRE(io.Close() == 0);
    return file;
}

TEST_CASE("Response files: each channel goes where the file says, or where it belongs")
{
    // m_aPaths lists source>sink:channel in the order of the paths. The channel comes from the
    // height of the impulse: 10 * 0.2 rounds to 2, the second channel. Quad uses both channels of
    // a stereo file twice, and four channels without a description play only the first. If no
    // place fits, there are no paths and m_sKind holds the failure text.
    const struct { char m_aWhat[40]; TAudioBusFormat m_eIn, m_eOut; long m_lChannels; std::vector<std::string> m_vPlaces; char m_aKind[24], m_aPaths[60]; } aCases[] = {
        { "mono file",               2, 2, 1, {}, "Mono", "0>0:1 1>1:1 " },
        { "stereo file",             2, 2, 2, {}, "Stereo", "0>0:1 1>1:2 " },
        { "stereo file, mono input", 1, 2, 2, {}, "Stereo", "0>0:1 0>1:2 " },
        { "stereo file, quad",       2, 3, 2, {}, "Stereo", "0>0:1 1>1:2 0>2:1 1>3:2 " },
        { "no description",          2, 2, 4, {}, "No mode set", "0>0:1 1>1:1 " },
        { "true stereo",             2, 2, 4, { "L", "L", "L", "R", "R", "L", "R", "R" }, "True Stereo", "0>0:1 0>1:2 1>0:3 1>1:4 " },
        { "one source",              1, 3, 4, { "S1", "L", "S1", "R", "S1", "Ls", "S1", "Rs" }, "Discrete Omni", "0>0:1 0>1:2 0>2:3 0>3:4 " },
        { "nothing fits",            2, 2, 3, { "L", "Lt", "R", "Rt", "L", "LFE" }, "Opening the IR failed", "" },
    };
    const TFolder folder;
    for (const auto& c : aCases) {
        CAPTURE(c.m_aWhat);
        TResponseSettings settings;
        settings.m_eMode = EResponseMode::Sampled;
        const TResponse response = ReadResponse(WriteResponse(folder, c.m_lChannels, c.m_vPlaces), settings,
                                                Speakers(c.m_eIn, c.m_eOut), 48000.0f);
        std::string sPaths;
        for (TResponsePath const& p : response.m_vPaths)
            sPaths += std::to_string(p.m_lSource) + ">" + std::to_string(p.m_lSink) + ":" +
                      std::to_string(std::lround(10.0f * p.m_vSamples[5])) + " ";
        CHECK(response.m_sKind == c.m_aKind);
        CHECK(sPaths == c.m_aPaths);
    }
}

TEST_CASE("Response files: offset, length, size and rate")
{
    const TFolder folder;
    const CFileRef file = WriteResponse(folder, 1, {});
    // Each row follows from 1000 frames with the impulse at 5. Offset is a share of the file, not
    // a time: 0.003 takes off 3 frames, so 997 remain and the impulse moves to 2. Part and decay
    // multiply, 1000 * 0.5 * 0.5 = 250. Size 2 doubles length and position, while half the rate
    // halves them, 5 becoming 2.5, which the tolerance of one frame covers.
    const struct { float m_fOffset, m_fPart, m_fDecay, m_fSize, m_fFs; long m_lLength, m_lPeak; } aCases[] = {
        { 0.0f,   1.0f, 1.0f, 1.0f, 48000.0f, 1000, 5 },
        { 0.003f, 1.0f, 1.0f, 1.0f, 48000.0f, 997,  2 },
        { 0.0f,   0.5f, 0.5f, 1.0f, 48000.0f, 250,  5 },
        { 0.0f,   1.0f, 1.0f, 2.0f, 48000.0f, 2000, 10 },
        { 0.0f,   1.0f, 1.0f, 1.0f, 24000.0f, 500,  2 },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_lLength);
        TResponseSettings s;
        s.m_fOffset = c.m_fOffset;
        s.m_fPart = c.m_fPart;
        s.m_Volume.m_fDecay = c.m_fDecay;
        s.m_fSize = c.m_fSize;
        const TResponse response = ReadResponse(file, s, Speakers(1, 1), c.m_fFs);
        REQUIRE(response.m_vPaths.size() == 1);
        const std::vector<float>& v = response.m_vPaths[0].m_vSamples;
        CHECK(long(v.size()) == c.m_lLength);
        CHECK(std::abs(std::max_element(v.begin(), v.end()) - v.begin() - c.m_lPeak) <= 1);
    }
}

TEST_CASE("Response files: only what plays is read, and it plays up to where the drive fails")
{
    constexpr long kFails = 300000;
    const std::vector<float> vNoise = Noise(480000, 0.1f);
    const TTempSoundFile file(vNoise);
    // The limit counts bytes, four for each frame. A tenth of the file is 48000 frames and ends
    // well before frame 300000, so only the full length runs into the failure and is marked as
    // damaged.
    s_lDriveFails = 4 * kFails;
    for (const float fPart : { 0.1f, 1.0f }) {
        CAPTURE(fPart);
        TResponseSettings s;
        s.m_fPart = fPart;
        const TResponse response = ReadResponse(file.m_Ref, s, Speakers(1, 1), 48000.0f);
        CHECK(response.m_bDamaged == (fPart == 1.0f));
        REQUIRE(response.m_vPaths.size() == 1);
        const std::vector<float>& v = response.m_vPaths[0].m_vSamples;
        // For the full length, 3000 frames ahead of the failure are left unchecked, since reading
        // needn't stop exactly at the limit. Everything before must match bit for bit, as the rate
        // is the same and nothing is shaped.
        const size_t uPlays = std::min(v.size(), size_t(kFails - 3000));
        CHECK(std::equal(v.begin(), v.begin() + long(uPlays), vNoise.begin()));
    }
    s_lDriveFails = kNeverFails;
}

// The common start for the tests of synthesis and shaping. Both points of the decay lie on the
// straight line from 1 down to 0, so the linear volume envelope is at 0.5 halfway, which the
// envelope test counts on.
static TResponseSettings Synthetic()
{
    TResponseSettings s;
    s.m_fSeconds = 0.5f;
    s.m_bReflections = s.m_bVolume = true;
    s.m_Volume.m_Decay = { { 0.4f, 0.6f }, { 0.6f, 0.4f } };
    return s;
}

TEST_CASE("Synthesized responses: always the same, another one on request, and leaving parts out changes no loudness")
{
    // The two steps belong together in this order: synthesis fills the paths, then shaping changes
    // them in place.
    const auto make = [](TResponseSettings const& s, TReverbSpeakers const& speakers) {
        TResponse response = SynthesizeResponse(s, speakers, 48000.0f);
        ShapeResponse(response, s, 48000.0f);
        return response;
    };
    for (TAudioBusFormat e : { kBusStereo, kBus51, kBus716 })
        for (bool bReverse : { false, true }) {
            CAPTURE(int(e));
            CAPTURE(bReverse);
            TResponseSettings s = Synthetic();
            s.m_bReverse = bReverse;
            const TResponse first = make(s, Speakers(e, e)), again = make(s, Speakers(e, e));
            CHECK(first.m_vPaths[0].m_vSamples == again.m_vPaths[0].m_vSamples);
            s.m_iSeed = 1;
            CHECK(first.m_vPaths[0].m_vSamples != make(s, Speakers(e, e)).m_vPaths[0].m_vSamples);
            // Back to the first seed before the definition changes, or the comparison with the
            // first response below would see other noise as well.
            s.m_iSeed = 0;
            s.m_fDefinition = 1.0f; // nothing is left out
            const TResponse whole = make(s, Speakers(e, e));
            // The compensation stands for the loudness of the whole response, so it may differ by
            // no more than some 5 percent when parts are left out. The first path itself has to
            // stay the same to the last bit.
            CHECK(CalcEnergyCompensation(first, 48000.0f) ==
                  doctest::Approx(CalcEnergyCompensation(whole, 48000.0f)).epsilon(0.05));
            CHECK(first.m_vPaths[0].m_vSamples == whole.m_vPaths[0].m_vSamples);
        }
}

TEST_CASE("Envelopes: a response fades to its end, or from it")
{
    for (bool bReverse : { false, true })
        for (bool bExponential : { false, true }) {
            TResponseSettings s = Synthetic();
            s.m_bReverse = bReverse;
            s.m_bExponential = bExponential;
            TResponse response;
            // With nothing but ones going in, the samples that come out are the envelope itself.
            response.m_vPaths = { { 0, 0, std::vector<float>(48000, 1.0f) } };
            ShapeResponse(response, s, 48000.0f);
            std::vector<float> v = response.m_vPaths[0].m_vSamples;
            // A reversed response rises to its end. Turned round, it must pass the same checks as
            // one that fades.
            if (bReverse)
                std::reverse(v.begin(), v.end());
            CHECK(v[0] == doctest::Approx(1.0f).epsilon(0.01));
            // Read from the back the values never fall, so read forwards the envelope never rises.
            CHECK(std::is_sorted(v.rbegin(), v.rend()));
            // The exponential curve ends 50 dB down, at 10^-2.5 = 0.00316, and is 25 dB down
            // halfway, at 0.0562. Approx adds 1 to the larger value before it applies epsilon, so
            // a target of 0 still gets a tolerance of about 0.01.
            CHECK(v.back() == doctest::Approx(bExponential ? 0.00316f : 0.0f).epsilon(0.01));
            CHECK(v[24000] == doctest::Approx(bExponential ? 0.0562f : 0.5f).epsilon(0.02));
        }
}

TEST_CASE("Envelopes: a response that ends before its attack does stops on the way up")
{
    TResponseSettings s = Synthetic();
    // The response ends at 0.4 and the attack would take until 0.8, so the last sample is 0.4 /
    // 0.8 = 0.5 of the way up.
    s.m_Volume.m_fAttack = 0.8f;
    s.m_Volume.m_fDecay = 0.4f;
    TResponse response;
    response.m_vPaths = { { 0, 0, std::vector<float>(19200, 1.0f) } }; // 0.4 of a second
    ShapeResponse(response, s, 48000.0f);
    CHECK(response.m_vPaths[0].m_vSamples.back() == doctest::Approx(0.5f).epsilon(0.01));
}

TEST_CASE("Envelopes: the filter follows its own, for one path as for many")
{
    TResponseSettings s = Synthetic();
    // Without this the volume envelope would scale the peaks too, and they would no longer show
    // the filter alone.
    s.m_bVolume = false;
    s.m_lFilter = 0;                                             // low-pass with 12 dB per octave
    s.m_Filter = { 0.567f, 0.567f, 0.567f, 0.1f, 1.0f, {}, {} }; // 1 kHz
    // Five paths divide neither into pairs nor into fours, so one is left over if paths are
    // filtered in such groups.
    for (size_t uPaths : { size_t(1), size_t(2), size_t(5) })
        for (float fHz : { 100.0f, 8000.0f }) {
            CAPTURE(uPaths);
            CAPTURE(fHz);
            TResponse response;
            for (size_t i = 0; i < uPaths; ++i)
                response.m_vPaths.push_back({ 0, long(i), Sine(9600, fHz, 1.0f) });
            ShapeResponse(response, s, 48000.0f);
            // Only the second half counts, when the filter has settled. 100 Hz passes unchanged. 8
            // kHz is three octaves above 1 kHz, so 12 dB per octave give 36 dB, a factor of 1 / 64
            // = 0.0156.
            for (TResponsePath const& path : response.m_vPaths)
                CHECK(Peak(path.m_vSamples, 4800) == doctest::Approx(fHz < 1000.0f ? 1.0f : 0.0156f).epsilon(0.15));
        }
}

TEST_CASE("A recorded test signal becomes the response of the room")
{
    const TFolder folder;
    const auto write = [&](char const* pName, std::vector<float> v) {
        const CFileRef file((folder.m_Path / pName).c_str());
        CAudioFileIO io;
        REQUIRE(io.CreateAndOpenChannels(file, 1, 32, 48000, 0x57415645) == 0);
        REQUIRE(io.Write(v.data(), 0, long(v.size())) == 0);
        REQUIRE(io.Close() == 0);
        return file;
    };
    const std::vector<float> vSignal = Noise(4000, 0.5f);
    std::vector<float> vRecording(8000); // 300 frames later, and an echo
    for (size_t i = 0; i < vSignal.size(); ++i) {
        // The recording is the signal convolved with a 1 at frame 300 and a 0.5 at frame 1000, so
        // decoding has to give back these two impulses and next to nothing elsewhere.
        vRecording[i + 300] += vSignal[i];
        vRecording[i + 1000] += 0.5f * vSignal[i];
    }
    const CFileRef output((folder.m_Path / "decoded.SJIR").c_str()), signal = write("signal.wav", vSignal);
    REQUIRE(DecodeResponse(write("recording.wav", vRecording), signal, output));
    CAudioFileIO io;
    REQUIRE(io.Open(output, 0) == 0);
    std::vector<float> v(size_t(io.GetNumFrames()));
    REQUIRE(io.Read(v.data(), 0, io.GetNumFrames()) == 0);
    std::vector<float> vExpected(v.size());
    vExpected[300] = 0.9995f;
    vExpected[1000] = 0.5f * 0.9995f;
    CHECK(Difference(v, vExpected) < 1e-3f);
    // The arguments are the recording, the test signal and the output. Here the signal stands in
    // as the recording, and a silent test signal must make the call fail.
    CHECK_FALSE(DecodeResponse(signal, write("silence.wav", std::vector<float>(4000)), output));
}

TEST_CASE("Air reverb: two channels of air, always the same, and none without a level")
{
    const auto play = [](float fLevel, float fFs = 44100.0f) {
        CProcData procData(256, fFs, 1L);
        CAirReverb air(procData);
        air.SetReverbLevel(fLevel);
        air.Reset();
        // Four times the rate gets four times the frames, so both sounds last about 0.37 seconds.
        // Both lengths are multiples of 256, so the loop ends on a whole block.
        TSound sound(2, std::vector<float>(size_t(fFs < 50000.0f ? 16384 : 65536)));
        sound[0][0] = sound[1][0] = 1.0f;
        for (size_t i = 0; i < sound[0].size(); i += 256) {
            procData.BeginBlock(256);
            // Input and output are the same buffer. The impulse therefore stays at frame 0, and
            // the checks of the reverb start at frame 1.
            for (long c = 0; c < 2; ++c) {
                air.SetInput(c, sound[size_t(c)].data() + i);
                air.SetOutput(c, sound[size_t(c)].data() + i);
            }
            air.AirProcess(0, 2);
        }
        return sound;
    };
    const TSound dry = play(0.0f), wet = play(1.0f);
    CHECK(Peak(dry[0], 1) == 0.0f);
    CHECK(wet == play(1.0f));
    CHECK(Difference(wet[0], wet[1]) > 0.01f);
    // Leaves out frame 0, where the impulse would outweigh the air.
    const auto loudness = [](std::vector<float> const& v) { return Vec::SumSquares(v.data() + 1, v.size() - 1); };
    // The sums of squares are compared, not the means. At 176.4 kHz there are four times as many
    // samples, so on average each may hold only a quarter of the energy.
    CHECK(loudness(play(1.0f, 176400.0f)[0]) == doctest::Approx(loudness(wet[0])).epsilon(0.1));
    for (const auto& v : wet) {
        CHECK(v[0] == 1.0f);
        // Positions count from the latency of 128. The air must be faint for its first 40 frames,
        // loud around frame 900, almost gone by 13100 and silent from 13230 on, which is 0.3
        // seconds at 44.1 kHz.
        const float fLoudest = Peak(v, 128 + 880, 128 + 1000); // where it has faded in
        CHECK(Peak(v, 1, 128 + 40) < 0.1f * fLoudest);
        CHECK(Peak(v, 128 + 13100, 128 + 13230) < 3e-4f * fLoudest);
        CHECK(Peak(v, 128 + 13230) < 1e-6f);
    }
}

// The caller owns the new shell. CTestPlugIn takes it over, which is why a unique_ptr further down
// has to release it first.
CPlugInShell* NewInstanceCConvReverbShell();

TEST_CASE("Space Jigsaw: a new response takes over without a gap or a click, while the old one plays on")
{
    CTestPlugIn plugIn(NewInstanceCConvReverbShell());
    plugIn->CtrlSetValue(kDry, -100.0f);
    plugIn->CtrlSetValue(kPreDelay, 0.0f);
    plugIn->CtrlSetValue(kLength, 0.3f);
    plugIn->Reset();
    std::vector<float> vLevels, vOut;
    bool bReady = false;
    // The thread alone writes vOut, vLevels and bReady, and they are read only after join, so they
    // need no lock.
    std::thread audio([&] { // as live: nothing waits
        // 480 samples hold ten whole cycles of 1 kHz, so the repeated block joins without a step
        // and a click in the output can't come from the input.
        const std::vector<float> vTone = Sine(480, 1000.0f, 0.3f);
        for (int i = 0; i < 400; ++i) {
            if (i == 100)
                plugIn->CtrlSetValue(kLength, 0.5f);
            if (i > 100) // the loader needs some real time
                std::this_thread::sleep_for(std::chrono::microseconds(300));
            for (auto& v : plugIn.m_vIn)
                std::copy(vTone.begin(), vTone.end(), v.begin());
            plugIn.Run(480);
            vOut.insert(vOut.end(), plugIn.m_vOut[0].begin(), plugIn.m_vOut[0].begin() + 480);
            // The peak of the newest block only, which gives one level for every 10 ms.
            vLevels.push_back(Peak(vOut, vOut.size() - 480));
        }
        bReady = plugIn->GetPendingTaskProgress() >= 0.0f;
    });
    audio.join();
    CHECK(bReady);
    // Block 90 is the last stretch of the old response at rest, as the length changes at block
    // 100. The last block belongs to the new one.
    const float fBefore = vLevels[90], fAfter = vLevels.back();
    CHECK(fBefore != doctest::Approx(fAfter).epsilon(1e-3)); // it is another one
    // The largest inverse belongs to the quietest block. From block 60 on, none may fall below a
    // third of the softer of the two steady levels, which a gap would do.
    CHECK(Largest(60, vLevels.size(), [&](size_t i) { return 1.0f / vLevels[i]; }) < 3.0f / std::min(fBefore, fAfter));
    // A click bends the wave more sharply than the tone does. The change begins at frame 48000,
    // and the bends from there on are held against those of the steady stretches before it and
    // from frame 180000 on.
    CHECK(LargestBend(vOut, 48000) < 1.5f * std::max(LargestBend(vOut, 30000, 48000), LargestBend(vOut, 180000)));
}

namespace {
// A host that picks m_sAnswer in its file dialog and counts how often it is asked to search for a
// file.
class CFileHost final : public CTestHost
{
public:
    int FindSampleFile(int, CFilePathStorage& file, int, bool*, __KolxDictionary*) override
    {
        ++m_iAsked;
        // Confirms a file only where it already is and never looks elsewhere, so one that has been
        // moved stays lost.
        return file.Exists() ? 0 : -43;
    }
    bool OpenFileDialog(long, long, char const* pTitle, TPreviewCallback, void*, CFileRef* pInOut) override
    {
        m_sTitle = pTitle;
        return pInOut->Set(m_sAnswer.c_str());
    }
    std::string m_sAnswer, m_sTitle;
    int m_iAsked = 0;
};
}

TEST_CASE("Space Jigsaw: settings find their file again, and a lost one is asked for once")
{
    const TFolder folder;
    CFileHost host;
    host.m_sAnswer = WriteResponse(folder, 2, {}).GetPath();
    // The plug-ins keep the address of the host, so host is declared before them and goes after
    // them.
    const auto make = [&host] {
        auto p = std::make_unique<CTestPlugIn>(NewInstanceCConvReverbShell(), 8); // stereo
        (*p)->SetHost(&host);
        return p;
    };
    // Plays one impulse into both inputs and reads the right output at the latency plus frame 5,
    // where the second channel of the file has 0.2. Sample 0 comes before the latency, so whatever
    // is there isn't the response and is taken off.
    const auto impulse = [](CTestPlugIn& plugIn) { // how loud the first response sample plays
        plugIn->Reset();
        plugIn.m_vIn[0][0] = plugIn.m_vIn[1][0] = 1.0f;
        plugIn.Run(512);
        plugIn.m_vIn[0][0] = plugIn.m_vIn[1][0] = 0.0f;
        return plugIn.m_vOut[1][128 + 5] - plugIn.m_vOut[1][0];
    };
    const auto pFirst = make(), pSecond = make(), pThird = make();
    CPlugInShell& first = **pFirst;
    // Empties what setting up has reported, so that the check below finds only what the new mode
    // causes.
    host.TakeReports();
    first.CtrlSetValue(kMode, 0.0f); // asks for a file
    CHECK(host.m_sTitle == "Load Impulse Response");
    CHECK(host.TakeReports().find("-1:22 ") != std::string::npos); // can be undone
    // Dry is turned down, wet is at 0 dB and loudness is off, so the output shows the samples of
    // the file as they are.
    first.CtrlSetValue(kDry, -100.0f);
    first.CtrlSetValue(kWet, 0.0f);
    first.CtrlSetValue(kLoudness, 0.0f);
    CHECK(impulse(*pFirst) == doctest::Approx(0.2f).epsilon(0.01));
    // Kept for later: SetUsedFiles needs the old references to know which file the moved one
    // replaces.
    std::vector<CFileRef> vFiles;
    CHECK(first.GetUsedFiles(vFiles) == 1);

    std::vector<char> vSetting = SettingOf(first);
    REQUIRE((*pSecond)->SetSettings(vSetting.data(), long(vSetting.size()), 0, nullptr) == 0);
    CHECK(impulse(*pSecond) == doctest::Approx(0.2f).epsilon(0.01));
    CHECK(host.m_iAsked == 1);
    CTestPlugIn simple(NewInstanceCConvReverbShell(), 8); // its host doesn't search
    REQUIRE(simple->SetSettings(vSetting.data(), long(vSetting.size()), 0, nullptr) == 0);
    CHECK(impulse(simple) == doctest::Approx(0.2f).epsilon(0.01));

    // It has moved, as a host may know before the set-up
    const CFileRef moved((host.m_sAnswer + ".moved.wav").c_str());
    std::filesystem::rename(host.m_sAnswer, moved.GetPath());
    // Stays without a host and isn't set up yet. It gets its settings first, then the new place of
    // the file, and only then does CTestPlugIn set it up, so the new place has to last until then.
    std::unique_ptr<CPlugInShell> pNew(NewInstanceCConvReverbShell());
    CHECK(pNew->SetSettings(vSetting.data(), long(vSetting.size()), 0, nullptr) == 0);
    CHECK(pNew->SetUsedFiles({ moved }, vFiles, false) == 0);
    CTestPlugIn early(pNew.release(), 8);
    CHECK(impulse(early) == doctest::Approx(0.2f).epsilon(0.01));

    // The old path is empty since the renaming. The same plug-in gets the settings twice but asks
    // only the first time, which takes the count from 1 to 2.
    for (int i = 0; i < 2; ++i)
        REQUIRE((*pThird)->SetSettings(vSetting.data(), long(vSetting.size()), 0, nullptr) == 0);
    CHECK(host.m_iAsked == 2);
    CHECK(impulse(*pThird) == 0.0f);
    TConvReverbRecord record = TConvReverbRecord::Read(vSetting.data(), long(vSetting.size()));
    // Clears the whole array, so that nothing of the longer old path is left behind the short one.
    std::fill(std::begin(record.m_acPath), std::end(record.m_acPath), 0);
    record.SetPath("responses/room.wav"); // another song may have one there
    record.m_iReferenceSize = 0;
    // Each round makes a new plug-in, and with this relative path both of them ask, from 2 to 4.
    for (int i = 0; i < 2; ++i)
        REQUIRE((*make())->SetSettings(&record, long(sizeof record), 0, nullptr) == 0);
    CHECK(host.m_iAsked == 4);
    // The control goes on showing the name of the lost file, so that the user can tell what is
    // missing.
    char acName[100];
    (*pThird)->CtrlGetValueString(kLoadFile, acName, sizeof acName, (*pThird)->CtrlGetFaderPosition(kLoadFile));
    CHECK(std::string(acName).starts_with("response "));
}

TEST_CASE("Space Jigsaw: at high rates the first file plays with the quality that it has in the reopened song")
{
    const TFolder folder;
    CFileHost host;
    host.m_sAnswer = WriteResponse(folder, 2, {}).GetPath();
    // The expected quality is the rate over 48 kHz, 4 at 192 kHz. One plug-in gets the file
    // through the dialog, the other through the settings, and both must end up with the same
    // values.
    for (const auto& [fFs, fQuality] : { std::pair(48000.0f, 1.0f), { 96000.0f, 2.0f }, { 192000.0f, 4.0f } }) {
        CAPTURE(fFs);
        CTestPlugIn first(NewInstanceCConvReverbShell(), 8, fFs), loaded(NewInstanceCConvReverbShell(), 8, fFs);
        first->SetHost(&host);
        loaded->SetHost(&host);
        first->CtrlSetValue(kMode, 0.0f);
        const std::vector<char> vSetting = SettingOf(*first);
        REQUIRE(loaded->SetSettings(vSetting.data(), long(vSetting.size()), 0, nullptr) == 0);
        for (CTestPlugIn* p : { &first, &loaded }) {
            CHECK((*p)->CtrlValue(kQuality) == fQuality);
            CHECK(((*p)->CtrlValue(kPreserveLength) != 0.0f) == (fQuality > 1.0f));
        }
        CTestPlugIn lower(NewInstanceCConvReverbShell(), 8, 48000.0f); // the song goes back to its old rate
        lower->SetHost(&host);
        REQUIRE(lower->SetSettings(vSetting.data(), long(vSetting.size()), 0, nullptr) == 0);
        CHECK(lower->CtrlValue(kQuality) == 1.0f);
        CHECK(lower->CtrlValue(kPreserveLength) == 0.0f);
    }
}

TEST_CASE("Space Jigsaw: a recorded response is as loud at every rate and quality")
{
    const TFolder folder;
    CFileHost host;
    host.m_sAnswer = (folder.m_Path / "room.wav").string();
    std::vector<float> vRoom = Noise(24000, 0.1f);
    // Adding the next sample damps the highs. It works in place because vRoom[i + 1] hasn't been
    // changed yet when it is read. The decay reaches e^-6, about 0.0025, at the end.
    for (size_t i = 0; i + 1 < vRoom.size(); ++i) // darker, as rooms are
        vRoom[i] = std::exp(-float(i) / 4000.0f) * (vRoom[i] + vRoom[i + 1]);
    CAudioFileIO io;
    REQUIRE(io.CreateAndOpenChannels(CFileRef(host.m_sAnswer.c_str()), 1, 32, 48000, 0x57415645) == 0);
    REQUIRE(io.Write(vRoom.data(), 0, long(vRoom.size())) == 0);
    REQUIRE(io.Close() == 0);
    // Gives the settled level of a 500 Hz tone through the room. The tone lasts one second and the
    // response half of that, so the last quarter hears the response in full.
    const auto level = [&](float fFs, float fQuality, float fLoudness) {
        CTestPlugIn plugIn(NewInstanceCConvReverbShell(), 0, fFs);
        plugIn->SetHost(&host);
        plugIn->CtrlSetValue(kMode, 0.0f);
        plugIn->CtrlSetValue(kDry, -100.0f);
        // Has to come after the mode, because loading a file at a high rate sets the quality
        // itself.
        plugIn->CtrlSetValue(kQuality, fQuality);
        plugIn->CtrlSetValue(kLoudness, fLoudness);
        plugIn->Reset();
        const std::vector<float> vTone = Sine(size_t(fFs), 500.0f, 0.5f, fFs);
        float fLevel = 0.0f;
        for (size_t i = 0; i + 512 <= vTone.size(); i += 512) {
            std::copy_n(vTone.data() + i, 512, plugIn.m_vIn[0].data());
            plugIn.Run(512);
            // In the first three quarters each block replaces the level, and after that the
            // largest one is kept. At 192 kHz a cycle takes 384 samples, so even there a block of
            // 512 contains a whole one.
            fLevel = std::max(Peak(plugIn.m_vOut[0]), i < vTone.size() * 3 / 4 ? 0.0f : fLevel);
        }
        return fLevel;
    };
    for (float fLoudness : { 0.0f, 1.0f })
        for (auto const& [fFs, fQuality] :
             { std::pair(48000.0f, 4.0f), { 96000.0f, 1.0f }, { 192000.0f, 1.0f }, { 192000.0f, 4.0f } }) {
            CAPTURE(fLoudness);
            CAPTURE(fFs);
            CAPTURE(fQuality);
            const float fRatio = level(fFs, fQuality, fLoudness) / level(48000.0f, 1.0f, fLoudness);
            CHECK(std::abs(fRatio - 1.0f) < 0.05f);
        }
}

TEST_CASE("Space Jigsaw: a recorded sound field plays from where the speakers stand")
{
    // m_uFed is the input that gets the impulse, and m_vAngles gives the place of each output that
    // may sound, in the order of the outputs.
    const struct { long m_lLayout; size_t m_uFed; std::vector<float> m_vAngles; } aCases[] = { // left is positive
        { 0,  0, { 0.0f } },                                 // mono
        { 8,  0, { 30.0f, -30.0f } },                        // stereo: each input is heard on its own side
        { 15, 1, { 30.0f, -30.0f, 110.0f, -110.0f } },       // quad: any input is heard everywhere
        { 3,  0, { 30.0f, -30.0f, 110.0f, -110.0f, 0.0f } }, // mono into 5.1
    };
    const TFolder folder;
    CFileHost host;
    host.m_sAnswer =
        WriteResponse(folder, 4, { "S1", "B-format W", "S1", "B-format X", "S1", "B-format Y", "S1", "B-format Z" })
            .GetPath();
    for (const auto& c : aCases) {
        CAPTURE(c.m_lLayout);
        CTestPlugIn plugIn(NewInstanceCConvReverbShell(), c.m_lLayout);
        plugIn->SetHost(&host);
        plugIn->CtrlSetValue(kMode, 0.0f);
        plugIn->CtrlSetValue(kDry, -100.0f);
        plugIn->CtrlSetValue(kWet, 0.0f);
        plugIn->CtrlSetValue(kLoudness, 0.0f);
        plugIn->Reset();
        plugIn.m_vIn[c.m_uFed][0] = 1.0f;
        plugIn.Run(512);
        for (size_t o = 0; o < plugIn.m_vOut.size(); ++o) {
            CAPTURE(o);
            // Outputs without an angle must stay silent, such as the sixth of 5.1. In stereo, so
            // must the side that wasn't fed.
            const bool bHeard = o < c.m_vAngles.size() && (c.m_lLayout != 8 || o == c.m_uFed);
            const float a = bHeard ? float(M_PI) / 180.0f * c.m_vAngles[o] : 0.0f;
            // W, X and Y have the heights 0.1, 0.2 and 0.3. X counts with the cosine and Y with
            // the sine of the angle, while Z has no part in it, as none of these speakers is
            // raised. At 30 degrees this gives 0.375 * (0.1 + 0.173 + 0.15) = 0.159, at -30
            // degrees only 0.046.
            const float fExpected = bHeard ? 0.375f * (0.1f + 0.2f * std::cos(a) + 0.3f * std::sin(a)) : 0.0f;
            CHECK(std::abs(plugIn.m_vOut[o][128 + 5] - fExpected) < 0.002f);
        }
    }
}

TEST_CASE("Space Jigsaw: editors see the file, its length and the curves, and may choose another one")
{
    const TFolder folder;
    const KolxReleaseScope scope;
    CTestPlugIn plugIn(NewInstanceCConvReverbShell(), 8);
    const auto ask = [&](long lID, long lSub = 0) { return plugIn->GetProperty(MakeCompletePropertyID(lID, lSub)); };
    // Copies the values, four bytes each, so that the result no longer depends on the property it
    // came from.
    const auto floats = [](void const* pCurve, char const* pKey) {
        auto const* const pData = KolxCast<__KolxData>(KolxCast<__KolxDictionary>(pCurve)->Get(pKey));
        auto const* const p = reinterpret_cast<float const*>(pData->Bytes());
        return std::vector<float>(p, p + pData->Length() / 4);
    };
    CHECK(LongFromKolxNumber(ask(1000)) == 1);
    const struct
    {
        long m_lID, m_lSub;
        float m_fFirst, m_fLast;
        size_t m_uPoints;
    } aCurves[] = {
        { 1011, 0, 0.0f, 1.0f, 500 },
        { 1011, 1, 1.0f, 0.0f, 500 },
        { 1012, 0, 0.0f, 1.0f, 400 },
        { 1012, 1, 0.0f, 1.0f, 400 },
    };
    // The sub ID picks one of two curves with the same ID. The fade of 1011 runs up for 0 and down
    // for 1, whereas both curves of 1012 go up.
    for (const auto& c : aCurves) {
        CAPTURE(c.m_lID);
        const std::vector<float> v = floats(ask(c.m_lID, c.m_lSub), "curveY");
        REQUIRE(v.size() == c.m_uPoints);
        CHECK(v.front() == c.m_fFirst);
        CHECK(v.back() == c.m_fLast);
    }

    const std::string sURL = "file://" + std::string(WriteResponse(folder, 2, {}).GetPath()); // 1000 frames
    plugIn->SetProperty(MakePropertyID(1003), KolxLend(KolxStringCreate(sURL)));
    plugIn->Reset(); // waits for the response
    plugIn->Idle();
    CHECK(LongFromKolxNumber(ask(1000)) == 0);
    auto const* const pFile = KolxCast<__KolxDictionary>(ask(1002));
    CHECK(KolxCast<__KolxString>(pFile->Get("fileName"))->Text() == "response");
    CHECK(KolxCast<__KolxString>(pFile->Get("fileMode"))->Text() == "Stereo");
    // In seconds: 1000 frames at 48 kHz are 1 / 48, about 20.8 ms.
    CHECK(DoubleFromKolxNumber(ask(1007)) == doctest::Approx(1.0 / 48.0));
    plugIn->CtrlSetValue(kPreDelay, 500.0f);
    // The pre-delay of 500 ms makes 24000 frames, to which the 1000 of the response are added.
    CHECK(plugIn->GetRegionGate() == 25000); // so long hosts let it play on
    const std::vector<float> vLeft = floats(ask(1013), "curveYpos"), vRight = floats(ask(1014), "curveYneg");
    // The heights keep the ratio of the impulses, 0.1 to 0.2, with the louder one drawn at 0.5.
    CHECK(vLeft[10] == 0.25f); // the impulses at frame 5, one above the line and one below
    CHECK(vRight[10] == -0.5f);
    auto const* const pAxis = KolxCast<__KolxDictionary>(ask(1016)); // 20.8 ms
    auto const* const pLines = KolxCast<__KolxArray>(pAxis->Get("lines"));
    REQUIRE(pLines->Count() == 12);
    // A line is given as its share of the axis, here 2 ms of 20.83 ms. The same number object is
    // the key to its label, so look the label up with the entry of the array.
    void const* const pSecond = pLines->At(1);
    CHECK(DoubleFromKolxNumber(pSecond) == doctest::Approx(2.0 / 20.8333));
    CHECK(KolxCast<__KolxString>(KolxCast<__KolxDictionary>(pAxis->Get("labels"))->Get(pSecond))->Text() == "2.0");
}

TEST_CASE("Space Jigsaw: editors hear that the host has turned a parameter, and not of what they turn themselves")
{
    // Counts the one code that tells of a changed parameter and ignores all others. It is declared
    // before the plug-in, which keeps its address.
    struct CUser : VXPlugInUser
    {
        void Notified(long lCode, void const*) override { m_iTimes += lCode == 1009; }
        int m_iTimes = 0;
    } user;
    CTestPlugIn plugIn(NewInstanceCConvReverbShell());
    plugIn->ConnectUser(&user, true);
    // The first change comes from automation and must be reported. The second goes through the
    // call that editors use and must leave the count at 1.
    plugIn->CtrlSetFaderPosition(kWet, 5, kSourceAutomation);
    plugIn->UserIdle();
    CHECK(user.m_iTimes == 1);
    plugIn->SetParameterPositionValue(kWet, 6);
    plugIn->UserIdle();
    CHECK(user.m_iTimes == 1);
}

TEST_CASE("Space Jigsaw: renders wait for their response, are the same every time, and play on when it is defective")
{
    const TFolder folder;
    const KolxReleaseScope scope;
    // Every render gets a new plug-in and the same input, so a difference between two of them can
    // only come from the file or the new length.
    const auto render = [&](std::string const& sFile, float fLength) {
        CTestPlugIn plugIn(NewInstanceCConvReverbShell(), 8);
        plugIn->SetValueForKey(KolxLend(KolxStringCreate("OfflineRendering")), kKolxTrue);
        plugIn.Run(512);
        CHECK(plugIn->GetRegionGate() > 96000); // before any idle call; the preset lasts for more than 2 s
        if (!sFile.empty())
            plugIn->SetProperty(MakePropertyID(1003), KolxLend(KolxStringCreate("file://" + sFile)));
        TSound sound(1);
        for (int i = 0; i < 40; ++i) {
            // The length changes in the middle of the render. Unless the plug-in waits for the new
            // response, the block at which it starts would vary from one render to the next.
            if (i == 20)
                plugIn->CtrlSetValue(kLength, fLength);
            // The seed depends on the block, so the noise goes on changing but is the same in each
            // render.
            for (auto& v : plugIn.m_vIn)
                std::ranges::copy(Noise(512, 0.2f, uint32_t(i + 1)), v.begin());
            plugIn.Run(512);
            plugIn->Idle();
            sound[0].insert(sound[0].end(), plugIn.m_vOut[0].begin(), plugIn.m_vOut[0].end());
        }
        // The mode still says 1, even after a file that can't be read, so the synthesized response
        // goes on playing.
        CHECK(plugIn->CtrlValue(kMode) == 1.0f);
        return sound;
    };
    const TSound sound = render("", 0.5f);
    CHECK(render("", 0.5f) == sound);
    CHECK(Difference(render("", 1.0f), sound) > 0.01f);
    const std::string sBroken = (folder.m_Path / "broken.wav").string();
    // The temporary stream closes at the end of this line, so the file is complete before the
    // render opens it.
    std::ofstream(sBroken) << "no sound";
    CHECK(Peak(render(sBroken, 0.5f)) > 0.01f);
}

TEST_CASE("Space Jigsaw: the host hears once that a response can't be read, not with each turn of a knob")
{
    const KolxReleaseScope scope;
    struct CNoticeHost : CTestHost
    {
        void Notice(int) override { ++m_iNotices; }
        int m_iNotices = 0;
    } host;
    const TTempSoundFile file(Noise(96000, 0.1f));
    CTestPlugIn plugIn(NewInstanceCConvReverbShell(), 8);
    plugIn->SetHost(&host);
    plugIn->SetValueForKey(KolxLend(KolxStringCreate("OfflineRendering")), kKolxTrue); // waits for each response
    const auto play = [&] {
        plugIn.Run(512);
        plugIn->Idle();
        return host.m_iNotices;
    };
    const auto load = [&] {
        plugIn->SetProperty(MakePropertyID(1003), KolxLend(KolxStringCreate("file://" + file.m_sPath)));
        return play();
    };
    // The file has 96000 frames of four bytes, 384000 in all, so reading fails after some three
    // quarters of it.
    s_lDriveFails = 300000;
    CHECK(load() == 1);
    // Works on the same damaged response again, which must not bring a second notice.
    plugIn->CtrlSetValue(kVolAttack, 20.0f);
    CHECK(play() == 1);
    // A load that succeeds adds no notice, but it ends the silence: the next failure is reported
    // again and makes it 2.
    s_lDriveFails = kNeverFails;
    CHECK(load() == 1);
    s_lDriveFails = 300000;
    CHECK(load() == 2);
    s_lDriveFails = kNeverFails;
}

TEST_CASE("Space Jigsaw: settings of all versions")
{
    // Version 0 splits off a negative pre-delay and makes it the offset. The stored offset of -7
    // counts for 4 and 6 but not for 0 and 1. The stored size of 50 counts only for 6, and the
    // others take 100 times the quality, so quality 2 gives 200.
    const struct { int m_iVersion; float m_fPreDelay, m_fQuality, m_fPreDelayAfter, m_fOffsetAfter, m_fSizeAfter; } aCases[] = {
        { 0, -20.0f, 1.0f, 0.0f,  -20.0f, 100.0f },
        { 1, 20.0f,  2.0f, 20.0f, 0.0f,   200.0f },
        { 4, 20.0f,  2.0f, 20.0f, -7.0f,  200.0f },
        { 6, 20.0f,  2.0f, 20.0f, -7.0f,  50.0f },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_iVersion);
        CTestPlugIn plugIn(NewInstanceCConvReverbShell());
        TConvReverbRecord record;
        // A complete record from the plug-in is the base, so that only the version and the four
        // values below differ from the presets.
        REQUIRE(plugIn->GetSettings(&record, nullptr) == long(sizeof record));
        record.m_Header.version = uint16_t(c.m_iVersion);
        *record.Value(kPreDelay) = c.m_fPreDelay;
        *record.Value(kQuality) = c.m_fQuality;
        *record.Value(kOffset) = -7.0f;
        *record.Value(kSize) = 50.0f;
        REQUIRE(plugIn->SetSettings(&record, long(sizeof record), 0, nullptr) == 0);
        CHECK(plugIn->CtrlValue(kPreDelay) == c.m_fPreDelayAfter);
        CHECK(plugIn->CtrlValue(kOffset) == doctest::Approx(c.m_fOffsetAfter));
        CHECK(plugIn->CtrlValue(kSize) == doctest::Approx(c.m_fSizeAfter).epsilon(0.02));
        CHECK(plugIn->CtrlValue(kMode) == 1.0f);
    }
    // Written in the other byte order
    CTestPlugIn first(NewInstanceCConvReverbShell()), second(NewInstanceCConvReverbShell());
    TConvReverbRecord record;
    // Moves some controls off their presets, or the second plug-in would match the first without
    // having read anything.
    for (int i : { kVolInit, kDefinition, kLowCutFreq })
        first->CtrlSetFaderPosition(i, 7, kSourceUser);
    first->GetSettings(&record, nullptr);
    // Turns round the bytes of each 32-bit word in place, so it suits only parts made up entirely
    // of such words.
    const auto swap = [](auto& part) {
        auto* const p = reinterpret_cast<uint32_t*>(&part);
        std::transform(p, p + sizeof part / 4, p, [](uint32_t u) { return __builtin_bswap32(u); });
    };
    // The copy is needed because the version has only 16 bits and the subtype keeps its order.
    // Turning the header word by word garbles both, so they are set again from here.
    const tSetHeader header = record.m_Header;
    swap(record.m_Header);
    record.m_Header.version = __builtin_bswap16(header.version);
    record.m_Header.swapped = 1;
    record.m_Header.subType = header.subType;
    // Each part of numbers is turned on its own. The path is left out, since text has no byte
    // order.
    swap(record.m_uMode);
    swap(record.m_afValues);
    swap(record.m_iSeed);
    swap(record.m_afWaiting);
    swap(record.m_iReferenceSize);
    swap(record.m_afValues63);
    swap(record.m_afWaiting63);
    swap(record.m_afValues85);
    swap(record.m_afWaiting85);
    CHECK(second->SetSettings(&record, long(sizeof record), 0, nullptr) == 0);
    for (int i = 1; i < kNumConvParams; ++i)
        CHECK(first->CtrlValue(i) == second->CtrlValue(i));

    // One that ends early, whatever its version says, leaves the rest at the presets
    CTestPlugIn plugIn(NewInstanceCConvReverbShell());
    // Without a buffer, GetSettings only returns the size that it needs.
    std::vector<char> v(size_t(plugIn->GetSettings(nullptr, nullptr)));
    plugIn->CtrlSetValue(kDefinition, 33.0f);
    plugIn->CtrlSetValue(kWet, -20.0f);
    plugIn->GetSettings(v.data(), nullptr);
    v.resize(1000);
    const uint32_t uSize = 1000;
    // The record starts with its own size, which has to match the shortened length.
    std::memcpy(v.data(), &uSize, 4);
    CHECK(plugIn->SetSettings(v.data(), 1000, 0, nullptr) == 0);
    CHECK(plugIn->CtrlValue(kWet) == -20.0f);
    // The value of kWet lies within the first 1000 bytes and is restored. That of kDefinition lies
    // behind them, so the 33 set above gives way to the preset of 0.
    CHECK(plugIn->CtrlValue(kDefinition) == 0.0f);
}
