#pragma once
#include "loops/RAMPlayer.h"

inline namespace vxdsp {

// Reads a slow source ahead into two windows that take turns. For callers outside the library.
class AudioTank : public CAudioDataProvider
{
public:
    AudioTank(int iFrames, int iChannels, double dFs);      // of each window
    void SetProvider(CAudioDataProvider* pSource);          // the caller keeps it
    int IndexForRange(Range<long long> const& range) const; // the window that holds it; 2: none
    void Idle();                                            // lets the source prepare the part that will be read next

    unsigned numFrames() const override { return unsigned(m_llFrames); }
    double samplerate() const override { return m_dFs; }
    unsigned numChannels() const override { return m_aWindows[0].m_Copy.numChannels(); }
    using CAudioDataProvider::read;
    bool read(float** ppTo, unsigned uChannels, unsigned uStart, unsigned uFrames, bool bReverse, bool bAhead,
              unsigned*) override;

private:
    struct TWindow
    {
        CRAMPlayer m_Copy;
        Range<long long> m_Range;
    };
    void Fill(TWindow& window, long long llStart, bool bAhead);

    long long m_llFrames;
    double m_dFs;
    TWindow m_aWindows[2];
    CAudioDataProvider* m_pSource = nullptr;
    int m_iCurrent = 2;
    long long m_llPrefetch = 0; // where the source is to read ahead; 0: nowhere
};
}
