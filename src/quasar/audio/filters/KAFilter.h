#pragma once

namespace QuasarAudioLib2 {

// The interface of all filter models. Setters only store a value: the next block applies it, mostly with a glide. But
// setSampleRate may also forget the signal. Each object belongs to one thread.
class KAFilter
{
public:
    virtual ~KAFilter() = default;

    virtual void clearHistory() = 0;                // forgets the signal and takes the settings at once
    virtual void setMode(unsigned int mode) = 0;    // the response; each model numbers its own
    virtual void setSampleRate(float fs) = 0;       // at which the filter runs; set it before the cutoff
    virtual void setCutoff(float note) = 0;         // 69 is 440 Hz, 12 an octave
    virtual void setResonance(float resonance) = 0; // 0 to 1
    virtual void setDrive(float drive) = 0;         // depends on the model, for example an input gain

    virtual void process(float* buffer, int n) = 0; // in place
    // Two channels, the second through the partner, which is another object of the same model
    virtual void process2(float* a, float* b, int n, KAFilter* partner)
    {
        process(a, n);
        partner->process(b, n);
    }

    int m_model = 0; // its number in the multimode filter
};

} // namespace QuasarAudioLib2
