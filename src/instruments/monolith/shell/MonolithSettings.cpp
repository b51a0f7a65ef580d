// Settings: the values of the parameters, then chunks with the recordings and the exact ratios of the string's key
// scaling
#include "framework/SettingChunks.h"
#include "instruments/monolith/shell/MonolithShell.h"
#include <algorithm>
#include <cmath>
#include <cstring>

using namespace Monolith;
using C = CCTRLController;

static constexpr unsigned kRecording = 0x46454E56, kRecordedTimes = 0x54494D45, kKeyScale = 0x53434C45,
                          kHasSurround = 0x53555256, kHasMonoMode = 0x4D504556,
                          kMorphPoint = 0x4D525048; // only in old settings
static constexpr long kHeader = long(sizeof(tSetHeader)), kReserved = 520;
static constexpr int kChunkHead = 8, kRecordingHead = kChunkHead + 16,
                     kKeyScaleSize = kChunkHead + 4 + 4 * CMonolith::kKeyScales;
static constexpr long kPointsAsChunks = 578; // settings with fewer values store the morph points as chunks
static constexpr int kSyncModes[] = { kVibratoSyncMode, kLfo1SyncMode, kLfo2SyncMode },
                     kDataModes[] = { kEnv1DataMode, kEnv2DataMode };

static int TimesSize(std::vector<float> const& vTimes)
{
    return vTimes.empty() ? 0 : kChunkHead + 4 + 4 * int(vTimes.size());
}

static bool IsOneOf(std::span<int const> indices, long l)
{
    return std::find(indices.begin(), indices.end(), int(l)) != indices.end();
}

// ---- Saving

long CMonolithShell::OnGetSettings(void* pBuffer)
{
    if (pBuffer)
        return WriteSetting(pBuffer, m_vSetting, [this] { OnGetSettings(nullptr); });
    if (!m_pSynth)
        return 0;
    const long lValues = CPlugInShell::OnGetSettings(nullptr);
    TRecording aRecordings[std::size(kEnvelopes)];
    long lChunks = kKeyScaleSize + 2 * kChunkHead + kReserved;
    for (size_t i = 0; i < std::size(kEnvelopes); ++i) {
        aRecordings[i] = GetRecording(kEnvelopes[i]);
        if (aRecordings[i].m_lLength > 0)
            lChunks += kRecordingHead + 4 * long(aRecordings[i].m_vPath.size()) + TimesSize(aRecordings[i].m_vTimes);
    }
    m_vSetting.assign(size_t(lValues + lChunks), 0);
    CPlugInShell::OnGetSettings(m_vSetting.data());
    const uint32_t uSize = uint32_t(m_vSetting.size());
    std::memcpy(m_vSetting.data(), &uSize, sizeof uSize);

    CChunkWriter writer(m_vSetting.data() + lValues, (unsigned long)lChunks);
    for (size_t i = 0; i < std::size(kEnvelopes); ++i) {
        TEnvelope const& env = kEnvelopes[i];
        // Loading a setting must not arm a recording
        std::memset(m_vSetting.data() + kHeader + 4 * env.m_lRecord, 0, 4);
        if (const long lBefore = m_pSynth->GetRunModeBefore(env.m_lEnv); lBefore != -1) {
            const float fRunMode = float(lBefore);
            std::memcpy(m_vSetting.data() + kHeader + 4 * env.m_lRunMode, &fRunMode, 4);
        }
        TRecording const& recording = aRecordings[i];
        if (recording.m_lLength == 0)
            continue;
        writer.WriteChunkHeader(kRecording, kRecordingHead + 4 * int(recording.m_vPath.size()));
        for (long l : { env.m_lEnv, recording.m_lLength, recording.m_lKeyOff, env.m_lChannels })
            writer.WriteInt32(int(l));
        writer.WriteFloatBuffer(recording.m_vPath.data(), recording.m_vPath.size());
        if (std::vector<float> const& vTimes = recording.m_vTimes; !vTimes.empty()) {
            writer.WriteChunkHeader(kRecordedTimes, TimesSize(vTimes));
            writer.WriteInt32(int(env.m_lEnv));
            writer.WriteFloatBuffer(vTimes.data(), vTimes.size());
        }
    }
    writer.WriteChunkHeader(kKeyScale, kKeyScaleSize);
    writer.WriteInt32(CMonolith::kKeyScales);
    for (long i = 0; i < CMonolith::kKeyScales; ++i)
        writer.WriteFloat(m_pSynth->GetKeyScale(i));
    writer.WriteChunkHeader(kHasSurround, kChunkHead);
    writer.WriteChunkHeader(kHasMonoMode, kChunkHead);
    return long(uSize);
}

// ---- Loading

