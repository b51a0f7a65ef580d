/*
 * Plays a simulated string and judges the sound by its pitch in cents, its peaks and the strength
 * of its partials. A rig ties string, exciter and pickup together, so a test makes its settings,
 * calls Start and takes samples from Play. The notes lie in a control buffer that a test may
 * refill to lead the pitch elsewhere while the string sounds. Further exciters come in by handing
 * the string a new list, and the test has to start them itself, after the string, as they need its
 * element count.
 */
#include "dsp/oscillators/Listen.h"
#include "dsp/strings/FDString.h"
#include "platform/Random.h"
#include <doctest/doctest.h>
#include <numeric>
#include <utility>

// A string with one exciter and one pickup
struct TString : TRig
{
    // The parts are hooked up by address, so a TString has to stay where it was built. The notes
    // are zero until Start fills them.
    explicit TString(float fFs = 48000.0f, long lMaxElements = 200, long lExciter = CFDExcite::kImpulse)
        : TRig(512, fFs, 32), m_String(m_Data, nullptr, 0, lMaxElements), m_Exciter(m_Data, nullptr), m_Pickup(m_Data),
          m_vNote(size_t(m_Data.m_lNumControlBlocks)), m_vOut(512)
    {
        CFDExcite* pExciter = &m_Exciter;
        CFDPickup* pPickup = &m_Pickup;
        m_String.SetExciters(1, &pExciter);
        m_String.SetPickups(1, &pPickup);
        m_String.SetModulation(0, m_vNote.data());
        m_String.SetOutput(0, m_vOut.data());
        m_Exciter.SetType(lExciter);
    }
    // Begins a note in the order the parts need: the key goes into the control buffer, the
    // string's SetStart returns the number of elements, and exciter and pickup are set for that
    // many. There is no Reset in it, so a call while the string sounds puts a new note on top of
    // what rings.
    void Start(float fKey, float fVelocity = 0.8f)
    {
        std::fill(m_vNote.begin(), m_vNote.end(), fKey);
        const long lElements = m_String.SetStart(fVelocity, fKey, 1.0f, 0.0f);
        m_String.Start();
        m_Exciter.SetStart(fVelocity, fKey, lElements);
        m_Exciter.Start();
        m_Pickup.SetStart(fKey, lElements);
        m_Pickup.Start();
    }
    // Only releases the note; the sound dies away as Play goes on.
    void Stop()
    {
        m_String.Stop();
        m_Exciter.Stop();
    }
    // Goes on from where the last call ended, so calls in a row make one continuous sound. lBlock
    // may be 512 at most, the size of m_vOut.
    std::vector<float> Play(long lFrames, long lBlock = 512)
    {
        return Run(lFrames, { lBlock }, m_vOut.data(), 1, [this] { m_String.Process(); });
    }
    CFDString m_String;
    CFDExcite m_Exciter;
    CFDPickup m_Pickup;
    std::vector<float> m_vNote, m_vOut;
};

TEST_CASE("String: in tune at every key, stiffness and sample rate")
{
    for (float fFs : { 44100.0f, 96000.0f })
        for (float fStiffness : { 0.0f, 0.3f })
            for (float fKey : { 24.0f, 48.0f, 84.0f, 115.0f }) {
                CAPTURE(fFs);
                CAPTURE(fStiffness);
                CAPTURE(fKey);
                TString string(fFs);
                string.m_String.SetStiffness(fStiffness);
                string.m_String.SetInnerLoss(0.2f);
                string.Start(fKey);
                // Key 69 is 440 Hz and 12 keys make an octave. Key 115 is about 6272 Hz, only some
                // 7 samples a period at 44100 Hz, where tuning to half a cent is hardest.
                const double dHz = 440.0 * std::exp2((fKey - 69.0) / 12.0);
                CHECK(std::abs(CentsOff(string.Play(long(0.4f * fFs)), dHz / double(fFs))) < 0.5);
            }
}

TEST_CASE("String: in tune wherever a note is led, and without a click on the way")
{
    for (float fStiffness : { 0.0f, 0.3f }) {
        CAPTURE(fStiffness);
        TString string;
        string.m_String.SetStiffness(fStiffness);
        string.m_String.SetInnerLoss(0.5f);
        string.Start(48.0f);
        const std::vector<float> vBefore = string.Play(4800);
        // No new Start: the control notes alone lead the string from 48 to 88.
        std::fill(string.m_vNote.begin(), string.m_vNote.end(), 88.0f);
        const std::vector<float> v = string.Play(9600);
        // A click would show as a sharp bend in the waveform, so the largest one is held against
        // the level the tone had before.
        CHECK(LargestBend(v, 0) < 0.3f * Peak(vBefore, 2400));
        const double dFrequency = 440.0 * std::exp2(19.0 / 12.0) / 48000.0;
        // Makes sure that there is a partial at the new pitch, 1318.5 Hz, before its tuning is
        // measured; otherwise the cents could come from next to nothing.
        CHECK(std::abs(Partial(v.data(), 9600, dFrequency)) > 0.1 * double(Peak(v, 4800)));
        CHECK(std::abs(CentsOff(v, dFrequency)) < 1.0);
    }
}

