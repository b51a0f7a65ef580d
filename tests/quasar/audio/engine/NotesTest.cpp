/*
 * Plays short sequences of keys and pedal through the rig and checks which notes have a voice,
 * which zones sound and how notes start, glide and end. Play turns a string into events and runs
 * the engine between them; Notes, the list of voices or the recorded output then tell the result.
 * The tests go from voice counts, play modes and priorities over zones, key switches, pressure and
 * bend to pairs of zones for the start and the end of a note. Settings are made before the keys
 * that they are meant for.
 */
#include "quasar/audio/engine/EngineRig.h"
#include "quasar/audio/zones/KAZoneGroup.h"
#include "quasar/audio/zones/ZoneStartManagers.h"
#include <doctest/doctest.h>
#include <sstream>

using namespace QuasarAudioLib2;

// "+60" and "-60" are keys, "+P" and "-P" the pedal, "X" is all notes off. Each has 50 ms, unless "," joins it to the
// next
template <class Rig> static void Play(Rig& rig, const std::string& sKeys)
{
    // Words are apart in time, while keys within a word share a block: "+60 +64" is one note after
    // the other, "+60,+64" a chord. The pedal repeated in the same position is a way to let 50 ms
    // pass.
    std::istringstream keys(sKeys);
    for (std::string s; keys >> s;) {
        std::istringstream chord(s);
        for (std::string sKey; std::getline(chord, sKey, ',');) {
            const bool bDown = sKey[0] == '+';
            // This has to be asked first, since "X" has no key number behind it and stoi would
            // throw.
            if (sKey[0] == 'X')
                rig.Send(0xb0, 123, 0);
            else if (sKey[1] == 'P')
                rig.Pedal(bDown);
            else if (bDown)
                rig.NoteOn(std::stoi(sKey.substr(1)));
            else
                rig.NoteOff(std::stoi(sKey.substr(1)));
        }
        rig.RunSeconds(0.05f);
    }
}

// In the mono rows a key that is still held comes back when the newer one is let go, but a note
// that just the pedal holds doesn't: "+P +60 -60 +64 -64" stays at 64. "+P +60 +64 -64 -P" ends
// with 60, as that key is still down.
TEST_CASE("Quasar voices: who plays what, by number of voices, play mode and priority")
{
    // The notes expected are those whose gate is open at the end. For legato the time between keys
    // matters: 64 takes over the voice of 60 when it comes 250 ms later, which is what the
    // repeated "+P" is for, whereas the three keys of "+60,+64,+67" get a voice each.
    const struct { char m_aWhat[70]; int m_iVoices; int m_iMode; int m_iPriority; char m_aKeys[60]; std::vector<int> m_vNotes; } aCases[] = {
        { "two notes", 8, kPlayAlways, kPriorityNewest, "+60 +64", { 60, 64 } },
        { "one is let go", 8, kPlayAlways, kPriorityNewest, "+60 +64 -60", { 64 } },
        { "the same key twice, let go once", 8, kPlayAlways, kPriorityNewest, "+60 +60 -60", { 60 } },
        { "the oldest makes room", 2, kPlayAlways, kPriorityNewest, "+60 +64 +67", { 64, 67 } },
        { "the oldest stay", 2, kPlayAlways, kPriorityOldest, "+60 +64 +67", { 60, 64 } },
        { "the lowest stay", 2, kPlayAlways, kPriorityLowest, "+67 +64 +60", { 60, 64 } },
        { "the highest stay", 2, kPlayAlways, kPriorityHighest, "+67 +64 +60", { 64, 67 } },
        { "mono: the newest", 1, kPlayAlways, kPriorityNewest, "+60 +64", { 64 } },
        { "mono: back to the key that is held", 1, kPlayAlways, kPriorityNewest, "+60 +64 -64", { 60 } },
        { "mono: then it ends", 1, kPlayAlways, kPriorityNewest, "+60 +64 -64 -60", {} },
        { "mono: a key in the background is let go", 1, kPlayAlways, kPriorityNewest, "+60 +64 -60 -64", {} },
        { "mono: the highest", 1, kPlayAlways, kPriorityHighest, "+64 +60", { 64 } },
        { "mono legato: the highest", 1, kPlayLegato, kPriorityHighest, "+64 +60 -64", { 60 } },
        { "mono with retrigger", 1, kPlayRetrigger, kPriorityNewest, "+60 +64", { 64 } },
        { "mono with retrigger: back", 1, kPlayRetrigger, kPriorityNewest, "+60 +64 -64", { 60 } },
        { "mono with retrigger: then it ends", 1, kPlayRetrigger, kPriorityNewest, "+60 +64 -64 -60", {} },
        { "legato: a voice goes over", 4, kPlayLegato, kPriorityNewest, "+60 +P +P +P +P +64", { 64 } },
        { "legato: a chord has voices of its own", 4, kPlayLegato, kPriorityNewest, "+60,+64,+67", { 60, 64, 67 } },
        { "the pedal holds", 8, kPlayAlways, kPriorityNewest, "+P +60 -60 +64", { 60, 64 } },
        { "the pedal lets go of what isn't held", 8, kPlayAlways, kPriorityNewest, "+P +60 +64 -60 -P", { 64 } },
        { "a key struck again under the pedal", 8, kPlayAlways, kPriorityNewest, "+P +60 -60 +60 -P", { 60 } },
        { "mono under the pedal: a held key outlives it", 1, kPlayAlways, kPriorityNewest, "+P +60 +64 -64 -P", { 60 } },
        { "and ends with its key", 1, kPlayAlways, kPriorityNewest, "+P +60 +64 -64 -P -60", {} },
        { "but what only the pedal holds doesn't come back", 1, kPlayAlways, kPriorityNewest, "+P +60 -60 +64 -64", { 64 } },
        { "nor does it keep a held key from it", 1, kPlayRetrigger, kPriorityNewest, "+60 +P +64 -64 +67 -67 -P", { 60 } },
        { "legato: nor there", 4, kPlayLegato, kPriorityNewest, "+P +60 +P +P +P +P +64 -60 -64", { 64 } },
        { "legato: back to a key whose last note still fades", 8, kPlayLegato, kPriorityNewest, "+60 -60 +60 -P -P -P -P +67 -67", { 60 } },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_aWhat);
        EngineRig rig;
        rig.m_Preset.Set(kNmVoices, c.m_iVoices);
        rig.m_Preset.Set(kPlayMode, c.m_iMode);
        rig.m_Preset.Set(kPriority, c.m_iPriority);
        Play(rig, c.m_aKeys);
        CHECK(rig.Notes() == c.m_vNotes);
    }
}

