#pragma once
#include "Notes.h"
#include "PlugInCatalogue.h"
#include "ProgramHost.h"
#include "framework/DSPLibLoader.h"
#include "platform/MidiEvent.h"
#include <cmath>
#include <functional>
#include <map>
#include <memory>
#include <set>
#include <vector>

class CSoundReader;

// A plug-in that is set up and driven as a host does it: layout, set-up, transport, blocks, latency. Measures the time
// spent in Execute.
class CHostedPlugIn : private IMidiEventSink
{
public:
    struct TSetup
    {
        double m_dRate = 48000.0;
        long m_lMaxFrames = 512;
        long m_lQuality = 0;
        double m_dTempo = 120.0;
        long m_lChannels = 0;                // channels of the sound to process; 0: there is none
        std::vector<unsigned> m_vSpeakers{}; // speakers of these channels, as in FileSpeakers.h; empty: not known
        long m_lSideChains = 0;              // channels of the side chain's sound
        long m_lLayout = -1;                 // identifier of the layout; -1: the one that suits the channels
    };

    CHostedPlugIn(const TPlugInEntry& entry, const TSetup& setup); // throws TFailure if the plug-in refuses
    ~CHostedPlugIn();

    CPlugInShell& PlugIn() { return *m_pPlugIn; }
    CProgramHost& Host() { return m_Host; }
    const TPlugInEntry& Entry() const { return m_Entry; }
    const TSetup& Setup() const { return m_Setup; }
    long Layout() const { return m_lLayout; }               // identifier of the layout in use; -1: the plug-in has none
    long NumOutputs() const { return long(m_vOut.size()); } // channels of all output busses
    TAudioBusFormat OutputLayout(); // layout of the only output bus; kBusNone if there are several
    double Latency();               // frames

    // Both in order of time, the tempi from 0 on. Until this is called, the tempo of the set-up holds. Without a
    // signature it is 4/4.
    void SetTempi(std::vector<TTempo> vTempi, const std::vector<TSignature>& vSignatures = {});
    const std::vector<TTempo>& Tempi() const { return m_vTempi; }

    // Does once what a host does every 50 ms, because some changes are only complete then, and moves the main loop's
    // clock on to dTime
    void Idle(double dTime = 0.0);

    // Things to do while it plays. The action is called before the block that contains the time, with the time's sample
    // position.
    void At(double dSeconds, std::function<void(long lTime)> action);
    void At(const TTimedEvent& event); // sends it to the plug-in

    // What to play: the input to its end and then m_lFrames more, or without an input m_lFrames of silence
    struct TSong
    {
        CSoundReader* m_pInput;
        CSoundReader* m_pSideChain; // has as many channels as the set-up says
        long m_lFrames;
        void Rewind() const;
    };
    // Lets the plug-in hear the song if it wants to, and waits for work that it has begun, such as an import. Settings
    // made after this call aren't replaced by that work.
    void Prepare(const TSong& song);
    // Gets each piece of the sound; without it the song is only played
    using TOutput = std::function<void(float const* const* ppChannels, long lFrames)>;
    void Play(const TSong& song, const TOutput& output); // the latency is cut off at the start
    // How many seconds the plug-in would ring after that without further input; 0: not at all, or for ever
    double RingsFor();

    // How many seconds after that the last note begins or ends that the plug-in still sends without further input; 0:
    // it sends none, infinity: it never stops
    double SendsFor();

    const std::vector<TTimedEvent>& SentEvents() const { return m_vSent; } // MIDI events that the plug-in has sent
    double NsPerFrame() const { return m_lTimedFrames ? m_dNanoseconds / double(m_lTimedFrames) : 0.0; }

    std::set<long> m_Set; // the parameters that the user has set

private:
    void MidiEvent(CMidiEvent<ZeroExtension>* pEvent) override; // called by the plug-in for each event that it sends
    void FinishLoading();
    void PlayOnce(const TSong& song, const TOutput& output);
    long ReadInput(const TSong& song, long lFrames);
    // For everything that has a time
    long FrameAt(double dSeconds) const { return std::lround(dSeconds * m_Setup.m_dRate); }
    void PublishTransport(bool bPlaying = true);
    long BlockLength() const; // of the next block; a new tempo or metre begins a block
    void Execute(long lFrames);

    const TPlugInEntry m_Entry;
    CProgramHost m_Host;
    std::unique_ptr<CPlugInShell> m_pPlugIn;
    TSetup m_Setup;
    long m_lLayout;
    long m_lInputs = 0; // channels of the first input bus; the side chain's channels follow
    std::vector<std::vector<float>> m_vIn, m_vOut;
    std::vector<float*> m_vpIn, m_vpOut;
    long m_lPosition = 0;
    std::vector<TTempo> m_vTempi;
    struct TPart // a part of the song with one tempo and metre
    {
        long m_lStart; // frame
        TTempo m_Tempo;
        TSignature m_Signature;
    };
    std::vector<TPart> m_vParts;
    size_t m_uPart = 0;                                         // the part at m_lPosition
    std::multimap<double, std::function<void(long)>> m_Actions; // by time
    std::vector<TTimedEvent> m_vSent;
    double m_dNanoseconds = 0.0; // inside Execute, without the first half second
    long m_lTimedFrames = 0;
};
