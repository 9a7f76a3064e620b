const SYSTEMS: Readonly<Record<string, string>> = {
  win32: 'Windows NT 10.0; Win64; x64',
  darwin: 'Macintosh; Intel Mac OS X 10_15_7',
}

/** Services tell the client and its offer by the end; what stands before it is what browsers send. */
export function getUA(channel: string, platform: string = process.platform): string {
  const system = SYSTEMS[platform] ?? 'X11; Linux x86_64'
  const browser = `Mozilla/5.0 (${system}) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/156.0.0.0 Safari/537.36`
  return `${browser} Channel/${channel.replace('@', '_')}`
}
