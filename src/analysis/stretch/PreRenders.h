#pragma once
#include "analysis/stretch/ElasticAudio.h"
#include <cstdint>
#include <memory>
#include <mutex>
#include <set>
#include <vector>

inline namespace vxdsp {

// One stretched copy of a loop file
class PreRenderInfo
{
public:
    PreRenderInfo(double dStretchFactor, std::vector<std::vector<int16_t>> vChannels, float fFullScale)
        : m_dStretchFactor(dStretchFactor), m_vChannels(std::move(vChannels)), m_fFullScale(fFullScale)
    {}
    double StretchFactor() const { return m_dStretchFactor; }
    unsigned NumFrames() const { return m_vChannels.empty() ? 0 : unsigned(m_vChannels[0].size()); }
    std::vector<std::vector<int16_t>> const& Channels() const { return m_vChannels; }
    float FullScale() const { return m_fFullScale; } // what 32767 stands for: stretching may raise peaks above 1

    // How many copies a file keeps; from then on a new one replaces one that nobody plays
    static inline int __iMaxResults = 3;

private:
    const double m_dStretchFactor;
    const std::vector<std::vector<int16_t>> m_vChannels;
    const float m_fFullScale;
};
using TPreRender = std::shared_ptr<const PreRenderInfo>;

// The copies of one file. Whoever plays a copy holds its TPreRender. A removed copy stays in memory until the cache
// changes after the last player has let it go, so that the audio thread frees nothing.
class CPreRenderCache
{
public:
    void Add(TPreRender pCopy);
    // The oldest copy whose factor lies from dFrom to dFrom + dWidth; dWidth 0: whose factor is dFrom
    TPreRender Find(double dFrom, double dWidth) const;
    // For the audio thread. False: the cache is busy, and pCopy stays as it was.
    bool TryFind(double dFrom, double dWidth, TPreRender& pCopy) const;
    void RemoveUnused();
    void Clear(); // copies that are played stay in memory
    size_t Size() const;

    bool Begin(double dFactor); // false: this copy is being made already
    void End(double dFactor);

private:
    TPreRender Search(double dFrom, double dWidth) const;
    static bool IsUnused(TPreRender const& pCopy) { return pCopy.use_count() == 1; }

    mutable std::mutex m_Mutex;
    std::vector<TPreRender> m_vCopies;  // oldest first
    std::vector<TPreRender> m_vRetired; // no longer found, perhaps still played
    std::set<double> m_InProgress;
};

// Stretches the whole file and adds the result to its copies. iAlgorithm: 0 spreads slices, 2 is a phase vocoder.
// Answers 0, or -1 if the file can't be stretched; throws std::bad_alloc.
int CreateTimeStretchOffLine(FileData* pFile, double dFactor, int iAlgorithm);
// With given transients: a background thread uses those from when it was started
int CreateTimeStretchOffLine(FileData* pFile, double dFactor, int iAlgorithm, std::vector<long> const& vTransients);
}
