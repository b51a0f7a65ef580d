/*
 * Plays loops through the elastic audio engines and checks which sound comes when. TLoopFile makes
 * a loop with a different tone on each of its four beats, LoopEngine puts it into an engine, and
 * ToneAt tells from the output which beat is heard at a position, so errors of timing, order and
 * pitch show up as a wrong index. Later cases change tempo, transposition or place between calls
 * of Render without a reset, so there the order of the calls and the positions handed to Render
 * are part of the test. Two cases use a marker map in place of a loop file.
 */
#include "Material.h"
#include "Stretched.h"
#include "TempSoundFile.h"
#include "analysis/stretch/FileData.h"
#include "analysis/stretch/StretchFeeder.h"
#include "platform/Collections.h"
#include <atomic>
#include <doctest/doctest.h>
#include <thread>

static constexpr long kBeat = 24000; // 120 beats a minute at 48 kHz

namespace {
// Two seconds, by default with a different tone on each beat
struct TLoopFile
{
    explicit TLoopFile(std::vector<float> v = {})
    {
        // An empty vector gets the tones 300, 500, 700 and 900 Hz, one beat each. One that already
        // has four beats, such as the noise used below, stays as it is.
        for (int i = 0; i < 4 && v.size() < size_t(4 * kBeat); ++i)
            for (float f : Sine(size_t(kBeat), 300.0f + 200.0f * float(i), 0.5f))
                v.push_back(f);
        m_vSound = v;
        // The sound file object is gone when the constructor ends, while m_pFile is played long
        // after that.
        const TTempSoundFile file(v);
        const FileDataUserInfo request = { .fBeats = 8.0f, // each counts twice
                                           .bLoadAlways = true,
                                           .Transients = { 0, kBeat, 2 * kBeat, 3 * kBeat } };
        CHECK(m_pFile->ReadFromFile(file.m_Ref, &request) == 0);
    }
    std::vector<float> m_vSound;
    std::shared_ptr<FileData> m_pFile = std::make_shared<FileData>();
};
} // namespace

// The engine gets a bare pointer to the file data, so the tests declare the loop before the engine
// and it is destroyed after it.
static CElasticAudio::TPtr LoopEngine(TLoopFile& loop, CElasticAudio::eElasticAudioType eType)
{
    auto pEngine = CElasticAudio::CreateElasticAudioUniquePtr(eType, false, 1, 512);
    pEngine->SetFileData(loop.m_pFile.get()); // before the rate: any order will do
    pEngine->SetSamplerate(48000.0);
    return pEngine;
}

// Which of the four tones sounds there; -1: none of them
static int ToneAt(const std::vector<float>& v, long lPosition, double dFs = 48000.0)
{
    // Reads 2400 frames from lPosition on, which have to lie within v. At 48 kHz that is a
    // twentieth of a second, in which each tone completes whole periods (300 Hz: 15), so the tones
    // don't disturb one another. Passing half the real rate as dFs looks for them an octave
    // higher.
    for (int i = 0; i < 4; ++i)
        if (std::abs(Partial(&v[size_t(lPosition)], 2400, (300.0 + 200.0 * i) / dFs)) > 0.1)
            return i;
    return -1;
}