TEST_CASE("Quasar voices: a key that is struck again before its last note ends begins anew, and lasts")
{
    for (int iVoices : { 1, 2, 8 })
        for (int iMode : { kPlayAlways, kPlayRetrigger, kPlayLegato })
            for (int iPriority : { kPriorityNewest, kPriorityOldest, kPriorityLowest, kPriorityHighest }) {
                CAPTURE(iVoices);
                CAPTURE(iMode);
                CAPTURE(iPriority);
                EngineRig rig;
                rig.m_Preset.Set(kNmVoices, iVoices);
                rig.m_Preset.Set(kPlayMode, iMode);
                rig.m_Preset.Set(kPriority, iPriority);
                Play(rig, "+40 +P -P -P -P -P");
                for (int i = 0; i < 3; ++i) { // notes that are a little too long
                    // The key is struck before the release of its last note has come, so that
                    // release has to end the old note and leave the new one. A voice time below
                    // 0.02 s shows that the note began anew instead of going on.
                    rig.NoteOn(40);
                    rig.Run(8);
                    CHECK(rig.m_Audio.getVoices().getNewestVoice()->getTime() < 0.02f);
                    rig.NoteOff(40);
                    rig.RunSeconds(0.25f);
                    CHECK(rig.Notes() == std::vector<int>{ 40 });
                }
                // The key was struck four times and this is its fourth release, so nothing may be
                // left.
                rig.NoteOff(40);
                rig.Run();
                CHECK(rig.Notes().empty());
            }

    EngineRig rig; // it needs nobody else's voice
    rig.m_Preset.Set(kNmVoices, 2);
    // The notes 52 and 40 fill both voices. The second strike of 40 has to take the place of the
    // first, or 52 would be lost.
    Play(rig, "+52 +40 +40");
    CHECK(rig.Notes() == std::vector<int>{ 40, 52 });
}

TEST_CASE("Quasar voices: keys that come up together end the note that is heard, whichever is first")
{
    for (int iMode : { kPlayAlways, kPlayRetrigger, kPlayLegato }) {
        CAPTURE(iMode);
        float aPeaks[2];
        for (const bool bHeardFirst : { false, true }) {
            EngineRig rig;
            rig.m_Preset.Set(kNmVoices, 1);
            rig.m_Preset.Set(kPlayMode, iMode);
            // With a slow attack, a voice that went back to 55 for a moment and began anew would
            // fade from a much lower level.
            rig.m_Preset.Set(kAhd1Attck, 0.3f);
            Play(rig, "+55 -P -P -P -P -P +62 -P -P -P -P -P");
            // The releases share a block and differ just in their order. Leaving out the first
            // 1000 samples after them compares the fading ends and not the held note.
            const size_t uEnd = rig.m_vLeft.size();
            Play(rig, bHeardFirst ? "-62,-55" : "-55,-62");
            aPeaks[bHeardFirst] = rig.Peak(uEnd + 1000);
        }
        CHECK(aPeaks[1] > 0.9f * aPeaks[0]);
    }
}

