/*
 * Finds the layout that suits a sound and puts layouts into words for lists and messages. A layout
 * has two numbers here: its index in the plug-in's list, which the static functions,
 * DescribeLayout and the selection itself use, and its identifier, which the other public
 * functions answer. SelectLayout looks up or chooses an index, checks it against the sound and
 * only then selects it.
 */
#include "Layouts.h"
#include "Errors.h"
#include "FileSpeakers.h"
#include "framework/PlugInShell.h"

static std::string FormatName(TAudioBusFormat eFormat)
{
    // The position is the format's value, so the order must follow TAudioBusFormat. Values outside
    // the table are described by their number of channels.
    static constexpr char const* kNames[] = { "none",  "mono",  "stereo",     "quad",     "LCRS",
                                              "5.1",   "6.1",   "7.1 legacy", "7.1 SDDS", "7.1",
                                              "5.1.2", "5.1.4", "7.1.2",      "7.1.4",    "7.1.6" };
    return eFormat >= 0 && size_t(eFormat) < std::size(kNames)
               ? kNames[eFormat]
               : std::to_string(NumChannelsForFormat(eFormat)) + " channels";
}

// Names the busses; several of one format in a row are counted
static std::string BusNames(tIOConfig const& layout, bool bInputs)
{
    TAudioBusFormat const* const pFormats = bInputs ? layout.inputs : layout.outputs;
    const long lCount = bInputs ? layout.numInputs : layout.numOutputs;
    std::string s;
    // lSame is the length of the run that begins at b, and the next step jumps over it. The first
    // input never joins a run, because the inputs after it are side chains: three stereo inputs
    // give "stereo, side chain 2 x stereo".
    for (long b = 0, lSame = 0; b < lCount; b += lSame) {
        for (lSame = 1; b + lSame < lCount && pFormats[b + lSame] == pFormats[b] && !(bInputs && b == 0);)
            ++lSame;
        s += std::string(b ? ", " : "") + (bInputs && b ? "side chain " : "") +
             (lSame > 1 ? std::to_string(lSame) + " x " : "") + FormatName(pFormats[b]);
    }
    return s.empty() ? "none" : s;
}

std::string DescribeLayout(CPlugInShell& plugIn, long lLayout)
{
    tIOConfig const& layout = *plugIn.GetIOConfigList()[lLayout];
    return BusNames(layout, true) + " → " + BusNames(layout, false);
}

static long ChannelsOf(TAudioBusFormat const* pFormats, long lBusses, long lBus)
{
    // A bus that the layout doesn't have counts as 0 channels, so callers needn't check the number
    // of busses first.
    return lBus < lBusses ? NumChannelsForFormat(pFormats[lBus]) : 0;
}

// Chooses a layout with as many input channels as the sound; of several, one with the sound's speakers, and then one
// with as many output channels. If there is none, a mono sound takes a stereo layout, which gets it on both sides.
// Instruments take the first stereo output. Among equally good layouts the side chain decides.
static long BestLayout(CPlugInShell& plugIn, long lChannels, long lSideChains, std::vector<unsigned> vSpeakers)
{
    // Without known speakers, four channels count as quad; otherwise nothing would tell a quad
    // layout from LCRS.
    if (vSpeakers.empty() && lChannels == 4)
        vSpeakers = FileSpeakersFor(kBusQuad);
    // A score of 0 means unsuitable. As the best score starts at 0, such a layout is never chosen,
    // and -1 remains if all are like that.
    long lBest = -1, lBestScore = 0;
    for (long i = 0; i < plugIn.GetNumIOConfigurations(); ++i) {
        tIOConfig const& layout = *plugIn.GetIOConfigList()[i];
        const long lIn = ChannelsOf(layout.inputs, layout.numInputs, 0),
                   lOut = ChannelsOf(layout.outputs, layout.numOutputs, 0);
        // The right speakers outweigh the right number of outputs: for a quad sound, quad to
        // stereo gets 3 + 0 + 2 = 5, LCRS to LCRS 3 + 1 + 0 = 4. Mono into stereo gets 1, less
        // than any layout with the sound's own number of channels.
        long lScore = 0;
        if (lChannels == 0 || lIn == 0)
            lScore = 1 + (lIn == 0) + 2 * (lOut == 2);
        else if (lIn == lChannels)
            lScore = 3 + (lOut == lIn) + 2 * HasSpeakersOf(layout.inputs[0], vSpeakers);
        else if (lChannels == 1 && lIn == 2)
            lScore = 1;
        // Doubling makes room for the side chain below the other criteria: 4 becomes 8 or 9, still
        // less than the 10 that comes from 5.
        if (lScore)
            lScore = 2 * lScore + (lSideChains && ChannelsOf(layout.inputs, layout.numInputs, 1) == lSideChains);
        // Only a higher score replaces the best one, so the plug-in's order decides between
        // equals.
        if (lScore > lBestScore) {
            lBest = i;
            lBestScore = lScore;
        }
    }
    return lBest;
}

