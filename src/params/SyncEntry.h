#pragma once

inline namespace vxdsp {

// A note value that a tempo-synced parameter offers: its length in whole notes, from fBarValue on (CNoteValues) in bars
// times fBarValue, and its name
struct tSyncEntryData
{
    float value;
    char name[16];
};
}
