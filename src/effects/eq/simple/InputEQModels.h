#pragma once
#include <span>
#include <string_view>

inline namespace vxdsp {

struct TInputBand
{
    int m_iBand;
    float m_fHz, m_fQ, m_fGain; // dB
};
// The correction for one input of one kind of device
struct TInputModel
{
    long m_lID; // hosts know it by this number
    char const *m_pName, *m_pShortName;
    TInputBand m_aBands[6]; // unused ones have a frequency of 0
};
std::span<TInputModel const> InputModels();

// The models for a device's inputs; flat ones where it is not known
struct TInputsOfDevice
{
    long m_lMic = 1, m_lLine = 1;
};
TInputsOfDevice InputModelsOfDevice(std::string_view sDevice);
}
