/*
 * Serves reads from two RAM windows and refills one while the other is in use. A read that neither
 * window holds reloads window 0 at once; otherwise the window after the current one is loaded
 * shortly before it is needed. A change of window also notes a position, from which Idle() later
 * lets the source read ahead.
 */
#include "loops/AudioTank.h"

inline namespace vxdsp {

AudioTank::AudioTank(int iFrames, int iChannels, double dFs) : m_llFrames(iFrames), m_dFs(dFs)
{
    for (TWindow& window : m_aWindows)
        window.m_Copy.SetupRAM(iChannels, iFrames);
}

void AudioTank::Fill(TWindow& window, long long llStart, bool bAhead)
{
    window.m_Copy.FillRAM(m_pSource, llStart, bAhead);
    window.m_Range = { llStart, m_llFrames };
}

void AudioTank::SetProvider(CAudioDataProvider* pSource)
{
    if (pSource == m_pSource)
        return;
    m_pSource = pSource;
    if (!pSource)
        return;
    m_dFs = pSource->samplerate();
    // Windows of 8000 frames begin at 0 and 8000.
    for (int i = 0; i < 2; ++i) {
        m_aWindows[i].m_Copy.SetupRAM(int(pSource->numChannels()), int(m_llFrames));
        Fill(m_aWindows[i], i * m_llFrames, true);
    }
}

int AudioTank::IndexForRange(Range<long long> const& range) const
{
    // A range that lies across the border of both windows also gives 2.
    return m_aWindows[0].m_Range.Holds(range) ? 0 : m_aWindows[1].m_Range.Holds(range) ? 1 : 2;
}

bool AudioTank::read(float** ppTo, unsigned uChannels, unsigned uStart, unsigned uFrames, bool, bool bAhead, unsigned*)
{
    if (!m_pSource)
        return false;
    const Range<long long> range{ uStart, uFrames };
    int i = IndexForRange(range);
    if (i == 2) {
        i = m_iCurrent = 0;
        Fill(m_aWindows[0], range.start, bAhead);
    }
    TWindow &window = m_aWindows[i], &other = m_aWindows[1 - i];
    const bool bRead = window.m_Copy.read(ppTo, uChannels, unsigned(range.start - window.m_Range.start), uFrames);
    const long long llEnd = window.m_Range.end();
    if (i != m_iCurrent) {
        m_iCurrent = i;
        m_llPrefetch = llEnd;
    }
    // With windows of 8000 frames, a read of 7100 to 7200 leaves 800, less than 1000, so the other
    // window is filled from 8000. If it already holds frame 15100, it is left alone.
    if (!other.m_Range.Holds({ range.start + m_llFrames, 1 }) && llEnd - range.end() < m_llFrames / 8)
        Fill(other, llEnd, bAhead);
    return bRead;
}

void AudioTank::Idle()
{
    if (m_llPrefetch <= 0 || !m_pSource)
        return;
    // Without a destination, nothing is copied here.
    m_pSource->read(nullptr, numChannels(), unsigned(m_llPrefetch), unsigned(2 * m_llFrames), false, true, nullptr);
    m_llPrefetch = 0;
}
}
