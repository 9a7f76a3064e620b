type Token = 'pus' | 'sToken' | 'kfToken'
const TOKENS: readonly string[] = ['pus', 'sToken', 'kfToken'] satisfies Token[]

/**
 * Removes the session tokens from an account record, since they are as good as a password. Call this wherever such a
 * record arrives.
 */
export function withoutSessionTokens<Account extends object>(record: Account): Omit<Account, Token> {
  const rest = Object.entries(record).filter(([field]) => !TOKENS.includes(field))
  return Object.fromEntries(rest) as Omit<Account, Token>
}
