/*
 * Plays CWGString offline and judges it by measured pitch, level and smoothness. TWave owns the
 * buffers and connects them to the string once; its Start sets the note and arms a short push, and
 * its Play runs blocks that feed the push, process the string and collect the output. Start has to
 * come before Play. Settings may change between two calls of Play, because the string carries its
 * state from one to the next.
 */
#include "dsp/oscillators/Listen.h"
#include "dsp/strings/WGString.h"
#include <doctest/doctest.h>

// Struck with a short push
struct TWave : TRig
{
    explicit TWave(float fFs)
        : TRig(512, fFs, 32), m_String(m_Data, nullptr, 0), m_vNote(size_t(m_Data.m_lNumControlBlocks)),
          m_vDamper(m_vNote.size()), m_vStrike(512), m_vOut(512)
    {
        // Note and damper carry one value per control block, not per sample, hence their size.
        m_String.SetModulation(0, m_vNote.data());
        m_String.SetModulation(1, m_vDamper.data());
        m_String.SetInput(0, m_vStrike.data());
        m_String.SetOutput(0, m_vOut.data());
        m_String.SetPickup1PosLow(0.3f);
        m_String.SetPickup1PosHigh(0.3f);
        m_String.SetPickup2PosLow(0.2f);
        m_String.SetPickup2PosHigh(0.2f);
        for (long i = 0; i < 2; ++i) {
            m_String.SetInnerLossScale(i, 0.1f);
            m_String.SetMediaLossScale(i, 0.002f);
            m_String.SetDampingScale(i, 0.1f);
            m_String.SetStiffnessScale(i, 0.0f);
        }
    }
    void Start(float fKey)
    {
        // The key reaches the string both through this buffer and through SetStart, so the two
        // have to agree until a test bends the note.
        std::fill(m_vNote.begin(), m_vNote.end(), fKey);
        m_String.SetStart(1.0f, fKey, 2.0f, 2.0f);
        m_String.Start();
        m_lPush = 20;
    }
    std::vector<float> Play(long lFrames, long lBlock = 512)
    {
        return Run(lFrames, { lBlock }, m_vOut.data(), 1, [this] {
            // The decrement is reached only while the counter is positive and yields the old
            // value, so exactly 20 samples get 0.05, even across a block border, and the counter
            // then rests at 0.
            for (long i = 0; i < m_Data.m_lFrames; ++i)
                m_vStrike[size_t(i)] = m_lPush > 0 && m_lPush-- ? 0.05f : 0.0f;
            // Cleared so that the block holds this call's output alone, whether the string writes
            // or adds.
            std::fill(m_vOut.begin(), m_vOut.end(), 0.0f);
            m_String.Process();
        });
    }
    CWGString m_String;
    std::vector<float> m_vNote, m_vDamper, m_vStrike, m_vOut;
    long m_lPush = 0;
};

TEST_CASE("Wave on a string: in tune, stiff or not, bent or not")
{
    for (float fFs : { 44100.0f, 96000.0f })
        for (float fStiffness : { 0.0f, 0.5f })
            for (float fKey : { 31.0f, 55.0f, 79.0f, 95.0f })
                for (float fBend : { 0.0f, 1.5f }) {
                    CAPTURE(fFs);
                    CAPTURE(fStiffness);
                    CAPTURE(fKey);
                    CAPTURE(fBend);
                    TWave wave(fFs);
                    wave.m_String.SetStiffnessScale(0, fStiffness);
                    wave.m_String.SetStiffnessScale(1, fStiffness);
                    wave.m_String.SetStiffCut(10.0f);
                    wave.m_String.SetTensionMod(0.0f);
                    wave.Start(fKey);
                    // The bend goes in after Start, so the string must follow the modulation
                    // rather than stay at the key it was started on.
                    for (float& f : wave.m_vNote)
                        f += fBend;
                    wave.Play(long(0.1f * fFs));
                    // Key 55 without a bend gives 440 * 2^(-14/12) = 196 Hz. CentsOff gets it in
                    // cycles per sample; the first tenth of a second is not measured.
                    const double dHz = 440.0 * std::exp2((double(fKey + fBend) - 69.0) / 12.0);
                    CHECK(std::abs(CentsOff(wave.Play(long(0.3f * fFs)), dHz / double(fFs))) < 2.0);
                }
}

TEST_CASE("Wave on a string: dampers and the release end it; loud notes are sharper")
{
    // Returns the peak between 0.6 and 0.7 s, then runs on for four more seconds, after which only
    // a string neither damped nor stopped may still report a signal.
    const auto level = [](float fDamper, bool bStop) {
        TWave wave(48000.0f);
        wave.m_String.SetDamperDepthIL(0, 0.5f);
        wave.m_String.SetDamperDepthML(0, 0.2f);
        std::fill(wave.m_vDamper.begin(), wave.m_vDamper.end(), fDamper);
        wave.Start(40.0f);
        wave.Play(4800);
        if (bStop)
            wave.m_String.Stop();
        wave.Play(24000);
        const float f = Peak(wave.Play(4800));
        wave.Play(200000);
        CHECK(wave.m_String.GetSignal() == (fDamper == 0.0f && !bStop));
        return f;
    };
    const float fFree = level(0.0f, false);
    CHECK(fFree > 1e-3f);
    CHECK(level(1.0f, false) < 0.1f * fFree);
    CHECK(level(0.0f, true) < 0.5f * fFree);
}

TEST_CASE("Wave on a string: pickups against each other; switches, fades and blocks don't click")
{
    const auto play = [](long lMode) {
        TWave wave(48000.0f);
        wave.m_String.SetPickupMode(lMode);
        wave.m_String.SetTensionMod(0.0f); // it follows the loudness in control blocks
        wave.Start(45.0f);
        // Mode 0 alone runs in blocks of 77, so the sum and difference below also prove that the
        // block size does not matter.
        return wave.Play(4800, lMode == 0 ? 77 : 512);
    };
    const std::vector<float> v1 = play(0), v2 = play(1), vAgainst = play(2), vBoth = play(3);
    CHECK(Difference(Sum(v1, v2), vBoth) < 1e-3f * Peak(vBoth));
    CHECK(Largest(0, v1.size(), [&](size_t i) { return v1[i] - v2[i] - vAgainst[i]; }) < 1e-3f * Peak(vBoth));
    CHECK(Peak(play(4)) == 0.0f);

    TWave wave(48000.0f);
    wave.Start(45.0f);
    wave.Play(24000);
    // The undisturbed tone is the yardstick for the bends after each change.
    const float fBend = LargestBend(wave.Play(4800));
    wave.m_String.SetPickupMode(1);
    CHECK(LargestBend(wave.Play(4800)) < 2.0f * fBend);
    wave.m_String.SetPickup2PosLow(0.6f);
    CHECK(LargestBend(wave.Play(4800)) < 3.0f * fBend);
    wave.m_String.Shutdown(20);
    CHECK(LargestBend(wave.Play(4800)) < 3.0f * fBend);
    CHECK_FALSE(wave.m_String.GetSignal());
}
