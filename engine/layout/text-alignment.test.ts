/*
 * Checks that a text whose box fits its characters keeps its aligned point in place when the box
 * changes size. A card with a frame, a text and an empty sibling is built for each alignment, and
 * the aligned point is compared before and after edits, in instances, after reopening and after
 * undo. The later tests cover a position written together with characters, and a stored box that
 * differs from the one measured here.
 */
import { beforeAll, expect, test } from 'vitest'
import { transformPoint } from '../../src/shared/geometry/matrix.ts'
import type { EngineNodeChange } from '../../src/shared/schema/index.ts'
import { documentOf, layer, type TestEngine, testEngine } from '../fixture.ts'
import { startTextInNode } from '../text/fixture.ts'

beforeAll(startTextInNode)

/**
 * Fraction of the box's width or height at which the aligned point lies. CENTER serves both axes,
 * so one table is enough for across and down.
 */
const SHARES = { LEFT: 0, CENTER: 0.5, RIGHT: 1, TOP: 0, BOTTOM: 1 } as const
type Side = keyof typeof SHARES
const sides: [across: Side, down: Side, angle: number][] = [
  ['LEFT', 'TOP', 0],
  ['RIGHT', 'TOP', 0],
  ['CENTER', 'BOTTOM', 0],
  ['RIGHT', 'CENTER', 90],
  ['RIGHT', 'BOTTOM', 30],
]

const words = (characters: string) => ({ textData: { characters } })

/** Creates a card with a price whose box fits its characters. */
function card([across, down, angle]: (typeof sides)[number]): TestEngine {
  const [cos, sin] = [Math.cos((angle * Math.PI) / 180), Math.sin((angle * Math.PI) / 180)]
  const text = {
    type: 'TEXT',
    fontName: { family: 'Inter', style: 'Regular', postscript: '' },
    fontSize: 16,
    textAutoResize: 'WIDTH_AND_HEIGHT',
    textAlignHorizontal: across,
    textAlignVertical: down,
    transform: { m00: cos, m01: -sin, m02: 200, m10: sin, m11: cos, m12: 150 },
    ...words('9 €'),
  } as Partial<EngineNodeChange>
  const engine = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', { type: 'FRAME', size: { x: 400, y: 300 } }),
      layer('1:2', '1:1', '!', text),
      layer('1:3', '1:1', '"'),
    ),
  )
  // Edits the characters once, so that the tests start from a box that has already been through a
  // change of length.
  engine.setProps(['1:2'], words('10 €'))
  return engine
}

/** Returns the point of the text's box to which the text is aligned, in the card's coordinates. */
function at(engine: TestEngine, ref: string, [across, down]: (typeof sides)[number]): number[] {
  // With RIGHT, CENTER and 90°, a 40×20 box at (200, 150) has the local point (40, 10), which the
  // transform maps to (190, 190).
  const { size, transform } = engine.readNode(ref)!
  const { x, y } = transformPoint(transform!, size!.x * SHARES[across], size!.y * SHARES[down])
  // Rounds to hundredths, because sines and cosines leave tiny differences that toEqual would
  // report.
  return [x, y].map((value) => Math.round(value * 100) / 100)
}

test.each(sides)('text aligned %s and %s, rotated by %i°, stays in place when edited', (...side) => {
  const engine = card(side)
  const before = at(engine, '1:2', side)
  // The same point is expected in the instance, since the text's transform is relative to its card
  // and not to the page.
  const stays = (each: TestEngine, ref: string) => expect(at(each, ref, side)).toEqual(before)
  engine.runCommand('CREATE_COMPONENT', { refs: ['1:1'] })
  const [instance] = engine.runCommand('INSERT_INSTANCE', { main: '1:1', x: 0, y: 900 }).created
  engine.setProps([`I${instance};1:2`], words('from 1,000,000 €\na month'))
  stays(engine, `I${instance};1:2`)
  // Covers a box without characters, a longer line and a second line, so that both width and
  // height change.
  for (const characters of ['', '1,250 €', 'from 1,000,000 €\na month']) {
    engine.setProps(['1:2'], words(characters))
    stays(engine, '1:2')
  }
  const reopened = testEngine()
  reopened.loadKiwi(engine.encodeDocumentKiwi()!)
  stays(reopened, '1:2')
  // The last write was the two-line text, so undo returns to '1,250 €' and the box has to shrink
  // around the same point.
  engine.undo()
  stays(engine, '1:2')
})

