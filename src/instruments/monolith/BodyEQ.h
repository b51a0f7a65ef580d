#pragma once
#include "dsp/blocks/mixing/GenXFade.h"
#include "dsp/filters/BiquadChain.h"
#include "dsp/filters/FIRFilter.h"
#include "instruments/monolith/BodyModels.h"
#include "platform/Preparation.h"
#include <array>

inline namespace vxdsp {

// The body of a string instrument: formant filters, then convolution with the body's impulse response. Model 0 is an
// equalizer with three bands instead. SetUsed fades it in and out; input and output may be the same buffer. Settings
// may change on any thread; CPreparation designs the filters.
class CBodyEQ : public CGenXFade
{
public:
    static constexpr long kGraphPoints = 100;

    CBodyEQ(CProcData& procData, long lChannels);

    long SetModel(long lModel); // answers the previous model; unknown ones change nothing
    // lWhich, for model 0 or for bodies. From -1 to 1: 1 low gain, or strength of the formants; 2 middle gain, or shift
    // of the formants in decades; 3 high gain, or stretch of the formants. From 0 to 1: 4 middle frequency, or amount
    // of the impulse response.
    void SetTweak(long lWhich, float fValue);
    void SetUsed(bool bUsed) override;
    long GetTail() const { return long(0.1f * m_pProcData.m_fFs) + m_lLongest; } // frames that it rings

    // An editor's thread
    static std::array<float, kGraphPoints> const& GetGraphFrequencies(); // 20 Hz to 20 kHz
    bool IsGraphChanged() const { return m_bGraphChanged; }              // since GetGraphData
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
    long m_lLoaded = -1; // the designer's: the model whose impulse response is in m_Response
    TShared<bool> m_bOn{ true }, m_bGraphChanged{ true };

    // The editor's
    std::unique_ptr<CFIRFilter> m_pShown; // a filter of its own, so that drawing never locks the playing one
    long m_lShown = -1;
    double m_adGraphTable[4 * kGraphPoints];

    CPreparation m_Design{ [this] { Design(); } }; // declared last: its destructor waits for a design in progress
};
}
