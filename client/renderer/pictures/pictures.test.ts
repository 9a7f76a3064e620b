import { expect, it } from 'vitest'
import { MEMBER_BENEFITS, MEMBER_TIER_NAMES, type MemberTierKey } from '#shared/navigation/members.ts'
import {
  GLYPHS,
  getGlyph,
  getMemberBanner,
  getRightPicture,
  PICTURE_FILES,
  RIGHT_PICTURES,
} from './pictures.ts'

const TIERS = Object.keys(MEMBER_TIER_NAMES) as MemberTierKey[]
/** Tiers whose benefits the user panel shows. */
const SHOWN = ['svip', 'zvip', 'mvip', 'fastvip'] as const

it('every picture name has a picture, and every picture has a name', () => {
  const missing = [
    ...GLYPHS.filter(name => getGlyph(name).length === 0),
    ...TIERS.filter(tier => !getMemberBanner(tier)),
    ...SHOWN.flatMap(tier => MEMBER_BENEFITS[tier]).filter(right => !getRightPicture(right)),
  ]
  expect(missing).toEqual([])
  const files = (folder: string) =>
    PICTURE_FILES.filter(file => file.startsWith(`./${folder}/`))
      .map(file => file.slice(`./${folder}/`.length, -'.svg'.length))
      .sort()
  expect(files('glyphs')).toEqual([...GLYPHS].sort())
  expect(files('rights')).toEqual([...new Set(Object.values(RIGHT_PICTURES))].sort())
})
