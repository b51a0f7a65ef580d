/*
 * Renders the notes that StartWithVelAndDelay has set up. Render handles silence and delay, cuts
 * the buffer into control blocks if the pitch is modulated, and passes each piece to one of three
 * renderers: reverse, layers mixed before resampling, or layers resampled one by one. Their answer
 * becomes m_bStopped. The mixed and the reverse path share m_lPosition, while the third keeps a
 * position in each layer.
 */
#include "dsp/oscillators/SampleOsc.h"
#include "platform/VectorDSP.h"

inline namespace vxdsp {

static void Clear(float* p, long lFrom, long lTo)
{
    if (p && lTo > lFrom)
        Vec::Clear(p + lFrom, Vec::TLen(lTo - lFrom));
}

// Keeps null as null, so that the renderers can still tell that there is no right output.
static float* Behind(float* p, long lFrames) { return p ? p + lFrames : nullptr; }

void CSampleOsc::SetPitch(float fSemitones) { m_fPitch = fSemitones; }
void CSampleOsc::SetCents(float fCents) { m_fFine = 0.01f * fCents; }
// Twelve semitones double the speed; the modulation is added in semitones as well.
float CSampleOsc::Speed(float fSemitones) const { return std::exp2((m_fPitch + m_fFine + fSemitones) / 12.0f); }

void CSampleOsc::Process(long, long lCount, ICGen** ppOscs)
{
    // Starts at 1 because this oscillator takes the place of the first and renders last.
    for (long k = 1; ppOscs && k < lCount; ++k) // not interleaved: each has its own outputs
        static_cast<CSampleOsc*>(ppOscs[k])->Process();
    Process();
}

void CSampleOsc::Render()
{
    const long lFrames = m_pProcData.m_lFrames, lControlBlock = m_pProcData.m_lControlBlockSize;
    if (!m_pOutput)
        return;
    // The delay runs in whole buffers: 100 frames with buffers of 64 go to 36 and then to 0, so
    // the note starts after 128 frames.
    if (m_bStopped || m_lDelay > 0 || m_lPosition > m_lLongest) {
        Clear(m_pOutput, 0, lFrames);
        Clear(m_pOutput2, 0, lFrames);
        m_lDelay = std::max(m_lDelay - lFrames, 0L);
        return;
    }
    // There is one modulation value per control block, rounded up: 100 frames in blocks of 32 have
    // 4 values.
    const bool bModulated =
        Vec::MaxMagnitude(m_pPitchMod, Vec::TLen((lFrames + lControlBlock - 1) / lControlBlock)) > 0.0f;
    const long lBlock = bModulated ? lControlBlock : lFrames;
    const bool bMix = (m_bAllMono || m_bAllStereo) && m_fCommonFactor > 0.0f;
    // The loop doesn't leave early when the note ends, because the renderers also clear what they
    // don't fill. The last piece decides whether the note goes on.
    for (long lStart = 0, j = 0; lStart < lFrames; lStart += lBlock, ++j) {
        const long lCount = std::min(lBlock, lFrames - lStart);
        const float fSpeed = Speed(bModulated ? m_pPitchMod[j] : 0.0f);
        float* const pOut = m_pOutput + lStart;
        float* const pOut2 = Behind(m_pOutput2, lStart);
        if (m_bReverse)
            m_bStopped = !RenderReverse(pOut, pOut2, lCount, fSpeed);
        else if (bMix)
            m_bStopped = !RenderMixed(pOut, pOut2, lCount, std::min(m_fCommonFactor * fSpeed, kMaxSpeed));
        else
            m_bStopped = !RenderLayers(pOut, pOut2, lCount, fSpeed);
    }
    if (m_bStopped && m_bRepeat)
        StartWithVelAndDelay(m_fVelocity, 1000.0f);
}

// Adds up the layers from the shared position on; output frames lie lStride floats apart. False: all layers have ended.
bool CSampleOsc::MixLayers(float* pOut, float* pOut2, long lStride, long lFrames)
{
    bool bMixed = false;
    for (long k = 0; k < m_lActive; ++k) {
        const TLayer& layer = m_vLayers[k];
        const long lCount = std::min(layer.m_lLength - m_lPosition, lFrames);
        // A layer with fewer than two frames left counts as ended, here as in RenderLayers.
        if (!layer.Sounds() || layer.m_lLength - m_lPosition < 2)
            continue;
        bMixed = true;
        const float fGain = layer.m_aGain[0] * layer.m_fVelGain, fGain2 = layer.m_aGain[1] * layer.m_fVelGain;
        // The stride can be ignored here: mono layers are mixed only if all layers are mono, and
        // then it is 1.
        if (layer.m_lType == kMono) {
            Vec::ScaleAdd(layer.m_pBuffer + m_lPosition, fGain, pOut, pOut, Vec::TLen(lCount));
            continue;
        }
        const float* const p = layer.m_pBuffer + 2 * m_lPosition;
        if (!pOut2) { // one output for both channels: their mean, as the converter makes it
            for (long i = 0; i < lCount; ++i)
                pOut[i * lStride] += 0.5f * (fGain * p[2 * i] + fGain2 * p[2 * i + 1]);
            continue;
        }
        for (long i = 0; i < lCount; ++i) {
            pOut[i * lStride] += fGain * p[2 * i];
            pOut2[i * lStride] += fGain2 * p[2 * i + 1];
        }
    }
    return bMixed;
}

// All layers run at one speed: they are mixed first and resampled once
bool CSampleOsc::RenderMixed(float* pOut, float* pOut2, long lFrames, float fSpeed)
{
    Clear(pOut, 0, lFrames);
    Clear(pOut2, 0, lFrames);
    if (m_lActive < 1)
        return false;
    // Once a note has been resampled it stays with the converter, which has read ahead
    if (fSpeed == 1.0f && m_pPitchMod == m_pNullBuf && m_vLayers[0].m_lProduced == 0) {
        // At speed 1 without a modulation input the frames are added straight to the outputs, with
        // no resampling.
        const bool bGoesOn = MixLayers(pOut, pOut2, 1, lFrames);
        m_lPosition = std::min(m_lPosition + lFrames, m_lLongest);
        return bGoesOn;
    }

    // Enough source for the piece, a step at the previous speed and the margin. 64 frames at a
    // steady speed of 1.5 need 97 + 4 = 101. The old speed has to be read before the next line
    // replaces it.
    const long lStride = m_bAllMono ? 1 : 2, lSource = long(fSpeed * float(lFrames) + m_fLastSpeed) + kMargin;
    m_fLastSpeed = fSpeed; // the next block still makes one step at this speed
    float* const pSource = m_vSource.data();
    // MixLayers adds to what is there, so frames from the last piece would sound again.
    Clear(pSource, 0, lSource * lStride);
    if (!MixLayers(pSource, m_bAllMono ? nullptr : pSource + 1, lStride, lSource) || m_lLongest - m_lPosition < 2)
        return false;
    // The first layer's converter and frame count serve the whole mix, even if that layer itself
    // is silent.
    TLayer& first = m_vLayers[0];
    const long lWritten = first.m_Convert.Process(
        pOut, lFrames, 1.0, pSource, std::min(m_lLongest - m_lPosition, lSource), fSpeed, first.m_lProduced, lStride,
        m_bAllMono ? nullptr : pOut2, m_bAllMono ? nullptr : pSource + 1);
    // Advances by what the converter consumed, not by what was mixed. The frames it looked at
    // beyond that are mixed again for the next piece.
    m_lPosition += first.m_Convert.m_lConsumed;
    first.m_lProduced += lWritten;
    // A piece that couldn't be filled means that the source has run out.
    return lWritten == lFrames;
}

// For layers that differ in type or speed: each has its own converter, position and count, and is
// added to the outputs after resampling. The note goes on as long as one layer still writes a
// frame.
bool CSampleOsc::RenderLayers(float* pOut, float* pOut2, long lFrames, float fSpeed)
{
    Clear(pOut, 0, lFrames);
    Clear(pOut2, 0, lFrames);
    // One buffer holds both channels, the right one m_lMaxFrames behind the left.
    float* const pLeft = m_vResampled.data();
    float* const pRight = pLeft + m_pProcData.m_lMaxFrames;
    bool bGoesOn = false;
    for (long k = 0; k < m_lActive; ++k) {
        TLayer& layer = m_vLayers[k];
        const long lLeft = layer.m_lLength - layer.m_lPosition, lStride = layer.m_lType == kStereo ? 2 : 1;
        if (!layer.Sounds() || lLeft < 2)
            continue;
        // Without a right output both channels of a stereo layer go to the left one
        const float* const p = layer.m_pBuffer + lStride * layer.m_lPosition;
        const bool bRight = lStride == 2 && pOut2;
        const long lWritten = layer.m_Convert.Process(
            pLeft, lFrames, 1.0, p, lLeft, double(layer.m_fPitchFactor) * layer.m_fRateFactor * fSpeed,
            layer.m_lProduced, lStride, bRight ? pRight : nullptr, lStride == 2 ? p + 1 : nullptr);
        layer.m_lPosition += layer.m_Convert.m_lConsumed;
        layer.m_lProduced += lWritten;
        Vec::ScaleAdd(pLeft, layer.m_aGain[0] * layer.m_fVelGain, pOut, pOut, Vec::TLen(lWritten));
        if (pOut2) // mono layers go to both outputs
            Vec::ScaleAdd(bRight ? pRight : pLeft, layer.m_aGain[1] * layer.m_fVelGain, pOut2, pOut2,
                          Vec::TLen(lWritten));
        bGoesOn |= lWritten > 0;
    }
    return bGoesOn;
}

// Plays one layer from its end to its start, without the gains of layer and velocity
bool CSampleOsc::RenderReverse(float* pOut, float* pOut2, long lFrames, float fSpeed)
{
    long lWritten = 0;
    if (m_lReverseLayer >= 0) {
        TLayer& layer = m_vLayers[m_lReverseLayer];
        // Keeps the start of the read inside the buffer if the layer has been given a shorter
        // sample during the note.
        m_lPosition = std::min(m_lPosition, layer.m_lLength - 1);
        // The gains are tested but not applied: if both are 0, nothing is written and the note
        // ends.
        if (m_lPosition > 1 && (layer.m_aGain[0] != 0.0f || layer.m_aGain[1] != 0.0f)) {
            const long lStride = layer.m_lType == kStereo ? 2 : 1;
            const float* const p = layer.m_pBuffer + lStride * m_lPosition;
            // The negative stride walks back towards the start, so m_lPosition is both the frame
            // to begin at and the number of frames left.
            lWritten = layer.m_Convert.Process(
                pOut, lFrames, 1.0, p, m_lPosition, double(layer.m_fPitchFactor) * layer.m_fRateFactor * fSpeed,
                layer.m_lProduced, -lStride, lStride == 2 ? pOut2 : nullptr, lStride == 2 ? p + 1 : nullptr);
            m_lPosition -= layer.m_Convert.m_lConsumed;
            layer.m_lProduced += lWritten;
        }
    }
    Clear(pOut, lWritten, lFrames);
    // Mono goes to both outputs. Only the written frames are copied, and the rest is cleared
    // below.
    if (pOut2 && m_lReverseLayer >= 0 && m_vLayers[m_lReverseLayer].m_lType == kMono)
        std::copy_n(pOut, lWritten, pOut2);
    Clear(pOut2, lWritten, lFrames);
    return lWritten > 0;
}
}
