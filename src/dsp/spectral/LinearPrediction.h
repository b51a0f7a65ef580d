#pragma once
#include <vector>

inline namespace vxdsp {

// Predicts a signal from its latest samples: fits an all-pole model to a block and carries it on from there
class CLinearPrediction
{
public:
    CLinearPrediction(unsigned long uLength, int iOrder); // for blocks up to this length
    CLinearPrediction(CLinearPrediction const& other)
        : CLinearPrediction((unsigned long)(other.m_iLength), other.m_iOrder)
    {} // same size, nothing learnt
    CLinearPrediction& operator=(CLinearPrediction const&) = delete;
    virtual ~CLinearPrediction() = default;

    void Alloc(); // forgets everything
    // Fits the coefficients by Burg's method, in single precision. The order is limited to what the block and the model
    // allow.
    void BurgAlgorithm(float* pSamples, unsigned long uLength, int iOrder);
    // Learn fits the model to a block; iOrder 0: the model's own order. Predict continues the signal behind that block.
    void Learn(float* pSamples, unsigned long uLength, int iOrder = 0);
    void Predict(float* pOut, unsigned long uCount);

    float const* Coefficients() const { return m_vCoeffs.data(); } // the prediction-error filter: 1, a1, ...
    float const* Reflections() const { return m_vReflection.data(); }
    int ActiveOrder() const { return m_iActiveOrder; }

private:
    int Order(unsigned long uLength, int iOrder) const;

    int m_iOrder, m_iLength, m_iActiveOrder = 0;
    std::vector<float> m_vForward, m_vBackward, m_vCoeffs, m_vReflection, m_vHistory; // history: newest first
};
}
