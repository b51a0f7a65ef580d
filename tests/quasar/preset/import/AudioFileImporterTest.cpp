/*
 * Runs whole imports through ImportRig, which writes test sounds, fills in settings and gives
 * access to the resulting zones. An import has two steps: import() analyses the files, and
 * finalise() brings the results into the program; some tests use QuasarAudioFileImporter directly
 * to change things between the two. The tests cover mapping by name or pitch, tempo, tuning,
 * loops, the cache of analyses in the project, morphing, progress, cancelling and failure. Several
 * import repeatedly into one rig on purpose, because what an earlier import leaves behind is what
 * they check.
 */
#include "platform/AudioFileIO.h"
#include "platform/FileRef.h"
#include "platform/Paths.h"
#include "platform/Progress.h"
#include "platform/Random.h"
#include "quasar/audio/zones/KAZoneGroup.h"
#include "quasar/preset/import/ImportRig.h"
#include <algorithm>
#include <cstring>
#include <fstream>
#include <functional>
#include <sys/stat.h>

TEST_CASE("Quasar import: ten files with notes in their names map themselves")
{
    ImportRig rig;
    // All sound alike, so only their names can tell; two lie on the same key
    const struct
    {
        char m_aName[24];
        double m_dLevel;
        // C3 is 60 here, so C1 is 36 and C4 is 72. A zone goes from just above the next lower root
        // up to its own: G1 at 43 follows C1 at 36 and gets 37 to 43. The lowest starts at 0 and
        // the highest ends at 127. On the shared key the velocities are split at 64.
        int m_iRoot, m_iLoKey, m_iHiKey, m_iLoVel, m_iHiVel;
    } aFiles[] = {
        { "Vox C4.wav", 0.5, 72, 70, 72, 0, 127 },    { "Vox C1.wav", 0.5, 36, 0, 36, 0, 127 },
        { "Vox G1.wav", 0.5, 43, 37, 43, 0, 127 },    { "Vox C2.wav", 0.5, 48, 44, 48, 0, 127 },
        { "Vox F#2.wav", 0.5, 54, 49, 54, 0, 127 },   { "Vox C3_v100.wav", 0.9, 60, 55, 60, 64, 127 },
        { "Vox C3_v30.wav", 0.1, 60, 55, 60, 0, 63 }, { "Vox Eb3.wav", 0.5, 63, 61, 63, 0, 127 },
        { "Vox A3.wav", 0.5, 69, 64, 69, 0, 127 },    { "Vox C5.wav", 0.5, 84, 73, 127, 0, 127 },
    };
    std::vector<std::string> vPaths;
    for (auto const& file : aFiles)
        vPaths.push_back(rig.write(file.m_aName, 220.0, file.m_dLevel));
    REQUIRE(rig.import(rig.settings(vPaths, kImportSampler)) == kImportOK);
    REQUIRE(rig->getNumZones(0) == 10);
    for (int z = 0; z < 10; ++z) {
        CAPTURE(aFiles[z].m_aName);
        // Zones stay in the order of the files, not of their keys.
        QuasarZone const& zone = rig.zone(0, z);
        CHECK(zone.rootKey == aFiles[z].m_iRoot);
        CHECK(zone.loKey == aFiles[z].m_iLoKey);
        CHECK(zone.hiKey == aFiles[z].m_iHiKey);
        CHECK(zone.loVel == aFiles[z].m_iLoVel);
        CHECK(zone.hiVel == aFiles[z].m_iHiVel);
        CHECK(rig->getGranularData(0, z) != nullptr);
    }
    CHECK(rig->isSamplerOn(0));
    CHECK_FALSE(rig->isVAOn(0));
    CHECK(rig->getZoneAudioFilename(0, 0) == vPaths[0]);
}

