/*
 * Drives CMMFilter, the node that wraps the filter types, through its catalogue of choices and
 * through changes made while it sounds. A test connects input and output buffers, sets the type
 * and its parameters, announces the frame count with BeginBlock and calls Process; state carries
 * over between blocks, which is what the click and damage tests rely on. Two of the tests listen
 * for tuning, and one changes the type from a second thread.
 */
#include "Sound.h"
#include "dsp/synthfilters/MMFilter.h"
#include <doctest/doctest.h>
#include <algorithm>
#include <atomic>
#include <cmath>
#include <thread>
#include <vector>

TEST_CASE(
    "Synth filter node: every choice of the catalogue sounds and stays bounded, at both rates and with long blocks")
{
    for (bool bOversample : { false, true })
        for (long lType = 0; lType < kNumTypeAndModes; ++lType) {
            CAPTURE(lType);
            CAPTURE(bOversample);
            CProcData data(8192, 44100.0f, 32L);
            CMMFilter filter(data, 2, eType_4poleTV_LP6dB, { .m_bOversample = bOversample });
            // Must also succeed for the type the filter was constructed with.
            CHECK(filter.SetTypeAndMode(lType));
            std::vector<float> vIn = Noise(8192, 0.5f), vLeft(8192), vRight(8192);
            // Both channels read the same noise, so their outputs have to agree at the end.
            for (long c = 0; c < 2; ++c)
                filter.SetInput(c, vIn.data());
            filter.SetOutput(0, vLeft.data());
            filter.SetOutput(1, vRight.data());
            float fLoudest = 0.0f;
            // One filter goes through all six settings without a reset, so the bounds also cover
            // the passage from one to the next.
            for (float fCutoff : { 0.6f, 0.0f, 1.0f })
                for (float fResonance : { 0.3f, 1.0f }) {
                    filter.SetCutoff(fCutoff);
                    filter.SetResonance(fResonance);
                    filter.SetDrive(0.5f);
                    // From the full capacity of 8192 down to a single frame; 1 and 100 do not fill
                    // whole control blocks of 32. The 512 comes last so that sample 511, compared
                    // below, is the last one written.
                    for (long lFrames : { 8192L, 1L, 100L, 512L }) {
                        data.BeginBlock(lFrames);
                        filter.Process();
                        fLoudest = std::max({ fLoudest, Peak(vLeft), Peak(vRight) });
                    }
                }
            // The peak is taken over all settings, so a choice needs to be heard in only one of
            // them.
            CHECK(fLoudest > 0.01f);
            CHECK(fLoudest < 400.0f);
            CHECK(vLeft[511] == doctest::Approx(vRight[511]).epsilon(1e-3));
        }
}

TEST_CASE("Synth filter node: the mix glides, jumps after a reset and leaves shared silence alone")
{
    CProcData data(512, 44100.0f, 32L);
    CMMFilter filter(data, 1, eType_StateVarTV_HP, { .m_bOversample = true });
    std::vector<float> vOnes(512, 1.0f), vOut(512);
    filter.SetOutput(0, vOut.data());
    data.BeginBlock(512);
    filter.Process();
    // With no input connected the node reads the shared null buffer. Writing into its input would
    // spoil the silence of whatever else reads it.
    CHECK(CGen::m_pNullBuf[0] == 0.0f);
    filter.SetInput(0, vOnes.data());
    filter.SetCutoff(1.0f);
    // The reset makes the next mix take hold at once. Without it the output would glide from the
    // earlier mix, and its first sample would not yet be the dry 1.0.
    filter.OnReset();
    filter.SetMix(0.0f);
    filter.Process();
    CHECK(vOut[0] == doctest::Approx(1.0f));
    CHECK(vOut[511] == doctest::Approx(1.0f));
    // No reset this time. A high-pass takes away the constant input, so the mix ends near the dry
    // half, 0.5. A straight glide there over 32 samples moves by about 0.016 a sample, below the
    // limit of 0.03, and is over by sample 40.
    filter.SetMix(0.5f);
    filter.Process();
    CHECK(vOut[0] > 0.98f);
    CHECK(std::abs(vOut[10] - vOut[11]) < 0.03f);
    CHECK(vOut[40] < 0.65f);
}

