/*
 * Works out a signal's five points in a fixed order: the glide towards its value, the modulators,
 * the limits 0 and 1, the fade of a step against the last block, and the slope limit. Each stage
 * rewrites the same array, so a later one sees what the earlier ones left. Point 4 of a block is
 * the same moment as point 0 of the next; m_fLast and the glide's fields carry the state across.
 * Plain slots are handled four points at a time, while slots with a map or a modulated depth go
 * through ModulateThrough.
 */
#include "quasar/audio/signals/ControlSignalRenderer.h"
#include "platform/Lanes.h"
#include "quasar/audio/signals/Envelope.h"
#include "quasar/audio/signals/RateSync.h"
#include <algorithm>
#include <cmath>

namespace QuasarAudioLib2 {

// Must be 5: DrawLine's 0.25 and each index 4 rely on four steps a block, which makes 4 * 16 = 64
// frames.
static constexpr int kPoints = kQuasarBlockPoints;
static constexpr float kPointFrames = 16;

static void DrawLine(float fFrom, float fTo, float* pPoints)
{
    for (int k = 0; k < kPoints; ++k)
        pPoints[k] = fFrom + 0.25f * float(k) * (fTo - fFrom);
}

void ControlSignalRenderer::Render(const ModSources& sources, const ControlSignal& signal, float* pPoints,
                                   bool bMultiply)
{
    const float fValue = signal.m_fValue;
    const bool bFirst = m_fTarget < 0;
    if (bFirst)
        m_fStart = m_fTarget = fValue;

    GlideToValue(fValue, sources.m_fSampleRate, pPoints);
    addModulatorValues(sources, signal, pPoints, bMultiply);
    // Comes before the step is measured, because m_fLast was limited as well.
    for (int k = 0; k < kPoints; ++k)
        pPoints[k] = std::clamp(pPoints[k], 0.0f, 1.0f);
    // Modulators go on from block to block without a step. Only another depth or modulator leaves one, which fades out
    // here
    if (const float fStep = m_fLast - pPoints[0]; !bFirst && std::abs(fStep) > 1e-4f)
        for (int k = 0; k < kPoints - 1; ++k)
            pPoints[k] = std::clamp(pPoints[k] + (1.0f - 0.25f * float(k)) * fStep, 0.0f, 1.0f);
    // After a reset m_fLast is still 0, so a first block takes its own first point as the start;
    // otherwise the signal would creep up from 0.
    if (signal.m_fSmoothing > 0)
        LimitSlope(bFirst ? pPoints[0] : m_fLast, signal.m_fSmoothing, sources.m_fSampleRate, pPoints);

    m_fLast = pPoints[4];
    // Both ends are compared because smoothing may lag behind the glide. Once settled, getValues
    // skips Render altogether, so no glide may be left to finish.
    const bool bArrived = pPoints[0] == fValue && pPoints[4] == fValue && m_fStart == fValue;
    m_fSettled = bArrived && signal.m_uNumModulators == 0 ? fValue : -1.0f;
}

void ControlSignalRenderer::GlideToValue(float fValue, float fSampleRate, float* pPoints)
{
    if (m_fStart == fValue && m_fTarget == fValue) {
        std::fill_n(pPoints, kPoints, fValue);
        return;
    }
    // At 48000 Hz the glide has 720 frames, so a step is 16 / 720 = 0.0222. After 11 blocks 44
    // steps make 0.978; the 12th block ends the glide at its last point.
    const float fStep = kPointFrames / (0.015f * fSampleRate); // share of the glide, for each point
    // Needs the old start and target, so it comes before they are replaced. Taking the place
    // reached as the new start avoids a jump when the value changes during a glide.
    const float fFrom = m_fStart + float(m_iGlidePoint) * fStep * (m_fTarget - m_fStart);
    if (fValue != m_fTarget) { // a new target: the glide goes on from here
        m_fStart = fFrom;
        m_fTarget = fValue;
        m_iGlidePoint = 0;
    }
    m_iGlidePoint += 4;
    if (float(m_iGlidePoint) * fStep < 1) {
        DrawLine(fFrom, m_fStart + float(m_iGlidePoint) * fStep * (fValue - m_fStart), pPoints);
    } else {
        m_iGlidePoint = 0;
        m_fStart = fValue;
        DrawLine(fFrom, fValue, pPoints);
    }
}

void ControlSignalRenderer::LimitSlope(float fFrom, float fSmoothing, float fSampleRate, float* pPoints)
{
    // Leaves the points as they are, so that they can equal the signal's value exactly and the
    // signal can settle.
    if (std::abs(pPoints[4] - fFrom) <= 1e-5f)
        return;
    // With a smoothing of 0.5 at 48000 Hz: 64 / (0.25 * 48000 * 8) = 0.00067 a block, thus 1500
    // blocks or 2 seconds from 0 to 1.
    const float fMost = 4 * kPointFrames / (fSmoothing * fSmoothing * fSampleRate * 8);
    DrawLine(fFrom, std::clamp(pPoints[4], fFrom - fMost, fFrom + fMost), pPoints);
}

// A modulator's values in this block
struct SlotSource
{
    SlotSource(const ModSources& sources, const ModSlot& slot)
        : m_pPoints(sources.m_ppValues[slot.m_uSelector] + slot.m_uID * kPoints),
          m_pMap(slot.m_uOption >= 1 && slot.m_uOption <= kQuasarModMaps ? sources.m_pMaps + slot.m_uOption - 1
                                                                         : nullptr),
          m_fOffset(isModBiPolar(slot.GetType(), slot.m_uID, sources.m_pLfoBipolar, sources.m_aMidiBipolar) ? 0.5f
                                                                                                            : 0.0f)
    {}

