// The marshalling engine when there is no memory left, at every point where it asks for some. The engine is built
// into this program, with a heap that fails when it is told to and counts its blocks.
#include "sample_values.h"
#include "tables/server.h"

#include <gtest/gtest.h>

namespace tanvoro {

static int blocks = 0;
static int blocks_left = -1; // negative: as many as anybody wants

void *tanvoro_core_malloc(size_t size) noexcept {
    if (blocks_left == 0) return nullptr;
    if (blocks_left > 0) --blocks_left;
    ++blocks;
    return std::malloc(size);
}

void *tanvoro_core_calloc(size_t count, size_t size) noexcept {
    void *block = tanvoro_core_malloc(count * size);
    return block ? std::memset(block, 0, count * size) : nullptr;
}

void tanvoro_core_free(void *block) noexcept {
    if (block) --blocks;
    std::free(block);
}

char *tanvoro_core_strdup(const char *text) noexcept {
    void *copy = text ? tanvoro_core_malloc(std::strlen(text) + 1) : nullptr;
    return copy ? std::strcpy(static_cast<char *>(copy), text) : nullptr;
}

namespace {

/// Does the work with no block to be had, with one, with two ... until it succeeds, and returns how many it took.
/// Work that fails must have released what it had made.
int blocks_needed(const std::function<bool()> &work) {
    for (int allowed = 0;; ++allowed) {
        const int before = blocks;
        blocks_left = allowed;
        bool done = false;
        try {
            done = work();
        } catch (const std::bad_alloc &) {
        }
        blocks_left = -1;
        if (done) return allowed;
        EXPECT_EQ(blocks, before) << "with " << allowed << " blocks";
        if (blocks != before) return -1;
    }
}

TEST(CodecMemory, NothingIsLostWhenItRunsOut) {
    for (const Procedure *procedure : procedures()) {
        SCOPED_TRACE(procedure->name);
        const Fields parameters = procedure->parameters;
        const SampleCall call(*procedure, 1, 2);
        const Buffer request = call.request();
        ArgumentBlock server, copy;
        EXPECT_GT(blocks_needed([&] {
                      return trpc_client_trpc_sscanf_with_alloc_tail(request.bytes(), parameters, server) == 0;
                  }),
                  0);
        EXPECT_GT(blocks_needed([&] {
                      copy = ArgumentBlock::snapshot(parameters, server.slots());
                      return true;
                  }),
                  0);
        fill_outputs(*procedure, server.slots(), 1, 2);
        Buffer reply;
        encode_reply(reply, *procedure, 0, server.slots());
        ArgumentBlock caller = call.received();
        int32_t result;
        EXPECT_GE(blocks_needed([&] {
                      return trpc_client_trpc_sscanf(reply.bytes(), *procedure, &result, caller.slots()) == 0;
                  }),
                  0);
        for (const Field &parameter : parameters) {
            if (parameter.type != Type::Record) continue;
            const RecordDeleter release{parameter.record};
            const std::unique_ptr<void, RecordDeleter> value(
                SampleValues(1, 2, tanvoro_core_malloc).record(*parameter.record), release);
            std::unique_ptr<void, RecordDeleter> copy(nullptr, release);
            EXPECT_GT(blocks_needed([&] {
                          copy.reset(copy_record(*parameter.record, value.get()));
                          return copy != nullptr;
                      }),
                      0);
        }
    }
}

} // namespace
} // namespace tanvoro