TEST_CASE("Quasar import: round robins, many on a key, and files that aren't there")
{
    ImportRig rig;
    const std::string sA = rig.write("Snare C3.wav", 200.0), sB = rig.write("Snare2 C3.wav", 200.0);
    // A number sign and a digit before the path give the place in a round robin. The plain files
    // share the default group and the two places get one each, which makes three groups.
    REQUIRE(rig.import(rig.settings({ sA, "#1" + sA, "#2" + sB, rig.m_sFolder + "/none C4.wav" }, kImportSampler)) ==
            kImportOK);
    CHECK(rig->getNumGroups(0) == 3);
    CHECK(rig->roundRobinManagers[0]->getNumRoundRobinPositions() == 2);
    CHECK(rig.zone(0, 1).group->m_sName == "RR 1");
    CHECK(rig.zone(0, 0).group == rig->getDefaultGroup(0));
    // A missing file still gets a zone, and its asset remembers the path.
    CHECK(rig.zone(0, 3).audioAsset->hasFlag(AudioAsset::kMissing));
    CHECK(rig.zone(0, 3).audioAsset->getFilename() == rig.m_sFolder + "/none C4.wav");

    // Keys with fewer of them aren't silent in between
    const std::string sHat = rig.write("Hat C4.wav", 400.0);
    // Each #1 begins a new key, so keys 36, 37 and 38 get three, two and one samples.
    const std::vector<std::string> vKit = { "#1" + sA, "#2" + sB, "#3" + sA, "#1" + sHat, "#2" + sHat, "#1" + sB };
    REQUIRE(rig.import(rig.settings(vKit, kImportSampler), kMapSequential) == kImportOK);
    VXRandomnessSource random("test", 1, true);
    // The places repeat after 3 * 2 = 6 notes; a seventh shows that the round starts again.
    for (int iNote = 0; iNote < 7; ++iNote) {
        // The note is always 60 though the zones lie elsewhere, because only the choice of group
        // is looked at, not the key range.
        rig->roundRobinManagers[0]->noteOn(60, 100, random);
        int aZones[3] = {};
        for (int z = 0; z < rig->getNumZones(0); ++z)
            aZones[rig.zone(0, z).loKey - 36] += rig.zone(0, z).group->matches(60, kTriggerNoteStart, 0);
        CHECK((aZones[0] == 1 && aZones[1] == 1 && aZones[2] == 1));
    }

    // Every velocity has a sample, however many there are
    for (int iCount : { 12, 23, 130 }) {
        // All have the same name and key, so velocity alone can tell them apart. With 130 files
        // there are more than the 128 velocities, and some have to share.
        const std::vector<std::string> vMany(size_t(iCount), sA);
        REQUIRE(rig.import(rig.settings(vMany, kImportSampler)) == kImportOK);
        for (int iVelocity = 0; iVelocity < 128; ++iVelocity) {
            int iZones = 0;
            for (int z = 0; z < iCount; ++z)
                iZones += rig.zone(0, z).isInKeyAndVelocityRange(60, iVelocity);
            CHECK(iZones >= 1);
        }
    }
    // Behind what is there, one key after another
    auto more = rig.settings({ sA, sB }, kImportSampler);
    more.flags = kImportAppends | kImportNewGroup;
    REQUIRE(rig.import(more, kMapSequential) == kImportOK);
    CHECK(rig->getNumZones(0) == 132);
    // The new zones follow the 130 old ones, but their keys start again at 36, so the second one
    // gets 37.
    CHECK(rig.zone(0, 131).rootKey == 37);
    CHECK(rig.zone(0, 131).group != rig.zone(0, 0).group);
}

TEST_CASE("Quasar import: what comes to a sound leaves it as it is")
{
    ImportRig rig;
    const std::string sLoop = rig.write("Loop C3.wav", 220.0), sTone = rig.write("Tone C4.wav", 440.0);
    // The tempo is stored as a thousandth of its beats per minute, so 0.12 is 120.
    const std::pair<QuasarParamID, float> aSetting[] = { { kASSTempo, 0.12f }, { kAStereo, 1.0f },  { kAF1On, 1.0f },
                                                         { kAAdVol, 0.3f },    { kAAdNOsc, 0.25f }, { kASpVol, 0.4f } };
    for (const TImportAnalysisType eType : { kImportSampler, kImportAdditive, kImportSpectral })
        for (std::vector<std::string> const& vAdded : { std::vector{ sTone }, { sTone, sTone } }) {
            CAPTURE(int(eType));
            CAPTURE(vAdded.size());
            REQUIRE(rig.import(rig.settings({ sLoop }, eType)) == kImportOK);
            for (const auto& [id, f] : aSetting)
                rig->setParamFloat(id, f, true, kSourceUser);
            // A new import switches this on. It is then switched off by hand, and adding files
            // must not bring it back.
            CHECK(rig->sources[0].grainsFollowWave);
            rig->sources[0].grainsFollowWave = false; // an old sound
            // Made anew for each round, as the flag to append must not reach the first import.
            auto s = rig.settings(vAdded, eType);
            s.flags |= kImportAppends;
            REQUIRE(rig.import(s) == kImportOK);
            CHECK(rig->getNumZones(0) == 1 + int(vAdded.size()));
            CHECK_FALSE(rig->sources[0].grainsFollowWave);
            for (const auto& [id, f] : aSetting) {
                CAPTURE(int(id));
                CHECK(rig->getParamFloat(id, true) == doctest::Approx(f).epsilon(0.01));
            }
        }
    auto s = rig.settings({ sTone }, kImportSampler); // others can't play it
    s.flags |= kImportAppends;
    REQUIRE(rig.import(s) == kImportOK);
    // The last round above left a spectral sound, so here adding does have to switch the sampler
    // on.
    CHECK(rig->isSamplerOn(0));
}

TEST_CASE("Quasar import: what comes to a source that is listened to alone stays when all are heard again")
{
    ImportRig rig;
    rig->setParamInt(kAOn, false, true, kSourceUser);
    rig->setParamInt(kBOn, true, true, kSourceUser);
    // Soloing the first source silences the second without forgetting that it was on. The first
    // one is off apart from the solo, and the import has to change that remembered state too.
    rig->setParamInt(kS1Solo, true, true, kSourceUser);
    REQUIRE(rig.import(rig.settings({ rig.write("Pad C3.wav", 130.0) }, kImportSampler)) == kImportOK);
    CHECK_FALSE(rig->sources[1].On);
    rig->setParamInt(kS1Solo, false, true, kSourceUser);
    // Had the import switched on only what is heard during the solo, this source would fall back
    // to off here.
    CHECK(rig->sources[0].On);
    CHECK(rig->sources[1].On);
}

