#pragma once

inline namespace vxdsp {

// Sound that engines read from any place, on the audio thread as well
class CAudioDataProvider
{
public:
    virtual ~CAudioDataProvider() = default;
    virtual unsigned numFrames() const = 0;
    virtual double samplerate() const = 0;
    virtual unsigned numChannels() const = 0;
    virtual void SetReverseRead(bool) {} // only for sources that ignore read's bReverse
    // ppTo: one buffer for each of uChannels; null: a stream from disk only reads ahead. bReverse: uStart counts from
    // the end, and the last frame comes first. Behind the end there is silence; false: nothing was read. Some
    // sources write a transient that they know of to puTransient.
    virtual bool read(float** ppTo, unsigned uChannels, unsigned uStart, unsigned uFrames, bool bReverse, bool b,
                      unsigned* puTransient) = 0;
    bool read(float** ppTo, unsigned uChannels, unsigned uStart, unsigned uFrames)
    {
        return read(ppTo, uChannels, uStart, uFrames, false, false, nullptr);
    }
};
}
