#include "SoundFile.h"
#include "Errors.h"
#include <sndfile.h>
#include <unistd.h>
#include <cstdio>
#include <fstream>
#include <functional>
#include <iterator>

TSound ReadSound(const std::string& sPath)
{
    SF_INFO info = {};
    SNDFILE* pFile = sf_open(sPath.c_str(), SFM_READ, &info);
    if (!pFile)
        throw TFailure("can't read " + sPath + ": " + sf_strerror(nullptr));
    TSound sound;
    sound.m_dRate = info.samplerate;
    sound.m_vChannels.resize(size_t(info.channels));
    std::vector<float> vBlock(size_t(info.channels) * 65536);
    while (const sf_count_t lFrames = sf_readf_float(pFile, vBlock.data(), 65536))
        for (size_t c = 0; c < sound.m_vChannels.size(); ++c)
            for (sf_count_t i = 0; i < lFrames; ++i)
                sound.m_vChannels[c].push_back(vBlock[size_t(i) * sound.m_vChannels.size() + c]);
    sf_close(pFile);
    if (!sound.Frames())
        throw TFailure(sPath + " holds no sound");
    return sound;
}

// Writes beside the target and renames, so that a failure leaves the old file as it was
static void Replace(const std::string& sPath, const std::function<bool(const std::string&)>& write)
{
    const std::string sTemporary = sPath + ".part" + std::to_string(getpid());
    if (!write(sTemporary) || std::rename(sTemporary.c_str(), sPath.c_str()) != 0) {
        std::remove(sTemporary.c_str());
        throw TFailure("can't write " + sPath);
    }
}

void WriteSound(const std::string& sPath, const TSound& sound)
{
    Replace(sPath, [&](const std::string& sTemporary) {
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
}

std::string ReadWholeFile(const std::string& sPath)
{
    std::ifstream file(sPath, std::ios::binary);
    std::string sContent((std::istreambuf_iterator<char>(file)), std::istreambuf_iterator<char>());
    if (!file.is_open() || file.bad())
        throw TFailure("can't read " + sPath);
    return sContent;
}

void WriteWholeFile(const std::string& sPath, const std::string& sContent)
{
    Replace(sPath, [&](const std::string& sTemporary) {
        std::ofstream file(sTemporary, std::ios::binary);
        file.write(sContent.data(), std::streamsize(sContent.size()));
        file.close();
        return file.good();
    });
}
