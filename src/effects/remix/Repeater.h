#pragma once
#include "effects/remix/LiveRemixerFX.h"
#include "effects/remix/SongPasses.h"

inline namespace vxdsp {

// Repeats a note of what was just heard, in time with the song. At its end each pass fades into the sound from before
// the note, which leads into the next pass.
class CLiveRemixerFX_Repeater final : public CLiveRemixerFX
{
public:
    explicit CLiveRemixerFX_Repeater(TRemixStage& stage);

    void SetMix(float fMix); // 1: only the repeats
    void SetRate(float fNotes);
    void TickleMemory() override { m_Memory.TickleMemory(); }

private:
    struct TNote
    {
        float m_fNotes, m_fGrid; // how many of it, and of its grid, go into a whole note
        float m_fSnap;           // share of the grid: with less than this left, the note begins on the next line
    };
    static constexpr TNote kNotes[] = {
        { 1.0f, 1.0f, 0.0625f }, { 2.0f, 2.0f, 0.125f },  { 3.0f, 1.0f, 0.33333334f }, { 4.0f, 4.0f, 0.25f },
        { 6.0f, 2.0f, 0.5f },    { 8.0f, 8.0f, 0.5f },    { 12.0f, 4.0f, 0.5f },       { 16.0f, 16.0f, 0.5f },
        { 24.0f, 8.0f, 0.5f },   { 32.0f, 16.0f, 0.5f },  { 48.0f, 16.0f, 0.5f },      { 64.0f, 16.0f, 0.5f },
    };
    static constexpr size_t kNumNotes = std::size(kNotes);

    struct TLoop
    {
        size_t m_uNote = 0;
        long m_lStart = 0;
        bool m_bWaits = false; // for a line that is still to come
        CSongPasses m_Passes;
        long m_lLeadIn = 0; // frames of the fade at the pass's end; 0: not there yet
    };

    long FXWaits(long lFrames) override;
    void FXStart() override;
    void FXProcess() override;
    TLoop MakeLoop() const;
    static long LeadIn(TLoop const& loop);
    void Play(TLoop& loop, bool bInTime, std::vector<CAlignedBuffer<float>>& vOut);

    CSoundMemory m_Memory;
    size_t m_uNote = 3;
    long m_alStarts[kNumNotes] = {}; // of all notes, so that the beat stays when another note is chosen
    TLoop m_Loop, m_Before;
    bool m_bElsewhere = false; // the song has jumped
    CGlide m_Fade, m_Wet, m_Dry;
    std::vector<CAlignedBuffer<float>> m_vBefore;
    CAlignedBuffer<float> m_LeadIn;
};
}
