// Settings: the values of the parameters, and behind them chunks with the recordings and the string's exact key scaling
#include "instruments/monolith/shell/MonolithShell.h"
#include <algorithm>
#include <cmath>
#include <cstring>

using C = CCTRLController;

static constexpr uint32_t kRecording = 0x46454E56, kKeyScale = 0x53434C45, kHasSurround = 0x53555256,
                          kHasMonoMode = 0x4D504556, kMorphPoint = 0x4D525048; // the last only in old settings
static constexpr long kHeader = long(sizeof(tSetHeader)), kChunkHead = 8, kReserved = 520;
static constexpr long kPointsAsChunks = 578; // settings with fewer values have them so
static constexpr int kSyncModes[] = { 33, 140, 158 }, kDataModes[] = { 237, 287 };

template <class T> static T ReadAt(unsigned char const* p, long lOffset)
{
    T value;
    std::memcpy(&value, p + lOffset, sizeof value);
    return value;
}

// What a chunk holds, in words; there are none beyond its end
struct TChunk
{
    unsigned char const* m_p;
    long m_lWords;
    template <class T> T At(long l) const { return l >= 0 && l < m_lWords ? ReadAt<T>(m_p, 4 * l) : T(); }
};

template <class F> static void ForEachChunk(uint32_t uTag, unsigned char const* pChunks, long lBytes, F&& f)
{
    for (long l = 0; l + kChunkHead <= lBytes;) {
        const long lSize = ReadAt<int32_t>(pChunks, l + 4);
        if (lSize < 1 || lSize > lBytes - l)
            return;
        if (ReadAt<uint32_t>(pChunks, l) == uTag)
            f(TChunk{ pChunks + l + kChunkHead, std::max(lSize - kChunkHead, 0L) / 4 });
        l += lSize;
    }
}
static bool HasChunk(uint32_t uTag, unsigned char const* pChunks, long lBytes)
{
    bool bFound = false;
    ForEachChunk(uTag, pChunks, lBytes, [&](TChunk const&) { bFound = true; });
    return bFound;
}

// ---- Saving

long CMonolithShell::OnGetSettings(void* pBuffer)
{
    if (pBuffer) {
        std::copy(m_vSetting.begin(), m_vSetting.end(), static_cast<unsigned char*>(pBuffer));
        return long(m_vSetting.size());
    }
    if (!m_pSynth)
        return 0;
    m_vSetting.resize(size_t(CPlugInShell::OnGetSettings(nullptr)));
    CPlugInShell::OnGetSettings(m_vSetting.data());
    for (TEnvelope const& env : kEnvelopes) // none comes back armed
        std::memset(m_vSetting.data() + kHeader + 4 * env.m_lRecord, 0, 4);
    const auto append = [this](auto... words) {
        for (uint32_t u : { std::bit_cast<uint32_t>(words)... })
            m_vSetting.insert(m_vSetting.end(), { uint8_t(u), uint8_t(u >> 8), uint8_t(u >> 16), uint8_t(u >> 24) });
    };
    for (TEnvelope const& env : kEnvelopes)
        if (const TRecording recording = GetRecording(env); recording.m_lLength > 0) {
            append(kRecording, int32_t(4 * (6 + recording.m_vPath.size())), int32_t(env.m_lEnv),
                   int32_t(recording.m_lLength), int32_t(recording.m_lKeyOff), int32_t(env.m_lChannels));
            for (float f : recording.m_vPath)
                append(f);
        }
    append(kKeyScale, int32_t(4 * (3 + CMonolith::kKeyScales)), int32_t(CMonolith::kKeyScales));
    for (long i = 0; i < CMonolith::kKeyScales; ++i)
        append(m_pSynth->GetKeyScale(i));
    append(kHasSurround, int32_t(kChunkHead), kHasMonoMode, int32_t(kChunkHead));
    m_vSetting.resize(m_vSetting.size() + kReserved);
    const uint32_t uSize = uint32_t(m_vSetting.size());
    std::memcpy(m_vSetting.data(), &uSize, sizeof uSize);
    return long(uSize);
}

// ---- Loading

