/*
 * Writes samples to a WAV file in the temporary folder and removes it when the object goes.
 */
#pragma once
#include "platform/AudioContainer.h"
#include "platform/AudioFileIO.h"
#include <filesystem>
#include <string>
#include <unistd.h>
#include <vector>

// A sound file that goes with the test
struct TTempSoundFile
{
    explicit TTempSoundFile(const std::vector<float>& vInterleaved, long lRate = 48000, long lChannels = 1)
        : m_sPath((std::filesystem::temp_directory_path() /
                   ("vxdsp-" + std::to_string(getpid()) + "-" + std::to_string(++s_iCount) + ".wav"))
                      .string()),
          m_Ref(m_sPath.c_str())
    {
        CAudioFileIO io;
        io.CreateAndOpenChannels(m_Ref, lChannels, 32, lRate, kAudioFileTypeWave);
        // Write counts in frames: 96000 values in 2 channels are 48000.
        io.Write(vInterleaved.data(), 0, long(vInterleaved.size()) / lChannels);
        io.Close();
    }
    ~TTempSoundFile() { std::filesystem::remove(m_sPath); }

    static inline int s_iCount = 0;
    // Has to stay before m_Ref, which is built from it; members are initialised in this order.
    std::string m_sPath;
    CFileRef m_Ref;
};
