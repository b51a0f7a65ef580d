#pragma once
#include "dsp/glide/Glide.h"
#include "effects/remix/LiveRemixerLFObank.h"
#include "effects/remix/SoundMemory.h"
#include "framework/ProcData.h"
#include "platform/SpeakerLayouts.h"

// What the performance effects share: the song, what was heard, and the buffers of the one that runs
struct TRemixStage
{
    static constexpr long kMaxFrames = 512;

    TRemixStage(float fFs, TAudioBusFormat eFormat);
    float* In(long c) { return m_vpIn[c]; }
    float* Out(long c) { return m_vpOut[c]; }
    long Now() const { return m_Song.Now(); }
    long Frames() const { return m_ProcData.m_lFrames; }
    bool IsHeard(std::vector<float*> const& vpSound) const; // above the noise of an open input

    float m_fFs;
    TAudioBusFormat m_eFormat;
    long m_lChannels;
    CProcData m_ProcData;
    CLiveRemixerLFObank m_Song;
    std::vector<CAlignedBuffer<float>> m_vIn, m_vOut;
    std::vector<float*> m_vpIn, m_vpOut;
    // In front of the effects, and behind them. An effect that comes in now has heard:
    CSoundMemory m_Before, m_Behind;
    CSoundMemory const* m_pHeard = &m_Before;
    bool m_bSongSounds = false; // it plays, or its instruments and rooms still ring
};

// Base of the performance effects. Each fades in and out, and runs only as long as it is heard.
class CLiveRemixerFX
{
public:
    // bRemembers: what it plays began with the switch. Switched on again while it fades out, it first leaves.
    CLiveRemixerFX(TRemixStage& stage, bool bRemembers, float fInMs = 50.0f, float fOutMs = 50.0f)
        : m_Stage(stage), m_bRemembers(bRemembers), m_lIn(CGlide::Frames(fInMs, stage.m_fFs)),
          m_lOut(CGlide::Frames(fOutMs, stage.m_fFs)), m_lOutAtStart(CGlide::Frames(5.0f, stage.m_fFs))
    {}
    virtual ~CLiveRemixerFX() = default;
    CLiveRemixerFX(CLiveRemixerFX const&) = delete;
    CLiveRemixerFX& operator=(CLiveRemixerFX const&) = delete;

    void Activate(bool bOn);
    // The engine, before each block of so many frames: whether the effect has left, then whether it comes in. One that
    // is on and has to wait makes the block end where it can. After a reset it is there at once.
    bool HasLeft();
    bool ComesIn(bool bAtOnce, long& lFrames);
    void Process(float* const* ppSound);
    void Leave() { m_bIn = false; }
    void BeginWithSong(); // it starts: an effect begins anew, unless it holds what was played while the song stood
    virtual void TickleMemory() {}

protected:
    bool IsIn() const { return m_bIn; }
    bool IsLeaving() const { return m_bLeaves; }
    // For effects that play what was heard when they come in: begins with it, and from when on it will be known
    void Remember(CSoundMemory& memory, long lFrom) const;
    long KnowsFrom(CSoundMemory const& memory) const;
    virtual long FXWaits(long lFrames) { return 0; } // frames until it is ready; the block has so many
    virtual void FXStart() = 0;
    virtual void FXProcess() = 0; // from the stage's inputs to its outputs

    TRemixStage& m_Stage;

private:
    long OutFrames() const { return m_bBeginsAnew ? m_lOutAtStart : m_lOut; }

    const bool m_bRemembers;
    const long m_lIn, m_lOut, m_lOutAtStart; // frames; the last one spares the song's first beat
    bool m_bOn = false, m_bIn = false, m_bLeaves = false, m_bBeginsAnew = false;
    bool m_bOfSong = false, m_bSounds = false; // came in with the song's sound; has made one since then
    bool m_bIsHeard = false;                   // something goes in or comes out now
    CGlide m_Share;
};
