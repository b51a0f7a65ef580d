#include "../engine/EngineRig.h"
#include "Sound.h"
#include "quasar/FilterInfo.h"
#include "quasar/audio/zones/KAZoneGroup.h"
#include <complex>
#include <doctest/doctest.h>
#include <functional>

using namespace QuasarAudioLib2;

// A sound of one oscillator, without what the engine adds for the sake of the ear
struct VoiceRig : EngineRig<>
{
    VoiceRig()
    {
        m_Preset.Set(kOutputLimiterOn, 0);
        m_Preset.Set(kAVAPhas, 0.0f);
        m_Preset.Set(kAhd1Attck, 0.0f);
    }
    // The fundamental of what has been played since a frame
    float Hz(size_t uFrom) const
    {
        // Starts at -1 because cycles lie between upward crossings: the first crossing makes it 0
        // and marks the start. Crossings at 100, 209 and 318 give 2 * 48000 / 218 = 440.4 Hz. With
        // fewer than two the result is 0. A wave that rises through zero more than once a cycle
        // would read too high.
        int iCycles = -1;
        size_t uFirst = 0, uLast = 0;
        for (size_t i = uFrom + 1; i < m_vLeft.size(); ++i)
            if (m_vLeft[i] >= 0.0f && m_vLeft[i - 1] < 0.0f) {
                if (++iCycles == 0)
                    uFirst = i;
                uLast = i;
            }
        return iCycles > 0 ? 48000.0f * float(iCycles) / float(uLast - uFirst) : 0.0f;
    }
    float PeakOf(const std::vector<float>& v, size_t uFrom) const
    {
        float f = 0.0f;
        for (size_t i = uFrom; i < v.size(); ++i)
            f = std::max(f, std::abs(v[i]));
        return f;
    }
};

static float NoteHz(float fNote) { return 440.0f * std::exp2((fNote - 69.0f) / 12.0f); }

TEST_CASE("Quasar voice: pitch")
{
    // 0.5 is the middle of each control. Coarse tuning spans 96 semitones, so 0.375 is 12 down;
    // fine tuning spans two, so 0.75 is half a semitone up; the key's own bend spans 24.
    const struct
    {
        char m_aWhat[40];
        QuasarParamID m_eParam;
        float m_fValue;
        float m_fNote;
    } aCases[] = {
        { "as played", kNoParam, 0.0f, 69.0f },
        { "tuned an octave down", kTuneCrs, 0.5f - 12.0f / 96.0f, 57.0f },
        { "fine, half a semitone", kTuneFine, 0.75f, 69.5f },
        { "the source's own tuning", kATunCrs, 0.5f + 7.0f / 96.0f, 76.0f },
        { "a bend of this key alone", kPolPB069, 0.5f + 3.0f / 24.0f, 72.0f },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_aWhat);
        VoiceRig rig;
        if (c.m_eParam != kNoParam)
            rig.m_Preset.Set(c.m_eParam, c.m_fValue);
        rig.NoteOn(69);
        rig.Run(1000);
        CHECK(std::abs(rig.Hz(500 * kQuasarBlock) / NoteHz(c.m_fNote) - 1.0f) < 0.001f);
    }

    VoiceRig rig;
    rig.NoteOn(69);
    // The lowest value of the wheel takes 69 down by two semitones to 67.
    rig.Send(0xe0, 0, 0); // the wheel, all the way down
    rig.Run(1000);
    CHECK(std::abs(rig.Hz(500 * kQuasarBlock) / NoteHz(67.0f) - 1.0f) < 0.001f);
    rig.m_Preset.Set(kAKeyTrk, 0); // now the zone's root key
    rig.Run(1000);
    CHECK(std::abs(rig.Hz(1500 * kQuasarBlock) / NoteHz(60.0f) - 1.0f) < 0.001f);
}

TEST_CASE("Quasar voice: a note begins at its frame and ends after its release")
{
    VoiceRig first, later;
    first.NoteOn(60);
    // The same note, but 37 frames into the block. Sound that began only at block borders would
    // fail the comparison, which shifts the two by 37 frames; the frame before it has to be
    // exactly silent.
    later.Send(0x90, 60, 100, 37);
    first.Run(50);
    later.Run(50);
    for (size_t i = 0; i + 37 < first.m_vLeft.size(); ++i)
        REQUIRE(std::abs(first.m_vLeft[i] - later.m_vLeft[i + 37]) < 1e-6f);
    CHECK(later.PeakOf(later.m_vLeft, 0) > 0.05f);
    CHECK(std::abs(later.m_vLeft[36]) == 0.0f);

    later.Run(200);
    // A held note keeps its voice. Once released, it has a second to fade and give the voice back.
    CHECK(later.m_Audio.getNumUsedVoices() == 1);
    later.NoteOff(60);
    later.RunSeconds(1.0f);
    CHECK(later.m_Audio.getNumUsedVoices() == 0);
    const size_t uEnd = later.m_vLeft.size();
    later.Run(10);
    CHECK(later.PeakOf(later.m_vLeft, uEnd) < 1e-5f);
}

