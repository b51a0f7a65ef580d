/*
 * Builds models for a set of effects, one per effect and channel, and plays the chosen effect
 * through a single MLModelProcessor. The constructor tries the host's sample rate first and turns
 * to half of it when that yields nothing; audio then passes a down-sampler, the processor and an
 * up-sampler on its way back to the caller's buffers. m_Models owns the models while the processor
 * gets bare pointers to them, so entries must stay in place as long as it lives.
 */
#include "analysis/ml/MLModelManager.h"
#include <algorithm>
#include <stdexcept>

inline namespace vxdsp {

using namespace VAVozivuzOvuzadov;

// The inner CProcData keeps the host's control block size in frames, so at half the rate a control
// block lasts twice as long.
MLModelManager::THalfRate::THalfRate(CProcData& host, long lChannels)
    : m_ProcData(long(host.m_lMaxFrames), 0.5f * host.m_fFs, long(host.m_lControlBlockSize))
{
    constexpr long kFFTOrder = 7;
    for (long c = 0; c < lChannels; ++c) {
        m_vBuffers.emplace_back(size_t(host.m_lMaxFrames));
        m_vpBuffers.push_back(m_vBuffers.back().data());
        m_vpDown.push_back(std::make_unique<CDownSampler>(host, m_ProcData, nullptr, kFFTOrder, kSamplerMedium));
        m_vpDown.back()->SetOutput(0, m_vpBuffers.back());
        m_vpUp.push_back(std::make_unique<CUpSampler>(m_ProcData, host, nullptr, kFFTOrder, kSamplerShort));
    }
}

MLModelManager::MLModelManager(CProcData& procData, long lChannels, float fFadeMs, TModelSet const& models)
    : m_ProcData(procData), m_lChannels(lChannels)
{
    if (models.empty())
        throw std::runtime_error("no models provided");
    const int iControls = Helpers::numConditioningValues(*models.begin());
    if (std::ranges::any_of(models, [=](auto e) { return Helpers::numConditioningValues(e) != iControls; }))
        throw std::runtime_error("all models must have the same number of conditioning values");

    MakeModels(models, procData.m_fFs);
    // One model at the full rate is enough to stay there; effects without one are then left out,
    // and choosing them throws later. At half the rate, a single missing effect fails the
    // construction.
    if (m_Models.empty()) {
        MakeModels(models, 0.5 * procData.m_fFs);
        if (m_Models.size() != models.size())
            throw std::runtime_error("Not all models available for current or half samplerate!");
        m_pHalf = std::make_unique<THalfRate>(procData, lChannels);
    }
    // Bound to the CProcData of the rate that the models run at, since fade times and block
    // positions are counted in its frames.
    m_pProcessor = std::make_unique<MLModelProcessor>(m_pHalf ? m_pHalf->m_ProcData : procData,
                                                      (unsigned char)(lChannels), fFadeMs, (unsigned long)(iControls));
}

// A model that is missing for a channel is missing altogether
void MLModelManager::MakeModels(TModelSet const& models, double dRate)
{
    for (const RealtimeFXModel eModel : models) {
        TChannelModels v;
        for (long c = 0; c < m_lChannels; ++c)
            if (auto p = ModelFactory::createModelData(eModel, dRate, 1))
                v.push_back(std::move(p));
        if (long(v.size()) < m_lChannels)
            continue;
        // The maximum covers unchosen models too, so the latency stays the same when another
        // effect is selected.
        for (auto const& p : v)
            m_uLatency = std::max(m_uLatency, p->latency);
        m_Models.emplace(eModel, std::move(v));
    }
}

unsigned MLModelManager::GetMaximumLatency() const
{
    if (!m_pHalf || m_lChannels < 1)
        return m_uLatency;
    // A frame at half the rate lasts two host frames: a model latency of 100 counts as 200, plus
    // both converters.
    return 2 * m_uLatency + unsigned(m_pHalf->m_vpDown[0]->GetLatency() + m_pHalf->m_vpUp[0]->GetLatency());
}

void MLModelManager::UpdateModelsOnMainThread(RealtimeFXModel eModel)
{
    const auto it = m_Models.find(eModel);
    if (it == m_Models.end())
        throw std::runtime_error("Selected model type is not available!");
    // Pointers go in channel order, and the processor recognises a set it already has by comparing
    // them.
    MLModelProcessor::TModels v;
    for (auto const& p : it->second)
        v.push_back(p.get());
    m_pProcessor->UpdateModelsOnMainThread(v);
}

void MLModelManager::Reset()
{
    m_pProcessor->Reset();
    if (!m_pHalf)
        return;
    for (auto const& p : m_pHalf->m_vpDown)
        p->Reset();
    for (auto const& p : m_pHalf->m_vpUp)
        p->Reset();
}

std::span<float*> MLModelManager::ProcessModel(std::span<float*> buffers, int iFrames)
{
    if (!m_pHalf)
        return m_pProcessor->ProcessModel(buffers, iFrames);
    if (long(buffers.size()) != m_lChannels)
        return buffers;
    // Half of an odd number of frames is rounded up and down in turn. On the way back there are as many frames as
    // before.
    long lHalf = 0;
    for (size_t c = 0; c < buffers.size(); ++c) {
        m_pHalf->m_vpDown[c]->SetInput(0, buffers[c]);
        lHalf = m_pHalf->m_vpDown[c]->ProcessAndGetLength();
    }
    // Example: after a half-rate block ending at 256 the processor expects 256, but gets 257 and
    // so sees the gap as well.
    if (m_ProcData.m_lPosition != m_pHalf->m_lExpected)
        ++m_pHalf->m_lPosition; // a gap in the host's stream is one here, too
    m_pHalf->m_lExpected = m_ProcData.m_lPosition + m_ProcData.m_lFrames;
    // Must come before the processor runs, which reads the frame count and position from this
    // CProcData.
    m_pHalf->m_ProcData.BeginBlock(lHalf, m_pHalf->m_lPosition);
    m_pHalf->m_lPosition += lHalf;

    const std::span<float*> results = m_pProcessor->ProcessModel(m_pHalf->m_vpBuffers, int(lHalf));
    for (size_t c = 0; c < buffers.size(); ++c) {
        m_pHalf->m_vpUp[c]->SetInput(0, results[c]);
        m_pHalf->m_vpUp[c]->SetOutput(0, buffers[c]);
        m_pHalf->m_vpUp[c]->ProcessAndGetLength();
    }
    return buffers;
}
}
