/*
 * Tests the skill tools through Skills.handleToolCall, with a store in memory and a mocked
 * permission question. The tests steer it by the shared variables `own`, `on` and `allow`, which
 * are read anew at each call, so a test can change them between two calls. beforeEach resets them,
 * and the order of calls within a test matters because each works on the skills that the last one
 * left.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import type { ReachCapability } from '../../../shared/agents/reach/access.ts'
import { createErrorResult, textOfResult } from '../../../shared/agents/tool-call.ts'
import type { SkillRecord } from '../../../shared/ai/skills.ts'
import type { PermissionQuestions } from '../permission-questions.ts'
import type { RoutedCall } from '../router.ts'
import { Skills, type SkillsParts } from './index.ts'

let own: SkillRecord[]
let on: ReachCapability[]
let allow: boolean
const ask = vi.fn<PermissionQuestions['ask']>(async () => ({ allow }))
/**
 * It has no result of its own, and beforeEach doesn't reset it, so a test that installs a skill
 * sets the result first.
 */
const read = vi.fn<SkillsParts['read']>()
let skills: Skills

const record = (name: string, more: Partial<SkillRecord> = {}): SkillRecord => ({
  id: `s-${name}`,
  name,
  description: 'When needed',
  instructions: 'Do it.',
  enabled: true,
  createdAt: 1,
  updatedAt: 1,
  ...more,
})
const store: SkillsParts['store'] = {
  skills: async () => own,
  defaultSkillsOff: async () => [],
  setDefaultSkillOn: async () => [],
  // Without an id in the saved skill, record() derives one from the name. A record with the same
  // id is replaced, and the saved one goes to the end, which is why tests look at own.at(-1).
  async saveSkill(skill) {
    const saved = record(skill.name, skill)
    own = [...own.filter(({ id }) => id !== saved.id), saved]
    return saved
  },
  async removeSkill(id) {
    own = own.filter((skill) => skill.id !== id)
  },
}
/**
 * By default the call belongs to a chat turn. Passing null for the turn stands for an agent
 * outside chats.
 */
const run = async (name: string, args: Record<string, unknown> = {}, turn: object | null = { id: 't' }) => {
  const call = { name, args, turn, signal: new AbortController().signal } as RoutedCall
  const answer = await skills.handleToolCall(call)
  return answer && textOfResult(answer)
}

beforeEach(() => {
  own = [record('ux-notes'), record('old', { enabled: false })]
  on = []
  allow = true
  ask.mockClear()
  skills = new Skills({ store, consent: { ask }, on: async () => on, read })
})

test('returns enabled skills, also by names as users write them', async () => {
  // The space, the slash and the capitals are normalised away. The null turn shows that reading
  // needs no chat.
  expect(await run('get_skill', { name: ' /UX-Notes' }, null)).toBe(
    '<skill name="ux-notes">\nDo it.\n</skill>',
  )
  expect(await run('get_skill', { name: 'old' })).toMatch('No enabled Skill is named “old”.')
  // This skill depends on a capability, and none is on yet. The same call succeeds once `on`
  // contains 'github'.
  expect(await run('get_skill', { name: 'use-a-repository' })).toMatch('No enabled Skill')
  on = ['github']
  expect(await run('get_skill', { name: 'use-a-repository' })).toMatch(/^<skill name="use-a-repository">\n/)
  const offered = (await skills.offered()).filter(({ enabled }) => enabled).map(({ name }) => name)
  expect(offered).toEqual(expect.arrayContaining(['use-a-repository', 'ux-notes']))
  expect(offered).not.toContain('read-the-web')
  expect(await run('get_selection')).toBeNull()
})

