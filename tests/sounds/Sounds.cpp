// Hears every plug-in, with its first settings and with random ones, and compares with sounds.txt.
//   test-sounds                  tells which plug-ins sound different, with which settings, and by how much
//   test-sounds Tremolo 147:33   hears only these, by name or identifier
//   test-sounds --accept         writes down how they sound now, for changes that are meant; names may follow here too
// It also tells whose parameters aren't where songs and scripts look for them.
// A new plug-in fails until it is accepted. --accept also solves a merge conflict in sounds.txt: it leaves out the
// marks. The line of a plug-in that is gone can be deleted.
#include "Sound.h"
#include "TestHome.h"
#include "framework/TestHost.h"
#include "platform/Notifications.h"
#include "platform/Random.h"
#include "../../host/Layouts.h"
#include "../../host/Parameters.h"
#include "../../host/PlugInCatalogue.h"
#include <cctype>
#include <cstdio>
#include <cstring>
#include <exception>
#include <fstream>
#include <iterator>
#include <map>
#include <random>
#include <set>
#include <sstream>

static constexpr unsigned kSettings = 10;         // more of them find more than further figures of each would
static constexpr long kFrames = 512, kChord = 96; // of a block; blocks from chord to chord

// Levels of left, right and the highs of both in dB. Of a MIDI effect: how many events it sends, and the means of their
// keys, velocities and times in ms.
using TFigures = std::vector<double>;
using TTable = std::map<std::string, std::string>; // lines by identifier

static TSound MakeInput() // hits of noise over a tone, others on the left than on the right
{
    constexpr size_t kAll = size_t(2 * kChord * kFrames);
    TSound hits = { Noise(kAll), Noise(kAll, 1.0f, 7) };
    for (auto& v : hits)
        for (size_t i = 0; i < kAll; ++i)
            v[i] *= i % 9000 < 3000 ? 0.2f : 0.02f;
    return { Sum(hits[0], Sine(kAll, 220.0f, 0.2f)), Sum(hits[1], Sine(kAll, 330.0f, 0.2f)) };
}

// Turns most knobs. Each has random numbers of its own, one for each position, and the highest wins: a new knob leaves
// the others where they are, and a new menu entry changes only settings that take it.
static void TurnKnobs(CPlugInShell& plugIn, unsigned uSetting)
{
    std::vector<TParameter> vKnobs = ListParameters(plugIn);
    std::erase_if(vKnobs, [&](const TParameter& p) {
        return !p.IsForHosts() || p.IsReadOut() ||
               p.m_lIndex == plugIn.GetSpecialControl(CPlugInShell::kControlOnOff) ||
               p.m_lFlags & (CCTRLController::kFlagCommand | CCTRLController::kFlagNotSaved);
    });
    // A quarter stays, so that the settings that a fault changes have few knobs in common: those that may be at fault.
    // Of thousands only some 50 are turned, or hardly any setting would sound.
    const double dShare = std::min(0.75, 50.0 / double(vKnobs.size()));
    for (const TParameter& p : vKnobs) {
        std::mt19937 random(uSetting + 100 * unsigned(p.m_lIndex));
        if (double(random()) >= dShare * 0x1p32)
            continue;
        std::vector<uint32_t> vNumbers(size_t(p.m_lPositions) + 1);
        std::ranges::generate(vNumbers, random);
        plugIn.CtrlSetFaderPosition(p.m_lIndex, std::ranges::max_element(vNumbers) - vNumbers.begin(), kSourceUser);
    }
}

static std::unique_ptr<CTestPlugIn> Create(const TPlugInEntry& entry, unsigned uSetting, float fFs = 48000.0f)
{
    SeedPlatformRandom32(1);
    CPlugInShell* const pNew = entry.Create().release();
    // The layout for stereo sounds; for a quarter of the settings the first one, mostly mono
    const long lLayout = uSetting % 4 == 3 ? 0 : pNew->GetIndexForIOConfigurationID(LayoutForStereo(*pNew));
    auto p = std::make_unique<CTestPlugIn>(pNew, std::max(lLayout, 0L), fFs, kFrames);
    p->m_Host.m_bRecord = false;
    (*p)->SetValueForKey(KolxLend(KolxStringCreate("OfflineRendering")), kKolxTrue); // waits for its own work
    if (uSetting > 0)
        TurnKnobs(**p, uSetting);
    return p;
}