TEST_CASE("Quasar voice: what was switched on between two notes is there from the first frame")
{
    for (const QuasarParamID eSwitch : { kAOn, kF1On }) {
        CAPTURE(eSwitch);
        std::vector<float> avFirst[2];
        // The same second note is played after the switch was off and after it was on all along.
        // The first note has ended by then, so the switch comes while no voice sounds, and the
        // first block must be the same in both.
        for (const int bBefore : { 0, 1 }) {
            VoiceRig rig;
            rig.m_Preset.Set(kBOn, 1); // silent; without it there would be no voice
            rig.m_Preset.Set(kBAmp, 0.0f);
            rig.m_Preset.Set(kF1Cut, 0.5f);
            rig.m_Preset.Set(eSwitch, bBefore);
            rig.NoteOn(60);
            rig.Run();
            rig.NoteOff(60);
            rig.RunSeconds(1.0f);
            rig.m_Preset.Set(eSwitch, 1);
            rig.m_vLeft.clear();
            rig.NoteOn(60);
            rig.Run();
            avFirst[bBefore] = rig.m_vLeft;
        }
        for (size_t i = 0; i < kQuasarBlock; ++i)
            CHECK(avFirst[0][i] == doctest::Approx(avFirst[1][i]).epsilon(0.001));
        // Two silent blocks would also be equal, so there has to be sound.
        CHECK(avFirst[0][32] != 0.0f);
    }
}

TEST_CASE("Quasar voice: a source waits, but what plays isn't stopped")
{
    VoiceRig rig;
    rig.m_Preset.Set(kAhd1Sustn, 1.0f);
    rig.m_Preset.Set(kAWait, 0.5f); // one and a half beats: 0.75 s
    rig.NoteOn(60);
    // Just short of the 0.75 s nothing may be heard, and 0.05 s later the source must have begun.
    rig.RunSeconds(0.74f);
    CHECK(rig.Peak() == 0.0f);
    rig.RunSeconds(0.05f);
    CHECK(rig.Peak() > 0.05f);
    // A new waiting time for a source that has already started must not silence it; the first 50
    // ms after the change are left out.
    rig.m_Preset.Set(kAWait, 0.1f);
    const size_t uFrom = rig.m_vLeft.size();
    rig.RunSeconds(0.1f);
    CHECK(rig.Peak(uFrom + 2400) > 0.05f);
}

TEST_CASE("Quasar voice: a voice that is taken away fades without a click")
{
    VoiceRig rig;
    rig.m_Preset.Set(kAVAPhas, 0.25f);
    rig.NoteOn(90);
    rig.Run(100);
    rig.Send(0xb0, 120, 0); // all sound off
    const size_t uFrom = rig.m_vLeft.size();
    rig.Run(8);
    // 300 frames are 6.25 ms: by then the fade must be over, and after eight blocks the voice must
    // be free again.
    CHECK(rig.PeakOf(rig.m_vLeft, uFrom + 300) < 1e-3f);
    CHECK(rig.m_Audio.getNumUsedVoices() == 0);
}

TEST_CASE("Quasar voice: pan and level")
{
    // Levels are relative to the centre, which therefore has to be the first case. 1.4125 is 3 dB
    // more. The pans of master and source multiply, so hard right with hard left leaves nothing on
    // either side.
    const struct
    {
        char m_aWhat[40];
        float m_fMaster, m_fSource;
        float m_fLeft, m_fRight;
    } aCases[] = {
        { "centre", 0.5f, 0.5f, 1.0f, 1.0f },
        { "right", 1.0f, 0.5f, 0.0f, 1.4125f },
        { "left by the source", 0.5f, 0.0f, 1.4125f, 0.0f },
        { "against each other", 1.0f, 0.0f, 0.0f, 0.0f },
    };
    float fCentre = 0.0f;
    for (const auto& c : aCases) {
        CAPTURE(c.m_aWhat);
        VoiceRig rig;
        rig.m_Preset.Set(kPan, c.m_fMaster);
        rig.m_Preset.Set(kAPan, c.m_fSource);
        rig.NoteOn(60);
        rig.Run(100);
        const float fLeft = rig.PeakOf(rig.m_vLeft, 3000), fRight = rig.PeakOf(rig.m_vRight, 3000);
        if (fCentre == 0.0f)
            fCentre = fLeft;
        CHECK(std::abs(fLeft / fCentre - c.m_fLeft) < 0.01f);
        CHECK(std::abs(fRight / fCentre - c.m_fRight) < 0.01f);
    }
}

