// How much of an instrument is imported
#include "quasar/preset/import/InstrumentLoader.h"
#include "quasar/preset/import/QuasarImportManager.h"
#include <algorithm>
#include <set>

namespace QuasarSharedLib2 {

static constexpr int kKeys = 128, kVelocities = 128;

static bool CoversKey(InstrRegion const& r, int iKey) { return r.lokey <= iKey && iKey <= r.hikey; }
static bool CoversVelocity(InstrRegion const& r, int i) { return r.lovel <= i && i <= r.hivel; }

// The turns of the regions that f accepts, in the order in which they appear
static std::vector<int> SeqPositions(InstrRegions const& vRegions, auto&& f)
{
    // A region that takes no turns is listed all the same, with its seqPosition of 1 by default,
    // unless f looks at seqPositionSet.
    std::vector<int> v;
    for (InstrRegion const& r : vRegions)
        if (f(r) && std::find(v.begin(), v.end(), r.seqPosition) == v.end())
            v.push_back(r.seqPosition);
    return v;
}

// Keeps the chosen regions, in their order
static void Keep(InstrRegions& vRegions, std::set<size_t> const& chosen)
{
    // The set yields ascending indexes, so u never gets ahead of uRegion and no region is
    // overwritten before it has moved: of 1 and 3, 1 goes to 0 and 3 goes to 1.
    size_t u = 0;
    for (const size_t uRegion : chosen) {
        if (u != uRegion)
            vRegions[u] = std::move(vRegions[uRegion]);
        ++u;
    }
    vRegions.resize(u);
}

// Fills in root keys, and missing key ranges: these end at the root key, and begin behind the next region below
static void FillInKeys(InstrRegions& vRegions)
{
    // This pass has to settle each hikey before the next one, which compares them with each other.
    for (InstrRegion& r : vRegions) {
        int iVelocity, iTrailing;
        if (r.rootKey == -1)
            r.rootKey = QuasarImportManager::getMidiNoteFromFilename(r.path, iVelocity, iTrailing);
        if (r.rootKey == -1)
            r.rootKey = r.lokey != -1 && r.hikey != -1 ? (r.lokey + r.hikey) / 2 : 60;
        if (r.hikey == -1) {
            r.hikey = r.rootKey;
            r.hikeyExplicit = false;
        }
    }
    for (InstrRegion& r : vRegions) {
        if (r.lokey != -1)
            continue;
        // Regions with roots 48 and 60 and no ranges get 0 to 48 and 49 to 60. Only lower ends
        // count, so layers that end on the same key also begin on the same key.
        r.lokey = 0;
        for (InstrRegion const& other : vRegions)
            if (other.hikey < r.hikey)
                r.lokey = std::max(r.lokey, other.hikey + 1);
    }
}

// Leaves at most iMost velocity layers on each key and turn, and at most iMost turns
static void ReduceLayers(InstrRegions& vRegions, int iMost)
{
    const int iStep = kVelocities / iMost;
    std::set<size_t> chosen;
    // Bits pile up over all keys: a region that serves layer 0 on one key and layer 1 on another
    // ends up with both, and so with all velocities.
    std::vector<unsigned> vLayers(vRegions.size()); // bit i: the region was chosen for layer i
    std::vector<size_t> vHere;
    for (int iKey = 0; iKey < kKeys; ++iKey) {
        std::vector<int> vTurns = SeqPositions(vRegions, [=](InstrRegion const& r) { return CoversKey(r, iKey); });
        vTurns.push_back(-1); // regions that take no turns
        for (const int iTurn : vTurns) {
            vHere.clear();
            for (size_t i = 0; i < vRegions.size(); ++i)
                if (InstrRegion const& r = vRegions[i];
                    CoversKey(r, iKey) && (r.seqPositionSet ? r.seqPosition : -1) == iTurn)
                    vHere.push_back(i);
            if (vHere.size() <= size_t(iMost)) {
                chosen.insert(vHere.begin(), vHere.end());
                continue;
            }
            for (int iLayer = 0; iLayer < iMost; ++iLayer) {
                const int iTop = iStep * (iLayer + 1);
                // With two layers the tops are 64 and 128: of regions that end at 40, 80 and 127,
                // the one at 80 is nearest to the first and the one at 127 to the second. With one
                // layer the highest hivel wins.
                const size_t i = *std::min_element(vHere.begin(), vHere.end(), [&](size_t a, size_t b) {
                    return std::abs(vRegions[a].hivel - iTop) < std::abs(vRegions[b].hivel - iTop);
                });
                chosen.insert(i);
                vLayers[i] |= 1u << iLayer;
            }
            for (const size_t i : vHere) // layers meet, and don't overlap
                if (vLayers[i]) {
                    // In that example 80 becomes 0 to 63, and 127 becomes 64 to 127. A region
                    // chosen for both layers, or for the only one, gets 0 to 127.
                    vRegions[i].lovel = vLayers[i] & 1 ? 0 : iStep;
                    vRegions[i].hivel = vLayers[i] >> (iMost - 1) ? kVelocities - 1 : iStep - 1;
                }
        }
    }
    std::vector<int> vTurns = SeqPositions(vRegions, [](InstrRegion const& r) { return r.seqPositionSet; });
    std::sort(vTurns.begin(), vTurns.end());
    // Turns may have gaps, so the limit comes from the sorted list: of 1, 2, 5 and 6 with iMost 2,
    // vTurns[2] is 5, and 5 and 6 go. Regions without turns stay.
    if (vTurns.size() > size_t(iMost))
        std::erase_if(chosen, [&](size_t i) {
            return vRegions[i].seqPositionSet && vRegions[i].seqPosition >= vTurns[size_t(iMost)];
        });
    Keep(vRegions, chosen);
}

// The topmost region goes up to the last key unless the instrument says where it ends
static void ExtendToTop(InstrRegions& vRegions)
{
    // Done for each velocity and turn, as layers may have different topmost regions. pTop can't
    // stay null below, because iTurn was taken from a region that covers this velocity.
    for (int v = 0; v < kVelocities; ++v)
        for (const int iTurn : SeqPositions(vRegions, [=](InstrRegion const& r) { return CoversVelocity(r, v); })) {
            InstrRegion* pTop = nullptr;
            for (InstrRegion& r : vRegions)
                if (CoversVelocity(r, v) && r.seqPosition == iTurn && (!pTop || r.hikey > pTop->hikey))
                    pTop = &r;
            if (!pTop->hikeyExplicit) {
                pTop->hikey = kKeys - 1;
                pTop->hikeyExplicit = true;
            }
        }
}

// Chooses the regions of a group that are nearest to the C of an octave; iOctave -1: to the middle of all its keys
static void ChooseNearest(InstrRegions const& vRegions, std::set<size_t>& chosen, int iGroup, int iOctave,
                          size_t uNotes)
{
    const int iFrom = iOctave < 0 ? 0 : 12 * iOctave;
    const int iTo = iOctave < 0 ? kKeys - 1 : std::min(iFrom + 11, kKeys - 1);
    std::vector<size_t> vHere;
    int iLowest = kKeys, iHighest = -1;
    for (size_t i = 0; i < vRegions.size(); ++i) {
        InstrRegion const& r = vRegions[i];
        if (r.groupIndex != iGroup)
            continue;
        iLowest = std::min(iLowest, r.lokey);
        iHighest = std::max(iHighest, r.hikey);
        if (r.lokey <= iTo && r.hikey >= iFrom)
            vHere.push_back(i);
    }
    const int iKey = iOctave < 0 ? (iLowest + iHighest) / 2 : iFrom;
    std::stable_sort(vHere.begin(), vHere.end(), [&](size_t a, size_t b) {
        // 0 if the key lies within the region, else the distance to its nearer end: from key 60, a
        // region on 62 to 65 is 2 away, and one on 50 to 57 is 3 away. On a tie the stable sort
        // prefers the earlier region.
        const auto distance = [&](InstrRegion const& r) { return std::max({ r.lokey - iKey, iKey - r.hikey, 0 }); };
        return distance(vRegions[a]) < distance(vRegions[b]);
    });
    chosen.insert(vHere.begin(), vHere.begin() + long(std::min(uNotes, vHere.size())));
}

// Gaps between two regions are shared by them; the outer ones go to the ends of the keyboard
static void FillGaps(InstrRegions& vRegions)
{
    // Where regions overlap, the last one in the list owns the key.
    InstrRegion* apOnKey[kKeys] = {};
    for (InstrRegion& r : vRegions)
        for (int iKey = std::max(r.lokey, 0); iKey <= std::min(r.hikey, kKeys - 1); ++iKey)
            apOnKey[iKey] = &r;
    InstrRegion* pBelow = nullptr;
    for (InstrRegion* const p : apOnKey) {
        if (!p || p == pBelow)
            continue;
        if (!pBelow)
            p->lokey = 0;
        else if (pBelow->hikey + 1 < p->lokey) {
            // An end at 50 and a start at 60 become 55 and 56. If just one key is free, the lower
            // region gets it.
            pBelow->hikey += (p->lokey - pBelow->hikey) / 2;
            pBelow->hikeyExplicit = true;
            p->lokey = pBelow->hikey + 1;
        }
        pBelow = p;
    }
    if (pBelow && !apOnKey[kKeys - 1]) {
        pBelow->hikey = kKeys - 1;
        pBelow->hikeyExplicit = true;
    }
}

// Keeps only regions of the group that has the most of them; on a tie the lower index wins.
// ReduceLayers has to run before, since ChooseNearest counts regions and not keys: two layers of
// one key could take both places of an octave.
static void ReduceKeys(InstrRegions& vRegions, ImportSize eSize)
{
    std::vector<size_t> vCounts; // regions of each group; at 0: regions in no group
    for (InstrRegion const& r : vRegions) {
        const size_t u = size_t(r.groupIndex + 1);
        vCounts.resize(std::max(vCounts.size(), u + 1));
        ++vCounts[u];
    }
    const int iGroup = int(std::max_element(vCounts.begin(), vCounts.end()) - vCounts.begin()) - 1;
    std::set<size_t> chosen;
    if (eSize == kSizeSingleSample)
        ChooseNearest(vRegions, chosen, iGroup, -1, 1);
    else
        for (int iOctave = 0; iOctave <= 10; ++iOctave)
            ChooseNearest(vRegions, chosen, iGroup, iOctave, eSize == kSizeTwoPerOctave ? 2 : 1);
    // A region that spans several octaves may be chosen repeatedly, but the set holds it once.
    // Dropping its neighbours is what opens the gaps.
    Keep(vRegions, chosen);
    FillGaps(vRegions);
}

// Whether two regions have a key in common, but different velocities
static bool HasVelocityLayers(InstrRegions const& vRegions)
{
    // Ranges that differ count even if they overlap; regions without a common key don't count,
    // however much their velocities differ.
    for (auto a = vRegions.begin(); a != vRegions.end(); ++a)
        for (auto b = a + 1; b != vRegions.end(); ++b)
            if (a->lokey <= b->hikey && b->lokey <= a->hikey && (a->lovel != b->lovel || a->hivel != b->hivel))
                return true;
    return false;
}

// Works on copies, so the loaded instrument can be processed again with other choices. FillInKeys
// comes first because the later steps compare keys, and a hikey of -1 would cover none.
void InstrumentLoader::process(InstrRegions& vRegions, InstrRegions& vGroups, int& iKeyswitch, bool bMergeGroups,
                               ImportSize eSize, bool bFullVelocityForOneGroup) const
{
    vRegions = regions;
    vGroups = groups;
    if (vRegions.empty())
        return;
    FillInKeys(vRegions);

    // If no region has a key switch, iKeyswitch stays at kLowestKeyswitch, and the filter below
    // removes nothing.
    if (iKeyswitch == kLowestKeyswitch)
        for (InstrRegion const& r : vRegions)
            if (r.keyswitch != -1 && (iKeyswitch == kLowestKeyswitch || r.keyswitch < iKeyswitch))
                iKeyswitch = r.keyswitch;
    if (iKeyswitch != kAllKeyswitches)
        std::erase_if(vRegions, [=](InstrRegion const& r) { return r.keyswitch != -1 && r.keyswitch != iKeyswitch; });

    const bool bMerged = bMergeGroups && mergeInstrGroups(vRegions, vGroups);
    if (eSize != kSizeUnlimited)
        ReduceLayers(vRegions, eSize == kSizeFourLayers ? 2 : 1);
    ExtendToTop(vRegions);
    if (eSize <= kSizeTwoPerOctave && !vRegions.empty())
        ReduceKeys(vRegions, eSize);

    // An empty list is fine here: all_of then never calls the predicate, so vRegions[0] isn't
    // read.
    const bool bOneGroup = std::all_of(vRegions.begin(), vRegions.end(),
                                       [&](InstrRegion const& r) { return r.groupIndex == vRegions[0].groupIndex; });
    if (!bMerged && bFullVelocityForOneGroup && bOneGroup && !HasVelocityLayers(vRegions))
        for (InstrRegion& r : vRegions) {
            r.lovel = 0;
            r.hivel = kVelocities - 1;
        }
}

int InstrumentLoader::getFirstSeqPosition(InstrRegions const& vRegions, int iLoKey, int iHiKey, int iLoVel, int iHiVel)
{
    // Ranges have no holes, so a region that covers both ends covers everything between them.
    int iFirst = -1;
    for (InstrRegion const& r : vRegions)
        if (r.seqPositionSet && CoversKey(r, iLoKey) && CoversKey(r, iHiKey) && CoversVelocity(r, iLoVel) &&
            CoversVelocity(r, iHiVel) && (iFirst == -1 || r.seqPosition < iFirst))
            iFirst = r.seqPosition;
    return iFirst;
}

} // namespace QuasarSharedLib2
