// Settings: the values of the parameters, then chunks with the recordings and the exact ratios of the string's key
// scaling
#include "instruments/monolith/shell/MonolithShell.h"
#include <algorithm>
#include <cmath>

// Turns the state of the instrument into a stored setting and back. MakeSetting starts from the
// plain parameter values and appends records for what they cannot hold; OnSetSettings reads both,
// and its order matters: recordings first, then sync modes, the other parameters, key scales, and
// the data modes last, since these choose among the recordings. Settings of different ages are
// told apart by their number of values and by the presence of certain records.
inline namespace vxdsp {

using namespace Monolith;
using C = CCTRLController;

static constexpr unsigned kRecording = 0x46454E56, kRecordedTimes = 0x54494D45, kKeyScale = 0x53434C45,
                          kHasSurround = 0x53555256, kHasMonoMode = 0x4D504556,
                          kMorphPoint = 0x4D525048; // only in old settings
static constexpr size_t kReserved = 520;
static constexpr long kPointsAsChunks = 578; // settings with fewer values store the morph points as chunks
// Loaded separately from the other parameters, which is why the main loop in OnSetSettings skips
// both lists. kDataModes is indexed with the envelope's number, 0 or 1.
static constexpr int kSyncModes[] = { kVibratoSyncMode, kLfo1SyncMode, kLfo2SyncMode },
                     kDataModes[] = { kEnv1DataMode, kEnv2DataMode };

static bool IsOneOf(std::span<int const> indices, long l)
{
    return std::find(indices.begin(), indices.end(), int(l)) != indices.end();
}

// ---- Saving

CStoredSetting CMonolithShell::MakeSetting()
{
    CStoredSetting setting = PlainSetting();
    const auto addFloats = [&](std::vector<float> const& v) { setting.Add(v.data(), 4 * v.size()); };
    for (TEnvelope const& env : kEnvelopes) {
        setting.Set(env.m_lRecord, 0.0f); // loading a setting must not arm a recording
        // If the synth reports an earlier run mode, that one is saved in place of the current one;
        // -1 means there is none.
        if (const long lBefore = m_pSynth->GetRunModeBefore(env.m_lEnv); lBefore != -1)
            setting.Set(env.m_lRunMode, float(lBefore));
        const TRecording recording = GetRecording(env);
        if (recording.m_lLength == 0)
            continue;
        // Layout: envelope, length, key-off and channels as 32-bit integers, then the path, one
        // whole channel after the other. RestoreRecordings depends on this order.
        setting.AddRecord(kRecording);
        for (long l : { env.m_lEnv, recording.m_lLength, recording.m_lKeyOff, env.m_lChannels })
            setting.AddInt32(int(l));
        addFloats(recording.m_vPath);
        if (!recording.m_vTimes.empty()) {
            // The times have no count of their own; the reader derives it from the size of the
            // record.
            setting.AddRecord(kRecordedTimes);
            setting.AddInt32(int(env.m_lEnv));
            addFloats(recording.m_vTimes);
        }
    }
    setting.AddRecord(kKeyScale);
    // The count goes first, so that a reader with a different number of scales can take those that
    // it knows.
    setting.AddInt32(CMonolith::kKeyScales);
    for (long i = 0; i < CMonolith::kKeyScales; ++i)
        setting.AddFloat(m_pSynth->GetKeyScale(i));
    // These two records are empty. Their presence tells the loader that the setting's values for
    // surround and mono mode are meaningful.
    setting.AddRecord(kHasSurround);
    setting.AddRecord(kHasMonoMode);
    setting.AppendZeros(kReserved);
    return setting;
}

// ---- Loading

bool CMonolithShell::OnSetSettings(void const* pBlob, long lSize, long lFlags)
{
    const CStoredSetting setting(pBlob, lSize);
    // Checked before anything is changed, so a setting that is refused leaves the instrument as it
    // was.
    if (!m_pSynth || !CheckCompatibility(setting.Header()))
        return false;
    const long lCount = setting.Count();
    // Loading just the player's part leaves recordings, key scales, morph point chunks and data
    // modes alone.
    const bool bSound = !(lFlags & kLoadPlayersPart);
    CChunkReader chunks = setting.Records();
    const auto load = [&](long i, long lMode) {
        if (i < lCount)
            SetParam(i, setting.Get(i), lMode);
    };

    FollowBendRange();               // a bend range received earlier must not overwrite the setting's
    m_pSynth->SuspendEnvCheck(true); // nothing counts as an edit
    SetParam(kSelectedPoint, 0.0f);
    if (bSound)
        RestoreRecordings(chunks);

    // Controller assignments: kAssignments comes first, because it decides whether the setting's are used
    for (int i = kFirstAssignment; i <= kLastAssignment && i < lCount; ++i)
        m_afSavedCtrlAssign[i - kFirstAssignment] = setting.Get(i);
    // The main loop always skips kAssignments, so without this flag the current choice stays.
    if (lFlags & kLoadAsDefault)
        load(kAssignments, C::kModeLoad);
    for (long i = std::max(lCount, 1L); i < GetNumSavedControllers(); ++i) // the setting is older than these
        ResetToDefault(i, C::kModeHost);
    // A setting too short to contain this parameter gets 1. This comes after the resets, which
    // could otherwise overwrite it.
    if (m_bMultiChannelOut && lFlags == 0 && lCount <= kLegacySurround)
        SetParam(kLegacySurround, 1.0f);
    for (int i : kSyncModes)
        load(i, C::kModeLoad);
    const bool bSurround = chunks.FindChunk(kHasSurround), bMonoMode = chunks.FindChunk(kHasMonoMode);
    for (long i = 1; i < std::min(lCount, GetNumSavedControllers()); ++i) {
        constexpr int kPanel = C::kFlagLeads | C::kFlagLed | C::kFlagNotSaved | C::kFlagTakenOver;
        C const* const pCtrl = GetController(int(i));
        // The data modes wait until after the loop, where SetDataMode handles them with the
        // recordings in place.
        if (!pCtrl || i == kAssignments || IsOneOf(kSyncModes, i) || IsOneOf(kDataModes, i))
            continue;
        // The setting has a value at this index, but without the matching record it is not one for
        // this parameter, so the default is used.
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
        // The morph envelope, number -1, has no data mode; testing for it first also keeps the
        // array index valid.
        for (TEnvelope const& env : kEnvelopes)
            if (env.m_lEnv >= 0 && kDataModes[env.m_lEnv] < lCount)
                SetDataMode(env, setting.Get(kDataModes[env.m_lEnv]));
    }
    // The loop has loaded the setting's selected point, so the centre is selected again.
    SetParam(kSelectedPoint, 0.0f, C::kModeLoad);
    // Ends what SuspendEnvCheck began. A return added between the two would leave the check
    // suspended.
    EndSuspension();
    if (setting.Get(kSelectedPoint, 0.0f) != 0.0f) // the stored key scaling was that point's
        m_pSynth->ControlChange(kSelectedPoint, 0.0f);
    ControllerChanged();
    return true;
}

// Each envelope gets the last recording that the setting has for it, or none. A chunk that is shorter than it claims
// gives a shorter recording.
void CMonolithShell::RestoreRecordings(CChunkReader& chunks)
{
    // Envelopes are the outer loop, so one without a chunk is given an empty recording and does
    // not keep its old one.
    for (TEnvelope const& env : kEnvelopes) {
        TRecording recording;
        for (bool b = chunks.FindChunk(kRecording); b; b = chunks.FindNextChunk(kRecording)) {
            // The length is read as unsigned, so that with a 64-bit long it cannot be negative,
            // which clamp requires of its upper limit.
            const long lEnv = chunks.ReadInt32(), lLength = uint32_t(chunks.ReadInt32()), lKeyOff = chunks.ReadInt32(),
                       lChannels = chunks.ReadInt32();
            // The match with the envelope's own channel count also bounds lChannels for the
            // arithmetic below.
            if (lEnv != env.m_lEnv || lChannels != env.m_lChannels)
                continue;
            std::vector<float> v(size_t(chunks.GetBytesLeft() / 4));
            chunks.ReadFloatBuffer(v.data(), v.size());
            // The last channel decides how much is usable. With 2 channels of 100 values, 200
            // floats give 100, but 150 give 150 - 100 = 50, and then the first 50 of both channels
            // are kept. A positive result also guarantees that the copies below stay inside v.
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
    // A negative count ends in no pass through the loop, and scales beyond the count keep their
    // values.
    const long lCount = std::min(long(chunks.ReadInt32()), CMonolith::kKeyScales);
    for (long i = 0; i < lCount && chunks.GetBytesLeft() >= 4; ++i)
        if (const float f = chunks.ReadFloat(); std::isfinite(f))
            m_pSynth->SetKeyScale(i, f);
}

void CMonolithShell::RestoreMorphPoints(CChunkReader& chunks)
{
    for (bool b = chunks.FindChunk(kMorphPoint); b; b = chunks.FindNextChunk(kMorphPoint)) {
        // One chunk holds one point: its number, the count of values, then the values. A point out
        // of range fails the loop's condition and is ignored, and a chunk that is cut short sets
        // just the values it has.
        const long lPoint = chunks.ReadInt32(), lCount = std::min(long(chunks.ReadInt32()), kMorphValues);
        for (long k = 0; k < lCount && lPoint >= 0 && lPoint < kMorphPoints && chunks.GetBytesLeft() >= 4; ++k)
            SetParam(MorphValue(lPoint, k), chunks.ReadFloat(), C::kModeLoad);
    }
}
}