test('shows the user the whole text of a skill before adding it', async () => {
  // The instructions are 5006 characters long, so a shortened preview would fail the comparison
  // below.
  const draft = { name: 'dark', description: 'Dark themes', instructions: `Long. ${'x'.repeat(5000)}` }
  allow = false
  expect(await run('create_skill', draft)).toMatch("The owner didn't allow create_skill (dark).")
  // Still the two skills from beforeEach: a refusal stores nothing.
  expect(own).toHaveLength(2)
  const question = ask.mock.calls[0]![1] as { confirm: { preview: string } }
  expect(question.confirm.preview).toBe(`${draft.description}\n\n${draft.instructions}`)
  allow = true
  expect(await run('create_skill', draft)).toMatch('Added “dark”.')
  expect(own.at(-1)).toMatchObject({ ...draft, enabled: true })
  // The turn is checked before the arguments, so the same draft will do for all four tools.
  for (const name of ['create_skill', 'update_skill', 'remove_skill', 'install_skill'])
    expect(await run(name, draft, null)).toMatch(`${name} needs the owner's confirmation`)
})

// In the row with both id and name, the id decides: “old” exists, but “s-9” doesn't. The names of
// built-in skills are refused although `on` is empty, because the planners compare with all of
// them, not just those on offer.
test.each([
  ['create_skill', { name: 'UX Notes' }, 'name: lowercase letters, numbers and hyphens (e.g. “ux-notes”).'],
  ['create_skill', { name: 'ux-notes', description: 'a', instructions: 'b' }, /already: update_skill/],
  ['update_skill', { enabled: false }, "Give the skill's id or name (list_skills lists them)."],
  ['update_skill', { name: 'gone' }, 'No skill named “gone” (list_skills lists them).'],
  ['update_skill', { id: 's-9', name: 'old' }, 'No skill s-9 (list_skills lists them).'],
  ['update_skill', { name: 'old', newName: 'ux-notes' }, /already/],
  ['update_skill', { name: 'use-local-files' }, /can't be changed or removed\.$/],
  ['update_skill', { name: 'old', newName: 'read-the-web' }, /built-in skills: give it another/],
  ['create_skill', { name: 'read-the-web', description: 'a', instructions: 'b' }, /give it another/],
  ['remove_skill', { name: 'old', reset: true }, /nothing to reset/],
])('%s %o fails without asking the user', async (name, args, why) => {
  expect(await run(name, args)).toMatch(why)
  expect(ask).not.toHaveBeenCalled()
})

test('changes and deletes skills', async () => {
  // Renaming keeps the id “s-old”, by which the removal below finds the skill.
  await run('update_skill', { name: '/Old', newName: 'new', instructions: 'Better.', enabled: true })
  expect(own.at(-1)).toMatchObject({ id: 's-old', name: 'new', instructions: 'Better.', enabled: true })
  await run('remove_skill', { id: 's-old' })
  expect(own.map(({ name }) => name)).toEqual(['ux-notes'])
})

test('shows where an installed skill comes from, and replaces another one only on request', async () => {
  const source = 'github:ada/site/skills/ux-notes/SKILL.md'
  // The text has no name, so the folder in the source supplies “ux-notes”, which is already taken.
  read.mockResolvedValue({ text: '---\ndescription: New\n---\nOther.', source })
  expect(await run('install_skill', { repo: 'ada/site' })).toMatch(
    'There is a skill named “ux-notes” already',
  )
  expect(ask).not.toHaveBeenCalled()
  expect(await run('install_skill', { repo: 'ada/site', replace: true })).toMatch(`from ${source}`)
  expect(ask.mock.calls[0]![1]).toMatchObject({
    confirm: { target: `ux-notes · ${source}`, preview: `${source}\n\nNew\n\nOther.` },
  })
  // The replaced skill keeps its id, so there is still one “ux-notes”, now with the new text.
  expect(own.find(({ id }) => id === 's-ux-notes')?.instructions).toBe('Other.')
  expect(await run('install_skill', { name: 'read-the-web' })).toMatch('built-in skills: give it another')
  // The given name avoids the conflict with “ux-notes”, so no replace is needed.
  await run('install_skill', { name: 'mine' })
  expect(own.map(({ name }) => name)).toContain('mine')
  read.mockResolvedValue({ text: '<!doctype html>', source })
  expect(await run('install_skill')).toMatch('is no skill that can be installed')
  // An error from reading reaches the agent word for word, without the text about skills that
  // can't be installed.
  read.mockResolvedValue(createErrorResult('Not allowed.'))
  expect(await run('install_skill')).toBe('Not allowed.')
})
