// How a server lays out the table of all localized strings that LOCL_getTree returns.
//
// First come the strings by their keys; one that belongs to a context has the key CONTEXT_KEY. Behind the
// separator, a pair of its own, come those that a key has in every context without a string of its own.
#pragma once

namespace tanvoro {

inline constexpr char separator_key[] = "-- strings of keys in any context follow --";
inline constexpr char separator_value[] = "-- this pair is not a string --";
static_assert(sizeof separator_key == 43 + 1 && sizeof separator_value == 31 + 1, "servers send texts this long");

} // namespace tanvoro
