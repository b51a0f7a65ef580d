#pragma once

// Sound that engines read from any place, on the audio thread as well
class CAudioDataProvider
{
public:
    virtual ~CAudioDataProvider() = default;
    virtual unsigned numFrames() const = 0;
    virtual double samplerate() const = 0;
    virtual unsigned numChannels() const = 0;
    virtual void SetReverseRead(bool bReverse) {} // of streams that decide it themselves
    // One buffer for each of the channels asked for. Reversed, the start counts from the end, and the frames come last
    // one first. What lies behind the end is silence; false when all of it does. Some tell a transient that they know
    // of.
    virtual bool read(float** ppTo, unsigned uChannels, unsigned uStart, unsigned uFrames, bool bReverse, bool b,
                      unsigned* puTransient) = 0;
    bool read(float** ppTo, unsigned uChannels, unsigned uStart, unsigned uFrames)
    {
        return read(ppTo, uChannels, uStart, uFrames, false, false, nullptr);
    }
};
