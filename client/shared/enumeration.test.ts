import { expect, it } from 'vitest'
import { CustomMonitor, EDriveErrorCode, EShareUrlType, nameOf } from './enumeration.ts'

it('returns the name of a value; if two names have the same value, returns the later name', () => {
  expect(nameOf(EShareUrlType, 2)).toBe('private')
  expect(nameOf(CustomMonitor, 165)).toBe('backup_task_disable')
  expect(nameOf(EDriveErrorCode, 10000)).toBe('CREATE_DOWNLOAD_ERROR')
  expect(nameOf(EDriveErrorCode, 10001)).toBe('DOWN_FILE_LIST_ERROR')
  expect(nameOf(EShareUrlType, 3)).toBeUndefined()
})