TEST_CASE("Loops follow the tempo, with and without stretched copies")
{
    TLoopFile loop;
    for (auto eType : { CElasticAudio::eStretch, CElasticAudio::eSlice, CElasticAudio::eSliceDice })
        for (auto eMode : { PreRenderOff, PreRenderSynchronous })
            for (double dTempo : { 75.0, 120.0, 160.0 }) {
                CAPTURE(eType);
                CAPTURE(eMode);
                CAPTURE(dTempo);
                const auto pEngine = LoopEngine(loop, eType);
                pEngine->SetTransposeAndTempo(0.0, float(dTempo), eMode);
                pEngine->reset();
                // 38400 frames at tempo 75, 24000 at 120 and 18000 at 160.
                const double dBeat = double(kBeat) * 120.0 / dTempo;
                // Filled with 9.0 so that a frame the engine leaves out fails the check of the
                // peak below.
                TSound out(1, std::vector<float>(size_t(4.0 * dBeat), 9.0f));
                Render(*pEngine, out, 0, 512);
                for (int i = 0; i < 4; ++i) {
                    CHECK(ToneAt(out[0], long(dBeat * i) + 100) == i);
                    // The window of 2400 frames ends 200 frames before the next beat, so the tone
                    // has to last nearly to the end of its slice.
                    CHECK(ToneAt(out[0], long(dBeat * (i + 1)) - 2600) == i);
                }
                CHECK(Peak(out) < 0.8f);
                // Only a loop that gets longer has a copy made: 75 stretches by 1.6, while 120 and
                // 160 need none.
                CHECK((loop.m_pFile->PreRenders().Size() > 0) == (eMode == PreRenderSynchronous && dTempo < 120.0));
                if (dTempo == 160.0)
                    loop.m_pFile->JettisonUnusedPrerenderings();
                // The loop is shared by all rounds; copies left over from this one would spoil the
                // count in the next.
                loop.m_pFile->PreRenders().Clear();
            }
}

TEST_CASE("Stretching raises the peaks of a loud loop, and its copy has them, too")
{
    TSound aOut[2];
    for (int i = 0; i < 2; ++i) {
        // The second loop is ten times as loud as the first, which the comparison below relies on.
        TLoopFile loop(Noise(size_t(4 * kBeat), i ? 0.99f : 0.099f));
        const auto pEngine = LoopEngine(loop, CElasticAudio::eStretch);
        pEngine->SetTransposeAndTempo(0.0, 96.0f, PreRenderSynchronous);
        pEngine->reset();
        aOut[i] = TSound(1, std::vector<float>(size_t(4 * kBeat)));
        Render(*pEngine, aOut[i], 0, 512);
    }
    // Above full scale, so neither the copy nor the output may be clipped at 1.0.
    CHECK(Peak(aOut[1]) > 1.1f);
    // Ten times the quiet result has to equal the loud one; a limit reached only by the loud loop
    // would show here.
    CHECK(Largest(0, aOut[0][0].size(), [&](size_t i) { return aOut[1][0][i] - 10.0f * aOut[0][0][i]; }) < 0.001f);
}

TEST_CASE("Loops of another sample rate keep their pitch, and a stretch factor holds whatever is set after it")
{
    TLoopFile loop;
    for (double dFs : { 44100.0, 48000.0, 96000.0 })
        for (auto eType : { CElasticAudio::eStretch, CElasticAudio::eSliceDice }) {
            CAPTURE(dFs);
            CAPTURE(eType);
            const auto pEngine = LoopEngine(loop, eType);
            // Claims the factor as if its copy were already being made, so the engine has to
            // stretch while it plays.
            loop.m_pFile->PreRenders().Begin(2.0); // there will be no copy yet
            // Set before the rate and the file on purpose: neither of the later calls may put the
            // factor back.
            pEngine->SetTransposeAndStretchfactor(0.0, 2.0, PreRenderDefaultPriority);
            pEngine->SetSamplerate(dFs);
            pEngine->SetFileData(loop.m_pFile.get());
            pEngine->reset();
            TSound out(1, std::vector<float>(size_t(4.0 * dFs)));
            Render(*pEngine, out, 0, 512);
            for (int i = 0; i < 4; ++i)
                CHECK(ToneAt(out[0], long(dFs * (i + 0.4)), dFs) == i);
        }
}

