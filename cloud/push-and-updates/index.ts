import type { Cloud } from '../core/cloud.ts'
import { Push } from './push.ts'

export type { Push, PushMessage, SentFiles } from './push.ts'

export function registerPush(cloud: Cloud): Push {
  return new Push(cloud)
}
