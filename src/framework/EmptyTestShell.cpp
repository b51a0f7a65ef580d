// A load for hosts: no processing, much memory, many parameters
#include "framework/PlugInShell.h"
#include "params/ScaleControllers.h"
#include "platform/Forever.h"
#include <array>
#include <atomic>

// Burdens a host with plug-in instances that hold about 10 MB and 512 controllers each, while
// OnExecute returns at once. OnSetup fills the memory and adds the controllers, whose names are
// shared by the instances. The constructor and destructor keep two process-wide counters, one for
// IDs and one for living instances.
inline namespace vxdsp {

namespace {
class CEmptyTestShell final : public CPlugInShell
{
public:
    CEmptyTestShell() : CPlugInShell("Empty", "Empty", nullptr, 0), m_u32Instance(s_u32InstanceIDCounter++)
    {
        SetPluginInfo(EPlugInID(32765), 0, s_pUnderDevelopmentPath, nullptr);
        m_pWhat = "for testing hosts: it does nothing";
        ++s_u32InstanceCounter;
    }
    ~CEmptyTestShell() override { --s_u32InstanceCounter; }

    long OnSetup() override
    {
        // 1024 blocks of 10240 bytes make 10 MiB. Assigning 1 writes to each byte, so the memory
        // is really in use and not just reserved.
        for (auto& vBlock : m_avBlocks)
            vBlock.assign(10240, 1);
        static const TForever s_vNames = [] {
            std::vector<std::string> v;
            for (int i = 0; i < 512; ++i)
                v.push_back("Fader " + std::string(4 - std::to_string(i).size(), '0') + std::to_string(i));
            return v;
        }();
        for (int i = 0; i < 512; ++i) {
            char const* pName = (*s_vNames)[i].c_str();
            AddController(
                i, 0.0f,
                std::make_unique<CCTRLLinear>(pName, pName, "", 0.0f, float(i + 1), 101, this, false, "%f", 0));
        }
        return 0;
    }
    void OnExecute(TProcessInfo*) override {}
    // It has no engine
    unsigned GetPeculiarities() const override { return kLeavesOutputs; }
    void OnReset() override {}
    long GetNumControllers() const override { return 512; }

    // IDs only count up, so a deleted instance doesn't free its number; the second counter goes
    // down again.
    static std::atomic<uint32_t> s_u32InstanceIDCounter, s_u32InstanceCounter;

private:
    uint32_t m_u32Instance;
    std::array<std::vector<char>, 1024> m_avBlocks;
};
} // namespace

std::atomic<uint32_t> CEmptyTestShell::s_u32InstanceIDCounter{ 0 }, CEmptyTestShell::s_u32InstanceCounter{ 0 };
}

CPlugInShell* NewInstanceCEmptyTestShell() { return new CEmptyTestShell; }
