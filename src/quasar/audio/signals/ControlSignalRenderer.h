#pragma once
#include "quasar/PresetInterface.h"
#include "quasar/audio/signals/ControlSignal.h"

namespace QuasarAudioLib2 {

// The modulators' values in one block, and what is needed to read them. The engine and each voice make one for each
// block
struct ModSources
{
    // ppValues: by ModType, five points for each modulator. Bipolar ones go from -0.5 to 0.5, or from -1 to 1 if they
    // are MIDI controllers; others from 0 to 1
    ModSources(QuasarPresetInterface& preset, float fSampleRate, const float* const* ppValues, const bool* pLfoBipolar)
        : m_Preset(preset), m_fSampleRate(fSampleRate), m_ppValues(ppValues), m_pLfoBipolar(pLfoBipolar),
          m_pMaps(preset.getMmpEnvelopes())
    {
        preset.getMidiCtrlBiPolar(m_aMidiBipolar);
    }

    QuasarPresetInterface& m_Preset;
    float m_fSampleRate;
    const float* const* m_ppValues;
    const bool* m_pLfoBipolar; // 16
    const Envelope* m_pMaps;   // 32
    bool m_aMidiBipolar[4] = {};
};

// Turns a control signal into the five points of each block: glides to a new value within 15 ms, adds what modulates it
// and holds the result between 0 and 1. A signal's smoothing limits how fast the result moves: from end to end in
// 8 * smoothing * smoothing seconds.
// The engine and each voice have a renderer of their own for each signal. Audio thread only.
class ControlSignalRenderer
{
public:
    // The next block starts at the signal's value, without a glide
    void reset() { *this = {}; }

    // For signals that choose among options, because values between two options mean nothing. Modulators still move
    // them
    void skipGlide(const ControlSignal& signal)
    {
        if (signal.m_fValue != m_fTarget)
            reset();
    }

    // For a signal that wasn't shown so far: the next block reports it, even when it stands still
    void reportAgain() { m_fSettled = -1.0f; }

    // bReport: the last point is what the editor shows. bMultiply: modulators scale the value, instead of adding to it
    void getValues(const ModSources& sources, const ControlSignal& signal, float* pPoints, bool bReport = false,
                   bool bMultiply = false)
    {
        if (IsSettled(signal)) { // the value was reported before it settled
            for (int k = 0; k < kQuasarBlockPoints; ++k)
                pPoints[k] = m_fSettled;
            return;
        }
        Render(sources, signal, pPoints, bMultiply);
        if (bReport)
            sources.m_Preset.setParamModulatedDisplayValue(signal.m_iParamID, pPoints[4]);
    }

    void getStartEndValues(const ModSources& sources, const ControlSignal& signal, float& fStart, float& fEnd,
                           bool bReport = false, bool bMultiply = false)
    {
        if (IsSettled(signal)) {
            fStart = fEnd = m_fSettled;
            return;
        }
        float aPoints[kQuasarBlockPoints];
        getValues(sources, signal, aPoints, bReport, bMultiply);
        fStart = aPoints[0];
        fEnd = aPoints[4];
    }

    float getEndValue(const ModSources& sources, const ControlSignal& signal, bool bReport = false,
                      bool bMultiply = false)
    {
        if (IsSettled(signal))
            return m_fSettled;
        float aPoints[kQuasarBlockPoints];
        getValues(sources, signal, aPoints, bReport, bMultiply);
        return aPoints[4];
    }

    float getLastValue() const { return m_fLast; } // of the last block that was rendered

    // For callers that know that nothing modulates a signal. True: its points all have this value, so it needn't be
    // rendered
    bool isSettledAt(float fValue) const { return m_fSettled == fValue; }

    // Adds modulators to five points, or multiplies these by them. The result isn't limited
    static void addModulatorValues(const ModSources& sources, const ControlSignal& signal, float* pPoints,
                                   bool bMultiply);

private:
    // True of nearly all signals, nearly always
    bool IsSettled(const ControlSignal& signal) const
    {
        return (signal.m_fValue == m_fSettled) & (signal.m_uNumModulators == 0);
    }
    void Render(const ModSources& sources, const ControlSignal& signal, float* pPoints, bool bMultiply);
    void GlideToValue(float fValue, float fSampleRate, float* pPoints);
    void LimitSlope(float fFrom, float fSmoothing, float fSampleRate, float* pPoints);

    float m_fSettled = -1.0f; // the signal's value once its points have arrived there; -1: they haven't
    float m_fTarget = -1.0f;  // -1: nothing was rendered yet
    float m_fStart = 0.0f;    // of the glide to the target
    int m_iGlidePoint = 0;    // points since the glide began
    float m_fLast = 0.0f;     // the last block's last point
};
}
