/*
 * Turns incoming MIDI controller values into stored values, an output gain, a pan position and
 * calls to the instrument's virtual hooks, and reshapes interleaved voice buffers. An integer
 * control change is stored first, then goes to the hook for its controller, then through the NRPN
 * state and last to the general hook. Volume and expression are separate factors, and their
 * product goes to the host. The buffer routines share none of the controller state.
 */
#include "synth/SynthBackplane.h"
#include "platform/Lanes.h"
#include "platform/MidiControllers.h"
#include <algorithm>

inline namespace vxdsp {

void CSynthBackplane::UpdateOutputLevelScaling()
{
    // Without a synth or host nothing is sent, but both factors stay stored for the next call.
    if (CBasicFXHost* pHost = m_pSynth ? m_pSynth->Host() : nullptr)
        pHost->SetOutputGain2(m_fMidiVolumeGain * m_fExpressionScaling);
}
void CSynthBackplane::SetMidiVol(float f)
{
    // Squaring makes the gain fall faster than the controller: 0.5 gives 0.25. Switched off, the
    // gain is 1 whatever f is.
    m_fMidiVolumeGain = m_bMidiVolume ? f * f : 1.0f;
    UpdateOutputLevelScaling();
}
void CSynthBackplane::EnableMidiVol(bool b)
{
    m_bMidiVolume = b;
    // The stored controller value outlives the switch, so turning volume back on restores its gain
    // at once.
    SetMidiVol(m_afController[7]);
}

void CSynthBackplane::ResetMidiVolAndPanAndExpression()
{
    m_alControllerRaw[7] = m_alControllerRaw[11] = 16383;
    m_afController[7] = m_afController[11] = 1.0f;
    m_alControllerRaw[kCCPan] = 8192;
    m_afController[kCCPan] = 0.5f;
    m_fMidiPan = 0.0f;
    m_fMidiVolumeGain = m_fExpressionScaling = 1.0f;
    UpdateOutputLevelScaling();
}

void CSynthBackplane::SetControlChange(long c, float fValue)
{
    if (c < 0 || c >= kNumControllers)
        return;
    m_lCurrentController = c;
    m_afController[c] = fValue;
    OnSetControlChange(c, fValue);
}

void CSynthBackplane::SetVoiceControlChange(long lVoice, long lController, long lValue)
{
    if (lController >= 0 && lController < 120)
        OnSetVoiceControlChange(lVoice, lController, float(lValue) / 127.0f);
}

void CSynthBackplane::SetControlChange(long c, long lValue)
{
    if (c < 0 || c >= kNumControllers)
        return;
    // Pitch bend takes lValue itself, as it is signed and this clamp would cut it.
    const long v = std::clamp(lValue, 0L, 127L);
    m_lCurrentController = c;
    long lTarget = c; // the controller that changes: for a fine part it is the coarse one
    if (c == kPitchBend) {
        m_alControllerRaw[c] = lValue;
        m_afController[c] = float(lValue) / 8192.0f;
        SetPitchbendMod(m_afController[c]);
    } else if (c == kCCPan) { // 64 is the middle of 1 to 127
        m_alControllerRaw[kCCPan] = v * 128;
        // 1 gives 0, 64 gives 63 / 126 = 0.5 and 127 gives 1; 0 counts as 1.
        m_afController[kCCPan] = v > 1 ? float(v - 1) / 126.0f : 0.0f;
        m_fMidiPan = 2.0f * m_afController[kCCPan] - 1.0f;
    } else if (c == kCCFine + kCCPan && m_b14BitControllers) {
        m_alControllerRaw[kCCPan] = (m_alControllerRaw[kCCPan] & 0x3F80) | v;
        // Agrees with the coarse formula: raw 64 * 128 = 8192 gives 8064 / 16128 = 0.5. The clamp
        // catches raw values below 128 and above 16256.
        m_afController[kCCPan] = std::clamp(float(m_alControllerRaw[kCCPan] - 128) / 16128.0f, 0.0f, 1.0f);
        m_fMidiPan = 2.0f * m_afController[kCCPan] - 1.0f;
        lTarget = kCCPan;
    } else if (c < kCCFine && m_b14BitControllers) {
        // Repeats the seven bits in the fine part, so a coarse 127 alone reaches 16383, thus 1.0.
        // A fine part that follows replaces the low bits.
        m_alControllerRaw[c] = v * 129;
        m_afController[c] = FineValue(c);
    } else if (c >= kCCFine && c < 2 * kCCFine && m_b14BitControllers) {
        lTarget = c - kCCFine;
        m_alControllerRaw[lTarget] = (m_alControllerRaw[lTarget] & 0x3F80) | v;
        m_afController[lTarget] = FineValue(lTarget);
    } else {
        m_afController[c] = float(v) / 127.0f;
    }
    m_lCurrentController = lTarget;

    switch (lTarget) {
    case kCCModWheel: SetModWheel(m_afController[kCCModWheel]); break;
    case kCCVolume: SetMidiVol(m_afController[kCCVolume]); break;
    case kCCExpression: SetExpression(m_afController[kCCExpression]); break;
    case kPressure: SetPressure(m_afController[c]); break;
    default: break;
    }
    // Parameters beyond the controllers: their number first, then data. Registered ones are not ours.
    switch (c) {
    case kCCNrpn:
        m_lNrpnMsb = v * 128;
        // Either half of the number arms both rows, so one coarse and one fine data value can
        // follow the same number.
        m_aNrpnSeen[0][0] = m_aNrpnSeen[1][0] = true;
        break;
    case kCCNrpnFine:
        m_lNrpnLsb = v;
        m_aNrpnSeen[0][1] = m_aNrpnSeen[1][1] = true;
        break;
    case kCCRpnFine:
    case kCCRpn: ResetNRPN(); break;
    case kCCDataEntry:
    case kCCFine + kCCDataEntry: {
        bool* const pSeen = m_aNrpnSeen[c == kCCFine + kCCDataEntry];
        if (!pSeen[0] || !pSeen[1])
            break;
        // Used up: more data of this kind is ignored until both halves of a number arrive again.
        pSeen[0] = pSeen[1] = false;
        if (c == kCCDataEntry)
            SetNRPN(m_lNrpnMsb + m_lNrpnLsb, v);
        else
            SetNRPN14(m_lNrpnMsb + m_lNrpnLsb, m_alControllerRaw[kCCDataEntry]);
        break;
    }
    default: break;
    }
    OnSetControlChange(lTarget, m_afController[lTarget]);
}

void CSynthBackplane::SpreadBuffer(float* pBuffer, long lStride, long lRun, long lCount)
{
    if (!pBuffer || lRun < 1)
        return;
    for (long i = lCount - 1; i >= 0; --i) // from the end, as the values stand at the buffer's start
        std::fill_n(pBuffer + i * lStride, lRun, float(pBuffer[i]));
}

// Also works in place, because the output at i never gets ahead of the input at i * lStride.
static void SumLanes(const float* pFrom, float* pTo, long lStride, long lLanes, long lFrames)
{
    long i = 0;
    for (; lStride == 4 && lLanes == 4 && i + 4 <= lFrames; i += 4) { // the usual case
        TFloat4 av[4] = { Load4(pFrom + 4 * i), Load4(pFrom + 4 * i + 4), Load4(pFrom + 4 * i + 8),
                          Load4(pFrom + 4 * i + 12) };
        // Afterwards each vector holds one lane over four frames, so their sum is four finished
        // frames. Of 10 frames, the last 2 are left to the plain loop.
        Transpose4(av);
        Store4(pTo + i, av[0] + av[1] + av[2] + av[3]);
    }
    for (; i < lFrames; ++i) {
        float fSum = pFrom[i * lStride];
        for (long k = 1; k < lLanes; ++k)
            fSum += pFrom[i * lStride + k];
        pTo[i] = fSum;
    }
}

void CSynthBackplane::CompressInterleavedBuffer(float* pBuffer, long lStride, long lLanes, long lFrames)
{
    if (pBuffer)
        SumLanes(pBuffer, pBuffer, lStride, lLanes, lFrames);
}
void CSynthBackplane::CompressInterleavedBuffer(float* pFrom, float* pTo, long lStride, long lLanes, long lFrames)
{
    if (pFrom && pTo && lLanes >= 1 && lLanes <= 4)
        SumLanes(pFrom, pTo, lStride, lLanes, lFrames);
}

void CSynthBackplane::DownsampleBuffer(float* pFrom, float* pTo, long lChannels, long)
{
    if (!pFrom || !pTo || lChannels < 1)
        return;
    // With 16 frames per block and 2 channels, block 1 is read from index 32 and written to index
    // 2.
    for (long b = 0; b < m_pProcData.m_lNumSubBlocks; ++b)
        std::copy_n(pFrom + b * m_pProcData.m_lControlBlockSize * lChannels, lChannels, pTo + b * lChannels);
}
}
