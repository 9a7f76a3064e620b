import type { Cloud } from '../core/cloud.ts'
import { Push } from './push.ts'
import { Releases } from './releases.ts'

export type { Push } from './push.ts'

export function registerPush(cloud: Cloud): Push {
  new Releases(cloud)
  return new Push(cloud)
}
