#pragma once

// A note value that a tempo-synced parameter offers: its length in bars of 4/4, and its name
struct tSyncEntryData
{
    float value;
    char name[16];
};