TEST_CASE("String: exciters play a note, which rests and ends after its release")
{
    const struct { char m_aName[12]; long m_lType; } aCases[] = {
        { "impulse", CFDExcite::kImpulse }, { "hammer", CFDExcite::kStrike }, { "falling", CFDExcite::kGravStrike },
        { "bow", CFDExcite::kBow }, { "wide bow", CFDExcite::kBowWide }, { "noise", CFDExcite::kNoise },
        { "external", CFDExcite::kExternal }, { "pick", CFDExcite::kPick }, { "ball", CFDExcite::kBouncing },
        { "blown end", CFDExcite::kBlowEnd }, { "blown", CFDExcite::kBlow }, { "valve", CFDExcite::kValve },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_aName);
        SeedPlatformRandom32(1); // the noise is always the same
        TString string(48000.0f, 200, c.m_lType);
        std::vector<float> vInput = Noise(512, 0.3f);
        // The input is connected for every type, so the loop needs no special case for the
        // external one.
        string.m_Exciter.SetInput(0, vInput.data());
        string.m_String.SetInnerLoss(0.3f);
        string.m_String.SetMediaLoss(0.4f);
        string.m_String.SetMediaStopScale(2.5f);
        string.Start(57.0f);
        const std::vector<float> v = string.Play(24000, 101);
        CHECK(Peak(v) < 20.0f);
        // Both sums are powers: half the squared amplitude of each of 20 harmonics, up to 4400 Hz,
        // against the variance of the whole. The window of 9600 samples holds exactly 44 periods
        // of 220 Hz, so the harmonics of a string in tune don't leak into each other.
        double dNote = 0.0, dAll = 0.0;
        for (long k = 1; k <= 20; ++k)
            dNote += 0.5 * std::norm(Partial(v.data() + 9600, 9600, double(k) * 220.0 / 48000.0));
        // The mean is taken out so that a constant offset doesn't count as sound.
        const double dMean = std::accumulate(v.begin() + 9600, v.begin() + 19200, 0.0) / 9600.0;
        for (size_t i = 9600; i < 19200; ++i)
            dAll += (v[i] - dMean) * (v[i] - dMean) / 9600.0;
        // A tenth of the power on the harmonics lets a noisy exciter pass, but not a hiss without
        // pitch.
        CHECK(dNote > 0.1 * dAll);
        string.Stop();
        // After two seconds the string itself has to report that it has no signal.
        string.Play(96000);
        CHECK_FALSE(string.m_String.GetSignal());
    }
}

TEST_CASE("String: an object that is switched on waits for the next note, whatever it did before")
{
    TString string(48000.0f, 200, CFDExcite::kBow);
    string.m_Exciter.SetGateMode(CFDExcite::kAlways);
    string.Start(48.0f);
    const float fBowed = Peak(string.Play(24000));
    // Clears what still rings, so that the silence below can be asked for as exactly zero.
    string.m_String.Reset();
    string.m_Exciter.SetUsed(false);
    string.Start(48.0f);
    // The note began with the bow off. Switching it on now must not let it join, even though its
    // gate mode is kAlways; the Start further down brings it in.
    string.m_Exciter.SetUsed(true);
    CHECK(Peak(string.Play(24000)) == 0.0f);
    string.Start(48.0f);
    CHECK(Peak(string.Play(24000)) > 0.5f * fBowed);
}

