/*
 * Renders notes with an engine whose sources play partials, then measures the level at single
 * frequencies or how abruptly samples change. Results are mainly compared with an earlier note of
 * the same rig, so absolute loudness hardly matters. Settings stay from one note to the next
 * within a case, which makes the order of its checks matter. One case leaves the engine out and
 * compares two ways of adding partials directly.
 */
#include <doctest/doctest.h>
#include "../spectral/Recording.h"
#include "AdditivePreset.h"

using namespace QuasarAudioLib2;

typedef EngineRig<AdditivePreset> Rig;

// Ends earlier notes, starts this one and drops the first fWait seconds, so that levels aren't
// measured while the sound begins. The left side is returned as a copy; both sides also stay in
// the rig, where some callers read them.
static std::vector<float> Play(Rig& rig, int iNote, float fSeconds = 0.5f, float fWait = 0.1f)
{
    rig.m_Audio.clearNotes(&rig.m_Preset);
    rig.NoteOn(iNote);
    rig.RunSeconds(fWait);
    rig.m_vLeft.clear();
    rig.m_vRight.clear();
    rig.RunSeconds(fSeconds);
    return rig.m_vLeft;
}
static constexpr float kA2 = 110.0f, kRate = 48000.0f;

// Partial 0 is the fundamental. An empty list still counts in numPartials but gets no points,
// which is how a silent harmonic is made.
static std::shared_ptr<ZoneAdditiveData> Recording(std::vector<std::vector<std::array<float, 4>>> const& vPartials)
{
    auto pData = std::make_shared<ZoneAdditiveData>();
    pData->numPartials = int(vPartials.size());
    for (size_t i = 0; i < vPartials.size(); ++i) {
        Envelope& partial = pData->partialEnvelopes[i];
        partial.setNumValuesPerPoint(3);
        for (const auto& point : vPartials[i]) { // time, level, deviation, pan
            const int n = partial.insertEvenIfExists(point[0]);
            for (int k = 0; k < 3; ++k)
                partial.setValue(n, point[size_t(k) + 1], k);
        }
    }
    return pData;
}

TEST_CASE("Additive element: harmonics of a note, all alike")
{
    Rig rig;
    rig.m_Preset.Set(kAAdNOsc, 4.5f / 120.0f); // 5.5 of them
    auto v = Play(rig, 45);
    const float fLevel = LevelAt(v, kRate, kA2);
    CHECK(fLevel > 0.01f);
    // Five harmonics are full, the sixth gets the remaining half and the seventh nothing. An
    // epsilon of doctest is relative to one plus the value, so 0.001 allows about 0.002 at a ratio
    // of 1.
    for (int n = 2; n <= 5; ++n)
        CHECK(LevelAt(v, kRate, kA2 * float(n)) / fLevel == doctest::Approx(1).epsilon(0.001));
    CHECK(LevelAt(v, kRate, kA2 * 6) / fLevel == doctest::Approx(0.5).epsilon(0.001));
    CHECK(LevelAt(v, kRate, kA2 * 7) / fLevel < 0.0001f);

    // The same from a table, as other waves are played
    rig.m_Preset.m_bSine = false;
    const auto vTable = Play(rig, 45);
    CHECK(LevelAt(vTable, kRate, kA2 * 3) / fLevel == doctest::Approx(1).epsilon(0.001));
    // Samples, not just levels, so the phases have to agree as well.
    for (size_t i = 0; i < v.size(); i += 97)
        CHECK(vTable[i] == doctest::Approx(double(v[i])).epsilon(0.001));
    // A wave whose first half is longer has harmonics of its own
    rig.m_Preset.Set(kAAdSym, 0.8f);
    rig.m_Preset.Set(kAAdNOsc, 0.0f);
    // With a single harmonic left, what sounds at twice the pitch can only come from the shape of
    // the wave.
    CHECK(LevelAt(Play(rig, 45), kRate, 2 * kA2) / fLevel > 0.1f);

    // Towards 15 kHz they fade, and nothing is beyond
    rig.m_Preset.m_bSine = true;
    rig.m_Preset.Set(kAAdSym, 0.5f);
    rig.m_Preset.Set(kAAdNOsc, 1.0f);
    v = Play(rig, 45);
    // The fade runs from 14 to 15 kHz in a straight line: (15000 - 14520) / 1000 = 0.48 for the
    // 132nd, while the 137th would be at 15070 Hz.
    CHECK(LevelAt(v, kRate, kA2 * 127) / fLevel == doctest::Approx(1).epsilon(0.001));   // 13970 Hz
    CHECK(LevelAt(v, kRate, kA2 * 132) / fLevel == doctest::Approx(0.48).epsilon(0.01)); // 14520 Hz
    CHECK(LevelAt(v, kRate, kA2 * 137) / fLevel < 0.0001f);
}

