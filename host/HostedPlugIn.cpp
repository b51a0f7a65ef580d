#include "HostedPlugIn.h"
#include "Errors.h"
#include "Layouts.h"
#include "PlugInCatalogue.h"
#include "Progress.h"
#include "SoundFile.h"
#include "framework/PlugInShell.h"
#include "framework/ProcessInfo.h"
#include "platform/Denormals.h"
#include "platform/MainLoop.h"
#include "platform/MusicalContext.h"
#include <algorithm>
#include <chrono>
#include <cmath>
#include <limits>

CHostedPlugIn::CHostedPlugIn(const TPlugInEntry& entry, const TSetup& setup) : m_pPlugIn(entry.Create()), m_Setup(setup)
{
    m_pPlugIn->SetHost(&m_Host);
    SelectLayout(*m_pPlugIn, setup.m_lLayout, setup.m_lChannels, setup.m_lSideChains);
    const long lStatus =
        m_pPlugIn->Setup(float(setup.m_dRate), setup.m_lMaxFrames, 0, VXDSPPlugIn::renderQuality(setup.m_lQuality));
    if (lStatus != 0)
        throw TFailure(entry.m_sName + " refused to be set up (status " + std::to_string(lStatus) + ")");
    const auto AddBuffers = [&](std::vector<std::vector<float>>& vBuffers, TAudioBusFormat eFormat) {
        vBuffers.resize(vBuffers.size() + size_t(NumChannelsForFormat(eFormat)),
                        std::vector<float>(size_t(setup.m_lMaxFrames)));
    };
    for (long b = 0; b < m_pPlugIn->GetNumInputBusses(); ++b)
        AddBuffers(m_vIn, m_pPlugIn->GetInputBusFormat(b));
    for (long b = 0; b < m_pPlugIn->GetNumOutputBusses(); ++b)
        AddBuffers(m_vOut, m_pPlugIn->GetOutputBusFormat(b));
    m_lInputs = NumChannelsForFormat(m_pPlugIn->GetInputBusFormat(0));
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

void CHostedPlugIn::At(double dSeconds, std::function<void(long)> action)
{
    m_Actions.emplace(dSeconds, std::move(action));
}

void CHostedPlugIn::At(const TTimedEvent& timed)
{
    At(timed.m_dTime, [this, timed](long lTime) {
        CMidiEvent<ZeroExtension> event(lTime, timed.m_aBytes[0], timed.m_aBytes[1], timed.m_aBytes[2]);
        m_pPlugIn->MidiEvent(&event);
    });
}

void CHostedPlugIn::MidiEvent(CMidiEvent<ZeroExtension>* pEvent)
{
    if (pEvent->status >= 0x80 && pEvent->status < 0xF0) // others are for hosts with faders
        m_vSent.push_back({ double(pEvent->m_lTime) / m_Setup.m_dRate,
                            { uint8_t(pEvent->Kind() | pEvent->Channel()), uint8_t(pEvent->GetData1()),
                              uint8_t(pEvent->GetData2()) } });
}

void CHostedPlugIn::Idle()
{
    m_pPlugIn->Idle();
    m_pPlugIn->IdleTick();
    MainLoop::RunOnce();
}

// What the plug-in loads in the background belongs to the sound
void CHostedPlugIn::FinishLoading()
{
    constexpr double kPatience = 120.0;
    for (const double dStart = MainLoop::Now(); m_pPlugIn->GetPendingTaskProgress() < 0.0f; Idle()) {
        if (MainLoop::Now() > dStart + kPatience)
            throw TFailure("the plug-in is still loading after two minutes");
        MainLoop::Run(0.01);
    }
}

double CHostedPlugIn::Latency() { return double(std::max(0L, m_pPlugIn->GetProcessDelay())); }

void CHostedPlugIn::Play(CSoundReader* pInput, CSoundReader* pSideChain, long lFrames, const TOutput& output)
{
    Idle();
    FinishLoading();
    PlayOnce(pInput, pSideChain, lFrames, output);
    m_Host.Check();
    m_Host.CheckAnswers();
}

void CHostedPlugIn::PublishSong()
{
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
}

void CHostedPlugIn::PlayOnce(CSoundReader* pInput, CSoundReader* pSideChain, long lFrames, const TOutput& output)
{
    const double dRate = m_Setup.m_dRate;
    const long lSkip = long(Latency()), lStart = m_lPosition, lIdleFrames = long(0.05 * dRate);
    constexpr long kUnknown = std::numeric_limits<long>::max();
    long lEnd = pInput ? kUnknown : lFrames + lSkip; // known when the input has ended
    const double dExpected = double((pInput ? pInput->Frames() : 0) + lFrames + lSkip);

    std::vector<float*> vpIn, vpOut;
    for (auto& v : m_vIn)
        vpIn.push_back(long(vpIn.size()) < m_lInputs || pSideChain ? v.data() : nullptr);
    for (auto& v : m_vOut)
        vpOut.push_back(v.data());
    const long lSideChains = long(vpIn.size()) - m_lInputs;
    auto itAction = m_Actions.begin();
    const CFlushDenormals flush;
    CProgress progress;

    for (long lDone = 0; lDone < lEnd;) {
        long lBlock = std::min(m_Setup.m_lMaxFrames, lEnd - lDone);
        for (long c = 0; c < m_lInputs && !pInput; ++c)
            std::fill_n(vpIn[size_t(c)], lBlock, 0.0f);
        if (const long lRead = pInput ? pInput->Read(vpIn.data(), m_lInputs, lBlock) : lBlock; lRead < lBlock) {
            lEnd = std::min(lEnd, lDone + lRead + lFrames + lSkip);
            lBlock = std::min(lBlock, lEnd - lDone);
            if (lBlock == 0)
                break;
        }
        if (pSideChain)
            pSideChain->Read(vpIn.data() + m_lInputs, lSideChains, lBlock);

        PublishSong();
        for (; itAction != m_Actions.end(); ++itAction) {
            const long lTime = std::lround(itAction->first * dRate);
            if (lTime >= lDone + lBlock)
                break;
            itAction->second(lStart + lTime);
            FinishLoading();
        }

        TProcessInfo info(m_lPosition, lBlock, vpIn.data(), vpOut.data(), static_cast<IMidiEventSink*>(this));
        const auto tStart = std::chrono::steady_clock::now();
        m_pPlugIn->Execute(&info);
        const std::chrono::duration<double, std::nano> tSpent = std::chrono::steady_clock::now() - tStart;
        if (double(m_lPosition) >= 0.5 * dRate) {
            m_dNanoseconds += tSpent.count();
            m_lTimedFrames += lBlock;
        }

        if (const long lFrom = std::clamp(lSkip - lDone, 0L, lBlock); output && lFrom < lBlock) {
            for (size_t c = 0; c < vpOut.size(); ++c)
                vpOut[c] = m_vOut[c].data() + lFrom;
            output(vpOut.data(), lBlock - lFrom);
            for (size_t c = 0; c < vpOut.size(); ++c)
                vpOut[c] = m_vOut[c].data();
        }
        if ((m_lPosition + lBlock) / lIdleFrames != m_lPosition / lIdleFrames)
            Idle();
        m_lPosition += lBlock;
        lDone += lBlock;
        progress.Show(double(lDone) / dExpected);
    }
}
