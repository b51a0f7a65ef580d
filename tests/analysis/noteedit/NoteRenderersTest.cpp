/*
 * Renders a melody of two notes through the elastic audio engines and measures single partials to
 * see whether edits, stretching, held notes and formants come out as asked. TMelody plays several
 * parts at once: it owns the recording, describes it as an analysis would, and answers the
 * engine's questions about ranges and periods. Play connects it to an engine, resets the engine
 * and renders from the start. Held notes go through renderPreview on the same engine, and several
 * tests check that this path and the song don't disturb each other.
 */
#include "Material.h"
#include "analysis/notes/NoteManipulator.h"
#include "analysis/stretch/PliantData.h"
#include "analysis/stretch/Stretched.h"
#include <doctest/doctest.h>

static constexpr double kFs = 48000.0;
// 10 ms, the distance between two sets of pitch events and between two entries of the pitch chunk.
static constexpr long long kHop = 480;

// A second of one note and one of another, as recorded and as an analysis describes it
struct TMelody final : WarpMarkerProvider, EAPitchProvider
{
    // Note 57 fills frames 0 to 47999 and note 60 the rest. The events and PeriodForFrame change
    // at the same frame, so sound and description agree.
    TMelody() : m_Source({ Sung(2.0, float(kFs), [](double t) { return NoteHz(t < 1.0 ? 57 : 60); }) })
    {
        for (long long ll = 0; ll < 96000; ll += kHop) {
            m_Events.push_back(
                new CPliantPitchEventConcrete(ll, 0, CPliantPitchEvent::eKindPitch, ll < 48000 ? 57.0f : 60.0f));
            m_Events.push_back(new CPliantPitchEventConcrete(ll, 0, CPliantPitchEvent::eKindConfidence, 0.9f));
            m_Events.push_back(new CPliantPitchEventConcrete(ll, 0, CPliantPitchEvent::eKindEnergy, -20.0f));
        }
        // The notes are found from the events. The tests rely on there being exactly two, the
        // first of them at 57, because FirstNote simply takes the beginning of the list.
        m_pNotes = std::make_unique<CPliantManipulatorConcrete>(&m_Events, -1, -1, float(kFs), nullptr, true);
        REQUIRE(m_pNotes->DataForKind(CPliantPitchEvent::eKindNote).size() == 2);
    }
    // The events were made with new and the list holds plain pointers, so they have to be deleted
    // here.
    ~TMelody() override { DeleteEvents(m_Events); }
    CPliantManipulator::iterator FirstNote() { return m_pNotes->DataForKind(CPliantPitchEvent::eKindNote).begin(); }
    // The period is in frames: about 218.2 for note 57 at 220 Hz.
    float PeriodForFrame(unsigned u) const override
    {
        CHECK(u < m_Source.numFrames()); // there are no others
        return float(kFs / NoteHz(u < 48000 ? 57 : 60));
    }
    long FillRangesForPosition(tMarkerRange* p, double dPosition, bool) override
    {
        // Plays the first m_iRepeats frames of the file in a loop. With 24000, position 70000
        // falls into the third round, which starts at 70000 / 24000 * 24000 = 48000 by integer
        // division.
        if (m_iRepeats > 0) {
            *p = {
                0, m_iRepeats, int64_t(dPosition) / m_iRepeats * m_iRepeats, m_iRepeats, false, false, m_pNotes.get()
            };
            return 0;
        }
        *p = { 0, 96000, 0, int64_t(96000 * m_dStretch), false, false };
        // A listed range that contains the position replaces the whole file, and the last match
        // wins. Where none matches, the whole file stays in place.
        for (tMarkerRange const& range : m_vRanges)
            if (range.CheckLocation(int64_t(dPosition)) >= 0)
                *p = range;
        // Has to come after the loop, since copying a range overwrites the manipulator too and the
        // listed ranges carry none.
        p->pManipulator = m_pNotes.get();
        return 0;
    }
    TSource m_Source;
    CPliantPitchEvents m_Events;
    std::unique_ptr<CPliantManipulatorConcrete> m_pNotes;
    // Length of the output over that of the file: 1.5 turns 96000 frames into 144000.
    double m_dStretch = 1.0;
    int64_t m_iRepeats = 0;              // frames of the file that play again and again
    std::vector<tMarkerRange> m_vRanges; // in place of the whole file
};

static double LevelOf(const std::vector<float>& v, double dTime, double dNote)
{
    // Measures 9600 frames, or 0.2 s, from dTime on, so the sound must reach at least that far and
    // the note must not change within it.
    return std::abs(Partial(&v[size_t(dTime * kFs)], 9600, NoteHz(dNote) / kFs));
}

