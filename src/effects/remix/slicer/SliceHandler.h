#pragma once
#include "effects/remix/slicer/Slice.h"

inline namespace vxdsp {

namespace Chopshop {

// Edits the slices of a pattern and keeps them valid: in order, each with some length, the first at 0, and with fades
// where the sound doesn't go on by itself. A slice that doesn't exist is ignored.
class SliceHandler
{
public:
    enum Param {
        InputTimeStart, InputTimeSlope, InputTimeCurve, OutputTime, Repetitions, VolumeStart, VolumeSlope, VolumeCurve,
        NumParams
    };

    explicit SliceHandler(std::vector<Slice>& vSlices) : m_vSlices(vSlices) {}

    int NumSlices() const { return int(m_vSlices.size()); }
    double Value(Param eParam, int iSlice) const;
    void SetValue(Param eParam, int iSlice, double dValue); // an output time stays between those of the neighbours
    void SetNumSlices(int iSlices);                         // spread evenly
    bool SplitSlice(double dPhase); // false: the slice there is too short, or there are 32 slices
    bool MergeSlice(int iSlice);    // into the one before it
    bool Repair();                  // makes any list valid; true: it held slices without a length, which nobody heard

private:
    void UpdateDiscontinuity();
    std::vector<Slice>& m_vSlices;
};

inline double EndOf(std::vector<Slice> const& vSlices, size_t uSlice)
{
    return uSlice + 1 < vSlices.size() ? vSlices[uSlice + 1].m_dOutputTime : 1.0;
}

// What editors draw of a slice, from 0 to 1: 800 points for a whole loop. Slices have no filter and no pan of their
// own yet, which stand in the middle.
enum class EGraph { InputTime, Repetitions, Volume, Filter, Pan };
std::vector<float> MakeGraph(std::vector<Slice> const& vSlices, size_t uSlice, EGraph eGraph);
}
}
