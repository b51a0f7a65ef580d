/*
 * Writes a 24-bit WAVE file of noise into the temporary directory and removes it when the object
 * goes, so that tests have real audio to read.
 */
#pragma once
#include "Sound.h"
#include "platform/AudioFileIO.h"
#include <doctest/doctest.h>
#include <filesystem>

// A sound file that is gone afterwards
class CNoiseFile
{
public:
    CNoiseFile(long lChannels, long lFrames)
        : m_sPath(std::filesystem::temp_directory_path() /
                  ("match-eq-" + std::to_string(lChannels) + "-" + std::to_string(lFrames) + ".wav")),
          m_File(m_sPath.c_str())
    {
        CAudioFileIO io;
        REQUIRE(io.CreateAndOpenChannels(m_File, lChannels, 24, 44100, kAudioFileTypeWave) == 0);
        // Zero frames still ask for one frame of noise, of which nothing is then written.
        const std::vector<float> v = Noise(size_t(lChannels * std::max(lFrames, 1L)), 0.25f);
        if (lFrames)
            REQUIRE(io.Write(v.data(), 0, lFrames) == 0);
        REQUIRE(io.Close() == 0);
    }
    ~CNoiseFile() { std::filesystem::remove(m_sPath); }
    bool Exists() const { return std::filesystem::exists(m_sPath); }

    // Has to stay above m_File, which is initialised from it.
    const std::string m_sPath;
    CFileRef m_File;
};
