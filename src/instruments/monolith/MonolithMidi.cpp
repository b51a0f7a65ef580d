// The backplane's MIDI controllers: what they move, and when they start and end recordings
#include "instruments/monolith/MonolithParams.h"
#include "instruments/monolith/MonolithBackplane.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <bit>
#include <utility>

// Handles MIDI controller assignments, pressure and the pedal for the backplane. A controller's
// value goes to the sources, the voices or the morph pad, and moves of morph parameters are also
// left in atomic slots, which TakeMoved empties for the code that updates the parameters. The same
// controllers, together with the first key and the pedal, start and end the modulation recorders.
// Recorders are numbered from -1 to 1, so arrays kept per recorder are indexed with lEnv + 1.
inline namespace vxdsp {

static constexpr long kVolume = 7, kPan = 10, kExpression = 11, kPedal = 64;
// In seconds. A recording that began with the pedal down is dropped if the pedal comes up this soon.
static constexpr float kPedalChange = 0.3f;
// Parameters that controllers move; y comes right after x
static constexpr long kMorphXParam = Monolith::kMorphX, kFirstLevelParam = Monolith::kMorphEnvLevelX0,
                      kScanParam = Monolith::kMorphEnvScan;

// ---- Assignments

bool CMonolithBackplane::IsUsedForCtrlAssign(long lNumber) const
{
    return std::find(std::begin(m_alControl), std::end(m_alControl), lNumber) != std::end(m_alControl);
}

void CMonolithBackplane::SetControlNumber(long lControl, long lNumber)
{
    // The range test must come first because the exchange already writes to the array. Assigning
    // the same number again skips the reset, so the control keeps its value.
    if (lControl >= 0 && lControl < kNumControls && lNumber != std::exchange(m_alControl[lControl], lNumber)) {
        // Nothing would move the old controller's value any more: back to 0. The morph pad stays where its parameters
        // are.
        CSource* const apSources[kNumControls] = { &m_CtrlA,    &m_CtrlB, &m_VibratoCtrl, nullptr, nullptr,
                                                   &m_EnvCtrl1, nullptr,  &m_EnvCtrl2,    nullptr };
        if (apSources[lControl])
            apSources[lControl]->SetValue(0.0f, false);
        // Voices hold values for the controls up to kForVibrato only, each as a common part and a
        // part of their own, and both have to be cleared.
        if (lControl <= kForVibrato)
            for (bool bCommon : { true, false })
                All(&V::SetCtrlValue, V::TCtrl(lControl), bCommon, 0.0f);
    }
    // Vibrato reads the pressure line directly through its router, which is why CopyVoicePressure
    // has no entry for it.
    if (lControl == kForVibrato)
        m_vRouters[kVibratoRouter].SetModulation(
            0, Line(lNumber == CSynthBackplane::kPressure ? kPressure : kVibratoCtrl));
    // Once expression is assigned to a control, OnSetControlChange no longer updates this factor,
    // so the last value would otherwise stay in force.
    if (lNumber == kExpression)
        m_fExpression = 1.0f;
    EnableMidiVol(!IsUsedForCtrlAssign(kVolume));
    EnableMidiPan(!IsUsedForCtrlAssign(kPan));
}

// ---- Controllers

void CMonolithBackplane::OnSetControlChange(long lController, float fValue)
{
    // The tests are independent because one controller may be assigned to several controls at
    // once.
    for (auto [eControl, pSource] :
         { std::pair(kForCtrlA, &m_CtrlA), { kForCtrlB, &m_CtrlB }, { kForVibrato, &m_VibratoCtrl } })
        if (m_alControl[eControl] == lController) {
            pSource->SetValue(fValue, false);
            All(&V::SetCtrlValue, V::TCtrl(eControl), true, fValue);
        }
    if (m_bScan && m_alControl[kForCtrlB] == lController && !m_bGoesToRest) {
        SetMorphScan(fValue);
        ReportMoved(2, kScanParam, fValue);
    }
    if (m_alControl[kForEnv1] == lController)
        FollowController(0, m_EnvCtrl1, fValue);
    if (m_alControl[kForEnv2] == lController)
        FollowController(1, m_EnvCtrl2, fValue);
    for (long i : { 0, 1 }) { // x and y, of the pad or of its envelope's point
        if (m_alControl[kForMorphX + i] != lController || m_bGoesToRest)
            continue;
        // Maps 0..1 to -1..1, for example 0.75 to 0.5. The report below passes on the unmapped
        // value.
        const float f = 2.0f * fValue - 1.0f;
        if (m_bPointSet)
            All(i == 0 ? &V::SetMorphEnvLevelX : &V::SetMorphEnvLevelY, m_lMorphEnvPoint, f);
        else
            SetMorphPad(i == 0 ? m_MorphX : m_MorphY, f);
        // Levels are spaced three parameters apart per point: y of point 2 is kFirstLevelParam + 3
        // * 2 + 1, or 7 after the first.
        ReportMoved(i, m_bPointSet ? kFirstLevelParam + 3 * m_lMorphEnvPoint + i : kMorphXParam + i, fValue);
    }
    if (lController == kPedal) {
        // Stored before the loop because OnPedal reads it.
        m_fPedal = fValue;
        for (long lEnv = -1; lEnv <= 1; ++lEnv)
            OnPedal(lEnv);
    }
    if (lController == kExpression && !IsUsedForCtrlAssign(kExpression))
        m_fExpression = fValue;
}

void CMonolithBackplane::OnSetVoiceControlChange(long lVoice, long lController, float fValue)
{
    for (EControl e : { kForCtrlA, kForCtrlB, kForVibrato })
        if (m_alControl[e] == lController)
            for (auto& avpVoices : m_aavpVoices)
                avpVoices[lVoice]->SetCtrlValue(V::TCtrl(e), false, fValue);
}

void CMonolithBackplane::ReportMoved(long lSlot, long lIndex, float fValue)
{
    // Index and value share one atomic word, index in the upper half, so a reader can't pair the
    // index of one move with the value of another. A newer move overwrites one not yet taken.
    m_auMoved[lSlot].store(uint64_t(lIndex) << 32 | std::bit_cast<uint32_t>(fValue), std::memory_order_relaxed);
}

bool CMonolithBackplane::TakeMoved(TMoved& moved)
{
    // Zero marks an empty slot. A value of 0.0 still gets through, as long as its parameter index
    // isn't 0.
    for (auto& uMoved : m_auMoved)
        if (const uint64_t u = uMoved.exchange(0, std::memory_order_relaxed)) {
            moved = { long(u >> 32), std::bit_cast<float>(uint32_t(u)) };
            return true;
        }
    return false;
}

// ---- Pressure

void CMonolithBackplane::SetPolyPressure(long lVoice, float f)
{
    if (!m_bPolyPressure) { // from now on every voice has its own
        m_bPolyPressure = true;
        All(&V::SetPressure, 0.0f);
        m_Pressure.SetOutput(0, Line(kChannelPressure));
    }
    for (auto& avpVoices : m_aavpVoices)
        avpVoices[lVoice]->SetPressure(f);
}

// Controls that are assigned to pressure follow the voice's own pressure
void CMonolithBackplane::CopyVoicePressure()
{
    for (auto [eControl, eLine] : { std::pair(kForCtrlA, kCtrlA),
                                    { kForCtrlB, kCtrlB },
                                    { kForMorphX, kMorphX },
                                    { kForMorphY, kMorphY },
                                    { kForEnv1, kEnvCtrl1 },
                                    { kForEnv2, kEnvCtrl2 } })
        if (m_alControl[eControl] == CSynthBackplane::kPressure)
            Vec::Copy(Line(kPressure), Line(eLine), Vec::TLen(m_pProcData.m_lNumSubBlocks));
}

// ---- Recordings

void CMonolithBackplane::SetFreeEnvRecordEnable(long lEnv, bool bOn)
{
    if (CModRecorder* const p = GetRecorder(lEnv))
        p->SetArmed(bOn);
}

void CMonolithBackplane::SetFreeEnvRecordTriggerMode(long lEnv, long lMode)
{
    if (lEnv >= -1 && lEnv <= 1)
        m_alTrigger[lEnv + 1] = lMode;
}

bool CMonolithBackplane::PedalRecords() const
{
    if (IsPedalDown())
        return true;
    for (size_t i = 0; i < m_aRecorders.size(); ++i)
        if (m_alTrigger[i] == kByPedal && m_aRecorders[i].IsArmed())
            return true;
    return false;
}

void CMonolithBackplane::FirstVoiceOn(float, long)
{
    // Relies on the key not yet counting as held when its first voice starts.
    if (IsKeyHeld())
        return; // not a new key: its note waited for a voice, or comes back after another one
    for (size_t i = 0; i < m_aRecorders.size(); ++i) {
        const bool bRecording = m_aRecorders[i].IsRecording();
        // Remembers that this take starts with the pedal already down, which OnPedal needs when
        // the pedal comes up.
        m_abUnderPedal[i] = !bRecording && m_alTrigger[i] == kByPedal && IsPedalDown();
        // A new first key ends a running recording in any trigger mode, and starts one only at
        // note on or under the pedal.
        if (bRecording || m_abUnderPedal[i] || m_alTrigger[i] == kAtNoteOn)
            m_aRecorders[i].SetRecordTrigger(!bRecording);
    }
}

void CMonolithBackplane::LastVoiceOff()
{
    if (IsKeyHeld())
        return; // its note still waits for a voice
    // Only marks the time; the recording itself goes on after the keys are released.
    for (CModRecorder& recorder : m_aRecorders)
        recorder.MarkKeyOffTime();
}

void CMonolithBackplane::FollowController(long lEnv, CSource& source, float fValue)
{
    source.SetValue(fValue, false);
    CModRecorder& recorder = *GetRecorder(lEnv);
    // Only the first movement during a held key triggers; later ones find the recorder already
    // recording.
    if (IsKeyHeld() && m_alTrigger[lEnv + 1] == kByMovement && !recorder.IsRecording())
        recorder.SetRecordTrigger(true);
}

void CMonolithBackplane::OnPedal(long lEnv)
{
    if (m_alTrigger[lEnv + 1] != kByPedal)
        return;
    CModRecorder& recorder = *GetRecorder(lEnv);
    // Any value above 0 counts as down. On release, the exchange clears the mark even if the take
    // is kept, so only the first release can drop it: with the pedal down before the key, coming
    // up after 0.2 s drops the take, after 0.5 s it ends normally.
    if (m_fPedal != 0.0f) {
        if (!recorder.IsRecording() && IsKeyHeld())
            recorder.SetRecordTrigger(true);
    } else if (std::exchange(m_abUnderPedal[lEnv + 1], false) && recorder.GetTakeSeconds() < kPedalChange) {
        recorder.DropTake(); // the pedal was still down from earlier notes, and will be pressed again for these
    } else {
        recorder.SetRecordTrigger(false);
    }
}
}
