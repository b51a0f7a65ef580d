/*
 * Fills, once at program start, the tables that getFreq multiplies: Hz of whole notes, and ratios
 * for the cents above them.
 */
#include "quasar/audio/signals/PitchFrequency.h"
#include "dsp/Units.h"
#include <cmath>

inline namespace vxdsp {

const QuasarFastMidiPitchFreqConverter::Tables QuasarFastMidiPitchFreqConverter::s_Tables;

QuasarFastMidiPitchFreqConverter::Tables::Tables()
{
    for (int n = 0; n < 200; ++n)
        m_aNotes[n] = float(HzOfNote(double(n)));
    for (int c = 0; c < 102; ++c)
        m_aCents[c] = float(std::exp2(c / 1200.0));
}
}
