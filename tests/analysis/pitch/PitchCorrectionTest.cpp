/*
 * Checks the repair of pitch tracks and the root note drawn from them, first on small arrays and
 * then on analysed sounds. TAnalysed runs the full analysis and sorts its events into the separate
 * lists that the later calls take. The lists share their events, so a value changed through one of
 * them is changed in m_All too. The correction works in place on these events, and the root note
 * calls fill variables of the caller.
 */
#include "Material.h"
#include "analysis/pitch/PitchCorrection.h"
#include "analysis/pitch/PitchServices.h"
#include "analysis/pitch/PitchTrackTools.h"
#include "platform/Transients.h"
#include <doctest/doctest.h>

TEST_CASE("Octave probability, smoothed sections and agreement")
{
    // An octave, 60 to 72, scores 1; one semitone less scores half, and two semitones to either
    // side score 0. Distances of 18 and 19 count again, with 0.5 and 0.25.
    for (const auto& [b, dExpected] :
         { std::pair(72.0, 1.0), { 71.0, 0.5 }, { 79.0, 0.25 }, { 70.0, 0.0 }, { 74.0, 0.0 }, { 78.0, 0.5 } })
        CHECK(computeOctaveProbability(60.0, b) == doctest::Approx(dExpected));

    // Both ends of the section belong to it: 2 to 4 are replaced by a line from 60 to 64, so 61,
    // 62, 63. If one side has no neighbour, the value of the other fills everything up to the
    // edge, even index 0, which lies before its section. With a jitter of 0 the left value is held
    // instead of a line, and a section that covers the whole track changes nothing.
    const struct { char const* m_pName; int m_iStart, m_iEnd; double m_dJitter; std::vector<float> m_vIn, m_vOut; } aCases[] = {
        { "a line",                 2, 4, 0.3, { 60, 60, 9, 9, 9, 64, 64 },  { 60, 60, 61, 62, 63, 64, 64 } },
        { "the start is filled",    1, 2, 0.3, { 9, 9, 9, 64, 64 },          { 64, 64, 64, 64, 64 } },
        { "so is the end",          3, 4, 0.3, { 60, 60, 60, 9, 9 },         { 60, 60, 60, 60, 60 } },
        { "a calm track has steps", 2, 3, 0.0, { 60, 60, 72, 72, 64, 64 },   { 60, 60, 60, 60, 64, 64 } },
        { "nothing to go by",       0, 2, 0.3, { 1, 2, 3 },                  { 1, 2, 3 } },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_pName);
        std::vector<float> v = c.m_vIn;
        smoothF0Section(c.m_iStart, c.m_iEnd, v, {}, c.m_dJitter, true);
        CHECK(v == c.m_vOut);
    }

    double dAgreement = 0.0;
    const std::vector<float> vLevels(10, -20.0f);
    // Tracks an octave apart, 48 and 60, count as agreeing. Seven semitones, 53 and 60, don't, and
    // the agreement is then exactly 0.
    CHECK(computeIsPitched(std::vector<float>(10, 48.0f), std::vector<float>(10, 60.0f), vLevels, 48, dAgreement));
    CHECK(!computeIsPitched(std::vector<float>(10, 53.0f), std::vector<float>(10, 60.0f), vLevels, 48, dAgreement));
    CHECK(dAgreement == 0.0);
}

// Analysed as a host does it: events by kind
struct TAnalysed
{
    // Passes no onset list to the analysis, so m_Onsets stays empty for the calls that want one.
    // Whatever is neither pitch nor confidence lands in m_Levels.
    explicit TAnalysed(const std::vector<float>& vSound, float fFs)
    {
        bool bCancelled = false;
        VXDSPServiceAnalyzePitchForAudioBuffer(bCancelled, vSound.data(), (long long)(vSound.size()), &m_All, false,
                                               nullptr, nullptr, fFs, 440.0f);
        for (CPliantPitchEvent* p : m_All)
            (p->IsKind(CPliantPitchEvent::eKindPitch)        ? m_Pitch
             : p->IsKind(CPliantPitchEvent::eKindConfidence) ? m_Confidence
                                                             : m_Levels)
                .push_back(p);
    }
    // m_All owns the events. The other lists hold the same pointers, so deleting through them as
    // well would free each event twice.
    ~TAnalysed() { DeleteEvents(m_All); }
    CPliantPitchEvents m_All, m_Pitch, m_Confidence, m_Levels;
    CTransients m_Onsets;
};