TEST_CASE("A clip that is moved plays what lies at its new place, however slowly")
{
    TLoopFile loop;
    const auto pClip = std::make_shared<FileDataClip>();
    pClip->SetParent(loop.m_pFile.get());
    const auto pEngine = CElasticAudio::CreateElasticAudioUniquePtr(CElasticAudio::eSliceDice, false, 1, 512);
    pEngine->SetSamplerate(48000.0);
    // The second round moves the clip from beats 0 and 1 to beats 2 and 3. A copy rendered for the
    // old place must not be played, or tones 0 and 1 would be heard again.
    for (int iFirst : { 0, 2 }) {
        pClip->SetBias(2 * kBeat, iFirst * kBeat);
        pEngine->SetFileData(pClip.get());
        pEngine->SetTransposeAndTempo(0.0, 60.0f, PreRenderSynchronous);
        pEngine->reset();
        TSound out(1, std::vector<float>(size_t(4 * kBeat)));
        Render(*pEngine, out, 0, 512);
        // At tempo 60 a beat takes 48000 frames, so the two positions lie in the middle of the
        // clip's first and second beat.
        CHECK(ToneAt(out[0], kBeat) == iFirst);
        CHECK(ToneAt(out[0], 3 * kBeat) == iFirst + 1);
    }
    CHECK(pClip->SetParent(loop.m_pFile.get()));
    // Setting the parent, even the same one, drops the copies made from it before.
    CHECK(pClip->PreRenders().Size() == 0);
    CHECK(pClip->SetBias(2 * kBeat, 2 * kBeat)); // of the new file
}

TEST_CASE("Engines take a loop and play it while its transients are set")
{
    TLoopFile loop;
    std::atomic<bool> bDone{ false };
    // A new engine in each round, so that taking over the file data, and not only playing it,
    // coincides with a change of the transients.
    std::thread engines([&] {
        TSound out(1, std::vector<float>(2048));
        while (!bDone)
            Render(*LoopEngine(loop, CElasticAudio::eSlice), out, 0, 512);
    });
    for (long l = 0; l < 100000; ++l) {
        std::vector<long> v;
        // Between 0 and 39 transients, the last at 76000 at most, within the loop's 96000 frames;
        // the list is also empty at times.
        for (long i = 0; i < l % 40; ++i)
            v.push_back(2000 * i);
        loop.m_pFile->SetTransientVector(v);
    }
    bDone = true;
    // The thread uses loop and bDone by reference, so it has to end before they go.
    engines.join();
    CHECK(loop.m_pFile->IntegrityCheck());
}

TEST_CASE("Loops go on where they are when the tempo changes")
{
    TLoopFile loop;
    const auto pEngine = LoopEngine(loop, CElasticAudio::eSlice);
    pEngine->SetTransposeAndTempo(0.0, 120.0f, PreRenderOff);
    pEngine->reset();
    TSound first(1, std::vector<float>(size_t(kBeat + 4000))), then(1, std::vector<float>(size_t(2 * kBeat)));
    Render(*pEngine, first, 0, 500);
    // No reset here: the engine is 4000 frames into beat 1 and has to go on from there.
    pEngine->SetTransposeAndTempo(0.0, 240.0f, PreRenderOff);
    Render(*pEngine, then, kBeat + 3996, 500); // the host's clock has drifted: this is no jump
    CHECK(ToneAt(then[0], 100) == 1);
    // That slice keeps its old length and ends at 48000, which is 20000 frames into this buffer.
    CHECK(ToneAt(then[0], kBeat - 4000 - 2500) == 1); // the slice at hand as it began
    CHECK(ToneAt(then[0], kBeat - 4000 + 100) == 2);
    // Beat 2 is the first at the new tempo and takes 12000 frames, so beat 3 follows at 32000.
    CHECK(ToneAt(then[0], kBeat - 4000 + kBeat / 2 + 100) == 3);
    // A jump back to 0, unlike the four frames above, starts the loop over, now with 12000 frames
    // for each beat.
    Render(*pEngine, then, 0, 500); // from the start again
    for (int i = 0; i < 4; ++i)
        CHECK(ToneAt(then[0], i * kBeat / 2 + 100) == i);
}