test('a text gets the written position even if the same write changes its characters', () => {
  const engine = card(['RIGHT', 'TOP', 0])
  // Reads the transform at the time of the call and replaces just the horizontal position.
  const place = (m02: number) => ({ transform: { ...engine.readNode('1:2')!.transform!, m02 } })
  engine.setProps(['1:2'], { ...words('1,250 €'), ...place(20) })
  // The longer text would move the left edge of a right-aligned box, but the written position has
  // priority.
  expect(engine.readNode('1:2')!.transform!.m02).toBe(20)
  // Here characters and position are two separate sets within one write, and the outcome has to be
  // the same.
  engine.it.write('Both', (write) => {
    write.set(engine.it.doc.node('1:2')!, words('10 €'))
    write.set(engine.it.doc.node('1:2')!, place(30))
  })
  expect(engine.readNode('1:2')!.transform!.m02).toBe(30)
})

test('a text whose length is measured differently here isn’t moved in the file when a sibling changes', () => {
  const engine = card(['RIGHT', 'TOP', 0])
  const node = engine.it.doc.node('1:2')!
  const { size, transform } = node.rec
  // Four units narrower and four further right, so the right edge is unchanged: (m02 + 4) + (width
  // − 4) = m02 + width.
  const elsewhere = {
    size: { x: size!.x - 4, y: size!.y },
    transform: { ...transform!, m02: transform!.m02 + 4 },
  }
  const message = documentOf(
    {
      ...(engine.readNode('1:1') as EngineNodeChange),
      phase: 'CREATED',
      parentIndex: { guid: '0:1', position: '!' },
    },
    layer('1:2', '1:1', '!', {
      ...(node.rec as object),
      guid: '1:2',
      parentIndex: { guid: '1:1', position: '!' },
      ...elsewhere,
    }),
    layer('1:3', '1:1', '"'),
  )
  const other = testEngine(message)
  // Reading gives the box as measured here, aligned to the stored right edge, and not the stored
  // left edge.
  expect(other.readNode('1:2')!.transform!.m02).toBe(transform!.m02)
  // the same applies after another user has moved the text
  const moved = (m02: number) => ({ ...elsewhere.transform, m02: elsewhere.transform.m02 + m02 })
  // The second round moves the text back, so that the stored box equals `elsewhere` again for the
  // check of the record below.
  for (const by of [30, 0]) {
    const nodeChanges = [{ guid: '1:2', transform: moved(by) }]
    other.applyChanges({ type: 'NODE_CHANGES', sessionID: 7, nodeChanges }, 'peer')
    expect(other.pageBox(['1:2'])!.x).toBe(transform!.m02 + by)
  }
  // Opacity has no influence on the box, so neither write may replace the stored size and
  // position, not even the one to the text itself.
  other.setProps(['1:3'], { opacity: 0.5 })
  other.setProps(['1:2'], { opacity: 0.5 })
  expect(other.it.doc.node('1:2')!.rec).toMatchObject(elsewhere)
  // if the text stops fitting its characters, or grows in another direction, the box that is visible here is stored
  for (const fields of [{ textAlignHorizontal: 'LEFT' }, { textAutoResize: 'NONE' }] as const) {
    other.setProps(['1:2'], fields)
    expect(other.readNode('1:2')).toMatchObject({
      size,
      transform: { m02: transform!.m02, m12: transform!.m12 },
    })
    // Restores the differing stored box, so that the second case starts from the same state as the
    // first.
    other.undo()
  }
})
