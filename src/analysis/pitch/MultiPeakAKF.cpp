/*
 * Cuts the input into overlapping frames and finds the strongest peaks of each frame's
 * autocorrelation, as candidates for its period. Process and ProcessStreaming hand the block to
 * Frames, which fills m_Frame, calls AnalyseFrame whenever it is full and passes on the record.
 * The autocorrelation is the inverse transform of the windowed frame's power spectrum; a doubtful
 * best peak starts a second pass without the lowest frequencies. Nothing is analysed until
 * SetOrder has allocated the buffers.
 */
#include "analysis/pitch/MultiPeakAKF.h"
#include <cmath>

inline namespace vxdsp {

CMultiPeakAKF::CMultiPeakAKF(CProcData& procData)
    : CGen(procData), m_pInput(m_pNullBuf), m_fMinLag(procData.m_fFs / 1000.0f), m_fMaxLag(procData.m_fFs / 30.0f)
{}

void CMultiPeakAKF::SetOrder(int iOrder)
{
    iOrder = std::clamp(iOrder, 2, kMaxOrder);
    if (iOrder != m_iOrder) {
        m_iOrder = iOrder;
        m_Frame = CAlignedBuffer<float>(size_t(FrameLength()));
        m_Window = CAlignedBuffer<float>(size_t(FrameLength()));
        m_Work = CAlignedBuffer<float>(size_t(FrameLength()));
        // Twice the frame's length, so that the autocorrelation doesn't wrap round.
        m_Transform.SetOrder(iOrder + 1);
        m_vCandidates.reserve(size_t(FrameLength() / 4));
        m_lFill = FrameLength();
    }
    // A share of 0.5 in a frame of 2048 gives lStart 512 and lWidth 1024; the window stays 0 on
    // both sides.
    const long n = FrameLength(), lStart = long((0.5f - 0.5f * m_fWindowWidth) * float(n)), lWidth = n - 2 * lStart;
    std::fill(m_Window.begin(), m_Window.end(), 0.0f);
    float* const p = m_Window.data() + lStart;
    if (m_eMode == kTriangle)
        for (long i = 0; i < lWidth; ++i)
            p[i] = 1.0f - std::abs(2.0f * float(i) / float(lWidth) - 1.0f);
    else if (m_eMode == kRectangle)
        std::fill_n(p, lWidth, 1.0f);
    else if (m_eMode == kHamming)
        Vec::CosineWindow(p, Vec::TLen(lWidth), true, 0.54, 0.46, 0.0);
    else if (m_eMode == kBlackman)
        Vec::CosineWindow(p, Vec::TLen(lWidth), true, 0.42, 0.5, 0.08);
    else
        Vec::CosineWindow(p, Vec::TLen(lWidth), true, 0.5, 0.5, 0.0);
    Vec::Scale(m_Window.data(), 1.0f / float(n), m_Window.data(), Vec::TLen(n));
}
void CMultiPeakAKF::SetWindowMode(eWindowMode eMode)
{
    m_eMode = eMode;
    // An order that was already set stays, so this only rebuilds the window and keeps the
    // collected samples.
    SetOrder(m_iOrder);
}
void CMultiPeakAKF::SetWindowWidth(float fShare)
{
    m_fWindowWidth = std::clamp(fShare, 0.0f, 1.0f);
    SetOrder(m_iOrder);
}
// Rounds down to a power of two from 1 to 16: 7 gives 4, and 0 gives 1.
void CMultiPeakAKF::SetOverlap(int iOverlap)
{
    m_iOverlap = 1;
    while (m_iOverlap < 16 && 2 * m_iOverlap <= iOverlap)
        m_iOverlap *= 2;
}

void CMultiPeakAKF::Reset()
{
    m_lFill = FrameLength(); // the first block begins with a frame of silence
    std::fill(m_Frame.begin(), m_Frame.end(), 0.0f);
}

float CMultiPeakAKF::Maximum(float a, float b, float c, float* pOffset)
{
    const float fTop = ParabolaTop(a, b, c);
    if (pOffset)
        *pOffset = fTop;
    // For 1, 3 and 2 the top lies 1/6 behind the middle, at a height of about 3.04.
    return b + 0.25f * (c - a) * fTop;
}

void CMultiPeakAKF::Analysis(float const* pFrame, CMultiPeakData& record, bool bRefine, bool bMagnitude)
{
    const long n = FrameLength();
    Vec::Mul(pFrame, m_Window.data(), m_Work.data(), Vec::TLen(n));
    m_Transform.Forward(m_Work.data(), n);
    m_Transform.MakePowers();
    float* const p = m_Transform.m_Bins.re;
    if (bRefine)
        for (long k = 0; k < n - 3; ++k)
            if (p[k] > p[k + 1] && p[k + 1] <= p[k + 2]) {
                // The valley is at k + 1; it and the bin behind it are cleared too.
                std::fill_n(p, k + 3, 0.0f);
                break;
            }
    if (bMagnitude)
        Vec::Sqrt(p, p, Vec::TLen(n));
    m_Transform.Inverse(m_Work.data(), n);

    float const* const r = m_Work.data();
    long lStart = 1; // end of the main lobe: the first negative value
    while (lStart < n && r[lStart] >= 0.0f)
        ++lStart;
    const float fStart = lStart < n ? float(lStart) : 1.0f;
    m_vCandidates.clear();
    // A flat top counts once, at its first sample, because only the comparison with the following
    // value allows equality. If r never falls below 0, lStart is n and there are no candidates.
    for (long k = lStart + 3; k < n; ++k)
        if (r[k - 1] > 0.0f && r[k - 2] < r[k - 1] && r[k - 1] >= r[k]) {
            float fOffset;
            const float fValue = Maximum(r[k - 2], r[k - 1], r[k], &fOffset);
            m_vCandidates.push_back({ float(k - 1) + fOffset, fValue });
        }
    const size_t uCount = std::min<size_t>(m_vCandidates.size(), 4);
    std::partial_sort(m_vCandidates.begin(), m_vCandidates.begin() + long(uCount), m_vCandidates.end(),
                      [](auto const& a, auto const& b) { return a.m_fValue > b.m_fValue; });
    const long lPosition = record.m_lPosition;
    record = {};
    record.m_lPosition = lPosition;
    if (uCount == 0 || !(r[0] > 0.0f))
        return;

    // With fStart 40, a best lag of 70 gives 1.75 and is analysed again. The second pass has
    // bRefine set, so there is no third. It overwrites m_Work and m_vCandidates, hence the
    // immediate return.
    const float fLag = m_vCandidates[0].m_fLag;
    // A period close to the main lobe or beyond the range: low frequencies may hide the pitch, so leave them out
    if (!bRefine && (std::min(fLag, m_fMaxLag) / fStart < 2.0f || fLag > m_fMaxLag))
        return Analysis(pFrame, record, true, false);
    record.m_fLevel = r[0] > 1e-20f ? 10.0f * std::log10(r[0]) : -200.0f;
    record.m_iCount = int(uCount);
    for (size_t i = 0; i < uCount; ++i)
        record.m_aCandidates[i] = { m_vCandidates[i].m_fLag, m_vCandidates[i].m_fValue / r[0] };
    record.m_aCandidates[0].m_fLag = std::min(fLag, m_fMaxLag);
    // Tests the lag before it was capped, so a period beyond the range gets no usable pitch.
    record.m_fClarity = fLag >= m_fMinLag && fLag <= m_fMaxLag ? record.m_aCandidates[0].m_fValue : -1.0f;
}

CMultiPeakData CMultiPeakAKF::AnalyseFrame()
{
    CMultiPeakData record;
    Analysis(m_Frame.data(), record, false, false);
    // Only the clarity is withdrawn; the candidates stay in the record.
    if (m_bUseLevelGate && record.m_fLevel < m_fLevelGateDB)
        record.m_fClarity = -1.0f;
    const long lHop = FrameLength() / m_iOverlap;
    std::copy(m_Frame.begin() + lHop, m_Frame.end(), m_Frame.begin());
    m_lFill = FrameLength() - lHop;
    return record;
}

// Cuts the block into frames; take() answers whether it wants more
template <class F> void CMultiPeakAKF::Frames(F&& take)
{
    long lDone = 0;
    const long lFrames = m_pProcData.m_lFrames;
    // After a reset m_lFill is already the frame's length, so the first pass copies nothing and
    // analyses the silent frame at once.
    do {
        const long n = std::min(lFrames - lDone, FrameLength() - m_lFill);
        std::copy_n(m_pInput + lDone, n, m_Frame.data() + m_lFill);
        lDone += n;
        m_lFill += n;
        if (m_lFill == FrameLength() && !take(AnalyseFrame()))
            return;
    } while (lDone < lFrames);
}

void CMultiPeakAKF::Process()
{
    if (!GetUsed() || !m_pBegin || m_Frame.empty())
        return;
    CMultiPeakData* p = m_pBegin;
    Frames([&](CMultiPeakData const& record) {
        if (p < m_pEnd)
            *p++ = record;
        // False once the records are full: Frames then stops and leaves the rest of the block
        // unread.
        return p < m_pEnd;
    });
}
void CMultiPeakAKF::ProcessStreaming(std::vector<CMultiPeakData>& vRecords)
{
    if (GetUsed() && !m_Frame.empty())
        Frames([&](CMultiPeakData const& record) {
            vRecords.push_back(record);
            return true;
        });
}
}
