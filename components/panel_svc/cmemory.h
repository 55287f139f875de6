// An allocator that counts its live blocks by size, to find what grows.
//
// Class i holds the sizes below 2 to the power of i that no lower class holds;
// blocks of 128 KiB and more are not counted. Call from any thread.
#pragma once

#include <cstddef>

int cmemory_init();  // the others work without it too

void* cmemory_malloc(size_t size);  // both: null when there is no room
void* cmemory_calloc(size_t count, size_t size);
void cmemory_free(void* block);

void cmemory_dump();  // the classes, to standard output
