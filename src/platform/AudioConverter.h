#pragma once
#include <cstdint>

inline namespace vxdsp {

// Sample-rate converter for 32-bit float, one buffer per channel, any two rates. It pulls its input. Output frame k
// lies at the input time k * in / out + phase: there is no delay, before the first input frame the signal counts as
// zero, and a caller whose input has ended delivers silence. Only creation, the first Reset or Fill, and a changed
// quality, complexity or phase may allocate.
struct AudioStreamDescription
{
    double rate = 0.0;
    unsigned format = 0, flags = 0, bytesPerPacket = 0, framesPerPacket = 0, bytesPerFrame = 0, channels = 0, bits = 0;
};
constexpr unsigned kAudioFormatLinearPCM = 0x6c70636d; // 'lpcm'
constexpr unsigned kAudioFlagsPlanarFloat = 41;        // float 1, packed 8, one buffer per channel 32
AudioStreamDescription PlanarFloatDescription(double dRate, unsigned uChannels);

struct AudioBuffer
{
    unsigned channels, byteSize;
    void* data;
};
struct AudioBufferList
{
    unsigned count;
    AudioBuffer buffers[1];
};
AudioBufferList* AudioBufferListCreate(unsigned uBuffers); // cleared; released with free

struct AudioConverter;
// Called for input. Sets packets to the number that it delivers, at most what is asked for, and points the list to its
// own data. 0 packets: there is none now. An answer other than 0 ends the Fill.
typedef int (*AudioConverterInputProc)(AudioConverter*, unsigned& packets, AudioBufferList& list, void** descriptions,
                                       void* context);

enum EAudioConverterProperty { kConverterQuality, kConverterComplexity, kConverterPrimeMethod, kConverterInitialPhase };
constexpr unsigned kConverterComplexityNormal = 0x6e6f726d, kConverterComplexityBest = 0x62617473; // 'norm', 'bats'
constexpr unsigned kConverterQualityLow = 32, kConverterPrimeNormal = 1;
// How many frames of output the filter reaches to either side
struct AudioConverterPriming
{
    unsigned leading, trailing;
};

// Null if it can't convert between these
AudioConverter* AudioConverterNew(const AudioStreamDescription& in, const AudioStreamDescription& out);
void AudioConverterDispose(AudioConverter* p);
int AudioConverterReset(AudioConverter* p); // forgets the input, keeps the settings
// Writes up to `frames` frames and sets `frames` to their number, which is only smaller if the input has no more
int AudioConverterFill(AudioConverter* p, AudioConverterInputProc pInput, void* pContext, unsigned& frames,
                       AudioBufferList& out);
// dValue for the phase is in input frames, from 0 to below 1
int AudioConverterSet(AudioConverter* p, EAudioConverterProperty eProperty, double dValue);
double AudioConverterGet(AudioConverter* p, EAudioConverterProperty eProperty);
AudioConverterPriming AudioConverterGetPriming(AudioConverter* p);
}
