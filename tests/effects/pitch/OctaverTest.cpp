/*
 * Measures single partials to see how loud an octave is beside the tone it was made from, for two
 * effects that go down and one that goes up. Octavers that are nodes are wrapped in CNodeFX, so
 * that Play can feed them in blocks like the others. One case also follows the phase of the octave
 * over several seconds, which shows slips that a level alone would hide.
 */
#include "../../Material.h"
#include "../delay/RunDelay.h"
#include "effects/pitch/Octaver.h"
#include "effects/pitch/Octaver2.h"
#include "effects/pitch/Octavia.h"
#include "framework/BasicFXtoCGen.h"
#include <doctest/doctest.h>

// A node with the block effects' way to run it
template <class T> class CNodeFX final : public CBasicFX
{
public:
    CNodeFX(float fFs, long lMaxFrames)
        : CBasicFX(fFs, 1, 1, nullptr, lMaxFrames), m_ProcData(lMaxFrames, fFs, 16L), m_Node(m_ProcData, 1)
    {}
    void Reset() override { m_Node.Reset(); }
    long OnProcess(TProcessInfo* pInfo) override
    {
        Node_Processing(pInfo, m_ProcData, m_Node);
        return pInfo->m_lFrames;
    }
    // Has to stay in front of m_Node: members are built in the order of their declaration, and the
    // node's constructor is given this object.
    CProcData m_ProcData;
    T m_Node;
};

static double Level(std::vector<float> const& v, double dHz, float fFs)
{
    return std::abs(Partial(v.data() + long(fFs), long(fFs), dHz / double(fFs)));
}

TEST_CASE("Octavers: the octaves below a voice are louder than the voice itself")
{
    for (float fFs : { 44100.0f, 96000.0f })
        for (double dHz : { 82.4, 330.0 }) {
            CAPTURE(fFs);
            CAPTURE(dHz);
            const TSound in = { Sung(2.0, fFs, [&](double) { return dHz; }) };
            const auto check = [&](CBasicFX& fx, double dBelow, double dFactor) {
                fx.Reset();
                const TSound out = Play(fx, in, 4096);
                CHECK(Level(out[0], dBelow, fFs) > dFactor * Level(out[0], dHz, fFs));
                fx.Reset();
                // After a Reset the same sound in blocks of 77 frames must give the same output,
                // so no state may depend on where a block ends.
                CHECK(Difference(Play(fx, in, 77), out) < 1e-6f);
            };
            CNodeFX<COctaver> tracked(fFs, 4096);
            tracked.m_Node.SetDirectVol(-1, 0.0f);
            tracked.m_Node.SetOct2Vol(-1, 0.0f);
            check(tracked, dHz / 2.0, 3.0);
            tracked.m_Node.SetOct1Vol(-1, 0.0f);
            tracked.m_Node.SetOct2Vol(-1, 100.0f);
            check(tracked, dHz / 4.0, 3.0);

            COctaver2FX circuit(fFs, 1, 4096);
            circuit.Coefficients(COctaver2FX::kOctave1, 1.0f);
            check(circuit, dHz / 2.0, 30.0);
            circuit.Coefficients(COctaver2FX::kOctave1, 0.0f);
            circuit.Coefficients(COctaver2FX::kOctave2, 1.0f);
            check(circuit, dHz / 4.0, 30.0);
        }
}

TEST_CASE("Tracked octaver: a held bass note keeps its octave, at any rate, however the tracker's clock drifts")
{
    for (float fFs : { 48000.0f, 192000.0f })
        for (double dHz : { 30.9, 55.0, 110.0 }) {
            CAPTURE(fFs);
            CAPTURE(dHz);
            CNodeFX<COctaver> fx(fFs, 512);
            fx.m_Node.SetDirectVol(-1, 0.0f);
            fx.m_Node.SetOct2Vol(-1, 0.0f);
            fx.Reset();
            const TSound out = Play(fx, { Sung(4.0, fFs, [&](double) { return dHz; }) }, 512);
            const auto octave = [&](double dSecond) { // its phase counted from the start of the sound
                // The octave advances by half of dHz turns a second; turning the partial back by
                // that angle makes a steady octave give the same complex number in each window. At
                // 55 Hz half a second is 13.75 turns. An octave that slipped by one wave of the
                // voice would come out with the opposite sign, a difference of twice its size.
                return std::polar(1.0, -M_PI * dHz * dSecond) * Partial(out[0].data() + long(dSecond * double(fFs)),
                                                                        long(0.5 * double(fFs)),
                                                                        0.5 * dHz / double(fFs));
            };
            for (double d = 1.0; d < 3.5; d += 0.5)
                CHECK(std::abs(octave(d) - octave(0.5)) < 0.1 * std::abs(octave(0.5)));
        }
}

TEST_CASE("Octave up: a tone becomes its octave, without the tone and without an offset")
{
    CNodeFX<COctavia> fx(48000.0f, 512);
    const TSound in = { Sine(96000, 220.0f, 0.5f) };
    CHECK(Peak(Play(fx, in, 512)) == 0.0f); // silent until it has a volume
    fx.m_Node.SetVolume(0.5f, false);
    const TSound out = Play(fx, in, 77);
    // A fully rectified sine has 4 / (3 pi), about 0.424 of its amplitude, at twice its frequency.
    // Half of that, 0.212, is expected here. Rectifying also makes a constant part, which the
    // check at 0 Hz wants gone.
    CHECK(Level(out[0], 440.0, 48000.0f) == doctest::Approx(0.5 * 4.0 / (3.0 * M_PI)).epsilon(0.01));
    CHECK(Level(out[0], 220.0, 48000.0f) < 1e-3);
    CHECK(Level(out[0], 0.0, 48000.0f) < 1e-3);
}
