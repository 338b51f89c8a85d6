// The call table: what the call frame has to know about each function of the library. The interface compiler
// writes one Function per declaration, and the exported functions are one line each around call().
#pragma once

#include "platform/table.h"
#include <tanvoro/common.h>

namespace tanvoro {

/// What the frame tests before it lets a call through.
enum class Checks : uint8_t {
    Full,     // handle and ticket readable, handle valid, connection up
    Lenient,  // handle and ticket readable: the functions that must reach a broken handle
    Ticket,   // ticket readable; the function has no handle
    Readable, // handle readable; runs on the caller's thread
    None,     // nothing; runs on the caller's thread
};

enum class Returns : uint8_t { Result, Nothing, Int32, Text, Pointer };

/// Calls a hand-written body with the arguments of the block and gives its return value.
using Body = Slot (*)(const Slot *arguments);

struct Function {
    const char *name; // as the call trace writes it
    Fields parameters;
    Returns returns = Returns::Result;
    Checks checks = Checks::Full;
    bool ticketed = true;     // runs on a ticket, which is the last parameter
    bool null_handle = false; // works without a server handle
    uint8_t connection = 0;   // the parameter that is the server handle, or whose session has it
    bool exported = true;     // false: the remote form behind a hand-written function
    int8_t answer = -1;       // position of the count that gets a failure too, also when the call is refused

    // What is not repeated on a renewed connection: the request must not go out twice, because the server may have
    // done what it asks for, and somebody else may have acted since.
    bool once = false;      // nor may the work that makes the call begin anew
    bool sent_once = false; // the work that makes the call may

    const Function *undone_by = nullptr; // takes back what a canceled call has made: closes the session ...
    bool undoes = false;                 // is such a function: canceled work calls it wherever it stands

    const Procedure *procedure = nullptr; // remote functions
    Body body = nullptr;                  // hand-written functions

    // A function without a body of its own whose remote form has another name or other parameters: the remote form,
    // and the position among its parameters where the handle's user name and password stand, -1 for nowhere.
    const Function *credentialed = nullptr;
    int8_t credentials = -1;
};

/// The call frame: traces, checks, runs the function on the caller's ticket or on one of its own, and returns
/// what the function returned. Never throws, but a thread that a callback has ended ends here. The frame may change
/// the block: it puts its own ticket in.
Slot call(const Function &function, Slot *arguments);

/// What stands behind the frame, for the library's own code: runs the body, or makes one attempt of the remote
/// call, on the calling thread and without trace and checks.
Slot run(const Function &function, const Slot *arguments);

/// The result of a call that ended with the exception that is being handled: out of memory, or a general failure.
TanvoroResult result_of_exception() noexcept;

/// Whether the core library that was found at load is the one that this library was built for. Every call is
/// refused when it is not.
extern const bool core_library_fits;

/// Gives the remote calls that the calling thread makes while this lives a time limit of their own, in place of the
/// handle's. Calls of other threads on the same handle keep that one.
class LimitedCalls {
public:
    explicit LimitedCalls(int32_t seconds) noexcept;
    ~LimitedCalls();
    LimitedCalls(const LimitedCalls &) = delete;
    LimitedCalls &operator=(const LimitedCalls &) = delete;

    /// Whether the request of one of the calls has left, so that the server may act on it without an answer.
    bool sent() const noexcept { return sent_; }

    // What holds for the calling thread's next remote call.

    /// In seconds; 0 or less: none.
    static int32_t time_limit(const TanvoroServerHandle *server) noexcept;
    /// Where to note that its request has left; NULL when nobody asks.
    static bool *place_for_sent() noexcept;

private:
    LimitedCalls *outer_;
    int32_t seconds_;
    bool sent_ = false;
};

/// A call tidies up on its server, however it ends: it takes back what is there for nobody any more, or completes
/// what it has begun. All steps of that together wait 10 seconds for a server that does not answer them. Gives
/// the seconds that are left; 0: the other steps are to be left out. Those at another server that can be reached
/// are not: each gets one second at least. With `waits` false the time does not begin: what follows is no such step
/// yet, and may wait as long as the handle allows.
int32_t time_to_tidy(const TanvoroServerHandle *server, bool waits = true) noexcept;
/// In seconds: the time limit of one of these steps. A server that does not answer it holds nobody up, whatever the
/// handle allows to work that the program waits for.
int32_t tidying_limit(const TanvoroServerHandle *server) noexcept;
/// Notes that the server has answered the calling thread: the steps that follow have all that time again.
void server_has_answered() noexcept;

/// Called by a body that has done something that must not happen twice, such as delivering print data: when its
/// connection fails then, the frame returns that instead of running the body again after a reconnect. The same
/// holds for a body that has called this one without a ticket.
void do_not_repeat() noexcept;
/// The same for the innermost call alone: the work that makes it may begin anew.
void do_not_send_again() noexcept;

/// Called by a body once all of its outputs have a value, if it may fail and leave something in them: when its call
/// is canceled then, they are released all the same.
void outputs_are_set() noexcept;

} // namespace tanvoro
