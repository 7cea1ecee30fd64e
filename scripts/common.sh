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

# build FOLDER TARGET [CMAKE OPTION...] : quiet unless something goes wrong or takes long.
build() {
    local folder=$1 target=$2 log
    shift 2
    mkdir -p "$folder"
    log=$folder/configure.log
    if ! cmake -S "$top" -B "$folder" -G Ninja "$@" >"$log" 2>&1; then
        cat "$log" >&2
        return 1
    fi
    cmake --build "$folder" --target "$target" -- --quiet ${JOBS:+-j "$JOBS"} >&2
}
