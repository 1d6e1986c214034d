# Sourced by the commands of this project: what they need of Debian, and steps that they share.

# The sources of the map's data.
data_packages=(libmagics++-data ferret-datasets marble-qt-data)
linux_packages=(
    g++ cmake ninja-build ccache sqlite3 openssl
    libsqlite3-dev libpng-dev libjpeg-dev zlib1g-dev libminizip-dev libbrotli-dev liblzma-dev libutf8proc-dev
    libfreetype-dev libtinyxml2-dev libpolyclipping-dev libcurl4-openssl-dev libssl-dev liblua5.3-dev lua-filesystem-dev
    libglew-dev libgl-dev libegl-dev libx11-dev libgeographiclib-dev libglu1-mesa-dev libtbb-dev libgtest-dev libgmock-dev
    libbenchmark-dev nlohmann-json3-dev libprotozero-dev fonts-open-sans ca-certificates
    libshp-dev "${data_packages[@]}"
)
display_packages=(xvfb xauth)
check_packages=(clang-format git)
# The data maker runs on Linux also when the library is built for Windows.
windows_packages=(
    "${linux_packages[@]}" g++-mingw-w64-x86-64-posix llvm wine wine64 xvfb xauth dpkg-dev make patch tcl nasm googletest
)

# install PACKAGE...: says what it installs, and is silent if all are there.
install() {
    local missing=() package
    for package; do
        dpkg-query -W -f='${db:Status-Status}' "$package" 2>/dev/null | grep -qx installed || missing+=("$package")
    done
    [ ${#missing[@]} = 0 ] && return
    echo "Installing ${missing[*]}"
    local as_root=(env DEBIAN_FRONTEND=noninteractive LC_ALL=C)
    [ "$(id -u)" = 0 ] || as_root=(sudo "${as_root[@]}")
    # A fresh machine often updates itself meanwhile. By itself apt waits for that only when it installs.
    local apt=("${as_root[@]}" apt-get -qq -o DPkg::Lock::Timeout=900) messages
    until messages=$("${apt[@]}" update 2>&1); do
        [[ $messages == *"Could not get lock"* ]] || break
        sleep 5
    done
    [ -z "$messages" ] || echo "$messages" >&2
    "${apt[@]}" install --no-install-recommends "${missing[@]}" >/dev/null
}

# configure PRESET
configure() {
    # A file that vanishes meanwhile, since another form is built beside this one, counts as not writable too.
    if [ -n "$(find build ! -writable -exec test -e {} ';' -print -quit 2>/dev/null)" ]; then
        echo "build/ has files of another user, as a start with sudo leaves them: sudo rm -r build" >&2
        exit 1
    fi
    cmake --preset "$1" >/dev/null
}

# on_virtual_screen WIDTHxHEIGHT COMMAND...: with a display for machines that have none. It outlives its last window,
# since a new one would find it restarting. A second screen is there for the tests.
on_virtual_screen() {
    xvfb-run --auto-servernum --server-args="-noreset -screen 0 $1x24 -screen 1 640x480x24" "${@:2}"
}

# What one checkout has compiled, another finds again.
export CCACHE_BASEDIR=$PWD CCACHE_NOHASHDIR=true
