#pragma once
#include <string>

inline namespace vxdsp {

// Where the library's and the user's folders are, and which host this is. Set it once before first use; empty paths
// take their defaults.
struct PlatformConfig
{
    std::string home = "";               // the user's home folder; default: HOME, or else the account's
    std::string sharedContent = "";      // factory content, read only; default: "Content" beside the bundle
    std::string bundleRoot = "";         // the library's bundle; default: found from where the library lies
    std::string hostName = "VXDSP Host"; // names the host's folder of user data
    std::string hostBundle = "";         // default: the executable's folder
    std::string machineModel = "Generic";
};

void SetPlatformConfig(PlatformConfig const& config);
PlatformConfig const& GetPlatformConfig(); // with the defaults filled in
std::string HostDataFolder();              // the host's user data, writable
}
