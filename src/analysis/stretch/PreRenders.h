#pragma once
#include "analysis/stretch/ElasticAudio.h"
#include <cstdint>
#include <memory>
#include <mutex>
#include <set>
#include <vector>

// One stretched copy of a loop file
class PreRenderInfo
{
public:
    PreRenderInfo(double dStretchFactor, std::vector<std::vector<int16_t>> vChannels)
        : m_dStretchFactor(dStretchFactor), m_vChannels(std::move(vChannels))
    {}
    double StretchFactor() const { return m_dStretchFactor; }
    unsigned NumFrames() const { return m_vChannels.empty() ? 0 : unsigned(m_vChannels[0].size()); }
    std::vector<std::vector<int16_t>> const& Channels() const { return m_vChannels; }

    // How many a file keeps; then those go that nobody plays
    static inline int __iMaxResults = 3;

private:
    const double m_dStretchFactor;
    const std::vector<std::vector<int16_t>> m_vChannels;
};
using TPreRender = std::shared_ptr<const PreRenderInfo>;

// The copies of one file. Who holds one plays it: it stays in memory until the file next adds or removes copies after
// that, so that the audio thread frees nothing.
class CPreRenderCache
{
public:
    void Add(TPreRender pCopy);
    // The oldest copy whose factor lies from there on within the width. Without a width: this one.
    TPreRender Find(double dFrom, double dWidth) const;
    // The audio thread's way: false when the cache is busy, and nothing is known then
    bool TryFind(double dFrom, double dWidth, TPreRender& pCopy) const;
    void RemoveUnused();
    void Clear(); // nobody finds them any more
    size_t Size() const;

    bool Begin(double dFactor); // false while another one makes that copy
    void End(double dFactor);

private:
    TPreRender Search(double dFrom, double dWidth) const;
    static bool IsUnused(TPreRender const& pCopy) { return pCopy.use_count() == 1; }

    mutable std::mutex m_Mutex;
    std::vector<TPreRender> m_vCopies;  // oldest first
    std::vector<TPreRender> m_vRetired; // no longer found, perhaps still played
    std::set<double> m_InProgress;
};

// Stretches the whole file and adds the result to its copies. With 0 slices are spread, 2 stretches by phase vocoder.
// 0 on success, -1 for what can't be stretched; throws std::bad_alloc.
int CreateTimeStretchOffLine(FileData* pFile, double dFactor, int iAlgorithm);
// With other transients than the file's: a thread aside works with those that there were
int CreateTimeStretchOffLine(FileData* pFile, double dFactor, int iAlgorithm, std::vector<long> const& vTransients);
