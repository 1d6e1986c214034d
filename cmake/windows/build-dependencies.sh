#!/usr/bin/env bash
# Builds the libraries that the engine needs on Windows from Debian's source packages, and prints the folder that holds
# them. They are built again only when this recipe changes, and so everywhere once a fixed version is named here.
set -euo pipefail
here=$(cd "$(dirname "$0")" && pwd)

# Each in this version, or in that which Debian has mended further. Where mirrors lack the source of a fix for Debian 12,
# it is that of Debian 13.
sources=(
    zlib=1:1.3.dfsg+really1.3.1-1+deb13u1 brotli=1.1.0-2+deb13u1 xz-utils=5.4.1-1+deb12u2 libpng1.6=1.6.48-1+deb13u6
    libjpeg-turbo=1:2.1.5-2 freetype=2.12.1+dfsg-5+deb12u4 sqlite3=3.40.1-2+deb12u2 utf8proc=2.8.0-1
    tinyxml2=9.0.0+dfsg-3.1 libpolyclipping=6.4.2-7 glew=2.2.0-4 curl=7.88.1-10+deb12u15 lua5.3=5.3.6-2
    lua-filesystem=1.8.0-3
)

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

# Sources need a package list of their own; the machine's stay as they are.
cat >"$work/sources.list" <<END
deb-src http://deb.debian.org/debian bookworm main
deb-src http://deb.debian.org/debian bookworm-updates main
deb-src http://deb.debian.org/debian-security bookworm-security main
deb-src http://deb.debian.org/debian-security trixie-security main
END
apt_options=(-qq -o "Dir::Etc::SourceList=$work/sources.list" -o Dir::Etc::SourceParts=/dev/null
    -o "Dir::State::Lists=$work/lists" -o Dir::Cache::pkgcache= -o Dir::Cache::srcpkgcache= -o APT::Sandbox::User=root)
apt-get "${apt_options[@]}" update

# fetch PACKAGE=VERSION: alone into the folder "package".
fetch() {
    rm -rf "$work/package"
    mkdir "$work/package"
    (cd "$work/package" && apt-get "${apt_options[@]}" source --download-only "$1")
}
for source in "${sources[@]}"; do
    name=${source%%=*} original=${source#*=}
    echo "    fetches $name"
    original=${original%-*}-
    newest=$name=$(apt-cache "${apt_options[@]}" showsrc --only-source "$name" |
        awk -v start="$original" '$1 == "Version:" && index($2, start) == 1 { print $2 }' | sort -V | tail -1)
    if [ "$newest" != "$source" ] && fetch "$newest"; then
        echo "Takes $newest: once it is named in $0, all machines build it"
    else
        fetch "$source" # a mirror can list the newest before it has it
    fi
    dpkg-source --no-check -x "$work"/package/*.dsc "$work/sources/$name" >/dev/null
done

export VENDRAMIX_WINDOWS_DEPENDENCIES=$work/built
cmake -S "$here/dependencies" -B "$work/build" -G Ninja -DCMAKE_TOOLCHAIN_FILE="$here/toolchain.cmake" \
    -DCMAKE_BUILD_TYPE=Release -DCMAKE_INSTALL_PREFIX="$work/built" -DSOURCES="$work/sources" >/dev/null
cmake --build "$work/build" | tee "$work/log" |
    sed -un "s/.* Linking .*lib\(.*\)\.a$/    has built \1/p; s/.* Completed '\(.*\)'$/    has built \1/p" ||
    { cat "$work/log" && exit 1; }
mv "$work/built" "$target"