TEST_CASE("Quasar voices: a place belongs to the note, also when all voices are in use")
{
    EngineRig rig;
    rig.m_Preset.Set(kPerSrcVc, 0);
    // Sixteen keys in each step, together with the fading notes of earlier steps, soon use up 32
    // voices. A note that takes over a voice has to bring its own place and not inherit the old
    // one.
    rig.m_Preset.Set(kNmVoices, 32);
    rig.m_Preset.Set(kArpMode, 1.0f); // chords
    rig.m_Preset.Set(kArpSplit, 1.0f);
    rig.m_Preset.Set(kAhd1Relse, 0.5f);
    rig.m_Preset.m_iArpSteps = 3; // left, middle, right
    for (int i = 0; i < 3; ++i)
        rig.m_Preset.m_aArpSteps[i].Pan = 0.5f * float(i);
    for (int i = 0; i < 16; ++i)
        rig.NoteOn(40 + 3 * i);
    // 1.5 s are twelve steps of 0.125 s, four rounds of three, so the measuring begins at the left
    // step again.
    rig.RunSeconds(1.5f);
    double aSums[3][2] = {};
    for (int iStep = 0; iStep < 6; ++iStep) { // an eighth of a second each
        const size_t uStep = rig.m_vLeft.size();
        rig.RunSeconds(0.125f);
        // Keeps away from both ends of the step, which has 6000 samples, as RunSeconds rounds down
        // to whole blocks and the notes of the step before still fade at the start.
        for (size_t i = uStep + 500; i < uStep + 3000; ++i) {
            aSums[iStep % 3][0] += std::abs(rig.m_vLeft[i]);
            aSums[iStep % 3][1] += std::abs(rig.m_vRight[i]);
        }
    }
    // The left step has to be more than half as loud again on the left as on the right, the right
    // step the other way round. The middle one isn't compared.
    CHECK(aSums[0][0] > 1.5 * aSums[0][1]);
    CHECK(aSums[2][1] > 1.5 * aSums[2][0]);
}

TEST_CASE("Quasar voices: more notes at once than there are voices, and each of them ends")
{
    // 33 notes are one more than the 32 voices, 60 are far more.
    for (bool bPerSource : { false, true })
        for (int iMode : { kPlayAlways, kPlayRetrigger, kPlayLegato })
            for (int iNotes : { 33, 60 }) {
                CAPTURE(bPerSource);
                CAPTURE(iMode);
                CAPTURE(iNotes);
                EngineRig rig;
                rig.m_Preset.Set(kPerSrcVc, bPerSource);
                // The ids for voices and for play modes lie in a row, kQuasarSources + 1 of each.
                // They get the same values, so the settings hold whether the sources share voices
                // or not.
                for (int i = 0; i <= kQuasarSources; ++i) {
                    rig.m_Preset.Set(kNmVoices + i, 32);
                    rig.m_Preset.Set(kPlayMode + i, iMode);
                }
                rig.m_Preset.Set(kBOn, 1);
                for (int iRound = 0; iRound < 3; ++iRound) { // the second time while the first one fades
                    for (int i = 0; i < iNotes; ++i)
                        rig.NoteOn(30 + i);
                    rig.Run(2);
                    CHECK(rig.Notes().size() >= (iMode == kPlayLegato ? 1 : 30)); // legato notes share what is left
                    // Keys are struck upwards and Notes is sorted, so the last entry has to be the
                    // newest key.
                    CHECK(rig.Notes().back() == 30 + iNotes - 1);
                    for (int i = 0; i < iNotes; ++i)
                        rig.NoteOff(30 + i);
                    rig.Run();
                    CHECK(rig.Notes().empty());
                }
                // Two seconds are enough for the notes to fade. A voice in use or a note held
                // after that would be one whose release was lost.
                rig.RunSeconds(2.0f);
                CHECK(!rig.m_Audio.hasUsedVoices());
                CHECK(rig.m_Audio.getNumHeldNotes() == 0);
            }
}

TEST_CASE("Quasar voices: a chord is complete when all voices are in use")
{
    EngineRig rig;
    rig.m_Preset.Set(kNmVoices, 32);
    // 33 keys in turn, 30 to 62, use up the 32 voices. They lie below the chord, so its notes have
    // to be the last five of the sorted list.
    for (int i = 0; i < 33; ++i)
        Play(rig, "+" + std::to_string(30 + i));
    Play(rig, "+80,+81,+82,+83,+84");
    const std::vector<int> vNotes = rig.Notes();
    CHECK(std::vector<int>(vNotes.end() - 5, vNotes.end()) == std::vector<int>{ 80, 81, 82, 83, 84 });
}

TEST_CASE("Quasar voices: held notes end, too, when the instrument has become monophonic")
{
    EngineRig rig;
    rig.m_Preset.Set(kNmVoices, 4);
    for (int iNote : { 60, 64, 67 })
        rig.NoteOn(iNote);
    rig.Run();
    rig.m_Preset.Set(kNmVoices, 1);
    // With one voice, letting go of a key may bring back another that is held. Here 64 and 60
    // still have voices from the time when there were four; given one more, such a key would have
    // two notes and just one release to come.
    for (int iNote : { 67, 64, 60 }) {
        rig.NoteOff(iNote); // its voice mustn't go to a key that has one
        rig.Run();
    }
    CHECK(rig.Notes().empty());
}

TEST_CASE("Quasar voices: a note without a zone takes nobody's voice")
{
    for (int iVoices : { 1, 2 }) {
        EngineRig rig;
        rig.m_Preset.Set(kNmVoices, iVoices);
        for (const auto& pZone : rig.m_Preset.m_apZones)
            pZone->m_iHiKey = 100;
        // Key 110 lies above the zones. It may neither take the voice of 60, not even when that is
        // the only one, nor count as held, and its release, which comes first, mustn't end 60.
        Play(rig, "+60 +110");
        CHECK(rig.Notes() == std::vector<int>{ 60 });
        CHECK(rig.m_Audio.getNumHeldNotes() == 1);
        Play(rig, "-110 -60");
        CHECK(rig.Notes().empty());
    }
}

