// What people expect of every effect. They are taken from the library's own list, so a new one is covered.
#include "Sound.h"
#include "framework/DSPLibLoader.h"
#include "framework/TestHost.h"
#include "framework/TimedIdle.h"
#include <doctest/doctest.h>
#include <array>
#include <atomic>
#include <chrono>
#include <cstring>
#include <numeric>
#include <random>
#include <set>
#include <thread>

// Declared by hand because two tests below name these plug-ins directly, the one about the mute of
// a switch and the one about filters made aside. The others take their factories from the
// library's list.
CPlugInShell* NewInstanceCBinauralPanShell();
CPlugInShell* NewInstanceCBinauralProcessingShell();
CPlugInShell* NewInstanceCFIRFilterShell();
CPlugInShell* NewInstanceCFrequencyShifterShell();
CPlugInShell* NewInstanceCGuitarAmp2Shell();
CPlugInShell* NewInstanceCMBWaveShaperShell();
CPlugInShell* NewInstanceCSchroederPhaseShell();
using C = CCTRLController;

using TNames = std::set<std::string>;

// Hands the test a factory and no instance, so that it can make as many fresh effects as it
// compares. The instance made here only tells type and name and lives until the test returns. The
// count is a static of a template, so the library is set up once for each type of F. Without the
// REQUIRE, an empty list would let every test pass that runs through here.
template <class F> static void ForEffects(const TNames& leftOut, F&& test)
{
    static const long s_lCount = CDSPLibLoader::InitPlugInsForHost(CDSPLibLoader::TDSPLibType(1));
    REQUIRE(s_lCount > 0);
    for (const auto& row : CDSPLibLoader::ExportedPlugs()) {
        const std::unique_ptr<CPlugInShell> p(row.m_pFactory ? row.m_pFactory() : nullptr);
        if (!p || p->GetPlugInType() != kPlugInEffect)
            continue;
        const std::string sName = p->GetNameText();
        if (leftOut.contains(sName))
            continue;
        CAPTURE(sName);
        test(row.m_pFactory);
    }
}

// Its blocks wait for what other threads load and design, however busy the machine is
class CEffect : public CTestPlugIn
{
public:
    explicit CEffect(CPlugInShell* pPlugIn, float fFs = 48000.0f) : CTestPlugIn(pPlugIn, 1, fFs)
    {
        // Set before the first block is run. Tests about playing live use CTestPlugIn itself,
        // which goes without this key.
        m_pPlugIn->SetValueForKey(KolxAdopt(KolxStringCreate("OfflineRendering")).Get(), kKolxTrue);
    }
};

// The next seconds of a sound that depends on the time alone
template <class F> static TSound Play(CTestPlugIn& plugIn, double dSeconds, F&& sound)
{
    // Seconds are counted at 48000 frames whatever rate the plug-in has, so a caller at another
    // rate must scale them. The sound is asked by the plug-in's own position, which lets a second
    // call go on where the first one ended. 0.1 s make 4800 frames: nine blocks of 512 and one of
    // 192. With 0 s no block is run and the channels stay empty.
    TSound out(plugIn.m_vOut.size());
    for (long lLeft = long(dSeconds * 48000.0); lLeft > 0; lLeft -= 512) {
        const long n = std::min(lLeft, 512L);
        for (long i = 0; i < n; ++i) {
            const float f = sound(plugIn.m_lPosition + i);
            for (auto& v : plugIn.m_vIn)
                v[size_t(i)] = f;
        }
        plugIn.Run(n);
        for (size_t c = 0; c < out.size(); ++c) {
            const float* p = plugIn.m_vpOut[c] ? plugIn.m_vpOut[c] : plugIn.m_vOut[c].data();
            out[c].insert(out[c].end(), p, p + n);
        }
    }
    return out;
}

