#pragma once
#include "effects/reverb/convolution/ConvReverbParams.h"
#include <cstdint>

inline namespace vxdsp {

// All that a response is made from: equal settings make equal responses
struct TResponseSettings
{
    // Two curves with two inner points each. The volume's attack and decay end at shares of the whole
    // response, the filter's at shares of the part that is played. Levels go from 0 to 1.
    struct TEnvelope
    {
        struct TCurve
        {
            float m_afX[2], m_afY[2];
            bool operator==(const TCurve&) const = default;
        };
        float m_fInit = 0.0f, m_fMax = 1.0f, m_fEnd = 0.0f, m_fAttack = 0.0f, m_fDecay = 1.0f;
        TCurve m_Attack{}, m_Decay{};
        bool operator==(const TEnvelope&) const = default;
    };

    bool operator==(const TResponseSettings&) const = default;

    EResponseMode m_eMode = EResponseMode::Synthesized;
    uint32_t m_uFile = 0; // another number for another file
    long m_lDivisor = 1;  // of the sample rate
    float m_fSize = 1.0f; // stretches the response
    bool m_bReverse = false;
    float m_fDefinition = 0.0f; // share of the response in which every source has its own

    bool m_bVolume = false, m_bExponential = false;
    TEnvelope m_Volume;
    long m_lFilter = -1; // a mode of CStateVarTV; -1: none
    float m_fResonance = 0.6f;
    TEnvelope m_Filter; // its levels are frequencies

    // Recorded responses: the share of the file that is skipped, and the share of the rest that is played
    float m_fOffset = 0.0f, m_fPart = 1.0f;

    // Synthesized ones
    float m_fSeconds = 0.0f;
    int m_iSeed = 0;
    bool m_bReflections = false;
    float m_fFirstSpacing = 12.0f, m_fLastSpacing = 0.2f; // between reflections, ms
    float m_fReflectionShape = 2.0f, m_fRampTime = 0.0f;  // percent
    float m_fCrossover = 700.0f, m_fSpread = 0.0f;        // Hz; of the lows, 0 to 1
};
}