TEST_CASE("Quasar voices: a key that nobody hears may be a key switch, and no note glides from it")
{
    struct Preset : StandInPreset
    {
        bool hasMatchingKeyswitch(int, int iNote) const override { return iNote == 20 || iNote == 110; }
    };
    for (int iVoices : { 1, 2 })
        for (int iMode : { kPlayAlways, kPlayRetrigger, kPlayLegato })
            for (int iPriority : { kPriorityNewest, kPriorityOldest, kPriorityLowest, kPriorityHighest })
                for (int iKey : { 20, 110 }) {
                    CAPTURE(iVoices);
                    CAPTURE(iMode);
                    CAPTURE(iPriority);
                    CAPTURE(iKey);
                    EngineRig<Preset> rig;
                    rig.m_Preset.Set(kNmVoices, iVoices);
                    rig.m_Preset.Set(kPlayMode, iMode);
                    rig.m_Preset.Set(kPriority, iPriority);
                    rig.m_Preset.Set(kPorto, 0.5f);
                    // Zones from 30 to 100 leave both switch keys without sound, 20 below them and
                    // 110 above.
                    for (const auto& pZone : rig.m_Preset.m_apZones) {
                        pZone->m_iLoKey = 30;
                        pZone->m_iHiKey = 100;
                    }
                    const std::string sKey = std::to_string(iKey);
                    Play(rig, "+60 +" + sKey);
                    CHECK(rig.m_Audio.getKeyswitchManager(0)->getLastKeyswitch() == iKey);
                    CHECK(rig.Notes() == std::vector<int>{ 60 });
                    Play(rig, "-60 -" + sKey);
                    rig.NoteOn(64);
                    rig.Run();
                    // After one block the pitch is still close to where the glide starts. That has
                    // to be 60, the last note that was heard, and not the switch key. In legato no
                    // key is held to glide from, so the note starts at its own 64.
                    const float fFrom = rig.m_Audio.getVoices().getNewestVoice()->getPitch();
                    CHECK(std::abs(fFrom - (iMode == kPlayLegato ? 64.0f : 60.0f)) < 0.1f);
                }

    const struct { int m_iVoices, m_iMode; char m_aKeys[30]; } aCases[] = { // the highest has no voice
        { 1, kPlayAlways, "+60 +79" },
        { 1, kPlayRetrigger, "+60 +79" },
        { 2, kPlayAlways, "+59 +60 +79" },
    };
    // With priority for the lowest, 79 stays silent while the lower keys have the voices. The new
    // 55 is lower still and gets one, and has to glide from 60, the last key that was heard.
    for (const auto& c : aCases) {
        CAPTURE(c.m_aKeys);
        EngineRig rig;
        rig.m_Preset.Set(kNmVoices, c.m_iVoices);
        rig.m_Preset.Set(kPlayMode, c.m_iMode);
        rig.m_Preset.Set(kPriority, kPriorityLowest);
        rig.m_Preset.Set(kPorto, 0.5f);
        Play(rig, c.m_aKeys);
        rig.NoteOn(55);
        rig.Run();
        CHECK(std::abs(rig.m_Audio.getVoices().getNewestVoice()->getPitch() - 60.0f) < 0.1f);
    }
}

TEST_CASE("Quasar voices: a held note goes over to every key that its zones play, as it is tuned")
{
    EngineRig rig;
    rig.m_Preset.Set(kNmVoices, 1);
    rig.m_Preset.Set(kTuneCrs, 0.375f); // an octave down
    // Tuned an octave down, key 73 looks for a zone at 61 and key 77 at 65, which is the last that
    // fits. Key 78 would need 66, so it isn't played and 77 keeps the voice.
    for (const auto& pZone : rig.m_Preset.m_apZones)
        pZone->m_iHiKey = 65;
    Play(rig, "+73 +77");
    CHECK(rig.Notes() == std::vector<int>{ 77 });
    Play(rig, "+78");
    CHECK(rig.Notes() == std::vector<int>{ 77 });
}

