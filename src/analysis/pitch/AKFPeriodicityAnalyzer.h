#pragma once
#include "analysis/pitch/AKFAnalyzer.h"
#include "dsp/blocks/PeriodicityAnalyzer.h"

inline namespace vxdsp {

// Listens to a voice as it comes in: the pitch of every hop sets marks one period apart, and around each a grain is
// cut. Where there is no pitch one grain a hop is cut.
class CAKF_PeriodicityAnalyzer : public CAKF_Analyzer, public CPeriodicityAnalyzer
{
public:
    CAKF_PeriodicityAnalyzer(CProcData& procData, int iChannels, akfMode eMode = kAutocorrelation)
        : CAKF_Analyzer(procData, iChannels, eMode)
    {}

    // Frames of about 85 ms, so that a low voice is heard at every sample rate
    static int OrderForRate(float fFs);

    using CAKF_Analyzer::FrameLength;
    using CAKF_Analyzer::Process;
    void Process() override { CAKF_Analyzer::Process(); }
    void Reset() override;
    int Analysis(float& fFrequency, float* pFrame, long long llPosition) override;

    int GetNumChannels() override { return NumChannels(); }
    float GetUnvoicedStep() override { return 1.0f / float(GetHop()); }
    // The position counts from the frame's start; what lies outside it is silent
    void CopyFromInputBuffer(float** ppOut, int iChannels, int iBufferPos, int iCount) override;
    void DoIdentifyNote(bool bOn) override { m_bIdentifies = bOn; }
    int GetOptOffset() override { return int(MiddleHop() - FrameLength()); }
    void SetGrainSize(float fMilliseconds) override { m_fGrainSize = 0.001f * fMilliseconds * m_pProcData.m_fFs; }
    void SetDelegate(CGrainCutterDelegate* pDelegate) override { m_pCutter = pDelegate; }

private:
    long MiddleHop() const { return (FrameLength() - GetHop()) / 2; } // where the frame's newest marks are set
    void Mark(double dPosition, long long llFrameStart, bool bUnvoiced);

    CGrainCutterDelegate* m_pCutter = nullptr;
    double m_dStart = 0.0, m_dCentre = 0.0; // the last two marks
    float m_fGrainSize = 0.0f;              // samples; 0: the period
    float m_fPhase = 0.0f;                  // of the period that has begun
    bool m_bFirst = true, m_bIdentifies = false;
};
}
