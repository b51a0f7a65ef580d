/*
 * Runs a pedal's sound through a chain of effects that the pedal owns. Set-up empties the chain,
 * lets the derived pedal fill it through Add, then adds the switch and the parameters. Processing,
 * reset and delay then walk the same list from front to back. Two helpers make ready-set stages, a
 * compressor and a filter chain, whose ownership passes to the caller and from there into the
 * chain.
 */
#pragma once
#include "dsp/filters/BiquadChainFX.h"
#include "effects/dynamics/Compressor.h"
#include "effects/pedalboard/StompBoxBaseShell.h"
#include <algorithm>
#include <cmath>
#include <initializer_list>
#include <memory>
#include <span>

inline namespace vxdsp {

// A pedal whose sound runs through stages, one behind the other. AddStages makes them, in their order.
class CStagesPedal : public CStompBoxBaseShell
{
public:
    CStagesPedal(ESBBaseStompBoxType eType, bool bStandAlone, std::span<TParamRow const> params,
                 float fRampTime_ms = 10.0f)
        : CStompBoxBaseShell(eType, bStandAlone, fRampTime_ms), m_Params(params)
    {}

    virtual void AddStages(long lChannels) = 0;

    long SubclassSetup() override
    {
        if (!SupportsMonoToStereo())
            NeedEqualChannels(GetNameText());
        // A repeated set-up starts from an empty chain. Pointers that Add returned before are
        // dangling from here on, so AddStages has to fetch them anew.
        m_vStages.clear();
        // The stages come before the parameters, so that a knob finds its stage when its value
        // arrives.
        AddStages(NumOutputChannels());
        AddPedalState();
        AddControllers(m_Params);
        return 0;
    }
    void SubclassExecute(TProcessInfo* pInfo) override
    {
        // The first stage reads the pedal's inputs, each later one reads the outputs and works in
        // place there. With an empty chain nothing is written to the outputs.
        TProcessInfo info(pInfo->m_lPosition, pInfo->m_lFrames, pInfo->m_ppInputs, pInfo->m_ppOutputs);
        for (const auto& p : m_vStages) {
            p->Process(&info);
            info.m_ppInputs = pInfo->m_ppOutputs;
        }
    }
    void OnReset() override
    {
        for (const auto& p : m_vStages)
            p->Reset();
    }
    long SubclassGetProcessDelay() override
    {
        // The stages lie in series, so their delays add up: 64 and 32 frames make 96.
        long l = 0;
        for (const auto& p : m_vStages)
            l += p->GetProcessDelay();
        return l;
    }

protected:
    // The chain keeps the ownership; the returned pointer is for moving knobs later and lives
    // until the next set-up.
    template <class T> T* Add(std::unique_ptr<T> pStage)
    {
        m_vStages.push_back(std::move(pStage));
        return static_cast<T*>(m_vStages.back().get());
    }
    template <class T, class... TArgs> T* Add(TArgs&&... args) { return Add(std::make_unique<T>(args...)); }

private:
    // Only a view: the table of rows must outlive the pedal.
    std::span<TParamRow const> m_Params;
    std::vector<std::unique_ptr<CBasicFX>> m_vStages;
};

struct TVoicingBand
{
    EBiquadType m_eType;
    float m_fHz, m_fQ, m_fGaindB = 0.0f;
};

struct TCompressorValue
{
    long m_lIndex; // a parameter of CCompressor
    float m_fValue;
};

// A compressor of one circuit model for all channels
inline std::unique_ptr<CCompressor> NewPedalCompressor(CStompBoxBaseShell& shell, long lChannels,
                                                       CCompressor::eCompType eType,
                                                       std::initializer_list<TCompressorValue> values)
{
    auto pFX = std::make_unique<CCompressor>(shell.GetSampleRate(), 0, lChannels, &shell, 512, false);
    pFX->m_bMetersShown = false;
    pFX->SetType(-1, eType);
    // Sent after the type and in the order of the list, so of two entries with the same index the
    // later one is sent last.
    for (const TCompressorValue& v : values)
        pFX->Coefficients(-1, v.m_lIndex, v.m_fValue);
    return pFX;
}

// A filter chain that shapes the tone; knobs may move its bands, per channel if wished
inline std::unique_ptr<CBiquadChainFX> NewVoicing(float fFs, long lChannels, std::span<TVoicingBand const> bands,
                                                  bool bPerChannel = false)
{
    auto pFX = std::make_unique<CBiquadChainFX>(fFs, lChannels, 512, long(bands.size()), bPerChannel);
    CBiquadChain& chain = *pFX->GetChain();
    for (int b = 0; b < int(bands.size()); ++b) {
        const TVoicingBand& band = bands[b];
        chain.SetType(-1, b, band.m_eType, false);
        chain.SetFrequency(-1, b, band.m_fHz, false);
        if (band.m_fQ > 0.0f) // 0: the filter's default stays
            chain.SetQ(-1, b, band.m_fQ, -3.0f, false);
        chain.SetGaindB(-1, b, band.m_fGaindB, true);
        chain.SetGlideTime(-1, b, 20.0f);
    }
    return pFX;
}
}
