/*
 * Keeps a level in two ways. CAutoGain only measures: OnProcess gathers a peak over steps of 512
 * frames, and Move turns it into an envelope and then a fader position. VXDSPAutoGain changes the
 * sound in place: Process limits it piece by piece and sets the next gain by what came out, while
 * Analyze takes one gain from the peak before it limits anything.
 */
#include "effects/mastering/AutoGain.h"
#include "dsp/Units.h"
#include "platform/VectorDSP.h"
#include <algorithm>

inline namespace vxdsp {

CAutoGain::CAutoGain(float fFs, long lChannels)
    : CBasicFX(fFs, lChannels, lChannels, nullptr, kStep), m_Data(kStep, fFs, 1L),
      m_Transients(m_Data, 0, true, 0.0f, false, false), m_lHold(long(fFs))
{}

// The fader position isn't reset, so it stays where it was when the sound starts again.
void CAutoGain::Reset()
{
    m_Transients.Reset();
    m_fPeak = 0.0f;
    m_fEnvelope = kFloor;
    m_lTransient = -1;
    m_lStep = m_lNow = 0;
}

long CAutoGain::OnProcess(TProcessInfo* pInfo)
{
    for (long n = 0; n < pInfo->m_lFrames;) {
        // Pieces end where a step ends, so Move runs at the same spacing for any block size. With
        // m_lStep at 400, a block of 700 frames splits into 112, 512 and 76.
        const long lFrames = std::min(kStep - m_lStep, pInfo->m_lFrames - n);
        for (long c = 0; c < m_lNumInputs; ++c)
            m_fPeak = std::max(m_fPeak, Vec::MaxMagnitude(pInfo->m_ppInputs[c] + n, Vec::TLen(lFrames)));
        m_Data.BeginBlock(lFrames, m_lNow);
        m_Transients.SetInput(0, pInfo->m_ppInputs[0] + n);
        m_Transients.Process();
        n += lFrames;
        m_lNow += lFrames;
        m_lStep += lFrames;
        if (m_lStep == kStep)
            Move();
    }
    for (long c = 0; c < m_lNumOutputs; ++c)
        if (pInfo->m_ppOutputs[c] != pInfo->m_ppInputs[c])
            Vec::Copy(pInfo->m_ppInputs[c], pInfo->m_ppOutputs[c], Vec::TLen(pInfo->m_lFrames));
    return pInfo->m_lFrames;
}

void CAutoGain::Move()
{
    // The rate is in steps per second, 93.75 at 48 kHz, because the weights are applied once a
    // step. A peak that is infinite or NaN counts as 0, or it would stay in the envelope.
    const float fRate = m_fFs / float(kStep), fPeak = m_fPeak < 1e10f ? m_fPeak : 0.0f;
    m_lStep = 0;
    m_fPeak = 0.0f;
    m_fEnvelope += SmoothingWeight(fPeak > m_fEnvelope ? m_fEnvAttack : m_fEnvRelease, fRate) * (fPeak - m_fEnvelope);
    m_fEnvelope = std::max(m_fEnvelope, kFloor);
    // In silence the envelope goes on falling but the position stays, so a pause doesn't pull the
    // fader up.
    if (fPeak <= kFloor)
        return;
    if (CTransient const* const p = m_Transients.GetTransient(0, true);
        p && p->IsFound() && (m_lTransient < 0 || p->m_llPosition > m_lTransient + long(0.1f * m_fFs)))
        m_lTransient = long(p->m_llPosition);

    const float fMissing = m_fTarget - m_fEnvelope;
    // Between the two limits the position rests: with a target of 0.5 it falls above 0.75 and can
    // rise below 0.333. Falling also ends the hold.
    if (m_fEnvelope > 1.5f * m_fTarget) {
        m_lTransient = -1;
        m_fPosition = std::max(m_fPosition + SmoothingWeight(m_fGainRelease, fRate) * fMissing, 0.0f);
    } else if (1.5f * m_fEnvelope < m_fTarget && m_lTransient >= 0) {
        if (m_lTransient + m_lHold < m_lNow)
            m_lTransient = -1;
        m_fPosition = std::min(m_fPosition + SmoothingWeight(m_fGainAttack, fRate) * fMissing, 1.0f);
    }
}

static constexpr float kMostGain = 24.0f, kTarget = -3.0f, kTolerance = 6.0f; // dB

VXDSPAutoGain::VXDSPAutoGain(float fFs) : m_fFs(fFs), m_Data(kPiece, fFs, 16L), m_Limiter(m_Data, 1, true)
{
    m_Limiter.Coefficients(CLimiter::eCoeffTruePeak, 0.0f);
    m_Limiter.Coefficients(CLimiter::eCoeffMode, 1.0f);
    m_Limiter.Coefficients(CLimiter::eCoeffOutputCeiling, 0.0f);
    SetLookAhead(0);
}

void VXDSPAutoGain::SetLookAhead(long long llSamples)
{
    // 48000 samples at 48 kHz give 1000 + 2000 = 3000 ms; from three seconds of look-ahead on, it
    // stays at 5000.
    m_fWeight = SmoothingWeight(std::min(float(llSamples) * 1000.0f / m_fFs + 2000.0f, 5000.0f), m_fFs);
}
void VXDSPAutoGain::Reset()
{
    m_fEnvelope = 0.0f;
    m_fHighest = -1000.0f;
    m_fGain = 0.0f;
    m_Limiter.Reset();
}
void VXDSPAutoGain::SetInputGaindB(float fdB)
{
    m_fGain = std::min(fdB, kMostGain);
    m_Limiter.Coefficients(CLimiter::eCoeffInputGain, m_fGain);
}

void VXDSPAutoGain::Limit(float* pSound, long lFrames)
{
    m_Limiter.Coefficients(CLimiter::eCoeffInputGain, m_fGain);
    m_Data.BeginBlock(lFrames);
    m_Limiter.SetInput(0, pSound);
    m_Limiter.SetOutput(0, pSound);
    m_Limiter.Process();
}

void VXDSPAutoGain::Process(float* pSound, long long llFrames, bool bAnalyse)
{
    if (bAnalyse) {
        Analyze(pSound, llFrames);
        return;
    }
    const float fFall = SmoothingWeight(5000.0f, m_fFs);
    for (long long i = 0; i < llFrames; i += kPiece) {
        const long n = long(std::min<long long>(kPiece, llFrames - i));
        Limit(pSound + i, n);
        const float fPeak = Vec::MaxMagnitude(pSound + i, Vec::TLen(n));
        m_fEnvelope = std::max(fPeak, m_fEnvelope + float(n) * fFall * (fPeak - m_fEnvelope));
        const float fLevel = FastLinToDB(m_fEnvelope), fMissing = kTarget - fLevel;
        // The gain rises only below -9 dB but falls above -3 dB. At -12 dB 9 dB are missing, so it
        // rises; at -6 dB it stays.
        if (fMissing > kTolerance || fLevel > kTarget)
            m_fGain = std::min(m_fGain + float(n) * m_fWeight * fMissing, kMostGain);
    }
}

void VXDSPAutoGain::Analyze(float* pSound, long long llFrames)
{
    m_fHighest = std::max(m_fHighest, FastLinToDB(Vec::MaxMagnitude(pSound, Vec::TLen(llFrames))));
    m_fEnvelope = GainFromDb(m_fHighest);
    // A highest peak of -10 dB gives 7 dB of gain; -40 dB would need 37 and gets 24. m_fHighest
    // lasts until Reset, so earlier calls count too.
    m_fGain = std::min(kMostGain, kTarget - m_fHighest);
    for (long long i = 0; i < llFrames; i += kPiece)
        Limit(pSound + i, long(std::min<long long>(kPiece, llFrames - i)));
}
}