TEST_CASE("Quasar voice: in old morphs, sources have no volume, whether or not a knob moves")
{
    struct OldPreset : StandInPreset
    {
        bool isLegacyMorph() override { return true; }
    };
    float aPeaks[2];
    for (const bool bQuiet : { false, true }) {
        EngineRig<OldPreset> rig;
        rig.m_Preset.Set(kOutputLimiterOn, 0);
        rig.m_Preset.Set(kF1On, 0);
        rig.m_Preset.Set(kAhd1Attck, 0.0f);
        if (bQuiet)
            rig.m_Preset.Set(kAAmp, 0.3f);
        rig.NoteOn(60);
        rig.Run(100);
        aPeaks[bQuiet] = rig.Peak(3200);
        for (int i = 0; i < 100; ++i) {
            // A tiny move before each block, 0.0099 in all, too small to be heard but enough that
            // a parameter changes all the time. The level must neither jump nor start to follow
            // kAAmp then.
            rig.m_Preset.Set(kATunFin, 0.5f + 0.0001f * float(i));
            rig.Run();
        }
        CHECK(rig.Peak(6400) == doctest::Approx(double(aPeaks[bQuiet])).epsilon(0.05));
    }
    CHECK(aPeaks[1] == doctest::Approx(double(aPeaks[0])).epsilon(0.05));
}

TEST_CASE("Quasar voice: a note that leaves its place, or comes back, goes on from where it is")
{
    for (const int bStereo : { 1, 0 }) {
        CAPTURE(bStereo);
        VoiceRig rig;
        rig.m_Preset.Set(kAStereo, bStereo);
        rig.m_Preset.Set(kAAmp, 0.2f); // so soft that the filter distorts nothing
        rig.m_Preset.Set(kF1Cut, 0.7f);
        rig.NoteOn(48);
        rig.Run(100);
        // Only the first 8 frames of the last block count, as they show where a change starts from
        // before the glide has got far.
        const auto Ratio = [&] { // of right to left, as the last block begins
            const size_t uFirst = rig.m_vLeft.size() - kQuasarBlock;
            float fLeft = 0.0f, fRight = 0.0f;
            for (size_t i = uFirst; i < uFirst + 8; ++i) {
                fLeft += std::abs(rig.m_vLeft[i]);
                fRight += std::abs(rig.m_vRight[i]);
            }
            return fRight / fLeft;
        };
        ControlSignal& pan = *rig.m_Preset.getCSParamValue(kAPan);
        // They build on each other: the knob moves, then velocity is routed to the pan, then that
        // slot is switched off again. So the pan goes from a fixed value to a moving one and back.
        const std::function<void()> aChanges[] = {
            [&] { rig.m_Preset.Set(kAPan, 0.7f); },
            [&] {
                pan.setSlotSelector(0, kModNoteProperty);
                pan.setSlotId(0, kNoteVelocity);
                pan.setSlotDepth(0, 0.3f);
                pan.setSlotActive(0, true);
            },
            [&] { pan.setSlotActive(0, false); },
        };
        float fBefore = Ratio();
        CHECK(fBefore == doctest::Approx(1.0f));
        for (const auto& change : aChanges) {
            change();
            rig.Run();
            // One block after the change the ratio must still be near the old one; 100 blocks
            // later it must have moved by over a fifth, or the change had no effect. The new ratio
            // is what the next change starts from.
            CHECK(Ratio() == doctest::Approx(fBefore).epsilon(0.05));
            rig.Run(100);
            CHECK(std::abs(Ratio() / fBefore - 1.0f) > 0.2f);
            fBefore = Ratio();
        }
    }
}

