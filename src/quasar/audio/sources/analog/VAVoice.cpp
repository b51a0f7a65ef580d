/*
 * Renders the oscillators of a voice by reading waves at 32-bit phases. processOscillators starts
 * the phases in the first block after a reset and cross-fades when the unison changes.
 * AddOscillators works out frequency, sync and gain for each oscillator, Walk turns them into
 * places in the wave, and BandReader reads the values there. Phase, symmetry and last value stay
 * in m_aOscillators, so a block goes on where the one before ended. reset must come first, because
 * it sets the sample rate and the first-block marks.
 */
#include "quasar/audio/sources/analog/VAVoice.h"
#include "dsp/FastMath.h"
#include "platform/Random.h"
#include "quasar/audio/sources/SynthWaveform.h"
#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>
#include <utility>

namespace QuasarAudioLib2 {

static constexpr int kFrames = kQuasarBlock;
static constexpr float kPhaseUnits = 0x1p32f; // in a cycle, so that phases wrap by themselves
static constexpr int kFractionBits = 21;      // of a place in a wave's 2048 samples

// Reads a wave with about as many harmonics as fit below Nyquist, from two neighbouring bands, blended. The halves of
// the cycle have bands of their own, since one of them may be played faster.
struct BandReader
{
    // fSymmetry must lie between 0 and 1, both excluded, as the two shares are divisors.
    // AddOscillators clamps it to 0.025 to 0.975.
    BandReader(const SynthWaveform& wave, float fCycles, float fSymmetry) : m_bOneBand(fSymmetry == 0.5f)
    {
        const float aShares[2] = { fSymmetry, 1.0f - fSymmetry };
        float aMeans[2];
        for (int h = 0; h < 2; ++h) {
            if (h == 1 && m_bOneBand) {
                m_apLower[1] = m_apLower[0];
                m_apUpper[1] = m_apUpper[0];
                m_aBlends[1] = m_aBlends[0];
                aMeans[1] = aMeans[0];
                break;
            }
            // A half of the wave holds one cycle of the second harmonic, so this is that
            // harmonic's frequency in cycles per frame. With fCycles 1/128 and a symmetry of 0.5
            // it is 1/64; times 2048 samples this gives 32, and twice its logarithm gives band 10
            // with no blend.
            const float fCyclesHere = fCycles / aShares[h];
            const float fHarmonics = std::min(fCyclesHere, 0.5f) * float(SynthWaveform::kFrameSize);
            const float fBand = std::clamp(2.0f * ExactLog2(std::max(fHarmonics, 1.0f)), 0.0f,
                                           float(SynthWaveform::kSynthFrames) - 1.00001f);
            int iBand = int(fBand);
            m_aBlends[h] = fBand - float(iBand);
            if (fCyclesHere > 0.5f) { // the second harmonic would alias
                iBand = SynthWaveform::kSynthFrames - 1;
                m_aBlends[h] = std::min(10.0f * (fCyclesHere - 0.5f), 1.0f);
            }
            m_apLower[h] = wave.getFrame(iBand);
            m_apUpper[h] = wave.getFrame(iBand + 1);
            const float fLower = *wave.getHalfMeans(iBand), fUpper = *wave.getHalfMeans(iBand + 1);
            aMeans[h] = fLower + m_aBlends[h] * (fUpper - fLower);
        }
        // The second half's mean is taken as the negative of the first's. With a symmetry of 0.75
        // and both means 0.2, the offset is 0.15 - 0.05 = 0.1; at 0.5 with equal means it is 0.
        m_fOffset = aShares[0] * aMeans[0] - aShares[1] * aMeans[1]; // halves of different length don't cancel
    }

    float Read(uint32_t uPlace) const
    {
        // The top 11 bits are the sample, and the highest of them tells the half. Sample 2047 is
        // blended with number 2048, so a frame must hold one sample more than its cycle.
        const uint32_t i = uPlace >> kFractionBits, h = i >> 10;
        const float f = Fraction(uPlace), fLower = m_apLower[h][i] + f * (m_apLower[h][i + 1] - m_apLower[h][i]);
        const float fUpper = m_apUpper[h][i] + f * (m_apUpper[h][i + 1] - m_apUpper[h][i]);
        return fLower + m_aBlends[h] * (fUpper - fLower) - m_fOffset;
    }