TEST_CASE("Quasar voices: zones are chosen where the wheel has moved the tuning")
{
    for (const bool bThroughControl : { false, true }) {
        CAPTURE(bThroughControl);
        EngineRig rig;
        ControlSignal& tune = *rig.m_Preset.getCSParamValue(kTuneCrs);
        tune.setSlotSelector(0, kModPerform);
        // The wheel is perform control 16 and moves the tuning directly, or it turns control 2,
        // which the slot follows then.
        tune.setSlotId(0, bThroughControl ? 2 : 16);
        // Worth seven semitones with the wheel at its top. Key 70 then looks for a zone at 77,
        // beyond the limit of 72, while key 65 just fits with 72.
        tune.setSlotDepth(0, 0.5f + 7 / 192.0f); // semitones
        tune.setSlotActive(0, true);
        tune.resizeNumModulators();
        rig.m_Preset.Set(kPerModWl, bThroughControl ? 2 : 32);
        rig.m_Preset.Set(kRemixX, 1.0f); // has nothing to do with it
        rig.m_Preset.m_apZones[0]->m_iHiKey = 72;
        Play(rig, "+70 -70");
        CHECK(rig.m_Audio.getVoices().getNewestVoice() != nullptr);
        rig.RunSeconds(2.0f);
        // The wheel moves in the same block as the keys come, so zones have to be chosen by the
        // new tuning and not by that of the block before. Key 70 did have a zone at the start of
        // the test, and now it has none.
        rig.m_Preset.Set(kModWheel, 1.0f);
        Play(rig, "+70,+65");
        CHECK(rig.Notes() == std::vector<int>{ 65 });
    }
}

TEST_CASE("Quasar voices: envelopes that all notes share end with the last of them, whatever ends it")
{
    struct Preset : StandInPreset
    {
        int getAhdsrTrigger(int) override { return 1; } // off
    };
    // The pedal decides what "X", controller 123, does: without it the notes end, with it they
    // last until it comes up. A release leaves the shared envelope open as long as another note is
    // there, as in "+60 +64 -60".
    const struct { char m_aKeys[40]; bool m_bSounds; } aCases[] = {
        { "+60 -60", false },
        { "+P +60,+64 -60,-64", true },
        { "+P +60,+64 -60,-64 -P", false },
        { "+60 X", false },
        { "+P +60 -60 X", true }, // the pedal still holds it
        { "+P +60 -60 X -P", false },
        { "+P +60 X -60 ", true },
        { "+60 +64 -60", true },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_aKeys);
        EngineRig<Preset> rig;
        Play(rig, c.m_aKeys);
        // Three seconds let released notes fade out. The voices and the last 1000 samples then
        // have to tell the same, as a voice may be in use and yet silent.
        rig.RunSeconds(3.0f);
        CHECK(rig.m_Audio.hasUsedVoices() == c.m_bSounds);
        CHECK((rig.Peak(rig.m_vLeft.size() - 1000) > 0.01f) == c.m_bSounds);
    }
}

TEST_CASE("Quasar voices: a group that may only play so many zones keeps the newest")
{
    for (int iLimit : { 1, 2 }) {
        EngineRig rig;
        rig.m_Preset.m_apZones[0]->m_pGroup->m_iPolyphony = iLimit;
        for (int iNote : { 60, 62, 64, 65, 67 }) { // each while the last one's zone fades
            rig.NoteOn(iNote);
            rig.Run(2);
        }
        std::vector<int> vNotes;
        // The limit is on zones, and a note may keep its voice after its zone has gone. So voices
        // are asked for an active zone, where -1 means that there is none.
        for (const QuasarVoice* pVoice : rig.m_Audio.getVoices().usedVoices())
            if (pVoice->getFirstActiveZoneWithinSource(0) != -1)
                vNotes.push_back(pVoice->getNote());
        // This list isn't sorted, so the check also expects the older voice before the newer one.
        CHECK(vNotes == (iLimit == 1 ? std::vector<int>{ 67 } : std::vector<int>{ 65, 67 }));
    }

    EngineRig rig; // a voice whose zone has gone is no voice for a tied note
    rig.m_Preset.Set(kPerSrcVc, 0);
    rig.m_Preset.Set(kPlayMode, kPlayLegato);
    rig.m_Preset.m_apZones[0]->m_pGroup->m_iPolyphony = 1;
    // The chord has three voices, but the group leaves a zone to just one of them. A later note
    // that is tied to one of the other two would be silent and missing from vHeard.
    Play(rig, "+48,+52,+55 -P -P -P -P -P");
    for (int iNote : { 49, 51, 53, 54, 60 }) {
        Play(rig, "+" + std::to_string(iNote) + " -P -P -P -P");
        std::vector<int> vHeard;
        for (const QuasarVoice* pVoice : rig.m_Audio.getVoices().usedVoices())
            if (pVoice->getFirstActiveZoneWithinSource(0) != -1)
                vHeard.push_back(pVoice->getNote());
        CHECK(vHeard == std::vector<int>{ iNote });
        Play(rig, "-" + std::to_string(iNote));
    }
}

TEST_CASE("Quasar voices: a key's pressure ends with its note")
{
    EngineRig rig;
    rig.m_Preset.Set(kPerSrcVc, 0);
    ControlSignal& pan = *rig.m_Preset.getCSParamValue(kPan);
    pan.setSlotSelector(0, kModNoteProperty);
    pan.setSlotId(0, kNoteAftertouch);
    pan.setSlotActive(0, true);
    const auto pressure = [&] { // of the newest note
        // Each property has five points in a row, and index 4 is its value at the end of the
        // block.
        return rig.m_Audio.getVoices().getNewestVoice()->getModValues(kModNoteProperty)[kNoteAftertouch * 5 + 4];
    };
    rig.NoteOn(60);
    rig.Run();
    // 0xa0 is the pressure of one key, with the key in the first data byte and the value in the
    // second; 0xd0 further down is that of the channel, with the value in the first.
    rig.Send(0xa0, 60, 127);
    rig.Run(20);
    CHECK(pressure() == 1.0f);
    rig.NoteOff(60);
    // Long enough for the voice to become free, so that the next note may get it again and would
    // show a pressure left behind in it.
    rig.RunSeconds(3.0f);
    REQUIRE(!rig.m_Audio.hasUsedVoices());
    rig.NoteOn(64);
    rig.Run();
    CHECK(pressure() == 0.0f);

    rig.Send(0xd0, 127, 0); // that of the channel holds for all notes
    rig.Run(20);
    rig.NoteOn(67);
    rig.Run();
    CHECK(pressure() == 1.0f);
}