TEST_CASE("Partials: a sine from a table is a sine, at any pitch, gliding or not")
{
    AdditivePreset preset;
    VXRandomnessSource random("Test", 3, true);
    auto pFrom = std::make_unique<Partials>(), pTo = std::make_unique<Partials>();
    for (const bool bGlides : { false, true })
        for (const bool bPlaced : { false, true }) {
            CAPTURE(bGlides);
            CAPTURE(bPlaced);
            uint32_t aPhases[2][PartialRow::Padded(PartialRow::kMost)] = {};
            constexpr int kCount = 150;
            for (int i = 0; i < kCount; ++i) {
                // Both ways start from equal phases but get a copy each, because the phases they
                // leave behind are compared too.
                aPhases[0][i] = aPhases[1][i] = random.Next();
                pFrom->m_Hz[i] = 100.0f * float(i + 1);
                pTo->m_Hz[i] = pFrom->m_Hz[i] * (bGlides ? 0.97f + 0.06f * random.Uniform() : 1.0f);
                pFrom->m_Levels[i] = i % 7 ? 0.01f : 0.0f;
                pTo->m_Levels[i] = i % 7 ? 0.02f * random.Uniform() : 0.0f;
                pFrom->m_Pans[i] = bPlaced ? random.Uniform() : 0.5f;
                pTo->m_Pans[i] = bPlaced ? random.Uniform() : 0.5f;
            }
            const PartialBlock block = { *pFrom, *pTo, kCount, kRate, false, false };
            float aaSides[4][kQuasarBlock] = {};
            block.AddSines(aPhases[0], aaSides[0], aaSides[1]);
            block.AddWaves(preset.m_Wave, 0.5f, aPhases[1], aaSides[2], aaSides[3]);
            for (int c = 0; c < 2; ++c)
                for (int n = 0; n < kQuasarBlock; ++n)
                    CHECK(std::abs(aaSides[c][n] - aaSides[c + 2][n]) < 3e-5f);
            // The difference wraps and is then read as signed, so phases on either side of zero
            // count as close: 5 and 2^32 - 5 are 10 apart. 20000 is about five millionths of a
            // cycle.
            for (int i = 0; i < kCount; ++i)
                CHECK(std::abs(int32_t(aPhases[0][i] - aPhases[1][i])) < 20000); // of 2^32
        }
}

TEST_CASE("Additive element: the partials of a recording, at any pitch and speed")
{
    // The first gets louder within a second, the third is sharp
    const auto pData = Recording({ { { 0, 0, 0, 0.5f }, { 1, 0.4f, 0, 0.5f }, { 5, 0.4f, 0, 0.5f } },
                                   {},
                                   { { 0, 0.2f, 0.1f, 0.5f }, { 5, 0.2f, 0.1f, 0.5f } } });
    Rig rig;
    rig.m_Preset.Play(0, pData);
    rig.m_Preset.Set(kAAdNOsc, 1.0f);
    rig.m_Preset.Set(kAAdPVar, 1.0f);
    // After two seconds the first partial has reached its 0.4, so the third with 0.2 is half as
    // loud. Its deviation of 0.1 counts in harmonics: it is at 3.1 times the pitch, or at 3 once
    // kAAdPVar is 0.
    auto v = Play(rig, 60, 1.0f, 2.0f);
    const float fLevel = LevelAt(v, kRate, kMiddleC);
    CHECK(fLevel > 0.01f);
    CHECK(LevelAt(v, kRate, 3.1f * kMiddleC) / fLevel == doctest::Approx(0.5).epsilon(0.001));
    CHECK(LevelAt(v, kRate, 2 * kMiddleC) / fLevel < 0.0001f);
    rig.m_Preset.Set(kAAdPVar, 0.0f); // in tune
    CHECK(LevelAt(Play(rig, 60, 1.0f, 2.0f), kRate, 3 * kMiddleC) / fLevel == doctest::Approx(0.5).epsilon(0.001));
    CHECK(LevelAt(Play(rig, 72, 1.0f, 2.0f), kRate, 2 * kMiddleC) / fLevel == doctest::Approx(1).epsilon(0.001));

    // At a quarter of its speed, an octave higher: half as loud after two seconds
    rig.m_Preset.Set(kAStrtch, 0.125f);
    // These 0.2 seconds are centred on two seconds, which is half a second into the recording at a
    // quarter of the speed. The first partial is then at 0.2, half of its 0.4.
    v = Play(rig, 72, 0.2f, 1.9f);
    CHECK(LevelAt(v, kRate, 2 * kMiddleC) / fLevel == doctest::Approx(0.5).epsilon(0.01));
}