bool CMonolithShell::OnSetSettings(void const* pBlob, long, long lFlags)
{
    const tSetHeader header = ReadSetHeader(pBlob);
    if (!m_pSynth || !CheckCompatibility(header))
        return false;
    const long lCount = long(header.count), lValues = kHeader + 4 * lCount;
    const bool bSound = !(lFlags & kLoadPlayersPart);
    auto const* const p = static_cast<unsigned char const*>(pBlob);
    CChunkReader chunks(p + lValues, header.size - (unsigned long)lValues, false);
    const auto stored = [=](long i) {
        float f;
        std::memcpy(&f, p + kHeader + 4 * i, sizeof f);
        return f;
    };
    const auto load = [&](long i, long lMode) {
        if (i < lCount)
            SetParam(i, stored(i), lMode);
    };

    FollowBendRange();               // a bend range received earlier must not overwrite the setting's
    m_pSynth->SuspendEnvCheck(true); // nothing counts as an edit
    SetParam(kSelectedPoint, 0.0f);
    if (bSound)
        RestoreRecordings(chunks);

    // Controller assignments: kAssignments comes first, because it decides whether the setting's are used
    for (int i = kFirstAssignment; i <= kLastAssignment && i < lCount; ++i)
        m_afSavedCtrlAssign[i - kFirstAssignment] = stored(i);
    if (lFlags & kLoadAsDefault)
        load(kAssignments, C::kModeLoad);
    for (long i = std::max(lCount, 1L); i < GetNumSavedControllers(); ++i) // the setting is older than these
        ResetToDefault(i, C::kModeHost);
    if (m_bMultiChannelOut && lFlags == 0 && lCount <= kLegacySurround)
        SetParam(kLegacySurround, 1.0f);
    for (int i : kSyncModes)
        load(i, C::kModeLoad);
    const bool bSurround = chunks.FindChunk(kHasSurround), bMonoMode = chunks.FindChunk(kHasMonoMode);
    for (long i = 1; i < std::min(lCount, GetNumSavedControllers()); ++i) {
        constexpr int kPanel = C::kFlagLeads | C::kFlagLed | C::kFlagNotSaved | C::kFlagTakenOver;
        C const* const pCtrl = GetController(int(i));
        if (!pCtrl || i == kAssignments || IsOneOf(kSyncModes, i) || IsOneOf(kDataModes, i))
            continue;
        const bool bUnknown = (!bSurround && (i == kSurroundRange || i == kSurroundDiversity)) ||
                              (!bMonoMode && (i == kMonoMode || i == kMonoBendRange));
        if (bUnknown)
            ResetToDefault(i, C::kModeLoad);
        else if (i == kEnv1Record || i == kEnv2Record || i == kMorphRecord)
            SetParam(i, 0.0f, C::kModeLoad);
        else if ((pCtrl->GetFlags() & kPanel) == kPanel)
            load(i, C::kModeHost); // reaches the selected point, the centre, too
        else
            load(i, C::kModeLoad);
    }
    if (bSound) {
        RestoreKeyScales(chunks);
        if (lCount < kPointsAsChunks)
            RestoreMorphPoints(chunks);
        for (TEnvelope const& env : kEnvelopes)
            if (env.m_lEnv >= 0 && kDataModes[env.m_lEnv] < lCount)
                SetDataMode(env, stored(kDataModes[env.m_lEnv]));
    }
    SetParam(kSelectedPoint, 0.0f, C::kModeLoad);
    EndSuspension();
    if (lCount > kSelectedPoint && stored(kSelectedPoint) != 0.0f) // the stored key scaling was that point's
        m_pSynth->ControlChange(kSelectedPoint, 0.0f);
    ControllerChanged();
    return true;
}

// Each envelope gets the last recording that the setting has for it, or none. A chunk that is shorter than it claims
// gives a shorter recording.
void CMonolithShell::RestoreRecordings(CChunkReader& chunks)
{
    for (TEnvelope const& env : kEnvelopes) {
        TRecording recording;
        for (bool b = chunks.FindChunk(kRecording); b; b = chunks.FindNextChunk(kRecording)) {
            const long lEnv = chunks.ReadInt32(), lLength = uint32_t(chunks.ReadInt32()), lKeyOff = chunks.ReadInt32(),
                       lChannels = chunks.ReadInt32();
            if (lEnv != env.m_lEnv || lChannels != env.m_lChannels)
                continue;
            std::vector<float> v(size_t(chunks.GetBytesLeft() / 4));
            chunks.ReadFloatBuffer(v.data(), v.size());
            recording = { std::clamp(long(v.size()) - (lChannels - 1) * lLength, 0L, lLength), lKeyOff, {}, {} };
            for (long c = 0; c < lChannels && recording.m_lLength > 0; ++c)
                recording.m_vPath.insert(recording.m_vPath.end(), v.begin() + c * lLength,
                                         v.begin() + c * lLength + recording.m_lLength);
        }
        for (bool b = recording.m_lLength > 0 && chunks.FindChunk(kRecordedTimes); b;
             b = chunks.FindNextChunk(kRecordedTimes))
            if (chunks.ReadInt32() == env.m_lEnv) {
                recording.m_vTimes.resize(size_t(chunks.GetBytesLeft() / 4));
                chunks.ReadFloatBuffer(recording.m_vTimes.data(), recording.m_vTimes.size());
            }
        SetRecording(env, recording);
    }
}

void CMonolithShell::RestoreKeyScales(CChunkReader& chunks)
{
    if (!chunks.FindChunk(kKeyScale))
        return;
    const long lCount = std::min(long(chunks.ReadInt32()), CMonolith::kKeyScales);
    for (long i = 0; i < lCount && chunks.GetBytesLeft() >= 4; ++i)
        if (const float f = chunks.ReadFloat(); std::isfinite(f))
            m_pSynth->SetKeyScale(i, f);
}

void CMonolithShell::RestoreMorphPoints(CChunkReader& chunks)
{
    for (bool b = chunks.FindChunk(kMorphPoint); b; b = chunks.FindNextChunk(kMorphPoint)) {
        const long lPoint = chunks.ReadInt32(), lCount = std::min(long(chunks.ReadInt32()), kMorphValues);
        for (long k = 0; k < lCount && lPoint >= 0 && lPoint < kMorphPoints && chunks.GetBytesLeft() >= 4; ++k)
            SetParam(MorphValue(lPoint, k), chunks.ReadFloat(), C::kModeLoad);
    }
}
