#pragma once
#include "dsp/glide/Glide.h"
#include "effects/remix/LiveRemixerLFObank.h"
#include "effects/remix/SoundMemory.h"
#include "framework/ProcData.h"
#include "platform/SpeakerLayouts.h"

inline namespace vxdsp {

// What the performance effects share: the song, the memories of the sound, and the buffers of the effect that runs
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
    // The sound before the effects, and after them. m_pHeard: the one that an effect gets if it comes in now
    CSoundMemory m_Before, m_Behind;
    CSoundMemory const* m_pHeard = &m_Before;
    bool m_bSongSounds = false; // the song plays, or its instruments and rooms still ring
};

// Base of the performance effects. Each fades in and out, and runs only as long as it is heard.
class CLiveRemixerFX
{
public:
    // bRemembers: the effect plays sound from the time when it was switched on. Switched on again while it fades out,
    // it leaves first and then comes in anew. Songs rely on these times, even though a drop exactly on the beat loses
    // its kick's attack to the 50 ms.
    CLiveRemixerFX(TRemixStage& stage, bool bRemembers, float fInMs = 50.0f, float fOutMs = 50.0f)
        : m_Stage(stage), m_bRemembers(bRemembers), m_lIn(CGlide::Frames(fInMs, stage.m_fFs)),
          m_lOut(CGlide::Frames(fOutMs, stage.m_fFs)), m_lOutAtStart(CGlide::Frames(5.0f, stage.m_fFs))
    {}
    virtual ~CLiveRemixerFX() = default;
    CLiveRemixerFX(CLiveRemixerFX const&) = delete;
    CLiveRemixerFX& operator=(CLiveRemixerFX const&) = delete;

    void Activate(bool bOn);
    // For the engine, before each block: whether the effect has left, then whether it comes in. If an effect is on but
    // has to wait, the block (lFrames) is shortened to end where it can come in. bAtOnce: without a fade, after a
    // reset.
    bool HasLeft();
    bool ComesIn(bool bAtOnce, long& lFrames);
    void Process(float* const* ppSound);
    void Leave() { m_bIn = false; }
    // The song starts: the effect begins anew, unless it holds sound that was played while the song stood
    void BeginWithSong();
    virtual void TickleMemory() {}

protected:
    bool IsIn() const { return m_bIn; }
    bool IsLeaving() const { return m_bLeaves; }
    // For effects that play sound from before they come in: Remember begins a memory with this sound, KnowsFrom answers
    // from which frame on it will be known
    void Remember(CSoundMemory& memory, long lFrom) const;
    long KnowsFrom(CSoundMemory const& memory) const;
    virtual long FXWaits(long lFrames) { return 0; } // frames until it can come in; lFrames: of the block
    virtual void FXStart() = 0;
    virtual void FXProcess() = 0; // from the stage's inputs to its outputs

    TRemixStage& m_Stage;

private:
    long OutFrames() const { return m_bBeginsAnew ? m_lOutAtStart : m_lOut; }

    const bool m_bRemembers;
    const long m_lIn, m_lOut, m_lOutAtStart; // frames; m_lOutAtStart spares the song's first beat
    bool m_bOn = false, m_bIn = false, m_bLeaves = false, m_bBeginsAnew = false;
    bool m_bOfSong = false, m_bSounds = false; // came in while the song was heard; has made a sound since then
    bool m_bIsHeard = false;                   // its input or output isn't silent now
    CGlide m_Share;
};
}
