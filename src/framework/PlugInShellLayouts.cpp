// Layouts of busses: what the plug-in offers, what the host has chosen
#include "framework/PlugInShell.h"
#include "platform/Host.h"
#include <algorithm>

// Describes the bus layouts as lists that end with a null pointer, and answers the host's
// questions about them by index. Identifiers are first turned into an index. SelectIOConfiguration
// stores the host's choice in m_pSelectedConfig, and from then on the Get methods answer from it,
// while the Query methods work for each layout at any time.
inline namespace vxdsp {

// The order is identifier, number of inputs, their formats, number of outputs, their formats.
// kMonoToStereo thus has the identifier 7, one mono input and one stereo output.
static constexpr tIOConfig kNoSound = { 1, 0, {}, 0, {} };
static constexpr tIOConfig kMonoOut = { 2, 0, {}, 1, { kBusMono } }, kStereoOut = { 6, 0, {}, 1, { kBusStereo } };
static constexpr tIOConfig kMono = { 3, 1, { kBusMono }, 1, { kBusMono } },
                           kMonoToStereo = { 7, 1, { kBusMono }, 1, { kBusStereo } },
                           kStereo = { 10, 1, { kBusStereo }, 1, { kBusStereo } };
// The closing nullptr is what GetNumIOConfigurations counts up to. The order sets the index that
// the host uses: in s_aptMonoAndStereo, 0 is mono and 1 is stereo.
tIOConfig const* const CPlugInShell::s_aptMono[] = { &kMono, nullptr };
tIOConfig const* const CPlugInShell::s_aptStereo[] = { &kStereo, nullptr };
tIOConfig const* const CPlugInShell::s_aptMonoAndStereo[] = { &kMono, &kStereo, nullptr };
tIOConfig const* const CPlugInShell::s_aptMonoToStereo[] = { &kMono, &kMonoToStereo, &kStereo, nullptr };
tIOConfig const* const CPlugInShell::s_aptIntoStereo[] = { &kMonoToStereo, &kStereo, nullptr };
tIOConfig const* const CPlugInShell::s_aptMonoOut[] = { &kMonoOut, nullptr };
tIOConfig const* const CPlugInShell::s_aptStereoOut[] = { &kStereoOut, nullptr };
tIOConfig const* const CPlugInShell::s_aptMonoAndStereoOut[] = { &kMonoOut, &kStereoOut, nullptr };
tIOConfig const* const CPlugInShell::s_aptNoSound[] = { &kNoSound, nullptr };

long CPlugInShell::GetNumIOConfigurations()
{
    // A negative number means not counted yet. The count is then kept, so GetIOConfigList() must
    // not change its length after the first call. A null list counts as 0.
    if (m_lNumIOConfigs < 0) {
        long n = 0;
        for (tIOConfig const* const* pp = GetIOConfigList(); pp && *pp; ++pp)
            ++n;
        m_lNumIOConfigs = n;
    }
    return m_lNumIOConfigs;
}

long CPlugInShell::GetIndexForIOConfigurationID(long lID)
{
    for (long i = 0; i < GetNumIOConfigurations(); ++i)
        if (GetIOConfigList()[i]->id == lID)
            return i;
    return -1;
}

static TAudioBusFormat Format(TAudioBusFormat const* pFormats, long lCount, long lBus)
{
    return lBus >= 0 && lBus < lCount ? pFormats[lBus] : kBusNone;
}

long CPlugInShell::QueryNumInputBusses(long l)
{
    return l >= 0 && l < GetNumIOConfigurations() ? GetIOConfigList()[l]->numInputs : 0;
}
long CPlugInShell::QueryNumOutputBusses(long l)
{
    return l >= 0 && l < GetNumIOConfigurations() ? GetIOConfigList()[l]->numOutputs : 0;
}
TAudioBusFormat CPlugInShell::QueryInputBusFormat(long l, long lBus)
{
    const long lCount = QueryNumInputBusses(l);
    // A count other than 0 also proves that l is a valid index, so the list is read only then.
    return lCount ? Format(GetIOConfigList()[l]->inputs, lCount, lBus) : kBusNone;
}
TAudioBusFormat CPlugInShell::QueryOutputBusFormat(long l, long lBus)
{
    const long lCount = QueryNumOutputBusses(l);
    return lCount ? Format(GetIOConfigList()[l]->outputs, lCount, lBus) : kBusNone;
}

TAudioBusFormat CPlugInShell::GetInputBusFormat(long lBus) const
{
    return m_pSelectedConfig ? Format(m_pSelectedConfig->inputs, m_pSelectedConfig->numInputs, lBus) : kBusNone;
}
TAudioBusFormat CPlugInShell::GetOutputBusFormat(long lBus) const
{
    return m_pSelectedConfig ? Format(m_pSelectedConfig->outputs, m_pSelectedConfig->numOutputs, lBus) : kBusNone;
}

bool CPlugInShell::SelectIOConfiguration(long l)
{
    // The first successful choice is final: later calls return false, even for the same index. An
    // unknown identifier arrives here as -1 and is refused too.
    if (m_pSelectedConfig || l < 0 || l >= GetNumIOConfigurations())
        return false;
    m_pSelectedConfig = GetIOConfigList()[l];
    m_lInputChannels = GetNumChannelsOnInputBus(0);
    m_lOutputChannels = GetNumChannelsOnOutputBus(0);
    // Called last, so that an override finds the layout and both channel counts in place.
    OnSelectIOConfiguration();
    return true;
}

bool CPlugInShell::SelectIOConfigurationByID(long lID)
{
    return SelectIOConfiguration(GetIndexForIOConfigurationID(lID));
}

long* CPlugInShell::CreateChannelMapUItoDSP(TAudioBusFormat eFormat)
{
    const long lChannels = NumChannelsForFormat(eFormat);
    // The caller owns the array and must free it with delete[].
    long* pMap = new long[lChannels];
    float aAngles[16];
    for (long c = 0; c < lChannels; ++c) {
        pMap[c] = c;
        aAngles[c] = m_pHost ? m_pHost->GetChannelAngle(eFormat, c) : 0.0f;
    }
    // Sorts the channel numbers by rising angle: angles of 0, -30 and 30 give the map 1, 0, 2.
    // Equal angles keep their order, so without a host, where all are 0, each channel maps to
    // itself.
    std::stable_sort(pMap, pMap + lChannels, [&](long a, long b) { return aAngles[a] < aAngles[b]; });
    return pMap;
}

void CPlugInShell::ConvertBus0ToInplace(TProcessInfo* pInfo)
{
    const long lOutputs = NumOutputChannels();
    // Copies the channel pointers, not the samples. With fewer inputs than outputs the array of
    // inputs would be too short, so it stays as it is.
    if (NumInputChannels() >= lOutputs && pInfo->m_ppInputs != pInfo->m_ppOutputs)
        std::copy_n(pInfo->m_ppOutputs, lOutputs, pInfo->m_ppInputs);
}
}
