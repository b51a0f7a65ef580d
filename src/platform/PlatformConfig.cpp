#include "platform/PlatformConfig.h"
#include "platform/Forever.h"
#include <dlfcn.h>
#include <pwd.h>
#include <unistd.h>
#include <cstdlib>
#include <filesystem>
#include <mutex>
#include <optional>

inline namespace vxdsp {

static std::mutex s_Mutex;
static TForever<std::optional<PlatformConfig>> s_Config;

static std::string HomeFolder()
{
    if (char const* pHome = std::getenv("HOME"); pHome && *pHome) {
        std::error_code error; // without a slash at its end, so that paths below it begin with it
        return (std::filesystem::absolute(pHome, error) / ".").lexically_normal().parent_path().string();
    }
    passwd const* pUser = getpwuid(getuid());
    return pUser && pUser->pw_dir ? pUser->pw_dir : "/tmp";
}

// The library's bundle is the folder with "Resources" in it: in the build tree it lies beside the library, and when
// installed where the build's configuration puts it
static std::string LibraryBundle()
{
    Dl_info info;
    if (!dladdr(reinterpret_cast<void const*>(&GetPlatformConfig), &info) || !info.dli_fname)
        return "";
    std::error_code error;
    const std::filesystem::path folder = std::filesystem::weakly_canonical(info.dli_fname, error).parent_path();
    std::filesystem::path bundle;
    for (char const* pPlace : { "VXDSP.framework", "../VXDSP.framework", VXDSP_INSTALLED_DATA }) {
        bundle = folder / pPlace;
        if (std::filesystem::is_directory(bundle / "Resources", error))
            break;
    }
    // If the bundle is missing, this is where it belongs
    return std::filesystem::weakly_canonical(bundle, error).string();
}

static void FillDefaults(PlatformConfig& config)
{
    std::error_code error;
    if (config.home.empty())
        config.home = HomeFolder();
    if (config.bundleRoot.empty())
        config.bundleRoot = LibraryBundle();
    if (config.sharedContent.empty())
        config.sharedContent = (std::filesystem::path(config.bundleRoot).parent_path() / "Content").string();
    if (config.hostBundle.empty())
        config.hostBundle = std::filesystem::read_symlink("/proc/self/exe", error).parent_path().string();
}

void SetPlatformConfig(PlatformConfig const& config)
{
    const std::lock_guard<std::mutex> lock(s_Mutex);
    *s_Config = config;
    FillDefaults(**s_Config);
}

PlatformConfig const& GetPlatformConfig()
{
    const std::lock_guard<std::mutex> lock(s_Mutex);
    if (!*s_Config) {
        s_Config->emplace();
        FillDefaults(**s_Config);
    }
    return **s_Config;
}

std::string HostDataFolder() { return GetPlatformConfig().home + "/.local/share/" + GetPlatformConfig().hostName; }
}
