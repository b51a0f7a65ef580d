#define DOCTEST_CONFIG_IMPLEMENT_WITH_MAIN
#include "SameChance.h"
