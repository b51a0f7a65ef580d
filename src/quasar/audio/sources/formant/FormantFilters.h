#pragma once

namespace QuasarAudioLib2 {

// Gains that take the formants of recorded sounds away, and such that put formants in: 1024 of them, the first for
// 21.5 Hz and the last for 22050 Hz. They hold for a frame of the recording. Audio thread only.
class FormantFilters
{
public:
    virtual ~FormantFilters() = default;

    virtual int getMaxWeightSource() = 0; // of the sources whose formants are morphed
    virtual int getFrameOffset(int iSource) = 0;
    // Null: none. Those that take away have to be asked for first
    virtual float* getInverseFilterAtFrame(int iSource, int iFrame) = 0;
    virtual float* getSynthFilterAtFrame(int iSource, int iFrame) = 0;
};
}
