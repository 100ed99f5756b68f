import { random } from '../engine/fixture.ts'
import { encodeMessage, type GUID, type NodeChange } from '../src/shared/schema/index.ts'

const WORDS =
  'plan trip north light coffee river paper cloud garden stone music window travel friend open early market blue small train winter harbour'.split(
    ' ',
  )
const HUG = 'RESIZE_TO_FIT_WITH_IMPLICIT_SIZE'
const paint = (grey: number): Pick<NodeChange, 'fillPaints'> => ({
  fillPaints: [{ type: 'SOLID', color: { r: grey, g: grey, b: grey, a: 1 }, opacity: 1, visible: true }],
})

export const SCREENS = 122
export const SCREEN = { layers: 411, texts: 164 }
/**
 * Ids of layers in the large document that tests use:
 * - `screen`: the first screen
 * - `label`: the label of this screen's first button
 * - `longPage`: the page that contains the long list and the long text
 * - `list`: the list with 1,000 texts
 * - `book`: the text with 260,000 characters
 */
export const TEST_LAYERS = { screen: '1:1', label: '1:10', longPage: '0:3', list: '2:1', book: '3:1' }
export const LIST_TEXTS = 1000

/**
 * Returns a document for performance tests. One page has 50,000 layers in auto layout, among them 20,000 texts that fit
 * their content. Another one has a list of 1,000 texts and a text of 260,000 characters.
 */
export function createLargeDocument(fontFamily = 'Inter'): Uint8Array {
  const next = random(1)
  const words = (count: number) =>
    Array.from({ length: count }, () => WORDS[Math.floor(next() * WORDS.length)]).join(' ')
  const nodeChanges: NodeChange[] = []
  let last = { sessionID: 0, localID: -1 }
  const add = (parent: GUID | null, fields: NodeChange): GUID => {
    const guid = (last = { ...last, localID: last.localID + 1 })
    const position = String(nodeChanges.length).padStart(6, '0')
    nodeChanges.push({
      guid,
      phase: 'CREATED',
      ...(parent && { parentIndex: { guid: parent, position } }),
      ...fields,
    })
    return guid
  }
  const box = (x: number, y: number, m02 = 0, m12 = 0) => ({
    size: { x, y },
    transform: { m00: 1, m01: 0, m02, m10: 0, m11: 1, m12 },
  })
  const flow = (stackMode: 'HORIZONTAL' | 'VERTICAL', more: NodeChange = {}): NodeChange => ({
    type: 'FRAME',
    name: 'Frame',
    ...box(300, 40),
    stackMode,
    stackSpacing: 12,
    stackCounterSizing: HUG,
    ...more,
  })
  const text = (characters: string, wraps: boolean): NodeChange => ({
    type: 'TEXT',
    name: 'Text',
    ...box(300, 15),
    ...paint(0.1),
    fontName: { family: fontFamily, style: 'Regular', postscript: '' },
    textData: { characters },
    textAutoResize: wraps ? 'HEIGHT' : 'WIDTH_AND_HEIGHT',
    ...(wraps && { stackChildAlignSelf: 'STRETCH' }),
  })
  const column = (m02: number, m12: number) =>
    flow('VERTICAL', { ...box(390, 800, m02, m12), ...paint(1), stackCounterSizing: 'FIXED' })

  const root = add(null, { type: 'DOCUMENT', name: 'Document' })
  const screens = add(root, { type: 'CANVAS', name: 'Screens' })
  add(root, { type: 'CANVAS', name: 'Internal Only Canvas', internalOnly: true, visible: false })
  const long = add(root, { type: 'CANVAS', name: 'Long' })
  last = { sessionID: 1, localID: 0 }
  for (let i = 0; i < SCREENS; i++) {
    const screen = add(screens, column((i % 16) * 500, Math.floor(i / 16) * 6000))
    for (let card = 0; card < 41; card++) {
      const row = add(
        screen,
        flow('HORIZONTAL', { stackChildAlignSelf: 'STRETCH', stackHorizontalPadding: 16 }),
      )
      add(row, { type: 'ELLIPSE', name: 'Picture', ...box(40, 40), ...paint(0.8) })
      const middle = add(row, flow('VERTICAL', { stackChildPrimaryGrow: 1, stackSpacing: 4 }))
      add(middle, text(words(2), false))
      add(middle, text(words(9), true))
      add(add(middle, flow('HORIZONTAL')), text(words(1), false))
      const button = flow('HORIZONTAL', {
        stackHorizontalPadding: 12,
        stackVerticalPadding: 6,
        ...paint(0.9),
      })
      add(add(row, button), text(words(1), false))
      add(row, { type: 'ROUNDED_RECTANGLE', name: 'Icon', ...box(16, 16), ...paint(0.6) })
    }
  }
  last = { sessionID: 2, localID: 0 }
  const list = add(long, column(0, 0))
  for (let i = 0; i < LIST_TEXTS; i++) add(list, text(`${i} ${words(9)}`, true))
  last = { sessionID: 3, localID: 0 }
  const book = Array.from({ length: 520 }, () => words(90).slice(0, 499)).join('\n')
  add(long, { ...text(book, true), ...box(600, 15, 2000) })
  return encodeMessage({ type: 'NODE_CHANGES', sessionID: 0, ackID: 0, nodeChanges, blobs: [] })
}