static TFigures Hear(const TPlugInEntry& entry, unsigned uSetting, float fFs = 48000.0f)
{
    const auto pPlugIn = Create(entry, uSetting, fFs);
    CTestPlugIn& plugIn = *pPlugIn;
    plugIn->Reset();
    plugIn.m_Transport.Play();

    static const TSound s_In = MakeInput();
    const long lChord = uSetting ? kChord / 4 : kChord; // the first settings have time for echoes
    TFigures power = { 1e-8, 1e-8, 1e-8 };
    float afLast[2] = {};
    for (long b = 0; b < 2 * lChord; ++b) {
        for (size_t c = 0; c < plugIn.m_vIn.size(); ++c)
            std::copy_n(&s_In[c % 2][size_t(b * kFrames)], kFrames, plugIn.m_vIn[c].data());
        for (int iKey : { 36, 48, 55, 64 })
            if (b % lChord == 0 || b % lChord == lChord * 2 / 3)
                plugIn.Note(plugIn.m_lPosition + iKey, iKey + int(b / lChord), b % lChord ? 0 : 50 + iKey);
        plugIn.Run(kFrames);
        for (size_t c = 0; c < std::min(plugIn.m_vOut.size(), size_t(2)); ++c)
            for (float f : plugIn.m_vOut[c]) {
                const double dStep = double(f) - double(std::exchange(afLast[c], f));
                power[c] += double(f) * double(f) / double(2 * lChord * kFrames);
                power[2] += dStep * dStep / double(2 * lChord * kFrames);
            }
    }
    if (!plugIn.m_pEventSink)
        return { 10.0 * std::log10(power[0]), 10.0 * std::log10(power[1]), 10.0 * std::log10(power[2]) };
    const auto& vEvents = plugIn.m_pEventSink->m_vEvents;
    const double n = double(vEvents.size());
    TFigures figures = { n, 0.0, 0.0, 0.0 };
    for (const auto& event : vEvents)
        for (size_t i = 1; i < 4; ++i)
            figures[i] += (i == 1 ? event.GetData1() : i == 2 ? event.GetData2() : double(event.m_lTime) / 48.0) / n;
    return figures;
}

// How far a sound has moved: from 1 on it is another one. Compilers and processors round differently, which moves
// levels by up to 0.05 dB, and the table rounds by as much. In a chaotic sound the difference grows: such a sound also
// moves at a sample rate a hair's breadth away.
static double Change(const TFigures& now, const TFigures& was, const TFigures& beside)
{
    double dLargest = now.size() == was.size() ? 0.0 : INFINITY;
    for (size_t i = 0; i < std::min(now.size(), was.size()); ++i)
        KeepLargest(dLargest, (now[i] - was[i]) / (0.15 + 3.0 * std::abs(now[i] - beside[i])));
    return dLargest;
}

// The knobs that a setting has turned, or that follow those
static std::vector<TParameter> TurnedKnobs(const TPlugInEntry& entry, unsigned uSetting)
{
    const TPositions first = PositionsOf(**Create(entry, 0));
    std::vector<TParameter> vKnobs = ListParameters(**Create(entry, uSetting), &first);
    std::erase_if(vKnobs,
                  [](const TParameter& p) { return !p.IsForHosts() || p.IsReadOut() || p.m_sText == p.m_sDefault; });
    return vKnobs;
}

// Tells which settings have changed, and by how much the one that has changed most
static void Print(const TPlugInEntry& entry, const std::vector<unsigned>& vChanged, unsigned uMost,
                  const std::string& sFigures)
{
    std::map<long, size_t> turned; // by index: in how many of the changed settings
    for (const unsigned u : vChanged)
        for (const TParameter& p : TurnedKnobs(entry, u))
            ++turned[p.m_lIndex];
    std::string sAlways, sAll;
    for (const TParameter& p : TurnedKnobs(entry, uMost)) {
        sAll += (sAll.empty() ? "with " : ", ") + p.m_sName + " " + p.m_sText;
        if (turned[p.m_lIndex] == vChanged.size() && vChanged.size() > 1)
            sAlways += (sAlways.empty() ? ", all with another " : ", ") + p.m_sName;
    }
    std::printf("%s, %zu of %u settings%s:%s%s\n", entry.m_sName.c_str(), vChanged.size(), kSettings, sAlways.c_str(),
                sFigures.c_str(), uMost ? sAll.c_str() : "as it comes");
}

// What songs and scripts know of the first parameters, as a number: places, names, and the ranges of all but menus
static uint32_t Sum(const std::vector<TParameter>& vParameters, size_t uCount)
{
    uint32_t uSum = 2166136261;
    for (size_t i = 0; i < std::min(uCount, vParameters.size()); ++i) {
        const TParameter& p = vParameters[i];
        for (const char c : std::to_string(p.m_lIndex) + p.m_sName + (p.m_vEntries.empty() ? p.m_sRange : "") + "|")
            uSum = (uSum ^ uint8_t(c)) * 16777619;
    }
    return uSum;
}

// Whether songs would load other values, or scripts miss a name. sWas: the number of parameters in the table, and their
// sum; new ones may follow them.
static bool HaveMoved(const std::vector<TParameter>& vParameters, const std::string& sWas)
{
    size_t uCount = 0;
    uint32_t uSum = 0;
    return std::istringstream(sWas) >> uCount >> uSum && Sum(vParameters, uCount) != uSum;
}