static TSound Play(TMelody& melody, CElasticAudio& engine, long lFrames)
{
    engine.SetSamplerate(kFs);
    engine.SetAudioDataProvider(&melody.m_Source);
    engine.SetWarpMarkerProvider(&melody);
    engine.SetEAPitchProvider(&melody);
    // Comes after the providers are set, so that the engine starts afresh with this melody.
    engine.reset();
    // Filled with a value far above the sound's level, so that samples which the engine fails to
    // write would stand out.
    TSound out(1, std::vector<float>(size_t(lFrames), 9.0f));
    Render(engine, out, 0, 512);
    return out;
}

TEST_CASE("Edited notes sound at their new pitch and level, at any tempo; the others as they were")
{
    TMelody melody;
    const double dRecorded = LevelOf(melody.m_Source.m_Sound[0], 0.4, 57);
    // Four semitones up, from 57 to 61. The second note stays unedited and serves as the
    // comparison.
    melody.m_pNotes->SetTranspose(4.0f, melody.FirstNote());
    for (double dStretch : { 1.0, 1.5 }) {
        melody.m_dStretch = dStretch;
        const auto pEngine = CElasticAudio::CreateElasticAudioUniquePtr(CElasticAudio::ePliantPitch, true, 1, 512);
        const TSound out = Play(melody, *pEngine, long(95000 * dStretch));
        // Times grow with the stretch. At 1.5 the first note is measured from 0.6 s and the second
        // from 2.1 s, which is after the change at 1.5 s.
        CHECK(LevelOf(out[0], 0.4 * dStretch, 61) > 0.7 * dRecorded);
        CHECK(LevelOf(out[0], 0.4 * dStretch, 57) < 0.05 * dRecorded);
        CHECK(LevelOf(out[0], 1.4 * dStretch, 60) > 0.9 * dRecorded);
    }
    // -20 dB is a tenth of the amplitude, and the limit of 0.15 leaves some room. The
    // transposition still holds, so the note is looked for at 61.
    melody.m_pNotes->SetVolume_dB(-20.0f, melody.FirstNote());
    const auto pEngine = CElasticAudio::CreateElasticAudioUniquePtr(CElasticAudio::ePliantPitch, true, 1, 512);
    CHECK(LevelOf(Play(melody, *pEngine, 90000)[0], 0.5, 61) < 0.15 * dRecorded);

    // A note that is held in an editor, an octave higher; also when its region plays another place, and to one ear
    for (int iChannels : { 1, 2 }) {
        const auto pHeld =
            CElasticAudio::CreateElasticAudioUniquePtr(CElasticAudio::ePliantPitch, true, iChannels, 512);
        // The region now loops over 24000 silent frames, while the held position 70000 lies
        // elsewhere in the file. Sound can thus come only from the held place. The engine has two
        // channels, but the preview asks for one.
        if (iChannels == 2) { // what the region plays is silent
            melody.m_iRepeats = 24000;
            std::fill_n(melody.m_Source.m_Sound[0].begin(), 24000, 0.0f);
        }
        pHeld->SetSamplerate(kFs);
        pHeld->SetAudioDataProvider(&melody.m_Source);
        pHeld->SetWarpMarkerProvider(&melody);
        pHeld->SetEAPitchProvider(&melody);
        pHeld->reset();
        // Frame 70000 lies in the second note; it is held at 72 instead of 60.
        melody.m_pNotes->SetPitchPreviewPosAndTranspose(70000, 60.0f, 72.0f);
        std::vector<float> vHeld(size_t(24000));
        for (size_t u = 0; u < vHeld.size(); u += 480) {
            float* pTo = vHeld.data() + u;
            pHeld->renderPreview(melody.m_pNotes.get(), &pTo, 1, 480);
        }
        CHECK(LevelOf(vHeld, 0.2, 72) > 0.5 * dRecorded);
        CHECK(LevelOf(vHeld, 0.2, 60) < 0.05 * dRecorded);
    }
}

