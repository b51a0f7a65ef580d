/*
 * A phase counts internal samples per host frame, and each time it passes 1 an internal sample is
 * due. ConvertForward interpolates the input at these moments on a copy of the clock;
 * ConvertBackward then moves the real clock through the same frames and adds one pulse per
 * internal sample to a sum buffer. Both calls therefore need the same iFrames, in this order. A
 * new rate is taken up at the start of ConvertForward only, so it can't change between the two.
 */
#include "dsp/spectral/VariSamplerateConverter.h"
#include "dsp/oscillators/BlitService.h"
#include "dsp/spectral/LagrangeInterpolation.h"
#include "platform/Lanes.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <climits>
#include <cmath>
#include <numeric>

inline namespace vxdsp {

namespace {
// 128 steps between two host frames and both ends, so a rounded index runs from 0 to 128.
constexpr int kPhases = 129, kTaps = 8;
constexpr int kLongest = 1024; // host frames per internal sample, at most
constexpr int kPulse = kLongest + 1 + 2 * kTaps;
constexpr int kHistory = 2 * kTaps;
}

VariSamplerateConverter::VariSamplerateConverter(CProcData& procData, int iInputs, int iOutputs, int iSizeFactor)
    : m_ProcData(procData), m_pRising(CBlitService::BlepResidualRisingTable(kPhases, kTaps, true)),
      m_pFalling(CBlitService::BlepResidualFallingTable(kPhases, kTaps, true)),
      m_Sums(unsigned(iOutputs), unsigned(iSizeFactor) * unsigned(procData.m_lMaxFrames) + kPulse),
      m_vPulses(size_t(iOutputs + 1) * kPulse), m_vHistories(size_t(iInputs) * kHistory), m_iInputs(iInputs),
      m_iOutputs(iOutputs)
{
    for (int c = 0; c < iOutputs; ++c)
        m_vpPulses.push_back(&m_vPulses[size_t(c) * kPulse]);
}

void VariSamplerateConverter::SetSamplerate(float fInternalFs, int iRampFrames)
{
    const float fRatio = fInternalFs * m_ProcData.m_fInvFs;
    // The comparison is written so that NaN ends at the lowest ratio too.
    m_fRequested = fRatio > 1.0f / kLongest ? std::min(fRatio, 1.0f) : 1.0f / kLongest;
    if (iRampFrames >= 1)
        m_iRampFrames = iRampFrames;
}

void VariSamplerateConverter::Reset()
{
    m_Clock = { 0.0f, m_fTarget = m_fRequested, 0 };
    m_Sums.Clear();
    std::fill(m_vHistories.begin(), m_vHistories.end(), 0.0f);
}

void VariSamplerateConverter::Advance(TClock& clock) const
{
    if (clock.iRamp > 0)
        --clock.iRamp;
    // Computed from the frames that are left instead of added up, so the glide lands exactly on
    // the target.
    clock.fRatio = m_fTarget - m_fDelta * float(clock.iRamp) / float(m_iRampLength);
    clock.fPhase += clock.fRatio;
}

int VariSamplerateConverter::ConvertForward(float** ppIn, float** ppOut, int iChannels, int iFrames)
{
    if (const float fRequested = m_fRequested; fRequested != m_fTarget) {
        // Starts at the ratio reached so far, so a change during a glide makes no jump.
        m_fDelta = fRequested - m_Clock.fRatio;
        m_fTarget = fRequested;
        m_Clock.iRamp = m_iRampLength = m_iRampFrames;
    }
    iChannels = std::min(iChannels, m_iInputs);
    TClock clock = m_Clock; // ConvertBackward moves the real one
    int iOut = 0;
    for (int n = 0; n < iFrames; ++n) {
        Advance(clock);
        const bool bSample = clock.fPhase >= 1.0f;
        if (bSample)
            clock.fPhase -= 1.0f;
        // The phase left over, divided by the ratio, tells how many frames ago the sample was due:
        // 0.25 at a ratio of 0.5 is half a frame.
        const float fBetween = 1.0f - clock.fPhase / clock.fRatio;
        for (int c = 0; c < iChannels; ++c) {
            float* const h = &m_vHistories[size_t(c) * kHistory];
            h[kTaps] = ppIn[c][n]; // read before the output, which may be the same buffer
            if (bSample)
                ppOut[c][iOut] = LagrangeInterpolation8({ h, size_t(kTaps) }, fBetween);
            Store8(h, Load8(h + 1));
        }
        iOut += bSample;
    }
    return iOut;
}

// Each internal sample becomes a rectangle that lasts until the next one, with band-limited edges
void VariSamplerateConverter::ConvertBackward(float** ppIn, float** ppOut, int iChannels, int iFrames)
{
    iChannels = std::min(iChannels, m_iOutputs);
    float* const pKernel = &m_vPulses[size_t(m_iOutputs) * kPulse];
    for (int n = 0, iIn = 0; n < iFrames; ++n) {
        Advance(m_Clock);
        if (m_Clock.fPhase < 1.0f)
            continue;
        m_Clock.fPhase -= 1.0f;
        // With a ratio of 0.5 and a phase of 0.25 the pulse lasts 2 frames and began 0.5 ago. fEnd
        // is 2.5, so there are 2 full frames, and both edges use table row 64.
        const float fLength = 1.0f / m_Clock.fRatio, fAgo = std::min(m_Clock.fPhase * fLength, 1.0f);
        const float fEnd = fLength + 1.0f - fAgo;
        const int iLength = std::min(int(fEnd), kLongest + 1), iTaps = iLength + kTaps;
        std::fill_n(pKernel, iTaps, 0.0f);
        // The ones start three frames in, which leaves the rising edge room for its taps before
        // the step.
        std::fill_n(pKernel + kTaps / 2 - 1, iLength, 1.0f);
        const float* const pRise = m_pRising + kTaps * int(float(kPhases - 1) * fAgo + 0.5f);
        const float* const pFall =
            m_pFalling + kTaps * int(float(kPhases - 1) * (1.0f - (fEnd - std::floor(fEnd))) + 0.5f);
        Vec::Add(pKernel, pRise, pKernel, kTaps);
        Vec::Add(pKernel + iLength, pFall, pKernel + iLength, kTaps);
        for (int c = 0; c < iChannels; ++c)
            Vec::Scale(pKernel, ppIn[c][iIn], m_vpPulses[c], Vec::TLen(iTaps));
        m_Sums.Sum(m_vpPulses.data(), unsigned(iChannels), unsigned(iTaps), n);
        ++iIn;
    }
    m_Sums.Read(ppOut, unsigned(iChannels), unsigned(std::max(iFrames, 0)));
}

int gcd(int a, int b) { return a || b ? int(std::gcd(long(a), long(b))) : INT_MAX; }
long lcm(int a, int b) { return a && b ? std::lcm(long(a), long(b)) : 0; }
}
