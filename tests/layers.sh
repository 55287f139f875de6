#!/bin/sh
# Includes point down: a folder of components/ includes its own headers and those
# of the folders that its CMakeLists.txt names behind USES.
cd "$1/components" || exit 1
bad=0
for folder in */; do
    folder=${folder%/}
    uses=$(tr '\n()' '   ' <"$folder/CMakeLists.txt" | sed -n 's/.*USES//p')
    for used in $(grep -hoE '^#include "[a-z0-9_]+/' "$folder"/*.h "$folder"/*.cpp 2>/dev/null |
        sed 's/.*"//; s/\///' | sort -u); do
        [ "$used" = "$folder" ] || [ ! -d "$used" ] && continue
        case " $uses " in *" $used "*) continue ;; esac
        echo "$folder includes headers of $used, which its CMakeLists.txt does not name"
        bad=1
    done
done
exit $bad
