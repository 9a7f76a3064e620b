import { expect, it } from 'vitest'
import type { Main } from '../main.ts'
import { runQuitSteps, runStartSteps } from './steps.ts'

const main = {} as Main

function listing() {
  const lines: string[] = []
  const add = (...args: unknown[]) => void lines.push(args.join(' '))
  return { lines, log: { log: add, warn: add, error: add } }
}

it('runs all start steps in order, even if one of them fails', async () => {
  const { lines, log } = listing()
  const steps = [
    { name: 'first', run: async () => log.log('first') },
    { name: 'broken', run: () => Promise.reject(new Error('no such service')) },
    { name: 'last', run: () => log.log('last') },
  ]
  await runStartSteps(steps, main, log)
  expect(lines).toEqual(['first', '[life] "broken" failed Error: no such service', 'last'])
})

it('quits when everything is stored, or when the time is up', async () => {
  const { lines, log } = listing()
  const stored = { name: 'stored', run: async () => log.log('stored') }
  const stuck = { name: 'stuck', run: () => new Promise(() => {}) }
  expect(await runQuitSteps([stored], main, log, 60_000)).toBe(true)
  expect(await runQuitSteps([stuck, stored], main, log, 20)).toBe(false)
  expect(lines).toEqual(['stored', 'stored', '[quit] not done in time: stuck'])
})