TEST_CASE("Quasar import: loops have the song's tempo or their own, and hits have none")
{
    const struct
    {
        // The loop's real tempo, the song's, and the one expected. A loop at 160 in a song at 156
        // keeps 160, and one that says 80 isn't doubled to fit a song at 160. Zero means no tempo,
        // which a one-shot gets even if its file names one.
        float m_fLoop, m_fSong, m_fTempo;
        bool m_bTold, m_bOneShot = false; // by the file
    } aCases[] = {
        { 160, 160, 160, false }, { 60, 60, 60, false },      { 160, 156, 160, false },
        { 85, 128, 85, false },   { 128, 90, 128, false },    { 140, 120, 140, false },
        { 80, 160, 80, true },    { 120, 90, 0, true, true }, { 120, 90, 0, false, true },
    };
    ImportRig rig;
    for (auto const& c : aCases) {
        CAPTURE(c.m_fLoop);
        CAPTURE(c.m_fSong);
        CAPTURE(c.m_bTold);
        constexpr float kRate = 44100.0f;
        std::vector<short> v;
        VXRandomnessSource random("test", 1, true);
        // Sixteen beats; at 160 beats a minute that is 264600 samples, or 6 s.
        for (int i = 0; i < int(16.0f * 60.0f * kRate / c.m_fLoop); ++i) {
            // Runs from 0 to 1 within each beat, so each beat starts a new burst of noise that
            // dies away.
            const float fWay = std::fmod(float(i) * c.m_fLoop / (60.0f * kRate), 1.0f);
            v.push_back(short(16000.0f * std::exp(-15.0f * fWay) * float(int32_t(random.Next())) * 0x1p-31f));
        }
        short const* p = v.data();
        AudioFile file;
        file.assign(&p, 1, int(v.size()), kRate, 0.0f, false);
        const std::string sPath = rig.m_sFolder + "/Loop" + std::to_string(&c - aCases) + ".wav";
        REQUIRE(file.saveAsFormat(sPath, kAudioFileTypeWave, 0, 0) == 0);
        if (c.m_bTold || c.m_bOneShot) {
            // The first word marks a one-shot and the last holds the tempo. Its bits are copied as
            // a float, since assigning it would convert it to an integer.
            uint32_t aAcid[6] = { c.m_bOneShot };
            if (c.m_bTold)
                std::memcpy(&aAcid[5], &c.m_fLoop, sizeof c.m_fLoop);
            // The temporary object is gone at the end of this statement, before the import opens
            // the file.
            CAudioFileIO(CFileRef(sPath.c_str()), 0).AddChunk(FourCC("acid"), aAcid, sizeof aAcid, true);
        }
        rig.m_Shell.m_fBPM = c.m_fSong;
        REQUIRE(rig.import(rig.settings({ sPath }, kImportGranular)) == kImportOK);
        // Approx allows 0.01 * (1 + 160), about 1.6 beats a minute at 160, so the song's 156 would
        // not pass.
        CHECK(1000.0f * rig->getParamFloat(kASSTempo, true) == doctest::Approx(c.m_fTempo).epsilon(0.01));
    }
}

