/*
 * Adds a room to a stereo block in place. The parameters become one TSettings; the planner gets
 * its room part, and the worker renders the wet sound into m_aWet. This is then scaled by a gate
 * that listens to the dry input, held back by the predelay, coloured by two shelves and mixed with
 * the input. reset has to come first, since it builds the network that rest and process use. After
 * reset or rest, m_bFresh makes the next block take its settings without gliding.
 */
#include "quasar/audio/effects/AmbienceReverb.h"
#include "dsp/FastMath.h"
#include "framework/Smoothing.h"
#include "quasar/ControlScales.h"
#include "quasar/ParamIDs.h"
#include "quasar/PresetInterface.h"
#include "quasar/audio/effects/Silence.h"
#include <algorithm>
#include <bit>

namespace QuasarAudioLib2 {

static constexpr float kLongestPredelay = 0.5f, kPredelayFade = 0.025f; // seconds

// The planner is handed the worker and the right predelay copies the left one, so the worker and
// the left predelay have to be declared, and thereby constructed, first.
AmbienceReverb::Network::Network(float fSampleRate)
    : m_Worker(fSampleRate), m_Planner(fSampleRate, m_Worker),
      m_PredelayLeft(long(kLongestPredelay * fSampleRate), long(kPredelayFade * fSampleRate), CDelayFade::kEqualPower),
      m_PredelayRight(m_PredelayLeft)
{}

void AmbienceReverb::reset(float fSampleRate)
{
    if (!m_pNetwork || fSampleRate != m_fSampleRate) {
        m_pNetwork = std::make_unique<Network>(fSampleRate);
        m_fSampleRate = fSampleRate;
    } else
        m_pNetwork->m_Worker.clear();
    m_iSilent = 0;
    m_vPeak = m_vEnvelope = TFloat4{};
    m_LowShelf.Reset();
    m_HighShelf.Reset();
    // Stands after the network is made, because rest uses m_pNetwork, which is null before the
    // first reset.
    rest();
}

void AmbienceReverb::rest()
{
    m_bFresh = true;
    for (CSoftGlide* pGlide : { &m_Dry, &m_Direct, &m_Cross, &m_Gate })
        pGlide->Reset();
    m_pNetwork->m_PredelayLeft.Reset();
    m_pNetwork->m_PredelayRight.Reset();
}

void AmbienceReverb::process(float* pLeft, float* pRight, int iFrames, const SProcessParams& params, float, double)
{
    const auto frequency = [&](int iParam) { return HzOfControl(Param(iParam, params)); };
    // In milliseconds, 1.5 to 2.5 times as long as the parameter shows: existing sounds were made with these times, so
    // they stay
    const auto gateTime = [&](int iParam) {
        return 10.0f + 1490.0f * (0.01f + 0.0745f * SecondsOfControl(Param(iParam, params)));
    };
    const auto decayRatio = [&](int iParam) { return 0.1f * std::exp2(5.3219281f * Param(iParam, params)); }; // to 4
    const auto shelfGain = [&](int iParam) { return -18.0f + 24.0f * Param(iParam, params); };

    TSettings s;
    const float fQuality = std::min(SettingValue(kFxAcoQual), m_pPreset->getMobixAcousticReverbMaxQuality());
    const float fVariation = SettingValue(kFxAcoVar);
    // Rounds to whole pairs, 1 to 64: a quality of 0.5 gives 1 + 31.5 + 0.5 = 33.
    s.m_Room.m_iPairs = int(1.0f + 63.0f * fQuality + 0.5f);
    s.m_Room.m_iSeed = int(3966889.0f * (1.0f - fVariation) + 8334647.0f * fVariation);
    s.m_Room.m_fSize = 12.0f * std::exp2(4.0f * SettingValue(kFxAcoSize));
    s.m_fPredelay = 0.025f * SecondsOfControl(Param(kFxAcoPreDe, params));
    s.m_fWidth = Param(kFxAcoWidth, params);
    const float fGate = Param(kFxAcoGtAm, params);
    s.m_fGate = 0.5f * fGate * fGate;
    s.m_fGateAttack = gateTime(kFxAcoGtAt);
    s.m_fGateRelease = gateTime(kFxAcoGtRel);
    s.m_Room.m_fTime = 100.0f + 995.0f * SecondsOfControl(Param(kFxAcoTime, params));
    s.m_Room.m_fDiffusion = 10.0f * std::exp2(10.965784f * Param(kFxAcoDiffu, params)); // 10 Hz to 20 kHz
    s.m_fLowCorner = frequency(kFxAcoEqLoF);
    s.m_fLowGain = shelfGain(kFxAcoEqLoG);
    s.m_fHighCorner = frequency(kFxAcoEqHiF);
    s.m_fHighGain = shelfGain(kFxAcoEqHiG);
    s.m_fMix = Param(kFxAcoMix, params);
    s.m_Room.m_fLowCorner = frequency(kFxAcoDmpLF);
    s.m_Room.m_fLowTime = decayRatio(kFxAcoDmpLA);
    s.m_Room.m_fHighCorner = frequency(kFxAcoDmpHF);
    s.m_Room.m_fHighTime = decayRatio(kFxAcoDmpHA);
    process(s, iFrames, pLeft, pRight);
}

void AmbienceReverb::process(const TSettings& s, int iFrames, float* pLeft, float* pRight)
{
    Network& network = *m_pNetwork;
    float *const pWetLeft = m_aWet[0], *const pWetRight = m_aWet[1];
    network.m_Planner.Set(s.m_Room);
    if (m_bFresh)
        network.m_Planner.snap();
    for (int i = 0; i < iFrames; ++i) {
        pLeft[i] = KeptSample(pLeft[i]);
        pRight[i] = KeptSample(pRight[i]);
    }
    const bool bSilent = IsSilent(pLeft, pRight, iFrames);
    // m_iSilent is measured ahead of the predelay, hence the longest predelay on top of the
    // worker's gap: 24000 frames at 48 kHz. The buffers keep their silent input. The count
    // survives rest, so silent blocks go on leaving here until a sound comes in.
    if (bSilent && m_iSilent > network.m_Worker.getLongestGap() + int(kLongestPredelay * m_fSampleRate)) {
        network.m_Planner.snap();
        return rest();
    }
    network.m_Worker.process(iFrames, pLeft, pRight, pWetLeft, pWetRight);
    m_iSilent = bSilent && IsSilent(pWetLeft, pWetRight, iFrames) ? m_iSilent + iFrames : 0;
    network.m_Planner.tick(iFrames);
    // Has to see the dry input before the mix below overwrites it.
    Gate(s, iFrames, pLeft, pRight);

    const auto predelay = [&](CFadingDelay& delay, float* pWet) {
        delay.SetDelay(long(m_fSampleRate * s.m_fPredelay));
        delay.Write(pWet, iFrames);
        delay.ReadWritten(pWet, iFrames);
    };
    predelay(network.m_PredelayLeft, pWetLeft);
    predelay(network.m_PredelayRight, pWetRight);

    m_LowShelf.Set(s.m_fLowCorner, s.m_fLowGain, m_fSampleRate, m_bFresh);
    m_HighShelf.Set(s.m_fHighCorner, s.m_fHighGain, m_fSampleRate, m_bFresh);
    m_LowShelf.Process(pWetLeft, pWetRight, iFrames);
    m_HighShelf.Process(pWetLeft, pWetRight, iFrames);
    // Cleared only now, since the planner and both shelves had to see it first.
    m_bFresh = false;

    const float fWeight = SmoothingWeight(5.0f, m_fSampleRate);
    alignas(32) float aDry[kQuasarBlock], aDirect[kQuasarBlock], aCross[kQuasarBlock];
    const auto glide = [&](CSoftGlide& gain, float fTarget, float* pValues) {
        if (!gain.Run(fTarget, fWeight, pValues, iFrames))
            std::fill_n(pValues, iFrames, gain.Value());
    };
    // The squares of the three gains add up to 1: 1 - mix for the dry sound, and mix split between
    // direct and crossed wet sound. A width of 0 makes both parts equal, so left and right get the
    // same wet sound; with 1 nothing crosses.
    glide(m_Dry, std::sqrt(1.0f - s.m_fMix), aDry);
    glide(m_Direct, std::sqrt((0.5f + 0.5f * s.m_fWidth) * s.m_fMix), aDirect);
    glide(m_Cross, std::sqrt((0.5f - 0.5f * s.m_fWidth) * s.m_fMix), aCross);
    for (int i = 0; i < iFrames; ++i) {
        pLeft[i] = aDry[i] * pLeft[i] + aDirect[i] * pWetLeft[i] + aCross[i] * pWetRight[i];
        pRight[i] = aDry[i] * pRight[i] + aCross[i] * pWetLeft[i] + aDirect[i] * pWetRight[i];
    }
}

// The quieter the input, the quieter the room
void AmbienceReverb::Gate(const TSettings& s, int iFrames, const float* pLeft, const float* pRight)
{
    const TFloat4 vAttack = Splat4(SmoothingWeight(s.m_fGateAttack, m_fSampleRate)),
                  vRelease = Splat4(SmoothingWeight(s.m_fGateRelease, m_fSampleRate));
    alignas(32) float aLevels[2][kQuasarBlock];
    TFloat4 vPeak = m_vPeak, vEnvelope = m_vEnvelope;
    for (int i = 0; i < iFrames; ++i) {
        const TFloat4 x = Abs4(TFloat4{ pLeft[i], pRight[i], 0.0f, 0.0f });
        // The peak jumps up with the input and falls slowly; the envelope then follows it with the
        // attack or the release time.
        vPeak = Max4(x, vPeak + 0.0026043057f * (x - vPeak)); // 20 ms at 44.1 kHz, as SmoothingWeight has it
        vEnvelope += (vPeak > vEnvelope ? vAttack : vRelease) * (vPeak - vEnvelope);
        aLevels[0][i] = vEnvelope[0];
        aLevels[1][i] = vEnvelope[1];
    }
    m_vPeak = vPeak;
    m_vEnvelope = vEnvelope;
    alignas(32) float aGate[kQuasarBlock];
    if (!m_Gate.Run(s.m_fGate, SmoothingWeight(5.0f, m_fSampleRate), aGate, iFrames)) {
        // Without a gate the wet sound stays as it is. The followers were updated and stored
        // before this, so a gate turned on later starts from the current level.
        if (s.m_fGate <= 0.0f)
            return;
        std::fill_n(aGate, iFrames, s.m_fGate);
    }
    for (int c = 0; c < 2; ++c)
        for (int i = 0; i < iFrames; i += 4) {
            // Multiplies by the level to the power of 2.737 times the gate: level 0.5 with gate
            // 0.5 gives 2^-1.37, about 0.39, and level 1 changes nothing. The floor of 1e-30 keeps
            // the logarithm finite in silence.
            const TFloat4 vLog = ExactLog2(Max4(Load4(aLevels[c] + i), Splat4(1e-30f)));
            Store4(m_aWet[c] + i, Load4(m_aWet[c] + i) * ExactExp2(2.737f * Load4(aGate + i) * vLog));
        }
}

// Offset for pole and zero, which lie from -1 to 1: the values that glide have to be positive
static constexpr float kAboveOne = 1.000002f;

// The first call needs bAtOnce, because m_aiValues holds nothing before it; m_bFresh sees to that.
// A new target during a glide starts from the values reached so far, and an unchanged one leaves a
// running glide alone.
void AmbienceReverb::GlidingShelf::Set(float fCorner, float fGainDb, float fSampleRate, bool bAtOnce)
{
    if (fCorner == m_fCorner && fGainDb == m_fGainDb && !bAtOnce)
        return;
    m_fCorner = fCorner;
    m_fGainDb = fGainDb;
    // Turns dB into a factor: 0.1661 is log2(10) / 20, so 6 dB gives about 2. The limit of 0.49
    // keeps the tangent away from half the sample rate, where it has no finite value.
    const float fGain = std::exp2(0.16609640f * fGainDb),
                fTan = std::tan(float(M_PI) * std::min(fCorner / fSampleRate, 0.49f));
    const Shelf<float> shelf =
        (m_eKind == kLow ? Shelf<float>::Low : Shelf<float>::High)(fGain, std::sqrt(fGain), fTan);
    const float aTargets[3] = { shelf.m_Gain, kAboveOne - shelf.m_Pole, shelf.m_Zero + kAboveOne };
    m_iFrames = bAtOnce ? 0 : std::max(int(0.023f * fSampleRate), 1);
    for (int k = 0; k < 3; ++k) {
        // The bits of positive floats, read as integers, have the same order as the floats, so
        // each value on the way lies between its start and its target.
        const int iTarget = std::bit_cast<int>(aTargets[k]);
        if (bAtOnce)
            m_aiValues[k] = iTarget;
        else
            m_aiSteps[k] = (iTarget - m_aiValues[k]) / m_iFrames;
    }
    if (bAtOnce)
        m_Now = shelf;
}

void AmbienceReverb::GlidingShelf::Step()
{
    --m_iFrames;
    for (int k = 0; k < 3; ++k)
        m_aiValues[k] += m_aiSteps[k];
    m_Now = { std::bit_cast<float>(m_aiValues[0]), kAboveOne - std::bit_cast<float>(m_aiValues[1]),
              std::bit_cast<float>(m_aiValues[2]) - kAboveOne };
}

void AmbienceReverb::GlidingShelf::Process(float* pLeft, float* pRight, int iFrames)
{
    float fLeft = m_fLeft, fRight = m_fRight;
    const auto run = [&](float f, float& fState, const Shelf<float>& s) {
        // One pole and one zero share a single state. A constant input settles at a gain of m_Gain
        // * (1 + m_Zero) / (1 - m_Pole).
        const float fNext = s.m_Gain * f + s.m_Pole * fState;
        const float fOut = fNext + s.m_Zero * fState;
        fState = fNext;
        return fOut;
    };
    int i = 0;
    for (; i < iFrames && m_iFrames > 0; ++i) {
        Step();
        pLeft[i] = run(pLeft[i], fLeft, m_Now);
        pRight[i] = run(pRight[i], fRight, m_Now);
    }
    const Shelf<float> now = m_Now;
    for (; i < iFrames; ++i) {
        pLeft[i] = run(pLeft[i], fLeft, now);
        pRight[i] = run(pRight[i], fRight, now);
    }
    m_fLeft = fLeft;
    m_fRight = fRight;
}

} // namespace QuasarAudioLib2
