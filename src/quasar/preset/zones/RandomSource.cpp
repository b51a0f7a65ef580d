/*
 * Varies the sound of one source at random. A table built on each call pairs signals of the source
 * with a deviation and a condition, and the rows whose condition holds go to randomizeCS from top
 * to bottom. The rows hold references, so the source's own settings change.
 */
#include "quasar/preset/QuasarPreset.h"

namespace QuasarSharedLib2 {

// Most parameters of elements that are off aren't varied, and use up no random numbers. The order of the table decides
// which parameter gets which number.
void QuasarPreset::randomizeSource(int iSource)
{
    const std::lock_guard lock(m_Mutex);
    SourceSettings& source = sources[iSource];
    // The conditions are read while the table is built, before any value changes, so one row's
    // result can't decide whether another varies. A Pos of 0 stays 0.
    const struct
    {
        ControlSignalCSD& m_Signal;
        float m_fDeviation;
        bool m_bVaries;
    } aParams[] = {
        { source.Amp, 0.2f, true },
        { source.Pan, 0.2f, true },
        { source.TunFin, 0.02f, true },
        { source.Pos, 0.2f, source.Pos.m_fValue > 0.0f },
        { source.Strtch, 0.2f, true },
        { source.FilMix, 0.2f, true },
        { source.AdSym, 0.2f, source.AdOn },
        { source.AdNOsc, 0.1f, source.AdOn },
        { source.AdPtch, 0.1f, source.AdOn },
        { source.AdAmp, 0.1f, source.AdOn },
        { source.AdPan, 0.1f, source.AdOn },
        { source.VASym, 0.2f, source.VAOn },
        { source.VANOsc, 0.1f, source.VAOn },
        { source.VASync, 0.1f, source.VAOn },
        { source.VAPhas, 0.2f, source.VAOn },
        { source.VAUnis, 0.1f, source.VAOn },
        { source.GrSize, 0.4f, source.GrOn },
        { source.GrDens, 0.4f, source.GrOn },
        { source.GrRPan, 0.4f, source.GrOn },
        { source.GrTaps, 0.2f, source.GrOn },
        { source.GrSpac, 0.2f, source.GrOn },
        { source.GrStOf, 0.2f, source.GrOn },
        { source.F[0].Cut, 0.2f, source.F[0].On },
        { source.F[0].Res, 0.2f, source.F[0].On },
        { source.F[1].Cut, 0.2f, source.F[1].On },
        { source.F[1].Res, 0.2f, source.F[1].On },
        { source.F[2].Cut, 0.2f, source.F[2].On },
        { source.F[2].Res, 0.2f, source.F[2].On },
        { source.PCorAm, 0.2f, true },
        { source.PCorSp, 0.2f, true },
    };
    // With AdOn off, its five rows are skipped, and VASym, if VAOn is set, comes right after
    // FilMix.
    for (auto const& param : aParams)
        if (param.m_bVaries)
            randomizeCS(param.m_Signal, param.m_fDeviation);
}

} // namespace QuasarSharedLib2