// One second of it goes round
static const std::vector<float>& Tone()
{
    // 220 whole cycles fit into the 48000 frames, so there is no step where the end meets the
    // beginning.
    static const std::vector<float> s_v = Sine(48000, 220.0f, 0.25f);
    return s_v;
}
// Each makes a whole number of cycles in the 4800 frames that CLevels measures, from 10 at 100 Hz
// to 901 at 9010 Hz. So none of them leaks into the level of another. A new tone should be a
// multiple of 10 Hz to keep this.
static constexpr float kTones[] = { 100.0f, 330.0f, 1010.0f, 3010.0f, 9010.0f };
static const std::vector<float>& Tones()
{
    static const std::vector<float> s_v = [] {
        std::vector<float> v(48000);
        for (float f : kTones)
            v = Sum(v, Sine(48000, f, 0.07f));
        return v;
    }();
    return s_v;
}
static auto Round(const std::vector<float>& v)
{
    // Holds the vector by reference, so it must outlive the returned function; a temporary would
    // be gone too early. The position must not be negative.
    return [&v](long l) { return v[size_t(l) % v.size()]; };
}

// Tells which controllers the tests may move: those that a user sets and a setting keeps. A range
// above 0 is needed because the callers go to another position modulo range + 1, and with a range
// of 0 there is no other.
static bool IsTurned(CPlugInShell& plugIn, long i)
{
    C* const p = plugIn.GetController(int(i));
    return p && plugIn.CtrlGetRange(i) > 0 && i != plugIn.GetSpecialControl(CPlugInShell::kControlOnOff) &&
           !p->CheckFlag(C::kFlagHidden | C::kFlagFixed | C::kFlagDisabled | C::kFlagReadout | C::kFlagMomentary |
                         C::kFlagNotSaved | C::kFlagCommand | C::kFlagPlaceholder);
}

// Between which levels each tone has moved, in dB
class CLevels
{
public:
    void Listen(CTestPlugIn& plugIn)
    {
        // Plays 11040 frames but measures the last 4800, which leaves the effect some time to
        // settle after a change.
        const TSound sound = Play(plugIn, 0.23, Round(Tones())); // in step with few LFOs
        size_t u = 0;
        for (const auto& channel : sound)
            for (float f : kTones) {
                const auto tone = Partial(channel.data() + channel.size() - 4800, 4800, double(f) / 48000.0);
                // The 1e-4 sets a floor of -80 dB, so that silence gives a finite level and tiny
                // residues don't count as differences.
                const double d = 20.0 * std::log10(std::abs(tone) + 1e-4);
                // The first call creates an entry for each channel and tone, in that order, and
                // later calls widen it. The plug-in must keep its number of channels between
                // calls.
                if (u == m_vRanges.size())
                    m_vRanges.push_back({ d, d });
                m_vRanges[u].first = std::min(m_vRanges[u].first, d);
                m_vRanges[u].second = std::max(m_vRanges[u].second, d);
                ++u;
            }
    }
    double Gap(const CLevels& other) const // the widest between both
    {
        // Ranges that overlap give negative differences and so count as 0. With -20 to -14 dB here
        // and -11 to -8 dB there, the gap is -11 + 14 = 3 dB. Both sides must have listened to the
        // same number of channels.
        double d = 0.0;
        for (size_t i = 0; i < m_vRanges.size(); ++i)
            d = std::max(
                { d, m_vRanges[i].first - other.m_vRanges[i].second, other.m_vRanges[i].first - m_vRanges[i].second });
        return d;
    }

private:
    std::vector<std::pair<double, double>> m_vRanges;
};

