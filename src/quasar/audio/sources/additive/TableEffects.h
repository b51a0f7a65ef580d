#pragma once
#include "quasar/audio/sources/additive/AdditiveEffect.h"

namespace QuasarAudioLib2 {

// Ten effects that mix two rows of the library, A and B: levels, frequencies or pans of all partials. "Harmonic"
// multiplies the levels of four tables. There are fewer tables of frequencies and pans than of levels; without one, an
// effect does the same as AdditiveEffect.
class AdditiveEffectTable final : public AdditiveEffect
{
public:
    explicit AdditiveEffectTable(AdditiveEffectType eType);

    void mulAmps(bool bEnd, int iCount, float* pAmps) const override;
    void getHz(bool bEnd, int iCount, const float* pDeviations, float* pHz) const override;
    void getPans(bool bEnd, int iCount, const float* pHz, float* pPans) const override;

private:
    static constexpr int kMostTables = 4, kAmpTables = 6, kPitchTables = 4, kPanTables = 3;

    void parametersChanged(const ValuePair* pParams, bool, const AdditiveEffectBlock&) override;
    void advance(const AdditiveEffectBlock& block) override;
    bool isPan() const { return m_eType >= kAdditiveEffBright; }

    const AdditiveEffectType m_eType;
    int m_iTables = 1, m_aTables[kMostTables];
    ValuePair m_aMixes[kMostTables];
    float *m_apAmpsA[kAmpTables], *m_apAmpsB[kAmpTables];
    float *m_apPitchesA[kPitchTables], *m_apPitchesB[kPitchTables];
    float *m_apPansA[kPanTables], *m_apPansB[kPanTables];
};
}
