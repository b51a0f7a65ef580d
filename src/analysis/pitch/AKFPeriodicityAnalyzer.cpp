/*
 * Turns the pitch of each hop into marks one period apart and has a delegate cut a grain at each.
 * Analysis() carries a phase from hop to hop and calls Mark() whenever a period is complete;
 * Mark() remembers the last two marks, since a grain needs three. After Reset() the marks start
 * anew at the next frame analysed.
 */
#include "analysis/pitch/AKFPeriodicityAnalyzer.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

int CAKF_PeriodicityAnalyzer::OrderForRate(float fFs) { return fFs < 66000.0f ? 12 : fFs < 132000.0f ? 13 : 14; }

void CAKF_PeriodicityAnalyzer::Reset()
{
    CAKF_Analyzer::Reset();
    m_dStart = m_dCentre = 0.0;
    m_fPhase = 0.0f;
    m_bFirst = true;
}

void CAKF_PeriodicityAnalyzer::CopyFromInputBuffer(float** ppOut, int iChannels, int iBufferPos, int iCount)
{
    const int iFrom = std::clamp(-iBufferPos, 0, iCount);
    // At position 4000 in a frame of 4096, a count of 300 gives 96 samples and 204 zeros. The
    // lower limit iFrom keeps the counts from going negative when nothing overlaps.
    const int iTo = std::clamp(int(FrameLength()) - iBufferPos, iFrom, iCount);
    for (int c = 0; c < std::min(iChannels, NumChannels()); ++c) {
        std::fill_n(ppOut[c], iFrom, 0.0f);
        std::copy_n(ChannelFrame(c) + iBufferPos + iFrom, iTo - iFrom, ppOut[c] + iFrom);
        std::fill_n(ppOut[c] + iTo, iCount - iTo, 0.0f);
    }
}

// The grain reaches from the mark before the last one to the new one
void CAKF_PeriodicityAnalyzer::Mark(double dPosition, long long llFrameStart, bool bUnvoiced)
{
    m_pCutter->CutGrain(int(std::floor(m_dStart) - double(llFrameStart)), m_dCentre, m_dStart, dPosition, bUnvoiced);
    m_dStart = m_dCentre;
    m_dCentre = dPosition;
}

int CAKF_PeriodicityAnalyzer::Analysis(float& fFrequency, float* pFrame, long long llPosition)
{
    int iNoPitch = 0;
    if (m_fGrainSize > 0.0f)
        fFrequency = 1.0f / m_fGrainSize;
    else
        iNoPitch = CAKF_Analyzer::Analysis(fFrequency, pFrame, llPosition);
    if (m_bIdentifies)
        iNoPitch ? ClearInputNote() : IdentifyNote(fFrequency);
    if (!m_pCutter)
        return iNoPitch;

    const long lHop = GetHop();
    const double dHop = double(llPosition + MiddleHop());
    if (std::exchange(m_bFirst, false))
        m_dStart = m_dCentre = dHop;
    if (iNoPitch || !(fFrequency > 0.0f)) {
        Mark(dHop + double(lHop), llPosition, true);
        // When the voice returns, its first mark comes half a period into the hop.
        m_fPhase = 0.5f;
        return iNoPitch;
    }
    for (long i = 0; i < lHop; ++i, m_fPhase += fFrequency)
        if (m_fPhase >= 1.0f) {
            m_fPhase -= std::floor(m_fPhase);
            // The period ended between two samples: at a frequency of 0.01 with 0.004 left over,
            // the mark lies 0.4 samples before i.
            Mark(dHop + double(i) - double(m_fPhase / fFrequency), llPosition, false);
        }
    return iNoPitch;
}
}