TEST_CASE("Synth filter node: no change clicks")
{
    // The default cutoff and resonance repeat what each run starts with, so a case that leaves
    // them out changes only the type or the mix. Cases with the same type twice test a single
    // parameter.
    const struct { TypeAndMode m_eFrom; long m_lTo; float m_fMix; float m_fCutoff = 0.6f, m_fResonance = 0.3f, m_fDrive = 0.0f; } aCases[] = {
        { eType_LP2_SVF, eType_LP4_MG, 1.0f }, { eType_4poleTV_LP24dB, eType_4poleTV_LP6dB_fat, 1.0f }, { eType_BP2_Bee, eType_StateVarTV_HP, 1.0f },
        { eType_LP10_SVF, eType_LP2_BQ, 0.5f }, { eType_LP2_Bee, eType_LP2_Bee, 0.3f },
        { eType_StateVarTV_HP, eType_StateVarTV_HP, 1.0f, 0.3f }, { eType_4poleTV_LP24dB_fat, eType_4poleTV_LP24dB_fat, 1.0f, 0.9f },
        { eType_BP2_BQ, eType_BP2_BQ, 1.0f, 0.9f }, { eType_LP4_XP, eType_LP4_XP, 1.0f, 0.6f, 0.9f }, { eType_StateVarTV_Peak, eType_StateVarTV_Peak, 1.0f, 0.6f, 0.8f },
        { eType_Comb_PM, eType_Comb_PM, 1.0f, 0.6f, 0.6f }, { eType_StateVarTV_HP, eType_StateVarTV_HP, 1.0f, 0.6f, 0.3f, 0.8f },
        { eType_LP4_XP, eType_HP4_XP, 1.0f, 0.8f, 0.8f }
    };
    for (const auto& c : aCases) {
        CAPTURE(&c - aCases);
        CProcData data(64, 48000.0f, 32L);
        CMMFilter filter(data, 1, c.m_eFrom);
        std::vector<float> vIn(64), vOut(64), vAll;
        filter.SetInput(0, vIn.data());
        filter.SetOutput(0, vOut.data());
        filter.SetCutoff(0.6f);
        filter.SetResonance(0.3f);
        for (long b = 0; b < 600; ++b) {
            // Block 300 begins at sample 19200, which is 0.4 s or 88 whole periods of 220 Hz, so
            // the cosine is at its top.
            if (b == 300) {
                filter.SetTypeAndMode(c.m_lTo);
                filter.SetMix(c.m_fMix);
                filter.SetCutoff(c.m_fCutoff);
                filter.SetResonance(c.m_fResonance);
                filter.SetDrive(c.m_fDrive);
            }
            for (size_t i = 0; i < 64; ++i)
                // A peak at the change
                vIn[i] = 0.5f * float(std::cos(2.0 * M_PI * 220.0 / 48000.0 * double(size_t(64 * b) + i)));
            data.BeginBlock(64);
            filter.Process();
            vAll.insert(vAll.end(), vOut.begin(), vOut.end());
        }
        // From one block before the change to 100 blocks after its start; the filter's own onset
        // at the beginning is left out.
        CHECK(LargestBend(vAll, 299 * 64, 400 * 64) < 0.03f);
    }
}

TEST_CASE("Synth filter node: the bound on the resonance leaves the model's own level alone")
{
    CProcData data(512, 48000.0f, 32L);
    std::vector<float> vIn(512), aOut[2];
    for (size_t i = 0; i < 512; ++i)
        vIn[i] = float(i % 100) * 0.01f - 0.5f;
    // A new filter for each pass, so both begin from the same state. The flag doubles as the index
    // of the output.
    for (bool bBound : { false, true }) {
        CMMFilter filter(data, 1, eType_LP4_XP);
        aOut[bBound].resize(512);
        filter.SetInput(0, vIn.data());
        filter.SetOutput(0, aOut[bBound].data());
        filter.SetCutoff(0.6f);
        filter.SetResonance(0.8f);
        if (bBound)
            filter.SetResonanceClamp(0.9f);
        data.BeginBlock(512);
        filter.Process();
    }
    // Compares sample by sample without a tolerance.
    CHECK(aOut[0] == aOut[1]);
}

TEST_CASE("Synth filter node: a damaged input doesn't stay in any type")
{
    for (long lType = 0; lType < kNumTypeAndModes; ++lType) {
        CAPTURE(lType);
        CProcData data(64, 48000.0f, 32L);
        CMMFilter filter(data, 1, TypeAndMode(lType));
        std::vector<float> vIn(64), vOut(64);
        filter.SetInput(0, vIn.data());
        filter.SetOutput(0, vOut.data());
        filter.SetCutoff(0.6f);
        // One sample in block 10 is NaN. Only the last block is judged, 89 blocks later, so a type
        // may take time to recover but must not stay damaged.
        for (long b = 0; b < 100; ++b) {
            for (size_t i = 0; i < 64; ++i)
                vIn[i] = b == 10 && i == 5 ? NAN : 0.3f * float(std::sin(0.05 * double(size_t(64 * b) + i)));
            data.BeginBlock(64);
            filter.Process();
        }
        CHECK(Peak(vOut) < 10.0f);
    }
}

