/*
 * Loads the PipeWire library, has its unmapping delayed, and asks the kernel whether one page that
 * was freed through the library is still mapped. The page has to stay for a while and to go in the
 * end.
 */
#include "platform/jack/DelayedUnmapping.h"

#include <dlfcn.h>
#include <gtest/gtest.h>
#include <sys/mman.h>

#include <memory>

#include "platform/testing/Eventually.h"

namespace {

// The beginning of pw_memmap, in PipeWire's headers.
struct Mapping {
    void* block;
    void* address;
};

// A real-time thread may still read it.
TEST(DelayedUnmapping, keepsThePagesOfPipeWireForAWhile)
{
    void* const library = dlopen("libpipewire-0.3.so.0", RTLD_NOW | RTLD_LOCAL);
    ASSERT_TRUE(library);
    ASSERT_TRUE(delayUnmapping("libpipewire-0.3.so.0"));
    const auto function = [&]<typename Function>(const char* name, Function*& result) {
        // The type to cast to comes from the pointer that is passed. Nothing compares it with the
        // library, so the declarations below must match the library's own.
        result = reinterpret_cast<Function*>(dlsym(library, name));
        return result != nullptr;
    };
    void (*initialise)(int*, char***) = nullptr;
    void* (*newPool)(void*) = nullptr;
    void (*destroyPool)(void*) = nullptr;
    void* (*allocate)(void*, int, uint32_t, size_t) = nullptr;
    Mapping* (*map)(void*, int, uint32_t, uint32_t, uint32_t*) = nullptr;
    int (*freeMapping)(Mapping*) = nullptr;
    ASSERT_TRUE(function("pw_init", initialise) && function("pw_mempool_new", newPool)
        && function("pw_mempool_destroy", destroyPool) && function("pw_mempool_alloc", allocate)
        && function("pw_memblock_map", map) && function("pw_memmap_free", freeMapping));

    initialise(nullptr, nullptr);
    constexpr int readAndWrite = 3;
    constexpr uint32_t memoryFile = 2, size = 4096;
    const std::unique_ptr<void, void (*)(void*)> pool(newPool(nullptr), destroyPool);
    void* const block = allocate(pool.get(), readAndWrite, memoryFile, size);
    ASSERT_TRUE(block);
    const auto unmap = [&] {
        auto* const mapping = map(block, readAndWrite, 0, size, nullptr);
        // Read before the mapping is given back to the library.
        void* const address = mapping->address;
        freeMapping(mapping);
        return address;
    };
    const auto isMapped = [](void* address) {
        unsigned char isInMemory = 0;
        // mincore() fails for a range that is not mapped, so its result is the answer. What it
        // writes about the page does not matter.
        return mincore(address, size, &isInMemory) == 0;
    };
    void* const address = unmap();
    EXPECT_TRUE(staysTrue([&] { return isMapped(address); }));
    // Goes on unmapping other pages while it waits, so the test also passes if a page is released
    // by a later call.
    EXPECT_TRUE(eventually([&] { return !isMapped(address); }, [&] { unmap(); }));
}

}  // namespace
