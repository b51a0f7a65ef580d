#pragma once
#include "quasar/Types.h"

inline namespace vxdsp {

// Turns a host's blocks of any length into the engine's blocks of 64 frames, and back. Events keep their distances:
// each is heard EventLatency frames after it came, however the host cuts its blocks. Without latency events come as
// soon as they can, up to 63 frames late.
//
// All of it belongs to the audio thread; nothing is allocated.
class EngineStream
{
public:
    static constexpr int kMaxEvents = 2048, kRoomForMore = 264;

    struct TBlock
    {
        QuasarMidiEvent* m_pEvents; // with room for more
        int m_iEvents;
        double m_dSongPosition; // beats, at its first frame; below 0 in a count-in
        bool m_bRunning;
        float* m_apInputs[2];      // null: not connected
        float *m_pLeft, *m_pRight; // zeros, to be overwritten
    };
    class Engine
    {
    public:
        virtual ~Engine() = default;
        virtual bool RenderBlock(TBlock& block) = 0; // false: busy, the events wait
    };
    struct THostBlock
    {
        int64_t m_lPosition; // on the host's time line, as the times of events are
        int m_iFrames;
        double m_dSongPosition, m_dBeatsPerFrame;
        bool m_bRunning;
        float const* m_apInputs[2]; // may be the outputs
        float* m_apOutputs[2];
    };

    explicit EngineStream(bool bEventLatency) : m_bEventLatency(bEventLatency) {}

    // Reduced: the engine runs at three quarters of the host's rate
    void Reset(bool bReducedRate);
    int EventLatency(bool bReducedRate) const { return !m_bEventLatency ? 0 : bReducedRate ? 88 : kQuasarBlock; }
    // An event for the next block, with its time on the host's time line. When there is no room, it replaces one of
    // earlier blocks that is due later, if possible not a note-off. Otherwise a note-off replaces any other event.
    void AddEvent(int64_t lTime, QuasarMidiEvent const& event);
    template <class F> void TakeEvents(F&& f) // hands over the events that no block has played yet
    {
        for (int i = 0; i < m_iEvents; ++i)
            f(m_aEvents[i]);
        m_iEvents = m_iConverted = 0;
    }
    // Calls f(left, right, frames) with the sound that was rendered ahead; before a reset
    template <class F> void TakeRest(F&& f) const
    {
        f(m_aOut[0] + m_iTaken, m_aOut[1] + m_iTaken, kQuasarBlock - m_iTaken);
    }
    void Process(THostBlock const& host, Engine& engine);

private:
    // Where the host is at a moment of the stream
    struct TMoment
    {
        double m_dSongPosition = 0.0;
        bool m_bRunning = false;
    };

    int64_t StreamFrame(int64_t lTime, int64_t lPosition) const; // lPosition: of the host's next block
    void ConvertEvents(THostBlock const& host);
    void RenderBlock(THostBlock const& host, Engine& engine);
    void ProcessReduced(THostBlock const& host, Engine& engine);
    int64_t EngineFrame(int64_t lHostFrame) const; // when an event is heard, in frames of the engine
    TMoment MomentAt(THostBlock const& host, double dFrame) const;

    const bool m_bEventLatency;
    bool m_bReduced = false;
    int64_t m_lHostFrames = 0, m_lEngineFrames = 0; // since the reset
    int64_t m_lNextPosition = 0;                    // of the host, if it goes on
    TMoment m_Next;                                 // start of the next engine block, noted while the host is there
    bool m_bNextKnown = false;

    // The engine's block: its input fills up while its output is taken
    int m_iTaken = kQuasarBlock;
    alignas(32) float m_aIn[2][kQuasarBlock] = {};
    alignas(32) float m_aPlayedIn[2][kQuasarBlock]; // the last full input, for the engine
    alignas(32) float m_aOut[2][kQuasarBlock] = {};

    // At the reduced rate: the place between two frames of the engine, in quarters
    int m_iPhase = 0;
    float m_aFrom[2] = {}, m_aTo[2] = {}, m_aLastIn[2] = {};

    // Sorted by time; those from m_iConverted on are new and have the host's times
    int m_iEvents = 0, m_iConverted = 0;
    QuasarMidiEvent m_aEvents[kMaxEvents];
    QuasarMidiEvent m_aBlockEvents[kMaxEvents + kRoomForMore];
};
}
