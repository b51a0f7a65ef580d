/*
 * Turns what a user gives as notes into timed MIDI events, and works out the events that end
 * whatever still sounds. Text that names a MIDI file or an existing path goes to the MIDI file
 * reader; other text is split at commas and colons, checked, and turned into a note-on and a
 * note-off for each note, sorted by time. Nothing is kept between calls.
 */
#include "Notes.h"
#include "Arguments.h"
#include "Errors.h"
#include "MidiFile.h"
#include <algorithm>
#include <cctype>
#include <cmath>
#include <cstring>
#include <filesystem>
#include <map>
#include <sstream>
#include <utility>

// An empty text gives no parts, and a separator at the very end adds none, but an empty part
// between two separators is kept.
static std::vector<std::string> Split(const std::string& sText, char c)
{
    std::vector<std::string> v;
    std::istringstream stream(sText);
    for (std::string s; std::getline(stream, s, c);)
        v.push_back(s);
    return v;
}

// -1: not a note's name
static long KeyOfName(const std::string& s)
{
    static constexpr int kSteps[] = { 9, 11, 0, 2, 4, 5, 7 }; // A to G
    double dKey;
    if (ReadNumber(s, dKey))
        return dKey >= 0.0 && dKey < 128.0 && dKey == double(long(dKey)) ? long(dKey) : -1;
    if (s.empty() || !std::strchr("ABCDEFG", std::toupper(s[0])))
        return -1;
    // C3 gives 0 + 12 * (3 + 2) = 60. Sharps and flats add up and may cross the octave, so Cb3 is
    // 59.
    long lKey = kSteps[std::toupper(s[0]) - 'A'];
    size_t u = 1;
    for (; u < s.size() && (s[u] == '#' || s[u] == 'b'); ++u)
        lKey += s[u] == '#' ? 1 : -1;
    double dOctave;
    // The limit on the octave also keeps the conversion to long in range.
    if (!ReadNumber(s.substr(u), dOctave) || std::abs(dOctave) > 20.0 || dOctave != double(long(dOctave)))
        return -1;
    lKey += 12 * (long(dOctave) + 2);
    return lKey >= 0 && lKey < 128 ? lKey : -1;
}

static void Sort(std::vector<TTimedEvent>& v)
{
    // Must be stable: when one note ends at 0.5 and the same key, given after it, starts at 0.5,
    // the note-off has to stay ahead of the new note-on.
    std::stable_sort(v.begin(), v.end(),
                     [](const TTimedEvent& a, const TTimedEvent& b) { return a.m_dTime < b.m_dTime; });
}

std::vector<TTimedEvent> EndsOf(const std::vector<TTimedEvent>& vEvents, double dTime)
{
    constexpr uint8_t kSustain = 64, kSostenuto = 66;
    // What still sounds, by the event that ends it; for notes, how often each of them sounds
    std::map<std::pair<uint8_t, uint8_t>, int> open;
    for (const TTimedEvent& event : vEvents) {
        const uint8_t uKind = event.m_aBytes[0] & 0xF0, uChannel = event.m_aBytes[0] & 0x0F, u = event.m_aBytes[1];
        if (uKind == 0x90 && event.m_aBytes[2])
            ++open[{ 0x80 | uChannel, u }];
        else if (uKind == 0x80 || uKind == 0x90)
            open[{ 0x80 | uChannel, u }] = std::max(open[{ 0x80 | uChannel, u }] - 1, 0);
        else if (uKind == 0xB0 && (u == kSustain || u == kSostenuto))
            open[{ event.m_aBytes[0], u }] = event.m_aBytes[2] >= 64;
    }
    std::vector<TTimedEvent> vEnds;
    // The map's order puts note-offs (0x80 and up) before pedal releases (0xB0 and up). A count of
    // 0 adds nothing.
    for (const auto& [what, iCount] : open)
        vEnds.insert(vEnds.end(), size_t(iCount),
                     { dTime, { what.first, what.second, uint8_t(what.first < 0x90 ? 64 : 0) } });
    return vEnds;
}

TNotes ReadNotes(const std::string& sText, double dTempo)
{
    // The error code keeps exists() from throwing on text that is no usable path.
    if (std::error_code error; IsMidiFile(sText) || std::filesystem::exists(sText, error))
        return ReadMidiFile(sText, dTempo);
    std::vector<TTimedEvent> vEvents;
    for (const std::string& sNote : Split(sText, ',')) {
        const std::vector<std::string> vParts = Split(sNote, ':');
        double adValues[3] = {};
        bool bGood = vParts.size() == 4 && KeyOfName(vParts[0]) >= 0;
        for (size_t i = 0; bGood && i < 3; ++i)
            bGood = ReadNumber(vParts[i + 1], adValues[i]);
        if (!bGood || adValues[0] < 0.0 || adValues[1] <= 0.0 || adValues[0] + adValues[1] > 1e9 || adValues[2] < 1.0 ||
            adValues[2] > 127.0)
            throw TUsageError("no note: '" + sNote +
                              "'; notes are NOTE:START:LENGTH:VELOCITY as C3:0.0:0.5:100, with commas between them");
        const uint8_t uKey = uint8_t(KeyOfName(vParts[0]));
        vEvents.push_back({ adValues[0], { 0x90, uKey, uint8_t(adValues[2]) } });
        vEvents.push_back({ adValues[0] + adValues[1], { 0x80, uKey, 64 } });
    }
    if (vEvents.empty())
        throw TUsageError("no notes given");
    Sort(vEvents);
    return { std::move(vEvents), {}, {} };
}
