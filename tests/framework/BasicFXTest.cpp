/*
 * Tests the block effect base class with a small effect whose output shows the route a sample
 * took: plus 1 through the plain Core, plus 10 times the key through the keyed one. Process hands
 * a block, cut if need be, to OnProcess, which logs each piece and picks a base helper that calls
 * back into the matching Core overload. The later cases cover side chains, bypass and the node
 * wrapper, which takes ownership of its effect but works on buffers the test owns.
 */
#include "framework/BasicFX.h"
#include "framework/BasicFXtoCGen.h"
#include <doctest/doctest.h>
#include <vector>

// Adds 1 to every sample and notes how it was called
class CPlusOneFX : public CBasicFX
{
public:
    CPlusOneFX(long lInputs, long lOutputs, long lMaxFrames, long lKeys = 0)
        : CBasicFX(48000.0f, lInputs, lOutputs, nullptr, lMaxFrames)
    {
        m_lNumKeys = lKeys;
    }
    void Reset() override {}
    long OnProcess(TProcessInfo* pInfo) override
    {
        m_vPieces.push_back(pInfo->m_lFrames);
        // Accumulates over the pieces, so one mismatch stays visible even if later pieces agree.
        m_bPositionsAgree = m_bPositionsAgree && m_lPosition == pInfo->m_lPosition;
        if (m_lNumKeys)
            Independent_Key_Processing(pInfo);
        else
            Independent_Channel_Processing_MonoIn(pInfo);
        return pInfo->m_lFrames;
    }
    void Core(float* pIn, float* pOut, long lFrames, long) override
    {
        for (long i = 0; i < lFrames; ++i)
            pOut[i] = pIn[i] + 1.0f;
    }
    void Core(float* pIn, float* pOut, float* pKey, long lFrames, long) override
    {
        for (long i = 0; i < lFrames; ++i)
            pOut[i] = pIn[i] + 10.0f * pKey[i];
    }
    void KeyedPair(TProcessInfo* pInfo) { True_Stereo_Key_Processing(pInfo); }
    // Keeps the key addresses and touches no samples, so a test can tell which buffer stood in for
    // a missing key.
    void Core(float*, float*, float*, float*, float* pKeyL, float* pKeyR, long) override
    {
        m_pKeyL = pKeyL;
        m_pKeyR = pKeyR;
    }

    std::vector<long> m_vPieces;
    bool m_bPositionsAgree = true;
    float *m_pKeyL = nullptr, *m_pKeyR = nullptr;
};

TEST_CASE("Block effect: long blocks are cut into equal pieces and every frame is processed once")
{
    // The lengths fit this arithmetic: divide the frames by the fewest pieces that respect the
    // limit, then round up to a multiple of 16. For 300 frames and a limit of 128 that is 3
    // pieces, 100 rounded up to 112, and a last piece of 76.
    const struct { long m_lFrames, m_lSubBlock; std::vector<long> m_vPieces; } aCases[] = {
        { 512, 512, { 512 } },
        { 513, 512, { 256, 256, 1 } },
        { 1000, 512, { 512, 488 } },
        { 1000, 256, { 256, 256, 256, 232 } },
        { 300, 128, { 112, 112, 76 } },
        { 1, 64, { 1 } },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_lFrames);
        CPlusOneFX fx(1, 2, 1024);
        REQUIRE(fx.SetSubBlockSize(c.m_lSubBlock));
        std::vector<float> vL(size_t(c.m_lFrames), 1.0f), vR(vL.size());
        float *apIn[] = { vL.data() }, *apOut[] = { vL.data(), vR.data() }; // the left output is the input
        TProcessInfo info(77, c.m_lFrames, apIn, apOut);
        CHECK(fx.Process(&info) == c.m_lFrames);
        CHECK(fx.m_vPieces == c.m_vPieces);
        CHECK(fx.m_bPositionsAgree);
        CHECK(vL == std::vector<float>(vL.size(), 2.0f));
        // Writing the left output overwrites the shared input. A right channel computed from it
        // afterwards would hold 3 instead of 2.
        CHECK(vR == vL);
        CHECK(info.m_lFrames == c.m_lFrames);
    }
}