TEST_CASE("A new tempo leaves the slice at hand as it is, also for engines that look ahead")
{
    TLoopFile loop;
    CQuillonLoopToWarpmarker map;
    map.setFiledata(loop.m_pFile.get(), 48000.0);
    for (double dTempo : { 120.0, 60.0, 30.0 }) { // 30 comes before 60 was heard
        map.setTempo(dTempo);
        // The later slice is asked for first, as by an engine that looks ahead. It takes the new
        // length at once (24000, 48000, 96000), while the first slice, still at hand, stays at
        // 24000.
        CHECK(map.RangeAt(double(kBeat + 100)).iWarpLength == long(120.0 / dTempo) * kBeat);
        CHECK(map.RangeAt(100.0).iWarpLength == kBeat);
    }
    map.Reset();
    // After Reset no slice is at hand, so the first one takes the current tempo, too: 120 / 30 = 4
    // beats.
    CHECK(map.RangeAt(100.0).iWarpLength == 4 * kBeat);
}

TEST_CASE("Changes on a beat are in time for it")
{
    const struct
    {
        double m_dFs;
        float m_fTempo;
        // 60 / 100 * 44100 = 26460 is exact. With 24001 the positions run ahead of the true beat
        // by one, two and three frames, and the change still has to take hold on the beat.
        long m_lBeat; // exactly, or a frame late each time
    } aCases[] = { { 48000.0, 120.0f, 24000 }, { 44100.0, 100.0f, 26460 }, { 48000.0, 120.0f, 24001 } };
    TLoopFile loop;
    for (auto eType : { CElasticAudio::eStretch, CElasticAudio::eSlice, CElasticAudio::eSliceDice })
        for (const auto& c : aCases)
            for (const unsigned uBlock : { 64u, 500u }) {
                CAPTURE(eType);
                CAPTURE(c.m_dFs);
                CAPTURE(uBlock);
                // Transposed by 12, the 300 Hz tone sounds at 600 Hz, and 600 / 48000 equals 300 /
                // 24000.
                const double dFs = c.m_dFs, dOctave = 0.5 * dFs; // a rate at which tones are an octave higher
                const auto pEngine = LoopEngine(loop, eType);
                pEngine->SetSamplerate(dFs);
                pEngine->SetTransposeAndTempo(12.0, c.m_fTempo, PreRenderOff);
                pEngine->reset();
                TSound beat(1, std::vector<float>(size_t(c.m_lBeat)));
                Render(*pEngine, beat, 0, uBlock);
                CHECK(ToneAt(beat[0], 100, dOctave) == 0);
                // Made exactly between two beats: 100 frames into the next one the old pitch must
                // be gone.
                pEngine->SetTransposeAndTempo(0.0, c.m_fTempo, PreRenderOff);
                Render(*pEngine, beat, c.m_lBeat, uBlock);
                CHECK(ToneAt(beat[0], 100, dFs) == 1);
                CHECK(ToneAt(beat[0], c.m_lBeat - 2500, dFs) == 1);
                pEngine->SetTransposeAndTempo(12.0, c.m_fTempo, PreRenderOff);
                Render(*pEngine, beat, 2 * c.m_lBeat, uBlock);
                CHECK(ToneAt(beat[0], 100, dOctave) == 2);
                // Here the new tempo belongs to the slice about to begin, not to the one just
                // finished, so beat 3 fills twice the frames.
                pEngine->SetTransposeAndTempo(12.0, 0.5f * c.m_fTempo, PreRenderOff);
                beat[0].resize(size_t(2 * c.m_lBeat));
                Render(*pEngine, beat, 3 * c.m_lBeat, uBlock);
                CHECK(ToneAt(beat[0], 100, dOctave) == 3);
                CHECK(ToneAt(beat[0], 2 * c.m_lBeat - 2500, dOctave) == 3);
            }
}

