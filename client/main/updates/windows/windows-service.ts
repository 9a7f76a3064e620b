import { access, constants } from 'node:fs/promises'

/** Of the child's process, as the system told it. */
export interface RunOutcome {
  readonly status: number
  readonly pid: number
}

/** The two ways in which programs are run: for their words, and on their own. */
export interface CommandPort {
  /** Rejects with the exit code as `code`. */
  run(program: string, args: readonly string[]): Promise<string>
  /** Started and left alone; `ended` resolves with its exit code. */
  start(
    program: string,
    args: readonly string[],
  ): { readonly pid: number | undefined; readonly ended: Promise<number> }
}

const NO_SUCH_SERVICE = 1060
/** Who ends so soon has not really started. */
const PROBATION_MS = 100
/** What a service hands over becomes the command line of a program with administrator rights. */
const ARGUMENTS = /^(--[\w-]+ [\w.:\\/-]+)( --[\w-]+ [\w.:\\/-]+)*$/

/** Looks after the system's update service, and runs what belongs to it. */
export class WindowsService {
  private readonly commands: CommandPort
  private readonly name: string

  constructor(name: string, commands: CommandPort) {
    this.name = name
    this.commands = commands
  }

  async isServiceRegistered(): Promise<boolean> {
    try {
      return (await this.commands.run('sc', ['query', this.name])).includes('SERVICE_NAME')
    } catch (error: any) {
      if (error?.code === NO_SUCH_SERVICE) return false
      throw error
    }
  }

  async isServiceRunning(): Promise<boolean> {
    return /STATE.*:.*4 {2}RUNNING/.test(await this.commands.run('sc', ['query', this.name]))
  }

  async runService(): Promise<void> {
    await this.commands.run('sc', ['start', this.name])
  }

  /** Resolves once it runs. With `elevate`, the tool for that, when the user has agreed. */
  async runExe(path: string, words: string, elevate?: string): Promise<RunOutcome> {
    if (words && !ARGUMENTS.test(words)) throw new Error(`No such arguments are passed on: ${words}`)
    const isThere = await access(path, constants.X_OK).then(
      () => true,
      () => false,
    )
    if (!isThere) throw new Error('文件不可用 accessable=false')
    const args = words ? words.split(' ') : []
    const child = this.commands.start(elevate ?? path, elevate ? [path, ...args] : args)
    const pid = child.pid ?? -1
    if (elevate) {
      const status = await child.ended
      if (status === 0) return { status, pid }
      throw Object.assign(new Error(`elevate exist by status ${status}, pid: ${pid}`), { code: status })
    }
    if (child.pid === undefined) throw new Error('spawn process without pid!!')
    const late = new Promise<undefined>(done => setTimeout(done, PROBATION_MS, undefined))
    const code = await Promise.race([child.ended, late])
    if (code !== undefined) throw Object.assign(new Error(`exit by code ${code}`), { code })
    return { status: 0, pid }
  }
}
