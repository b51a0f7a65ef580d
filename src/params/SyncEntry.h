#pragma once

// A note value that a tempo-synced parameter offers: its length in whole notes, from 1 on in bars, and its name
struct tSyncEntryData
{
    float value;
    char name[16];
};
