/*
 * Renders known sounds through nine kinds of stretching engine and checks what comes out. A test
 * fills a source, describes the time map by a provider that answers which source range belongs to
 * an output position, and renders either at once or block by block with one engine, so that its
 * state carries over changes. Results are compared with the source or another rendering, measured
 * at one frequency, or searched for sharp bends, which betray clicks. The table of types sets how
 * exact a copy must be and which types take part in the tests of pitch. Maps and sources are used
 * by reference, so tests change them between renderings.
 */
#include "Material.h"
#include "Stretched.h"
#include "analysis/notes/NoteManipulator.h"
#include "platform/VectorDSP.h"
#include <doctest/doctest.h>
#include <stdexcept>
#include <string>

using TType = CElasticAudio::eElasticAudioType;
static constexpr double kFs = 48000.0;

static const struct
{
    // The longest names have 15 characters and fill the array with their terminator. A longer one
    // doesn't compile unless the array grows.
    char m_acName[16];
    TType m_eType;
    // Selects the types for the tests that measure pitch or level of a stretched tone; the others
    // are skipped there.
    bool m_bKeepsPitch;
    // The checks use "not greater than", so 0.0 demands that the samples are equal and not just
    // close.
    float m_fCopy; // how close an unstretched source comes back
} kTypes[] = {
    { "slices, loops", CElasticAudio::eStretch, false, 0.0f },
    { "tape", CElasticAudio::eResample, false, 0.0f },
    { "slices", CElasticAudio::eSlice, false, 0.0f },
    { "grains", CElasticAudio::eVozaruziz, false, 1e-6f },
    { "phase vocoder", CElasticAudio::ePhaseVocoder, true, 1e-6f },
    { "one voice", CElasticAudio::eMonophonic, true, 0.0f },
    { "slices of loops", CElasticAudio::eSliceDice, false, 0.0f },
    { "notes", CElasticAudio::ePliantPitch, true, 1e-4f },
    { "notes, spectral", CElasticAudio::ePliantPitch_PV, false, 1e-6f },
};

namespace {
// A part of the source that repeats for ever
struct TLoop final : WarpMarkerProvider
{
    TLoop(int64_t iLength, int64_t iWarped, int64_t iStart = 0, bool bTransients = false)
        : m_iLength(iLength), m_iWarped(iWarped), m_iStart(iStart), m_bTransients(bTransients)
    {}
    long FillRangesForPosition(tMarkerRange* p, double dPosition, bool) override
    {
        // The range holds the start and length in the source, then the start and length in the
        // output, then two flags. With a warped length of 30000, position 80000 is in pass 2,
        // which starts at 60000.
        const int64_t iPass = int64_t(dPosition) / m_iWarped;
        *p = { m_iStart, m_iLength, iPass * m_iWarped, m_iWarped, m_bTransients, m_bTransients };
        return 0;
    }
    int64_t m_iLength, m_iWarped, m_iStart;
    bool m_bTransients;
};

// The same with new tempi while it plays
struct TLiveLoop final : WarpMarkerProvider
{
    void SetFactor(double dFactor, int64_t iNow)
    {
        // The source place has to be read from the old map, before the next lines replace it. That
        // place then stays where it is and only what follows is stretched: going from factor 1 to
        // 2 at frame 9500 leaves 14500 source frames that last 29000, and later passes last 48000.
        const int64_t iPlace = std::llround(RangeAt(double(iNow)).OriginalPosForWarpPos(double(iNow)));
        m_First = { iPlace, kLength - iPlace, iNow, std::llround(double(kLength - iPlace) * dFactor), false, false };
        m_iWarped = std::llround(double(kLength) * dFactor);
    }
    long FillRangesForPosition(tMarkerRange* p, double dPosition, bool) override
    {
        // Before the end of the first pass iBehind is negative and iPass isn't used. From there
        // on, whole loops are counted from the end of that pass, not from zero.
        const int64_t iBehind = int64_t(dPosition) - m_First.WarpEnd(), iPass = iBehind / m_iWarped;
        *p = m_First;
        if (iBehind >= 0)
            *p = { 0, kLength, m_First.WarpEnd() + iPass * m_iWarped, m_iWarped, false, false };
        return 0;
    }
    static constexpr int64_t kLength = 24000;
    tMarkerRange m_First = { 0, kLength, 0, kLength, false, false }; // the pass in which the tempo changed
    int64_t m_iWarped = kLength;
};

// A note whose pitch is edited while it plays
struct TNote final : WarpMarkerProvider, CPliantManipulator
{
    // The range is the same at any position, 96000 frames stretched by 1.25. Its last member
    // points back to this object, through which an engine can ask for the pitch while it plays.
    long FillRangesForPosition(tMarkerRange* p, double, bool) override
    {
        *p = { 0, 96000, 0, 120000, false, false, this };
        return 0;
    }
    float TransposeAtRange(long long, long long) const override { return m_fTranspose; }
    float m_fTranspose = 0.0f;
};
} // namespace

// Tones that come out smooth, however they are stretched
static bool IsSmooth(TType eType) { return eType >= CElasticAudio::eVozaruziz && eType != CElasticAudio::eSliceDice; }

