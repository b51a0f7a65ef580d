#pragma once
#include <stdexcept>

// What ends the program with one line on standard error

// Could not do it: exit status 1. Without a text, a plug-in has told its user why
struct TFailure : std::runtime_error
{
    using runtime_error::runtime_error;
};
// Unusable arguments: exit status 2
struct TUsageError : std::runtime_error
{
    using runtime_error::runtime_error;
};
