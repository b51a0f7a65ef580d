/*
 * Makes the convolver banks on the worker's thread, from the newest settings to a bank that is
 * ready to play. Load runs once for a request and calls MakeBank, which makes the response, shapes
 * it, measures it and converts it to the rate at which it is played. The bank is published for the
 * audio thread, while news for the main thread waits behind the mutex, which also guards the file.
 */
#include "effects/reverb/convolution/ResponseLoader.h"
#include "effects/reverb/convolution/EnergyCompensation.h"
#include "effects/reverb/convolution/ResponseFile.h"
#include "effects/reverb/convolution/ResponseRate.h"
#include "effects/reverb/convolution/ResponseShaping.h"
#include "effects/reverb/convolution/ResponseSynthesis.h"
#include "platform/VectorDSP.h"
#include <cmath>
#include <new>

inline namespace vxdsp {

// The worker calls Load through this, so it is made after all members that Load uses.
CResponseLoader::CResponseLoader(TReverbSpeakers speakers, float fFs)
    : m_Speakers(std::move(speakers)), m_fFs(fFs), m_Worker("Response", [this] { Load(); })
{}

// The new number has to go into the settings' m_uFile. Without that they would compare equal, and
// Update wouldn't ask for the new file.
uint32_t CResponseLoader::SetFile(CFileRef const& file)
{
    const std::lock_guard<std::mutex> lock(m_Mutex);
    m_File = file;
    return ++m_uFile;
}

// Gives each news once. If two responses end between calls, only the later one is seen.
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
        // Fills news as it goes, so that the kind of a failed response is still reported.
        pBank = MakeBank(settings, news);
    } catch (const std::bad_alloc&) {
        news.m_bTooLong = true;
    }
    news.m_bFailed = !pBank;
    // A failure publishes a silent bank, too, which takes the place of the one before.
    if (!pBank)
        pBank = std::make_unique<CConvolverBank>(TResponse(), m_Speakers, m_fFs, settings.m_lDivisor); // silence
    pBank->Reset(m_lStep);
    m_lLength = news.m_lFrames;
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
        // Copies the file and unlocks before reading, or SetFile would wait for the whole load.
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

static float LoudnessOf(TResponse const& response, float fFs, float fFullFs)
{
    // Measures at the full rate, so that the same response counts as equally loud at any divisor.
    // Converts a copy, because the caller still needs the original at fFs.
    if (fFs == fFullFs)
        return CalcEnergyCompensation(response, fFs);
    TResponse heard = response;
    ConvertRate(heard, fFs, fFullFs);
    return CalcEnergyCompensation(heard, fFullFs);
}

std::unique_ptr<CConvolverBank> CResponseLoader::MakeBank(TResponseSettings const& settings, TNews& news)
{
    // At 96000 with a divisor of 1, recorded responses are made at 96000 and synthesized ones at
    // 48000. With a divisor of 4, both are made at 48000 and converted to 24000 below.
    const float fPlayedFs = m_fFs / float(settings.m_lDivisor), fFullFs = FullRate(m_fFs);
    // Files may hold higher tones
    const bool bFiner = settings.m_eMode == EResponseMode::Sampled && fPlayedFs > fFullFs;
    const float fFs = bFiner ? fPlayedFs : fFullFs;
    TResponse response = Make(settings, fFs);
    news.m_sKind = response.m_sKind;
    news.m_fSeconds = response.m_fSeconds;
    news.m_bPerSource = response.m_bPerSource;
    news.m_bDamaged = response.m_bDamaged;
    news.m_bSoundField = !response.m_vDecoders.empty();
    news.m_lFrames = std::lround(double(response.Length()) * m_fFs / fFs);
    // Without paths a response has failed, except in the empty mode, which goes on to a silent
    // bank.
    if (response.m_vPaths.empty() && settings.m_eMode != EResponseMode::Empty)
        return nullptr;
    m_fProgress = 0.5f;
    // Must come before ShapeResponse, which changes the samples in place.
    if (settings.m_eMode == EResponseMode::Sampled)
        m_Overview.Draw(response, settings, CResponseOverview::kRaw);
    ShapeResponse(response, settings, fFs);
    m_fProgress = 0.7f;
    m_Overview.Draw(response, settings, CResponseOverview::kShaped);
    response.m_fSumGain = CalcSumGain(response, m_Speakers, fFs);
    const float fLoudness = LoudnessOf(response, fFs, fFullFs);
    m_fProgress = 0.8f;
    ConvertRate(response, fFs, fPlayedFs);
    // Played at 96000, a response made for 48000 is scaled by 0.5; at 24000 it is scaled by 2.
    const float fGain = fFullFs / fPlayedFs; // more samples in a second add up to more
    for (TResponsePath& path : response.m_vPaths)
        Vec::Scale(path.m_vSamples.data(), fGain, path.m_vSamples.data(), path.m_vSamples.size());
    auto pBank = std::make_unique<CConvolverBank>(response, m_Speakers, m_fFs, settings.m_lDivisor);
    pBank->m_fLoudness = fLoudness;
    return pBank;
}
}
