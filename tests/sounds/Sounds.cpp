// Hears every plug-in, with its first settings and with random ones, and compares with sounds.txt.
//   test-sounds            tells which plug-ins sound different, with which settings, and by how much
//   test-sounds --accept   writes down how they sound now, for changes that are meant
// A new plug-in is heard, too: the test asks for --accept. The line of one that is gone can be deleted.
#include "Sound.h"
#include "TestHome.h"
#include "framework/TestHost.h"
#include "platform/Random.h"
#include "../../host/Parameters.h"
#include "../../host/PlugInCatalogue.h"
#include <cstdio>
#include <cstring>
#include <fstream>
#include <iterator>
#include <map>
#include <random>
#include <set>
#include <sstream>

static constexpr unsigned kSettings = 8;          // more of them find more than further figures of each would
static constexpr long kFrames = 512, kChord = 96; // of a block; blocks from chord to chord

// Levels of left and right in dB. Of a MIDI effect: how many events it sends, and the means of their keys, velocities
// and times in ms.
using TFigures = std::vector<double>;

static TSound MakeInput() // hits of noise over a tone, others on the left than on the right
{
    constexpr size_t kAll = size_t(2 * kChord * kFrames);
    TSound hits = { Noise(kAll), Noise(kAll, 1.0f, 7) };
    for (auto& v : hits)
        for (size_t i = 0; i < kAll; ++i)
            v[i] *= i % 9000 < 3000 ? 0.2f : 0.02f;
    return { Sum(hits[0], Sine(kAll, 220.0f, 0.2f)), Sum(hits[1], Sine(kAll, 330.0f, 0.2f)) };
}

// The setting's knobs are only told if they are asked for: that takes a while
static TFigures Hear(const TPlugInEntry& entry, unsigned uSetting, float fFs = 48000.0f, std::string* pKnobs = nullptr)
{
    SeedPlatformRandom32(1);
    CTestPlugIn plugIn(entry.Create().release(), 1, fFs, kFrames);
    plugIn.m_Host.m_bRecord = false;
    plugIn->SetValueForKey(KolxLend(KolxStringCreate("OfflineRendering")), kKolxTrue); // waits for its own work
    std::vector<TParameter> vKnobs = uSetting ? ListParameters(*plugIn) : std::vector<TParameter>();
    std::erase_if(vKnobs, [&](const TParameter& p) {
        return !p.IsForHosts() || p.IsReadOut() ||
               p.m_lIndex == plugIn->GetSpecialControl(CPlugInShell::kControlOnOff) ||
               p.m_lFlags & (CCTRLController::kFlagCommand | CCTRLController::kFlagNotSaved);
    });
    for (const TParameter& p : vKnobs) {
        std::mt19937 random(uSetting + 100 * unsigned(p.m_lIndex)); // a further knob leaves the others where they are
        // Of thousands only some, or hardly any setting would sound
        if (double(random()) * double(vKnobs.size()) < 50.0 * 0x1p32)
            plugIn->CtrlSetFaderPosition(p.m_lIndex, long(random() % (unsigned long)(p.m_lPositions + 1)), kSourceUser);
    }
    if (pKnobs)
        for (const TParameter& p : ListParameters(*plugIn))
            if (uSetting && p.IsForHosts() && !p.IsReadOut())
                *pKnobs += (pKnobs->empty() ? "with " : ", ") + p.m_sName + " " + p.m_sText;
    plugIn->Reset();
    plugIn.m_Transport.Play();

    static const TSound s_In = MakeInput();
    const long lChord = uSetting ? kChord / 4 : kChord; // the first settings have time for echoes
    TFigures power = { 1e-8, 1e-8 };
    for (long b = 0; b < 2 * lChord; ++b) {
        for (size_t c = 0; c < plugIn.m_vIn.size(); ++c)
            std::copy_n(&s_In[c % 2][size_t(b * kFrames)], kFrames, plugIn.m_vIn[c].data());
        for (int iKey : { 36, 48, 55, 64 })
            if (b % lChord == 0 || b % lChord == lChord * 2 / 3)
                plugIn.Note(plugIn.m_lPosition + iKey, iKey + int(b / lChord), b % lChord ? 0 : 50 + iKey);
        plugIn.Run(kFrames);
        for (size_t c = 0; c < std::min(plugIn.m_vOut.size(), power.size()); ++c)
            for (float f : plugIn.m_vOut[c])
                power[c] += double(f) * double(f) / double(2 * lChord * kFrames);
    }
    if (!plugIn.m_pEventSink)
        return { 10.0 * std::log10(power[0]), 10.0 * std::log10(power[1]) };
    const auto& vEvents = plugIn.m_pEventSink->m_vEvents;
    const double n = double(vEvents.size());
    TFigures figures = { n, 0.0, 0.0, 0.0 };
    for (const auto& event : vEvents)
        for (size_t i = 1; i < 4; ++i)
            figures[i] += (i == 1 ? event.GetData1() : i == 2 ? event.GetData2() : double(event.m_lTime) / 48.0) / n;
    return figures;
}

