/*
 * Runs commands with wrong and right arguments on an engine with a small document, then compares
 * the printed and JSON forms of some argument descriptions with literals. In the first test the
 * refused commands come before the accepted one, so the undo check between them sees only the
 * refused ones.
 */
import { expect, test } from 'vitest'
import { documentOf, layer, testEngine } from '../fixture.ts'
import { type CommandName, E_INVALID, OK } from '../index.ts'
import { hooks } from '../parts.ts'
import { ENGINE_COMMAND_DOCS } from './docs.ts'

test('commands with wrong arguments explain the mistake and change nothing', () => {
  const engine = testEngine(documentOf(layer('1:1', '0:1', '!')))
  engine.setSelection(['1:1'])
  // Each reason starts with the argument's name, or with its path if it is nested, as in `edits[0]
  // id`. NaN is refused like a text, although its type in JavaScript is number.
  const refused: [CommandName, object, string][] = [
    ['NUDGE', { dx: '4' }, "dx isn't a number"],
    ['NUDGE', { dy: Number.NaN }, "dy isn't a number"],
    ['NUDGE', { left: 4 }, 'left is unknown'],
    ['INSERT_INSTANCE', { x: 1, y: 1 }, 'main is missing'],
    ['CREATE_COMPONENT', { mode: 'BOTH' }, 'mode is none of SINGLE, MULTIPLE'],
    ['SET_VARIANT_PROPERTIES', { values: [] }, "values isn't an object"],
    ['DUPLICATE_PAGE', { page: 1 }, "page isn't a text"],
    ['MOTION_SET_KEYFRAMES', { edits: [{ timeUs: 5 }] }, 'edits[0] id is missing'],
    ['MOTION_SET_PATH_HANDLES', { id: '1:1', in: 'none' }, "in isn't a list"],
    ['SET_STROKE_BRUSH', { brush: 'ink', scatter: { gap: 'wide' } }, "scatter gap isn't a number"],
  ]
  for (const [name, args, reason] of refused)
    expect(engine.runCommand(name, args as Record<string, unknown>), name).toEqual({
      status: E_INVALID,
      created: [],
      error: { code: 'wrong-arguments', name: reason },
    })
  // Undo would be possible if a refused command had recorded a step.
  expect(engine.undoState().canUndo).toBe(false)

  // Null and undefined count as left out: `dy` is null, so m12 stays 0 while m02 becomes 4.
  expect(engine.command('NUDGE', { ref: '1:1', dx: 4, dy: null, resize: undefined })).toBe(OK)
  expect(engine.readNode('1:1')!.transform).toMatchObject({ m02: 4, m12: 0 })
})

test('a command’s arguments can be printed as text and as a JSON schema', () => {
  // A question mark means that the argument is optional; a hint such as its unit follows the
  // colon.
  expect(ENGINE_COMMAND_DOCS.NUDGE).toBe('{refs?, dx?: px, dy?: px, resize?: grow instead}')
  expect(ENGINE_COMMAND_DOCS.CREATE_COMPONENT).toBe('{refs?, mode?: SINGLE | MULTIPLE}')
  expect(ENGINE_COMMAND_DOCS.SELECT_ALL).toBe('none')
  expect(ENGINE_COMMAND_DOCS.MOTION_SET_PATH_HANDLES).toBe('{id, in?: [x, y] | null, out?: [x, y] | null}')
  expect(ENGINE_COMMAND_DOCS.REPLACE_FONTS).toBe(
    '{refs?, fonts: [{from: {family, style, postscript?}, to: {family, style, postscript?}}]}',
  )
  // The round trip through JSON drops functions and undefined values, so the comparison sees what
  // a reader of the printed schema gets.
  expect(JSON.parse(JSON.stringify(hooks.commands.SWAP_INSTANCE!.args))).toEqual({
    type: 'object',
    additionalProperties: false,
    required: ['main'],
    properties: {
      refs: { type: 'array', items: { type: 'string' } },
      main: { type: 'string', description: 'a component or set' },
    },
  })
})
