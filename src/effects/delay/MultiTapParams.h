#pragma once
#include "params/ScaleControllers.h"
#include <span>

inline namespace vxdsp {

class CPlugInShell;

// The parameters of the multi-tap delay: the common ones, 25 slots for each of 26 taps, and once more for the tap
// that editors show
namespace MultiTap {

inline constexpr long kTaps = 26, kShown = 26; // the shown tap's slots stand behind those of the last tap

enum EParam : int {
    kTapRecord = 1, kLastTap, kSync, kGrid, kSwing, kFeedbackOn, kFeedbackTap, kFeedback, kDry, kWet, kParamShown,
    kDisplayedTap, kAutoZoom, kDisplayLeft, kZoom, kLegacyLevels, kAddTap, kDeleteTap, kTapByName = 22, kTapByTime,
    kTapData, kFirstTap, kDiversity = 685, kSelectedTaps = 700, kTapsToCopy, kTapsToPaste, kAction, kActionTap,
    kCoarsePitch = 706, kFinePitch, kMeterNumerator, kMeterDenominator, kNumParams
};

enum ETapParam : int {
    kUse, kTime, kGridPosition, kLevel, kMute, kPan, kSpread, kDirection, kAngle, kRadius, kFlip = 12, kHighPass = 14,
    kLowPass, kFilterOn, kResonance, kSlope, kTranspose, kPitchOn, kTapSlots = 25
};
constexpr int Index(long lTap, int iParam) { return kFirstTap + kTapSlots * int(lTap) + iParam; }
constexpr bool IsOfTap(long lIndex) { return lIndex >= kFirstTap && lIndex < Index(kShown + 1, 0); }
constexpr long TapOf(long lIndex) { return (lIndex - kFirstTap) / kTapSlots; }
constexpr int ParamOf(long lIndex) { return int((lIndex - kFirstTap) % kTapSlots); }

// The parameters that copy, paste and reset handle: not the use and the time
inline constexpr int kSoundParams[] = { kLevel, kMute,      kHighPass,  kLowPass,   kFilterOn,
                                        kPan,   kSpread,    kDirection, kAngle,     kRadius,
                                        kFlip,  kResonance, kSlope,     kTranspose, kPitchOn };

char const* TapName(long lTap); // "Tap A"; the shown tap has none

// The grid's entries: a * b steps make a whole note, where b is 3 for triplets
struct TGridStep
{
    char const* m_pName;
    int m_iA, m_iB;
};
inline constexpr TGridStep kGridSteps[] = { { "1/4", 2, 2 },   { "1/6", 2, 3 },   { "1/8", 4, 2 },   { "1/12", 4, 3 },
                                            { "1/16", 8, 2 },  { "1/24", 8, 3 },  { "1/32", 16, 2 }, { "1/48", 16, 3 },
                                            { "1/64", 32, 2 }, { "1/96", 32, 3 }, { "1/128", 64, 2 } };

// Where the positions of the grid lie. Odd ones swing between the even ones.
struct TGrid
{
    float m_fPair = 1000.0f, m_fSwing = 500.0f; // ms: length of two steps, and from an even position to the next

    static constexpr float kLongest = 10000.0f;
    float Uncapped(long lPosition) const;
    float TimeOf(long lPosition) const;
    long Nearest(float fTime) const; // never 0
};
TGrid GridOf(CPlugInShell const& shell, float fBPM);

struct TMeter
{
    TShared<long> m_lNumerator{ 4 }, m_lDenominator{ 4 };
};

// Shows grid positions as bar:beat:step
class CGridPosition final : public CCTRLLinear
{
public:
    CGridPosition(char const* pName, CPlugInShell* pShell, TMeter const& meter);
    bool MapStringToFaderPos(char const* pText, long& lPosition) override;
    bool MapFaderPosToString(char* pBuffer, unsigned long uSize, long lPosition) override;

private:
    long Steps() const; // of a whole note
    CPlugInShell* m_pShell;
    TMeter const& m_Meter;
};

void AddParameters(CPlugInShell& shell, TMeter const& meter);

} // namespace MultiTap
}
