import { expect, it } from 'vitest'
import { defaultSettingGlobal, uploadPositionOf } from './user-preference.ts'

const where = [{ fid: 'f1', name: '照片' }]
const unset = defaultSettingGlobal.uploadPosition

it.each([
  { why: 'is used for its owner', owner: { uid: '1001' }, folder: where },
  { why: 'is not used for another user', owner: { uid: '1002' }, folder: unset.where },
  { why: 'is used for every user if an older client stored it', owner: {}, folder: where },
])('the remembered upload folder $why', ({ owner, folder }) => {
  const uploadPosition = { where, enable: true, ...owner }
  const position = uploadPositionOf({ uploadPosition }, '1001')
  expect(position.where).toEqual(folder)
  expect(position.enable).toBe(folder === where)
})