TEST_CASE("Quasar voices: each key keeps its own pressure while it shares a voice")
{
    for (int iVoices : { 1, 4 })
        for (int iMode : { kPlayAlways, kPlayRetrigger, kPlayLegato }) {
            CAPTURE(iVoices);
            CAPTURE(iMode);
            EngineRig rig;
            rig.m_Preset.Set(kNmVoices, iVoices);
            rig.m_Preset.Set(kPlayMode, iMode);
            // Looks just at voices whose key is down. If none of them plays the note the result is
            // -1, which fails the checks as well.
            const auto pressureOf = [&](int iNote) {
                for (const QuasarVoice* pVoice : rig.m_Audio.getVoices().usedVoices())
                    if (pVoice->isKeyDown() && pVoice->getNote() == iNote)
                        return pVoice->getAftertouch(0);
                return -1.0f;
            };
            Play(rig, "+52 +P +P +P +P");
            rig.Send(0xa0, 52, 127);
            Play(rig, "+55");
            CHECK(pressureOf(55) == 0.0f);
            // This 0 is for key 55 and mustn't touch the 127 of key 52, to which a shared voice
            // returns when 55 is let go.
            rig.Send(0xa0, 55, 0);
            Play(rig, "-55");
            CHECK(pressureOf(52) == 1.0f);
        }
}

TEST_CASE("Quasar voices: with a channel for each note, a new one doesn't come from the last one's bend")
{
    // Gives the first 30 blocks of a note on channel 2. With bBent the channel is bent up
    // beforehand, with bAfterNote an earlier note on it still fades. The bend is back at its
    // centre before the new note comes, so the output has to be the same with and without it.
    const auto play = [](bool bBent, bool bAfterNote) {
        EngineRig rig;
        rig.m_Preset.Set(kPerSrcVc, 0);
        rig.m_Preset.Set(kMidiMonoMode, 1);
        rig.m_Preset.Set(kMidiMonoPitchbendRange, 48);
        // A fixed starting phase lets two runs be compared sample by sample.
        rig.m_Preset.Set(kAVAPhas, 0.0f);
        if (bAfterNote)
            rig.Send(0x90, 60, 100, 0, 2);
        if (bBent)
            rig.Send(0xe0, 0, 80, 0, 2); // an octave up
        rig.Run(100);
        if (bAfterNote) {
            rig.Send(0x80, 60, 0, 0, 2);
            // Waits until the old note is too soft to matter in the comparison, while its voice is
            // still in use.
            while (rig.Peak(rig.m_vLeft.size() - kQuasarBlock) > 1e-5f)
                rig.Run();
            REQUIRE(rig.m_Audio.hasUsedVoices()); // it still fades
        }
        rig.Send(0xe0, 0, 64, 0, 2);
        rig.Send(0x90, 60, 100, 0, 2);
        // From here on the buffers hold nothing but the new note, so that index 0 is its beginning
        // in both runs.
        rig.m_vLeft.clear();
        rig.m_vRight.clear();
        rig.Run(30);
        return rig.m_vLeft;
    };
    for (const bool bAfterNote : { false, true }) {
        CAPTURE(bAfterNote);
        const std::vector<float> vPlain = play(false, bAfterNote), vBent = play(true, bAfterNote);
        float fWorst = 0.0f;
        for (size_t i = 0; i < vPlain.size(); ++i)
            fWorst = std::max(fWorst, std::abs(vPlain[i] - vBent[i]));
        CHECK(fWorst < 1e-4f);
    }
}

TEST_CASE("Quasar voices: a tied note begins with its own controllers, not with those of an earlier one on its channel")
{
    for (int iVoices : { 1, 8 }) {
        EngineRig rig;
        rig.m_Preset.Set(kPerSrcVc, 0);
        rig.m_Preset.Set(kMidiMonoMode, 1);
        rig.m_Preset.Set(kNmVoices, iVoices);
        rig.m_Preset.Set(kPlayMode, kPlayLegato);
        ControlSignal& level = *rig.m_Preset.getCSParamValue(kAmp);
        // Pressure opens the level here, so a note without pressure has to be silent.
        level.setSlotSelector(1, kModNoteProperty);
        level.setSlotId(1, kNoteAftertouch);
        level.setSlotDepth(1, 1.0f);
        level.setSlotActive(1, true);
        level.resizeNumModulators();
        rig.Send(0xd0, 127, 0, 0, 2);
        rig.Send(0x90, 60, 100, 0, 2);
        rig.RunSeconds(0.1f);
        CHECK(rig.Peak() > 0.05f);
        rig.Send(0x80, 60, 0, 0, 2);
        rig.RunSeconds(2.0f);
        // Channel 2 is back at 0, and 62 on channel 3 has had no pressure. The tied 64 then leads
        // from channel 3 to channel 2 and has to be silent; if it were heard, it would have the
        // 127 of the note that ended two seconds ago.
        rig.Send(0xd0, 0, 0, 0, 2);
        rig.Send(0x90, 62, 100, 0, 3);
        rig.RunSeconds(0.3f);
        const size_t uTied = rig.m_vLeft.size();
        rig.Send(0x90, 64, 100, 0, 2);
        rig.RunSeconds(0.1f);
        CHECK(rig.Notes() == std::vector<int>{ 64 });
        CHECK(rig.Peak(uTied) < 1e-4f);
    }
}

