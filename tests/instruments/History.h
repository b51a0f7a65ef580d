#pragma once
#include "Player.h"
#include <numeric>

// What has happened to an instance since its song was loaded
struct THistory
{
    using TChanges = std::vector<std::pair<long, float>>;
    char m_aWhat[40];
    TChanges m_Song, m_Meanwhile; // the latter: parameters that stood elsewhere for a while
    int m_iResets = 0;
};

// How much louder or softer the furthest of eight notes has become by it, in dB. For songs in which each note is as
// loud as the next one.
template <class F> double LevelChange(F&& makePlugIn, const THistory& history)
{
    CTestPlugIn fresh(makePlugIn(), 0), used(makePlugIn(), 0);
    const auto turn = [](CTestPlugIn& plugIn, const THistory::TChanges& changes) {
        for (auto [lParam, f] : changes)
            plugIn->CtrlSetValue(lParam, f);
    };
    turn(fresh, history.m_Song);
    turn(used, history.m_Song);
    PlayNotes(used, { { 0.0, 0.1, 48 } }, 0.5);
    turn(used, history.m_Meanwhile);
    for (int i = 0; i < 20; ++i)
        PlayNotes(used, { { 0.0, 0.1, 40 + i }, { 0.01, 0.1, 55 + 2 * i } }, 0.3 + 0.0113 * i);
    for (int i = 0; i < history.m_iResets; ++i) {
        used->Reset();
        used.Run(64);
    }
    PlayNotes(used, {}, 0.5);
    for (auto [lParam, f] : history.m_Meanwhile)
        used->CtrlSetValue(lParam, fresh->CtrlValue(lParam));
    PlayNotes(used, {}, 0.1);
    double dFurthest = 0.0;
    for (int i = 0; i < 8; ++i) {
        const auto level = [=](CTestPlugIn& plugIn) {
            const double dLength = 0.3 + 0.0137 * i;
            const TSound out = PlayNotes(plugIn, { { 0.0, dLength, 48 } }, dLength + 0.3);
            return 10.0 * std::log10(std::inner_product(out[0].begin(), out[0].end(), out[0].begin(), 1e-9));
        };
        dFurthest = std::max(dFurthest, std::abs(level(used) - level(fresh)));
    }
    return dFurthest;
}
