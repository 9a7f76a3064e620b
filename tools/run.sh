#!/bin/sh
# Every command of package.json begins here. npm puts the pinned Node.js first on the path: it begins quickest, but a
# bare system lacks a library for it, and what installs that runs on the machine's own.
node=node
version=$("$node" --version 2>/dev/null) || node=${npm_node_execpath:-node} version=$("$node" --version)
case $version in
  v[0-9].* | v1[0-7].*)
    echo "This needs Node.js 18 or later, and $(command -v "$node") is $version: see https://nodejs.org" >&2
    exit 1
    ;;
esac
exec "$node" "$(dirname "$0")/run.mjs" "$@"
