#include "Material.h"
#include "TempSoundFile.h"
#include "analysis/transients/TransientService.h"
#include "platform/AudioChunks.h"
#include "platform/Collections.h"
#include "platform/Progress.h"
#include <cstring>
#include <doctest/doctest.h>

static constexpr float kFs = 48000.0f;
static const std::vector<float> kHits = Drums(120.0, kFs, { .m_dSeconds = 4.0, .m_fNoise = 0.001f }).m_vSound;

static std::vector<long> Positions(const CTransients& list)
{
    std::vector<long> v;
    for (const CTransient& t : list)
        v.push_back(+t.m_llPosition);
    return v;
}

TEST_CASE("Transients of a file: regions count from their start, and borders are always two")
{
    const TTempSoundFile file(kHits);
    VXDSPTransientService service(kFs, 16, 2.0f, 5000.0f, true, false);
    const CTransients all = service.TransientsFromFile(file.m_Ref, 0, 0, nullptr, nullptr, nullptr);
    CHECK(all.size() == 16);
    CHECK(all.m_iFromFile == 1);
    VXDSPTransientService later(kFs, 16, 2.0f, 5000.0f, true, true);
    const CTransients region = later.TransientsFromFile(file.m_Ref, 48000, 72000, nullptr, nullptr, nullptr);
    CHECK(+region.front().m_llPosition == 0);
    CHECK(+region.back().m_llPosition == 71999);
    for (const CTransient& t : region)
        if (t.m_llPosition > 0 && t.m_llPosition < 71999)
            CHECK(std::any_of(all.begin(), all.end(),
                              [&](auto& a) { return std::abs(a.m_llPosition - 48000 - t.m_llPosition) < 20; }));

    const TTempSoundFile tiny(std::vector<float>(1000, 0.1f));
    CHECK(Positions(later.TransientsFromFile(tiny.m_Ref, 0, 0, nullptr, nullptr, nullptr)) ==
          std::vector<long>{ 0, 999 });
    CHECK(service.GetBPM() > 0.0f);
    service.TransientsFromFile(file.m_Ref, 999999, 0, nullptr, nullptr, nullptr); // behind the end
    CHECK(service.GetBPM() == 0.0f);
    CHECK(service.TransientsFromFile(CFileRef("/nowhere.wav"), 0, 0, nullptr, nullptr, nullptr).empty());
}

TEST_CASE("Transients of a file: a cancelled analysis leaves the list as it was")
{
    const TTempSoundFile file(Drums(120.0, kFs, { .m_dSeconds = 20.0 }).m_vSound);
    VXDSPTransientService service(kFs, 16, 2.0f, 5000.0f, true, false);
    CTransients before{ { .m_llPosition = 7 } };
    service.SetList(before);
    service.CancelProcess();
    bool bCancelled = false;
    service.TransientsFromFile(file.m_Ref, 0, 0, KolxAdopt(KolxStringCreate("Transients")).Get(), &bCancelled, nullptr);
    CHECK(bCancelled);
    CHECK(Positions(service.GetList()) == std::vector<long>{ 7 });
    CHECK(OpenProgressIndicators().empty());
}

TEST_CASE("Transient chunk: comes back as it was, and keeps what others wrote into it")
{
    const TTempSoundFile file(kHits);
    VXDSPTransientService service(kFs, 16, 2.0f, 5000.0f, true, false);
    CHECK(VXDSPTransientServiceReadTransientsFromFileChunk(file.m_Ref).m_iMaterial == CTransients::kUnknown);
    CHECK(service.ReadChunk(file.m_Ref, 7) == 3);

    const CTransients found = service.TransientsFromFile(file.m_Ref, 0, 0, nullptr, nullptr, nullptr);
    REQUIRE(service.WriteChunk(file.m_Ref) == 0);
    CChunkData chunk;
    chunk.identifier = FourCC("TSXM");
    REQUIRE(CFileUtilReadData(file.m_Ref, chunk, "tsx", nullptr) == 0);
    CHECK(chunk.size == long(1024 + 36 * found.size()));
    chunk.data[1000] = 42; // free space
    chunk.data[8] = 99;    // a wrong count
    REQUIRE(CFileUtilAddData(file.m_Ref, chunk, "tsx", 0, nullptr) == 0);
    delete[] chunk.data;

    VXDSPTransientService other(kFs, 16, 2.0f, 5000.0f, true, false);
    REQUIRE(other.ReadChunk(file.m_Ref, 7) == 0);
    CHECK(other.GetBPM() == service.GetBPM());
    const CTransients read = VXDSPTransientServiceReadTransientsFromFileChunk(file.m_Ref);
    REQUIRE(read.size() == found.size());
    CHECK(std::memcmp(read.data(), found.data(), 36 * read.size()) == 0);
    CHECK(other.ReadChunk(file.m_Ref, 9) == 1);

    REQUIRE(other.WriteChunk(file.m_Ref) == 0);
    REQUIRE(CFileUtilReadData(file.m_Ref, chunk, "tsx", nullptr) == 0);
    CHECK(chunk.data[1000] == 42);
    delete[] chunk.data;
    CHECK(other.DeleteChunk(file.m_Ref) == 0);
    CHECK(other.ReadChunk(file.m_Ref, 7) == 3);
}

