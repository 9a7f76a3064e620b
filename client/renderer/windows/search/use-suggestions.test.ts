import { expect, it } from 'vitest'
import { reportedText } from './use-suggestions.ts'

it.each([
  ['https://site.test/a?token=1#b', 'https://site.test/a'],
  ['site.test/reset#1', 'site.test/reset'],
  ['C# 教程?', 'C# 教程?'],
  ['报告.pdf', '报告.pdf'],
])('a search for %s is reported as %s', (text, reported) => {
  expect(reportedText(text)).toBe(reported)
})
