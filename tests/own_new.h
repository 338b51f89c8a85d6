// Has a test program serve `new` itself. The file that includes this, one of a program, defines new_block.
#pragma once

#include <cstdlib>
#include <new>

/// A block from malloc, or NULL when there is to be none.
static void *new_block(size_t size) noexcept;

void *operator new(size_t size, const std::nothrow_t &) noexcept {
    return new_block(size);
}
void *operator new(size_t size) {
    if (void *block = new_block(size)) return block;
    throw std::bad_alloc();
}
[[gnu::noinline]] void operator delete(void *block) noexcept {
    std::free(block);
}
[[gnu::noinline]] void operator delete(void *block, size_t) noexcept {
    std::free(block);
}
