#include "dsp/oscillators/DigiOsc.h"
#include "dsp/oscillators/LaneGroup.h"
#include "dsp/oscillators/MorphShape.h"
#include "dsp/oscillators/RovuDuviGenerator.h"
#include "platform/Convert.h"
#include "platform/Memory.h"
#include "platform/VectorDSP.h"
#include <new>

static constexpr long kWaveSize = CDigiOsc::kLevels * CDigiOsc::kSamples;
static constexpr int kHarmonics[CDigiOsc::kLevels] = {
    128, 96, 64, 48, 32, 24, 16, 12, 8, 6, 4, 3, 2, 1
}; // of a level

float* CDigiOsc::CreateWavetable(const float* pSpectra, int iWaves, int iHarmonics)
{
    CAlignedBuffer<float> vSines(size_t(kHarmonics[0] * kSamples)), vSum(kSamples);
    for (long n = 0; n < kHarmonics[0]; ++n)
        for (long i = 0; i < kSamples; ++i)
            vSines[size_t(n * kSamples + i)] = float(std::sin(2.0 * M_PI * double((n + 1) * i % kSamples) / kSamples));

    const size_t uBytes = size_t(std::max(iWaves, 0)) * kWaveSize * sizeof(float);
    float* const pTable = static_cast<float*>(std::aligned_alloc(64, std::max<size_t>(uBytes, 64)));
    if (!pTable)
        throw std::bad_alloc();
    for (int w = 0; w < iWaves; ++w, pSpectra += iHarmonics) {
        vSum.Clear();
        int n = 0;
        for (long lLevel = kLevels - 1; lLevel >= 0; --lLevel) {
            for (; n < std::min(kHarmonics[lLevel], iHarmonics); ++n)
                if (pSpectra[n] != 0.0f)
                    Vec::ScaleAdd(&vSines[size_t(n * kSamples)], pSpectra[n], vSum.data(), vSum.data(), kSamples);
            Vec::Copy(vSum.data(), pTable + w * kWaveSize + lLevel * kSamples, kSamples);
        }
    }
    return pTable;
}

void CDigiOsc::DeleteWavetable(float* pTable) { std::free(pTable); }

const float* CDigiOsc::DefaultTable()
{
    static const float* const s_pTable = CRovuDuviGenerator::CreateDigiOsc1Wavetable(CRovuDuviGenerator::kBasic);
    return s_pTable;
}

CDigiOsc::CDigiOsc(CProcData& procData)
    : COscillator(procData), m_Set{ DefaultTable(), CRovuDuviGenerator::kBasicWaves }, m_Table(m_Set)
{
    SetBase(1.0f);
}

void CDigiOsc::SetWavetable(const float* pTable, long lWaves)
{
    m_Set = pTable && lWaves > 0 ? TTable{ pTable, lWaves } : TTable{ DefaultTable(), CRovuDuviGenerator::kBasicWaves };
    m_lWave = std::min<long>(m_lWave, m_Set.m_lWaves - 1);
    m_Table.Publish(m_Set);
}

void CDigiOsc::SetWaveform(long lWave)
{
    if (lWave >= 0 && lWave < m_Set.m_lWaves)
        m_lWave = lWave;
}

void CDigiOsc::SetModulation(long lIndex, float* pBuffer)
{
    switch (lIndex) {
    case 0: COscillator::SetModulation(0, pBuffer); break;
    case 1: m_pPositionMod = pBuffer; break;
    case 2: m_pShapeMod = pBuffer; break;
    }
}

void CDigiOsc::Reset() { RandomizePhase(0.05f); }

void CDigiOsc::Start() { GoToStartPhase(); }

void CDigiOsc::OnSetPhase(float fPhase) { m_uPhase = PhaseToInt(AdvancePhase(fPhase)); }

void CDigiOsc::TickleMemory() { TickleMemoryRange(m_Set.m_pWaves, size_t(m_Set.m_lWaves * kWaveSize) * sizeof(float)); }

void CDigiOsc::Process()
{
    if (GetUsed() && HasOutput())
        Render(1, 0);
}

void CDigiOsc::Process(long lStride, long lCount, ICGen** ppOscs)
{
    if (!GetUsed() || !HasOutput())
        return;
    if (!ppOscs)
        return Render(lStride, lCount);
    for (long k = 0; k < lCount; ++k)
        static_cast<CDigiOsc*>(ppOscs[k])->Process(lStride, k, nullptr);
}

void CDigiOsc::Render(long lStride, long lOffset)
{
    if (m_bAllowStepCalc)
        COscillator::Process(lStride, lOffset);
    const TTable table = m_Table.Latest();
    const long lFrames = m_pProcData.m_lFrames, lBlock = m_pProcData.m_lControlBlockSize, lLast = table.m_lWaves - 1;
    const long lSelected = std::min<long>(m_lWave, lLast);
    float* pOut = m_pOutput + lOffset;
    uint32_t uPhase = m_uPhase;
    long j = lOffset;
    for (long lStart = 0; lStart < lFrames; lStart += lBlock, j += lStride) {
        const long lCount = std::min(lBlock, lFrames - lStart);
        const float fStep = std::clamp(m_pStepBuf[j], 0.0f, 0.5f);
        const uint32_t uStep = uint32_t(fStep * 0x1p32f);
        long lLevel = 0; // the most harmonics below half the sample rate
        while (lLevel < kLevels - 1 && fStep * float(kHarmonics[lLevel]) >= 0.5f)
            ++lLevel;
        const float* const pLevel = table.m_pWaves + lLevel * kSamples;

        const auto render = [&](auto&& wave) {
            for (long i = 0; i < lCount; ++i) {
                const uint32_t u = uPhase + uint32_t(i + 1) * uStep;
                const uint32_t uIndex = u >> 23;
                pOut[i * lStride] =
                    wave(uIndex, (uIndex + 1) & (kSamples - 1), float(int32_t(u & 0x7FFFFF)) * 0x1p-23f);
            }
        };
        const float fPosition = m_pPositionMod ? float(lLast) * m_pPositionMod[j] + float(lSelected) : 0.0f;
        const long lFirst = !m_pPositionMod ? lSelected : std::clamp<long>(ToInt64(std::floor(fPosition)), 0, lLast);
        const float* const p = pLevel + lFirst * kWaveSize;
        if (!m_pPositionMod || !(fPosition > 0.0f) || lFirst == lLast) {
            render([=](uint32_t a, uint32_t b, float f) { return p[a] + f * (p[b] - p[a]); });
        } else {
            const float* const q = p + kWaveSize;
            const float fFade = CMorphShape(m_pShapeMod ? m_pShapeMod[j] : 0.0f)(fPosition - float(lFirst));
            render([=](uint32_t a, uint32_t b, float f) {
                const float fA = p[a] + fFade * (q[a] - p[a]), fB = p[b] + fFade * (q[b] - p[b]);
                return fA + f * (fB - fA);
            });
        }
        uPhase += uint32_t(lCount) * uStep;
        pOut += lCount * lStride;
    }
    m_uPhase = uPhase;
}