TEST_CASE("Quasar voice: what is switched under a held note doesn't click")
{
    struct SinePreset : StandInPreset
    {
        SynthWaveform* getVAWaveform(int s) override
        {
            const auto Make = [](float fPhase) {
                float aCycle[SynthWaveform::kFrameSize];
                for (size_t i = 0; i < std::size(aCycle); ++i)
                    aCycle[i] = std::sin(6.2831853f * (fPhase + float(i) / float(std::size(aCycle))));
                SynthWaveform wave;
                wave.generate(aCycle);
                return wave;
            };
            // Static, so the waves are made once and the pointers stay valid beyond any one
            // preset. They differ by an eighth of a cycle. The shape parameter is used as an index
            // and may only be 0 or 1.
            static SynthWaveform aWaves[2] = { Make(0.0f), Make(0.125f) };
            return &aWaves[getIntParamValue(kAVAShpe + s)];
        }
        bool isSourceFilterParallel(int) override { return getBoolParamValue(kSFiPar); }
        bool isSourceBeingMorphed(int s, bool) const override
        {
            auto& preset = const_cast<SinePreset&>(*this);
            return preset.getIntParamValue(kMorAll) == 1 && preset.isSourceOn(s);
        }
        float* getVATableA(int, int iWide) override { return m_aPans[iWide]; }
        float* getVATableB(int, int) override { return m_aRatios; }
        float* getVATableC(int, int) override { return m_aRatios; }
        float m_aPans[2][16] = { { 0.1f, 0.9f, 0.3f, 0.7f }, { 0.5f, 0.1f, 0.9f } };
        float m_aRatios[16] = { 1.0f, 1.01f, 0.99f, 1.02f, 0.98f };
    };
    const struct
    {
        char m_aWhat[40];
        QuasarParamID m_eSwitch;
        int m_iTo;
        std::vector<std::pair<QuasarParamID, int>> m_vSettings;
    } aCases[] = {
        { "a filter of the source", kAF2On, 1, {} },
        { "the first one, a comb", kAF1On, 1, { { kAF1Type, kFilterCombPos } } },
        { "side by side", kSFiPar, 1, { { kAF1On, 1 }, { kAF2On, 1 } } },
        { "two sides, with a filter", kAStereo, 0, { { kAF1On, 1 } } },
        { "two sides", kAStereo, 0, {} },
        { "another unison", kAVAWideUnison, 1, {} },
        { "another wave", kAVAShpe, 1, {} },
        { "to the second filter", kSAEfxRot, 2, { { kF2On, 1 } } },
        { "a main filter, a comb", kF1On, 1, { { kF1Type, kFilterCombPos } } },
        { "at the far end of a morph", kDOn, 0, { { kMorAll, 1 }, { kMorLinMd, 2 }, { kBOn, 1 }, { kDOn, 1 } } },
        { "the first of a morph", kAOn, 0, { { kMorAll, 1 }, { kMorLinMd, 2 }, { kBOn, 1 }, { kDOn, 1 } } },
        { "all but one of a morph", kAOn, 0, { { kMorAll, 1 }, { kMorLinMd, 0 }, { kBOn, 1 } } },
        { "levels along a line", kMorAll, 0, { { kBOn, 1 } } },
        { "a morph in place of levels", kMorAll, 1, { { kMorLinMd, 2 }, { kBOn, 1 } } },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_aWhat);
        EngineRig<SinePreset> rig;
        rig.m_Preset.Set(kOutputLimiterOn, 0);
        rig.m_Preset.Set(kAhd1Attck, 0.0f);
        rig.m_Preset.Set(kAhd1Sustn, 1.0f);
        rig.m_Preset.Set(kF1On, 0);
        rig.m_Preset.Set(kAVAPhas, 0.0f);
        rig.m_Preset.Set(kAVANOsc, 0.2f);
        for (const QuasarParamID eCutoff : { kAF1Cut, kAF2Cut, kF1Cut, kF2Cut })
            rig.m_Preset.Set(eCutoff, 0.4f);
        for (const auto& [eParam, iValue] : c.m_vSettings)
            rig.m_Preset.Set(eParam, iValue);
        // Read after the case's settings, since these may set the very switch: kDOn is first set
        // to 1 and then goes 0, 1, 0 and so on.
        const int iFrom = rig.m_Preset.getIntParamValue(c.m_eSwitch);
        rig.NoteOn(57);
        rig.Run(200);
        for (int i = 0; i < 10; ++i) {
            // Even passes go to the new value and odd ones back, so both directions are heard,
            // five times each.
            rig.m_Preset.Set(c.m_eSwitch, i % 2 ? iFrom : c.m_iTo);
            rig.Run(21);
        }
        // A sine of 220 Hz turns by 0.029 radians a frame, and the third difference is about that
        // cubed, 0.00002 of its peak. A jump of height J gives up to 2 * J, so one of 2.5 percent
        // of the peak already reaches the limit.
        float fBend = 0.0f; // the third difference: a tone as low as this one hardly has any
        for (const auto* p : { &rig.m_vLeft, &rig.m_vRight })
            for (size_t i = 200 * kQuasarBlock; i < p->size(); ++i)
                fBend = std::max(fBend, std::abs((*p)[i] - 3 * (*p)[i - 1] + 3 * (*p)[i - 2] - (*p)[i - 3]));
        CHECK(fBend < 0.05f * rig.Peak(200 * kQuasarBlock)); // fades that meet
    }
}

