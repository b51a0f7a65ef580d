#pragma once
#include "quasar/preset/parameters/ParameterTable.h"
#include <cmath>
#include <string>
#include <string_view>

// Values as texts without their unit, and back. Both are pure: what a text depends on besides the value comes as
// TValueForm.
namespace QuasarSharedLib2 {

std::string formatString(char const* pFormat, double dValue); // with a decimal point in every locale
std::string formatString(char const* pFormat, int iValue);
bool isSameText(std::string_view sA, std::string_view sB); // whatever the case of its letters

struct TValueForm
{
    ParamDisplay m_eKind = kShowByType;
    float m_fMin = 0, m_fMax = 0; // of ranges, and of kShowTimeMs
    bool m_bSync = false;         // rates and times read as note lengths, kShowHzOrNote as a note
    bool m_bGlideTime = false;    // glides take the same time for any interval
    bool m_bOldAmplifier = false; // as in old presets
    float m_fLoopBeats = 0;       // length of a recorded motion
    float m_fBase = 0;            // of kShowRangeLog: how much steeper its end is
};

// Empty for kinds that need the preset: kShowByType, kShowList, and those from kShowDepth to kShowEffectSetting except
// for kShowMorph
std::string displayValue(TValueForm const& form, float fValue);
// The value that shows this text, in whatever case; -1: the text can't be read. Also reads numbers with a unit behind
// them.
float convertValue(TValueForm const& form, std::string const& sText);

// Single kinds, for use without a TValueForm
std::string displayMinMaxInt(float fValue, int iMin, int iMax);
std::string display100(float fValue);
std::string displayN100To100(float fValue);
std::string displayDB(float fValue);
std::string displayMinMax(float fValue, float fMin, float fMax);
std::string displayMidiNote(int iNote);
std::string displayHz(float fValue);
std::string displayHzFloat(float fValue);
std::string displayHzBipolar(float fValue);
std::string displayBandwidth(float fValue);
std::string displayTime(float fValue, bool bSync);
std::string displayRate(float fValue, bool bSync, int iFirst);
std::string displayDelaySec(float fValue, bool bSync); // beats, as a number or as "1/4T"
std::string displaySyncRate(int iRate);                // "1/4T"; empty beyond the table
std::string displayAdditiveRippleGroup(float fValue);

bool readNumber(std::string const& sText, float& fNumber); // a finite number at the beginning of the text
float convertDB(float fDB);
float convertHz(float fHz);
float convertBandwidth(float fOctaves);
float convertSyncRateToParam(std::string const& sText);
float convertAdditiveRippleGroup(std::string const& sText);
float convertStringToMidi(std::string const& sText); // a number, or a name from A to G; else -1

// Conversions between values and the quantities that they stand for
float stretchForParam(float fValue); // speed, 1 in the middle
float formantSizeForParam(float fValue);
float convertTimeToParam(float fSeconds);
float convertRateToParam(float fHz);
float convertStretchToParam(float fStretch);
float convertFormantSizeToParam(float fSize);
float convertAmpEffectParamToGain(float fValue, bool bLegacy); // linear
int numPartialsForParam(float fValue);
float convertNumPartialsToParam(int iPartials);
float quantizeCoarseTune(float fValue); // to semitones
float quantizeCoarseTuneDepth(float fValue);
float ahdsrLfoTimeWithSync(float fValue, float fTempo); // seconds
float convertAhdsrLfoTimeWithSyncToParam(float fSeconds);

// The value from 0 to 1 for which a rising curve gives fTarget
template <class F> float findParam(F curve, float fTarget, float fTolerance)
{
    float fLow = 0, fHigh = 1, fMid = 0.5f;
    if (fTarget <= curve(fLow))
        return fLow;
    if (fTarget >= curve(fHigh))
        return fHigh;
    for (int i = 0; i < 100; ++i) {
        fMid = (fLow + fHigh) / 2;
        const float fHere = curve(fMid);
        if (std::abs(fTarget - fHere) <= fTolerance)
            break;
        float& fEnd = fTarget > fHere ? fLow : fHigh;
        if (fEnd == fMid)
            break;
        fEnd = fMid;
    }
    return fMid;
}

// The place on a host's fader where a curve of any shape comes nearest to fTarget. If it is equally near over a range,
// the middle of the first such range
template <class F> float findPlace(F curve, float fTarget)
{
    constexpr int kSteps = 10000;
    int iFirst = 0, iLast = 0;
    float fNearest = 1e30f;
    for (int i = 0; i <= kSteps; ++i) {
        const float fApart = std::abs(curve(float(i) / kSteps) - fTarget);
        if (fApart < fNearest) {
            fNearest = fApart;
            iFirst = iLast = i;
        } else if (fApart == fNearest && iLast == i - 1) {
            iLast = i;
        }
    }
    return float((iFirst + iLast) / 2) / kSteps;
}
}
