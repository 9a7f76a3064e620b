import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import { findLibraries } from './libraries.ts'

it('finds the libraries of the update service, and lists the searched folders for each missing library', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'libraries-'))
  onTestFinished(() => rm(folder, { recursive: true }))
  const [services, system, other] = ['services', 'Windows-System32', 'games'].map(name => join(folder, name))
  await Promise.all([services, system, other].map(path => mkdir(path!)))
  await writeFile(join(system!, 'ncrypt.dll'), '')
  await writeFile(join(other!, 'vcruntime140.dll'), '')
  const found = await findLibraries(services!, {
    PATH: `${other};${system}`,
    SYSTEMROOT: join(folder, 'windows'),
  })
  expect(found).toMatchObject({
    [join(system!, 'ncrypt.dll')]: true,
    'vcruntime140.dll': { exists: false, pathList: [services, system] },
    'schannel.dll': { exists: false, pathList: [system] },
  })
})
