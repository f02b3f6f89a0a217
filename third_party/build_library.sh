#!/bin/sh
# build_library.sh SOURCES VERSION PATCHES TREE [OPTION...]
# Copies SOURCES/VERSION.* to TREE, applies PATCHES/*.patch, configures with the options and makes
# $MAKE_TARGET. It prints only what went wrong; the rest is in TREE.log.
set -eu
sources=$1 version=$2 patches=$3 tree=$4
shift 4

for source in "$sources/$version".*/; do :; done
if [ ! -d "$source" ]; then
  echo "Our patches are made for Debian 12's $version, which isn't in $sources." >&2
  echo "Without that folder, \`make deps\` fetches it." >&2
  exit 1
fi

rm -rf "$tree"
cp -Rp "$source" "$tree"
cd "$tree"
for patch in "$patches"/*.patch; do
  [ ! -f "$patch" ] || patch -p1 --silent < "$patch"
done

# `./configure` would make libvpx use this folder's full path, and fail if that has a space.
if ! { .//configure "$@" && make -j"$(nproc)" $MAKE_TARGET; } > "$tree.log" 2>&1; then
  tail -n 60 "$tree.log" >&2
  exit 1
fi
