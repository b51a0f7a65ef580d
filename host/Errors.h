#pragma once
#include <stdexcept>

// What ends the program with one line on standard error
struct TFailure : std::runtime_error
{
    using runtime_error::runtime_error;
}; // could not do it: exit status 1
struct TUsageError : std::runtime_error
{
    using runtime_error::runtime_error;
}; // unusable arguments: exit status 2
