/*
 * Represents scales and chords as 12-bit patterns, in which bit n stands for the key n semitones
 * above the root. Scales take their pattern from a table or from the user's own keys, and snap
 * notes to it. Chords keep a set of intervals, which Pattern folds into one octave for comparing
 * with the table of named chords. The root is stored apart from the pattern, so whoever needs real
 * keys has to add it, as KeysOf does.
 */
#include "platform/MusicTheory.h"
#include <iterator>

inline namespace vxdsp {

// The semitones of a scale or chord, one bit each
template <class... T> static constexpr unsigned Tones(T... tones) { return (0u | ... | (1u << tones)); }
// Transposes a pattern by 0 to 11 semitones: bits pushed out at the top return at the bottom. The
// major triad 0x091 moved up by 7 becomes 0x884, that is keys 7, 11 and 2.
static constexpr unsigned RotateKeys(unsigned uPattern, int iUp)
{
    return ((uPattern << iUp) | (uPattern >> (12 - iUp))) & 0xFFF;
}

namespace {
struct TScale
{
    char const* m_pName;
    unsigned m_uPattern;
};
} // namespace
// The position in this table is the scale type, so reordering the rows changes what a type number
// means. Row 0 stands for no scale.
static constexpr TScale kScales[kLastScale + 1] = {
    { "", 0 },
    { "Major", Tones(0, 2, 4, 5, 7, 9, 11) },
    { "Natural Minor", Tones(0, 2, 3, 5, 7, 8, 10) },
    { "Chromatic", 0xFFF },
    { "Whole Tone", Tones(0, 2, 4, 6, 8, 10) },
    { "Major + ♭7", Tones(0, 2, 4, 5, 7, 9, 10, 11) },
    { "Harmonic Minor", Tones(0, 2, 3, 5, 7, 8, 11) },
    { "Melodic Minor", Tones(0, 2, 3, 5, 7, 9, 11) },
    { "Major Pentatonic", Tones(0, 2, 4, 7, 9) },
    { "Minor Pentatonic", Tones(0, 3, 5, 7, 10) },
    { "Major Blues", Tones(0, 2, 3, 4, 7, 9) },
    { "Minor Blues", Tones(0, 3, 5, 6, 7, 10) },
    { "Lydian", Tones(0, 2, 4, 6, 7, 9, 11) },
    { "Mixolydian", Tones(0, 2, 4, 5, 7, 9, 10) },
    { "Dorian", Tones(0, 2, 3, 5, 7, 9, 10) },
    { "Phrygian", Tones(0, 1, 3, 5, 7, 8, 10) },
    { "Locrian", Tones(0, 1, 3, 5, 6, 8, 10) },
    { "Phrygian Dominant", Tones(0, 1, 4, 5, 7, 8, 10) },
    { "Hirajoshi", Tones(0, 2, 3, 7, 8) },
    { "Hungarian Minor", Tones(0, 2, 3, 6, 7, 8, 11) },
};

char const* CScaleHeavy::GetNameForScaleType(TScaleType type)
{
    return type == kUserScale ? "User Scale" : type > 0 && type <= kLastScale ? kScales[type].m_pName : "";
}

// An unknown type gives an empty pattern, with which NoteQuantizeToScaleNote leaves notes as they
// are.
void CScaleHeavy::SetScaleType(TScaleType type)
{
    m_uPattern = type == kUserScale ? m_uOwnPattern : type > 0 && type <= kLastScale ? kScales[type].m_uPattern : 0;
}

// The user's own pattern survives a change to a built-in scale, so choosing kUserScale later
// brings it back.
void CScaleHeavy::SetFromRootKeyEnhAndScaleType_DontResetCustomScaleData(CKeyEnh const& root, TScaleType type)
{
    m_iRoot = KeyOfNote(root.m_iKey);
    SetScaleType(type);
}

void CScaleHeavy::SetFromRootKeyEnhAndScaleType_ResetCustomScaleData(CKeyEnh const& root, TScaleType type)
{
    // Has to come before the call, which copies this pattern if the type is kUserScale.
    m_uOwnPattern = 0;
    SetFromRootKeyEnhAndScaleType_DontResetCustomScaleData(root, type);
}

void CScaleHeavy::SetFromRootKeyEnhAndCustomScaleKeyNrSet_ResetCustomScaleData(CKeyEnh const& root,
                                                                               CMySet<int> const& keys)
{
    m_uOwnPattern = 0;
    // Keys are stored relative to the root; ToKeyNrSet adds the root again.
    for (int iKey : keys)
        m_uOwnPattern |= 1u << KeyOfNote(iKey - root.m_iKey);
    SetFromRootKeyEnhAndScaleType_DontResetCustomScaleData(root, kUserScale);
}

// The inverse step, from bits to keys. The pattern of 0, 4 and 7 with root 9 yields keys 9, 1 and
// 4.
static CMySet<int> KeysOf(unsigned uPattern, int iRoot)
{
    CMySet<int> keys;
    for (int i = 0; i < 12; ++i)
        if (uPattern >> i & 1)
            keys.insert((i + iRoot) % 12);
    return keys;
}
CMySet<int> CScaleHeavy::ToKeyNrSet() const { return KeysOf(m_uPattern, m_iRoot); }

// Looks at the user's own pattern, even while another scale is active. The answer 0 means that no
// built-in scale has exactly these tones.
TScaleType CScaleHeavy::FindScaleTypeForCustomScale() const
{
    for (TScaleType type = 1; type <= kLastScale; ++type)
        if (kScales[type].m_uPattern == m_uOwnPattern)
            return type;
    return 0;
}

long CScaleHeavy::NoteQuantizeToScaleNote(CNote note, TQuantizeToScaleDirection eDirection) const
{
    const auto isInScale = [this](long l) { return (m_uPattern >> KeyOfNote(l - m_iRoot) & 1) != 0; };
    // Searches outwards from the note itself, the lower neighbour first, so that one wins a tie
    // unless the direction is kUp. In C major, note 61 becomes 60, but 62 with kUp. Twelve steps
    // reach every key, so only an empty pattern gets past the loop.
    for (long i = 0; i < 12; ++i) {
        if (eDirection != kUp && isInScale(note.NoteNr() - i))
            return note.NoteNr() - i;
        if (eDirection != kDown && isInScale(note.NoteNr() + i))
            return note.NoteNr() + i;
    }
    return note.NoteNr();
}

namespace {
struct TNamedChord
{
    unsigned m_uPattern;
    char const* m_pSuffix;
};
} // namespace
// If two names have the same notes within an octave, the first one counts
static constexpr TNamedChord kChords[] = {
    { Tones(0, 4, 7), "" },
    { Tones(0, 3, 7), "m" },
    { Tones(0, 4, 7, 10), "7" },
    { Tones(0, 4, 7, 11), "maj7" },
    { Tones(0, 3, 7, 10), "m7" },
    { Tones(0, 4, 7, 9), "6" },
    { Tones(0, 3, 7, 9), "m6" },
    { Tones(0, 5, 7), "sus4" },
    { Tones(0, 2, 7), "sus2" },
    { Tones(0, 3, 6), "dim" },
    { Tones(0, 4, 8), "aug" },
    { Tones(0, 7), "5" },
    { Tones(0), "" }, // a single note
    { Tones(0, 3, 6, 9), "dim7" },
    { Tones(0, 3, 6, 10), "m7♭5" },
    { Tones(0, 5, 7, 10), "7sus4" },
    { Tones(0, 3, 7, 11), "m(maj7)" },
    { Tones(0, 4, 8, 10), "aug7" },
    { Tones(0, 4, 8, 11), "aug(maj7)" },
    { Tones(0, 2, 4, 7), "add9" },
    { Tones(0, 2, 3, 7), "m(add9)" },
    { Tones(0, 2, 4, 7, 10), "9" },
    { Tones(0, 2, 4, 7, 11), "maj9" },
    { Tones(0, 2, 3, 7, 10), "m9" },
    { Tones(0, 2, 3, 7, 11), "m(maj9)" },
    { Tones(0, 2, 4, 7, 9), "6/9" },
    { Tones(0, 4, 6, 10), "7♭5" },
    { Tones(0, 1, 4, 7, 10), "7♭9" },
    { Tones(0, 3, 4, 7, 10), "7♯9" },
    { Tones(0, 4, 6, 7, 10), "7♯11" },
    { Tones(0, 4, 7, 8, 10), "7♭13" },
    { Tones(0, 4, 7, 9, 10), "13" },
    { Tones(0, 4, 6, 7, 11), "maj7♯11" },
    { Tones(0, 3, 5, 7, 10), "m11" },
};

void CChordHeavy::SetBasicChord(TBasicChord chord)
{
    // Indexed by the chord number. The zero entries, like numbers out of range, leave the chord
    // without intervals; the root isn't touched.
    static constexpr unsigned kBasic[] = { 0,          Tones(0, 4, 7), Tones(0, 3, 7), Tones(0, 4, 8),
                                           0,          Tones(0, 3, 6), Tones(0, 5, 7), Tones(0, 2, 7),
                                           Tones(0, 7) };
    m_Intervals.clear();
    if (chord > 0 && chord < int(std::size(kBasic)))
        m_Intervals = KeysOf(kBasic[chord], 0);
}

void CChordHeavy::SetWrapIntvlToNeuronalNetInputCount()
{
    m_iWrap = 12;
    // Folds the intervals that are already there into one octave: 14 becomes 2, and duplicates
    // merge.
    m_Intervals = KeysOf(Pattern(), 0);
}

// Intervals an octave apart share a bit: 0, 4, 7 and 14 set bits 0, 2, 4 and 7, which is the
// pattern of "add9".
unsigned CChordHeavy::Pattern() const
{
    unsigned u = 0;
    for (int i : m_Intervals)
        u |= 1u << i % 12;
    return u;
}
CMySet<int> CChordHeavy::KeyNrSet() const { return KeysOf(Pattern(), m_iRoot); }

// Takes the bass as the root without looking for inversions: 64, 67, 72 get root 4, although they
// are the notes of a C major triad.
void CChordHeavy::SetFromNoteNrSet(CMySet<unsigned char> const& notes)
{
    SetUndef();
    if (notes.empty())
        return;
    const int iBass = *notes.begin();
    m_iRoot = iBass % 12;
    for (int iNote : notes)
        AddIntvl(iNote - iBass);
}

// Tries the keys that occur as roots and takes the one whose best named chord differs least from
// the notes. For 64, 67, 72 the bass 4 has at least two wrong keys, but root 0 fits the major
// triad exactly and wins.
void CChordHeavy::SetRootNoteAndEnh_ToLikeliestRegardingNoteSet(CMySet<unsigned char> const& notes, int)
{
    if (notes.empty())
        return;
    unsigned uKeys = 0;
    for (int iNote : notes)
        uKeys |= 1u << iNote % 12;
    const int iBass = *notes.begin() % 12;
    // At most 12 keys can differ, so 13 lets the first attempt succeed.
    int iBest = iBass, iLeastWrong = 13;
    const auto tryRoot = [&](int iRoot) {
        // The exclusive or counts missing and surplus keys alike. Only the root is kept; Name
        // searches the table again.
        for (const TNamedChord& chord : kChords)
            if (const int i = __builtin_popcount(RotateKeys(chord.m_uPattern, iRoot) ^ uKeys); i < iLeastWrong) {
                iLeastWrong = i;
                iBest = iRoot;
            }
    };
    tryRoot(iBass); // the bass comes first, because the first of equally good roots stays
    for (int i = 0; i < 12; ++i)
        if (uKeys >> i & 1)
            tryRoot(i);
    m_iRoot = iBest;
    m_Intervals.clear();
    for (int iNote : notes)
        AddIntvl(iNote - iBest);
}

std::string CChordHeavy::Name(CChordNamePrefs const& prefs) const
{
    static constexpr char const* kKeys[2][12] = {
        { "C", "C♯", "D", "D♯", "E", "F", "F♯", "G", "G♯", "A", "A♯", "B" },
        { "C", "D♭", "D", "E♭", "E", "F", "G♭", "G", "A♭", "A", "B♭", "B" },
    };
    const unsigned uPattern = Pattern();
    if (uPattern == 0)
        return "";
    std::string s = kKeys[prefs.m_bFlats][m_iRoot];
    // Only an exact match gets a name, though the root may have been chosen by an approximate one.
    for (const TNamedChord& chord : kChords)
        if (chord.m_uPattern == uPattern)
            return s + chord.m_pSuffix;
    // Otherwise the intervals are listed as stored, not folded: 0, 1 and 2 on root 0 give "C(0 1
    // 2)".
    s += "(";
    for (int i : m_Intervals)
        s += (s.back() == '(' ? "" : " ") + std::to_string(i);
    return s + ")";
}
}
