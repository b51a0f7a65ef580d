#pragma once
#include "effects/reverb/network/ReverbLine.h"
#include "effects/reverb/network/ReverbPlan.h"
#include "platform/Lanes.h"

inline namespace vxdsp {

template <class T> struct TCombLanes;
template <> struct TCombLanes<float>
{
    typedef TFloat8 TVector;
    static constexpr long kCount = 8;
};
template <> struct TCombLanes<double>
{
    typedef TDouble4 TVector;
    static constexpr long kCount = 4;
};

// The reverb's parallel combs. Each plays the end of its loop and feeds it back, damped in three bands, together with
// new input. Several combs are damped at once, one in each lane.
template <class T> class CCombBank
{
public:
    explicit CCombBank(long lMaxLength);
    void Begin(size_t uNow); // silence
    // To be called before the fade from one plan to the next. Combs that join start from silence.
    void SetPlans(const TReverbPlan& old, const TReverbPlan& now, size_t uNow);
    // Adds up to kMaxFrames frames to both outputs. The histories hold the combs' input.
    void Process(size_t uNow, const TPlanShare<T>& share, const CReverbLine<T> (&aHistories)[2], T* pLeft, T* pRight,
                 long lFrames);

private:
    static constexpr long kLanes = TCombLanes<T>::kCount, kMaxFrames = CReverbLine<T>::kMaxFrames;
    static constexpr long kMaxCombs = TReverbPlan::kMaxCombs, kMaxGroups = kMaxCombs / kLanes;
    static_assert(kMaxCombs % kLanes == 0);
    typedef typename TCombLanes<T>::TVector TVector;

    struct TComb
    {
        long m_aLength[2], m_aOffset[2]; // of the old and of the new plan
        T m_aInput[2], m_aOutput[2];
    };
    struct TGroup
    {
        long m_lShortest;                                 // loop
        TVector m_aMid[2], m_aLessLow[2], m_aLessHigh[2]; // of both plans
        TVector m_vLast, m_vLow, m_vHigh;                 // the crossovers' last input, and their states
    };
    void RunGroup(TGroup& group, long lFirst, size_t uNow, const TPlanShare<T>& share,
                  const CReverbLine<T> (&aHistories)[2], T* const (&apOut)[2], long lFrames);
    template <bool kMoves> void Damp(TGroup& group, const TPlanShare<T>& share, T (*paRows)[kMaxFrames], long lFrames);

    const long m_lMaxLength;
    long m_lGroups = 0;
    T m_aLowPole[2] = {}, m_aHighPole[2] = {};
    TComb m_aCombs[kMaxCombs];
    TGroup m_aGroups[kMaxGroups];
    CReverbLine<T> m_aLines[kMaxCombs];
};
}
