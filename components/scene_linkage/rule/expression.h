// How a rule combines its conditions when "any" and "all" won't do:
//
//   c1 && (c2 || C3)
//
// A bracket level has a single list of what must all hold, so
// "c1 && c2 || c3 && c4" needs all four. Alternatives go in brackets each. Pure, but for
// the log.
#pragma once

#include <cstddef>
#include <functional>
#include <string_view>
#include <vector>

// One condition, or a bracket level.
struct EXEP_S {
    int index = -1;  // of the condition, from 0; -1: a level
    std::vector<EXEP_S> any;
    std::vector<EXEP_S> all;
};

// -1: outside the grammar, deeper than 32 brackets, or no such condition.
int scene_linkage_exep_parse(std::string_view text, size_t condition_count, EXEP_S& out);
bool scene_linkage_exep_holds(const EXEP_S& exep, const std::function<bool(size_t index)>& holds);
void scene_linkage_exep_dump(const EXEP_S& exep, int level = 0);
