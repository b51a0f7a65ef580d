/*
 * Prints and reads numbers under a CPlainLocale held for the length of the call, and ranks how
 * well a menu entry fits a typed text. FitOfText tries the strictest match first: whole text, then
 * equal numbers with their units compared, then a plain search inside the entry. Both numbers go
 * through ParseNumber, whose end pointer tells where the unit starts.
 */
#include "params/NumberText.h"
#include "platform/Collections.h"
#include "platform/PlainLocale.h"
#include <strings.h>
#include <cctype>
#include <cmath>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string>

inline namespace vxdsp {

int PrintNumber(char* pBuffer, unsigned long uSize, char const* pFormat, ...)
{
    const CPlainLocale plain;
    va_list args;
    va_start(args, pFormat);
    const int iLength = std::vsnprintf(pBuffer, uSize, pFormat, args);
    va_end(args);
    return iLength;
}

bool ParseNumber(char const* pText, float& fValue, char const** ppEnd)
{
    fValue = 0.0f;
    if (!pText)
        return false;
    // The copy lets a comma become a point without touching the caller's text: "1,5 s" is read as
    // "1.5 s". Only the first 63 characters count.
    char aText[64];
    std::strncpy(aText, pText, sizeof aText - 1);
    aText[sizeof aText - 1] = 0;
    if (!std::strchr(aText, '.'))
        if (char* pComma = std::strchr(aText, ','))
            *pComma = '.';
    char const* pFirst = aText;
    while (*pFirst == ' ' || *pFirst == '\t' || *pFirst == '+' || *pFirst == '-')
        ++pFirst;
    if (*pFirst != '.' && (*pFirst < '0' || *pFirst > '9'))
        return false; // excludes "nan" and "inf", too
    char* pEnd;
    const CPlainLocale plain;
    const float fNumber = std::strtof(aText, &pEnd);
    if (pEnd == aText || !std::isfinite(fNumber))
        return false;
    fValue = fNumber;
    // Replacing the comma moved no character, so an offset in the copy is also valid in pText.
    if (ppEnd)
        *ppEnd = pText + (pEnd - aText);
    return true;
}

bool CopyText(char* pBuffer, unsigned long uSize, char const* pText)
{
    utf8_strlcpy(pBuffer, pText, uSize);
    return pBuffer && uSize;
}

// The no-break space takes two bytes in UTF-8, so the branch skips one and the loop the other.
static std::string WithoutSpaces(char const* pText)
{
    std::string s;
    for (; *pText; ++pText)
        if (std::strncmp(pText, "\u00A0", 2) == 0)
            ++pText;
        else if (*pText != ' ')
            s += char(std::tolower((unsigned char)*pText));
    return s;
}

ETextFit FitOfText(char const* pEntry, char const* pTyped)
{
    if (strcasecmp(pEntry, pTyped) == 0)
        return kFitsWhole;
    float fEntry, fTyped;
    char const *pUnit, *pTypedUnit;
    const bool bNumber = ParseNumber(pTyped, fTyped, &pTypedUnit);
    if (bNumber && ParseNumber(pEntry, fEntry, &pUnit) && fEntry == fTyped) {
        const std::string sUnit = WithoutSpaces(pUnit), sTypedUnit = WithoutSpaces(pTypedUnit);
        if (sUnit == sTypedUnit)
            return kFitsNumber;
        // sUnit cannot be empty when sTypedUnit is, as they would have been equal above; strchr
        // would otherwise find its own closing zero.
        if (sTypedUnit.empty() ? !std::strchr("/|:+-*.,0123456789", sUnit[0]) : sUnit.starts_with(sTypedUnit))
            return kFitsBeginning;
    }
    return strcasestr(pEntry, pTyped) ? kFitsInside : kFitsNot;
}
}
