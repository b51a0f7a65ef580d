/*
 * Checks the music theory classes with tables of cases: sets of keys and notes, scales, and chords
 * with their names. Scales and chords are both turned into key sets, in which 0 is C and 11 is B,
 * and compared with the set that a case expects. Chords are tested both ways: built from a root
 * and intervals, and recognised from sounding notes.
 */
#include "platform/MusicTheory.h"
#include <doctest/doctest.h>
#include <initializer_list>

template <class T> static CMySet<T> Set(std::initializer_list<int> items)
{
    CMySet<T> set;
    for (int i : items)
        set.insert(T(i));
    return set;
}

TEST_CASE("Sets: rising order, and nothing outside 0 to 127")
{
    // The second 3 and the values -1 and 128 are dropped silently, as is the attempt to erase -1.
    CMySet<int> set = Set<int>({ 127, 3, 64, 3, 0, -1, 128 });
    set.erase(64);
    set.erase(-1);
    std::string s;
    for (int i : set)
        s += std::to_string(i) + " ";
    CHECK(s == "0 3 127 ");
    CHECK(set.size() == 3);
    CHECK(set == Set<int>({ 0, 3, 127 }));
    CHECK_FALSE(set.contains(-1));
    set.clear();
    CHECK(set.empty());
    CHECK_FALSE(set.begin() != set.end());
}

TEST_CASE("Scales: notes move to the nearest one of the scale")
{
    const struct
    {
        char m_aWhat[40];
        int m_iRoot;
        TScaleType m_Type;
        long m_lNote;
        // 0 moves down, 1 to the nearest note and 2 up. On a tie, 1 goes down: 61 is as near to 60
        // as to 62 and becomes 60.
        int m_iDirection;
        // Signed, because moving down from note 0 may end below the keyboard, as the case with -2
        // shows.
        long m_lExpected;
    } aCases[] = {
        { "in the scale", 0, kMajorScale, 64, 1, 64 },
        { "C sharp: C and D are as near", 0, kMajorScale, 61, 1, 60 },
        { "F sharp: F and G are as near", 0, kMajorScale, 66, 1, 65 },
        { "up", 0, kMajorScale, 66, 2, 67 },
        { "down", 0, kMajorScale, 66, 0, 65 },
        { "D major has no C", 2, kMajorScale, 60, 1, 59 },
        { "pentatonic: further up than down", 0, 9, 62, 1, 63 },
        { "below the lowest note", 0, 18, 0, 0, 0 },
        { "out of the keyboard", 1, 8, 0, 0, -2 },
        { "an empty scale keeps all", 0, kUserScale, 61, 1, 61 },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_aWhat);
        CHECK(CScaleHeavy(c.m_iRoot, c.m_Type).NoteQuantizeToScaleNote(CNote(c.m_lNote, 2), c.m_iDirection) ==
              c.m_lExpected);
    }
}

TEST_CASE("Scales: the user's own moves with its root and is recognised")
{
    CScaleHeavy scale;
    // A new scale holds all twelve keys.
    CHECK(scale.ToKeyNrSet().size() == 12);
    // The keys are given as they sound, not relative to the root. Above D (2) they are 0 2 4 7 9,
    // the intervals of the major pentatonic.
    scale.SetFromRootKeyEnhAndCustomScaleKeyNrSet_ResetCustomScaleData(CNote(62, 2).KeyEnh(),
                                                                       Set<int>({ 2, 4, 6, 9, 11 }));
    CHECK(scale.ToKeyNrSet() == Set<int>({ 2, 4, 6, 9, 11 }));
    CHECK(std::string(CScaleHeavy::GetNameForScaleType(scale.FindScaleTypeForCustomScale())) == "Major Pentatonic");
    // Switching to another type leaves the user's intervals stored; choosing kUserScale again
    // brings them back, now above C.
    scale.SetFromRootKeyEnhAndScaleType_DontResetCustomScaleData({ 0, 2 }, kMinorScale);
    CHECK(scale.ToKeyNrSet() == Set<int>({ 0, 2, 3, 5, 7, 8, 10 }));
    scale.SetFromRootKeyEnhAndScaleType_DontResetCustomScaleData({ 0, 2 }, kUserScale);
    CHECK(scale.ToKeyNrSet() == Set<int>({ 0, 2, 4, 7, 9 }));
    // This variant forgets the user's intervals, so the scale is empty and matches no named type.
    scale.SetFromRootKeyEnhAndScaleType_ResetCustomScaleData({ 0, 2 }, kUserScale);
    CHECK(scale.ToKeyNrSet().empty());
    CHECK(scale.FindScaleTypeForCustomScale() == 0);
}