    void ReadBlock(const uint32_t* pPlaces, float* pValues) const
    {
        if (m_bOneBand)
            ReadLanes<true>(pPlaces, pValues);
        else
            ReadLanes<false>(pPlaces, pValues);
    }

private:
    static constexpr int kFractionMask = (1 << kFractionBits) - 1;
    static constexpr float kFractionScale = 1.0f / float(1 << kFractionBits);
    static float Fraction(uint32_t uPlace) { return float(int(uPlace) & kFractionMask) * kFractionScale; }

    // Two neighbouring samples at each of two places
    static TFloat4 LoadPairs(const float* pA, const float* pB)
    {
        double a, b;
        std::memcpy(&a, pA, sizeof a);
        std::memcpy(&b, pB, sizeof b);
        return std::bit_cast<TFloat4>(TDouble2{ a, b });
    }

    // Works as Read does, but on four places at a time, so kFrames must be a multiple of 4. Walk
    // blends values from both, so a change to one needs the same change in the other.
    template <bool bOneBand> void ReadLanes(const uint32_t* pPlaces, float* pValues) const
    {
        const TFloat4 vOffset = Splat4(m_fOffset);
        for (int k = 0; k < kFrames; k += 4) {
            TFloat4 avPairs[2];
            for (int j = 0; j < 2; ++j) {
                const uint32_t a = pPlaces[k + 2 * j] >> kFractionBits, b = pPlaces[k + 2 * j + 1] >> kFractionBits;
                const uint32_t ha = bOneBand ? 0 : a >> 10, hb = bOneBand ? 0 : b >> 10;
                const TFloat4 vBlend = bOneBand ? Splat4(m_aBlends[0])
                                                : TFloat4{ m_aBlends[ha], m_aBlends[ha], m_aBlends[hb], m_aBlends[hb] };
                const TFloat4 vLower = LoadPairs(m_apLower[ha] + a, m_apLower[hb] + b);
                const TFloat4 vUpper = LoadPairs(m_apUpper[ha] + a, m_apUpper[hb] + b);
                avPairs[j] = vLower + vBlend * (vUpper - vLower);
            }
            const TFloat4 vFirst = __builtin_shufflevector(avPairs[0], avPairs[1], 0, 2, 4, 6);
            const TFloat4 vSecond = __builtin_shufflevector(avPairs[0], avPairs[1], 1, 3, 5, 7);
            TInt4 vPlaces;
            std::memcpy(&vPlaces, pPlaces + k, sizeof vPlaces);
            // The mask clears the sign bit, so the signed conversion is right for the cycle's
            // second half too.
            const TFloat4 vBetween = __builtin_convertvector(vPlaces & kFractionMask, TFloat4) * kFractionScale;
            Store4(pValues + k, vFirst + vBetween * (vSecond - vFirst) - vOffset);
        }
    }

