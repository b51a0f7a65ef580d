/*
 * Converts between a frequency and a note with cents, and keeps the controls in step when one of
 * them changes. UpdateRequest looks at which control moved: a new frequency is split into note and
 * detune, a new note or detune is put together into a frequency. Where the note's range ends, the
 * rest goes to the detune, and the frequency is set again to what note and detune have become. The
 * host's tuning is subtracted on one way and added on the other, so the two conversions are
 * inverse.
 */
#include "instruments/drumlin/DEPNoteToHertz.h"
#include "framework/PlugInShell.h"
#include "platform/Host.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

using C = CCTRLController;

static float Tuning(CHost* pHost) { return pHost ? pHost->GetTuningReference() : 0.0f; } // cents

CDEPNoteToHertz::CDEPNoteToHertz(CPlugInShell* pShell, long lHertz, long lNote, long lDetune)
    : CDEPDependency(Need(pShell))
{
    C* const apCtrls[] = { Need(lHertz), Need(lNote), lDetune ? Need(lDetune) : nullptr };
    for (C* p : apCtrls)
        Watch(p, p ? long(C::kUpdateRules) : 0L, C::kFlagLeads | C::kFlagLed);
}

// Half way between two notes, takes the one nearer to the reference
void CDEPNoteToHertz::HertzToSemiCent(float fHertz, float& fNote, float& fCents, CHost* pHost)
{
    const float s = 12.0f * std::log2(fHertz / 440.0f) - 0.01f * Tuning(pHost);
    // trunc works towards zero, so f can be near 1 on either side and is brought within half a
    // note: s = 2.7 gives f = -0.3, note 72 and -30 cents, s = -2.7 gives note 66 and +30.
    float f = s - std::trunc(s);
    if (f < -0.5f)
        f += 1.0f;
    if (f > 0.5f)
        f -= 1.0f;
    fNote = s - f + 69.0f;
    fCents = 100.0f * f;
}

void CDEPNoteToHertz::SemiCentToHertz(float fNote, float fCents, float& fHertz, CHost* pHost)
{
    fHertz = 440.0f * std::exp2((fNote - 69.0f) / 12.0f + (fCents + Tuning(pHost)) / 1200.0f);
}

static float Nearest(C const& ctrl, float f) // f, limited to the parameter's range
{
    float fFirst = f, fLast = f;
    ctrl.MapFaderPosToValue(0, fFirst);
    ctrl.MapFaderPosToValue(ctrl.GetMaxPosition(), fLast);
    return std::max(std::min(f, fLast), fFirst);
}

void CDEPNoteToHertz::UpdateRequest(long lIndex, long, long lMode, EventSource eSource)
{
    C *const pHertz = Watched(kHertz), *const pNote = Watched(kNote), *const pDetune = Watched(kDetune);
    if (C::IsLoading(lMode) || !pHertz || !pNote)
        return;
    CHost* const pHost = m_pShell->GetHost();
    float fNote, fCents, fHertz;
    if (IsWatched(kHertz, lIndex)) {
        HertzToSemiCent(pHertz->GetValue(), fNote, fCents, pHost);
        // A note of 130 in a range up to 127 leaves 300 cents for the detune, which may be limited
        // in turn.
        const float fNearest = Nearest(*pNote, fNote), fBeyond = 100.0f * (fNote - fNearest);
        pNote->SetValue(fNearest, lMode, this, lIndex, eSource);
        if (pDetune)
            pDetune->SetValue(Nearest(*pDetune, fCents + fBeyond), lMode, this, lIndex, eSource);
        if (fBeyond == 0.0f)
            return;
        SemiCentToHertz(pNote->GetValue(), pDetune ? pDetune->GetValue() : 0.0f, fHertz, pHost);
        pHertz->SetValue(fHertz, lMode, this, lIndex, eSource); // the frequency that is heard
    } else if (IsWatched(kNote, lIndex) || IsWatched(kDetune, lIndex)) {
        if (pDetune)
            fCents = pDetune->GetValue();
        else // the frequency stays as far from its note as it is
            HertzToSemiCent(pHertz->GetValue(), fNote, fCents, pHost);
        SemiCentToHertz(pNote->GetValue(), fCents, fHertz, pHost);
        pHertz->SetValue(fHertz, lMode, this, lIndex, eSource);
    }
}
}
