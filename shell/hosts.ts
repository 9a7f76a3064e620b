/** "drive.example" stands for that host alone, ".example" for it and everything below it. */
export function isAmong(host: string, hosts: readonly string[]): boolean {
  const name = host.toLowerCase()
  return hosts.some(entry => {
    const known = entry.toLowerCase()
    return known.startsWith('.') ? `.${name}`.endsWith(known) : name === known
  })
}
