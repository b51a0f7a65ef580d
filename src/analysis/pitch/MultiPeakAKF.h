#pragma once
#include "analysis/pitch/FrameTransform.h"
#include "framework/Gen.h"
#include <vector>

inline namespace vxdsp {

// The result for one frame: how periodic and how loud it is, and up to four periods that it may have, the likeliest
// first
struct CMultiPeakData
{
    struct TCandidate
    {
        float m_fLag = 0.0f, m_fValue = 0.0f; // samples; height of the peak, 1 at lag 0
    };
    float m_fClarity = -1.0f; // -1: no usable pitch
    float m_fLevel = -200.0f; // dB
    long m_lPosition = 0;     // of the frame's middle; set only by CAKFAnalysisService::Process for a buffer
    TCandidate m_aCandidates[4];
    int m_iCount = 0;
};

// Finds several period candidates in each frame, for services that compare frames to choose among them. Not for the
// audio thread.
class CMultiPeakAKF : public CGen
{
public:
    enum eWindowMode : int { kRectangle, kTriangle, kHann, kHamming, kBlackman };
    static constexpr int kMaxOrder = 15;

    explicit CMultiPeakAKF(CProcData& procData);

    using CGen::Process;
    using CGen::SetInput;
    void SetInput(long lIndex, float* pBuffer) override
    {
        m_pInput = lIndex == 0 || lIndex == 1 ? In(pBuffer) : m_pInput;
    }
    void Reset() override;
    void Process() override;                                      // fills the records that were given
    void ProcessStreaming(std::vector<CMultiPeakData>& vRecords); // adds one for each frame
    void SetDataOutput(CMultiPeakData* pBegin, CMultiPeakData* pEnd)
    {
        m_pBegin = pBegin;
        m_pEnd = pEnd;
    }

    void SetOrder(int iOrder);
    void SetWindowMode(eWindowMode eMode);
    void SetWindowWidth(float fShare);
    void SetOverlap(int iOverlap);
    void SetMaxFrequency(float fHz) { m_fMinLag = m_pProcData.m_fFs / fHz; }
    void SetMinFrequency(float fHz) { m_fMaxLag = m_pProcData.m_fFs / fHz; }
    // bRefine leaves out what lies below the spectrum's first valley; with bMagnitude, magnitudes replace the powers
    void Analysis(float const* pFrame, CMultiPeakData& record, bool bRefine, bool bMagnitude);
    long Latency() const { return FrameLength() / 2; }
    static float Maximum(float fBefore, float fAt, float fBehind, float* pOffset); // of a parabola through all three

    // Set by owners
    float m_fLevelGateDB = 0.0f;
    bool m_bUseLevelGate = false;

private:
    long FrameLength() const { return 1L << m_iOrder; }
    template <class F> void Frames(F&& take);
    CMultiPeakData AnalyseFrame();

    float* m_pInput;
    CMultiPeakData *m_pBegin = nullptr, *m_pEnd = nullptr;
    CFrameTransform m_Transform;
    CAlignedBuffer<float> m_Frame, m_Window, m_Work;
    std::vector<CMultiPeakData::TCandidate> m_vCandidates;
    long m_lFill = 0;
    int m_iOrder = 0, m_iOverlap = 16;
    float m_fWindowWidth = 1.0f, m_fMinLag, m_fMaxLag;
    eWindowMode m_eMode = kHann;
};
}
