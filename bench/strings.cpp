// A localized string from the cache, against the same look-up over the wire.
#include "bench/client.h"
#include "bench/measure.h"
#include "bench/measurements.h"

namespace tanvoro::bench {

namespace {

TanvoroResult open(TanvoroServerHandle *server, TanvoroSessionHandle *session, TanvoroNBTicket *ticket) {
    return LOCL_openSession(server, 0, nullptr, nullptr, session, ticket);
}

double seconds_to_look_up(TanvoroSessionHandle *session) {
    constexpr int times = 100;
    const Stopwatch watch;
    for (int i = 0; i < times; ++i) {
        char *text;
        require(LOCL_getString(session, "ready", &text, nullptr));
        tanvoro_free(text);
    }
    return watch.seconds();
}

} // namespace

void measure_strings(const Setting &setting) {
    Client client(setting.server_port);
    Session cached(client, open, LOCL_closeSession), asking(client, open, LOCL_closeSession);
    require(LOCL_cacheStrings(cached, nullptr));
    print_at_most("Time of a cached string's look-up, against one over the wire",
                  compare(
                      setting.quick ? 50 : 500, [&] { return seconds_to_look_up(cached); },
                      [&] { return seconds_to_look_up(asking); })
                      .ratio(),
                  0.1);
}

} // namespace tanvoro::bench