TEST_CASE("Whatever comes before, a note without edits falls back to where it was recorded")
{
    // The last range tells where the end of the song comes from. In the second case the file skips
    // 39 frames, less than one period. In the third 9990 frames take 12000, after which the output
    // runs 2010 frames behind the file, so output frame 90000 plays file frame 87990.
    const struct
    {
        char m_acBefore[24];
        float m_fTranspose; // of the first note
        std::vector<tMarkerRange> m_vRanges;
    } aCases[] = {
        { "a transposed note", 4.0f, { { 0, 96000, 0, 96000, false, false } } },
        { "a jump", 0.0f, { { 0, 10011, 0, 10011, false, false }, { 10050, 85950, 10011, 85950, false, false } } },
        { "a slower part", 0.0f, { { 0, 9990, 0, 12000, false, false }, { 9990, 86010, 12000, 86010, false, false } } },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_acBefore);
        TMelody melody;
        melody.m_vRanges = c.m_vRanges;
        melody.m_pNotes->SetTranspose(c.m_fTranspose, melody.FirstNote());
        const auto pEngine = CElasticAudio::CreateElasticAudioUniquePtr(CElasticAudio::ePliantPitch, true, 1, 512);
        const TSound out = Play(melody, *pEngine, 95000);
        const auto recorded = [&](size_t i) {
            return melody.m_Source.m_Sound[0][size_t(c.m_vRanges.back().OriginalPosForWarpPos(double(i)))];
        };
        // Compares samples and not levels, so the unedited note must have returned to the recorded
        // phase and not just to its pitch.
        CHECK(Largest(88000, 94000, [&](size_t i) { return out[0][i] - recorded(i); }) < 1e-3f);
    }
}

TEST_CASE("A note that is held in an editor has the formants that it has in the song")
{
    TMelody melody;
    const auto pEngine = CElasticAudio::CreateElasticAudioUniquePtr(CElasticAudio::ePliantPitch, true, 1, 512);
    const std::vector<float> vUnshifted = Play(melody, *pEngine, 90000)[0];
    pEngine->propertySetPosition(1, 62); // "Formant Shift", +7
    const std::vector<float> vSong = Play(melody, *pEngine, 90000)[0];
    // Held at its own pitch, so that nothing but the formant shift set above can change the levels
    // of its partials.
    melody.m_pNotes->SetPitchPreviewPosAndTranspose(70000, 60.0f, 60.0f);
    std::vector<float> vHeld(size_t(24000));
    for (size_t u = 0; u < vHeld.size(); u += 480) {
        float* pTo = vHeld.data() + u;
        pEngine->renderPreview(melody.m_pNotes.get(), &pTo, 1, 480);
    }
    // 12 * log2(5) is about 27.86 semitones, so this note number is 87.86 and has five times the
    // frequency of note 60.
    const double d5 = 60.0 + 12.0 * std::log2(5.0); // the fifth partial, which the formant reaches only when shifted
    CHECK(LevelOf(vSong, 1.4, d5) > 1.5 * LevelOf(vUnshifted, 1.4, d5));
    for (const double dPartial : { 1.0, 2.0, 3.0, 4.0, 5.0 }) {
        const double dNote = 60.0 + 12.0 * std::log2(dPartial);
        CHECK(LevelOf(vHeld, 0.2, dNote) == doctest::Approx(LevelOf(vSong, 1.4, dNote)).epsilon(0.1));
    }
}

TEST_CASE("A held note leaves no trace in the song, nor the song in a note that is held again")
{
    TMelody melody;
    // Silences the song's first half second. What sounds there must have come from the held note,
    // which is taken from frame 70000.
    std::fill_n(melody.m_Source.m_Sound[0].begin(), 24000, 0.0f);
    melody.m_pNotes->SetPitchPreviewPosAndTranspose(70000, 60.0f, 60.0f);
    const auto pEngine = CElasticAudio::CreateElasticAudioUniquePtr(CElasticAudio::ePliantPitch, true, 1, 512);
    // Doesn't reset the engine, so whatever an earlier call or the song left behind would be heard
    // here.
    const auto hold = [&] {
        std::vector<float> v(size_t(24000));
        for (size_t u = 0; u < v.size(); u += 480) {
            float* pTo = v.data() + u;
            pEngine->renderPreview(melody.m_pNotes.get(), &pTo, 1, 480);
        }
        return v;
    };
    TSound song = Play(melody, *pEngine, 12000);
    const std::vector<float> vHeld = hold();
    const double dHeld = LevelOf(vHeld, 0.2, 60);
    Render(*pEngine, song, 12000, 500); // a rest
    CHECK(Peak(song) < 1e-4f);
    // Measured from the very first frame: held again after a rest in the song, the note must be
    // there at once.
    CHECK(LevelOf(hold(), 0.0, 60) == doctest::Approx(dHeld).epsilon(0.01));

    // Held while the song plays: neither hears of the other
    TSound both = song;
    std::vector<float> vBoth(size_t(24000));
    // The same stretch of song, from frame 36000 on, is rendered twice after a reset, first alone
    // and then in turns with the held note. The two must be equal to the last bit.
    for (TSound* pSong : { &song, &both }) {
        pEngine->reset();
        pSong->at(0).resize(24000);
        for (size_t u = 0; u < 24000; u += 480) {
            float *pTo = pSong->at(0).data() + u, *pHeld = vBoth.data() + u;
            pEngine->renderStretchedLoop(36000.0 + double(u), 480, &pTo);
            if (pSong == &both)
                pEngine->renderPreview(melody.m_pNotes.get(), &pHeld, 1, 480);
        }
    }
    CHECK(Difference(both, song) == 0.0f);
    CHECK(LevelOf(vBoth, 0.2, 60) == doctest::Approx(dHeld).epsilon(0.01));
    song[0].assign(12000, 0.0f);

    // What was held takes no time of the song's
    pEngine->SetWarpMarkerProvider(nullptr);
    pEngine->reset();
    Render(*pEngine, song, 0, 500);
    hold();
    // The song stands at output and file frame 12000 when the stretch changes to 2. The 12000
    // silent frames that are left then take 24000, hence the end at 36000, which is index 24000 of
    // this buffer. Had the held note used up song time, sound would come earlier.
    pEngine->SetTransposeAndStretchfactor(0.0, 2.0, PreRenderOff);
    song[0].resize(60000);
    Render(*pEngine, song, 12000, 500);
    CHECK(Peak(song[0], 0, 23000) == 0.0f); // the rest ends at 36000
    CHECK(Peak(song[0], 24000, 30000) > 0.1f);
}

