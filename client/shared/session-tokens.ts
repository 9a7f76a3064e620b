type Token = 'pus' | 'sToken' | 'kfToken'
const TOKENS: readonly string[] = ['pus', 'sToken', 'kfToken'] satisfies Token[]

/**
 * An account record as it may be kept and handed on. The tokens in it are as good as a password; who needs one asks
 * the main process, which has the cookies. Called wherever such a record arrives.
 */
export function withoutSessionTokens<Account extends object>(record: Account): Omit<Account, Token> {
  const rest = Object.entries(record).filter(([field]) => !TOKENS.includes(field))
  return Object.fromEntries(rest) as Omit<Account, Token>
}
