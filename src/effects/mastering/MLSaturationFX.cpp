/*
 * Plays sound through a saturation model and mixes the dry sound back in. The constructor wires
 * filters, crossover and meters once to three buffers per channel, so the order of steps in
 * OnProcess decides what those buffers hold. Sound goes from the input gain through the pre cuts
 * and the crossover to the model and its tone filter, then the low band rejoins, and post cuts,
 * mix and output gain follow. Levels and the split's switch are stored as targets that glides
 * reach during the next blocks.
 */
#include "effects/mastering/MLSaturationFX.h"
#include "platform/VectorDSP.h"

inline namespace vxdsp {

// By EType and EStyle
static constexpr int kModels[][2] = { { 0, 1 }, { 2, 3 }, { 5, 4 }, { 6, 7 }, { 8, 9 } };

CMLSaturationFX::CMLSaturationFX(float fFs, long lChannels)
    : CBasicFX(fFs, lChannels, lChannels, nullptr, kMaxFrames), m_ProcData(kMaxFrames, fFs, 1L),
      m_Engine(m_ProcData, lChannels, 300.0f, ModelsFromTo(0, 9)),
      m_Crossover(m_ProcData, lChannels, 2, MinimalPhaseCrossoverFilterTypes::eFourthOrder),
      m_PreampTone(int(lChannels), 2, m_ProcData, true, false)
{
    // Both delays below get this one reading of the latency. The dry sound and the low band line
    // up with the model's output as long as the engine's latency stays at it.
    const long lLatency = m_Engine.GetLatency(), lFade = CGlide::Frames(20.0f, fFs);
    for (CGlide* p : { &m_Input, &m_Output, &m_Mix, &m_Split })
        p->SetLength(lFade);
    m_vpIn.resize(size_t(lChannels));
    m_vpLow.resize(size_t(lChannels));
    for (long c = 0; c < lChannels; ++c) {
        // Held by pointer, because the filters are given the addresses of the buffers inside: a
        // growing vector may move the pointers, but not the channels.
        m_vpChannels.push_back(std::make_unique<TChannel>(m_ProcData, lLatency));
        TChannel& channel = *m_vpChannels.back();
        channel.m_Dry.SetDelay(lLatency);
        channel.m_LowDelay.SetDelay(lLatency);
        m_Crossover.SetInput(c, channel.m_aWork);
        m_Crossover.SetOutputForBand(c, 0, channel.m_aLow);
        m_Crossover.SetOutputForBand(c, 1, channel.m_aWork);
        m_PreampTone.SetInput(c, channel.m_aModel);
        m_PreampTone.SetOutput(c, channel.m_aModel);
    }
    for (int f : { kLowCut, kHighCut })
        for (int p : { 0, 1 }) {
            auto& pFilter = m_apFilters[f][p] =
                std::make_unique<CSingleBandBiquadChain>(int(lChannels), m_ProcData, true, false);
            pFilter->SetFilterMode(f == kLowCut ? SingleBandBiquadChain::eLowCut : SingleBandBiquadChain::eHighCut);
            for (long c = 0; c < lChannels; ++c) {
                float* const pSound = p ? m_vpChannels[c]->m_aModel : m_vpChannels[c]->m_aWork;
                pFilter->SetInput(c, pSound);
                pFilter->SetOutput(c, pSound);
            }
            pFilter->SetActive(false);
        }
    m_PreampTone.SetType(-1, 0, eBQLowShelf2, false);
    m_PreampTone.SetFrequency(-1, 0, 97.5f, false);
    m_PreampTone.SetQ(-1, 0, 0.42f, -3.0f, true);
    m_PreampTone.SetType(-1, 1, eBQHighShelf2, false);
    m_PreampTone.SetFrequency(-1, 1, 1700.0f, false);
    m_PreampTone.SetQ(-1, 1, 0.4f, -3.0f, true);

    static constexpr struct
    {
        CAnalyzerBand::TFilterType m_eType;
        float m_fHz;
    } kBands[kMeters] = { { CAnalyzerBand::eLowPass, 250.0f },
                          { CAnalyzerBand::eBandPass, 1000.0f },
                          { CAnalyzerBand::eHighPass, 3000.0f } };
    for (size_t i = 0; i < kMeters; ++i) {
        auto& p = m_apAnalyzers[i] = std::make_unique<CAnalyzerBand>(m_ProcData, lChannels);
        p->SetFilterType(kBands[i].m_eType);
        p->SetCenterFrequency(kBands[i].m_fHz);
        p->SetRelBandwidth(-1.0f);
        p->SetPeakDecay(60.0f);
        for (long c = 0; c < lChannels; ++c)
            p->SetInput(c, m_vpChannels[c]->m_aWork);
    }
}

// An unknown type or style falls back to model 0. The magnetic row is swapped: type 2 with style 0
// gives model 5, with style 1 model 4.
void CMLSaturationFX::ChooseModel(int iType, int iStyle)
{
    const bool bKnown = iType >= 0 && iType <= kAnalogPreamp && (iStyle == 0 || iStyle == 1);
    m_Engine.Choose(bKnown ? kModels[iType][iStyle] : 0);
}

void CMLSaturationFX::SetType(int iType, int iStyle)
{
    m_iType = iType;
    // A colorful preamp gets shelves of 1.3 and 2.9 dB, a clean one 0 and 4.5 dB. For other models
    // both stay at 0 dB, where a shelf changes nothing.
    const bool bTone = iType == kAnalogPreamp && (iStyle == kClean || iStyle == kColorful);
    m_PreampTone.SetGaindB(-1, 0, bTone && iStyle == kColorful ? 1.3f : 0.0f, true);
    m_PreampTone.SetGaindB(-1, 1, !bTone ? 0.0f : iStyle == kColorful ? 2.9f : 4.5f, true);
    // Sends the stored drive again, as its scale depends on the type just set.
    SetDrive(m_fDrive);
}

// Each kind of model uses its own part of the scale
void CMLSaturationFX::SetDrive(float f)
{
    m_fDrive = f;
    // Half drive, 0.5, becomes 0.525 for kRetroTube, 0.65 for kMagnetic, 0.625 for kAnalogPreamp
    // and 0.5 otherwise. At zero the magnetic model still gets 0.3 and the preamp 0.25.
    m_Engine.SetControl(m_iType == kRetroTube      ? 1.05f * f
                        : m_iType == kMagnetic     ? 0.7f * f + 0.3f
                        : m_iType == kAnalogPreamp ? 0.75f * f + 0.25f
                                                   : f);
}

void CMLSaturationFX::SetFilter(EFilter eFilter, TFilter const& filter)
{
    for (int p : { 0, 1 }) {
        CSingleBandBiquadChain& chain = *m_apFilters[eFilter][p];
        chain.SetOrder(filter.m_iOrder);
        chain.SetFrequency(filter.m_fHz);
        chain.SetQ(filter.m_fQ);
        chain.SetActive(filter.m_bOn && filter.m_bPost == (p == 1));
    }
}

void CMLSaturationFX::SetSplit(bool bOn, float fHz)
{
    m_fSplit = bOn;
    m_Crossover.SetFrequencyForIdx(0, fHz);
}

void CMLSaturationFX::Reset()
{
    for (const auto& p : m_vpChannels) {
        p->m_Guard.Reset();
        p->m_Dry.Reset();
        p->m_LowDelay.Reset();
    }
    m_Input.JumpTo(m_fInput);
    m_Output.JumpTo(m_fOutput);
    m_Mix.JumpTo(m_fMix);
    m_Split.JumpTo(m_fSplit);
    m_Crossover.Reset();
    m_Engine.Reset();
    m_PreampTone.Reset();
    for (const auto& p : m_apAnalyzers)
        p->Reset();
    for (auto& filters : m_apFilters)
        for (const auto& p : filters)
            p->Reset();
}

void CMLSaturationFX::RunFilters(bool bPost)
{
    for (int f : { kLowCut, kHighCut })
        m_apFilters[f][bPost]->Process();
}

long CMLSaturationFX::OnProcess(TProcessInfo* pInfo)
{
    const long n = pInfo->m_lFrames;
    m_ProcData.BeginBlock(n, pInfo->m_lPosition);
    const TRamp input = m_Input.To(m_fInput, n), output = m_Output.To(m_fOutput, n), mix = m_Mix.To(m_fMix, n),
                split = m_Split.To(m_fSplit, n);
    float *apWork[2], *apModel[2];
    // An all-pass turns the phase of the dry sound like that of the split bands
    for (size_t c = 0; c < m_vpChannels.size(); ++c) {
        m_vpIn[c] = pInfo->m_ppInputs[c];
        m_vpLow[c] = m_vpChannels[c]->m_aLow;
    }
    m_Crossover.ProcessAllpass(m_vpIn, m_vpLow);
    for (size_t c = 0; c < m_vpChannels.size(); ++c) {
        TChannel& channel = *m_vpChannels[c];
        apWork[c] = channel.m_aWork;
        apModel[c] = channel.m_aModel;
        // m_aLow is only borrowed for the dry sound, which has to be in its delay before the
        // crossover writes the low band over it. It comes from the raw input, so input gain and
        // cuts don't touch it.
        channel.m_Dry.Write(channel.m_aLow, n);
        input.Scale(pInfo->m_ppInputs[c], channel.m_aWork, n);
    }
    RunFilters(false);
    m_Crossover.Process();
    for (const auto& p : m_vpChannels)
        for (long i = 0; i < n; ++i) { // without a split the model gets all
            // The model's share is added before the next line scales m_aLow. With the split at
            // 0.25 during a fade, the model gets 0.75 of the low band and 0.25 goes past it.
            p->m_aWork[i] += (1.0f - split.At(i)) * p->m_aLow[i];
            p->m_aLow[i] *= split.At(i);
        }
    // Measured between crossover and model, so the meters show what the model is fed; sound taken
    // off by the split is missing there.
    for (size_t i = 0; i < kMeters; ++i) {
        m_apAnalyzers[i]->Process();
        if (m_aMeters[i])
            UISyncManager::SharedInstance(0)->SetValueAtSamplePosition(m_aMeters[i], m_apAnalyzers[i]->GetPeak(),
                                                                       pInfo->m_lPosition + n, m_fFs);
    }
    m_Engine.Process(apWork, apModel, n);
    m_PreampTone.Process();
    for (const auto& p : m_vpChannels) {
        // The low band waits as long as the model takes, so that both meet in time, and joins
        // ahead of the post cuts, which thus act on it too.
        p->m_LowDelay.Write(p->m_aLow, n);
        p->m_LowDelay.ReadWritten(p->m_aLow, n);
        Vec::Add(p->m_aModel, p->m_aLow, p->m_aModel, Vec::TLen(n));
    }
    RunFilters(true);
    bool bTripped = false;
    for (size_t c = 0; c < m_vpChannels.size(); ++c) {
        TChannel& channel = *m_vpChannels[c];
        float* const pOut = pInfo->m_ppOutputs[c];
        channel.m_Dry.ReadWritten(channel.m_aLow, n);
        mix.Mix(channel.m_aLow, channel.m_aModel, pOut, n);
        output.Scale(pOut, pOut, n);
        channel.m_Guard.SetInput(0, pOut);
        channel.m_Guard.Process();
        bTripped = bTripped || channel.m_Guard.IsTripped();
    }
    // One tripped guard resets all channels, as they share the engine and filters. This waits for
    // the end of the loop, since Reset would empty the dry delays that later channels still have
    // to read.
    if (bTripped)
        Reset();
    return n;
}
}
