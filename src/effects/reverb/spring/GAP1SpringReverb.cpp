/*
 * Loads the built-in spring responses into a convolver at the rate it works at. Instances with the
 * same rate share one converted set, which goes away with the last of them.
 */
#include "effects/reverb/spring/GAP1SpringReverb.h"
#include "effects/reverb/spring/SpringRecords.h"
#include "platform/Forever.h"
#include <algorithm>
#include <map>
#include <mutex>

inline namespace vxdsp {

static constexpr long kMaxLength = 100000;

// The built-in records at that rate, kept for as long as an instance holds them
static std::shared_ptr<const std::vector<TSpringRecord>> RecordsAtRate(float fFs)
{
    static std::mutex s_Mutex;
    static TForever<std::map<float, std::weak_ptr<const std::vector<TSpringRecord>>>> s_Records;
    // Held during the conversion too, so two instances starting together don't convert the same
    // records twice.
    const std::lock_guard<std::mutex> lock(s_Mutex);
    if (auto pRecords = (*s_Records)[fFs].lock())
        return pRecords;
    std::vector<TSpringRecord> v;
    for (const TSpringRecord& record : BuiltInSprings()) {
        v.push_back({ fFs, SpringAtRate(record.m_vSamples.data(), long(record.m_vSamples.size()), record.m_fFs, fFs) });
        // The convolver is made for kMaxLength samples, so longer responses are cut.
        v.back().m_vSamples.resize(std::min(v.back().m_vSamples.size(), size_t(kMaxLength)));
    }
    // The map keeps only a weak pointer. Once that has expired, lock() gives null and the set is
    // built again.
    auto pRecords = std::make_shared<const std::vector<TSpringRecord>>(std::move(v));
    (*s_Records)[fFs] = pRecords;
    return pRecords;
}

CGAP1SpringReverb::CGAP1SpringReverb(CProcData& procData, long lChannels) : CSpringNode(procData, lChannels)
{
    // Comes first, because the inner rate is known only from the convolver.
    MakeConvolver(long(BuiltInSprings().size()), kMaxLength);
    m_pRecords = RecordsAtRate(m_pConvolver->InnerRate());
    for (size_t i = 0; i < m_pRecords->size(); ++i)
        m_pConvolver->Load(long(i), (*m_pRecords)[i].m_vSamples);
    Reset();
}
}
