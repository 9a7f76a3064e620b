import { setTimeout as wait } from 'node:timers/promises'
import { CustomMonitor } from '#shared/enumeration.ts'
import { envConfig } from '#shared/env-config.ts'
import { getActLock } from '#shared/lock.ts'
import type { AudioRequest, VideoRequest } from '#shared/player.ts'
import { FLUTTER_VIDEO_SWITCH, type ResourceMap } from '#shared/resources/groups.ts'
import { isHitSwitchAbTestConfig } from '#shared/resources/resource-config.ts'
import type { MonitorFields } from '#shared/tracking/index.ts'
import type { QuentaSdk } from '#shared/tracking/quenta-sdk.ts'
import type { FlutterBridge, PlayerKind, PlayerWindowSpec } from './flutter-bridge.ts'

const LOCK_MS = 400
/** How long a player of the other kind has to go before the next one opens. */
const FAREWELL_MS = 500
/** On a small screen a film leaves these pixels free: it begins away from the corner. */
const TAKEN = 60

const ANALYTICS_FROM: Readonly<Record<string, string>> = {
  click: 'single_click',
  menu: 'right_click',
  toolbar: 'top_click',
  list: 'single_click',
  backup: 'backup_click',
  backupSniffer: 'backup_sniffer_click',
}

const PLAYER_FROM: Readonly<Record<string, string>> = {
  all: 'file',
  music: 'music_all',
  recent: 'music_recent',
  backup: 'backup',
  backupSniffer: 'backup_sniffer',
}

interface PlayerParts {
  readonly video: FlutterBridge
  readonly audio: FlutterBridge
  /** Whether this desktop has one: else films open on the drive's web page. */
  readonly hasPlayer: boolean
  getResources(): ResourceMap | undefined
  getWorkArea(): Promise<{ readonly width: number; readonly height: number }>
  openWebPage(url: string): Promise<unknown>
  readonly quenta: Pick<QuentaSdk, 'baseParam' | 'pageview' | 'click' | 'event'>
  report(fields: MonitorFields & { readonly category: number }): void
  readonly device: Readonly<Record<'wexid' | 'appVersion', string>>
}

/** One player at a time, whatever is clicked; the next file of its kind goes to the window that is open. */
export class Players {
  private readonly parts: PlayerParts
  private turn: Promise<unknown> = Promise.resolve()

  constructor(parts: PlayerParts) {
    this.parts = parts
  }

  async handleOpenVideo(request: VideoRequest): Promise<string> {
    if (getActLock('handleOpenVideoFlutter', LOCK_MS).locked) return ''
    return this.inTurn(() => this.openVideo(request))
  }

  /** What is clicked while windows open and close waits for them, so that the last file plays, and alone. */
  private inTurn(open: () => Promise<string>): Promise<string> {
    const opened = this.turn.then(open)
    this.turn = opened.catch(() => {}) // whoever has clicked hears of it
    return opened
  }

  private async openVideo(request: VideoRequest): Promise<string> {
    const { video, audio, quenta } = this.parts
    const { fid, filePath = '', type = '', subType = '', from = '', playAuto = 'on' } = request
    const { sourceLang = '', translateLang = '' } = request
    const playerId = newPlayerId()
    if (!this.canUseNativeVideoPlayer(request)) {
      await this.openWebPlayer(fid)
      return playerId
    }
    if (audio.audioActive) await this.farewell(audio)
    quenta.baseParam({
      ...{ b_type: type, b_stype: subType, b_from: from },
      ...{ file_id: fid, file_path: filePath, v_title: '' },
    })
    const about = { playerId, fid, filePath, type, subType, from, playAuto, sourceLang, translateLang }
    if (video.videoActive) {
      this.trackOpening('node_update_flutter', 'video')
      const change = video.invoke('window.videoChanged', { ...about, t0: newPlayerId() })
      this.openUnlessTaken(change, () => this.openVideo(request))
      // The click has brought the list to the front. A song is heard from behind it.
      video.showWindow().catch(() => {}) // its window just closes
      return playerId
    }
    this.trackOpening('node_open_flutter', 'video')
    quenta.pageview('page_clouddrive_webvideodetail', { b: 'webvideodetail', platform_player: 'galvor' })
    const area = await this.parts.getWorkArea()
    const room = Math.min(area.width - TAKEN, ((area.height - TAKEN) * 16) / 9)
    const width = Math.floor(Math.min(area.width > 1440 ? 1360 : 1200, room))
    const size = { width, height: Math.round((width * 9) / 16) }
    const spec = this.specFor('video', '视频播放器', request, { ...about, ...size, ...screenOf(area) })
    if (await this.open(video, spec, from)) return playerId
    await this.openWebPlayer(fid)
    return ''
  }

