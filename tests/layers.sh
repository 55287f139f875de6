#!/bin/sh
# Includes point down: a folder of components/ or platform/ includes its own
# headers and those of the folders that its CMakeLists.txt names behind USES.
cd "$1" || exit 1
bad=0
for path in components/*/ platform/*/; do
    [ -d "$path" ] || continue
    folder=$(basename "$path")
    uses=$(tr '\n' ' ' <"$path/CMakeLists.txt" | grep -oE 'USES[^)]*' | tr '\n' ' ')
    for used in $(grep -rhoE '^#include "(platform/)?[a-z0-9_]+/' "$path" |
        sed 's/.*"\(platform\/\)\?//; s/\///' | sort -u); do
        [ "$used" != "$folder" ] || continue
        [ -d "components/$used" ] || [ -d "platform/$used" ] || [ -d "$used" ] || continue
        case " $uses " in *" $used "*) continue ;; esac
        echo "$folder includes headers of $used, which its CMakeLists.txt does not name"
        bad=1
    done
done
exit $bad
