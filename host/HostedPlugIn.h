#pragma once
#include "Notes.h"
#include "PlugInCatalogue.h"
#include "ProgramHost.h"
#include "platform/MidiEvent.h"
#include <cmath>
#include <functional>
#include <map>
#include <memory>
#include <set>
#include <vector>

class CPlugInShell;
class CSoundReader;

// A plug-in set up and driven as a host does it: layout, set-up, transport, blocks, latency, time spent inside Execute
class CHostedPlugIn : private IMidiEventSink
{
public:
    struct TSetup
    {
        double m_dRate = 48000.0;
        long m_lMaxFrames = 512;
        long m_lQuality = 0;
        double m_dTempo = 120.0;
        long m_lChannels = 0;                // of the sound to process; 0: there is none
        std::vector<unsigned> m_vSpeakers{}; // of these channels, as in FileSpeakers.h; empty: not known
        long m_lSideChains = 0;              // channels of its side chain
        long m_lLayout = -1;                 // its identifier; -1: the one that suits the channels
    };

    CHostedPlugIn(const TPlugInEntry& entry, const TSetup& setup); // throws TFailure when the plug-in refuses
    ~CHostedPlugIn();

    CPlugInShell& PlugIn() { return *m_pPlugIn; }
    CProgramHost& Host() { return m_Host; }
    const TPlugInEntry& Entry() const { return m_Entry; }
    const TSetup& Setup() const { return m_Setup; }
    long Layout() const { return m_lLayout; }               // the identifier of the one in use; -1: it has none
    long NumOutputs() const { return long(m_vOut.size()); } // channels of all busses
    TAudioBusFormat OutputLayout();                         // of the one bus; several have none
    double Latency();                                       // frames

    // In order of time, the tempi from 0 on; at first there is the tempo of the set-up. Without a signature it is 4/4.
    void SetTempi(std::vector<TTempo> vTempi, const std::vector<TSignature>& vSignatures = {});
    const std::vector<TTempo>& Tempi() const { return m_vTempi; }

    // What a host does every 50 ms, up to a time of the main loop: only then some changes are complete
    void Idle(double dTime = 0.0);

    // What happens while it plays. The action is called before the block that holds the time, with its sample position.
    void At(double dSeconds, std::function<void(long lTime)> action);
    void At(const TTimedEvent& event); // sends it to the plug-in

    // What is played: the input to its end and m_lFrames on, or m_lFrames of silence without one
    struct TSong
    {
        CSoundReader* m_pInput;
        CSoundReader* m_pSideChain; // as many channels as the set-up says
        long m_lFrames;
        void Rewind() const;
    };
    // Lets it hear the song if it wants to, and waits for what it has begun, such as an import: what is set next comes
    // after that
    void Prepare(const TSong& song);
    // Takes each piece of the sound; without one it is only played
    using TOutput = std::function<void(float const* const* ppChannels, long lFrames)>;
    void Play(const TSong& song, const TOutput& output); // latency is taken off the start
    // How many seconds it would go on after that, while nothing more comes in; 0 for what doesn't end
    double RingsFor();

    // How many seconds after that the last note would begin or end that it still sends, while nothing more comes in;
    // 0 when there is none, infinity for what goes on
    double SendsFor();

    const std::vector<TTimedEvent>& SentEvents() const { return m_vSent; } // by the plug-in
    double NsPerFrame() const { return m_lTimedFrames ? m_dNanoseconds / double(m_lTimedFrames) : 0.0; }

    std::set<long> m_Set; // the parameters that the user has set

private:
    void MidiEvent(CMidiEvent<ZeroExtension>* pEvent) override; // the plug-in sends it
    void FinishLoading();
    void PlayOnce(const TSong& song, const TOutput& output);
    long ReadInput(const TSong& song, long lFrames);
    long FrameAt(double dSeconds) const { return std::lround(dSeconds * m_Setup.m_dRate); } // of all that has a time
    void PublishTransport();
    long BlockLength() const; // of the next one: a new tempo or metre begins a block
    void Execute(long lFrames);

    const TPlugInEntry m_Entry;
    CProgramHost m_Host;
    std::unique_ptr<CPlugInShell> m_pPlugIn;
    TSetup m_Setup;
    long m_lLayout;
    long m_lInputs = 0; // channels of the first bus; side chains lie behind it
    std::vector<std::vector<float>> m_vIn, m_vOut;
    std::vector<float*> m_vpIn, m_vpOut;
    long m_lPosition = 0;
    std::vector<TTempo> m_vTempi;
    struct TPart // of the song, in one tempo and metre
    {
        long m_lStart; // frame
        TTempo m_Tempo;
        TSignature m_Signature;
    };
    std::vector<TPart> m_vParts;
    size_t m_uPart = 0;                                         // at m_lPosition
    std::multimap<double, std::function<void(long)>> m_Actions; // by time
    std::vector<TTimedEvent> m_vSent;
    double m_dNanoseconds = 0.0; // inside Execute, without the first half second
    long m_lTimedFrames = 0;
};
