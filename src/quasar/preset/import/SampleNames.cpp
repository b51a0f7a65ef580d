// Reads the notes, velocities and groups that people and libraries write into the names of samples
#include "quasar/preset/import/QuasarImportManager.h"

namespace QuasarSharedLib2 {

// Shared by both path functions below, so a group number that one writes is within what the other
// accepts.
static constexpr int kMostGroups = 4999;

static bool IsDigit(char c) { return c >= '0' && c <= '9'; }
static bool IsSeparator(char c) { return c == ' ' || c == '-' || c == '_'; }
static bool IsLetter(char c) { return (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z'); }

// Goes leftwards from the last digit and leaves uPosition on the character before the number and
// its sign. Index 0 is never read as a digit: arriving there ends the number, which is why the
// caller also asks for u > 0.
bool QuasarImportManager::parseFilenameDigits(std::string const& sText, size_t& uPosition, int& iValue)
{
    constexpr int kEnough = 100000000; // no note or velocity comes near
    iValue = 0;
    if (uPosition == 0 || uPosition >= sText.size() || !IsDigit(sText[uPosition]))
        return false;
    for (int iDigit = 1; IsDigit(sText[uPosition]);) {
        // Only the last eight digits count, so iValue can't overflow; further ones are still
        // stepped over.
        if (iDigit < kEnough) {
            iValue += iDigit * (sText[uPosition] - '0');
            iDigit *= 10;
        }
        if (--uPosition == 0)
            return true;
    }
    if (sText[uPosition] == '-')
        iValue = -iValue;
    uPosition -= sText[uPosition] == '-' || sText[uPosition] == '+';
    return true;
}

// Reads from the end: number, velocity, octave, accidental, letter. Something has to stand before the note
int QuasarImportManager::getMidiNoteFromFilename(std::string const& s, int& iVelocity, int& iTrailing)
{
    static constexpr int kSemitones[] = { 9, 11, 0, 2, 4, 5, 7 }; // A to G
    iVelocity = iTrailing = -1;
    const size_t uDot = s.rfind('.');
    if (uDot == std::string::npos || uDot < 2)
        return -1;
    size_t u = uDot - 1;
    int iNumber;
    const auto readNumber = [&] { return parseFilenameDigits(s, u, iNumber) && u > 0; };
    if (!readNumber())
        return -1;
    if (IsSeparator(s[u])) {
        iTrailing = iNumber;
        if (--u == 0 || !readNumber())
            return -1;
    }
    if (s[u] == 'v' || s[u] == 'V') {
        iVelocity = iNumber;
        if (--u == 0)
            return -1;
        u -= IsSeparator(s[u]);
        if (u == 0 || !readNumber())
            return -1;
    }
    if (u < 2 || iNumber < -2 || iNumber > 9)
        return -1;
    int iNote = 12 * iNumber + 24;
    // A 'b' is a flat only after a letter: "Bb3" is B lowered by one, while in "x_b3" the b is the
    // note itself.
    if ((s[u] == 'b' || s[u] == '#') && IsLetter(s[u - 1])) {
        iNote += s[u] == '#' ? 1 : -1;
        --u;
    }
    const char c = char(s[u] & ~0x20); // upper case
    // Keeps the table index within 0 to 6; u may have dropped to 1 at the accidental, so it is
    // tested again.
    if (!IsLetter(s[u]) || c > 'G' || u < 2 || !IsSeparator(s[u - 1]))
        return -1;
    iNote += kSemitones[c - 'A'];
    return iNote >= 0 && iNote <= 127 ? iNote : -1;
}

int QuasarImportManager::getRoundRobinGroupFromPath(std::string const& sPathGiven, std::string& sWithout)
{
    const std::string sPath = sPathGiven; // may be the result
    const size_t uSlash = sPath.find('/');
    sWithout = sPath;
    if (sPath.empty() || sPath[0] != '#' || uSlash == std::string::npos)
        return 0;
    // The slash stays, because addRoundRobinGroupToPath only takes paths that start with one. The
    // prefix is gone even if its number turns out to be invalid and the result is 0.
    sWithout = sPath.substr(uSlash);
    int iGroup = 0;
    for (size_t u = 1; u < uSlash; ++u) {
        if (!IsDigit(sPath[u]))
            return 0;
        iGroup = 10 * iGroup + (sPath[u] - '0');
        if (iGroup > kMostGroups)
            return 0;
    }
    return iGroup;
}

std::string QuasarImportManager::addRoundRobinGroupToPath(std::string const& sPath, int iGroup)
{
    const bool bFits = sPath.starts_with('/') && iGroup >= 1 && iGroup <= kMostGroups;
    return bFits ? "#" + std::to_string(iGroup) + sPath : sPath;
}

} // namespace QuasarSharedLib2
