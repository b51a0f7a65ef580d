#pragma once
#include "dsp/blocks/mixing/GenXFade.h"
#include "dsp/filters/BiquadChain.h"
#include "dsp/filters/FIRFilter.h"
#include "instruments/monolith/BodyModels.h"
#include "platform/Preparation.h"
#include <array>

// The body that strings sound through: formants, and a response that rings. Model 0 is an equalizer with three bands.
// SetUsed switches it on and off, with a fade; SetInput and SetOutput may name the same buffers. Values may be set on
// any thread; the filters are made aside.
class CBodyEQ : public CGenXFade
{
public:
    static constexpr long kGraphPoints = 100;

    CBodyEQ(CProcData& procData, long lChannels);

    long SetModel(long lModel); // answers the one before; unknown ones change nothing
    // 1 low, or how strong the formants are; 2 middle, or their shift in decades; 3 high, or how far they lie apart:
    // -1 to 1. 4 the middle's frequency, or the response: 0 to 1.
    void SetTweak(long lWhich, float fValue);
    void SetUsed(bool bUsed) override;
    long GetTail() const { return long(0.1f * m_pProcData.m_fFs) + m_lLongest; } // frames that it rings

    // An editor's thread
    static std::array<float, kGraphPoints> const& GetGraphFrequencies(); // 20 Hz to 20 kHz
    bool IsGraphChanged() const { return m_bGraphChanged; }              // since it was asked for
    long GetGraphData(float* pdB);                                       // answers kGraphPoints

private:
    void OnSetInput(long lIndex, float* pBuffer) override { m_Formants.SetInput(lIndex, pBuffer); }
    void OnSetOutput(long lIndex, float* pBuffer) override;
    void OnReset() override;
    void OnProcess() override;
    void OnProcess(long, long, ICGen**) override { OnProcess(); }

    void Design();
    void DesignBand(int iBand, TBodyBand const& band);
    void Load(CFIRFilter& filter, long lModel, float fAmount);

    const std::shared_ptr<TBodyResponses const> m_pResponses;
    const long m_lLongest;
    CBiquadChain m_Formants;
    CFIRFilter m_Response;

    TShared<long> m_lModel{ 0 };
    TShared<float> m_afTweaks[4] = { 0.0f, 0.0f, 0.0f, 0.69f };
    long m_lLoaded = -1; // the designer's: the model in the response filter
    TShared<bool> m_bOn{ true }, m_bGraphChanged{ true };

    // The editor's
    std::unique_ptr<CFIRFilter> m_pShown; // so that no lock of the playing one is taken
    long m_lShown = -1;
    double m_adGraphTable[4 * kGraphPoints];

    CPreparation m_Design{ [this] { Design(); } }; // last, so that it ends first
};
