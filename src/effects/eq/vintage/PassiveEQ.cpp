/*
 * Turns a circuit's frequency response into an impulse response and plays it through a convolver,
 * followed by the output drive. Coefficients stores the circuit's settings and marks a change; the
 * next block hands that to the worker, where Design sets the circuit, analyses it and gives the
 * convolver its new response. Without a model there is no worker: the convolver holds a single 1
 * and the drive does the work. The graph's curve crosses between threads under its own mutex.
 */
#include "effects/eq/vintage/PassiveEQ.h"
#include "dsp/Units.h"
#include "effects/analog/circuit/Circuit.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

CPassiveEQFX::CPassiveEQFX(float fFs, long lMaxFrames, long lInputs, long lOutputs, bool bKeepCurve,
                           TPassiveModel const* pModel)
    : CBasicFX(fFs, lInputs, lOutputs, nullptr, std::min(lMaxFrames, 512L)), m_Drive(fFs, lOutputs, m_lMaxFrames),
      m_ProcData(m_lMaxFrames, fFs, 1L), m_Convolver(m_ProcData, lOutputs, kPartitionOrder, OrderForFs(fFs) + 1),
      m_pModel(pModel), m_Response(fFs, OrderForFs(fFs)), m_bKeepCurve(bKeepCurve)
{
    m_Drive.DesignCrossovers(m_lOutputMode, m_bLinear);
    LoadUnity();
    if (!m_pModel) {
        m_bEQOn = false;
        return;
    }
    std::copy_n(m_pModel->m_aPresets, TPassiveModel::kMaxControls, m_afControls);
    m_pCircuit = std::make_unique<CCircuit>(m_pModel->m_pNetlist);
    // Made last, since Design uses the rest of the object. m_bChanged starts out true, so the
    // first block or Reset requests the first response.
    m_pWorker = std::make_unique<CWorker>("Passive EQ", [this] { Design(); });
}

// Defined here because CCircuit is incomplete in the header, and unique_ptr needs the whole type
// to delete it.
CPassiveEQFX::~CPassiveEQFX() = default;

void CPassiveEQFX::Coefficients(long lParameter, float fValue, bool bRecalc)
{
    switch (lParameter) {
    case kPhase: m_bLinear = fValue > 0.0f; break;
    case kDetune: m_fDetune = fValue; break;
    case kOutputMode:
        m_lOutputMode = long(fValue);
        m_Drive.SetMode(m_lOutputMode);
        break;
    case kDrive: return m_Drive.SetDrive(fValue);
    case kEQOn: m_bEQOn = m_pModel && fValue > 0.0f; break;
    case kOutputVolume: return m_Drive.SetVolume(fValue);
    default:
        if (lParameter < kModel || lParameter >= kModel + TPassiveModel::kMaxControls)
            return;
        m_afControls[lParameter - kModel] = fValue;
    }
    // Drive and volume have returned by now, as they need no new filters. Without a worker the
    // crossovers are designed at once on the calling thread; with one they are left to it, so that
    // two designs do not overlap.
    if (!m_pWorker)
        m_Drive.DesignCrossovers(m_lOutputMode, m_bLinear);
    else if (bRecalc)
        m_bChanged = true;
}

long CPassiveEQFX::DelayAt(float fFs, bool bLinear, bool bEQOn, long lOutputMode)
{
    // At 48 kHz with linear phase: 64 for the partitions and 2048 for the response, whose centre
    // CalcResponse moves to that sample, plus the drive's delay.
    const long lResponse = !bEQOn ? 0 : bLinear ? 1L << OrderForFs(fFs) : kNaturalDelay;
    return (1L << kPartitionOrder) / 2 + lResponse + COutputDrive::DelayAt(fFs, lOutputMode, bLinear);
}

void CPassiveEQFX::LoadUnity()
{
    float fOne = 1.0f;
    m_Convolver.SetIR(1, &fOne, false);
}

void CPassiveEQFX::Request()
{
    if (!m_pWorker)
        return;
    if (m_bChanged)
        m_pWorker->Request(); // before m_bChanged is cleared, so that IsReady never answers true too early
    m_bChanged = false;
    m_pWorker->WaitOffline();
}

// Computes the circuit's response at lPoints frequencies from 0 Hz to fTop
bool CPassiveEQFX::Analyse(long lPoints, float fTop)
{
    try {
        std::vector<PlotPoint> vUnused;
        m_vSpectrum.clear();
        return m_pCircuit->Matrix().AC_Analysis(vUnused, false, false, int(lPoints), 0.0, fTop, &m_vSpectrum) == 0;
    } catch (const std::logic_error&) {
        return false;
    }
}

