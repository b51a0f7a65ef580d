#include "HostedPlugIn.h"
#include "Errors.h"
#include "PlugInCatalogue.h"
#include "Progress.h"
#include "framework/PlugInShell.h"
#include "framework/ProcessInfo.h"
#include "platform/Denormals.h"
#include "platform/MainLoop.h"
#include "platform/MusicalContext.h"
#include <algorithm>
#include <chrono>
#include <cmath>

CHostedPlugIn::CHostedPlugIn(const TPlugInEntry& entry, long lInputs, const TSetup& setup)
    : m_pPlugIn(entry.Create()), m_Setup(setup)
{
    m_pPlugIn->SetHost(&m_Host);
    SelectLayout(lInputs);
    const long lStatus =
        m_pPlugIn->Setup(float(setup.m_dRate), setup.m_lMaxFrames, 0, VXDSPPlugIn::renderQuality(setup.m_lQuality));
    if (lStatus != 0)
        throw TFailure(entry.m_sName + " refused to be set up (status " + std::to_string(lStatus) + ")");
    SetTempi({ { 0.0, 0.0, setup.m_dTempo } });
    const KolxReleaseScope scope;
    m_pPlugIn->SetValueForKey(KolxLend(KolxStringCreate("OfflineRendering")), kKolxTrue);
}

CHostedPlugIn::~CHostedPlugIn() = default;

void CHostedPlugIn::SetTempi(std::vector<TTempo> vTempi)
{
    m_vTempi = std::move(vTempi);
    m_pPlugIn->SetBPM(float(m_vTempi[0].m_dTempo));
}

// The first layout with as many channels in and out as the sound has; else as many in; else, for a mono sound, a stereo
// layout that gets it on both sides. Instruments take the first stereo output.
void CHostedPlugIn::SelectLayout(long lChannels)
{
    long lBest = -1, lBestScore = 0;
    const long lCount = m_pPlugIn->GetNumIOConfigurations();
    for (long i = 0; i < lCount; ++i) {
        const long lIn =
            m_pPlugIn->QueryNumInputBusses(i) > 0 ? NumChannelsForFormat(m_pPlugIn->QueryInputBusFormat(i, 0)) : 0;
        const long lOut =
            m_pPlugIn->QueryNumOutputBusses(i) > 0 ? NumChannelsForFormat(m_pPlugIn->QueryOutputBusFormat(i, 0)) : 0;
        long lScore = 0;
        if (lChannels == 0 || lIn == 0)
            lScore = 1 + (lIn == 0) + 2 * (lOut == 2);
        else if (lIn == lChannels)
            lScore = 3 + (lOut == lIn);
        else if (lChannels == 1 && lIn == 2)
            lScore = 1;
        if (lScore > lBestScore) {
            lBest = i;
            lBestScore = lScore;
        }
    }
    if (lCount > 0 && lBest < 0)
        throw TFailure("the plug-in has no layout for " + std::to_string(lChannels) + " channels");
    if (lCount > 0 && !m_pPlugIn->SelectIOConfiguration(lBest))
        throw TFailure("the plug-in refused the layout for " + std::to_string(lChannels) + " channels");
    for (long b = 0; b < m_pPlugIn->GetNumInputBusses(); ++b)
        (b == 0 ? m_lInputs : m_lSideChains) += NumChannelsForFormat(m_pPlugIn->GetInputBusFormat(b));
    for (long b = 0; b < m_pPlugIn->GetNumOutputBusses(); ++b)
        m_lOutputs += NumChannelsForFormat(m_pPlugIn->GetOutputBusFormat(b));
}

void CHostedPlugIn::Idle()
{
    m_pPlugIn->Idle();
    m_pPlugIn->IdleTick();
    MainLoop::RunOnce();
}

double CHostedPlugIn::Latency() { return double(std::max(0L, m_pPlugIn->GetProcessDelay())); }

