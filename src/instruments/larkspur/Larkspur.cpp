/*
 * Applies a complete sound to the synth and, before each block, tells the backplane where the song
 * puts the synced LFOs. Set spreads the settings over the base class, the backplane and the
 * effects, and leaves the number of voices and unison partners to SetVoices. OnProcess compares
 * the phase of a synced LFO with the one predicted in the block before, and does so ahead of the
 * base class, so that the block is rendered with the result.
 */
#include "instruments/larkspur/Larkspur.h"
#include "dsp/Units.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

static constexpr float kControlTime = 0.0004f; // seconds

CLarkspur::CLarkspur(float fFs, CBasicFXHost* pHost, long lMaxFrames)
    : CSynth(fFs, 0, 2, pHost, std::min(lMaxFrames, kMaxFrames), kControlTime),
      m_FX(fFs, kMaxFrames), m_aSync{ CTimeSync(fFs), CTimeSync(fFs) }
{
    m_lNumVoices = kMaxVoices;
    m_lMaxVoicesPerNote = 2;
    m_fDetuneKeyScaling = 0.5f;
    m_bUnisonDetuneComp = m_bUnisonLevelComp = m_bRoundRobin = true;
    SetBackplane(new CLarkspurBackplane(m_ProcData));
    // Set calls this only if the numbers change, and the defaults that it is given below change
    // nothing. The backplane has to exist by now.
    SetVoices(m_Settings.m_lVoices, m_Settings.m_lUnison);
    Set({}, {});
    Reset();
}

void CLarkspur::Set(TLarkspurSettings const& s, TLarkspurFXSettings const& effect)
{
    const TLarkspurSettings old = std::exchange(m_Settings, s);
    // The base class still has the old tuning and detune here. It is asked again once the new ones
    // are in.
    const bool bDrifted = DriftsApart();
    if (s.m_lVoices != old.m_lVoices || s.m_lUnison != old.m_lUnison)
        SetVoices(s.m_lVoices, s.m_lUnison);
    m_fTranspose = s.m_fTranspose;
    m_fTune = s.m_fTune;
    m_fBendUp = m_fBendDown = s.m_fBendRange;
    m_fChannelBendRange = s.m_fChannelBendRange;
    m_fUnisonDetune = 4.0f * s.m_fDetune * s.m_fDetune;
    if (bDrifted && !DriftsApart())
        BeginSound();
    SetBaseChannel(s.m_lBaseChannel < 0 ? 255 : s.m_lBaseChannel);
    if (m_pHost)
        m_pHost->SetOutputGain(GainFromDb(s.m_fLevel));
    Backplane().Set(s);
    for (auto [iLfo, pLfo] : { std::pair(0, &s.m_Lfo), { 1, &s.m_Vibrato } })
        if (pLfo->m_bSynced)
            m_aSync[iLfo].SetSyncPeriod(pLfo->m_fBars, pLfo->m_fNotes);
        else
            m_afRates[iLfo] = pLfo->m_fRate;
    SetRates();
    m_FX.Set(effect);
    if (GetNumVoicesInUse() == 0) // there is nothing to glide from
        m_FX.Jump();
}

void CLarkspur::SetVoices(long lVoices, long lUnison)
{
    m_eKybdMode = lVoices == TLarkspurSettings::kLegato ? kLegato : lVoices == TLarkspurSettings::kMono ? kMono : kPoly;
    m_lUnison = lUnison;
    m_bUnisonVaries = CLarkspurBackplane::Varies(lUnison);
    // Unison partners are taken from the same kMaxVoices, so 4 partners leave a quarter of them
    // for notes.
    m_lPolyphony = std::clamp(lVoices, 1L, kMaxVoices / std::max(lUnison, 1L));
    if (GetNumVoicesInUse() > 0) {
        RestartVoices();
        m_FX.Reset(); // it still holds the sound that has faded out
    }
    BeginSound(); // also in silence: other voices play together
}

long CLarkspur::OnProcess(TProcessInfo* pInfo)
{
    for (auto [iLfo, bSynced] : { std::pair(0, m_Settings.m_Lfo.m_bSynced), { 1, m_Settings.m_Vibrato.m_bSynced } }) {
        if (!bSynced)
            continue;
        CTimeSync& song = m_aSync[iLfo];
        long lSync = -1;
        if (song.Process(pInfo->m_lPosition, pInfo->m_lFrames, lSync)) {
            m_afRates[iLfo] = song.GetPeriodRate();
            SetRates();
        }
        // After a jump of the song, or with another note value, the LFO is somewhere else at once
        const float fPhase = song.GetBlockPhase(), fStep = song.GetPeriodRate() / m_fFs;
        const float fExpected = std::exchange(m_afNextPhases[iLfo], fPhase + fStep * float(pInfo->m_lFrames));
        // The remainder drops whole periods: 1.02 expected and 0.02 found is no jump.
        const bool bJumps = std::abs(std::remainder(fPhase - fExpected, 1.0f)) > 0.001f; // more than rounding
        // A negative position counts the frames since the period began: phase 0.25 at 1/8192 per
        // frame gives -2048. As -1 stands for none, -2 is the nearest one.
        if (bJumps && lSync != 0) // the period that the song is in has begun before
            lSync = std::min(-long(fPhase / fStep), -2L);
        Backplane().SetLfoSync(iLfo, lSync, bJumps);
    }
    return CSynth::OnProcess(pInfo);
}
}