TEST_CASE("Engines: an unstretched source comes back, in any blocks and from any place")
{
    // The channels hold different noise, so swapped or mixed channels would be noticed. Noise also
    // shows a shift by a single frame, which a tone might hide.
    TSource source({ Noise(60000, 0.4f, 1), Noise(60000, 0.4f, 2) });
    CQuillonLoopHQWarpMarkerProvider map({ 0, 12000, 12500, 31234, 60000 }, 1.0);
    for (const auto& type : kTypes)
        for (unsigned uBlock : { 512u, 37u })
            for (long lStart : { 0L, 20000L }) {
                CAPTURE(type.m_acName);
                const TSound out = Stretched(
                    source, { .m_eType = type.m_eType, .m_pMap = &map, .m_lStart = lStart, .m_uBlock = uBlock }, 40000);
                for (size_t c = 0; c < 2; ++c)
                    CHECK(Largest(0, 40000, [&](size_t i) {
                              return out[c][i] - source.m_Sound[c][i + size_t(lStart)];
                          }) <= type.m_fCopy);
            }
}

TEST_CASE("Engines: stretched and transposed sounds don't depend on the blocks")
{
    TSource source({ Sung(
        1.5, float(kFs), [](double t) { return 200.0 + 40.0 * t; }, 0.3f, 0.02f) });
    CQuillonLoopHQWarpMarkerProvider map({ 0, 12000, 12500, 31234, 72000 }, 1.3);
    for (const auto& type : kTypes)
        for (double dTranspose : { 0.0, 3.0 }) {
            CAPTURE(type.m_acName);
            CAPTURE(dTranspose);
            TStretch how = { .m_eType = type.m_eType, .m_pMap = &map, .m_dTranspose = dTranspose, .m_uChannels = 1 };
            // The rendering in the default blocks is the yardstick for the one in blocks of 37.
            // The sung tone glides from 200 to 260 Hz, so a pitch that is tracked differently
            // would show.
            const TSound long512 = Stretched(source, how, 60000);
            how.m_uBlock = 37;
            CHECK(Difference(Stretched(source, how, 60000), long512) < 1e-3f);
        }
}

TEST_CASE("Engines: pitch, level and stereo image stay, transposed or not")
{
    const std::vector<float> v = Sine(480000, 440.0f, 0.5f);
    TSource source({ v, v });
    // The right channel is a quarter of the left. Both must be treated alike, or the ratio that is
    // checked at the end of the loop drifts.
    Vec::Scale(source.m_Sound[1].data(), 0.25f, source.m_Sound[1].data(), v.size());
    for (const auto& type : kTypes)
        for (double dRatio : { 0.7, 1.25, 2.0 })
            for (double dTranspose : { 0.0, 7.0, -5.0 }) {
                if (!type.m_bKeepsPitch)
                    continue;
                CAPTURE(type.m_acName);
                CAPTURE(dRatio);
                CAPTURE(dTranspose);
                CQuillonLoopHQWarpMarkerProvider map({ 0, 480000 }, dRatio);
                const TSound out =
                    Stretched(source, { .m_eType = type.m_eType, .m_pMap = &map, .m_dTranspose = dTranspose }, 96000);
                const double dHz = 440.0 * std::exp2(dTranspose / 12.0);
                const auto a = Partial(&out[0][24000], 16384, dHz / kFs), b = Partial(&out[0][28800], 16384, dHz / kFs);
                // The two partials lie 4800 frames or 0.1 seconds apart. The phase that the
                // expected tone gains in that time is taken off; what remains, divided by 2 pi *
                // 0.1, is the error in Hz. It is unambiguous within 5 Hz, and one cent at 440 Hz
                // is about 0.25 Hz.
                const double dOffHz = std::arg(b / a * std::polar(1.0, -2.0 * M_PI * dHz * 0.1)) / (2.0 * M_PI * 0.1);
                CHECK(std::abs(1200.0 * std::log2(1.0 + dOffHz / dHz)) < 1.0);
                // Where formants stay, a transposed partial takes its level from another place of
                // the spectrum, so its level is checked for the untransposed case alone.
                if (dTranspose == 0.0 || type.m_eType != CElasticAudio::ePliantPitch) // whose formants stay
                    CHECK(std::abs(std::abs(a) - 0.5) < 0.01);
                CHECK(Largest(0, 96000, [&](size_t i) { return out[1][i] - 0.25f * out[0][i]; }) < 1e-6f);
            }
}

TEST_CASE("Engines: a new pitch comes without a click")
{
    TSource source({ Sine(96000, 480.0f, 0.5f) });
    CQuillonLoopHQWarpMarkerProvider map({ 0, 96000 }, 1.25);
    for (const auto& type : kTypes) {
        CAPTURE(type.m_acName);
        // One engine plays all four pieces, since a click could only arise where its state meets
        // the new pitch.
        const auto pEngine =
            MakeEngine(source, { .m_eType = type.m_eType, .m_pMap = &map, .m_uChannels = 1, .m_fPeriod = 100.0f });
        std::vector<float> v;
        for (double dTranspose : { 0.0, 1.0, 0.0, -1.0 }) {
            TSound piece(1, std::vector<float>(20000));
            pEngine->SetTransposeAndTempo(dTranspose, 0.0f, PreRenderOff);
            Render(*pEngine, piece, long(v.size()), 500);
            v.insert(v.end(), piece[0].begin(), piece[0].end());
        }
        // A sine of amplitude a and w radians a frame has second differences up to a * w * w. With
        // 0.5 at 480 Hz this is 0.002, and the limit of 0.0039 is twice that. It leaves room for a
        // semitone up, which adds 12 percent, but not for a step. The first 2000 frames are left
        // out as the start.
        CHECK(LargestBend(v, 2000) < float(std::pow(2.0 * M_PI * 480.0 / kFs, 2)));
    }
}