TEST_CASE("Quasar voice: a source's filter comes back without what it heard before")
{
    for (const QuasarParamID eSwitch : { kAF1On, kAOn }) {
        CAPTURE(eSwitch);
        VoiceRig rig;
        // B is silent but keeps the voice alive while A is off.
        rig.m_Preset.Set(kBOn, 1);
        rig.m_Preset.Set(kBAmp, 0.0f);
        rig.m_Preset.Set(kF1On, 0);
        rig.m_Preset.Set(kAhd1Sustn, 1.0f);
        rig.m_Preset.Set(kAF1On, 1);
        rig.m_Preset.Set(kAF1Type, kFilterCombPos);
        rig.m_Preset.Set(kAF1Res, 1.0f); // rings for long
        rig.NoteOn(57);
        rig.Run(300);
        // The oscillator goes silent first, so when the filter returns, the only thing that could
        // sound is what the comb still held. Ten blocks later the filter, or its whole source, is
        // switched off.
        rig.m_Preset.Set(kAVAVol, 0.0f);
        rig.Run(10);
        rig.m_Preset.Set(eSwitch, 0);
        rig.Run(300);
        rig.m_Preset.Set(eSwitch, 1);
        const size_t uFrom = rig.m_vLeft.size();
        rig.Run(100);
        CHECK(rig.Peak(uFrom) < 1e-4f);
    }
}

TEST_CASE("Quasar voice: which zones a note plays, and which its release adds")
{
    // Offers the same three zones whatever source asks. Each has a group of its own, so triggers
    // can differ, and the slow release keeps the voice in use while its zones are counted after
    // the note's end.
    struct ZonePreset : StandInPreset
    {
        ZonePreset()
        {
            for (auto& pZone : m_apMore)
                pZone->m_pGroup = std::make_shared<KAZoneGroup>(0);
            Set(kAhd1Relse, 0.5f);
        }
        int getNumZones(int) override { return 3; }
        std::shared_ptr<KAZoneInterface> getZone(int, int iZone) override { return m_apMore[iZone]; }
        std::shared_ptr<StandInZone> m_apMore[3] = { std::make_shared<StandInZone>(), std::make_shared<StandInZone>(),
                                                     std::make_shared<StandInZone>() };
    };
    // A source keeps two zones at most: with three matches the count is 2, and a release with two
    // matches brings 1 only to 2. Tuning of 0.75 is 24 semitones up, so key 60 looks for zones as
    // 84 and passes the low key of 61. Trigger 8 doesn't play for a lone note, and 2 waits for the
    // release.
    const struct
    {
        char m_aWhat[40];
        int m_aLoKeys[3], m_aTriggers[3];
        float m_fTune;
        int m_iKept; // zones that play
        int m_iFirst, m_iAfterRelease;
    } aCases[] = {
        { "the first two that match", { 0, 0, 0 }, { 1, 1, 1 }, 0.5f, 2, 0, 2 },
        { "others are out of range", { 61, 0, 61 }, { 1, 1, 1 }, 0.5f, 1, 1, 1 },
        { "found by the tuned key", { 61, 0, 61 }, { 1, 1, 1 }, 0.75f, 2, 0, 2 },
        { "one for legato notes only", { 0, 0, 61 }, { 8, 4, 1 }, 0.5f, 1, 1, 1 },
        { "one for the release", { 0, 0, 0 }, { 2, 1, 2 }, 0.5f, 1, 1, 2 },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_aWhat);
        EngineRig<ZonePreset> rig;
        rig.m_Preset.Set(kTuneCrs, c.m_fTune);
        for (int i = 0; i < 3; ++i) {
            rig.m_Preset.m_apMore[i]->m_iLoKey = c.m_aLoKeys[i];
            rig.m_Preset.m_apMore[i]->m_pGroup->m_eTrigger = KAZoneTrigger(c.m_aTriggers[i]);
            // More than there are zones, so no group limit fades any of them.
            rig.m_Preset.m_apMore[i]->m_pGroup->m_iPolyphony = 9;
        }
        rig.NoteOn(60);
        rig.Run(4);
        // The voice is taken by reference below and looked at again after the release, so there
        // has to be one.
        REQUIRE(rig.m_Audio.getNumUsedVoices() == 1);
        const QuasarVoice& voice = *rig.m_Audio.getVoices().usedVoices()[0];
        const KAZoneGroup* apGroups[QuasarVoice::kMaxActiveZones];
        CHECK(voice.getActiveGroupsWithPoly(apGroups) == c.m_iKept);
        CHECK(voice.getFirstActiveZoneWithinSource(0) == c.m_iFirst);
        rig.NoteOff(60);
        rig.Run(4);
        CHECK(voice.getActiveGroupsWithPoly(apGroups) == c.m_iAfterRelease);
    }

    EngineRig<ZonePreset> rig; // nothing matches: the voice isn't taken
    for (auto& pZone : rig.m_Preset.m_apMore)
        pZone->m_iLoKey = 61;
    rig.NoteOn(60);
    rig.Run(4);
    CHECK(rig.m_Audio.getNumUsedVoices() == 0);
}

