/*
 * Gives the general amplifier engine its amplifiers, tone stacks and springs. The constructor
 * loads the springs in a fixed order, and SelectSpring later chooses among them by that position.
 */
#include "effects/amps/GuitarAmp2FX.h"

inline namespace vxdsp {

static constexpr CModelEQ::EModel kToneStacks[] = { CModelEQ::kJmp1, CModelEQ::kVox, CModelEQ::kJtm,
                                                    CModelEQ::kProReverb2, CModelEQ::kChieftain };

CGuitarAmp2FX::CGuitarAmp2FX(float fFs, long lChannels, CBasicFXHost* pHost, bool bLight)
    : CGuitarAmpEngine(fFs, lChannels, pHost, GuitarAmps(), kToneStacks), m_Springs(m_ProcData, lChannels, 10, bLight)
{
    // In the order of TGuitarAmp::ESpring
    static constexpr CSpringReverb::TSpring kSprings[] = {
        { "sisp", 1.0f, 0.4f }, { "mesp", 1.0f, 0.4f }, { "brsp", 0.5f, 0.4f }, { "visp", 1.0f, 0.4f },
        { "dasp", 0.5f, 0.4f }, { "resp", 1.0f, 0.4f }, { "mcsp", 1.0f, 0.4f }, { "swre", 1.0f, 0.4f },
        { "rire", 1.0f, 0.4f }, { "ware", 1.0f, 0.4f },
    };
    m_Springs.LoadSprings("Amp", kSprings);
}

void CGuitarAmp2FX::SelectSpring(long lType)
{
    // Only the boutique spring has a tone of 1. The others set it back to 0, or it would keep the
    // value of the spring before.
    m_Springs.SetTone(lType == TGuitarAmp::kBoutiqueSpring ? 1.0f : 0.0f);
    m_Springs.SelectIR(lType);
}
}