TEST_CASE("Pitches count as soon as they are known, and nobody is asked for those of another sound")
{
    struct TAnalysis final : EAPitchProvider
    {
        float PeriodForFrame(unsigned) const override
        {
            ++m_iAsked;
            return m_fPeriod;
        }
        // Zero until the analysis has ended. The engine gets the provider while the period is
        // still zero and must use the later value.
        float m_fPeriod = 0.0f;
        mutable int m_iAsked = 0;
    } analysis;
    TMelody melody;
    const double dRecorded = LevelOf(melody.m_Source.m_Sound[0], 0.4, 57);
    const auto pEngine = CElasticAudio::CreateElasticAudioUniquePtr(CElasticAudio::ePliantPitch, true, 1, 512);
    pEngine->SetSamplerate(kFs);
    pEngine->SetAudioDataProvider(&melody.m_Source);
    pEngine->SetWarpMarkerProvider(&melody);
    pEngine->SetEAPitchProvider(&analysis);
    pEngine->SetTransposeAndTempo(4.0, 0.0f, PreRenderOff);
    analysis.m_fPeriod = melody.PeriodForFrame(0); // it has ended
    TSound out(1, std::vector<float>(40000));
    pEngine->reset();
    Render(*pEngine, out, 0, 512);
    CHECK(LevelOf(out[0], 0.4, 61) > 0.7 * dRecorded);

    analysis.m_iAsked = 0;
    // When the engine changes to another sound, the provider still belongs to the old one, so the
    // count must stay at zero.
    TSource next({ Sine(48000, 440.0f, 0.5f) });
    pEngine->SetAudioDataProvider(&next);
    CHECK(analysis.m_iAsked == 0); // it may be gone by now
}

TEST_CASE("A voice that goes on for long stays as it is")
{
    // The second sine is the octave of the first. Rendering starts at 19 s and its 90000 frames
    // end at 20.875 s, inside the 21 s source.
    TSource source({ Sum(Sine(21 * 48000, 203.72f, 0.3f), Sine(21 * 48000, 407.44f, 0.3f)) });
    const auto pEngine = MakeEngine(source, { .m_eType = CElasticAudio::ePliantPitch,
                                              .m_dTranspose = 3.0,
                                              .m_uChannels = 1,
                                              .m_fPeriod = 48000.0f / 203.72f });
    TSound out(1, std::vector<float>(90000));
    Render(*pEngine, out, 19 * 48000, 512);
    // Three semitones above 203.72 Hz are 203.72 * 2^(3/12) = 242.27 Hz.
    const auto level = [&](long l) { return std::abs(Partial(out[0].data() + l, 20000, 242.27 / 48000.0)); };
    CHECK(level(60000) == doctest::Approx(level(20000)).epsilon(0.01));
}

