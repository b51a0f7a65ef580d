/*
 * Filters one or two channels through a detector band and a suppressor band, and adds the
 * suppressor's band with a factor of zero or less while the detector's band is strong against the
 * whole input. Coefficients only sets targets, by way of Design; OnProcess glides the present
 * coefficients towards them and then filters, decides and cuts sample by sample. Both bands of
 * both channels are computed together in four lanes. Design and GetResponse are static, so curves
 * can be computed without touching the filters' state.
 */
#include "effects/dynamics/DeEsserLegacy.h"
#include "dsp/RangeCheck.h"
#include "dsp/Units.h"
#include <algorithm>
#include <complex>

inline namespace vxdsp {

static constexpr long kStep = 16;                                // frames between steps of the gliding filters
// The gap between the two is hysteresis. At a sensitivity of 50 % the detector is doubled, so its
// band starts the cut above 0.7 of the whole signal's level and holds it down to about 0.36.
static constexpr float kOnAbove = 1.4f, kOffBelow = 1.0f / 1.4f; // detector's level relative to the whole signal

CDeEsserLegacy::CDeEsserLegacy(float fFs, long lInputs, long lOutputs, CBasicFXHost* pHost, long lMaxFrames)
    : CBasicFX(fFs, lInputs, lOutputs, pHost, lMaxFrames), m_fRelease(SmoothingWeight(160.0f, fFs)),
      m_fGlide(SmoothingWeight(30.0f, fFs / float(kStep)))
{
    Reset();
}

// The limit of 0.49 fFs keeps x below pi / 2, where the tangent has its pole. A smaller fWidth
// raises the damping and so broadens the band.
static CDeEsserLegacy::TBand DesignBand(float fHz, float fWidth, float fFs)
{
    const double x = M_PI * std::clamp(double(fHz), 20.0, std::min(20000.0, 0.49 * fFs)) / fFs, t = std::tan(x);
    return { float(t), float(t / (1.2 * fWidth * x)) };
}

// A suppression of -20 dB is a gain of 0.1: the depth becomes -0.9 and the damping about ten times
// that at 0 dB, so deeper cuts are also broader. The limits are applied here because callers can
// come without passing Coefficients.
CDeEsserLegacy::TDesign CDeEsserLegacy::Design(TValues const& v, float fFs)
{
    const float fDeepest = GainFromDb(std::clamp(v.m_fSuppression, -20.0f, 0.0f));
    return { DesignBand(v.m_fDetectorHz, 1.0f, fFs), DesignBand(v.m_fSuppressorHz, fDeepest, fFs), fDeepest - 1.0f,
             v.m_fSensitivity < 0.0f ? 1.0f : 1.0f + 0.02f * std::min(v.m_fSensitivity, 1000.0f) };
}

long CDeEsserLegacy::Coefficients(TValues const& v, float fFs)
{
    CRangeCheck clamp;
    fFs = clamp(fFs, 11000.0f, 400000.0f);
    // These four results are dropped on purpose: the calls only record whether a value was out of
    // range, since Design limits the values itself.
    clamp(v.m_fSuppression, -20.0f, 0.0f);
    clamp(v.m_fSensitivity, 0.0f, 1000.0f);
    clamp(v.m_fSuppressorHz, 20.0f, 20000.0f);
    clamp(v.m_fDetectorHz, 20.0f, 20000.0f);
    const TDesign design = Design(v, fFs);
    const TBand &d = design.m_Detector, &s = design.m_Suppressor;
    m_Target.m_vScale = TFloat4{ design.m_fSensitivity, design.m_fSensitivity, design.m_fDepth, design.m_fDepth };
    m_Target.m_vTan = TFloat4{ d.m_fTan, d.m_fTan, s.m_fTan, s.m_fTan };
    m_Target.m_vDamping = TFloat4{ d.m_fDamping, d.m_fDamping, s.m_fDamping, s.m_fDamping };
    // New settings put the hysteresis back to its upper threshold, so a cut that was merely being
    // held has to be earned again.
    m_vThreshold = Splat4(kOnAbove);
    m_fSmoothing = SmoothingWeight(clamp(v.m_fSmoothing, 0.0f, 50.0f), fFs);
    m_eMonitor = EMonitor(int(clamp(v.m_fMonitor, 0.0f, 3.0f)));
    return clamp.Status();
}

void CDeEsserLegacy::Reset()
{
    m_First = m_Second = {};
    m_vEnvelope = m_vCut = TFloat4{};
    m_vThreshold = Splat4(kOnAbove);
    m_bActive = false;
    m_bStarts = true;
}

long CDeEsserLegacy::OnProcess(TProcessInfo* pInfo)
{
    if (m_lNumInputs != m_lNumOutputs || m_lNumInputs < 1 || m_lNumInputs > 2 || pInfo->m_lFrames <= 0)
        return pInfo->m_lFrames;
    // In mono both pointers of a pair are the same, and the right lanes repeat the left ones.
    const float *pL = pInfo->m_ppInputs[0], *pR = pInfo->m_ppInputs[m_lNumInputs - 1];
    float *pOutL = pInfo->m_ppOutputs[0], *pOutR = pInfo->m_ppOutputs[m_lNumOutputs - 1];
    if (m_bStarts)
        m_Now = m_Target;
    m_bStarts = false;
    const TFloat4 vRelease = Splat4(m_fRelease), vSmoothing = Splat4(m_fSmoothing), vOn = Splat4(kOnAbove),
                  vOff = Splat4(kOffBelow);
    const TFloat4 vOne = Splat4(1.0f), vZero = {};
    const EMonitor eMonitor = m_eMonitor;
    TStage first = m_First, second = m_Second;
    TFloat4 vEnvelope = m_vEnvelope, vThreshold = m_vThreshold, vCut = m_vCut;
    for (long lFrom = 0; lFrom < pInfo->m_lFrames; lFrom += kStep) {
        const long lTo = std::min(lFrom + kStep, long(pInfo->m_lFrames));
        // A shorter last step moves by its share of the weight, for example a quarter for 4
        // frames, so the glide hardly depends on the block size.
        const float fGlide = m_fGlide * float(lTo - lFrom) / float(kStep);
        m_Now.m_vScale += fGlide * (m_Target.m_vScale - m_Now.m_vScale);
        m_Now.m_vTan += fGlide * (m_Target.m_vTan - m_Now.m_vTan);
        m_Now.m_vDamping += fGlide * (m_Target.m_vDamping - m_Now.m_vDamping);
        const TCoeffs c = m_Now;
        const float fHeard = 1.0f / c.m_vScale[0]; // the detector's monitor is as loud at any sensitivity
        const TFloat4 v1 = vOne / (vOne + c.m_vTan * (c.m_vTan + c.m_vDamping)), v2 = c.m_vTan * v1, v3 = c.m_vTan * v2;
        // Solves both integrators for the present sample from the input and the two stored states,
        // without a delay in the loop. The factor m_vDamping brings the band's centre to 0 dB.
        const auto pass = [&](TStage& stage, TFloat4 x) {
            const TFloat4 vRest = x - stage.m_v2, vBand = v1 * stage.m_v1 + v2 * vRest,
                          vLow = stage.m_v2 + v2 * stage.m_v1 + v3 * vRest;
            stage = { 2.0f * vBand - stage.m_v1, 2.0f * vLow - stage.m_v2 };
            return c.m_vDamping * vBand;
        };
        for (long i = lFrom; i < lTo; ++i) {
            const TFloat4 x = { pL[i], pR[i], pL[i], pR[i] };
            const TFloat4 vBands = c.m_vScale * pass(second, pass(first, x));

            // Lanes: both inputs, both detectors
            const TFloat4 vLevel = Abs4(__builtin_shufflevector(x, vBands, 0, 1, 4, 5)),
                          vFalling = vEnvelope + vRelease * (vLevel - vEnvelope);
            vEnvelope = vLevel > vEnvelope ? vLevel : vFalling;
            // Repeating the left and right envelopes gives a channel's detector lane and
            // suppressor lane the same decision.
            const TFloat4 vInput = __builtin_shufflevector(vEnvelope, vEnvelope, 0, 1, 0, 1),
                          vDetector = __builtin_shufflevector(vEnvelope, vEnvelope, 2, 3, 2, 3);
            const auto bStandsOut = vDetector > vThreshold * vInput;
            vThreshold = bStandsOut ? vOff : vOn;
            vCut += vSmoothing * ((bStandsOut ? vOne : vZero) - vCut);
            if (eMonitor == kSuppressor)
                vCut = vOne;

            const TFloat4 vSuppressed = __builtin_shufflevector(vBands, vBands, 2, 3, 2, 3);
            TFloat4 vOut = x + vCut * vSuppressed;
            if (eMonitor == kDetector)
                vOut = vBands * fHeard;
            else if (eMonitor == kSensitivity)
                vOut *= vCut;
            pOutR[i] = vOut[1];
            pOutL[i] = vOut[0];
        }
    }
    m_First = first;
    m_Second = second;
    m_vEnvelope = vEnvelope;
    m_vThreshold = vThreshold;
    m_vCut = vCut;
    const TFloat4 vStates = first.m_v1 + second.m_v1 + vCut + vEnvelope;
    // One NaN or infinite sample must not silence the rest
    if (!std::isfinite(vStates[0] + vStates[1] + vStates[2] + vStates[3])) {
        m_First = m_Second = {};
        m_vEnvelope = m_vCut = TFloat4{};
    }
    m_bActive = vThreshold[0] == kOffBelow || vThreshold[1] == kOffBelow;
    return pInfo->m_lFrames;
}

// At the centre s is j and h is 1, so the suppressor shows 1 + depth: 0.1, or -20 dB, at a depth
// of -0.9. The floor of 1e-10 keeps the logarithm finite, at -200 dB, where h is 0.
float CDeEsserLegacy::GetResponse(TDesign const& design, bool bSuppressor, float fAngle)
{
    const TBand& band = bSuppressor ? design.m_Suppressor : design.m_Detector;
    const std::complex<double> s(0.0, std::tan(0.5 * double(fAngle)) / band.m_fTan),
        h = double(band.m_fDamping) * s / (s * s + double(band.m_fDamping) * s + 1.0);
    return 20.0f * float(std::log10(std::max(std::abs(bSuppressor ? 1.0 + double(design.m_fDepth) * h : h), 1e-10)));
}
}
