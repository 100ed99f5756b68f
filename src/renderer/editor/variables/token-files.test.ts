/*
 * Runs token files and the clipboard through a real round trip in one test editor: export, change
 * the values, import, then compare values and messages. The steps share two collections and build
 * on one another's state, so their order matters. Reading the toast messages also empties them,
 * which is why each check lists just the messages since the previous one.
 */
import { expect, test } from 'vitest'
import { createTestEditor, takeToastMessages } from '../controller/fixture.ts'
import { VARIABLES_DOCUMENT } from '../samples/variables.ts'
import {
  createCollection,
  createTokenFiles,
  createVariable,
  deleteVariables,
  importTokenFiles,
  importTokensIntoMode,
  localAssets,
  parseCopiedVariables,
  pasteClipboardVariables,
  renameVariable,
  setVariableValue,
  variablesToClipboardText,
} from './index.ts'

test('imports an exported mode with its aliases, and reports how many values were set', async () => {
  const ed = await createTestEditor(VARIABLES_DOCUMENT)
  const [home, other] = [createCollection(ed), createCollection(ed)] as [string, string]
  const target = createVariable(ed, other, 'FLOAT')!
  const near = createVariable(ed, home, 'FLOAT', 'a')!
  const far = createVariable(ed, home, 'FLOAT', 'b')!
  const mode = localAssets(ed).lookup.collection(home)!.defaultMode
  // Looks the assets up anew on each call, because the values change between checks.
  const valueOf = (id: string) => localAssets(ed).lookup.variable(id)?.values.get(mode)
  setVariableValue(ed, far, mode, { kind: 'alias', id: target })
  setVariableValue(ed, near, mode, { kind: 'literal', value: 7 })
  const [file] = createTokenFiles(ed, home)
  expect(file?.name).toBe('Mode 1.json')

  // with the aliases reversed, the old alias must be removed before the file's values can be set
  setVariableValue(ed, far, mode, { kind: 'literal', value: 1 })
  // Now near points to far and far is 1, while the file has near as 7 and far as an alias of
  // `target`.
  setVariableValue(ed, near, mode, { kind: 'alias', id: far })
  expect(importTokensIntoMode(ed, home, mode, file!)).toBe(2)
  expect([valueOf(near), valueOf(far)]).toEqual([
    { kind: 'literal', value: 7 },
    { kind: 'alias', id: target },
  ])
  // The import is one batch, so a single undo brings back both old values.
  ed.engine.undo()
  expect(valueOf(near)).toEqual({ kind: 'alias', id: far })
  // An array is valid JSON but holds no design tokens, so nothing is set and the count is 0.
  expect(importTokensIntoMode(ed, home, mode, { name: 'x.json', text: '[]' })).toBe(0)
  expect(takeToastMessages()).toEqual([
    'Imported 2 of 2 variables',
    "Couldn't import “x.json”: it isn't a design tokens JSON file",
  ])

  // a chain of aliases, each of which prevents the one before it from being set
  const chain = ['c1', 'c2', 'c3'].map((name) => {
    const id = createVariable(ed, home, 'FLOAT')!
    renameVariable(ed, id, name)
    return id
  }) as [string, string, string]
  const point = (from: string, to: string) => setVariableValue(ed, from, mode, { kind: 'alias', id: to })
  point(chain[0], chain[1])
  point(chain[1], chain[2])
  point(chain[2], near)
  const [row] = createTokenFiles(ed, home)
  // This order avoids a loop at every step: c1 must leave c2 before c2 can point to c1, and
  // likewise for c3.
  setVariableValue(ed, chain[0], mode, { kind: 'alias', id: near })
  setVariableValue(ed, chain[1], mode, { kind: 'alias', id: chain[0] })
  setVariableValue(ed, chain[2], mode, { kind: 'alias', id: chain[1] })
  // The file wants c1→c2→c3→near. At first only c3 can be set, as c2 and c1 would each close a
  // loop; repeated passes then free c2, and after it c1.
  importTokensIntoMode(ed, home, mode, row!)
  expect(chain.map((id) => valueOf(id))).toEqual(
    [chain[1], chain[2], near].map((id) => ({ kind: 'alias', id })),
  )
  // Five counts near and far as well as the chain, since the file covers the whole collection.
  expect(takeToastMessages()).toEqual(['Imported 5 of 5 variables'])
  for (const id of chain) deleteVariables(ed, [id])

  // tokens whose names variables can't have create nothing
  const text = JSON.stringify({
    'a.b': { $type: 'number', $value: 1 },
    c: { $type: 'number', $value: 2 },
    gap: { $type: 'dimension', $value: '1rem' },
  })
  // The collection already holds `target`, so the file becomes an added mode rather than taking
  // over the first one. Only “c” is created: “a.b” contains a dot, and the value of “gap” isn't
  // understood.
  expect(importTokenFiles(ed, other, [{ name: 'New.json', text }])).toBe(1)
  expect(takeToastMessages()).toEqual([
    'Imported 1 variable in 1 mode. The value of 1 token isn’t understood and was left out: gap. 1 token was left out, since not all files have it with the same type or no variable can have its name: a.b',
  ])
  const dark = JSON.stringify({ c: { $type: 'number', $value: 3 }, glow: { $type: 'number', $value: 4 } })
  importTokenFiles(ed, other, [
    { name: 'Light.json', text },
    { name: 'Dark.json', text: dark },
  ])
  // “c” exists by now, so nothing is created, yet the message counts it because it received
  // values. “glow” is left out as Light.json lacks it.
  expect(takeToastMessages()).toEqual([
    expect.stringMatching(/^Imported 1 variable in 2 modes.*: a\.b, glow$/),
  ])

  // After the undo near points to far again, and far comes second in the list, so its copy doesn't
  // exist yet when near's is created.
  const copied = parseCopiedVariables(variablesToClipboardText(ed, [near, far]))!
  const made = pasteClipboardVariables(ed, copied, other, 'g')
  expect(made.map((id) => localAssets(ed).lookup.variable(id)?.name)).toEqual(['g/Number', 'g/Number 2'])
  const first = localAssets(ed).lookup.collection(other)!.defaultMode
  // The pasted alias must lead to the new copy of far, not to the original.
  expect(localAssets(ed).lookup.variable(made[0]!)?.values.get(first)).toEqual({ kind: 'alias', id: made[1] })
  // Valid JSON with a list, but without the mark, counts as foreign text.
  expect(parseCopiedVariables('{"variables":[]}')).toBeNull()
})
