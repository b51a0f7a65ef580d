/*
 * Filters a stereo block in place, first with a high-pass and then with a low-pass, and keeps what
 * both took away as input minus output in m_Reject. BPReject holds a pointer to this filter and
 * mixes that remainder back into its own buffers. The control values become Hz in the first
 * overload of process; the second designs and filters.
 */
#include "quasar/audio/effects/BPFilter.h"
#include "quasar/ControlScales.h"

namespace QuasarAudioLib2 {

void BPFilter::reset(float fSampleRate)
{
    m_fSampleRate = fSampleRate;
    for (TCut* pCut : { &m_Low, &m_High }) {
        pCut->m_fFrequency = -1.0f;
        for (auto& channel : pCut->m_aaSections)
            for (KAFilterBiquad& section : channel)
                section.setSampleRate(fSampleRate);
    }
    m_Reject.reset();
}

void BPFilter::process(float* pLeft, float* pRight, int, const SProcessParams& params, float, double)
{
    enum { kLowCut, kHighCut, kLowResonance, kHighResonance };
    // The overload called below adds to these buffers, so without this step the remainders of
    // successive blocks would pile up.
    m_Reject.clearBandRejectBuffers();
    process(HzOfControl(Param(kLowCut, params)), HzOfControl(Param(kHighCut, params)), Param(kLowResonance, params),
            Param(kHighResonance, params), pLeft, pRight);
}

template <class F> void BPFilter::Design(TCut& cut, float fFrequency, float fResonance, F&& make)
{
    // NextFrequency picks the frequency from the present and the wanted one, so the test below
    // compares with its result, not with the request. While neither it nor the resonance changes,
    // no design is calculated.
    fFrequency = KAFilterBiquad::NextFrequency(cut.m_fFrequency, fFrequency);
    if (fFrequency == cut.m_fFrequency && fResonance == cut.m_fResonance)
        return;
    cut.m_fFrequency = fFrequency;
    cut.m_fResonance = fResonance;
    KAFilterBiquad design;
    make(design, fFrequency);
    for (auto& channel : cut.m_aaSections)
        for (KAFilterBiquad& section : channel)
            section.copyFilterCoeffs(design);
}

void BPFilter::process(float fLowCut, float fHighCut, float fLowResonance, float fHighResonance, float* pLeft,
                       float* pRight)
{
    // The resonances act in opposite directions on the two designs: from 0 to 1, this argument
    // falls from 1.6 to 0.6, while that of the low-pass rises from 0.25 to 1.75.
    Design(m_Low, fLowCut, fLowResonance, [&](KAFilterBiquad& design, float f) {
        design.makeHighPassFilter(m_fSampleRate, f, 1.6f - fLowResonance, false);
    });
    Design(m_High, fHighCut, fHighResonance, [&](KAFilterBiquad& design, float f) {
        design.makeLowPassFilter(m_fSampleRate, f, 0.25f + 1.5f * fHighResonance, true);
    });

    float* const apBuffers[2] = { pLeft, pRight };
    float* const apReject[2] = { m_Reject.m_left, m_Reject.m_right };
    for (int c = 0; c < 2; ++c)
        for (int i = 0; i < kQuasarBlock; ++i)
            apReject[c][i] += apBuffers[c][i];
    // Each call filters both sides, with the right side's section passed as partner. The two
    // sections k run in series, which doubles the order.
    for (TCut* pCut : { &m_Low, &m_High })
        for (int k = 0; k < 2; ++k)
            pCut->m_aaSections[0][k].process2(pLeft, pRight, kQuasarBlock, &pCut->m_aaSections[1][k]);
    for (int c = 0; c < 2; ++c)
        for (int i = 0; i < kQuasarBlock; ++i)
            apReject[c][i] -= apBuffers[c][i];
}

void BPFilter::fadeRejected(const float* pGains)
{
    for (int i = 0; i < kQuasarBlock; ++i) {
        m_Reject.m_left[i] *= pGains[i];
        m_Reject.m_right[i] *= pGains[i];
    }
}

void BPReject::process(float* pLeft, float* pRight, int iFrames, const SProcessParams& params, float, double)
{
    // Stored even when there is no filter to read from, because bringsBack answers from it.
    m_fMix = Param(0, params);
    if (m_pFilter)
        m_pFilter->getBandRejectMix().process(m_fMix, m_bAhead, iFrames, pLeft, pRight);
}

} // namespace QuasarAudioLib2
