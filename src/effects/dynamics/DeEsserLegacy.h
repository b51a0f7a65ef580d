#pragma once
#include "framework/BasicFX.h"
#include "platform/Lanes.h"

inline namespace vxdsp {

// Cuts a band out of the signal while the detector's band stands out from the whole. Each channel listens and cuts on
// its own.
class CDeEsserLegacy final : public CBasicFX
{
public:
    enum EMonitor : int { kOff, kDetector, kSuppressor, kSensitivity };
    // In dB, %, Hz, Hz, ms; an EMonitor
    struct TValues
    {
        float m_fSuppression, m_fSensitivity, m_fSuppressorHz, m_fDetectorHz, m_fSmoothing, m_fMonitor;
    };
    // Detector and suppressor are each two equal band passes in series, of second order with 0 dB at the centre.
    // m_fTan: tangent of half the centre's angle per sample. m_fDamping: 1 / Q.
    struct TBand
    {
        float m_fTan, m_fDamping;
    };
    // m_fDepth: factor of the band that is added to the signal; -1 removes the band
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

    // The response in dB at an angle per sample, of the suppressor or the detector, as the editor draws it: with one of
    // the two band passes
    static float GetResponse(TDesign const& design, bool bSuppressor, float fAngle);

private:
    // Lanes: detector left and right, suppressor left and right
    struct TCoeffs
    {
        TFloat4 m_vScale, m_vTan, m_vDamping;
    };
    // State of a state-variable filter, which stays stable however fast its frequency moves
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
}
