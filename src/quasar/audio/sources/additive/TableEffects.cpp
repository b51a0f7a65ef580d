/*
 * Mixes two rows of values for the partials, A and B, into levels, frequencies or pans. The
 * constructor turns the effect's type into row numbers, parametersChanged keeps the mixes, and
 * advance fetches the row pointers, which mulAmps, getHz and getPans then read. The pointers have
 * no value until advance has run, so it must come before those three.
 */
#include "quasar/audio/sources/additive/TableEffects.h"
#include "quasar/PresetInterface.h"
#include <algorithm>

namespace QuasarAudioLib2 {

// Numbers of the rows, as the preset has them
enum AmpTable { kBrightness, kFifths, kFiveMul, kFundamental, kOctaves, kOddEven };
enum PitchTable { k1245, kDblOdds, kHarmonic, kUnison };
enum PanTable { kPanBrightness, kPanOddEven, kPanUnison };

static int TableOf(AdditiveEffectType eType)
{
    switch (eType) {
    case kAdditiveAmpBright: return kBrightness;
    case kAdditiveAmp5Mul: return kFiveMul;
    case kAdditiveDissHarm: return kHarmonic;
    case kAdditiveDissDblOdd: return kDblOdds;
    case kAdditiveDissUnison: return kUnison;
    case kAdditiveDiss1245: return k1245;
    case kAdditiveEffBright: return kPanBrightness;
    case kAdditiveEffOddEven: return kPanOddEven;
    default: return kPanUnison;
    }
}

AdditiveEffectTable::AdditiveEffectTable(AdditiveEffectType eType) : m_eType(eType)
{
    if (eType == kAdditiveAmpHarmonic) {
        constexpr int kTables[kMostTables] = { kFundamental, kOctaves, kOddEven, kFifths };
        m_iTables = kMostTables;
        std::copy_n(kTables, kMostTables, m_aTables);
    } else {
        m_aTables[0] = TableOf(eType);
    }
}

void AdditiveEffectTable::parametersChanged(const ValuePair* pParams, bool, const AdditiveEffectBlock&)
{
    // Copies four mixes whatever m_iTables is, so pParams must hold that many even for an effect
    // with one table.
    std::copy_n(pParams, kMostTables, m_aMixes);
}

void AdditiveEffectTable::advance(const AdditiveEffectBlock& block)
{
    block.m_Preset.getAdditiveEffectAmpA(m_apAmpsA);
    block.m_Preset.getAdditiveEffectAmpB(m_apAmpsB);
    block.m_Preset.getAdditiveEffectPanA(m_apPansA);
    block.m_Preset.getAdditiveEffectPanB(m_apPansB);
    block.m_Preset.getAdditiveEffectPitchA(m_apPitchesA);
    block.m_Preset.getAdditiveEffectPitchB(m_apPitchesB);
}

void AdditiveEffectTable::mulAmps(bool bEnd, int iCount, float* pAmps) const
{
    // The row numbers of pan effects would otherwise pick tables of levels, such as kBrightness
    // for kPanBrightness.
    if (isPan())
        return;
    for (int t = 0; t < m_iTables; ++t) {
        const float *const pA = m_apAmpsA[m_aTables[t]], *const pB = m_apAmpsB[m_aTables[t]];
        // With a mix of 0.25, a later table gets fB = 0.5 and fA = 1.5. Rows of 0.5 then make a
        // factor of 1.
        const float fScale = t ? 2.0f : 1.0f; // rows of 0.5 then give 0.5, however many tables there are
        const float fB = fScale * At(bEnd, m_aMixes[t]), fA = fScale - fB;
        for (int i = 0; i < iCount; ++i)
            pAmps[i] *= fA * pA[i] + fB * pB[i];
    }
}

void AdditiveEffectTable::getHz(bool bEnd, int iCount, const float* pDeviations, float* pHz) const
{
    if (m_aTables[0] >= kPitchTables)
        return AdditiveEffect::getHz(bEnd, iCount, pDeviations, pHz);
    const float *const pA = m_apPitchesA[m_aTables[0]], *const pB = m_apPitchesB[m_aTables[0]];
    const float fB = At(bEnd, m_aMixes[0]), fA = 1.0f - fB, fPitch = getPitchHz();
    for (int i = 0; i < iCount; ++i)
        pHz[i] = (fA * pA[i] + fB * pB[i] + pDeviations[i]) * fPitch;
}

void AdditiveEffectTable::getPans(bool bEnd, int iCount, const float* pHz, float* pPans) const
{
    // Levels, frequencies and pans are indexed by the same number. Row 3, as for kFundamental or
    // kUnison, is past the three pan tables, so the base class sets the pans.
    if (m_aTables[0] >= kPanTables)
        return AdditiveEffect::getPans(bEnd, iCount, pHz, pPans);
    const float *const pA = m_apPansA[m_aTables[0]], *const pB = m_apPansB[m_aTables[0]];
    const float fB = At(bEnd, m_aMixes[0]), fA = 1.0f - fB;
    for (int i = 0; i < iCount; ++i)
        pPans[i] = fA * pA[i] + fB * pB[i];
}
}
