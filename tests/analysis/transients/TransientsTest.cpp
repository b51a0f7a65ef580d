#include "Material.h"
#include "analysis/transients/BPMCounterService.h"
#include "analysis/transients/TransientService.h"
#include <doctest/doctest.h>
#include <string>

static constexpr float kFs = 48000.0f;

struct TPattern
{
    char const* m_pName;
    TRhythm (*m_pfnMake)(double dBpm, float fFs, const TRhythmSettings& s);
    TRhythmSettings m_Settings;
};
static const TPattern kPatterns[] = {
    { "clicks",                    Clicks, { .m_dSeconds = 12.0, .m_fNoise = 0.001f } },
    { "drums",                     Drums,  { .m_dSeconds = 12.0, .m_fNoise = 0.001f } },
    { "swing",                     Drums,  { .m_dSeconds = 15.0, .m_dSwing = 0.62, .m_fNoise = 0.001f } },
    { "loose drums above noise",   Drums,  { .m_dSeconds = 20.0, .m_dSwing = 0.62, .m_fNoise = 0.01f, .m_dLoose = 0.005 } },
};

// How many of the places were found within a few milliseconds
static long CountFound(const std::vector<double>& vPlaces, const CTransients& list, double dWithin)
{
    return std::count_if(vPlaces.begin(), vPlaces.end(), [&](double dPlace) {
        return std::any_of(list.begin(), list.end(), [&](const CTransient& t) {
            return std::abs(double(t.m_llPosition) / double(kFs) - dPlace) < dWithin;
        });
    });
}

TEST_CASE("Transients: every hit is found within a millisecond, and nothing else")
{
    for (const TPattern& pattern : kPatterns)
        for (const double dBpm : { 60.0, 110.0, 200.0 }) {
            CAPTURE(pattern.m_pName);
            CAPTURE(dBpm);
            const TRhythm rhythm = pattern.m_pfnMake(dBpm, kFs, pattern.m_Settings);
            VXDSPTransientService service(kFs, 16, 2.0f, 5000.0f, true, false);
            service.ProcessAll(rhythm.m_vSound.data(), (long long)(rhythm.m_vSound.size()));
            const CTransients list = service.GetList();
            CHECK(list.size() == rhythm.m_vOnsets.size());
            CHECK(CountFound(rhythm.m_vOnsets, list, 0.001) == long(rhythm.m_vOnsets.size()));
            CHECK(list.m_iMaterial == CTransients::kPercussive);
        }
}

TEST_CASE("Transients: a detector with a short lock hears every hit at any sample rate")
{
    for (const float fFs : { 8000.0f, 16000.0f, 22050.0f, 48000.0f, 192000.0f })
        for (const float fLockMs : { 10.0f, 100.0f }) {
            CAPTURE(fFs);
            CAPTURE(fLockMs);
            const TRhythm rhythm = Clicks(120.0, fFs);
            std::vector<float> v = rhythm.m_vSound;
            CProcData data(512, fFs, 16L);
            CTransientDetect detector(data, 0, true, 0.0f, true, false);
            detector.SetTimeLock(fLockMs, fLockMs, 1.0f);
            size_t uFound = 0;
            for (long l = 0; l + 512 <= long(v.size()); l += 512) {
                data.BeginBlock(512, l);
                detector.SetInput(0, v.data() + l);
                detector.Process();
                uFound += detector.GetTransients(-1, true)->size();
            }
            CHECK(uFound == rhythm.m_vOnsets.size());
        }
}

TEST_CASE("Transient service: a single hit has full strength, with bands and without")
{
    std::vector<float> v(96000);
    AddHit(v, 0.3, 48000.0f, 0.3f, 200.0f, 0.3f, 0.05, 3);
    for (const long lBands : { 0L, 8L }) {
        VXDSPTransientService service(48000.0f, lBands, 1.0f, 12000.0f, true, false);
        service.Init();
        service.ProcessAll(v.data(), 96000);
        REQUIRE(service.GetList().size() == 1);
        CHECK(service.GetList()[0].m_fStrength == doctest::Approx(1.0f));
    }
}

// What a live detector shows, in blocks of one length
static std::vector<float> Shown(const std::vector<float>& vSound, long lBlock)
{
    CProcData data(lBlock, kFs, 16L);
    CBPMDetector detector(data, 8, false, 2.0f, true);
    std::vector<float> v = vSound, vShown;
    for (long l = 0; l + lBlock <= long(v.size()); l += lBlock) {
        data.BeginBlock(lBlock, l);
        detector.SetInput(0, v.data() + l);
        detector.ProcessTransient(nullptr, true);
        if (vShown.empty() || vShown.back() != detector.GetBPM())
            vShown.push_back(detector.GetBPM());
    }
    return vShown;
}

