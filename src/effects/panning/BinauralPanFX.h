#pragma once
#include "dsp/RandomSequence.h"
#include "dsp/blocks/delay/IntWriteDelay.h"
#include "dsp/filters/FIRFilter.h"
#include "dsp/glide/Glide.h"
#include "dsp/glide/LinearRamp.h"
#include "effects/panning/BinauralPanData.h"
#include "effects/panning/BinauralPlane.h"
#include "framework/BasicFX.h"

inline namespace vxdsp {

struct TBinauralPan
{
    TBinauralPlane m_Plane;
    float m_fAngle = 0.0f, m_fRadius = 1.0f; // on the plane: degrees and 0 to 1
    float m_fStereoBase = 0.0f;              // degrees between two inputs
    float m_fJitter = 0.0f;                  // degrees by which the angle wanders
    float m_fDetail = 0.25f; // part of the responses' length that is used, up to the constructor's fMostDetail
    bool m_bDoppler = false; // sound needs time for its way, so that moving sources change their pitch
};

// Up to 16 sources around a listener with headphones. They move step by step, and the sound fades from one place to the
// next.
class CBinauralPanFX final : public CBasicFX
{
public:
    // pfAzimuths and pfElevations: how far each input is from the common position, in degrees; both null: not at all
    CBinauralPanFX(float fFs, long lInputs, float fMostDetail, float const* pfAzimuths, float const* pfElevations);

    void SetPan(TBinauralPan const& pan) { m_Pan = pan; } // counts from the next step on
    void Reset() override;
    void TickleMemory() override { m_Filter.TickleMemory(); }
    long OnProcess(TProcessInfo* pInfo) override;

private:
    static constexpr long kStep = 256; // frames
    static constexpr long kMaxFrames = 512;

    struct TSource
    {
        TSource(CProcData& procData, long lLongest) : m_Line(procData, lLongest) {}
        float m_fAzimuth = 0.0f, m_fElevation = 0.0f;
        CIntWriteDelay m_Line;
        CGlide m_Delay{ kStep };   // samples
        double m_dSoftDelay = 0.0; // m_Delay without its corners, where the pitch would jump
        float m_aIn[kStep], m_aDelayed[kStep];
    };

    void NextStep();
    bool Move(float fAngle, float fRadius, bool bJump);
    void PlaceSource(long lSource, bool bJump);
    void DelaySource(TSource& source, long lFrames);
    long KeptLength(float fDetail) const { return long(fDetail * float(m_Data.Measured().m_lLength - 1)) + 1; }

    CProcData m_ProcData;
    CBinauralPanData m_Data;
    CFIRFilter m_Filter;
    std::vector<std::unique_ptr<TSource>> m_vpSources;
    std::vector<float> m_vResponse;

    TBinauralPan m_Pan, m_Heard; // m_Heard: the settings of the last step
    CGlide m_Start;              // fades in the input
    TLinearRamp m_Angle, m_Radius, m_StereoBase;
    float m_fAngle = 0.0f; // the target as it was set; m_Angle's own target may differ by whole turns
    TRandomSequence m_Random;
    float m_fJitter = 0.0f; // -1 to 1
    bool m_bFirst = true;
    long m_lLeft = 0; // frames left in the current step
};
}