TEST_CASE("Quasar voice: a source fades when its group has too many zones")
{
    VoiceRig rig;
    rig.m_Preset.m_apZones[0]->m_pGroup->m_iPolyphony = 1;
    rig.NoteOn(72);
    rig.Run(100);
    const float fOne = rig.PeakOf(rig.m_vLeft, 0);
    rig.NoteOn(84);
    rig.Run(100);
    CHECK(rig.Notes() == std::vector<int>{ 72, 84 }); // voices stay
    // Measured ten blocks after the second note, when the first must have faded: two notes at full
    // level would exceed the limit, and the pitch has to be that of 84 alone.
    CHECK(rig.PeakOf(rig.m_vLeft, 110 * kQuasarBlock) < 1.1f * fOne);
    CHECK(std::abs(rig.Hz(110 * kQuasarBlock) / NoteHz(84.0f) - 1.0f) < 0.01f);
    float fStep = 0.0f; // a cut would jump; the saw does so only once a cycle
    for (size_t i = 100 * kQuasarBlock; i < 106 * kQuasarBlock; ++i)
        fStep = std::max(fStep, std::abs(rig.m_vLeft[i] - rig.m_vLeft[i - 1]));
    // A saw falls by twice its peak. When both fall in the same frame the step is 4 * fOne, so a
    // little more than that is allowed.
    CHECK(fStep < 4.5f * fOne);
}

TEST_CASE("Quasar voice: sources together")
{
    struct MorphPreset : StandInPreset
    {
        bool isSourceBeingMorphed(int iSource, bool) const override { return m_bMorph && iSource < 2; }
        bool isSourceFilterOn(int iSource, int iFilter) override { return iSource == 0 && iFilter == 0; }
        bool isAnySourceFilterOn(int iSource) override { return iSource == 0; }
        bool m_bMorph = false;
    };
    // Returns the peak and, through fHz, the pitch of A and B together, with one of them tuned.
    const auto Play = [](bool bMorph, float fX, QuasarParamID eTuned, float& fHz) {
        EngineRig<MorphPreset> rig;
        rig.m_Preset.m_bMorph = bMorph;
        rig.m_Preset.Set(kOutputLimiterOn, 0);
        rig.m_Preset.Set(kMorAll, bMorph ? 1 : 0);
        rig.m_Preset.Set(kMorLinMd, 0);
        // Without a morph the line runs over four sources, and B lies a third of the way along; a
        // morph of two has B at 1.
        rig.m_Preset.Set(kMorAllX, bMorph ? fX : fX / 3);
        rig.m_Preset.Set(kBOn, 1);
        rig.m_Preset.Set(eTuned, 0.75f); // two octaves up
        for (int s = 0; s < 2; ++s)
            rig.m_Preset.Set(kAVAPhas + s, 0.0f);
        rig.NoteOn(57);
        rig.Run(400);
        fHz = 0.0f;
        // Counts upward crossings in 200 blocks, or 0.267 s. One crossing more or less is 3.75 Hz,
        // which is why the checks allow 4.
        for (size_t i = 200 * kQuasarBlock; i < rig.m_vLeft.size(); ++i)
            fHz += rig.m_vLeft[i] >= 0.0f && rig.m_vLeft[i - 1] < 0.0f;
        fHz *= 48000.0f / float(200 * kQuasarBlock);
        return rig.Peak(200 * kQuasarBlock);
    };
    float fHz = 0.0f;
    Play(false, 0.0f, kBTunCrs, fHz);
    CHECK(std::abs(fHz - 220.0f) < 4.0f);
    Play(false, 1.0f, kBTunCrs, fHz);
    CHECK(std::abs(fHz - 880.0f) < 4.0f);
    CHECK(Play(true, 0.0f, kBTunCrs, fHz) > 0.01f);
    CHECK(std::abs(fHz - 220.0f) < 4.0f);
    // B sounds at 880 Hz and A at 220 Hz. Half-way is counted in octaves, which gives 440 Hz and
    // not the mean of 550.
    CHECK(Play(true, 0.5f, kBTunCrs, fHz) > 0.01f);
    CHECK(std::abs(fHz - 440.0f) < 4.0f); // one tone half-way between theirs
}