TEST_CASE("Quasar import: loops and chords are played as they were recorded, and single notes are tuned")
{
    constexpr double kTurn = 2.0 * 3.141592653589793;
    const auto tone = [](int iFirstPartial, double dNote, double t) {
        double d = 0.0;
        // Partials fall off as 1/h. Starting at a higher h leaves out the fundamental, as a small
        // loudspeaker would.
        for (int h = iFirstPartial; h < 20; ++h)
            d += std::sin(kTurn * h * t * 440.0 * std::exp2((dNote - 69.0) / 12.0)) / h;
        // The sound dies away, and its first 2 ms are a ramp, which avoids a click at the start.
        return d * std::exp(-3.0 * t) * std::min(500.0 * t, 1.0);
    };
    const auto sine = [](double dNote, double t) {
        return std::sin(kTurn * t * 440.0 * std::exp2((dNote - 69.0) / 12.0));
    };
    VXRandomnessSource random("test", 1, true);
    const struct
    {
        std::function<double(double)> m_Sound;
        int m_iRoot;
        // 0.5 means untuned, and 0.1 is a fifth of a semitone. The tone at 40.2 is 0.2 too high
        // for root 40, so 0.4 brings it down. The tolerance below, about 0.07, still tells the two
        // apart.
        float m_fTune;
    } aCases[] = {
        { [&](double t) { // a tuned bass drum on each beat of 128, noise between them
             // dHalf is the same beat moved by half, which puts the noise between the drums.
             const double dBeat = std::fmod(t * 128.0 / 60.0, 1.0), dHalf = std::fmod(dBeat + 0.5, 1.0);
             // The drum's pitch falls from about 137 Hz to 24 cycles a beat, or 51.2 Hz. It has a
             // clear pitch, yet the loop must stay at 60 and untuned.
             return std::sin(kTurn * (24.0 * dBeat - 2.0 * std::exp(-20.0 * dBeat))) * std::exp(-4.0 * dBeat) +
                    0.3 * std::exp(-15.0 * dHalf) * double(int32_t(random.Next())) * 0x1p-31;
         },
          60, 0.5f },
        { [&](double t) { return tone(1, 60, t) + tone(1, 64, t) + tone(1, 67, t); }, 60, 0.5f },
        { [&](double t) { return tone(1, 40.2, std::fmod(t, 0.25)); }, 40, 0.4f }, // one note again and again
        { [&](double t) { return tone(4, 33.2, t); }, 33, 0.4f },                  // from a small loudspeaker
        { [&](double t) { // a cello's, whose fundamental is weak
             // 57 is the fundamental at a level of 0.02; 69, 76.02 and 81 are its second, third
             // and fourth partials. The loudest one would give 69, an octave too high.
             return sine(69, t) + 0.7 * sine(76.02, t) + 0.4 * sine(81, t) + 0.02 * sine(57, t);
         },
          57, 0.5f },
        { [&](double t) { // a fifth, with mains hum where its pitch seems to be
             // 47 and 54 are about 123.5 and 185 Hz, the second and third partials of some 62 Hz.
             // The hum at 60 Hz lies close to that and seems to confirm it, but the lower note is
             // the root.
             return tone(1, 47, t) + tone(1, 54, t) + 0.005 * std::sin(kTurn * 60.0 * t);
         },
          47, 0.5f },
        { [&](double t) { // a fifth through an amp, which adds their difference
             const double d = tone(1, 47, t) + tone(1, 54, t);
             // Squaring two tones adds one at the difference of their frequencies, 185 - 123.5 =
             // 61.5 Hz, so here the seeming fundamental really sounds.
             return d + 0.05 * d * d;
         },
          47, 0.5f },
        { [&](double t) { // a low string of a harp, whose odd partials are weak
             // The third and sixth partials are the loudest, which suggests a note 19 semitones
             // higher, 47 instead of 28.
             constexpr double aLevels[] = { 0.06, 0.13, 0.8, 0.56, 0.25, 1.0, 0.14, 0.18, 0.07, 0.11 };
             double d = 0.0;
             for (int h = 1; h <= 10; ++h)
                 d += aLevels[h - 1] * std::sin(kTurn * h * t * 440.0 * std::exp2((28 - 69.0) / 12.0));
             return d * std::exp(-t);
         },
          28, 0.5f },
        { [&](double t) { // an organ's pipes, with the lows cut off
             // Pairs of partial and level. Apart from the faint first one, only the third is odd;
             // without it the sound would be a note an octave higher, 48.
             constexpr double aPipes[][2] = { { 1, 0.04 }, { 2, 1.0 },  { 3, 0.38 },  { 4, 0.63 },
                                              { 6, 0.33 }, { 8, 0.69 }, { 10, 0.35 }, { 12, 0.33 } };
             double d = 0.0;
             for (auto const& [dPartial, dLevel] : aPipes)
                 d += dLevel * std::sin(kTurn * dPartial * t * 440.0 * std::exp2((36 - 69.0) / 12.0));
             return d;
         },
          36, 0.5f },
    };
    ImportRig rig;
    for (auto const& c : aCases) {
        CAPTURE(&c - aCases);
        std::vector<short> v;
        for (int i = 0; i < 4 * 44100; ++i)
            v.push_back(short(8000.0 * c.m_Sound(i / 44100.0)));
        short const* p = v.data();
        AudioFile file;
        file.assign(&p, 1, int(v.size()), 44100.0f, 0.0f, false);
        const std::string sPath = rig.m_sFolder + "/Sound" + std::string(1, char('A' + (&c - aCases))) + ".wav";
        REQUIRE(file.saveAsFormat(sPath, kAudioFileTypeWave, 0, 0) == 0);
        REQUIRE(rig.import(rig.settings({ sPath }, kImportSampler)) == kImportOK);
        CHECK(rig.zone(0, 0).rootKey == c.m_iRoot);
        CHECK(rig.zone(0, 0).fineTune == doctest::Approx(c.m_fTune).epsilon(0.05));
    }
}

