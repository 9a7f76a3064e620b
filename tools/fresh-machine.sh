#!/usr/bin/env bash
# Tries the committed project as a newcomer would: on a bare Debian that has Node.js, git, sudo and nothing else.
#
#   fresh-machine.sh                 starts the client, and waits until its window shows the sample drive. Root does
#                                    this first, and runs the tests that need root. Then an ordinary user does it, and
#                                    runs all tests.
#   fresh-machine.sh KIND            tries the first start on another kind of machine, such as "no-sudo". All kinds are
#                                    listed in fresh-machine-circumstances.sh.
#   fresh-machine.sh COMMAND ARG…    runs a command as an ordinary user, such as: npm test -- journeys/dialogs
#   fresh-machine.sh --prepare       only makes the bare Debian. If that isn't possible, it fails and says why.
#
# The bare Debian is a folder, which is made once and kept. To make it, this script needs root, the right to mount, and
# Debian's packages.
set -euo pipefail
# npm puts the project's own Node.js first on the path. Leave it out here, since it needs a library that a bare Debian
# lacks.
PATH=$(tr : '\n' <<<"$PATH" | grep -v node_modules | paste -sd :)
tools=$(cd "$(dirname "${BASH_SOURCE[0]}")" && pwd)
kept=/var/tmp/fresh-machine
# The folder of the bare Debian. Its name is the checksum of this script. So after a change to the script, there is no
# folder with the new name yet, and a new Debian is made.
base=$kept/$(cksum <"${BASH_SOURCE[0]}" | cut -d ' ' -f 1)
first_start='node tools/lib/first-start.mjs'
# Only root can run these tests, since an ordinary user can't mount disks.
# shellcheck disable=SC2016
tests_of_root='npm test -- $(git grep -lE "needMount|needHungDisk|only root" -- "*.test.ts")'
# shellcheck source=tools/fresh-machine-circumstances.sh
. "$tools/fresh-machine-circumstances.sh"

no_bare_system() { echo "No bare system can be made here: $1" >&2; exit 1; }

prepare() {
  [ "$(id -u)" = 0 ] || no_bare_system 'only root may mount'
  unshare --mount --pid --fork --mount-proc true 2>/dev/null || no_bare_system 'mounting is not allowed'
  # Only root may own and open this folder. It contains a small Debian in which programs run as root, so no other user
  # of this machine may change its files.
  mkdir "$kept" 2>/dev/null || true
  if [ -L "$kept" ] || [ ! -O "$kept" ]; then no_bare_system "$kept belongs to another user"; fi
  chmod 700 "$kept"
  exec 9>"$kept/lock"
  flock 9
  if [ ! -e "$base/ready" ]; then make_base; fi
  # Updates the package lists of the bare Debian, which may be old. This also shows whether programs can run in that
  # system.
  in_system "$base" root apt-get -qq update >"$kept/log" 2>&1 || no_bare_system "$(tail -n 3 "$kept/log")"
  # An ordinary user must be able to create namespaces. Chromium's sandbox needs them, and without it the user has no
  # browser.
  in_system "$base" newcomer sh -c 'unshare --map-root-user --pid --net --fork true && sudo -n true' >"$kept/log" 2>&1 ||
    no_bare_system "$(tail -n 3 "$kept/log")"
  flock -u 9
}

make_base() {
  echo 'Making the bare system …'
  # Each version of this script installs a minimal Debian into a folder of its own. This deletes the folders of former
  # versions, and those that were never finished.
  find "$kept" -mindepth 1 -maxdepth 1 -type d -name '[0-9]*' -mtime +1 -exec rm -rf --one-file-system {} + || true
  rm -rf --one-file-system "$base"
  if ! command -v mmdebstrap >/dev/null; then
    { apt-get -qq update; apt-get -qq install -y mmdebstrap; } >"$kept/log" 2>&1 </dev/null || no_bare_system "$(tail -n 3 "$kept/log")"
  fi
  local sources path program
  sources=$(find /etc/apt/sources.list /etc/apt/sources.list.d -type f \( -name '*.list' -o -name '*.sources' \) 2>/dev/null || true)
  # shellcheck disable=SC1091,SC2086
  (. /etc/os-release && mmdebstrap --variant=minbase --include=ca-certificates,git,sudo "$VERSION_CODENAME" "$base" $sources) \
    >"$kept/log" 2>&1 </dev/null || no_bare_system "$(tail -n 3 "$kept/log")"
  # Copies this machine's certificates and settings into the bare Debian, since apt and npm may need them to fetch
  # packages. Node.js is copied to a folder where every user can run it.
  for path in /etc/ssl/certs /usr/share/ca-certificates /usr/local/share/ca-certificates /etc/apt /usr/share/keyrings; do
    copy "$path" "$path"
  done
  copy "$(readlink -f "$(command -v node)")" /usr/local/bin/node
  copy "$(npm root -g)/npm" /usr/local/lib/node_modules/npm
  copy "$(npm config get globalconfig)" /usr/local/etc/npmrc
  for program in npm npx; do ln -s "../lib/node_modules/npm/bin/$program-cli.js" "$base/usr/local/bin/$program"; done
  chroot "$base" useradd --create-home --shell /bin/bash newcomer
  echo 'newcomer ALL=(ALL) NOPASSWD: ALL' >"$base/etc/sudoers.d/newcomer"
  copy "$(npm config get userconfig)" /root/.npmrc
  copy "$(npm config get userconfig)" /home/newcomer/.npmrc
  in_system "$base" root sh -c 'chown -R newcomer: /home/newcomer && npm --version' >"$kept/log" 2>&1 ||
    no_bare_system "$(tail -n 3 "$kept/log")"
  touch "$base/ready"
}

