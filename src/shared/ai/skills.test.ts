import { expect, test } from 'vitest'
import {
  addDefaultSkills,
  extractInvokedSkill,
  formatSkillFile,
  parseSkillFile,
  toSkillName,
} from './skills.ts'

test.each([
  ['\uFEFF---\r\nname: a\r\ndescription: "Says \\"hi\\""\r\n---\r\nDo it', 'Says "hi"'],
  ["---\nname: a\ndescription: 'It''s'\n---\nDo it", "It's"],
  ['---\nname: a\ndescription: >\n  two\n  lines\n---\nDo it', 'two lines'],
  ['---\nname: a\ndescription: |-\n  two\n  lines\n---\n\nDo it\n', 'two\nlines'],
])('%j is a skill', (text, description) =>
  expect(parseSkillFile(text)).toEqual({ name: 'a', description, instructions: 'Do it' }),
)

test('reads skill files as they were written, and rejects those without a description', () => {
  const skill = { name: 'a-1', description: 'Line\n"two"', instructions: '---\nx: 1\n---' }
  expect(parseSkillFile(formatSkillFile(skill))).toEqual(skill)
  expect(parseSkillFile('Use few colours', 'color-tips.md')).toEqual({
    error: 'Add a description, so agents know when to use it.',
  })
  expect(toSkillName(' Çok İyi_Renkler! ')).toBe('cok-iyi-renkler')
})

test.each([
  ['please /tidy-up this', 'please this'],
  ['/nope /tidy-up go', '/nope go'],
  ['a/tidy-up', null],
  ['/tidy-upper', null],
])('“%s” runs a skill', (prompt, rest) => {
  const skill = { name: 'tidy-up', enabled: true }
  expect(extractInvokedSkill(prompt, [{ name: 'nope', enabled: false }, skill])).toEqual(
    rest === null ? null : { skill, prompt: rest },
  )
})

test('a user’s skill replaces the built-in one with the same name', () => {
  const draft = { description: 'd', instructions: 'i' }
  const own = { ...draft, id: 'x', name: 'b', enabled: true, createdAt: 1, updatedAt: 1 }
  const shown = addDefaultSkills(
    [own],
    ['a'],
    [
      { ...draft, name: 'b' },
      { ...draft, name: 'a' },
    ],
  )
  expect(shown.map(({ id, enabled, origin }) => [id, enabled, origin])).toEqual([
    ['default:a', false, 'default'],
    ['x', true, 'override'],
  ])
})