TEST_CASE("Quasar voice: in a morph, noise has the volume of its own source alone")
{
    struct NoisePreset : StandInPreset
    {
        NoisePreset()
        {
            for (size_t i = 0; i < std::size(m_aNoise); ++i)
                m_aNoise[i] = std::sin(2.0f * float(M_PI) * float(i) / 48.0f); // 1 kHz, to be told from the saw
        }
        bool isSourceBeingMorphed(int iSource, bool) const override { return iSource < 2; }
        void getVANoise(int, float*& pLeft, float*& pRight, int& iFrames) override
        {
            pLeft = pRight = m_aNoise;
            iFrames = int(std::size(m_aNoise));
        }
        float m_aNoise[4800];
    };
    // A has only its saw and B only its noise. The saw's harmonics lie at multiples of 220 Hz,
    // with 880 and 1100 Hz the nearest, so what is measured at 1/48 of the rate, 1 kHz, is the
    // noise alone.
    const auto Level = [](QuasarParamID eVolume, float fVolume) {
        EngineRig<NoisePreset> rig;
        rig.m_Preset.Set(kOutputLimiterOn, 0);
        rig.m_Preset.Set(kF1On, 0);
        rig.m_Preset.Set(kMorAll, 1);
        rig.m_Preset.Set(kMorLinMd, 0);
        rig.m_Preset.Set(kMorAllX, 0.5f);
        rig.m_Preset.Set(kBOn, 1);
        rig.m_Preset.Set(kBVAOn, 0);
        rig.m_Preset.Set(kBNsOn, 1);
        rig.m_Preset.Set(eVolume, fVolume);
        rig.NoteOn(57);
        rig.Run(100);
        rig.m_vLeft.clear();
        rig.m_vRight.clear();
        rig.Run(750);
        return std::abs(Partial(rig.m_vLeft.data(), long(rig.m_vLeft.size()), 1.0 / 48.0));
    };
    const double dLevel = Level(kBAmp, 0.7943f);
    CHECK(dLevel > 0.001);
    // Turning A down must leave the noise as it was, though both are in one morph; turning B down
    // must take away more than half.
    CHECK(Level(kAAmp, 0.3f) == doctest::Approx(dLevel).epsilon(0.02));
    CHECK(Level(kBAmp, 0.3f) < 0.5 * dLevel);
}

TEST_CASE("Quasar voice: modulators move what they are routed to")
{
    // The last value is what the modulator should deliver, as a share of 24 semitones: velocity 64
    // raises the pitch by 24 * 64 / 127 = 12.1 semitones, and key 69, nine above 60, by 24 * 9 /
    // 120 = 1.8.
    const struct
    {
        char m_aWhat[40];
        ModType m_eType;
        int m_iID;
        float m_fValue;
    } aCases[] = {
        { "velocity", kModNoteProperty, kNoteVelocity, 64.0f / 127.0f },
        { "a perform control", kModPerform, 0, 1.0f },
        { "a key's distance", kModNoteProperty, kNoteKeyFollowFixed, 9.0f / 120.0f },
        { "the sustaining envelope", kModAhdsr, 0, 1.0f },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_aWhat);
        VoiceRig rig;
        rig.m_Preset.Set(kContrl1, 1.0f);
        rig.m_Preset.Set(kAhd1Sustn, 1.0f);
        ControlSignal& tune = *rig.m_Preset.getCSParamValue(kTuneCrs);
        tune.setSlotActive(0, true);
        tune.setSlotSelector(0, c.m_eType);
        tune.setSlotId(0, c.m_iID);
        // 0.5 is no depth, and the upper half stands for all 96 semitones, so 24 of them need
        // 0.625.
        tune.setSlotDepth(0, 0.5f + 0.5f * 24.0f / 96.0f); // two octaves
        tune.resizeNumModulators();
        rig.NoteOn(69, 64);
        rig.Run(400);
        CHECK(std::abs(rig.Hz(200 * kQuasarBlock) / NoteHz(69.0f + 24.0f * c.m_fValue) - 1.0f) < 0.01f);
    }
}

