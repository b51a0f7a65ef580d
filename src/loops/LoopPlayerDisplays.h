/*
 * Splits each display into a base class that converts and a small virtual that supplies the data.
 * Subclasses of CCTRLPlayerTime override Scale, those of CCTRLPlayerMarker override Text, and
 * neither touch the two Map methods, so writing and reading text stay in step. The range is given
 * once, to the constructor, while scale and names are looked up at each conversion.
 */
#pragma once
#include "params/ScaleControllers.h"

inline namespace vxdsp {

class CLoopPlayerShell;

// Shows a share of the file's length: as bar and beat, or as a time while the file doesn't follow the song
class CCTRLPlayerTime : public CCTRLLinear
{
public:
    // With the default maximum of 1 the value is a share of the whole. The default number of
    // positions still fits a 32-bit long.
    CCTRLPlayerTime(CLoopPlayerShell* pShell, char const* pName, char const* pShortName = nullptr,
                    long lPositions = 2000000000, float fMax = 1.0f);
    bool MapFaderPosToString(char* pBuffer, unsigned long uSize, long lPosition) override;
    bool MapStringToFaderPos(char const* pText, long& lPosition) override;

protected:
    // kBarAndBeat is a place and counts from 1, kBarsAndBeats is a length and counts from 0.
    enum EForm { kClock, kBarAndBeat, kBarsAndBeats, kTenths };
    struct TScale
    {
        double m_dLast; // what the last position stands for, in units of the form
        EForm m_eForm;
    };
    virtual TScale Scale() const;

    CLoopPlayerShell const& m_Shell;
};

// Keeps to the clock form even while the file follows the song.
class CCTRLPlayerTimeSeconds final : public CCTRLPlayerTime
{
    using CCTRLPlayerTime::CCTRLPlayerTime;
    TScale Scale() const override;
};

class CCTRLPlayerPos final : public CCTRLPlayerTime
{
    using CCTRLPlayerTime::CCTRLPlayerTime;
    TScale Scale() const override;
};

class CCTRLPlayerMarkerTime final : public CCTRLPlayerTime // a share of the way from marker to marker
{
    using CCTRLPlayerTime::CCTRLPlayerTime;
    TScale Scale() const override;
};

class CCTRLPlayerMarkerTimeSeconds final : public CCTRLPlayerTime
{
    using CCTRLPlayerTime::CCTRLPlayerTime;
    TScale Scale() const override;
};

class CCTRLPlayerSeconds final : public CCTRLPlayerTime
{
public:
    // One position per second, so the position is the time itself: 9999 reads 02:46:39.
    explicit CCTRLPlayerSeconds(CLoopPlayerShell* p) : CCTRLPlayerTime(p, "Length in Seconds", "Length", 9999, 9999.0f)
    {}

private:
    TScale Scale() const override { return { 9999.0, kClock }; }
};

class CCTRLPlayerLengthTime final : public CCTRLPlayerTime
{
public:
    // One position per beat: with 4 beats to the bar, 3999 reads 999.3.
    explicit CCTRLPlayerLengthTime(CLoopPlayerShell* p) : CCTRLPlayerTime(p, "Length", nullptr, 3999, 3999.0f) {}

private:
    TScale Scale() const override { return { 3999.0, kBarsAndBeats }; }
};

// The name of a marker, by its number
class CCTRLPlayerMarker : public CCTRLLinear
{
public:
    // lLast is both the last position and the greatest value, so the value is the number itself.
    CCTRLPlayerMarker(CLoopPlayerShell* pShell, char const* pName, long lLast, char const* pShortName = nullptr);
    bool MapFaderPosToString(char* pBuffer, unsigned long uSize, long lPosition) override;
    bool MapStringToFaderPos(char const* pText, long& lPosition) override;

protected:
    virtual std::string Text(long lPosition) const;
    CLoopPlayerShell const& m_Shell;
};

class CCTRLPlayerGotoMarker final : public CCTRLPlayerMarker // markers count from 1
{
public:
    CCTRLPlayerGotoMarker(CLoopPlayerShell* pShell, long lLast)
        : CCTRLPlayerMarker(pShell, "Go to Marker", lLast, "Go to")
    {}

private:
    // Position 0 means no marker and has no text; position 1 shows the marker with index 0.
    std::string Text(long lPosition) const override;
};

class CCTRLPlayerFilename final : public CCTRLPlayerMarker
{
public:
    explicit CCTRLPlayerFilename(CLoopPlayerShell* pShell) : CCTRLPlayerMarker(pShell, "Filename", 1) {}

private:
    // Ignores the position, so both positions show the same name.
    std::string Text(long lPosition) const override;
};
}