TEST_CASE("A parameter changed while playing sounds like the same value from a setting")
{
    const TNames leftOut = {
        "Tumble FX",   // what is held on its pads is no setting
        "Batik Delay", // where its segments begin depends on when it started
        "Dude", // its taps stand where all sounds led them
    };
    ForEffects(leftOut, [](auto* pFactory) {
        CEffect plugIn(pFactory());
        for (long i = 1; i < plugIn->GetNumControllers(); ++i) {
            char acName[100] = "";
            plugIn->CtrlGetName(i, acName, sizeof acName);
            if (!IsTurned(*plugIn, i) || std::strcmp(acName, "Freeze") == 0) // a sound that is held is no setting
                continue;
            const long lBefore = plugIn->CtrlGetFaderPosition(i), lRange = plugIn->CtrlGetRange(i);
            // Always lands on another position, since the step is at least 1 and at most the
            // range. With a range of 100, position 80 goes to (80 + 33) % 101 = 12, and a switch
            // just flips.
            plugIn->CtrlSetFaderPosition(i, (lBefore + std::max(lRange / 3, 1L)) % (lRange + 1), kSourceUser);
            const std::vector<char> vSetting = SettingOf(*plugIn);
            CEffect loaded(pFactory());
            loaded->SetSettings(vSetting.data(), long(vSetting.size()), 0, nullptr);
            // Starts at infinity so that the loop is entered, and the negated comparison keeps
            // trying on a NaN too, which the CHECK then refuses.
            double dGap = INFINITY;
            // Every try begins with empty ranges and listens once more than the try before, so
            // what sounded during the change drops out while slow modulation gets more time to
            // show its full range. Both effects play on from try to try, for 78 listens or about
            // 18 s at most.
            for (int iTry = 0; iTry < 12 && !(dGap < 1.0); ++iTry) { // echoes fill up, and modulation goes round
                CLevels turned, fresh;
                for (int n = 0; n <= iTry; ++n) {
                    turned.Listen(plugIn);
                    fresh.Listen(loaded);
                }
                dGap = turned.Gap(fresh);
            }
            CAPTURE(i);
            CAPTURE(acName);
            CHECK(dGap < 1.0);
            // The same instance goes on to the next controller, so this one has to go back, or the
            // changes would pile up.
            plugIn->CtrlSetFaderPosition(i, lBefore, kSourceUser);
        }
    });
}

// The same settings for the same number; 0 is the plug-in's own
static void TurnAll(CPlugInShell& plugIn, unsigned uRound)
{
    // The standard fixes the numbers of this generator for a seed, and the plain modulo keeps them
    // the same with every library, which a distribution would not. Positions are drawn even for
    // controllers that aren't turned. Picks can repeat, so some controllers may keep their value
    // despite the two draws for each. Controller 0 is never picked.
    std::mt19937 random(uRound);
    for (long n = uRound ? 2 * plugIn.GetNumControllers() : 0; n > 0; --n) {
        const long i = 1 + long(random() % (unsigned long)(std::max(plugIn.GetNumControllers() - 1, 1L)));
        const unsigned long uTo = random();
        if (IsTurned(plugIn, i))
            plugIn.CtrlSetFaderPosition(i, long(uTo % (unsigned long)(plugIn.CtrlGetRange(i) + 1)), kSourceUser);
    }
    plugIn.Reset();
}

TEST_CASE("After the time that a host is told, an effect has died away")
{
    const TNames leftOut = {
        "Test Oscillator", // never silent
        "Grotto",          // its diffusers ring on after the envelope, which is what it tells
        // These tell what hosts expect of them, whatever their resonance
        "Phaser", "Mothwing", "Murmur 20 Filterbank", "Murmur 20 TrackOscillator", "Channel EQ", "Single Band EQ",
    };
    for (unsigned uRound = 0; uRound < 8; ++uRound)
        ForEffects(leftOut, [uRound](auto* pFactory) {
            const auto silence = [](long) { return 0.0f; };
            const std::vector<float> vNoise = Noise(24000, 0.25f);
            float fPeak = 0.0f;
            double dTail = 0.0;
            // Makes a fresh effect for each call, feeds it noise or nothing, waits for the tail it
            // tells plus its delay and 0.1 s, and returns the peak of the next 0.1 s. It also
            // leaves the loudest peak and the tail in the variables outside. A tail above 5 s
            // returns 0 and thus passes.
            const auto rest = [&](bool bPlays) {
                CEffect plugIn(pFactory());
                TurnAll(*plugIn, uRound);
                fPeak = std::max(fPeak, Peak(bPlays ? Play(plugIn, 0.5, Round(vNoise)) : Play(plugIn, 0.5, silence)));
                plugIn->Idle(); // it may have loaded something
                dTail = double(plugIn->GetRegionGate()) / 48000.0;
                if (dTail > 5.0)
                    return 0.0f; // nearly endless
                Play(plugIn, dTail + double(plugIn->GetProcessDelay()) / 48000.0 + 0.1, silence);
                return Peak(Play(plugIn, 0.1, silence));
            };
            // The order matters: the first initialiser sets fPeak, which the second one reads. The
            // limit is 60 dB below the loudest output, but not under 2.5e-4, so that quiet effects
            // aren't held to less.
            const float fRest = rest(true), fLimit = 1e-3f * std::max(fPeak, 0.25f);
            CAPTURE(uRound);
            CAPTURE(dTail);
            if (fRest > fLimit) // unless it hums by itself
                CHECK(fRest < fLimit + 2.0f * rest(false));
        });
}