TEST_CASE("Additive element: no steps where partials come and go or sources morph")
{
    // The largest change of slope, next to that of a note that stands still
    const auto Roughness = [](const std::vector<float>& v) {
        float f = 0.0f;
        // Second difference: a jump by h shows up as about h, whereas a steady sine of amplitude a
        // gives at most a times the square of its angle per sample.
        for (size_t n = 2; n < v.size(); ++n)
            f = std::max(f, std::abs(v[n] - 2.0f * v[n - 1] + v[n - 2]));
        return f;
    };
    Rig rig;
    rig.m_Preset.Set(kAAdNOsc, 0.1f);
    const float fStill = Roughness(Play(rig, 60));
    // Plays a note while a setting swings to and fro, one run of the engine per change. A swing
    // takes about 126 runs (2 pi / 0.05), so 400 hold three. The note starts with the setting as
    // it was left, so the first change may be a jump: from 0.1 to 0.05 in the first check.
    const auto Turn = [&](auto&& turn) {
        Play(rig, 60, 0.0f);
        for (int i = 0; i < 400; ++i) {
            turn(0.5f - 0.5f * std::cos(float(i) * 0.05f));
            rig.Run();
        }
        return Roughness(rig.m_vLeft);
    };
    CHECK(Turn([&](float f) { rig.m_Preset.Set(kAAdNOsc, 0.05f + 0.05f * f); }) < 1.1f * fStill);
    CHECK(Turn([&](float f) { rig.m_Preset.Set(kATunFin, 0.5f - 0.5f * f); }) < 1.1f * fStill);

    // The swing stopped at about 0.36; the levels below are looked up at multiples of middle C.
    rig.m_Preset.Set(kATunFin, 0.5f);

    // Index 0 is the first harmonic, so vOdd gets harmonics 1, 3 up to 11 and vEven 2, 4 up to 12.
    std::vector<std::vector<std::array<float, 4>>> vOdd(12), vEven(12);
    for (size_t i = 0; i < 12; ++i)
        (i % 2 ? vEven : vOdd)[i] = { { 0, 0.125f, 0, 0.5f }, { 9, 0.125f, 0, 0.5f } };
    rig.m_Preset.Play(0, Recording(vOdd));
    rig.m_Preset.Play(1, Recording(vEven));
    rig.m_Preset.m_bMorphed = true;
    rig.m_Preset.Set(kMorAll, 1);
    rig.m_Preset.Set(kMorLinMd, 0);
    rig.m_Preset.Set(kAAdNOsc, 1.0f);
    const auto At = [&](float fPlace, int n) {
        rig.m_Preset.Set(kMorAllX, fPlace);
        return LevelAt(Play(rig, 60), kRate, kMiddleC * float(n));
    };
    const float fAlone = At(0.0f, 1);
    CHECK(fAlone > 0.01f);
    CHECK(At(0.0f, 2) < 0.001f * fAlone);
    CHECK(At(1.0f, 2) / fAlone == doctest::Approx(1).epsilon(0.01));
    CHECK(At(1.0f, 1) < 0.001f * fAlone);
    CHECK(At(0.5f, 1) == doctest::Approx(double(At(0.5f, 2))).epsilon(0.01));
    CHECK(At(0.5f, 1) > 0.3f * fAlone);
    // The even partials reach up to the 12th harmonic, the odd ones only to the 11th, so this end
    // is the rougher one to compare with.
    rig.m_Preset.Set(kMorAllX, 1.0f);
    const float fSecond = Roughness(Play(rig, 60));
    CHECK(Turn([&](float f) { rig.m_Preset.Set(kMorAllX, f); }) < 1.1f * fSecond);

    // Both sources now play the same single partial, so that a morph only changes its place.
    for (int s = 0; s < 2; ++s) { // from side to side
        rig.m_Preset.Play(s, Recording({ { { 0, 0.125f, 0, 0.5f }, { 9, 0.125f, 0, 0.5f } } }));
        rig.m_Preset.Set(kAPan + s, float(s));
    }
    rig.m_Preset.Set(kMorAllX, 0.0f);
    const float fLeft = Roughness(Play(rig, 60));
    CHECK(Turn([&](float f) { rig.m_Preset.Set(kMorAllX, f); }) < 1.5f * fLeft);
}

