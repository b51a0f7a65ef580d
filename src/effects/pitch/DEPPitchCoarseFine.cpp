/*
 * Keeps a transposition and its split into whole semitones and cents in step, in both directions.
 * A change of the transposition is split and written to the other two; a change of either of these
 * is summed and written back to the transposition.
 */
#include "effects/pitch/DEPPitchCoarseFine.h"
#include "params/CTRLController.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

using C = CCTRLController;

CDEPPitchCoarseFine::CDEPPitchCoarseFine(CPlugInShell* pShell, long lTransposition, long lCoarse, long lFine)
    : CDEPDependency(Need(pShell))
{
    C *const pTransposition = Need(lTransposition), *const pCoarse = Need(lCoarse), *const pFine = Need(lFine);
    // Watched() is asked by the enum's numbers, so these calls must keep its order: transposition,
    // coarse, fine.
    Watch(pTransposition, C::kUpdateRules, C::kFlagLeads | C::kFlagLed);
    Watch(pCoarse, C::kUpdateRules | C::kMouseRules, C::kFlagLeads | C::kFlagLed);
    Watch(pFine, C::kUpdateRules | C::kMouseRules, C::kFlagLeads | C::kFlagLed);
}

void CDEPPitchCoarseFine::UpdateRequest(long lIndex, long, long lMode, EventSource eSource)
{
    C *const pTransposition = Watched(kTransposition), *const pCoarse = Watched(kCoarse), *const pFine = Watched(kFine);
    if (!pTransposition || !pCoarse || !pFine)
        return;
    // Here the semitones or the cents were turned: 3 and -25 give 2.75. While loading, the
    // transposition is not overwritten.
    if (!IsWatched(kTransposition, lIndex)) {
        if (!C::IsLoading(lMode))
            pTransposition->SetValue(pCoarse->GetValue() + 0.01f * pFine->GetValue(), lMode, this, lIndex, eSource);
        return;
    }
    const float f = pTransposition->GetValue();
    float fCoarse = std::clamp(std::floor(f + 0.5f), -12.0f, 12.0f), fFine = (f - fCoarse) * 100.0f;
    // Half a semitone can be shown as 50 or as -50 cents: the cents keep their sign
    const bool bWasNegative = pFine->GetValue() < 0.0f;
    // For example, 2.5 rounds to 3 and -50 cents; if the cents were not negative before, it
    // becomes 2 and 50. The limits at 11 keep the semitones within 12 either way.
    if (fFine > 49.5f && fCoarse <= 11.0f && bWasNegative) {
        fCoarse += 1.0f;
        fFine = -50.0f;
    } else if (fFine < -49.5f && fCoarse >= -11.0f && !bWasNegative) {
        fCoarse -= 1.0f;
        fFine = 50.0f;
    }
    pCoarse->SetValue(fCoarse, lMode, this, lIndex, eSource);
    pFine->SetValue(fFine, lMode, this, lIndex, eSource);
}

bool CDEPPitchCoarseFine::MouseRequest(long, bool bDown)
{
    if (Watched(kTransposition))
        Watched(kTransposition)->ChangeMouseState(bDown, this, -1);
    return false;
}
}
