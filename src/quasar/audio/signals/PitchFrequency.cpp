#include "quasar/audio/signals/PitchFrequency.h"
#include <cmath>

const QuasarFastMidiPitchFreqConverter::Tables QuasarFastMidiPitchFreqConverter::s_Tables;

QuasarFastMidiPitchFreqConverter::Tables::Tables()
{
    for (int n = 0; n < 200; ++n)
        m_aNotes[n] = float(440 * std::exp2((n - 69) / 12.0));
    for (int c = 0; c < 102; ++c)
        m_aCents[c] = float(std::exp2(c / 1200.0));
}
