/*
 * Keeps the sum of overlapping windowed frames and reads it at any rate. Index 0 is where the
 * latest frame began, and only the first m_iFilled samples count. When process in the header finds
 * a frame due, its callback may call endOthers and then add; without an add, skip follows, and pad
 * comes last. Both add and skip drop the last hop from the front, so there may be just one add for
 * each frame, and endOthers must come before it.
 */
#include "quasar/audio/sources/spectral/OverlappedFrames.h"
#include "platform/Lanes.h"
#include <cstring>

namespace QuasarAudioLib2 {

// Cubic over 128 samples: 64 gives 0.125.
static float SharpFade(int i) // from 0 to 1
{
    const float f = std::min(float(i) / 128.0f, 1.0f);
    return f * f * f;
}

void OverlappedFrames::play(float const* pSamples, double dStep, int iCount, float* pOut) const
{
    for (int i = 0; i < iCount; ++i) {
        const double d = m_dPlace + double(i) * dStep;
        const int n = int(d);
        // Reads one sample past the place, which is why pad provides more than the hop.
        pOut[i] += pSamples[n] + float(d - double(n)) * (pSamples[n + 1] - pSamples[n]);
    }
}

// Removes the samples that were played, and adds the frame to the rest
void OverlappedFrames::addTo(float* p, float const* pFrame, float const* pWindow, float fGain, int iSize)
{
    // With 2048 samples filled, a hop of 512 and a frame of 2048, 1536 samples overlap and 512 are
    // new.
    const int iLeft = std::max(m_iFilled - m_iLastHop, 0), iBoth = std::min(iLeft, iSize);
    int i = 0;
    // Moves and adds in one pass. It has to run upwards: what is read lies at or ahead of what is
    // written.
    for (; i + 8 <= iBoth; i += 8)
        Store8(p + i, Load8(p + i + m_iLastHop) + Splat8(fGain) * Load8(pFrame + i) * Load8(pWindow + i));
    for (; i < iBoth; ++i)
        p[i] = p[i + m_iLastHop] + fGain * pFrame[i] * pWindow[i];
    if (iLeft > iSize)
        std::memmove(p + iSize, p + iSize + m_iLastHop, size_t(iLeft - iSize) * sizeof(float));
    // Here the memory may hold anything, so values are set, not added.
    for (; i < iSize; ++i)
        p[i] = fGain * pFrame[i] * pWindow[i];
}

void OverlappedFrames::add(float const* pLeft, float const* pRight, float const* pWindow, float fGain, int iSize)
{
    // Until now the left channel stood for both, so the right one starts as its copy, before
    // either is moved.
    if (pRight && !m_bStereo)
        std::copy_n(m_aaSamples[0], m_iFilled, m_aaSamples[1]);
    m_bStereo = m_bStereo || pRight;
    addTo(m_aaSamples[0], pLeft, pWindow, fGain, iSize);
    if (m_bStereo)
        addTo(m_aaSamples[1], pRight ? pRight : pLeft, pWindow, fGain, iSize);
    // Only now, since addTo needs the old count for both channels.
    m_iFilled = std::max(m_iFilled - m_iLastHop, iSize);
    m_bAdded = true;
}

void OverlappedFrames::endOthers(float fAmount)
{
    // The samples haven't been moved yet, so the new frame begins at m_iLastHop. With an amount of
    // 1, 0.875 is left after 64 samples and nothing after 128.
    for (int c = 0; c <= int(m_bStereo); ++c)
        for (int i = m_iLastHop; i < m_iFilled; ++i)
            m_aaSamples[c][i] *= 1.0f - fAmount * SharpFade(i - m_iLastHop);
}

void OverlappedFrames::skip()
{
    const int iLeft = std::max(m_iFilled - m_iLastHop, 0);
    for (int c = 0; c <= int(m_bStereo) && iLeft; ++c)
        std::memmove(m_aaSamples[c], m_aaSamples[c] + m_iLastHop, size_t(iLeft) * sizeof(float));
    m_iFilled = iLeft;
    // Once all has been played, a mono frame needs only one channel again.
    if (!iLeft)
        m_bStereo = false;
}

void OverlappedFrames::pad()
{
    for (int c = 0; c <= int(m_bStereo) && m_iFilled && m_iFilled < m_iHop + 2; ++c)
        std::fill(m_aaSamples[c] + m_iFilled, m_aaSamples[c] + m_iHop + 2, 0.0f);
}

namespace {
struct Windows
{
    Windows()
    {
        const auto Hann = [](int i, int iSize) { return 0.5 - 0.5 * std::cos(2.0 * M_PI * double(i) / double(iSize)); };
        for (int iSize = 64; iSize <= 2048; iSize *= 2)
            for (int i = 0; i < iSize; ++i)
                m_aHann[iSize + i] = float(Hann(i, iSize));
        for (int i = 0; i < 2048; ++i) {
            const double h = Hann(i, 2048), dNext = i < 512 ? 0.0 : Hann(i - 512, 2048);
            // The pieces meet: at 512 both formulas give 4, at 1024 both give 1. Near the start 2
            // / h is huge, about 850000 at 1, but SharpFade brings it down to 0.41; at 0, h is 0
            // and can't divide.
            const double d = i == 0 ? 0.0 : i < 512 ? 2.0 / h : i < 1024 ? (2.0 - dNext) / (h + dNext) : h;
            m_aSharp[i] = float(d) * SharpFade(i);
        }
    }
    alignas(32) float m_aHann[4096] = {}, m_aSharp[2048];
};
const Windows s_Windows;
}

float const* HannWindow(int iSize) { return s_Windows.m_aHann + iSize; }
float const* SharpWindow() { return s_Windows.m_aSharp; }
}
