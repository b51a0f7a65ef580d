#pragma once
#include "dsp/blocks/delay/DelayLine.h"
#include "effects/remix/slicer/LoopCalculator.h"

inline namespace vxdsp {

// How steps at the ends of slices are softened
struct TDeclick
{
    explicit TDeclick(float fAmount = 0.5f, float fFs = 48000.0f); // 0 (not at all) to 1
    long m_lFadeIn, m_lFadeOut, m_lRoundFade;                      // frames; m_lRoundFade: between rounds
    float m_fWeight;                                               // with which the level follows the slices
};

// A slice as it is heard: its part of the recording with its level and fades. Frames count as the recording does.
class CSliceReader
{
public:
    static constexpr long kMaxFrames = 512;
    using TLines = std::vector<CInterpolatedDelayLine>;

    // The slice begins at lStart, which may have been long before the first frame that is read. bGoesOn: if this is the
    // slice that is being read, with other values, it goes on from there.
    void Start(Chopshop::Slice const& slice, TDeclick const& declick, double dLength, double dLoop, long lStart,
               long lFrame, CTempoMemory const& tempos, bool bGoesOn);
    void SetDeclick(TDeclick const& declick) { m_NextDeclick = declick; }    // from the next repetition on
    void KeepLevel(CSliceReader const& before) { m_Level = before.m_Level; } // and moves on to its own level
    void SetLevel(float fLevel) { m_Level = { fLevel, fLevel }; }
    // Fades from where that one reads to the own place, at the own level. False: not possible, that one is fading
    // itself.
    bool LeadOver(CSliceReader const& before);

    // One block or less, which the recording holds already. lEnd: where the slice will end.
    void Read(TLines& lines, long lFrame, long lEnd, long lFrames, float* const* ppOut);
    bool IsInput(long lFrame, long lEnd, long lFrames) const; // true: it plays the present input, unchanged
    double Position(long lFrame) const { return double(m_lStart) + m_Loop.Position(lFrame - m_lStart); }
    bool FadesIn() const { return m_Slice.m_bFadeIn || m_Loop.Start() > 0; }
    bool FadesOut() const { return m_Slice.m_bFadeOut; }

private:
    // One way through the recording, frame by frame
    struct TWay
    {
        TWay(LoopCalculator const& loop, long x, long lFrames);
        void Read(CInterpolatedDelayLine& line, long lStart, float* pOut, long lFrames) const;
        bool m_bStraight;
        long m_lWhole, m_lAhead;
        float m_afDelays[kMaxFrames];
    };
    bool WriteGains(float* pGains, long x, long lEnd, long lFrames); // false: all are 1

    Chopshop::Slice m_Slice;
    TDeclick m_Declick, m_NextDeclick;
    Chopshop::CVolumeEnvelope m_Volume;
    LoopCalculator m_Loop, m_LastRound; // m_LastRound fades out
    long m_lRoundFadeLeft = 0, m_lLastStart = 0;
    double m_dFrames = 1.0;
    long m_lStart = 0;
    struct TLevel // smoothed once and twice, so that a step has no corners
    {
        float m_fFirst = 1.0f, m_fSecond = 1.0f;
        bool operator==(TLevel const&) const = default;
    } m_Level;
};
}
