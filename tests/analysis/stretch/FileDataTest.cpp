/*
 * Checks reading, slicing and stretching of loop files against noise written to a temporary sound
 * file. TNoiseFile keeps the samples beside the file, so what read returns can be compared frame
 * by frame, and with noise a shift of one frame shows. The last case is a single sequence: which
 * stretched copies remain depends on those made before and on pPlayed still being held.
 */
#include "Sound.h"
#include "TempSoundFile.h"
#include "analysis/stretch/FileData.h"
#include "platform/Collections.h"
#include "platform/Hardware.h"
#include "platform/Notifications.h"
#include "platform/SystemServices.h"
#include <doctest/doctest.h>
#include <tuple>

// A stereo file of noise, 44.1 kHz
struct TNoiseFile
{
    // The vector holds two samples per frame. m_File is built from m_vSound, so m_vSound has to be
    // declared first.
    explicit TNoiseFile(size_t uFrames) : m_vSound(Noise(2 * uFrames, 0.5f)), m_File(m_vSound, 44100, 2) {}
    std::shared_ptr<FileData> Load(FileDataUserInfo request) const
    {
        request.bLoadAlways = true;
        auto p = std::make_shared<FileData>();
        CHECK(p->ReadFromFile(m_File.m_Ref, &request) == 0);
        return p;
    }
    std::vector<float> m_vSound;
    TTempSoundFile m_File;
};

TEST_CASE("Loop files: every form of storage reads the same, both ways")
{
    const TNoiseFile file(88200);
    for (int nStorage : { 0, 1, 2 }) {
        CAPTURE(nStorage);
        const auto p = file.Load({ .nStorage = nStorage });
        CHECK(p->IntegrityCheck());
        std::vector<float> vLeft(512), vRight(512, 9.0f);
        float* apTo[] = { vLeft.data(), vRight.data() };
        for (bool bReverse : { false, true }) {
            // Backwards, position i reads frame 99 - i, so in that direction, too, the sound ends
            // after 100 frames. The 9.0 in vRight shows whether the rest is overwritten with
            // silence.
            const size_t uStart = 88100; // 100 frames before the end
            CHECK(p->read(apTo, 2, uStart, 512, bReverse, false, nullptr));
            CHECK(Largest(0, 100, [&](size_t i) {
                      return vRight[i] - file.m_vSound[2 * (bReverse ? 88199 - uStart - i : uStart + i) + 1];
                  }) < 2e-5f);
            CHECK(Peak(vRight, 100) == 0.0f);
        }
        // A start right at the end fails but still clears the buffer: vLeft held noise from the
        // reads before.
        CHECK(!p->read(apTo, 2, 88200, 512));
        CHECK(Peak(vLeft) == 0.0f);
        p->Init();
        CHECK(p->IsEmpty() == false); // transients stay
        CHECK(!p->read(apTo, 2, 0, 512));
    }
    CHECK(std::make_shared<FileData>()->ReadFromFile(CFileRef("/nowhere.wav"), nullptr) == -50);
}

TEST_CASE("Loop files: 8 bits, and damaged samples, in every form of storage")
{
    const TNoiseFile file(88200);
    const auto pPlayed = file.Load({ .nStorage = 2 }); // the other files take over its name
    // Bits, sample written, sample expected: NAN and 1e30 have to come back as silence. The first
    // entry fixes the tuple type for the two bare braces.
    for (const auto& [iBits, fSample, fRead] : { std::tuple(8, 0.25f, 0.25f), { 32, NAN, 0.0f }, { 32, 1e30f, 0.0f } }) {
        CAudioFileIO io;
        io.CreateAndOpenChannels(file.m_File.m_Ref, 1, iBits, 44100, kAudioFileTypeWave);
        io.Write(std::vector<float>(44100, fSample).data(), 0, 44100);
        REQUIRE(io.Close() == 0);
        for (int nStorage : { 0, 1, 2 }) {
            CAPTURE(nStorage);
            std::vector<float> v(512);
            float* pTo = v.data();
            CHECK(file.Load({ .nStorage = nStorage })->read(&pTo, 1, 0, 512));
            // Approx adds 1 to the magnitude, so 0.25 may be off by 0.02 * 1.25 = 0.025, about
            // three 8-bit steps of 1/128.
            CHECK(v[100] == doctest::Approx(fRead).epsilon(0.02));
        }
    }
}

