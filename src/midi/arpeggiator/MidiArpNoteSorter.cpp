/*
 * Keeps the held notes both as played and sorted by pitch, and writes them into one list in
 * playing order. The setters only store; Update takes over a waiting custom order when it is due,
 * then Expand spreads the sorted notes over the octaves and Arrange fills m_Ordered from them. The
 * as-played orders skip the expanded list and raise the original notes octave by octave.
 */
#include "midi/arpeggiator/MidiArpNoteSorter.h"
#include <algorithm>
#include <utility>

inline namespace vxdsp {

static uint8_t Raised(int iNote, int iBy) // off the keyboard it is a silent step
{
    return uint8_t(std::min(iNote + iBy, int(CArpMidiNote::kRest)));
}

void CMidiArpNoteSorter::SetSettings(TSettings const& settings)
{
    // Or-ed, so that a change isn't lost when the same settings come again before Update.
    m_bChanged = m_bChanged || settings != m_Settings;
    m_Settings = settings;
}

void CMidiArpNoteSorter::UpdateNotes(TArpNotes const& notes)
{
    m_AsPlayed = notes;
    m_AsPlayed.erase_if([](CArpMidiNote const& note) { return !note.IsNote(); });
    m_uChordSteps = notes.size() - m_AsPlayed.size();
    m_Sorted = m_AsPlayed;
    // std::sort isn't stable, so equal keys are told apart by arrival.
    std::sort(m_Sorted.begin(), m_Sorted.end(), [](CArpMidiNote const& a, CArpMidiNote const& b) {
        return a.m_ucNote != b.m_ucNote ? a.m_ucNote < b.m_ucNote : a.m_i32Arrival < b.m_i32Arrival;
    });
    m_bChanged = true;
}

void CMidiArpNoteSorter::SetCustomNoteOrder(TArpOrder const& order, bool bAtOnce)
{
    m_NextCustom = order;
    m_bCustomWaits = true;
    // A later call replaces the waiting order, but a request to use it at once holds until Update
    // has taken it.
    m_bCustomAtOnce = m_bCustomAtOnce || bAtOnce;
}

bool CMidiArpNoteSorter::Update(bool bRestart)
{
    if (m_bCustomWaits && (m_bCustomAtOnce || bRestart)) {
        m_Custom = m_NextCustom;
        m_bCustomWaits = m_bCustomAtOnce = false;
        m_bChanged = true;
    }
    if (!std::exchange(m_bChanged, false))
        return false;
    Expand();
    Arrange();
    return true;
}

void CMidiArpNoteSorter::Expand()
{
    m_Expanded.clear();
    const size_t n = m_Sorted.size();
    for (size_t k = 0; k < size_t(m_Settings.m_iOctaves); ++k)
        for (size_t j = 0; j < n; ++j) {
            // C, E, G over two octaves: inversions add E, G and the C above, octaves add all three
            // raised by 12. Without notes the inner loop doesn't run, so nothing is divided by
            // zero.
            const size_t i = m_Settings.m_bInversions ? j + k : j + k * n;
            CArpMidiNote note = m_Sorted[i % n];
            note.m_ucNote = Raised(note.m_ucNote, 12 * int(i / n));
            m_Expanded.push_back(note);
        }
}

void CMidiArpNoteSorter::Add(CArpMidiNote note, int iTranspose)
{
    if (iTranspose)
        note.m_ucNote = Raised(note.m_ucNote, iTranspose);
    m_Ordered.push_back(note);
}

// Takes the notes in passes, each in the pattern's order. Neighbouring passes share a note.
void CMidiArpNoteSorter::Fill(std::span<CArpMidiNote const> source, std::span<uint8_t const> pattern, bool bReverse,
                              int iTranspose)
{
    const size_t n = source.size(), uLength = pattern.size();
    const auto add = [&](size_t i) { Add(source[bReverse ? n - 1 - i : i], iTranspose); };
    if (n == 0)
        return;
    const size_t uLargest = uLength ? *std::max_element(pattern.begin(), pattern.end()) : 0;
    if (uLength && uLargest < uLength) {
        // Seven notes with 1 0 2 3 give 1 0 2 3, then 4 3 5 6. The remainder wraps a pass that
        // runs over the end back to the first notes.
        for (size_t uPass = 0; uPass <= (n - 1) / (uLargest + 1); ++uPass)
            for (uint8_t u : pattern)
                add((uPass * uLargest + u) % n);
        return;
    }
    // An empty pattern keeps the order. One with gaps, such as 0 4 2, is laid out in blocks and
    // gives exactly n notes: for six, 0 4 2 3 5 5, where 7 was clamped to 5.
    for (size_t i = 0; i < n; ++i)
        add(uLength ? std::min(i / uLength * uLength + pattern[i % uLength], n - 1) : i);
}

void CMidiArpNoteSorter::FillOutsideIn(int iVariation)
{
    const size_t n = m_Expanded.size(), uHalf = n / 2, uOdd = n % 2;
    const bool bInsideOut = iVariation >= 2, bLowFirst = iVariation % 2;
    if (uOdd && bInsideOut)
        Add(m_Expanded[uHalf], 0);
    for (size_t i = 0; i < uHalf; ++i) {
        // Five notes give 4 0 3 1 2 for variation 0 and 2 3 1 4 0 for variation 2.
        const size_t uLow = bInsideOut ? uHalf - 1 - i : i, uHigh = n - 1 - uLow;
        Add(m_Expanded[bLowFirst ? uLow : uHigh], 0);
        Add(m_Expanded[bLowFirst ? uHigh : uLow], 0);
    }
    if (uOdd && !bInsideOut)
        Add(m_Expanded[uHalf], 0);
}

void CMidiArpNoteSorter::FillAsPlayed(int iVariation)
{
    // A custom order holds indices into the notes by pitch, so it needs the sorted list; without
    // one the order of entry is kept.
    const std::span<CArpMidiNote const> source = m_Custom.empty() ? std::span(m_AsPlayed.begin(), m_AsPlayed.size())
                                                                  : std::span(m_Sorted.begin(), m_Sorted.size());
    TArpOrder order = m_Custom;
    // Older settings have the chord steps in it, as the highest notes
    if (m_uChordSteps > 0 && order.size() == m_AsPlayed.size() + m_uChordSteps) {
        const uint8_t uHighest = *std::max_element(order.begin(), order.end());
        // With three notes and two chord steps, 0 3 1 3 2 becomes 0 1 2. If the counts differ, the
        // highest index is a real note and stays.
        if (size_t(std::count(order.begin(), order.end(), uHighest)) == m_uChordSteps)
            order.erase_if([=](uint8_t u) { return u == uHighest; });
    }
    const std::span<uint8_t const> pattern(order.begin(), order.size());
    const bool bUp = iVariation != 1, bOnce = iVariation == 2; // bOnce: the notes at both turns aren't repeated
    if (bUp)
        for (int k = 0; k < m_Settings.m_iOctaves; ++k)
            Fill(source, pattern, false, 12 * k);
    if (iVariation == 0)
        return;
    const auto dropLast = [&] {
        if (bOnce && !m_Ordered.empty())
            m_Ordered.erase(m_Ordered.end() - 1);
    };
    // For three notes in one octave, 0 1 2 loses its 2 here and the way down its 0 below, which
    // leaves 0 1 2 1.
    dropLast();
    for (int k = m_Settings.m_iOctaves - 1; k >= 0; --k)
        Fill(source, pattern, true, 12 * k);
    dropLast();
}

void CMidiArpNoteSorter::Arrange()
{
    static constexpr uint8_t kLeap[] = { 1, 0, 2, 3 }, kFar[] = { 2, 0, 1, 3 }, kSkip[] = { 0, 2, 1 },
                             kPair[] = { 1, 0 };
    static constexpr std::span<uint8_t const> kPatterns[] = { {}, kLeap, kFar, kSkip },
                                              kUpDownPatterns[] = { {}, {}, kPair, kSkip };
    const std::span<CArpMidiNote const> notes(m_Expanded.begin(), m_Expanded.size());
    const int iVariation = m_Settings.m_iOrder % 4;
    m_Ordered.clear();
    // Has to come before the cases below: leaving out the notes at the turns would make a single
    // note vanish, and without notes size() - 1 would wrap.
    if (notes.size() <= 1)
        return Fill(notes, {}, false);
    switch (m_Settings.m_iOrder - iVariation) {
    case kUp: return Fill(notes, kPatterns[iVariation], false);
    case kDown: return Fill(notes, kPatterns[iVariation], true);
    case kUpDown:
        // Variation 0 plays each turn once: four notes go up as 0 1 2 and down as 3 2 1.
        Fill(iVariation == 0 ? notes.first(notes.size() - 1) : notes, kUpDownPatterns[iVariation], false);
        return Fill(iVariation == 0 ? notes.last(notes.size() - 1) : notes, kUpDownPatterns[iVariation], true);
    case kOutsideIn: return FillOutsideIn(iVariation);
    case kRandom: return Fill(notes, {}, false); // chosen while it plays
    case kAsPlayed: return FillAsPlayed(iVariation);
    default: return;
    }
}
}
