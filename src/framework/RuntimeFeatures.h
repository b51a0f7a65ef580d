#pragma once

inline namespace vxdsp {

// What the host offers and asks for, set when it initialises the library
class CRuntimeFeatures
{
public:
    static bool m_bMusicalContextIsProvided, m_bSidechainsAreSupported, m_bMustSuppressDialogs, m_bLiveContext;
    static bool m_bSupportsSwitchableMIDIMonoMode, m_bSimplifyPlugInsForSXdeskoOS, m_bSimplifyPlugInsForSXMobix;
    static bool m_bConfigured;
    static void ConfigureForTryout(); // like the main host, but without a list of plug-ins
};
}
