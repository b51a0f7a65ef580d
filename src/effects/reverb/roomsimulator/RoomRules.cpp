/*
 * Three rules that act when a parameter moves. One refuses positions outside a range that can
 * change at run time, one makes delays and spreads push each other when their sum gets too low,
 * and one lets master parameters move others along curves. They address the controllers by the
 * order in which they were watched, so the sequence of Watch calls matters. The last rule keeps an
 * offset for each moved parameter, ignores moves until Start and archives the offsets.
 */
#include "effects/reverb/roomsimulator/RoomRules.h"
#include "framework/PlugInShell.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

using C = CCTRLController;

CDEPLimits::CDEPLimits(CPlugInShell* pShell, long lIndex) : CDEPDependency(Need(pShell))
{
    Watch(Need(lIndex), C::kFilterRules, 0);
    m_lMax = Watched(0)->GetMaxPosition();
}

// Both ends are mapped into locals first, so a value without a position leaves the old limits
// whole. fMin must not map above fMax, since std::clamp needs ordered bounds. A parameter already
// within the limits isn't touched.
void CDEPLimits::SetLimits(float fMin, float fMax)
{
    C* const p = Watched(0);
    long lMin = 0, lMax = 0;
    if (!p || !p->MapValueToFaderPos(fMin, lMin) || !p->MapValueToFaderPos(fMax, lMax))
        return;
    m_lMin = lMin;
    m_lMax = lMax;
    if (const long l = std::clamp(p->GetPosition(), lMin, lMax); p->GetPosition() >= 0 && l != p->GetPosition())
        p->SetFaderPosition(l, C::kModeHost, this, -1, kSourceLibrary, false);
}

long CDEPLimits::FilterRequest(long, long lPosition, long)
{
    // -1 refuses the request. The limits themselves are still allowed.
    return lPosition >= m_lMin && lPosition <= m_lMax ? lPosition : -1;
}

CDEPDelaySpreadLimit::CDEPDelaySpreadLimit(CPlugInShell* pShell, long lDelay, long lSpread, long lOffset,
                                           long lPairSpread)
    : CDEPDependency(Need(pShell))
{
    // The order must match the enum of parts. Only the offset is filtered beforehand; the others
    // may move and are answered in UpdateRequest.
    for (long l : { lDelay, lSpread, lOffset, lPairSpread })
        Watch(pShell->GetController(int(l)), l == lOffset ? C::kFilterRules : C::kUpdateRules, 0);
}

float CDEPDelaySpreadLimit::Value(int iPart) const { return Watched(iPart) ? Watched(iPart)->GetValue() : 0.0f; }
float CDEPDelaySpreadLimit::Total() const
{
    return Value(kDelay) + Value(kSpread) + Value(kOffset) + Value(kPairSpread);
}

long CDEPDelaySpreadLimit::FilterRequest(long, long lPosition, long)
{
    // Puts the requested offset in place of the present one in the sum. A refusal answers with the
    // present position, so the offset stays.
    float fNew = 0.0f;
    Watched(kOffset)->MapFaderPosToValue(lPosition, fNew);
    return Total() - Value(kOffset) + fNew > 0.0f ? lPosition : WatchedPosition(kOffset);
}

void CDEPDelaySpreadLimit::UpdateRequest(long lIndex, long, long lMode, EventSource eSource)
{
    const float fTotal = Total();
    if (fTotal > 0.0f)
        return;
    // Without an offset, a moved delay pushes the spread, and otherwise the delay is pushed: delay
    // 1 and spread -10 make -9, so the delay goes to 10.
    const int iPushed = Watched(kOffset) ? int(kOffset) : IsWatched(kDelay, lIndex) ? int(kSpread) : int(kDelay);
    if (C* const p = Watched(iPushed))
        p->SetValue(p->GetValue() - fTotal, lMode, this, lIndex, eSource);
}

CDEPSurroundMacro::CDEPSurroundMacro(CPlugInShell* pShell, std::vector<long> const& vMasters)
    : CDEPDependency(Need(pShell)), m_iMasters(int(vMasters.size()))
{
    // The masters take the first m_iMasters places, which Moved and UpdateRequest rely on.
    for (long lMaster : vMasters)
        Watch(Need(lMaster), C::kUpdateRules, 0);
}

void CDEPSurroundMacro::AddController(long lIndex, std::vector<TCurve> const& vCurves)
{
    auto pSlave = std::make_unique<TSlave>();
    pSlave->m_iWatched = Watch(Need(lIndex), C::kUpdateRules, 0);
    for (TCurve const& curve : vCurves)
        pSlave->m_vCurves.emplace_back(std::span<float const>(curve));
    m_vSlaves.push_back(std::move(pSlave));
}

float CDEPSurroundMacro::Moved(TSlave const& slave) const
{
    float fSum = 0.0f;
    // A master at 150 of 200 reads its curve at 0.75; a result of -0.2 moves a parameter with top
    // position 250 by -50. There must be a curve for each master.
    for (int i = 0; i < m_iMasters; ++i)
        if (C const* const pMaster = Watched(i))
            fSum += slave.m_vCurves[i].GetValue(float(WatchedPosition(i)) / float(pMaster->GetMaxPosition()));
    return fSum * float(Watched(slave.m_iWatched)->GetMaxPosition());
}

void CDEPSurroundMacro::Start()
{
    for (auto const& pSlave : m_vSlaves)
        pSlave->m_iOffset = int(std::lround(float(WatchedPosition(pSlave->m_iWatched)) - Moved(*pSlave)));
    m_bStarted = true;
}

void CDEPSurroundMacro::SetOffset(long lPosition)
{
    for (auto const& pSlave : m_vSlaves)
        pSlave->m_iOffset = int(lPosition);
}

void CDEPSurroundMacro::UpdateRequest(long lIndex, long lPosition, long lMode, EventSource eSource)
{
    if (!m_bStarted)
        return;
    bool bMaster = false;
    for (int i = 0; i < m_iMasters; ++i)
        bMaster = bMaster || IsWatched(i, lIndex);
    // A master sets curve plus offset. A parameter moved by itself changes only its offset: at
    // 180, with the curves giving -50, it keeps 230 and goes there once they give 0.
    for (auto const& pSlave : m_vSlaves) {
        C* const p = Watched(pSlave->m_iWatched);
        if (bMaster)
            p->SetFaderPosition(std::lround(Moved(*pSlave)) + pSlave->m_iOffset, lMode & ~long(C::kUpdate), this,
                                lIndex, eSource, false);
        else if (p->GetIndex() == lIndex)
            pSlave->m_iOffset = int(std::lround(float(lPosition) - Moved(*pSlave)));
    }
}

void CDEPSurroundMacro::Store(CArchiver& archive) const
{
    archive << uint8_t(1) << int32_t(m_vSlaves.size());
    for (auto const& pSlave : m_vSlaves)
        archive << int32_t(pSlave->m_iOffset);
}

void CDEPSurroundMacro::Recall(CUnArchiver& archive)
{
    if (uint8_t(archive) != 1)
        return;
    const int32_t iCount = archive;
    const bool bSame = iCount == int32_t(m_vSlaves.size());
    // With another count the offsets are still read, so that the archive ends up behind them.
    for (int32_t i = 0; i < iCount && archive.Size() > 0; ++i)
        if (const int32_t iOffset = archive; bSame)
            m_vSlaves[i]->m_iOffset = iOffset;
}
}
