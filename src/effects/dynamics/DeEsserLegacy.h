#pragma once
#include "framework/BasicFX.h"
#include "platform/Lanes.h"

// Cuts a peak out of the signal while a band of it stands out. Every channel listens and cuts on its own.
class CDeEsserLegacy final : public CBasicFX
{
public:
    enum EMonitor : int { kOff, kDetector, kSuppressor, kSensitivity };
    struct TValues
    {
        float m_fSuppression, m_fSensitivity, m_fSuppressorHz, m_fDetectorHz, m_fSmoothing, m_fMonitor;
    }; // dB, %, Hz, Hz, ms
    // A band pass of second order with 0 dB at its centre; each filter is two of them in series
    struct TBand
    {
        float m_fTan, m_fDamping;
    }; // of half the centre's angle per sample; 1 / Q
    struct TDesign
    {
        TBand m_Detector, m_Suppressor;
        float m_fDepth, m_fSensitivity;
    }; // depth: -1 takes everything

    CDeEsserLegacy(float fFs, long lInputs, long lOutputs, CBasicFXHost* pHost, long lMaxFrames);

    static TDesign Design(TValues const& values, float fFs);
    long Coefficients(TValues const& values,
                      float fFs); // audio thread; kOutOfRange when a value was out of range and was clamped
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
    struct TStage
    {
        TFloat4 m_v1 = {}, m_v2 = {};
    }; // of a state-variable filter, which bears any movement

    TCoeffs m_Target{}, m_Now{};
    TStage m_First, m_Second;
    TFloat4 m_vEnvelope = {}, m_vThreshold, m_vCut = {};
    TShared<bool> m_bActive{ false };
    float m_fSmoothing = 1.0f;
    const float m_fRelease, m_fGlide;
    EMonitor m_eMonitor = kOff;
    bool m_bStarts = true;
};
