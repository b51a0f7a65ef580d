/*
 * Zeroes whole blocks of samples, and turns a note into a key follow value by way of its frequency
 * in the preset's table.
 */
#include "quasar/audio/engine/EngineBlock.h"
#include "dsp/FastMath.h"
#include "quasar/PresetInterface.h"
#include <algorithm>

namespace QuasarAudioLib2 {

void ClearBlocks(float* p, int iBlocks) { std::fill_n(p, iBlocks * kQuasarBlock, 0.0f); }

float TunedKeyFollow(QuasarPresetInterface& preset, float fNote)
{
    const float* const pHz = preset.getNoteFrequencyTable();
    const float fIn = std::clamp(fNote, 0.0f, 127.0f);
    // At most 126, so that i + 1 stays at 127 or below: note 127 gives i = 126 and a fraction of
    // 1.
    const int i = std::min(int(fIn), 126);
    const float fHz = pHz[i] + (pHz[i + 1] - pHz[i]) * (fIn - float(i));
    // 440 Hz gives pitch 69 and so a result of 9 / 120 = 0.075.
    const float fPitch = 69.0f + 12.0f * ExactLog2(std::max(fHz, 1e-3f) / 440.0f);
    return (std::clamp(fPitch, 0.0f, 127.0f) - 60.0f) / 120.0f;
}
}
