/*
 * Plays single-cycle waves with a 32-bit phase that wraps by itself, from a table laid out by
 * wave, then level, then sample. The setters leave the table and the wave for the audio thread;
 * TakeWave picks them up at the start of a block and begins a cross-fade if the wave differs. For
 * each control block, Find chooses the level for the pitch and the waves to blend. Render plays
 * one voice this way. RenderLanes plays up to four at once, but only while none of them
 * cross-fades, and relies on Process having called TakeWave for each.
 */
#include "dsp/oscillators/DigiOsc.h"
#include "dsp/oscillators/LaneGroup.h"
#include "dsp/oscillators/MorphShape.h"
#include "dsp/oscillators/RovuDuviGenerator.h"
#include "platform/Convert.h"
#include "platform/Memory.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <cstring>
#include <new>
#include <utility>

inline namespace vxdsp {

static constexpr float kChangeTime = 0.005f; // seconds for a cross-fade to another wave
// Harmonics of each level
static constexpr int kHarmonics[CDigiOsc::kLevels] = { 128, 96, 64, 48, 32, 24, 16, 12, 8, 6, 4, 3, 2, 1 };

float* CDigiOsc::CreateWavetable(const float* pSpectra, int iWaves, int iHarmonics)
{
    CAlignedBuffer<float> vSines(size_t(kHarmonics[0] * kSamples)), vSum(kSamples);
    // The product is reduced to one cycle while it is still an integer, so that high harmonics
    // lose no accuracy in the sine.
    for (long n = 0; n < kHarmonics[0]; ++n)
        for (long i = 0; i < kSamples; ++i)
            vSines[n * kSamples + i] = float(std::sin(2.0 * M_PI * double((n + 1) * i % kSamples) / kSamples));

    const size_t uBytes = size_t(std::max(iWaves, 0)) * kWaveSize * sizeof(float);
    // The size has to be a multiple of the alignment, and the extra 64 bytes keep it above 0
    // without waves. One wave takes 28728 bytes, rounded up to 28736. DeleteWavetable has to free
    // it with std::free, not delete.
    float* const pTable = static_cast<float*>(std::aligned_alloc(64, (uBytes / 64 + 1) * 64));
    if (!pTable)
        throw std::bad_alloc();
    for (int w = 0; w < iWaves; ++w, pSpectra += iHarmonics) {
        vSum.Clear();
        int n = 0;
        // Goes from the level with one harmonic to the richest. Both n and the sum carry over, so
        // each harmonic is added once per wave. With a spectrum of 5 harmonics, levels 9 down to 0
        // are all alike; harmonics beyond 128 are ignored.
        for (long lLevel = kLevels - 1; lLevel >= 0; --lLevel) {
            for (; n < std::min(kHarmonics[lLevel], iHarmonics); ++n)
                if (pSpectra[n] != 0.0f)
                    Vec::ScaleAdd(&vSines[n * kSamples], pSpectra[n], vSum.data(), vSum.data(), kSamples);
            float* const pLevel = pTable + w * kWaveSize + lLevel * kLevelSize;
            Vec::Copy(vSum.data(), pLevel, kSamples);
            // Lets the readers take sample a + 1 without wrapping when a is 511.
            pLevel[kSamples] = pLevel[0];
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

// m_Table and m_Played start as copies of m_Set, which therefore has to be declared before them.
CDigiOsc::CDigiOsc(CProcData& procData)
    : COscillator(procData), m_Set{ DefaultTable(), CRovuDuviGenerator::kBasicWaves }, m_Table(m_Set), m_Played(m_Set)
{
    SetBase(1.0f);
}

void CDigiOsc::SetWavetable(const float* pTable, long lWaves)
{
    m_Set = pTable && lWaves > 0 ? TTable{ pTable, lWaves } : TTable{ DefaultTable(), CRovuDuviGenerator::kBasicWaves };
    // A smaller table may not have the selected wave any more. TakeWave limits it again, because
    // the audio thread can see the new wave and the new table at different times.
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

void CDigiOsc::Reset()
{
    RandomizePhase(0.05f);
    // The next block starts directly with the selected wave, without a cross-fade from the one
    // before.
    m_lHeard = kNone;
    m_fOldShare = 0.0f;
}

void CDigiOsc::Start()
{
    GoToStartPhase();
    m_lHeard = kNone;
    m_fOldShare = 0.0f;
}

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
    // Without a list, lCount is no count but this voice's offset into the interleaved buffers. The
    // loop at the end passes k in the same way.
    if (!ppOscs)
        return Render(lStride, lCount);
    bool bLanes = IsLaneGroup(lStride, lCount, ppOscs);
    for (long k = 0; k < lCount && bLanes; ++k) {
        CDigiOsc& osc = *static_cast<CDigiOsc*>(ppOscs[k]);
        // TakeWave is called for its effect too: RenderLanes plays what it leaves in m_Played and
        // m_lHeard. Lanes share one pair of modulation buffers and have no cross-fade, so a
        // difference in either sends the group to the single-voice path. Render then calls
        // TakeWave again, which starts no second fade.
        bLanes = osc.m_pPositionMod == m_pPositionMod && osc.m_pShapeMod == m_pShapeMod && !osc.TakeWave();
    }
    if (bLanes)
        return RenderLanes(lCount, ppOscs);
    for (long k = 0; k < lCount; ++k)
        static_cast<CDigiOsc*>(ppOscs[k])->Process(lStride, k, nullptr);
}

// Takes over the table and the wave that were set. Another wave is cross-faded with the one that sounds; true while
// that lasts.
bool CDigiOsc::TakeWave()
{
    m_Played = m_Table.Latest();
    const long lLast = m_Played.m_lWaves - 1, lWanted = std::min<long>(m_lWave, lLast);
    // After a start there is no old wave, so the wanted one is taken at once. Otherwise both
    // indices are limited to the table, which may have shrunk, or Find would read past its end.
    m_lHeard = m_lHeard == kNone ? lWanted : std::min(m_lHeard, lLast);
    m_lOld = std::min(m_lOld, lLast);
    // A running fade is finished first. If wave 5 is selected while 0 fades to 3, the fade from 3
    // to 5 begins in a later block.
    if (m_fOldShare <= 0.0f && lWanted != m_lHeard) {
        m_lOld = std::exchange(m_lHeard, lWanted);
        m_fOldShare = 1.0f;
    }
    return m_fOldShare > 0.0f;
}

// The waves that sound in a control block, and their mix; fStep: 0 to 0.5
CDigiOsc::TBlend CDigiOsc::Find(long lWave, float fStep, long lControl)
{
    // The level is searched again only when the pitch changes. At 440 Hz and 44.1 kHz the step is
    // about 0.00998: 64 harmonics give 0.64, 48 give 0.48, so level 3 is used. The last level has
    // to do for any higher step.
    if (m_fLastStep != fStep) {
        m_fLastStep = fStep;
        m_lLevel = 0; // the most harmonics below Nyquist
        while (m_lLevel < kLevels - 1 && fStep * float(kHarmonics[m_lLevel]) >= 0.5f)
            ++m_lLevel;
    }
    const float* const pLevel = m_Played.m_pWaves + m_lLevel * kLevelSize;
    if (!m_pPositionMod)
        return { pLevel + lWave * kWaveSize, pLevel + lWave * kWaveSize, 0.0f };
    const long lLast = m_Played.m_lWaves - 1;
    // With 8 waves, wave 2 selected and a modulation of 0.5, the position is 5.5: halfway between
    // waves 5 and 6 before shaping.
    const float fPosition = float(lLast) * m_pPositionMod[lControl] + float(lWave);
    const long lFirst = std::clamp<long>(ToInt64(std::floor(fPosition)), 0, lLast);
    const float* const p = pLevel + lFirst * kWaveSize;
    // Behind the last wave there is none to blend with, and p + kWaveSize would lie outside the
    // table. The negated test also catches NaN.
    if (!(fPosition > 0.0f) || lFirst == lLast)
        return { p, p, 0.0f };
    return { p, p + kWaveSize, CMorphShape(m_pShapeMod ? m_pShapeMod[lControl] : 0.0f)(fPosition - float(lFirst)) };
}

void CDigiOsc::Render(long lStride, long lOffset)
{
    if (m_bAllowStepCalc)
        COscillator::Process(lStride, lOffset);
    TakeWave();
    const long lFrames = m_pProcData.m_lFrames, lBlock = m_pProcData.m_lControlBlockSize;
    // The share lost per frame: 1 / 240 at 48 kHz.
    const float fFade = m_pProcData.m_fInvFs / kChangeTime;
    float* pOut = m_pOutput + lOffset;
    long j = lOffset;
    for (long lStart = 0; lStart < lFrames; lStart += lBlock, j += lStride) {
        const long lCount = std::min(lBlock, lFrames - lStart);
        // The limit keeps the product with 2^32 at 2^31 or less, which fits into uint32_t.
        const float fStep = std::clamp(m_pStepBuf[j], 0.0f, 0.5f);
        const uint32_t uPhase = m_uPhase, uStep = uint32_t(fStep * 0x1p32f);
        const auto play = [&](long lWave, auto&& put) {
            const TBlend blend = Find(lWave, fStep, j);
            const float *const p = blend.m_pFirst, *const q = blend.m_pSecond, fSecond = blend.m_fSecond;
            for (long i = 0; i < lCount; ++i) {
                // The top 9 bits select one of 512 samples, the lower 23 are the fraction:
                // 0x40400000 lies halfway between samples 128 and 129. The phase moves before it
                // is read, hence i + 1.
                const uint32_t u = uPhase + uint32_t(i + 1) * uStep, a = u >> 23;
                const float fA = p[a] + fSecond * (q[a] - p[a]), fB = p[a + 1] + fSecond * (q[a + 1] - p[a + 1]);
                put(pOut[i * lStride], fA + float(int32_t(u & 0x7FFFFF)) * 0x1p-23f * (fB - fA));
            }
        };
        play(m_lHeard, [](float& fOut, float f) { fOut = f; });
        if (m_fOldShare > 0.0f)
            play(m_lOld, [&](float& fOut, float f) {
                fOut += m_fOldShare * (f - fOut);
                m_fOldShare = std::max(m_fOldShare - fFade, 0.0f);
            });
        // Moved on only after both waves have been played, so that they run in phase.
        m_uPhase = uPhase + uint32_t(lCount) * uStep;
        pOut += lCount * lStride;
    }
}

// The same for four voices. Each sample is loaded together with the one behind it.
void CDigiOsc::RenderLanes(long lCount, ICGen** ppOscs)
{
    if (m_bAllowStepCalc)
        ProcessLaneGroup(lCount, ppOscs);
    // Loads two neighbouring floats per lane as one double, then sorts them into a, the samples,
    // and b, the ones that follow. The repeated sample at the end of each level keeps the load at
    // index 511 inside it.
    const auto pairs = [](const float* const* pp, TUInt4 vu, TFloat4& a, TFloat4& b) {
        double ad[4];
        for (int k = 0; k < 4; ++k)
            std::memcpy(&ad[k], pp[k] + vu[k], sizeof(double));
        const auto v01 = TFloat4(TDouble2{ ad[0], ad[1] }), v23 = TFloat4(TDouble2{ ad[2], ad[3] });
        a = __builtin_shufflevector(v01, v23, 0, 2, 4, 6);
        b = __builtin_shufflevector(v01, v23, 1, 3, 5, 7);
    };
    const long lFrames = m_pProcData.m_lFrames, lBlock = m_pProcData.m_lControlBlockSize;
    CDigiOsc* apOscs[4];
    TUInt4 vuPhase;
    for (int k = 0; k < 4; ++k) {
        // Missing lanes repeat the last voice, so that four are always computed. Only the first
        // lCount phases are stored back at the end.
        apOscs[k] = static_cast<CDigiOsc*>(ppOscs[std::min<long>(k, lCount - 1)]);
        vuPhase[k] = apOscs[k]->m_uPhase;
    }
    WriteLanes(lCount, [&](auto write) {
        float* pOut = m_pOutput;
        const auto stays = [](float const* p, long j) { return !p || !AnyLane(Load4(p + j + 4) != Load4(p + j)); };
        for (long lStart = 0, lEnd, j = 0; lStart < lFrames; lStart = lEnd, j += 4) {
            lEnd = std::min(lStart + lBlock, lFrames);
            // Joins control blocks as long as the next four values of each buffer equal the
            // current ones. With 64 frames in blocks of 16 and a steady note, this gives one
            // stretch of 64 and leaves j at 12. Testing lEnd first prevents a read behind the last
            // control value.
            for (; lEnd < lFrames && stays(m_pStepBuf, j) && stays(m_pPositionMod, j) && stays(m_pShapeMod, j); j += 4)
                lEnd = std::min(lEnd + lBlock, lFrames); // usually nothing changes: one stretch
            const float *apFirst[4], *apSecond[4];
            TFloat4 vSecond;
            TUInt4 vuStep;
            for (int k = 0; k < 4; ++k) {
                const long lLane = std::min<long>(k, lCount - 1);
                const float fStep = std::clamp(m_pStepBuf[j + lLane], 0.0f, 0.5f);
                const TBlend blend = apOscs[k]->Find(apOscs[k]->m_lHeard, fStep, j + lLane);
                apFirst[k] = blend.m_pFirst;
                apSecond[k] = blend.m_pSecond;
                vSecond[k] = blend.m_fSecond;
                vuStep[k] = uint32_t(fStep * 0x1p32f);
            }
            const auto render = [&](auto&& find) {
                for (long i = lStart; i < lEnd; ++i, pOut += 4) {
                    vuPhase += vuStep;
                    TFloat4 a, b;
                    find(vuPhase >> 23, a, b);
                    const TFloat4 vBetween = __builtin_convertvector(TInt4(vuPhase & 0x7FFFFF), TFloat4) * 0x1p-23f;
                    write(pOut, a + vBetween * (b - a));
                }
            };
            // If no lane has a share of a second wave, its table reads are left out. The choice is
            // made per stretch, not per sample.
            if (Sum4(Abs4(vSecond)) == 0.0f)
                render([&](TUInt4 vu, TFloat4& a, TFloat4& b) { pairs(apFirst, vu, a, b); });
            else
                render([&](TUInt4 vu, TFloat4& a, TFloat4& b) {
                    TFloat4 a2, b2;
                    pairs(apFirst, vu, a, b);
                    pairs(apSecond, vu, a2, b2);
                    a += vSecond * (a2 - a);
                    b += vSecond * (b2 - b);
                });
        }
    });
    for (long k = 0; k < lCount; ++k)
        apOscs[k]->m_uPhase = vuPhase[k];
}
}
