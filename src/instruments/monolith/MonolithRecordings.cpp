// Recordable envelopes as their parameters show them: arming, the recording or its edited points, and graphs
#include "instruments/monolith/Monolith.h"
#include "instruments/monolith/MonolithParams.h"
#include "params/CTRLMenu.h"
#include "platform/MainLoop.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

using namespace Monolith;

using C = CCTRLController;

// ---- Parameters that belong together

void CMonolith::ChangeRecording(long lIndex, float fValue)
{
    // Menu and mode values arrive as floats, so the fraction is cut off once here; the two
    // switches and the record buttons test fValue itself.
    const long l = long(fValue);
    // Index -1 is the morph envelope, 0 and 1 are the free ones. The tests are not exclusive: each
    // envelope compares the changed index with its own parameters.
    for (long lEnv = -1; lEnv <= 1; ++lEnv) {
        TEnv& env = *Env(lEnv);
        if (lIndex == env.m_lRunModeParam) {
            env.m_lRunMode = l;
            if (IsFreeEnv(lEnv)) { // a switch each for controller and envelope
                // The run mode is a bit mask, and its two bits are mirrored onto two switches.
                // Toggle goes the other way, from a switch to the mask.
                SetQuietly(kEnv1ByCtrl + 2 * lEnv, l & kByCtrl ? 1.0f : 0.0f);
                SetQuietly(kEnv1ByEnv + 2 * lEnv, l & kByEnv ? 1.0f : 0.0f);
            }
        }
        if (!IsFreeEnv(lEnv))
            continue;
        if (lIndex == env.m_lDataModeParam)
            SetFreeEnvDataMode(lEnv, l);
        // The five parameters just before m_lLevel0 define the envelope's points: m_lLevel0 - 5 is
        // point 0 and m_lLevel0 - 1 is point 4.
        if (lIndex >= env.m_lLevel0 - 5 && lIndex < env.m_lLevel0)
            Backplane().SetFreeEnvPointDef(lEnv, lIndex - env.m_lLevel0 + 5, l);
        // The first level and four parameters for each of four segments make 17 indices. Touching
        // one of them turns the recording into an edited one, unless SetFreeEnvDataMode finds that
        // the change came from its own update.
        if (lIndex >= env.m_lLevel0 && lIndex <= env.m_lLevel0 + 16)
            SetFreeEnvDataMode(lEnv, kEdit);
        if (lIndex == kEnv1ByCtrl + 2 * lEnv || lIndex == kEnv1ByEnv + 2 * lEnv)
            Toggle(lEnv, lIndex == kEnv1ByCtrl + 2 * lEnv ? kByCtrl : kByEnv, fValue != 0.0f);
    }
    if (lIndex == kEnv1Record || lIndex == kEnv2Record || lIndex == kMorphRecord)
        Arm(lIndex == kMorphRecord ? -1 : (lIndex - kEnv1Record) / kEnvStep, fValue != 0.0f);
}

// Sets or clears one bit of the run mode and keeps at least one bit set. With both bits on,
// switching one off leaves the other; switching that one off too would give 0, so its switch is
// turned on again instead.
void CMonolith::Toggle(long lEnv, long lBit, bool bOn)
{
    TEnv& env = *Env(lEnv);
    const long lOld = std::max(env.m_lRunMode.Get(), 0L), lNew = bOn ? lOld | lBit : lOld & ~lBit;
    // In the other branch the switch is found from the bit, which needs kByEnv - kByCtrl to equal
    // the distance between the two switches.
    if (lNew != 0)
        Set(env.m_lRunModeParam, float(lNew));
    else // one of them stays on
        SetQuietly(kEnv1ByCtrl + lBit - kByCtrl + 2 * lEnv, 1.0f);
}

// While a recording is armed, only the controller (or morph pad) acts; after it, only the envelope
void CMonolith::Arm(long lEnv, bool bOn)
{
    TEnv& env = *Env(lEnv);
    if (bOn) {
        env.m_lRunModeBefore = long(Value(env.m_lRunModeParam));
        // A flag left from an earlier recording would make disarming without a new one look like a
        // finished recording.
        env.m_bRecorded = false;
        Set(env.m_lRunModeParam, float(kByCtrl));
    } else if (env.m_bRecorded.Take()) {
        // CheckForEnvRecordingFinishedOrDataUpdate raises m_bRecorded before it switches the
        // record parameter off, which leads here. The mode from before is dropped, because the new
        // recording is now to be played.
        env.m_lRunModeBefore = -1;
        Set(env.m_lRunModeParam, float(kByEnv));
    } else if (const long lBefore = env.m_lRunModeBefore.Exchange(-1); lBefore != -1) {
        // Disarmed with nothing recorded, so the earlier mode returns. The value -1 means that
        // none is stored, so disarming twice changes nothing.
        Set(env.m_lRunModeParam, float(lBefore));
    }
}