copy() {
  [ -e "$1" ] || return 0
  # Deletes what already lies at this path in `$base`, the folder of the minimal Debian system. If a link stayed there,
  # the copied files could end up outside this folder.
  rm -rf "${base:?}$2"
  mkdir -p "$base$(dirname "$2")"
  cp -rL --preserve=mode "$1" "$base$2"
}

# Runs a command in a bare Debian. When the command ends, its mounts disappear, and all processes that it has started
# are killed. A plain chroot isn't enough: in it, the kernel may refuse the namespaces that Chromium's sandbox needs.
# The shell keeps running as the first process of the system, because that process must collect ended processes that
# nobody else waits for.
in_system() {
  local root=$1 user=$2 home name keep=()
  shift 2
  home=$(awk -F : -v user="$user" '$1 == user { print $6 }' "$root/etc/passwd")
  for name in CI TERM TORTURE_SEED http_proxy https_proxy no_proxy HTTP_PROXY HTTPS_PROXY NO_PROXY NODE_EXTRA_CA_CERTS SSL_CERT_FILE SSL_CERT_DIR; do
    if [ -n "${!name:-}" ]; then keep+=("$name=${!name}"); fi
  done
  cp -L /etc/resolv.conf /etc/hosts "$root/etc/"
  # shellcheck disable=SC2016
  unshare --mount --pid --fork --kill-child sh -c '
    root=$1 user=$2; shift 2
    mount --bind "$root" "$root" && mount -t proc proc "$root/proc" && mount --rbind /sys "$root/sys" && mount --rbind /dev "$root/dev" &&
      mount -t tmpfs tmpfs "$root/dev/shm" && mount -t tmpfs tmpfs "$root/run" && cd "$root" && pivot_root . . && umount -l . &&
      chroot --userspec="$user" --groups= / "$@"
    exit $?' \
    sh "$root" "$user" env -i HOME="$home" USER="$user" LANG=C.UTF-8 \
    PATH=/usr/local/sbin:/usr/local/bin:/usr/sbin:/usr/bin:/sbin:/bin "${keep[@]}" "$@"
}

# try USER SETUP COMMAND ARG…: makes a copy of the bare Debian, where root runs SETUP. Then USER gets a clone of the
# project there, and runs the command in it.
try() {
  local user=$1 setup=$2 clone
  shift 2
  system=$(mktemp -d "$kept/run.XXXX")
  cp -a --reflink=auto "$base/." "$system"
  if [ -n "$setup" ]; then in_system "$system" root sh -ec "$setup"; fi
  # shellcheck disable=SC2016
  clone=$(in_system "$system" "$user" sh -c 'echo "$HOME/cloud drive"')
  git -c safe.directory='*' clone -q --no-hardlinks "$(dirname "$tools")" "$system$clone"
  in_system "$system" root chown -R "$user:" "$clone"
  # shellcheck disable=SC2016
  in_system "$system" "$user" sh -c 'cd "$0" && exec "$@"' "$clone" "$@"
  rm -rf --one-file-system "$system"
}

prepare
[ "${1:-}" != --prepare ] || exit 0

system=
# A test that does random things may never find the same fault again, so its findings are kept.
end() {
  local left
  [ -n "$system" ] || return 0
  for left in "$system"/tmp/vemlo-test-*/kept-*; do
    if [ -e "$left" ]; then mv "$left" "$kept/" && echo "Kept: $kept/$(basename "$left")"; fi
  done
  rm -rf --one-file-system "$system"
}
trap end EXIT
if [ $# = 0 ]; then
  try root '' sh -c "$first_start && $tests_of_root"
  try newcomer '' sh -c "$first_start && exec npm test"
elif [ $# = 1 ] && [ -n "${typed[$1]:-}" ]; then
  try "${comes_as[$1]:-newcomer}" "${prepared[$1]:-}" sh -c "${typed[$1]}"
else
  try newcomer '' "$@"
fi
