/*
 * Turns positions of the player's parameters into text and text back into positions. For times,
 * the virtual Scale tells what the last position stands for and in which form, and both directions
 * ask it anew, so the text can follow the file, the beat mode and the playback position. For
 * names, the virtual Text gives the string of a position, and the way back tries one position
 * after another. The shell is held by reference and has to outlive these controllers.
 */
#include "loops/LoopPlayerDisplays.h"
#include "loops/LoopPlayerShell.h"
#include <algorithm>
#include <cmath>
#include <cstdio>

inline namespace vxdsp {

CCTRLPlayerTime::CCTRLPlayerTime(CLoopPlayerShell* pShell, char const* pName, char const* pShortName, long lPositions,
                                 float fMax)
    : CCTRLLinear(pName, pShortName, "", 0.0f, fMax, lPositions, pShell, false, "%f", 0), m_Shell(*pShell)
{}

CCTRLPlayerTime::TScale CCTRLPlayerTime::Scale() const
{
    // The length counts beats or seconds depending on the mode, so value and form have to be
    // chosen together.
    return { m_Shell.Length(), m_Shell.isUsingBeats() ? kBarAndBeat : kClock };
}

CCTRLPlayerTime::TScale CCTRLPlayerTimeSeconds::Scale() const
{
    return { m_Shell.Engine().fileTotalSeconds(), kClock };
}

CCTRLPlayerTime::TScale CCTRLPlayerPos::Scale() const
{
    // A time is shown in tenths of a second: a file of 12 s gives 120 as the last value, and half
    // of it reads 6.0.
    const TScale scale = CCTRLPlayerTime::Scale();
    return scale.m_eForm == kBarAndBeat ? scale : TScale{ 10.0 * scale.m_dLast, kTenths };
}

CCTRLPlayerTime::TScale CCTRLPlayerMarkerTime::Scale() const
{
    const bool bBeats = m_Shell.isUsingBeats();
    // The region around the playback position sets the length, so the same share can read
    // differently once playback passes a marker.
    return { m_Shell.ShownRegion(m_Shell.CurrentPosition(), bBeats).Length(), bBeats ? kBarAndBeat : kClock };
}

CCTRLPlayerTime::TScale CCTRLPlayerMarkerTimeSeconds::Scale() const
{
    return { m_Shell.ShownRegion(m_Shell.SecondsOf(m_Shell.CurrentPosition()), false).Length(), kClock };
}

bool CCTRLPlayerTime::MapFaderPosToString(char* pBuffer, unsigned long uSize, long lPosition)
{
    if (lPosition < 0 || lPosition > GetMaxPosition()) {
        std::snprintf(pBuffer, uSize, "%s", "");
        return false;
    }
    const TScale scale = Scale();
    const int n = int(m_Shell.Numerator());
    const int i = int(double(lPosition) / double(GetMaxPosition()) * scale.m_dLast + CLoopPlayerShell::kRounded);
    // With 4 beats to the bar, an i of 5 reads 2.2 as a place but 1.1 as a length.
    switch (scale.m_eForm) {
    case kClock: std::snprintf(pBuffer, uSize, "%02d:%02d:%02d", i / 3600, i / 60 % 60, i % 60); break;
    case kBarAndBeat: std::snprintf(pBuffer, uSize, "%3d.%1d", i / n + 1, i % n + 1); break;
    case kBarsAndBeats: std::snprintf(pBuffer, uSize, "%3d.%1d", i / n, i % n); break;
    case kTenths: std::snprintf(pBuffer, uSize, "%3d.%1d", i / 10, i % 10); break;
    }
    return true;
}

// Answers the first position that shows the text
bool CCTRLPlayerTime::MapStringToFaderPos(char const* pText, long& lPosition)
{
    const TScale scale = Scale();
    const int n = int(m_Shell.Numerator());
    // Where beats count from 1, a missing beat has to mean 1: "3" alone is the start of bar 3.
    int a = 0, b = scale.m_eForm == kBarAndBeat, c = 0;
    const int iRead = !pText                    ? 0
                      : scale.m_eForm == kClock ? std::sscanf(pText, "%5d:%5d:%5d", &a, &b, &c)
                                                : std::sscanf(pText, "%5d.%5d", &a, &b);
    if (iRead < 1 || a < 0 || b < 0 || c < 0)
        return false;
    const double dUnits = scale.m_eForm == kClock          ? 3600.0 * a + 60.0 * b + c
                          : scale.m_eForm == kTenths       ? 10.0 * a + b
                          : scale.m_eForm == kBarsAndBeats ? double(a) * n + b
                                                           : double(a - 1) * n + b - 1;
    const double dShare = scale.m_dLast > 0.0 ? std::clamp(dUnits / scale.m_dLast, 0.0, 1.0) : 0.0;
    // In a file of 8 beats, 4 to the bar, "2.2" is 5 beats in, a share of 0.625 and position
    // 1250000000 of 2000000000. Taking off 1e-6 keeps a rounding error just above a whole number
    // from pushing the result one position up.
    lPosition = long(std::ceil(dShare * double(GetMaxPosition()) - 1e-6));
    return true;
}

CCTRLPlayerMarker::CCTRLPlayerMarker(CLoopPlayerShell* pShell, char const* pName, long lLast, char const* pShortName)
    : CCTRLLinear(pName, pShortName, "", 0.0f, float(lLast), lLast, pShell, false, "%f", 0), m_Shell(*pShell)
{}

std::string CCTRLPlayerMarker::Text(long lPosition) const { return m_Shell.MarkerText(lPosition); }
std::string CCTRLPlayerGotoMarker::Text(long lPosition) const
{
    return lPosition < 1 ? std::string() : m_Shell.MarkerText(lPosition - 1);
}
std::string CCTRLPlayerFilename::Text(long) const { return m_Shell.FileName(false); }

bool CCTRLPlayerMarker::MapFaderPosToString(char* pBuffer, unsigned long uSize, long lPosition)
{
    const bool bInside = lPosition >= 0 && lPosition <= GetMaxPosition();
    utf8_strlcpy(pBuffer, bInside ? Text(lPosition).c_str() : "", uSize);
    return bInside;
}

bool CCTRLPlayerMarker::MapStringToFaderPos(char const* pText, long& lPosition)
{
    const std::string sText = pText ? pText : "";
    const size_t uFrom = sText.find_first_not_of(' '), uTo = sText.find_last_not_of(' ');
    const std::string sName = uFrom == std::string::npos ? "" : sText.substr(uFrom, uTo - uFrom + 1);
    // The lowest position wins if names are equal. Empty text finds the first position without a
    // name, and after a failed search lPosition lies past the end.
    for (lPosition = 0; lPosition <= GetMaxPosition(); ++lPosition)
        if (Text(lPosition) == sName)
            return true;
    return false;
}
}
