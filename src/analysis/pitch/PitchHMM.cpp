/*
 * Finds the likeliest sequence of pitches, for a whole recording with the Viterbi algorithm or
 * frame by frame with the forward algorithm. The recording's decoder adds logarithms and the
 * stream multiplies probabilities, so each has its own table of transitions. ViterbiDirect and
 * Viterbi differ in how they score a frame; Decode does the rest, calling Step for each frame
 * after the first and then following the stored origins backwards. The stream keeps its state
 * between calls, so its frames have to come in order.
 */
#include "analysis/pitch/PitchHMM.h"
#include "framework/BundleTools.h"
#include "platform/Bundles.h"
#include "platform/Forever.h"
#include "platform/Lanes.h"
#include "platform/SystemServices.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <charconv>
#include <cmath>
#include <stdexcept>

inline namespace vxdsp {

float PitchOfBin(float fBin) { return 32.7f * std::exp2(fBin / 60.0f); }

std::vector<float> CREPEHMM::ParseCSVString(std::string const& sText, unsigned uStates)
{
    std::vector<float> v;
    v.reserve(size_t(uStates) * uStates);
    // Only text that a line feed ends counts as a row. A comma right before the line feed leaves
    // an empty field, which throws.
    for (size_t uLine = 0, uEnd; (uEnd = sText.find('\n', uLine)) != std::string::npos; uLine = uEnd + 1) {
        for (size_t u = uLine; u <= uEnd;) {
            const size_t uComma = std::min(sText.find(',', u), uEnd);
            // std::from_chars does not skip blanks itself. The limit at uComma keeps a blank field
            // from taking the number of the next one.
            char const* const pField = sText.data() + std::min(sText.find_first_not_of(" \t", u), uComma);
            float f;
            if (std::from_chars(pField, sText.data() + uComma, f).ec != std::errc())
                throw std::invalid_argument("pitch table: a field without a number");
            v.push_back(f);
            u = uComma + 1;
        }
        if (sText.size() - uEnd <= 10) // a last line that is no row
            break;
    }
    return v;
}

static CREPEHMM::TTable LoadTable(char const* pName, unsigned uStates, float fFlat)
{
    const size_t uValues = size_t(uStates) * uStates;
    CFileRef file;
    if (SetFileRefToDataFileInBundle(file, pName, "csv", nullptr)) {
        const std::vector<unsigned char> vText = ReadWholeFile(file);
        std::vector<float> v = CREPEHMM::ParseCSVString({ vText.begin(), vText.end() }, uStates);
        // Users index the full square, so a shorter table gives way to a flat one that prefers no
        // transition.
        if (v.size() >= uValues)
            return std::make_shared<std::vector<float> const>(std::move(v));
    }
    if (!LibraryFilesAreMissed())
        SystemLog(1, "%s.csv is missing or too short", pName);
    return std::make_shared<std::vector<float> const>(uValues, fFlat);
}

CREPEHMM::TTable CREPEHMM::InitFromFiles(unsigned uStates)
{
    // The flat value is the logarithm of 1/n, about -5.89 for 360 states. Only the first call
    // loads the table, so callers have to agree on uStates.
    static const TForever s_pTable = LoadTable("logTransProbT", uStates, -std::log(float(uStates)));
    return *s_pTable;
}
CREPEHMM::TTable CREPEHMM::InitFromFilesForward(unsigned uStates)
{
    static const TForever s_pTable = LoadTable("forwardTransProb", uStates, 1.0f / float(uStates));
    return *s_pTable;
}

// The table by origin and destination, and each origin's likeliest and unlikeliest step
struct CREPEHMM::TSteps
{
    explicit TSteps(std::vector<float> const& vByDestination) : m_vRows(kNumPitches * kNumPitches)
    {
        // Transposed, the steps out of one origin lie side by side, as the vectors in Step need
        // them.
        for (size_t i = 0; i < kNumPitches; ++i) {
            float* const pRow = m_vRows.data() + i * kNumPitches;
            for (size_t j = 0; j < kNumPitches; ++j)
                pRow[j] = vByDestination[j * kNumPitches + i];
            m_aMost[i] = Vec::MaxValue(pRow, kNumPitches);
            m_aLeast[i] = Vec::MinValue(pRow, kNumPitches);
        }
    }
    std::vector<float> m_vRows;
    float m_aMost[kNumPitches], m_aLeast[kNumPitches];
};

CREPEHMM::CREPEHMM()
{
    static const TForever s_pSteps = std::make_shared<TSteps const>(*InitFromFiles(kNumPitches));
    m_pSteps = *s_pSteps;
}

// One step of the Viterbi algorithm: the best origin of every pitch, from the scores of all. An origin is skipped when
// its likeliest transition scores no better than the unlikeliest one of the top origin: with a clear pitch that holds
// for nearly all.
void CREPEHMM::Step(float const* pScores, float* pNext, uint16_t* pFrom) const
{
    constexpr size_t n = kNumPitches, kLanes = 8;
    static_assert(n % kLanes == 0);
    const size_t uTop = Vec::MaxIndex(pScores, n);
    // The top origin alone gives each pitch at least this score. With a score of -2 and a least
    // step of -12 that is -14; an origin at -9 whose best step is -5.5 reaches only -14.5 and can
    // win nowhere.
    const float fEnough = pScores[uTop] + m_pSteps->m_aLeast[uTop];
    alignas(32) int32_t aFrom[n];
    std::fill_n(aFrom, n, int32_t(uTop));
    Vec::AddScalar(m_pSteps->m_vRows.data() + uTop * n, pScores[uTop], pNext, n);
    for (size_t i = 0; i < n; ++i) {
        if (pScores[i] + m_pSteps->m_aMost[i] <= fEnough || i == uTop)
            continue;
        float const* const pRow = m_pSteps->m_vRows.data() + i * n;
        const TInt8 vOrigin = TInt8{} + int32_t(i);
        for (size_t j = 0; j < n; j += kLanes) {
            const TFloat8 v = Load8(pRow + j) + pScores[i], vBest = Load8(pNext + j);
            TInt8& vFrom = *reinterpret_cast<TInt8*>(aFrom + j);
            Store8(pNext + j, v > vBest ? v : vBest);
            // The strict comparison keeps the earlier origin in a tie. vBest was loaded before the
            // store, so score and origin follow the same decision.
            vFrom = v > vBest ? vOrigin : vFrom;
        }
    }
    std::copy_n(aFrom, n, pFrom);
}

// observe(t, p) writes the log-likelihood of each pitch in frame t. It is added before the transition, not after it,
// which makes the path one frame late; the last loop corrects that.
template <class F> std::vector<uint32_t> CREPEHMM::Decode(size_t uFrames, F&& observe) const
{
    if (uFrames == 0)
        return {};
    constexpr size_t n = kNumPitches;
    std::vector<float> vScores(n), vNext(n), vObserved(n);
    std::vector<uint16_t> vFrom(uFrames * n);
    observe(0, vScores.data());
    for (float& f : vScores)
        f -= std::log(float(n));
    for (size_t t = 1; t < uFrames; ++t) {
        observe(t, vObserved.data());
        Vec::Add(vScores.data(), vObserved.data(), vObserved.data(), n);
        // Row t tells, for each pitch after the step, which pitch frame t had. Row 0 is not used.
        Step(vObserved.data(), vNext.data(), vFrom.data() + t * n);
        vScores.swap(vNext);
    }
    std::vector<uint32_t> vPath(uFrames);
    size_t uState = size_t(std::max_element(vScores.begin(), vScores.end()) - vScores.begin());
    for (size_t t = uFrames - 1; t > 0; --t)
        vPath[t] = uint32_t(uState = vFrom[t * n + uState]); // before the transition: the pitch of frame t
    // No transition lies between frames 0 and 1, so they share a pitch. A single frame takes its
    // own best one.
    vPath[0] = uFrames > 1 ? vPath[1] : uint32_t(uState);
    return vPath;
}

std::vector<uint32_t> CREPEHMM::ViterbiDirect(std::vector<float> const& vActivations,
                                              std::vector<float> const& vConfidences, unsigned uStep) const
{
    const size_t uFrames = vActivations.size() / kNumPitches / std::max(uStep, 1u);
    return Decode(uFrames, [&](size_t t, float* p) {
        // The first frame counts as voiced whatever its confidence, and a frame without a
        // confidence as unvoiced. Equal values for all pitches leave the order of the scores
        // alone; 1e-7 keeps the logarithm of a zero activation finite.
        const bool bVoiced = t == 0 || (t < vConfidences.size() && vConfidences[t] > 0.2f);
        float const* const pFrame = vActivations.data() + t * uStep * kNumPitches;
        for (size_t i = 0; i < kNumPitches; ++i)
            p[i] = std::log(bVoiced ? pFrame[i] + 1e-7f : 1.0f / float(kNumPitches));
    });
}

std::vector<uint32_t> CREPEHMM::Viterbi(std::vector<uint32_t> const& vObserved,
                                        std::vector<float> const& vWeights) const
{
    return Decode(vObserved.size(), [&](size_t t, float* p) {
        const float fWeight = t == 0 ? 1.0f : t < vWeights.size() ? vWeights[t] : 0.0f;
        // The observed pitch gets 0.1025 and the other 359 get 0.0025 each, together 1. At weight
        // 1 it leads by ln 41, about 3.71, at 0.5 by half of that, and at 0 the frame has no say.
        // An observation from 360 on favours no pitch.
        std::fill_n(p, kNumPitches, fWeight * std::log(0.0025f));
        if (vObserved[t] < kNumPitches)
            p[vObserved[t]] = fWeight * std::log(0.1025f);
    });
}

PitchTrackerRTForwardPath::PitchTrackerRTForwardPath()
    : m_pTransitions(CREPEHMM::InitFromFilesForward(kStates)), m_vNow(kStates), m_vBefore(kStates)
{}

uint32_t PitchTrackerRTForwardPath::HMMForwardPath(std::vector<float> const& vActivations, float fConfidence)
{
    float fMax = 0.0f;
    for (size_t i = 0; i < kStates; ++i) {
        const float fReached = m_bFirst ? 1.0f / float(kNumPitches)
                                        : Vec::Dot(m_pTransitions->data() + i * kStates, m_vBefore.data(), kStates);
        // The unvoiced state has no activation and is judged by the confidence instead: 0.9 gives
        // it 0.05, 0 gives it 0.5.
        const float f = fReached * (i < kNumPitches ? vActivations[i] : 0.5f * (1.0f - fConfidence));
        m_vNow[i] = std::isfinite(f) ? f : 0.0f;
        fMax = std::max(fMax, m_vNow[i]);
    }
    m_bFirst = false;
    const auto uBest = uint32_t(Vec::MaxIndex(m_vNow.data(), kStates));
    // The products shrink from frame to frame, so they are scaled to a peak near 1 before the next
    // one uses them. Reset can leave them as they are, because a first frame does not read them.
    Vec::Scale(m_vNow.data(), 1.0f / (fMax + 1e-7f), m_vBefore.data(), kStates);
    return uBest;
}
}
