import { expect, it } from 'vitest'
import { CustomMonitor, EDriveErrorCode, EShareUrlType, nameOf } from './enumeration.ts'

it('a value gives its name, of two names the later one', () => {
  expect(nameOf(EShareUrlType, 2)).toBe('private')
  expect(nameOf(CustomMonitor, 165)).toBe('backup_task_disable')
  expect(nameOf(EDriveErrorCode, 10000)).toBe('CREATE_DOWNLOAD_ERROR')
  expect(nameOf(EDriveErrorCode, 10001)).toBe('DOWN_FILE_LIST_ERROR')
  expect(nameOf(EShareUrlType, 3)).toBeUndefined()
})
