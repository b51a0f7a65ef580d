// What the action menus do: copying and pasting points of the morph, envelopes with their recordings, and the delay
#include "instruments/monolith/shell/MonolithShell.h"
#include <utility>

// Copies, pastes, exchanges and resets runs of consecutive parameters, so a clipboard is a plain
// array of values in parameter order. The three action functions choose a run and pass it to the
// Ctrl/Clipboard helpers. Envelopes also carry a recording, which travels with their values.
// Envelope and delay clipboards live in one static object that is created on first use, while
// morph points use m_afPointClipboard.
inline namespace vxdsp {

using C = CCTRLController;

using enum Monolith::EAction;
using enum Monolith::EPointAction;

// kDataModeOffset is the place of the data mode within an envelope's copied values, counted from
// its m_lFirst.
static constexpr long kFirstDelay = Monolith::kDelayOn, kDelayCount = 13, kDataModeOffset = 1;

CMonolithShell::TClipboards* CMonolithShell::s_pClipboards = nullptr;

CMonolithShell::TClipboards& CMonolithShell::Clipboards()
{
    if (!s_pClipboards)
        s_pClipboards = new TClipboards;
    return *s_pClipboards;
}
void CMonolithShell::DeallocateStaticData()
{
    delete s_pClipboards;
    // Null again, so that a later call of Clipboards() allocates afresh instead of returning a
    // deleted object.
    s_pClipboards = nullptr;
}

// ---- Parameters in a row

bool CMonolithShell::CtrlToClipboard(long lFirst, long lCount, float* pValues)
{
    for (long i = 0; i < lCount && pValues; ++i)
        CtrlGetValueIntern(lFirst + i, pValues[i]);
    return pValues != nullptr;
}

// Stops at the first value that a controller refuses and returns false. Indices without a
// controller are skipped and don't count as a failure.
bool CMonolithShell::ClipboardToCtrl(long lFirst, long lCount, float const* pValues, long lMode)
{
    bool bDone = pValues != nullptr;
    for (long i = 0; i < lCount && bDone; ++i)
        if (C* const p = GetController(int(lFirst + i)))
            bDone = p->SetValue(pValues[i], lMode);
    return bDone;
}

bool CMonolithShell::ClipboardXCtrl(long lFirst, long lCount, float* pValues, long lMode)
{
    bool bDone = pValues != nullptr;
    for (long i = 0; i < lCount && bDone; ++i)
        if (C* const p = GetController(int(lFirst + i))) {
            const float fBefore = p->GetValue();
            // The old value takes the new one's place in the clipboard, so a second exchange
            // brings the first state back.
            bDone = p->SetValue(std::exchange(pValues[i], fBefore), lMode);
        }
    return bDone;
}

// ---- Points of the morph

void CMonolithShell::DoPointAction(long lAction)
{
    if (lAction <= 0)
        return;
    // Index of the first of the point's kMorphValues parameters, which follow one another.
    const long lPoint = MorphValue(long(CtrlValue(kSelectedPoint)), 0);
    if (lAction == kCopyPoint || lAction == kCopyPosition) {
        m_bPointClipboardOK =
            CtrlToClipboard(lAction == kCopyPoint ? lPoint : long(kCurrentStiffness), kMorphValues, m_afPointClipboard);
        for (int i : { kPastePoint, kExchangePoint, kPasteToAll })
            EnableEntry(kPointAction, float(i), true);
    } else if (m_bPointClipboardOK) {
        if (lAction == kPastePoint)
            ClipboardToCtrl(lPoint, kMorphValues, m_afPointClipboard, C::kModeHost);
        else if (lAction == kExchangePoint)
            ClipboardXCtrl(lPoint, kMorphValues, m_afPointClipboard, C::kModeHost);
        else if (lAction == kPasteToAll)
            for (long p = 0; p < kMorphPoints; ++p)
                ClipboardToCtrl(MorphValue(p, 0), kMorphValues, m_afPointClipboard, C::kModeHost);
    }
    // Back to 0, the idle entry, which the check at the top ignores.
    SetParam(kPointAction, 0.0f, C::kSnap | C::kFilter);
}

// ---- Envelopes

CMonolithShell::TRecording CMonolithShell::GetRecording(TEnvelope const& env)
{
    CModRecorder& recorder = *m_pSynth->Backplane().GetRecorder(env.m_lEnv);
    TRecording recording{ recorder.GetLength(), recorder.GetKeyOff(), {}, m_pSynth->GetRecordedTimes(env.m_lEnv) };
    // Channels are stored one after another, not interleaved: with two channels of length 100, the
    // second starts at index 100.
    for (long c = 0; c < env.m_lChannels; ++c)
        recording.m_vPath.insert(recording.m_vPath.end(), recorder.GetPath(c),
                                 recorder.GetPath(c) + recording.m_lLength);
    return recording;
}

void CMonolithShell::SetRecording(TEnvelope const& env, TRecording& recording)
{
    m_pSynth->SetFreeEnvRecordData(env.m_lEnv, recording.m_lLength, env.m_lChannels,
                                   recording.m_lLength > 0 ? recording.m_vPath.data() : nullptr, recording.m_lKeyOff,
                                   true);
    m_pSynth->SetRecordedTimes(env.m_lEnv, recording.m_vTimes);
}

void CMonolithShell::SetDataMode(TEnvelope const& env, float fMode)
{
    // The mode must lie strictly between kEmpty and kEdit, and an envelope without data keeps its
    // state. The morph envelope, number -1, is left out.
    if (env.m_lEnv >= 0 && m_pSynth->GetFreeEnvDataMode(env.m_lEnv) != CMonolith::kEmpty &&
        fMode > float(CMonolith::kEmpty) && fMode < float(CMonolith::kEdit))
        m_pSynth->SetFreeEnvDataMode(env.m_lEnv, long(fMode));
}

// The checks come after the suspension is lifted, and cover all three envelopes whichever one was
// changed.
void CMonolithShell::EndSuspension()
{
    m_pSynth->SuspendEnvCheck(false);
    m_pSynth->CheckAndRefreshEnv1();
    m_pSynth->CheckAndRefreshEnv2();
    m_pSynth->CheckAndRefreshMorphEnv();
}

void CMonolithShell::DoEnvelopeAction(TEnvelope const& env, long lAction)
{
    // Relies on kClear being the lowest and kPaste the highest envelope action. It returns before
    // the suspension begins, so each suspension is matched by EndSuspension().
    if (lAction < kClear || lAction > kPaste)
        return;
    m_pSynth->SuspendEnvCheck(true); // nothing counts as an edit
    switch (lAction) {
    case kPaste: PasteEnvelope(env); break;
    case kCopy: {
        TCopiedEnvelope& copy = env.m_lEnv == -1 ? Clipboards().m_MorphEnv : Clipboards().m_FreeEnv;
        copy.m_vValues.resize(size_t(env.m_lCount));
        CtrlToClipboard(env.m_lFirst, env.m_lCount, copy.m_vValues.data());
        copy.m_Recording = GetRecording(env);
        break;
    }
    case kClear: {
        TRecording none;
        SetRecording(env, none);
        for (long i = 0; i < env.m_lCount; ++i)
            ResetToDefault(env.m_lFirst + i, C::kModeReset);
        break;
    }
    }
    EndSuspension();
}

void CMonolithShell::PasteEnvelope(TEnvelope const& env)
{
    // Both control envelopes share m_FreeEnv, so what was copied from one can be pasted into the
    // other.
    TCopiedEnvelope& copy = env.m_lEnv == -1 ? Clipboards().m_MorphEnv : Clipboards().m_FreeEnv;
    if (copy.m_vValues.empty())
        return;
    SetRecording(env, copy.m_Recording); // first, because points can only be set within a recording
    ClipboardToCtrl(env.m_lFirst, env.m_lCount, copy.m_vValues.data(), C::kModeHostText);
    SetDataMode(env, copy.m_vValues[kDataModeOffset]);
    if (env.m_lEnv >= 0) {
        // The switches of the two envelopes are two parameters apart: envelope 1 gives kEnv1ByEnv
        // + 2.
        SetParam(kEnv1ByEnv + 2 * env.m_lEnv, 1.0f); // the envelope is on
    } else if (const long lMode = long(CtrlValue(kMorphRunMode)); lMode < Monolith::kEnvOnly) {
        SetParam(kMorphRunMode, lMode == Monolith::kMorphOff ? float(Monolith::kPadOnly) : float(Monolith::kEnvAndPad));
    }
}

// ---- Delay

void CMonolithShell::DoDelayAction(long lAction)
{
    if (lAction == kCopy) {
        Clipboards().m_vDelay.resize(kDelayCount);
        // Tests s_pClipboards itself, so that pasting before any copy doesn't allocate the
        // clipboards.
        CtrlToClipboard(kFirstDelay, kDelayCount, Clipboards().m_vDelay.data());
    } else if (lAction == kPaste && s_pClipboards && !s_pClipboards->m_vDelay.empty()) {
        ClipboardToCtrl(kFirstDelay, kDelayCount, s_pClipboards->m_vDelay.data(), C::kModeHostText);
    } else if (lAction == kClear) {
        for (long i = 0; i < kDelayCount; ++i)
            ResetToDefault(kFirstDelay + i, C::kModeReset);
    }
}
}
