import type { TestCloud } from '../../cloud/testing.ts'

const TROUBLE = {
  silent: { delay: 600_000 },
  slow: { delay: 3000 },
  cut: { drop: 'before' },
  nonsense: { body: '<h1>Sign in to this network</h1>' },
} as const

const PATHS = ['/api/v1/jconfig', '/api/v1/jssdk/upload', '/collect']

/**
 * Makes the services that receive reports fail in one of four ways, chosen at random for each run. The user must not
 * notice it.
 */
export async function troubleReports({ steer }: TestCloud): Promise<void> {
  const seed = Number(process.env['SEED'] ?? Math.floor(Math.random() * 1e9))
  const kinds = Object.keys(TROUBLE) as (keyof typeof TROUBLE)[]
  const kind = kinds[seed % kinds.length]!
  console.log(`SEED=${seed}: reports meet a service that is ${kind}`)
  for (const path of PATHS) await steer.post('/faults', { path, times: 0, fault: TROUBLE[kind] })
}
