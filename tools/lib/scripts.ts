import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import { root } from './processes.ts'

/** Loads scripts from a folder in journeys/: those given on the command line, or all. */
export async function loadScripts<Script>(folder: string): Promise<{ name: string; script: Script }[]> {
  const there = readdirSync(join(root, 'journeys', folder))
    .filter(file => file.endsWith('.ts') && !file.endsWith('.test.ts'))
    .map(file => file.slice(0, -'.ts'.length))
  const wanted = process.argv.slice(2)
  const unknown = wanted.find(name => !there.includes(name))
  if (unknown !== undefined) {
    console.error(`There is no "${unknown}" in journeys/${folder}, only: ${there.join(', ')}`)
    process.exit(2)
  }
  const names = wanted.length ? wanted : there.sort()
  return Promise.all(
    names.map(async name => ({ name, script: await import(join(root, 'journeys', folder, `${name}.ts`)) })),
  )
}