TEST_CASE("Quasar import: a second import finds the analysis of the first")
{
    ImportRig rig;
    // The last two numbers are the loop in the file, in frames: 0.25 s to 0.375 s at 44100 Hz.
    const std::string sPath = rig.write("Tone.wav", 261.63, 0.5, 11025, 16537);
    const auto analyses = [&] {
        std::vector<std::pair<std::string, ino_t>> v; // a file that is written anew is another one
        for (auto const& entry : fs::directory_iterator(rig.m_Shell.projectDirectory(kProjectImportCache))) {
            struct stat info;
            stat(entry.path().c_str(), &info);
            v.emplace_back(entry.path().filename(), info.st_ino);
        }
        return v;
    };
    for (TImportAnalysisType eType : { kImportSampler, kImportSpectral, kImportAdditive, kImportAdditiveSpectral }) {
        CAPTURE(int(eType));
        REQUIRE(rig.import(rig.settings({ sPath }, eType)) == kImportOK);
        const auto vFirst = analyses();
        // The same rig goes through all types, yet the folder holds just the files of the current
        // one: one for each kind of analysis, so two for additive and spectral together.
        CHECK(vFirst.size() == (eType == kImportAdditiveSpectral ? 2 : 1));
        QuasarZone const& zone = rig.zone(0, 0);
        CHECK(zone.rootKey == 60);
        CHECK(zone.loopMode == kLoopContinuous);
        CHECK(zone.markers.timeOf(zone.markers.loopStart) == doctest::Approx(0.25).epsilon(0.001));
        CHECK(zone.markers.timeOf(zone.markers.loopEnd) == doctest::Approx(16537 / 44100.0).epsilon(0.001));
        const auto pSpectra = rig->getZoneSpectralData(0, 0);
        const int iPartials = rig->getZoneAdditiveNumPartials(0, 0);
        // pSpectra isn't read after a sampler import. The others have spectra or more than one
        // partial exactly if their type asks for it.
        if (eType != kImportSampler) {
            CHECK((pSpectra->getNumFrames() > 0) == (eType != kImportAdditive));
            CHECK((iPartials > 1) == (eType != kImportSpectral));
        }

        REQUIRE(rig.import(rig.settings({ sPath }, eType)) == kImportOK);
        // Names and inodes are unchanged, so the second import has read the files and not written
        // them again.
        CHECK(analyses() == vFirst);
        CHECK(rig->getZoneAdditiveNumPartials(0, 0) == iPartials);

        // What a user draws into a zone stays there
        if (iPartials > 1) {
            // This change must stay in the zone. If it reached the stored analysis, the next
            // import would find one partial.
            rig->setZoneAdditiveNumPartials(0, 0, 1);
            REQUIRE(rig.import(rig.settings({ sPath }, eType)) == kImportOK);
            CHECK(rig->getZoneAdditiveNumPartials(0, 0) == iPartials);
        }
    }
}

TEST_CASE("Quasar import: another take of the same name is heard, also an older one")
{
    for (const TImportAnalysisType eType : { kImportSampler, kImportGranular, kImportSpectral, kImportAdditive })
        for (const bool bReversed : { false, true }) {
            CAPTURE(int(eType));
            CAPTURE(bReversed);
            // A new rig for each pair, so no analysis made for another type can be found by
            // mistake.
            ImportRig rig;
            const auto import = [&](double dHz, int iDays) {
                const std::string sPath = rig.write("Take.wav", dHz);
                // Set after writing, because writing the file sets its time to now.
                fs::last_write_time(sPath, fs::file_time_type::clock::now() + std::chrono::days(iDays));
                auto s = rig.settings({ sPath }, eType);
                s.flags |= bReversed ? unsigned(kImportReverses) : 0u;
                REQUIRE(rig.import(s) == kImportOK);
                return rig.zone(0, 0).rootKey;
            };
            CHECK(import(220.0, -1) == 57);
            // This take is older than the analysis of the one before. Asking only whether the file
            // is newer would bring back key 57.
            CHECK(import(440.0, -2) == 69);
            CHECK(import(220.0, -1) == 57);
            // With all times made equal, the age of stored files tells nothing, and the right take
            // must still be found.
            for (auto const& entry : fs::recursive_directory_iterator(rig.m_Shell.m_sProject))
                fs::last_write_time(entry.path(), fs::file_time_type::clock::now()); // as some disks do
            CHECK(import(220.0, -1) == 57);
            CHECK(import(440.0, -2) == 69);
        }
}

TEST_CASE("Quasar import: a note without a loop can be held where it is still loud; samplers repeat all of it")
{
    ImportRig rig;
    const std::string sPath = rig.write("Tone.wav", 261.63);
    for (TImportAnalysisType eType : { kImportSampler, kImportGranular, kImportSpectral, kImportAdditive }) {
        CAPTURE(int(eType));
        REQUIRE(rig.import(rig.settings({ sPath }, eType)) == kImportOK);
        // The markers are set even though looping is off, so they are ready when a user switches
        // it on.
        CHECK(rig.zone(0, 0).loopMode == kLoopNone);
        ZoneMarkers const& markers = rig.zone(0, 0).markers;
        const double dFrom = markers.timeOf(markers.loopStart), dTo = markers.timeOf(markers.loopEnd);
        if (eType == kImportSampler) {
            CHECK(dFrom == 0.0);
            // The whole file, which lasts half a second.
            CHECK(dTo == 0.5);
        } else {
            // Start and end are the same: the sound is held at one point, not repeated.
            CHECK(dFrom == dTo);
            // A quarter of the attack is left. Grains read on from there, up to 0.23 s
            CHECK(dFrom == doctest::Approx(eType == kImportGranular ? 0.27 : 0.375).epsilon(0.1));
        }
    }
}

