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

/** One prompt, for whichever step needs a password. */
export class PasswordAsker {
  private readonly show: (prompt: PasswordPrompt | undefined) => void
  private asking: { answer?: ((password: string | undefined) => void) | undefined } | undefined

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
    let own: typeof this.asking
    try {
      for (let typed = password; ; ) {
        try {
          return { answer: await step(typed), password: typed }
        } catch (error: any) {
          if (!isPasswordCode(error?.code)) throw error
          if (!isWanted() || (own && own !== this.asking)) return undefined
          if (!own) this.answer(undefined)
          own ??= {}
          this.asking = own
          const given = new Promise<string | undefined>(resolve => {
            own!.answer = resolve
          })
          this.show({ isWrong: error.code === EUnzipErrorCode.PWD_ERROR, isChecking: false })
          const next = await given
          if (next === undefined) return undefined
          typed = next
        }
      }
    } finally {
      if (own && own === this.asking) {
        this.asking = undefined
        this.show(undefined)
      }
    }
  }
}
