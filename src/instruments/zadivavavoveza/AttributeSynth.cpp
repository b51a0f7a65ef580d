/*
 * Turns attributes into parameter values for each control block and renders the voices with them.
 * One FindParameters glides the values that all voices share, and those that velocity and spread
 * add; the other mixes them for one voice into m_vVoice. All voices read this same array, so each
 * must run Control before the values of the next one are written. The synth class around it sets
 * keyboard mode, polyphony and the places of the voices.
 */
#include "instruments/zadivavavoveza/AttributeSynth.h"
#include "framework/Smoothing.h"
#include <algorithm>

inline namespace vxdsp {

// The voices get the address of m_vVoice's numbers, so that vector must never be resized.
CZadivavavOvezaBackplane::CZadivavavOvezaBackplane(CProcData& procData, CZadivavavOvezaData const& data,
                                                   TMakeVoice pMakeVoice)
    : TGridBackplane(procData, 2, kControlTime), m_Data(data), m_Lanes(m_ControlBlock),
      m_vCommon(size_t(data.NumParameters())), m_vVoice(m_vCommon), m_avOwn{ m_vCommon, m_vCommon },
      m_vTarget(m_vCommon), m_vKept(m_vCommon)
{
    // The glide advances once per control block, hence the rate in blocks: 48000 frames per second
    // in blocks of 32 would make 1500.
    const float fKept = 1.0f - SmoothingWeight(20.0f, procData.m_fFs / float(m_ControlBlock.m_lControlBlockSize));
    for (int i = 0; i < data.NumParameters(); ++i)
        m_vKept[i] = data.Parameter(i).m_bTime ? 0.0f : fKept;
    for (auto& pVoice : m_apVoices)
        pVoice = pMakeVoice(m_ControlBlock, m_Lanes, m_vVoice.data());
}

void CZadivavavOvezaBackplane::Reset()
{
    for (auto& pVoice : m_apVoices)
        pVoice->Reset();
    m_bJumps = true;
    ResetGrid();
}

void CZadivavavOvezaBackplane::SetPitchbend(float f)
{
    for (auto& pVoice : m_apVoices)
        pVoice->SetPitchbend(f);
}

// Adds to m_vTarget, so several attributes can move one parameter: a value of 0.5 and an offset of
// 0.4 add 0.2.
void CZadivavavOvezaBackplane::Engage(TTarget const& target)
{
    const float fValue = target.m_iController >= 0 ? m_afController[target.m_iController] : target.m_fValue;
    for (int i = 0; target.m_iAttribute >= 0 && i < m_Data.NumParameters(); ++i)
        m_vTarget[i] += fValue * m_Data.GetOffset(target.m_iAttribute, i);
}

bool CZadivavavOvezaBackplane::FindParameters()
{
    // The jump holds for one control block; the exchange makes the next one glide again.
    const float fGlides = std::exchange(m_bJumps, false) ? 0.0f : 1.0f;
    const auto approach = [=, this](std::vector<float>& v) {
        float fMost = 0.0f;
        for (size_t i = 0; i < v.size(); ++i) {
            // With a kept share of 0.9, a value of 1 moves to 0.9 and then 0.81 on its way to 0. A
            // kept share of 0 lands on the goal at once.
            v[i] = m_vTarget[i] + fGlides * m_vKept[i] * (v[i] - m_vTarget[i]);
            fMost = std::max(fMost, std::abs(v[i]));
        }
        return fMost > 1e-6f;
    };
    for (int i = 0; i < m_Data.NumParameters(); ++i)
        m_vTarget[i] = m_Data.GetBaseValue(i);
    for (TTarget const& target : m_aCommon)
        Engage(target);
    approach(m_vCommon);
    bool bDiffer = false;
    for (int s = 0; s < kVoiceSources; ++s) {
        // These start from 0, not from the base values, because they are added to the common ones
        // later.
        std::fill(m_vTarget.begin(), m_vTarget.end(), 0.0f);
        for (TTarget const& target : m_aaOwn[s])
            Engage(target);
        // approach stands first, as otherwise the short circuit would stop the glide of the second
        // source. Values still on their way to 0 count as a difference too.
        bDiffer = approach(m_avOwn[s]) || bDiffer;
    }
    return bDiffer;
}

void CZadivavavOvezaBackplane::FindParameters(CZadivavavOvezaVoiceBase const& voice)
{
    // Velocity 0.5 adds nothing, 0 subtracts the whole offset and 1 adds it.
    const float fVelocity = 2.0f * voice.GetVelocity() - 1.0f, fSpread = voice.GetSpread();
    // Only the finished sum is limited, so offsets can make up for each other: 0.9 + 0.4 - 0.5
    // gives 0.8.
    for (size_t i = 0; i < m_vVoice.size(); ++i)
        m_vVoice[i] = std::clamp(
            m_vCommon[i] + fVelocity * m_avOwn[kVelocitySource][i] + fSpread * m_avOwn[kSpreadSource][i], 0.0f, 10.0f);
}

void CZadivavavOvezaBackplane::Render()
{
    const long lFrames = m_ControlBlock.m_lFrames;
    CZadivavavOvezaVoiceBase* apUsed[kVoices];
    long lUsed = 0;
    for (size_t v = 0; v < m_apVoices.size(); ++v)
        if (m_abVoiceInUse[v])
            apUsed[lUsed++] = m_apVoices[v].get();
    if (lUsed == 0) {
        std::fill_n(Out(0), 2 * lFrames, 0.0f);
        // The first note after silence starts with its parameters at their goals.
        m_bJumps = true;
        return;
    }
    for (const long l : { CAttributeLanes::kLeft, CAttributeLanes::kRight })
        std::fill_n(m_Lanes.Sound(l), 4 * lFrames, 0.0f);
    const bool bDiffer = FindParameters();
    // If the voices don't differ, this one result serves them all.
    FindParameters(*apUsed[0]);
    ForGroups(apUsed, lUsed, [&](CZadivavavOvezaVoiceBase::TGroup const& group) {
        for (long k = 0; k < group.m_lCount; ++k) {
            if (bDiffer)
                FindParameters(*group.m_apVoices[k]);
            group.m_apVoices[k]->Control(k);
        }
        CZadivavavOvezaVoiceBase::Render(group);
    });
    CompressInterleavedBuffer(m_Lanes.Sound(CAttributeLanes::kLeft), Out(0), 4, 4, lFrames);
    CompressInterleavedBuffer(m_Lanes.Sound(CAttributeLanes::kRight), Out(1), 4, 4, lFrames);
}

CZadivavavOveza::CZadivavavOveza(float fFs, CBasicFXHost* pHost, CZadivavavOvezaData const& data,
                                 CZadivavavOvezaBackplane::TMakeVoice pMakeVoice)
    : CSynth(fFs, 0, 2, pHost, 512, 1.0f / fFs)
{
    m_lNumVoices = m_lPolyphony = CZadivavavOvezaBackplane::kVoices;
    m_lMaxVoicesPerNote = 3;
    m_lShutdownBlocks = long(0.005f * fFs);
    m_fUnisonDetune = 0.08f;
    SetBackplane(new CZadivavavOvezaBackplane(m_ProcData, data, pMakeVoice));
    Reset();
}

void CZadivavavOveza::SetVoiceUsage(long lUsage, bool bUnison)
{
    constexpr long kVoices = CZadivavavOvezaBackplane::kVoices;
    const TKybdMode eMode = lUsage == 0 ? kLegato : lUsage == 1 ? kMono : kPoly;
    // Compared before the members below are overwritten. A new number of voices alone lets the
    // notes sound on.
    if (GetNumVoicesInUse() > 0 && (eMode != m_eKybdMode || bUnison != (m_lUnison > 0)))
        RestartVoices();
    m_eKybdMode = eMode;
    m_lPolyphony = eMode == kPoly ? lUsage : 1;
    m_lUnison = bUnison ? 2 : 0;
    const float fPan = bUnison ? 1.0f : 0.0f;
    if (eMode == kPoly) {
        // Voices 0 and 15, 1 and 14 and so on mirror each other. Without unison all of them stay
        // in the centre.
        for (long v = 0; v < kVoices / 2; ++v) {
            Backplane().SetSpread(v, -fPan, -fPan);
            Backplane().SetSpread(kVoices - 1 - v, fPan, fPan);
        }
    } else {
        // Here the spread is -1 and 1 even without unison; only the pan depends on it. The other
        // voices keep their places.
        Backplane().SetSpread(0, -fPan, -1.0f);
        Backplane().SetSpread(1, fPan, 1.0f);
    }
}
}
