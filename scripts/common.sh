# Shared by ./printer and ./check: installs what is missing, and builds.

top=$(cd "$(dirname "${BASH_SOURCE[0]}")/.." && pwd)

# need_packages LIST... : installs the packages of these lists, or names the command that does.
need_packages() {
    local missing
    mapfile -t missing < <(grep -hv '^#' "$@" |
        grep -Fxvf <(dpkg-query -W -f '${db:Status-Status} ${Package}\n' | sed -n 's/^installed //p'))
    [ ${#missing[@]} -gt 0 ] || return 0
    if [ "$(id -u)" != 0 ]; then
        echo "These packages are missing. Install them with:" >&2
        echo "    sudo apt-get update; sudo apt-get install --no-install-recommends ${missing[*]}" >&2
        exit 1
    fi
    echo "Installing ${missing[*]}" >&2
    { apt-get update && DEBIAN_FRONTEND=noninteractive apt-get install -y --no-install-recommends \
        "${missing[@]}"; } >&2
}

# Passes on what goes wrong. Of the steps of a long build, it shows every tenth part.
show_progress() {
    local line tenths shown=0
    while IFS= read -r line; do
        if [[ $line =~ ^\[([0-9]+)/([0-9]+)\] ]]; then
            tenths=$((10 * BASH_REMATCH[1] / BASH_REMATCH[2]))
            if [ "${BASH_REMATCH[2]}" -ge 50 ] && [ $tenths -gt $shown ]; then
                shown=$tenths
                echo "Building: ${BASH_REMATCH[1]} of ${BASH_REMATCH[2]} steps are done"
            fi
        elif [ "$line" != "ninja: no work to do." ]; then
            printf '%s\n' "$line"
        fi
    done
}

# configure FOLDER [CMAKE OPTION...] : once is enough; later changes are noticed by the build.
configure() {
    local folder=$1 wanted="$top ${*:2}"
    shift
    # Here, clangd looks for how to compile what is open in an editor.
    [ -e "${folder%/*}/compile_commands.json" ] ||
        ln -sf "${folder##*/}/compile_commands.json" "${folder%/*}/" 2>/dev/null
    [ "$(cat "$folder/configured" 2>/dev/null)" != "$wanted" ] || return 0
    echo "Preparing a build in $folder. The first one takes a few minutes." >&2
    set -- cmake -S "$top" -B "$folder" -G Ninja "$@"
    # A folder that was moved, or made by another CMake, has to begin afresh.
    if ! { "$@" || "$@" --fresh; } >"$folder/configure.log" 2>&1; then
        cat "$folder/configure.log" >&2
        return 1
    fi
    echo "$wanted" >"$folder/configured"
}

# build FOLDER TARGETS [CMAKE OPTION...]
build() {
    local folder=$1 targets=$2 problem
    # Users who share a build have states of their own.
    local foreign=(-name state -prune -o ! -writable ! -user "$(id -u)" -print -quit)
    shift 2
    if ! problem=$(LC_ALL=C mkdir -p "$folder" 2>&1) && [[ $problem != *"Permission denied" ]]; then
        echo "$problem" >&2
        return 1
    fi
    if [ -n "$problem" ] || [ -n "$(find "$folder" -ignore_readdir_race "${foreign[@]}")" ]; then
        [ -e "$top/build" ] && folder=$top/build || folder=$top
        echo "Files in $folder belong to another user. Make them yours, and try again:" >&2
        echo "    sudo find ${folder@Q} -name state -prune -o -execdir chown -h $(id -u) {} +" >&2
        return 1
    fi
    # In a container, ccache may find no folder for its files. Even when disabled, it wants a home.
    CCACHE_RECACHE=1 ccache c++ -x c++ -c /dev/null -o "$folder/empty.$$.o" 2>/dev/null ||
        export CCACHE_DISABLE=1 HOME="${HOME:-/}"
    rm -f "$folder/empty.$$.o"
    configure "$folder" "$@" || return
    # Printers that are started side by side share the folder, and build one after the other.
    set -- flock "$folder" cmake --build "$folder" --target $targets -- ${JOBS:+-j "$JOBS"}
    if [ -t 2 ]; then
        "$@" </dev/null >&2
    else
        "$@" </dev/null | show_progress >&2
    fi
}
