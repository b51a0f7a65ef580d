// Moves groups of parameters by chance. The parameters themselves move, so that settings, editor and undo follow.
#include "dsp/RandomSequence.h"
#include "instruments/vela2/Vela2Controls.h"
#include "instruments/vela2/Vela2Params.h"
#include "platform/Random.h"
#include <algorithm>

// RandomizeParameterValues reads kRandomGroup and passes lists or ranges of parameter numbers to
// Randomize, which lets each controller deviate by kRandomIntensity. Points of the vector envelope
// have no parameters of their own, so the code selects one after the other through kSelectPoint,
// moves the parameters that show it and restores the selection afterwards. Shuffling exchanges the
// times that are there instead of changing them. Ranges run over consecutive numbers, so these
// groups depend on the order of the enumeration in Vela2Param.
inline namespace vxdsp {

using namespace Vela2Param;

void CVela2Controls::Randomize(std::initializer_list<long> params) const
{
    // A number without a controller is skipped, so ranges may contain gaps.
    for (long l : params)
        if (CCTRLController* const p = m_pParams->GetController(int(l)))
            p->Deviate(Value(kRandomIntensity), CCTRLController::kModeHost);
}

// Moves the parameters of the sound, but none that would silence it or aren't part of it
void CVela2Controls::RandomizeAll(std::initializer_list<std::pair<long, long>> except) const
{
    // Read before the loop, because kUnison lies within the range and changes the number of
    // voices.
    const float fVoices = Value(kVoices);
    // The range leaves out kVoices and kTune below it, and everything from kRandomize on above it.
    // kVectorCurve has a higher number too, so callers that want it move it themselves.
    for (long l = kAnalog; l <= kVectorMode; ++l) {
        // Both ends of an exception belong to it: { kSemitone, kSemitone } spares exactly one
        // parameter.
        const auto isIn = [l](std::pair<long, long> range) { return l >= range.first && l <= range.second; };
        const bool bSwitch = l == kOscOn || l == kOscOn + kPerOsc || l == kOscOn + 2 * kPerOsc;
        if (!bSwitch && l != kVolume && l != kFilterActivity && l != kRelTime && l != kSelectPoint && l != kPointSolo &&
            l != kFixTimeScale && std::none_of(except.begin(), except.end(), isIn))
            Randomize({ l });
    }
    SetValue(kVoices, fVoices); // unison has changed it
}

// Moves the parameters of every point in turn
void CVela2Controls::RandomizePoints(std::initializer_list<long> params)
{
    const float fSelected = Value(kSelectPoint);
    // Includes the end point, as GetVecEnvEndSeg is an index and not a count.
    for (long i = 0; i <= GetVecEnvEndSeg(); ++i) {
        SetValue(kSelectPoint, float(i));
        Randomize(params);
    }
    SetValue(kSelectPoint, fSelected);
    SetValue(kPointSolo, 0.0f);
}

// The points of the loop, or all of them, exchange their times
void CVela2Controls::ShuffleTimes()
{
    const float fSelected = Value(kSelectPoint), fLoopMode = Value(kLoopMode);
    // alPoints[n] is the point that will get afTimes[n]. Only the points are swapped later, the
    // times stay in place. The way back can use the number 0 because point 0 has no time to
    // exchange.
    long alPoints[kPoints], lCount = 0; // 0 stands for the way back to the loop's start
    float afTimes[kPoints];
    // Only loop modes 1 and 2 use the smoothing time, so it takes part in the exchange only there.
    if (fLoopMode == 1.0f || fLoopMode == 2.0f) {
        alPoints[lCount] = 0;
        afTimes[lCount++] = Value(kLoopSmooth);
    }
    for (long i = 1; i <= GetVecEnvEndSeg(); ++i)
        if (fLoopMode == 0.0f || IsInLoop(i)) {
            alPoints[lCount] = i;
            afTimes[lCount++] = m_atVecSegData[i].fTime;
        }
    uint32_t uSeed = PlatformRandom32();
    // The upper half of the 64-bit product maps the 32-bit seed to 0 to lCount - 1 without a
    // division. With five entries, a seed of 0x80000000 gives 2.
    const auto draw = [&] { return long((uint64_t(uSeed = uSeed * 1664525u + 1013904223u) * uint64_t(lCount)) >> 32); };
    // An intensity of n makes n - 1 swaps, so 1 leaves the times as they are. An entry may be
    // swapped with itself, which changes nothing.
    for (long n = long(Value(kRandomIntensity)) - 1; n > 0 && lCount > 1; --n) {
        const long lFirst = draw();
        std::swap(alPoints[lFirst], alPoints[draw()]);
    }
    // Writes through the parameters: kTime reaches a point only once that point is selected.
    for (long i = 0; i < lCount; ++i)
        if (alPoints[i] == 0) {
            SetValue(kLoopSmooth, afTimes[i]);
        } else {
            SetValue(kSelectPoint, float(alPoints[i]));
            SetValue(kTime, afTimes[i]);
        }
    SetValue(kSelectPoint, fSelected);
    SetValue(kPointSolo, 0.0f);
    // Turns the envelope on if it was off, since the new times have no effect without it.
    if (Value(kVectorMode) == float(kVectorOff))
        SetValue(kVectorMode, float(kVectorMixAndPad));
}

void CVela2Controls::RandomizeParameterValues()
{
    constexpr long kLastRoute = kTarget + kRoutes * kPerRoute - 1;
    const auto randomizeRange = [this](long lFirst, long lLast) {
        for (long l = lFirst; l <= lLast; ++l)
            Randomize({ l });
    };
    // Unlike the points, these exist once for the whole envelope. kEndSeg is the last to move, so
    // the callers that treat points first do so with the old number of them.
    const auto randomizeStructure = [this] {
        Randomize({ kSustainSeg, kVectorCurve, kLoopMode, kLoopCount, kLoopSeg, kLoopSmooth, kLoopRate, kStopMode,
                    kTimeScale, kVectorMode, kPadXTarget, kPadXAmount, kPadYTarget, kPadYAmount, kEndSeg });
    };
    const auto randomizeEnvelope = [this] {
        SetValue(kVectorMode, float(kVectorMixAndPad)); // first: without the envelope the parameters move no points
        RandomizePoints({ kOscX, kOscY, kTime, kPadX, kPadY });
    };
    const auto randomizePad = [this](std::initializer_list<long> params, float fMode) {
        constexpr float kOff = kVectorOff, kBoth = kVectorMixAndPad;
        // The modes are bits, so the sum of both less one of them is the other: for kVectorPad, 3
        // - 2 = 1, which is kVectorMix.
        const float fOther = kBoth - fMode, fOld = Value(kVectorMode);
        // Adds the wanted half without switching off the other: off becomes fMode, the other half
        // alone becomes both, and a mode that already contains fMode stays.
        SetValue(kVectorMode, fOld == kOff ? fMode : fOld == fOther ? kBoth : fOld);
        RandomizePoints(params);
    };
    switch (long(Value(kRandomGroup))) {
    case kRandomAll:
        RandomizeAll({});
        Randomize({ kVectorCurve });
        randomizeEnvelope();
        break;
    case kRandomAllButMatrix:
        // Keeps the semitones of all three oscillators, the ten routes and the two routes of the
        // pad.
        RandomizeAll({ { kSemitone, kSemitone },
                       { kSemitone + kOsc2, kSemitone + kOsc2 },
                       { kSemitone + kOsc3, kSemitone + kOsc3 },
                       { kTarget, kLastRoute },
                       { kPadXTarget, kPadYAmount } });
        Randomize({ kVectorCurve });
        randomizeEnvelope();
        break;
    case kRandomAllButVector:
        RandomizeAll({ { kPadXTarget, kVectorMode } });
        SetValue(kDisplay, 0.0f);
        break;
    case kRandomWaves:
        Randomize({ kWave, kTable, kWave + kOsc2, kTable + kOsc2, kWave + kOsc3, kTable + kOsc3, kSineLevel });
        break;
    case kRandomTables:
        Randomize({ kTable, kTable + kOsc2, kTable + kOsc3 });
        // Tables belong to the digital waveform, which is entry 0 in both EWave1 and EWave.
        for (long l : { long(kWave), kWave + kOsc2, kWave + kOsc3 })
            SetValue(l, 0.0f);
        break;
    case kRandomFilters: randomizeRange(kFilterRouting, kFilterFM); break;
    case kRandomEnvelopes: randomizeRange(kEnv1Mode, kVelocity + kPerEnv); break;
    case kRandomLfos: randomizeRange(kLfo1Wave, kLfo2Rate); break;
    case kRandomMatrix:
        // Routes are kPerRoute numbers apart, but their switches only 2. kRouteBypass is left
        // alone, so a bypassed route stays bypassed.
        for (long r = 0; r < kRoutes; ++r) {
            const long l = r * kPerRoute;
            Randomize({ kTarget + l, kSource + l, kVia + l, kViaInvert + 2 * r, kAmount + l, kAmountVia + l });
        }
        break;
    case kRandomEffects: randomizeRange(kDistType, kModIntensity); break;
    case kRandomVector:
        randomizeEnvelope();
        randomizeStructure();
        break;
    case kRandomVectorMix: randomizePad({ kOscX, kOscY }, kVectorMix); break;
    case kRandomVectorPad: randomizePad({ kPadX, kPadY }, kVectorPad); break;
    case kRandomVectorTimes: RandomizePoints({ kTime }); break;
    case kRandomVectorStructure:
        RandomizePoints({ kTime });
        randomizeStructure();
        break;
    case kRandomVectorPadX: randomizePad({ kPadX }, kVectorPad); break;
    case kRandomVectorPadY: randomizePad({ kPadY }, kVectorPad); break;
    case kRandomShuffledTimes: ShuffleTimes(); break;
    default: break;
    }
    CheckDoubleSliders();
}
}
