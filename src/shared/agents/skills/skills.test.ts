import { expect, test } from 'vitest'
import { skillProblem } from '../../ai/skills.ts'
import { REACH_SKILLS } from '../reach/skills.ts'
import { REACH_TOOL_BY_NAME } from '../reach/tools.ts'
import { TOOL_GROUPS } from '../tool-groups.ts'
import { TOOL_BY_NAME } from '../tools/index.ts'
import { DEFAULT_SKILLS, GUIDES, toolsIn } from './index.ts'

/** Those that only read, and aren't there yet. */
const READING = `get_comments get_libraries get_motion get_motion_frames get_sound_mix get_board list_formats
  list_templates ask_choice make_brand_library report_review`.split(/\s+/)

test.each(GUIDES)('$name is a skill that names real tools and skills', (guide) => {
  expect(skillProblem(guide)).toBeNull()
  const planned: readonly string[] = [...READING, ...TOOL_GROUPS.flatMap(({ tools }) => tools)]
  expect(toolsIn(guide).filter((name) => !TOOL_BY_NAME.has(name) && !planned.includes(name))).toEqual([])
  // more is cut off where agents read it
  expect(guide.description.length).toBeLessThanOrEqual(300)
  const names = GUIDES.map(({ name }) => name)
  const pointsTo = guide.instructions.match(
    /\b(?:[a-z]+-)+(?:design|guidelines|opus|microcopy|audit|authoring|system)\b/g,
  )
  for (const name of pointsTo ?? []) expect(names).toContain(name)
})

test.each(REACH_SKILLS)('$name names tools that its capabilities bring', (guide) => {
  expect(skillProblem(guide)).toBeNull()
  for (const name of toolsIn(guide)) {
    const capability = REACH_TOOL_BY_NAME.get(name)?.capability
    expect([name, capability ? guide.capabilities.includes(capability) : TOOL_BY_NAME.has(name)]).toEqual([
      name,
      true,
    ])
  }
})

test('a guide is offered once all of its tools are there', () => {
  const names = DEFAULT_SKILLS.map(({ name }) => name)
  expect(names).toContain('theme-factory')
  for (const guide of DEFAULT_SKILLS)
    expect(toolsIn(guide).every((name) => TOOL_BY_NAME.has(name))).toBe(true)
})
