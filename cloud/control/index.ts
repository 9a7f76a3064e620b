import type { Cloud } from '../core/cloud.ts'

export function registerControl(cloud: Cloud): void {
  cloud.control('GET /accounts', () => cloud.users.list())
}