TEST_CASE("String: what lies on it changes what an impulse leaves")
{
    // m_fLevel limits the late peak as a multiple of the free string's, m_fCents is the upper
    // limit for the change in pitch. 100 leaves the pitch nearly open, while -5 asks the mass to
    // lower it by more than 5 cents.
    const struct { char m_aWhat[24]; long m_lType; float m_fStrength, m_fLevel, m_fCents; } aCases[] = {
        { "a damper takes it away", CFDExcite::kDamp, 1.0f, 0.5f, 100.0f },
        { "a mass makes it lower", CFDExcite::kMass, 0.5f, 2.0f, -5.0f },
        { "a barrier holds it back", CFDExcite::kBound, 0.9f, 0.7f, 100.0f },
        { "obstacles too", CFDExcite::kDisturbBoth, 0.9f, 0.95f, 100.0f },
    };
    const auto Play = [](long lType, float fStrength, float fFs = 48000.0f) {
        TString string(fFs);
        CFDExcite object(string.m_Data, nullptr);
        CFDExcite* apExciters[] = { &string.m_Exciter, &object };
        // This replaces the list the constructor set, so the rig's own exciter has to be in it
        // again.
        string.m_String.SetExciters(2, apExciters);
        object.SetType(lType);
        object.SetStrength(fStrength);
        object.SetRelPosition(0.5f);
        string.m_Exciter.SetRelPosition(0.3f);
        string.Start(48.0f, 1.0f);
        // The rig's Start knows only its own parts, so the object gets its element count and start
        // here.
        object.SetStart(1.0f, 48.0f, string.m_String.GetNumActiveElements());
        object.Start();
        return string.Play(long(0.5f * fFs));
    };
    const std::vector<float> vFree = Play(CFDExcite::kNone, 0.0f);
    const double dFrequency = 440.0 * std::exp2(-21.0 / 12.0) / 48000.0;
    for (const auto& c : aCases) {
        CAPTURE(c.m_aWhat);
        const std::vector<float> v = Play(c.m_lType, c.m_fStrength);
        // Sample 19200 is 0.4 s into the note, so the comparison is about what is left of it and
        // not about the impulse.
        CHECK(Peak(v, 19200) < c.m_fLevel * Peak(vFree, 19200));
        CHECK(CentsOff(v, dFrequency) - CentsOff(vFree, dFrequency) < c.m_fCents);
    }
    double adDamped[2];
    for (int i : { 0, 1 }) {
        const std::vector<float> v = Play(CFDExcite::kDamp, 0.2f, i ? 96000.0f : 48000.0f);
        // At both rates the window begins at 0.25 s and lasts 0.125 s. Twice the rate means half
        // the cycles per sample, hence the factor of 0.5.
        adDamped[i] = std::abs(Partial(v.data() + v.size() / 2, long(v.size() / 4), i ? 0.5 * dFrequency : dFrequency));
    }
    CHECK(adDamped[1] / adDamped[0] == doctest::Approx(1.0).epsilon(0.1)); // as much at every rate
}

TEST_CASE("String: bounded, whatever is set and played on")
{
    // A pass of the inner loop takes 12 numbers, 144 for each type. uNext runs on through the
    // whole test, so leaving out a type or adding a setting changes what later passes draw.
    std::vector<float> vChance = Noise(100000);
    size_t uNext = 0;
    const auto Pick = [&](float fMin, float fMax) { // its ends often
        // Draws beyond 0.625 to either side land on an end: 0.7 gives 0.5 + 0.56 = 1.06, cut to 1.
        return fMin + (fMax - fMin) * std::clamp(0.5f + 0.8f * vChance[uNext++], 0.0f, 1.0f);
    };
    for (long lType = CFDExcite::kImpulse; lType < CFDExcite::kIdle; ++lType)
        for (int i = 0; i < 12; ++i) {
            CAPTURE(lType);
            CAPTURE(i);
            // A seed for each pass lets a case that fails be repeated with the same random
            // numbers.
            SeedPlatformRandom32(uint64_t(i));
            TString string(i % 2 ? 48000.0f : 96000.0f, 104, lType);
            string.m_String.SetInnerLoss(Pick(0.0f, 1.0f));
            string.m_String.SetMediaLoss(Pick(0.3f, 1.0f));
            string.m_String.SetStiffness(Pick(0.0f, 1.0f));
            string.m_String.SetTensionMod(Pick(0.0f, 1.0f));
            string.m_Exciter.SetStrength(Pick(0.0f, 1.0f));
            string.m_Exciter.SetTimbre(Pick(-2.0f, 2.0f));
            string.m_Exciter.SetTweak1(Pick(-2.0f, 2.0f));
            string.m_Exciter.SetTweak2(Pick(-2.0f, 2.0f));
            string.m_Exciter.SetRelPosition(Pick(0.0f, 1.0f));
            string.m_Exciter.SetWidth(Pick(0.0f, 7.0f));
            string.Start(Pick(10.0f, 120.0f));
            CHECK(Peak(string.Play(6000)) < 100.0f);
            string.Start(Pick(10.0f, 120.0f)); // while it still sounds
            CHECK(Peak(string.Play(6000)) < 100.0f);
        }
}