TEST_CASE("Engines: a new tempo, or an edited note, comes without a click")
{
    TSource source({ Sine(192000, 480.0f, 0.5f) });
    // The name also picks the map further down: the two that begin with "a" use the live one,
    // "note" the note, and the others the loop.
    for (const auto& type : kTypes)
        for (const std::string sWhat : { "in a loop", "host a frame ahead", "at once", "announced", "note" }) {
            if (!IsSmooth(type.m_eType))
                continue;
            CAPTURE(type.m_acName);
            CAPTURE(sWhat);
            TLiveLoop loop;
            TNote note;
            CRealTimeWarpMarkerProvider live;
            live.Reset(0);
            const auto pEngine =
                MakeEngine(source, { .m_eType = type.m_eType,
                                     .m_pMap = sWhat == "note"   ? &note
                                               : sWhat[0] == 'a' ? &live
                                                                 : static_cast<WarpMarkerProvider*>(&loop),
                                     .m_dTranspose = 1.0,
                                     .m_uChannels = 1,
                                     .m_fPeriod = 100.0f });
            std::vector<float> v;
            for (double dFactor : { 1.0, 1.1, 0.9, 2.0, 0.6, 1.5 }) {
                // From the second piece on, this host asks for positions one frame further than it
                // has rendered. The new tempo is set at the same shifted position.
                const long lNow = long(v.size()) + (sWhat == "host a frame ahead" && !v.empty());
                loop.SetFactor(dFactor, lNow);
                // An announced factor takes effect 4608 frames later, within the piece of 9500
                // that is rendered next; the others apply from its first frame.
                live.SetStretchFactorAtPosition(dFactor, lNow + (sWhat == "announced" ? 4608 : 0));
                // The three maps are all updated, but the engine reads just the one it was made
                // with. For the note, the factor is used as a number of semitones.
                note.m_fTranspose = float(dFactor);
                TSound piece(1, std::vector<float>(9500));
                Render(*pEngine, piece, lNow, 500);
                v.insert(v.end(), piece[0].begin(), piece[0].end());
            }
            CHECK(LargestBend(v, 2000) < float(std::pow(2.0 * M_PI * 480.0 / kFs, 2)));
        }
}

TEST_CASE("Engines: a loop keeps its level while its tempo or pitch changes all the time")
{
    TSource source({ Sine(48000, 480.0f, 0.5f) });
    // The loop ends at 24000, after 240 whole cycles, so it repeats smoothly. Behind it lies a
    // value ten times as high as the tone, and an engine that lets it through exceeds the peak at
    // once.
    std::fill(source.m_Sound[0].begin() + TLiveLoop::kLength, source.m_Sound[0].end(), 5.0f); // behind the loop
    for (const auto& type : kTypes)
        for (const bool bTempo : { true, false })
            for (const double dPerBlock : { 1.00005, 0.99995 }) {
                if (!type.m_bKeepsPitch)
                    continue;
                CAPTURE(type.m_acName);
                CAPTURE(bTempo);
                CAPTURE(dPerBlock);
                TLiveLoop loop;
                const auto pEngine = MakeEngine(
                    source, { .m_eType = type.m_eType, .m_pMap = &loop, .m_uChannels = 1, .m_fPeriod = 100.0f });
                double dFactor = 1.0;
                for (long l = 0; l < 480000; l += 100) {
                    // The change is tiny but adds up over 4800 blocks: 1.00005 ends near 1.27 and
                    // 0.99995 near 0.79. As pitch this is about 2.7 semitones up or 2.1 down.
                    dFactor *= dPerBlock;
                    if (bTempo)
                        loop.SetFactor(dFactor, l);
                    else
                        pEngine->SetTransposeAndTempo(10.0 * (dFactor - 1.0), 0.0f, PreRenderOff);
                    // 100 frames are one cycle of the tone, so the check sees the level of nearly
                    // every cycle and a short dip can't hide between louder ones.
                    TSound piece(1, std::vector<float>(100));
                    Render(*pEngine, piece, l, 100);
                    if (l > 5000)
                        CHECK(Peak(piece[0]) == doctest::Approx(0.5).epsilon(0.15));
                }
            }
}

TEST_CASE("Engines: a map sounds like the recording cut as it says")
{
    struct TSong final : WarpMarkerProvider
    {
        long FillRangesForPosition(tMarkerRange* p, double dPosition, bool) override
        {
            // In a rest no range matches and *p is left as the caller had it. The ranges don't
            // overlap in the output, so their order doesn't matter.
            for (tMarkerRange const& range : m_vRanges)
                if (range.CheckLocation(int64_t(dPosition)) == 0)
                    *p = range;
            return 0;
        }
        std::vector<tMarkerRange> m_vRanges = {
            { 0, 10000, 0, 10000, false, false },
            { 0, 10000, 10000, 10000, false, false }, // rests follow
            { 30000, 10000, 20480, 10000, false, false },
            { 0, 10000, 33333, 10000, false, false },
            { 5000, 20, 45000, 20, false, false }, // a short range behind a rest
            { 5020, 4980, 45020, 4980, false, false },
        };
    } song;
    TSource source({ Noise(60000, 0.4f, 1) });
    // The ranges in front of rests end at source frame 10000 or 40000. With silence in the last
    // 200 frames there, a fade at the rest changes nothing, and the result can be compared with a
    // plain cut.
    for (const size_t uEnd : { 10000, 40000 }) // "notes" fade out at rests
        std::fill_n(source.m_Sound[0].begin() + long(uEnd) - 200, 200, 0.0f);
    std::vector<float> vCut(52000);
    // Builds the expected sound by copying the ranges to their places. What no range covers stays
    // zero, so the rests are checked for silence, too.
    for (tMarkerRange const& range : song.m_vRanges)
        std::copy_n(source.m_Sound[0].begin() + range.iOriginalPos, range.iOriginalLength,
                    vCut.begin() + range.iWarpPos);
    for (const auto& type : kTypes) {
        CAPTURE(type.m_acName);
        const TSound out = Stretched(
            source, { .m_eType = type.m_eType, .m_pMap = &song, .m_uChannels = 1, .m_fPeriod = 130.0f }, 52000);
        CHECK(Difference(out[0], vCut) <= type.m_fCopy);
    }
}

