// Threads that work for the library inside somebody's program.
#pragma once

#include <functional>

namespace tanvoro {

/// Starts a thread that takes none of the program's signals and that nobody joins; it may still run when the
/// program ends. Throws std::system_error when there are no more threads to be had.
void start_thread(std::function<void()> work);

/// The same for short work: on a thread that has finished with other work, or on a new one. There is no limit to
/// their number, because the work may wait for other work.
void run_on_pool(std::function<void()> work);

} // namespace tanvoro
