#pragma once
#include "quasar/Types.h"
#include <algorithm>
#include <cmath>

namespace QuasarAudioLib2 {

// Frames at 44100 Hz that overlap, played at any rate
class OverlappedFrames
{
public:
    static constexpr int kMaxSize = 2048;

    void reset(int iWait) // silent; iWait: samples until the first frame
    {
        m_dPlace = 0.0;
        m_iHop = iWait;
        m_iFilled = 0;
        m_bStereo = false;
    }

    // Adds a block to its outputs; pRight may be null. next(i) is called where a frame is due, i frames into the block:
    // it adds one, or none, and answers after how many samples the next one is due
    template <class F> void process(float fSampleRate, float* pLeft, float* pRight, F&& next)
    {
        const double dStep = 44100.0 / double(fSampleRate);
        for (int i = 0; i < kQuasarBlock;) {
            while (m_dPlace >= double(m_iHop)) {
                m_dPlace -= double(m_iHop);
                m_iLastHop = m_iHop;
                m_bAdded = false;
                const int iHop = next(i);
                if (!m_bAdded)
                    skip();
                m_iHop = iHop;
                pad();
            }
            const int iCount = std::min(kQuasarBlock - i, int(std::ceil((double(m_iHop) - m_dPlace) / dStep)));
            if (m_iFilled) {
                play(m_aaSamples[0], dStep, iCount, pLeft + i);
                if (pRight)
                    play(m_aaSamples[m_bStereo], dStep, iCount, pRight + i);
            }
            m_dPlace += double(iCount) * dStep;
            i += iCount;
        }
    }

    // Right may be null: the left channel is on both sides
    void add(float const* pLeft, float const* pRight, float const* pWindow, float fGain, int iSize);
    void endOthers(float fAmount); // fades out earlier frames, as fast as the next one begins, which has a sharp start

private:
    void play(float const* pSamples, double dStep, int iCount, float* pOut) const;
    void addTo(float* pSamples, float const* pFrame, float const* pWindow, float fGain, int iSize);
    void skip();
    void pad(); // silence until the next frame, if there is less

    double m_dPlace; // samples since the last frame began
    int m_iHop, m_iLastHop;
    int m_iFilled; // samples; the others may hold anything
    bool m_bStereo, m_bAdded;
    alignas(32) float m_aaSamples[2][kMaxSize + 16];
};

// 0.5 - 0.5 cos, for sizes that are powers of two from 64 to 2048
float const* HannWindow(int iSize);
// For the first frame of a sharp sound: brings back the start, which the analysis has faded out. 2048 values
float const* SharpWindow();
}
