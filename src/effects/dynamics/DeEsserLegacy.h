#pragma once
#include "framework/BasicFX.h"
#include "platform/Lanes.h"

// Cuts a peak out of the signal while a band of it stands out. Every channel listens and cuts on its own.
class CDeEsserLegacy final : public CBasicFX
{
public:
    enum EMonitor : int { kOff, kDetector, kSuppressor, kSensitivity };
    // In dB, %, Hz, Hz, ms
    struct TValues
    {
        float m_fSuppression, m_fSensitivity, m_fSuppressorHz, m_fDetectorHz, m_fSmoothing, m_fMonitor;
    };
    // A band pass of second order with 0 dB at its centre; each filter is two of them in series. The tangent is that of
    // half the centre's angle per sample, the damping 1 / Q.
    struct TBand
    {
        float m_fTan, m_fDamping;
    };
    // Depth -1 takes everything
    struct TDesign
    {
        TBand m_Detector, m_Suppressor;
        float m_fDepth, m_fSensitivity;
    };

    CDeEsserLegacy(float fFs, long lInputs, long lOutputs, CBasicFXHost* pHost, long lMaxFrames);

    static TDesign Design(TValues const& values, float fFs);
    // On the audio thread; kOutOfRange when a value was out of range and was clamped
    long Coefficients(TValues const& values, float fFs);
    void Reset() override;
    long OnProcess(TProcessInfo* pInfo) override;
    bool GetActivity() const { return m_bActive; } // whether any channel cuts

    // dB at an angle per sample, one band of the two as the editor draws them
    static float GetResponse(TDesign const& design, bool bSuppressor, float fAngle);

private:
    // Lanes: detector left and right, suppressor left and right
    struct TCoeffs
    {
        TFloat4 m_vScale, m_vTan, m_vDamping;
    };
    // The state of a state-variable filter, which bears any movement
    struct TStage
    {
        TFloat4 m_v1 = {}, m_v2 = {};
    };

    TCoeffs m_Target{}, m_Now{};
    TStage m_First, m_Second;
    TFloat4 m_vEnvelope = {}, m_vThreshold, m_vCut = {};
    TShared<bool> m_bActive{ false };
    float m_fSmoothing = 1.0f;
    const float m_fRelease, m_fGlide;
    EMonitor m_eMonitor = kOff;
    bool m_bStarts = true;
};
