import { clientVersion } from '../env-config.ts'
import { driveQueryParams } from './setup.ts'

export type QueryParams = Readonly<Record<string, unknown>>

const commonParams: Record<string, unknown> = {}

/** Adds to what every request of this page carries, as the encrypted device id `jorv`. */
export function setCommonParams(record: QueryParams): void {
  Object.assign(commonParams, record)
}

export function getCommonParams(): Record<string, unknown> {
  return { ve: clientVersion(), ...commonParams }
}

/** The gateway wants to know the client, too. */
export function clientQueryParams(): QueryParams {
  return { ...driveQueryParams, client: 'vemlo_desktop' }
}
