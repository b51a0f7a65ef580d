#include "SoundFile.h"
#include "Errors.h"
#include "platform/FileTools.h"
#include <sndfile.h>
#include <cmath>
#include <filesystem>
#include <fstream>
#include <memory>

// Whether a WAV or AIFF file is shorter than it says. libsndfile takes what is there; a stream's writer leaves a huge
// length.
static bool IsCutOff(const std::string& sPath)
{
    std::error_code error;
    const uintmax_t uLength = std::filesystem::file_size(sPath, error); // pipes have none
    unsigned char a[8] = {};
    if (error || !std::ifstream(sPath, std::ios::binary).read(reinterpret_cast<char*>(a), sizeof a))
        return false;
    const std::string sKind(a, a + 4);
    const uint32_t uBig = uint32_t(a[4]) << 24 | uint32_t(a[5]) << 16 | uint32_t(a[6]) << 8 | a[7];
    const uint32_t uSaid = sKind == "RIFF" ? __builtin_bswap32(uBig) : sKind == "FORM" ? uBig : 0;
    return uSaid > uLength && uSaid < 0x7FFF0000;
}

TSound ReadSound(const std::string& sPath)
{
    SF_INFO info = {};
    SNDFILE* pFile = sf_open(sPath.c_str(), SFM_READ, &info);
    if (!pFile)
        throw TFailure("can't read " + sPath + ": " + sf_strerror(nullptr));
    const std::unique_ptr<SNDFILE, int (*)(SNDFILE*)> pCloses(pFile, sf_close);
    if (info.samplerate < 8000 || info.samplerate > 384000)
        throw TFailure(sPath + " has a sample rate of " + std::to_string(info.samplerate) +
                       " Hz; it takes 8000 to 384000");
    TSound sound;
    sound.m_dRate = info.samplerate;
    sound.m_vChannels.resize(size_t(info.channels));
    std::vector<float> vBlock(size_t(info.channels) * 65536);
    while (const sf_count_t lFrames = sf_readf_float(pFile, vBlock.data(), 65536))
        for (size_t c = 0; c < sound.m_vChannels.size(); ++c)
            for (sf_count_t i = 0; i < lFrames; ++i) {
                const float f = vBlock[size_t(i) * sound.m_vChannels.size() + c];
                if (!std::isfinite(f))
                    throw TFailure(sPath + " is damaged: it holds samples that are no numbers");
                sound.m_vChannels[c].push_back(f);
            }
    if (sf_error(pFile) != SF_ERR_NO_ERROR)
        throw TFailure("can't read " + sPath + " to its end: " + sf_strerror(pFile));
    if (IsCutOff(sPath))
        throw TFailure("can't read " + sPath + " to its end: it is cut off");
    if (!sound.Frames())
        throw TFailure(sPath + " holds no sound");
    return sound;
}

void WriteSound(const std::string& sPath, const TSound& sound)
{
    const bool bWritten = ReplaceFile(sPath, [&](const std::string& sTemporary) {
        SF_INFO info = {};
        info.samplerate = int(sound.m_dRate);
        info.channels = int(sound.m_vChannels.size());
        info.format = SF_FORMAT_WAV | SF_FORMAT_FLOAT;
        SNDFILE* pFile = sf_open(sTemporary.c_str(), SFM_WRITE, &info);
        if (!pFile)
            return false;
        const size_t uChannels = sound.m_vChannels.size();
        std::vector<float> vBlock;
        bool bGood = true;
        for (long lStart = 0; bGood && lStart < sound.Frames(); lStart += 65536) {
            const long lFrames = std::min(65536L, sound.Frames() - lStart);
            vBlock.resize(size_t(lFrames) * uChannels);
            for (size_t c = 0; c < uChannels; ++c)
                for (long i = 0; i < lFrames; ++i)
                    vBlock[size_t(i) * uChannels + c] = sound.m_vChannels[c][size_t(lStart + i)];
            bGood = sf_writef_float(pFile, vBlock.data(), lFrames) == lFrames;
        }
        return (sf_close(pFile) == 0) && bGood;
    });
    if (!bWritten)
        throw TFailure("can't write " + sPath);
}

std::string ReadWholeFile(const std::string& sPath)
{
    std::string sContent;
    if (!ReadFileContent(sPath, sContent))
        throw TFailure("can't read " + sPath);
    return sContent;
}

void WriteWholeFile(const std::string& sPath, const std::string& sContent)
{
    if (!ReplaceFileContent(sPath, sContent))
        throw TFailure("can't write " + sPath);
}
