/*
 * Checks that swapEffects exchanges two slots of a rack along with their types, switches,
 * parameters, modulation and convolution envelope, and that it refuses a swap that breaks the
 * order two effects depend on. It also checks the version that setEffectType gives to a filter.
 */
#include "quasar/EmptyShell.h"
#include "quasar/preset/QuasarPreset.h"
#include <doctest/doctest.h>

using namespace QuasarSharedLib2;

TEST_CASE("Quasar effect racks: effects change places with all they have")
{
    EmptyShell shell;
    const auto pPreset = std::make_unique<QuasarPreset>(&shell);
    QuasarPreset& preset = *pPreset;
    preset.setEffectType(2, 4, kEffectConvolution, false);
    preset.setEffectType(2, 5, kEffectDelay, false);
    CHECK(preset.effectParams[2][5][0].m_fValue == 0.55f);
    CHECK(preset.effectSettings[2][5][0] == 1.0f);                           // synchronised
    CHECK(preset.effectSettings[2][4][1] == doctest::Approx(21.0f / 38.0f)); // a high-pass
    Envelope curve(1);
    curve.insert(0.5f, 0.25f);
    preset.setConvRevEnv(2, 4, curve);
    preset.effectParams[2][4][3].setSlotActive(1, true);
    preset.SltOn[2][4] = true;

    preset.swapEffects(2, 4, 5);
    CHECK(preset.SltType[2][5] == kEffectConvolution);
    CHECK(preset.SltOn[2][5]);
    CHECK(preset.effectParams[2][5][3].isSlotActive(1));
    // The ID goes with the place and not with the effect, so it must name slot 5 after the move.
    CHECK(preset.effectParams[2][5][3].m_iParamID == QuasarEffectParam(2, 5, 3));
    CHECK(preset.effectParams[2][4][0].m_fValue == 0.55f);
    preset.getConvRevEnv(2, 5, curve);
    CHECK(curve.getNumPoints() == 1);

    // Automation of old songs follows them
    preset.setEffectType(0, 1, kEffectReverb, false);
    preset.setEffectType(0, 2, kEffectAmplifier, false);
    // This is indexed by effect type and holds a slot, so the swap has to exchange both entries.
    preset.legacyEffectSlots[kEffectReverb] = 1;
    preset.legacyEffectSlots[kEffectAmplifier] = 2;
    preset.swapEffects(0, 1, 2);
    CHECK(preset.legacyEffectSlots[kEffectReverb] == 2);
    CHECK(preset.legacyEffectSlots[kEffectAmplifier] == 1);

    // A band reject needs the band-pass before it
    preset.setEffectType(2, 6, kEffectBandPass, false);
    preset.setEffectType(2, 7, kEffectBandReject, false);
    // Both swaps must change nothing: the first would put the band reject in 6 and the band-pass
    // in 7, the second would move the band reject to 0, also ahead of the band-pass.
    preset.swapEffects(2, 7, 6);
    CHECK(preset.SltType[2][6] == kEffectBandPass);
    preset.swapEffects(2, 7, 0);
    CHECK(preset.SltType[2][7] == kEffectBandReject);
}

TEST_CASE("Quasar effect racks: old filters keep their sound")
{
    EmptyShell shell;
    const auto pPreset = std::make_unique<QuasarPreset>(&shell);
    for (bool bLegacy : { false, true }) {
        // In the second round the slot holds a filter already, so the version must be written even
        // if the type stays the same.
        pPreset->setEffectType(0, 0, kEffectFilter, bLegacy);
        CHECK(pPreset->effectSettings[0][0][1] == float(!bLegacy)); // their version
    }
}
