/*
 * Translates what old presets contain: keys of parameters, names of library files, places of
 * performance controls and levels of noises. Parameters are looked up from today's id to the old
 * key, files from the old name to the new one. Everything rests on constant tables; only the map
 * of old keys is built at run time, on first use. The functions don't depend on each other's
 * order. An empty view, a null pointer or 0 means that there is nothing to translate.
 */
#include "quasar/preset/text/LegacyNames.h"
#include "platform/Forever.h"
#include "quasar/preset/parameters/ParameterTable.h"
#include "quasar/preset/text/Numbers.h"
#include "quasar/preset/text/SectionNames.h"
#include <algorithm>
#include <iterator>
#include <string>
#include <unordered_map>

namespace QuasarSharedLib2 {

// --- Parameters

// Keys of a source: "B-AdVol" was "S2AdVol"
static constexpr std::string_view kSourceKeys[] = {
    "Amp", "Pan", "TunCrs", "TunFin", "Strtch", "FilMix", "AdVol", "AdSym", "AdPVar", "AdNOsc", "AdPtch",
    "AdAmp", "AdPan", "AdDet", "VAVol", "VASym", "VAShpe", "VAUnis", "VAPhas", "VANOsc", "VAOn", "NsOn",
    "NsVol", "NsLp", "NsHp", "SpVol", "SpAmp", "SpHp", "SpLp", "GrVol", "GrSize", "GrDens", "GrRTim", "GrRPan",
    "GrTaps", "GrStOf", "F1Cut", "F1Res", "F1Drv", "F2Cut", "F2Res", "F2Drv", "F3Cut", "F3Res", "F3Drv", "On",
    "File", "KeyTrk", "Morph", "Stereo", "Loop", "AdOn", "AdMode", "AdShpe", "AdAmpS", "AdPanS", "AdPitS",
    "SpOn", "SpMode", "SpKtrk", "SpAmpS", "GrOn", "GrMode", "GrWind", "GrSRev", "FiOn", "FiPar", "F1On", "F2On",
    "F3On", "F1Type", "F2Type", "F3Type"
};

// Today's key comes first and the old one second, the reverse of the file tables below. These are
// the keys that follow no rule, so each needs its own pair: "Porto" was "PortRate".
static constexpr std::string_view kOtherKeys[][2] = {
    { "_EnvAtt", "Attack" }, { "_EnvDec", "Decay" },      { "_EnvSust", "Sustain" }, { "_EnvRel", "Release" },
    { "_RemixX", "PerMorX" }, { "_RemixY", "PerMorY" },   { "Porto", "PortRate" },   { "BEnhAmnt", "MeqAmnt" },
    { "BEnhTune", "MeqTune" }, { "BEnhZest", "MeqZest" }, { "SPos", "SStart" }
};

// Today's keys. The old ones had "Amb" in place of "Aco", so "AcoMix" was "AmbMix". A new key that
// begins with "Aco" doesn't belong here unless old presets had it, or it would be given an old
// name that never existed.
static constexpr std::string_view kAmbienceKeys[] = {
    "AcoQual",  "AcoVar",  "AcoHold",  "AcoSize",  "AcoPreDe", "AcoWidth", "AcoGtAm",  "AcoGtAt",  "AcoGtRel", "AcoTime",
    "AcoDiffu", "AcoEqLoF", "AcoEqLoG", "AcoEqHiF", "AcoEqHiG", "AcoMix",   "AcoDmpLF", "AcoDmpLA", "AcoDmpHF", "AcoDmpHA"
};

// Compares whole strings, and upper and lower case count as different.
template <class T, size_t N> static bool Has(T const (&a)[N], std::string_view s)
{
    return std::find(std::begin(a), std::end(a), s) != std::end(a);
}

// Takes today's key and returns the one that old presets used, or an empty string if none is
// known. The first rule that fits decides. Keys of a source return from their own branch in any
// case and never reach the rules after it.
static std::string OldKey(std::string_view sKey)
{
    // The length is tested first, since reading characters 0 and 1 of a shorter view would be
    // undefined. Only A to D count as sources; a key such as "E-Pan" goes on to the other rules
    // and finds nothing there.
    if (sKey.size() > 2 && sKey[1] == '-' && sKey[0] >= 'A' && sKey[0] <= 'D') {
        const std::string_view sName = sKey.substr(2);
        // Letters become digits: for 'B' the sum is 'A' + 1 - 'A' + '1', which is '2' and gives
        // "S2". The cast is needed because the sum is an int.
        const std::string sSource = std::string("S") + char(sKey[0] - 'A' + '1');
        // The one key of a source whose name changed as well, so it isn't in kSourceKeys: "C-Pos"
        // was "S3Start".
        if (sName == "Pos")
            return sSource + "Start";
        // "A-F1Cut" gives "S1F1Cut". A name that isn't listed gives an empty string and not the
        // rule's result, so that parameters without an old key aren't given one.
        return Has(kSourceKeys, sName) ? sSource + std::string(sName) : std::string();
    }
    // The prefix has 7 characters, and whatever follows is carried over unchanged: "_Contrl3" was
    // "Control3".
    if (sKey.starts_with("_Contrl"))
        return "Control" + std::string(sKey.substr(7));
    // Here only the underscore is new, so one character is cut off.
    if (sKey.starts_with("_XyPad"))
        return std::string(sKey.substr(1));
    if (Has(kAmbienceKeys, sKey))
        return "Amb" + std::string(sKey.substr(3));
    // Also finds the other keys with an underscore, such as "_EnvAtt", which the two prefixes
    // above don't cover.
    for (const auto& pair : kOtherKeys)
        if (pair[0] == sKey)
            return std::string(pair[1]);
    // Means that no old key is known. legacyParamKey leaves such parameters out of its map.
    return {};
}

// The result points into the map below and stays valid after the call, so callers needn't copy it.
// It is empty for parameters without an old key.
std::string_view legacyParamKey(QuasarParamID id)
{
    // Built by the first call and then only read. The language makes other threads wait while a
    // static variable is being initialised, so lookups need no lock of their own. The parameter
    // table must be complete by the first call, as the map isn't built again.
    static const TForever oldKeys = [] {
        std::unordered_map<int, std::string> keys;
        // If two records had the same id, the first would win, since emplace doesn't replace an
        // entry.
        for (ParameterInfoRecord const& record : g_parameterInfo.m_aRecords)
            if (std::string sOld = OldKey(record.key); !sOld.empty())
                keys.emplace(record.id, std::move(sOld));
        return keys;
    }();
    const auto i = oldKeys->find(id);
    // Both branches become a view, and the string from the map is converted directly. Returning a
    // copied string here would leave the view pointing at freed memory.
    return i == oldKeys->end() ? std::string_view() : i->second;
}

// Tells keys that old presets may contain from unknown ones. Retired keys are either listed singly
// or belong to a numbered family.
bool isRetiredKey(std::string_view sKey)
{
    // Only whole keys match: "Eq4Band4" is retired, "Eq4Band5" isn't.
    static constexpr std::string_view kRetired[] = {
        "Eq4Band1", "Eq4Band2", "Eq4Band3", "Eq4Band4", "Eq3Leg",   "DelLoCut", "DelLoCu2", "DelHiCut", "DelHiCu2", "SSpFmnt",
        "S1SpFmnt", "S2SpFmnt", "S3SpFmnt", "S4SpFmnt", "arpNum",   "MorVAX",   "MorVAY",   "SFmtKT",   "SFmtTyp",  "LegArpSc"
    };
    // A key with one of these prefixes is decided here, and the list above isn't asked any more.
    // The order of the two doesn't matter, since "NonAutoParm" doesn't begin with "AutoParm".
    for (const std::string_view sFamily : { "AutoParm", "NonAutoParm" }) // 1 to 32
        if (sKey.starts_with(sFamily)) {
            std::string_view sNumber = sKey.substr(sFamily.size());
            int i;
            // i has no value until takeNumber succeeds, so that test must come first. Nothing may
            // follow the number: "AutoParm7" is retired, but "AutoParm7x" isn't because the "x" is
            // left over, and "AutoParm33" is out of range.
            return takeNumber(sNumber, i) && sNumber.empty() && i >= 1 && i <= 32;
        }
    return Has(kRetired, sKey);
}

// --- Files

struct TRenamedFile
{
    // Old names are stored in lower case with forward slashes and compared exactly, so a name must
    // be in that form before it is looked up. New names have the case of the files in the library.
    // Several old names may lead to one new name, as "basic/saw.raw" and "basic/saw-old.raw" do,
    // so the tables can't be used backwards.
    std::string_view m_sOld, m_sNew;
};

// clang-format off
// Up to version 155
static constexpr TRenamedFile kWaveOscFiles[] = {
    { "basic/saw.raw", "Basic/Saw.raw" },
    { "basic/saw-old.raw", "Basic/Saw.raw" },
    { "basic/sine.raw", "Basic/Sine.raw" },
    { "basic/square.raw", "Basic/Square.raw" },
    { "basic/triangle.raw", "Basic/Triangle.raw" },
    { "mossbank/vbass-dig.raw", "Complex/Big and Dirty.raw" },
    { "mossbank/quorlsc-0003.raw", "Complex/Buzz.raw" },
    { "basic/mossbank/quorlsc-0003.raw", "Complex/Buzz.raw" },
    { "mossbank/quorlsc-vcomplex0002.raw", "Complex/Quorlsc Vcomplex 0002.raw" },
    { "basic/mossbank/quorlsc-vcomplex0002.raw", "Complex/Quorlsc Vcomplex 0002.raw" },
    { "mossbank/sbass-deep.raw", "Complex/Sbass Deep.raw" },
    { "mossbank/ah sed hoos.raw", "Complex/Ah Sed Hoos.raw" },
    { "mossbank/bomb.raw", "Complex/Drive Edge.raw" },
    { "basic/mossbank/bomb.raw", "Complex/Drive Edge.raw" },
    { "mossbank/voriv-woob.raw", "Complex/Voriv Woob.raw" },
    { "mossbank/obese.raw", "Complex/Obese.raw" },
    { "mossbank/amazon dreaming.raw", "Complex/Amazon Dreaming.raw" },
    { "mossbank/whitewolvessing.raw", "Complex/Whitewolvessing.raw" },
    { "mossbank/artemis choir.raw", "Complex/Artemis Choir.raw" },
    { "mossbank/bali2.raw", "Complex/Bali 2.raw" },
    { "mossbank/quorl_metal11.raw", "Complex/Quorl Metal 11.raw" },
    { "mossbank/quorl_metal20.raw", "Complex/Quorl Metal 20.raw" },
    { "mossbank/quorlsc-0007.raw", "Complex/Quorlsc 0007.raw" },
    { "mossbank/cymbalfx36.raw", "Complex/Metallic 06.raw" },
    { "mossbank/cymbalfx36 .raw", "Complex/Metallic 06.raw" },
    { "mossbank/stringtap.raw", "Complex/Stringtap.raw" },
    { "mossbank/vbass-bug.raw", "Complex/Vbass Bug.raw" },
    { "mossbank/sbass-noiz.raw", "Complex/Sbass Noiz.raw" },
    { "mossbank/vodka.raw", "Complex/Vodka.raw" },
    { "mossbank/voriv-drone.raw", "Complex/Voriv Drone.raw" },
    { "mossbank/fractured signal.raw", "Complex/Fractured Signal.raw" },
    { "mossbank/abass-thum.raw", "Complex/Abass Thum.raw" },
    { "basic/mossbank/abass-thum.raw", "Complex/Abass Thum.raw" },
    { "mossbank/aqua5.raw", "Complex/Notch Ringer.raw" },
    { "mossbank/aqua5 .raw", "Complex/Notch Ringer.raw" },
    { "basic/mossbank/corbel1.raw", "Complex/Corbel 1.raw" },
    { "mossbank/quorlsc-0001.raw", "Complex/Quorlsc 0001.raw" },
    { "mossbank/aqua4.raw", "Complex/Aqua 4.raw" },
    { "mossbank/sbass-zub.raw", "Complex/Sbass Zub.raw" },
    { "mossbank/aqua3.raw", "Complex/Aqua 3.raw" },
    { "mossbank/cbass-dope.raw", "Complex/Cbass Dope.raw" },
    { "mossbank/cbass-sub.raw", "Complex/Cbass Sub.raw" },
    { "mossbank/polystyrenefx22.raw", "Complex/Polystyrenefx 22.raw" },
    { "mossbank/abass-claw.raw", "Complex/Thin Wave 01.raw" },
    { "mossbank/quorlsc-0002.raw", "Complex/Quorlsc 0002.raw" },
    { "mossbank/quorlsc-vcomplex0005.raw", "Complex/Quorlsc Vcomplex 0005.raw" },
    { "mossbank/quorlsc-vcomplex0006.raw", "Complex/Quorlsc Vcomplex 0006.raw" },
    { "mossbank/quorlsc-vcomplex0008.raw", "Complex/Quorlsc Vcomplex 0008.raw" },
    { "mossbank/quorlsc-vcomplex0014.raw", "Complex/Quorlsc Vcomplex 0014.raw" },
    { "mossbank/quorlsc-vcomplex0016.raw", "Complex/Quorlsc Vcomplex 0016.raw" },
    { "basic/mossbank/quorlsc-vcomplex0016.raw", "Complex/Quorlsc Vcomplex 0016.raw" },
    { "mossbank/quorlsc-vcomplex0018.raw", "Complex/Quorlsc Vcomplex 0018.raw" },
    { "mossbank/quorlsc-vcomplex0025.raw", "Complex/Quorlsc Vcomplex 0025.raw" },
    { "basic/mossbank/quorlsc-0004.raw", "Complex/Quorlsc 0004.raw" },
    { "basic/mossbank/quorlsc-vcomplex0004.raw", "Complex/Quorlsc Vcomplex 0004.raw" },
    { "basic/mossbank/quorlsc-vcomplex0023.raw", "Complex/Quorlsc Vcomplex 0023.raw" },
    { "mossbank/bali1.raw", "Complex/Bali 1.raw" },
    { "mossbank/e-upright.raw", "Complex/E Upright.raw" },
    { "mossbank/grillperc8.raw", "Complex/Grillperc 8.raw" },
    { "mossbank/micronesia2.raw", "Complex/Micronesia 2.raw" },
    { "mossbank/pole1.raw", "Complex/Pole 1.raw" },
    { "mossbank/ice piano3.raw", "Complex/Ice Piano 3.raw" },
    { "mossbank/philicorda.raw", "Complex/Ultra Thin.raw" },
    { "pulse/pul-25arp.raw", "Pulse/Pulse - 25 Arp.raw" },
    { "pulse/pul-50arp.raw", "Pulse/Pulse - 50 Arp.raw" },
    { "pulse/pul-50cs5.raw", "Pulse/Pulse - 50 Cs 5.raw" },
    { "pulse/pul-bisine.raw", "Pulse/Pulse - Bi Sine.raw" },
    { "pulse/pul-bisq16.raw", "Pulse/Pulse - Bi Square 16.raw" },
    { "pulse/pul-dotcom.raw", "Pulse/Pulse - DC.raw" },
    { "pulse/pul-trist.raw", "Pulse/Pulse - Triangle.raw" },
    { "saw/saw-arp.raw", "Saw/Saw - Arp.raw" },
    { "saw/saw-basicmg.raw", "Saw/Saw - Basic MG.raw" },
    { "saw/saw-bl.raw", "Saw/Saw - Bl.raw" },
    { "saw/saw-blsine.raw", "Saw/Saw - Bl Sine.raw" },
    { "saw/saw-cs5.raw", "Saw/Saw - CS5.raw" },
    { "saw/saw-eml.raw", "Saw/Saw - EML.raw" },
    { "saw/saw-dotcom.raw", "Saw/Saw - DC.raw" },
    { "saw/saw-mg.raw", "Saw/Saw - MG.raw" },
    { "saw/saw-vintag.raw", "Saw/Saw - Vintage 1.raw" },
    { "saw/saw-fishhook.raw", "Saw/Saw - Vintage 2.raw" },
    { "sine/sin-add12.raw", "Sine/Sine - Add 12.raw" },
    { "sine/sin-add1248.raw", "Sine/Sine - Add 1248.raw" },
    { "sine/sin-add18.raw", "Sine/Sine - Add 18.raw" },
    { "sine/sin-addp32.raw", "Sine/Sine - Addp 32.raw" },
    { "sine/sin-arp.raw", "Sine/Sine - Arp.raw" },
    { "sine/sin-power4.raw", "Sine/Sine - Power 4.raw" },
    { "sine/sin-fm1006.raw", "Sine/Sine - FM 1006.raw" },
    { "sine/sin-fm7006.raw", "Sine/Sine - FM 7006.raw" },
    { "sine/sin-dotcom.raw", "Sine/Sine - DC.raw" },
    { "sine/sin-mg.raw", "Sine/Sine - MG.raw" },
    { "sine/sin-power1p5.raw", "Sine/Sine - Power 1p5.raw" },
    { "sine/sin-root1.raw", "Sine/Sine - Root 1.raw" },
    { "sine/sin-vocal.raw", "Sine/Sine - Vocal.raw" },
    { "sine/sin-vocal2.raw", "Sine/Sine - Vocal 2.raw" },
    { "sine/tri-arp.raw", "Sine/Triangle - Arp.raw" },
    { "sine/tri-asym4.raw", "Sine/Triangle - Asym 4.raw" },
    { "sine/tri-eml.raw", "Sine/Triangle - EML.raw" },
    { "square/sqr-arp.raw", "Square/Square - Arp.raw" },
    { "square/sqr-bl.raw", "Square/Square - Bl.raw" },
    { "square/sqr-blsaw.raw", "Square/Square - Bl Saw.raw" },
    { "square/sqr-cs5.raw", "Square/Square - CS5.raw" },
    { "square/sqr-eml.raw", "Square/Square - EML.raw" },
    { "square/sqr-dotcom.raw", "Square/Square - DC.raw" },
    { "square/sqr-jp4.raw", "Square/Square - JP4.raw" },
    { "square/sqr-mg.raw", "Square/Square - MG.raw" },
    { "square/sqr-smooth.raw", "Square/Square - Smooth.raw" },
    { "square/sqr-vintag.raw", "Square/Square - Vintage.raw" },
};

// Versions 156 to 166
static constexpr TRenamedFile kWaveOsc2Files[] = {
    { "basic/complex/buzz.raw", "Complex/Buzz.raw" },
    { "basic/complex/dark 1.raw", "Complex/Dark 1.raw" },
    { "basic/complex/drive edge.raw", "Complex/Drive Edge.raw" },
    { "basic/complex/thin wave 10.raw", "Complex/Thin Wave 10.raw" },
    { "basic/complex/thin wave 11.raw", "Complex/Thin Wave 11.raw" },
    { "basic/complex/thin wave 12.raw", "Complex/Thin Wave 12.raw" },
};

// Up to version 155, as all below
static constexpr TRenamedFile kWaveLfoFiles[] = {
    { "basic/rampdown.raw", "Basic/Ramp Down.raw" },
    { "basic/rampup.raw", "Basic/Ramp Up.raw" },
    { "basic/randglide.raw", "Basic/Random Glide.raw" },
    { "basic/randhold.raw", "Basic/Random Hold.raw" },
    { "basic/sine.raw", "Basic/Sine.raw" },
    { "basic/square.raw", "Basic/Square.raw" },
    { "basic/triangle.raw", "Basic/Triangle.raw" },
    { "mossbank/voriv-drone.raw", "Complex/Voriv Drone.raw" },
    { "mossbank/quorlsc-0007.raw", "Complex/Quorlsc 0007.raw" },
    { "mossbank/quorlsc-vcomplex0014.raw", "Complex/Quorlsc Vcomplex 0014.raw" },
    { "mossbank/e-upright.raw", "Complex/E Upright.raw" },
    { "mossbank/16random01.raw", "Complex/Pattern 01.raw" },
    { "mossbank/abass-thum.raw", "Complex/Abass Thum.raw" },
    { "mossbank/bali2.raw", "Complex/Bali 2.raw" },
    { "mossbank/quorlsc-0001.raw", "Complex/Pattern 04.raw" },
    { "mossbank/quorlsc-0001lfo.raw", "Complex/Pattern 04.raw" },
    { "mossbank/bomb.raw", "Complex/Pattern 05.raw" },
    { "mossbank/cbass-dope.raw", "Complex/Cbass Dope.raw" },
    { "mossbank/cbass-sub.raw", "Complex/Cbass Sub.raw" },
    { "mossbank/sbass-zub.raw", "Complex/Sbass Zub.raw" },
    { "mossbank/waves1.raw", "Complex/Pattern 09.raw" },
    { "mossbank/waves1 .raw", "Complex/Pattern 09.raw" },
    { "mossbank/rupx2.raw", "Complex/Rupx 2.raw" },
    { "mossbank/rclicks.raw", "Complex/Rclicks.raw" },
    { "mossbank/rspikes1.raw", "Complex/Rspikes 1.raw" },
    { "mossbank/rshapes1.raw", "Complex/Rshapes 1.raw" },
    { "mossbank/rshapes2.raw", "Complex/Rshapes 2.raw" },
    { "mossbank/rsqr1.raw", "Complex/Rsqr 1.raw" },
    { "mossbank/rcurves.raw", "Complex/Random Sweeps.raw" },
    { "mossbank/quorl_metal20.raw", "Complex/Quorl Metal 20.raw" },
    { "mossbank/gate1.raw", "Random Patterns/Gate 1.raw" },
    { "v-rnd-16step16/16step16val000a.raw", "Random Patterns/Random 16 Step 01.raw" },
    { "v-rnd-16step16/16step16val020.raw", "Random Patterns/Random 16 Step 02.raw" },
    { "v-rnd-16step16/16step16val030.raw", "Random Patterns/Random 16 Step 03.raw" },
    { "v-rnd-16step16/16step16val042.raw", "Random Patterns/Random 16 Step 04.raw" },
    { "v-rnd-16step16/16step16val044.raw", "Random Patterns/Random 16 Step 05.raw" },
    { "v-rnd-16step16/16step16val087.raw", "Random Patterns/Random 16 Step 06.raw" },
    { "serial-angular/rnd-16step.raw", "Random Patterns/Random 16 Step 07.raw" },
    { "v-rnd-16step32/16step32val039.raw", "Random Patterns/Random 32 Step 01.raw" },
    { "v-rnd-16step32/16step32val043.raw", "Random Patterns/Random 32 Step 02.raw" },
    { "serial-angular/rnd-32step.raw", "Random Patterns/Random 32 Step 03.raw" },
    { "serial-angular/ser-saw2.raw", "Serial-Angular/Serial Saw 2.raw" },
    { "serial-angular/ser-saw4.raw", "Serial-Angular/Serial Saw 4.raw" },
    { "serial-angular/ser-sawsq.raw", "Serial-Angular/Serial Sawsq.raw" },
    { "serial-angular/ser-sqr2.raw", "Serial-Angular/Serial Sqr 2.raw" },
    { "serial-angular/for-sqr03.raw", "Serial-Angular/Square 3 Ramp Down.raw" },
    { "serial-angular/for-sqr04.raw", "Serial-Angular/Series Sqr 04.raw" },
    { "serial-angular/ser-sqr4.raw", "Serial-Angular/Serial Sqr 4.raw" },
    { "serial-angular/for-sqr05.raw", "Serial-Angular/Series Sqr 05.raw" },
    { "serial-angular/for-sqr08.raw", "Serial-Angular/Series Sqr 08.raw" },
    { "serial-angular/sqr-8rmpup.raw", "Serial-Angular/Square 8 Rmpup.raw" },
    { "serial-angular/sqr-am0702.raw", "Serial-Angular/Square AM 0702.raw" },
    { "serial-angular/sqr-am0tri.raw", "Serial-Angular/Square AM 0 Tri.raw" },
    { "serial-angular/ser-sqrsaw.raw", "Serial-Angular/Serial Sqrsaw.raw" },
    { "serial-smooth/asy-023.raw", "Serial-Smooth/Pattern 12.raw" },
    { "serial-smooth/for-03.raw", "Serial-Smooth/Series 03.raw" },
    { "serial-smooth/for-04.raw", "Serial-Smooth/Series 04.raw" },
    { "serial-smooth/for-05.raw", "Serial-Smooth/Series 05.raw" },
    { "serial-smooth/for-08.raw", "Serial-Smooth/Series 08.raw" },
    { "serial-smooth/sin-am0112.raw", "Serial-Smooth/Sine AM 0112.raw" },
    { "serial-smooth/sin-am0803.raw", "Serial-Smooth/Sine AM 0803.raw" },
    { "serial-smooth/sin-fm16.raw", "Serial-Smooth/Sine FM 16.raw" },
    { "serial-smooth/ser-sintri.raw", "Serial-Smooth/Serial Sintri.raw" },
    { "serial-smooth/tri-am0501.raw", "Serial-Smooth/Triangle AM 0501.raw" },
    { "uhf/uhf-amns1.raw", "Ultra High Frequency/UHF Angular.raw" },
    { "uhf/uhf-dormer.raw", "Ultra High Frequency/UHF Dormer.raw" },
    { "uhf/uhf-tennis.raw", "Ultra High Frequency/UHF Tennis.raw" },
    { "uhf/uhf-pelmet.raw", "Ultra High Frequency/UHF Pelmet.raw" },
    { "uhf/uhf-crawlr.raw", "Ultra High Frequency/UHF Crawlr.raw" },
    { "uhf/uhf-dna.raw", "Ultra High Frequency/UHF Dna.raw" },
    { "uhf/uhf-bugle.raw", "Ultra High Frequency/UHF Bugle.raw" },
    { "uhf/asy-037.raw", "Ultra High Frequency/UHF Asymmetric 037.raw" },
    { "uhf/asy-042.raw", "Ultra High Frequency/UHF Asymmetric 042.raw" },
    { "uhf/sin-amfm2.raw", "Ultra High Frequency/UHF Sine Wobbles.raw" },
};

// These names have no folder. Most differ only in case, which still matters where the file system
// tells "hann.csv" from "Hann.csv".
static constexpr TRenamedFile kWindowFiles[] = {
    { "hann.csv", "Hann.csv" },
    { "needle.csv", "Needle.csv" },
    { "rampdown.csv", "Ramp Down.csv" },
    { "rampup.csv", "Ramp Up.csv" },
    { "rectangle.csv", "Rectangle.csv" },
    { "trapezoid.csv", "Trapezoid.csv" },
    { "triangle.csv", "Triangle.csv" },
    { "tukey05.csv", "Tukey.csv" },
};

// Two generations of vowel names end at the same files: both "1 a.csv" and "vowel a.csv" become
// "Vowel2 A.csv". Names without a folder, as for the windows.
static constexpr TRenamedFile kFormantFiles[] = {
    { "bp2.csv", "Band Pass.csv" },
    { "combn.csv", "Comb Neg.csv" },
    { "combp.csv", "Comb Pos.csv" },
    { "hp2.csv", "High Pass.csv" },
    { "lp2.csv", "Low Pass.csv" },
    { "notch.csv", "Notch.csv" },
    { "off.csv", "Off.csv" },
    { "peak.csv", "Peak.csv" },
    { "1 a.csv", "Vowel2 A.csv" },
    { "1 e.csv", "Vowel2 E.csv" },
    { "1 i.csv", "Vowel2 I.csv" },
    { "1 o.csv", "Vowel2 O.csv" },
    { "1 u.csv", "Vowel2 U.csv" },
    { "vowel a.csv", "Vowel2 A.csv" },
    { "vowel e.csv", "Vowel2 E.csv" },
    { "vowel i.csv", "Vowel2 I.csv" },
    { "vowel o.csv", "Vowel2 O.csv" },
    { "vowel u.csv", "Vowel2 U.csv" },
};

// Before version 166: decibels to take off the levels of noises
static constexpr struct
{
    // The name of the noise without a folder, in lower case. The level beside it is positive
    // although it is taken off: 20.68 for "carpet.wav" means a gain of about 0.092.
    std::string_view m_sOld;
    float m_fDB;
} kNoiseLevels[] = {
    { "brown.wav", 6.84f },
    { "carpet.wav", 20.68f },
    { "crinkle.wav", 25.95f },
    { "fan.wav", 8.22f },
    { "fire.wav", 2.99f },
    { "hair.wav", 19.09f },
    { "liquid.wav", 9.46f },
    { "ocean.wav", 0.79f },
    { "pink.wav", 9.0f },
    { "radio.wav", 9.99f },
    { "straw.wav", 17.65f },
    { "vinyl.wav", 18.19f },
    { "white.wav", 0.0f },
};
// clang-format on

template <size_t N> static std::string_view Renamed(TRenamedFile const (&aFiles)[N], std::string_view sOld)
{
    // The first match wins, so a second entry with the same old name would have no effect. A new
    // entry must go into the table of its own type and versions.
    for (TRenamedFile const& file : aFiles)
        if (file.m_sOld == sOld)
            return file.m_sNew;
    // No entry: the file wasn't renamed, as far as this table knows.
    return {};
}

// iVersion is that of the preset that names the file. One lookup leads straight to today's name;
// the result of one table is never looked up in the other. The view returned points at a string
// constant, or is empty if the old name still holds.
std::string_view renamedLibraryFile(ResourceType eType, int iVersion, std::string_view sOld)
{
    // After 155 only the waves of oscillators have renames. In a preset of version 160
    // "basic/complex/buzz.raw" becomes "Complex/Buzz.raw"; in version 150 the same name isn't
    // found, because the older table doesn't have it. Versions above kPresetVersion get no renames
    // at all.
    if (iVersion > 155)
        return eType == kResourceWaveOsc && iVersion <= kPresetVersion ? Renamed(kWaveOsc2Files, sOld)
                                                                       : std::string_view();
    // The type matters, as the same old name can mean different files: "mossbank/bomb.raw" becomes
    // "Complex/Drive Edge.raw" for an oscillator but "Complex/Pattern 05.raw" for an LFO.
    switch (eType) {
    case kResourceWaveOsc: return Renamed(kWaveOscFiles, sOld);
    case kResourceWaveLfo: return Renamed(kWaveLfoFiles, sOld);
    case kResourceWindow: return Renamed(kWindowFiles, sOld);
    case kResourceFormant: return Renamed(kFormantFiles, sOld);
    // Other types of resources have no renamed files in these versions.
    default: return {};
    }
}

// The only factory sample that was renamed, so it has no table. The version isn't asked for, and
// the old name must match exactly, in lower case.
std::string_view renamedFactorySample(std::string_view sOld)
{
    return sOld == "soundscapes/drone fx/drone fx mindphuk c1.wav" ? "Soundscapes/Drone FX/MindDrone FX C1.wav" : "";
}

// Gives the old arrangement of the eight performance controls, or null from version 160 on, when
// nothing has to be moved. The pointer doesn't tell the length, so callers must keep to the
// indices 0 to 7.
int const* performControlPlaces(int iVersion)
{
    // Each table holds every number from 0 to 7 once, so no control is lost or doubled. The second
    // one only swaps 0 with 3 and 4 with 7 and reads the same in both directions. The first
    // doesn't: place 0 holds 3, but place 3 holds 5, so there the direction matters. Static,
    // because the pointer outlives the call.
    static constexpr int kBefore154[] = { 3, 7, 1, 5, 0, 4, 2, 6 }, kBefore160[] = { 3, 1, 2, 0, 7, 5, 6, 4 };
    // Version 153 gets the first table, 154 to 159 the second. The order of the tests matters,
    // since 153 is below 160 too.
    return iVersion < 154 ? kBefore154 : iVersion < 160 ? kBefore160 : nullptr;
}

// Returns the decibels to take off, as a positive number. The version isn't tested here, so
// callers must ask only for presets from before 166, or newer ones would become too quiet.
float legacyNoiseLevel(std::string_view sFile)
{
    for (const auto& noise : kNoiseLevels)
        if (noise.m_sOld == sFile)
            return noise.m_fDB;
    // A noise that isn't listed keeps its level. The caller can't tell it from "white.wav", which
    // is listed with 0.
    return 0;
}
}
