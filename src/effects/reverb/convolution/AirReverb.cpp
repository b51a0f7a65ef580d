/*
 * Makes a short response of decaying noise for each of two channels and convolves the input with
 * it. The constructor does all the expensive work; afterwards AirProcess runs a convolver and then
 * a level mixer per channel. Both channels pass through the one buffer m_Wet, so they must be
 * processed one after the other.
 */
#include "effects/reverb/convolution/AirReverb.h"
#include "dsp/RandomSequence.h"
#include "effects/reverb/convolution/EnergyCompensation.h"
#include "effects/reverb/convolution/ResponseRate.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <cmath>
#include <utility>

inline namespace vxdsp {

CAirReverb::CAirReverb(CProcData& procData)
    : CGen(procData), m_aChannels{ TChannel(procData), TChannel(procData) }, m_Wet(size_t(procData.m_lMaxFrames))
{
    const long lLength = long(procData.m_fFs * 0.3f), lFade = long(procData.m_fFs * 0.02f);
    std::vector<float> vEnvelope(static_cast<size_t>(lLength)), vResponse(vEnvelope);
    Vec::RampTo(0.0f, 1.0f, vEnvelope.data(), Vec::TLen(lFade));
    // The ramp holds exponents: e to the power 0 is 1, which joins the fade-in without a step, and
    // the end comes to 0.0001.
    Vec::RampTo(0.0f, -9.2103405f, vEnvelope.data() + lFade, Vec::TLen(lLength - lFade)); // down to -80 dB
    Vec::Exp(vEnvelope.data() + lFade, vEnvelope.data() + lFade, Vec::TLen(lLength - lFade));

    // The sequence runs on from one channel to the next, so the two responses differ.
    TRandomSequence noise; // the same air every time
    for (TChannel& channel : m_aChannels) {
        std::transform(vEnvelope.begin(), vEnvelope.end(), vResponse.begin(), [&](float f) { return f * noise(); });
        float* pResponse = vResponse.data();
        channel.m_Convolver.PrepareForIR((unsigned long)lLength);
        channel.m_Convolver.PutIR(pResponse, (unsigned long)lLength, 0);
        channel.m_Convolver.SetOutput(0, m_Wet.data());
        channel.m_Level.SetInput(0, m_Wet.data());
        m_fLoudness = CalcEnergyCompensation3(&pResponse, 1, lLength, FullRate(procData.m_fFs));
    }
}

void CAirReverb::SetOutput(long lIndex, float* pBuffer)
{
    if (lIndex == 0 || lIndex == 1)
        m_aChannels[lIndex].m_Level.SetOutput(0, Out(pBuffer));
}

void CAirReverb::Reset()
{
    for (TChannel& channel : m_aChannels) {
        channel.m_Convolver.ResetWithSize(0);
        channel.m_Level.Reset();
    }
}

void CAirReverb::SetReverbLevel(float fLevel)
{
    for (TChannel& channel : m_aChannels)
        channel.m_Level.SetLevelForInOut(0.5f * m_fLoudness * fLevel, 0, 0, 0.0f);
}

void CAirReverb::AirProcess(int, int iChannels)
{
    // Channels beyond the second are left alone, and with none the loop does not run.
    for (int c = std::min(iChannels, 2) - 1; c >= 0; --c) {
        TChannel& channel = m_aChannels[c];
        // A silent channel is merely marked, and its convolver is cleared when the level comes up
        // again.
        if (!channel.m_Level.IsActive()) {
            channel.m_bRests = true;
            continue;
        }
        if (std::exchange(channel.m_bRests, false))
            channel.m_Convolver.ResetWithSize(0); // it still holds old sound
        Vec::Clear(m_Wet.data(), Vec::TLen(m_pProcData.m_lFrames));
        channel.m_Convolver.Process();
        channel.m_Level.Process();
    }
}
}