TEST_CASE("Hinted transients: lie just before the attack, however the sound comes")
{
    std::vector<float> vSound(size_t(3.0f * kFs));
    for (const double dTime : { 0.5, 1.2, 2.5 })
        AddNote(vSound, dTime, 0.4, 57.0, kFs);
    std::vector<double> vHints = { 0.505, 1.195, 2.5, 2.95, 9.0 }; // the last two: in silence, and behind the end
    const TTempSoundFile file(vSound);
    VXDSPTransientService service(kFs, 16, 2.0f, 5000.0f, true, false);
    const CTransients whole = service.TransientsFromFileWithHints(file.m_Ref, vHints);
    REQUIRE(whole.size() == 4);
    CHECK(std::abs(double(whole[3].m_llPosition) / double(kFs) - 2.95) < 0.021);
    for (size_t i = 0; i < 3; ++i) {
        const double dTime = double(whole[i].m_llPosition) / double(kFs), dAttack = std::round(vHints[i] * 10.0) / 10.0;
        CHECK(dTime > dAttack - 0.006);
        CHECK(dTime < dAttack + 0.002);
    }
    CHECK(Positions(service.TransientsFromFileWithHintsBlockProcessed(file.m_Ref, vHints)) == Positions(whole));
}

TEST_CASE("Transient editing")
{
    VXDSPTransientService service(kFs, 16, 2.0f, 5000.0f, true, false);
    service.Init(); // makes events of 50 ms: 2400 frames
    CTransients list;
    for (int i = 0; i < 5; ++i)
        list.push_back({ .m_llPosition = 10000 * (i + 1), .m_fStrength = 0.2f * float(5 - i) });

    SUBCASE("hiding goes from the weakest up, showing back")
    {
        const auto CountVisible = [&] {
            return std::count_if(list.begin(), list.end(), [](auto& t) { return t.IsVisible(); });
        };
        for (const long lVisible : { 4, 3, 2, 1 }) {
            CHECK(service.ModifyVisibility(list, -1, 0, 0) == -1);
            CHECK(CountVisible() == lVisible);
        }
        CHECK(service.ModifyVisibility(list, -1, 0, 0) == 0);
        CHECK(service.ModifyVisibility(list, 1, 0, 0) == 1);
        CHECK(CountVisible() == 2);
    }
    SUBCASE("dragging onto another one merges the two")
    {
        service.DragTransient(list, 20000, 30000);
        CHECK(Positions(list) == std::vector<long>{ 10000, 30000, 40000, 50000 });
        CHECK(list[1].IsEdited());
        service.DragTransient(list, 12345, 1); // there is none
        CHECK(list.size() == 4);
    }
    SUBCASE("placing takes a near one, if there is one")
    {
        service.PlaceTransient(list, 11000, true);
        service.PlaceTransient(list, 15000, true);
        CHECK(Positions(list) == std::vector<long>{ 11000, 15000, 20000, 30000, 40000, 50000 });
        CHECK(service.IndexOfClosestTr(list, 14000, -1) == 1);
        CHECK(service.NextVisibleTransientIndex(list, 30000, false) == 4);
        CHECK(service.NextVisibleTransientIndex(list, 30000, true) == 2);
    }
}
