/*
 * Feeds synthetic plucked chords to the note finder and checks the notes, chord and tuning it
 * reports, the voices it uses and the sound it makes. Play drives the host block by block and can
 * append the output to a vector, so several calls make one long recording whose end is then
 * judged. The shell holds an engine, which the tests ask for what was heard.
 */
#include "framework/TestHost.h"
#include "instruments/notefinder/NoteFinderSynthShell.h"
#include "Sound.h"
#include <doctest/doctest.h>
#include <string>

// Parameter numbers of the shell; kLivingPartials is 9 and kDownSampling 10.
enum { kAnalysis = 1, kPartials = 8, kLivingPartials, kDownSampling, kResynthesis = 17 };

// Plucked notes, as MIDI keys, one after another
static void Play(CTestPlugIn& p, std::vector<std::vector<int>> const& vChords, std::vector<float>* pOut = nullptr)
{
    // A chord lasts 150 blocks of 480 samples, 1.5 s at 48 kHz, and starts at t = 0 again; an
    // empty one gives as much silence.
    for (const auto& vKeys : vChords)
        for (long lBlock = 0; lBlock < 150; ++lBlock) {
            for (long i = 0; i < 480; ++i) {
                const double t = double(lBlock * 480 + i) / 48000.0;
                float f = 0.0f;
                // Eight harmonics that get weaker upwards, with an attack of 1/300 s; key 69 is
                // 440 Hz.
                for (const int iKey : vKeys)
                    for (int n = 1; n < 9; ++n)
                        f += float(0.1 / std::pow(n, 1.3) * std::exp(-t) * std::min(t * 300.0, 1.0) *
                                   std::sin(2.0 * M_PI * 440.0 * std::exp2((iKey - 69) / 12.0) * n * t));
                p.m_vIn[0][size_t(i)] = f;
            }
            p.Run(480);
            if (pOut)
                pOut->insert(pOut->end(), p.m_vOut[0].begin(), p.m_vOut[0].begin() + 480);
        }
}

TEST_CASE("Note finder: plays the chord that it hears, and names it")
{
    CTestPlugIn p(new CNoteFinderSynthShell, 0);
    p->CtrlSetValue(kAnalysis, 1.0f);
    p->CtrlSetValue(kResynthesis, 1.0f);
    std::vector<float> vOut;
    Play(p, { { 57, 61, 64 } }, &vOut);
    const auto partial = [&](double dHz) {
        return std::abs(Partial(vOut.data() + vOut.size() - 24000, 24000, dHz / 48000.0));
    };
    for (const double dHz : { 220.0, 277.18, 329.63 }) {
        CAPTURE(dHz);
        CHECK(partial(dHz) > 0.01);
        // A factor of 1.06 is about a semitone: the neighbouring key must stay quiet.
        CHECK(partial(dHz) > 5.0 * partial(dHz * 1.06));
    }
    auto& shell = static_cast<CNoteFinderSynthShell&>(*p);
    const CMySet<unsigned char> notes = shell.GetEngine()->GetNotes();
    CHECK(notes.size() == 3);
    CHECK(notes.contains(61));
    CHECK(shell.GetEngine()->GetChord().Name({}) == "A");
    CHECK(shell.GetEngine()->GetFound().m_lCount == 3);
    CHECK(shell.GetGlobalMeasuredTuning() == doctest::Approx(440.0).epsilon(0.01));
}

TEST_CASE("Note finder: notes end when they are no longer heard, also where only their beginnings are collected")
{
    constexpr int kEvents = 18;
    CTestPlugIn p(new CNoteFinderSynthShell, 0);
    p->CtrlSetValue(kAnalysis, 1.0f);
    p->CtrlSetValue(kResynthesis, 1.0f);
    p->CtrlSetValue(kEvents, 1.0f);
    std::vector<float> vOut;
    Play(p, { { 57 }, { 60 }, { 64 } }, &vOut);
    CHECK(Peak(vOut, vOut.size() - 24000) > 0.05f);
    Play(p, { {}, {} }, &vOut);
    // Three seconds of silence went in, and the last half second must be exactly zero, not just
    // faint.
    CHECK(Peak(vOut, vOut.size() - 24000) == 0.0f);
}

TEST_CASE("Note finder: without its own sound it still sees notes end, and goes on with a new engine")
{
    CTestPlugIn p(new CNoteFinderSynthShell, 0);
    p->CtrlSetValue(kAnalysis, 1.0f);
    Play(p, { { 57 }, { 60 }, { 64 }, {} });
    CHECK(p->GetNumUsedVoices() == 0);

    auto& shell = static_cast<CNoteFinderSynthShell&>(*p);
    CNoteFinderSynth* const pBefore = shell.GetEngine();
    p->CtrlSetValue(kDownSampling, 2.0f);
    p->Idle();
    CHECK(shell.GetEngine() == pBefore); // until the next block
    // The engine is exchanged while blocks run, so a pointer fetched before may no longer be the
    // current one.
    Play(p, { { 57 } });
    CHECK(shell.GetEngine() != pBefore);
    p->Idle();
    CHECK(p->GetNumUsedVoices() == 1);
}

TEST_CASE("Note finder: a note that lives on never needs more partials than a new one")
{
    CTestPlugIn p(new CNoteFinderSynthShell, 0);
    p->CtrlSetValue(kPartials, 4.0f);
    p->CtrlSetValue(kLivingPartials, 6.0f);
    CHECK(p->CtrlValue(kLivingPartials) == 4.0f);
    // The limit also moves down with kPartials, from 4 to 3.
    p->CtrlSetValue(kPartials, 3.0f);
    CHECK(p->CtrlValue(kLivingPartials) == 3.0f);
}

TEST_CASE("Note finder: hears the same when the song cycles under the playing")
{
    std::vector<float> avOut[2];
    for (const bool bCycles : { false, true }) {
        CTestPlugIn p(new CNoteFinderSynthShell, 0);
        p->CtrlSetValue(kAnalysis, 1.0f);
        p->CtrlSetValue(kResynthesis, 1.0f);
        for (int i = 0; i < 3; ++i) {
            // Only the host's position jumps back; Play makes the same input either way, so the
            // two recordings must agree sample for sample.
            if (bCycles)
                p.m_lPosition = 0;
            Play(p, { { 50 }, { 62 } }, &avOut[bCycles]); // also leaps to overtones
        }
    }
    CHECK(avOut[1] == avOut[0]);
}