TEST_CASE("What an effect hears and shows is no change to save")
{
    // A click of 200 frames every half second makes eight beats in the 4 s below, enough for
    // meters and followers to move.
    const auto Beats = [](long l) { return l % 24000 < 200 ? 0.5f : 0.0f; };
    ForEffects({}, [&](auto pFactory) {
        CEffect effect(pFactory());
        SettingOf(*effect.m_pPlugIn);
        for (int i = 0; i < 20; ++i) {
            Play(effect, 0.2, Beats);
            effect->Idle();
        }
        CHECK_FALSE(effect->IsSettingDirty());
    });
}

// Hosts do so for each step back
TEST_CASE("What rings goes on when an effect loads the setting that it has")
{
    const std::vector<float> vNoise = Noise(24000, 0.25f);
    ForEffects({}, [&](auto* pFactory) {
        const auto tail = [&](bool bLoads) {
            CEffect plugIn(pFactory());
            Play(plugIn, 0.5, Round(vNoise));
            // The setting is the effect's own, taken at this moment, so that loading it changes no
            // value and can only disturb what still rings.
            if (bLoads) {
                const std::vector<char> v = SettingOf(*plugIn);
                plugIn->SetSettings(v.data(), long(v.size()), 0, nullptr);
            }
            const auto silence = [](long) { return 0.0f; };
            Play(plugIn, 0.05, silence);
            return Peak(Play(plugIn, 1.0, silence));
        };
        // With a tail of 0.1 the reloaded effect must keep more than 0.069. The 1e-3 lets effects
        // pass that have no tail at all, where both sides would otherwise be 0.
        CHECK(tail(true) > 0.7f * tail(false) - 1e-3f);
    });
}

TEST_CASE("What rings behind a burst comes at the same time at every sample rate")
{
    const TNames leftOut = {
        "Dude", "Grotto", // count in frames
        "Space Jigsaw",   // makes its room by chance
    };
    constexpr size_t kBurst = 5, kEnd = 2000; // ms
    // Four points for each ms of the burst, and two spare ones because the interpolation reads the
    // point behind. The burst is drawn from these by time and not by frame, so every rate gets the
    // same wave.
    const std::vector<float> vPoints = Noise(4 * kBurst + 2);
    ForEffects(leftOut, [&](auto* pFactory) {
        const auto quarters = [&](float fFs) { // when a quarter of its energy has come, the half, and three quarters
            CEffect plugIn(pFactory(), fFs);
            const auto ms = [=](long lFrame) { return size_t(1000.0 * double(std::max(lFrame, 0L)) / double(fFs)); };
            // Play counts 48000 frames to the second, hence the factor: at 96 kHz it is asked for
            // 4 s, which are 192000 frames and thus 2 s of sound.
            const TSound sound = Play(plugIn, 2.0 * double(fFs) / 48000.0, [&](long l) {
                const float fPoint = 4000.0f * float(l) / fFs, fShare = fPoint - std::floor(fPoint);
                float const* const p = vPoints.data() + long(fPoint);
                return ms(l) < kBurst ? p[0] + fShare * (p[1] - p[0]) : 0.0f;
            });
            std::vector<double> vEnergy(kEnd);
            for (const auto& v : sound)
                for (size_t i = 0; i < v.size(); ++i)
                    if (const size_t u = ms(long(i) - plugIn->GetProcessDelay()); u > kBurst + 10 && u < kEnd)
                        vEnergy[u] += double(v[i] * v[i]) / double(fFs);
            const double dAll = std::accumulate(vEnergy.begin(), vEnergy.end(), 0.0);
            std::array<double, 3> aTimes{};
            double dSum = 0.0;
            // Finds each quarter by going on proportionally within the ms where the running sum
            // passes it. Energies of 1 and 3 give the times 1, 1.33 and 1.67. Several quarters may
            // fall into one ms, hence the inner loop. If hardly anything rings, the times stay 0
            // and the comparison passes.
            for (size_t u = 0, n = 0; dAll > 1e-5 && n < 3; dSum += vEnergy[u++])
                for (; n < 3 && dSum + vEnergy[u] >= 0.25 * double(n + 1) * dAll; ++n)
                    aTimes[n] = double(u) + (0.25 * double(n + 1) * dAll - dSum) / vEnergy[u];
            return aTimes;
        };
        const auto a48 = quarters(48000.0f);
        for (const float fFs : { 44100.0f, 96000.0f })
            CHECK(std::abs(quarters(fFs)[1] - a48[1]) <
                  0.5 + 0.05 * (a48[2] - a48[0])); // echoes are sharp, rooms aren't
    });
}

