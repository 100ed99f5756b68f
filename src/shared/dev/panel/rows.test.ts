/*
 * Checks how a layer's node becomes the box diagram and the rows for colours, font settings and
 * effects, including the text that each row copies. Most tests wrap a partial node with a small
 * builder, while the box and effect tests pass a node directly. Many expected values, such as the
 * stroke weight of 1 and the font Inter, aren't set in the nodes but come from defaults, so a
 * changed default shows up here as well.
 */
import { expect, test } from 'vitest'
import type { EngineNodeChange } from '../../schema/index.ts'
import type { InspectInput } from '../inspection.ts'
import {
  createBoxModel,
  effectRows,
  fillAndStrokeGroups,
  formatBoxNumber,
  sizeAsCss,
  typographyRows,
} from './rows.ts'

/**
 * `more` is spread last, so a test can replace any of the empty defaults, for example to bind a
 * variable.
 */
const input = (node: Partial<EngineNodeChange>, more: Partial<InspectInput> = {}): InspectInput => ({
  node: { guid: '1:1', type: 'FRAME', ...node },
  parentStackMode: null,
  parent: null,
  childrenFill: false,
  variables: {},
  styles: {},
  ...more,
})
const red = { r: 1, g: 0, b: 0, a: 1 }

test('returns the distances, border and padding of a layer', () => {
  const node: EngineNodeChange = {
    guid: '1:1',
    type: 'FRAME',
    size: { x: 100, y: 50 },
    cornerRadius: 8,
    stackVerticalPadding: 4,
    strokePaints: [{ type: 'SOLID', color: red, visible: false }],
  }
  // The distances run clockwise from the top: 20 - 0 = 20, then 200 - 10 - 100 = 90, 100 - 20 - 50
  // = 30 and 10 - 0 = 10. The only stroke is hidden, so the border is 0.
  const model = createBoxModel(
    node,
    { x: 10, y: 20, width: 100, height: 50 },
    { x: 0, y: 0, width: 200, height: 100 },
  )
  expect(model).toEqual({
    width: 100,
    height: 50,
    distances: [20, 90, 30, 10],
    border: 0,
    radii: [8, 8, 8, 8],
    // Without auto layout, padding has no effect.
    padding: [0, 0, 0, 0],
  })
  expect(sizeAsCss(model)).toBe('width: 100px;\nheight: 50px;')
  expect([formatBoxNumber(0), formatBoxNumber(1.5)]).toEqual([
    { value: '-', copy: null },
    { value: '1.5', copy: '1.5px' },
  ])
  const shown: EngineNodeChange = {
    ...node,
    stackMode: 'VERTICAL',
    strokePaints: [{ type: 'SOLID', color: red }],
  }
  // Unknown bounds give no distances, but the border and padding don't depend on them and are
  // still filled in.
  expect(createBoxModel(shown, null, null)).toMatchObject({
    distances: null,
    border: 1,
    padding: [4, 0, 4, 0],
  })
})

test('shows colours by the name of their variable, with its value', () => {
  const variable = { name: 'Brand/Red', codeSyntax: {}, collection: 'Colors', mode: 'Light' }
  // The variable's key counts hidden paints: the visible fill has index 1 although it is the only
  // row. Filtering the paints before numbering them would lose the variable.
  const [fill, stroke] = fillAndStrokeGroups(
    input(
      {
        fillPaints: [
          { type: 'SOLID', color: red, visible: false },
          { type: 'SOLID', color: red, opacity: 0.5 },
        ],
        strokePaints: [
          {
            type: 'GRADIENT_LINEAR',
            stops: [
              { color: { r: 0, g: 0, b: 0, a: 1 }, position: 0 },
              { color: { r: 1, g: 1, b: 1, a: 1 }, position: 1 },
            ],
          },
        ],
      },
      { variables: { 'fillPaints[1].color': variable } },
    ),
  )
  expect(fill!.rows).toEqual([
    {
      value: 'Brand/Red',
      detail: '#ff0000 · 50% · Colors / Light',
      copy: 'Brand/Red',
      swatch: { color: '#ff0000', opacity: 0.5 },
    },
  ])
  // The stops use the shortest CSS form (#000), unlike solid colours, which keep six digits.
  expect(stroke).toMatchObject({
    title: 'Stroke',
    about: '1px inside',
    rows: [{ value: 'Linear gradient', copy: '#000 0%, #fff 100%' }],
  })
  // Groups without rows are dropped, so a layer without paints has no headings either.
  expect(fillAndStrokeGroups(input({}))).toEqual([])
})

test('font settings can be copied as CSS values', () => {
  // The alignment row exists only because the text isn't aligned left. An automatic line height
  // shows "Auto" but copies the CSS keyword "normal".
  const rows = typographyRows(input({ type: 'TEXT', fontSize: 20, textAlignHorizontal: 'CENTER' }))
  expect(rows.map(({ label, value, copy }) => [label, value, copy])).toEqual([
    ['Font', 'Inter', 'Inter'],
    ['Weight', '400', '400'],
    ['Size', '20px', '20px'],
    ['Line height', 'Auto', 'normal'],
    ['Letter spacing', '0px', '0px'],
    ['Align', 'Center', 'center'],
  ])
})

test('lists all visible font settings and colours of a mixed text in order', () => {
  const node: Partial<EngineNodeChange> = {
    type: 'TEXT',
    fontSize: 16,
    fillPaints: [{ type: 'SOLID', color: { r: 0, g: 0, b: 0, a: 1 } }],
    lineHeight: { value: 24, units: 'PIXELS' },
    textData: {
      characters: 'Now 9 €',
      characterStyleIDs: [0, 0, 0, 2, 1],
      styleOverrideTable: [
        {
          styleID: 1,
          fontSize: 48,
          fillPaints: [{ type: 'SOLID', color: red }],
          fontName: { family: 'Inter', style: 'Bold', postscript: '' },
        },
        // The font size of a space isn't visible.
        { styleID: 2, fontSize: 30 },
      ],
    },
  }
  const variable = { name: 'Body', codeSyntax: {}, collection: null, mode: null }
  // The variable's name replaces only the value that equals the layer's own size, 16px. The 48px
  // of the "9" stays a number, and the copied text contains no variable name. The line height is
  // listed once because both styles share it, but its share differs: 24 / 16 = 150% and 24 / 48 =
  // 50%.
  const rows = typographyRows(input(node, { variables: { FONT_SIZE: variable } }))
  expect(rows.map(({ value, detail, copy }) => [value, detail, copy])).toEqual([
    ['Inter', undefined, 'Inter'],
    ['400, 700', 'Regular, Bold', '400, 700'],
    ['Body, 48px', undefined, '16px, 48px'],
    ['24px', '150%, 50%', '24px'],
    ['0px', undefined, '0px'],
  ])
  expect(fillAndStrokeGroups(input(node))[0]!.rows.map(({ value }) => value)).toEqual(['#000000', '#ff0000'])
})

test('a shadow without a colour is a transparent black', () => {
  // The missing offset and spread count as 0. The default alpha of 0.25 makes the colour use the
  // rgba form instead of a hex code.
  expect(effectRows({ guid: '1:1', effects: [{ type: 'DROP_SHADOW', radius: 4 }] })[0]!.copy).toBe(
    '0px 0px 4px 0px rgba(0, 0, 0, 0.25)',
  )
})