// ---- The recording, or its points as they were edited

// Calls f for each parameter that can be edited: time mode, first level, then time, variation, curve and level of each
// segment
template <class F> void CMonolith::ForEachEdit(TEnv const& env, F&& f) const
{
    // The count u is the slot in m_afEdits. Saving and restoring both go through this function, so
    // they agree on the order; the 2 + 4 * 4 parameters need 18 slots.
    size_t u = 0;
    f(env.m_lTimeMode, u++);
    f(env.m_lLevel0, u++);
    // Segment 1 visits m_lLevel0 + 1, + 3, + 2 and + 4.
    for (long k = 1; k <= 4; ++k)
        for (long l : { -3, -1, -2, 0 })
            f(env.m_lLevel0 + 4 * k + l, u++);
}

// Moves a free envelope between its data modes. kEdit is only a request, made when a parameter is
// touched; it ends in kEdited or changes nothing. Requests during m_bUpdating are ignored, because
// the parameters are then being written from here or from the recording.
void CMonolith::SetFreeEnvDataMode(long lEnv, long lRequest)
{
    auto* const pMenu = IsFreeEnv(lEnv) ? dynamic_cast<CCTRLMenu*>(Param(Env(lEnv)->m_lDataModeParam)) : nullptr;
    if (!pMenu || Env(lEnv)->m_bUpdating || lRequest < kEmpty || lRequest > kEdit)
        return;
    TEnv& env = *Env(lEnv);
    const long lOld = env.m_lDataMode;
    long lNew = lRequest;
    if (lRequest == kEdit) {
        if (m_lSuspended > 0 || lOld == kEdited)
            return;
        // Edits that start from the original again replace the stored ones. Without this, the
        // block below would overwrite the value just changed with the old edits.
        env.m_bEdits = false;
    }
    if (lRequest == kEdit || lRequest == kEdited) {
        // Without a recording there is nothing to edit.
        if (lOld == kEmpty)
            return;
        lNew = kEdited;
        if (lOld == kOrigAgain && env.m_bEdits.Take()) {
            env.m_bUpdating = true; // these are no new edits
            ForEachEdit(env, [&](long i, size_t u) { Set(i, env.m_afEdits[u]); });
            env.m_bUpdating = false;
        }
    } else if (lRequest == kOrigAgain && lOld == kEdited) {
        // The edited values must be saved before the update below overwrites the same parameters
        // with the recording. Going back to kEdited restores them.
        ForEachEdit(env, [&](long i, size_t u) { env.m_afEdits[u] = Value(i); });
        env.m_bEdits = true;
        UpdateFreeEnvControlsFromOrigData(lEnv, true);
    }
    env.m_lDataMode = lNew;
    // Only an edited recording offers a choice, between kEdited and kOrigAgain; otherwise just the
    // present mode can be selected. This relies on those two being the highest of the four values.
    const bool bCompares = lNew == kEdited || lNew == kOrigAgain;
    for (long lMode : { kEmpty, kOrig, kEdited, kOrigAgain })
        pMenu->EnableValue(float(lMode), lMode == lNew || (bCompares && lMode >= kEdited), true, false);
    // kOrig and kOrigAgain both play the recording itself; they differ in whether edits exist to
    // return to.
    Backplane().SetFreeEnvUseOriginal(lEnv, lNew == kOrig || lNew == kOrigAgain);
    Set(env.m_lDataModeParam, float(lNew));
}