    const float* m_apLower[2];
    const float* m_apUpper[2];
    float m_aBlends[2];
    float m_fOffset;
    bool m_bOneBand;
};

struct VAVoice::Run
{
    ValuePair m_Cycles; // per frame
    ValuePair m_Sync;   // how much faster the wave is than its master; 1: no sync
    float m_fSymmetry;
    bool m_bSymmetric;
};

void VAVoice::reset(float fSampleRate, const NoiseTable* pNoises, VXRandomnessSource& random)
{
    m_fSampleRate = fSampleRate;
    for (int s = 0; s < kQuasarSources; ++s) {
        m_aNoises[s].reset(fSampleRate, pNoises[s], random);
        m_aFirstBlock[s] = true;
    }
}

void VAVoice::Start(int iSource, float fPhase, VXRandomnessSource& random)
{
    for (Oscillator& oscillator : m_aOscillators[iSource]) {
        // A phase of 1 or more asks for a random one, drawn for each oscillator separately.
        const float f = fPhase < 1.0f ? fPhase : random.Uniform();
        oscillator.m_uPhase = oscillator.m_uMaster = uint32_t(f * kPhaseUnits);
        // 0 lies outside the clamped symmetries and means that no cycle has begun: Walk then takes
        // the block's symmetry at once.
        oscillator.m_fSymmetry = 0.0f;
        oscillator.m_pWave = nullptr;
    }
}

// The curves meet at counts of 2 and 8: the gain is 1 for one oscillator, 0.5 for 2, 0.42 for 8
// and 0.36 for 16. Each flattens towards its end, so 1.5 gives 0.25 * 1 + 0.75 * 0.5 = 0.625.
float VAVoice::getGainCompensation(float fCount)
{
    const auto Mix = [](float fFrom, float fTo, float fWay) {
        const float a = (1.0f - fWay) * (1.0f - fWay);
        return a * fFrom + (1.0f - a) * fTo;
    };
    if (fCount < 2.0f)
        return Mix(1.0f, 0.5f, fCount - 1.0f);
    return fCount < 8.0f ? Mix(0.5f, 0.42f, (fCount - 2.0f) / 6.0f) : Mix(0.42f, 0.36f, (fCount - 8.0f) / 8.0f);
}

// Level of oscillator i when there are fCount
static float NormalShare(int i, float fCount) { return std::clamp(fCount + 0.000001f - float(i), 0.0f, 1.0f); }

// A wide count of 4 needs five oscillators, because the pairs are 1 with 2 and 3 with 4, while 0
// is the centre, silent at that count.
static int UpToOdd(float f) { return int(std::ceil(f)) | 1; }

// In a wide unison the centre is there at odd counts, and each pair fades in from an odd count to the next even one
static float WideShare(int i, float fCount)
{
    // For oscillators 3 and 4 the odd count is 3, so at a count of 3.25 they have 0.25 while the
    // centre has 0.75.
    if (i > 0)
        return std::clamp(fCount - float((i - 1) | 1), 0.0f, 1.0f);
    const float fWhole = std::floor(fCount), fRest = fCount - fWhole;
    return int(fWhole) & 1 ? 1.0f - fRest : fRest;
}

void VAVoice::processOscillators(int iSource, const Settings& settings, float* pLeft, float* pRight,
                                 VXRandomnessSource& random)
{
    const bool bFirst = std::exchange(m_aFirstBlock[iSource], false);
    if (bFirst)
        Start(iSource, settings.m_fPhase, random);
    Unison& unison = m_aUnisons[iSource];
    const float* const pPans = pRight ? settings.m_Spread.m_pPans : nullptr;
    if (!bFirst && unison.m_Spread.m_pPans == pPans && unison.m_bWide == settings.m_bWide)
        return AddOscillators(iSource, settings, pLeft, pRight);
    const Unison old = std::exchange(unison, { settings.m_Spread, settings.m_bWide });
    // In mono the pans are kept as null, as in the comparison above. Otherwise each mono block
    // with pans would look like a change of unison and be cross-faded.
    unison.m_Spread.m_pPans = pPans;
    if (bFirst)
        return AddOscillators(iSource, settings, pLeft, pRight);

    // Another kind of unison takes over within a block
    Oscillator aOscillators[kMaxUnison];
    // Both passes must start from the same phases. The copy is put back before the second one, so
    // the oscillators move on by one block and not by two.
    std::copy_n(m_aOscillators[iSource], kMaxUnison, aOscillators);
    Settings part = settings;
    part.m_Spread = old.m_Spread;
    part.m_bWide = old.m_bWide;
    part.m_Gain = settings.m_Gain * kFadesOut;
    AddOscillators(iSource, part, pLeft, pRight);
    std::copy_n(aOscillators, kMaxUnison, m_aOscillators[iSource]);
    part = settings;
    part.m_Gain = settings.m_Gain * kFadesIn;
    AddOscillators(iSource, part, pLeft, pRight);
}

void VAVoice::AddOscillators(int iSource, const Settings& settings, float* pLeft, float* pRight)
{
    if (!settings.m_pWave || settings.m_pWave->getNumFrames() < SynthWaveform::kSynthFrames)
        return;

    const bool bWide = settings.m_bWide;
    const ValuePair detune = bWide ? settings.m_Detune * settings.m_Detune : settings.m_Detune;
    const float fCount = std::max(settings.m_Count.m_fStart, settings.m_Count.m_fEnd);
    const int iCount = std::min(bWide ? UpToOdd(fCount) : int(fCount + 0.999999f), kMaxUnison);
    ValuePair gain = settings.m_Gain * (0.39f * 0.5f);
    if (bWide)
        gain = gain * ValuePair{ getGainCompensation(settings.m_Count.m_fStart),
                                 getGainCompensation(settings.m_Count.m_fEnd) };
    gain = { std::clamp(gain.m_fStart, 0.0f, 1.0f), std::clamp(gain.m_fEnd, 0.0f, 1.0f) };

    // Sync spans four octaves: 0.25 gives a ratio of 2, and 1 gives 16. A setting of 0 gives
    // exactly 1, which Walk tests for to leave sync out.
    const auto SyncRatio = [](float f) { return f != 0.0f ? ExactExp2(4.0f * f) : 1.0f; };
    const ValuePair sync = { SyncRatio(settings.m_Sync.m_fStart), SyncRatio(settings.m_Sync.m_fEnd) };
    const auto Limit = [](float fRatio, float fCycles) { // else the wave's first harmonic would alias
        // At 48000 Hz, a 5000 Hz oscillator has 0.104 cycles per frame, so a ratio of 16 is
        // lowered to 4.32.
        return std::max(std::min(fRatio, 0.45f / fCycles), 1.0f);
    };
    Run run;
    // The symmetry isn't ramped: the block aims for its end value. 0.5 is set exactly when the
    // setting is near it and at rest, as BandReader and Walk compare with that number.
    run.m_fSymmetry = std::clamp(settings.m_Symmetry.m_fEnd, 0.025f, 0.975f);
    run.m_bSymmetric =
        std::abs(run.m_fSymmetry - 0.5f) < 0.0001f && settings.m_Symmetry.m_fStart == settings.m_Symmetry.m_fEnd;
    if (run.m_bSymmetric)
        run.m_fSymmetry = 0.5f;

    // Oscillators fade out towards the highest frequency and below 25 Hz
    const float fHighest = std::min(0.5f * m_fSampleRate, 15000.0f);
    const auto EdgeGain = [=](float fHz) {
        if (fHz > fHighest - 1000.0f)
            return std::max((fHighest - fHz) * 0.001f, 0.0f);
        return std::min(fHz * 0.04f, 1.0f);
    };
    const auto Ratio = [&](int i, float fDetune) {
        const Spread& spread = settings.m_Spread;
        return spread.m_pRatios ? spread.m_pRatios[i] * (1.0f - fDetune) + spread.m_pDetunedRatios[i] * fDetune : 1.0f;
    };
    for (int i = 0; i < iCount; ++i) {
        ValuePair hz = { settings.m_Hz.m_fStart * Ratio(i, detune.m_fStart),
                         settings.m_Hz.m_fEnd * Ratio(i, detune.m_fEnd) };
        // The negated test skips NaN too. An oscillator is left out if both ends reach the limit;
        // with one end below it, the gain ramps to or from 0. A skipped one keeps its phase.
        if (!(hz.m_fStart > 0.0f && hz.m_fEnd > 0.0f && std::min(hz.m_fStart, hz.m_fEnd) < fHighest))
            continue;
        ValuePair mine = gain * ValuePair{ EdgeGain(hz.m_fStart), EdgeGain(hz.m_fEnd) };
        const auto Share = bWide ? WideShare : NormalShare;
        mine = mine * ValuePair{ Share(i, settings.m_Count.m_fStart), Share(i, settings.m_Count.m_fEnd) };

        hz = { std::min(hz.m_fStart, fHighest), std::min(hz.m_fEnd, fHighest) };
        run.m_Cycles = hz * (1.0f / m_fSampleRate);
        run.m_Sync = { Limit(sync.m_fStart, run.m_Cycles.m_fStart), Limit(sync.m_fEnd, run.m_Cycles.m_fEnd) };
        BandReader reader(*settings.m_pWave, run.m_Cycles.m_fStart * run.m_Sync.m_fStart, run.m_fSymmetry);
        float aValues[kFrames];
        Oscillator& oscillator = m_aOscillators[iSource][i];
        Walk(oscillator, run, reader, aValues);
        const SynthWaveform* const pOld = std::exchange(oscillator.m_pWave, settings.m_pWave);
        if (pOld && pOld != settings.m_pWave) {
            // The old wave may be gone, so its last value fades into the new one: fast, or high notes would thump
            const float fFrames = std::min(float(kFrames), 0.125f / (run.m_Cycles.m_fStart * run.m_Sync.m_fStart));
            // At 1/128 cycle per frame without sync the fade takes 16 frames, if the block has as
            // many: the old value has a share of 15/16 in the first frame and 1/16 in the
            // fifteenth.
            for (int k = 0; float(k + 1) < fFrames; ++k)
                aValues[k] += (1.0f - float(k + 1) / fFrames) * (oscillator.m_fValue - aValues[k]);
        }
        oscillator.m_fValue = aValues[kFrames - 1];

        const auto Add = [&](float* pOut, float fShare) {
            const float fGain = mine.m_fStart * fShare, fStep = (mine.m_fEnd * fShare - fGain) / float(kFrames);
            for (int k = 0; k < kFrames; ++k)
                pOut[k] += aValues[k] * (fGain + float(k) * fStep);
        };
        if (!pRight) {
            Add(pLeft, settings.m_aSides[0]);
        } else {
            const float fPan = settings.m_Spread.m_pPans ? settings.m_Spread.m_pPans[i] : 0.5f;
            Add(pLeft, 2.0f * (1.0f - fPan) * settings.m_aSides[0]);
            Add(pRight, 2.0f * fPan * settings.m_aSides[1]);
        }
    }
}

// The place in the wave at a phase, when the wave's first half takes fSymmetry of the cycle
struct PhaseToPlace
{
    explicit PhaseToPlace(float fSymmetry)
        : m_fSymmetry(fSymmetry), m_fFirst(0.5f / fSymmetry), m_fSecond(0.5f / (1.0f - fSymmetry))
    {}
    uint32_t operator()(uint32_t uPhase) const
    {
        // A float holds 24 bits exactly, so the lowest 8 are dropped. With a symmetry of 0.25,
        // phase 0.125 gives place 0.25, and phase 0.625 gives 0.75.
        const float f = float(int(uPhase >> 8)) * 0x1p-24f;
        const float fPlace = f < m_fSymmetry ? f * m_fFirst : 0.5f + (f - m_fSymmetry) * m_fSecond;
        // The limit is the largest float below 1. A place rounded up to 1 would be shifted out of
        // the 32 bits and become 0, the start of the wave.
        return uint32_t(int(std::min(fPlace, 0x1.fffffep-1f) * 0x1p24f)) << 8;
    }
    float m_fSymmetry, m_fFirst, m_fSecond;
};

void VAVoice::Walk(Oscillator& oscillator, const Run& run, BandReader& reader, float* pValues) const
{
    uint32_t aPlaces[kFrames];
    const float fStart = run.m_Cycles.m_fStart * kPhaseUnits;
    const float fGrowth = (run.m_Cycles.m_fEnd - run.m_Cycles.m_fStart) * (kPhaseUnits / float(kFrames));
    const int64_t iStep = int64_t(fStart), iGrowth = int64_t(std::lrint(fGrowth));
    const uint32_t uFirst = oscillator.m_uPhase;
    const bool bSync = run.m_Sync.m_fStart != 1.0f || run.m_Sync.m_fEnd != 1.0f;

    // The short way also needs the running cycle to be symmetric or not yet begun. Any other cycle
    // has to end with its own symmetry in the loop below.
    if (!bSync && run.m_bSymmetric && (oscillator.m_fSymmetry == 0.5f || oscillator.m_fSymmetry == 0.0f)) {
        // The phase at frame k is the sum of k steps, each larger by uGrowth than the one before:
        // for k = 3, three steps and three growths. Unsigned wrapping drops whole cycles and also
        // handles a negative growth.
        const uint32_t uStep = uint32_t(iStep), uGrowth = uint32_t(iGrowth);
        for (uint32_t k = 0; k < kFrames; ++k)
            aPlaces[k] = uFirst + k * uStep + (k * (k - 1) / 2) * uGrowth;
        reader.ReadBlock(aPlaces, pValues);
        oscillator.m_uPhase = oscillator.m_uMaster = uFirst + kFrames * uStep + (kFrames * (kFrames - 1) / 2) * uGrowth;
        oscillator.m_fSymmetry = 0.5f;
        return;
    }

    // A new symmetry begins with the next cycle, because a change within one would be a jump
    const PhaseToPlace next(run.m_fSymmetry);
    PhaseToPlace now(oscillator.m_fSymmetry == 0.0f ? run.m_fSymmetry : oscillator.m_fSymmetry);
    struct Restart
    {
        int m_iFrame;
        float m_fShare;     // part of the frame before the restart
        uint32_t m_uBefore; // place in the wave just before the restart
    };
    Restart aRestarts[kFrames];
    int iRestarts = 0;
    // Held in 64 bits, so that the end of a cycle shows in bit 32 instead of being lost.
    uint64_t uPhase = uFirst, uMaster = oscillator.m_uMaster;
    for (int k = 0; k < kFrames; ++k) {
        const uint64_t uStep = uint64_t(iStep + k * iGrowth);
        if (!bSync) {
            aPlaces[k] = now(uint32_t(uPhase));
            uPhase += uStep;
        } else {
            const float fRatio =
                run.m_Sync.m_fStart + float(k) * (run.m_Sync.m_fEnd - run.m_Sync.m_fStart) / float(kFrames);
            uMaster += uStep;
            if (uMaster >> 32) {
                uMaster &= 0xffffffffu;
                // uMaster is now the part of the step past the cycle's end. With a step of 0.1
                // cycle and 0.025 past the end, 0.75 of the frame lies before the restart.
                const float fBefore = 1.0f - float(uMaster) / float(uStep);
                const uint64_t uLast = uPhase + uint64_t(fRatio * fBefore * float(uStep));
                aRestarts[iRestarts++] = { k, fBefore, (uLast >> 32 ? next : now)(uint32_t(uLast)) };
                now = next;
                uPhase = uint64_t(fRatio * float(uMaster));
            } else {
                uPhase += uint64_t(fRatio * float(uStep));
            }
        }
        if (uPhase >> 32) {
            uPhase &= 0xffffffffu;
            now = next;
        }
        if (bSync)
            aPlaces[k] = now(uint32_t(uPhase));
    }
    reader.ReadBlock(aPlaces, pValues);
    // With 0.8 just before the restart, -0.4 after it and a share of 0.75, the frame becomes 0.5,
    // which softens the jump.
    for (int i = 0; i < iRestarts; ++i) {
        float& fValue = pValues[aRestarts[i].m_iFrame];
        fValue += aRestarts[i].m_fShare * (reader.Read(aRestarts[i].m_uBefore) - fValue);
    }
    oscillator.m_uPhase = uint32_t(uPhase);
    // Without sync the master follows the phase, so both are in step when sync is turned on.
    oscillator.m_uMaster = uint32_t(bSync ? uMaster : uPhase);
    // A cycle cut by the block's end goes on in the next block with the symmetry it began with.
    oscillator.m_fSymmetry = now.m_fSymmetry;
}
}