TEST_CASE("An empty block changes nothing, be it the first one or amid the sound")
{
    const std::vector<float> vNoise = Noise(24000, 0.25f);
    for (unsigned uRound : { 0u, 3u })
        ForEffects({}, [&](auto* pFactory) {
            CEffect plugIn(pFactory()), other(pFactory());
            TurnAll(*plugIn, uRound);
            TurnAll(*other, uRound);
            CAPTURE(uRound);
            // The first turn puts the empty block before any sound, the second one into the middle
            // of it. The twin gets the same noise without empty blocks.
            for (int i = 0; i < 2; ++i) {
                plugIn.Run(0);
                CHECK(Difference(Play(plugIn, 0.1, Round(vNoise)), Play(other, 0.1, Round(vNoise))) < 1e-3f);
            }
        });
}

TEST_CASE("What is set between a reset and the first sound holds from its first frame on")
{
    const std::vector<float> vNoise = Noise(24000, 0.25f);
    ForEffects({}, [&](auto* pFactory) {
        CEffect plugIn(pFactory());
        for (long i = 1; i < plugIn->GetNumControllers(); ++i) {
            if (!IsTurned(*plugIn, i))
                continue;
            // Both ways first play noise, so that the reset has something to clear. Setting before
            // the reset is the yardstick; setting after it must not fade in or glide from the old
            // value.
            const auto play = [&](bool bBefore) { // whether it is set before the reset
                plugIn->Reset();
                Play(plugIn, 0.1, Round(vNoise));
                const long lBefore = plugIn->CtrlGetFaderPosition(i), lRange = plugIn->CtrlGetRange(i);
                if (!bBefore) {
                    plugIn->Reset();
                    plugIn.Run(0); // which some hosts send first
                }
                plugIn->CtrlSetFaderPosition(i, (lBefore + std::max(lRange / 2, 1L)) % (lRange + 1), kSourceUser);
                if (bBefore)
                    plugIn->Reset();
                // Without this the noise would go on from another place, and the two runs couldn't
                // be compared.
                plugIn.m_lPosition = 0;
                const TSound sound = Play(plugIn, 0.03, Round(vNoise));
                plugIn->CtrlSetFaderPosition(i, lBefore, kSourceUser);
                return sound;
            };
            CAPTURE(i);
            const TSound sound = play(true);
            // A gap is forgiven if two runs in the same order differ by more than a third of it.
            if (const float fGap = Difference(sound, play(false)); fGap > 0.02f)
                CHECK(fGap < 3.0f * Difference(sound, play(true))); // what is different each time
        }
    });
}