TEST_CASE("Tempo: from 60 to 200 beats a minute, told in its octave from 70 on")
{
    for (const TPattern& pattern : kPatterns)
        for (double dBpm = 60.0; dBpm <= 200.0; dBpm += 14.0) {
            CAPTURE(pattern.m_pName);
            CAPTURE(dBpm);
            TRhythm rhythm = pattern.m_pfnMake(dBpm, kFs, pattern.m_Settings);
            VXDSPBPMCounterService counter(long(rhythm.m_vSound.size()), kFs, rhythm.m_vSound.data(), nullptr, 1024);
            const double dShown = double(counter.GetDisplayBPM());
            const double dOctave = dShown > 0.0 ? std::round(std::log2(dShown / dBpm)) : 9.0;
            CHECK(std::abs(dOctave) <= 1.0);
            CHECK(dShown == doctest::Approx(dBpm * std::exp2(dOctave)).epsilon(0.005));
        }
}

// Each chord's bands swell in steps of their own
TEST_CASE("Tempo: chords and lines have one, too, and the pieces in which they come change nothing")
{
    for (const double dBpm : { 80.0, 104.0, 126.0, 138.0 })
        for (const std::vector<int>& vNotes : { std::vector{ 48, 55, 64 }, { 45, 52 } }) {
            CAPTURE(dBpm);
            CAPTURE(vNotes.size());
            std::vector<float> v(size_t(16.0f * kFs));
            for (int i = 0; 0.3 + 60.0 / dBpm * i < 16.0; ++i)
                for (int iNote : vNotes)
                    AddNote(v, 0.1 + 60.0 / dBpm * i, 66.0 / dBpm, iNote + i % 5, kFs, 0.15f);
            VXDSPTransientService service(kFs, 16, 2.0f, 5000.0f, true, false);
            service.ProcessAll(v.data(), (long long)(v.size()));
            float fConfidence = 0.0f;
            const double dOctaves = std::log2(double(service.GetMostConfidentBPM(fConfidence)) / dBpm);
            CHECK(std::abs(dOctaves - std::round(dOctaves)) < 0.005);
            CHECK(fConfidence > 0.3f);
            const size_t uFound = service.GetList().size();
            service.Reset();
            service.Process(v.data(), (long long)(v.size()), nullptr);
            service.FinalProcess();
            CHECK(service.GetList().size() == uFound);
        }
}

TEST_CASE("Tempo: the host's blocks change nothing")
{
    const std::vector<float> vSound = Drums(126.0, kFs, kPatterns[3].m_Settings).m_vSound;
    const std::vector<float> vShown = Shown(vSound, 64);
    CHECK(vShown.size() > 2);
    for (const long lBlock : { 500L, 8192L })
        CHECK(Shown(vSound, lBlock).back() == doctest::Approx(vShown.back()).epsilon(0.001));
}

TEST_CASE("Tempo: what has no beat has none")
{
    std::vector<float> vSilence(size_t(3.0f * kFs));
    VXDSPBPMCounterService silence(long(vSilence.size()), kFs, vSilence.data(), nullptr, 512);
    VXDSPBPMCounterService nothing(0, kFs, nullptr, nullptr, 512);
    for (VXDSPBPMCounterService* p : { &silence, &nothing }) {
        float fConfidence = 0.0f;
        CHECK(p->GetMostConfidentBPM(fConfidence) == 0.0f);
        CHECK(p->GetDisplayBPM() == 0.0f);
        CHECK(p->TotalJitter() == 0.0f);
    }
}

TEST_CASE("Taps: three in a row make a tempo, uneven ones don't")
{
    const struct
    {
        char const* m_pName;
        std::vector<double> m_vTaps;
        float m_fBPM;
    } aCases[] = {
        { "even", { 0.5, 1.0, 1.5, 2.0 }, 120.0f },
        { "only two", { 0.5, 1.0 }, 0.0f },
        { "one too late", { 0.5, 1.0, 1.8 }, 0.0f },
        { "after a break", { 0.5, 5.0, 5.5 }, 0.0f },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_pName);
        std::vector<float> vSound(size_t(7.0f * kFs));
        for (const double dTap : c.m_vTaps)
            AddHit(vSound, dTap, kFs, 0.7f, 1000.0f, 0.2f, 0.01, 3);
        VXDSPTransientService service(kFs, 16, 2.0f, 5000.0f, true, false);
        service.TapTempoAnalysis(0, vSound.data(), (long long)(vSound.size()));
        const CTransients taps = service.TapTempoList();
        CHECK((taps.empty() ? 0.0f : +taps.back().m_fStrength) == doctest::Approx(c.m_fBPM).epsilon(0.002));
    }
}

