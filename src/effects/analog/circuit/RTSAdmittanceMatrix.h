#pragma once
#include "effects/analog/circuit/RTSElement.h"

inline namespace vxdsp {

// One point of an analysis: frequency in hertz or time in seconds, and all variables of the circuit, the voltage of
// node k at k - 1
struct PlotPoint
{
    double x;
    std::vector<std::complex<double>> values;
};

// The equations of a circuit: its response over frequency, its course in time, and sound sent through it. The elements
// belong to the caller and must live as long. One thread at a time, except for CancelAnalysis and the elements' values.
// Errors in a circuit throw std::logic_error.
class RTSAdmittanceMatrix
{
public:
    explicit RTSAdmittanceMatrix(const std::vector<RTSElement*>& vElements);
    virtual ~RTSAdmittanceMatrix() = default;

    // Elements that can be turned, in the netlist's order
    double PositionForIdx(int iIndex) const; // 0 for an index that does not exist
    void SetPositionForIdx(double dPosition, int iIndex);
    __KolxString const* NameOfControllableElement(int iIndex) const;

    int NumDisplayNodes(eAnalysisMode eMode) const;
    void SetIntegration(float fBlend); // 0 to 1: share of the previous increment in each step
    void Reset();                      // back to rest

    // Appends the response at the output to pResponse, or without it all variables to vResults. Answers -1 when it was
    // cancelled.
    int AC_Analysis(std::vector<PlotPoint>& vResults, bool bPrint, bool bLogarithmic, int iPoints, double dStart,
                    double dEnd, std::vector<std::complex<float>>* pResponse);
    // Any thread: ends a running AC_Analysis, or the next one; true when that had been asked for already
    bool CancelAnalysis();

    // Appends the response to a step of the input, 11 ms long. The self-test compares the reduced equations with the
    // full ones and prints the differences.
    void Tr_Analysis(std::vector<PlotPoint>& vResults, bool bPrint, int iOversampling, bool bSelfTest);

    // Sends sound through the circuit, in place, in steps of 1 / (44100 x oversampling) seconds. The reduced equations
    // are faster, but of the sources they only know the input. The circuit starts from rest after SetPositionForIdx,
    // with another oversampling, and when the reduced equations take over from the full ones.
    void AudioProcess(float* pBuffer, int iFrames, int iOversampling, bool bReduced);
    void PrepareAudioProcessing(bool, double dTimeStep);

private:
    void Number(eAnalysisMode eMode, int iNodes);
    void FindInputAndOutput();
    void StampAt(double dHz);
    void SolveDense(std::complex<double>* pSolution);
    bool TakeCancel();

    void StampStep(double dTimeStep);
    bool SolveStep();
    void Invert();
    void FindReducedIndices();
    void Reduce();
    void StepReduced(double dTimeStep);
    void UpdateState(double dTimeStep, bool bReduced);
    void SelfTest(std::vector<PlotPoint>& vResults, bool bPrint, double dTimeStep);

    TShared<uint32_t> m_u32CancelRequests{ 0 }, m_u32CancelsTaken{ 0 };

    std::vector<RTSElement*> m_vElements, m_vControllable, m_vState;
    int m_iInputRow = -1, m_iOutputNode = 0; // row of the input's equation in time, from 0; the output's node

    // Over frequency
    size_t m_uOrderAC = 0;
    std::vector<std::complex<double>> m_vMatrixAC, m_vRightAC;

    // In time. The matrix holds its inverse once the reduced equations have been prepared.
    size_t m_uOrder = 0;
    std::vector<double> m_vMatrix, m_vRight, m_vSolution, m_vWork;
    std::vector<int64_t> m_vPivots;

    // The reduced equations: variables that are read, equations that are written, and the position of each in these
    // lists, from 1 (0: left out)
    std::vector<int> m_vRead, m_vWritten, m_vReadAt, m_vWrittenAt;
    std::vector<double> m_vReduced;
    int m_iReducedInput = -1, m_iReducedOutput = -1;

    int m_iOversampling = 0; // of the last preparation
    bool m_bReducedReady = false, m_bPositionsChanged = false;
};
}