TEST_CASE("Engines: a map may leave out some frames between two regions")
{
    struct TGap final : WarpMarkerProvider
    {
        long FillRangesForPosition(tMarkerRange* p, double dPosition, bool) override
        {
            // The source goes on without a break at 24012, while the output leaves out m_iGap
            // frames there. That place lies within a cycle of the tone, so a restart would be
            // heard.
            for (const tMarkerRange range : { tMarkerRange{ 0, 24012, 0, 24012, false, false },
                                              { 24012, 20000, 24012 + m_iGap, 20000, false, false } })
                if (range.CheckLocation(int64_t(dPosition)) == 0)
                    *p = range;
            return 0;
        }
        int64_t m_iGap = 0;
    } map;
    TSource source({ Sine(48000, 480.0f, 0.5f) });
    for (const auto& type : kTypes)
        for (const double dTranspose : { 0.0, -7.0 })
            for (map.m_iGap = 1; map.m_iGap < 6; ++map.m_iGap) {
                CAPTURE(type.m_acName);
                CAPTURE(dTranspose);
                CAPTURE(map.m_iGap);
                const TSound out = Stretched(source,
                                             { .m_eType = type.m_eType,
                                               .m_pMap = &map,
                                               .m_dTranspose = dTranspose,
                                               .m_uChannels = 1,
                                               .m_fPeriod = 100.0f },
                                             40000);
                // Each window of 300 frames holds three cycles, or two when transposed down by 7
                // semitones. A peak below 0.4 would mean that the tone sags at the gap.
                for (size_t i = 20000; i < 30000; i += 100)
                    CHECK(Peak(out[0], i, i + 300) > 0.4f);
                if (map.m_iGap <= 2) // the host has rounded: this is no rest
                    CHECK(LargestBend(out[0], 20000, 30000) < 0.05f);
            }
}

TEST_CASE("Engines: hosts may round their positions")
{
    static constexpr struct
    {
        char m_acName[20];
        double (*m_pPosition)(double);
    } kHosts[] = {
        { "counts in seconds", [](double d) { return d / kFs * kFs; } },
        { "truncates", [](double d) { return std::floor(d / kFs * kFs); } },
    };
    TSource source({ Sung(
        1.5, float(kFs), [](double t) { return 200.0 + 40.0 * t; }, 0.3f, 0.02f) });
    CQuillonLoopHQWarpMarkerProvider map({ 0, 5120, 12500, 31234, 72000 }, 1.1);
    for (const auto& type : kTypes) {
        CAPTURE(type.m_acName);
        const TStretch stretch = { .m_eType = type.m_eType, .m_pMap = &map, .m_uChannels = 1 };
        const TSound exact = Stretched(source, stretch, 51200);
        for (const auto& host : kHosts) {
            CAPTURE(host.m_acName);
            const auto pEngine = MakeEngine(source, stretch);
            TSound out(1, std::vector<float>(51200));
            for (size_t i = 0; i < 51200; i += 512) {
                float* pOut = &out[0][i];
                pEngine->renderStretchedLoop(host.m_pPosition(double(i)), 512, &pOut);
            }
            // Exactly equal, since the rounding must not reach the sound at all, not even as a
            // small shift.
            CHECK(Difference(out, exact) == 0.0f);
        }
    }
}

TEST_CASE("Engines: nothing clicks in a host that is two frames early and late by turns")
{
    TSource source({ Sine(48000, 480.0f, 0.5f) });
    WarpMarkerProvider_Dummy map;
    for (const auto& type : kTypes) {
        CAPTURE(type.m_acName);
        const auto pEngine =
            MakeEngine(source, { .m_eType = type.m_eType, .m_pMap = &map, .m_uChannels = 1, .m_fPeriod = 100.0f });
        std::vector<float> v(40000);
        for (size_t i = 0; i < v.size(); i += 500) {
            float* pOut = &v[i];
            // The blocks are asked for at 0, 504, 1000, 1504 and so on, so the steps alternate
            // between 504 and 496 frames while 500 are rendered. Following each position exactly
            // would mean a jump at every block.
            pEngine->renderStretchedLoop(double(i) + (i % 1000 ? 4.0 : 0.0), 500, &pOut);
        }
        CHECK(LargestBend(v, 2000) < float(std::pow(2.0 * M_PI * 480.0 / kFs, 2)));
    }
}

