/*
 * Reads the text of an expression into a tree of condition indexes and bracket levels, and works
 * out whether such a tree holds by asking a callback about the conditions. The parser has one
 * method for each nesting step and eats `rest_` from the front, so a token once taken is not given
 * back.
 */
#include "scene_linkage/rule/expression.h"

#include <algorithm>
#include <charconv>
#include <iterator>

#include "runtime/tal_log.h"
#include "runtime/uni_text.h"

namespace {

constexpr int DEPTH_MAX = 32;

//   level = group { "||" group }
//   group = item { "&&" item }
//   item  = "c" NUMBER | "(" level ")"
class Parser final {
public:
    Parser(std::string_view text, size_t condition_count) : rest_(text), count_(condition_count) {}

    // Text left over is an error: "c1 c2" stops after c1 and is refused.
    bool whole(EXEP_S& out) { return level(0, out) && skip_blanks().empty(); }

private:
    std::string_view skip_blanks() {
        rest_.remove_prefix(std::min(rest_.find_first_not_of(" \t\n\v\f\r"), rest_.size()));
        return rest_;
    }

    bool take(std::string_view token) {
        if (!skip_blanks().starts_with(token)) return false;
        rest_.remove_prefix(token.size());
        return true;
    }

    bool level(int depth, EXEP_S& out) {
        do {
            std::vector<EXEP_S> group;
            do {
                if (!item(depth, group.emplace_back())) return false;
            } while (take("&&"));
            // A group of one goes to `any`, a longer one to `all`. "c1 || c2 && c3" gives any {0}
            // and all {1, 2}, which holds with c1 alone or with both others.
            std::ranges::move(group, std::back_inserter(group.size() == 1 ? out.any : out.all));
        } while (take("||"));
        return true;
    }

    bool item(int depth, EXEP_S& out) {
        // The depth is tested before going down, which bounds the recursion whatever the text: 32
        // nested brackets pass, the 33rd fails.
        if (take("(")) return depth < DEPTH_MAX && level(depth + 1, out) && take(")");
        if (!take("c") && !take("C")) return false;
        skip_blanks();
        // from_chars leaves the number at 0 when there are no digits and also when it overflows,
        // so the test below refuses both. The text counts from 1: "c3" becomes index 2.
        size_t number = 0;  // stays so without one
        const char* end = std::from_chars(rest_.data(), rest_.data() + rest_.size(), number).ptr;
        rest_.remove_prefix(size_t(end - rest_.data()));
        if (number < 1 || number > count_) return false;
        out.index = int(number - 1);
        return true;
    }

    std::string_view rest_;
    const size_t count_;
};

void dump_list(const std::vector<EXEP_S>& items, const char* oper, int level) {
    for (const EXEP_S& item : items) {
        if (item.index < 0)
            scene_linkage_exep_dump(item, level + 1);
        else if (level == 0)
            PR_DEBUG("Root %s: C%d", oper, item.index + 1);
        else
            PR_DEBUG("level:%d %s: C%d", level, oper, item.index + 1);
    }
}

}  // namespace

int scene_linkage_exep_parse(std::string_view text, size_t condition_count, EXEP_S& out) {
    PR_DEBUG("exep:%s", uni_printable(text).c_str());
    EXEP_S root;
    if (!Parser(text, condition_count).whole(root)) {
        PR_ERR("err string:%s", uni_printable(text).c_str());
        return OPRT_COM_ERROR;
    }
    // Moved only after success, so a bad text leaves the caller's tree as it was.
    out = std::move(root);
    return 0;
}

bool scene_linkage_exep_holds(const EXEP_S& exep, const std::function<bool(size_t index)>& holds) {
    if (exep.index >= 0) return holds(size_t(exep.index));
    const auto item_holds = [&](const EXEP_S& item) {
        return scene_linkage_exep_holds(item, holds);
    };
    // all_of is true for an empty list; without the test for empty, a level with nothing but
    // alternatives would hold regardless of them.
    return (!exep.all.empty() && std::ranges::all_of(exep.all, item_holds)) ||
           std::ranges::any_of(exep.any, item_holds);
}

void scene_linkage_exep_dump(const EXEP_S& exep, int level) {
    dump_list(exep.all, "&&", level);
    dump_list(exep.any, "||", level);
}
