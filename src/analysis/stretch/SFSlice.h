#pragma once
#include "analysis/stretch/StretchFeeder.h"

inline namespace vxdsp {

// Slices whose gaps are silent, or filled with the end of the slice, once or back and forth
class CSFSlice final : public CStretchFeeder
{
public:
    CSFSlice(eElasticAudioType eType, bool bFollowWarpMarkerProvider, unsigned uChannels, unsigned uMaxFrames);

private:
    enum EControl : int { kFillGaps = 1, kSliceLength };

    void OnControlChange(long lIndex) override;
    void MakeInstructions(TFeederSlot const& slot, float fDecay, CFeederInstructions& list) override;
    void Cut(TFeederSlot const& slot, CFeederInstructions& list) const;
    void RepeatEnd(TFeederSlot const& slot, float fDecay, CFeederInstructions& list) const;
    void SwingEnd(TFeederSlot const& slot, float fDecay, CFeederInstructions& list) const;

    TShared<bool> m_bFillGaps{ true };
    TShared<float> m_fSliceLength{ 1.0f }; // how much of a slice sounds
};

// Slices whose gaps are filled with a loop of their end
class CSFStretch final : public CStretchFeeder
{
public:
    CSFStretch(eElasticAudioType eType, bool bFollowWarpMarkerProvider, unsigned uChannels, unsigned uMaxFrames);

private:
    enum EControl : int { kLoopOffset = 2, kLoopLength };

    void OnControlChange(long lIndex) override;
    void MakeInstructions(TFeederSlot const& slot, float fDecay, CFeederInstructions& list) override;
    void Fit(TFeederSlot const& slot, int iOffset, CFeederInstructions& list) const;
    void Loop(TFeederSlot const& slot, int iOffset, float fDecay, CFeederInstructions& list) const;

    TShared<float> m_fLoopLength{ 0.5f };        // of the slice
    TShared<float> m_fLoopOffsetSeconds{ 0.0f }; // from the loop's end to that of the slice
};
}
