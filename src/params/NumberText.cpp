#include "params/NumberText.h"
#include "platform/Collections.h"
#include <clocale>
#include <cmath>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <cstring>

static locale_t PointLocale()
{
    static const locale_t s_Locale = newlocale(LC_ALL_MASK, "C", nullptr);
    return s_Locale;
}

int PrintNumber(char* pBuffer, unsigned long uSize, char const* pFormat, ...)
{
    const locale_t old = uselocale(PointLocale()); // of this thread only
    va_list args;
    va_start(args, pFormat);
    const int iLength = std::vsnprintf(pBuffer, uSize, pFormat, args);
    va_end(args);
    uselocale(old);
    return iLength;
}

bool ParseNumber(char const* pText, float& fValue, char const** ppEnd)
{
    fValue = 0.0f;
    if (!pText)
        return false;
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
        return false; // also "nan" and "inf"
    char* pEnd;
    const float fNumber = strtof_l(aText, &pEnd, PointLocale());
    if (pEnd == aText || !std::isfinite(fNumber))
        return false;
    fValue = fNumber;
    if (ppEnd)
        *ppEnd = pText + (pEnd - aText);
    return true;
}

bool CopyText(char* pBuffer, unsigned long uSize, char const* pText)
{
    utf8_strlcpy(pBuffer, pText, uSize);
    return pBuffer && uSize;
}
