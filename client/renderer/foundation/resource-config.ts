/**
 * Reads the settings that the service has chosen for a user. By default, this is the user who is signed in on this
 * page.
 */
import type { MaybeMap, ResourceItem } from '#shared/resources/groups.ts'
import * as resources from '#shared/resources/resource-config.ts'
import { shell } from '#shell/page'
import { userInfo } from './user-info-cache.ts'

export function getResourceConfig(
  key: string,
  map: MaybeMap = userInfo.record.abResUserMapData,
): ResourceItem[] | null {
  return resources.getResourceConfig(key, map)
}

/** Whether audio files may open in the native player. */
export function isFlutterAudioSwitchOn(): boolean {
  if (!shell.startRecord['abilities']?.mediaPlayer) return false
  const group = resources.getNormalResourceConfig('flutter_audio_switch', userInfo.record.abResUserMapData)
  return Boolean(Number(group?.items?.[0]?.type || 0))
}