// Each switch and menu is turned away for a while, and each mix and the whole effect let the sound through
TEST_CASE("What has rested comes back silent")
{
    const TNames leftOut = {
        "Test Oscillator", "Oscillator", // never silent
        "Tumble FX",                     // its reverb never rests, and what is held on its pads goes on
    };
    const auto silence = [](long) { return 0.0f; };
    const std::vector<float> vNoise = Noise(4800, 0.25f);
    for (unsigned uRound = 0; uRound < 4; ++uRound)
        ForEffects(leftOut, [&](auto* pFactory) {
            std::vector<long> vTurned = { 0 }; // stands for the bypass
            {
                CEffect plugIn(pFactory());
                TurnAll(*plugIn, uRound);
                // Looks through the first 200 controllers at most. This instance serves only to
                // find candidates and is gone before the comparisons begin.
                for (long i = 1; i < std::min(plugIn->GetNumControllers(), 200L); ++i) {
                    char acName[100] = "";
                    plugIn->CtrlGetName(i, acName, sizeof acName);
                    if (IsTurned(*plugIn, i) && std::strcmp(acName, "Freeze") != 0 &&
                        (plugIn->CtrlGetFlags(i) & (C::kFlagSwitch | C::kFlagMenu) || std::strstr(acName, "Mix")))
                        vTurned.push_back(i);
                }
            }
            // Tries at most five candidates in a round, spread over the list: with 12 the step is
            // 3. Even rounds start at the bypass and odd ones behind it, so that different ones
            // get their turn.
            for (size_t k = uRound % 2; k < vTurned.size(); k += 1 + vTurned.size() / 5) {
                const long i = vTurned[k];
                const auto play = [&](bool bRests) { // how loud it was, at last before it came back, and then
                    CEffect plugIn(pFactory());
                    TurnAll(*plugIn, uRound);
                    // A switch or menu goes to another entry, which depends on the round: from 2
                    // in a range of 3, round 1 goes to (2 + 1 + 1) % 4 = 0. A mix goes to 0, which
                    // lets the sound through.
                    const long lNow = plugIn->CtrlGetFaderPosition(i), lRange = plugIn->CtrlGetRange(i),
                               lOther = plugIn->CtrlGetFlags(i) & (C::kFlagSwitch | C::kFlagMenu)
                                            ? (lNow + 1 + long(uRound) % std::max(lRange, 1L)) % (lRange + 1)
                                            : 0;
                    const auto rest = [&](bool bOn) {
                        if (i > 0)
                            plugIn->CtrlSetFaderPosition(i, bOn ? lOther : lNow, kSourceUser);
                        else
                            bOn ? plugIn->SetBypass() : plugIn->ClrBypass();
                    };
                    const std::vector<char> vSetting = SettingOf(*plugIn);
                    const float fPeak = Peak(Play(plugIn, 0.1, Round(vNoise)));
                    if (bRests)
                        rest(true);
                    // The sound has one second to fade while the part rests, and its last 0.4 s
                    // show what is heard anyway. What was frozen inside instead of fading would
                    // come out after the return.
                    Play(plugIn, 0.6, silence);
                    const float fBefore = Peak(Play(plugIn, 0.4, silence));
                    if (bRests)
                        rest(false);
                    // If turning there and back has moved another controller, the effect is no
                    // longer the same, and the run counts as silent.
                    const bool bSame = SettingOf(*plugIn) == vSetting; // others may have followed it
                    return std::array{ fPeak, fBefore, bSame ? Peak(Play(plugIn, 0.2, silence)) : 0.0f };
                };
                const auto [fPeak, fBefore, fBack] = play(true);
                CAPTURE(uRound);
                CAPTURE(i);
                if (const float fLimit = std::max(1e-3f * std::max(fPeak, 0.25f), 2.0f * fBefore); fBack > fLimit)
                    CHECK(fBack < fLimit + 2.0f * play(false)[2]); // else it would still sound anyway
            }
        });
}

TEST_CASE("Mixes and switches turned up from 0 under a steady tone make no step")
{
    const TNames leftOut = {
        "Phase Jogger", "Duo Sweep", // their sweeps make the tone louder for a moment
    };
    ForEffects(leftOut, [](auto* pFactory) {
        CEffect plugIn(pFactory());
        for (long i = 1; i < plugIn->GetNumControllers(); ++i) {
            if (!IsTurned(*plugIn, i))
                continue;
            char acName[100] = "";
            plugIn->CtrlGetName(i, acName, sizeof acName);
            if (!(plugIn->CtrlGetFlags(i) & C::kFlagSwitch) && !std::strstr(acName, "Mix"))
                continue;
            const long lBefore = plugIn->CtrlGetFaderPosition(i);
            float fTone = 0.0f, fStep = 0.0f;
            // First rests at 0, then goes to the top. The settled part of both, from 0.2 s on,
            // tells how much the tone jumps by itself; the step is looked for only in the first
            // 0.2 s after turning up.
            for (long lTo : { 0L, plugIn->CtrlGetRange(i) }) {
                plugIn->CtrlSetFaderPosition(i, lTo, kSourceUser);
                for (const auto& v : Play(plugIn, 0.3, Round(Tone()))) {
                    KeepLargest(fTone, LargestJump(v, 9600));
                    if (lTo)
                        KeepLargest(fStep, LargestJump(v, 1, 9600));
                }
            }
            CAPTURE(i);
            CAPTURE(acName);
            CHECK(fStep < 2.0f * fTone + 1e-3f);
            plugIn->CtrlSetFaderPosition(i, lBefore, kSourceUser);
        }
    });
}