void CPassiveEQFX::FitLowEnd(float* pResponse, long lLength, float fTop)
{
    if (!m_pLowEnd)
        m_pLowEnd = std::make_unique<CLowEndFit>(lLength);
    // The points are fTop / (2 * lLength) apart, four times as dense as in CalcResponse: 2.93
    // instead of 11.72 Hz for 24000 Hz and 4096 samples. This overwrites m_vSpectrum, so whatever
    // needs the full spectrum must run before.
    if (!Analyse(CLowEndFit::kPoints, fTop * float(CLowEndFit::kPoints - 1) / float(2 * lLength)))
        return;
    float aMagnitudes[CLowEndFit::kPoints];
    std::transform(m_vSpectrum.begin(), m_vSpectrum.end(), aMagnitudes, [](auto h) { return std::abs(h); });
    m_pLowEnd->Fit(pResponse, aMagnitudes);
}

// In the worker, because it takes too long for the audio thread, which fades to the results
void CPassiveEQFX::Design()
{
    m_Drive.DesignCrossovers(m_lOutputMode, m_bLinear);
    CalcResponse();
}

void CPassiveEQFX::CalcResponse()
{
    if (!m_bEQOn)
        return LoadUnity();
    float afControls[TPassiveModel::kMaxControls];
    std::copy_n(m_afControls, TPassiveModel::kMaxControls, afControls);
    m_pModel->m_pfnSet(*m_pCircuit, afControls);
    const bool bLinear = m_bLinear;
    const long lPoints = (1L << OrderForFs(m_fFs)) + 1, lLength = 2 * (lPoints - 1);
    // A detune of 1200 cents at 48 kHz halves fTop to 12000 Hz; what the circuit does there then
    // lands on the bin for 24000 Hz, an octave higher.
    const float fTop = 0.5f * m_fFs * std::exp2(-m_fDetune / 1200.0f);
    if (!Analyse(lPoints, fTop))
        return; // the last response stays
    if (m_bKeepCurve) {
        const std::lock_guard<std::mutex> lock(m_CurveMutex);
        m_fCurveTop = 0.5f * m_fFs;
        m_vCurve.resize(m_vSpectrum.size());
        std::transform(m_vSpectrum.begin(), m_vSpectrum.end(), m_vCurve.begin(), [](auto h) { return std::abs(h); });
    }
    float* const p = m_Response.GetIRData();
    if (bLinear) {
        for (auto& h : m_vSpectrum)
            h = std::abs(h);
        m_Response.SetComplexSpectrum(m_vSpectrum, CImpulseResponse::eUnchanged, kNaturalDelay);
        // Without phase the response is centred on sample 0, with one half wrapped round to the
        // end. The rotation moves the centre to lLength / 2, the delay that DelayAt reports.
        std::rotate(p, p + lLength / 2, p + lLength);
        const long lTaper = lLength / 8;
        for (long i = 0; i < lTaper; ++i) {
            const float w = float(0.5 - 0.5 * std::cos(0.5 * M_PI * double(i) / double(lTaper)));
            p[i] *= w;
            p[lLength - 1 - i] *= w;
        }
        FitLowEnd(p, lLength, fTop);
    } else {
        m_Response.SetComplexSpectrum(m_vSpectrum, CImpulseResponse::eDelayed, kNaturalDelay);
    }
    long lCount = lLength; // an inaudible end would only cost time
    // The limit is -120 dB. One sample is kept even of a silent response.
    while (lCount > 1 && std::abs(p[lCount - 1]) < 1e-6f)
        --lCount;
    m_Convolver.SetIR(lCount, p, false);
}

void CPassiveEQFX::GetGraphData(float* pfOut, int iPoints, float fGainDB)
{
    const std::lock_guard<std::mutex> lock(m_CurveMutex);
    for (int i = 0; i < iPoints; ++i) {
        const float fHz = 20.0f * std::pow(1000.0f, float(i) / float(iPoints));
        float fMagnitude = 1.0f;
        if (!m_vCurve.empty()) {
            const size_t uLast = m_vCurve.size() - 1;
            const float fAt = std::min(fHz / m_fCurveTop, 1.0f) * float(uLast);
            // At the top of the curve fAt equals uLast; holding u one lower keeps u + 1 inside,
            // and the fraction becomes 1.
            const size_t u = std::min(size_t(fAt), uLast - 1);
            fMagnitude = std::lerp(m_vCurve[u], m_vCurve[u + 1], fAt - float(u));
        }
        pfOut[i] = std::clamp(DbFromGain(fMagnitude) + fGainDB, -100.0f, 100.0f);
    }
}

void CPassiveEQFX::Reset()
{
    m_Convolver.Reset();
    m_Drive.Reset();
    Request(); // a response that is ready by now comes in without a fade
}

long CPassiveEQFX::OnProcess(TProcessInfo* pInfo)
{
    Request();
    Node_Processing(pInfo, m_ProcData, m_Convolver);
    m_Drive.Process(pInfo);
    return pInfo->m_lFrames;
}
}
