// Parameters: time of one change from a host, with and without its text, and of setting up a plug-in with 500 of them
#include "Timing.h"
#include "framework/PlugInShell.h"
#include "platform/Host.h"
#include <cstdio>
#include <cstdlib>
#include <new>

// Times the set-up of a plug-in with 500 parameters and then 20000 parameter changes, without and
// with conversion to text. The global allocation operators are replaced so that the changes can
// also be checked for heap use. CLargeShell supplies the parameters by repeating a row of five
// kinds, and does no audio work.
static long s_lAllocations;
// Replaces the operator for the whole program. The default array form calls it too, so arrays are
// counted as well.
void* operator new(size_t uSize)
{
    ++s_lAllocations;
    if (void* p = std::malloc(uSize))
        return p;
    throw std::bad_alloc();
}
// Memory comes from malloc above, so both forms of delete have to give it back with free.
void operator delete(void* p) noexcept { std::free(p); }
void operator delete(void* p, size_t) noexcept { std::free(p); }

// The kinds that a large instrument is made of
static constexpr TParamRow kRow[] = {
    { 0, EParamKind::Linear,   "Level", "Level", "dB", -48, 12, 600, 0, "%f", { .plus = true } },
    { 1, EParamKind::Log,      "Cutoff", "Cut", "Hz", 20, 20000, 1000, 1000, "%.0f", { .digits = 3 } },
    { 2, EParamKind::Poly,     "Attack", "Att", "ms", 0, 5000, 127, 10, "#4.1", { .exponent = 4, .linearShare = 0.1f } },
    { 3, EParamKind::PolySync, "Rate", "Rate", "Hz", 0.1f, 20, 100, 2, "%.2f", { .exponent = 3 } },
    { 4, EParamKind::Menu,     "Mode", "Mode", "", 0, 0, 0, 0, "%f", { .menu = { { "Low Pass" }, { "Band Pass" }, { "High Pass" } } } },
};
static constexpr int kParams = 500;

class CLargeShell final : public CPlugInShell
{
public:
    CLargeShell() : CPlugInShell("Large", nullptr, nullptr, 0) {}
    long OnSetup() override
    {
        // Repeats the five rows at 1, 6, 11 and so on up to 496: a hundred times, for the indices
        // 1 to 500.
        for (int i = 1; i < kParams; i += int(std::size(kRow)))
            AddControllers(kRow, i);
        ResetAllControllersToDefaultValue();
        return 0;
    }
    void OnExecute(TProcessInfo*) override {}
    void OnReset() override {}
    long GetNumControllers() const override { return kParams + 5; }
};

int main()
{
    CHost host;
    const auto Make = [&] {
        // The plug-in is given the address of host, which is declared first and so outlives every
        // instance made here.
        auto pPlugIn = std::make_unique<CLargeShell>();
        pPlugIn->SetHost(&host);
        pPlugIn->SelectIOConfiguration(0);
        pPlugIn->Setup(48000.0f, 512, 0, VXDSPPlugIn::kNormalQuality);
        return pPlugIn;
    };
    std::printf("set up 500 parameters: %.3f ms (limit 5)\n", 1e-6 * Nanoseconds(Make, 1));

    const auto pPlugIn = Make();
    constexpr int kChanges = 20000;
    for (const bool bText : { false, true }) {
        long lPosition = 0;
        char aText[64];
        long lAllocations = 0;
        const double dTime = Nanoseconds(
            [&] {
                const long lBefore = s_lAllocations;
                for (int i = 0; i < kChanges; ++i) {
                    // Walks through the indices 1 to 499 and starts over, so all five kinds take
                    // part equally or nearly so.
                    const long lIndex = 1 + i % (kParams - 1);
                    // The remainder keeps the position within 0 to the control's range. Between
                    // two visits to an index lPosition grows by 499, a prime, so the position
                    // differs from the last one unless range + 1 is 1 or 499.
                    pPlugIn->CtrlSetFaderPosition(lIndex, ++lPosition % (pPlugIn->CtrlGetRange(lIndex) + 1),
                                                  kSourceAutomation);
                    if (bText)
                        pPlugIn->CtrlGetValueString(lIndex, aText, sizeof aText, pPlugIn->CtrlGetFaderPosition(lIndex));
                }
                // Adds up over all timed calls, and is printed as a total, not per change.
                lAllocations += s_lAllocations - lBefore;
            },
            1);
        std::printf("one change%s: %.3f us (limit 2), %ld allocations\n", bText ? " and its text" : "",
                    1e-3 * dTime / kChanges, lAllocations);
    }
}
