#pragma once

namespace QuasarAudioLib2 {

// A knob's value glides for 15 ms. Delays that fade to a new time wait until it arrives, or they would first fade to a
// time on the way
class KnobArrival
{
public:
    // Once a block. bNew: the knob's value isn't in use yet. True: it may be taken now
    bool HasArrived(bool bNew, int iFrames, float fSampleRate)
    {
        m_iWaits = bNew ? m_iWaits + iFrames : 0;
        return float(m_iWaits) > 0.016f * fSampleRate;
    }

private:
    int m_iWaits = 0; // frames
};

} // namespace QuasarAudioLib2
