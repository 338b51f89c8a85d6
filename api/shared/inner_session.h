// Sessions that the library opens for itself on a connection of the program's.
#pragma once

#include <tanvoro/attr.h>
#include <tanvoro/jobm.h>

namespace tanvoro {

/// Open from its making to its end, unless the server refuses it.
template <auto Open, auto Close>
class InnerSession {
public:
    explicit InnerSession(TanvoroServerHandle *server) : result_(Open(server, &handle_, nullptr)) {}
    ~InnerSession() {
        if (*this) Close(&handle_, nullptr);
    }
    InnerSession(const InnerSession &) = delete;
    InnerSession &operator=(const InnerSession &) = delete;

    explicit operator bool() const noexcept { return result_ == TANVORO_RESULT_OK; }
    /// What the server answered to the opening.
    TanvoroResult result() const noexcept { return result_; }
    TanvoroSessionHandle *get() noexcept { return &handle_; }

private:
    TanvoroSessionHandle handle_{};
    TanvoroResult result_;
};

using JobSession = InnerSession<JOBM_openSession, JOBM_closeSession>;
using AttributeSession = InnerSession<ATTR_openSession, ATTR_closeSession>;

} // namespace tanvoro
