// Sessions that the library opens for itself on a connection of the program's.
//
//     LoclSession texts(server, 0, locale, encoding);
//     if (!texts) return texts.result();
//     result = LOCL_decodeString(texts.get(), encoding, text, "UTF-8", &decoded.value, nullptr);
#pragma once

#include "api/shared/broken_links.h"
#include <tanvoro/attr.h>
#include <tanvoro/ft.h>
#include <tanvoro/jobm.h>
#include <tanvoro/locl.h>

#include <utility>

namespace tanvoro {

/// Open from its making to its end, unless the server refuses it.
template <auto Open, auto Close>
class InnerSession {
public:
    /// Some families want to know more than the connection.
    template <class... Arguments>
    explicit InnerSession(TanvoroServerHandle *server, Arguments... arguments)
        : result_(Open(server, arguments..., &handle_, nullptr)), open_(result_ == TANVORO_RESULT_OK) {}
    ~InnerSession() { close(); }
    InnerSession(const InnerSession &) = delete;
    InnerSession &operator=(const InnerSession &) = delete;

    explicit operator bool() const noexcept { return open_; }
    /// What the server last answered: to the opening, or to the closing.
    TanvoroResult result() const noexcept { return result_; }
    TanvoroSessionHandle *get() noexcept { return &handle_; }

    /// For whoever wants to know how the closing ends.
    TanvoroResult close() noexcept {
        if (!std::exchange(open_, false)) return result_;
        result_ = TANVORO_RESULT_CONNECTION_FAILED;
        if (wait_for_connection_surely(handle_.server_handle)) { // nobody else closes it
            const LimitedCalls calls(tidying_limit(handle_.server_handle));
            result_ = Close(&handle_, nullptr);
        }
        // The first answer may have been lost with its connection: a session that is not there any more is closed.
        if (result_ == TANVORO_RESULT_INVALID_HANDLE) result_ = TANVORO_RESULT_OK;
        return result_;
    }

private:
    TanvoroSessionHandle handle_{};
    TanvoroResult result_;
    bool open_;
};

using AttributeSession = InnerSession<ATTR_openSession, ATTR_closeSession>;
using FileSession = InnerSession<FT_openSession, FT_closeSession>;
using JobSession = InnerSession<JOBM_openSession, JOBM_closeSession>;
using LoclSession = InnerSession<LOCL_openSession, LOCL_closeSession>;

} // namespace tanvoro
