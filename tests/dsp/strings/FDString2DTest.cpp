/*
 * Tests a string model with a pluck, a second object and a pickup for pitch, for staying bounded
 * and for independence of the block length. The rig is built around an open note; Start then gives
 * the key to the string and its element count to the other parts, and Play returns the sound. A
 * ringing string can go to another key by Refret, without starting its objects again.
 */
#include "dsp/oscillators/Listen.h"
#include "dsp/strings/FDString2D.h"
#include <doctest/doctest.h>

// A string on a neck with two objects and one pickup
struct TNeck : TRig
{
    // The control notes hold the open note and stay there; the key to play comes in by Start or
    // Refret. The string is given addresses of members, so a rig has to stay where it was built.
    // Sizing m_vNote relies on the base class having set up m_Data first.
    TNeck(float fFs, float fOpenNote, long lObject = CFDExcite2D::kNone)
        : TRig(512, fFs, 16), m_String(m_Data, nullptr, 0), m_Pluck(m_Data, nullptr), m_Object(m_Data, nullptr),
          m_Pickup(m_Data), m_vNote(size_t(m_Data.m_lNumControlBlocks), fOpenNote), m_vOut(512)
    {
        CFDExcite2D* apObjects[] = { &m_Pluck, &m_Object };
        CFDPickup2D* pPickup = &m_Pickup;
        m_String.SetStringBaseTune(fOpenNote);
        m_String.SetNumElements(256);
        m_String.SetInnerLoss(0.2f);
        m_String.SetExciters(2, apObjects);
        m_String.SetPickups(1, &pPickup);
        m_String.SetModulation(0, m_vNote.data());
        m_String.SetOutput(0, m_vOut.data());
        m_Pluck.SetWidth(3.5f);
        m_Pluck.SetRelPosition(0.85f);
        m_Object.SetType(lObject);
        m_Pickup.SetRelPosition(0.95f);
    }
    // The string goes first, since the objects and the pickup need the element count its SetStart
    // returns.
    void Start(float fKey)
    {
        const long lElements = m_String.SetStart(0.8f, fKey, 1.0f, 0.0f);
        m_String.Start();
        for (CFDExcite2D* p : { &m_Pluck, &m_Object }) {
            p->SetStart(0.8f, fKey, lElements);
            p->Start();
        }
        m_Pickup.SetStart(fKey, lElements);
        m_Pickup.Start();
    }
    std::vector<float> Play(long lFrames, long lBlock = 512)
    {
        return Run(lFrames, { lBlock }, m_vOut.data(), 1, [this] { m_String.Process(); });
    }
    CFDString2D m_String;
    CFDExcite2D m_Pluck, m_Object;
    CFDPickup2D m_Pickup;
    std::vector<float> m_vNote, m_vOut;
};

// Turns the key into cycles per sample: key 57 is 220 Hz, at 48000 Hz about 0.00458.
static double Cents(std::vector<float> const& v, float fKey, float fFs)
{
    return CentsOff(v, 440.0 * std::exp2((double(fKey) - 69.0) / 12.0) / double(fFs));
}

TEST_CASE("Neck: every string plays every note in tune, also below its open one")
{
    for (float fFs : { 44100.0f, 96000.0f })
        for (float fOpenNote : { 23.0f, 43.0f })
            for (float fStiffness : { 0.0f, 0.22f })
                for (float fKey : { 23.0f, 40.0f, 64.0f, 88.0f }) {
                    CAPTURE(fFs);
                    CAPTURE(fOpenNote);
                    CAPTURE(fStiffness);
                    CAPTURE(fKey);
                    TNeck neck(fFs, fOpenNote);
                    neck.m_String.SetStiffness(fStiffness);
                    neck.Start(fKey);
                    neck.Play(long(0.2f * fFs)); // the attack
                    CHECK(std::abs(Cents(neck.Play(long(0.5f * fFs)), fKey, fFs)) < 2.0);
                }
}

