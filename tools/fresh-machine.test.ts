import { spawnSync } from 'node:child_process'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { needMount } from '../client/workers/test-hung-disk.ts'

const SCRIPT = join(import.meta.dirname, 'fresh-machine.sh')

/** Gives the script an empty /var/tmp that nobody else uses. */
const AS_ROOT = `
  mount -t tmpfs -o mode=1777 tmpfs /var/tmp
  cd /var/tmp
  echo kept >file
  system=fresh-machine/$(cksum <"$0" | cut -d ' ' -f 1)
  mkdir -p "$system" && touch "$system/ready" && ln -s /var/tmp/file fresh-machine/lock
  chown -hR 1234 fresh-machine
  bash "$0" --prepare
  cat file`

it('the script stops if another user owns /var/tmp/fresh-machine, since programs there run as root', context => {
  needMount(context)
  const { stdout, stderr } = spawnSync('unshare', ['--mount', 'sh', '-c', AS_ROOT, SCRIPT], {
    encoding: 'utf8',
  })
  expect(stderr).toContain('/var/tmp/fresh-machine belongs to another user')
  expect(stdout).toBe('kept\n')
})
