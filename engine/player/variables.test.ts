/*
 * Plays a small prototype and checks how its variables behave while it runs and after it stops.
 * Each test builds a new document and player with `shop`, sends clicks, keys or text to the
 * player, and reads the result back through the engine as the texts shown and the id of the
 * current screen. Only the CanvasKit instance is shared between tests, so values left by one run
 * can't reach the next.
 */
import type { CanvasKit } from 'canvaskit-wasm'
import { beforeAll, expect, test } from 'vitest'
import type { Expression, PrototypeAction, VariableData } from '../../src/shared/schema/index.ts'
import { parseGuid } from '../../src/shared/schema/index.ts'
import { solidPaint, startPaintingInNode } from '../look/fixture.ts'
import {
  bindEngineCalls,
  createInteraction,
  createNavigationAction,
  guid,
  startTestPlayer,
} from './fixture.ts'

let kit: CanvasKit
beforeAll(async () => {
  kit = await startPaintingInNode()
})

const number = (floatValue: number): VariableData => ({
  dataType: 'FLOAT',
  resolvedDataType: 'FLOAT',
  value: { floatValue },
})
/**
 * Builds an expression whose arguments are themselves variable data, so an alias can stand beside
 * a fixed number and is looked up when the expression is evaluated.
 */
const apply = (
  expressionFunction: Expression['expressionFunction'],
  ...expressionArguments: VariableData[]
): VariableData => ({
  dataType: 'EXPRESSION',
  resolvedDataType: 'FLOAT',
  value: { expressionValue: { expressionFunction, expressionArguments } },
})

/**
 * Creates a prototype with three buttons: one increases a counter, one opens the next screen if the counter is above 2,
 * and one changes the language.
 */
function shop() {
  const text = { type: 'TEXT' as const, textAutoResize: 'WIDTH_AND_HEIGHT' as const, h: 20 }
  // Buttons are 40 high and start at y 60, 110 and 160, so the clicks at (10, 70), (10, 120) and
  // (10, 170) each land 10 units inside one of them.
  const button = { w: 40, h: 40, fillPaints: [solidPaint(1, 0, 0)] }
  const play = startTestPlayer(kit, [
    {
      type: 'FRAME',
      guid: guid(1),
      w: 200,
      h: 200,
      fillPaints: [solidPaint(1, 1, 1)],
      children: [
        { ...text, guid: guid(10), textData: { characters: '0' } },
        { ...text, guid: guid(11), y: 30, textData: { characters: 'Hello' } },
        { ...button, guid: guid(12), y: 60 },
        { ...button, guid: guid(13), y: 110 },
        { ...button, guid: guid(14), y: 160 },
      ],
    },
    { type: 'FRAME', guid: guid(2), x: 400, w: 200, h: 200 },
  ])
  const engine = bindEngineCalls(play.it)
  const run = (name: Parameters<typeof engine.runCommand>[0], args: Record<string, unknown>) => {
    const { status, created, error } = engine.runCommand(name, args)
    // A failed command stops the setup here with its name and code; otherwise a missing id would
    // only show up later as a puzzling text or screen.
    if (status) throw new Error(`${name}: ${error?.code ?? status}`)
    return created
  }
  const [collection] = run('CREATE_VARIABLE_COLLECTION', { name: 'Words' }) as [string]
  const [second] = run('ADD_VARIABLE_MODE', { collection, name: 'Turkish' }) as [string]
  const [count] = run('CREATE_VARIABLE', { collection, type: 'FLOAT', value: 0 }) as [string]
  const [greeting] = run('CREATE_VARIABLE', { collection, type: 'STRING', value: 'Hello' }) as [string]
  // Only the greeting gets a value of its own for the second mode. The counter gets none, which
  // lets a test check that changing the mode leaves its count alone.
  run('SET_VARIABLE_VALUE', { variable: greeting, mode: second, value: 'Merhaba' })
  run('BIND_VARIABLE', { refs: ['1:10'], target: 'TEXT_DATA', variable: count })
  run('BIND_VARIABLE', { refs: ['1:11'], target: 'TEXT_DATA', variable: greeting })
  // Refers to the counter instead of copying its number, so both the addition and the comparison
  // see the value that the run has reached.
  const alias: VariableData = {
    dataType: 'ALIAS',
    resolvedDataType: 'FLOAT',
    value: { alias: { guid: parseGuid(count) } },
  }
  // Replaces the layer's whole list of interactions. Calling it again for the same button
  // therefore drops what the button did before.
  const interact = (ref: string, ...actions: PrototypeAction[]) =>
    play.it.steps.run('', (write) =>
      write.set(play.it.doc.node(ref)!, {
        prototypeInteractions: [createInteraction('ON_CLICK', ...actions)],
      }),
    )
  interact('1:12', {
    connectionType: 'SET_VARIABLE',
    targetVariable: { id: { guid: parseGuid(count) } },
    targetVariableData: apply('ADD', alias, number(1)),
  })
  // The comparison is strict: a count of 2 keeps the screen, and 3 is the first value that opens
  // screen 2.
  interact('1:13', {
    connectionType: 'CONDITIONAL',
    conditionalActions: [
      { condition: apply('GREATER', alias, number(2)), actions: [createNavigationAction(2)] },
    ],
  })
  interact('1:14', {
    connectionType: 'SET_VARIABLE_MODE',
    targetVariableSetID: { guid: parseGuid(collection) },
    targetVariableModeID: parseGuid(second),
  })
  // Reads the text through the engine, which gives what the bound variable shows at the moment.
  const words = (ref: string) => engine.readNode(ref)?.textData?.characters
  return { play, engine, words, count, greeting, interact }
}

