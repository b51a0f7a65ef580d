#pragma once
#include <string>
#include <vector>

// A sound in memory, one vector a channel
struct TSound
{
    double m_dRate = 48000.0;
    std::vector<std::vector<float>> m_vChannels;
    long Frames() const { return m_vChannels.empty() ? 0 : long(m_vChannels[0].size()); }
};

TSound ReadSound(const std::string& sPath); // throws TFailure
// 32-bit float WAV. The file appears whole or not at all. Throws TFailure.
void WriteSound(const std::string& sPath, const TSound& sound);

std::string ReadWholeFile(const std::string& sPath);
void WriteWholeFile(const std::string& sPath, const std::string& sContent);
