#pragma once
#include "dsp/models/ModelRuntime.h"

inline namespace vxdsp {

// Separates a stereo mix at 44.1 kHz into six stems, which add up to the mix. Input [1, 2, 588800]; outputs "var_11707"
// and "var_11751", [1, 12, 1151, 1025]: real and imaginary parts of the stems' spectra, left and right each. Frames of
// 2048 samples under a symmetric Hann window, centred 512 apart.
//
// The stems are told apart by their spectra: whether a sound lasts in time (tones) or spreads over all frequencies
// (percussion), and from which direction it comes.
enum class EStem { Bass, Percussion, Ambience, Centre, Left, Right };

class CSeparationModel final : public MLModel
{
public:
    static constexpr long kSamples = 588800, kFrames = 1151, kBins = 1025, kStems = 6;
    bool Predict(MLArray const& input, MLPredictOptions const& options) override;
};

struct ke77nsfms3_8024
{
    static __KolxURL* URLOfModelInThisBundle(); // a new object, which the caller releases
};
}
