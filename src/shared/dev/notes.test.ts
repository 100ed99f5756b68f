/*
 * Checks which properties a note may show, how their values read, and whether notes and categories
 * survive being stored and read again. The frame and the text below serve as samples for the
 * formatted values, including those that a layer doesn't have.
 */
import { expect, test } from 'vitest'
import type { AnnotationPropertyType, EngineNodeChange } from '../schema/index.ts'
import { createCategoryIdGenerator, decodeCategories, encodeCategories } from './categories.ts'
import { annotatablePropertiesOf, encodeNotes, formatAnnotationProperty, formatAnnotations } from './notes.ts'

test('the properties that a note can show depend on the layer', () => {
  // Two sizes, eight text properties, three for fill and stroke, then effects and opacity make 15.
  expect(annotatablePropertiesOf({ type: 'TEXT' })).toHaveLength(15)
  // With resizeToFit the frame counts as a group, which has no corners of its own.
  expect(annotatablePropertiesOf({ type: 'FRAME', resizeToFit: true })).not.toContain('CORNER_RADIUS')
  expect(annotatablePropertiesOf({ type: 'ELLIPSE', parentStackMode: 'GRID' })).toEqual(
    expect.arrayContaining(['MAX_HEIGHT', 'GRID_ROW_SPAN', 'CORNER_RADIUS']),
  )
})

/**
 * Right and bottom padding are left out and must follow the left and top values, giving 4 8 4 8.
 * The minimum height of 0 means no limit, and the hidden effect must not be listed.
 */
const frame: EngineNodeChange = {
  type: 'FRAME',
  stackMode: 'HORIZONTAL',
  stackHorizontalPadding: 8,
  stackVerticalPadding: 4,
  stackPrimaryAlignItems: 'SPACE_BETWEEN',
  stackCounterAlignItems: 'CENTER',
  minSize: { value: { x: 120, y: 0 } },
  fillPaints: [{ type: 'SOLID', color: { r: 0.2, g: 0.4, b: 0.6, a: 1 } }],
  effects: [{ type: 'DROP_SHADOW' }, { type: 'GLASS', visible: false }, { type: 'BACKGROUND_BLUR' }],
}
/**
 * A raw line height is a factor: 1.5 times the size of 16 gives 24px. The weight of 600 is read
 * from the style name.
 */
const text: EngineNodeChange = {
  type: 'TEXT',
  fontName: { family: 'Inter', style: 'Semi Bold', postscript: '' },
  fontSize: 16,
  lineHeight: { value: 1.5, units: 'RAW' },
}
test.each<[AnnotationPropertyType, EngineNodeChange, string]>([
  ['OPACITY', frame, 'Opacity: 100%'],
  ['STACK_PADDING', frame, 'Padding: 4 8 4 8'],
  ['STACK_ALIGNMENT', frame, 'Alignment: space_between / center'],
  ['MIN_WIDTH', frame, 'Min width: 120px'],
  ['MIN_HEIGHT', frame, 'Min height: —'],
  ['FILL', frame, 'Fill: #369'],
  ['EFFECT', frame, 'Effects: drop shadow, background blur'],
  ['FONT_SIZE', frame, 'Font size: —'],
  ['GRID_ROW_COUNT', frame, 'Grid row count: —'],
  ['TEXT_STYLE', text, 'Text style: Inter Semi Bold 16'],
  ['FONT_WEIGHT', text, 'Font weight: 600'],
  ['LINE_HEIGHT', text, 'Line height: 24px'],
])('%s', (type, node, shown) => {
  const { label, value } = formatAnnotationProperty(type, node)
  expect(`${label}: ${value}`).toBe(shown)
})

test('stores notes without losses, and drops empty ones', () => {
  const empty = { markdown: ' ', properties: [], categoryId: null }
  // Markdown of only spaces counts as empty, and null rather than an empty list says that nothing
  // is left.
  expect(encodeNotes([empty])).toBeNull()
  const annotations = encodeNotes([
    empty,
    { markdown: '**Now**', properties: ['WIDTH'], categoryId: '1:2' },
    { ...empty, markdown: '', properties: ['OPACITY'] },
  ])!
  expect(annotations[0]).toEqual({
    label: 'Now',
    labelV2: '**Now**',
    properties: [{ type: 'WIDTH' }],
    categoryId: '1:2',
  })
  // The added annotation has no labelV2, so its label is read as HTML and the br tag becomes a
  // line break. The note with properties alone keeps its place with an empty text.
  const shown = formatAnnotations({
    size: { x: 10, y: 5 },
    annotations: [...annotations, { label: 'a<br>b' }],
  })
  expect(shown.map((note) => note.text)).toEqual(['Now', '', 'a\nb'])
  expect(shown[0].properties).toEqual([{ label: 'Width', value: '10px' }])
})

test('categories keep their ids and the data of other programs', () => {
  // Without stored data the default categories are returned.
  const defaults = decodeCategories(undefined)
  const customColor = { r: 1, g: 0, b: 0, a: 1 }
  const own = decodeCategories({
    items: [{ id: '1:5', preset: 'NONE', custom: { customColor } }, { preset: 'NONE' }],
  })
  expect(own.map(({ label, color }) => `${label} ${color}`)).toEqual(['Untitled GREEN', 'Untitled GREEN'])
  // Ids already in use are passed in so that new ones can't collide with them; null stands for a
  // category that has none yet.
  const newId = createCategoryIdGenerator(7, ['1:5', null])
  // The first default is added a second time as a custom category with the same id, so encoding
  // has to give one of the two a new id.
  const { list, json } = encodeCategories([...defaults, own[0], { ...defaults[0], custom: true }], newId)
  expect(new Set(list.map(({ id }) => id)).size).toBe(list.length)
  expect(json.items[0]).toEqual({ id: list[0].id, preset: defaults[0].preset })
  // customColor isn't part of the editable form but must come back out untouched, next to the
  // filled-in colour and label.
  expect(json.items.at(-2)).toEqual({
    id: '1:5',
    preset: 'NONE',
    custom: { color: 'GREEN', label: 'Untitled', customColor },
  })
  expect(json.items.at(-1)!.custom).toBeDefined()
  expect(decodeCategories(json).map(({ label }) => label)).toEqual(list.map(({ label }) => label))
})
