#pragma once

namespace QuasarAudioLib2 {

// Filters for one frame of a recording. Inverse filters take the formants of recorded sounds out, synthesis filters put
// formants in. Each has 1024 gains, 21.5 Hz apart, the first for 0 Hz. Audio thread only.
class FormantFilters
{
public:
    virtual ~FormantFilters() = default;

    virtual int getMaxWeightSource() = 0; // of the sources whose formants are morphed
    virtual int getFrameOffset(int iSource) = 0;
    // Null: none. The frame's inverse filter has to be asked for before the synthesis filter
    virtual float* getInverseFilterAtFrame(int iSource, int iFrame) = 0;
    virtual float* getSynthFilterAtFrame(int iSource, int iFrame) = 0;
};
}
