/*
 * Tests how untrusted or outdated data about a team and its manager becomes valid: ids, texts,
 * numbers, tools and limits. It also covers the prompt made for a member and the way from built-in
 * texts to their translation and back. Most tests start from a small valid object and spoil one
 * part of it. The locale is state that the tests share, so it is set back after each one.
 */
import { afterEach, expect, test } from 'vitest'
import { registerCatalogue, setLocale } from '../i18n/index.ts'
import { TR } from '../i18n/tr/index.ts'
import { DEFAULT_TEAM } from './default-team.ts'
import {
  DEFAULT_MANAGER_SETTINGS,
  sanitizeManagerSettings,
  sanitizeManagerTools,
} from './manager-settings.ts'
import { translatedMemberName, translatedMemberRole, undoMemberTranslation } from './member-texts.ts'
import { createMemberPrompt, sanitizeMember, sanitizeTeam } from './team.ts'
import { listDeniedTools } from './tools/denied.ts'

// The translation test switches to Turkish; without this, a test added after it would get Turkish
// texts.
afterEach(() => setLocale('en'))

/**
 * The least that sanitizeMember accepts. `more` is spread last, so it can also replace the id or
 * name.
 */
const member = (more: object = {}) => ({ id: 'a', name: 'Ada', ...more })

test('keeps the first 24 valid members, without duplicates', () => {
  const many = Array.from({ length: 30 }, (_, i) => member({ id: `m-${i}` }))
  // m-0 is kept once, x fails because its name is blank, and m-1 to m-23 fill the 24 places. The
  // loop then ends without looking at m-24 to m-29.
  const { members, removed } = sanitizeTeam({
    members: [many[0], many[0], member({ id: 'x', name: ' \n' }), ...many],
    removed: ['reviewer', 'nobody', 'reviewer'],
  })
  expect(members.map(({ id }) => id)).toEqual(many.slice(0, 24).map(({ id }) => id))
  // Only ids of built-in members can be marked as removed, so “nobody” goes, and the repeated id
  // counts once.
  expect(removed).toEqual(['reviewer'])
  expect(sanitizeTeam(null)).toEqual({ members: [], removed: [] })
})

// In turn: a capital, a space, an empty part between hyphens, a hyphen in front, no character, and
// one more than the 64 allowed.
test.each(['A', 'a b', 'a--b', '-a', '', 'a'.repeat(65)])('rejects the member id “%s”', (id) =>
  expect(sanitizeMember(member({ id }))).toBeNull(),
)

test('shortens long texts and drops an invalid provider', () => {
  // A provider id that is too long voids the whole route, but a model name that is too long only
  // drops the model.
  const given = member({
    role: ` x${'y'.repeat(400)}`,
    tools: ['social', 'layers', 'none'],
    skills: ['ok', 'No', 'ok'],
    route: { providerId: 'p'.repeat(101) },
    image: { providerId: 'p', model: 'm'.repeat(301) },
  })
  const clean = sanitizeMember(given)!
  expect(clean.role).toHaveLength(300)
  // The tools come back in the order of TOOL_GROUP_IDS, not in the given one, because
  // sanitizeMember filters that list.
  expect(clean).toMatchObject({
    tools: ['layers', 'social'],
    skills: ['ok'],
    route: null,
    image: { providerId: 'p' },
    enabled: true,
  })
})

test('a member’s prompt contains its role and the tools it can’t use', () => {
  expect(createMemberPrompt(sanitizeMember(member())!, [])).toBe(
    "[You are Ada, a member of the owner's team.]",
  )
  const copywriter = DEFAULT_TEAM.find(({ id }) => id === 'copywriter')!
  const brief = createMemberPrompt(copywriter, [{ name: 'short', instructions: 'Be brief.' }])
  expect(brief).toContain(
    '\n\n<skill name="short">\nBe brief.\n</skill>\n\n[Not your job: variables and styles, ',
  )
  expect(listDeniedTools(copywriter)).toContain('create_variable')
  expect(listDeniedTools(copywriter)).not.toContain('create_nodes')
  for (const one of DEFAULT_TEAM) {
    // Built-in members have to be in their final form already, for example with tools in the order
    // of the groups.
    expect(sanitizeMember(one)).toEqual(one)
    expect(one.instructions.length).toBeLessThan(500)
  }
})

// The second object holds what differs from the base; an empty one means that the invalid value
// was ignored and the old one stays.
test.each([
  [{ parallel: 7 }, { parallel: 4 }],
  [{ parallel: 0 }, { parallel: 1 }],
  [{ parallel: 2.6 }, { parallel: 3 }],
  [{ parallel: '3' }, { parallel: 3 }],
  [{ parallel: 'many' }, {}],
  [{ name: ' Big \n team ' }, { name: 'Big team' }],
  [{ name: '\t\n' }, {}],
  [{ manager: { model: 'x' } }, {}],
  [{ image: null }, { image: null }],
  [{ image: { providerId: 'i', effort: 'low' } }, { image: { providerId: 'i' } }],
  [{ allowed: ['a', 'a', 5, ''] }, { allowed: ['a'] }],
  ['nonsense', {}],
])('%o changes the manager by %o', (patch, change) => {
  const base = { ...DEFAULT_MANAGER_SETTINGS, name: 'Mine', image: { providerId: 'old' } }
  expect(sanitizeManagerSettings(patch, base)).toEqual({ ...base, ...change })
})

test('keeps only valid tools of a manager', () => {
  const tool = (name: string, inputSchema: unknown = { type: 'object' }) => ({ name, inputSchema })
  // Only one “good” survives: a capital in the name, a repeated name, an array as schema and a
  // schema of over 32,000 characters are dropped.
  const given = [
    tool('Bad'),
    tool('good'),
    tool('good'),
    tool('listed', []),
    tool('big', { a: 'x'.repeat(32_000) }),
  ]
  const many = Array.from({ length: 40 }, (_, i) => tool(`t${i}`))
  // “good” and 35 of the 40 others make 36, the most that a manager keeps.
  expect(sanitizeManagerTools([...given, ...many]).map(({ name }) => name)).toEqual([
    'good',
    ...many.slice(0, 35).map(({ name }) => name),
  ])
  expect(sanitizeManagerTools([tool('good')])).toEqual([
    { name: 'good', description: 'good', inputSchema: { type: 'object' } },
  ])
})

test('translates built-in texts, even if another field of the member was changed', () => {
  registerCatalogue('tr', TR)
  setLocale('tr')
  const [first] = DEFAULT_TEAM
  const seen = { ...first!, name: translatedMemberName(first!), role: translatedMemberRole(first!) }
  expect(seen).toMatchObject({ name: 'Gönderi Tasarımcısı' })
  expect(seen.role).not.toBe(first!.role)
  expect(undoMemberTranslation({ ...seen, instructions: 'Mine' })).toEqual({ ...first, instructions: 'Mine' })
  // A name that no longer equals the translation counts as the user's own and stays, while the
  // role still returns to the built-in text.
  expect(undoMemberTranslation({ ...seen, name: 'Ada' })).toEqual({ ...first, name: 'Ada' })
})
