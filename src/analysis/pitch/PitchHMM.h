#pragma once
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

inline namespace vxdsp {

// A hidden Markov model that finds the likeliest sequence of pitches from what a pitch network says of each frame: 360
// pitches, 20 cents apart from 32.7 Hz on. The tables of transitions are read once for the whole process; without them
// all transitions are equally likely.
constexpr uint32_t kNumPitches = 360;
float PitchOfBin(float fBin); // Hz

class CREPEHMM
{
public:
    using TTable = std::shared_ptr<std::vector<float> const>;

    static TTable InitFromFiles(unsigned uStates);        // logarithms, by destination and origin
    static TTable InitFromFilesForward(unsigned uStates); // probabilities; the last state is unvoiced
    // One row a line, numbers between commas; throws std::invalid_argument for an empty field
    static std::vector<float> ParseCSVString(std::string const& sText, unsigned uStates);

    CREPEHMM();
    // The likeliest pitches of every uStep-th frame. vConfidences has one value for each of these; unvoiced frames have
    // no influence.
    std::vector<uint32_t> ViterbiDirect(std::vector<float> const& vActivations, std::vector<float> const& vConfidences,
                                        unsigned uStep) const;
    // The same from the pitches that were observed, each with a weight
    std::vector<uint32_t> Viterbi(std::vector<uint32_t> const& vObserved, std::vector<float> const& vWeights) const;

private:
    struct TSteps;
    template <class F> std::vector<uint32_t> Decode(size_t uFrames, F&& observe) const;
    void Step(float const* pScores, float* pNext, uint16_t* pFrom) const;

    std::shared_ptr<TSteps const> m_pSteps;
};

// The same for a stream: the likeliest state of each frame as it comes
class PitchTrackerRTForwardPath
{
public:
    static constexpr uint32_t kUnvoiced = kNumPitches, kStates = kNumPitches + 1;

    PitchTrackerRTForwardPath();
    uint32_t HMMForwardPath(std::vector<float> const& vActivations, float fConfidence);
    void Reset() { m_bFirst = true; }

private:
    bool m_bFirst = true;
    CREPEHMM::TTable m_pTransitions;
    std::vector<float> m_vNow, m_vBefore;
};
}
