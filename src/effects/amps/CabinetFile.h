#pragma once
#include <vector>

inline namespace vxdsp {

// The loudspeaker cabinets: files in the library's bundle with impulse responses, measured by several microphones at
// several places. Cabinets have numbers from 1 to 31; 0 is no cabinet.
constexpr long kNumCabinets = 32;
enum class ECabinetGrid {
    Guitar,                                             // five places across the speaker at two distances
    Bass,                                               // as many places as the file has, at three distances
    OldGuitar, OldBass                                  // two places; no files: see OldCabinets
};
struct TCabinetResponse
{
    long m_lX, m_lZ; // place on the grid: 0 at the speaker's centre; distance: 0 is the nearest
    std::vector<float> m_vSamples;
};

struct TCabinetResponses
{
    long m_lNumX = 0, m_lNumZ = 0;
    std::vector<TCabinetResponse> m_vResponses; // at the rate asked for
};

// False, with the responses as they were, when there is no such file or microphone or the file is damaged
bool ReadCabinet(long lCabinet, long lMicrophone, ECabinetGrid eGrid, float fFs, TCabinetResponses& responses);
bool IsCabinetAvailable(long lCabinet);
}
