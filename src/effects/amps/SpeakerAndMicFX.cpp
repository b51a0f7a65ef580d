/*
 * Plays the sound through a convolution whose response is blended from those measured around one
 * cabinet. Coefficients() stores the settings in shared fields and sets m_bChanged; Ask(), at the
 * start of each block and in Reset(), turns that flag into one request to the worker. The worker's
 * Load() reads the cabinet if it is another one, and Blend() weights its responses and hands the
 * result to m_Convolver. The level takes no part in this: it glides on the output in OnProcess().
 */
#include "effects/amps/SpeakerAndMicFX.h"
#include "dsp/Units.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

// Base-2 logarithm of the transform's size, for responses of about 20 ms
static long InterpolatorOrder(float fFs) { return long(std::ceil(std::log2(fFs / 50000.0f) + 10.0f)); }

// The interpolator's 24 places match the 24 weights in Blend(), so change them together. At 48 kHz
// the order is ceil(9.94) = 10, which makes 1024 samples or 21 ms.
CSpeakerAndMicFX::CSpeakerAndMicFX(float fFs, long lChannels, CBasicFXHost* pHost, long lMaxFrames, ECabinetGrid eGrid,
                                   bool bLight)
    : CBasicFX(fFs, lChannels, lChannels, pHost, lMaxFrames), m_eGrid(eGrid), m_ProcData(lMaxFrames, fFs, 0.0008f),
      m_Convolver(m_ProcData, CFIRFilter::kOneForAll, lChannels, lChannels, kMaxTaps),
      m_Level(CGlide::Frames(20.0f, fFs), 1.0f), m_fLength(bLight ? 0.35f : 1.0f),
      m_Interpolator(InterpolatorOrder(fFs), 24), m_Worker("Speaker", [this] { Load(); })
{
    m_Convolver.SetRelLength(m_fLength);
    m_Convolver.SetAutoScaleMode(CFIRFilter::kAverage);
    if (eGrid == ECabinetGrid::Guitar)
        m_Convolver.SetAutoScaleRange(100.0f, 5000.0f);
    else if (eGrid != ECabinetGrid::OldGuitar)
        m_Convolver.SetAutoScaleRange(50.0f, 500.0f);
    m_Convolver.SetRelWindowWidth(0.25f);
    m_Convolver.SetIR(0, 0, 1, 0, nullptr, 1.0f);
}

void CSpeakerAndMicFX::Coefficients(long lParam, float fValue)
{
    switch (lParam) {
    case kCabinet: m_lCabinet = long(fValue); break;
    case kMicrophone: m_lMicrophone = long(fValue); break;
    case kPositionX: m_fX = std::clamp(fValue, 0.0f, 1.0f); break;
    case kPositionZ: m_fZ = std::clamp(fValue, 0.0f, 1.0f); break;
    case kLength: m_fLength = fValue; break;
    case kBlend: m_lBlendMode = std::lround(fValue); break;
    case kLevel: m_Level.Set(GainFromDb(fValue)); return;
    default: return;
    }
    m_bChanged = true;
}

void CSpeakerAndMicFX::Load()
{
    m_Convolver.SetRelLength(m_fLength);
    // Copies, because the audio thread may store a new pair meanwhile: what is compared, read and
    // noted as loaded has to be the same pair.
    const long lCabinet = m_lCabinet, lMicrophone = m_lMicrophone;
    if (lCabinet == 0) {
        m_Convolver.SetIR(0, 0, 1, 0, nullptr, 1.0f);
        return;
    }
    // Moving the microphone alone skips the reading. After a failed read the loaded numbers stay
    // as they were, so the next Load() tries again.
    if ((lCabinet != m_lLoadedCabinet || lMicrophone != m_lLoadedMicrophone) &&
        ReadCabinet(lCabinet, lMicrophone, m_eGrid, m_fFs, m_Responses)) {
        m_lLoadedCabinet = lCabinet;
        m_lLoadedMicrophone = lMicrophone;
        m_Interpolator.RemoveAllDataPoints();
        for (size_t i = 0; i < m_Responses.m_vResponses.size(); ++i) {
            std::vector<float>& v = m_Responses.m_vResponses[i].m_vSamples;
            m_Interpolator.SetDataPointWithIR(long(v.size()), v.data(), long(i));
        }
    }
    Blend();
}

// Weights each response by how near the microphone is to the place where it was measured
void CSpeakerAndMicFX::Blend()
{
    const float fX = m_fX * float(m_Responses.m_lNumX - 1), fZ = m_fZ * float(m_Responses.m_lNumZ - 1);
    float afWeights[24] = {}, fSum = 0.0f;
    for (size_t i = 0; i < std::min(m_Responses.m_vResponses.size(), std::size(afWeights)); ++i) {
        const TCabinetResponse& r = m_Responses.m_vResponses[i];
        // The weight falls from 1 to 0 over one step of the grid, and the larger of the two
        // distances counts. With five places across, m_fX = 0.3 gives fX = 1.2, so place 1 weighs
        // 0.8 and place 2 weighs 0.2 if fZ lies exactly on their row.
        afWeights[i] = std::max(1.0f - std::max(std::abs(fX - float(r.m_lX)), std::abs(fZ - float(r.m_lZ))), 0.0f);
        fSum += afWeights[i];
    }
    if (fSum == 0.0f)
        return; // nothing was measured near there
    m_Interpolator.CalcInterpolatedIR(afWeights, m_lBlendMode);
    m_Convolver.SetIR(0, 0, m_Interpolator.GetInterpolatedIRLength(), 0, m_Interpolator.GetInterpolatedIR(), 1.0f);
}

void CSpeakerAndMicFX::Ask()
{
    if (m_bChanged)
        m_Worker.Request();
    m_bChanged = false;
    m_Worker.WaitOffline();
}

// Asks for the cabinet here, so that after a set-up the first block has it already
void CSpeakerAndMicFX::Reset()
{
    Ask();
    m_Convolver.Reset();
    m_Level.Jump();
}

long CSpeakerAndMicFX::OnProcess(TProcessInfo* pInfo)
{
    Ask();
    Node_Processing(pInfo, m_ProcData, m_Convolver);
    const TRamp level = m_Level.Next(pInfo->m_lFrames);
    for (long c = 0; c < m_lNumOutputs; ++c)
        level.Scale(pInfo->m_ppOutputs[c], pInfo->m_ppOutputs[c], pInfo->m_lFrames);
    return pInfo->m_lFrames;
}
}