// Whether the plug-in sounds different or has other parameters. Its line in the table gets the figures that have moved.
static bool HearPlugIn(const TPlugInEntry& entry, std::string& sLine)
{
    const KolxReleaseScope scope;
    std::istringstream before(std::exchange(sLine, entry.Number() + " " + entry.m_sName + " |"));
    std::string sWas, sMost;
    std::getline(before, sWas, '|');
    std::vector<TParameter> vParameters = ListParameters(**Create(entry, 0));
    std::erase_if(vParameters, [](const TParameter& p) { return p.m_lFlags & CCTRLController::kFlagNotSaved; });
    const size_t uCount = vParameters.size();
    sLine += " " + std::to_string(uCount) + " " + std::to_string(Sum(vParameters, uCount)) + " |";
    std::getline(before, sWas, '|');
    const bool bMoved = HaveMoved(vParameters, sWas);
    if (bMoved)
        std::printf("%s: parameters that songs and scripts know have another place, name or range, see "
                    "params/README.md\n",
                    entry.m_sName.c_str());
    std::vector<unsigned> vChanged;
    unsigned uMost = 0;
    double dMost = 0.0;
    for (unsigned u = 0; u < kSettings; ++u) {
        const TFigures now = Hear(entry, u);
        std::ostringstream text;
        text.precision(1);
        for (double d : now)
            text << std::fixed << " " << d;
        std::string sNow = text.str() + " ";
        if (!std::getline(before, sWas, '|'))
            sWas = " nothing ";
        std::istringstream figures(sWas);
        const TFigures was(std::istream_iterator<double>(figures), {});
        double dChange = Change(now, was, now);
        for (const float fFs : { 47999.98f, 47999.96f, 47999.94f, 47999.92f }) // from 48 kHz on, some use other tables
            if (dChange >= 1.0)
                dChange = std::min(dChange, Change(now, was, Hear(entry, u, fFs)));
        if (dChange < 1.0) {
            sNow = sWas;
        } else {
            vChanged.push_back(u);
            if (dChange > dMost)
                dMost = dChange, uMost = u, sMost = sNow + "in place of" + sWas;
        }
        sLine += sNow + "|";
    }
    if (!vChanged.empty())
        Print(entry, vChanged, uMost, sMost);
    return bMoved || !vChanged.empty();
}

static TTable ReadTable()
{
    TTable table;
    std::ifstream file(VXDSP_SOUNDS);
    for (std::string s; std::getline(file, s);)
        if (std::isdigit(uint8_t(s[0]))) // not the marks of a merge conflict
            table[s.substr(0, s.find(' '))] = s;
    return table;
}

static bool WriteTable(const TTable& table)
{
    std::ofstream file(VXDSP_SOUNDS);
    for (const auto& [sNumber, sLine] : table)
        file << sLine << "\n";
    if (file.flush())
        return true;
    std::fprintf(stderr, "test-sounds: can't write %s\n", VXDSP_SOUNDS);
    return false;
}

int main(int iCount, char** ppWords)
{
    std::setvbuf(stdout, nullptr, _IOLBF, 0); // each line is out at once, in case a plug-in crashes
    const CTestHome home("Plug-In Settings");
    CRuntimeFeatures::ConfigureForTryout();                // else plug-ins have neither tempo nor side chains
    SetAlertHandler([](AlertRecord const&) { return 0; }); // Sample Quasar asks for a recording
    std::set<std::string> asked, heard;                    // identifiers
    bool bAccept = false;
    try {
        for (int i = 1; i < iCount; ++i)
            if (std::strcmp(ppWords[i], "--accept") == 0)
                bAccept = true;
            else
                asked.insert(FindPlugIn(ppWords[i]).Number());
    } catch (const std::exception& e) {
        std::fprintf(stderr, "test-sounds: %s\n", e.what());
        return 2;
    }
    TTable table = ReadTable();
    std::vector<TPlugInEntry> vAll = ListPlugIns(EHostKind::All);
    std::ranges::move(ListUnlistedPlugIns(), std::back_inserter(vAll));
    unsigned uChanged = 0;
    for (const TPlugInEntry& entry : vAll)
        if (const std::string sNumber = entry.Number();
            entry.m_bBuilt && (asked.empty() || asked.contains(sNumber)) && heard.insert(sNumber).second)
            uChanged += HearPlugIn(entry, table[sNumber]);
    if (bAccept)
        return WriteTable(table) ? 0 : 1;
    if (uChanged)
        std::printf("%u plug-ins have changed, and old songs with them. Figures: left, right and the highs of both in "
                    "dB; of MIDI effects the number of events, and the means of their keys, velocities and times in "
                    "ms.\n"
                    "If that is meant (see src/README.md): %s --accept writes %s anew.\n",
                    uChanged, ppWords[0], VXDSP_SOUNDS);
    return uChanged != 0;
}
