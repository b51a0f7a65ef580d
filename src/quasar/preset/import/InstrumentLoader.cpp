/*
 * Reads a sampler instrument by asking the host one question at a time about an open handle, and
 * turns its zones into regions. Groups are read before zones, because a zone starts as a copy of
 * its group and then narrows the ranges. A group with trigger 0 can't sound here, and its zones
 * are skipped. From finished regions, one can also be chosen as a short preview.
 */
#include "quasar/preset/import/InstrumentLoader.h"
#include "platform/FileRef.h"
#include "platform/Host.h"
#include "platform/Paths.h"
#include "quasar/ShellInterface.h"
#include "quasar/audio/zones/ZoneStart.h"
#include "quasar/content/QuasarSystemFeatures.h"
#include "quasar/preset/import/QuasarImportManager.h"
#include <algorithm>
#include <unordered_map>

namespace QuasarSharedLib2 {

static constexpr int kTempo = 120; // beats per minute, for groups that depend on the tempo

// Notes, velocities and controllers. Hosts answer -1 for what isn't known
static int MidiNumber(long long ll) { return int(std::clamp(ll, -1ll, 127ll)); }

// The host counts in thousandths of a decibel: -6000 becomes -6 dB.
static float Decibels(long long llThousandths) { return std::clamp(float(llThousandths) / 1000.0f, -144.0f, 6.0f); }

// Returns whether there are any regions. Once the handle is open, it is closed again whether or
// not the file could be loaded.
bool InstrumentLoader::load(QuasarShellInterface& shell, std::string const& sPath, bool bKeepControllerConditions)
{
    CHost* const pHost = shell.getHost();
    const long long llHandle = pHost ? pHost->SamplerInstrumentQuery(kSamplerOpen, 0, 0, 0) : 0;
    if (!llHandle)
        return false;
    const auto ask = [=](ESamplerQuery eWhat, long long llItem = 0) {
        return pHost->SamplerInstrumentQuery(eWhat, llHandle, llItem, 0);
    };
    const CFileRef file(sPath.c_str());
    // Only the low 16 bits of the answer tell about success, and 0 means success. The host gets
    // the address of the file reference, which lives until the end of this function.
    if (file.IsValid() && (ask(kSamplerLoadFile, reinterpret_cast<long long>(&file)) & 0xFFFF) == 0) {
        ask(kSamplerPrepareGroups);
        loadGroups(ask, bKeepControllerConditions);
        loadZones(ask, shell, VXPathUtils::deleteLastPathComponent(sPath));
    }
    ask(kSamplerClose);
    return !regions.empty();
}

void InstrumentLoader::loadGroups(auto&& ask, bool bKeepControllerConditions)
{
    for (long long g = ask(kSamplerFirstGroup); g; g = ask(kSamplerNextGroup, g)) {
        const auto number = [&](ESamplerQuery eWhat) { return int(ask(eWhat, g)); };
        const auto midi = [&](ESamplerQuery eWhat) { return MidiNumber(ask(eWhat, g)); };
        const auto outside = [&](int iValue, ESamplerQuery eLow, ESamplerQuery eHigh) {
            return number(eLow) > iValue || number(eHigh) < iValue;
        };
        InstrRegion& group = groups.emplace_back();
        // Handle and group get the same index in their lists. The search for chains and loadZones
        // use it to get from one to the other.
        group.groupIndex = int(groupHandles.size());
        groupHandles.push_back(g);
        if (auto const* const pName = reinterpret_cast<char const*>(ask(kSamplerGroupName, g))) {
            char aName[256];
            // Copied into a buffer of limited size, so a long name is cut. Without a name from the
            // host, the group's name stays empty.
            utf8_strlcpy(aName, pName, sizeof aName);
            group.name = aName;
        }
        group.volume = Decibels(ask(kSamplerGroupVolume, g));
        group.pan = std::clamp(float(number(kSamplerGroupPan)), -100.0f, 100.0f);
        group.lokey = midi(kSamplerGroupLowKey);
        group.hikey = midi(kSamplerGroupHighKey);
        group.hikeyExplicit = group.hikey != -1;
        group.lovel = midi(kSamplerGroupLowVelocity);
        group.hivel = midi(kSamplerGroupHighVelocity);
        group.trigger = number(kSamplerGroupPlaysOnNoteOn)    ? kTriggerNoteStart
                        : number(kSamplerGroupPlaysOnNoteOff) ? kTriggerRelease
                                                              : 0;
        // Conditions that never hold here
        if ((number(kSamplerGroupNeedsA) && number(kSamplerGroupValueA) != 0) ||
            (number(kSamplerGroupNeedsB) && number(kSamplerGroupValueB) != 1) ||
            (number(kSamplerGroupNeedsTempo) && outside(kTempo, kSamplerGroupLowTempo, kSamplerGroupHighTempo)) ||
            (number(kSamplerGroupNeedsC) && outside(0, kSamplerGroupLowC, kSamplerGroupHighC)) ||
            (group.lovel == 0 && group.hivel == 0))
            group.trigger = 0;
        if (number(kSamplerGroupNeedsKeyswitch)) {
            group.hasKeyswitch = true;
            group.keyswitch = midi(kSamplerGroupKeyswitch);
        }
        if (number(kSamplerGroupNeedsController)) {
            // Unless conditions are to be kept, the controller is taken to rest at 0. A range from
            // 64 to 127 then silences the group, while 0 to 63 stays as a condition.
            if (!bKeepControllerConditions && outside(0, kSamplerGroupLowController, kSamplerGroupHighController))
                group.trigger = 0;
            else {
                group.hasController = true;
                group.controller = std::max(midi(kSamplerGroupController), 0);
                group.controllerLo = midi(kSamplerGroupLowController);
                group.controllerHi = midi(kSamplerGroupHighController);
            }
        }
    }

    // Groups that take turns form a chain; their positions count from the first group of the chain that is found
    for (const long long llFirst : groupHandles) {
        // Plain pointers are fine, as no group is added any more.
        std::vector<InstrRegion*> vChain;
        for (long long g = llFirst; g && ask(kSamplerGroupGoesOn, g); g = ask(kSamplerGroupAfter, g)) {
            const auto it = std::find(groupHandles.begin(), groupHandles.end(), g);
            if (it == groupHandles.end())
                break;
            InstrRegion& group = groups[size_t(it - groupHandles.begin())];
            // Ends a chain that leads back into itself, and keeps a group from being numbered
            // twice. If A, B and C follow each other in a circle, a start at A gives the positions
            // 1, 2 and 3 and stops on return to A.
            if (group.seqPositionSet)
                break;
            vChain.push_back(&group);
            group.seqPositionSet = true;
            group.seqPosition = int(vChain.size());
        }
        // The count is known only when the whole chain has been followed.
        for (InstrRegion* const p : vChain)
            p->seqCount = int(vChain.size());
    }
}

void InstrumentLoader::loadZones(auto&& ask, QuasarShellInterface& shell, std::string const& sFolder)
{
    std::unordered_map<long long, InstrRegion const*> groupOf;
    for (InstrRegion const& group : groups)
        groupOf[groupHandles[size_t(group.groupIndex)]] = &group;
    std::unordered_map<std::string, std::string> resolved; // many zones share a sample

    for (long long z = ask(kSamplerFirstZone); z && regions.size() < kMostRegions; z = ask(kSamplerNextZone, z)) {
        const auto number = [&](ESamplerQuery eWhat) { return int(ask(eWhat, z)); };
        const auto midi = [&](ESamplerQuery eWhat) { return MidiNumber(ask(eWhat, z)); };
        // Frames that are unknown become -1, and larger ones are limited to 32 bits.
        const auto frame = [&](ESamplerQuery eWhat) { return std::clamp<int64_t>(ask(eWhat, z), -1, INT32_MAX); };
        const auto itGroup = groupOf.find(ask(kSamplerZoneGroup, z));
        InstrRegion const* const pGroup = itGroup == groupOf.end() ? nullptr : itGroup->second;
        auto const* const pFile = reinterpret_cast<CFileRef const*>(ask(kSamplerZoneFile, z));
        const int64_t llStart = frame(kSamplerZoneStart), llEnd = frame(kSamplerZoneEnd);
        // Also drops zones with an unknown end, because -1 is not above a valid start. A zone
        // without a known group is kept.
        if (!pFile || !pFile->IsValid() || (pGroup && pGroup->trigger == 0) || llStart < 0 || llEnd <= llStart)
            continue;

        InstrRegion region;
        // The copy brings trigger, keyswitch, controller and turn along. Volume and pan are then
        // overwritten with the zone's own.
        if (pGroup)
            region = *pGroup;
        else {
            region.lokey = 0;
            region.hikey = 127;
        }
        region.volume = Decibels(ask(kSamplerZoneVolume, z));
        region.pan = std::clamp(float(number(kSamplerZonePan)), -100.0f, 100.0f);
        region.coarseTune = std::clamp(float(number(kSamplerZoneCoarseTune)), -48.0f, 48.0f);
        region.fineTune = std::clamp(float(number(kSamplerZoneFineTune)), -100.0f, 100.0f);
        region.rootKey = midi(kSamplerZoneRootKey);
        // Zone and group both have to allow a key: 36 to 60 and 48 to 72 leave 48 to 60. A high
        // key of -1 on either side makes the result -1, which means unknown, and the check for an
        // empty range is then skipped.
        region.lokey = std::max(region.lokey, midi(kSamplerZoneLowKey));
        region.hikey = std::min(region.hikey, midi(kSamplerZoneHighKey));
        region.hikeyExplicit = region.hikey != -1;
        if (region.hikeyExplicit && region.lokey > region.hikey)
            continue; // the zone has no key in common with its group
        region.lovel = std::max(region.lovel, midi(kSamplerZoneLowVelocity));
        region.hivel = std::min(region.hivel, midi(kSamplerZoneHighVelocity));

        // Relative paths count from the folder of the instrument.
        std::string sPath = QuasarSystemFeatures::convertFileReference(pFile->GetPath());
        if (!sPath.empty() && sPath[0] != '/')
            sPath = VXPathUtils::addPathComponent(sFolder, sPath);
        // Each path is resolved once, and its result is reused for later zones. A missing file is
        // therefore also reported only once.
        const auto [itPath, bNew] = resolved.try_emplace(sPath);
        constexpr int kNotFound = 2;
        if (bNew && shell.resolveSamplePath(sPath, itPath->second, false, false, false, nullptr) == kNotFound) {
            // Keeps the path that was looked for, so the region isn't dropped below and the file
            // can be treated as missing later on.
            if (itPath->second.empty())
                itPath->second = sPath;
            if (importManager)
                importManager->addIssue("Unable to locate " + sPath);
        }
        region.path = itPath->second;
        region.stereo = number(kSamplerZoneChannels) > 1;
        region.sampleRate = float(number(kSamplerZoneRate));
        region.sampleStart = llStart;
        region.sampleEnd = llEnd;
        // One-shot zones don't loop, even if they have loop points.
        region.loopMode = !number(kSamplerZoneOneShot) && number(kSamplerZoneLoops);
        if (region.loopMode) {
            region.loopStart = frame(kSamplerZoneLoopStart);
            region.loopEnd = frame(kSamplerZoneLoopEnd);
            region.loopCrossfade = frame(kSamplerZoneLoopCrossfade);
        }
        if (!region.path.empty())
            regions.push_back(std::move(region));
    }
}

// With no regions, the path is empty and both outputs keep their values.
std::string InstrumentLoader::getPreviewPath(InstrRegions const& vRegions, int64_t& llStart, float& fSeconds)
{
    constexpr int kMiddleC = 60;
    constexpr float kLongest = 5.0f;
    if (vRegions.empty())
        return {};
    const auto key = [](InstrRegion const& r) {
        // Without a root key, the middle of the key range stands in: 48 to 59 gives 53, as the
        // half is dropped.
        return r.rootKey != -1 ? r.rootKey : r.lokey != -1 && r.hikey != -1 ? (r.lokey + r.hikey) / 2 : kMiddleC;
    };
    const auto distance = [&](InstrRegion const& r) { return std::abs(key(r) - kMiddleC); };
    InstrRegion const* pBest = &vRegions[0];
    // Looks for the key nearest to 60 and, among regions on the same key, for the highest
    // velocity. If two keys are equally far away, such as 58 and 62, the earlier region stays.
    for (InstrRegion const& r : vRegions)
        if (key(r) == key(*pBest) ? r.hivel > pBest->hivel : distance(r) < distance(*pBest))
            pBest = &r;
    llStart = pBest->sampleStart;
    // 88200 frames at a rate of 44100 make 2 seconds. Anything above 5 seconds, or not above 0,
    // becomes 5.
    const float f = float(pBest->sampleEnd - pBest->sampleStart) / pBest->sampleRate;
    fSeconds = f > 0.0f && f <= kLongest ? f : kLongest;
    return pBest->path;
}

} // namespace QuasarSharedLib2