// How far a sound has moved: from 1 on it is another one. Compilers and processors round differently, which moves
// levels by up to 0.03 dB. In a chaotic sound it grows: such a one also moves at a sample rate a hair's breadth away.
static double Change(const TFigures& now, const TFigures& was, const TFigures& beside)
{
    double dLargest = now.size() == was.size() ? 0.0 : INFINITY;
    for (size_t i = 0; i < std::min(now.size(), was.size()); ++i)
        KeepLargest(dLargest, (now[i] - was[i]) / (0.1 + 3.0 * std::abs(now[i] - beside[i])));
    return dLargest;
}

int main(int iCount, char** ppWords)
{
    const CTestHome home("Plug-In Settings");
    std::map<std::string, std::string> lines; // by identifier
    std::ifstream file(VXDSP_SOUNDS);
    for (std::string s; std::getline(file, s);)
        lines[s.substr(0, s.find(' '))] = s;
    std::vector<TPlugInEntry> vAll = ListPlugIns(EHostKind::All);
    std::ranges::move(ListUnlistedPlugIns(), std::back_inserter(vAll));
    std::set<std::string> heard;
    unsigned uAllChanged = 0;
    for (const TPlugInEntry& entry : vAll) {
        if (!entry.m_bBuilt || !heard.insert(entry.Number()).second)
            continue;
        const KolxReleaseScope scope;
        std::string &sLine = lines[entry.Number()], sWas, sLargest;
        std::istringstream before(std::exchange(sLine, entry.Number() + " " + entry.m_sName + " |"));
        std::getline(before, sWas, '|');
        unsigned uChanged = 0;
        double dLargest = 0.0;
        for (unsigned u = 0; u < kSettings; ++u) {
            const TFigures now = Hear(entry, u);
            std::ostringstream text;
            text.precision(1);
            for (double d : now)
                text << std::fixed << " " << d;
            std::string sNow = text.str() + " ", sKnobs;
            if (!std::getline(before, sWas, '|'))
                sWas = " nothing ";
            std::istringstream figures(sWas);
            const TFigures was(std::istream_iterator<double>(figures), {});
            double dChange = Change(now, was, now);
            for (const float fFs : { 47999.98f, 47999.96f, 47999.94f, 47999.92f }) // from 48 kHz on, some use other tables
                if (dChange >= 1.0) {
                    sKnobs.clear();
                    dChange = std::min(dChange, Change(now, was, Hear(entry, u, fFs, &sKnobs)));
                }
            if (dChange < 1.0)
                sNow = sWas; // the table changes only where the sound does
            else if (++uChanged; dChange > dLargest)
                dLargest = dChange, sLargest = sNow + "in place of" + sWas + (u ? sKnobs : "as it comes");
            sLine += sNow + "|";
        }
        if (uChanged && ++uAllChanged)
            std::printf("%s, %u of %u settings:%s\n", entry.m_sName.c_str(), uChanged, kSettings, sLargest.c_str());
    }
    if (uAllChanged && iCount > 1 && std::strcmp(ppWords[1], "--accept") == 0) {
        std::ofstream out(VXDSP_SOUNDS);
        for (const auto& [sNumber, sLine] : lines)
            out << sLine << "\n";
        return out.flush() ? 0 : 1;
    }
    if (uAllChanged)
        std::printf(
            "%u plug-ins sound different. Figures: left and right in dB; of MIDI effects the number of events, and "
            "the means of their keys, velocities and times in ms.\nIf that is meant: %s --accept writes %s anew.\n",
            uAllChanged, ppWords[0], VXDSP_SOUNDS);
    return uAllChanged != 0;
}