// Makes the parameter rise from 0 with the velocity of the note: 20 gives 20 / 127 = 0.16, and 120
// gives 0.94.
static void FollowVelocity(ControlSignal& signal)
{
    signal.m_fValue = 0.0f;
    signal.setSlotSelector(0, kModNoteProperty);
    signal.setSlotId(0, kNoteVelocity);
    signal.setSlotDepth(0, 1.0f);
    signal.setSlotActive(0, true);
    signal.resizeNumModulators();
}

TEST_CASE("Quasar voices: key switches follow the note that is played, and outlast a stop")
{
    struct Preset : StandInPreset
    {
        bool hasMatchingKeyswitch(int, int iNote) const override { return iNote == 20; }
    };
    EngineRig<Preset> rig;
    FollowVelocity(*rig.m_Preset.getCSParamValue(kAIntKSw));
    const auto pKeyswitches = std::static_pointer_cast<KAKeyswitchManager>(rig.m_Audio.getKeyswitchManager(0));
    // Gives the zone a new group, whose one condition is a switch from iFrom to iTo.
    const auto onlyFor = [&](int iFrom, int iTo) {
        const auto pGroup = std::make_shared<KAZoneGroup>(0);
        pGroup->addStart(std::make_shared<KAZoneStartKeyswitch>(pKeyswitches, iFrom, iTo), kStartAnd);
        rig.m_Preset.m_apZones[0]->m_pGroup = pGroup;
    };
    // Switches 5 to 9 are the upper ones, which velocity 120 reaches and 20 doesn't. The row has
    // both changes and repeats, so a switch taken from the note before would be noticed.
    onlyFor(kFirstSourceKeyswitch + 5, kFirstSourceKeyswitch + 9);
    for (const int iVelocity : { 20, 120, 20, 20, 120, 120 }) {
        rig.NoteOn(60, iVelocity);
        rig.Run();
        CHECK(rig.Notes().size() == (iVelocity > 64));
        rig.NoteOff(60);
        rig.Run();
    }

    onlyFor(kFirstNoteKeyswitch + 20, kFirstNoteKeyswitch + 20);
    Play(rig, "+60");
    CHECK(rig.Notes().empty());
    // Takes key 20 out of the zone, so that it switches without a sound.
    rig.m_Preset.m_apZones[0]->m_iLoKey = 30;
    Play(rig, "-60 +20 -20");
    // The switch has to survive the reset, as 60 has a zone just if key 20 was the last switch.
    rig.m_Audio.reset(48000.0f, &rig.m_Preset);
    Play(rig, "+60");
    CHECK(rig.Notes() == std::vector<int>{ 60 });
}

namespace {
// Source A has a zone for each of two sounds or strokes, and two more for their ends
struct PairPreset : StandInPreset
{
    PairPreset()
    {
        for (const auto& pZone : m_apPair)
            pZone->m_iLoKey = 30;
    }
    int getNumZones(int iSource) override { return iSource ? 1 : 4; }
    std::shared_ptr<KAZoneInterface> getZone(int iSource, int i) override
    {
        return iSource ? m_apZones[1] : m_apPair[i];
    }
    // A has zones from key 30 up, so its switch keys 20 and 21 are silent there, while the other
    // sources take any key.
    bool hasMatchingZone(int iSource, int iNote) const override { return iSource || iNote >= 30; }
    bool hasMatchingKeyswitch(int iSource, int iNote) const override
    {
        return !iSource && (iNote == 20 || iNote == 21);
    }
    // The conditions of both: what starts them, and for what their ends are asked
    template <class F> void SetStarts(F&& make)
    {
        for (int i = 0; i < 4; ++i) {
            // Zones 0 and 1 start with the note, 2 and 3 with its release. Through i & 1, zones 0
            // and 2 get the condition for the first sound, 1 and 3 that for the second.
            const auto eTrigger = i < 2 ? kTriggerNoteStart : kTriggerRelease;
            m_apPair[i]->m_pGroup = std::make_shared<KAZoneGroup>(0, eTrigger, 0.0f, 0);
            m_apPair[i]->m_pGroup->addStart(make(i & 1), kStartAnd);
        }
    }
    const std::shared_ptr<StandInZone> m_apPair[4] = { std::make_shared<StandInZone>(), std::make_shared<StandInZone>(),
                                                       std::make_shared<StandInZone>(),
                                                       std::make_shared<StandInZone>() };
};

struct PairRig : EngineRig<PairPreset>
{
    // Looks at source A alone; a zone time of -1 means that the voice doesn't play this zone.
    bool Plays(int iNote, int iZone) const
    {
        const auto& vVoices = m_Audio.getVoices().usedVoices();
        return std::any_of(vVoices.begin(), vVoices.end(), [=](const QuasarVoice* p) {
            return p->isPlaying() && p->getNote() == iNote && p->getZoneTime(0, iZone, nullptr) != -1.0f;
        });
    }
};
}

