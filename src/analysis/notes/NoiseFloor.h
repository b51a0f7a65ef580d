#pragma once
#include "platform/AlignedBuffer.h"
#include <memory>

inline namespace vxdsp {

// Estimates the noise beneath the peaks of a power spectrum
class CNoiseFloorEstimatorBase
{
public:
    enum ENoiseFloorEstimatorType : int { kRankOrder, kNRSF, kLocalMins };

    virtual ~CNoiseFloorEstimatorBase() = default;
    virtual void EstimateNoiseFloor(float* pOut, float const* pIn, int iBins) = 0;

    // Null: unknown type. iSize: the largest number of bins.
    static std::unique_ptr<CNoiseFloorEstimatorBase> CreateNoiseFloorEstimator(ENoiseFloorEstimatorType eType,
                                                                               int iSize);
};

// Cuts peaks off, with wider and wider windows, until hardly anything changes
class CNoiseFloorEstimatorRankOrder final : public CNoiseFloorEstimatorBase
{
public:
    explicit CNoiseFloorEstimatorRankOrder(int iSize) : m_Work(size_t(iSize)) {}
    void EstimateNoiseFloor(float* pOut, float const* pIn, int iBins) override;

private:
    void OpenSpectrum(float* pSpectrum, int iBins, int iWidth);
    CAlignedBuffer<float> m_Work;
};

// Moves along the spectrum and follows it only in small steps
class CNoiseFloorEstimatorNRSF final : public CNoiseFloorEstimatorBase
{
public:
    void EstimateNoiseFloor(float* pOut, float const* pIn, int iBins) override;
};

// Lines from valley to valley; behind the last one it stays level
class CNoiseFloorEstimatorLocalMins final : public CNoiseFloorEstimatorBase
{
public:
    void EstimateNoiseFloor(float* pOut, float const* pIn, int iBins) override;
};
}
