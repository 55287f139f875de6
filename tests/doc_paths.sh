#!/bin/sh
# What README.md, CONTRIBUTING.md and docs/ name exists: the page and heading of each
# link, and each source file or folder in backticks. Such a path may leave out its
# beginning, and a module's ".h" or ".cpp". The index lists every page.
cd "$1" || exit 1

find . \( -name .git -o -name .run -o -path ./build \) -prune -o \
    -type d -printf '%P/\n%P\n' -o -printf '%P\n' | awk '
function know(path) { do known[path]; while (sub("^[^/]*/", "", path) && path != "") }
function fault(text) { print text; bad = 1 }

function note_path(path) {
    sub("^([.][.]?/)+", "", path)
    if (path !~ "^[A-Za-z0-9_.][A-Za-z0-9_./-]*$") return
    if (path !~ "/|[.](h|cpp|cmake|sh|md)$|^(packages|CMake).*[.]") return
    # Made-up examples, and what the programs make while they run.
    if (path ~ "^(chime.*|common[.]h|utils[.]cpp|engineer/|rcdDb/)$") return
    if (path ~ "^([.]run|build|ctrl_dev_img|products)/") return
    if (!(path in known)) fault(FILENAME " names " path ", which is not there")
}

function note_link(link,    target) {
    target = (FILENAME ~ "^docs/" ? "docs/" : "") link
    sub("^docs/[.][.]/", "", target)
    links[target] = FILENAME
    if (FILENAME == "docs/README.md") listed[target]
}

FNR == NR { targets[$0]; know($0); if (sub("[.](h|cpp)$", "")) know($0); next }
FILENAME ~ "^docs/" && FILENAME != "docs/README.md" { pages[FILENAME] }
/^#+ / {
    anchor = tolower($0)
    sub("^#+ ", "", anchor); gsub("[^a-z0-9_ -]", "", anchor); gsub(" ", "-", anchor)
    targets[FILENAME "#" anchor]
}
/^(components|platform|tools|tests)\// { note_path($1) }
{
    for (rest = $0; match(rest, /`[^`]+`/); rest = substr(rest, RSTART + RLENGTH))
        note_path(substr(rest, RSTART + 1, RLENGTH - 2))
    for (rest = $0; match(rest, /\]\([^) ]+\)/); rest = substr(rest, RSTART + RLENGTH))
        note_link(substr(rest, RSTART + 2, RLENGTH - 3))
}
END {
    for (link in links) if (!(link in targets)) fault(links[link] " links to " link ", which is not there")
    for (page in pages) if (!(page in listed)) fault("docs/README.md does not list " page)
    exit bad
}' - README.md CONTRIBUTING.md docs/*.md
