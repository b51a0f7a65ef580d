#pragma once
#include "quasar/audio/samples/FileIO.h"
#include <vector>

namespace QuasarAudioLib2 {

// Numbers of a few bits each, packed without gaps: how analysis files keep partials and spectra.
// Has its work memory, so one object serves a whole file.
class CPackedValues
{
public:
    // Values from 0, or from -fRange if signed, to fRange; those beyond are limited
    void Write(FileIO& io, float const* pValues, int iCount, int iBits, float fRange, bool bSigned = false);
    bool Read(FileIO& io, float* pValues, int iCount, int iBits, float fRange, bool bSigned = false);

    // A partial's points: levels, frequency deviations and pans
    void WritePartial(FileIO& io, int iCount, float const* pAmps, float const* pFreqs, float const* pPans, bool bNoPan);
    bool ReadPartial(FileIO& io, int iCount, float* pAmps, float* pFreqs, float* pPans);

    // A quarter of a frame's bins, lowest first, with its loudest level and that of the quarter below: quiet ones get
    // fewer bits. Frequencies (0 to 1) are null in frames that have none; phases go from 0 to 2.
    void WriteBins(FileIO& io, int iQuarter, float fMax, float fMaxBelow, int iCount, float const* pAmps,
                   float const* pFreqs, float const* pPhases, bool bCompact);
    bool ReadBins(FileIO& io, int iCount, float* pAmps, float* pFreqs, float* pPhases); // null: the file has none

private:
    std::vector<uint32_t> m_vInts;
    std::vector<uint8_t> m_vBytes;
};
}
