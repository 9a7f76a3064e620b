#!/bin/sh
# Every command of package.json begins here. On some machines Node.js or our packages can't run at all, so this script
# checks the machine first and says what is wrong.
refuse() { printf "%s\n" "$1" >&2; exit 1; }

tools=$(cd "$(dirname "$0")" && pwd)
case $tools in
  *[\#?*\\]*) refuse "The packages can't work in a folder with #, ?, * or \\ in its path; move the project out of ${tools%/tools}" ;;
esac
case $(uname -sm) in
  'Linux x86_64') loader=/lib64/ld-linux-x86-64.so.2 ;;
  'Linux aarch64') loader=/lib/ld-linux-aarch64.so.1 ;;
  *) refuse "This needs Linux on a 64-bit PC or ARM; here is $(uname -sm)." ;;
esac
[ -e "$loader" ] || refuse "This needs a Linux with the GNU C library, such as Debian, Ubuntu or Fedora."
# The command "node" starts the project's own Node.js, since npm puts it first on the path. If the machine lacks a
# library that this Node.js needs, the Node.js that runs npm is used instead. Then run.mjs installs the library.
node=node quiet=--disable-warning=ExperimentalWarning
version=$(node $quiet --version 2>/dev/null) ||
  node=${npm_node_execpath:-node} quiet='' version=$("$node" --version)
case $version in
  v[0-9].* | v1[0-7].*) refuse "This needs Node.js 18 or later, and $(command -v "$node") is $version. Newer ones are on nodejs.org." ;;
esac
exec "$node" $quiet "$tools/run.mjs" "$@"
