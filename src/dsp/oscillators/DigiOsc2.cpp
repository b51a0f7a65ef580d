/*
 * Plays waves from reference-counted tables, with gliding wave position and a hard-sync effect.
 * The setting side and the audio thread each hold a count of their own, on m_pSet and m_pPlaying;
 * a small spin lock covers the moment in which m_pSet changes hands. Render first takes over the
 * table, then works out targets per control block for position and sync ratio, glides towards
 * them, and reads through a CWaveReader for the level that suits the pitch. What a block reaches
 * is kept as the start of the next one.
 */
#include "dsp/oscillators/DigiOsc2.h"
#include "dsp/oscillators/LaneGroup.h"
#include "dsp/oscillators/MorphShape.h"
#include "dsp/oscillators/RovuDuviGenerator.h"
#include <algorithm>
#include <map>
#include <mutex>
#include <thread>

inline namespace vxdsp {

CDigiOscWavetable* CDigiOsc2::CreateWavetable(const float* pSpectra, int iSpectra, int iHarmonics, int iOrder)
{
    const CRovuDuviDataSimple data(pSpectra, iSpectra, iHarmonics);
    return new CDigiOscWavetable(&data, iOrder, 0);
}

CDigiOscWavetable* CDigiOsc2::CreateWavetable(const CRovuDuviData* pData, int iOrder, int iHarmonicLimit)
{
    return new CDigiOscWavetable(pData, iOrder, iHarmonicLimit);
}

bool CDigiOsc2::DeleteWavetable(CDigiOscWavetable* pTable)
{
    // A table that is still counted isn't deleted, and false tells the caller to keep it and try
    // again later. Null counts as deleted.
    if (pTable && !pTable->CountIsZero())
        return false;
    delete pTable;
    return true;
}

CDigiOscWavetable* CDigiOsc2::DefaultTable(int iOrder)
{
    static std::mutex s_Mutex;
    static auto& s_Tables = *new std::map<int, CDigiOscWavetable*>; // never destroyed, like the tables in it
    const std::lock_guard<std::mutex> lock(s_Mutex);
    // The first request for an order enters a null pointer here. If creating the table throws, it
    // stays null and the next call tries again.
    CDigiOscWavetable*& pTable = s_Tables[iOrder];
    if (!pTable) {
        pTable = CRovuDuviGenerator::CreateDigiOsc2Wavetable(CRovuDuviGenerator::kBasic, iOrder);
        // This count is never given back, so DeleteWavetable refuses the shared tables.
        pTable->Retain();
    }
    return pTable;
}

CDigiOsc2::CDigiOsc2(CProcData& procData, int iOrder)
    : COscillator(procData), m_iOrder(iOrder), m_pDefault(DefaultTable(iOrder)), m_pSet(m_pDefault)
{
    SetBase(1.0f);
    m_pSet->Retain();
}

CDigiOsc2::~CDigiOsc2()
{
    // Both counts have to go, even if they are on the same table: each was taken separately.
    m_pSet->Release();
    if (m_pPlaying)
        m_pPlaying->ReleaseRT();
}

void CDigiOsc2::SetWavetable(CDigiOscWavetable* pTable)
{
    // A table of another order, or without waves, is replaced by the default like null is, so
    // m_pSet is never null.
    if (!pTable || pTable->Order() != m_iOrder || pTable->NumWaves() < 1)
        pTable = m_pDefault;
    if (pTable == m_pSet)
        return;
    // The new table is counted before the audio thread can see it, and the old one is released
    // only after it is out of reach. After the swap, pTable is the old table. If it is still
    // playing, the count of the audio thread keeps it alive until a later Render changes over.
    pTable->Retain();
    while (m_Lock.test_and_set(std::memory_order_acquire))
        std::this_thread::yield(); // the audio thread holds the lock for a few instructions
    std::swap(pTable, m_pSet);
    m_Lock.clear(std::memory_order_release);
    pTable->Release();
    m_lWave = std::min<long>(m_lWave, m_pSet->NumWaves() - 1);
}

// While the lock is held, SetWavetable can't release m_pSet, so that the audio thread can safely retain it too
void CDigiOsc2::TakeOverTable()
{
    // One attempt only: the audio thread must not wait for the other one. Until the next block it
    // goes on with m_pPlaying, which its own count protects.
    if (m_Lock.test_and_set(std::memory_order_acquire))
        return; // the table changes right now: the next block will do
    if (m_pSet != m_pPlaying) {
        m_pSet->RetainRT();
        if (m_pPlaying)
            m_pPlaying->ReleaseRT();
        m_pPlaying = m_pSet;
    }
    m_Lock.clear(std::memory_order_release);
}

void CDigiOsc2::SetWaveform(long lWave)
{
    if (lWave >= 0 && lWave < m_pSet->NumWaves())
        m_lWave = lWave;
}

void CDigiOsc2::SetModulation(long lIndex, float* pBuffer)
{
    switch (lIndex) {
    case 0: COscillator::SetModulation(0, pBuffer); break;
    case 1: m_pPositionMod = pBuffer; break;
    case 2: m_pShapeMod = pBuffer; break;
    case 3: m_pSyncMod = pBuffer; break;
    }
}

void CDigiOsc2::Start()
{
    GoToStartPhase();
    // The first block after a start begins at its targets instead of gliding there from the
    // previous note.
    m_fPosition = m_fRatio = kUnset;
}

void CDigiOsc2::OnSetPhase(float fPhase) { m_uPhase = PhaseToInt(AdvancePhase(fPhase)); }

void CDigiOsc2::Process(long lStride, long lCount, ICGen** ppOscs)
{
    // As in CDigiOsc, lCount is the offset of this voice when there is no list.
    if (!ppOscs)
        return Render(lStride, lCount);
    if (!GetUsed())
        return;
    for (long k = 0; k < lCount; ++k)
        static_cast<CDigiOsc2*>(ppOscs[k])->Render(lStride, k);
}

namespace {
// One level of a wavetable, by wave and 32-bit phase
class CWaveReader
{
public:
    // Takes orders from 1 to 31, as the shifts would be undefined otherwise. With order 9 the
    // shift is 23 and the mask 511. The initializer of m_fScale uses m_iShift, which has to be
    // declared before it.
    CWaveReader(const CDigiOscWavetable& table, int iLevel, bool bReversed)
        : m_Table(table), m_iLevel(iLevel), m_bReversed(bReversed), m_iShift(32 - table.Order()),
          m_uMask((1u << table.Order()) - 1), m_fScale(1.0f / float(1u << m_iShift))
    {}

    int Last() const { return m_Table.NumWaves() - 1; }
    const float* Wave(int iWave) const
    {
        // Callers may ask for the wave after the last one and get the last again. Reversal comes
        // after the limit: of 4 waves, index 0 is then wave 3.
        iWave = std::clamp(iWave, 0, Last());
        return m_Table.Wave(m_bReversed ? Last() - iWave : iWave, m_iLevel);
    }
    float operator()(const float* p, uint32_t u) const
    {
        // These levels are read without a repeated sample at the end, so the mask takes the
        // neighbour of the last sample back to 0.
        const uint32_t i = u >> m_iShift;
        return p[i] + Fraction(u) * (p[(i + 1) & m_uMask] - p[i]);
    }
    float operator()(const float* p, const float* q, float fFade, uint32_t u) const
    {
        const uint32_t i = u >> m_iShift, j = (i + 1) & m_uMask;
        const float f = p[i] + fFade * (q[i] - p[i]);
        return f + Fraction(u) * (p[j] + fFade * (q[j] - p[j]) - f);
    }

private:
    float Fraction(uint32_t u) const { return float(int32_t(u & ((1u << m_iShift) - 1))) * m_fScale; }

    const CDigiOscWavetable& m_Table;
    const int m_iLevel;
    const bool m_bReversed;
    const int m_iShift;
    const uint32_t m_uMask;
    const float m_fScale;
};
}

// Level of one reading of the synced wave, by its place in the cycle: it fades out where the wave starts again
static inline float SyncWindow(float fPlace)
{
    // t is 1 in the middle of the cycle, 0 at its ends and -1 half a cycle outside, which gives
    // levels of 1, 0.5 and 0. Places one cycle apart have opposite t, so without spreading their
    // levels add up to 1.
    const float x = std::clamp(fPlace, -0.5f, 1.5f), t = x < 0.5f ? 2.0f * x : 2.0f - 2.0f * x, t2 = t * t;
    return 0.5f + 0.5f * t * (1.5707964f + t2 * (-0.64159274f + t2 * 0.07079637f)); // about (1 + sin(pi t / 2)) / 2
}

static inline float SyncRatio(float fMod)
{
    // Modulation 0 gives ratio 1, where both branches meet. -1 gives 0.1, 1 gives 8, and the limit
    // of 3 gives 64.
    const float v = std::clamp(fMod + 1.0f, 0.0f, 4.0f);
    return v > 1.0f ? v * v * v : 0.9f * v + 0.1f;
}

void CDigiOsc2::Render(long lStride, long lOffset)
{
    if (!GetUsed())
        return;
    // Comes before the output is checked, so that a replaced table is let go even when nothing is
    // connected.
    TakeOverTable();
    if (!HasOutput() || !m_pPlaying)
        return;
    if (m_bAllowStepCalc)
        COscillator::Process(lStride, lOffset);

    const CDigiOscWavetable& table = *m_pPlaying;
    const long lFrames = m_pProcData.m_lFrames, lBlock = m_pProcData.m_lControlBlockSize;
    const float fLast = float(table.NumWaves() - 1);
    const float fSelected = std::min(float(m_lWave), fLast);
    const bool bMoves = m_pPositionMod || m_pSyncMod;
    float* pOut = m_pOutput + lOffset;
    uint32_t uPhase = m_uPhase;
    long j = lOffset;
    for (long lStart = 0; lStart < lFrames; lStart += lBlock, j += lStride) {
        const long lCount = std::min(lBlock, lFrames - lStart);
        const float fStep = std::clamp(m_pStepBuf[j], 0.0f, 0.5f);
        const uint32_t uStep = uint32_t(fStep * 0x1p32f);

        // Targets for the end of the block
        const float fPosition =
            m_pPositionMod ? std::clamp(fLast * m_pPositionMod[j] + fSelected, 0.0f, fLast) : fSelected;
        const float fRatio = m_pSyncMod ? SyncRatio(m_pSyncMod[j]) : 1.0f;
        // The old position may lie beyond the end of a smaller table. With neither position nor
        // sync modulation, a newly selected wave takes effect at once, without a glide.
        const float fFrom = !bMoves || m_fPosition == kUnset ? fPosition : std::min(m_fPosition, fLast);
        const float fRatioFrom = m_fRatio == kUnset ? fRatio : m_fRatio;
        const float fMove = (fPosition - fFrom) / float(lCount), fRatioMove = (fRatio - fRatioFrom) / float(lCount);
        m_fPosition = fPosition;
        m_fRatio = fRatio;

        // Here the levels gain harmonics upwards, unlike in CDigiOsc. Sync reads the wave faster
        // by its ratio, which lowers the limit: a step of 0.01 at ratio 8 allows at most 6
        // harmonics.
        int iLevel = table.NumLevels() - 1; // the most harmonics below Nyquist
        while (iLevel > 0 && fStep * std::max(fRatio, 1.0f) * float(CDigiOscWavetable::m_lHarmonics[iLevel]) >= 0.5f)
            --iLevel;
        const CWaveReader read(table, iLevel, m_eOrder == kReversed);

        const auto render = [&](auto&& wave) { // wave(i, phase): frame i of the block
            // The short way needs both ends of the glide at 1; otherwise the ratio still changes
            // within the block.
            if (fRatio == 1.0f && fRatioFrom == 1.0f) {
                for (long i = 0; i < lCount; ++i)
                    pOut[i * lStride] = wave(i, uPhase + uint32_t(i + 1) * uStep);
                return;
            }
            for (long i = 0; i < lCount; ++i) {
                // Where the cycle starts again, the two readings change roles, so the output
                // doesn't jump. The neighbour changes sides at place 0.5, where its level is 0 on
                // either side. A ratio above 1 narrows the windows.
                const double dPlace = double(uPhase + uint32_t(i + 1) * uStep) * 0x1p-32;
                // Place in the neighbouring cycle, which is cross-faded with this one
                const double dOther = dPlace > 0.5 ? dPlace - 1.0 : dPlace + 1.0;
                const float f = fRatioFrom + float(i + 1) * fRatioMove,
                            fSpread = f >= 1.0f ? 0.4f * (f - 1.0f) + 1.0f : 1.0f;
                pOut[i * lStride] = SyncWindow(float(dPlace) * fSpread) * wave(i, PhaseToInt(dPlace * f)) +
                                    SyncWindow(float(dOther) * fSpread) * wave(i, PhaseToInt(dOther * f));
            }
        };

        const CMorphShape shape(m_pShapeMod ? m_pShapeMod[j] : 0.0f);
        const float fFirst = fFrom + fMove;
        const int iFirst = int(fFirst), iEnd = int(fPosition);
        // Both ends sit on the same wave, so one table is enough.
        if (iFirst == iEnd && fFirst - float(iFirst) <= 0.0001f && fPosition - float(iEnd) <= 0.0001f) {
            const float* const p = read.Wave(iEnd);
            render([&](long, uint32_t u) { return read(p, u); });
        } else if (std::ceil(std::max(fFirst, fPosition)) - std::floor(std::min(fFirst, fPosition)) <= 2.0f) {
            render([&](long i, uint32_t u) { // scans through the waves in between
                // Rounding can carry the sum slightly past either end of the table.
                const float f = std::clamp(fFrom + float(i + 1) * fMove, 0.0f, fLast);
                const int iWave = int(f);
                return read(read.Wave(iWave), read.Wave(iWave + 1), shape(f - float(iWave)), u);
            });
        } else { // more than three waves: cross-fades the old sound with the new one
            const int iFrom = int(fFrom);
            const float* const aWaves[] = { read.Wave(iFrom), read.Wave(iFrom + 1), read.Wave(iEnd),
                                            read.Wave(iEnd + 1) };
            const float fFadeFrom = shape(fFrom - float(iFrom)), fFadeEnd = shape(fPosition - float(iEnd)),
                        fPart = 1.0f / float(lCount);
            render([&](long i, uint32_t u) {
                const float fOld = read(aWaves[0], aWaves[1], fFadeFrom, u),
                            fNew = read(aWaves[2], aWaves[3], fFadeEnd, u);
                // The weight reaches 1 on the last frame, so the next block continues from the new
                // position without a step.
                return fOld + float(i + 1) * fPart * (fNew - fOld);
            });
        }
        uPhase += uint32_t(lCount) * uStep;
        pOut += lCount * lStride;
    }
    m_uPhase = uPhase;
}
}
