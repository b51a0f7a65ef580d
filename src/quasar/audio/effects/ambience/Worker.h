#pragma once
#include "platform/AlignedBuffer.h"
#include "platform/Lanes.h"

namespace QuasarAudioLib2 {

// The network of the ambience reverb: up to 128 delay lines in one ring. The lines are places in the ring that move on
// together: each reads what the next line ahead has written there, and overwrites it. Neighbours 2j and 2j + 1 are
// mixed, then each line has two shelving stages of first order and an all-pass.
// The planner decides where the lines are and what the filters do.
class Worker
{
public:
    static constexpr int kMaxLines = 128, kMaxFrames = 64; // of a block
    static constexpr int kLanes = 8, kMaxRows = kMaxLines / kLanes;

    explicit Worker(float fSampleRate); // throws std::bad_alloc
    int getCapacity() const { return m_iCapacity; }
    bool isChanging() const { return m_iFilterFrames > 0 || m_iGainFrames > 0; }
    int getLongestGap() const { return m_iLongestGap; } // all that is in the network is heard within as many frames

    // Lines stand in rows of eight: four even ones, then their partners
    struct Plan
    {
        int m_iRows = 0;
        int m_iLength;                                               // of the ring; no more than the capacity
        int m_iFramesAtOnce;                                         // that a row may run before the next one does
        alignas(32) int m_aiPositions[kMaxLines];                    // -1: no line
        alignas(32) int m_aiGaps[kMaxLines];                         // from each line to the next one ahead, at least 1
        alignas(32) float m_afMix[kMaxLines];                        // gain with which each line adds its partner
        alignas(32) float m_afLeft[kMaxLines], m_afRight[kMaxLines]; // into the outputs
    };
    void setPlan(const Plan& plan); // the network is empty then; filterChange has to follow, without a ramp

    // For each line two stages with (1 + zero / z) / (1 - pole / z) and a gain in front
    enum { kGain1, kPole1, kZeroPole1, kGain2, kPole2, kZeroPole2, kNumFilterValues };
    struct FilterRow
    {
        TFloat8 m_av[kNumFilterValues]; // kZeroPole: zero + pole
    };
    void filterChange(const FilterRow* pRows, float fAllPass, int iFrames); // the change takes iFrames; 0: at once
    void gainChange(float fIn, float fOut, int iFrames);

    void process(int iFrames, const float* pInLeft, const float* pInRight, float* pOutLeft, float* pOutRight);
    void clear(); // fast: the ring is emptied later, where lines come by

private:
    struct Row
    {
        FilterRow m_Filter, m_Step;
        TFloat8 m_avStates[3]; // of both stages and the all-pass
        TFloat8 m_vMix, m_vLeft, m_vRight;
    };
    struct Block
    {
        TFloat8 m_avIn[kMaxFrames];                          // left for even lines, right for odd ones
        TFloat8 m_avLeft[kMaxFrames], m_avRight[kMaxFrames]; // sums of the outputs
    };

    int FramesAtOnce(int iFrames) const;
    void EmptyAhead(int iFrames);
    template <bool bRamp> void Run(int iFrames, Block& block, int iAt);
    void Advance(int iFrames);

    const int m_iCapacity;
    CAlignedBuffer<float> m_Ring; // behind the ring, places for the missing lines of rows that aren't full
    Row m_aRows[kMaxRows] = {};
    int m_iRows = 0, m_iLength = 1;
    alignas(32) int m_aiPlaces[kMaxLines]; // where each line is now
    alignas(32) int m_aiGaps[kMaxLines];
    int m_iFramesAtOnce = 1, m_iLongestGap = 1;
    int m_iToEnd = 1;                           // frames until a line gets to the ring's end
    int m_iSinceCleared = 0;                    // frames, counted until the longest gap is over
    int m_iFilterFrames = 0, m_iGainFrames = 0; // left of the ramps
    float m_fIn = 0.0f, m_fInStep = 0.0f, m_fOut = 0.0f, m_fOutStep = 0.0f;
    float m_fAllPass = 0.0f, m_fAllPassStep = 0.0f;
};

} // namespace QuasarAudioLib2