// Sets the envelope's parameters to the levels and times of the recording. bFull: also resets the other parameters that
// can be edited, as for a new recording.
void CMonolith::UpdateFreeEnvControlsFromOrigData(long lEnv, bool bFull)
{
    TEnv& env = *Env(lEnv);
    CModRecorder& recorder = *Backplane().GetRecorder(lEnv);
    const bool bMorph = lEnv == -1;
    const long lSegments = recorder.GetNumSegments();
    // Keeps SetFreeEnvDataMode from taking the values written below for edits.
    env.m_bUpdating = true;
    if (bFull)
        SetQuietly(env.m_lTimeMode, 0.0f);
    // Point 0 has a level but no time; each later point also closes a segment. Levels lie 3
    // parameters apart for the morph envelope and 4 for the others, so point 2 is at + 6 and + 7
    // (two axes) or at + 8.
    for (long k = 0; k <= lSegments; ++k) {
        float fSeconds = 0.0f, afLevels[CModRecorder::kMaxChannels] = {};
        const bool bRecorded = recorder.GetOrigSegTimeAndLevels(k, fSeconds, afLevels);
        const long lLevel = env.m_lLevel0 + (bMorph ? 3 : 4) * k, lTime = TimeParam(lEnv, k);
        if (bRecorded) {
            Set(lLevel, afLevels[0]);
            if (bMorph)
                Set(lLevel + 1, afLevels[1]);
        }
        if (k == 0)
            continue;
        C* const p = Param(lTime);
        if (p && bFull)
            p->SetSync(false, false);
        if (p && bRecorded) { // notify even if the fader stays: the exact time may have changed
            // Keeps the exact time beside the fader, so 0.25 s is stored as 250. Segments count
            // from 1, the array from 0, and 0 means that no exact time is known.
            env.m_afTimes[k - 1] = env.m_bHasTimes ? 1000.0f * fSeconds : 0.0f;
            p->SetValue(1000.0f * fSeconds, C::kModeHostText);
        }
        if (bFull && !bMorph)
            for (long i : { lTime + 1, lTime + 2 }) // curve and variation
                Set(i, 0.0f);
    }
    if (bFull) {
        Set(env.m_lTimeScale, 100.0f);
        if (bMorph)
            Set(kMorphEnvShape, 1.0f);
    }
    env.m_bUpdating = false;
}

// Lets a segment of the recording end where the key was released. Answers the point there.
static long CutAtKeyOff(CModRecorder& recorder, long lLength, long lKeyOff)
{
    const long lSegments = recorder.GetNumSegments();
    // Used when no key-off is known: just past the middle, so point 3 of 4 segments or 5 of 8.
    long lPoint = lSegments / 2 + 1;
    // Scales the key-off to the nearest point. With 4 segments, length 1000 and key-off 600 the
    // sum is 2.4 + 0.5, cut to 2. The clamp keeps at least one segment on each side, which needs
    // two segments or more.
    if (lLength > 0 && lKeyOff >= 0)
        lPoint = std::clamp(long(float(lKeyOff) * float(lSegments) / float(lLength) + 0.5f), 1L, lSegments - 1);
    recorder.SetSegmentsBeforeKeyOff(lPoint);
    return lPoint;
}

// Takes over what changed in the recorder, either a finished recording or moved segments, and
// answers whether there was anything to take.
bool CMonolith::CheckForEnvRecordingFinishedOrDataUpdate(long lEnv, long lTimeMode, long lRecordEnable)
{
    CModRecorder* const pRecorder = Backplane().GetRecorder(lEnv);
    if (!pRecorder || m_lSuspended > 0)
        return false;
    const bool bFinished = pRecorder->IsRecordingFinished();
    if (bFinished && !IsMainThread())
        return false; // only the main thread can fetch it
    // Set by SetFreeEnvRecordData. The first refresh after a load then leaves the parameters
    // alone, while later changes of the segments copy levels and times into them again.
    const bool bLoaded = Env(lEnv)->m_bLoaded.Take();
    if (!pRecorder->IsDirty())
        return false;
    if (bFinished) {
        const long lLength = pRecorder->GetLength();
        Set(Env(lEnv)->m_lSustainPoint, float(CutAtKeyOff(*pRecorder, lLength, pRecorder->GetKeyOff())));
        SetFreeEnvDataMode(lEnv, kOrig);
        SetQuietly(lTimeMode, 0.0f);
        // Must come before the parameters are updated, because only then are the exact times kept
        // in m_afTimes.
        Env(lEnv)->m_bHasTimes = true;
    }
    // The refresh stands first in the condition so that it runs after a load too, when the
    // parameters are not to be touched.
    if (Backplane().FreeEnvRefresh(lEnv) && (bFinished || !bLoaded))
        UpdateFreeEnvControlsFromOrigData(lEnv, bFinished);
    for (long k = 0; k <= pRecorder->GetNumSegments() && IsFreeEnv(lEnv); ++k) // the recorder keeps them in order
        SetQuietly(Env(lEnv)->m_lLevel0 - 5 + k, float(pRecorder->GetSegmentStart(k)));
    m_abNewPaths[lEnv + 1].Exchange(true);
    if (bFinished) {
        // Raised before recording is switched off, because Arm reads it to tell a finished
        // recording from a cancelled one.
        Env(lEnv)->m_bRecorded = true;
        Set(lRecordEnable, 0.0f);
    }
    return true;
}

