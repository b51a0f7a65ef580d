/*
 * Turns a control's position into one of a target parameter: the selected set's curve bends it,
 * the set's range scales it, and the target's fader length makes it a whole number. The
 * constructor reads the sets from a property list, but the mapping does nothing until
 * SetController has given it a target. From then on it can move the target, show its text and
 * change the range. The formatter goes the opposite way by trying out the driver's positions.
 */
#include "params/Mapping.h"
#include "params/CTRLController.h"
#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <limits>

inline namespace vxdsp {

static float FloatAt(__KolxDictionary const* p, char const* pKey) { return float(DoubleFromKolxNumber(p->Get(pKey))); }

CMapping::CMapping(__KolxDictionary const* pDictionary) : m_pName(KolxCast<__KolxString>(pDictionary->Get("Name")))
{
    __KolxString const* pIndex = KolxCast<__KolxString>(pDictionary->Get("ParameterIndex"));
    // The list counts from 0 and the controllers from 1, so "4" becomes 5. A missing entry gives
    // 1.
    m_iParameter = (pIndex ? std::atoi(KolxStringUTF8(pIndex)) : 0) + 1;
    // The main set has to be created first, because SetMappingIdx counts it as number 0.
    // Alternatives that aren't dictionaries are skipped and take no number.
    CreateInterpolator(pDictionary);
    if (__KolxArray const* pAlternatives = KolxCast<__KolxArray>(pDictionary->Get("Alternatives")))
        for (long i = 0; i < pAlternatives->Count(); ++i)
            if (__KolxDictionary const* pSet = KolxCast<__KolxDictionary>(pAlternatives->At(i)))
                CreateInterpolator(pSet);
}

// The selection isn't copied either: the copy starts with the main set.
CMapping::CMapping(const CMapping& other)
    : m_pName(other.m_pName), m_iParameter(other.m_iParameter), m_vSets(other.m_vSets), m_vGrids(other.m_vGrids)
{}

CMapping& CMapping::operator=(const CMapping& other)
{
    if (this != &other) {
        m_pName = other.m_pName;
        m_iParameter = other.m_iParameter;
        m_vSets = other.m_vSets;
        m_vGrids = other.m_vGrids;
        // The old target belonged to the former parameter index, so SetController has to be called
        // again.
        m_pTarget = nullptr;
        m_uSelected = 0;
    }
    return *this;
}

void CMapping::CreateInterpolator(__KolxDictionary const* pDictionary)
{
    CDynInterpolator curve(1, 0.0f);
    if (__KolxArray const* pGraph = KolxCast<__KolxArray>(pDictionary->Get("ScalingGraph"))) {
        constexpr float kStepWidth = 0.0001f; // two points at the same x make a steep ramp
        std::vector<std::pair<float, float>> vPoints;
        for (long i = 0; i < pGraph->Count(); ++i)
            if (__KolxDictionary const* pPoint = KolxCast<__KolxDictionary>(pGraph->At(i))) {
                const float x = FloatAt(pPoint, "X");
                // Of two points at 0.5, the earlier moves to 0.4999. This is why the points are
                // collected first and given to the curve afterwards.
                if (!vPoints.empty() && vPoints.back().first == x)
                    vPoints.back().first -= kStepWidth;
                vPoints.emplace_back(x, FloatAt(pPoint, "Y"));
            }
        for (const auto& [x, y] : vPoints)
            curve.SetValueForBreakPoint(y, x);
    } else {
        curve.SetValueForBreakPoint(0.0f, 0.0f);
        curve.SetValueForBreakPoint(1.0f, 1.0f);
    }
    m_vSets.push_back({ FloatAt(pDictionary, "Min"), FloatAt(pDictionary, "Max"), curve });
    if (__KolxDictionary const* pGrid = KolxCast<__KolxDictionary>(pDictionary->Get("GridDict")))
        m_vGrids.emplace_back(pGrid);
}

bool CMapping::SetController(TControllers& controllers)
{
    // Looking up an absent index adds a null entry to the map, which counts as missing.
    m_pTarget = controllers[m_iParameter];
    if (m_pTarget)
        m_pTarget->SetFlag(CCTRLController::kFlagTakenOver);
    return m_pTarget != nullptr;
}

void CMapping::ControllerReplaced(CCTRLController* pOld, CCTRLController* pNew)
{
    if (!m_pTarget || m_pTarget != pOld)
        return;
    // Going through SetController gives the new controller its flag as well. If there is no new
    // one, the mapping is left without a target.
    TControllers controllers{ { m_iParameter, pNew } };
    SetController(controllers);
}

long CMapping::MapValueToFaderPosition(float x) const
{
    if (!m_pTarget)
        return 0;
    TSet const& set = m_vSets[m_uSelected];
    const float y = set.m_Curve.GetValueForPoint(x);
    // With a range from 0.2 to 0.6, a curve value of 0.5 and 100 as the last position, the result
    // is 40. A minimum above the maximum reverses the direction.
    return std::lround((set.m_fMin + (set.m_fMax - set.m_fMin) * y) * float(m_pTarget->GetMaxPosition()));
}

void CMapping::SetPosition(float x, long lMode, CDEPDependency* pSender, long lCause, EventSource eSource) const
{
    if (m_pTarget)
        m_pTarget->SetFaderPosition(MapValueToFaderPosition(x), lMode & ~long(CCTRLController::kReport), pSender,
                                    lCause, eSource, false);
}

bool CMapping::MapPositionToString(char* pBuffer, unsigned long uSize, double x) const
{
    if (!m_pTarget)
        return false;
    m_pTarget->MapFaderPosToString(pBuffer, uSize, MapValueToFaderPosition(float(x)));
    return true;
}

bool CMapping::MapStringToTarget(char const* pText, long& lPosition) const
{
    return m_pTarget && m_pTarget->MapStringToFaderPos(pText, lPosition);
}

// A negative number becomes huge as size_t and so takes the last set, too. The constructor creates
// at least one set, so the subtraction can't wrap.
void CMapping::SetMappingIdx(int iSet) { m_uSelected = std::min(size_t(iSet), m_vSets.size() - 1); }

void CMapping::SetEnd(float fValue, float x)
{
    if (!m_pTarget)
        return;
    long lPosition = 0;
    // A value that the target doesn't have counts as position 0.
    if (!m_pTarget->MapValueToFaderPos(fValue, lPosition))
        lPosition = 0;
    TSet& set = m_vSets[m_uSelected];
    (x > 0.0f ? set.m_fMax : set.m_fMin) = float(lPosition) / float(std::max(m_pTarget->GetMaxPosition(), 1L));
    // The move runs through the curve with the new end: position 30 of 120 stores 0.25, and a
    // curve that is 0 at 0 brings the target to 30 for the minimum.
    m_pTarget->SetFaderPosition(MapValueToFaderPosition(x), CCTRLController::kChange, nullptr, 0, kSourceLibrary,
                                false);
}

__KolxDictionary const* CMapping::GridDictionary() const
{
    // Read once, so that the check and the access use the same number. A number beyond the grids
    // takes the first one.
    const size_t u = m_uSelected;
    return m_vGrids.empty() ? nullptr : m_vGrids[u < m_vGrids.size() ? u : 0].Get();
}

bool CMappingStringFormatter::MapFaderPosToString(char* pBuffer, unsigned long uSize, long lPosition)
{
    return m_pMapping->MapPositionToString(pBuffer, uSize,
                                           double(lPosition) / double(std::max(m_pDriver->GetMaxPosition(), 1L)));
}

bool CMappingStringFormatter::MapStringToFaderPos(char const* pText, long& lPosition)
{
    // Starts at the largest value, so position 0 is always accepted at first.
    long lTarget, lNearest = std::numeric_limits<long>::max();
    if (!m_pMapping->MapStringToTarget(pText, lTarget))
        return false;
    // Tries every position, because a curve may be flat or turn back and then has no unique
    // inverse. Only a smaller distance replaces the find, so the first of equals stays.
    for (long l = 0, lLast = m_pDriver->GetMaxPosition(); l <= lLast; ++l) {
        const float x = float(l) / float(std::max(lLast, 1L));
        if (const long d = std::abs(m_pMapping->MapValueToFaderPosition(x) - lTarget); d < lNearest) {
            lNearest = d;
            lPosition = l;
        }
    }
    return true;
}
}
