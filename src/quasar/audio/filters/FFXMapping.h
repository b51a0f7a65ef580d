#pragma once
#include <cmath>

namespace QuasarAudioLib2 {

// Curves from a control's position, 0 to 1, to a value and back. For callers outside the library.
class FFXMapping
{
public:
    FFXMapping(float min, float max) : m_min(min), m_max(max) {}
    virtual ~FFXMapping() = default;
    virtual float map(float x) const = 0;
    virtual float unmap(float v) const = 0;

protected:
    float Line(float x) const { return m_min * (1.0f - x) + m_max * x; }
    float m_min, m_max;
};

class FFXMappingLinear final : public FFXMapping
{
public:
    using FFXMapping::FFXMapping;
    float map(float x) const override { return Line(x); }
    float unmap(float v) const override { return (v - m_min) / (m_max - m_min); }
};

class FFXMappingExpon final : public FFXMapping // the minimum is above 0
{
public:
    using FFXMapping::FFXMapping;
    float map(float x) const override { return m_min * std::pow(m_max / m_min, x); }
    float unmap(float v) const override { return std::log(v / m_min) / std::log(m_max / m_min); }
};

class FFXMappingPower final : public FFXMapping // minimum and maximum are those before the power
{
public:
    FFXMappingPower(float min, float max, float exponent) : FFXMapping(min, max), m_exponent(exponent) {}
    float map(float x) const override { return std::pow(Line(x), m_exponent); }
    float unmap(float v) const override { return (std::pow(v, 1.0f / m_exponent) - m_min) / (m_max - m_min); }

private:
    float m_exponent;
};

} // namespace QuasarAudioLib2