TEST_CASE("Pitch correction: octave errors and holes in a note disappear")
{
    const double dHz = NoteHz(57.2);
    TAnalysed analysed(Sung(3.0, 44100.0f, [=](double t) { return t > 0.2 && t < 2.7 ? dHz : 0.0; }), 44100.0f);
    // Overwrites the frames from uFrom up to but not including uTo. The calls below set three
    // frames an octave too high, two an octave too low and four to no pitch.
    const auto Spoil = [&](size_t uFrom, size_t uTo, float fPitch) {
        for (size_t u = uFrom; u < uTo; ++u)
            static_cast<CPliantPitchEventConcrete*>(analysed.m_Pitch[u])->SetValue(fPitch);
    };
    Spoil(100, 103, 69.2f);
    Spoil(150, 152, 45.2f);
    Spoil(200, 204, 0.0f);
    bool bCancelled = false;
    VXDSPAKFAnalysisServicePitchErrorCorrection(&bCancelled, &analysed.m_Pitch, &analysed.m_Confidence,
                                                &analysed.m_Levels, &analysed.m_Onsets, 44100.0f);
    // Runs over the whole track, also before 0.2 s and after 2.7 s where nothing sounds, so the
    // correction has to carry the note's pitch into the silence at both ends.
    for (size_t u = 0; u < analysed.m_Pitch.size(); ++u) {
        CAPTURE(u);
        CHECK(std::abs(analysed.m_Pitch[u]->Value() - 57.2f) < 0.3f);
    }
}

TEST_CASE("Root note: a note's semitone and cents, and whether there is any")
{
    // Cents are negative below the semitone: 47.6 is 48 with -40, not 47 with 60. Without a pitch
    // the note is 60 with 0 cents, so bPitched is what tells it from a real 60.
    const struct { char const* m_pName; double m_dNote; int m_iNote; float m_fCents; bool m_bPitched; } aCases[] = {
        { "a little sharp",  60.3, 60, 30.0f,  true },
        { "a little flat",   47.6, 48, -40.0f, true },
        { "only noise",      0.0,  60, 0.0f,   false },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_pName);
        TAnalysed analysed(Sung(
                               1.5, 48000.0f, [&](double) { return c.m_dNote > 0.0 ? NoteHz(c.m_dNote) : 0.0; }, 0.3f,
                               c.m_dNote > 0.0 ? 0.0f : 0.2f),
                           48000.0f);
        int iNote = 0;
        float fCents = 0.0f, fShare = 0.0f, fConfidence = 0.0f;
        bool bPitched = !c.m_bPitched;
        VXDSPAKFAnalysisServiceAnalyzeRootNote(&analysed.m_Pitch, &analysed.m_Confidence, &analysed.m_Levels,
                                               &analysed.m_Onsets, false, &iNote, &fCents, &bPitched, &fShare,
                                               &fConfidence, 48000.0f);
        CHECK(iNote == c.m_iNote);
        CHECK(std::abs(fCents - c.m_fCents) < 2.0f);
        CHECK(bPitched == c.m_bPitched);
    }
}

TEST_CASE("Root note: the hum of a room is longer than the note, but isn't meant")
{
    // The note sounds for 0.8 s of 4 s and the hum throughout, so picking the pitch that lasts
    // longest would name a note near 43.
    const auto melody = [](double t) { return t > 1.5 && t < 2.3 ? NoteHz(69.0) : 0.0; };
    TAnalysed analysed(Sum(Sung(4.0, 48000.0f, melody), Sine(4 * 48000, 100.0f, 0.002f, 48000.0f)), 48000.0f);
    int iNote = 0;
    float fCents, fShare, fConfidence;
    bool bPitched;
    VXDSPAKFAnalysisServiceAnalyzeRootNote(&analysed.m_Pitch, &analysed.m_Confidence, &analysed.m_Levels,
                                           &analysed.m_Onsets, false, &iNote, &fCents, &bPitched, &fShare,
                                           &fConfidence, 48000.0f);
    CHECK(iNote == 69);
}
