#pragma once
#include <cstdint>
#include <string>

inline namespace vxdsp {

// Notes, keys, scales and chords. Nothing here allocates, except for names.

// A set of small numbers from 0 to 127, in rising order
template <class T> class CMySet
{
public:
    class CIterator
    {
    public:
        CIterator(const CMySet& set, int i) : m_Set(set), m_i(i) { Find(); }
        T operator*() const { return T(m_i); }
        CIterator& operator++()
        {
            ++m_i;
            Find();
            return *this;
        }
        bool operator!=(const CIterator& other) const { return m_i != other.m_i; }

    private:
        void Find()
        {
            while (m_i < kSize && !m_Set.contains(T(m_i)))
                ++m_i;
        }
        const CMySet& m_Set;
        int m_i;
    };

    void insert(T i)
    {
        if (IsInside(i))
            m_a[int(i) / 64] |= uint64_t(1) << (int(i) % 64);
    }
    void erase(T i)
    {
        if (IsInside(i))
            m_a[int(i) / 64] &= ~(uint64_t(1) << (int(i) % 64));
    }
    void clear() { m_a[0] = m_a[1] = 0; }
    bool contains(T i) const { return IsInside(i) && (m_a[int(i) / 64] >> (int(i) % 64) & 1) != 0; }
    int size() const { return __builtin_popcountll(m_a[0]) + __builtin_popcountll(m_a[1]); }
    bool empty() const { return (m_a[0] | m_a[1]) == 0; }
    CIterator begin() const { return { *this, 0 }; }
    CIterator end() const { return { *this, kSize }; }
    bool operator==(const CMySet&) const = default;

private:
    static constexpr int kSize = 128;
    static bool IsInside(T i) { return int(i) >= 0 && int(i) < kSize; }
    uint64_t m_a[2] = {};
};

enum TEnh : unsigned char { kFlats = 0, kSharps = 2, kSpellingOpen = 7 }; // how a black key is written

inline int KeyOfNote(long lNote) { return int((lNote % 12 + 12) % 12); }

// A key of the octave, C = 0, and its spelling
struct CKeyEnh
{
    int m_iKey = 0;
    unsigned char m_ucSpelling = kSharps;
    // Chooses an open spelling as scores do: F and the black keys except F sharp take flats
    void MakeSensefulEnh(int = 0)
    {
        if (m_ucSpelling == kSpellingOpen)
            m_ucSpelling = 0b010100101010 >> m_iKey & 1 ? kFlats : kSharps;
    }
};

class CNote
{
public:
    CNote(long lNote, TEnh eSpelling) : m_lNote(lNote), m_eSpelling(eSpelling) {}
    CNote(long lNote, int iSpelling) : CNote(lNote, TEnh(iSpelling)) {}
    CKeyEnh KeyEnh() const { return { KeyOfNote(m_lNote), m_eSpelling }; }
    long NoteNr() const { return m_lNote; }
    bool operator<(const CNote& other) const { return m_lNote < other.m_lNote; }

private:
    long m_lNote;
    TEnh m_eSpelling;
};

using TScaleType = int; // settings store these: 1 to 19, and 20 for the user's own
inline constexpr TScaleType kMajorScale = 1, kMinorScale = 2, kChromaticScale = 3, kLastScale = 19, kUserScale = 20;

class CScaleHeavy // small enough for TShared
{
public:
    enum TQuantizeToScaleDirection : int { kDown = 0, kNearest = 1, kUp = 2 };

    CScaleHeavy() = default; // chromatic on C
    CScaleHeavy(int iRoot, TScaleType type) : m_iRoot(KeyOfNote(iRoot)) { SetScaleType(type); }

    static char const* GetNameForScaleType(TScaleType type); // "" for an unknown one

    void SetScaleType(TScaleType type); // for kUserScale: the notes that were given last
    void SetRootNote(CNote const& note) { m_iRoot = note.KeyEnh().m_iKey; }
    void SetFromRootKeyEnhAndScaleType_DontResetCustomScaleData(CKeyEnh const& root, TScaleType type);
    void SetFromRootKeyEnhAndScaleType_ResetCustomScaleData(CKeyEnh const& root, TScaleType type);
    void SetFromRootKeyEnhAndCustomScaleKeyNrSet_ResetCustomScaleData(CKeyEnh const& root, CMySet<int> const& keys);

    CMySet<int> ToKeyNrSet() const;                 // C = 0
    TScaleType FindScaleTypeForCustomScale() const; // a scale type with the same notes as the user's own scale; 0: none
    // A note of the scale stays. Of two equally near notes the lower one is taken; without notes in the scale any note
    // stays.
    long NoteQuantizeToScaleNote(CNote note, TQuantizeToScaleDirection eDirection) const;
    long NoteQuantizeToScaleNote(CNote note, int iDirection) const
    {
        return NoteQuantizeToScaleNote(note, TQuantizeToScaleDirection(iDirection));
    }

private:
    int m_iRoot = 0;
    // One bit for each semitone above the root
    uint16_t m_uPattern = 0xFFF, m_uOwnPattern = 0;
};

using TBasicChord = int; // 1 major, 2 minor, 3 augmented, 5 diminished, 6 sus4, 7 sus2, 8 drone

struct CChordNamePrefs
{
    bool m_bFlats = false;
};
inline CChordNamePrefs GetCurrentChordNamePrefs() { return {}; }

// A root and intervals above it. The root sounds only if 0 is one of the intervals.
class CChordHeavy
{
public:
    static constexpr int DefaultWrapIntvl = 24;
    explicit CChordHeavy(int iWrapInterval) : m_iWrap(iWrapInterval) {} // larger intervals are folded below it

    void SetUndef()
    {
        m_iRoot = 0;
        m_Intervals.clear();
    }
    void ClearAllExceptRoot() { m_Intervals.clear(); }
    void SetRootNote(CNote const& note) { m_iRoot = note.KeyEnh().m_iKey; }
    void SetRootKeyNr(int iKey) { m_iRoot = KeyOfNote(iKey); }
    void SetBasicChord(TBasicChord chord);
    void AddIntvl(int iInterval) { m_Intervals.insert(Folded(iInterval, m_iWrap)); }
    void AddIntvlInCompingRange(int iInterval) { m_Intervals.insert(KeyOfNote(iInterval)); }
    void SetWrapIntvlToNeuronalNetInputCount();

    void SetFromNoteNrSet(CMySet<unsigned char> const& notes); // the lowest is the root
    // Takes these notes, too, with the root under which they are closest to a chord that has a name
    void SetRootNoteAndEnh_ToLikeliestRegardingNoteSet(CMySet<unsigned char> const& notes, int iAlgorithm);

    CMySet<int> KeyNrSet() const; // C = 0
    std::string Name(CChordNamePrefs const& prefs) const;

private:
    static int Folded(int i, int iWrap) { return (i % iWrap + iWrap) % iWrap; }
    unsigned Pattern() const; // one bit for each semitone above the root, within an octave

    int m_iWrap, m_iRoot = 0;
    CMySet<int> m_Intervals;
};
}
