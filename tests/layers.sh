#!/bin/sh
# Includes point down. A folder of components/ or platform/ includes its own headers
# and those of the folders that its CMakeLists.txt names behind USES. Within a folder
# the CMakeLists.txt names the subfolders behind SUBFOLDERS, lowest first (see
# rori_library), and each includes its own headers and those of lower ones.
cd "$1" || exit 1

{
    find [a-z]* -maxdepth 2 -type d
    grep -H . components/*/CMakeLists.txt platform/*/CMakeLists.txt
    grep -rE '^#include "' components platform
} | awk '
function fault(text) { if (!(text in told)) print text; told[text]; bad = 1 }

# Subfolders that a plus joins share a level.
function note_level(folder, names,    joined, i) {
    ordered[folder] = ++levels
    for (i = split(names, joined, "+"); i > 0; i--) level[folder, joined[i]] = levels
}

function note_build_line(folder, line,    words, count, i) {
    sub("#.*", "", line); gsub("[()]", " & ", line)
    count = split(line, words, " ")
    for (i = 1; i <= count; i++) {
        if (words[i] ~ "^([A-Z]+|[()])$") list = words[i]
        else if (list == "USES") uses[folder, words[i]]
        else if (list == "SUBFOLDERS") note_level(folder, words[i])
    }
}

# Where a file stands in the order: its subfolder, itself if the order names it, or ".".
function room(folder, file) {
    if (file !~ "/") sub("[.][a-z]+$", "", file)
    else sub("/.*", "", file)
    return (folder, file) in level ? file : "."
}

function check_include(folder, file, target,    used, from, to) {
    sub("^platform/", "", target)
    used = target; sub("/.*", "", used)
    if (used != folder) {
        if (used in folders && !((folder, used) in uses))
            fault(folder " includes headers of " used ", which its CMakeLists.txt does not name")
    } else if (folder in ordered) {
        sub("^[^/]*/", "", target)
        from = room(folder, file); to = room(folder, target)
        if (level[folder, to] > level[folder, from])
            fault(folder "/" file " includes " target ", but \"" to "\" is above \"" from "\"")
    }
}

!/:/ {
    count = split($0, part, "/")
    if (count == 1) folders[part[1]]
    if (part[1] !~ "^(components|platform)$") next
    if (count == 2) folders[part[2]]
    if (count == 3) subfolders[part[2], part[3]]
    next
}
{
    path = $0; sub(":.*", "", path)
    text = substr($0, length(path) + 2)
    split(path, part, "/")
    file = substr(path, length(part[1] part[2]) + 3)
}
file == "CMakeLists.txt" { note_build_line(part[2], text); next }
{ split(text, quoted, "\""); check_include(part[2], file, quoted[2]) }

END {
    for (key in subfolders) {
        split(key, part, SUBSEP)
        if (!(key in level))
            fault(part[1] "/CMakeLists.txt does not name the place of " part[2])
    }
    exit bad
}'
