#pragma once
#include <stdexcept>

// Exceptions that end the program with one line on standard error

// The program could not do it: exit status 1. Without a text: the reason was printed already
struct TFailure : std::runtime_error
{
    using runtime_error::runtime_error;
};
// The arguments can't be used: exit status 2
struct TUsageError : std::runtime_error
{
    using runtime_error::runtime_error;
};
