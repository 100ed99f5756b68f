/*
 * Builds a large synthetic document as encoded bytes and supplies repeatable edits to run against
 * it. Both halves take their ids from the same constants, so an edit addresses exactly the layers
 * that were generated. Everything is computed from counters, without randomness, so each call
 * describes the same document.
 */
import { encodeMessage, keysBetween, messageToStoredForm } from '../../src/shared/schema/index.ts'
import { documentOf, layer, page } from '../fixture.ts'

/**
 * Counts and ids of a test document with 50,000 layers. 2,000 equal instances show 20 layers each. Of the 10,000 other
 * boxes, half use a colour style and half a colour variable.
 */
export const LARGE_DOCUMENT = {
  instances: 2000,
  layers: 20,
  boxes: 10_000,
  main: '40:1',
  collection: '40:2',
  variable: '40:3',
  style: '40:4',
  emptyPage: '40:5',
  modes: ['40:10', '40:11'],
  // The id ranges must not meet: layers take 40:100 to 40:119, instances 40:1000 to 40:2999 and
  // boxes 40:10000 to 40:19999. More than 900 layers or 9,000 instances would run into the next
  // range.
  layer: (n: number) => `40:${100 + n}`,
  instance: (n: number) => `40:${1000 + n}`,
  box: (n: number) => `40:${10_000 + n}`,
}

const colored = (r: number, more = {}) => [{ type: 'SOLID', color: { r, g: 0.4, b: 0.8, a: 1 }, ...more }]

const boxAt = (x: number, y: number, width: number, height: number) => ({
  size: { x: width, y: height },
  transform: { m00: 1, m01: 0, m02: x, m10: 0, m11: 1, m12: y },
})

export function createLargeDocument(): Uint8Array {
  const { main, collection, variable, style, modes } = LARGE_DOCUMENT
  // Instances take the first 2,000 keys and boxes the rest, so the boxes follow them on the page.
  // The component's layers reuse the first 20 keys, which is fine under another parent.
  const keys = keysBetween('"', '~', LARGE_DOCUMENT.instances + LARGE_DOCUMENT.boxes)
  const colorVar = { dataType: 'ALIAS', resolvedDataType: 'COLOR', value: { alias: { guid: variable } } }
  // The mode's index is its red value, 0 or 1, so switching modes visibly changes the boxes that
  // use the variable.
  const entries = modes.map((modeID, r) => ({
    modeID,
    variableData: {
      dataType: 'COLOR',
      resolvedDataType: 'COLOR',
      value: { colorValue: { r, g: 0, b: 0, a: 1 } },
    },
  }))
  const times = <T>(length: number, make: (n: number) => T) => Array.from({ length }, (_, n) => make(n))
  const document = documentOf(
    page(LARGE_DOCUMENT.emptyPage, 'Empty', '"'),
    layer(collection, '0:2', '!', {
      type: 'VARIABLE_SET',
      variableSetModes: modes.map((id, i) => ({ id, name: `Mode ${i + 1}`, sortPosition: 'ab'[i] })),
    }),
    layer(variable, '0:2', '"', {
      type: 'VARIABLE',
      variableSetID: { guid: collection },
      variableResolvedType: 'COLOR',
      variableDataValues: { entries },
    }),
    layer(style, '0:2', '#', { styleType: 'FILL', fillPaints: colored(1) }),
    layer(main, '0:1', '!', {
      type: 'SYMBOL',
      name: 'Row',
      ...boxAt(0, -100, 360, 40),
      stackMode: 'HORIZONTAL',
      stackPrimarySizing: 'FIXED',
      stackSpacing: 4,
      fillPaints: colored(0.9),
    }),
    ...times(LARGE_DOCUMENT.layers, (n) =>
      layer(LARGE_DOCUMENT.layer(n), main, keys[n]!, {
        ...boxAt(n * 16, 0, 12, 12),
        fillPaints: colored(n / LARGE_DOCUMENT.layers),
        ...(n % 5 === 4 && {
          type: 'TEXT',
          textData: { characters: `${n}` },
        }),
      }),
    ),
  )
  // distribute the instances and boxes over the same area, so that any view shows both
  for (let n = 0; n < LARGE_DOCUMENT.instances; n++)
    document.nodeChanges.push(
      layer(LARGE_DOCUMENT.instance(n), '0:1', keys[n]!, {
        type: 'INSTANCE',
        name: 'Row',
        ...boxAt((n % 40) * 400, Math.floor(n / 40) * 80, 360, 40),
        symbolData: { symbolID: main },
      }),
    )
  // Boxes sit in the gaps between instance rows. Box 201 is at x 80, y 130, between the instances
  // that end at y 120 and those that start at y 160. Odd boxes use the variable, even ones the
  // style.
  for (let n = 0; n < LARGE_DOCUMENT.boxes; n++)
    document.nodeChanges.push(
      layer(LARGE_DOCUMENT.box(n), '0:1', keys[LARGE_DOCUMENT.instances + n]!, {
        ...boxAt((n % 200) * 80, 50 + Math.floor(n / 200) * 80, 20, 20),
        ...(n % 2
          ? { fillPaints: colored(0, { colorVar }) }
          : { fillPaints: colored(1), styleIdForFill: { guid: style } }),
      }),
    )
  return encodeMessage(messageToStoredForm(document))
}

type Call = [name: 'setProps' | 'command', ...args: unknown[]]

/** Typical edits of the test document, as calls of the engine. Each `turn` sets another value. */
export const LARGE_DOCUMENT_EDITS: Readonly<Record<string, (turn: number) => Call>> = {
  // Turn 10 gives opacity 0.8. Beyond turn 50 the value would be negative.
  edit_main: (turn) => ['setProps', [LARGE_DOCUMENT.layer(0)], { opacity: 1 - turn / 50 }],
  switch_mode: (turn) => [
    'command',
    'SET_VARIABLE_MODE',
    { page: '0:1', collection: LARGE_DOCUMENT.collection, mode: LARGE_DOCUMENT.modes[turn % 2] },
  ],
  drag_style: (turn) => ['setProps', [LARGE_DOCUMENT.style], { fillPaints: colored(turn / 50) }],
  // Addresses one layer inside one instance, `I40:2000;40:100`, so the other instances keep the
  // component's value. Opacity starts at 0.5 and reaches 0 at turn 25.
  one_override: (turn) => [
    'setProps',
    [`I${LARGE_DOCUMENT.instance(1000)};${LARGE_DOCUMENT.layer(0)}`],
    { opacity: 0.5 - turn / 50 },
  ],
}
