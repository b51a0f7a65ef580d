#pragma once
#include <initializer_list>
#include <map>
#include <memory>
#include <string>
#include <vector>

inline namespace vxdsp {

class __KolxURL;

// An array of floats with several dimensions, the last one contiguous
class MLArray
{
public:
    static std::unique_ptr<MLArray> Create(std::initializer_list<long> shape); // zeros; null without the memory

    std::vector<long> const& Shape() const { return m_vShape; }
    long Stride(size_t uDimension) const { return m_vStrides[uDimension]; } // in elements
    bool HasShape(std::initializer_list<long> shape) const { return m_vShape == std::vector<long>(shape); }
    float* Data() { return m_pData.get(); }
    float const* Data() const { return m_pData.get(); }
    long Count() const { return m_lCount; }

private:
    MLArray() = default;
    std::vector<long> m_vShape, m_vStrides;
    long m_lCount = 0;
    std::unique_ptr<float[]> m_pData;
};

struct MLModelConfig
{
    int m_iComputeUnits = 0; // no effect: all models here run on the processor
};
inline void setModelConfig(MLModelConfig&, bool, bool) {}

struct MLPredictOptions
{
    std::map<std::string, MLArray*> m_Outputs; // by name, where each output is written
};

// Computes output arrays from an input array, which takes its time. One thread at a time, never the audio thread.
class MLModel
{
public:
    virtual ~MLModel() = default;
    // Makes the library's model for a location; null when there is none
    static std::unique_ptr<MLModel> Load(__KolxURL const* pLocation, MLModelConfig const& config);
    // False: wrong arrays, or no memory
    virtual bool Predict(MLArray const& input, MLPredictOptions const& options) = 0;
};
}
