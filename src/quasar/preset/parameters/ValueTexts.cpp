#include "quasar/preset/parameters/ValueTexts.h"
#include "quasar/ControlScales.h"
#include "quasar/StringTables.h"
#include "quasar/audio/signals/RateSync.h"
#include "quasar/preset/parameters/NoteNames.h"
#include "params/NumberText.h"
#include <algorithm>

namespace QuasarSharedLib2 {

static char const kInfinity[] = "\u221e";
static char const kMinusInfinity[] = "-\u221e";

std::string formatString(char const* pFormat, double dValue)
{
    char aText[400]; // "%f" of the largest double
    return PrintNumber(aText, sizeof aText, pFormat, dValue) < 0 ? std::string() : std::string(aText);
}

std::string formatString(char const* pFormat, int iValue)
{
    char aText[64];
    return PrintNumber(aText, sizeof aText, pFormat, iValue) < 0 ? std::string() : std::string(aText);
}

bool isSameText(std::string_view sA, std::string_view sB)
{
    const auto small = [](char c) { return c >= 'A' && c <= 'Z' ? char(c + 'a' - 'A') : c; };
    return std::equal(sA.begin(), sA.end(), sB.begin(), sB.end(),
                      [&](char a, char b) { return small(a) == small(b); });
}

// The integer part; 0 if no integer can hold it
static int Whole(float f) { return f >= -2e9f && f <= 2e9f ? int(f) : 0; }

static float Clamp01(float f) { return f > 1 ? 1.0f : f > 0 ? f : 0.0f; }

static std::string TextOf(StringTableType eTable, int i)
{
    int iCount;
    char const* const* ppTexts = getStringTable(eTable, iCount);
    return i >= 0 && i < iCount ? ppTexts[i] : "";
}

static int IndexOf(StringTableType eTable, std::string const& sText) // -1: none
{
    int iCount;
    char const* const* ppTexts = getStringTable(eTable, iCount);
    for (int i = 0; i < iCount; ++i)
        if (isSameText(sText, ppTexts[i]))
            return i;
    return -1;
}

// Values and the quantities that they stand for

static float UpperCurve(float fU) // 1 to 5
{
    return 1 + 4 * (0.314f * fU + 0.686f * fU * fU * fU * fU);
}

float stretchForParam(float fValue) { return fValue <= 0.5f ? 2 * fValue : UpperCurve(2 * fValue - 1); }

float formantSizeForParam(float fValue) { return fValue < 0.5f ? 0.2f + 1.6f * fValue : UpperCurve(2 * fValue - 1); }

float convertTimeToParam(float fSeconds) { return findParam(SecondsOfControl, fSeconds, 0.000001f); }

float convertRateToParam(float fHz) { return findParam(RateOfControl, fHz, 0.001f); }

float convertStretchToParam(float fStretch) { return findParam(stretchForParam, fStretch, 0.00001f); }

float convertFormantSizeToParam(float fSize) { return findParam(formantSizeForParam, fSize, 0.00001f); }

static float Cubed(float f) { return f * f * f; }

float convertAmpEffectParamToGain(float fValue, bool bLegacy) { return bLegacy ? fValue : Cubed(2 * fValue); }

int numPartialsForParam(float fValue)
{
    return fValue <= 0.5f ? Whole(120 * fValue + 1.5f) : 60 + Whole(1080 * (fValue - 0.5f) + 0.5f);
}

float convertNumPartialsToParam(int iPartials)
{
    return Clamp01(iPartials <= 60 ? 0.5f * (float(iPartials) - 1) / 60 : 0.5f + 0.5f * (float(iPartials) - 60) / 540);
}

static float Quantize(float fValue, float fSemitones)
{
    return (std::round(2 * fSemitones * fValue - fSemitones) + fSemitones) / (2 * fSemitones);
}

float quantizeCoarseTune(float fValue) { return Quantize(fValue, 48); }

float quantizeCoarseTuneDepth(float fValue) { return Quantize(fValue, 96); }

static int LongRateFor(float fValue) // 23: none
{
    return Whole((1 - fValue) * 23 + 0.49f);
}

float ahdsrLfoTimeWithSync(float fValue, float fTempo)
{
    int iCount;
    float const* pBeats = getRateSyncTable(kRateSyncLong, iCount);
    const int i = LongRateFor(fValue);
    return i >= 0 && i < iCount ? 60 / fTempo * pBeats[i] : 0;
}

float convertAhdsrLfoTimeWithSyncToParam(float fSeconds)
{
    if (fSeconds < 1 / 512.0f)
        return 0;
    const float fBeats = 2 * fSeconds; // at 120 beats a minute
    return fBeats < 64 ? float(23 - getClosestRateSyncTableIndex(kRateSyncLong, fBeats)) / 23 : 1.0f;
}

static float DelayBeatsFor(float fValue) // 0: none
{
    int iCount;
    float const* pBeats = getRateSyncTable(kRateSyncDelay, iCount);
    const int i = Whole(22 * fValue);
    if (i < 0 || i > 22)
        return 0;
    const float f = 22 * fValue - float(i);
    return i == 22 ? pBeats[22] : pBeats[i] * (1 - f) + pBeats[i + 1] * f;
}

// The inverse of interpolating in a table that isn't quite sorted: the first place that has this length
static float PlaceInRates(float const* pBeats, int iCount, float fBeats)
{
    if (fBeats >= pBeats[0])
        return 0;
    for (int i = 0; i + 1 < iCount; ++i)
        if ((pBeats[i] - fBeats) * (pBeats[i + 1] - fBeats) <= 0)
            return (float(i) + (pBeats[i] - fBeats) / (pBeats[i] - pBeats[i + 1])) / float(iCount - 1);
    return 1;
}

// Texts

static std::string DecibelText(float fDB, float fZero, char const* pLow, char const* pFormat)
{
    if (fDB < -138)
        return kMinusInfinity;
    if (fDB <= -100)
        return formatString(pLow, fDB);
    return std::abs(fDB) <= fZero ? "0" : formatString(pFormat, fDB);
}

static constexpr float kZoneLevel = 1.584893f; // its cube is 12 dB

static float Decibels(float fGain) { return fGain > 0 ? 20 * std::log10(fGain) : -139; }

static std::string GainText(float fGain) { return DecibelText(Decibels(fGain), 0.00001f, "%.4g", "%.3g"); }

std::string displayMinMaxInt(float fValue, int iMin, int iMax)
{
    return formatString("%d", Whole(std::round(float(iMin) + fValue * float(iMax - iMin))));
}

std::string display100(float fValue)
{
    return std::abs(fValue) < 0.00001f ? "0.0" : formatString("%.2f", 100 * fValue);
}

std::string displayN100To100(float fValue)
{
    return fValue < 0.000005f ? "-100" : formatString("%.2f", (2 * fValue - 1) * 100);
}

std::string displayDB(float fValue) { return DecibelText(Decibels(fValue * fValue * fValue), 0.0001f, "%.4g", "%.3g"); }

std::string displayMinMax(float fValue, float fMin, float fMax)
{
    const float fX = fMin + fValue * (fMax - fMin);
    return std::abs(fX) < 100 ? formatString("%.2f", fX) : formatString("%d", Whole(fX + (fX < 0 ? -0.5f : 0.5f)));
}

std::string displayMidiNote(int iNote) { return midiPitchToString(iNote, true); }

std::string displayHz(float fValue) { return formatString("%d", Whole(HzOfControl(fValue) + 0.5f)); }

std::string displayHzFloat(float fValue) { return formatString("%.2f", HzOfControl(fValue)); }

std::string displayHzBipolar(float fValue) { return formatString("%d", Whole(std::round(HzOfBipolarControl(fValue)))); }

std::string displayBandwidth(float fValue)
{
    const float fU = 2 * fValue;
    const float fOctaves = fValue < 0.5f ? 0.1f * (1 - fU) + 1.5f * fU : 1.5f * (2 - fU) + 7 * (fU - 1);
    return fOctaves < 0.001f ? "0.0" : formatString("%.2g", fOctaves);
}

std::string displayTime(float fValue, bool bSync)
{
    if (bSync) {
        const int i = LongRateFor(fValue);
        return i > 22 ? "0" : TextOf(kStringsLongRates, i);
    }
    const float fSeconds = SecondsOfControl(fValue);
    return fSeconds < 0.00009f ? "0.0" : formatString(fSeconds >= 0.09999f ? "%.2f" : "%.4f", fSeconds);
}

std::string displaySyncRate(int iRate) { return TextOf(kStringsRates, iRate); }

std::string displayRate(float fValue, bool bSync, int iFirst)
{
    return bSync ? displaySyncRate(Whole(float(31 - iFirst) * fValue) + iFirst)
                 : formatString("%.2f", RateOfControl(fValue));
}

std::string displayDelaySec(float fValue, bool bSync)
{
    if (bSync)
        return displaySyncRate(Whole(22 * fValue) + 3);
    const float fBeats = DelayBeatsFor(fValue);
    return formatString("%.4f", fBeats ? fBeats : 1);
}

std::string displayAdditiveRippleGroup(float fValue)
{
    return TextOf(kStringsRippleGroups, Whole(9 * fValue - 0.001f));
}

// Hundredths of a percent, with as many digits as there is room for: "5.00", "12.3", "100.0", "250"
static std::string StretchText(float fStretch)
{
    const float fPercent = 100 * fStretch;
    std::string sDigits = std::to_string(Whole(float(100.0 * fPercent + 0.5)));
    if (fPercent == 0)
        return "0";
    if (sDigits.size() < 2)
        return ".0" + sDigits;
    if (fPercent > 100)
        return sDigits.substr(0, sDigits.size() - 2);
    sDigits.insert(sDigits.size() - 2, ".");
    if (sDigits.size() >= 5)
        sDigits.pop_back();
    return sDigits;
}

static float LogPlace(float fValue, float fBase) // 0 to 1, most of it at the end
{
    const float f = float((std::pow(10.0, std::log10(double(fBase)) * fValue) - 1) / (fBase - 1));
    return f > 0.999999f ? 1.0f : f;
}

std::string displayValue(TValueForm const& form, float v)
{
    const float fSpan = form.m_fMax - form.m_fMin;
    switch (form.m_eKind) {
    case kShowPercent:
    case kShowPercentPlain: return display100(v);
    case kShowFrom50: return std::abs(v) < 0.00001f ? "50" : formatString("%.2f", 50 + 50 * v);
    case kShowBipolar: return displayN100To100(v);
    case kShowDB: return displayDB(v);
    case kShowZoneDB: return displayDB(kZoneLevel * v);
    case kShowDistortionGain: return DecibelText(Decibels(4 * v * v * v), 0.001f, "%.3g", "%.2g");
    case kShowLevelDB: return GainText(v);
    case kShowAmplifierGain: return GainText(convertAmpEffectParamToGain(v, form.m_bOldAmplifier));
    case kShowCompressorGain: return DecibelText(-12 + v * 36, 0.00001f, "%.4g", "%.3g");
    case kShowThreshold: return DecibelText(-40 + v * 40, 0.00001f, "%.4g", "%.3g");
    case kShowWaveshaperGain:
        return GainText(Cubed(v < 1 / 3.0f ? 0.25f + 2.25f * v : 1 + (v - 1 / 3.0f) * 7 * 1.5000001f));
    case kShowTime: return displayTime(v, form.m_bSync);
    case kShowTimeMs:
        return fSpan ? formatString("%d", Whole((form.m_fMin + SecondsOfControl(v) * fSpan / 20) * 1000 + 0.5f)) : "";
    case kShowGrainSize: {
        const float fMs = 2 + v * 228;
        return formatString(fMs < 100 ? "%.3g" : "%.4g", fMs);
    }
    case kShowDuration: return formatString("%.2f", 64 * v);
    case kShowBeats: return formatString("%.2f", 1 + v * form.m_fLoopBeats);
    case kShowTempo: return v == 0 ? "None" : formatString("%.2f", 1000 * v);
    case kShowNote: return displayMidiNote(Whole(127 * v + 0.5f));
    case kShowHz: return displayHz(v);
    case kShowOctaves: return displayBandwidth(v);
    case kShowCoarseTune: return formatString("%d", Whole(std::round(96 * v - 48)));
    case kShowCoarseTuneFine: return formatString("%.2f", 96 * v - 48);
    case kShowFormantShift: return displayMinMaxInt(v, -36, 36);
    case kShowSync: return formatString("%d", Whole(48 * v));
    case kShowRate: return displayRate(v, form.m_bSync, 0);
    case kShowArpRate:
        return form.m_bSync ? displaySyncRate(Whole(31 * v + 0.5f))
                            : formatString("%.4f", getRateSyncTableEntryForValue(kRateSyncAll, v, true, false));
    case kShowArpLength: return formatString("%.2f", 100 * v);
    case kShowGlide:
        return std::abs(v) < 0.00001f ? "0.0"
               : form.m_bGlideTime    ? formatString("%.4g", 1000 * v)
                                      : formatString("%.2f", 100 * v);
    case kShowRemixRate: return Whole(32 * v + 0.5f) == 32 ? "Off" : displaySyncRate(Whole(32 * v));
    case kShowDelayTime: return displayDelaySec(v, form.m_bSync);
    case kShowPhaserRate: return form.m_bSync ? displaySyncRate(Whole(22 * v) + 3) : formatString("%.2g", 20 * v);
    case kShowWait: return v == 0 ? "0" : v == 1 ? kInfinity : TextOf(kStringsLongRates, Whole((1 - v) * 22 + 0.5f));
    case kShowPhase: return v == 1 ? "Random" : display100(v);
    case kShowSpeed: return StretchText(stretchForParam(v));
    case kShowFormantSize: {
        const float fPercent = 100 * formantSizeForParam(v);
        return formatString(fPercent < 100 ? "%.2f" : "%.3g", fPercent);
    }
    case kShowVowel: return displayMinMax(v, 1, 4);
    case kShowPartials: return formatString("%d", numPartialsForParam(v));
    case kShowOscillators: return formatString("%d", Whole(15 * v + 1));
    case kShowMorph: return displayMinMaxInt(v, 0, 100);
    case kShowRange: return formatString("%.2g", form.m_fMin + fSpan * v);
    case kShowRangeInt: return formatString("%d", Whole(form.m_fMin + fSpan * v));
    case kShowHzOrNote: return form.m_bSync ? displayMidiNote(Whole(NoteOfControl(v + 0.001f))) : displayHzFloat(v);
    case kShowRangeLog: return formatString("%.2g", form.m_fMin + fSpan * LogPlace(v, form.m_fBase));
    default: return {};
    }
}

// And back

bool readNumber(std::string const& sText, float& fNumber) { return ParseNumber(sText.c_str(), fNumber); }

static float CubeRootOfDB(float fDB) { return std::pow(10.0f, fDB / 60); }

static float LevelOfDB(float fDB) { return fDB < -138 ? 0 : Clamp01(std::pow(10.0f, fDB / 20)); }

float convertDB(float fDB) { return fDB > -0.001f && fDB <= 0 ? 1.0f : fDB < -138 ? 0.0f : CubeRootOfDB(fDB); }

float convertHz(float fHz)
{
    float fBest = Clamp01(ControlOfNote(fHz > 0 ? NoteOfHz(fHz) : 0));
    float fNear = fBest * 0.9999995f;
    for (int i = 0; i < 16; ++i, fNear = std::nextafter(fNear, 2.0f)) // rounding shows in the hundredths of 10 kHz
        if (std::abs(HzOfControl(fNear) - fHz) < std::abs(HzOfControl(fBest) - fHz))
            fBest = Clamp01(fNear);
    return fBest;
}

float convertBandwidth(float fOctaves)
{
    const float f = std::fmin(std::fmax(fOctaves, 0.1f), 7.0f);
    return f < 1.5f ? 0.5f * (f - 0.1f) / 1.4f : 0.5f * (1 + (f - 1.5f) / 5.5f);
}

float convertSyncRateToParam(std::string const& sText)
{
    const int i = IndexOf(kStringsRates, sText);
    return i < 0 ? -1.0f : float(i / 31.0 + 0.0001);
}

// Delays and the phaser use only a part of the table
static float DelaySyncRateToParam(std::string const& sText)
{
    const int i = IndexOf(kStringsRates, sText) - 3;
    if (i < 0 || i > 22)
        return -1;
    float fValue = float(i) / 22;
    while (Whole(22 * fValue) < i) // rounded down
        fValue = std::nextafter(fValue, 2.0f);
    return fValue;
}

float convertAdditiveRippleGroup(std::string const& sText)
{
    const int i = IndexOf(kStringsRippleGroups, sText);
    return i < 0 ? -1.0f : (float(i) + 0.01f) / 9;
}

float convertStringToMidi(std::string const& sText)
{
    float fNumber;
    if (sText.empty())
        return -1;
    if (sText.find_first_not_of("0123456789.") == std::string::npos)
        return readNumber(sText, fNumber) ? fNumber : -1;
    return noteLetterToMidiPitch(sText[0]) < 0 ? -1 : float(stringToMidiPitch(sText));
}

// Texts that are no numbers. -1: it isn't one of this kind
static float ConvertWord(TValueForm const& form, std::string const& sText)
{
    switch (form.m_eKind) {
    case kShowDB:
    case kShowLevelDB:
    case kShowZoneDB:
    case kShowDistortionGain:
    case kShowAmplifierGain: return sText == kMinusInfinity ? 0 : -1;
    case kShowTempo: return isSameText(sText, "None") ? 0 : -1;
    case kShowPhase: return isSameText(sText, "Random") ? 1 : -1;
    case kShowNote: {
        const float fNote = convertStringToMidi(sText);
        return fNote < 0 ? -1 : fNote / 127;
    }
    case kShowHzOrNote: return form.m_bSync ? ControlOfNote(convertStringToMidi(sText)) : -1;
    case kShowTime:
        if (form.m_bSync) {
            const int i = IndexOf(kStringsLongRates, sText);
            return sText == "0" ? 0 : i < 0 ? -1 : float(23 - i) / 23;
        }
        return -1;
    case kShowWait: {
        const int i = IndexOf(kStringsLongRates, sText);
        return sText == "0"         ? 0
               : sText == kInfinity ? 1
               : i < 0              ? -1
                                    : std::fmin(std::fmax(1 - float(i) / 22, 0.001f), 0.999f);
    }
    case kShowRate:
    case kShowArpRate: return form.m_bSync ? convertSyncRateToParam(sText) : -1;
    case kShowRemixRate: {
        const int i = IndexOf(kStringsRates, sText);
        return isSameText(sText, "Off") ? 1 : i < 0 ? -1 : float(i) / 32;
    }
    case kShowDelayTime:
    case kShowPhaserRate: return form.m_bSync ? DelaySyncRateToParam(sText) : -1;
    default: return -1;
    }
}

float convertValue(TValueForm const& form, std::string const& sText)
{
    const float fWord = ConvertWord(form, sText);
    float x;
    if (fWord >= 0 || !readNumber(sText, x))
        return fWord;

    const float fSpan = form.m_fMax - form.m_fMin;
    switch (form.m_eKind) {
    case kShowFrom50: return (x - 50) / 50;
    case kShowBipolar: return (x / 100 + 1) * 0.5f;
    case kShowDB: return convertDB(x);
    case kShowZoneDB: return Clamp01(convertDB(x) / kZoneLevel);
    case kShowDistortionGain: return std::cbrt(0.25f * std::pow(10.0f, std::fmin(x, 12.0f) / 20));
    case kShowLevelDB: return LevelOfDB(x);
    case kShowAmplifierGain: return form.m_bOldAmplifier ? LevelOfDB(x) : x < -138 ? 0 : Clamp01(CubeRootOfDB(x) / 2);
    case kShowCompressorGain: return Clamp01((x + 12) / 36);
    case kShowThreshold: return Clamp01((x + 40) / 40);
    case kShowWaveshaperGain: {
        const float fGain = CubeRootOfDB(x);
        return Clamp01(fGain < 1 ? (fGain - 0.25f) / 2.25f : (fGain - 1) / 10.500001f + 1 / 3.0f);
    }
    case kShowTime: return form.m_bSync ? -1 : convertTimeToParam(x);
    case kShowTimeMs:
        return fSpan ? findParam(SecondsOfControl, (x / 1000 - form.m_fMin) * 20 / fSpan, 0.00001f) : x / 100;
    case kShowGrainSize: return (x - 2) / 228;
    case kShowDuration: return x / 64;
    case kShowBeats: return form.m_fLoopBeats > 0 ? (x - 1) / form.m_fLoopBeats : 0;
    case kShowTempo: return x / 1000;
    case kShowNote: return -1;
    case kShowHz: return convertHz(x);
    case kShowHzOrNote: return form.m_bSync ? -1 : convertHz(x);
    case kShowOctaves: return convertBandwidth(x);
    case kShowCoarseTune:
    case kShowCoarseTuneFine: return (x + 48) / 96;
    case kShowFormantShift: return (x + 36) / 72;
    case kShowSync: return x / 48;
    case kShowRate: return form.m_bSync ? -1 : convertRateToParam(x);
    case kShowArpRate: {
        int iCount;
        float const* pBeats = getRateSyncTable(kRateSyncAll, iCount);
        return form.m_bSync ? -1 : PlaceInRates(pBeats, iCount, x);
    }
    case kShowGlide: return form.m_bGlideTime ? x / 1000 : x / 100;
    case kShowRemixRate:
    case kShowWait: return -1;
    case kShowDelayTime: {
        int iCount;
        float const* pBeats = getRateSyncTable(kRateSyncDelay, iCount);
        return form.m_bSync ? -1 : PlaceInRates(pBeats, iCount, x);
    }
    case kShowPhaserRate: return form.m_bSync ? -1 : x / 20;
    case kShowSpeed: return convertStretchToParam(x / 100);
    case kShowFormantSize: return convertFormantSizeToParam(x / 100);
    case kShowVowel: return (x - 1) / 3;
    case kShowPartials: return convertNumPartialsToParam(Whole(x));
    case kShowOscillators: return Clamp01((std::trunc(x) - 1) / 15);
    case kShowRange: return fSpan ? (x - form.m_fMin) / fSpan : -1;
    case kShowRangeInt:
        return fSpan ? (x - std::trunc(form.m_fMin)) / (std::trunc(form.m_fMax) - std::trunc(form.m_fMin)) : -1;
    case kShowRangeLog: {
        const float f = fSpan ? Clamp01((x - form.m_fMin) / fSpan) : 0, fBase = form.m_fBase;
        return std::log10((fBase - 1) * f + 1) / std::log10(fBase);
    }
    default: return x / 100;
    }
}
}
