#include "effects/reverb/convolution/ResponseLoader.h"
#include "effects/reverb/convolution/EnergyCompensation.h"
#include "effects/reverb/convolution/ResponseFile.h"
#include "effects/reverb/convolution/ResponseShaping.h"
#include "effects/reverb/convolution/ResponseSynthesis.h"
#include <new>

CResponseLoader::CResponseLoader(TReverbSpeakers speakers, float fFs)
    : m_Speakers(std::move(speakers)), m_fFs(fFs), m_Worker("Response", [this] { Load(); })
{}

uint32_t CResponseLoader::SetFile(CFileRef const& file)
{
    const std::lock_guard<std::mutex> lock(m_Mutex);
    m_File = file;
    return ++m_uFile;
}

bool CResponseLoader::TakeNews(TNews& news)
{
    const std::lock_guard<std::mutex> lock(m_Mutex);
    if (!m_bNews)
        return false;
    m_bNews = false;
    news = m_News;
    return true;
}

void CResponseLoader::Load()
{
    const TResponseSettings settings = m_Settings.Latest();
    TNews news;
    TBank pBank;
    m_fProgress = 0.1f;
    m_Overview.Clear();
    try {
        pBank = MakeBank(settings, news);
    } catch (const std::bad_alloc&) { // too long for this machine
    }
    news.m_bFailed = !pBank;
    if (!pBank)
        pBank = std::make_unique<CConvolverBank>(TResponse(), m_Speakers, m_fFs, settings.m_lDivisor); // silence
    pBank->Reset(m_lStep);
    m_Banks.Publish(std::make_unique<TBank>(std::move(pBank)));
    m_fProgress = 0.0f;
    const std::lock_guard<std::mutex> lock(m_Mutex);
    m_News = news;
    m_bNews = true;
}

TResponse CResponseLoader::Make(TResponseSettings const& settings, float fFs)
{
    switch (settings.m_eMode) {
    case EResponseMode::Synthesized: return SynthesizeResponse(settings, m_Speakers, fFs);
    case EResponseMode::Sampled: {
        std::unique_lock<std::mutex> lock(m_Mutex);
        const CFileRef file = m_File;
        lock.unlock();
        return ReadResponse(file, settings, m_Speakers, fFs);
    }
    case EResponseMode::Empty: break;
    }
    TResponse silence;
    silence.m_sKind = "No file loaded";
    return silence;
}

std::unique_ptr<CConvolverBank> CResponseLoader::MakeBank(TResponseSettings const& settings, TNews& news)
{
    const float fFs = m_fFs / float(settings.m_lDivisor);
    TResponse response = Make(settings, fFs);
    news.m_sKind = response.m_sKind;
    news.m_fSeconds = response.m_fSeconds;
    news.m_bPerSource = response.m_bPerSource;
    news.m_bSoundField = !response.m_vDecoders.empty();
    news.m_lFrames = response.Length() * settings.m_lDivisor;
    if (response.m_vPaths.empty() && settings.m_eMode != EResponseMode::Empty)
        return nullptr;
    m_fProgress = 0.5f;
    if (settings.m_eMode == EResponseMode::Sampled)
        m_Overview.Draw(response, settings, CResponseOverview::kRaw);
    ShapeResponse(response, settings, fFs);
    m_fProgress = 0.7f;
    m_Overview.Draw(response, settings, CResponseOverview::kShaped);
    response.m_fSumGain = CalcSumGain(response, m_Speakers, fFs);
    m_fProgress = 0.8f;
    auto pBank = std::make_unique<CConvolverBank>(response, m_Speakers, m_fFs, settings.m_lDivisor);
    pBank->m_fLoudness = CalcEnergyCompensation(response, fFs);
    return pBank;
}
