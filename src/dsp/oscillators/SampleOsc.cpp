/*
 * Sets up the layers of the sample player and starts its notes. The setters for buffers and speed
 * factors also refresh what the layers have in common (type, longest length, shared factor), from
 * which the renderer picks its path. SetLayerMax has to come before a note, since no layer takes
 * part until then. StartWithVelAndDelay turns a velocity into a start frame, layer gains and a
 * delay, and rendering carries on from that state.
 */
#include "dsp/oscillators/SampleOsc.h"
#include "platform/Convert.h"
#include "platform/VectorDSP.h"
#include <utility>

inline namespace vxdsp {

TShared<float> CSampleOsc::s_fLastVelocity{ 0.75f };

// The source buffer fits the largest stereo mix: 30 source frames for each output frame, one more
// step at that speed, and the margin. For 64 frames these are 2 * (30 * 65 + 4) = 3908 floats. The
// other buffer has a left and a right half.
CSampleOsc::CSampleOsc(CProcData& procData, long lLayers)
    : COscillator(procData), m_vLayers(size_t(std::clamp(lLayers, 0L, kMaxLayers))),
      m_vSource(size_t(2 * (long(kMaxSpeed) * (procData.m_lMaxFrames + 1) + kMargin))),
      m_vResampled(size_t(2 * procData.m_lMaxFrames))
{
    m_pOutput = nullptr;
}

void CSampleOsc::SetOutput(long lIndex, float* pBuffer)
{
    if (lIndex == 1)
        m_pOutput2 = pBuffer;
    else
        COscillator::SetOutput(lIndex, pBuffer);
}

void CSampleOsc::ClearAllLayerInfo()
{
    for (TLayer& layer : m_vLayers)
        layer = TLayer();
    m_fPitch = 0.0f;
    m_bHasSample = false;
    m_lActive = m_lLongest = 0;
}

void CSampleOsc::SetLayerSampleBuffer(long lType, long lLayer, const float* pBuffer, long lFrames)
{
    // A null buffer or a length below 1 leaves the layer as it was, while an unknown type empties
    // it.
    if (lFrames < 1 || !pBuffer || !IsLayer(lLayer))
        return;
    TLayer& set = m_vLayers[lLayer];
    set.m_lType = lType;
    set.m_bValid = lType == kMono || lType == kStereo;
    set.m_pBuffer = set.m_bValid ? pBuffer : nullptr;
    set.m_lLength = set.m_bValid ? lFrames : 0;
    m_bHasSample |= set.m_bValid;

    m_lLongest = 0;
    // A layer of one type clears the flag of the other, so a mixture leaves both false and the
    // layers can't be mixed before resampling.
    m_bAllMono = m_bAllStereo = true;
    for (const TLayer& layer : m_vLayers) {
        if (!layer.m_bValid)
            continue;
        m_lLongest = std::max(m_lLongest, layer.m_lLength);
        (layer.m_lType == kStereo ? m_bAllMono : m_bAllStereo) = false;
    }
    CheckForCommonLayerSampleRateFactor();
}

void CSampleOsc::SetLayerVelRange(long lLayer, float fLow, float fHigh)
{
    if (!IsLayer(lLayer))
        return;
    m_vLayers[lLayer].m_fVelLow = fLow;
    m_vLayers[lLayer].m_fVelHigh = fHigh;
}

void CSampleOsc::GetLayerVelRange(long lLayer, float& fLow, float& fHigh) const
{
    if (!IsLayer(lLayer))
        return;
    fLow = m_vLayers[lLayer].m_fVelLow;
    fHigh = m_vLayers[lLayer].m_fVelHigh;
}

void CSampleOsc::SetLayerMax(long lLayers, bool bCloseGaps)
{
    const long lCount = std::min(lLayers, long(m_vLayers.size()));
    m_lActive = std::clamp(lCount, 1L, std::max(long(m_vLayers.size()), 1L));
    if (lCount < 2 || !bCloseGaps)
        return;

    const auto pBegin = m_vLayers.begin(), pEnd = pBegin + lCount;
    TLayer* pLowest = nullptr;
    for (auto it = pBegin; it != pEnd; ++it)
        if (it->m_bValid && it->m_fVelLow - it->m_fXFade < (pLowest ? pLowest->m_fVelLow - pLowest->m_fXFade : 1.0f))
            pLowest = &*it;
    // During the search the lowest layer's fade begins at 0. Afterwards its range does, which
    // StartWithVelAndDelay takes as having no fade-in.
    if (pLowest)
        pLowest->m_fVelLow = pLowest->m_fXFade;
    // Ranges 0 to 0.4 and 0.5 to 1 become 0 to 0.5 and 0.5 to 1. An upper end inside another
    // layer's range stays, because there is no gap above it.
    for (auto it = pBegin; it != pEnd; ++it) {
        if (!it->m_bValid)
            continue;
        bool bOverlaps = false;
        const TLayer* pAbove = nullptr; // the next layer by velocity
        for (auto other = pBegin; other != pEnd; ++other) {
            if (other == it || !other->m_bValid)
                continue;
            bOverlaps |= other->m_fVelLow < it->m_fVelHigh && it->m_fVelHigh < other->m_fVelHigh;
            if (other->m_fVelLow >= it->m_fVelHigh && (!pAbove || other->m_fVelLow < pAbove->m_fVelLow))
                pAbove = &*other;
        }
        if (!bOverlaps && pAbove)
            it->m_fVelHigh = pAbove->m_fVelLow; // exactly, so that each velocity finds a layer
    }
    if (pLowest)
        pLowest->m_fVelLow = 0.0f;
}

void CSampleOsc::SetLayerPitch(long lLayer, float fSemitones)
{
    if (!IsLayer(lLayer))
        return;
    m_vLayers[lLayer].m_fPitchFactor = std::exp2(fSemitones / 12.0f);
    CheckForCommonLayerSampleRateFactor();
}

void CSampleOsc::SetLayerSampleRate(long lLayer, float fHz)
{
    if (!IsLayer(lLayer))
        return;
    // A 24000 Hz sample played at 48000 Hz gets 0.5, half a source frame per output frame.
    m_vLayers[lLayer].m_fRateFactor = fHz > 0.0f ? fHz / m_pProcData.m_fFs : 1.0f;
    CheckForCommonLayerSampleRateFactor();
}

void CSampleOsc::SetSampleRate(float fHz)
{
    for (long i = 0; i < long(m_vLayers.size()); ++i)
        SetLayerSampleRate(i, fHz);
}

void CSampleOsc::CheckForCommonLayerSampleRateFactor()
{
    // 0 stands for no factor found yet as well as for factors that differ: 2 and 2 give 2, but 2
    // and 1 give 0. Layers without a buffer don't count.
    m_fCommonFactor = 0.0f;
    for (const TLayer& layer : m_vLayers) {
        const float fFactor = layer.m_fPitchFactor * layer.m_fRateFactor;
        if (!layer.m_bValid || fFactor == m_fCommonFactor)
            continue;
        if (m_fCommonFactor != 0.0f) {
            m_fCommonFactor = 0.0f;
            return;
        }
        m_fCommonFactor = fFactor;
    }
}

void CSampleOsc::SetReverse(bool bReverse)
{
    // The position counts up when playing forwards and down in reverse, so a running note can't
    // change direction.
    if (std::exchange(m_bReverse, bReverse) != bReverse)
        Reset();
}

void CSampleOsc::StartWithVelAndDelay(float fVelocity, float fDelay)
{
    const auto pBegin = m_vLayers.begin(), pEnd = pBegin + m_lActive;
    for (auto it = pBegin; it != pEnd; ++it)
        it->m_lPosition = it->m_lProduced = 0;
    if (!m_bHasSample)
        return;
    m_lDelay = std::max(0L, long(ToInt64(m_pProcData.m_fFs * 0.001f * fDelay)));
    if (fVelocity == 0.0f)
        fVelocity = s_fLastVelocity;
    else
        s_fLastVelocity = fVelocity;
    m_fVelocity = fVelocity;
    // The start is a part of the longest layer, the same frame for all of them. With limits 0 and
    // 0.5, velocity 0.5 starts at 0.25, which is frame 12000 of 48000.
    const float fStart = m_aStartPos[0] + fVelocity * (m_aStartPos[1] - m_aStartPos[0]);
    const long lStart = std::max(0L, long(ToInt64(fStart * float(m_lLongest))));
    if (lStart >= m_lLongest)
        return;

    m_lPosition = lStart;
    m_fLastSpeed = 0.0f;
    m_lReverseLayer = -1;
    m_bStopped = false;
    const float fChoice = m_aLayerVel[0] + fVelocity * (m_aLayerVel[1] - m_aLayerVel[0]);
    // Cleared in a loop of its own, because the next loop may break off at the reverse layer and
    // leave later layers with the state of the last note.
    for (auto it = pBegin; it != pEnd; ++it)
        it->m_bPlaying = false;
    for (auto it = pBegin; it != pEnd; ++it) {
        it->m_lPosition = lStart;
        const float fLow = it->m_fVelLow, fHigh = it->m_fVelHigh, fWidth = it->m_fXFade;
        it->m_bPlaying = it->m_bValid && (m_lActive == 1 || (fChoice >= fLow - fWidth && fChoice <= fHigh + fWidth));
        const bool bBelow = fChoice <= fLow && fLow > 0.0f; // a range from 0 on has no fade-in
        // In a fade the gain is the distance to its outer edge, so it reaches the fade's width and
        // not 1. With a range from 0.5 and a width of 0.1, a choice of 0.45 gives 0.05.
        it->m_fVelGain = m_lActive == 1     ? 1.0f
                         : bBelow           ? fChoice - (fLow - fWidth)
                         : fChoice <= fHigh ? 1.0f
                                            : fHigh + fWidth - fChoice;
        // Reverse plays a single layer, the first at full gain. Of 1000 frames with a start at
        // 100, it begins at frame 899.
        if (m_bReverse && (m_lActive == 1 || (it->m_bPlaying && it->m_fVelGain == 1.0f))) {
            m_lReverseLayer = it - pBegin;
            m_lPosition = it->m_lLength - 1 - lStart;
            break;
        }
    }
}

bool CSampleOsc::GetGraphData(float* pPoints, long lPoints, long lKind) const
{
    if (!pPoints || lPoints < 1)
        return false;
    const float* const p = m_vLayers.empty() ? nullptr : m_vLayers[0].m_pBuffer;
    const long lStep = p ? m_vLayers[0].m_lLength / lPoints * (m_vLayers[0].m_lType == kStereo ? 2 : 1) : 0;
    // Without a buffer, or with fewer frames than points, the graph is flat; the result tells
    // these two cases apart.
    if (lStep == 0) {
        Vec::Clear(pPoints, Vec::TLen(lPoints));
        return p != nullptr;
    }
    // 1000 frames on 300 points make 3 frames a point, and the last 100 frames are left out.
    for (long k = 0; k < lPoints && (lKind == 0 || lKind == 1); ++k) {
        const float* const pStep = p + k * lStep;
        pPoints[m_bReverse ? lPoints - 1 - k : k] = lKind == 0 ? std::max(0.0f, Vec::MaxValue(pStep, Vec::TLen(lStep)))
                                                               : Vec::MinValue(pStep, Vec::TLen(lStep));
    }
    return true;
}
}
