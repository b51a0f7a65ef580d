#pragma once
#include "framework/BasicFX.h"
#include "platform/SpeakerLayouts.h"
#include <memory>

inline namespace vxdsp {

struct TSurroundPan
{
    float m_fAzimuth = 0.0f, m_fElevation = 0.0f; // degrees: to the right, up
    float m_fSpread = 0.0f;                       // degrees between the two sides of a stereo source
    float m_fRadius = 1.0f;                       // 0 in the middle, 1 at the speakers
    float m_fLFELevel = 0.0f, m_fCenterLevel = 1.0f;
    long m_lActive = -1; // bit c: output c plays; the LFE always does
    // Only for CSurroundPanFX: separation of left and right in front and behind, and a factor for the depth; see
    // CSurroundGain::SetSeparation
    bool m_bSeparation = false;
    float m_fSeparationFront = 1.0f, m_fSeparationRear = 1.0f, m_fSeparationDepth = 1.0f;

    bool operator==(TSurroundPan const&) const = default;
};

// Places a mono or stereo source between loudspeakers. With as many inputs as speakers every channel stays on its own
// speaker, and the position only moves the balance.
class CSurroundPanner : public CBasicFX
{
public:
    using CBasicFX::CBasicFX;
    virtual void SetPan(TSurroundPan const& pan) = 0; // glides there
};
}