static std::string ListLayouts(CPlugInShell& plugIn)
{
    // Begins with a semicolon because it is the tail of an error message. It gives identifiers,
    // not indices, because SelectLayout takes these.
    std::string s = "; there are ";
    for (long i = 0; i < plugIn.GetNumIOConfigurations(); ++i)
        s += (i ? ", " : "") + std::to_string(plugIn.GetIOConfigList()[i]->id) + " (" + DescribeLayout(plugIn, i) + ")";
    return s;
}

long LayoutFromMonoToStereo(CPlugInShell& plugIn)
{
    for (long i = 0; i < plugIn.GetNumIOConfigurations(); ++i)
        if (tIOConfig const& layout = *plugIn.GetIOConfigList()[i];
            ChannelsOf(layout.inputs, layout.numInputs, 0) == 1 &&
            ChannelsOf(layout.outputs, layout.numOutputs, 0) == 2)
            return layout.id;
    return -1;
}

long LayoutForStereo(CPlugInShell& plugIn)
{
    // The same choice as SelectLayout makes for a stereo sound with unknown speakers and no side
    // chain, but nothing is selected.
    const long l = BestLayout(plugIn, 2, 0, {});
    return l < 0 ? -1 : plugIn.GetIOConfigList()[l]->id;
}

long SelectLayout(CPlugInShell& plugIn, long lID, long lChannels, long lSideChains,
                  const std::vector<unsigned>& vSpeakers)
{
    const long lCount = plugIn.GetNumIOConfigurations();
    // Having no layouts is only acceptable if the caller didn't ask for a particular one.
    if (lCount == 0 && lID < 0)
        return -1;
    const long lLayout =
        lID < 0 ? BestLayout(plugIn, lChannels, lSideChains, vSpeakers) : plugIn.GetIndexForIOConfigurationID(lID);
    // From here on a negative lLayout is an error: the sound's if the choice was automatic, the
    // caller's if the identifier was given.
    if (lLayout < 0 && lID < 0)
        throw TFailure("the plug-in has no layout for " + std::to_string(lChannels) + " channels" +
                       ListLayouts(plugIn));
    if (lLayout < 0)
        throw TUsageError("the plug-in has no layout " + std::to_string(lID) + ListLayouts(plugIn));
    tIOConfig const& layout = *plugIn.GetIOConfigList()[lLayout];
    const long lIn = ChannelsOf(layout.inputs, layout.numInputs, 0);
    // Checked for a given identifier only, because the automatic choice may put a mono sound into
    // a stereo layout on purpose.
    if (lID >= 0 && lChannels && lIn != lChannels)
        throw TFailure("layout " + std::to_string(lID) + " takes " + std::to_string(lIn) +
                       " channels, and the sound has " + std::to_string(lChannels));
    if (!plugIn.SelectIOConfiguration(lLayout))
        throw TFailure("the plug-in refused the layout for " + std::to_string(lChannels) + " channels");
    return layout.id;
}
