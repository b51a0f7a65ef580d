#include "quasar/ControlScales.h"
#include "quasar/audio/samples/WarpPoints.h"
#include "quasar/preset/parameters/ValueTexts.h"
#include "quasar/sampleinstrument/SampleQuasarPreset.h"
#include <algorithm>

// Curves from a play mode's control to the parameter that it drives: from its position, 0 to 1, to the parameter's
// value
namespace QuasarSharedLib2 {

using QuasarAudioLib2::Envelope;

static void Add(Envelope& map, float x, float fValue) { map.insert(x, { fValue, 0.5f }); }

// Flat steps of the same width. Points of neighbours share their place, so the map jumps
template <class F> static Envelope Steps(int iCount, F&& value)
{
    Envelope map(2);
    for (int i = 0; i < iCount; ++i) {
        const float fValue = value(i);
        Add(map, float(i) / float(iCount), fValue);
        Add(map, float(i + 1) / float(iCount), fValue);
    }
    return map;
}

static float RateForHz(float fHz) { return findParam(RateOfControl, fHz, 0.001f * std::min(fHz, 1.0f)); }
static float ValueForSpeed(float fSpeed) { return findParam(stretchForParam, fSpeed, 1e-5f); }

void SampleQuasarPreset::calculateClassicModMap() // up to four times the speed; as recorded in the middle
{
    Envelope map(2);
    Add(map, 0.0f, 0.0f);
    Add(map, 0.5f, 0.5f);
    Add(map, 1.0f, ValueForSpeed(4.0f));
    setModMap(kMapClassic - 1, map);
}

void SampleQuasarPreset::calculateClassicSyncModMap()
{
    static constexpr float kPercent[] = { 0.0f,   12.5f,  25.0f,   50.0f,  66.6f,  75.0f,
                                          100.0f, 125.0f, 133.33f, 150.0f, 200.0f, 400.0f };
    setModMap(kMapClassicSync - 1, Steps(12, [](int i) {
                  const float f = ValueForSpeed(kPercent[i] / 100.0f);
                  return f < 0.0001f ? 0.0f : f;
              }));
}

void SampleQuasarPreset::calculateScrubModMap()
{
    Envelope map(2);
    Add(map, 0.0f, 0.0f);
    Add(map, 0.5f, 0.001f);
    Add(map, 1.0f, 0.01f);
    setModMap(kMapScrub - 1, map);
}

void SampleQuasarPreset::calculateTrimFadeModMap() // sources end without a click
{
    Envelope map(2);
    Add(map, 0.0f, 1.0f);
    Add(map, 0.995f, 1.0f);
    Add(map, 1.0f, 0.0f);
    setModMap(kMapTrimFade - 1, map);
}

void SampleQuasarPreset::calculateLFORateModMap()
{
    Envelope map(2);
    Add(map, 0.0f, RateForHz(0.5f));
    Add(map, 1.0f, RateForHz(50.0f));
    setModMap(kMapLfoRate - 1, map);
}

// Seconds that source A plays
static float Length(SampleQuasarPreset& preset)
{
    const std::lock_guard edit(preset.m_EditMutex);
    const std::lock_guard lock(preset.m_Mutex);
    QuasarAudioLib2::WarpPoints const* const pMarkers = preset.getZoneWarpMarkers(0, 0);
    return pMarkers ? float(pMarkers->maxX() - pMarkers->minX()) : 0.0f;
}
static float Share(float fPart, float fLength)
{
    return fLength > 0.0f ? std::clamp(fPart / fLength, 0.0f, 1.0f) : 1.0f;
}

// The faster the bow, the shorter its way
void SampleQuasarPreset::calculateLFODepthModMap()
{
    constexpr int kPoints = 100;
    const float fLength = Length(*this), fFirst = RateForHz(0.02f), fLast = RateForHz(220.0f);
    Envelope map(2);
    for (int i = 0; i <= kPoints; ++i) {
        const float x = float(i) / float(kPoints);
        Add(map, x, Share(2.0f / RateOfControl(fFirst + x * (fLast - fFirst)), fLength));
    }
    setModMap(kMapLfoDepth - 1, map);
}

// Synchronised rates. kArpLengths has the arpeggiator's in whole notes, which are also half cycles of the LFO's
static constexpr char const* kLfoRates[] = { "2",    "6/4",  "1",   "3/4",  "1/2",   "1/4*", "1/4",
                                             "1/4T", "1/8*", "1/8", "1/8T", "1/16*", "1/16", "1/16T" };
static constexpr char const* kArpRates[] = { "1",    "3/4",   "1/2",  "1/4*",  "1/4",   "1/8*", "1/8",
                                             "1/8T", "1/16*", "1/16", "1/16T", "1/32*", "1/32", "1/32T" };
static constexpr float kArpLengths[] = { 1.0f,         0.75f,     0.5f,         0.375f,      0.25f,
                                         0.1875f,      0.125f,    1.0f / 12.0f, 0.09375f,    0.0625f,
                                         1.0f / 24.0f, 0.046875f, 0.03125f,     1.0f / 48.0f };

void SampleQuasarPreset::calculateLFORateSyncModMap()
{
    setModMap(kMapLfoRateSync - 1, Steps(14, [](int i) { return convertSyncRateToParam(kLfoRates[i]); }));
}

void SampleQuasarPreset::calculateLFODepthSyncModMap()
{
    const float fTempo = getParamFloat(kASSTempo, true) * 1000.0f, fBeat = fTempo > 0.0f ? 60.0f / fTempo : 0.5f;
    const float fBeats = Length(*this) / fBeat;
    setModMap(kMapLfoDepthSync - 1, Steps(14, [=](int i) { return Share(kArpLengths[i] * 4.0f, fBeats); }));
}

void SampleQuasarPreset::calculateArpRateSyncModMap()
{
    setModMap(kMapArpRateSync - 1, Steps(14, [](int i) { return convertSyncRateToParam(kArpRates[i]); }));
}

Envelope SampleQuasarPreset::calculateOldArpRateSyncModMap() const
{
    static constexpr char const* kRates[] = { "1", "1/2", "1/4", "1/8", "1/16", "1/32" };
    return Steps(6, [](int i) { return convertSyncRateToParam(kRates[i]); });
}

// Each source that is on has its share of a cycle
void SampleQuasarPreset::calculateArpSteppedModMaps()
{
    const int iCount = getNumActiveSources();
    for (int s = 0, iRank = 0; s < kQuasarSources; ++s) {
        if (!sources[s].On) {
            setModMap(kMapArpStep + s - 1, Envelope(2));
            continue;
        }
        setModMap(kMapArpStep + s - 1, Steps(iCount, [=](int i) { return i == iRank ? 1.0f : 0.0f; }));
        ++iRank;
    }
}

// Turns a control's curve into that of a modulator which takes the control's place: at rest it is where the control
// stands, and the depth says how far it moves
void SampleQuasarPreset::computeModMapForModulatorAppliedToPlayModeControl(Envelope const& map, float fControl,
                                                                           float fDepth, bool bBipolar,
                                                                           bool bBipolarTarget, Envelope& result)
{
    result.clear();
    const float fGiven = 2.0f * (fDepth - 0.5f), fScale = fGiven == 0.0f ? 0.00001f : fGiven;
    const float fOffset = bBipolar && bBipolarTarget ? 0.5f : 0.0f;
    bool bStart = false, bEnd = false;
    for (int n = 0; n < map.getNumPoints(); ++n) {
        const float x =
            std::clamp((map.getX(n) - fControl - 0.001f) / fScale, -100000.0f, 100000.0f) + (bBipolar ? 0.5f : 0.0f);
        Add(result, x, fOffset + map.getValue(n, 0));
        bStart |= x == 0.0f;
        bEnd |= x == 1.0f;
    }
    const float fAtStart = result.getCurveValueAt(0.0f), fAtEnd = result.getCurveValueAt(1.0f);
    if (!bStart)
        Add(result, 0.0f, fAtStart);
    if (!bEnd)
        Add(result, 1.0f, fAtEnd);
    for (int n = result.getNumPoints() - 1; n >= 0; --n)
        if (result.getX(n) < 0.0f || result.getX(n) > 1.0f)
            result.erase(n);
}

} // namespace QuasarSharedLib2