TEST_CASE("Engines: where regions overlap, the later one sounds as if it began behind the other one")
{
    struct TTakes final : WarpMarkerProvider, CPliantManipulator
    {
        long FillRangesForPosition(tMarkerRange* p, double dPosition, bool) override
        {
            // The overlap moves the start back by the same amount in source and output, so
            // position 10000 * i keeps its source frame 15037 * i. With an overlap of 480, region
            // 1 begins at source 14557 and output 9520, but is reported from 10000 on.
            const int64_t i = int64_t(dPosition) / 10000, iEarly = i ? m_iOverlap : 0;
            *p = { 15037 * i - iEarly, 10000 + iEarly, 10000 * i - iEarly, 10000 + iEarly, true, true, this };
            return 0;
        }
        // Every other region is two semitones higher. The frames that an overlap adds in front
        // still count to the region before, as 14557 / 15037 is 0.
        float TransposeAtRange(long long llPosition, long long) const override { return llPosition / 15037 % 2 * 2.0f; }
        int64_t m_iOverlap = 0;
    } takes;
    TSource source({ Sine(96000, 480.0f, 0.5f) });
    for (const auto& type : kTypes) {
        CAPTURE(type.m_acName);
        const TStretch stretch = { .m_eType = type.m_eType, .m_pMap = &takes, .m_fPeriod = 100.0f };
        takes.m_iOverlap = 0;
        // The reference has no overlap. The same stretch is used again below, because it points to
        // the map whose overlap is changed.
        const TSound cut = Stretched(source, stretch, 50000);
        for (int64_t iOverlap : { 1, 480 }) {
            takes.m_iOverlap = iOverlap;
            CHECK(Difference(Stretched(source, stretch, 50000), cut) < 1e-6f);
        }
    }
}

TEST_CASE("Engines: hosts needn't render the rests")
{
    struct TRegions final : WarpMarkerProvider
    {
        long FillRangesForPosition(tMarkerRange* p, double dPosition, bool) override
        {
            // A rest already belongs to the region behind it. With a rest of 4096, region 1 starts
            // at 14096, and position 10000 gives 14096 / 14096 = 1.
            const int64_t i = (int64_t(dPosition) + m_iRest) / (10000 + m_iRest); // the next region in a rest
            *p = { 10000 * i, 10000, i * (10000 + m_iRest), 10000, false, false };
            return 0;
        }
        int64_t m_iRest = 0;
    } map;
    TSource source({ Noise(60000, 0.4f, 1) });
    for (const auto& type : kTypes)
        for (const int64_t iRest : { 4096, 10000 }) {
            CAPTURE(type.m_acName);
            CAPTURE(iRest);
            map.m_iRest = iRest;
            const auto pEngine =
                MakeEngine(source, { .m_eType = type.m_eType, .m_pMap = &map, .m_uChannels = 1, .m_fPeriod = 130.0f });
            for (long l = 0; l < 4; ++l) {
                TSound out(1, std::vector<float>(10000));
                // Renders the regions one after the other and leaves the rests out, so the
                // position jumps by the length of the rest between two calls.
                Render(*pEngine, out, l * long(10000 + iRest), 500);
                // The last 1000 frames aren't compared: the noise goes on up to the rest, and an
                // engine may fade it out there.
                CHECK(Largest(0, 9000, [&](size_t i) {
                          return out[0][i] - source.m_Sound[0][size_t(l) * 10000 + i];
                      }) <= type.m_fCopy);
            }
        }
}

TEST_CASE("Engines: a region sounds the same behind a rest, and nothing beside it is heard")
{
    struct TRegions final : WarpMarkerProvider
    {
        long FillRangesForPosition(tMarkerRange* p, double dPosition, bool) override
        {
            // Both regions play the same 20000 source frames, so the second rendering must equal
            // the first whatever came before it.
            for (const int64_t iStart : { int64_t(0), m_iSecond })
                if (int64_t(dPosition) >= iStart && int64_t(dPosition) < iStart + m_iLength)
                    *p = { 20000, 20000, iStart, m_iLength, false, false };
            return 0;
        }
        int64_t m_iLength, m_iSecond;
    } map;
    std::vector<float> v = Noise(60000, 0.9f), vTone = Sine(20000, 480.0f, 0.1f);
    // The region has silence in front of it and loud noise behind it. If an engine reads past the
    // end, the noise shows against the tone of 0.1.
    std::fill_n(v.begin(), 20000, 0.0f);
    std::copy(vTone.begin(), vTone.end(), v.begin() + 20000);
    v[20020] = 0.5f; // a hit at its start
    TSource source({ v });
    for (const auto& type : kTypes)
        for (const double dRatio : { 1.0, 1.3 }) {
            CAPTURE(type.m_acName);
            CAPTURE(dRatio);
            map.m_iLength = std::llround(20000.0 * dRatio);
            map.m_iSecond = map.m_iLength + 3333; // within a block
            const size_t uEnd = size_t(map.m_iLength), uSecond = size_t(map.m_iSecond);
            const TSound out = Stretched(source, { .m_eType = type.m_eType, .m_pMap = &map, .m_fPeriod = 100.0f },
                                         long(uSecond + uEnd + 5000));
            CHECK(Largest(0, uEnd, [&](size_t i) { return out[0][i] - out[0][uSecond + i]; }) < 1e-3f);
            // The hit at the start is far away from here, so just the tone should be left. The
            // limit of 0.11 allows it a little more than its own level.
            CHECK(Peak(out[0], uEnd - 5000, uEnd) < 0.11f);
            CHECK(Peak(out[0], uEnd, uSecond) == 0.0f);
        }
}

