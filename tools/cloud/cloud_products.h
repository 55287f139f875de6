// The products that the stand-in cloud knows by itself: those of the devices in
// the radio's catalogue. A file in "products/" comes before them.
#pragma once

#include <set>
#include <string>
#include <string_view>

std::set<std::string> cloud_built_in_products();
std::string cloud_product_schema(std::string_view pid);  // a JSON array; empty: none of them
std::string cloud_product_screen(std::string_view pid);  // as "PID.screen.json"; the same