TEST_CASE("Block effect: a cut block keeps its side chain")
{
    CPlusOneFX fx(2, 2, 1024, 2);
    fx.SetSubBlockSize(64);
    std::vector<float> vIn(200, 1.0f), vKey(200, 2.0f), vL(200), vR(200);
    // Keys follow the inputs in the same array: with two inputs, slot 2 is the left key and slot 3
    // the right.
    float *apIn[] = { vIn.data(), vIn.data(), vKey.data(), nullptr }, *apOut[] = { vL.data(), vR.data() };
    TProcessInfo info(0, 200, apIn, apOut);
    fx.Process(&info);
    // 1 + 10 * 2 = 21. A piece that used its own input as key would give 11.
    CHECK(vL == std::vector<float>(200, 21.0f));
    CHECK(vR == vL); // the missing right key is replaced by the left one
}

TEST_CASE("Block effect: in a keyed pair the key that exists serves both sides")
{
    float aIn[4][1] = {}, aOut[2][1] = {};
    for (int iMissing = 0; iMissing < 4; ++iMissing) {
        CAPTURE(iMissing);
        // Bit 0 of iMissing removes the left key and bit 1 the right, so 3 leaves neither.
        float* apIn[] = { aIn[0], aIn[1], iMissing & 1 ? nullptr : aIn[2], iMissing & 2 ? nullptr : aIn[3] };
        float* apOut[] = { aOut[0], aOut[1] };
        TProcessInfo info(0, 1, apIn, apOut);
        CPlusOneFX fx(2, 2, 64, 2);
        fx.KeyedPair(&info);
        // Indexed by iMissing. In the last row both keys are gone and each input acts as its own
        // key.
        float* apExpected[4][2] = { { aIn[2], aIn[3] }, { aIn[3], aIn[3] }, { aIn[2], aIn[2] }, { aIn[0], aIn[1] } };
        CHECK(fx.m_pKeyL == apExpected[iMissing][0]);
        CHECK(fx.m_pKeyR == apExpected[iMissing][1]);
    }
}

TEST_CASE("Block effect: bypass passes the input on, and never reads an input that is not there")
{
    // Outputs start at 9, so one that bypass leaves unwritten is told apart from silence.
    float aL[2] = { 1.0f, 2.0f }, aOutL[2] = { 9.0f, 9.0f }, aOutR[2] = { 9.0f, 9.0f }, aOutC[2] = { 9.0f, 9.0f };
    float *apIn[] = { aL, nullptr }, *apOut[] = { aOutL, aOutR, aOutC };
    TProcessInfo info(0, 2, apIn, apOut);
    CPlusOneFX mono(1, 2, 64);
    mono.SetBypass(true);
    mono.Process(&info);
    CHECK(aOutL[1] == 2.0f);
    CHECK(aOutR[1] == 2.0f);
    CHECK(mono.m_vPieces.empty());
    CPlusOneFX wide(2, 3, 64);
    wide.Bypass(&info, -1);
    // There is no third input to pass on, so the third output must be cleared.
    CHECK(aOutC[1] == 0.0f);
}

TEST_CASE("Block effect as a node: unconnected channels are safe and the shared silence stays silent")
{
    CProcData procData(64, 48000.0f, 32L);
    CBasicFXtoCGen<CPlusOneFX> node(procData, std::make_unique<CPlusOneFX>(1, 2, 64));
    float aOut[64];
    node.SetOutput(1, aOut);
    // The effect has two outputs, so index 7 must be ignored.
    node.SetOutput(7, aOut);
    procData.BeginBlock(64);
    node.Process();
    CHECK(aOut[63] == 1.0f);
    // Output 0 is unconnected and the effect still produces 1 for it; that must not land in the
    // silent buffer other unconnected inputs read.
    CHECK(CGen::m_pNullBuf[63] == 0.0f);

    // A side chain joins the inputs; without one the effect listens to itself
    CBasicFXtoCGen<CPlusOneFX> keyed(procData, std::make_unique<CPlusOneFX>(1, 1, 64, 1));
    std::vector<float> vIn(64, 1.0f), vKey(64, 3.0f);
    keyed.SetInput(0, vIn.data());
    keyed.SetOutput(0, aOut);
    keyed.Process();
    CHECK(aOut[63] == 11.0f);
    // Input 1 is the key, as the effect has one real input. The result moves from 1 + 10 * 1 to 1
    // + 10 * 3.
    keyed.SetInput(1, vKey.data());
    keyed.Process();
    CHECK(aOut[63] == 31.0f);
}