test('a counter increases, satisfies a condition, and keeps its value when the mode changes', () => {
  const { play, words } = shop()
  // Taken after the setup and before the start, so the comparison at the end covers precisely what
  // the run changed.
  const before = Object.fromEntries([...play.it.doc.all()].map(({ key, rec }) => [key, rec]))
  play.player.start({})
  play.click(10, 70)
  // The count is 1 here, and 1 > 2 is false, so the screen must stay.
  play.click(10, 120)
  expect([words('1:10'), play.state.screen]).toEqual(['1', '1:1'])
  play.click(10, 170)
  expect([words('1:10'), words('1:11')]).toEqual(['1', 'Merhaba'])
  // Two more clicks raise the count from 1 to 3, which also shows that adding still works in the
  // second mode.
  play.click(10, 70)
  play.click(10, 70)
  play.click(10, 120)
  expect(play.state.screen).toBe('1:2')
  // This key sets the run back without ending it: both the count and the mode return to their
  // initial state.
  play.key(82)
  expect([words('1:10'), words('1:11')]).toEqual(['0', 'Hello'])
  play.player.stop()
  expect(Object.fromEntries([...play.it.doc.all()].map(({ key, rec }) => [key, rec]))).toEqual(before)
})

test('a condition uses the mode set by an earlier action, even if the screen has been left', () => {
  const { play, greeting, interact } = shop()
  const word: VariableData = { dataType: 'STRING', value: { textValue: 'Merhaba' } }
  const alias: VariableData = { dataType: 'ALIAS', value: { alias: { guid: parseGuid(greeting) } } }
  // Borrows the action of the third button, so the mode is set by the same data as in the other
  // test.
  const [setMode] = play.it.doc.node('1:14')!.rec.prototypeInteractions![0]!.actions!
  const isTurkish = { condition: apply('EQUAL', alias, word), actions: [createNavigationAction(1)] }
  // Goes to screen 2, sets the mode, then returns to screen 1 only if the greeting equals
  // 'Merhaba'. Had the condition still read 'Hello', the run would end on 1:2.
  interact('1:12', createNavigationAction(2), setMode!, {
    connectionType: 'CONDITIONAL',
    conditionalActions: [isTurkish],
  })
  play.player.start({})
  play.click(10, 70)
  expect(play.state.screen).toBe('1:1')
})

test('a value set by a designer replaces that of the run, and stays when the run ends', () => {
  const { play, engine, words, count } = shop()
  play.player.start({})
  play.click(10, 70)
  const rec = play.it.doc.node(count)!.rec
  // Every mode's entry becomes 7, so the text shows it whichever mode is in force.
  const entries = rec.variableDataValues!.entries!.map((entry) => ({ ...entry, variableData: number(7) }))
  play.it.doc.setFields(play.it.doc.node(count)!, { variableDataValues: { entries } })
  expect(words('1:10')).toBe('7')
  // Undoing the run's own step from 0 to 1 must not bring back 0 over the newer 7.
  engine.presentStop()
  expect(words('1:10')).toBe('7')
})

test('a number field shows the text as typed until the field is left', () => {
  const { play, engine } = shop()
  engine.presentStop()
  play.it.steps.run('', (write) =>
    write.set(play.it.doc.node('1:10')!, { prototypeTextInput: { type: 'NUMBER' } }),
  )
  play.player.start({})
  const shown = () => engine.readNode('1:10')!.textData!.characters
  play.click(3, 10)
  // Reads the text right after each input. Shown by way of the number, '1.' would already have
  // lost its point.
  const seen = ['12', '1.', ''].map((text) => {
    engine.presentText(text, text.length, text.length, false)
    return shown()
  })
  expect(seen).toEqual(['12', '1.', ''])
  // Leaving the field shows the variable again. The result is 1, the number in '1.'; the empty
  // text after it has not turned the value into 0.
  play.key(27)
  expect(shown()).toBe('1')
})
