/*
 * Checks how CMMFilterType turns a cutoff position into a coefficient, and how CMMFilterCache
 * finds a model for a key. Both use a bare model, so that no real filter's behaviour enters the
 * results.
 */
#include "dsp/synthfilters/MMFilterCache.h"
#include <doctest/doctest.h>
#include <cmath>
#include <string>

class CPlainModel : public CMMFilterType
{
public:
    CPlainModel(CProcData& procData, float fFreqMin, float fFreqMax, long lCompatMode)
        : CMMFilterType(procData, 1, fFreqMin, fFreqMax, false, lCompatMode)
    {}
    void Reset() override {}
};

TEST_CASE("Synth filters: a cutoff means the same frequency whatever other filters the process has made")
{
    CProcData procData(512, 48000.0f, 32L);
    // The three have different ranges or mappings but share one procData, and exist before the
    // first look-up, so a table shared by mistake would give wrong values below.
    const CPlainModel first(procData, 20.0f, 20000.0f, 0), narrow(procData, 100.0f, 10000.0f, 0),
        notes(procData, 20.0f, 20000.0f, 1);
    // Without the note table a position p means min * (max / min)^p: 0.5 gives 20 * sqrt(1000) =
    // 632.46 Hz. Positions below 0 and NaN end at the lowest frequency.
    const struct { char m_aWhat[30]; const CPlainModel& m_Model; float m_fCutoff; double m_dFreq; } aCases[] = {
        { "lowest", first, 0.0f, 20.0 },
        { "middle", first, 0.5f, 632.4555 },
        { "highest", first, 1.0f, 20000.0 },
        { "own range", narrow, 0.5f, 1000.0 },
        { "note table, lowest", notes, 0.0f, 16.3516 },
        { "note table, highest", notes, 1.0f, 20000.0 },
        { "below the range", first, -1.0f, 20.0 },
        { "not a number", first, NAN, 20.0 },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_aWhat);
        // The look-up returns tan(pi * f / rate), not hertz; 1000 Hz gives 0.0655.
        CHECK(c.m_Model.GetLUTFreq(c.m_fCutoff) == doctest::Approx(std::tan(M_PI * c.m_dFreq / 48000.0)).epsilon(1e-4));
    }
}

TEST_CASE("Synth filters: choices that share a model share its instance")
{
    CProcData procData(512, 48000.0f, 32L);
    CMMFilterCache cache;
    CPlainModel* pModel = new CPlainModel(procData, 20.0f, 20000.0f, 0);
    REQUIRE(cache.AddFilter(pModel, CMMFilterType::kFourPole));
    // Registered once under its type, the model answers to both keys.
    for (long lKey : { 48L, 55L })
        CHECK(cache.GetFilter(lKey, procData, 1, 20.0f, 20000.0f, false, 0) == pModel);
    // A key without a filter yields a null pointer, which callers have to check.
    CHECK(cache.GetFilter(61, procData, 1, 20.0f, 20000.0f, false, 0) == nullptr);
    CHECK(cache.GetFilter(-1, procData, 1, 20.0f, 20000.0f, false, 0) == nullptr);
    CHECK(std::string(CMMFilterCache::GetName(5)) == "###");
    CHECK(std::string(CMMFilterCache::GetName(41)) == "### BP 6dB Clean");
}
