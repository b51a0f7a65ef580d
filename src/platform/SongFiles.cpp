#include "platform/SongFiles.h"
#include "platform/AudioFileIO.h"
#include <algorithm>
#include <filesystem>

inline namespace vxdsp {

// s: the first 12 bytes
static bool BeginsLikeSound(std::string_view s, std::string const& sExtension)
{
    const std::string_view sForm = s.substr(8);
    if (s.substr(4, 4) == "ftyp") // photos and films begin likewise
        return sExtension == "m4a" || sForm == "M4A " || sForm == "M4B ";
    const auto begins = [=](std::string_view sMark) { return s.starts_with(sMark); };
    return ((begins("RIFF") || begins("RF64")) && sForm == "WAVE") || (begins("FORM") && sForm.starts_with("AIF")) ||
           begins("caff") || begins("fLaC") || begins("OggS") || begins("ID3") || begins("QSA") || // Quasar's analyses
           (s[0] == '\xFF' && (s[1] & 0xF6) == 0xF0);                                              // AAC
}

bool MayJoinSong(CFileRef const& file)
{
    if (!file.Exists())
        return true;
    // Some kinds are known only by their ending, and a link may give any file such a name
    std::error_code error;
    const CFileRef real(std::filesystem::canonical(file.ExpandedPath(), error).c_str());
    if (!real.IsFile())
        return false;
    CFileIO io;
    if (io.OpenRead(real) != 0)
        return true;
    std::string sExtension = real.Extension();
    std::transform(sExtension.begin(), sExtension.end(), sExtension.begin(), [](char c) { return char(c | 0x20); });
    for (char const* p : { "dlm", "drs", "corvex" }) // instruments that the host's sampler reads
        if (sExtension == p)
            return true;
    char a[12];
    const short s = io.ReadAt(a, sizeof a, 0);
    if (s != 0)
        return s != CAudioFileIO::kEnds; // else the drive fails
    return BeginsLikeSound({ a, sizeof a }, sExtension) || CAudioFileIO().Open(real, 0) == 0;
}
}
