#pragma once
#include "dsp/synthfilters/MMFilterType.h"
#include "dsp/synthfilters/circuits/Saturation.h"
#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <utility>

inline namespace vxdsp {

// The framework of the modelled filters: reads the controls once per control block, glides to them sample by sample
// (after a reset it starts there), and runs both channels of the model side by side. TState is what a model carries
// from sample to sample, one lane per channel. A model supplies
//   TControls Controls(c, r, q)     cutoff coefficient, resonance, drive gain and level for the three settings
//   void Clear(TState&, controls)   the start after a reset
//   void Run(mode, frames)           calls frames(sample function of the mode); not at all for an unknown mode
// Sample functions that take controls of any type can run voices side by side: the model then says kVoiceLanes.
template <class TModel, class TState> class CModelledFilter : public CMMFilterType
{
public:
    // m_fLevel: of the output. It takes back a part of the gain that the drive adds.
    struct TControls
    {
        float m_fCutoff = 0.0f, m_fResonance = 0.0f, m_fDrive = 0.0f, m_fLevel = 1.0f;
    };
    struct TLaneControls
    {
        TFloat4 m_fCutoff, m_fResonance, m_fDrive, m_fLevel;
    };
    static constexpr bool kVoiceLanes = false;

    explicit CModelledFilter(const TMMFilterArgs& args)
        : CMMFilterType(args.m_ProcData, args.m_lChannels, args.m_fFreqMin, args.m_fFreqMax, args.m_bLinearCutoff, 0)
    {
        m_fResonanceClamp = 0.9f; // above it most of these filters would oscillate
    }

    void Reset() override { m_bReset = true; }
    void Process() override { Process(1, 0, nullptr); }
    void Process(long lStride, long lOffset, ICGen** ppNodes) override
    {
        if constexpr (TModel::kVoiceLanes)
            if (ppNodes && lStride == 4 && lOffset >= 2 && lOffset <= 4 && ProcessLanes(lOffset, ppNodes))
                return;
        const long lFrames = m_pProcData.m_lFrames, lBlock = m_pProcData.m_lControlBlockSize;
        lOffset = RunGroup(lStride, lOffset, ppNodes, lStride == 1 ? lFrames : 1);
        bool bReset = m_bReset;
        m_bReset = false;
        if (!m_lUsed)
            return;
        TModel& model = static_cast<TModel&>(*this);
        TState state = m_State;
        TControls controls = m_Reached;
        const bool bStereo = m_lNumChannels > 1;
        const float *pInL = m_pfIn[0] + lOffset, *pInR = m_pfIn[bStereo ? 1 : 0] + lOffset;
        float *pOutL = m_pfOut[0] + lOffset, *pOutR = m_pfOut[bStereo ? 1 : 0] + lOffset;

        long lMod = lStride == 1 ? lOffset / lBlock : lOffset;
        for (long lStart = 0; lStart < lFrames; lStart += lBlock, lMod += lStride) {
            const long lEnd = std::min(lStart + lBlock, lFrames);
            const TControls target = Target(model, lMod);
            if (bReset) {
                state = TState{};
                model.Clear(state, target);
                controls = target;
                bReset = false;
            }
            const float fInvLength = 1.0f / float(lEnd - lStart);
            const TControls step = { (target.m_fCutoff - controls.m_fCutoff) * fInvLength,
                                     (target.m_fResonance - controls.m_fResonance) * fInvLength,
                                     (target.m_fDrive - controls.m_fDrive) * fInvLength,
                                     {} };
            // The level makes up for the drive's gain: their product is ramped linearly, instead of the level
            const auto fFrom = controls.m_fDrive * controls.m_fLevel;
            const auto fStep = (target.m_fDrive * target.m_fLevel - fFrom) * fInvLength;
            model.Run(m_lMode, [&](auto&& sample) {
                TState s = state; // copies stay in registers
                TControls at = controls;
                auto fBoth = fFrom;
                for (long i = lStart * lStride; i < lEnd * lStride; i += lStride) {
                    const TFloat4 vOut = sample(TFloat4{ pInL[i], pInR[i], 0.0f, 0.0f }, s, at);
                    pOutL[i] = vOut[0];
                    if (bStereo)
                        pOutR[i] = vOut[1];
                    at.m_fCutoff += step.m_fCutoff;
                    at.m_fResonance += step.m_fResonance;
                    at.m_fDrive += step.m_fDrive;
                    at.m_fLevel = (fBoth += fStep) / at.m_fDrive;
                }
                state = s;
            });
            controls = target;
        }
        m_State = state;
        m_Reached = controls;
    }

protected:
    // tan(pi f / fs) at a cutoff position. Limited, since closer to Nyquist than 20 kHz is at 44.1 kHz the solved loops
    // overshoot without bound. The older mapping goes by notes.
    float CutoffCoefficient(float fCutoff) const
    {
        if (m_lCompatMode == 0)
            return std::min(GetLUTFreq(fCutoff), 6.8f);
        return std::tan(
            float(M_PI) *
            std::min(440.0f * std::exp2(NoteOfCutoff(fCutoff) / 12.0f - 5.75f) * m_pProcData.m_fInvFs, 0.45f));
    }

private:
    static constexpr size_t kStateValues = sizeof(TState) / sizeof(TFloat4);
    using TStateValues = std::array<TFloat4, kStateValues>;

    TControls Target(TModel const& model, long lMod) const
    {
        return model.Controls(Modulated(0, m_fCutoff, 1.0f, lMod), Modulated(1, m_fResonance, m_fResonanceClamp, lMod),
                              Modulated(2, m_fDrive, 1.0f, lMod));
    }

    // Mono filters of voices whose buffers lie interleaved, each in a lane. False: they are too different.
    bool ProcessLanes(long lCount, ICGen** ppNodes)
    {
        CModelledFilter* ap[4]; // the last one again where there are fewer
        for (long k = 0; k < 4; ++k) {
            ap[k] = static_cast<CModelledFilter*>(ppNodes[std::min(k, lCount - 1)]);
            const CModelledFilter& f = *ap[k];
            if (!f.m_lUsed || f.m_lNumChannels != 1 || f.m_lMode != m_lMode || f.m_pfIn[0] != m_pfIn[0] ||
                f.m_pfOut[0] != m_pfOut[0])
                return false;
        }
        TStateValues values = {};
        TLaneControls controls;
        const auto set = [](TLaneControls& to, long k, const TControls& c) {
            to.m_fCutoff[k] = c.m_fCutoff;
            to.m_fResonance[k] = c.m_fResonance;
            to.m_fDrive[k] = c.m_fDrive;
            to.m_fLevel[k] = c.m_fLevel;
        };
        for (long k = 0; k < 4; ++k) {
            CModelledFilter& f = *ap[k];
            if (std::exchange(f.m_bReset, false)) {
                f.m_Reached = f.Target(static_cast<TModel&>(f), k);
                f.m_State = TState{};
                static_cast<TModel&>(f).Clear(f.m_State, f.m_Reached);
            }
            set(controls, k, f.m_Reached);
            const auto own = std::bit_cast<TStateValues>(f.m_State);
            for (size_t i = 0; i < kStateValues; ++i)
                values[i][k] = own[i][0];
        }
        TState state = std::bit_cast<TState>(values);

        const long lFrames = m_pProcData.m_lFrames, lBlock = m_pProcData.m_lControlBlockSize;
        float const* const pIn = m_pfIn[0];
        float* const pOut = m_pfOut[0];
        for (long lStart = 0, lMod = 0; lStart < lFrames; lStart += lBlock, lMod += 4) {
            const long lEnd = std::min(lStart + lBlock, lFrames);
            TLaneControls target;
            for (long k = 0; k < 4; ++k) {
                CModelledFilter& f = *ap[k];
                set(target, k, f.m_Reached = f.Target(static_cast<TModel&>(f), lMod + std::min(k, lCount - 1)));
            }
            const float fInvLength = 1.0f / float(lEnd - lStart);
            const TLaneControls step = { (target.m_fCutoff - controls.m_fCutoff) * fInvLength,
                                         (target.m_fResonance - controls.m_fResonance) * fInvLength,
                                         (target.m_fDrive - controls.m_fDrive) * fInvLength,
                                         {} };
            // The level makes up for the drive's gain: their product is ramped linearly, instead of the level
            const auto fFrom = controls.m_fDrive * controls.m_fLevel;
            const auto fStep = (target.m_fDrive * target.m_fLevel - fFrom) * fInvLength;
            static_cast<TModel&>(*this).Run(m_lMode, [&](auto&& sample) {
                TState s = state;
                TLaneControls at = controls;
                auto fBoth = fFrom;
                for (long i = 4 * lStart; i < 4 * lEnd; i += 4) {
                    const TFloat4 vOut = sample(Load4(pIn + i), s, at);
                    for (long k = 0; k < lCount; ++k)
                        pOut[i + k] = vOut[k];
                    at.m_fCutoff += step.m_fCutoff;
                    at.m_fResonance += step.m_fResonance;
                    at.m_fDrive += step.m_fDrive;
                    at.m_fLevel = (fBoth += fStep) / at.m_fDrive;
                }
                state = s;
            });
            controls = target;
        }

        values = std::bit_cast<TStateValues>(state);
        for (long k = 0; k < lCount; ++k) {
            TStateValues own;
            for (size_t i = 0; i < kStateValues; ++i)
                own[i] = Splat4(values[i][k]);
            ap[k]->m_State = std::bit_cast<TState>(own);
        }
        return true;
    }

    TState m_State{};
    TControls m_Reached; // at the end of the last control block
};
}
