# Shared by ./printer and ./check: installs what is missing, and builds.

top=$(cd "$(dirname "${BASH_SOURCE[0]}")/.." && pwd)

# need_packages LIST... : installs the packages of these lists, or names the command that does.
need_packages() {
    local missing=() package
    for package in $(grep -hv '^#' "$@"); do
        [ "$(dpkg-query -W -f '${db:Status-Status}' "$package" 2>/dev/null)" = installed ] ||
            missing+=("$package")
    done
    [ ${#missing[@]} -gt 0 ] || return 0
    if [ "$(id -u)" != 0 ]; then
        echo "These packages are missing. Install them with:" >&2
        echo "    sudo apt-get install ${missing[*]}" >&2
        exit 1
    fi
    echo "Installing ${missing[*]}" >&2
    { apt-get update && DEBIAN_FRONTEND=noninteractive apt-get install -y --no-install-recommends \
        "${missing[@]}"; } >&2
}

# build FOLDER TARGETS [CMAKE OPTION...] : shows its progress on a terminal, else only what goes wrong.
build() {
    local folder=$1 targets=$2 log
    shift 2
    mkdir -p "$folder"
    if [ ! -w "$folder" ]; then
        echo "$folder belongs to another user. Remove it, and try again." >&2
        return 1
    fi
    log=$folder/configure.log
    set -- cmake -S "$top" -B "$folder" -G Ninja "$@"
    # A folder that was moved, or made by another CMake, has to begin afresh.
    if ! { "$@" || "$@" --fresh; } >"$log" 2>&1; then
        cat "$log" >&2
        return 1
    fi
    set -- cmake --build "$folder" --target $targets -- ${JOBS:+-j "$JOBS"}
    if [ -t 2 ]; then
        "$@" >&2
    else
        "$@" --quiet | sed -u '/^ninja: no work to do/d' >&2
    fi
}