    float From0To1(int k) const
    {
        // Maps are read with the shifted value. The operator below takes the offset off again, so
        // a mapped bipolar source stays centred on 0.
        const float f = m_pPoints[k] + m_fOffset;
        return m_pMap ? m_pMap->getCurveValueAt(f) : f;
    }
    float operator[](int k) const { return m_pMap ? From0To1(k) - m_fOffset : m_pPoints[k]; }

    const float* m_pPoints;
    const Envelope* m_pMap;
    const float m_fOffset; // added to bipolar values: they go from 0 to 1 then, but MIDI controllers from -0.5 to 1.5
};

// The depth of a slot, from 0 to 1, as its own modulators leave it
static void RenderDepth(const ModSources& sources, const ControlSignalCSD1& signal, float* pPoints)
{
    std::fill_n(pPoints, kPoints, signal.m_fValue.Get());
    if (!signal.m_uNumModulators)
        return;
    const auto& data = *signal.modData();
    for (int n = 0; n < signal.m_uNumModulators; ++n) {
        if (!data.m_aSlots[n].IsUsed())
            continue;
        const SlotSource source(sources, data.m_aSlots[n]);
        const ControlSignalCSD0& depth = data.m_aDepths[n];
        // Depths are stored around 0.5, which means no effect. The doubling waits until
        // ModulateThrough: a base of 0.5, a nested depth of 1 and a source of 1 give 0.5 + 0.5 =
        // 1, the full depth.
        const float fDepth = depth.m_fValue - 0.5f;
        if (depth.m_Slot.IsUsed()) {
            const SlotSource depthSource(sources, depth.m_Slot);
            for (int k = 0; k < kPoints; ++k)
                pPoints[k] += source[k] * (fDepth + depthSource[k] * (depth.m_fDepth - 0.5f));
        } else {
            for (int k = 0; k < kPoints; ++k)
                pPoints[k] += source[k] * fDepth;
        }
    }
    for (int k = 0; k < kPoints; ++k)
        pPoints[k] = std::clamp(pPoints[k], 0.0f, 1.0f);
}

// A slot whose depth is modulated, too, or that has a map
[[gnu::noinline]] static void ModulateThrough(const ModSources& sources, const ModSlot& slot,
                                              const ControlSignalCSD1& depth, float* pPoints, bool bMultiply)
{
    const SlotSource source(sources, slot);
    float aDepths[kPoints];
    RenderDepth(sources, depth, aDepths);
    if (!bMultiply) {
        for (int k = 0; k < kPoints; ++k)
            pPoints[k] += 2 * (aDepths[k] - 0.5f) * source[k];
        return;
    }
    // The middle point decides the direction for the whole block, while the strength follows each
    // point.
    const bool bPositive = aDepths[2] > 0.5f;
    for (int k = 0; k < kPoints; ++k) {
        const float fDepth = std::abs(2 * (aDepths[k] - 0.5f));
        const float fFactor = source.From0To1(k);
        pPoints[k] *= (bPositive ? fFactor : 1 - fFactor) * fDepth + (1 - fDepth);
    }
}

void ControlSignalRenderer::addModulatorValues(const ModSources& sources, const ControlSignal& signal, float* pPoints,
                                               bool bMultiply)
{
    if (!signal.m_uNumModulators)
        return;
    const auto& data = *static_cast<const ControlSignalCSD&>(signal).modData(); // all parameters are of this class
    // Points 0 to 3 and point 4 are kept outside the array during the loop; the array is out of
    // date until they are stored.
    TFloat4 vFirst = Load4(pPoints);
    float fLast = pPoints[4];
    for (int n = 0; n < signal.m_uNumModulators; ++n) {
        const ModSlot& slot = data.m_aSlots[n];
        const ControlSignalCSD1& depth = data.m_aDepths[n];
        if (!slot.IsUsed())
            continue;
        if (depth.m_uNumModulators || slot.m_uOption) {
            // ModulateThrough works on the array, so the sums so far must go there first and be
            // loaded again afterwards, or one side's changes would be lost.
            Store4(pPoints, vFirst);
            pPoints[4] = fLast;
            ModulateThrough(sources, slot, depth, pPoints, bMultiply);
            vFirst = Load4(pPoints);
            fLast = pPoints[4];
            continue;
        }
        const float* const p = sources.m_ppValues[slot.m_uSelector] + slot.m_uID * kPoints;
        const float fTwice = 2 * (depth.m_fValue - 0.5f);
        if (!bMultiply) {
            vFirst += fTwice * Load4(p);
            fLast += fTwice * p[4];
            continue;
        }
        const bool bBipolar = isModBiPolar(slot.GetType(), slot.m_uID, sources.m_pLfoBipolar, sources.m_aMidiBipolar);
        // A depth of 0.25 gives fTwice = -0.5: a source at 0 multiplies by 1, a source at 1 by
        // 0.5. At a depth of 0.5 the factor is 1 whatever the source.
        const float fOffset = bBipolar ? 0.5f : 0.0f, fDepth = std::abs(fTwice), fRest = 1 - fDepth;
        const auto factor = [=](auto v) { return (fTwice > 0 ? v + fOffset : 1 - (v + fOffset)) * fDepth + fRest; };
        vFirst *= factor(Load4(p));
        fLast *= factor(p[4]);
    }
    Store4(pPoints, vFirst);
    pPoints[4] = fLast;
}
}
