/*
 * Turns a voicing into three filter chains, with a waveshaper behind each of the first two, and
 * runs the sound through them. FollowGain and AmpPresence only calculate: one writes into a
 * voicing, the other returns a single filter stage, and both results belong in the arguments of
 * Set. Set spreads them over the chains and remembers where the tone stack sits. Process then
 * visits the nodes in order and puts the tone stack in at that place.
 */
#include "effects/amps/AmpPreamp.h"
#include "dsp/Units.h"
#include "framework/Interpolator.h"
#include <cmath>

inline namespace vxdsp {

// The number of points comes from x alone, so y must have at least as many.
static float Curve(std::span<const float> x, std::span<const float> y, float f)
{
    return CInterpolator::GetInterpolatedValue(x.data(), y.data(), int(x.size()), f);
}

// Only the values that a follower targets change; the rest of the voicing stays as the caller
// filled it. If two followers have the same target, the later one wins.
void FollowGain(std::span<const TAmpFollower> followers, float fKnob, TAmpVoicing& voicing)
{
    static constexpr float kKnob[] = { 0.0f, 3.3f, 6.6f, 10.0f };
    for (const TAmpFollower& follower : followers) {
        const float f = Curve(kKnob, follower.m_aValues, fKnob);
        switch (const long lTarget = follower.m_lTarget) {
        case TAmpFollower::kNothing: break;
        case TAmpFollower::kGain1:
        case TAmpFollower::kGain2:
        case TAmpFollower::kGain3: voicing.m_aStages[lTarget - TAmpFollower::kGain1].m_fGaindB = f; break;
        case TAmpFollower::kOutput: voicing.m_fOutputdB = f; break;
        default:
            // The frequencies are tested first because their targets lie above the gains.
            // kBandGain is 5 and kBandFreq 14, so target 7 is the gain of band 2 and target 16 its
            // frequency.
            if (lTarget >= TAmpFollower::kBandFreq)
                voicing.m_aBands[lTarget - TAmpFollower::kBandFreq].m_fFreq = f;
            else
                voicing.m_aBands[lTarget - TAmpFollower::kBandGain].m_fGaindB = f;
        }
    }
}

TChainStage AmpPresence(EAmpPresence ePresence, float fKnob)
{
    static constexpr float kBright[] = { -1.0f, -0.6f, -0.2f, 0.2f, 0.6f, 1.0f },
                           kBrightGain[] = { 0.0f, 1.5f, 4.5f, 8.0f, 13.5f, 24.0f },
                           kBrightQ[] = { 0.27f, 0.27f, 0.27f, 0.3f, 0.43f, 1.4f };
    static constexpr float kWide[] = { -1.0f, -0.5f, 0.0f, 0.5f, 1.0f },
                           kWideFreq[] = { 4850.0f, 1420.0f, 907.0f, 670.0f, 500.0f },
                           kWideGain[] = { -24.0f, -7.5f, -4.0f, -1.0f, 0.0f };
    switch (ePresence) {
    case EAmpPresence::Bell: return { eBQPeak, 8700.0f, 0.23f, 5.0f * fKnob, 1.0f, true };
    case EAmpPresence::Bright:
        return { eBQPeak, 7600.0f, Curve(kBright, kBrightQ, fKnob), Curve(kBright, kBrightGain, fKnob), 1.0f, true };
    case EAmpPresence::Shelf: {
        // Runs from 1 with the knob at -1 to 0 with the knob at 1. The square makes the cut grow
        // slowly at first: 0 dB at 1, -5 dB in the middle and -20 dB at -1.
        const float fLess = 0.5f - 0.5f * fKnob;
        return { eBQHighShelf2, 3100.0f, 0.96f, -20.0f * fLess * fLess, 1.0f, true };
    }
    case EAmpPresence::Wide:
        return { eBQHighShelf2, Curve(kWide, kWideFreq, fKnob), 0.5f, Curve(kWide, kWideGain, fKnob), 1.0f, true };
    // An inactive stage, which makes ApplyStages switch the filter off.
    default: return {};
    }
}

static TChainStage HighPass(const TAmpVoicing::TStage& stage)
{
    // The level travels with the high pass. That is why even a stage without a high pass has to be
    // active: it becomes a peak of 0 dB, which changes nothing but the level.
    const float fLevel = GainFromDb(stage.m_fGaindB);
    switch (stage.m_eHighPass) {
    case EAmpHighPass::FirstOrder: return { eBQHighPass1, stage.m_fHighPassHz, 0.7f, 0.0f, fLevel, true };
    case EAmpHighPass::Soft: return { eBQHighPass, stage.m_fHighPassHz, 0.5f, 0.0f, fLevel, true };
    case EAmpHighPass::Steep: return { eBQHighPass, stage.m_fHighPassHz, 0.7f, 0.0f, fLevel, true };
    default: return { eBQPeak, 1000.0f, 0.7f, 0.0f, fLevel, true }; // flat
    }
}

void PrepareAmpShaper(CWaveShaper& shaper, float fFs)
{
    shaper.SetOversampling(fFs < 80000.0f ? 2 : 1);
    shaper.SetKeepsLatency(fFs < 80000.0f);
}

CAmpPreamp::CAmpPreamp(CProcData& procData, long lChannels)
    : m_lChannels(lChannels), m_ToneStack(procData, lChannels),
      m_aChains{
          { int(lChannels), kStages, procData, true, false },
          { int(lChannels), kStages, procData, true, false },
          { int(lChannels), kStages, procData, true, false },
      },
      m_aShapers{ CWaveShaper(procData), CWaveShaper(procData) }
{
    // Switched-off stages agree with the default entries of m_aaApplied, so the comparison in
    // ApplyStages is right from the first call of Set on.
    for (CBiquadChain& chain : m_aChains)
        ClearStages(chain);
    for (CWaveShaper& shaper : m_aShapers)
        PrepareAmpShaper(shaper, procData.m_fFs);
}

void CAmpPreamp::Set(const TAmpVoicing& voicing, const TChainStage& presence)
{
    m_eToneStack = voicing.m_eToneStack;
    for (int c = 0; c < 3; ++c) {
        TChainStage aStages[kStages];
        // Stage 0 is the high pass, 1 to 9 are the bands and 10 is the presence. A band has the
        // same index in all three chains. Where it doesn't belong, its stage stays inactive, so a
        // band that moves to another place is switched off at the old one.
        aStages[0] = HighPass(voicing.m_aStages[c]);
        for (int b = 0; b < TAmpVoicing::kBands; ++b)
            if (const TAmpVoicing::TBand& band = voicing.m_aBands[b]; band.m_bOn && int(band.m_ePlace) == c)
                aStages[1 + b] = { band.m_eType, band.m_fFreq, band.m_fQ, band.m_fGaindB, 1.0f, true };
        if (c == 2)
            aStages[kStages - 1] = presence;
        ApplyStages(m_aChains[c], aStages, m_aaApplied[c]);
        // There are only two shapers; the curve and shape of the third stage are ignored.
        if (c < 2) {
            m_aShapers[c].SetType(voicing.m_aStages[c].m_eCurve);
            m_aShapers[c].SetShape(voicing.m_aStages[c].m_fShape);
        }
    }
}

void CAmpPreamp::SetGlideTime(float fMilliseconds)
{
    for (CBiquadChain& chain : m_aChains)
        for (int i = 0; i < kStages; ++i)
            chain.SetGlideTime(-1, i, fMilliseconds);
}

void CAmpPreamp::Reset()
{
    m_ToneStack.Reset();
    for (CBiquadChain& chain : m_aChains)
        chain.Reset();
    for (CWaveShaper& shaper : m_aShapers)
        shaper.Reset();
}

// Runs a node, and makes its outputs the inputs of the next one
void CAmpPreamp::Run(CGen& node, float* const*& ppInputs, float* const* ppOutputs)
{
    for (long c = 0; c < m_lChannels; ++c) {
        node.SetInput(c, ppInputs[c]);
        node.SetOutput(c, ppOutputs[c]);
    }
    node.Process();
    // The reference changes the pointer in Process, so every node after the first works in place
    // on the outputs.
    ppInputs = ppOutputs;
}

void CAmpPreamp::Process(float* const* ppInputs, float* const* ppOutputs)
{
    // -1 matches no chain and leaves the tone stack out. Otherwise the number of the place equals
    // the index of the chain that it follows, except for Before, which is 0 and comes ahead of
    // chain 0.
    const int iToneStack = m_ToneStack.GetUsed() ? int(m_eToneStack) : -1;
    if (iToneStack == int(EAmpPlace::Before))
        Run(m_ToneStack, ppInputs, ppOutputs);
    for (int c = 0; c < 3; ++c) {
        Run(m_aChains[c], ppInputs, ppOutputs);
        // With Between the order is chain 0, shaper 0, chain 1, tone stack, shaper 1, chain 2. The
        // test for c > 0 keeps a tone stack at Before from running twice.
        if (c == iToneStack && c > 0)
            Run(m_ToneStack, ppInputs, ppOutputs);
        if (c < 2)
            Run(m_aShapers[c], ppInputs, ppOutputs);
    }
}

void CAmpPreamp::TickleMemory()
{
    m_ToneStack.TickleMemory();
    for (CBiquadChain& chain : m_aChains)
        chain.TickleMemory();
}
}