TEST_CASE("Additive element: a morphed source without a zone for the note changes neither pitch nor speed")
{
    for (int iWithout : { 0, 1 }) {
        CAPTURE(iWithout);
        Rig rig; // the recording is silent after a second
        const auto pData = Recording({ { { 0, 0.2f, 0, 0.5f }, { 1, 0.2f, 0, 0.5f }, { 1.01f, 0, 0, 0.5f } } });
        rig.m_Preset.Play(0, pData);
        rig.m_Preset.Play(1, pData);
        rig.m_Preset.m_apZones[iWithout]->m_iHiKey = 50;
        rig.m_Preset.Set(kASSTempo + iWithout, 0.06f); // its own would last for two seconds
        rig.m_Preset.m_bMorphed = true;
        rig.m_Preset.Set(kMorAll, 1);
        rig.m_Preset.Set(kMorLinMd, 0);
        rig.m_Preset.Set(kMorAllX, 0.5f);
        // Both sources have a zone for 47, so anything kept from this note would show in the next
        // ones.
        Play(rig, 47);
        // From 0.6 to 0.9 seconds the recording sounds, from 1.1 to 1.4 it has ended. At the tempo
        // of the source without a zone it would last for two seconds and fail the second check.
        CHECK(LevelAt(Play(rig, 60, 0.3f, 0.6f), kRate, kMiddleC) > 0.01f);
        CHECK(LevelAt(Play(rig, 60, 0.3f, 1.1f), kRate, kMiddleC) < 0.001f);
    }
}

TEST_CASE("Additive element: a recording that ends in the middle of a sound fades")
{
    Rig rig;
    // The envelopes go on for five seconds, but the end marker is at 0.3, inside the part that
    // Play keeps (0.1 to 0.6 seconds).
    rig.m_Preset.Play(0, Recording({ { { 0, 0.2f, 0, 0.5f }, { 5, 0.2f, 0, 0.5f } } }), 0.3);
    rig.m_Preset.m_apZones[0]->m_eLoop = kLoopNone;
    const auto v = Play(rig, 60);
    CHECK(rig.Peak() > 0.01f);
    CHECK(std::abs(v.back()) < 1e-6f);
    float fStep = 0.0f;
    for (size_t i = 1; i < v.size(); ++i)
        fStep = std::max(fStep, std::abs(v[i] - v[i - 1]));
    // A sine of middle C changes by at most 2 pi * 261.6 / 48000 = 0.034 of its peak per sample; a
    // sudden cut could exceed that.
    CHECK(fStep < 1.1f * rig.Peak() * 2.0f * float(M_PI) * kMiddleC / kRate);
}

TEST_CASE("Additive element: effects are heard, in the slots that preset menus have for them")
{
    Rig rig;
    rig.m_Preset.Set(kAAdNOsc, 0.2f);
    rig.m_Preset.Set(kAStereo, 1);
    // One number for the sound: weights that repeat every seven samples notice a shift in time,
    // and the factor of 3 notices a move from one side to the other.
    const auto Sum = [&] {
        const auto v = Play(rig, 45, 0.2f);
        double d = 0;
        for (size_t i = 0; i < v.size(); ++i)
            d += std::abs(double(v[i])) * double(1 + i % 7) + 3 * std::abs(double(rig.m_vRight[i]));
        return d;
    };
    const double dPlain = Sum();
    const struct
    {
        int m_iSlot;
        std::vector<AdditiveEffectType> m_vTypes;
    } aSlots[] = { { 0, { kAdditiveAmpHarmonic, kAdditiveAmpVA, kAdditiveAmpNoise } },
                   { 1,
                     { kAdditiveDissBeating, kAdditiveDissStretch, kAdditiveDissShift, kAdditiveDissCentroid,
                       kAdditiveDissNoise } },
                   { 2,
                     { kAdditiveEffSpread, kAdditiveEffAutopan, kAdditiveEffStrum, kAdditiveEffEq, kAdditiveEffComb,
                       kAdditiveEffFilter, kAdditiveEffReverb } } };
    for (const auto& slot : aSlots)
        for (const AdditiveEffectType eType : slot.m_vTypes) {
            CAPTURE(eType);
            // Ids go up by 4 from knob to knob and by 16 from slot to slot: the second knob of
            // slot 2 is kAAdEP1 + 36.
            for (int k = 0; k < 4; ++k)
                rig.m_Preset.Set(kAAdEP1 + 4 * (4 * slot.m_iSlot + k), k < 3 ? 0.7f : 0.1f);
            rig.m_Preset.Set(kAAdEfT1 + 4 * slot.m_iSlot, eType);
            rig.m_Preset.Set(kAAdE1On + 4 * slot.m_iSlot, 1);
            CHECK(std::abs(Sum() / dPlain - 1) > 0.003);
            rig.m_Preset.Set(kAAdE1On + 4 * slot.m_iSlot, 0);
            // Switched off, an effect has to leave nothing behind, as the next type is compared
            // with the same dPlain.
            CHECK(Sum() == doctest::Approx(dPlain));
        }
}
