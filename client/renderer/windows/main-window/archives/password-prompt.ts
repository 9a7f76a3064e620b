import { EUnzipErrorCode } from '#shared/enumeration.ts'
import { isPasswordCode } from './unzip-errors.ts'

/** On screen until a password fits, or the user gives up. */
export interface PasswordPrompt {
  /** The last one didn't fit. */
  readonly isWrong: boolean
  /** The service is asked about what he has typed. */
  readonly isChecking: boolean
}

export interface LockedStep<Answer> {
  readonly step: (password: string) => Promise<Answer>
  /** Tried first. */
  readonly password?: string
  /** Nobody is bothered for what is no longer on screen. */
  readonly isWanted?: () => boolean
}

interface Asking {
  answer?: (password: string | undefined) => void
}

/** One prompt, for whichever step needs a password. */
export class PasswordAsker {
  private readonly show: (prompt: PasswordPrompt | undefined) => void
  private asking: Asking | undefined

  constructor(show: (prompt: PasswordPrompt | undefined) => void) {
    this.show = show
  }

  /** What the user has typed; undefined when he closes the prompt. */
  answer(password: string | undefined): void {
    const { asking } = this
    if (!asking) return
    this.show(password === undefined ? undefined : { isWrong: false, isChecking: true })
    if (password === undefined) this.asking = undefined
    asking.answer?.(password)
  }

  /** Repeats the step until the password fits. Undefined when the user gives up. */
  async unlock<Answer>({
    step,
    password = '',
    isWanted = () => true,
  }: LockedStep<Answer>): Promise<{ readonly answer: Answer; readonly password: string } | undefined> {
    const own: Asking = {}
    let hasAsked = false
    try {
      for (let typed: string | undefined = password; typed !== undefined; ) {
        try {
          return { answer: await step(typed), password: typed }
        } catch (error: any) {
          if (!isPasswordCode(error?.code)) throw error
          // Another step has taken the prompt meanwhile.
          const isReplaced = hasAsked && this.asking !== own
          if (!isWanted() || isReplaced) return undefined
          hasAsked = true
          typed = await this.ask(own, error.code === EUnzipErrorCode.PWD_ERROR)
        }
      }
      return undefined
    } finally {
      if (this.asking === own) {
        this.asking = undefined
        this.show(undefined)
      }
    }
  }

  private ask(own: Asking, isWrong: boolean): Promise<string | undefined> {
    // Whoever has the prompt gives way.
    if (this.asking !== own) this.answer(undefined)
    this.asking = own
    const given = Promise.withResolvers<string | undefined>()
    own.answer = given.resolve
    this.show({ isWrong, isChecking: false })
    return given.promise
  }
}