TEST_CASE("Quasar voice: main filters and those of sources")
{
    constexpr int k24dB = 7, kHighPass24dB = 24; // "LP 24dB Rich", "HP 24dB Rich"
    const struct
    {
        char m_aWhat[50];
        QuasarParamID m_eOn, m_eType, m_eCutoff;
        int m_iType;
        bool m_bLow, m_bHigh; // whether they get through
    } aCases[] = {
        { "none", kNoParam, kNoParam, kNoParam, 0, true, true },
        { "first main filter", kF1On, kF1Type, kF1Cut, k24dB, true, false },
        { "a high-pass there", kF1On, kF1Type, kF1Cut, kHighPass24dB, false, true },
        { "second, which the first one feeds", kF2On, kF2Type, kF2Cut, k24dB, true, false },
        { "first of the source", kAF1On, kAF1Type, kAF1Cut, k24dB, true, false },
        { "third of the source", kAF3On, kAF3Type, kAF3Cut, kHighPass24dB, false, true },
    };
    for (const auto& c : aCases)
        for (const bool bHigh : { false, true }) {
            CAPTURE(c.m_aWhat);
            CAPTURE(bHigh);
            VoiceRig rig;
            rig.m_Preset.Set(kF1On, 0);
            rig.m_Preset.Set(kF2On, 0);
            // Sends the output of the first main filter into the second. The first is off in the
            // case of the second, so the sound has to pass through it unchanged.
            rig.m_Preset.Set(kFSerMix, 1.0f);
            if (c.m_eOn != kNoParam) {
                rig.m_Preset.Set(c.m_eOn, 1);
                rig.m_Preset.Set(c.m_eType, c.m_iType);
                rig.m_Preset.Set(c.m_eCutoff, 0.475f); // 440 Hz
            }
            // Notes 105 and 33 have 3520 and 55 Hz. At 24 dB an octave, three octaves beyond the
            // cutoff take away about 72 dB, a factor of 4000.
            rig.NoteOn(bHigh ? 105 : 33); // three octaves above and below
            rig.Run(1000);
            // Multiplies by a turning pointer at the note's frequency, so that only this partial
            // adds up. The window 1 - cos fades both ends to keep other harmonics out and has a
            // mean of 1, so twice the sum over the frames is the partial's peak.
            std::complex<double> sum; // the fundamental, in a window
            const size_t uFrom = 250 * kQuasarBlock, uFrames = rig.m_vLeft.size() - uFrom;
            for (size_t i = 0; i < uFrames; ++i)
                sum += double(rig.m_vLeft[uFrom + i]) * (1.0 - std::cos(2.0 * M_PI * double(i) / double(uFrames))) *
                       std::polar(1.0, -2.0 * M_PI * double(NoteHz(bHigh ? 105 : 33)) / 48000.0 * double(i));
            const double dLevel = 2.0 * std::abs(sum) / double(uFrames);
            if (bHigh ? c.m_bHigh : c.m_bLow)
                CHECK(dLevel > 0.05);
            else
                CHECK(dLevel < 0.002);
        }
}

TEST_CASE("Quasar voice: followers hear their source, filters or another modulator")
{
    // Only the first follower is in use. The type says what kind of thing it hears, the source
    // which one: 0 and 1 are sources A and B, 4 and 5 the main filters.
    struct FollowerPreset : StandInPreset
    {
        bool isEnvFollowerInUse(int i) override { return i == 0; }
        int getEnvFollowerType(int) override { return m_iType; }
        int getEnvFollowerSource(int) override { return m_iSource; }
        int m_iType = kModEnvFollower, m_iSource = 0;
    };
    const struct
    {
        char m_aWhat[40];
        int m_iType, m_iSource;
        bool m_bHears;
    } aCases[] = {
        { "source A", kModEnvFollower, 0, true },
        { "source B, which is off", kModEnvFollower, 1, false },
        { "the first main filter", kModEnvFollower, 4, true },
        { "the second one, which has no input", kModEnvFollower, 5, false },
        { "an envelope", kModAhdsr, 0, true },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_aWhat);
        EngineRig<FollowerPreset> rig;
        rig.m_Preset.m_iType = c.m_iType;
        rig.m_Preset.m_iSource = c.m_iSource;
        // Middle gain and an envelope that stays at 1, so that what the follower hears is still
        // there after 200 blocks.
        rig.m_Preset.Set(kEf1Gain, 0.5f);
        rig.m_Preset.Set(kAhd1Sustn, 1.0f);
        rig.NoteOn(60);
        rig.Run(200);
        REQUIRE(rig.m_Audio.getNumUsedVoices() == 1);
        const float* const p = rig.m_Audio.getVoices().usedVoices()[0]->getModValues(kModEnvFollower);
        // Reads the first follower at the fifth point of the last block. What is off or gets no
        // input must leave it at 0.05 or below.
        CHECK((p[4] > 0.05f) == c.m_bHears);
    }
}