// Puts stored data into the recorder, or marks the envelope as empty if pData is null. Exact times
// are cleared on the way, so SetRecordedTimes has to be called after this, not before.
bool CMonolith::SetFreeEnvRecordData(long lEnv, long lLength, long lChannels, float* pData, long lKeyOff, bool bRefresh)
{
    // Stored levels and times belong to the segments that the key-off gives, not to a sustain point chosen later
    if (CModRecorder* const p = Backplane().GetRecorder(lEnv))
        CutAtKeyOff(*p, lLength, lKeyOff);
    if (!Backplane().SetFreeEnvRecordData(lEnv, lLength, lChannels, pData, lKeyOff, bRefresh))
        return false;
    SetFreeEnvDataMode(lEnv, pData ? kOrig : kEmpty);
    TEnv& env = *Env(lEnv);
    // Forgets an arming that was under way; disarming later must not bring back a run mode from
    // before the load.
    env.m_lRunModeBefore = -1;
    env.m_bRecorded = env.m_bEdits = false;
    env.m_bLoaded = true;
    m_abNewPaths[lEnv + 1].Exchange(true);
    SetRecordedTimes(lEnv, {});
    return true;
}

// Answers the exact time of each segment followed by the point rate, so 5 values for 4 segments,
// or an empty list if no exact times are known. SetRecordedTimes reads the same layout.
std::vector<float> CMonolith::GetRecordedTimes(long lEnv)
{
    TEnv const& env = m_aEnvs[lEnv + 1];
    if (!env.m_bHasTimes)
        return {};
    CModRecorder const& recorder = *Backplane().GetRecorder(lEnv);
    std::vector<float> vTimes(env.m_afTimes, env.m_afTimes + recorder.GetNumSegments());
    vTimes.push_back(recorder.GetPointRate());
    return vTimes;
}

void CMonolith::SetRecordedTimes(long lEnv, std::vector<float> const& vTimes)
{
    static constexpr float kLongest = 1e5f; // milliseconds, more than any recording
    TEnv& env = m_aEnvs[lEnv + 1];
    CModRecorder& recorder = *Backplane().GetRecorder(lEnv);
    const size_t uSegments = size_t(recorder.GetNumSegments());
    // The rate is present only if the list is longer than the number of segments.
    recorder.SetPointRate(vTimes.size() > uSegments ? vTimes[uSegments] : 0.0f);
    env.m_bHasTimes = !vTimes.empty();
    for (size_t k = 0; k < uSegments; ++k) {
        const float f = k < vTimes.size() ? vTimes[k] : 0.0f;
        // Negative, overlong and NaN values fail the comparison and become 0, as do times that the
        // list lacks.
        env.m_afTimes[k] = f > 0.0f && f < kLongest ? f : 0.0f;
    }
}

// ---- Graphs. The playing envelopes belong to the audio thread, so graphs show copies of them.

static constexpr float kShownNote = 2000.0f; // milliseconds of a whole note and of a bar

// Sets only values that differ, because each value that is set marks its segment as changed
template <class T> void CMonolith::RefreshPoints(T& shown, TEnv const& env, long lEnv, long lPoints, long lDims)
{
    CModRecorder& recorder = *Backplane().GetRecorder(lEnv);
    // Taken once for all segments, so the paths are rebuilt only after the recording or its
    // segments have changed.
    const bool bNewPaths = m_abNewPaths[lEnv + 1].Take();
    for (long k = 0; k <= lPoints; ++k) {
        const long lLevel = env.m_lLevel0 + (lDims == 2 ? 3 : 4) * k, lTime = TimeParam(lEnv, k);
        const float afLevels[] = { Value(lLevel), Value(lLevel + 1) };
        if (!std::equal(afLevels, afLevels + lDims, shown.GetLevel(k))) {
            if constexpr (T::kVector)
                shown.SetLevel(k, afLevels);
            else
                shown.SetLevel(k, afLevels[0]);
        }
        if (k == 0)
            continue;
        long lMode;
        float fTime;
        GetSegmentTime(lEnv, k, Value(lTime), lMode, fTime);
        // Mode 0 is already in milliseconds; other modes give a share of a note or bar, so 0.25 is
        // shown as 500 ms. The copy therefore works in milliseconds only.
        if (fTime *= lMode == 0 ? 1.0f : kShownNote; shown.GetTime(k) != fTime)
            shown.SetTime(k, fTime, 0);
        if constexpr (!T::kVector) {
            if (const float f = Value(lTime + 1); shown.GetCurve(k) != f)
                shown.SetCurve(k, f);
            if (const float f = Value(lTime + 2); shown.GetMapDepth(k) != f)
                shown.SetMapDepth(k, f);
        }
        if (!bNewPaths)
            continue;
        // The recording's deviation from a straight line between the segment's ends
        const long lLast = std::max(recorder.GetLength() - 1, 0L), a = std::min(recorder.GetSegmentStart(k - 1), lLast),
                   n = std::clamp(recorder.GetSegmentStart(k) - a, 0L, lLast - a);
        // Both a and a + n are limited to the last index, so p[a + n] stays inside the recording.
        // If n is 0 the loop below does not run, and nothing is divided by it.
        float* apPaths[2] = {};
        for (long d = 0; d < lDims && recorder.GetLength() > 0; ++d) {
            // Buffers 0 and 1 hold the morph axes, 2 and 3 the free envelopes. The segments share
            // one buffer, and resizing it to the same length again does not move it, so pointers
            // given to earlier segments stay valid.
            std::vector<float>& v = m_avShownPaths[lEnv == -1 ? d : lEnv + 2];
            v.resize(size_t(recorder.GetLength()));
            float const* const p = recorder.GetPath(d);
            // If a segment runs from 0.2 to 0.6 and the recording is 0.5 halfway, the line is at
            // 0.4 and 0.1 is stored.
            for (long i = a; i < a + n; ++i)
                v[i] = p[i] - std::lerp(p[a], p[a + n], float(i - a) / float(n));
            apPaths[d] = v.data() + a;
        }
        if constexpr (T::kVector)
            shown.SetMap(k, apPaths, apPaths[0] ? n : 0);
        else
            shown.SetMap(k, apPaths[0], n);
    }
}

