#pragma once
#include "framework/Gen.h"
#include "framework/PlugInShell.h"
#include "framework/ProcessInfo.h"
#include "framework/SettingOf.h"
#include "framework/TestTransport.h"
#include "platform/Host.h"
#include <algorithm>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

// The host of all tests: real speaker angles, settable tunings, and a record of what was reported
class CTestHost : public CSpeakerHost
{
public:
    struct TReport
    {
        long m_lID;
        TAutoCallbackHint m_eHint;
        long m_lValue;
        EventSource m_eSource;
    };

    float GetTuningReference() override { return m_fTuning; }
    float GetNoteTuning(long lNote, long) override { return lNote >= 0 && lNote < 128 ? m_aNoteTuning[lNote] : 0.0f; }
    long NotifyAutomation(long lID, TAutoCallbackHint eHint, long lValue, EventSource eSource) override
    {
        if (m_bRecord) {
            const std::lock_guard<std::mutex> lock(m_Mutex);
            m_vReports.push_back({ lID, eHint, lValue, eSource });
        }
        return 0;
    }

    // The reports since the last call, as "parameter:hint " each
    std::string TakeReports()
    {
        std::string s;
        const std::lock_guard<std::mutex> lock(m_Mutex);
        for (const TReport& r : m_vReports)
            s += std::to_string(r.m_lID) + ":" + std::to_string(int(r.m_eHint)) + " ";
        m_vReports.clear();
        return s;
    }

    bool m_bRecord = true;
    float m_fTuning = 0.0f, m_aNoteTuning[128] = {};
    std::vector<TReport> m_vReports;

private:
    std::mutex m_Mutex;
};

// What a plug-in sends during its blocks
class CTestEventSink : public IMidiEventSink
{
public:
    using TEvent = CMidiEvent<ZeroExtension>;
    CTestEventSink() { m_vEvents.reserve(4096); }
    void MidiEvent(TEvent* pEvent) override
    {
        if (m_vEvents.size() < m_vEvents.capacity()) // nothing allocates inside Execute
            m_vEvents.push_back(*pEvent);
    }
    std::vector<TEvent> m_vEvents;
};

// A plug-in set up in one of its layouts, with buffers for it
class CTestPlugIn
{
public:
    explicit CTestPlugIn(CPlugInShell* pPlugIn, long lLayout = 1, float fFs = 48000.0f, long lMaxFrames = 512)
        : m_pPlugIn(pPlugIn)
    {
        m_pPlugIn->SetHost(&m_Host);
        const long lLayouts = m_pPlugIn->GetNumIOConfigurations();
        if (lLayouts)
            m_pPlugIn->SelectIOConfiguration(std::min(lLayout, lLayouts - 1));
        // Plug-ins are set up for no longer blocks, but play them
        m_lStatus = m_pPlugIn->Setup(fFs, std::min(lMaxFrames, CGen::kMaxFrames), 0, VXDSPPlugIn::kNormalQuality);
        for (long b = 0; b < m_pPlugIn->GetNumInputBusses(); ++b)
            m_vIn.resize(m_vIn.size() + size_t(m_pPlugIn->GetNumChannelsOnInputBus(b)),
                         std::vector<float>(size_t(lMaxFrames)));
        for (long b = 0; b < m_pPlugIn->GetNumOutputBusses(); ++b)
            m_vOut.resize(m_vOut.size() + size_t(m_pPlugIn->GetNumChannelsOnOutputBus(b)),
                          std::vector<float>(size_t(lMaxFrames)));
        for (auto& v : m_vIn)
            m_vpIn.push_back(v.data());
        for (auto& v : m_vOut)
            m_vpOut.push_back(v.data());
        if (m_pPlugIn->GetPlugInType() == kPlugInMidiEffect)
            m_pEventSink = std::make_unique<CTestEventSink>();
    }
    CPlugInShell* operator->() { return m_pPlugIn.get(); }
    CPlugInShell& operator*() { return *m_pPlugIn; }

    void AllowBlocksOf(long lFrames) // longer ones than the set-up was told
    {
        for (auto [pv, pvp] : { std::pair(&m_vIn, &m_vpIn), std::pair(&m_vOut, &m_vpOut) })
            for (size_t c = 0; c < pv->size(); ++c) {
                (*pv)[c].resize(size_t(lFrames));
                (*pvp)[c] = (*pv)[c].data();
            }
    }

    long Run(long lFrames) // what m_vIn holds, into m_vOut; the plug-in's answer
    {
        m_Transport.BeginBlock(*m_pPlugIn, m_lPosition);
        TProcessInfo info(m_lPosition, lFrames, m_vpIn.data(), m_vpOut.data(), m_pEventSink.get());
        const long lStatus = m_pPlugIn->Execute(&info);
        m_Transport.EndBlock(lFrames);
        m_lPosition += lFrames;
        return lStatus;
    }

    void Note(long lTime, int iKey, int iVelocity, int iChannel = 0) // velocity 0 ends it
    {
        CMidiEvent<ZeroExtension> event(lTime, uint8_t((iVelocity ? 0x90 : 0x80) | iChannel), iKey, iVelocity);
        m_pPlugIn->MidiEvent(&event);
    }

    CTestHost m_Host;
    CTestTransport m_Transport;
    std::unique_ptr<CTestEventSink> m_pEventSink; // of MIDI effects
    std::unique_ptr<CPlugInShell> m_pPlugIn;
    long m_lStatus, m_lPosition = 0;
    std::vector<std::vector<float>> m_vIn, m_vOut;
    std::vector<float*> m_vpIn, m_vpOut;
};
