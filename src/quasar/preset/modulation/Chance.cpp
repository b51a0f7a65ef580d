/*
 * Draws all chance from one 32-bit state, m_uRandom, and uses it to shift the values of
 * modulators. nextRandom advances the state, the methods after it shape the result into a
 * distribution, and vary adds a limited gaussian offset to a value. Each draw moves the state on
 * for everything that follows, so an added, removed or reordered call changes later results too.
 */
#include "quasar/StringTables.h"
#include "quasar/preset/QuasarPreset.h"
#include <algorithm>
#include <bit>
#include <cmath>
#include <cstdlib>

// The preset's random numbers, and modulators that they vary. The order in which numbers are drawn is part of the
// sound: with the same state of the generator, all results have to be the same.
namespace QuasarSharedLib2 {

// A linear congruential generator modulo 2^32, so the unsigned overflow is wanted. The new state
// is also the result.
uint32_t QuasarPreset::nextRandom() { return m_uRandom = m_uRandom * 196314165u + 907633515u; }

double QuasarPreset::gaussian()
{
    // Maps 0 to -1 and 4294967295 to 1. The numerator is always odd, so the result is never 0, and
    // dSquare can't be 0 in the logarithm and the division below.
    const auto next = [&] { return (2.0 * nextRandom() - 4294967295.0) / 4294967295.0; };
    double dU, dSquare;
    // Polar method: points outside the unit circle are drawn again, so a call uses two numbers or
    // a larger even count.
    do {
        dU = next();
        const double dV = next();
        dSquare = dU * dU + dV * dV;
    } while (dSquare > 1.0);
    return dU * float(std::sqrt(-2.0 * std::log(dSquare) / dSquare));
}

float QuasarPreset::uniform()
{
    // 23 random bits fill the mantissa, so the result is at least 0 and below 1: a draw of
    // 0x80000000 gives 3.0, and from that 0.5.
    return (std::bit_cast<float>(0x40000000u | nextRandom() >> 9) - 2.0f) * 0.5f; // the upper bits, as 2 to 4
}

int QuasarPreset::randomIndex(int iCount)
{
    // With iCount 4, 0x8000 gives 2, but 0xFFFF gives 4, which the minimum brings back to 3.
    return std::min(int(int64_t(iCount) * (nextRandom() & 0xFFFF) / 0xFFFF), iCount - 1);
}

float QuasarPreset::vary(float fValue, float fDeviation, float fMin, float fMax)
{
    return std::clamp(fValue + std::clamp(float(fDeviation * gaussian()), -1.0f, 1.0f), fMin, fMax);
}

void QuasarPreset::randomizeCS(ControlSignal& signal, float fDeviation)
{
    signal.m_fValue = vary(signal.m_fValue, fDeviation);
}

void QuasarPreset::randomizeLfo(int iLfo)
{
    const std::lock_guard lock(m_Mutex);
    LfoSettings& lfo = lfos[iLfo];
    for (ControlSignal* p : { &lfo.Rate, &lfo.Delay, &lfo.Attck, &lfo.Phase })
        randomizeCS(*p, 0.2f);
}

void QuasarPreset::randomizeAhdsr(int iAhdsr)
{
    const std::lock_guard lock(m_Mutex);
    AhdsrSettings& ahdsr = ahdsrs[iAhdsr];
    for (ControlSignal* p : { &ahdsr.Attck, &ahdsr.Hold, &ahdsr.Decay, &ahdsr.Sustn, &ahdsr.Relse })
        randomizeCS(*p, 0.2f);
}

void QuasarPreset::randomizeEnvFollower(int iFollower)
{
    const std::lock_guard lock(m_Mutex);
    EnvFollowerSettings& follower = envFollowers[iFollower];
    for (ControlSignal* p : { &follower.Gain, &follower.Attck, &follower.Relse })
        randomizeCS(*p, 0.2f);
}

// A new curve, as long as the old one, with the loop where it was
void QuasarPreset::randomizeMseg(int iMseg)
{
    constexpr float kSyncedStep = 0.125f; // a sixteenth: places are seconds at 120 beats a minute
    const std::lock_guard lock(m_Mutex);
    MsegSettings& mseg = msegs[iMseg];
    Envelope const& old = mseg.envelope;
    const float fLength = old.maxX() > 0.0f ? old.maxX() : 1.5f;
    // Reads the old curve, so it is of use only until replaceCurve. Loop points out of range count
    // as the nearest point.
    const auto timeOf = [&](int i) { return old.empty() ? 0.0f : old.getX(std::clamp(i, 0, old.getNumPoints() - 1)); };
    int iSnaps;
    char const* const* const ppSnaps = getStringTable(kStringsSnaps, iSnaps);
    const char* const pSnap = ppSnaps[std::clamp<int>(mseg.Snap, 0, iSnaps - 1)]; // "Off", "1/16"
    const float fSnap = pSnap[0] == '1' ? float(std::atoi(pSnap + 2)) : 0.0f;

    Envelope curve(old.getNumValuesPerPoint());
    curve.insert(0.0f);
    // A synced curve shorter than one step gets no points in between: a move of at most half its
    // length would round back to 0 each time, and the loop would never end.
    for (float x = 0.0f; !mseg.Sync || fLength >= kSyncedStep;) {
        x += std::clamp(float(0.25f + 0.25f * gaussian()), 0.0f, 0.5f * fLength);
        if (mseg.Sync)
            x = std::floor(x / kSyncedStep + 0.5f) * kSyncedStep;
        if (!(x <= fLength))
            break;
        curve.insert(x);
    }
    curve.insert(fLength);
    // The loop is kept by its times, since the new curve has other point numbers.
    int iLoopStart = curve.insert(timeOf(mseg.LoopS)), iLoopEnd = curve.insert(timeOf(mseg.LoopE));

    float fLevel = uniform();
    for (int i = 0; i < curve.getNumPoints(); ++i) {
        // With "1/16", a level of 0.3 becomes 4.8, then 5, then 0.3125. The walk goes on from the
        // snapped level.
        if (fSnap > 0.0f)
            fLevel = std::trunc(fLevel * fSnap + 0.5f) / fSnap;
        curve.setValue(i, fLevel, 0);
        curve.setValue(i, 0.99f * uniform() + 0.005f, 1);
        fLevel = std::clamp(fLevel + float(0.5f * gaussian()), 0.0f, 1.0f);
    }
    replaceCurve(mseg.envelope, std::move(curve));
    mseg.LoopS = iLoopStart;
    mseg.LoopE = iLoopEnd;
}

void QuasarPreset::randomizeSeq(int iSeq)
{
    const std::lock_guard lock(m_Mutex);
    SequencerSettings& seq = sequencers[iSeq];
    for (ControlSignal* p : { &seq.Shuff, &seq.Attck, &seq.Sustn, &seq.Relse })
        randomizeCS(*p, 0.2f);
    if (uniform() <= 0.3f) { // in bars of four, three or five
        // Rounded down to whole bars below: 18 steps give 16 in bars of four and 15 in bars of
        // five. Two steps in bars of four would give 0, hence the minimum of 1.
        const int iSteps = int(std::clamp(float(16.0f + 4.0f * gaussian()), 1.0f, float(kQuasarSteps)) + 0.5f);
        const float f = uniform();
        const int iBar = f <= 0.7f ? 4 : f <= 0.9f ? 3 : 5;
        seq.NStep = std::max(iSteps / iBar * iBar, 1);
    }
    const auto varySteps = [&](SeqMode eMode) {
        // Varies all kQuasarSteps steps, also those beyond NStep, so the number of vary calls
        // doesn't depend on the length.
        for (int i = 0; i < kQuasarSteps; ++i)
            setSeqValue(iSeq, i, vary(getSeqValue(iSeq, i, eMode), 0.2f), eMode);
    };
    if (uniform() <= 0.9f)
        varySteps(kSeqValues);
    if (uniform() <= 0.3f)
        for (bool& bTie : seq.ties)
            bTie ^= uniform() <= 0.2f;
    if (uniform() <= 0.3f)
        varySteps(kSeqLengths);
    if (uniform() <= 0.3f)
        varySteps(kSeqSwings);
}

void QuasarPreset::randomizeArp(int iPattern, ArpStepModes eLane)
{
    static constexpr float ArpStep::*kLanes[] = { &ArpStep::Amp,    &ArpStep::Tune,   &ArpStep::Pan,
                                                  &ArpStep::Swing,  &ArpStep::Length, &ArpStep::ArpMod1,
                                                  &ArpStep::ArpMod2 };
    // The cast turns negative lanes into large numbers, so one comparison catches both ends.
    // Nothing has been drawn at this point.
    if (unsigned(eLane) >= std::size(kLanes))
        return;
    const bool bTune = kLanes[eLane] == &ArpStep::Tune; // an octave both ways
    const std::lock_guard lock(m_Mutex);
    for (ArpStep& step : arps[arpIndex(ArpSourc)].steps[iPattern])
        step.*kLanes[eLane] = vary(step.*kLanes[eLane], 0.5f, bTune ? 0.375f : 0.0f, bTune ? 0.625f : 1.0f);
}

} // namespace QuasarSharedLib2
