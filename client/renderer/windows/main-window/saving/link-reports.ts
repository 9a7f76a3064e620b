import type { BridgeMessages } from '#shared/bridge-messages.ts'
import { appQuenta } from '#shared/tracking/index.ts'
import { store } from '../../../store/index.ts'

/** Reports two settings once they are known: whether the client opens copied links, and links from other programs. */
export function reportSetup(): void {
  const end = store.subscribe(({ preference }, before) => {
    if (preference === before.preference) return
    end()
    const schemes = Object.entries(preference.registerUriSchemeSwitch ?? {}).filter(([, isOn]) => isOn)
    appQuenta.event('download_setup_state', {
      clipboard_link: preference.clipboardForDownloadEnable ? 1 : 0,
      third_browser_link: schemes.length > 0 ? 1 : 0,
      third_browser_link_type: schemes.map(([name]) => name).join('@'),
    })
  })
}

/** Programs that open links or torrents. Analytics get a program's position in its list, so the order must stay. */
const LINK_PROGRAMS = ['vemlo', 'Thunder', 'eMule', 'QQDownload', 'IDMan']
const TORRENT_PROGRAMS = ['vemlo', 'aiduYunGuan', 'Xunl']

function aboutProgram(value: string, known: readonly string[]) {
  const place = known.findIndex(name => value.toLowerCase().includes(name.toLowerCase()))
  const program = value === '' ? 'empty' : String(place < 0 ? known.length : place)
  return { r_o_a: program, r_o: program === '0' ? 0 : 1 }
}

/** Reports which program opened each kind of link before the client became the default program for it. */
export function reportLinkPrograms({ schemes }: BridgeMessages['private:preference-log']): void {
  for (const { protocol, value } of schemes) {
    appQuenta.event('third_browser_download_link', { r_t: protocol, ...aboutProgram(value, LINK_PROGRAMS) })
  }
}

export function reportDownloaders(marks: readonly string[]): void {
  appQuenta.event('software_install_condition', { way: marks.join(',') })
}

export function reportTorrentProgram(value: string): void {
  appQuenta.event('torrent_default_open_way', aboutProgram(value, TORRENT_PROGRAMS))
}