TEST_CASE("Quasar voices: strokes take turns, whatever else is played between them")
{
    PairRig rig;
    rig.m_Preset.Set(kBOn, 1);
    const auto pTurns = std::static_pointer_cast<KARoundRobinManager>(rig.m_Audio.getRoundRobinManager(0));
    rig.m_Preset.SetStarts([&](int i) { return std::make_shared<KAZoneStartRoundRobin>(pTurns, i); });
    for (int i = 0; i < 6; ++i) {
        // If the switch counted as a stroke, the turns would go on by two each time and zone 0
        // would play for every note.
        Play(rig, "+20 -20 +" + std::to_string(60 + i)); // a key switch of A, which B plays
        CHECK(rig.Plays(60 + i, i & 1));
    }
}

TEST_CASE("Quasar voices: a note ends with the sound that it began with")
{
    for (const bool bBySnapshot : { false, true }) {
        PairRig rig;
        const auto pSwitches = std::static_pointer_cast<KAKeyswitchManager>(rig.m_Audio.getKeyswitchManager(0));
        rig.m_Preset.SetStarts([&](int i) {
            // The numbers 0 and 1 are the snapshots themselves, while those of keys begin at
            // kFirstNoteKeyswitch.
            const int iSwitch = bBySnapshot ? i : kFirstNoteKeyswitch + 20 + i;
            return std::make_shared<KAZoneStartKeyswitch>(pSwitches, iSwitch, iSwitch);
        });
        // Note 60 begins with the first sound. Then both the key switch and the snapshot change,
        // whichever the conditions ask for, and 64 begins with the second. They are let go
        // together, yet 60 has to end with zone 2 and 64 with zone 3.
        Play(rig, "+20 -20 +60 +21 -21");
        rig.m_Preset.Set(kPerCur, 1);
        Play(rig, "+64 -60,-64");
        for (int i = 0; i < 2; ++i) {
            CHECK(rig.Plays(60 + 4 * i, 2 + i));
            CHECK_FALSE(rig.Plays(60 + 4 * i, 3 - i));
        }
    }

    PairRig rig; // by velocity
    FollowVelocity(*rig.m_Preset.getCSParamValue(kAIntKSw));
    const auto pSwitches = std::static_pointer_cast<KAKeyswitchManager>(rig.m_Audio.getKeyswitchManager(0));
    rig.m_Preset.SetStarts([&](int i) {
        return std::make_shared<KAZoneStartKeyswitch>(pSwitches, kFirstSourceKeyswitch + 5 * i,
                                                      kFirstSourceKeyswitch + 5 * i + 4);
    });
    // Velocity 20 leads to the first five switches, 120 to the next five. The loud note is the
    // newer one when 60 is let go, but 60 still has to end with zone 2, as its own velocity says.
    rig.NoteOn(60, 20);
    rig.Run(20);
    rig.NoteOn(64, 120);
    rig.Run(20);
    Play(rig, "-60");
    CHECK(rig.Plays(60, 2));
    CHECK_FALSE(rig.Plays(60, 3));
}

TEST_CASE("Quasar voices: a glide lasts as long as the note's velocity says, also on the way back")
{
    for (const int iMode : { kPlayAlways, kPlayRetrigger }) {
        CAPTURE(iMode);
        EngineRig rig;
        rig.m_Preset.Set(kNmVoices, 1);
        rig.m_Preset.Set(kPlayMode, iMode);
        FollowVelocity(*rig.m_Preset.getCSParamValue(kPorto));
        const auto pitch = [&] {
            rig.RunSeconds(0.4f);
            return rig.m_Audio.getVoices().getNewestVoice()->getPitch();
        };
        // Velocity 10 sets the glide to 10 / 127 = 0.08, velocity 120 to 0.94. In the 0.4 s before
        // the pitch is read a short glide is over, while the long one from 48 to 72 is not yet
        // halfway, at 60.
        rig.NoteOn(48, 10);
        rig.Run();
        rig.NoteOn(72, 120);
        CHECK(pitch() < 60.0f);
        rig.RunSeconds(5.0f);
        // The voice goes back to 48, which is still held and was struck softly, so its short glide
        // has to count and not the long one of the note that was let go.
        rig.NoteOff(72);
        CHECK(pitch() == doctest::Approx(48.0f).epsilon(0.001));
        rig.NoteOn(72, 10);
        CHECK(pitch() == doctest::Approx(72.0f).epsilon(0.001));
    }
}
