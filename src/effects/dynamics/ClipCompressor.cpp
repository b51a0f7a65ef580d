/*
 * Two compressors built from other processors. CClipComp sends its inputs through a clip stage and
 * then a compressor, both driven by block pointers. CBAComp lets CCompressorClassA work out one
 * gain curve from the sum of its channels and multiplies every channel by it; its Setup has to run
 * before parameters are applied or audio is processed. Its parameters are collected with change
 * flags and reach the model in CalcCoeffs.
 */
#include "effects/dynamics/ClipCompressor.h"
#include "platform/VectorDSP.h"

inline namespace vxdsp {

using Param = CCompressorBase;

// The pointer lists start with the null and dummy buffers, so Process has an address for each
// channel even before it is connected.
CClipComp::CClipComp(CProcData& procData, long lChannels, long lMaxFrames, bool bLowOversampling)
    : CTapeCompressor(procData), m_vInputs(size_t(lChannels), m_pNullBuf), m_vOutputs(size_t(lChannels), m_pDummyBuf),
      m_Clip(procData.m_fFs, lChannels, lMaxFrames, bLowOversampling),
      m_Compressor(procData.m_fFs, 0, lChannels, nullptr, lMaxFrames, false)
{
    SetGain(15.0f);
    m_Compressor.m_bMetersShown = false;
    m_Compressor.SetType(-1, CCompressor::eLP);
    // Values for SetCompCoef from index 1 on, as the type, index 0, is set above: threshold -20.5
    // dB, ratio 3.1, attack 18 ms, release 140 ms and so forth.
    static constexpr float kStart[] = { -20.5f, 3.1f, 0.0f, 18.0f, 140.0f, 0.5f, 3.0f, 1.0f, 1.0f, 1.0f, 0.0f };
    for (long i = 0; i < long(std::size(kStart)); ++i)
        SetCompCoef(i + 1, kStart[i]);
}

// One control for the clip stage: 30 % of the gain becomes drive, so the starting 15 dB gives 4.5.
// It sends fixed values for the rest and so replaces what SetClipCoefs set.
void CClipComp::SetGain(float fGain)
{
    m_Clip.Coefficients({ .m_fDriveDb = fGain * 0.3f,
                          .m_fToneHz = 460.0f,
                          .m_fSymmetry = -44.0f,
                          .m_fMix = 50.0f,
                          .m_fClipFilterHz = 390.0f,
                          .m_fLowPassHz = 1200.0f },
                        m_pProcData.m_fFs);
}

void CClipComp::SetClipCoefs(float fDrive, float fTone, float fSymmetry, float fMix, float fFilter, float fLowPass,
                             float fShelfHz, float fShelfGain)
{
    // Filled by position, so this order has to follow the members of the settings struct.
    m_Clip.Coefficients({ fDrive, fTone, fSymmetry, fMix, fFilter, fLowPass, fShelfGain, fShelfHz }, m_pProcData.m_fFs);
}

void CClipComp::SetCompCoefs(float fType, float fThreshold, float fRatio, float fPosition, float fAttack,
                             float fRelease, float fReleaseFactor, float fMakeUp, float fKnee, float fDetector,
                             float fAutoGainPoint, float fClipMode)
{
    // The order here is the index that SetCompCoef expects, with the type first.
    const float aValues[] = { fType,          fThreshold, fRatio, fPosition, fAttack,        fRelease,
                              fReleaseFactor, fMakeUp,    fKnee,  fDetector, fAutoGainPoint, fClipMode };
    for (long i = 0; i < long(std::size(aValues)); ++i)
        SetCompCoef(i, aValues[i]);
}

void CClipComp::SetCompCoef(long lIndex, float fValue)
{
    // Entry 0 only holds the place of the type, which goes through SetType. Indices outside the
    // table are ignored.
    static constexpr long kParams[] = { 0,
                                        Param::kThresholdDb,
                                        Param::kRatio,
                                        Param::kRatioPosition,
                                        Param::kAttackMs,
                                        Param::kReleaseMs,
                                        Param::kReleaseFactor,
                                        Param::kMakeUpDb,
                                        Param::kKnee,
                                        Param::kDetector,
                                        Param::kAutoGainPointDb,
                                        Param::kClipMode };
    if (lIndex == 0)
        m_Compressor.SetType(-1, CCompressor::eCompType(int(fValue)));
    else if (lIndex > 0 && lIndex < long(std::size(kParams)))
        m_Compressor.Coefficients(-1, kParams[lIndex], fValue);
}

void CClipComp::Reset()
{
    m_Clip.Reset();
    m_Compressor.Reset();
}

void CClipComp::Process()
{
    if (!GetUsed())
        return;
    TProcessInfo info(m_pProcData.m_lPosition, m_pProcData.m_lFrames, m_vInputs.data(), m_vOutputs.data());
    m_Clip.Process(&info);
    // The compressor reads what the clip stage has just written and works in place on the output
    // buffers.
    info.m_ppInputs = m_vOutputs.data();
    m_Compressor.Process(&info);
}

// The model gets the addresses of both buffers, so they are allocated first and must not be
// reallocated while it is in use.
void CBAComp::Setup()
{
    m_Sum.Allocate(size_t(m_pProcData.m_lMaxFrames));
    m_Gains.Allocate(m_Sum.size());
    m_pModel = std::make_unique<CCompressorClassA>(m_pProcData, 2);
    m_pModel->SetSCInput(m_Sum.data());
    m_pModel->SetGRBuffer(m_Gains.data());
}

void CBAComp::SetParam(long lIndex, float fValue, bool bApply)
{
    if (lIndex >= 0 && lIndex < kNumParams) {
        // The flag stays set until CalcCoeffs clears it, even if a later call brings the old value
        // back before anything was applied.
        m_abChanged[lIndex] = m_abChanged[lIndex] || m_afParams[lIndex] != fValue;
        m_afParams[lIndex] = fValue;
    }
    if (bApply)
        CalcCoeffs();
}

void CBAComp::CalcCoeffs()
{
    const auto lMode = long(m_afParams[kMode]);
    const bool bNewMode = m_abChanged[kMode];
    if (lMode >= 1 && lMode <= 3) {
        if (bNewMode) {
            // Modes 1, 2 and 3 become variants 2, 0 and 1.
            m_pModel->Coefficients(Param::kVariant, float((lMode + 1) % 3));
            m_pModel->Coefficients(Param::kAttackMs, 11.0f);
            m_pModel->Coefficients(Param::kReleaseMs, 42.0f);
            m_pModel->Coefficients(Param::kThresholdDb, -50.0f);
        }
        // A new mode sends ratio position and threshold even if they are unchanged, so the -50 dB
        // above gives way to the stored threshold at once.
        if (bNewMode || m_abChanged[kRatioPosition])
            m_pModel->Coefficients(Param::kRatioPosition, m_afParams[kRatioPosition]);
        if (bNewMode || m_abChanged[kThresholdDb])
            m_pModel->Coefficients(Param::kThresholdDb, m_afParams[kThresholdDb]);
    }
    // Values changed in mode 0 don't reach the model although their flags are cleared here.
    // Nothing is lost, as leaving mode 0 counts as a new mode and sends them.
    m_bBypass = lMode == 0;
    std::fill(std::begin(m_abChanged), std::end(m_abChanged), false);
}

void CBAComp::Process()
{
    if (!GetUsed())
        return;
    const auto uFrames = Vec::TLen(m_pProcData.m_lFrames);
    if (m_bBypass) {
        for (long c = 0; c < m_lChannels; ++c)
            Vec::Copy(m_apIn[c], m_apOut[c], uFrames);
        return;
    }
    Vec::Copy(m_apIn[0], m_Sum.data(), uFrames);
    // The sum isn't halved: two equal channels drive the model 6 dB harder than one.
    if (m_lChannels > 1)
        Vec::Add(m_Sum.data(), m_apIn[1], m_Sum.data(), uFrames);
    m_pModel->Process();
    // The same gains for each channel keep the stereo balance.
    for (long c = 0; c < m_lChannels; ++c)
        Vec::Mul(m_apIn[c], m_Gains.data(), m_apOut[c], uFrames);
}
}
