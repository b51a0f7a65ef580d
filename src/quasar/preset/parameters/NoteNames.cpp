/*
 * Converts between note names and pitch numbers, with octave -2 starting at pitch 0. Both
 * directions use the same offset of two octaves, so a change to one needs the same change in the
 * other.
 */
#include "quasar/preset/parameters/NoteNames.h"
#include <algorithm>
#include <charconv>

namespace QuasarSharedLib2 {

int noteLetterToMidiPitch(char cLetter)
{
    // Setting this bit turns ASCII capitals into small letters.
    switch (cLetter | 0x20) {
    case 'c': return 0;
    case 'd': return 2;
    case 'e': return 4;
    case 'f': return 5;
    case 'g': return 7;
    case 'a': return 9;
    case 'b': return 11;
    default: return -1;
    }
}

int stringToMidiPitch(std::string const& sText)
{
    int iPitch = sText.empty() ? -1 : noteLetterToMidiPitch(sText[0]);
    if (iPitch < 0)
        return -1;
    size_t i = 1;
    // Only a 'b' after the letter is a flat; the first character has already been taken as the
    // note.
    if (i < sText.size() && (sText[i] == 'b' || sText[i] == '#'))
        iPitch += sText[i++] == '#' ? 1 : -1;
    while (i < sText.size() && sText[i] == ' ') // as padded names have it
        ++i;
    int iOctave = 0;
    // At most two characters are read, enough for "-2". Without a number the octave stays 0, so
    // "C" gives 24.
    std::from_chars(sText.data() + i, sText.data() + std::min(i + 2, sText.size()), iOctave);
    // "Db3" gives 2 - 1 + 36 + 24 = 61.
    return iPitch + iOctave * 12 + 24;
}

std::string midiPitchToString(int iNote, bool bPad)
{
    static char const* const kNames[] = { "C", "C#", "D", "D#", "E", "F", "F#", "G", "G#", "A", "A#", "B" };
    if (iNote < 0)
        return {};
    std::string sName = kNames[iNote % 12];
    if (bPad && sName.size() < 2)
        sName += ' ';
    return sName + std::to_string(iNote / 12 - 2);
}
}