TEST_CASE("Old sound that is still inside makes no step behind the mute of a switch, however short the blocks are")
{
    constexpr long kDoppler = 2, kOperatingMode = 8;
    for (const auto& [pfnNew, lSwitch] : { std::pair(&NewInstanceCBinauralPanShell, kDoppler),
                                           { &NewInstanceCFrequencyShifterShell, kOperatingMode } }) {
        CAPTURE(lSwitch);
        CTestPlugIn plugIn(pfnNew());
        std::vector<float> v;
        for (size_t i = 0; i < 48000; i += 64) {
            // Met only because 24000 is a multiple of the block length. With another length that
            // doesn't divide it, the switch would never be turned and the test would show nothing.
            if (i == 24000)
                plugIn->CtrlSetFaderPosition(lSwitch, 1, kSourceUser);
            for (auto& vIn : plugIn.m_vIn)
                std::copy_n(&Tone()[i], 64, vIn.begin());
            plugIn.Run(64);
            v.insert(v.end(), plugIn.m_vOut[0].begin(), plugIn.m_vOut[0].begin() + 64);
        }
        CHECK(LargestJump(v, 24000) < 2.0f * LargestJump(Tone()));
    }
}

TEST_CASE("Filters that are made aside while somebody listens come soon, and without a click")
{
    static constexpr struct
    {
        char const* m_pWhat;
        CPlugInShell* (*m_pFactory)();
        long m_lParam;
        float m_fValue;
    } kCases[] = {
        { "headphone equaliser", NewInstanceCBinauralProcessingShell, 1, 0.0f },
        { "loudspeaker", NewInstanceCFIRFilterShell, 1, 1.0f },
        { "crossover", NewInstanceCMBWaveShaperShell, 2, 900.0f },
        { "phase filter", NewInstanceCSchroederPhaseShell, 1, 0.4f },
        { "microphone", NewInstanceCGuitarAmp2Shell, 15, 0.7f },
    };
    constexpr long kBlocks = 250, kChange = 50;
    for (const auto& c : kCases) {
        CAPTURE(c.m_pWhat);
        CEffect expected(c.m_pFactory());
        // Set before the reset and rendered offline, so this one has the new filter from its first
        // block on and shows what the live one must arrive at.
        expected->CtrlSetValue(c.m_lParam, c.m_fValue);
        expected->Reset();
        const TSound steady = Play(expected, double(kBlocks * 512) / 48000.0, Round(Tone()));

        CTestPlugIn live(c.m_pFactory());
        live->Reset();
        std::vector<float> vHeard;
        float fGap = 1.0f;
        // Plays on a thread of its own, as a host does, so that the filter has to be made
        // elsewhere. Joining at once keeps the captured locals valid.
        std::thread([&] {
            for (long b = 0; b < kBlocks; ++b) {
                if (b == kChange)
                    live->CtrlSetValue(c.m_lParam, c.m_fValue);
                const std::vector<float> vBlock = Play(live, 512.0 / 48000.0, Round(Tone()))[0];
                fGap = Difference(vBlock, { steady[0].begin() + b * 512, steady[0].begin() + (b + 1) * 512 });
                vHeard.insert(vHeard.end(), vBlock.begin(), vBlock.end());
                // As long as the new filter isn't heard, real time is given to whoever makes it:
                // up to 199 pauses, about 10 s. Once the output matches, the rest runs at full
                // speed.
                if (b > kChange && fGap > 1e-4f)
                    std::this_thread::sleep_for(std::chrono::milliseconds(50));
            }
        }).join();
        // Holds the gap of the last block, so the live effect must end on the steady sound and not
        // just touch it in passing.
        CHECK(fGap < 1e-4f);
        CHECK(LargestBend(vHeard, 9600) < 1e-3f); // the tone itself bends by 2e-4
    }
}