TEST_CASE("Quasar import: without a place for analyses it fails, and the next one begins anew")
{
    ImportRig rig;
    const std::string sPath = rig.write("Tone.wav", 220.0);
    const fs::path folder = rig.m_Shell.projectDirectory(kProjectImportCache);
    // The parent has to exist, or the next line couldn't put a file where the folder should be.
    // That file keeps the importer from creating its folder.
    fs::create_directories(folder.parent_path());
    std::ofstream(folder) << "not a folder";
    CHECK(rig.import(rig.settings({ sPath }, kImportSampler)) == kImportFailed);
    CHECK_FALSE(rig->isSamplerOn(0));
    fs::remove(folder);
    // The same settings work once the obstacle is gone, so the failure may leave nothing behind
    // that blocks the next import.
    CHECK(rig.import(rig.settings({ sPath }, kImportSampler)) == kImportOK);
    CHECK(!fs::is_empty(folder));
}

TEST_CASE("Quasar import: changed samples are files of the project")
{
    ImportRig rig;
    const std::string sPath = rig.write("Tone.wav", 220.0, 0.5, 2000, 4000);
    auto s = rig.settings({ sPath }, kImportSampler);
    s.flags |= kImportReverses;
    // 0.25 s is 11025 of the file's 22050 frames.
    s.maxLength = 0.25f;
    REQUIRE(rig.import(s) == kImportOK);
    // Refers to the zone's current audio, so it is used only before the next import replaces that.
    AudioFile const& reversed = *rig->getGranularData(0, 0);
    AudioFile original;
    REQUIRE(original.load(sPath, 0.0f, 2, 0, 0.0f, false));
    REQUIRE(reversed.numFrames() == 11025);
    // The file is cut first and then reversed: the last frame kept, 11024, comes first. The other
    // way round it would be 22049.
    CHECK(reversed.getSamples(0)[0] == original.getSamples(0)[11024]);
    // The loop turns round with the sound, so its old end at 4000 becomes its start, at 11025 -
    // 4000 = 7025.
    CHECK(rig.zone(0, 0).markers.timeOf(rig.zone(0, 0).markers.loopStart) ==
          doctest::Approx((11025 - 4000) / 44100.0).epsilon(0.001));
    // The zone plays a changed copy but still names the file it came from.
    CHECK(rig.zone(0, 0).sourceFilename == sPath);

    s.maxLength = 0.0f; // the shorter copy is of no use
    REQUIRE(rig.import(s) == kImportOK);
    CHECK(rig->getGranularData(0, 0)->numFrames() == 22050);

    // Brought to one pitch, they no longer play where their names say
    auto flat = rig.settings({ rig.write("Flute_C4.wav", 523.25) }, kImportSampler);
    // Both name and sound say 72, but with the pitch locked the root becomes 60.
    flat.pitchLock = kPitchLockAll;
    REQUIRE(rig.import(flat) == kImportOK);
    CHECK(rig.zone(0, 0).pitchLockMode == kPitchLockAll);
    CHECK(rig.zone(0, 0).rootKey == 60);

    rig.m_Shell.m_sProject.clear(); // nowhere to keep them
    // Reversing needs a file for the result, so without a project the import fails and the alert
    // says why.
    CHECK(rig.import(s) == kImportFailed);
    CHECK(rig.m_Shell.m_sAlert.find("project") != std::string::npos);
}

TEST_CASE("Quasar import: a damaged file keeps its own keys")
{
    ImportRig rig;
    const std::string sDamaged = rig.m_sFolder + "/Tone_C5.wav";
    // One byte is no sound file, so the name is all there is to map it by.
    std::ofstream(sDamaged) << "x";
    REQUIRE(rig.import(rig.settings({ rig.write("Tone_C3.wav", 261.6), sDamaged }, kImportSampler)) == kImportOK);
    QuasarZone const &tone = rig.zone(0, 0), &damaged = rig.zone(0, 1);
    // The damaged file takes part in the mapping: the good one ends at its own root instead of
    // filling the keyboard, and they don't share velocities.
    CHECK(tone.hiKey == 60);
    CHECK(tone.loVel == 0);
    CHECK(damaged.rootKey == 84);
    CHECK(damaged.loKey == 61);
}