TEST_CASE("Synth filter node: types may change while it runs")
{
    CProcData data(64, 44100.0f, 32L);
    CMMFilter filter(data, 1, eType_4poleTV_LP6dB);
    std::vector<float> vIn(64, 0.1f), vOut(64);
    filter.SetInput(0, vIn.data());
    filter.SetOutput(0, vOut.data());
    std::atomic<bool> bDone{ false };
    float fPeak = 0.0f;
    // The peak, the buffers and the block data belong to this thread until it is joined; the two
    // threads meet only in the filter and the atomic flag.
    std::thread audio([&] {
        for (int i = 0; i < 3000; ++i) {
            data.BeginBlock(64);
            filter.Process();
            fPeak = std::max(fPeak, Peak(vOut));
        }
        bDone = true;
    });
    // Steps of 7 jump between distant choices instead of neighbours, and the cutoff moves along
    // from 0 to 0.9.
    for (long l = 0; !bDone; l = (l + 7) % kNumTypeAndModes) {
        filter.SetTypeAndMode(l);
        filter.SetCutoff(float(l % 10) * 0.1f);
    }
    // The peak may be read only after this.
    audio.join();
    CHECK(fPeak < 100.0f);
}

TEST_CASE("Comb and FM types are in tune")
{
    CProcData data(8192, 44100.0f, 32L);
    std::vector<float> vIn(8192), vOut(8192);
    vIn[0] = 1.0f;
    CMMFilter comb(data, 1, eType_Comb_Pos);
    comb.SetInput(0, vIn.data());
    comb.SetOutput(0, vOut.data());
    // Inverse of 20 * 1000^p, here for 441 Hz, whose period at 44.1 kHz is exactly 100 samples.
    comb.SetCutoff(std::log10(441.0f / 20.0f) / 3.0f);
    comb.SetResonance(0.9f);
    data.BeginBlock(8192);
    comb.Process();
    // The search runs from 50 to 149, past the impulse itself and short of the second echo at 200.
    size_t uEcho = 50;
    for (size_t i = 50; i < 150; ++i)
        uEcho = std::abs(vOut[i]) > std::abs(vOut[uEcho]) ? i : uEcho;
    CHECK(uEcho == 100);

    // createFilter hands over a raw pointer that the caller owns. Input and output are the same
    // buffer, so the type has to work in place.
    CMMFilterType* pFM = CMMFilterType::createFilter(CMMFilterType::kFM, data, 1, 20.0f, 20000.0f, false, 0);
    const std::unique_ptr<CMMFilterType> pOwned(pFM);
    pFM->SetInput(0, vOut.data());
    pFM->SetOutput(0, vOut.data());
    // This type reads its cutoff as a note, 12 + 120 * p, so 57 / 120 is note 69, the A at 440 Hz.
    pFM->SetCutoff((69.0f - 12.0f) / 120.0f);
    pFM->Process();
    long lCycles = 0;
    // Each rise through zero counts as one cycle. 440 Hz makes 81.7 of them in 8192 samples; a
    // cycle cut off at the ends explains the tolerance of one.
    for (size_t i = 1; i < 8192; ++i)
        lCycles += vOut[i - 1] < 0.0f && vOut[i] >= 0.0f;
    CHECK(std::abs(double(lCycles) - 440.0 * 8192.0 / 44100.0) <= 1.0);
}

TEST_CASE("Comb: a tone in tune with it stays clean, however much feedback there is")
{
    constexpr double kPitch = 440.0 / 48000.0;
    CProcData data(8192, 48000.0f, 32L);
    for (float fFeedback : { 0.7f, 0.8f, 1.0f }) {
        CAPTURE(fFeedback);
        CMMFilter comb(data, 1, eType_Comb_PM);
        std::vector<float> vIn = Sine(6000, 440.0f, 0.25f), vOut(6000); // 55 periods
        comb.SetInput(0, vIn.data());
        comb.SetOutput(0, vOut.data());
        comb.SetCutoff(std::log10(440.0f / 20.0f) / 3.0f);
        comb.SetResonance(fFeedback);
        data.BeginBlock(6000);
        // The buffer holds whole periods and can be repeated without a seam. The first 31 rounds
        // let the feedback settle; the last one is measured.
        for (int i = 0; i < 32; ++i)
            comb.Process();
        CHECK(Peak(vOut) < 1.1f);
        // An input of 0.25 has to come out close to 1 at each amount of feedback, and the third
        // harmonic, where distortion would show, has to stay below a hundredth.
        CHECK(std::abs(Partial(vOut.data(), 6000, kPitch)) > 0.9);
        CHECK(std::abs(Partial(vOut.data(), 6000, 3.0 * kPitch)) < 0.01);
    }
}
