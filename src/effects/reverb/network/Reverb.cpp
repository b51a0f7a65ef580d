/*
 * Runs the stereo reverb: host sound is resampled to the network's rate, sent through pre-delay,
 * chorus, early reflections, echo, combs and allpasses, filtered, and resampled back. Setters only
 * store values and mark them as changed; the processing picks them up between chunks and fades
 * from the old plan to the new one. A change of quality instead fades the wet sound out, restarts
 * the network from silence at the new rate and fades in again. All delay lines share the frame
 * counter m_uNow, which moves on once per chunk.
 */
#include "effects/reverb/network/Reverb.h"
#include <cmath>
#include <memory>

inline namespace vxdsp {

bool CReverbBase::CreateAndInit(CReverbBase** ppEngine, float fHostFs, long, int iQuality, BitDepth_t eDepth)
{
    if (!ppEngine)
        return false;
    // The old engine goes first, so an unknown precision leaves a null pointer behind, not a stale
    // one.
    delete *ppEngine;
    *ppEngine = nullptr;
    if (eDepth == kDoublePrecision)
        *ppEngine = new CReverb<double>;
    else if (eDepth == kSinglePrecision)
        *ppEngine = new CReverb<float>;
    else
        return false;
    (*ppEngine)->SetQuality(iQuality);
    (*ppEngine)->SetSampleRate(fHostFs);
    return true;
}

bool CReverbBase::ChangeBitDepth(CReverbBase** ppEngine, BitDepth_t eDepth)
{
    if (!ppEngine || !*ppEngine || (*ppEngine)->GetBitDepth() == eDepth)
        return false;
    // The rate and the quality are read from the old engine before the call deletes it.
    return CreateAndInit(ppEngine, (*ppEngine)->GetSampleRate(), 0, (*ppEngine)->GetQuality(), eDepth);
}

void CReverbBase::Set(double& dSetting, float f, float fMin, float fMax)
{
    const double d = double(f > fMin ? std::min(f, fMax) : fMin); // NaN becomes fMin
    // Compares after the clamp, so an out-of-range value sent twice starts no second fade: a room
    // size of 1.5 is stored as 0.99 both times. The flag is only ever raised here; TakeSettings
    // lowers it.
    m_bChanged = m_bChanged || d != dSetting;
    dSetting = d;
}

void CReverbBase::SetRoomType(int iType)
{
    // The type is used as an index into the reflection patterns, so it must be in range.
    iType = std::clamp(iType, 0, kNumRoomTypes - 1);
    m_bChanged = m_bChanged || iType != m_Settings.m_iRoomType;
    m_Settings.m_iRoomType = iType;
}

void CReverbBase::SetCrossoverAndDamping(float fLowMidHz, float fMidHighHz, float fHigh, float fMid, float fLow)
{
    Set(m_Settings.m_dLowMidHz, fLowMidHz, 5.0f, 1e5f);
    Set(m_Settings.m_dMidHighHz, fMidHighHz, 5.0f, 1e5f);
    Set(m_Settings.m_dHighRatio, fHigh, 1e-3f, 1e3f);
    Set(m_Settings.m_dMidRatio, fMid, 1e-3f, 1e3f);
    Set(m_Settings.m_dLowRatio, fLow, 1e-3f, 1e3f);
}

void CReverbBase::SetEcho(float fIntensity, float fSizeMs)
{
    Set(m_Settings.m_dEchoIntensity, fIntensity);
    // Intensity is stored first because the size depends on it. Without an echo the size rests at
    // 300 ms, so moving it then causes no new plan.
    Set(m_Settings.m_dEchoSize, m_Settings.m_dEchoIntensity == 0.0 ? 300.0f : fSizeMs, 50.0f, 750.0f);
}

void CReverbBase::SetAutoModulation(float fDepth)
{
    // Leaving manual modulation counts as a change even if the depth stays the same. Depths from 0
    // to 1 become 0.1 to 1.0.
    m_bChanged = m_bChanged || m_Settings.m_bManualMod;
    m_Settings.m_bManualMod = false;
    Set(m_Settings.m_dAutoMod, 0.1f + 0.9f * std::clamp(fDepth, 0.0f, 1.0f));
}

void CReverbBase::SetModulation(float fAmount, float fHz, float fSpread)
{
    m_bChanged = m_bChanged || !m_Settings.m_bManualMod;
    m_Settings.m_bManualMod = true;
    Set(m_Settings.m_dAutoMod, 0.3f);
    Set(m_Settings.m_dModAmount, fAmount, 0.0f, 100.0f);
    Set(m_Settings.m_dModHz, fHz, 0.0f, 1000.0f);
    Set(m_Settings.m_dModSpread, fSpread, -1.0f, 1.0f);
}

void CReverbBase::TCuts::SetFreqs(float fLowCut, float fHighCut)
{
    // Stored as given: the upper limit depends on the network's rate, so TakeCuts applies it.
    m_bChanged = m_bChanged || m_aHz[0] != fLowCut || m_aHz[1] != fHighCut;
    m_aHz[0] = fLowCut;
    m_aHz[1] = fHighCut;
}

void CReverbBase::TCuts::Enable(bool bLowCut, bool bHighCut)
{
    m_bChanged = m_bChanged || m_aOn[0] != bLowCut || m_aOn[1] != bHighCut;
    m_aOn[0] = bLowCut;
    m_aOn[1] = bHighCut;
}

void CReverbBase::GetReflections(TReflectionList* pList) const
{
    if (!pList)
        return;
    // Levels are scaled so that the room types look alike
    static constexpr float kScales[] = { 1.17f, 0.73f, 0.51f, 0.5f, 0.9f, 0.4f, 0.25f, 0.25f, 0.12f, 1.5f };
    const float fScale = size_t(m_Settings.m_iRoomType) < std::size(kScales) ? kScales[m_Settings.m_iRoomType] : 1.0f;
    const TReverbPlan plan = DesignReverb(m_Settings, 1000.0); // a frame is a millisecond
    const auto& vPattern = ReflectionPatterns()[m_Settings.m_iRoomType];
    // Taps alternate between left and right, so pattern entry k / 2 serves two of them. Entries
    // are appended behind those already counted, which means the caller must set m_llCount
    // beforehand, and a full list ends the loop.
    for (long k = 0; k < 2 * plan.m_lTaps && pList->m_llCount < int64_t(std::size(pList->m_aEntries)); ++k) {
        const TReflection& r = vPattern[k / 2];
        const auto& tap = k & 1 ? r.m_Right : r.m_Left;
        const double dGain = std::abs(plan.m_aTaps[k].m_dToLeft + plan.m_aTaps[k].m_dToRight);
        // The room size stretches the pattern: at 0.5 the factor is 0.525, and a tap at 100 ms is
        // shown at 52.5 ms. At size 0, 5 % of the time remains.
        pList->m_aEntries[pList->m_llCount++] = { float((0.05 + 0.95 * m_Settings.m_dSize) * tap.m_dTime),
                                                  float(tap.m_dGain * dGain * plan.m_dEarlyGain) * fScale };
    }
}

// The longest loops and delays, in seconds
static constexpr double kMaxEcho = 0.83, kMaxChorus = 0.47, kMaxHistory = 0.46, kMaxSwing = 0.05, kMaxComb = 0.34;

template <class T>
CReverb<T>::CReverb(const TReverbLimits& limits)
    : m_dMaxRate(RateOf(limits.m_iQuality)), m_Early(m_dMaxRate),
      m_Chorus(long(kMaxChorus * m_dMaxRate), long(kMaxSwing * m_dMaxRate)),
      m_Echo(long(kMaxEcho * m_dMaxRate), long(kMaxSwing * m_dMaxRate)), m_Combs(long(kMaxComb * m_dMaxRate)),
      m_CutData(kPiece, 44100.0f, 1L), m_EarlyCuts(2, 2, m_CutData, true, false),
      m_LateCuts(2, 2, m_CutData, true, false), m_OutputCuts(2, 2, m_CutData, true, false)
{
    // Memory is sized for the highest rate allowed, and WantedRate never goes above it, so a later
    // change of quality needs no allocation. At 96000 Hz a pre-delay of 4000 ms takes 384000
    // frames.
    for (size_t c = 0; c < 2; ++c) {
        m_aPreDelays[c].Allocate(long(0.001 * double(limits.m_fPreDelay) * m_dMaxRate), c);
        m_aHistories[c].Allocate(long(kMaxHistory * m_dMaxRate), c);
    }
    for (CReverbLine<T>& line : m_aAllpasses)
        line.Allocate(2200);
    for (CBiquadChain* p : { &m_EarlyCuts, &m_LateCuts, &m_OutputCuts }) {
        p->SetDoublePrecision(sizeof(T) == sizeof(double));
        for (int i = 0; i < 2; ++i) {
            p->SetType(-1, i, i == 0 ? eBQHighPass : eBQLowPass, false);
            p->SetAiBi(-1, i, 2.5f, 1.0f, true);
        }
    }
    SetSampleRate(m_fHostFs);
    ReflectionPatterns(); // computed now, not when the audio thread asks for them
}

template <class T> void CReverb<T>::SetSampleRate(float fHostFs)
{
    m_fHostFs = fHostFs;
    // These four glides count host frames; those for the early and late levels count frames of the
    // network and get their length in BeginAtRate.
    for (CGlide* p : { &m_WetGlide, &m_DryGlide, &m_Fade, &m_Input })
        p->SetLength(CGlide::Frames(20.0f, fHostFs));
    Reset();
}

template <class T> void CReverb<T>::BeginAtRate(double dRate)
{
    m_dRate = dRate;
    m_In.SetRates(double(m_fHostFs), dRate);
    m_Out.SetRates(dRate, double(m_fHostFs));
    // Host frames per piece, chosen so that the resampled piece fits the buffers of kPiece + 2
    // frames. With a host at 48000 Hz and the network at 96000 Hz, that is about half of kPiece.
    m_lPiece = std::clamp(long(double(kPiece - 2) * double(m_fHostFs) / dRate), 1L, kHostPiece);
    m_CutData.SetFs(float(dRate));
    for (CBiquadChain* p : { &m_EarlyCuts, &m_LateCuts, &m_OutputCuts })
        for (int i = 0; i < 2; ++i)
            p->SetGlideTime(-1, i, 20.0f);
    m_EarlyGlide.SetLength(CGlide::Frames(20.0f, float(dRate)));
    m_LateGlide.SetLength(CGlide::Frames(20.0f, float(dRate)));
    // The highest frequency allowed for a cut depends on the rate, so all of them are set again.
    for (TCuts& cuts : m_aCuts)
        cuts.m_bChanged = true;
    Silence();
}

template <class T> void CReverb<T>::Silence()
{
    // Begins with a reserve of silence: both resamplers look two frames ahead, and the number of frames that they give
    // varies by one from piece to piece
    m_lWaiting = m_dRate == double(m_fHostFs) ? 0 : 4 + long(3.0 * double(m_fHostFs) / m_dRate);
    for (long c = 0; c < 2; ++c) {
        std::fill_n(m_aaWaiting[c], m_lWaiting, 0.0f);
        // The frame counter runs on through a reset; the lines are told the frame at which they
        // begin anew.
        m_aPreDelays[c].Begin(m_uNow);
        m_aHistories[c].Begin(m_uNow);
        m_aEmphasis[c] = T(0);
    }
    for (CReverbLine<T>& line : m_aAllpasses)
        line.Begin(m_uNow);
    m_Early.Begin(m_uNow);
    m_Chorus.Begin(m_uNow);
    m_Echo.Begin(m_uNow);
    m_Combs.Begin(m_uNow);
    for (CBiquadChain* p : { &m_EarlyCuts, &m_LateCuts, &m_OutputCuts })
        p->Reset();
    m_PlanFade.Stop();
    m_bFresh = true;
}

template <class T> void CReverb<T>::Reset()
{
    // Starts from silence, so the glides may jump to their targets: no ramp from the earlier gains
    // is left to be heard.
    BeginAtRate(WantedRate());
    m_Fade.JumpTo(1.0f);
    m_Input.JumpTo(1.0f);
    m_WetGlide.JumpTo(m_bWet ? m_fWet : 0.0f);
    m_DryGlide.JumpTo(m_bDry ? m_fDry : 0.0f);
}

template <class T> void CReverb<T>::TakeCuts()
{
    CBiquadChain* const apChains[kNumCuts] = { &m_EarlyCuts, &m_LateCuts, &m_OutputCuts };
    for (long k = 0; k < kNumCuts; ++k) {
        if (!m_aCuts[k].m_bChanged)
            continue;
        m_aCuts[k].m_bChanged = false;
        for (int i = 0; i < 2; ++i) {
            apChains[k]->SetActive(-1, i, m_aCuts[k].m_aOn[i], false);
            // At 22050 Hz the limit is 10584 Hz, so the default high cut of 20000 Hz is lowered to
            // that. The stored value stays, and returns with a higher rate.
            apChains[k]->SetFrequency(-1, i, std::clamp(m_aCuts[k].m_aHz[i], 5.0f, 0.48f * float(m_dRate)), true);
        }
    }
}

// Called when the fade to the last plan is over: until then new settings wait
template <class T> void CReverb<T>::TakeSettings()
{
    if (!m_bChanged && !m_bFresh)
        return;
    m_Old = m_Now;
    m_Now = DesignReverb(m_Settings, m_dRate);
    // The line has memory for a limited delay, whatever the settings ask for.
    m_Now.m_lPreDelay = std::min(m_Now.m_lPreDelay, m_aPreDelays[0].MaxDelay());
    // At 96000 Hz this is 2880 frames.
    m_PlanFade.SetLength(long(0.03 * m_dRate));
    m_PlanFade.Start();
    // Nothing sounds yet, so there is no old plan to fade from: the new one is taken as both, and
    // the levels jump to their values.
    if (m_bFresh) {
        Arrive();
        m_EarlyGlide.JumpTo(EarlyGain());
        m_LateGlide.JumpTo(LateGain());
    } else
        m_Combs.SetPlans(m_Old, m_Now, m_uNow);
    // Allpasses that the old plan didn't use may still hold sound from an earlier time, so they
    // begin empty. After Arrive both counts are equal and the loop does nothing.
    for (long k = m_Old.m_lAllpasses; k < m_Now.m_lAllpasses; ++k)
        m_aAllpasses[k].Begin(m_uNow);
    m_bChanged = m_bFresh = false;
}

template <class T> void CReverb<T>::Arrive()
{
    m_PlanFade.Stop();
    // The network always mixes m_Old and m_Now, so at rest both must be the same plan.
    m_Old = m_Now;
    m_Combs.SetPlans(m_Now, m_Now, m_uNow);
}

template <class T> void CReverb<T>::Process(float** ppIn, float** ppOut, long lFrames, int iClearOutput)
{
    // A new quality first sends m_Fade towards 0 over 20 ms. The first call that begins with it at
    // 0 switches the rate, and the same call starts the way back to 1. If nothing sounds yet, the
    // switch needs no fade.
    if (WantedRate() != m_dRate && (m_bFresh || m_Fade.Value() == 0.0f)) {
        BeginAtRate(WantedRate());
        m_Input.JumpTo(0.0f); // a sudden start of the input would go round as a click
    }
    // Comes after the change of rate, which marks the cuts as changed.
    TakeCuts();
    // The ramps cover the whole call, which is why the pieces below read them at lDone + i.
    const TRamp dry = m_DryGlide.To(m_bDry ? m_fDry : 0.0f, lFrames);
    const TRamp wet = m_WetGlide.To(m_bWet ? m_fWet : 0.0f, lFrames);
    const TRamp input = m_Input.To(1.0f, lFrames);
    const TRamp fade = m_Fade.To(WantedRate() == m_dRate ? 1.0f : 0.0f, lFrames);
    for (long lDone = 0, n; lDone < lFrames; lDone += n) {
        n = std::min(lFrames - lDone, m_lPiece);
        float aaIn[2][kHostPiece], aaInner[2][kPiece + 2];
        // The input is copied before any output is touched, so the outputs may be the inputs.
        for (long c = 0; c < 2; ++c)
            std::copy_n((ppIn[c] ? ppIn[c] : ppIn[0]) + lDone, n, aaIn[c]);
        float* const apInner[2] = { aaInner[0], aaInner[1] };
        float aaFaded[2][kHostPiece];
        // Fades only what enters the network; the dry sound below still uses aaIn.
        if (input.Moves())
            for (long c = 0; c < 2; ++c)
                for (long i = 0; i < n; ++i)
                    aaFaded[c][i] = input.At(lDone + i) * aaIn[c][i];
        const auto& aaNew = input.Moves() ? aaFaded : aaIn;
        const long lInner = m_In.Process({ aaNew[0], aaNew[1] }, apInner, n);
        RunPiece(apInner, lInner);
        // New frames go behind those still waiting, since the resampler doesn't give exactly n
        // each time.
        m_lWaiting += m_Out.Process({ aaInner[0], aaInner[1] },
                                    { m_aaWaiting[0] + m_lWaiting, m_aaWaiting[1] + m_lWaiting }, lInner);

        // Clears both sides before adding either. With a missing right output both sides go into
        // the left one, and clearing inside the next loop would wipe out the first.
        for (long c = 0; iClearOutput && c < 2; ++c)
            if (ppOut[c])
                std::fill_n(ppOut[c] + lDone, n, 0.0f);
        for (long c = 0; c < 2; ++c) {
            float* const pOut = (ppOut[c] ? ppOut[c] : ppOut[0]) + lDone;
            for (long i = 0; i < n; ++i)
                pOut[i] += dry.At(lDone + i) * aaIn[c][i] + wet.At(lDone + i) * fade.At(lDone + i) * m_aaWaiting[c][i];
            // Moves the rest to the front. The target lies before the source, so a forward copy
            // may overlap.
            std::copy(m_aaWaiting[c] + n, m_aaWaiting[c] + m_lWaiting, m_aaWaiting[c]);
        }
        m_lWaiting -= n;
    }
}

// Turns sound at the network's rate into reverb, in place
template <class T> void CReverb<T>::RunPiece(float* const (&apSides)[2], long lFrames)
{
    float aaEarly[2][kPiece + 2], aaLate[2][kPiece + 2];
    for (long lDone = 0, n; lDone < lFrames; lDone += n) {
        // Settings wait while a fade runs, since there is room for just two plans. One changed in
        // mid-fade is heard from the next fade on.
        if (!m_PlanFade.Moves())
            TakeSettings();
        n = m_PlanFade.Next(std::min(lFrames - lDone, kChunk));
        // The late part starts at zero because RunNetwork adds to it.
        T aaIn[2][kChunk], aaFirst[2][kChunk], aaLast[2][kChunk] = {};
        for (long c = 0; c < 2; ++c)
            std::copy_n(apSides[c] + lDone, n, aaIn[c]);
        const TPlanShare<T> share = m_PlanFade.Share<T>();
        RunNetwork(share, { aaIn[0], aaIn[1] }, { aaFirst[0], aaFirst[1] }, { aaLast[0], aaLast[1] }, n);
        for (long c = 0; c < 2; ++c)
            for (long i = 0; i < n; ++i) {
                aaEarly[c][lDone + i] =
                    float(share.Mix(T(m_Old.m_dEarlyGain), T(m_Now.m_dEarlyGain), i) * aaFirst[c][i]);
                aaLate[c][lDone + i] = float(share.Mix(T(m_Old.m_dLateGain), T(m_Now.m_dLateGain), i) * aaLast[c][i]);
            }
        // Moves on only after the whole network has run: within a chunk, all lines must agree on
        // the frame.
        m_uNow += size_t(n);
        if (m_PlanFade.Advance(n))
            Arrive();
    }

    // All three filter pairs share m_CutData, so the block is announced once, before the first of
    // them runs.
    m_CutData.BeginBlock(lFrames);
    const auto cut = [](CBiquadChain& cuts, float* pLeft, float* pRight) {
        cuts.SetInput(0, pLeft);
        cuts.SetInput(1, pRight);
        cuts.SetOutput(0, pLeft);
        cuts.SetOutput(1, pRight);
        cuts.Process();
    };
    cut(m_EarlyCuts, aaEarly[0], aaEarly[1]);
    cut(m_LateCuts, aaLate[0], aaLate[1]);
    // With a mix of 0.75 the early gain is 2 - 1.5 = 0.5 and the late one 1, each times its own
    // level.
    const TRamp early = m_EarlyGlide.To(EarlyGain(), lFrames), late = m_LateGlide.To(LateGain(), lFrames);
    for (long c = 0; c < 2; ++c) {
        // The early sound replaces the input in apSides, and the late sound is then added to it,
        // so the order matters.
        early.Scale(aaEarly[c], apSides[c], lFrames);
        late.Add(aaLate[c], apSides[c], lFrames);
    }
    cut(m_OutputCuts, apSides[0], apSides[1]);
}

template <class T>
void CReverb<T>::RunNetwork(const TPlanShare<T>& share, T* const (&apIn)[2], T* const (&apEarly)[2],
                            T* const (&apLate)[2], long lFrames)
{
    T aaScratch[2][kChunk];
    for (long c = 0; c < 2; ++c) {
        m_aPreDelays[c].Write(m_uNow, apIn[c], lFrames);
        // The answer need not lie in aaScratch, hence the copy from p.
        const T* const p =
            m_aPreDelays[c].Read(m_uNow, m_Old.m_lPreDelay, m_Now.m_lPreDelay, share, aaScratch[c], lFrames);
        std::copy_n(p, lFrames, apIn[c]);
    }
    // Runs as long as either plan has a chorus. If just one has it, the untouched copy in
    // aaScratch is faded against the result, in the direction of the new plan.
    if (m_Now.m_bChorus || m_Old.m_bChorus) {
        for (long c = 0; c < 2; ++c)
            std::copy_n(apIn[c], lFrames, aaScratch[c]);
        m_Chorus.Process(m_uNow, m_Old.m_aChorus, m_Now.m_aChorus, m_Now.m_dEchoLowPole, m_Now.m_dHighPole, m_dRate,
                         share, apIn, lFrames);
        for (long c = 0; m_Now.m_bChorus != m_Old.m_bChorus && c < 2; ++c)
            for (long i = 0; i < lFrames; ++i)
                apIn[c][i] = m_Now.m_bChorus ? share.Mix(aaScratch[c][i], apIn[c][i], i)
                                             : share.Mix(apIn[c][i], aaScratch[c][i], i);
    }
    m_Early.Process(m_uNow, m_Old, m_Now, share, { apIn[0], apIn[1] }, apEarly, lFrames);

    // The echo's sound goes into the combs, with its high tones raised
    T aaEcho[2][kChunk];
    // Works on a copy, because apEarly is also the early output and must stay free of the echo.
    for (long c = 0; c < 2; ++c)
        std::copy_n(apEarly[c], lFrames, aaEcho[c]);
    m_Echo.Process(m_uNow, m_Old.m_aEcho, m_Now.m_aEcho, m_Now.m_dEchoLowPole, m_Now.m_dHighPole, m_dRate, share,
                   { aaEcho[0], aaEcho[1] }, lFrames);
    for (long c = 0; c < 2; ++c) {
        T last = m_aEmphasis[c];
        for (long i = 0; i < lFrames; ++i) {
            // Each side takes from both echo channels, so the echo must be finished for both
            // before this loop.
            const T in = share.Mix(T(m_Old.m_dSame), T(m_Now.m_dSame), i) * aaEcho[c][i] +
                         share.Mix(T(m_Old.m_dCross), T(m_Now.m_dCross), i) * aaEcho[1 - c][i];
            // A steady 1 stays 1, while a swing between 1 and -1 at each frame grows to 2. The
            // last input is kept across chunks, or each border would click.
            aaScratch[c][i] = T(1.5) * in - T(0.5) * last;
            last = in;
        }
        m_aEmphasis[c] = last;
        // The combs read these histories, so both sides are written before they run.
        m_aHistories[c].Write(m_uNow, aaScratch[c], lFrames);
    }
    m_Combs.Process(m_uNow, share, m_aHistories, apLate[0], apLate[1], lFrames);

    // Even ones lie in series on the left, odd ones on the right. Going from 4 to 6, the loop
    // reaches k = 5 for the whole fade, and the two new ones can come in gradually.
    for (long k = 0; k < std::max(m_Old.m_lAllpasses, m_Now.m_lAllpasses); ++k) {
        RunAllpass(PartOf(k, m_Old.m_lAllpasses, m_Now.m_lAllpasses), m_aAllpasses[k], m_uNow, m_Old.m_aAllpass[k],
                   m_Now.m_aAllpass[k], T(-0.5), T(-0.5), share, apLate[k & 1], lFrames);
    }
}

// The bodies are in this source file, so other code can use just these two types.
template class CReverb<float>;
template class CReverb<double>;
}