TEST_CASE("Taps: count again where the song was wound back")
{
    std::vector<float> vSound(size_t(3.0f * kFs));
    for (const double dTap : { 0.5, 1.0, 1.5, 2.0 })
        AddHit(vSound, dTap, kFs, 0.7f, 1000.0f, 0.2f, 0.01, 3);
    VXDSPTransientService service(kFs, 16, 2.0f, 5000.0f, true, false);
    for (const long long llPosition : { 1440000LL, 384000LL }) {
        service.TapTempoAnalysis(llPosition, vSound.data(), (long long)(vSound.size()));
        CHECK(service.TapTempoList().size() == 1);
    }
}

TEST_CASE("Transient service: a list of the host's ends the sound before it, and an analysis that ends twice is the same")
{
    std::vector<float> v(size_t(3.0f * kFs));
    for (int i = 0; i < 6; ++i)
        AddHit(v, 0.2 + 0.4 * i, kFs, 0.5f, 200.0f, 0.3f, i < 5 ? 0.05 : 0.8, 3); // the last one rings
    VXDSPTransientService service(kFs, 16, 2.0f, 5000.0f, true, false);
    const auto strengths = [&] {
        std::vector<float> vStrengths;
        for (const CTransient& t : service.GetList())
            vStrengths.push_back(t.m_fStrength);
        return vStrengths;
    };
    service.ProcessAll(v.data(), (long long)(v.size()));
    const std::vector<float> vFirst = strengths();
    service.FinalProcess();
    CHECK(strengths() == vFirst);
    service.SetList(*service.GetListPointer());
    CHECK(strengths() == vFirst);
    service.Process(v.data(), (long long)(v.size()), nullptr);
    service.FinalProcess();
    CHECK(strengths() == vFirst);
}

TEST_CASE("Transients: a used detector cuts where a new one does")
{
    std::vector<float> vLoud = Noise(size_t(kFs), 0.9f), vSoft = Noise(size_t(kFs), 0.002f, 5);
    AddNote(vSoft, 0.1, 0.5, 50.0, kFs, 0.02f);
    CProcData data(512, kFs, 16L);
    CTransientDetect used(data, 4, true, 0.0f, true, false), fresh(data, 4, true, 0.0f, true, false);
    const auto cuts = [&](CTransientDetect& detector, std::vector<float>& v) {
        std::vector<int> vCuts;
        for (long l = 0; l + 512 <= long(v.size()); l += 512) {
            data.BeginBlock(512, l);
            detector.SetInput(0, v.data() + l);
            detector.Process();
            for (const CTransient& t : *detector.GetTransients(-1, true))
                vCuts.push_back(t.m_iSliceOffset);
        }
        return vCuts;
    };
    cuts(used, vLoud);
    used.Reset();
    const std::vector<int> vFresh = cuts(fresh, vSoft);
    CHECK(!vFresh.empty());
    CHECK(cuts(used, vSoft) == vFresh);
}

TEST_CASE("Transient service: one long call, many short ones and a second run give the same")
{
    const TRhythm rhythm = Drums(100.0, kFs, { .m_dSeconds = 65.0, .m_fNoise = 0.003f });
    const long long llFrames = (long long)(rhythm.m_vSound.size());
    VXDSPTransientService service(kFs, 16, 2.0f, 5000.0f, true, false);
    service.ProcessAll(rhythm.m_vSound.data(), llFrames);
    const CTransients pieces = service.GetList();
    const float fBPM = service.GetBPM();
    for (int i = 0; i < 2; ++i) {
        service.Reset();
        service.Process(rhythm.m_vSound.data(), llFrames, nullptr); // more than a minute: in threads
        service.FinalProcess();
        REQUIRE(service.GetList().size() == pieces.size());
        for (size_t t = 0; t < pieces.size(); ++t)
            CHECK(+service.GetList()[t].m_llPosition == +pieces[t].m_llPosition);
        CHECK(service.GetBPM() == fBPM);
    }
    CHECK(fBPM == doctest::Approx(100.0f).epsilon(0.001));
}

TEST_CASE("Transients: long, soft notes are no hits, also for a service that has heard nothing yet")
{
    VXDSPTransientService service(kFs, 16, 2.0f, 5000.0f, true, false);
    CTransients notes(2, { .m_fStrength = 0.4f, .m_uLength = 800000 });
    CHECK(!service.IsPercussive(notes));
    service.Init();
    CHECK(!service.IsPercussive(notes));
}
