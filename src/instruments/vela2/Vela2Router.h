#pragma once
#include "dsp/oscillators/LaneGroup.h"
#include "instruments/vela2/Vela2Lines.h"
#include "instruments/vela2/Vela2Params.h"
#include <utility>

inline namespace vxdsp {

// The modulation matrix: ten routes of the player's and two of the vector pad. A route that is aimed elsewhere fades
// out, changes and fades in again.
class CVela2Router
{
public:
    static constexpr int kRoutes = int(TVela2Common::kRoutes), kPadX = 10, kPadY = 11;
    static constexpr int kSources = TVela2Matrix::kNumSources, kVias = TVela2Matrix::kNumVias,
                         kTargets = TVela2Matrix::kNumTargets;
    // For envelope times and glide: taken once, when a note starts
    enum ENoteValue {
        kEnv2Decay, kEnv2Time, kEnv3Decay, kEnv3Time, kGlide, kEnv2Attack, kEnv3Attack, kEnv2Release, kEnv3Release,
        kNumNoteValues
    };
    using TNoteValues = std::array<float, kNumNoteValues>;
    struct TRoute
    {
        int m_iSource = TVela2Matrix::kMax, m_iVia = TVela2Matrix::kNone, m_iTarget = TVela2Matrix::kNowhere;
        bool m_bOn = true, m_bInverted = false;
        bool operator==(TRoute const&) const = default;
    };

    // When values are known, or needed: 1 as a note starts, 2 before LFO 1 runs, 3 afterwards. A source or via may
    // feed targets of its own level and above.
    static int SourceLevel(int iSource);
    static int ViaLevel(int iVia);
    static int TargetLevel(int iTarget, bool bSurround);
    static bool IsNoteValue(int iTarget, ENoteValue e);
    static float Highest(TRoute const& route, float fMin, float fMax); // the most that it can add to a note value

    CVela2Router();
    TRoute& Change(int iRoute) // what the player wants
    {
        m_bChanged = true;
        return m_aWanted[iRoute];
    }
    void SetAmounts(int iRoute, float fMin, float fMax); // -1 to 1: without the via, and with all of it
    float GetMin(int iRoute) const { return m_aAmounts[iRoute].first; }
    float GetMax(int iRoute) const { return m_aAmounts[iRoute].second; }
    // Takes over what was set, at once while nothing sounds. True when other lines may be read or written than before.
    bool Update(CVela2Common& common, bool bSilent);

    bool IsRead(TVela2Lines::EControl e) const { return m_abRead[e]; }
    bool IsWritten(TVela2Lines::EControl e) const { return m_abWritten[e]; }
    // How far routes to a line have faded in, at most 1
    float ShareOf(TVela2Lines::EControl e, CVela2Common::TRow const& row) const;
    void Begin(CVela2Common const& common, CVela2Lines& lines); // once in every call; Run then serves all groups
    void Run(bool bBeforeLfo, CVela2Common const& common, long lBlocks) const;
    // Whether the routes write the same again for the current group, though some lines (moves) change: these have no
    // effect
    template <class F> bool Rests(CVela2Common const& common, F&& moves) const
    {
        CVela2Common::TRow const& row = common.Row(0);
        for (size_t u = 0; u < m_uActive; ++u) {
            const TActive& route = m_aActive[u];
            const bool bSource = moves(route.m_pSource), bVia = route.m_bVia && moves(route.m_pVia);
            if (!bSource && !bVia)
                continue;
            const float fNone = row[route.m_uAtNone], fWay = row[route.m_uAtFull] - fNone;
            if (bVia || fNone != 0.0f || (route.m_bVia && fWay != 0.0f && AnyLane(Load4(route.m_pVia) != 0.0f)))
                return false;
        }
        return true;
    }
    // Uses the routes as set, since a fade wouldn't be heard. value(line) answers a source for the voice that starts.
    template <class F> TNoteValues AtNoteStart(F&& value) const
    {
        TNoteValues values{};
        for (size_t r = 0; r < size_t(kRoutes); ++r)
            if (const TPlan plan = MakePlan(m_aWanted[r]); plan.m_ePass == kAtNoteStart) {
                const auto [fMin, fMax] = m_aAmounts[r];
                const float fVia = plan.m_bVia ? value(plan.m_eVia) : 0.0f;
                values[plan.m_iNoteValue] +=
                    (plan.m_bInverted ? fMax + (fMin - fMax) * fVia : fMin + (fMax - fMin) * fVia) *
                    value(plan.m_eSource);
            }
        return values;
    }

private:
    enum EPass : uint8_t { kNever, kAtNoteStart, kBeforeLfo, kAfterLfo };
    struct TPlan
    {
        EPass m_ePass = kNever;
        bool m_bVia = false, m_bInverted = false, m_bPitch = false;
        TVela2Lines::EControl m_eSource = TVela2Lines::kOnes, m_eVia = TVela2Lines::kOnes;
        int m_iNoteValue = 0, m_iOutputs = 0;
        TVela2Lines::EControl m_aeOutputs[3] = {};
        float m_fLastScale = 1.0f; // of the last output
    };
    static TPlan MakePlan(TRoute const& route);
    struct TActive // a route that does something in this call
    {
        EPass m_ePass;
        bool m_bVia;
        int m_iOutputs;
        // Indices of common values; the latter two: without and with all of the via
        size_t m_uShare, m_uAtNone, m_uAtFull;
        float const *m_pSource, *m_pVia;
        float* m_apOutputs[3];
        float m_afScales[3];
    };

    std::array<TRoute, size_t(kRoutes)> m_aWanted, m_aHeard;
    std::array<std::pair<float, float>, size_t(kRoutes)> m_aAmounts{};
    std::array<TPlan, size_t(kRoutes)> m_aPlans;
    std::array<TActive, size_t(kRoutes)> m_aActive;
    size_t m_uActive = 0;
    std::array<bool, TVela2Lines::kNumControls> m_abRead{}, m_abWritten{};
    bool m_bChanged = true, m_bReplanned = true;
};
}
