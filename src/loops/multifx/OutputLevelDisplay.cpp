/*
 * Converts between fader positions and a level in dB, where values below 0.001 are shown as
 * silence.
 */
#include "loops/multifx/OutputLevelDisplay.h"
#include "dsp/Units.h"
#include "params/NumberText.h"
#include <strings.h>
#include <cstdio>

inline namespace vxdsp {

// Stretches the dB scale: at a full level of 1, a value of 0.5 is about -6.02 dB and shows as
// -16.5.
static constexpr float kCurve = 2.737f;
static constexpr char const* kSilence = "-inf";

bool COutputLevelDisplay::MapFaderPosToString(char* pBuffer, unsigned long uSize, long lPosition)
{
    float f = 0.0f;
    const bool bMapped = m_pController->MapFaderPosToValue(lPosition, f);
    if (f < 0.001f)
        std::snprintf(pBuffer, uSize, "%s", kSilence);
    else
        PrintNumber(pBuffer, uSize, "%3.1f", double(kCurve * DbFromGain(m_fFullLevel * f)));
    return bMapped;
}

bool COutputLevelDisplay::MapStringToFaderPos(char const* pText, long& lPosition)
{
    lPosition = 0;
    // Only four characters are compared, so "-INF dB" gives position 0 too.
    if (pText && strncasecmp(pText, kSilence, 4) == 0)
        return true;
    float fDB;
    return ParseNumber(pText, fDB) &&
           m_pController->MapValueToFaderPos(GainFromDb(fDB / kCurve) / m_fFullLevel, lPosition);
}
}