TEST_CASE("Loop files: transients in order, tempo, and parts of a file")
{
    const TNoiseFile file(88200);
    const auto p = file.Load({ .fBeats = 8.0f });
    CHECK(p->Transients() == std::vector<long>{ 0, 88200 });
    std::vector<long> v = { 5000, 1000, 1500, 87000 };
    p->SetTransientVector(v);
    // The list is sorted and gets 0 and the length as its ends. 1000 is too close to 0, and 87000,
    // 1200 frames before the end, too close to that; 1500 is far enough.
    CHECK(p->Transients() == std::vector<long>{ 0, 1500, 5000, 88200 });
    CHECK(p->IndexForTransientPos(4999, false) == 1);
    // Backwards the positions are mirrored: 88200 - 5000 = 83200 begins slice 1.
    CHECK(p->IndexForTransientPos(83200, true) == 1);
    CHECK(p->TransientPosForIndex(1, true) == 83200);
    // 88200 frames last two seconds; 8 beats count as 4, which makes 120 a minute.
    CHECK(p->FileTempo() == 120.0);
    CHECK(p->StretchFactorForTempo(60.0) == 2.0);

    const auto pClip = std::make_shared<FileDataClip>();
    CHECK(pClip->SetParent(p.get()));
    CHECK(pClip->SetBias(20000, 3000));
    // Counted from the clip's start: 5000 - 3000 = 2000, while 1500 lies before the clip and drops
    // out.
    CHECK(pClip->Transients() == std::vector<long>{ 0, 2000, 20000 });
    std::vector<float> vSound(512);
    float* pTo = vSound.data();
    CHECK(pClip->read(&pTo, 1, 19900, 512));
    // The clip's last frame, 19999, is frame 3000 + 19999 = 22999 of the file; behind it comes
    // silence, though the file goes on.
    CHECK(vSound[99] == file.m_vSound[2 * 22999]);
    CHECK(Peak(vSound, 100) == 0.0f);
    CHECK(pClip->read(&pTo, 1, 0, 512, true, false, nullptr));
    CHECK(vSound[0] == file.m_vSound[2 * 22999]);
    p->SetFileTempo(90.0);
    CHECK(pClip->FileTempo() == 90.0);
}

TEST_CASE("Loop files: stretched copies are made, kept while somebody plays them, and make room")
{
    const TNoiseFile file(44100);
    const auto p = file.Load({});
    CHECK(CreateTimeStretchOffLine(nullptr, 2.0, 2) == -1);
    CHECK(CreateTimeStretchOffLine(p.get(), 2.0, 1) == -1);
    p->PreRender(2.0, 2.0, 0.0, PreRenderSynchronous);
    // The second argument acts as a tolerance: 2.0 is 0.5 away from 1.5, but 1.0 away from 1.0,
    // which is more than 0.9.
    TPreRender pPlayed = p->PreRenders().Find(1.5, 1.5);
    REQUIRE(pPlayed);
    CHECK(pPlayed->NumFrames() == 88200);
    CHECK(pPlayed->Channels()[0].back() == 0); // it fades out
    CHECK(!p->PreRenders().Find(1.0, 0.9));

    for (double dFactor : { 1.1, 1.2 })
        p->PreRender(dFactor, dFactor, 0.0, PreRenderSynchronous);
    Semaphore done(0);
    p->PreRender(1.3, 1.3, 0.0, PreRenderHighPriority, &done,
                 [](void* pDone) { static_cast<Semaphore*>(pDone)->Post(); });
    done.Wait();
    // The fourth copy pushes out 1.1 and not the older 2.0, because pPlayed still holds that one.
    CHECK(!p->PreRenders().Find(1.1, 0.0));
    CHECK(p->PreRenders().Find(1.3, 0.0));
    CHECK(p->PreRenders().Find(2.0, 0.0) == pPlayed);
    auto pLevel = KolxAdopt(__KolxDictionary::CreateMutable());
    pLevel->Put(kMemoryNotificationLevel, KolxNumberWithInt(1));
    KolxNotificationCenter::Default().Post(kMemoryNotification, nullptr, pLevel.Get());
    CHECK(p->PreRenders().Size() == 1);
    CHECK(p->PreRenders().Find(2.0, 0.0) == pPlayed);
    // Nobody waits for this copy, so Init has to cope with a job that may not be finished.
    p->PreRender(1.7, 1.7, 0.0, PreRenderHighPriority);
    p->Init();
    CHECK(p->PreRenders().Size() == 0);
    CHECK(p->PreRenders().Begin(1.7)); // nobody makes it any more
    CHECK(pPlayed->NumFrames() == 88200);
}