TEST_CASE("A bounce on another thread sounds like one on the main thread, from its first block on")
{
    ForEffects({}, [](auto* pFactory) {
        const auto bounce = [=](bool bOtherThread) {
            CEffect plugIn(pFactory());
            TSound sound;
            // The reset belongs to the part that changes threads, while the effect is made and
            // destroyed on the main thread in both cases.
            const auto play = [&] {
                plugIn->Reset();
                sound = Play(plugIn, 0.1, Round(Tones()));
            };
            bOtherThread ? std::thread(play).join() : play();
            return sound;
        };
        const TSound sound = bounce(false);
        const float fChance = Difference(sound, bounce(false)); // what is different each time
        CHECK(Difference(sound, bounce(true)) < 1e-3f + 10.0f * fChance);
    });
}

TEST_CASE("Right behind a reset, a live thread plays the same as the main thread")
{
    ForEffects({}, [](auto* pFactory) {
        const auto play = [=](bool bLive) {
            CTestPlugIn plugIn(pFactory());
            // Here the reset stays on the main thread and only the playing moves, without the
            // offline key, so that nothing may still be pending when the first block comes.
            plugIn->Reset();
            TSound sound;
            const auto begin = [&] { sound = Play(plugIn, 0.1, Round(Tones())); };
            bLive ? std::thread(begin).join() : begin();
            return sound;
        };
        const TSound sound = play(false);
        const float fChance = Difference(sound, play(false)); // some sound different each time
        CHECK(Difference(sound, play(true)) < 1e-3f + 10.0f * fChance);
    });
}

TEST_CASE("After a reset nothing of before is heard: an effect sounds like a new one")
{
    const TNames leftOut = {
        "Tumble FX", // what is held on its pads goes on
    };
    const std::vector<float> vNoise = Noise(24000, 0.25f);
    for (unsigned uRound = 0; uRound < 2; ++uRound)
        ForEffects(leftOut, [&](auto* pFactory) {
            // With 0 s before, nothing is played and the effect is as good as new, which gives the
            // yardstick. The position goes back to 0 so that both hear the tones from the same
            // frame.
            const auto play = [&](double dBefore) {
                CEffect plugIn(pFactory());
                TurnAll(*plugIn, uRound);
                Play(plugIn, dBefore, Round(vNoise));
                plugIn->Reset();
                plugIn.m_lPosition = 0;
                return Play(plugIn, 1.0, Round(Tones()));
            };
            CAPTURE(uRound);
            const TSound sound = play(0.0);
            const bool bGoesOn =
                std::unique_ptr<CPlugInShell>(pFactory())->GetPeculiarities() & CPlugInShell::kGoesOnThroughReset;
            // Compares bit by bit whether two new ones agree. Effects that differ from run to run
            // are left out, since the narrow limit would mean nothing for them.
            if (!bGoesOn && sound == play(0.0)) // nothing is left to chance
                CHECK(Difference(sound, play(1.0)) < 1e-6f);
        });
}

#ifndef VXDSP_DEBUG // there a set-up insists on the main thread
TEST_CASE("Effects come and go on a second thread while the idle timer runs")
{
    std::vector<CPlugInShell* (*)()> vFactories;
    // Collected before the thread starts, so the list is set up and the checks in ForEffects run
    // on the main thread alone.
    ForEffects({}, [&](auto* pFactory) { vFactories.push_back(pFactory); });
    std::atomic<bool> bDone{ false };
    std::thread other([&] {
        for (auto* pFactory : vFactories)
            for (int i = 0; i < 3; ++i)
                CEffect plugIn(pFactory());
        bDone = true;
    });
    // The main thread keeps the idle timer and its loop busy until the last effect is gone. The
    // join must come before the flag and the list go out of scope.
    while (!bDone) {
        CTimedIdle::Instance()->Pulse();
        MainLoop::RunOnce();
    }
    other.join();
}
#endif
