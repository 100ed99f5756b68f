/*
 * Checks the functions that edit an interaction's list of actions and keep track of the selected
 * one. The cases cover both kinds of path: `top` alone for an action in the list itself, and
 * `top`, `branch` and `index` for one inside a conditional. They also check where the selection
 * goes after each change.
 */
import { expect, test } from 'vitest'
import { actionKind } from '../../../../../shared/prototype/actions.ts'
import type { EnginePrototypeAction } from '../../../../../shared/schema/index.ts'
import {
  actionAt,
  addMissingElseBranches,
  insertActionAfter,
  needsActionList,
  remapActionPath,
  removeAction,
  replaceAction,
} from './action-paths.ts'

/**
 * The tests share these objects and some compare them by identity with `toBe`, so the functions
 * under test must not modify or copy them.
 */
const back: EnginePrototypeAction = { connectionType: 'BACK' }
const close: EnginePrototypeAction = { connectionType: 'CLOSE' }
const link: EnginePrototypeAction = { connectionType: 'URL' }
/**
 * Branch 0 holds two actions and branch 1 only one. Removing from the first leaves an action to
 * select, while removing from the second empties it.
 */
const either: EnginePrototypeAction = {
  connectionType: 'CONDITIONAL',
  conditionalActions: [{ actions: [back, close] }, { actions: [link] }],
}

test('adds an action after the selected one, in the same branch, and selects it', () => {
  const top = insertActionAfter([back, close], { top: 0 }, 'URL')
  expect(top.actions.map(actionKind)).toEqual(['BACK', 'URL', 'CLOSE'])
  expect(top.path).toEqual({ top: 1 })

  // Index 0 is selected, so the new action gets index 1 and CLOSE moves to 2.
  const inside = insertActionAfter([either], { top: 0, branch: 0, index: 0 }, 'URL')
  expect(inside.actions[0]!.conditionalActions![0]!.actions!.map(actionKind)).toEqual([
    'BACK',
    'URL',
    'CLOSE',
  ])
  expect(inside.path).toEqual({ top: 0, branch: 0, index: 1 })

  // In an empty list, position 0 + 1 is limited to the list's length, so the action lands at 0.
  expect(insertActionAfter([], { top: 0 }, 'BACK')).toMatchObject({ actions: [back], path: { top: 0 } })
})

test('removing an action selects the previous one, or the conditional if its branch is empty', () => {
  expect(removeAction([back, close], { top: 1 })).toEqual({ actions: [back], path: { top: 0 } })
  const one = removeAction([either], { top: 0, branch: 0, index: 1 })
  expect(one.path).toEqual({ top: 0, branch: 0, index: 0 })
  expect(actionAt(one.actions, one.path)).toBe(back)
  // Nothing is left in branch 1, so the path loses `branch` and `index` and points to the
  // conditional itself.
  const empty = removeAction([either], { top: 0, branch: 1, index: 0 })
  expect(empty.path).toEqual({ top: 0 })
  expect(needsActionList(empty.actions)).toBe(true)
})

test('changing an action that no longer exists has no effect', () => {
  // Branch 1 has no index 4, so the result equals the input. Without this check, `with` would
  // throw a RangeError.
  expect(replaceAction([either], { top: 0, branch: 1, index: 4 }, back)).toEqual([either])
  expect(replaceAction([back], { top: 3 }, close)).toEqual([back])
  const changed = replaceAction([either], { top: 0, branch: 1, index: 0 }, back)
  expect(actionAt(changed, { top: 0, branch: 1, index: 0 })).toBe(back)
  // The edit above must have built new branches, leaving the shared fixture as it was.
  expect(either.conditionalActions![1]!.actions).toEqual([link])
})

test('adds an else branch if the last branch has a condition', () => {
  const [asked, open] = [{ condition: { value: { boolValue: true } }, actions: [back] }, { actions: [close] }]
  const none = { actions: [] }
  // Puts the conditional at index 1, behind a plain action, and returns its branches after the
  // call.
  const edited = (...conditionalActions: (typeof open)[]) =>
    addMissingElseBranches([back, { connectionType: 'CONDITIONAL', conditionalActions }])[1]!
      .conditionalActions
  expect(edited(asked, open)).toEqual([asked, open])
  expect(edited(asked, asked)).toEqual([asked, asked, none])
  expect(edited(asked)).toEqual([asked, none])
  // A conditional without branches gets two: an empty first one, which doesn't count as `else` on
  // its own, and then the `else`.
  expect(edited()).toEqual([none, none])
})

// Each row holds the title, the selected path, the list before and after the change, and the
// expected path. Null means that the selection is lost.
test.each([
  ['a previous action is removed', { top: 1 }, [back, link], [link], { top: 0 }],
  ['the action itself is removed', { top: 0 }, [back, link], [link], null],
  [
    'the action is changed',
    { top: 1 },
    [back, link],
    [back, { ...link, connectionURL: 'a.example' }],
    { top: 1 },
  ],
  [
    'an action is added before its conditional',
    { top: 0, branch: 1, index: 0 },
    [either],
    [back, either],
    { top: 1, branch: 1, index: 0 },
  ],
  [
    'a previous branch is removed',
    { top: 0, branch: 1, index: 0 },
    [either],
    [{ ...either, conditionalActions: [{ actions: [link] }] }],
    { top: 0, branch: 0, index: 0 },
  ],
  [
    'a previous action in its branch is removed',
    { top: 0, branch: 0, index: 1 },
    [either],
    [{ ...either, conditionalActions: [{ actions: [close] }, { actions: [link] }] }],
    { top: 0, branch: 0, index: 0 },
  ],
])('finds the selected action again after a change: %s', (_, path, before, after, now) => {
  expect(remapActionPath(path, before, after)).toEqual(now)
})