TEST_CASE("Quasar import: what changed meanwhile stays, and a cancelled one changes nothing")
{
    ImportRig rig;
    const std::string sPath = rig.write("Tone C3.wav", 220.0);
    REQUIRE(rig.import(rig.settings({ sPath, sPath, sPath }, kImportSampler)) == kImportOK);
    auto s = rig.settings({ sPath, sPath }, kImportSampler);
    // Zones 1 and 2 are to be analysed again, while zone 0 stays out of it. Zone 2 has keys set by
    // hand, which must survive.
    s.firstZone = 1;
    rig.zone(0, 2).rootKey = 50;
    rig.zone(0, 2).hiKey = 99;
    {
        QuasarAudioFileImporter importer(*rig.m_p, {}, s, kMapByPitch);
        REQUIRE(importer.import() == kImportOK);
        // Deleted between analysis and finalise(), which moves zone 2 to place 1. Results written
        // back by the old numbers would go to the wrong zone or past the end.
        rig->deleteZone(0, 1); // which was to be analysed anew
        importer.finalise(kImportOK);
    }
    REQUIRE(rig->getNumZones(0) == 2);
    CHECK(rig.zone(0, 1).rootKey == 50);
    CHECK(rig.zone(0, 1).hiKey == 99);

    s.firstZone = -1;
    // Both sources now wait for a result, but the second is cleared before finalise(). Its result
    // must be dropped and that of the first still used.
    s.types[1] = kImportSampler;
    {
        QuasarAudioFileImporter importer(*rig.m_p, {}, s, kMapByPitch);
        REQUIRE(importer.import() == kImportOK);
        rig->clearSource(1, false, true, true); // which has another sound now
        importer.finalise(kImportOK);
    }
    CHECK(rig->isSamplerOn(0));
    CHECK_FALSE(rig->isSamplerOn(1));

    VXProgressIndicatorManager progress("Test");
    QuasarProgressBar bar(progress, nullptr, progress.newProgressIndicator("Import", 0.0f, 1));
    // Cancels before the import starts, through the list of open indicators, as a user would.
    for (TProgressIndicator const& open : OpenProgressIndicators())
        CancelProgressIndicator(open.m_uID);
    CHECK(rig.import(rig.settings({ sPath }, kImportSpectral), kMapByPitch, { nullptr, &bar }) == kImportCancelled);
    // The two zones are those of the import before, as the cancelled one must not clear them.
    CHECK(rig->getNumZones(0) == 2);
    CHECK(rig->isSamplerOn(0));
}

TEST_CASE("Quasar import: progress goes on with each file")
{
    struct Drawer : QuasarProgressBarDrawer
    {
        void redraw(unsigned long) override
        {
            // Values reach the open indicators through a refresh, so it has to come before they
            // are read.
            m_Progress.refreshAll();
            for (TProgressIndicator const& open : OpenProgressIndicators())
                m_vValues.push_back(open.m_fValue);
        }
        VXProgressIndicatorManager m_Progress{ "Test" };
        std::vector<float> m_vValues;
    } drawer;
    ImportRig rig;
    const std::string sPath = rig.write("Tone.wav", 220.0);
    {
        // The block ends the bar before the values are looked at. The drawer was declared earlier
        // and outlives it.
        QuasarProgressBar bar(drawer.m_Progress, &drawer, drawer.m_Progress.newProgressIndicator("Import", 0.0f, 1));
        auto s = rig.settings({ sPath, sPath, sPath, sPath }, kImportSampler);
        // Four files for two sources make eight analyses; at least two redraws for each are
        // expected.
        s.types[1] = kImportGranular;
        REQUIRE(rig.import(s, kMapByPitch, { nullptr, &bar }) == kImportOK);
    }
    std::vector<float> const& v = drawer.m_vValues;
    REQUIRE(v.size() >= 16);
    // Progress may stand still but not go back.
    CHECK(std::is_sorted(v.begin(), v.end()));
    // Halfway through the redraws the value must be near one half, so the two sources share the
    // bar about evenly.
    CHECK(std::abs(v[v.size() / 2] - 0.5f) < 0.15f);
}

TEST_CASE("Quasar import: a sound's first formants switch automatic gain on, and nobody else")
{
    ImportRig rig;
    auto s = rig.settings({ rig.write("Tone.wav", 261.63) }, kImportSpectral);
    REQUIRE(rig.import(s) == kImportOK);
    CHECK_FALSE(rig->MorAutoGain);
    s.formants[0] = true;
    REQUIRE(rig.import(s) == kImportOK);
    CHECK(rig->MorAutoGain);
    // Switched off again while the first source already has formants. Those of the second are no
    // longer the first ones and must leave the choice alone.
    rig->setParamInt(kMorAutoGain, 0, true, kSourceLibrary); // as the user wants it
    s.types[1] = kImportSpectral;
    s.formants[1] = true;
    REQUIRE(rig.import(s) == kImportOK);
    CHECK_FALSE(rig->MorAutoGain);
}

