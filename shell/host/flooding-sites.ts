import { readdir, readFile } from 'node:fs/promises'
import { setTimeout as wait } from 'node:timers/promises'
import type { Session } from './browser-protocol.ts'
import type { ShellWindow } from './types.ts'

const PAUSE_MS = 2000
/** Together, no other work keeps a page of ours for so long; all that a site says meanwhile takes the page as long again. */
const PATIENCE_MS = 2000
const MEASURE_MS = 2000
/** Of that time, a film takes 1 % for its talk with the browser. A flood takes all that it gets, and so does its hearer. */
const LEAST_SHARE = 0.04

/** The processes of the pages around sites: they hear as much as a flooding one says. */
const around = new Map<Session, number>()
const watched = new WeakSet<Session>()

/**
 * A site may write thousands of lines a second into its console. The browser hands each to the page around the site, where
 * nothing else gets a turn any more, so such a site can only be ended from here. Rejects when the page has gone.
 */
export async function endFloods(
  window: ShellWindow,
  page: Session,
  browserPid: number,
  log: (text: string) => void,
): Promise<void> {
  // It may have loaded anew.
  if (watched.has(page)) return
  watched.add(page)
  const look = async () => {
    const pid = await window.processId()
    if (pid) around.set(page, pid)
    await page.send('Runtime.evaluate', { expression: '0' })
  }
  try {
    for (;;) {
      let isSilent = true
      const looked = look().then(() => {
        isSilent = false
      })
      await Promise.race([looked, wait(PATIENCE_MS, null, { ref: false })])
      const pid = around.get(page)
      const site = isSilent && pid && (await findFlood(pid, browserPid))
      if (site && isSilent) {
        log('A site leaves no time to the page around it, and is ended')
        end(site)
      }
      await wait(PAUSE_MS, null, { ref: false })
    }
  } finally {
    around.delete(page)
  }
}

function end(pid: number): void {
  try {
    process.kill(pid, 'SIGKILL')
  } catch {} // it has just gone by itself
}

/** Undefined when nothing floods the page around it: the machine may be slow, or asleep. */
async function findFlood(page: number, browserPid: number): Promise<number | undefined> {
  const before = await talkingTimes(browserPid)
  await wait(MEASURE_MS, null, { ref: false })
  const talkers = [...(await talkingTimes(browserPid))]
    .map(([pid, time]) => ({ pid, took: time - (before.get(pid) ?? time) }))
    .filter(({ took }) => took >= LEAST_SHARE * MEASURE_MS)
    .sort((one, other) => other.took - one.took)
  if (!talkers.some(({ pid }) => pid === page)) return undefined
  const pages = new Set(around.values())
  return talkers.find(({ pid }) => !pages.has(pid))?.pid
}

/** How many ms each process of a page has spent on its talk with the browser, for which it has a thread. */
async function talkingTimes(browserPid: number): Promise<Map<number, number>> {
  const times = new Map<number, number>()
  const read = async (pid: string) => {
    const { group } = await readStat(`/proc/${pid}/stat`)
    if (group !== browserPid) return
    if (!(await readFile(`/proc/${pid}/cmdline`, 'utf8')).includes('--type=renderer')) return
    for (const thread of await readdir(`/proc/${pid}/task`)) {
      const { name, ms } = await readStat(`/proc/${pid}/task/${thread}/stat`)
      if (name === 'Chrome_ChildIOT') times.set(Number(pid), ms)
    }
  }
  const pids = (await readdir('/proc').catch(() => [])).filter(name => /^\d+$/.test(name))
  await Promise.allSettled(pids.map(read)) // some end meanwhile
  return times
}

/** "4711 (name) state parent group …"; its times are hundredths of a second. */
async function readStat(path: string): Promise<{ name: string; group: number; ms: number }> {
  const [, name = '', rest = ''] = /\((.*)\) (.*)/s.exec(await readFile(path, 'utf8')) ?? []
  const fields = rest.split(' ').map(Number)
  return { name, group: fields[2]!, ms: (fields[11]! + fields[12]!) * 10 }
}
