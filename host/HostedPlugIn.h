#pragma once
#include "platform/Host.h"
#include "platform/SpeakerLayouts.h"
#include <functional>
#include <memory>
#include <vector>

class CPlugInShell;
struct TPlugInEntry;

// From m_dTime (seconds) on, which is m_dBeat quarter notes into the song: quarter notes a minute
struct TTempo
{
    double m_dTime, m_dBeat, m_dTempo;
};

// A plug-in set up and driven as a host does it: layout, set-up, transport, blocks, latency, time spent inside Execute
class CHostedPlugIn
{
public:
    struct TSetup
    {
        double m_dRate = 48000.0;
        long m_lMaxFrames = 512;
        long m_lQuality = 0;
        double m_dTempo = 120.0;
    };

    // lInputs: channels of the sound to process, 0 for an instrument. Throws TFailure when the plug-in refuses.
    CHostedPlugIn(const TPlugInEntry& entry, long lInputs, const TSetup& setup);
    ~CHostedPlugIn();

    CPlugInShell& PlugIn() { return *m_pPlugIn; }
    long NumInputs() const { return m_lInputs; } // channels of input bus 0
    long NumOutputs() const { return m_lOutputs; }
    long NumSideChains() const { return m_lSideChains; } // channels of the busses behind it
    double Latency();                                    // frames

    void SetTempi(std::vector<TTempo> vTempi); // in order of time, from 0 on; at first there is the one of the set-up

    // Called on the processing thread before each block, with its position: send the block's events
    std::function<void(long lPosition, long lFrames)> m_onBlock;

    // Renders lFrames. vInputs and vSideChain give one sound per channel; where a sound has ended there is silence, and
    // an empty vSideChain is a bus without buffers. Latency is taken off the start.
    std::vector<std::vector<float>> Render(const std::vector<std::vector<float>>& vInputs,
                                           const std::vector<std::vector<float>>& vSideChain, long lFrames);

    double NsPerFrame() const { return m_lTimedFrames ? m_dNanoseconds / double(m_lTimedFrames) : 0.0; }

private:
    void SelectLayout(long lChannels);
    void Idle(); // what a host does every 50 ms

    CSpeakerHost m_Host;
    std::unique_ptr<CPlugInShell> m_pPlugIn;
    TSetup m_Setup;
    long m_lInputs = 0, m_lOutputs = 0, m_lSideChains = 0;
    long m_lPosition = 0;
    std::vector<TTempo> m_vTempi;
    size_t m_uTempo = 0;         // the one at hand
    double m_dNanoseconds = 0.0; // inside Execute, without the first half second
    long m_lTimedFrames = 0;
};
