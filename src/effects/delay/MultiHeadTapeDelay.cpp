/*
 * Runs four tape delays side by side on one signal, the input plus the echoes that return from the
 * block before. Their outputs are weighted by the head switches, added up and coloured by a
 * filter. That sum is both the echo in the output and what goes into the return lines. Settings
 * and levels are set from outside and glide, except in the first block after a reset.
 */
#include "effects/delay/MultiHeadTapeDelay.h"
#include <cmath>

inline namespace vxdsp {

CMultiHeadTapeDelay::CMultiHeadTapeDelay(float fFs, long lChannels)
    : CBasicFX(fFs, lChannels, lChannels, nullptr, kReturn), m_ProcData(kReturn, fFs, kReturn),
      m_Tone(int(lChannels), 2, m_ProcData, false, false), m_vReturns(size_t(lChannels), CDelayLine(kReturn, kReturn)),
      m_Bus(size_t(lChannels * kReturn)), m_Head(size_t(lChannels * kReturn)), m_Sum(size_t(lChannels * kReturn))
{
    for (auto& pHead : m_apHeads)
        pHead = std::make_unique<CTapeDelay>(fFs, lChannels, kReturn, CTapeDelay::EFeedbackLaw::Straight);
    for (CGlide* p : { &m_Dry, &m_Echo, &m_Swell, &m_aHeads[0], &m_aHeads[1], &m_aHeads[2], &m_aHeads[3] })
        p->SetLength(CGlide::Frames(20.0f, fFs));
    // Heads and amplifier favour the middle frequencies. Nothing is boosted: each peak's gain is taken back.
    for (int i = 0; i < 2; ++i) {
        m_Tone.SetType(-1, i, eBQPeak, false);
        m_Tone.SetFrequency(-1, i, 1060.0f, false);
        m_Tone.SetQ(-1, i, 0.48f, -3.0f, false);
        m_Tone.SetGaindB(-1, i, 10.5f, false);
        // 10.5 dB are taken back as a factor of about 0.3. The two bands together leave 1060 Hz as
        // it is and lower frequencies far from it by up to 21 dB.
        m_Tone.SetGain(-1, i, std::pow(10.0f, -10.5f / 20.0f), true);
    }
    Set({});
}

// The limit of 100 keeps the root from going negative. A wear of 75 is bent to 0.5 and gives a
// flutter rate of 2.5 Hz, a wear of 100 gives 10 Hz.
void CMultiHeadTapeDelay::Set(const TSettings& s)
{
    // Flutter rate up to 10 Hz, most of it at the end of the control
    const float fBent = 1.0f - std::sqrt(1.0f - 0.01f * std::min(s.m_fWear, 100.0f));
    int iHeard = 0;
    for (int i = 0; i < kHeads; ++i) {
        // With 200 ms the heads stand at 200, 400, 600 and 800 ms. Their spread alternates in
        // sign, so that neighbours lean to opposite sides.
        m_apHeads[i]->Set({ .m_fTime = s.m_fTime * float(i + 1),
                            .m_bSynced = s.m_bSynced,
                            .m_fFeedback = s.m_fFeedback,
                            .m_fHighCut = s.m_fHighCut,
                            .m_fLowCut = s.m_fLowCut,
                            .m_fFlutterRate = 10.0f * fBent * fBent,
                            .m_fFlutter = s.m_fWear,
                            .m_bDiffuse = s.m_fWear > 11.0f,
                            .m_fSpread = (i % 2 ? -100.0f : 100.0f) * std::sqrt(0.01f * s.m_fWear),
                            .m_bStraightFlutter = true,
                            .m_fFastest = 0.1f });
        m_aHeads[i].Set(float(s.m_aHeads[i]));
        iHeard += s.m_aHeads[i];
    }
    m_Dry.Set(0.01f * s.m_fDry);
    m_Echo.Set(0.01f * s.m_fEcho);
    // Shared among the heads that are on, so that switching more of them on doesn't raise the
    // loop's gain. With all four, 100% adds each at 0.25. Counting at least one avoids a division
    // by zero.
    m_Swell.Set(0.01f * s.m_fSwell / float(std::max(iHeard, 1)));
}

void CMultiHeadTapeDelay::SetTempo(float fBPM)
{
    for (auto& pHead : m_apHeads)
        pHead->SetTempo(fBPM);
}

void CMultiHeadTapeDelay::Reset()
{
    for (auto& pHead : m_apHeads)
        pHead->Reset();
    m_Tone.Reset();
    for (CDelayLine& line : m_vReturns)
        line.Reset();
    // Makes the next block start at the set levels instead of gliding there.
    m_bFresh = true;
}

// Takes at most kReturn frames, the size of each channel's part of the buffers, and at most two
// channels.
long CMultiHeadTapeDelay::OnProcess(TProcessInfo* pInfo)
{
    const long n = pInfo->m_lFrames;
    if (m_bFresh)
        for (CGlide* p : { &m_Dry, &m_Echo, &m_Swell, &m_aHeads[0], &m_aHeads[1], &m_aHeads[2], &m_aHeads[3] })
            p->Jump();
    m_bFresh = false;

    float *apBus[2], *apHead[2];
    const TRamp swell = m_Swell.Next(n), dry = m_Dry.Next(n), echo = m_Echo.Next(n);
    for (long c = 0; c < m_lNumOutputs; ++c) {
        apBus[c] = m_Bus.data() + c * kReturn;
        apHead[c] = m_Head.data() + c * kReturn;
        // The returns are read before this block's sum is written. That works because the block is
        // no longer than the lines' delay.
        m_vReturns[c].Read(apHead[c], n);
        std::copy_n(pInfo->m_ppInputs[c], n, apBus[c]);
        swell.Add(apHead[c], apBus[c], n);
    }
    m_Sum.Clear();
    for (int i = 0; i < kHeads; ++i) {
        // apHead held the returns until now and is reused for each head in turn, so its output
        // must be added to the sum before the next one runs. Heads that are off run too and keep
        // their tape filled.
        TProcessInfo info(pInfo->m_lPosition, n, apBus, apHead);
        m_apHeads[i]->OnProcess(&info);
        const TRamp level = m_aHeads[i].Next(n);
        for (long c = 0; c < m_lNumOutputs; ++c)
            level.Add(apHead[c], m_Sum.data() + c * kReturn, n);
    }
    m_ProcData.BeginBlock(n);
    for (long c = 0; c < m_lNumOutputs; ++c) {
        m_Tone.SetInput(c, m_Sum.data() + c * kReturn);
        m_Tone.SetOutput(c, m_Sum.data() + c * kReturn);
    }
    m_Tone.Process();
    for (long c = 0; c < m_lNumOutputs; ++c) {
        const float* const pSum = m_Sum.data() + c * kReturn;
        m_vReturns[c].Write(pSum, n);
        // The outputs are written only here, after the last use of the input for the heads. The
        // dry part replaces what was in them, the echo is added.
        dry.Scale(pInfo->m_ppInputs[c], pInfo->m_ppOutputs[c], n);
        echo.Add(pSum, pInfo->m_ppOutputs[c], n);
    }
    return n;
}
}
