/*
 * Runs the convolution reverb block by block: inputs are cleaned and conditioned, convolved,
 * equalised, spread in stereo, levelled and pre-delayed, and the dry sound joins at the end. Set
 * gives the glides new targets, and Reset jumps to them. Responses come from the loader through a
 * hand-over object; TakeResponse picks up a new one at the start of a block, and Convolve fades
 * between old and new.
 */
#include "effects/reverb/convolution/ConvReverb.h"
#include "dsp/FiniteSound.h"
#include "platform/Preferences.h"
#include "platform/RenderThread.h"
#include <algorithm>
#include <cmath>
#include <cstdio>

inline namespace vxdsp {

static constexpr float kGlideMs = 20.0f, kResponseFadeMs = 250.0f;

// A hidden preference switches off the high pass, for the very lowest sounds
static bool KeepsLows()
{
    // The preference is read once per process, at the first call, so the message is printed once
    // at most and a later change has no effect.
    static const bool s_bKeeps = [] {
        bool bExists = false;
        const bool b = PrefsGetBool("SJNoHPF", bExists) && bExists;
        if (b)
            std::fputs("\n\n***SpaceJigsaw input HPF is OFF!***\n\n", stderr);
        return b;
    }();
    return s_bKeeps;
}

// Being static, it can be asked before a reverb exists. The crossover adds its delay only for
// stereo whose image, whole or low, differs from the neutral one.
long CConvReverb::DelayAt(float fFs, TSettings const& s, bool bStereo)
{
    if (!s.m_bCompensate)
        return 0;
    const CDirectionMixer::TImage asItIs;
    const bool bSplit = bStereo && !(s.m_Spread.m_Image == asItIs && s.m_Spread.m_Low == asItIs);
    return CConvolverBank::LatencyAt(s.m_lDivisor) + (bSplit ? CLinearPhaseCrossover::DelayAt(fFs, false) : 0);
}

// Sizes the dry delays. Set asks them for DelayAt, so a divisor above 8 would need a larger value
// here.
static long LongestDelay(float fFs)
{
    return CConvolverBank::LatencyAt(8) + CLinearPhaseCrossover::DelayAt(fFs, false);
}

CConvReverb::TInput::TInput(float fFs, long lLongestDelay) : m_DryDelay(lLongestDelay, CGlide::Frames(kGlideMs, fFs)) {}

CConvReverb::TOutput::TOutput(float fFs)
    : m_Level(CGlide::Frames(kGlideMs, fFs)), m_PreDelay(long(kLongestPreDelay * fFs), CGlide::Frames(kGlideMs, fFs))
{}

CConvReverb::CConvReverb(TReverbSpeakers const& speakers, TAudioBusFormat eFormat, float fFs, CResponseLoader& loader)
    : CBasicFX(fFs, speakers.Inputs(), speakers.Outputs(), nullptr, kFrames), m_Speakers(speakers), m_Loader(loader),
      m_ProcData(kFrames, fFs, 1L), m_EQ(int(speakers.Outputs()), kNumBands, m_ProcData, true, false),
      m_DryMixer(m_ProcData, eFormat, unsigned(speakers.Inputs()), unsigned(speakers.Outputs()), m_bFresh),
      m_bKeepsLows(KeepsLows())
{
    // Each input and output lives in a heap block of its own, so the raw buffer pointers collected
    // here stay valid while the vectors grow.
    for (long k = 0; k < m_lNumInputs; ++k) {
        TInput& input = *m_vInputs.emplace_back(std::make_unique<TInput>(fFs, LongestDelay(fFs)));
        m_vpIn.push_back(input.m_aIn);
        m_vpNew.push_back(input.m_aNew);
        m_DryMixer.SetInput(k, input.m_aDry);
    }
    for (long j = 0; j < m_lNumOutputs; ++j) {
        TOutput& output = *m_vOutputs.emplace_back(std::make_unique<TOutput>(fFs));
        m_vpWet.push_back(output.m_aWet);
        m_vpOld.push_back(output.m_aOld);
        // The equaliser works in place on the wet buffers.
        m_EQ.SetInput(j, output.m_aWet);
        m_EQ.SetOutput(j, output.m_aWet);
    }
    // The place found among the outputs is used as an input index, which makes sense only when
    // both sides have the same number of channels.
    m_lLFE = m_lNumInputs == m_lNumOutputs && m_lNumInputs > 5 ? speakers.FindOutput(kSpeakerLFE) : -1;
    const float fWeight = COnePole::Weight(20.0f, fFs);
    // A ramp that stands still: start and end are equal, and step and moving length are 0.
    m_HighPassWeight = { fWeight, 0.0f, fWeight, 0 };
    for (CGlide* p : { &m_Crossfeed, &m_LFE, &m_Loudness, &m_NewInput })
        p->SetLength(CGlide::Frames(kGlideMs, fFs));
    m_NewShare.SetLength(CGlide::Frames(kResponseFadeMs, fFs));
    // In the order of EBand. The bands start switched off.
    static constexpr long kTypes[kNumBands] = {
        eBQHighPass, eBQLowShelf2, eBQPeak, eBQPeak, eBQHighShelf2, eBQLowPass
    };
    for (int b = 0; b < kNumBands; ++b) {
        m_EQ.SetType(-1, b, kTypes[b], true);
        m_EQ.SetActive(-1, b, false, true);
        m_EQ.SetGlideTime(-1, b, kGlideMs);
    }
    if (m_lNumOutputs == 2)
        m_pSpread = std::make_unique<CDirectionMixer>(fFs, 2, true);
}

CConvReverb::~CConvReverb() = default;

// The gain for one speaker. Centre and LFE take the wet and centre gains and skip both balances.
// For the others, a balance of 0.5 gives 1.33333 * (1 - 0.25) = 1, a balance of 1 gives 1.33 and a
// balance of 0 gives silence.
float CConvReverb::LevelOf(int iSpeaker, TSettings const& s) const
{
    constexpr float kMiddle = 1.33333f; // brings a balance in the middle back to 1
    const auto share = [](float fBalance) { return kMiddle * (1.0f - (1.0f - fBalance) * (1.0f - fBalance)); };
    if (iSpeaker == kSpeakerC || iSpeaker == kSpeakerLFE)
        return s.m_fWet * s.m_fCenter;
    const bool bBalanced = m_lNumOutputs > 2; // a stereo pair stands in front
    const float fFront = bBalanced ? s.m_fFront : 0.5f, fTop = bBalanced ? s.m_fTop : 0.5f;
    // These comparisons lean on the numeric order of the speaker constants.
    const bool bTop = iSpeaker >= kSpeakerLt, bRear = (iSpeaker >= kSpeakerLs && iSpeaker <= kSpeakerCs) ||
                                                      iSpeaker == kSpeakerLts || iSpeaker == kSpeakerRts;
    return s.m_fWet * share(bRear ? 1.0f - fFront : fFront) * share(bTop ? fTop : 1.0f - fTop);
}

void CConvReverb::Set(TSettings const& s)
{
    m_DryMixer.SetDryLevel(s.m_fDry);
    for (size_t j = 0; j < m_vOutputs.size(); ++j)
        m_vOutputs[j]->m_Level.Set(LevelOf(m_Speakers.m_vOut[j].m_iID, s));
    SetPreDelay(s.m_fPreDelay);
    for (auto& pInput : m_vInputs)
        pInput->m_DryDelay.SetDelay(DelayAt(m_fFs, s, m_pSpread != nullptr));
    m_Crossfeed.Set(std::clamp(s.m_fCrossfeed, 0.0f, 1.0f));
    m_LFE.Set(s.m_fLFE);
    m_Loudness.Set(s.m_bLoudness ? 1.0f : 0.0f);
    if (m_pSpread)
        m_pSpread->Coefficients(s.m_Spread);
}

void CConvReverb::SetPreDelay(float fMs)
{
    // Adding a half rounds to the nearest frame: 20 ms at 48 kHz gives 960.
    for (auto& pOutput : m_vOutputs)
        pOutput->m_PreDelay.SetDelay(long(0.001f * fMs * m_fFs + 0.5f));
}

// A render begins with a reset, so that each is the same
void CConvReverb::SetOffline(bool bOffline)
{
    // The flag leaves the reset to the next OnProcess, so a call from another thread does not
    // disturb a block in progress.
    m_Loader.SetStep(bOffline ? 0 : kFrames);
    if (bOffline)
        m_bRestart = true;
}

void CConvReverb::Reset()
{
    // Cleared first, so that a reset asked for earlier is not repeated at the next block.
    m_bRestart = false;
    for (auto& pInput : m_vInputs) {
        pInput->m_HighPass.Reset();
        pInput->m_DryDelay.Reset();
    }
    for (auto& pOutput : m_vOutputs) {
        pOutput->m_Level.Jump();
        pOutput->m_PreDelay.Reset();
    }
    for (CGlide* p : { &m_Crossfeed, &m_LFE, &m_Loudness })
        p->Jump();
    m_EQ.Reset();
    m_DryMixer.Reset();
    if (m_pSpread)
        m_pSpread->Reset();
    // Has to be set before TakeResponse, which then puts a waiting response in place without a
    // fade.
    m_bFresh = true;
    TakeResponse();
    if (TBank const* const p = m_Loader.Banks().Playing())
        (*p)->Reset(CRenderThread::IsOffline() ? 0 : kFrames);
}

// The old response keeps its sound while the new one fills up
void CConvReverb::TakeResponse()
{
    TObjectHandOver<TBank>& banks = m_Loader.Banks();
    // Comes before the test for a new response, so one that arrives during the wait is taken in
    // this same call.
    m_Loader.WaitOffline();
    // The share reaches 1 inside Convolve, so a finished fade is cleared away at the start of the
    // following block.
    if (banks.Fading() && (m_bFresh || m_NewShare.Value() == 1.0f))
        banks.EndFade();
    // One fade at a time: a still newer response waits until the current 250 ms are over.
    if (banks.Fading() || !banks.HasNew())
        return;
    banks.TakeNewAndFade();
    m_NewShare.JumpTo(0.0f);
    m_NewInput.JumpTo(0.0f);
    // Nothing was heard yet, so the old response is dropped at once and the new one gets the full
    // input.
    if (m_bFresh)
        banks.EndFade();
}

void CConvReverb::Condition(TProcessInfo const* pInfo, long lFrames)
{
    for (long k = 0; k < m_lNumInputs; ++k) {
        TInput& input = *m_vInputs[k];
        // Values that are not finite must not get in, because they would stay in the filters and
        // delays.
        CopyFinite(pInfo->m_ppInputs[k], input.m_aIn, lFrames);
        // Written before the high pass, so the dry sound keeps its lows.
        input.m_DryDelay.Write(input.m_aIn, lFrames);
        input.m_DryDelay.ReadWritten(input.m_aDry, lFrames);
        if (!m_bKeepsLows)
            input.m_HighPass.HighPass(m_HighPassWeight, input.m_aIn, lFrames);
    }
    // The glide advances even without an LFE input, as the test comes after Next. The LFE channel
    // is skipped so that it is not added to itself.
    if (const TRamp lfe = m_LFE.Next(lFrames); m_lLFE >= 0 && !lfe.Is(0.0f))
        for (long k = 0; k < m_lNumInputs; ++k)
            if (k != m_lLFE)
                lfe.Add(m_vpIn[m_lLFE], m_vpIn[k], lFrames);
    if (const TRamp crossfeed = m_Crossfeed.Next(lFrames); m_lNumInputs == 2 && !crossfeed.Is(1.0f)) {
        float *const pLeft = m_vpIn[0], *const pRight = m_vpIn[1];
        for (long i = 0; i < lFrames; ++i) {
            // Left and right always keep their sum. With 1 on the left, 0 on the right and a
            // crossfeed of 0.75, the difference is 0.75, and the result is 0.75 left and 0.25
            // right.
            const float fDifference = crossfeed.At(i) * (pLeft[i] - pRight[i]), fLeft = pLeft[i];
            pLeft[i] = pRight[i] + fDifference;
            pRight[i] = fLeft - fDifference;
        }
    }
}

// The response's gain, on its way between its own loudness and the one that all have
static TRamp LoudnessOf(CConvolverBank const& bank, TRamp const& share)
{
    // Start, step and end are all scaled alike, so the result is still a straight ramp. A bank
    // loudness of 0.5 takes the gain from 1 at share 0 to 0.5 at share 1.
    const float f = bank.m_fLoudness - 1.0f;
    return { 1.0f + f * share.m_fFrom, f * share.m_fStep, 1.0f + f * share.m_fTo, share.m_lMoving };
}

void CConvReverb::Convolve(long lFrames)
{
    TObjectHandOver<TBank>& banks = m_Loader.Banks();
    // Taken before the early return, so the glide keeps moving while there is no response.
    const TRamp loudness = m_Loudness.Next(lFrames);
    const auto play = [&](TBank const& pBank, std::vector<float*> const& vpIn, std::vector<float*> const& vpOut) {
        pBank->Process(vpIn.data(), vpOut.data(), lFrames);
        const TRamp gain = LoudnessOf(*pBank, loudness);
        for (float* p : vpOut)
            gain.Scale(p, p, lFrames);
    };
    TBank const *const pNow = banks.Playing(), *const pOld = banks.Fading();
    // The later stages still read the wet buffers, so these must hold silence and not the last
    // block.
    if (!pNow) {
        for (float* p : m_vpWet)
            std::fill_n(p, lFrames, 0.0f);
        return;
    }
    if (!pOld)
        return play(*pNow, m_vpIn, m_vpWet);
    // The new response gets its input faded in over 20 ms so that it does not start with a jump,
    // and its share of the output grows over 250 ms. The old one still gets the full input, so its
    // sound goes on evenly.
    const TRamp input = m_NewInput.To(1.0f, lFrames), share = m_NewShare.To(1.0f, lFrames);
    for (size_t k = 0; k < m_vpIn.size(); ++k)
        input.Scale(m_vpIn[k], m_vpNew[k], lFrames);
    play(*pNow, m_vpNew, m_vpWet);
    play(*pOld, m_vpIn, m_vpOld);
    for (size_t j = 0; j < m_vpWet.size(); ++j)
        share.Mix(m_vpOld[j], m_vpWet[j], m_vpWet[j], lFrames);
}

// The restart comes first, then the response, so a whole block is played with one choice of banks.
long CConvReverb::OnProcess(TProcessInfo* pInfo)
{
    const long lFrames = pInfo->m_lFrames;
    if (m_bRestart.Take())
        Reset();
    TakeResponse();
    m_ProcData.BeginBlock(lFrames);
    Condition(pInfo, lFrames);
    Convolve(lFrames);
    m_EQ.Process();
    if (m_pSpread) {
        TProcessInfo wet(pInfo->m_lPosition, lFrames, m_vpWet.data(), m_vpWet.data());
        m_pSpread->Process(&wet);
    }
    for (long j = 0; j < m_lNumOutputs; ++j) {
        TOutput& output = *m_vOutputs[j];
        // The level lies before the pre-delay, so sound already waiting there keeps the level it
        // went in with.
        output.m_Level.Next(lFrames).Scale(output.m_aWet, output.m_aWet, lFrames);
        output.m_PreDelay.Write(output.m_aWet, lFrames);
        output.m_PreDelay.ReadWritten(pInfo->m_ppOutputs[j], lFrames);
        // The dry mixer works on the buffer that now holds the wet sound, so it must run after
        // this loop.
        m_DryMixer.SetOutput(j, pInfo->m_ppOutputs[j]);
    }
    m_DryMixer.Process();
    m_bFresh = false;
    return lFrames;
}

void CConvReverb::TickleMemory()
{
    // There may be no response yet.
    if (TBank const* const p = m_Loader.Banks().Playing())
        (*p)->TickleMemory();
}
}
