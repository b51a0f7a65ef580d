/*
 * Computes one gain from the filtered key and multiplies it onto the delayed channels. OnProcess
 * collects signals and keys, passes them through the delay, has CalcEnvelope make the gains and
 * then writes the outputs. The key that drives the gate isn't delayed, so the gate can open ahead
 * of the sound. m_Envelope holds in turn the mixed key, its filtered form, its level and the
 * gains, each step overwriting the last, so their order is fixed. Setters only store targets,
 * which the next block picks up.
 */
#include "dsp/blocks/dynamics/NoisegateFX.h"
#include "dsp/Units.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <utility>

inline namespace vxdsp {

static constexpr long kMaxChannels = 16;

CNoisegateFX::CNoisegateFX(float fFs, long lKeys, long lChannels, long lMaxFrames, bool bKeyMix)
    : CBasicFX(fFs, lChannels, lChannels, nullptr, lMaxFrames), m_lChannels(std::min(lChannels, kMaxChannels)),
      m_lKeys(lKeys), m_ProcData(lMaxFrames, fFs, 1L), m_KeyFilter(1, 3, m_ProcData, true, true),
      m_KeyBranch(1, 1, m_ProcData, true, true), m_Envelope(size_t(lMaxFrames)), m_Branch(size_t(lMaxFrames))
{
    m_lNumKeys = lKeys;
    // With key mix there are twice as many streams, and OnProcess recognises the mode by that
    // number. The history's fFs frames are one second, the longest look-ahead that SetLookahead
    // admits.
    for (long c = 0; c < m_lChannels * (bKeyMix && lKeys > 0 ? 2 : 1); ++c)
        m_vStreams.push_back({ CHistoryBuffer(long(fFs), lMaxFrames), CAlignedBuffer<float>(size_t(lMaxFrames)) });

    m_KeyFilter.SetInput(0, m_Envelope.data());
    m_KeyFilter.SetOutput(0, m_Envelope.data());
    m_KeyFilter.SetType(-1, 0, eBQHighPass, false);
    m_KeyFilter.SetType(-1, 1, eBQLowPass, false);
    m_KeyFilter.SetType(-1, 2, eBQLowPass, false);
    // Reads the buffer that m_KeyFilter overwrites in place, so this branch has to run first.
    m_KeyBranch.SetInput(0, m_Envelope.data());
    m_KeyBranch.SetOutput(0, m_Branch.data());
    m_KeyBranch.SetType(-1, 0, eBQHighPass, false);
    CNoisegateFX::Coefficients({ .m_fLowCut = 200.0f });
}

void CNoisegateFX::Reset()
{
    for (TStream& stream : m_vStreams)
        stream.m_History.Reset();
    m_Delay.Reset(m_lLookAhead);
    m_KeyFilter.Reset();
    m_KeyBranch.Reset();
    m_LowCut.Reset();
    m_HighCut.Reset();
    m_fPeak = m_fHeardKey = 0.0f;
    m_fHeardShare = 1.0f;
    m_bHeardReject = m_bReject;
    m_fGain = m_fClosedGain.Get();
    m_bOpen = false;
    // Equal to the closed gain, so that RunGate doesn't take the first block for a change of
    // reduction.
    m_fClosedBefore = m_fGain;
    m_lHoldLeft = m_lAttackLeft = m_lClosedGlide = 0;
}

void CNoisegateFX::Coefficients(const TGateSettings& settings)
{
    SetThreshold(settings.m_fThreshold, settings.m_fHysteresis);
    SetReduction(settings.m_fReduction);
    SetAttack(settings.m_fAttackMs);
    SetHoldTime(settings.m_fHoldMs);
    SetReleaseTime(settings.m_fReleaseMs);
    SetLookahead(settings.m_fLookAheadMs);
    SetKeylisten(settings.m_fKeyListen);
    SetKeyFilter(settings.m_fHighCut, settings.m_fLowCut, settings.m_iFilterMode);
}

void CNoisegateFX::SetThreshold(float fThreshold, float fHysteresis)
{
    const float fOpen = GainFromDb(std::clamp(fThreshold, -100.0f, 0.0f));
    m_fOpenAbove = fOpen;
    // A product of gains is a sum in dB. Hysteresis is at most 0 dB, so the gate never closes
    // above its opening threshold: -40 and -6 dB give 0.01 and about 0.005.
    m_fCloseBelow = fOpen * GainFromDb(std::clamp(fHysteresis, -100.0f, 0.0f));
}

void CNoisegateFX::SetReduction(float fDB)
{
    fDB = std::clamp(fDB, -120.0f, 120.0f);
    // At least one of the two gains is 1. -20 dB gives 0.1 closed and 1 open, +20 dB gives 1
    // closed and 0.1 open.
    m_fClosedGain = fDB < 0.0f ? GainFromDb(fDB) : 1.0f;
    m_fOpenGain = fDB < 0.0f ? 1.0f : GainFromDb(-fDB);
}

void CNoisegateFX::SetAttack(float fMilliseconds)
{
    // The added frame keeps the count above 0, since RunGate divides by it: 1 ms at 48 kHz gives
    // 49.
    m_lAttack = long(double(m_fFs) * 0.001 * std::clamp(fMilliseconds, 0.0f, 1000.0f)) + 1;
}
void CNoisegateFX::SetHoldTime(float fMilliseconds)
{
    m_lHold = long(std::clamp(fMilliseconds, 0.0f, 10000.0f) * 0.001f * m_fFs);
}
void CNoisegateFX::SetReleaseTime(float fMilliseconds)
{
    m_fRelease = SmoothingWeight(std::clamp(fMilliseconds, 0.0f, 5000.0f), m_fFs);
}

void CNoisegateFX::SetLookahead(float fMilliseconds)
{
    m_lLookAhead = LookaheadFrames(std::clamp(fMilliseconds, 0.0f, 1000.0f), m_fFs);
}

void CNoisegateFX::SetKeyFilter(float fHighCut, float fLowCut, int iMode)
{
    m_HighCut.SetFreq(std::clamp(fHighCut, 20.0f, 20000.0f));
    m_LowCut.SetFreq(std::clamp(fLowCut, 20.0f, 20000.0f));
    m_bReject = iMode != 0;
}

// Glides the key's filters, because the ringing after a jump would open the gate
void CNoisegateFX::MoveKeyFilter(long lFrames)
{
    const bool bReject = m_bReject;
    // After a reset the filters have to be set even if no frequency moves; otherwise a settled
    // glide in an unchanged mode needs no work.
    if (!m_LowCut.IsReset() && !m_LowCut.Moves() && !m_HighCut.Moves() && m_bFilterRejects == bReject)
        return;
    if (bReject && !m_bFilterRejects)
        m_KeyBranch.Reset(); // since it hasn't run meanwhile
    m_bFilterRejects = bReject;
    // There is one step per block, so the rate is that of the blocks: 256 frames at 48 kHz make
    // 187.5 steps a second. This keeps the glide's duration about the same for different block
    // lengths.
    const float fWeight = SmoothingWeight(30.0f, m_fFs / float(lFrames));
    m_LowCut.Step(fWeight);
    m_HighCut.Step(fWeight);
    const float fLowCut = m_LowCut.Freq(), fHighCut = m_HighCut.Freq();
    m_KeyFilter.SetFrequency(-1, 0, fLowCut, true);
    // Compares the gliding frequency, not the setting, so an edge on its way to 20 Hz keeps
    // filtering until it gets there.
    m_KeyFilter.SetActive(-1, 0, !bReject && fLowCut != 20.0f, false);
    m_KeyFilter.SetFrequency(-1, 1, fHighCut, true);
    m_KeyFilter.SetActive(-1, 1, !bReject && fHighCut != 20000.0f, false);
    // A band of its own, since one that jumped between both frequencies would ring
    m_KeyFilter.SetFrequency(-1, 2, fLowCut, true);
    m_KeyFilter.SetActive(-1, 2, bReject, false);
    m_KeyBranch.SetFrequency(-1, 0, fHighCut, true);
}

void CNoisegateFX::PeakTracking(float* pKey, long lFrames)
{
    float fPeak = m_fPeak;
    for (long i = 0; i < lFrames; ++i) {
        // Falls by the same share each frame: at 96 kHz gates close in half the time, and songs rely on it
        const float x = std::abs(pKey[i]), fFalling = fPeak + 0.002f * (x - fPeak + 1e-10f);
        // Rises at once, but falls by 0.002 of the distance: after a peak of 1.0, silence gives
        // about 0.998 next.
        pKey[i] = fPeak = x > fPeak ? x : fFalling;
    }
    m_fPeak = fPeak < 1e30f ? fPeak : 0.0f; // NaN or infinite input must not stay
}

// Turns the levels in the envelope buffer into gains
void CNoisegateFX::RunGate(long lFrames)
{
    // Read once, so a setting that changes meanwhile can't disturb a ramp in the middle of the
    // block.
    const float fOpenAbove = m_fOpenAbove, fCloseBelow = m_fCloseBelow, fClosed = m_fClosedGain, fOpen = m_fOpenGain;
    float fRelease = m_fRelease;
    const long lHold = m_lHold, lAttack = m_lAttack;
    float* pEnvelope = m_Envelope.data();
    float fGain = m_fGain, fStep = m_fStep;
    long lHoldLeft = m_lHoldLeft, lAttackLeft = m_lAttackLeft;
    bool bOpen = m_bOpen;
    if (bOpen && fOpen != m_fOpenBefore) { // a new reduction while open: a jump would click
        // Ramps for at least 5 ms, about 240 frames at 48 kHz, even if the attack is shorter.
        lAttackLeft = std::max(lAttack, long(0.005f * m_fFs));
        fStep = (fOpen - fGain) / float(lAttackLeft);
    }
    m_fOpenBefore = fOpen;
    if (fClosed != m_fClosedBefore) // or while closed
        m_lClosedGlide = long(0.02f * m_fFs);
    m_fClosedBefore = fClosed;
    if (m_lClosedGlide > 0) {
        // A smaller weight is a slower release. For about 20 ms the gain moves no faster than with
        // a release of 5 ms, so a new closed gain is approached without a click. The count falls
        // by whole blocks.
        fRelease = std::min(fRelease, SmoothingWeight(5.0f, m_fFs));
        m_lClosedGlide -= lFrames;
    }
    for (long i = 0; i < lFrames; ++i) {
        const bool bLoud = pEnvelope[i] > (bOpen ? fCloseBelow : fOpenAbove);
        if (bLoud) {
            if (!bOpen) { // linear attack from wherever the release has come
                bOpen = true;
                lAttackLeft = lAttack;
                fStep = (fOpen - fGain) / float(lAttack);
            }
            // Each loud frame refills the hold. With a hold of 2 the gate stays open for two quiet
            // frames and closes in the third.
            lHoldLeft = lHold;
        } else if (lHoldLeft > 0) {
            --lHoldLeft;
        } else {
            bOpen = false;
        }
        if (bOpen) {
            lAttackLeft = lAttackLeft > 0 ? lAttackLeft - 1 : 0;
            // Counts back from the target, so the ramp ends exactly on fOpen without gathering
            // rounding errors. From 0 to 1 in 4 frames the step is 0.25 and the gains are 0.25,
            // 0.5, 0.75 and 1. With no frames left the gain stays at fOpen.
            fGain = fOpen - float(lAttackLeft) * fStep;
        } else {
            fGain += fRelease * (fClosed - fGain);
        }
        pEnvelope[i] = fGain;
    }
    m_fGain = fGain;
    m_fStep = fStep;
    m_lHoldLeft = lHoldLeft;
    m_lAttackLeft = lAttackLeft;
    m_bOpen = bOpen;
}

void CNoisegateFX::CalcEnvelope(float** ppKeys, long lKeys, long lFrames)
{
    const auto uFrames = Vec::TLen(lFrames);
    float* pEnvelope = m_Envelope.data();
    // Takes the mean, so the level doesn't grow with the number of channels: two equal keys of 0.5
    // give 0.5.
    Vec::Scale(ppKeys[0], 1.0f / float(lKeys), pEnvelope, uFrames);
    for (long c = 1; c < lKeys; ++c)
        Vec::ScaleAdd(ppKeys[c], 1.0f / float(lKeys), pEnvelope, pEnvelope, uFrames);
    // Has to come before the filters run, since it decides whether the branch is used and clears
    // its old state.
    MoveKeyFilter(lFrames);
    const bool bReject = m_bFilterRejects;
    if (bReject)
        m_KeyBranch.Process();
    m_KeyFilter.Process();
    if (bReject)
        Vec::Sub(pEnvelope, m_Branch.data(), pEnvelope, uFrames);
    if (m_bKeyListen && lFrames > 0) {                           // the filtered key is heard, and the gate stands still
        if (std::exchange(m_bHeardReject, bReject) != bReject) { // another kind of filter fades in
            m_fHeardRest = m_fHeardKey;
            m_fHeardShare = 0.0f;
        }
        for (long i = 0; i < lFrames && m_fHeardShare < 1.0f; ++i) {
            pEnvelope[i] = m_fHeardShare * pEnvelope[i] + (1.0f - m_fHeardShare) * m_fHeardRest;
            // Reaches 1 after 5 ms, or 240 frames at 48 kHz. Until then the sound moves from the
            // last sample heard to the new filter's output.
            m_fHeardShare += 200.0f / m_fFs;
        }
        m_fHeardKey = pEnvelope[lFrames - 1];
        return;
    }
    // Keeps up with the mode while the gate works, so that turning on key listen later starts no
    // fade for an old change.
    m_bHeardReject = bReject;
    PeakTracking(pEnvelope, lFrames);
    RunGate(lFrames);
}

long CNoisegateFX::OnProcess(TProcessInfo* pInfo)
{
    const long lFrames = pInfo->m_lFrames;
    // The key's filters move once per call, so a long block is cut up while they glide; otherwise
    // their steps would be coarse.
    if (lFrames > CFilterGlide::kMaxFrames && (m_LowCut.Moves() || m_HighCut.Moves())) {
        ProcessPieces(pInfo, CFilterGlide::kMaxFrames);
        return lFrames;
    }
    const auto uFrames = Vec::TLen(lFrames);
    m_ProcData.BeginBlock(lFrames, pInfo->m_lPosition);

    // One gain for all channels. A missing key is replaced by the first one, and without any the signal is its own.
    float *apIn[kMaxChannels], *apKey[kMaxChannels];
    bool bKeyed = false;
    for (long c = 0; c < m_lChannels; ++c) {
        apIn[c] = apKey[c] = pInfo->m_ppInputs[c] ? pInfo->m_ppInputs[c] : CGen::m_pNullBuf;
        float* pKey = c < m_lKeys ? pInfo->m_ppInputs[m_lChannels + c] : nullptr;
        // Finds the first connected key. If only the second of two is there, both channels use it.
        for (long k = 0; !pKey && k < m_lKeys; ++k)
            pKey = pInfo->m_ppInputs[m_lChannels + k];
        if (pKey)
            apKey[c] = pKey;
        // A key in the same buffer as its channel's input doesn't count as a side chain.
        bKeyed = bKeyed || apKey[c] != apIn[c];
    }
    const bool bKeyMix = m_vStreams.size() > size_t(m_lChannels);
    m_Delay.Begin(m_lLookAhead, long(0.01f * m_fFs));
    // Stores the new samples in the histories and turns the pointers to the delayed ones. Begin
    // and End enclose both calls, so signals and keys get the same delay.
    const auto delay = [&](float const** ppSignals, long lFirst) {
        for (long c = 0; c < m_lChannels; ++c) {
            TStream& stream = m_vStreams[lFirst + c];
            float* pNew = stream.m_History.Append(lFrames);
            Vec::Copy(ppSignals[c], pNew, uFrames);
            ppSignals[c] = m_Delay.Read(pNew, stream.m_Faded.data(), lFrames);
        }
    };
    const float *apSignal[kMaxChannels], *apHeardKey[kMaxChannels];
    std::copy_n(apIn, m_lChannels, apSignal);
    if (bKeyed)
        std::copy_n(apKey, m_lChannels, apHeardKey);
    else // without a key silence enters the delay: the key's rest is played now, not when a key returns
        std::fill_n(apHeardKey, m_lChannels, CGen::m_pNullBuf);
    delay(apSignal, 0);
    if (bKeyMix)
        delay(apHeardKey, m_lChannels);
    m_Delay.End(lFrames);
    // Leaves only after the histories have been fed, so the delay holds current samples when the
    // gate takes over again. Input and key are heard undelayed here.
    if (bKeyMix && bKeyed && m_bDirectMix) {
        for (long c = 0; c < m_lChannels; ++c)
            if (pInfo->m_ppOutputs[c])
                Vec::Add(apIn[c], apKey[c], pInfo->m_ppOutputs[c], uFrames);
        return lFrames;
    }

    // Uses the undelayed keys: with a look-ahead of 5 ms at 48 kHz the gain starts to rise 240
    // frames before the loud sound is played.
    CalcEnvelope(apKey, m_lChannels, lFrames);
    const bool bKeyListen = m_bKeyListen;
    for (long c = 0; c < m_lChannels; ++c) {
        float* pOut = pInfo->m_ppOutputs[c];
        if (!pOut)
            continue;
        if (bKeyListen)
            Vec::Copy(m_Envelope.data(), pOut, uFrames);
        else
            Vec::Mul(apSignal[c], m_Envelope.data(), pOut, uFrames);
        // Added after the gain, so a closed gate doesn't silence the key.
        if (bKeyMix)
            Vec::Add(pOut, apHeardKey[c], pOut, uFrames);
    }
    return lFrames;
}
}
