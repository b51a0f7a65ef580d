/*
 * Makes the first echoes of a room from taps on delay lines. Each channel passes through up to
 * three diffusers in a row, and a line records the signal after each stage; even indices are the
 * first channel, odd ones the second. Taps then read the lines and spread onto both outputs.
 * Inputs and outputs must be separate buffers: the outputs hold the diffused signal until the
 * direct sound is mixed from the inputs. Lines are written before taps read them.
 */
#include "effects/reverb/network/EarlyReflections.h"

inline namespace vxdsp {

static constexpr double kMaxDelay = 0.682, kMaxDiffuser = 0.0146; // s

template <class T> CEarlyReflections<T>::CEarlyReflections(double dMaxRate)
{
    for (size_t k = 0; k < 6; ++k) {
        m_aStages[k].Allocate(long(kMaxDelay * dMaxRate), k);
        m_aDiffusers[k].Allocate(long(kMaxDiffuser * dMaxRate));
    }
}

template <class T> void CEarlyReflections<T>::Begin(size_t uNow)
{
    for (size_t k = 0; k < 6; ++k) {
        m_aStages[k].Begin(uNow);
        m_aDiffusers[k].Begin(uNow);
    }
}

template <class T>
void CEarlyReflections<T>::Process(size_t uNow, const TReverbPlan& old, const TReverbPlan& now,
                                   const TPlanShare<T>& share, const T* const (&apIn)[2], T* const (&apOut)[2],
                                   long lFrames)
{
    for (size_t k = 0; k < 6; ++k) {
        const size_t c = k & 1;
        const long lStage = long(k / 2);
        // The output serves as a scratch buffer
        if (k < 2)
            std::copy_n(apIn[c], lFrames, apOut[c]);
        const EPart ePart = PartOf(lStage, old.m_lDiffusers, now.m_lDiffusers);
        // Cleared just at the start of a fade; doing it in later blocks would cut off what the
        // diffuser has built up.
        if (ePart == EPart::Comes && share.m_From == T(0))
            m_aDiffusers[k].Begin(uNow);
        if (lStage < std::max(old.m_lDiffusers, now.m_lDiffusers))
            RunAllpass(ePart, m_aDiffusers[k], uNow, old.m_aDiffuser[k], now.m_aDiffuser[k], T(-0.6), T(-0.6), share,
                       apOut[c], lFrames);
        m_aStages[k].Write(uNow, apOut[c], lFrames);
    }
    for (size_t c = 0; c < 2; ++c)
        for (long i = 0; i < lFrames; ++i)
            apOut[c][i] = share.Mix(T(old.m_dDirect), T(now.m_dDirect), i) * apIn[c][i];
    AddTaps(uNow, now, share, apOut, lFrames);
    // The old plan gets the rest of the share: at 0.25 for the new taps, the old ones start at
    // 0.75 and fall as fast as the others rise.
    if (share.Moves())
        AddTaps(uNow, old, { T(1) - share.m_From, -share.m_Step }, apOut, lFrames);
}

template <class T>
void CEarlyReflections<T>::AddTaps(size_t uNow, const TReverbPlan& plan, const TPlanShare<T>& share,
                                   T* const (&apOut)[2], long lFrames) const
{
    T aaSum[2][CReverbLine<T>::kMaxFrames] = {};
    const long lThird = std::max(plan.m_lTaps / 3, 1L);
    for (long k = 0; k < 2 * plan.m_lTaps; ++k) {
        const TReverbPlan::TTap& tap = plan.m_aTaps[k];
        // Taps come in pairs, one per channel, and later pairs read more diffused stages. Of 7
        // pairs, 0 and 1 read stage 0, 2 and 3 stage 1, and 4 to 6 stage 2. Fewer than 3 pairs all
        // read the last stage.
        const long lStage = plan.m_lTaps < 3 ? 2 : std::min(k / 2 / lThird, 2L);
        const T* const p = m_aStages[2 * lStage + (k & 1)].Read(uNow, tap.m_lDelay);
        const T toLeft = T(tap.m_dToLeft), toRight = T(tap.m_dToRight);
        for (long i = 0; i < lFrames; ++i) {
            aaSum[0][i] += toLeft * p[i];
            aaSum[1][i] += toRight * p[i];
        }
    }
    for (size_t c = 0; c < 2; ++c)
        for (long i = 0; i < lFrames; ++i)
            apOut[c][i] += share.At(i) * aaSum[c][i];
}

template class CEarlyReflections<float>;
template class CEarlyReflections<double>;
}
