#!/usr/bin/env bash
# Builds the libraries that the engine needs on Windows from Debian's source packages, and prints the folder that holds
# them. They are built again only when this recipe changes.
set -euo pipefail
here=$(cd "$(dirname "$0")" && pwd)

recipe=$(cat "$0" "$here/toolchain.cmake" "$here/dependencies/CMakeLists.txt" | sha1sum)
target=${XDG_CACHE_HOME:-$HOME/.cache}/vendramix/windows-${recipe::12}
echo "$target"

mkdir -p "$(dirname "$target")"
exec 9>"$target.lock"
flock 9
[ -d "$target" ] && exit
exec >&2 # what follows is for people
echo "Building the libraries for Windows, which takes some minutes the first time"

work=$(mktemp -d "$target.XXXX")
trap 'rm -rf "$work"' EXIT
mkdir -p "$work/lists/partial" "$work/sources"
cd "$work/sources"

# Sources need a package list of their own; the machine's stay as they are.
echo "deb-src http://deb.debian.org/debian bookworm main" >"$work/sources.list"
apt_options=(-qq -o "Dir::Etc::SourceList=$work/sources.list" -o Dir::Etc::SourceParts=/dev/null
    -o "Dir::State::Lists=$work/lists" -o Dir::Cache::pkgcache= -o Dir::Cache::srcpkgcache= -o APT::Sandbox::User=root)
apt-get "${apt_options[@]}" update
apt-get "${apt_options[@]}" source --download-only zlib brotli xz-utils libpng1.6 libjpeg-turbo freetype sqlite3 \
    utf8proc tinyxml2 libpolyclipping glew curl lua5.3 lua-filesystem
for package in *.dsc; do
    dpkg-source --no-check -x "$package" "${package%%_*}" >/dev/null
done

export VENDRAMIX_WINDOWS_DEPENDENCIES=$work/built
cmake -S "$here/dependencies" -B "$work/build" -G Ninja -DCMAKE_TOOLCHAIN_FILE="$here/toolchain.cmake" \
    -DCMAKE_BUILD_TYPE=Release -DCMAKE_INSTALL_PREFIX="$work/built" -DSOURCES="$work/sources" >/dev/null
cmake --build "$work/build" >"$work/log" || { cat "$work/log" && exit 1; }
mv "$work/built" "$target"
