// Cookies and tokens that open an account, under every name the services give them.
const SECRET_NAMES =
  '__pus|pus|sToken|kfToken|st|service_ticket|set-cookie|cookie|authorization|password|passcode|cipherKey|secret\\w*|\\w*token'

const QUOTED = new RegExp(
  `(['"]?\\b(?:${SECRET_NAMES})['"]?\\s*[:=]\\s*)(['"\`])(?:\\\\.|(?!\\2)[^\\\\])*\\2`,
  'gi',
)
const HEADER = /(\b(?:set-cookie|cookie|authorization)\s*:\s*)(?!['"`])[^\r\n]+/gi
const PLAIN = new RegExp(`(\\b(?:${SECRET_NAMES})=)[^\\s;&,'"\`]+`, 'gi')

/** The last guard before the file: whoever logs a whole record or address doesn't give the account away. */
export function hideSecrets(text: string): string {
  return text.replace(QUOTED, '$1$2***$2').replace(HEADER, '$1***').replace(PLAIN, '$1***')
}
