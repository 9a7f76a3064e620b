import { closeSync, fstatSync, mkdirSync, openSync, renameSync, writeSync } from 'node:fs'
import { dirname } from 'node:path'
import { formatWithOptions } from 'node:util'
import { maskSecrets } from '#shared/request/mask.ts'

type LogLevel = 'info' | 'warn' | 'error'

const MAX_BYTES = 5 * 1024 * 1024
/** Texts in the log are cut to this many characters. The rest would not help anybody. */
const MOST_LETTERS = 100_000
const OLD_FILES = 3

/**
 * A log file of limited size: a full "main.log" becomes "main.1.log". Each line is written at once, so that a crash of
 * the client loses none.
 */
export class LogFile {
  readonly path: string
  private readonly maxBytes: number
  private file: number | null = null
  private size = 0

  constructor(path: string, maxBytes = MAX_BYTES) {
    this.path = path
    this.maxBytes = maxBytes
  }

  /** Never throws: a full disk must not stop the code that writes to the log. */
  write(level: LogLevel, scope: string, args: readonly unknown[]): void {
    try {
      const text = formatWithOptions({ depth: 5, breakLength: Number.POSITIVE_INFINITY }, ...args)
      const shown = maskSecrets(text.slice(0, MOST_LETTERS))
      const line = Buffer.from(`${new Date().toISOString()} ${level}${scope && ` (${scope})`} ${shown}\n`)
      if (this.file !== null && this.size > 0 && this.size + line.length > this.maxBytes) this.startAnew()
      this.file ??= this.open()
      this.size += writeSync(this.file, line)
    } catch {
      this.close()
    }
  }

  close(): void {
    const { file } = this
    this.file = null
    try {
      if (file !== null) closeSync(file)
    } catch {
      // Some disks report only now, when the file is closed, that they are full.
    }
  }

  private open(): number {
    mkdirSync(dirname(this.path), { recursive: true, mode: 0o700 })
    const file = openSync(this.path, 'a', 0o600)
    this.size = fstatSync(file).size
    return file
  }

  private startAnew(): void {
    this.close()
    for (let number = OLD_FILES; number > 0; number--) {
      try {
        renameSync(number === 1 ? this.path : this.oldPath(number - 1), this.oldPath(number))
      } catch {
        // There is no old log with this number yet, so there is nothing to rename.
      }
    }
  }

  private oldPath(number: number): string {
    return this.path.replace(/\.log$/, `.${number}.log`)
  }
}
