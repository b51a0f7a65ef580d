#pragma once
#include "dsp/models/ModelRuntime.h"

// Takes a stereo mix at 44.1 kHz apart. Input [1, 2, 588800]; outputs "var_11707" and "var_11751", [1, 12, 1151, 1025]:
// real and imaginary parts of the spectra of six stems, left and right each. Frames of 2048 samples under a symmetric
// Hann window, centred 512 apart. The stems add up to the mix.
//
// They are told apart by how the spectrum lies: what lasts in time or spreads over all pitches, and from where it
// comes.
enum class EStem { Bass, Percussion, Ambience, Centre, Left, Right };

class CSeparationModel final : public MLModel
{
public:
    static constexpr long kSamples = 588800, kFrames = 1151, kBins = 1025, kStems = 6;
    bool Predict(MLArray const& input, MLPredictOptions const& options) override;
};

struct ke77nsfms3_8024
{
    static __KolxURL* URLOfModelInThisBundle(); // new
};