TEST_CASE("Chords: built, spelt and named")
{
    const struct
    {
        int m_iRoot;
        TBasicChord m_Basic;
        // m_More holds intervals above the root, m_Keys the keys expected: root 9 with interval 10
        // gives 19, which wraps to 7, the G of Am7. A root of -1 and intervals such as -12 or 16
        // wrap in the same way.
        std::initializer_list<int> m_More, m_Keys;
        char m_aName[16];
    } aCases[] = {
        { 0, 1, {}, { 0, 4, 7 }, "C" },
        { 9, 2, { 10 }, { 9, 0, 4, 7 }, "Am7" },
        { 2, 1, { 10, 2 }, { 2, 6, 9, 0, 4 }, "D9" },
        { 11, 5, { 9 }, { 11, 2, 5, 8 }, "Bdim7" },
        { 7, 6, { 10 }, { 7, 0, 2, 5 }, "G7sus4" },
        { 6, 3, { 11 }, { 6, 10, 2, 5 }, "F♯aug(maj7)" },
        { 0, 0, { 0, 4, 6, 10 }, { 0, 4, 6, 10 }, "C7♭5" },
        { 0, 0, { 0, 1, 2 }, { 0, 1, 2 }, "C(0 1 2)" },
        { -1, 0, { -12, 16, 19 }, { 11, 3, 6 }, "B" },
        { 5, 0, {}, {}, "" },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_aName);
        CChordHeavy chord(CChordHeavy::DefaultWrapIntvl);
        chord.SetRootKeyNr(c.m_iRoot);
        // With basic chord 0 the intervals alone make the chord, and the name is found from them.
        // If none fits, the name lists them, as in "C(0 1 2)".
        chord.SetBasicChord(c.m_Basic);
        for (int i : c.m_More)
            chord.AddIntvl(i);
        CHECK(chord.KeyNrSet() == Set<int>(c.m_Keys));
        CHECK(chord.Name(GetCurrentChordNamePrefs()) == c.m_aName);
    }
}

TEST_CASE("Chords: the likeliest root of what sounds")
{
    const struct
    {
        std::initializer_list<int> m_Notes;
        char m_aName[16];
    } aCases[] = {
        { { 52, 55, 60 }, "C" },            // first inversion
        { { 57, 60, 64, 67 }, "Am7" },      // the bass decides between this ...
        { { 60, 64, 67, 69 }, "C6" },       // ... and that
        { { 53, 55, 59, 62 }, "G7" },       // third inversion
        { { 40, 47, 52, 56, 59, 64 }, "E" } // all strings of a guitar
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_aName);
        const auto notes = Set<unsigned char>(c.m_Notes);
        CChordHeavy chord(CChordHeavy::DefaultWrapIntvl);
        chord.SetUndef();
        chord.SetWrapIntvlToNeuronalNetInputCount();
        // The notes go in first, then the root is sought among them. Both steps get the full note
        // numbers, since Am7 and C6 have the same keys and differ in the lowest note.
        chord.SetFromNoteNrSet(notes);
        chord.SetRootNoteAndEnh_ToLikeliestRegardingNoteSet(notes, 1);
        CHECK(chord.Name({}) == c.m_aName);
    }
    // Key 10 with its spelling left open is to become B flat, not A sharp.
    CKeyEnh key = { 10, kSpellingOpen };
    key.MakeSensefulEnh(0);
    CHECK(key.m_ucSpelling == kFlats);
}