TEST_CASE("Engines: a click that is cut out of a tone isn't heard")
{
    struct TCut final : WarpMarkerProvider
    {
        long FillRangesForPosition(tMarkerRange* p, double dPosition, bool) override
        {
            *p = dPosition < 20000.0 ? tMarkerRange{ 0, 20000, 0, 20000, false, false }
                                     : tMarkerRange{ 20110, 60000, 20000, 60000, false, false };
            return 0;
        }
    } cut;
    for (const float fClick : { 0.8f, 0.03f }) {
        TSource source({ Sine(96000, 480.0f, 0.1f) });
        // The click lies at 20050 to 20099, inside the part that is skipped. An engine that
        // overlaps or looks ahead across the cut could still pick it up. The quiet one tests what
        // would hardly stand out by its level.
        for (size_t i = 20050; i < 20100; ++i)
            source.m_Sound[0][i] += i % 2 ? fClick : -fClick;
        for (const auto& type : kTypes)
            if (IsSmooth(type.m_eType)) {
                CAPTURE(type.m_acName);
                CAPTURE(fClick);
                const TStretch stretch = { .m_eType = type.m_eType, .m_pMap = &cut, .m_fPeriod = 100.0f };
                CHECK(LargestBend(Stretched(source, stretch, 40000)[0], 1000) < 0.06f);
            }
    }
}

TEST_CASE("Engines: the first hit behind a rest is heard")
{
    struct TTrack final : WarpMarkerProvider
    {
        long FillRangesForPosition(tMarkerRange* p, double dPosition, bool) override
        {
            *p = dPosition < 10000.0 ? tMarkerRange{ 0, 10000, 0, 10000, false, false }
                                     : tMarkerRange{ 40000, 20000, 20000, 20000, false, false }; // also in the rest
            return 0;
        }
    } map;
    std::vector<float> vSound(60000);
    // The hit is 200 frames behind the start of its region, thus at 20200 in the output. This is
    // inside the first block after the rest, where an engine has had no chance to warm up.
    vSound[40200] = 0.9f;
    TSource source({ vSound });
    for (const auto& type : kTypes) {
        if (!type.m_bKeepsPitch)
            continue;
        CAPTURE(type.m_acName);
        const TStretch stretch = { .m_eType = type.m_eType, .m_pMap = &map, .m_uBlock = 500, .m_fPeriod = 100.0f };
        CHECK(Peak(Stretched(source, stretch, 30000)[0], 20000, 20500) > 0.5f);
    }
}

TEST_CASE("Engines: ranges may be shorter than a period")
{
    struct TShort final : WarpMarkerProvider
    {
        long FillRangesForPosition(tMarkerRange* p, double dPosition, bool) override
        {
            // Each 64 source frames become 32 in the output, so position 100 is in range 3 with
            // source frames 192 to 255. The ranges are continuous, and together they play the tone
            // at double speed.
            const int64_t i = int64_t(dPosition) / 32;
            *p = { i * 64, 64, i * 32, 32, false, false };
            return 0;
        }
    } map;
    TSource source({ Sine(60000, 480.0f, 0.5f) });
    for (const auto& type : kTypes)
        if (IsSmooth(type.m_eType)) {
            CAPTURE(type.m_acName);
            const TSound out =
                Stretched(source, { .m_eType = type.m_eType, .m_pMap = &map, .m_fPeriod = 100.0f }, 50000);
            // With ranges of 64 frames and a period of 100, no range holds a whole cycle. The
            // level shows that the engine carries on across the borders.
            CHECK(Peak(out[0], 20000, 25000) > 0.4f);
            CHECK(Peak(out[0], 35000) < 1e-6f); // the source ends at 30000
        }
}

TEST_CASE("Engines: a source at another rate sounds the same")
{
    TSource source({ Sine(441000, 440.0f, 0.5f, 44100.0f) }, 44100.0);
    // The factor is the ratio of the rates, so ten seconds of the source remain ten seconds in the
    // output. The pitch has to stay at 440 Hz as well, though a source frame is longer than an
    // output frame.
    CQuillonLoopHQWarpMarkerProvider map({ 0, 20000, 441000 }, 48000.0 / 44100.0);
    for (const auto& type : kTypes) {
        CAPTURE(type.m_acName);
        const TSound out =
            Stretched(source, { .m_eType = type.m_eType, .m_pMap = &map, .m_fPeriod = 44100.0f / 440.0f }, 96000);
        CHECK(std::abs(Partial(&out[0][40000], 48000, 440.0 / kFs)) == doctest::Approx(0.5).epsilon(0.01));
    }
}

// Milliseconds from where a hit belongs to where it rises
static double Lateness(const std::vector<float>& v, double dTime)
{
    const long lAt = std::lround(dTime * kFs);
    const float fPeak = Peak(v, size_t(lAt - 1000), size_t(lAt + 2000));
    long l = lAt - 1000;
    // Looks for the first frame that reaches 40 percent of the peak, from about 21 ms before the
    // expected place; a negative result means early. The peak itself lies in the window, so the
    // search ends there at the latest, and in silence it ends at once. The time needs 1000 frames
    // before it and 2000 behind it.
    while (std::abs(v[size_t(l)]) < 0.4f * fPeak)
        ++l;
    return double(l - lAt) * 1000.0 / kFs;
}

TEST_CASE("Engines: hits stay sharp and where they belong")
{
    const TRhythm rhythm = Clicks(120.0, float(kFs), { .m_dSeconds = 4.0 });
    // The hits are in the left channel alone; the other one holds noise, so the two channels
    // disagree about where a hit is.
    TSource source({ rhythm.m_vSound, Noise(rhythm.m_vSound.size(), 0.1f, 9) });
    std::vector<long> vTransients = { 0 };
    for (double d : rhythm.m_vOnsets)
        vTransients.push_back(std::lround(d * kFs));
    vTransients.push_back(long(source.numFrames()));
    for (const auto& type : kTypes)
        for (double dRatio : { 0.8, 1.25, 2.0 }) {
            CAPTURE(type.m_acName);
            CAPTURE(dRatio);
            CQuillonLoopHQWarpMarkerProvider map(vTransients, dRatio);
            const TSound out = Stretched(source, { .m_eType = type.m_eType, .m_pMap = &map }, long(4.0 * dRatio * kFs));
            // The source's own lateness is subtracted, because a hit needs some time to rise even
            // when it is untouched. What remains is the shift by the engine.
            for (double d : rhythm.m_vOnsets)
                CHECK(std::abs(Lateness(out[0], d * dRatio) - Lateness(rhythm.m_vSound, d)) < 1.0);
        }
}

