/*
 * Makes an ensemble out of one sound by reading a single delay line at several moving positions.
 * Coefficients turns the settings into modulation depths, phase steps, a noise filter and mixer
 * levels. For each block OnProcess keeps a copy of the dry sound, writes a smoothed mono sum into
 * the line, lets MoveVoices work out a delay for every voice and frame, reads the voices and mixes
 * them with the dry sound. Reset returns the line, the oscillators and the noise to a fixed start.
 */
#include "effects/modulation/Ensemble.h"
#include "dsp/RangeCheck.h"
#include "dsp/Units.h"
#include "platform/SpeakerLayouts.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <cmath>
#include <stdexcept>

inline namespace vxdsp {

// Called within the initialiser of the base class, so that an unusable configuration throws before
// any member is built. More than two outputs need the speakers' angles.
static long CheckedOutputs(long lInputs, long lOutputs, float const* pfAngles)
{
    if (lInputs < 1 || lInputs > 2 || lInputs > lOutputs || (lOutputs > 2 && !pfAngles))
        throw std::invalid_argument("configuration issue");
    return lOutputs;
}

// m_fScale adapts depths given in samples to the sample rate: 1 at 44.1 and 48 kHz, 2 at 96 kHz, 4
// at 192 kHz. The line holds 0.1 s and a piece on top, which is more than the longest delay that
// MoveVoices allows.
CEnsemble::CEnsemble(float fFs, long lInputs, long lOutputs, long, float const* pfAngles)
    : CBasicFX(fFs, lInputs, CheckedOutputs(lInputs, lOutputs, pfAngles), nullptr, kPiece), m_ProcData(kPiece, fFs, 1L),
      m_Line(long(0.1f * fFs) + kPiece), m_Mixer(m_ProcData, kVoices + 3, unsigned(lOutputs), 30.0f, false),
      m_Delays(kVoices, kPiece), m_vSmooth(kPiece), m_fScale(std::max(std::round(fFs / 48000.0f), 1.0f))
{
    for (long v = 0; v < kVoices; ++v) {
        m_avDelay[v].Allocate(kPiece);
        m_avVoice[v].Allocate(kPiece);
        m_Delays.SetOutput(v, m_avDelay[v].data());
        m_Mixer.SetInput(v, m_avVoice[v].data());
    }
    // The mixer's inputs behind the voices carry the dry sound: left, right and their mean.
    // m_vDrySource selects among them for each output.
    for (int k = 0; k < 3; ++k) {
        m_avDry[k].Allocate(kPiece);
        m_Mixer.SetInput(kVoices + k, m_avDry[k].data());
    }
    if (lOutputs > 2) {
        m_pPanner = std::make_unique<CSurroundGain>(pfAngles, nullptr, lOutputs, false, true);
        m_pPanner->SetRadius(1.0f);
        m_pPanner->SetLfeLevel(0.0f);
        m_pPanner->SetCenterLevel(1.0f);
        m_pPanner->SetLevelMode(CSurroundGain::kFree);
    }
    // The part of the dry sound that each speaker gets
    for (long c = 0; c < lOutputs; ++c) {
        // The order of the tests matters. A single input goes to every speaker; with two, LFE
        // channels get nothing, speakers straight ahead or behind get the mean, and the sign of
        // the angle decides the rest. Plain stereo is treated as -30 and 30 degrees.
        const float fAngle = pfAngles && lOutputs > 2 ? pfAngles[c] : c == 0 ? -30.0f : 30.0f;
        m_vDrySource.push_back(lInputs == 1                                                     ? kLeft
                               : IsLFEChannel(fAngle) || fAngle > 360.0f                        ? kNone
                               : lOutputs > 2 && (fAngle == 0.0f || std::abs(fAngle) == 180.0f) ? kBoth
                               : fAngle < 0.0f                                                  ? kLeft
                                                                                                : kRight);
    }
    Reset();
}

long CEnsemble::Coefficients(const TSettings& s)
{
    CRangeCheck clamp;
    const float fWet = 0.01f * clamp(s.m_fMix, 0.0f, 100.0f), fVolume = GainFromDb(clamp(s.m_fVolume, -20.0f, 20.0f)),
                fVoices = clamp(s.m_fVoices, 1.0f, float(kVoices));
    const float aRates[] = { clamp(s.m_fRate1, 0.1f, 10.0f), clamp(s.m_fRate2, 0.1f, 10.0f) };
    // Depths are in samples: full intensity at 48 kHz gives 500, about 10 ms, and 200 for the
    // second oscillator.
    m_aDepth[0] = 5.0f * m_fScale * clamp(s.m_fIntensity1, 0.0f, 100.0f);
    m_aDepth[1] = 2.0f * m_fScale * clamp(s.m_fIntensity2, 0.0f, 100.0f);
    for (int k = 0; k < 2; ++k) {
        m_aStep[k] = double(aRates[k]) / double(m_fFs);
        // An oscillator without depth rests at phase 0 and starts from there once it gets depth
        // again.
        if (m_aDepth[k] == 0.0f)
            m_aPhase[k] = m_aStep[k] = 0.0;
    }

    // Noise through a band pass around the random rate. At a higher sample rate less of the noise lies in the band,
    // hence the power of m_fScale.
    const double dRate = clamp(s.m_fRandomRate, 1.0f, 10.0f), dIntensity = clamp(s.m_fRandomIntensity, 0.0f, 100.0f);
    const double K = 1.0 / std::tan(3.14159265358979 * dRate / double(m_fFs)), q = K / 7.51, a0 = K * K + q + 1.0;
    // The factor 2 to the power of -31 brings signed 32-bit random numbers into the range -1 to 1.
    m_Random.m_dIn = dIntensity / dRate * 200.0 * q / a0 * std::pow(double(m_fScale), 1.5) * 0x1p-31;
    m_Random.m_dBack1 = 2.0 * (1.0 - K * K) / a0;
    m_Random.m_dBack2 = 1.0 - 2.0 * q / a0;
    // Lifts the noise to a middle delay, because MoveVoices cuts off whatever falls below 0.
    m_Random.m_fOffset = m_fScale * float(dRate * dIntensity);

    const float fPhase = 0.01f * clamp(s.m_fPhase, -100.0f, 100.0f);
    const long lVoices = long(fVoices);
    // Four voices at a phase of 100 % span 0.75 cycles, which is a step of 0.25. Their offsets
    // become 0.25, 0.5, 0.75 and 0.
    float fStep = lVoices > 1 ? (1.0f - 1.0f / fVoices) * fPhase : 0.0f; // cycles from the first voice to the last
    fStep = (fStep < 0.0f ? fStep + 1.0f : fStep) / std::max(fVoices - 1.0f, 1.0f);
    for (long v = 0; v < kVoices; ++v)
        m_avOffset[v / 4][v % 4] = v < lVoices - 1 ? fStep * float(v + 1) : 0.0f; // the last has none: songs rely on it

    // The root of the number of voices offsets the growth in power when unlike voices add up: four
    // voices get half the level each. Volume applies to the voices alone, not to the dry sound.
    SetVoiceGains(fVoices, fWet * fVolume / std::sqrt(fVoices), 0.01f * clamp(s.m_fSpread, 0.0f, 200.0f));
    for (long c = 0; c < m_lNumOutputs; ++c)
        if (m_vDrySource[c] != kNone)
            m_Mixer.SetLevelForInOut(1.0f - fWet, unsigned(kVoices + m_vDrySource[c]), unsigned(c), 0.0f);
    return clamp.Status();
}

void CEnsemble::SetVoiceGains(float fVoices, float fLevel, float fSpread)
{
    for (long v = 0; v < kVoices; ++v) {
        const float fPlace = fVoices > 1.0f ? float(v) / (fVoices - 1.0f) - 0.5f : 0.0f; // from -0.5 to 0.5
        // These gains stay as they are for one output, or for a single voice in stereo.
        float aGains[16] = { 1.0f, 1.0f };
        if (m_pPanner) {
            m_pPanner->SetAzimuth(180.0f * fSpread * fPlace);
            m_pPanner->CalcSurroundGain(1.0f, aGains);
        } else if (m_lNumOutputs == 2 && fVoices > 1.0f) {
            // Four voices have the places -0.5, -0.17, 0.17 and 0.5. Without spread the outer ones
            // already sit entirely on one side; at a spread of 1 the first gets -0.5 and 1.5. The
            // two gains always add up to 1, and a negative one widens the image beyond the
            // speakers.
            aGains[0] = 0.5f + (1.0f + fSpread) * fPlace;
            aGains[1] = 1.0f - aGains[0];
        }
        for (long c = 0; c < m_lNumOutputs; ++c)
            m_Mixer.SetLevelForInOut(v < long(fVoices) ? fLevel * aGains[c] : 0.0f, unsigned(v), unsigned(c), 0.0f);
    }
}

void CEnsemble::Reset()
{
    m_Line.Clear();
    m_Mixer.Reset();
    m_aPhase[0] = m_aPhase[1] = 0.0;
    m_aLast[0] = m_aLast[1] = 0.0f;
    // Each lane has its own seed, so the voices wander differently, yet every run after a reset
    // repeats the same course.
    m_avSeed[0] = TUInt4{ 0, 1, 2, 3 };
    m_avSeed[1] = TUInt4{ 4, 5, 6, 7 };
    for (auto& av : m_aavNoise)
        av[0] = av[1] = TDouble4{};
    m_lWrite = 0;
    m_bStarts = true;
}

// The delay of each voice in every frame, four voices at a time
void CEnsemble::MoveVoices(long lFrames)
{
    const float fWeight = SmoothingWeight(52.1f, m_fFs), fMost = 0.1f * m_fFs - 4.0f;
    const float fDepth1 = m_aDepth[0], fDepth2 = m_aDepth[1];
    const TRandom random = m_Random;
    for (int g = 0; g < 2; ++g) {
        TFloat4* const pOut = m_Delays.Group(g, lFrames);
        TFloat4 v = m_avReached[g];
        TUInt4 vSeed = m_avSeed[g];
        TDouble4 y1 = m_aavNoise[g][0], y2 = m_aavNoise[g][1];
        for (long i = 0; i < lFrames; ++i) {
            // Phases are counted from the start of the block, so both groups of voices see the
            // same oscillators. m_aPhase moves on only after the two are done.
            const float fAt = float(int(i) + 1);
            TFloat4 d = fDepth1 * Triangle4(m_avOffset[g] + (float(m_aPhase[0]) + fAt * float(m_aStep[0]))) +
                        fDepth2 * Triangle4(m_avOffset[g] + (float(m_aPhase[1]) + fAt * float(m_aStep[1])));
            if (random.m_dIn != 0.0) {
                // A linear congruential generator per lane that relies on unsigned overflow
                // wrapping round.
                vSeed = vSeed * 1664525u + 1013904223u;
                const TDouble4 y = random.m_dIn * __builtin_convertvector(TInt4(vSeed), TDouble4) -
                                   random.m_dBack1 * y1 - random.m_dBack2 * y2;
                // Subtracting the value of two frames ago removes what is constant and what
                // alternates from frame to frame, which completes the band pass.
                d += __builtin_convertvector(y - y2, TFloat4) + random.m_fOffset;
                y2 = y1;
                y1 = y;
            }
            // A delay below 0 would ask for sound not yet written, and one above fMost would come
            // too close to the length of the line.
            d = Max4(Min4(d, Splat4(fMost)), TFloat4{});
            // Without this, the voices would glide from wherever they stood before the reset.
            if (m_bStarts && i == 0)
                v = d;
            pOut[i] = v += fWeight * (d - v);
        }
        m_avReached[g] = v;
        m_avSeed[g] = vSeed;
        m_aavNoise[g][0] = y1;
        m_aavNoise[g][1] = y2;
    }
    m_bStarts = false;
    for (int k = 0; k < 2; ++k) {
        m_aPhase[k] += m_aStep[k] * double(lFrames);
        // Keeping the phase between 0 and 1 preserves its precision when MoveVoices converts it to
        // float.
        m_aPhase[k] -= std::floor(m_aPhase[k]);
    }
    m_Delays.WriteOutputs(lFrames);
}

long CEnsemble::OnProcess(TProcessInfo* pInfo)
{
    const long lFrames = pInfo->m_lFrames;
    const auto uFrames = Vec::TLen(lFrames);
    const float* const pLeft = pInfo->m_ppInputs[0];
    // With one input this is the same buffer as pLeft.
    const float* const pRight = pInfo->m_ppInputs[m_lNumInputs - 1];
    if (!pLeft || !pRight || lFrames == 0)
        return lFrames;
    // The outputs may be the inputs
    Vec::Copy(pLeft, m_avDry[kLeft].data(), uFrames);
    float* const pSum = m_avDry[kBoth].data();
    if (m_lNumInputs == 2) {
        Vec::Copy(pRight, m_avDry[kRight].data(), uFrames);
        for (long i = 0; i < lFrames; ++i)
            pSum[i] = 0.5f * (pLeft[i] + pRight[i]);
    } else {
        Vec::Copy(pLeft, pSum, uFrames);
    }

    // Smooths the line's input a little, once for all voices
    float* const pSmooth = m_vSmooth.data();
    float x1 = m_aLast[0], x2 = m_aLast[1];
    for (long i = 0; i < lFrames; ++i) {
        const float x = pSum[i];
        // The weights add up to 1, so a steady level passes unchanged. The last two inputs are
        // carried over in m_aLast to join the blocks.
        pSmooth[i] = 0.125f * (x + x2) + 0.75f * x1;
        x2 = x1;
        x1 = x;
    }
    m_aLast[0] = x1;
    m_aLast[1] = x2;
    // Has to happen before the voices are read, since a delay shorter than the block reaches into
    // the frames just written.
    m_Line.WriteAtPosition(m_lWrite, pSmooth, lFrames);

    m_ProcData.BeginBlock(lFrames, m_lPosition);
    MoveVoices(lFrames);
    for (long v = 0; v < kVoices; ++v) {
        // A voice that reaches no output isn't read from the line, which spares the work for those
        // above the chosen number.
        bool bHeard = false;
        for (long c = 0; c < m_lNumOutputs; ++c)
            bHeard = bHeard || m_Mixer.ActiveForInOut(unsigned(v), unsigned(c));
        if (bHeard)
            m_Line.ReadDelayed(m_lWrite - 1, 1, m_avDelay[v].data(), m_avVoice[v].data(), lFrames);
    }
    // Moved only after the reads, which take their position from the start of this block.
    m_lWrite += lFrames;
    // An output without a buffer is sent to a dummy one, so that the mixer has a target for every
    // channel.
    for (long c = 0; c < m_lNumOutputs; ++c)
        m_Mixer.SetOutput(c, pInfo->m_ppOutputs[c] ? pInfo->m_ppOutputs[c] : m_ProcData.m_pDummyBuf);
    m_Mixer.Process();
    return lFrames;
}
}