bool CMonolithShell::OnSetSettings(void const* pBlob, long, long lFlags)
{
    const tSetHeader header = ReadSetHeader(pBlob);
    if (!m_pSynth || !CheckCompatibility(header))
        return false;
    auto const* const p = static_cast<unsigned char const*>(pBlob);
    const long lCount = long(header.count), lChunks = kHeader + 4 * lCount, lBytes = long(header.size) - lChunks;
    const bool bProject = lFlags & 1;
    const auto stored = [=](long i) { return ReadAt<float>(p, kHeader + 4 * i); };
    const auto load = [&](long i, long lMode) {
        if (i < lCount)
            Set(i, stored(i), lMode);
    };

    m_pSynth->SuspendEnvCheck(true); // nothing counts as an edit
    Set(kSelectedPoint, 0.0f);
    load(kMorphSustainPoint, C::kModeHost); // it cuts the recording
    for (TEnvelope const& env : kEnvelopes) {
        TRecording recording;
        ForEachChunk(kRecording, p + lChunks, lBytes, [&](TChunk const& chunk) {
            constexpr long kHead = 4;
            const long lLength = chunk.At<uint32_t>(1), lChannels = chunk.At<uint32_t>(3);
            if (chunk.At<int32_t>(0) != env.m_lEnv || lChannels != env.m_lChannels)
                return;
            recording = { std::clamp(chunk.m_lWords - kHead - (lChannels - 1) * lLength, 0L, lLength),
                          chunk.At<int32_t>(2),
                          {} };
            for (long c = 0; c < lChannels; ++c)
                for (long i = 0; i < recording.m_lLength; ++i)
                    recording.m_vPath.push_back(chunk.At<float>(kHead + c * lLength + i));
        });
        SetRecording(env, recording);
    }

    // Who controls what: first whether the setting decides it
    for (int i = kFirstAssignment; i <= kLastAssignment && i < lCount; ++i)
        m_afSavedCtrlAssign[i - kFirstAssignment] = stored(i);
    if (bProject)
        load(kAssignments, C::kModeLoad);
    for (long i = std::max(lCount, 1L); i < GetNumSavedControllers(); ++i) // the setting is older than these
        ResetToDefault(i, C::kModeHost);
    for (int i : kSyncModes)
        load(i, C::kModeLoad);
    if (m_bMultiChannelOut && lFlags == 0 && lCount <= kLegacySurround)
        Set(kLegacySurround, 1.0f);
    const bool bSurround = HasChunk(kHasSurround, p + lChunks, lBytes);
    for (long i = 1; i < std::min(lCount, GetNumSavedControllers()); ++i) {
        constexpr int kPanel = C::kFlagLeads | C::kFlagLed | C::kFlagNotSaved | C::kFlagTakenOver;
        C const* const pCtrl = GetController(int(i));
        if (!pCtrl || i == kAssignments ||
            std::find(std::begin(kSyncModes), std::end(kSyncModes), i) != std::end(kSyncModes) ||
            std::find(std::begin(kDataModes), std::end(kDataModes), i) != std::end(kDataModes))
            continue;
        if (!bSurround && (i == 98 || i == 99))
            ResetToDefault(i, C::kModeLoad);
        else if (i == kRecord1 || i == kRecord2 || i == kMorphRecord)
            Set(i, 0.0f, C::kModeLoad);
        else
            load(i,
                 (pCtrl->GetFlags() & kPanel) == kPanel ? C::kModeHost : C::kModeLoad); // the panel's into the centre
    }
    if (!HasChunk(kHasMonoMode, p + lChunks, lBytes))
        for (int i : { kMonoMode, kMonoBendRange })
            ResetToDefault(i, C::kModeHost);
    RestoreChunks(header, p + lChunks, lBytes);
    for (TEnvelope const& env : kEnvelopes)
        if (env.m_lEnv >= 0 && kDataModes[env.m_lEnv] < lCount)
            SetDataMode(env, stored(kDataModes[env.m_lEnv]));
    Set(kSelectedPoint, 0.0f, C::kModeLoad);
    EndSuspension();
    ControllerChanged();
    return true;
}

void CMonolithShell::RestoreChunks(tSetHeader const& header, unsigned char const* pChunks, long lBytes)
{
    bool bFirst = true;
    ForEachChunk(kKeyScale, pChunks, lBytes, [&](TChunk const& chunk) {
        for (long i = 0; i < std::min<long>(chunk.At<uint32_t>(0), CMonolith::kKeyScales) && bFirst; ++i)
            if (const float f = chunk.At<float>(1 + i); std::isfinite(f))
                m_pSynth->SetKeyScale(i, f);
        bFirst = bFirst && chunk.m_lWords == 0;
    });
    if (header.count < kPointsAsChunks)
        ForEachChunk(kMorphPoint, pChunks, lBytes, [&](TChunk const& chunk) {
            const long lPoint = chunk.At<int32_t>(0);
            for (long k = 0; k < std::min<long>(chunk.At<uint32_t>(1), CMonolithBackplane::kMorphValues); ++k)
                if (lPoint >= 0 && lPoint < CMonolithBackplane::kMorphPoints)
                    Set(MorphValue(lPoint, k), chunk.At<float>(2 + k), C::kModeLoad);
        });
}
