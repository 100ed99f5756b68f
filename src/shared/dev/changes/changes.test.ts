/*
 * Checks how two versions of a design, or of a piece of code, are turned into a list of changes,
 * and how field names and values read in that list. The design tests build small flat lists of
 * layer records, which `diffDesign` links into trees through `parentIndex`, starting at the layer
 * 1:1. `told` flattens the result to short strings, so that one expected array covers order,
 * depth, kind and texts together. Tests that need blobs, property names or component names pass
 * their own version readers; the others rely on the defaults of `diffDesign`.
 */
import { expect, test } from 'vitest'
import type { NodeType } from '../../schema/index.ts'
import { diffCodeLines, formatComparedLines } from './compare-code.ts'
import { diffDesign, type LayerRecord, type VersionReader } from './compare-design.ts'
import { fieldLabel } from './fields.ts'
import { formatPropertyValue } from './values.ts'

/**
 * The name repeats the id unless `more` replaces it. `position` is compared as a string among
 * layers with the same parent.
 */
const layer = (
  guid: string,
  parent: string,
  position: string,
  more: Partial<LayerRecord> = {},
): LayerRecord => ({
  guid,
  type: 'FRAME' as NodeType,
  name: guid,
  parentIndex: { guid: parent, position },
  ...more,
})
/**
 * Builds a rotation matrix from its first column: m01 and m11 are derived from m10 and m00, so the
 * defaults give a plain move without rotation.
 */
const at = (m02: number, m12: number, m00 = 1, m10 = 0) => ({
  transform: { m00, m01: -m10, m02, m10, m11: m00, m12 },
})
/**
 * Two spaces of indentation stand for one level of depth. Changes inside an instance start with
 * the name of the inner layer, because they are listed under the instance itself.
 */
const told = (before: LayerRecord[], after: LayerRecord[]) =>
  diffDesign('1:1', before, after).map(({ id, kind, depth, changes }) => [
    `${'  '.repeat(depth)}${id} ${kind}`,
    ...changes.map(
      ({ label, before, after, layer }) => `${layer ? `${layer.name}: ` : ''}${label} ${before} → ${after}`,
    ),
  ])

/**
 * Here a missing blob is undefined, whereas the default readers of `diffDesign` return the same
 * empty bytes for any index.
 */
const readerOf = (more: Partial<VersionReader>): VersionReader => ({
  blob: () => undefined,
  properties: () => new Map(),
  componentName: () => null,
  ...more,
})

test('lists added, edited and deleted layers in the order of the Layers panel', () => {
  const before = [
    layer('1:1', '0:1', 'a'),
    layer('1:2', '1:1', 'a', { opacity: 1, ...at(10, 20) }),
    layer('1:3', '1:1', 'b'),
    layer('1:4', '1:3', 'a'),
    layer('1:5', '1:3', 'b'),
    layer('1:6', '1:1', 'c', at(0, 0)),
  ]
  const after = [
    // Statuses for developers and times of edits aren't part of the design.
    layer('1:1', '0:1', 'z', { sectionStatusInfo: { status: 'BUILD' }, editInfo: { lastEditedAt: 5 } }),
    layer('1:2', '1:1', 'a', { opacity: 0.5, ...at(12.5, 20) }),
    // Was moved out of a group before the group was deleted.
    layer('1:5', '1:1', 'f'),
    // Was moved by an invisible distance, and its order among the layers changed.
    layer('1:6', '1:1', 'e', at(0.0001, 0)),
    layer('1:7', '1:6', 'a'),
  ]
  // Higher positions come first: 1:5 at "f", 1:6 at "e", 1:2 at "a". Layer 1:6 has no line of its
  // own, as its move still reads X 0, Y 0 and its parent is the same, but its new child is listed
  // at depth 2. Deleted children follow the existing ones, and 1:5 is skipped below 1:3 because it
  // still exists.
  expect(told(before, after)).toEqual([
    ['  1:5 Edited', 'Parent 1:3 → 1:1'],
    ['    1:7 Added'],
    ['  1:2 Edited', 'Opacity 100% → 50%', 'Position X 10, Y 20 → X 12.5, Y 20'],
    ['  1:3 Deleted'],
    ['    1:4 Deleted'],
  ])
  expect(told(before, before)).toEqual([])
})

test('images are equal if their hashes are, in any format', () => {
  const photo = (hash: unknown) =>
    ({ fillPaints: [{ type: 'IMAGE', image: { hash } }] }) as Partial<LayerRecord>
  const side = (hash: unknown) => [layer('1:1', '0:1', 'a', photo(hash))]
  expect(told(side([1, 2, 255]), side([1, 2, 255]))).toEqual([])
  expect(told(side([1, 2, 255]), side(Uint8Array.of(1, 2, 255)))).toEqual([])
  // Both fills read as "image", but the change must still be listed. Equal texts hide a change
  // just for position, size and main component.
  expect(told(side([1, 2, 255]), side([1, 2, 3]))).toHaveLength(1)
})

test('lists changes inside an instance together with the instance', () => {
  const instance = layer('1:2', '1:1', 'a', { type: 'INSTANCE' })
  const inner = (id: string, parent: string, characters: string) =>
    layer(`I1:2;${id}`, parent, 'a', { type: 'TEXT', name: id, textData: { characters } })
  const design = [layer('1:1', '0:1', 'a'), instance]
  // The parent of 5:2 is itself inside the instance, so grouping has to climb from I1:2;5:1 to
  // 1:2. The instance is listed although its own fields are equal, and deletions come after edits.
  expect(
    told(
      [...design, inner('5:1', '1:2', 'Buy'), inner('5:2', 'I1:2;5:1', 'Gone')],
      [...design, inner('5:1', '1:2', 'Order')],
    ),
  ).toEqual([['  1:2 Edited', '5:1: Text "Buy" → "Order"', '5:2: Layer — → Deleted']])
})