std::vector<std::vector<float>> CHostedPlugIn::Render(const std::vector<std::vector<float>>& vInputs,
                                                      const std::vector<std::vector<float>>& vSideChain, long lFrames)
{
    // What the plug-in loads in the background belongs to the sound
    constexpr double kPatience = 30.0;
    Idle();
    for (const double dStart = MainLoop::Now();
         m_pPlugIn->GetPendingTaskProgress() < 0.0f && MainLoop::Now() < dStart + kPatience; Idle())
        MainLoop::Run(0.01);

    const long lMax = m_Setup.m_lMaxFrames, lIdleFrames = long(0.05 * m_Setup.m_dRate);
    const long lSkip = long(Latency());
    const size_t uIn = size_t(m_lInputs), uAll = uIn + size_t(m_lSideChains), uOut = size_t(m_lOutputs);
    std::vector<std::vector<float>> vIn(uAll, std::vector<float>(size_t(lMax))),
        vOut(uOut, std::vector<float>(size_t(lMax)));
    std::vector<std::vector<float>> vResult(uOut);
    for (auto& v : vResult)
        v.reserve(size_t(lFrames));
    std::vector<float*> vpIn(uAll), vpOut(uOut);
    const std::vector<float> vSilence;
    const CFlushDenormals flush;
    CProgress progress;

    for (long lDone = 0; lDone < lFrames + lSkip;) {
        const long lBlock = std::min(lMax, lFrames + lSkip - lDone);
        const auto Fill = [&](size_t uChannel, const std::vector<float>& vSource) {
            float* pBuffer = vIn[uChannel].data();
            const long lLeft = std::clamp(long(vSource.size()) - lDone, 0L, lBlock);
            std::copy_n(vSource.data() + (lLeft ? lDone : 0), lLeft, pBuffer);
            std::fill(pBuffer + lLeft, pBuffer + lBlock, 0.0f);
            vpIn[uChannel] = pBuffer;
        };
        for (size_t c = 0; c < uIn; ++c)
            Fill(c, vInputs.empty() ? vSilence : vInputs[std::min(c, vInputs.size() - 1)]);
        for (size_t c = uIn; c < uAll && !vSideChain.empty(); ++c)
            Fill(c, vSideChain[std::min(c - uIn, vSideChain.size() - 1)]);
        for (size_t c = 0; c < uOut; ++c)
            vpOut[c] = vOut[c].data();

        const double dTime = double(m_lPosition) / m_Setup.m_dRate;
        while (m_uTempo + 1 < m_vTempi.size() && m_vTempi[m_uTempo + 1].m_dTime <= dTime)
            m_pPlugIn->SetBPM(float(m_vTempi[++m_uTempo].m_dTempo));
        const TTempo& tempo = m_vTempi[m_uTempo];
        TransportState transport;
        transport.lPosition = m_lPosition;
        transport.lSongPosition =
            std::llround((tempo.m_dBeat + (dTime - tempo.m_dTime) * tempo.m_dTempo / 60.0) * kSongUnitsPerQuarter);
        transport.lTempo = std::lround(tempo.m_dTempo * 1000.0);
        transport.bPlaying = true;
        SetTransportState(transport);
        if (m_onBlock)
            m_onBlock(m_lPosition, lBlock);

        TProcessInfo info(m_lPosition, lBlock, vpIn.data(), vpOut.data());
        const auto tStart = std::chrono::steady_clock::now();
        m_pPlugIn->Execute(&info);
        const std::chrono::duration<double, std::nano> tSpent = std::chrono::steady_clock::now() - tStart;
        if (double(m_lPosition) >= 0.5 * m_Setup.m_dRate) {
            m_dNanoseconds += tSpent.count();
            m_lTimedFrames += lBlock;
        }

        const long lFrom = std::clamp(lSkip - lDone, 0L, lBlock);
        for (size_t c = 0; c < uOut; ++c)
            vResult[c].insert(vResult[c].end(), vOut[c].data() + lFrom, vOut[c].data() + lBlock);
        if ((m_lPosition + lBlock) / lIdleFrames != m_lPosition / lIdleFrames)
            Idle();
        m_lPosition += lBlock;
        lDone += lBlock;
        progress.Show(double(lDone) / double(lFrames + lSkip));
    }
    return vResult;
}