TEST_CASE("Engines: a live map goes on behind the last hit that it knows")
{
    std::vector<float> vSound(240000);
    for (size_t i = 24000; i < vSound.size(); i += 24000)
        vSound[i] = 0.9f;
    TSource source({ vSound });
    for (const auto eType : { CElasticAudio::eVozaruziz, CElasticAudio::ePhaseVocoder, CElasticAudio::eMonophonic }) {
        CAPTURE(eType);
        CRealTimeWarpMarkerProvider live;
        live.Reset(0);
        live.SetStretchFactorAtPosition(1.5, 0);
        const auto pEngine = MakeEngine(source, { .m_eType = eType, .m_pMap = &live, .m_uChannels = 1 });
        TSound out(1, std::vector<float>(300000));
        // The map learns of two hits, though the source has one at each 24000 frames. With the
        // factor 1.5 they belong at multiples of 36000 in the output, and those from 108000 on
        // have to follow without being announced.
        live.SetOriginalTransientPosition(24000);
        live.SetOriginalTransientPosition(48000);
        Render(*pEngine, out, 0, 512);
        for (size_t i = 36000; i < 280000; i += 36000)
            CHECK(Peak(out[0], i - 1200, i + 1200) > 0.2f);
    }
}

TEST_CASE("Engines: a region may begin before its source")
{
    TSource source({ Sine(60000, 480.0f, 0.5f) });
    for (const auto& type : kTypes) {
        CAPTURE(type.m_acName);
        CQuillonLoopHQWarpMarkerProvider map({ -4800, -2000, 40000 }, 1.0);
        const TSound out = Stretched(
            source, { .m_eType = type.m_eType, .m_pMap = &map, .m_lStart = -4800, .m_fPeriod = 100.0f }, 30000);
        // The first 4800 frames lie before the source and are silent. The check stops 100 frames
        // short of its beginning; from 4800 on, the copy must already be exact.
        CHECK(Peak(out[0], 0, 4700) == 0.0f);
        CHECK(Largest(4800, 30000, [&](size_t i) { return out[0][i] - source.m_Sound[0][i - 4800]; }) <= type.m_fCopy);
    }
}

TEST_CASE("Engines: loops repeat without a seam")
{
    TSource source({ Sine(48000, 480.0f, 0.5f) }); // 100 frames a cycle
    for (const auto& type : kTypes)
        for (double dRatio : { 1.0, 1.3 }) {
            CAPTURE(type.m_acName);
            CAPTURE(dRatio);
            TLoop loop(30000, int64_t(30000 * dRatio));
            const TSound out =
                Stretched(source, { .m_eType = type.m_eType, .m_pMap = &loop, .m_fPeriod = 100.0f }, 150000);
            // The value is the bend of the tone itself, about 0.002. The loop of 30000 frames
            // holds 300 whole cycles, so a perfect repetition adds nothing to it.
            const float fSmooth = float(std::pow(2.0 * M_PI * 480.0 / kFs, 2) * 0.5); // fades may rise a little
            CHECK(LargestBend(out[0], 2000) < 1.6f * fSmooth);
            CHECK(Difference(out[0], out[1]) == 0.0f); // a source of one channel
        }

    // Behind the loop, the file may hold silence or the next bar
    for (const float fBehind : { 0.0f, 0.9f })
        for (const bool bTransients : { false, true })
            for (const auto& type : kTypes) {
                CAPTURE(type.m_acName);
                CAPTURE(fBehind);
                CAPTURE(bTransients);
                // The loop itself is left alone; what changes is the source from 30000 on. An
                // engine that fades with what follows the loop would sound different for silence
                // and for a constant 0.9.
                std::fill(source.m_Sound[0].begin() + 30000, source.m_Sound[0].end(), fBehind);
                TLoop loop(30000, 30000, 0, bTransients);
                const TSound out =
                    Stretched(source, { .m_eType = type.m_eType, .m_pMap = &loop, .m_fPeriod = 100.0f }, 90000);
                CHECK(Largest(0, 90000, [&](size_t i) { return out[0][i] - source.m_Sound[0][i % 30000]; }) <= 1e-3f);
            }
}

TEST_CASE("Engines: no click where the source jumps")
{
    TSource source({ Sine(48000, 480.0f, 0.5f) });
    for (const auto eType : { CElasticAudio::eResample, CElasticAudio::eVozaruziz, CElasticAudio::ePhaseVocoder,
                              CElasticAudio::eMonophonic, CElasticAudio::ePliantPitch, CElasticAudio::ePliantPitch_PV })
        for (const double dRatio : { 1.0, 1.3 })
            for (const auto& [iStart, bTransients] : { std::pair(50, false), { 9000, false }, { 9000, true } }) {
                CAPTURE(eType);
                CAPTURE(dRatio);
                CAPTURE(iStart);
                CAPTURE(bTransients);
                // 20037 frames are 200 cycles and 37 frames, so the tone jumps by more than a
                // third of a cycle at each repetition and the engine has to smooth it.
                TLoop loop(20037, int64_t(20037 * dRatio), iStart, bTransients); // ends within a cycle
                const TSound out =
                    Stretched(source, { .m_eType = eType, .m_pMap = &loop, .m_fPeriod = 100.0f }, 100000);
                CHECK(LargestBend(out[0], 2000) < 5.0f * LargestBend(source.m_Sound[0]));
            }
}