test('compares outlines by their contents if available', () => {
  const vector = (vectorNetworkBlob: number) => [
    layer('1:1', '0:1', 'a', { vectorData: { vectorNetworkBlob } }),
  ]
  const bytes = [Uint8Array.of(1), Uint8Array.of(1), Uint8Array.of(2)]
  const reader = readerOf({ blob: (index) => bytes[index] })
  const sides = { before: reader, after: reader }
  // Without readers, contents can't be compared, so differing indexes alone must not count as a
  // change.
  expect(diffDesign('1:1', vector(0), vector(2))).toEqual([])
  // Indexes 0 and 1 differ but lead to equal bytes; index 2 leads to other bytes.
  expect(diffDesign('1:1', vector(0), vector(1), sides)).toEqual([])
  expect(diffDesign('1:1', vector(0), vector(2), sides)).toHaveLength(1)
})

test('lists only changed component properties, by their names', () => {
  const instance = (text: string, symbolID: string) => [
    layer('1:1', '0:1', 'a', {
      type: 'INSTANCE',
      symbolData: { symbolID },
      componentPropAssignments: [{ defID: '7:1', value: { textValue: { characters: text } } }],
    }),
  ]
  const side = (label: string, component: string) =>
    readerOf({
      properties: () =>
        new Map([
          ['Label', label],
          ['Icon', 'Star'],
        ]),
      componentName: () => component,
    })
  const changes = diffDesign('1:1', instance('Buy', '5:1'), instance('Order', '5:2'), {
    before: side('Buy', 'Button'),
    after: side('Order', 'Link'),
  }).flatMap((each) => each.changes)
  // "Icon" is left out because both sides return "Star". Changes are sorted by label, so
  // "Component properties" precedes "Main component".
  expect(changes.map(({ label, property, before, after }) => [property ?? label, before, after])).toEqual([
    ['Label', 'Buy', 'Order'],
    ['Main component', 'Button', 'Link'],
  ])
})

test('lists the layers of a row or column in reading order', () => {
  const before = [layer('1:1', '0:1', 'a', { stackMode: 'VERTICAL' })]
  const after = [...before, layer('1:2', '1:1', 'a'), layer('1:3', '1:1', 'b')]
  // A vertical stack sorts positions upwards, so "a" precedes "b". In a plain frame, 1:3 would
  // come first.
  expect(told(before, after)).toEqual([['  1:2 Added'], ['  1:3 Added']])
})

const red = { r: 1, g: 0, b: 0, a: 1 }
// Each row holds the field, the expected text and the raw value, in the order in which the test's
// title uses them.
test.each<[string, string, unknown]>([
  ['size', '100 × 33.333', { x: 100, y: 33.3333 }],
  ['transform', 'X 1, Y 2, 90°', at(1, 2, 0, -1).transform],
  ['fillPaints', 'None', []],
  ['fillPaints', '#ff0000 50%', [{ type: 'SOLID', color: red, opacity: 0.5 }]],
  [
    'strokePaints',
    'gradient linear (hidden), #ff0000',
    [
      { type: 'GRADIENT_LINEAR', visible: false },
      { type: 'SOLID', color: red },
    ],
  ],
  ['fontName', 'Inter Bold', { family: 'Inter', style: 'Bold' }],
  ['lineHeight', '120%', { units: 'RAW', value: 1.2 }],
  ['letterSpacing', '-2%', { units: 'PERCENT', value: -2 }],
  ['effects', 'drop shadow, foreground blur', [{ type: 'DROP_SHADOW' }, { type: 'FOREGROUND_BLUR' }]],
  ['visible', 'Off', false],
  ['cornerRadius', '—', undefined],
  ['dashPattern', `${`[${'10,'.repeat(30)}`.slice(0, 77)}…`, Array(60).fill(10)],
])('%s reads as %s', (field, text, value) => {
  expect(formatPropertyValue(field, value)).toBe(text)
})

test('fields have readable names', () => {
  // "Fill" comes from the table of labels; the other two are derived by splitting the name at its
  // capital letters.
  expect(['fillPaints', 'strokeWeight', 'maskType'].map(fieldLabel)).toEqual([
    'Fill',
    'Stroke weight',
    'Mask type',
  ])
})

test('code is compared line by line', () => {
  // The common beginning is "a", and there is no common end because "e" differs from "f". The
  // longest common subsequence of the rest is c, d, e, which leaves "b" as removed and "x" and "f"
  // as added.
  const { before, after } = diffCodeLines('a\nb\nc\nd\ne', 'a\nc\nx\nd\ne\nf')
  expect(formatComparedLines(before, '-')).toBe('  a\n- b\n  c\n  d\n  e')
  expect(formatComparedLines(after, '+')).toBe('  a\n  c\n+ x\n  d\n  e\n+ f')
  // An empty text has no lines, rather than one empty line that would show up as deleted.
  expect(diffCodeLines('', 'a').after).toEqual([{ text: 'a', changed: true }])
  // The common beginning uses up the single "a" of the new version, so the common end must not
  // match it again.
  expect(diffCodeLines('a\na', 'a').before.map(({ changed }) => changed)).toEqual([false, true])
})
