// What the panel tells the cloud that its screen can show.
#pragma once

#include <string_view>

int ability_rule_category_add(std::string_view categories);  // "cjkg,clkg"