TEST_CASE("Neck: a fret keeps the pitch; a string goes on when it is fretted anew")
{
    TNeck fretted(48000.0f, 28.0f, CFDExcite2D::k2DFret);
    fretted.Start(35.0f);
    CHECK(std::abs(Cents(fretted.Play(24000), 35.0f, 48000.0f)) < 5.0);

    for (float fNext : { 28.0f, 45.0f }) {
        TNeck neck(48000.0f, 28.0f);
        neck.Start(35.0f);
        const float fBefore = Peak(neck.Play(24000), 20000);
        // Neither string nor pluck is started again, so what sounds next comes from what was
        // ringing. Only the pickup gets a Start, once the string has its new key.
        neck.m_String.Refret(fNext);
        neck.m_Pickup.Start();
        const std::vector<float> v = neck.Play(24000);
        CHECK(std::abs(Cents(v, fNext, 48000.0f)) < 1.5);
        // The upper bound catches a burst at the change, the lower one a string that was silenced
        // by it.
        CHECK(Peak(v, 0, 2000) < 3.0f * fBefore);
        CHECK(Peak(v, 0, 2000) > 0.3f * fBefore);
    }
}

TEST_CASE("Neck: bounded with any object and any settings; blocks make no difference")
{
    // A pass of the inner loop below draws 10 numbers, 120 for each type. uNext only moves
    // forward, so more types, passes or settings must still fit into 10000.
    const std::vector<float> vChance = Noise(10000);
    size_t uNext = 0;
    // A draw of 0.8 gives 0.5 + 0.56 = 1.06, which is cut to 1 and so yields fMax itself.
    const auto Pick = [&](float fMin, float fMax) { // its ends often
        return fMin + (fMax - fMin) * std::clamp(0.5f + 0.7f * vChance[uNext++], 0.0f, 1.0f);
    };
    // Looks at the string's own shape rather than the pickup's output, so a swing the pickup
    // misses counts too. The 544 entries have room for the largest element count asked for, 540,
    // and unwritten ones stay zero.
    const auto swing = [](TNeck& neck) {
        neck.Play(6000);
        std::vector<float> v(544);
        CHECK(neck.m_String.GetGraphData(v.data(), 544) > 2);
        return Peak(v);
    };
    for (long lType = CFDExcite2D::kNone; lType <= CFDExcite2D::k2DIdle; ++lType)
        for (int i = 0; i < 12; ++i) {
            CAPTURE(lType);
            CAPTURE(i);
            TNeck neck(i % 2 ? 44100.0f : 96000.0f, 43.0f, lType);
            neck.m_String.SetNumElements(long(Pick(8.0f, 540.0f)));
            neck.m_String.SetStiffness(Pick(0.0f, 1.0f));
            neck.m_String.SetInnerLoss(Pick(0.0f, 0.6f));
            neck.m_String.SetMediaLoss(Pick(0.0f, 0.4f));
            neck.m_String.SetTensionMod(Pick(0.0f, 0.5f));
            neck.m_Object.SetStrength(Pick(0.0f, 1.0f));
            neck.m_Object.SetTimbre(Pick(-1.0f, 1.0f));
            neck.m_Object.SetTweak1(Pick(-1.0f, 1.0f));
            neck.Start(Pick(10.0f, 110.0f));
            CHECK(swing(neck) < 50.0f);
            // The new key is drawn while the string still moves, with the settings left as they
            // were.
            neck.m_String.Refret(Pick(10.0f, 110.0f));
            CHECK(swing(neck) < 50.0f);
        }
    TNeck a(48000.0f, 28.0f), b(48000.0f, 28.0f);
    a.Start(40.0f);
    b.Start(40.0f);
    // Two equal rigs get the same note; one plays in blocks of 512, the other in blocks of 80.
    CHECK(Difference(a.Play(12000), b.Play(12000, 80)) < 1e-5f);
}
