/*
 * Converts the values of additive and spectral effects to text and back, and checks names, fixed
 * texts and one default. The round trip goes through every place of every effect in steps of a
 * thousandth. Texts are compared rather than values, since many neighbouring values show the same
 * text.
 */
#include "quasar/preset/parameters/PartialEffects.h"
#include <doctest/doctest.h>

using namespace QuasarSharedLib2;

TEST_CASE("Quasar effects on partials and spectra: every text that a value shows leads to a value that shows it")
{
    for (bool bSpectral : { false, true })
        for (int iType = 0; iType < (bSpectral ? int(kNumSpectralEffects) : int(kNumAdditiveEffects)); ++iType)
            for (TEffectPlace const& place :
                 (bSpectral ? getSpectralEffect(iType) : getAdditiveEffect(iType))->m_aPlaces)
                for (int i = 0; i <= 1000; ++i) {
                    const std::string sText = displayEffectPlace(place, float(i) / 1000);
                    // A place that shows nothing has nothing to convert, so the remaining steps
                    // are skipped.
                    if (sText.empty())
                        break;
                    const float fValue = convertEffectPlace(place, sText);
                    const std::string sAgain = displayEffectPlace(place, fValue);
                    // A negative value means that the text was refused. One report for each place
                    // is enough, hence the break after it.
                    if (fValue < 0 || sAgain != sText) {
                        FAIL_CHECK(std::string(bSpectral ? "spectral " : "additive ")
                                   << iType << " " << std::string(place.m_pName) << ", " << float(i) / 1000 << ": "
                                   << sText << " became " << sAgain << " at " << fValue);
                        break;
                    }
                }
}

TEST_CASE("Quasar effects on partials and spectra: names, texts and defaults")
{
    CHECK(additiveEffectParamName(kAdditiveDissBeating, 1, 0, true, true) == "Additive FX Beating: Partial A");
    // A place without a name gives an empty string even with the prefix asked for; the next line
    // shows that a nameless place may also keep the prefix alone.
    CHECK(additiveEffectParamName(kAdditiveDissBeating, 3, 0, true, true) == "");
    CHECK(additiveEffectParamName(kAdditiveAmpHarmonic, 7, 2, true, false) == "Additive FX Harmonic: ");
    CHECK(spectralEffectParamName(kSpectralShuffle, 2, 1, true, false) == "Spectral FX Shuffle Range");
    CHECK(spectralEffectParamName(kSpectralGate, 0, 3, false, true) == "Mix D");

    const struct
    {
        // The places are referred to in the effects' own tables, not copied.
        TEffectPlace const& m_Place;
        float m_fValue;
        char const* m_pText;
    } aCases[] = {
        { getAdditiveEffect(kAdditiveDissBeating)->m_aPlaces[1], 0.5f, "7" },
        { getSpectralEffect(kSpectralCloud)->m_aPlaces[1], 1.0f, "0.00" },
        { getAdditiveEffect(kAdditiveEffEq)->m_aPlaces[0], 0.5f, "0.00" },
        { getAdditiveEffect(kAdditiveEffUnison)->m_aPlaces[0], 0.5f, "50.00" },
    };
    for (const auto& c : aCases)
        CHECK(displayEffectPlace(c.m_Place, c.m_fValue) == c.m_pText);
    TEffectPlace const& shimmer = getSpectralEffect(kSpectralShimmer)->m_aPlaces[1];
    // Typing 30 has to lead back to the default, within the rounding of the text.
    CHECK(convertEffectPlace(shimmer, "30") == doctest::Approx(shimmer.m_fDefault).epsilon(0.0001));
}
