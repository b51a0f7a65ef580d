/*
 * Plays one set of models, one model per channel, and changes to another set without a click. The
 * main thread prepares a set, warms it up and publishes it in m_pPending; the audio thread fades
 * the old set's output out, moves the pointer to m_pActive and fades the new set's input in. The
 * main thread may withdraw a pending set by clearing m_pPending, and frees old sets once nothing
 * is pending. In each block the swap comes first, then the controls, then the models with a
 * loudness gain that follows the first control.
 */
#include "analysis/ml/MLModelProcessor.h"
#include "dsp/Units.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <cmath>
#include <thread>
#include <utility>

inline namespace vxdsp {

using namespace VAVozivuzOvuzadov;

static constexpr float kControlTime = 250.0f; // ms
static std::atomic<int> s_iProcessors{ 0 };   // with the last one, the models' measured loudness is freed

std::vector<std::unique_ptr<ICSource>> MLModelProcessor::MakeControls(CProcData& procData, unsigned long uCount)
{
    std::vector<std::unique_ptr<ICSource>> v(uCount);
    for (auto& p : v)
        p = std::make_unique<CSource>(procData, 0);
    return v;
}

MLModelProcessor::MLModelProcessor(CProcData& procData, unsigned char ucChannels, float fFadeMs,
                                   unsigned long uControls)
    : MLModelProcessor(procData, ucChannels, fFadeMs, MakeControls(procData, uControls))
{}

MLModelProcessor::MLModelProcessor(CProcData& procData, unsigned char ucChannels, float fFadeMs,
                                   std::vector<std::unique_ptr<ICSource>> vControls)
    : m_ProcData(procData), m_vpControls(std::move(vControls)), m_vControlSteps(m_vpControls.size()),
      m_vControl(size_t(procData.m_lMaxFrames)), m_vGainSteps(size_t(procData.m_lNumControlBlocks)),
      m_vGain(size_t(procData.m_lMaxFrames)), m_vChannels(ucChannels), m_vpOutputs(ucChannels),
      m_FadeIn(CGlide::Frames(fFadeMs, procData.m_fFs), 1.0f), m_FadeOut(CGlide::Frames(fFadeMs, procData.m_fFs), 1.0f)
{
    // Each control writes its values, one per control block, to its own array in m_vControlSteps;
    // the pointers given here must stay valid, so these arrays must not be reallocated later.
    for (size_t i = 0; i < m_vpControls.size(); ++i) {
        m_vControlSteps[i].Allocate(size_t(procData.m_lNumControlBlocks));
        m_vpControls[i]->SetMode(false);
        m_vpControls[i]->SetTime(kControlTime);
        m_vpControls[i]->SetOutput(0, m_vControlSteps[i].data());
    }
    for (TChannel& channel : m_vChannels)
        channel.m_vThrough.Allocate(size_t(procData.m_lMaxFrames));
    ++s_iProcessors;
}

// Frees the active set too, so the audio thread must be done with this object, and the models
// themselves must still exist.
MLModelProcessor::~MLModelProcessor()
{
    for (auto const& p : m_vpReady)
        Release(*p);
    if (--s_iProcessors == 0)
        clearModelCache();
}

// ---- The audio thread

void MLModelProcessor::Reset()
{
    for (auto const& p : m_vpControls)
        p->Reset();
    m_FadeIn.Jump();
    m_FadeOut.Set(1.0f);
    m_FadeOut.Jump();
    // Makes the next block count as a jump, so that a pending set is taken at once instead of
    // after a fade.
    m_lExpected = -1;
    m_bStarts = true;
    if (TModels const* const pModels = m_pActive.load())
        for (ModelData const* p : *pModels)
            p->model->Clear();
}

// Compares the block's position with the end of the last one: after 256 frames at 1000 it expects
// 1256. It also stores the next expectation, so it has to run once per block.
bool MLModelProcessor::IsContinuous()
{
    const bool bContinuous = m_ProcData.m_lPosition == m_lExpected;
    m_lExpected = m_ProcData.m_lPosition + m_ProcData.m_lFrames;
    return bContinuous;
}

// Installs the set first and clears m_pPending second. If the exchange fails, the main thread has
// withdrawn the set and may be running its models, so the old set returns before a frame is
// processed.
bool MLModelProcessor::TakePending(TModels const* pPending)
{
    TModels const* const pOld = m_pActive.exchange(pPending);
    if (m_pPending.compare_exchange_strong(pPending, nullptr))
        return true;
    m_pActive = pOld; // the main thread has taken them back meanwhile
    return false;
}

void MLModelProcessor::SwapIfNeeded()
{
    // Asked before the early return, because a block without a pending set must move the expected
    // position on as well.
    const bool bContinuous = IsContinuous();
    TModels const* const pPending = m_pPending.load();
    if (!pPending)
        return;
    // While models are kept, the pending set stays where it is and a fade-out already begun turns
    // back up.
    if (m_bKeeps) {
        m_FadeOut.Set(1.0f);
    } else if (pPending == m_pActive.load()) { // the change was called off
        if (TakePending(pPending))
            m_FadeOut.Set(1.0f);
    } else if (bContinuous && m_FadeOut.Value() > 0.0f) {
        // Repeated in each block until the fade reaches zero; the swap follows in the block after
        // that. After a gap there is nothing to fade from, so the swap happens at once.
        m_FadeOut.Set(0.0f);
    } else if (TakePending(pPending)) {
        // The new set fades in at its input, so the output gain can jump back to full. After a gap
        // the input starts at full level, too.
        m_FadeIn.JumpTo(bContinuous ? 0.0f : 1.0f);
        m_FadeOut.Set(1.0f);
        m_FadeOut.Jump();
    }
}

// One value per control block becomes one per frame, in straight lines
static void Spread(const CProcData& procData, float const* pSteps, float& fLast, float* pOut)
{
    const long lBlock = long(procData.m_lControlBlockSize);
    // Example: 100 frames with control blocks of 64 give ramps of 64 and 36 frames. Dividing by
    // the actual length lets the short one reach its value as well, and fLast carries that value
    // into the next block.
    for (long lStart = 0; lStart < procData.m_lFrames; lStart += lBlock, ++pSteps) {
        const long n = std::min(lBlock, long(procData.m_lFrames) - lStart);
        TRamp{ fLast, (*pSteps - fLast) / float(n), *pSteps, n - 1 }.Write(pOut + lStart, n);
        fLast = *pSteps;
    }
}

void MLModelProcessor::RunControl()
{
    for (auto const& p : m_vpControls)
        p->Process();
    if (m_vpControls.empty())
        return;
    // Without an earlier value to come from, the first ramp is flat instead of gliding from a
    // stale one.
    if (m_bStarts)
        m_fLastControl = m_vControlSteps[0][0];
    Spread(m_ProcData, m_vControlSteps[0].data(), m_fLastControl, m_vControl.data());
}

float* MLModelProcessor::RunModel(size_t uChannel, float* pIn, int iFrames)
{
    TChannel& channel = m_vChannels[uChannel];
    TModels const* const pModels = m_pActive.load(std::memory_order_relaxed);
    if (!pModels) {
        // Without models the input passes through a buffer of the channel's own, so a fade-out
        // applied to the result leaves the caller's buffer alone. iFrames must not exceed
        // m_lMaxFrames.
        std::copy_n(pIn, iFrames, channel.m_vThrough.data());
        return channel.m_vThrough.data();
    }
    ModelData const& data = *(*pModels)[uChannel];
    if (m_vpControls.empty())
        return data.model->Process(pIn, iFrames);

    float* const pOut = data.model->Process(pIn, m_vControl.data(), iFrames);
    float const* const pControl = m_vControlSteps[0].data();
    float* const pGain = m_vGainSteps.data();
    // The gain is worked out anew only where the control has changed. The array is shared by the
    // channels and refilled for each, as their models may differ in loudness.
    for (long k = 0; k < m_ProcData.m_lNumSubBlocks; ++k)
        pGain[k] = k > 0 && pControl[k] == pControl[k - 1] ? pGain[k - 1]
                                                           : CalculateLoudnessCompensation(data.loudness, pControl[k]);
    if (m_bStarts)
        channel.m_fLastGain = pGain[0];
    Spread(m_ProcData, pGain, channel.m_fLastGain, m_vGain.data());
    Vec::Mul(pOut, m_vGain.data(), pOut, Vec::TLen(iFrames));
    return pOut;
}

std::span<float*> MLModelProcessor::ProcessModel(std::span<float*> buffers, int iFrames)
{
    if (buffers.size() != m_vChannels.size())
        return buffers;
    // Marks the time in which the pending set may be taken; Plays() waits for its end.
    m_bSwaps = true;
    SwapIfNeeded();
    m_bSwaps = false;
    RunControl();
    const TRamp fadeIn = m_FadeIn.Next(iFrames), fadeOut = m_FadeOut.Next(iFrames);
    for (size_t c = 0; c < buffers.size(); ++c) {
        if (!fadeIn.Is(1.0f))
            fadeIn.Scale(buffers[c], buffers[c], iFrames);
        m_vpOutputs[c] = RunModel(c, buffers[c], iFrames);
        if (!fadeOut.Is(1.0f))
            fadeOut.Scale(m_vpOutputs[c], m_vpOutputs[c], iFrames);
    }
    // Cleared only after the loop, so that each channel starts its gain without a ramp.
    m_bStarts = false;
    return m_vpOutputs;
}

// Interpolates in dB between neighbouring pairs, which must be sorted by value. With -6, -2 and 0
// dB at 0, 0.5 and 1, a value of 0.75 uses the last two and gives -1 dB. Values beyond the ends
// continue the outer line; a single pair, or two with equal values, has slope zero, which avoids a
// division by zero.
float CalculateLoudnessCompensation(std::vector<ModelLoudnessPair> const& vPairs, float fValue)
{
    if (vPairs.empty())
        return 1.0f;
    size_t j = 0;
    while (j + 2 < vPairs.size() && fValue > vPairs[j + 1].value)
        ++j;
    ModelLoudnessPair const &a = vPairs[j], &b = vPairs[std::min(j + 1, vPairs.size() - 1)];
    const float fSlope = b.value > a.value ? (b.dB - a.dB) / (b.value - a.value) : 0.0f;
    return FastGainFromDb(a.dB + (fValue - a.value) * fSlope);
}

// ---- The main thread

long MLModelProcessor::QueryFirstActiveModel()
{
    TModels const* const pModels = m_pActive.load();
    return pModels && !pModels->empty() ? pModels->front()->model->Query() : 0;
}

// Plays silence until the level no longer changes
void MLModelProcessor::WarmUp(TModels const& vModels) const
{
    constexpr int kFrames = 2048, kMaxPasses = 100;
    const std::vector<float> vSilence(kFrames);
    const std::vector<float> vControl(kFrames, m_vpControls.empty() ? 0.0f : m_vpControls[0]->GetValue(true));
    for (ModelData const* pData : vModels) {
        float fLast = 0.0f;
        for (int i = 0; i < kMaxPasses; ++i) {
            float const* const p = m_vpControls.empty()
                                       ? pData->model->Process(vSilence.data(), kFrames)
                                       : pData->model->Process(vSilence.data(), vControl.data(), kFrames);
            const float fLevel = DbFromGain(Vec::MaxMagnitude(p, Vec::TLen(kFrames)));
            // Compares with the previous pass: peaks of -40, -52 and -52.05 dB end it after the
            // third. The limit of 100 passes stops models that don't settle.
            if (std::abs(fLevel - std::exchange(fLast, fLevel)) < 0.1f)
                break;
        }
    }
}

// Whether these models play. No others begin to play until there are pending ones again.
bool MLModelProcessor::Plays(TModels const* pModels)
{
    // Clearing comes before waiting: a swap under way is over when the loop ends, and a later one
    // finds nothing to take. The answer therefore stays true until something is published.
    m_pPending = nullptr;
    while (m_bSwaps) // the audio thread may just be taking them
        std::this_thread::yield();
    return pModels == m_pActive.load();
}

void MLModelProcessor::UpdateModelsOnMainThread(TModels const& vModels)
{
    // The same set asked for twice in a row changes nothing, and neither does one with the wrong
    // number of channels.
    if (vModels.size() != m_vChannels.size() || (m_pAskedFor && vModels == *m_pAskedFor))
        return;
    auto it = std::ranges::find_if(m_vpReady, [&](auto const& p) { return *p == vModels; });
    if (it == m_vpReady.end()) {
        for (ModelData const* pData : vModels) {
            pData->model->Allocate();
            pData->model->Clear();
            pData->model->Start();
        }
        WarmUp(vModels);
        m_vpReady.push_back(std::make_unique<TModels const>(vModels));
        // Adding to the vector may have invalidated the iterator. The sets themselves stay put,
        // being held by pointer, so m_pActive remains valid.
        it = m_vpReady.end() - 1;
    } else if (!Plays(it->get())) { // its last input must not sound now
        for (ModelData const* pData : vModels)
            pData->model->Clear();
        WarmUp(vModels);
    }
    m_pAskedFor = it->get();
    // If this set is still playing, because another was asked for and then dropped, SwapIfNeeded()
    // finds it active already and turns the fade back up.
    m_pPending = m_pAskedFor;
}

void MLModelProcessor::SetControls(std::span<float> values)
{
    // The size is tested in the loop condition, so a wrong number of values sets nothing.
    for (size_t i = 0; i < values.size() && values.size() == m_vpControls.size(); ++i)
        m_vpControls[i]->SetValue(values[i], false);
}

// Pending models settle at the new values before they are heard
void MLModelProcessor::UpdateConditioning(std::span<float> values)
{
    if (values.size() != m_vpControls.size())
        return;
    SetControls(values);
    // Taking the set out keeps the audio thread from starting it during the warm-up. One that is
    // already active is left alone, since the audio thread runs it, and is published again as it
    // was.
    if (TModels const* const pPending = m_pPending.exchange(nullptr)) {
        if (pPending != m_pActive.load())
            WarmUp(*pPending);
        m_pPending = pPending;
    }
}

void MLModelProcessor::Release(TModels const& vModels)
{
    for (ModelData const* pData : vModels) {
        pData->model->Stop();
        pData->model->Clear();
        pData->model->Free();
    }
}

void MLModelProcessor::ReleaseModelsOnMainThreadIfNeeded()
{
    if (m_pPending.load()) // until this set plays, the one before it may be needed
        return;
    // The set asked for last is kept as well as the active one, because UpdateModelsOnMainThread()
    // still reads it through m_pAskedFor.
    std::erase_if(m_vpReady, [this](auto const& p) {
        const bool bOld = p.get() != m_pActive.load() && p.get() != m_pAskedFor;
        if (bOld)
            Release(*p);
        return bOld;
    });
}
}
