/*
 * Checks the skill texts against the tools and skills they mention, so that renaming either one
 * shows up here instead of misleading an agent. The built-in skills, the default team and the
 * reach skills are each checked against their own lookups.
 */
import { expect, test } from 'vitest'
import { findSkillProblem, type SkillDraft } from '../../ai/skills.ts'
import { DEFAULT_TEAM } from '../default-team.ts'
import { REACH_SKILLS } from '../reach/skills.ts'
import { REACH_TOOL_BY_NAME } from '../reach/tools.ts'
import { TOOL_BY_NAME } from '../tools/index.ts'
import { DEFAULT_SKILLS } from './index.ts'

/**
 * Returns the tools named in a skill's instructions. All words with underscores are tools, except for values in quotes.
 */
const toolsIn = ({ instructions }: Pick<SkillDraft, 'instructions'>) => [
  ...new Set(instructions.match(/(?<!["\w])[a-z]+(?:_[a-z]+)+(?!["\w])/g)),
]

test.each(DEFAULT_SKILLS)('$name is valid and refers only to existing tools and skills', (guide) => {
  expect(findSkillProblem(guide)).toBeNull()
  expect(toolsIn(guide).filter((name) => !TOOL_BY_NAME.has(name))).toEqual([])
  // agents see no more than this in the list of skills
  expect(guide.description.length).toBeLessThanOrEqual(300)
  const names = DEFAULT_SKILLS.map(({ name }) => name)
  // Collects skill names by their last word. The repeated group is greedy, so mirelo-design-system
  // is matched whole and not cut at mirelo-design. Without a match the result is null, hence the
  // fallback below.
  const pointsTo = guide.instructions.match(
    /\b(?:[a-z]+-)+(?:design|guidelines|opus|microcopy|audit|authoring|system)\b/g,
  )
  for (const name of pointsTo ?? []) expect(names).toContain(name)
})

test('the default team uses only existing skills', () => {
  const names = DEFAULT_SKILLS.map(({ name }) => name)
  expect(DEFAULT_TEAM.flatMap(({ skills }) => skills).filter((name) => !names.includes(name))).toEqual([])
})

test.each(REACH_SKILLS)('$name refers only to tools of its capabilities', (guide) => {
  expect(findSkillProblem(guide)).toBeNull()
  for (const name of toolsIn(guide)) {
    const capability = REACH_TOOL_BY_NAME.get(name)?.capability
    // Comparing pairs puts the tool's name into the failure message, where a bare false would not.
    expect([name, capability ? guide.capabilities.includes(capability) : TOOL_BY_NAME.has(name)]).toEqual([
      name,
      true,
    ])
  }
})
