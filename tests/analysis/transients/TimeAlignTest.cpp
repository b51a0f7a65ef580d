/*
 * Checks that two recordings of the same notes at different times are matched note by note.
 * TPerformance synthesises a recording and derives its transients and then its features, which
 * need the transients. The alignment of two such objects is a list of points, both axes running
 * from 0 to 1 over the whole recordings. Map reads that list as a connected line, and the tests
 * follow each note's start from one recording to the other.
 */
#include "Material.h"
#include "analysis/transients/TimeAlign.h"
#include "analysis/transients/TransientService.h"
#include "dsp/spectral/FloatMatrix.h"
#include <doctest/doctest.h>

static constexpr float kFs = 44100.0f;

struct TPerformance
{
    // The same notes, each at its own time
    explicit TPerformance(std::vector<double> const& vStarts, double dSeconds, uint32_t uSeed)
        : m_vSound(Noise(size_t(dSeconds * double(kFs)), 0.0005f, uSeed)),
          m_Transients(kFs, 16, 2.0f, 5000.0f, true, false), m_dSeconds(dSeconds)
    {
        static constexpr double kNotes[] = { 48, 55, 60, 52, 64, 50, 57, 67, 45, 62 };
        for (size_t u = 0; u < vStarts.size(); ++u)
            AddNote(m_vSound, vStarts[u], 0.45, kNotes[u % 10], kFs, 0.4f);
        m_Transients.ProcessAll(m_vSound.data(), (long long)(m_vSound.size()));
        bool bCancel = false;
        CTimeAlign::ComputeTimeAlignmentFeatures(bCancel, m_vSound.data(), int(m_vSound.size()), kFs, m_Transients,
                                                 m_Features);
    }
    std::vector<float> m_vSound;
    VXDSPTransientService m_Transients;
    CFloatMatrix m_Features;
    double m_dSeconds;
};

static double Map(CTimeAlign::TMapping const& mapping, double x)
{
    size_t u = 1;
    // Stops at the first segment that ends at or after x, or at the last one. The mapping needs at
    // least two points.
    while (u + 1 < mapping.size() && double(mapping[u].first) < x)
        ++u;
    const auto [x0, y0] = mapping[u - 1];
    const auto [x1, y1] = mapping[u];
    // For points (0, 0), (0.5, 0.4) and (1, 1), x = 0.75 gives 0.4 + 0.25 * 0.6 / 0.5 = 0.7. Two
    // points with the same x would divide by zero, so the second one's value is taken.
    return x1 > x0 ? double(y0) + (x - double(x0)) * double(y1 - y0) / double(x1 - x0) : double(y1);
}

TEST_CASE("Time alignment: notes of one performance lead to the same notes of another")
{
    static constexpr double kGaps[] = { 0.31, 0.55, 0.42, 0.73, 0.36, 0.64, 0.47, 0.58, 0.39, 0.69, 0.5 };
    struct TCase
    {
        char const* m_pName;
        // Both start with one note at 0.2 s, which the loops below rely on when they call back().
        std::vector<double> m_vA{ 0.2 }, m_vB{ 0.2 };
    };
    TCase beat{ "on a beat, a little slower and uneven" }, free{ "without a beat, in another time" };
    TCase drift{ "on a beat that gets slower on the way" };
    TCase late{ "a few on a beat, one of them late", { 0.2, 0.7, 1.2, 1.7 }, { 0.2, 0.7, 1.33, 1.7 } };
    for (int i = 1; i < 12; ++i) {
        beat.m_vA.push_back(0.2 + 0.5 * i);
        beat.m_vB.push_back(0.2 + 0.52 * i + 0.015 * std::sin(1.3 * i));
        free.m_vA.push_back(free.m_vA.back() + kGaps[i - 1]);
        free.m_vB.push_back(free.m_vB.back() + kGaps[i - 1] * (i % 5 < 2 ? 1.25 : 0.85));
    }
    for (int i = 1; i < 40; ++i) {
        drift.m_vA.push_back(0.2 + 0.5 * i);
        // The gaps grow from 0.5 s to 0.56 s around the tenth note and shrink to 0.44 s around the
        // 29th.
        drift.m_vB.push_back(drift.m_vB.back() + 0.5 + 0.06 * std::sin(0.16 * i));
    }
    for (TCase const& c : { beat, free, drift, late }) {
        TPerformance a(c.m_vA, c.m_vA.back() + 0.6, 1), b(c.m_vB, c.m_vB.back() + 0.6, 2);
        // The same count as frames of 1024 samples, 256 apart, that fit completely: (n - 1024) /
        // 256 + 1.
        CHECK(a.m_Features.m_uNumRows == (a.m_vSound.size() - 768) / 256);
        // The limit of 100 points may thin out the mapping, but the notes must still be found as
        // precisely.
        for (const int iMost : { 10000, 100 }) {
            CAPTURE(c.m_pName);
            CAPTURE(iMost);
            bool bCancel = false;
            CTimeAlign::TMapping mapping;
            CTimeAlign::ComputeTimeAlignment(bCancel, a.m_Features, b.m_Features, a.m_Transients, b.m_Transients, kFs,
                                             kFs, iMost, mapping);
            CHECK(mapping.size() <= size_t(iMost));
            CHECK(mapping.front() == std::pair(0.0f, 0.0f));
            CHECK(mapping.back() == std::pair(1.0f, 1.0f));
            for (size_t u = 0; u < c.m_vA.size(); ++u) {
                CAPTURE(u);
                // Seconds become a share of the first recording, and the mapped share becomes
                // seconds of the second one.
                const double dFound = Map(mapping, c.m_vA[u] / a.m_dSeconds) * b.m_dSeconds;
                CHECK(std::abs(dFound - c.m_vB[u]) < 0.025);
            }
        }
    }
}

TEST_CASE("Time alignment: a recording lies on itself, and nothing on nothing")
{
    TPerformance a({ 0.2, 0.9, 1.3 }, 2.0, 1);
    bool bCancel = false;
    CTimeAlign::TMapping mapping;
    CTimeAlign::ComputeTimeAlignment(bCancel, a.m_Features, a.m_Features, a.m_Transients, a.m_Transients, kFs, kFs, 50,
                                     mapping);
    // Identical input must give exactly the diagonal, reduced to its two end points.
    CHECK(mapping == CTimeAlign::TMapping{ { 0.0f, 0.0f }, { 1.0f, 1.0f } });
    CTimeAlign::ComputeTimeAlignment(bCancel, CFloatMatrix(), a.m_Features, a.m_Transients, a.m_Transients, kFs, kFs,
                                     50, mapping);
    CHECK(mapping.size() == 2);
    bCancel = true;
    CFloatMatrix none;
    CTimeAlign::ComputeTimeAlignmentFeatures(bCancel, a.m_vSound.data(), int(a.m_vSound.size()), kFs, a.m_Transients,
                                             none);
    // With cancelling already requested, no features are delivered.
    CHECK(none.m_uNumRows == 0);
}