TEST_CASE("Quasar import: a held sound loops when it is morphed with one that loops as a whole, and only then")
{
    ImportRig rig;
    REQUIRE(rig.import(rig.settings({ rig.write("Tone.wav", 261.63) }, kImportSpectral)) == kImportOK);
    std::vector<short> v; // has no pitch, so it can't be held
    uint32_t uState = 1;
    // A fixed rule of pseudo-random numbers gives the same noise on each run. The unsigned product
    // wraps, and the shift leaves 14 bits, which fit a short.
    for (int i = 0; i < 44100; ++i)
        v.push_back(short((uState = uState * 196314165 + 907633515) >> 18));
    short const* p = v.data();
    AudioFile noise;
    noise.assign(&p, 1, int(v.size()), 44100.0f, 0.0f, false);
    REQUIRE(noise.saveAsFormat(rig.m_sFolder + "/Noise C3.wav", kAudioFileTypeWave, 0, 0) == 0);
    const auto loop = [&](int iSource) {
        ZoneMarkers const& markers = rig.zone(iSource, 0).markers;
        return std::pair(markers.timeOf(markers.loopStart), markers.timeOf(markers.loopEnd));
    };
    const auto held = loop(0);
    REQUIRE(held.first == held.second);
    // Leaves the first source as it is; the noise goes to the second.
    auto s = rig.settings({ rig.m_sFolder + "/Noise C3.wav" }, kNoImport);
    s.types[1] = kImportSpectral;
    REQUIRE(rig.import(s) == kImportOK);
    // The second source's loop must not affect the first while they aren't morphed.
    CHECK(loop(0) == held);
    // A sound held at one point can't keep step with one that repeats, so once they are morphed
    // both loop as a whole: 0.5 s and 1 s.
    rig->setParamInt(kMorAll, 1, true, kSourceLibrary);
    bool bMorphing;
    // Sets bMorphing, which has no value before this call.
    rig->updateMorphingWarpMarkers(bMorphing);
    REQUIRE(bMorphing);
    CHECK(loop(0) == std::pair(0.0, 0.5));
    CHECK(loop(1) == std::pair(0.0, 1.0));
}

TEST_CASE("Quasar import: what is imported into a morph also sounds alone")
{
    ImportRig rig;
    rig->setParamInt(kMorAll, 3, true, kSourceUser);
    auto s = rig.settings({ rig.write("Tone.wav", 261.63) }, kImportAdditive);
    REQUIRE(rig.import(s) == kImportOK);
    // The same file now goes to the second source alone, which the morph takes in.
    s.types[0] = kNoImport;
    s.types[1] = kImportAdditive;
    REQUIRE(rig.import(s) == kImportOK);
    REQUIRE(rig->isSourceBeingMorphed(1, true));
    // The source is part of the morph and still gets its own first effect, so it has what it needs
    // when played alone.
    CHECK(rig->sources[1].AdEfT[0] == kAdditiveAmpHarmonic);
}

TEST_CASE("Quasar import: morphed recordings are brought in time")
{
    ImportRig rig;
    // The same two strokes, later in the second recording
    const auto strokes = [&](char const* pName, double dSecond) {
        std::vector<short> v;
        for (int i = 0; i < 44100; ++i) {
            // d is the time since the latest stroke, so each stroke starts at full level and dies
            // away.
            const double t = i / 44100.0, d = t < dSecond ? t : t - dSecond;
            // The second stroke has twice the lower frequency, so the two can be told apart when
            // the recordings are matched.
            v.push_back(short(12000.0 * std::exp(-20.0 * d) *
                              (std::sin(2000.0 * (t < dSecond ? 1.0 : 2.0) * d) + std::sin(5431.0 * d))));
        }
        short const* p = v.data();
        AudioFile file;
        file.assign(&p, 1, int(v.size()), 44100.0f, 0.0f, false);
        REQUIRE(file.saveAsFormat(rig.m_sFolder + "/" + pName, kAudioFileTypeWave, 0, 0) == 0);
        return rig.m_sFolder + "/" + pName;
    };
    auto s = rig.settings({ strokes("Early C3.wav", 0.3) }, kImportSpectral);
    REQUIRE(rig.import(s) == kImportOK);
    s = rig.settings({ strokes("Late C3.wav", 0.6) }, kNoImport);
    s.types[1] = kImportSpectral;
    rig->setParamInt(kMorAll, 3, true, kSourceLibrary);
    rig->setParamInt(kBOn, 1, true, kSourceLibrary);
    rig->setParamInt(kCOn, 1, true, kSourceLibrary); // plays no recording
    rig->MorTimeAlign = true;
    REQUIRE(rig.import(s) == kImportOK);
    // The import may not switch the alignment off, or the markers below would prove nothing.
    REQUIRE(rig->MorTimeAlign);
    WarpPoints const &early = *rig->getZoneWarpMarkers(0, 0), &late = *rig->getZoneWarpMarkers(1, 0);
    // Points belong together by their index, so both lists need the same length.
    REQUIRE(early.getNumPoints() == late.getNumPoints());
    REQUIRE(early.getNumPoints() == 255);
    // Looks up the point at the early stroke and expects the same index at the late one.
    CHECK(late.getX(early.findNearest(0.3)) == doctest::Approx(0.6).epsilon(0.05));
    // The third source has no recording but is part of the morph, so it gets as many points, over
    // the 1 s of the recordings, and the first source's loop end.
    CHECK(rig->getZoneWarpMarkers(2, 0)->getNumPoints() == 255);
    CHECK(rig->getZoneWarpMarkers(2, 0)->maxX() == 1.0);
    CHECK(rig.zone(2, 0).markers.loopEnd == rig.zone(0, 0).markers.loopEnd);
}