TEST_CASE("A vowel's first and last period don't pile up beside an s, nor while they are held")
{
    struct : EAPitchProvider
    {
        // On the vowel's side of frame 24000 the period is 480 frames, the 100 Hz of the sine; on
        // the other side it is 24. The flag swaps the sides.
        float PeriodForFrame(unsigned u) const override { return (u < 24000) == m_bVowelFirst ? 480.0f : 24.0f; }
        bool m_bVowelFirst = true;
    } pitch;
    TSource source({ Sine(24000, 100.0f, 0.5f) });
    // The added second half is silent, so a peak after the vowel can come only from its own
    // periods piling up.
    source.m_Sound[0].resize(48000);
    const auto pEngine =
        MakeEngine(source, { .m_eType = CElasticAudio::ePliantPitch, .m_dTranspose = 3.0, .m_uChannels = 1 });
    pEngine->SetEAPitchProvider(&pitch);
    TSound out(1, std::vector<float>(40000));
    Render(*pEngine, out, 0, 512);
    CHECK(Peak(out[0], 20000) < 1.1f * Peak(out[0], 0, 20000));

    TMelody melody;
    source.m_Sound[0] = Sine(48000, 100.0f, 0.5f);
    for (const bool bVowelFirst : { true, false })
        for (const long long llPosition : { 23995, 24005 }) {
            // The held positions lie five frames to either side of the change of period. The
            // melody lends only its manipulator here; the sound comes from source, whose peak is
            // 0.5.
            pitch.m_bVowelFirst = bVowelFirst;
            pEngine->SetEAPitchProvider(&pitch);
            melody.m_pNotes->SetPitchPreviewPosAndTranspose(llPosition, 57.0f, 57.0f);
            std::vector<float> vHeld(size_t(24000));
            float* pTo = vHeld.data();
            pEngine->renderPreview(melody.m_pNotes.get(), &pTo, 1, 24000);
            CHECK(Peak(vHeld) < 0.6f);
        }
}

TEST_CASE("A partial of a voice with vibrato keeps its level when it is stretched")
{
    TMelody melody;
    for (size_t i = 0; i < 96000; ++i) {
        // The vibrato is put into the phase. Its slope swings the frequency by 1.3 * 2 * pi * 5.5,
        // about 45 Hz, to either side of 2000 Hz.
        const double t = double(i) / kFs, dCycles = 2000.0 * t + 1.3 * std::sin(2.0 * M_PI * 5.5 * t);
        melody.m_Source.m_Sound[0][i] = float(std::sin(2.0 * M_PI * dCycles));
    }
    melody.m_dStretch = 0.9;
    const auto pEngine = CElasticAudio::CreateElasticAudioUniquePtr(CElasticAudio::ePliantPitch_PV, true, 1, 512);
    pEngine->propertySetPosition(0, 0); // "Complex"
    const TSound out = Play(melody, *pEngine, 80000);
    // Looks at about 10 ms at a time, so that a short dip isn't hidden by a louder place. doctest
    // adds 1 to the larger value before it applies epsilon, so peaks from 0.9 to about 1.1 pass.
    for (size_t i = 10000; i < 75000; i += 500)
        CHECK(Peak(out[0], i, i + 500) == doctest::Approx(1.0).epsilon(0.05));
}

TEST_CASE("The tone of a voice and its noise have levels of their own")
{
    TMelody melody;
    melody.m_Source.m_Sound[0] = Sum(melody.m_Source.m_Sound[0], Noise(96000, 0.02f));
    tEAPliantData data;
    data.pPitchChunk = CEAPitchChunk::Create(true, 200, kHop);
    // 200 entries, one per hop of 480 frames, cover the 96000 frames of the melody.
    for (unsigned i = 0; i < 200; ++i)
        data.pPitchChunk->SetPeriodForIdx(melody.PeriodForFrame(i * unsigned(kHop)), i);
    const auto play = [&](int iTone, int iNoise) {
        const auto pEngine = CElasticAudio::CreateElasticAudioUniquePtr(CElasticAudio::ePliantPitch_PV, true, 1, 512);
        pEngine->SetEAPliantDataAndFileToRegionOffset(&data, 0);
        pEngine->propertySetPosition(1, iTone);
        pEngine->propertySetPosition(2, iNoise);
        return Play(melody, *pEngine, 90000)[0];
    };
    // Once the tone alone and once the noise alone, so that either control can be checked for what
    // it lets through.
    const std::vector<float> vTone = play(100, 0), vNoise = play(0, 100);
    CHECK(LevelOf(vTone, 0.4, 57) > 0.9 * LevelOf(melody.m_Source.m_Sound[0], 0.4, 57));
    CHECK(LevelOf(vNoise, 0.4, 57) < 0.03 * LevelOf(vTone, 0.4, 57));
    CHECK(Peak(vNoise, 10000, 40000) > 0.01f);
}
