#pragma once
#include "effects/vocoder/Murmur.h"
#include "framework/PlugInShell.h"
#include <cstdint>
#include <span>

inline namespace vxdsp {

// What the plug-ins of the vocoder family share. In their settings every kind of parameter has the same place, whatever
// its number in the plug-in, and the voice's levels are saved too, so that a frozen sound comes back.
class CMurmurShellBasis : public CPlugInShell
{
public:
    // Properties of Murmur 20 TrackOscillator and Murmur 20 PolySynth
    enum EOwnProperty : long {
        // Five floats: positions of "Low Frequency" and "High Frequency" from 0 to 1; values of "Bands", "Formant
        // Shift" and "Formant Stretch". Never announced.
        kBandsProperty = 1000
    };

    // places: in the settings, by parameter; 0: none
    CMurmurShellBasis(char const* pName, char const* pShortName, char const* pMenuName, std::span<uint8_t const> places)
        : CPlugInShell(pName, pShortName, pMenuName, 0), m_Places(places)
    {}

    CStoredSetting MakeSetting() override;
    bool OnSetSettings(void const* pBlob, long lSize, long lFlags) override;
    bool GetValueFromSetting(void const* pBlob, long lSize, long lIndex, float& fValue) override;
    void EngineChange(long lIndex, float fValue) override { m_afEngine[m_Places[lIndex]] = fValue; }

protected:
    // Made from the audio thread's values
    float Engine(int iParameter) const { return m_afEngine[m_Places[iParameter]]; }
    CMurmurSynthesis::TSettings BandSettings() const;
    CMurmur::TSettings VocoderSettings() const;

    virtual CMurmur* Vocoder() { return nullptr; } // null: the plug-in has none
    void const* BandsProperty(int iLow, int iHigh, int iBands, int iShift, int iStretch) const;
    void OfferFreeRatesOnly(std::initializer_list<int> rates); // if the host has no tempo

private:
    static constexpr size_t kPlaces = 144;
    static constexpr size_t kFirstLevel = 21; // the voice's levels: 20 bands, %
    const std::span<uint8_t const> m_Places;
    std::array<float, kPlaces> m_afEngine{};
};
}