TEST_CASE("Loops play backwards as they do forwards")
{
    TLoopFile loop;
    for (float fTempo : { 120.0f, 100.0f, 70.0f, 150.0f }) {
        CAPTURE(fTempo);
        const size_t uFrames = size_t(4.0 * double(kBeat) * 120.0 / double(fTempo));
        TSound aOut[2] = { { std::vector<float>(uFrames) }, { std::vector<float>(uFrames) } };
        for (bool bReverse : { false, true }) {
            const auto pEngine = LoopEngine(loop, CElasticAudio::eSliceDice);
            // The copy is made in the background and may or may not be ready while the loop plays;
            // the order of the tones has to be right in both cases.
            pEngine->SetTransposeAndTempo(0.0, fTempo, PreRenderBackground);
            pEngine->SetReverseAudio(bReverse);
            pEngine->reset();
            Render(*pEngine, aOut[bReverse], 0, 512);
        }
        for (int i = 0; i < 4; ++i)
            CHECK(ToneAt(aOut[1][0], long(uFrames / 4) * i + 3000) == 3 - i);
    }
}

TEST_CASE("A host's own map hears that it is to be played backwards, and only that")
{
    struct TMap final : WarpMarkerProvider
    {
        long FillRangesForPosition(tMarkerRange* pRange, double dPosition, bool bReverse) override
        {
            ++m_aiAsked[bReverse];
            // Every 12000 frames of the source fill 24000 of the output: position 30000 gives i =
            // 1, source 12000 and output 24000.
            const int64_t i = int64_t(dPosition) / 24000;
            *pRange = { 12000 * i, 12000, 24000 * i, 24000 };
            return 0;
        }
        int m_aiAsked[2] = {};
    };
    for (auto eType : { CElasticAudio::eStretch, CElasticAudio::eSlice, CElasticAudio::eSliceDice }) {
        TMap map;
        TSource source({ Sine(96000, 480.0f, 0.5f) });
        const auto pEngine = MakeEngine(source, { .m_eType = eType, .m_pMap = &map, .m_uChannels = 1 });
        pEngine->SetTransposeAndTempo(0.0, 0.0f, PreRenderDefaultPriority);
        pEngine->SetReverseAudio(true);
        pEngine->reset();
        TSound out(1, std::vector<float>(60000));
        Render(*pEngine, out, 0, 512);
        // The inner parentheses are needed because doctest can't take apart an expression with &&.
        CHECK((map.m_aiAsked[true] > 0 && map.m_aiAsked[false] == 0));
    }
}

TEST_CASE("What fills a gap dies away, and the next slice comes at full level")
{
    TSource source({ Sine(96000, 480.0f, 0.5f) });
    // Stretched by 3.0, the first slice has 36000 frames to fill but only 12000 of sound; the gap
    // between them is what the decay acts on.
    CQuillonLoopHQWarpMarkerProvider map({ 0, 12000, 96000 }, 3.0);
    const auto pEngine = MakeEngine(source, { .m_eType = CElasticAudio::eSlice, .m_pMap = &map, .m_uChannels = 1 });
    REQUIRE(pEngine->propertyName(1) == "Decay");
    CHECK(pEngine->propertyValue(1) == "inf");
    CHECK(pEngine->propertyValueForPosition(1, 25) == "0.5");
    pEngine->propertySetPosition(1, 25);
    TSound out(1, std::vector<float>(40000));
    Render(*pEngine, out, 0, 512);
    CHECK(Peak(out[0], 5000, 11000) == doctest::Approx(0.5).epsilon(0.01));
    // 20 dB in half a second: a quarter of a second behind the slice's end it is 10 dB lower
    CHECK(Peak(out[0], 24000, 24200) == doctest::Approx(0.5 * std::pow(10.0, -0.5)).epsilon(0.06));
    // The second slice begins at 3 * 12000 = 36000 and must not inherit the decay.
    CHECK(Peak(out[0], 36000, 36500) == doctest::Approx(0.5).epsilon(0.01));

    pEngine->SetValueForKey(kKey_QuillonLoopNumberOfPreRenderedLoops, KolxAdopt(KolxNumberWithInt(100)).Get());
    // The limit is static, shared by all files, and a request for 100 leaves it at 3.
    CHECK(PreRenderInfo::__iMaxResults == 3);
}
