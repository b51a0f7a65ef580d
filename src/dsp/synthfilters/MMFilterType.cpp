/*
 * Holds what all filter models share: the table of cutoff gains and the choice of the function
 * that makes a model. The constructor fetches a table from CutoffLUT, which builds it on first
 * demand and then hands the same one to each filter with an equal key. GetLUTFreq later reads it
 * without a lock, as a finished table does not change.
 */
#include "dsp/synthfilters/MMFilterType.h"
#include "dsp/Units.h"
#include "platform/Forever.h"
#include <algorithm>
#include <cmath>
#include <map>
#include <mutex>
#include <tuple>

inline namespace vxdsp {

// Tables live until the process ends: a rate, a range and a mapping (notes have no range) each have one
static std::shared_ptr<const float[]> CutoffLUT(float fFs, float fFreqMin, float fFreqMax, bool bNotes)
{
    using TKey = std::tuple<float, float, float, bool>;
    static std::mutex s_Mutex;
    static TForever<std::map<TKey, std::shared_ptr<const float[]>>> s_Tables;

    const std::lock_guard<std::mutex> lock(s_Mutex);
    // The range is zeroed in the key for notes because it has no influence there, so filters with
    // different ranges share a table. The lock is held until the new table is stored, so two
    // threads cannot build the same one.
    auto& pTable = (*s_Tables)[bNotes ? TKey(fFs, 0.0f, 0.0f, true) : TKey(fFs, fFreqMin, fFreqMax, false)];
    if (pTable)
        return pTable;
    constexpr long kLast = CMMFilterType::kLUTSize - 2;
    std::shared_ptr<float[]> pNew(new float[CMMFilterType::kLUTSize]);
    for (long i = 0; i <= kLast; ++i) {
        const double x = double(i) / double(kLast);
        const double dFreq =
            bNotes ? HzOfNote(NoteOfCutoff(x)) : double(fFreqMin) * std::pow(double(fFreqMax) / double(fFreqMin), x);
        // The tangent grows without bound towards half the sample rate, so the frequency stops at
        // 0.48 of the rate, which is 23040 Hz at 48 kHz.
        pNew[i] = float(std::tan(M_PI * std::min(dFreq / double(fFs), 0.48)));
    }
    pNew[kLast + 1] = pNew[kLast]; // interpolation reads one entry further
    return pTable = pNew;
}

// The compatibility mode picks the table here, once; SetCompatMode of this class stores a number
// and leaves the table as it is.
CMMFilterType::CMMFilterType(CProcData& procData, long lChannels, float fFreqMin, float fFreqMax, bool bLinearCutoff,
                             long lCompatMode)
    : CGen(procData), m_lCompatMode(lCompatMode), m_pfIn{ m_pNullBuf, m_pNullBuf }, m_pfOut{ m_pDummyBuf, m_pDummyBuf },
      m_lNumChannels(lChannels), m_fLogFreqRatio(std::log10(fFreqMax / fFreqMin)), m_fFreqMin(fFreqMin),
      m_fFreqMax(fFreqMax), m_bLinearCutoff(bLinearCutoff),
      m_pCutoffLUT(CutoffLUT(procData.m_fFs, fFreqMin, fFreqMax, lCompatMode != 0)), m_pfCutoffLUT(m_pCutoffLUT.get())
{}

CMMFilterType* CMMFilterType::createFilter(Type eType, CProcData& procData, long lChannels, float fFreqMin,
                                           float fFreqMax, bool bLinearCutoff, long lCompatMode)
{
    // Indexed by Type, so the order must be that of the enum.
    static constexpr decltype(&NewFilterModelBee) kModels[kNumTypes] = {
        NewFilterModelBee,       NewFilterModelOTA,          NewFilterModelLadder,
        NewFilterModelMS20,      NewFilterModelBiquad,       NewFilterModelSteep,
        NewFilterModelComb,      NewFilterModelWaveShaper,   NewFilterModelQuasarWaveShaper,
        NewFilterModelRingMod,   NewFilterModelBandPassPair, NewFilterModelDownsample,
        NewFilterModelFM,        NewFilterModelFourPole,     NewFilterModelStateVariable,
        NewFilterModelCompressor
    };
    if (eType >= kNumTypes)
        return nullptr;
    return kModels[eType]({ procData, lChannels, fFreqMin, fFreqMax, bLinearCutoff, lCompatMode });
}

bool isNormal(float f) { return std::isnormal(f); }
}
