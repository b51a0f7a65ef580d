#pragma once
#include <string>
#include <vector>

std::string LowerCase(std::string s);
// For comparisons: ignores case and spaces around the text; several spaces, or a no-break one, are one space
std::string PlainText(std::string s);
std::string WithoutSpaces(const std::string& s); // also ignores case

// Without control characters but tabs and ends of lines. Scripts and settings come from strangers, and a terminal may
// do more with their texts than show them, such as fill the clipboard.
std::string Printable(std::string s);

// Suggestions for a misspelt name: "; did you mean 'Threshold' or 'Threshold 2'?", or an empty text
bool AreAlike(const std::string& a, const std::string& b); // whether they differ by no more than a slip of the pen
std::string DidYouMean(const std::string& sText, const std::vector<std::string>& vNames);

// Reads a number as people write it, with or without a unit ("2 kHz", "2k", "1.2 s", "2 semitones"), and converts it to
// sUnit. False if it isn't a number, or has another kind of unit.
bool ReadQuantity(const std::string& sText, const std::string& sUnit, double& dValue);
// "st" and "ct" for all names of semitones and cents; other units stay as they are
std::string PitchUnit(const std::string& sUnit);
// The text behind the number that a text begins with: "Hz", ":1"; empty for "1/8", "30 | 70" and "1:3:1"
std::string UnitBehind(const std::string& sText);
// Other ways to write a note value: for "1/8t" also "1/8 triplet" and "1/8T". The first one is the text itself.
std::vector<std::string> SameNoteValue(const std::string& sText);
