#!/bin/sh
# Builds resources/tvk-audiotap for both kinds of Mac. Needs Apple's developer tools.
set -eu
cd "$(dirname "$0")"
out=$(mktemp -d)
for arch in arm64 x86_64; do
  swiftc -O -swift-version 5 -target "$arch-apple-macos13" main.swift -o "$out/$arch"
done
mkdir -p ../../resources
lipo -create "$out/arm64" "$out/x86_64" -output ../../resources/tvk-audiotap
rm -r "$out"
# macOS starts no unsigned program. A release is signed anew with the application.
codesign --force --sign - ../../resources/tvk-audiotap
