#pragma once

inline namespace vxdsp {

// Numbers as text with a decimal point, whatever locale the host has set

int PrintNumber(char* pBuffer, unsigned long uSize, char const* pFormat, ...) __attribute__((format(printf, 3, 0)));
// The number a text begins with. False when there is none or it is not finite; a comma counts as a point when the text
// has no point. ppEnd receives the first character behind the number.
bool ParseNumber(char const* pText, float& fValue, char const** ppEnd = nullptr);

bool CopyText(char* pBuffer, unsigned long uSize, char const* pText); // as much as fits; false without a buffer

// How well a menu's entry fits a typed text. The best entry is taken, and of equal ones the first.
enum ETextFit : int {
    kFitsNot,
    kFitsInside,    // "cut" in "Low Cut"
    kFitsBeginning, // a number without its plus and unit, as "1" for "+1 s", but not for "1/4"
    kFitsValue,     // the same where it is the entry's value: "-1" is "-1 s" rather than "-1 Oct"
    kFitsNumber,    // the same text but for plus and spaces
    kFitsWhole
};
ETextFit FitOfText(char const* pEntry, char const* pTyped); // never answers kFitsValue
}