TEST_CASE("Engines: without a time map, a new stretch factor counts from the place that is heard")
{
    std::vector<float> v = Sine(288000, 480.0f, 0.1f); // the level tells the place
    for (size_t i = 0; i < v.size(); ++i)
        v[i] *= float(1.0 + double(i) / kFs);
    TSource source({ v });
    const auto placeAt = [](const std::vector<float>& vOut, double dTime) {
        // Reverses the ramp above: the amplitude is 0.1 * (1 + t), so 0.35 means the place at 2.5
        // seconds. The window of 4800 frames is centred on the time and holds 48 cycles.
        return 10.0 * std::abs(Partial(&vOut[size_t(dTime * kFs) - 2400], 4800, 480.0 / kFs)) - 1.0;
    };
    for (const auto eType : { CElasticAudio::ePhaseVocoder, CElasticAudio::eMonophonic, CElasticAudio::ePliantPitch,
                              CElasticAudio::ePliantPitch_PV })
        for (const unsigned uBlock : { 64u, 512u }) {
            CAPTURE(eType);
            const auto pEngine = MakeEngine(source, { .m_eType = eType, .m_uChannels = 1, .m_fPeriod = 100.0f });
            TSound out(1, std::vector<float>(144000));
            Render(*pEngine, out, 0, uBlock);
            CHECK(placeAt(out[0], 2.5) == doctest::Approx(2.5).epsilon(0.02));
            pEngine->reset();
            pEngine->SetTransposeAndStretchfactor(0.0, 2.0, PreRenderOff);
            Render(*pEngine, out, 0, uBlock);
            CHECK(placeAt(out[0], 2.5) == doctest::Approx(1.25).epsilon(0.02));
            pEngine->SetTransposeAndStretchfactor(0.0, 1.0, PreRenderOff);
            Render(*pEngine, out, 144000, uBlock);
            // By now 3 seconds of output have used up 1.5 seconds of the source. From there at
            // normal speed, 2.5 seconds later is 4.0. If the factor counted from the beginning, it
            // would be 5.5.
            CHECK(placeAt(out[0], 2.5) == doctest::Approx(4.0).epsilon(0.03));
        }
}

TEST_CASE("Engines: nothing to play is silence")
{
    TSource source({ Noise(10000, 0.4f, 1) });
    struct TNothing final : WarpMarkerProvider
    {
        // Leaves the range as it came in and reports no place of the source.
        long FillRangesForPosition(tMarkerRange*, double, bool) override { return 0; }
    } nothing;
    for (const auto& type : kTypes) {
        CAPTURE(type.m_acName);
        CHECK(Peak(Stretched(source, { .m_eType = type.m_eType, .m_pMap = &nothing }, 3000)) == 0.0f);
        const auto pEngine = CElasticAudio::CreateElasticAudioUniquePtr(type.m_eType, true, 2, 512);
        // The buffer is filled with 9 beforehand, so the engine has to write the silence; leaving
        // the output untouched isn't enough.
        TSound out(2, std::vector<float>(2000, 9.0f)); // no source either
        Render(*pEngine, out, 0, 512);
        CHECK(Peak(out) == 0.0f);
    }
}

TEST_CASE("Engines: limits of the factory, and texts of parameters")
{
    CHECK_THROWS_AS(CElasticAudio::CreateElasticAudioObject(CElasticAudio::eResample, true, 129, 512),
                    std::logic_error);
    CHECK_THROWS_AS(CElasticAudio::CreateElasticAudioObject(CElasticAudio::eResample, true, 2, 65537),
                    std::logic_error);
    CHECK_THROWS_AS(CElasticAudio::CreateElasticAudioObject(CElasticAudio::eResample, true, -1, 512), std::logic_error);
    // An unknown type gives a null object, whereas a number of channels or a block size out of
    // range throws. A caller has to handle both.
    CHECK(!CElasticAudio::CreateElasticAudioObject(TType(0), true, 2, 512));
    CHECK(!CElasticAudio::CreateElasticAudioObject(TType(10), true, 2, 512));

    const auto pEngine = CElasticAudio::CreateElasticAudioUniquePtr(CElasticAudio::ePhaseVocoder, true, 2, 512);
    REQUIRE(pEngine->numProperties() == 1);
    CHECK(pEngine->propertyValue(0) == "On");
    pEngine->propertySetValue(0, "Off");
    CHECK(pEngine->propertyPosition(0) == 0);
    CHECK(pEngine->propertyType(0) == 3);
    char ac[8] = "zzzzzzz";
    // With no room at all, nothing may be written. With 4 the name is cut to three characters and
    // a terminator, and the result is false to say so; 8 is enough for the whole name.
    CHECK(!pEngine->propertyNameForCharBuffer(0, ac, 0));
    CHECK(!pEngine->propertyNameForCharBuffer(0, ac, 4));
    CHECK(std::string(ac) == "Com");
    CHECK(pEngine->propertyNameForCharBuffer(0, ac, 8));
    CHECK_THROWS_AS(pEngine->propertyName(1), std::out_of_range);
}
