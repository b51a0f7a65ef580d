/*
 * Converts between fader positions and the text of a number, going through the controller's value
 * and the scale's two functions.
 */
#include "loops/multifx/NumberDisplay.h"
#include "params/NumberText.h"
#include <cstring>

inline namespace vxdsp {

bool CNumberDisplay::MapStringToFaderPos(char const* pText, long& lPosition)
{
    lPosition = 0;
    float fNumber;
    return ParseNumber(pText, fNumber) && m_pController->MapValueToFaderPos(m_Scale.m_pfnValue(fNumber), lPosition);
}

bool CNumberDisplay::MapFaderPosToString(char* pBuffer, unsigned long uSize, long lPosition)
{
    float fValue = 0.0f;
    const bool bMapped = m_pController->MapFaderPosToValue(lPosition, fValue);
    const float f = m_Scale.m_pfnNumber(fValue);
    PrintNumber(pBuffer, uSize, m_Scale.m_pFormat, double(f));
    // With one decimal, -0.04 would print as "-0.0", which has no digit from 1 to 9.
    if (f < 0.0f && !std::strpbrk(pBuffer, "123456789"))
        PrintNumber(pBuffer, uSize, m_Scale.m_pFormat, 0.0); // not "-0"
    return bMapped;
}
}
