import { readdir, readFile } from 'node:fs/promises'
import { setTimeout as wait } from 'node:timers/promises'
import type { Session } from './browser-protocol.ts'
import type { ShellWindow } from './types.ts'

const PAUSE_MS = 1000
/** If the browser takes longer than this to answer, a site may be flooding it. */
const PATIENCE_MS = 2000
const MEASURE_MS = 1000
/**
 * A process may be flooding the browser if it spends at least this share of the time on messages. A film needs only a
 * hundredth.
 */
const LEAST_SHARE = 0.04
/**
 * Several sites may flood the browser at once. With 0.5, the client ends the busiest site and all sites that are at
 * least half as busy.
 */
const LEAST_PART_OF_BUSIEST = 0.5
/**
 * After a flooding site was ended, its messages may still keep the browser busy. The client waits at most this long
 * before it looks for another site.
 */
const RECOVERY_MS = 60_000
/**
 * A browser that answers late, but needs less of the processor's time than this, isn't kept busy by a site. Its disk may
 * be slow, for example.
 */
const LEAST_SHARE_OF_BROWSER = 0.25
/** The thread by which a page's process sends messages to the browser. */
const TALKING_THREAD = 'Chrome_ChildIOT'

const watched = new WeakSet<Session>()

/**
 * Ends web sites that send the browser more messages than it can handle. Otherwise no window would respond. Rejects
 * when `page` has closed.
 */
export async function endFloods(
  page: Session,
  browserPid: number,
  windows: () => readonly ShellWindow[],
  log: (text: string) => void,
): Promise<void> {
  // The page was only loaded again. An earlier call still watches it, so this call has nothing to do.
  if (watched.has(page)) return
  watched.add(page)
  for (;;) {
    // Ask now which processes belong to our own windows. When a site sends too many messages, the browser can't answer
    // any more.
    const ours = Promise.all(windows().map(window => window.processId()))
    let isSilent = true
    // The browser itself answers this request, not the page. So if no answer comes, the browser is too busy.
    const looked = page.send('Target.getTargetInfo').then(() => {
      isSilent = false
    })
    await Promise.race([looked, wait(PATIENCE_MS, null, { ref: false })])
    if (isSilent) {
      const talking = await findTalking(browserPid)
      // The processes of our own windows must not be ended, so all of them must be known.
      const known = await Promise.race([ours, wait(0, null)])
      const sites = known ? busiestOf(talking.filter(({ pid }) => !known.includes(pid))) : []
      if (isSilent && sites.length > 0) {
        log(`Sites kept the browser from answering, so their processes were ended: ${sites.length}`)
        for (const { pid } of sites) end(pid)
        await Promise.race([looked, wait(RECOVERY_MS, null, { ref: false })])
      }
    }
    await wait(PAUSE_MS, null, { ref: false })
  }
}

function end(pid: number): void {
  try {
    process.kill(pid, 'SIGKILL')
  } catch {} // the process has already ended
}

interface Talking {
  readonly pid: number
  /** How many ms the process has spent on messages to the browser during the measurement. */
  readonly ms: number
}

function busiestOf(talking: readonly Talking[]): readonly Talking[] {
  const most = Math.max(...talking.map(({ ms }) => ms))
  return talking.filter(({ ms }) => ms >= LEAST_PART_OF_BUSIEST * most)
}

/**
 * Returns the processes of pages that keep the browser busy. Returns none if the browser isn't busy: the machine may
 * just be slow, or was asleep.
 */
async function findTalking(browserPid: number): Promise<Talking[]> {
  const mainThread = `/proc/${browserPid}/task/${browserPid}/stat`
  const [browserBefore, before] = await Promise.all([readStat(mainThread), talkingTimes(browserPid)])
  await wait(MEASURE_MS, null, { ref: false })
  const [browser, times] = await Promise.all([readStat(mainThread), talkingTimes(browserPid)])
  if (browser.ms - browserBefore.ms < LEAST_SHARE_OF_BROWSER * MEASURE_MS) return []
  return [...times]
    .map(([pid, time]) => ({ pid, ms: time - (before.get(pid) ?? time) }))
    .filter(({ ms }) => ms >= LEAST_SHARE * MEASURE_MS)
}

/** How many ms each page's process has spent on communication with the browser. */
async function talkingTimes(browserPid: number): Promise<Map<number, number>> {
  const times = new Map<number, number>()
  const read = async (pid: string) => {
    const { group } = await readStat(`/proc/${pid}/stat`)
    if (group !== browserPid) return
    if (!(await readFile(`/proc/${pid}/cmdline`, 'utf8')).includes('--type=renderer')) return
    for (const thread of await readdir(`/proc/${pid}/task`)) {
      const { name, ms } = await readStat(`/proc/${pid}/task/${thread}/stat`)
      if (name === TALKING_THREAD) times.set(Number(pid), ms)
    }
  }
  const pids = (await readdir('/proc').catch(() => [])).filter(name => /^\d+$/.test(name))
  await Promise.allSettled(pids.map(read)) // a process may end before its files are read
  return times
}

/**
 * Reads a file such as /proc/4711/stat. It contains one line with the id and name of a process, and with many numbers.
 * The processor times among them are in hundredths of a second.
 */
async function readStat(path: string): Promise<{ name: string; group: number; ms: number }> {
  const [, name = '', rest = ''] = /\((.*)\) (.*)/s.exec(await readFile(path, 'utf8')) ?? []
  const fields = rest.split(' ').map(Number)
  return { name, group: fields[2]!, ms: (fields[11]! + fields[12]!) * 10 }
}
