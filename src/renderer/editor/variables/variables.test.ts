/*
 * Runs the variable commands against a test editor and checks names, return values and error
 * messages together. The steps build on one another: a, b and c are created once, and later
 * expectations depend on the names, order and values that earlier steps left behind. Taking the
 * messages also empties the list, so each check sees only what came since the last one.
 */
import { expect, test } from 'vitest'
import { createTestEditor, takeToastMessages } from '../controller/fixture.ts'
import { VARIABLES_DOCUMENT } from '../samples/variables.ts'
import {
  addMode,
  copyVariablesToCollection,
  createCollection,
  createVariable,
  groupVariables,
  localAssets,
  moveGroup,
  renameGroup,
  renameVariable,
  setVariableValue,
} from './index.ts'

test('keeps names unique when variables are grouped, moved or copied, and reports refusals', async () => {
  const ed = await createTestEditor(VARIABLES_DOCUMENT)
  const collection = createCollection(ed) as string
  const names = () =>
    localAssets(ed)
      .variables.filter((each) => each.collection === collection)
      .map(({ name }) => name)
  const [a, b, c] = ['gap', 'gap', ''].map((group) => createVariable(ed, collection, 'FLOAT', group)) as [
    string,
    string,
    string,
  ]
  expect(names()).toEqual(['gap/Number', 'gap/Number 2', 'Number'])
  // The array is filled from left to right, so the messages are read after both renames: “a.b” is
  // refused silently, and a variable's own name is accepted.
  expect([renameVariable(ed, a, 'a.b'), renameVariable(ed, a, 'gap/Number'), takeToastMessages()]).toEqual([
    false,
    true,
    [],
  ])
  expect(renameVariable(ed, a, ' gap / Number 2')).toBe(false)
  expect(takeToastMessages()).toEqual(['A variable named “gap/Number 2” already exists'])

  expect(groupVariables(ed, [c])).toBe('Group')
  expect(groupVariables(ed, [b])).toBe('gap/Group')
  expect(moveGroup(ed, collection, 'Group', 'gap', 'into')).toBe(false)
  expect(renameGroup(ed, collection, 'Group', 'gap')).toBe(false)
  // The later refusal comes first in this list: “gap” is from renameGroup.
  expect(takeToastMessages()).toEqual([
    'A group named “gap” already exists there',
    'A group named “Group” already exists there',
  ])
  expect(moveGroup(ed, collection, 'gap/Group', 'Group', 'before')).toBe(false)
  // The group's path stays the same here, so only its position changes.
  expect(moveGroup(ed, collection, 'Group', 'gap', 'before')).toBe(true)
  expect(names()).toEqual(['Group/Number', 'gap/Number', 'gap/Group/Number 2'])
  takeToastMessages()

  // The same id twice gives two copies, and one undo removes both.
  copyVariablesToCollection(ed, [a, a], collection, 'Group')
  expect(names().slice(3)).toEqual(['Group/Number 2', 'Group/Number 3'])
  ed.engine.undo()
  expect(names()).toHaveLength(3)

  const mode = localAssets(ed).lookup.collection(collection)?.defaultMode as string
  expect(setVariableValue(ed, a, mode, { kind: 'alias', id: b })).toBe(true)
  expect(setVariableValue(ed, b, mode, { kind: 'alias', id: a })).toBe(false)
  expect(takeToastMessages()).toEqual(['This would create a circular reference'])
  // Only 3 is final, so a single undo goes back past 2 and 1 to 0.
  for (const value of [1, 2, 3])
    setVariableValue(ed, b, mode, { kind: 'literal', value }, { final: value === 3 })
  ed.engine.undo()
  expect(localAssets(ed).lookup.variable(b)?.values.get(mode)).toEqual({ kind: 'literal', value: 0 })

  while (addMode(ed, collection));
  expect(takeToastMessages()).toEqual(['Limited to 50 modes only'])
})
