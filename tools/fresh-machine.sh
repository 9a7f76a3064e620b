#!/usr/bin/env bash
# What a newcomer meets: the committed project on a bare Debian that has Node.js, git and nothing else.
#
#   fresh-machine.sh                 the first start, until the sample drive is in the window, then all tests
#   fresh-machine.sh COMMAND ARG…    one command in the clone, for example: npm test -- journeys/dialogs
#   fresh-machine.sh --prepare       only makes the bare system; fails, and says why, where there can be none
#
# The bare system is a folder, made once and kept. It needs root, the right to mount, and Debian's packages.
set -euo pipefail
tools=$(cd "$(dirname "${BASH_SOURCE[0]}")" && pwd)
kept=/var/tmp/fresh-machine
# Another recipe makes another system.
base=$kept/$(cksum <"${BASH_SOURCE[0]}" | cut -d ' ' -f 1)
home='/home/newcomer/cloud drive'

no_bare_system() { echo "No bare system can be made here: $1" >&2; exit 1; }

prepare() {
  [ "$(id -u)" = 0 ] || no_bare_system 'only root may mount'
  unshare --mount --pid --fork --mount-proc true 2>/dev/null || no_bare_system 'mounting is not allowed'
  mkdir -p "$kept"
  exec 9>"$kept/lock"
  flock 9
  if [ ! -e "$base/ready" ]; then make_base; fi
  # A look at the packages shows whether the system works, and brings an older one up to date.
  in_system "$base" apt-get -qq update >"$kept/log" 2>&1 || no_bare_system "$(tail -n 3 "$kept/log")"
  flock -u 9
}

make_base() {
  echo 'Making the bare system …'
  # Of recipes and attempts that are no more.
  find "$kept" -mindepth 1 -maxdepth 1 -type d -name '[0-9]*' -mtime +1 -exec rm -rf --one-file-system {} + || true
  rm -rf --one-file-system "$base"
  if ! command -v mmdebstrap >/dev/null; then
    { apt-get -qq update; apt-get -qq install -y mmdebstrap; } >"$kept/log" 2>&1 </dev/null || no_bare_system "$(tail -n 3 "$kept/log")"
  fi
  local sources path node modules
  sources=$(find /etc/apt/sources.list /etc/apt/sources.list.d -type f \( -name '*.list' -o -name '*.sources' \) 2>/dev/null || true)
  # shellcheck disable=SC1091,SC2086
  (. /etc/os-release && mmdebstrap --variant=minbase --include=ca-certificates,git "$VERSION_CODENAME" "$base" $sources) \
    >"$kept/log" 2>&1 </dev/null || no_bare_system "$(tail -n 3 "$kept/log")"
  # Node.js, and the way to the packages, as this machine has them.
  node=$(readlink -f "$(command -v node)")
  modules=$(npm root -g)
  for path in "$node" "$modules/npm" "$(npm config get globalconfig)" "$(npm config get userconfig)" /etc/ssl/certs \
    /usr/share/ca-certificates /usr/local/share/ca-certificates /etc/apt /usr/share/keyrings; do
    if [ -e "$path" ]; then
      # Not into what is there: a link in it may lead out of the folder.
      rm -rf "$base$path"
      mkdir -p "$base$(dirname "$path")"
      cp -rL --preserve=mode "$path" "$base$(dirname "$path")/"
    fi
  done
  [ -e "$base/usr/bin/node" ] || ln -s "$node" "$base/usr/bin/node"
  for path in npm npx; do ln -sf "$modules/npm/bin/$path-cli.js" "$base/usr/bin/$path"; done
  in_system "$base" npm --version >"$kept/log" 2>&1 || no_bare_system "$(tail -n 3 "$kept/log")"
  touch "$base/ready"
}

# Processes and mounts of the command end with it.
in_system() {
  local root=$1 name keep=()
  shift
  for name in CI TERM http_proxy https_proxy no_proxy HTTP_PROXY HTTPS_PROXY NO_PROXY NODE_EXTRA_CA_CERTS SSL_CERT_FILE SSL_CERT_DIR; do
    if [ -n "${!name:-}" ]; then keep+=("$name=${!name}"); fi
  done
  cp -L /etc/resolv.conf /etc/hosts "$root/etc/"
  # shellcheck disable=SC2016
  unshare --mount --pid --fork --kill-child sh -c '
    root=$1; shift
    mount --bind "$root" "$root" && mount -t proc proc "$root/proc" && mount --rbind /sys "$root/sys" && mount --rbind /dev "$root/dev" &&
      mount -t tmpfs tmpfs "$root/dev/shm" && mount -t tmpfs tmpfs "$root/run" && exec chroot "$root" "$@"' \
    sh "$root" env -i HOME=/root LANG=C.UTF-8 DEBIAN_FRONTEND=noninteractive \
    PATH=/usr/local/sbin:/usr/local/bin:/usr/sbin:/usr/bin:/sbin:/bin "${keep[@]}" "$@"
}

prepare
[ "${1:-}" != --prepare ] || exit 0

system=$(mktemp -d "$kept/run.XXXX")
trap 'rm -rf --one-file-system "$system"' EXIT
cp -a --reflink=auto "$base/." "$system"
mkdir -p "$system$(dirname "$home")"
git -c safe.directory='*' clone -q --no-hardlinks "$(dirname "$tools")" "$system$home"
if [ $# -gt 0 ]; then
  in_system "$system" sh -c 'cd "$0" && exec "$@"' "$home" "$@"
else
  in_system "$system" sh -c 'cd "$0" && node tools/lib/first-start.mjs && exec npm test' "$home"
fi