void CMonolith::RefreshGraph(long lGraph)
{
    // The graph numbers of the free envelopes serve as envelope indices here.
    if (lGraph != kMorphEnvGraph)
        return RefreshPoints(m_aShownEnvs[lGraph == kEnvGraph2], *Env(lGraph), lGraph, 4, 1);
    RefreshPoints(m_ShownMorphEnv, *Env(-1), -1, 8, 2);
    // One parameter controls two things: below 0 it bends the curve, above 0 it brings in the
    // recorded path. At -0.5 the curve is -0.5 and the map depth -1, at 0 they are 0 and -1, at 1
    // both are 0.
    if (const float f = Value(kMorphEnvShape); f != m_fShownShape) {
        m_fShownShape = f;
        m_ShownMorphEnv.SetGlobalCurve(std::min(f, 0.0f));
        m_ShownMorphEnv.SetGlobalMapDepth(std::max(f, 0.0f) - 1.0f);
    }
}

long CMonolith::GetGraphData(long lGraph, float* pX, float* pY, long lCount, long lSegment)
{
    if (lGraph < kEnvGraph1 || lGraph > kBody)
        return 0;
    if (lGraph == kBody)
        return Backplane().GetBodyEQ().GetGraphData(pX);
    if (lGraph == kString)
        return Backplane().GetStringGraphData(-1, pX, pY, lCount);
    if (lGraph > kMorphEnvGraph)
        return Backplane().GetLfoGraphData(lGraph - kVibratoLfo, pX, lCount);
    // Guards the shown copies and their paths, which GetGraphDirty refreshes as well.
    const std::lock_guard<std::mutex> lock(m_Graphs);
    RefreshGraph(lGraph);
    float* apXY[] = { pX, pY };
    return lGraph == kMorphEnvGraph ? m_ShownMorphEnv.GetGraphData(apXY, lCount, lSegment)
                                    : m_aShownEnvs[lGraph == kEnvGraph2].GetGraphData(pX, lCount, lSegment);
}

bool CMonolith::GetGraphDirty(long lGraph, long lPoint)
{
    if (lGraph < kEnvGraph1 || lGraph > kBody)
        return false;
    if (lGraph == kBody)
        return Backplane().GetBodyEQ().IsGraphChanged();
    if (lGraph == kString) { // while notes sound, and once after the last one
        const bool bSounds = GetNumVoicesInUse() > 0;
        return m_bStringShown.Exchange(bSounds) || bSounds;
    }
    if (lGraph > kMorphEnvGraph)
        return Backplane().GetLfoGraphDirty(lGraph - kVibratoLfo);
    const std::unique_lock<std::mutex> lock(m_Graphs, std::try_to_lock);
    if (!lock.owns_lock())
        return true; // it is being drawn
    // Changes are found by comparing the copy with the parameters, so the refresh has to come
    // before the question.
    RefreshGraph(lGraph);
    return lGraph == kMorphEnvGraph ? m_ShownMorphEnv.GetGraphDirty(lPoint)
                                    : m_aShownEnvs[lGraph == kEnvGraph2].GetGraphDirty(lPoint);
}
}