  /** "fail" where nothing can play it. */
  async handleOpenAudio(request: AudioRequest): Promise<string> {
    if (getActLock('handleOpenAudioFlutter', LOCK_MS).locked) return ''
    return this.inTurn(() => this.openAudio(request))
  }

  private async openAudio(request: AudioRequest): Promise<string> {
    const { video, audio, quenta } = this.parts
    if (!this.parts.hasPlayer) return 'fail'
    if (video.videoActive) await this.farewell(video)
    const { fid, type = '', subType = '', from = '', source = '', playAuto = 'on', position = '0' } = request
    const playerId = newPlayerId()
    const clicked = ANALYTICS_FROM[source] ?? source
    quenta.click('function_play', { c: 'function', d: 'play', from: clicked, file_id: fid })
    const list = PLAYER_FROM[from] ?? ''
    const about = { playerId, fid, filePath: '', type, subType, from: list, playAuto, position }
    if (audio.audioActive) {
      const change = audio.invoke('window.audioChanged', { t0: newPlayerId(), ...about })
      this.openUnlessTaken(change, () => this.openAudio(request))
      this.trackOpening('node_update_flutter', 'audio')
      return playerId
    }
    this.trackOpening('node_open_flutter', 'audio')
    quenta.pageview('page_clouddrive_audioplayer', { b: 'audioplayer', platform_player: 'galvor' })
    const screen = screenOf(await this.parts.getWorkArea())
    const spec = this.specFor('audio', '音频播放器', request, {
      ...about,
      width: 480,
      height: 440,
      ...screen,
    })
    return (await this.open(audio, spec, from)) ? playerId : 'fail'
  }

  /** Resolves when the open players have answered. */
  async handleCloseVideo(): Promise<void> {
    const { video, audio } = this.parts
    if (video.videoActive) await video.invoke('window.close', {})
    if (audio.audioActive) await audio.invoke('window.close', {})
  }

  async handleUserSelectDownloadPath({ filePath }: { readonly filePath: string }): Promise<void> {
    const { video } = this.parts
    if (video.videoActive) await video.invoke('download.onSelectPath', { filePath })
  }

  canUseNativeVideoPlayer({ type, subType, from }: VideoRequest): boolean {
    if (!this.parts.hasPlayer) return false
    if (type === '2' && subType === '201' && from === '102002') return true
    return isHitSwitchAbTestConfig(FLUTTER_VIDEO_SWITCH, this.parts.getResources())
  }

  /** A window that was just closing has gone without an answer: the file needs another one. */
  private openUnlessTaken(change: Promise<unknown>, open: () => Promise<string>): void {
    const followed = change.then<unknown>(answer => answer === undefined && this.inTurn(open))
    followed.catch(() => {}) // its failure has been reported
  }

  private async farewell(bridge: FlutterBridge): Promise<void> {
    void bridge.invoke('window.close', {})
    await wait(FAREWELL_MS)
  }

  private async openWebPlayer(fid: string): Promise<void> {
    const query = new URLSearchParams({
      width: '1200',
      height: '768',
      frame: 'true',
      autoHideMenuBar: 'true',
      fid,
    })
    await this.parts.openWebPage(`${envConfig.cloudPanUrl}/list#/video/${fid}?${query}`)
  }

  private async open(bridge: FlutterBridge, spec: PlayerWindowSpec, from: string): Promise<boolean> {
    const { action, fid } = spec.data
    const name = action === 'video' ? '视频' : '音频'
    const about = { category: CustomMonitor.flutter_open, c1: action, c2: from, c3: fid }
    try {
      await bridge.openWindow(spec)
      this.parts.report({ ...about, msg: `调起${name}播放器成功`, w_succ: 1 })
      return true
    } catch (error: any) {
      const trouble = { c5: error?.message ?? 'unknow', bl2: error?.stack ?? 'unknow', bl3: spec.data }
      this.parts.report({ ...about, ...trouble, msg: `调起${name}播放器失败`, w_succ: 0 })
      return false
    }
  }

  private specFor(
    action: PlayerKind,
    title: string,
    { uid = '' }: { readonly uid?: string },
    fields: Readonly<Record<string, string | number>>,
  ): PlayerWindowSpec {
    const playAuto = fields['playAuto'] === 'on'
    const all = {
      env: envConfig.payEnv || 'dev',
      t0: newPlayerId(),
      uid,
      ...fields,
      playAuto,
      ...this.parts.device,
    }
    const texts = Object.entries(all).map(([key, value]) => [key, String(value)])
    return { title, data: { ...Object.fromEntries(texts), action } }
  }

  private trackOpening(action: string, open_window_type: PlayerKind): void {
    this.parts.quenta.event('platform_pc_galvor', { action, open_window_type, tm_galvor: Date.now() })
  }
}

const newPlayerId = () => String(Date.now())

const screenOf = ({ width, height }: { readonly width: number; readonly height: number }) => ({
  screenW: width,
  screenH: height,
})
