#pragma once
#include "quasar/audio/sources/additive/AdditiveEffect.h"

namespace QuasarAudioLib2 {

// Ten effects that lie between two rows of the library: levels, frequencies or places of all partials. "Harmonic"
// multiplies four tables. Each kind of row is only there for some numbers; without one, an effect does as others do
// that are about something else.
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
