/*
 * Hands the settings on to the synthesizer's base and to its backplane, which makes the sound. The
 * constructor begins with the default settings; later calls of Set restart the voices in use only
 * if their number or unison changes.
 */
#include "instruments/glint1/MiniFM.h"
#include "dsp/Units.h"
#include <algorithm>

inline namespace vxdsp {

static constexpr float kControlTime = 0.0004f; // seconds

CMiniFM::CMiniFM(float fFs, CBasicFXHost* pHost, long lMaxFrames)
    : CSynth(fFs, 0, 2, pHost, std::min(lMaxFrames, kMaxFrames), kControlTime)
{
    // Has to precede Set, where SetVoices limits the polyphony to this number; Set needs the
    // backplane, too.
    m_lNumVoices = CMiniFMBackplane::kVoices;
    SetBackplane(new CMiniFMBackplane(m_ProcData));
    Set({});
    Reset();
}

void CMiniFM::Set(TMiniFMSettings const& s)
{
    if (s.m_lVoices != m_lVoices || s.m_bUnison != m_bUnison)
        SetVoices(s.m_lVoices, s.m_bUnison);
    m_fTranspose = s.m_fTranspose;
    m_fTune = 0.01f * s.m_fTune;
    m_fBendUp = m_fBendDown = s.m_fBendRange;
    m_fChannelBendRange = s.m_fChannelBendRange;
    SetBaseChannel(s.m_lBaseChannel);
    if (m_pHost)
        m_pHost->SetOutputGain(GainFromDb(s.m_fLevel));
    // Controller 7 is the MIDI volume: while it steers FM or vibrato, it must not change the
    // loudness as well.
    EnableMidiVol(s.m_lFMControl != 7 && s.m_lVibratoControl != 7);
    Backplane().Set(s);
}

void CMiniFM::SetVoices(long lVoices, bool bUnison)
{
    m_lVoices = lVoices;
    m_bUnison = bUnison;
    m_eKybdMode = lVoices == TMiniFMSettings::kLegato ? kLegato
                  : lVoices == TMiniFMSettings::kMono ? kMono
                                                      : kPolyReuse;
    m_lPolyphony = std::clamp(lVoices, 1L, m_lNumVoices);
    m_lUnison = bUnison ? 2 : 0;
    m_fUnisonDetune = bUnison ? 0.2f : 0.01f;
    Backplane().SetSpread(bUnison, IsMono());
    if (GetNumVoicesInUse() > 0)
        RestartVoices();
}
}
