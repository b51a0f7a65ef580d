#pragma once

namespace QuasarAudioLib2 {

// What all filter models have in common. Setters store; the next block takes over, mostly in a glide across it. One
// object belongs to one thread.
class KAFilter
{
public:
    virtual ~KAFilter() = default;

    virtual void clearHistory() = 0;                // forgets the signal and takes the settings at once
    virtual void setMode(unsigned int mode) = 0;    // the response; each model numbers its own
    virtual void setSampleRate(float fs) = 0;       // at which process runs; before the cutoff
    virtual void setCutoff(float note) = 0;         // 69 is 440 Hz, 12 an octave
    virtual void setResonance(float resonance) = 0; // 0 to 1
    virtual void setDrive(float drive) = 0;         // a bandwidth, an input gain, a level, as the model has it

    virtual void process(float* buffer, int n) = 0; // in place
    // Two channels, the second through the partner, which is another object of the same model
    virtual void process2(float* a, float* b, int n, KAFilter* partner)
    {
        process(a, n);
        partner->process(b, n);
    }

    int m_model = 0; // the code under which the multimode filter keeps it
};

} // namespace QuasarAudioLib2
