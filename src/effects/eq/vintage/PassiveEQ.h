#pragma once
#include "dsp/filters/FFTFilterInt.h"
#include "dsp/filters/LowEndFit.h"
#include "effects/eq/vintage/OutputDrive.h"
#include "platform/Worker.h"
#include <complex>
#include <mutex>

inline namespace vxdsp {

class CCircuit;

// An equaliser as a circuit: its netlist, and what its controls do to it
struct TPassiveModel
{
    static constexpr long kMaxControls = 17;
    char const* m_pNetlist;
    void (*m_pfnSet)(CCircuit& circuit, const float* pfControls);
    float m_aPresets[kMaxControls]; // of the controls, whose parameters begin at CPassiveEQFX::kModel
};

// An equaliser computed from its circuit. A thread of its own turns the circuit's response into an impulse response,
// which a convolution plays and fades in; behind it comes the output drive. Parameters belong to the audio thread.
class CPassiveEQFX : public CBasicFX
{
public:
    enum EParameter : long {
        kPhase,                                         // above 0: linear
        kDetune,                                        // cents, of all frequencies
        kOutputMode,                                    // a mode of COutputDrive
        kDrive,                                         // 0 to 1
        kEQOn, kOutputVolume,                           // above 0: on; dB
        kModel = 100                                    // the first of the circuit's controls
    };

    // pModel null: no equaliser, only the output drive. bKeepCurve: for GetGraphData.
    CPassiveEQFX(float fFs, long lMaxFrames, long lInputs, long lOutputs, bool bKeepCurve,
                 TPassiveModel const* pModel = nullptr);
    ~CPassiveEQFX() override;

    // A parameter that needs a new response requests it with the next block; bRecalc false leaves that to a later
    // change
    void Coefficients(long lParameter, float fValue, bool bRecalc = true);
    void SetOutputDrive() { m_Drive.Apply(); }

    long GetDelay() const { return DelayAt(m_fFs, m_bLinear, m_bEQOn, m_lOutputMode); }
    long GetProcessDelay() override { return GetDelay(); }
    static long DelayAt(float fFs, bool bLinear, bool bEQOn, long lOutputMode);
    static long OrderForFs(float fFs) { return fFs < 60000.0f ? 11 : fFs < 120000.0f ? 12 : 13; }

    void Reset() override;
    long OnProcess(TProcessInfo* pInfo) override;

    // Any thread
    // True: the present settings have their response
    bool IsReady() const { return !m_pWorker || (!m_bChanged && m_pWorker->IsIdle()); }
    // The curve in dB from 20 Hz to below 20 kHz, evenly spaced in octaves
    void GetGraphData(float* pfOut, int iPoints, float fGainDB);

protected:
    COutputDrive m_Drive;

private:
    static constexpr long kPartitionOrder = 7, kNaturalDelay = 64;

    void Request();
    void Design();
    void CalcResponse();
    bool Analyse(long lPoints, float fTop);
    void FitLowEnd(float* pResponse, long lLength, float fTop);
    void LoadUnity();

    CProcData m_ProcData;
    CFFTFilterInt m_Convolver;
    TShared<bool> m_bLinear{ false }, m_bEQOn{ true };
    TShared<float> m_fDetune{ 0.0f };
    TShared<long> m_lOutputMode{ COutputDrive::kSilky };
    TShared<float> m_afControls[TPassiveModel::kMaxControls];
    TShared<bool> m_bChanged{ true };

    // For the worker
    TPassiveModel const* m_pModel;
    std::unique_ptr<CCircuit> m_pCircuit;
    CImpulseResponse m_Response;
    std::vector<std::complex<float>> m_vSpectrum;
    std::unique_ptr<CLowEndFit> m_pLowEnd; // of responses with linear phase, from the first one on
    bool m_bKeepCurve;
    std::mutex m_CurveMutex;
    std::vector<float> m_vCurve; // magnitudes from 0 Hz to m_fCurveTop
    float m_fCurveTop = 0.0f;

    std::unique_ptr<CWorker> m_pWorker; // last: it ends first
};
}
