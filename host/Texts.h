#pragma once
#include <string>
#include <vector>

std::string LowerCase(std::string s);
// For comparing: without regard to case and to spaces around it; several spaces, or a no-break one, are one space
std::string PlainText(std::string s);
std::string WithoutSpaces(const std::string& s); // and without regard to case

// What somebody may have meant: "; did you mean 'Threshold' or 'Threshold 2'?", or nothing
bool AreAlike(const std::string& a, const std::string& b); // a slip of the pen apart
std::string DidYouMean(const std::string& sText, const std::vector<std::string>& vNames);

// A number as people write it, with or without a unit ("2 kHz", "2k", "1.2 s", "2 semitones"), in another unit of the
// same kind. False for a text that is none, or another kind of unit.
bool ReadQuantity(const std::string& sText, const std::string& sUnit, double& dValue);
// "st" and "ct" for all the words that semitones and cents have; others stay as they are
std::string PitchUnit(const std::string& sUnit);
// What stands behind the number that a text begins with: "Hz", ":1"; nothing behind "1/8", "30 | 70" or "1:3:1"
std::string UnitBehind(const std::string& sText);
// Other ways to write a note value: "1/8t" is "1/8 triplet", "1/8T". Begins with the text itself.
std::vector<std::string> SameNoteValue(const std::string& sText);