TEST_CASE("String: a hammer that strikes one that still rings bounces off, however hard it hits")
{
    for (float fKey : { 60.0f, 120.0f }) {
        CAPTURE(fKey);
        TString string(48000.0f, 200, CFDExcite::kStrike);
        string.m_Exciter.SetStrength(1.0f);
        string.m_Exciter.SetTimbre(1.0f); // light and hard
        string.m_Exciter.SetTweak1(1.0f);
        for (int i = 0; i < 30; ++i) {
            // There is no Reset between the strokes, so after 1000 samples the hammer meets a
            // string that still moves. If a collision added energy, 30 of them would pile it up.
            string.Start(fKey, 1.0f);
            CHECK(Peak(string.Play(1000)) < 30.0f);
        }
    }
}

TEST_CASE("String: a falling hammer comes back until the key is up")
{
    TString string(48000.0f, 200, CFDExcite::kGravStrike);
    string.m_Exciter.SetStrength(1.0f); // it bounces far away
    string.Start(60.0f, 1.0f);
    int iStrokes = 0;
    bool bTouches = false;
    for (int i = 0; i < 6000; ++i) {
        // 6000 steps of 8 samples make one second. Contact is looked at only between steps, so one
        // that comes and goes within a step isn't counted.
        string.Play(8, 8);
        // Counts the changes from no contact to contact: exchange returns the old state and stores
        // the new one, which the right side of && then reads. No, yes, yes, no, yes makes two
        // strokes.
        iStrokes += !std::exchange(bTouches, string.m_Exciter.Gives()) && bTouches;
    }
    CHECK(iStrokes > 50);
    string.Stop();
    string.Play(48000);
    CHECK_FALSE(string.m_Exciter.Acts());
}

TEST_CASE("String: what rings gains nothing by new notes and slides between them")
{
    for (float fStiffness : { 0.0f, 0.5f })
        for (float fTensionMod : { 0.0f, 0.4f }) {
            CAPTURE(fStiffness);
            CAPTURE(fTensionMod);
            TString string;
            string.m_String.SetStiffness(fStiffness);
            string.Start(60.0f);
            const float fPeak = Peak(string.Play(4800));
            // From here on nothing is struck, so what the last check hears has to come from the
            // one note before.
            string.m_Exciter.SetUsed(false);
            for (int i = 0; i < 200; ++i) {
                // Tension modulation comes and goes from round to round, so its switching is
                // tested along with the jumps in pitch.
                string.m_String.SetTensionMod(i % 2 ? fTensionMod : 0.0f);
                string.Start(36.0f);
                string.Play(32);
                // Has to come after Start, which fills the notes with 36. The string is led four
                // octaves up for 96 samples, and the next round throws it back down.
                std::fill(string.m_vNote.begin(), string.m_vNote.end(), 84.0f);
                string.Play(96);
            }
            CHECK(Peak(string.Play(4800)) < 2.0f * fPeak);
        }
}

TEST_CASE("String: what lies on it, and its own tension, never give more than an impulse gave")
{
    using E = CFDExcite;
    // The last four columns are the element count, the key, the timbre of both objects and the
    // tension modulation. The first row has no objects and tests the tension alone, on just 3
    // elements.
    const struct
    {
        char m_aWhat[32];
        long m_lFirst, m_lSecond, m_lElements;
        float m_fKey, m_fTimbre, m_fTensionMod;
    } aCases[] = {
        { "tension", E::kNone, E::kNone, 3, 36.0f, 0.0f, 1.0f },
        { "obstacles around it", E::kDisturbBoth, E::kNone, 60, 108.0f, 0.0f, 0.0f },
        { "obstacles that squeeze it", E::kDisturb, E::kDisturbBoth, 60, 84.0f, 0.4f, 0.0f },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_aWhat);
        // Plays the same impulse with or without what is being tested. The free string gives its
        // peak over the first 4800 samples as the reference; the other first runs for 240000
        // samples, five seconds, so that even a tiny gain in each period has time to grow.
        const auto play = [&](bool bFree) {
            TString string;
            CFDExcite first(string.m_Data, nullptr), second(string.m_Data, nullptr);
            CFDExcite* apExciters[] = { &first, &string.m_Exciter, &second };
            string.m_String.SetExciters(3, apExciters);
            string.m_String.SetNumElements(c.m_lElements);
            string.m_String.SetTensionMod(bFree ? 0.0f : c.m_fTensionMod);
            string.Start(c.m_fKey, 1.0f);
            first.SetType(bFree ? E::kNone : c.m_lFirst);
            second.SetType(bFree ? E::kNone : c.m_lSecond);
            for (CFDExcite* p : { &first, &second }) { // where the impulse is
                p->SetStrength(1.0f);
                p->SetTimbre(c.m_fTimbre);
                p->SetStart(1.0f, c.m_fKey, string.m_String.GetNumActiveElements());
                p->Start();
            }
            string.Play(bFree ? 0 : 240000);
            return Peak(string.Play(4800));
        };
        CHECK(play(false) < 2.0f * play(true));
    }
}
