import { expect, it } from 'vitest'
import { ICON_NAMES } from '#shared/file-types/icon-names.ts'
import { getFileIcon, getHighQualityThumbnail, getIconByType } from './file-icons.ts'
import {
  EMPTY_LIST_PICTURES,
  FILE_TYPE_ICONS,
  getEmptyPicture,
  getIconPicture,
  getMemberLevelInfo,
  MEMBER_LEVEL_ICONS,
} from './pictures.ts'

it('every icon name has its own picture', () => {
  const pictures = ICON_NAMES.map(getIconPicture)
  expect(pictures.every(Boolean)).toBe(true)
  expect(new Set(pictures).size).toBe(38)
  for (const table of [FILE_TYPE_ICONS, EMPTY_LIST_PICTURES, MEMBER_LEVEL_ICONS]) {
    expect(Object.values(table).every(Boolean)).toBe(true)
  }
  expect(Object.keys(FILE_TYPE_ICONS)).toHaveLength(13)
})

it('finds the picture that an empty list shows, and the name of each membership level', () => {
  expect(getEmptyPicture('image')).toBe(getEmptyPicture('img'))
  expect(getEmptyPicture('toString')).toBe(getEmptyPicture())
  expect(getMemberLevelInfo('NORMAL')).toEqual({ icon: '', vipName: '' })
  expect(getMemberLevelInfo('NORMAL', true).vipName).toBe('普通用户')
  expect(getMemberLevelInfo('SUPER_VIP').vipName).toBe('超级会员')
})

const thumbnail = 'https://drive.test/1/thumbnail?fid=1&fr=old'
const photo = { file_name: 'a.jpg', thumbnail, risk_type: 2 }
const icon = getIconPicture('file-pic')

it.each([
  {
    why: 'shows the thumbnail of a medium-risk file in a list',
    options: { riskType: 2 },
    shows: 'thumbnail',
  },
  {
    why: 'hides the thumbnail of a medium-risk file in a share',
    options: { riskType: 2, isShare: true },
    shows: 'icon',
  },
  {
    why: 'shows the thumbnail at risk level 4, which is lower than level 3',
    options: { riskType: 4 },
    shows: 'thumbnail',
  },
  { why: 'hides the thumbnail of a high-risk file', options: { riskType: 3 }, shows: 'icon' },
  { why: 'shows the icon if no thumbnail is wanted', options: { ignoreThumbnail: true }, shows: 'icon' },
])('$why', ({ options, shows }) => {
  expect(getFileIcon(photo, options) === icon ? 'icon' : 'thumbnail').toBe(shows)
})

it('the address of a high-quality thumbnail contains the name of the client', () => {
  const shown = decodeURIComponent(getHighQualityThumbnail(photo))
  expect(shown).toContain('https://drive.test/1/quick?fid=1&fr=pc&pr=')
})

it('uses the icon that the service has chosen, or else the icon of the file type', () => {
  expect(getFileIcon({ file_name: 'a.txt', icon_id: 'engineer' })).toBe(getIconPicture('file-engineer'))
  expect(getFileIcon({ file_name: 'a.txt', icon_id: 'engineering' })).toBe(getIconPicture('file-txt'))
  expect(getIconByType({ fileType: 'others', fileName: 'a.mp3' })).toBe(getIconPicture('file-music'))
})
