/*
 * Maps positions in the output to stretched ranges between a loop's transients. File, tempo and
 * factor setters all end in one function, which appends a part to a short list when the resulting
 * factor changes. A range request picks the part for its position, converts back to file frames
 * and finds the transients around them. It also records that range's end, where the next part will
 * begin, so requests and setters depend on each other's order.
 */
#include "analysis/stretch/LoopToWarpmarker.h"
#include "analysis/stretch/FileData.h"
#include "platform/Convert.h"
#include <cmath>

inline namespace vxdsp {

bool CQuillonLoopToWarpmarker::setFiledata(FileData* pFile, double dFs)
{
    if (!pFile)
        return false;
    pFile->IntegrityCheck();
    const bool bNew = pFile != m_pFile.get();
    m_pFile = pFile->shared_from_this();
    m_dRateRatio = dFs > 0.0 && pFile->samplerate() > 0.0 ? dFs / pFile->samplerate() : 1.0;
    if (bNew)
        Reset();
    TakeStretchFactor();
    return bNew;
}

void CQuillonLoopToWarpmarker::setTempo(double dTempo)
{
    m_dTempo = dTempo;
    m_dFactor = 0.0;
    TakeStretchFactor();
}

void CQuillonLoopToWarpmarker::SetStretchFactor(double dFactor)
{
    if (!(dFactor > 0.0))
        return;
    m_dFactor = dFactor;
    TakeStretchFactor();
}

void CQuillonLoopToWarpmarker::TakeStretchFactor()
{
    // Without a file a tempo gives no factor yet; setFiledata calls this again.
    if (m_dFactor == 0.0 && !m_pFile)
        return;
    const double dFactor = m_dFactor > 0.0 ? m_dFactor : m_pFile->StretchFactorForTempo(m_dTempo);
    const double dStretch = dFactor * m_dRateRatio;
    if (!(dStretch > 0.0) || dStretch == m_dStretch)
        return;
    m_dStretch = dStretch;
    // With factor 1 and a last range ending at 1000 in both file and output, a new factor 2 maps
    // output 1500 to file frame 1250.
    const TPart next = { dStretch, m_dLastEnd, m_Last.OriginalEnd() };
    // Several changes between two requests share one start, so just the newest stays. After Reset
    // that start is 0, and the initial part is replaced.
    m_Parts.erase_if([&](TPart const& part) { return part.m_dWarp >= next.m_dWarp; });
    if (m_Parts.full())
        m_Parts.erase(m_Parts.begin());
    m_Parts.push_back(next);
}

void CQuillonLoopToWarpmarker::Reset()
{
    m_Parts.clear();
    m_Parts.push_back({ m_dStretch, 0.0, 0 });
    m_Last = {};
    m_dLastEnd = 0.0;
}

// Leaves pRange untouched if no range is found.
long CQuillonLoopToWarpmarker::FillRangesForPosition(tMarkerRange* pRange, double dPosition, bool bReverse)
{
    if (!m_pFile || dPosition < 0.0)
        return 0;
    const int64_t iPosition = ToInt64(dPosition);
    const auto frame = [](double dWarp) {
        static constexpr double kRounding = 1e-6; // an error that would put a beat one frame early
        return ToInt64(std::floor(dWarp + kRounding));
    };
    // The list is never empty, and its first part also serves positions before its start.
    size_t uPart = m_Parts.size() - 1;
    while (uPart > 0 && iPosition < frame(m_Parts[uPart].m_dWarp))
        --uPart;
    const TPart part = m_Parts[uPart];
    const auto toWarp = [part](long lPlace) {
        return part.m_dWarp + double(lPlace - part.m_iOriginal) * part.m_dStretch;
    };
    const double dPlace = double(part.m_iOriginal) + (double(iPosition) - part.m_dWarp) / part.m_dStretch;
    m_pFile->ReadTransients([&](std::vector<long> const& v) {
        // Rounding may put the position just outside of the range found
        for (long i = FileData::IndexForTransientPos(v, long(ToInt64(std::floor(dPlace))), bReverse);
             i + 1 < long(v.size()); ++i) {
            const long lStart = FileData::TransientPosForIndex(v, unsigned(i), bReverse);
            const long lEnd = FileData::TransientPosForIndex(v, unsigned(i + 1), bReverse);
            const int64_t iFrom = frame(toWarp(lStart)), iTo = frame(toWarp(lEnd));
            if (iTo <= iPosition)
                continue;
            m_Last = { lStart, lEnd - lStart, iFrom, iTo - iFrom };
            // Unrounded, unlike m_Last, so that fractions carry over into the next part.
            m_dLastEnd = toWarp(lEnd);
            *pRange = m_Last;
            break;
        }
    });
    return 0;
}
}
