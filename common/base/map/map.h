// map.h: hash maps from keys of any bytes to pointers, walked in the order of insertion.
//
// A map keeps the address of a key, not its bytes: they must stay as they are while the entry
// exists. Keys and values belong to the caller. Any thread may use a map; interrupt handlers may
// not.
#pragma once

#include <cstddef>
#include <cstdint>

struct map_t;
struct map_iterator_t;

constexpr map_iterator_t *MAP_INVALID_ITERATOR = nullptr;

constexpr int MAP_OK = 0;
constexpr int MAP_DUP_KEY = -11;
constexpr int MAP_NO_MEMORY = -12;

// Before the first map. Registers the "map" commands. Returns 0 or -1; further calls do nothing and
// return 0.
int map_init();

// No flags exist yet: pass 0. Returns null when memory is short.
map_t *map_create(std::uint32_t flags);
// Also ends the map's iterators.
void map_destroy(map_t *map);

// Returns MAP_OK, MAP_DUP_KEY (the first value stays) or MAP_NO_MEMORY. Halts when there is no
// memory for the map's hash table, which grows with it.
int map_add(map_t *map, const void *key, std::size_t key_length, void *value);
// Return the key's value, or null when there is no such key.
void *map_lookup(map_t *map, const void *key, std::size_t key_length);
void *map_remove(map_t *map, const void *key, std::size_t key_length);

// An iterator begins at the oldest entry, and stays valid when entries are removed: it advances
// past a removed one. Returns MAP_INVALID_ITERATOR when memory is short; the next two functions
// take it.
map_iterator_t *map_iterator_create(map_t *map);
// Returns the next value, or null at the end.
void *map_iterator_next(map_iterator_t *iterator);
void map_iterator_destroy(map_iterator_t *iterator);
// Removes the entry whose value the map's newest iterator would return next, and returns that
// value. Null without an iterator, or at its end.
void *map_remove_at_iterator(map_t *map);

int map_count();
// The newest map has index 0. Null beyond the oldest.
map_t *map_by_index(int index);
