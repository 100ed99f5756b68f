/*
 * Checks the CSS that is written for design layers, from whole sections down to single paints,
 * colours and grid tracks. Most section tests describe a layer as a plain object, let `input` fill
 * in the surroundings, and compare what `written` returns: the lines of code, keyed by section
 * name. Tests about hints call `generateCssCode` directly, because `written` keeps just the code.
 * The later tests skip the sections and pass paints, matrices or names straight to the helpers.
 * The shared colours, stops and sizes are constants that no test changes, so the tests don't
 * depend on their order.
 */
import { describe, expect, test } from 'vitest'
import type { EngineNodeChange, EnginePaint } from '../schema/index.ts'
import {
  aspectRatioFraction,
  cornerRadiiOf,
  cssGridAutoRows,
  cssGridTemplate,
  layerTypeLabel,
  rotationAndMirror,
  sizingModesOf,
} from './box.ts'
import { cssVariableName, splitAtVariables } from './code-variables.ts'
import { createSvgSection, formatDeclarations, generateCssCode } from './css.ts'
import { backgroundCss, gradientHandles } from './css-paints.ts'
import type { BoundVariable, InspectInput } from './inspection.ts'
import { formatCssColor } from './paints.ts'

/**
 * The node's own size replaces the default of 100 × 50, since it is spread later. Many expected
 * numbers below rest on that default. Keys in `more` replace whole entries, so passing `variables`
 * doesn't merge with the empty object.
 */
const input = (node: EngineNodeChange, more: Partial<InspectInput> = {}): InspectInput => ({
  node: { size: { x: 100, y: 50 }, ...node },
  parentStackMode: null,
  parent: null,
  childrenFill: false,
  variables: {},
  styles: {},
  ...more,
})
/**
 * Without `codeSyntax`, the CSS name is derived from the variable's name, as "Colors/Ink" becomes
 * --Colors-Ink.
 */
const variable = (name: string, codeSyntax = {}): BoundVariable => ({
  name,
  codeSyntax,
  collection: null,
  mode: null,
})
/**
 * Sections without declarations are missing from the result, so reading one gives undefined, not
 * an empty list. Two sections with the same name would leave the later one.
 */
const written = (node: EngineNodeChange, more?: Partial<InspectInput>) =>
  Object.fromEntries(
    generateCssCode(input(node, more)).map(({ name, lines }) => [name, lines.map((l) => l.code)]),
  )

/**
 * Arguments go row by row, with the offsets m02 and m12 at the end of each row. CSS `matrix()`
 * goes column by column, so the same numbers appear in another order in the expected code.
 */
const matrix = (m00: number, m01: number, m02: number, m10: number, m11: number, m12: number) => ({
  m00,
  m01,
  m02,
  m10,
  m11,
  m12,
})
const black = { r: 0, g: 0, b: 0, a: 1 }
const white = { r: 1, g: 1, b: 1, a: 1 }
const solid = (color = black, more: EnginePaint = {}): EnginePaint => ({ type: 'SOLID', color, ...more })
const stops = [
  { color: black, position: 0 },
  { color: white, position: 1 },
]

describe('sections', () => {
  test("a frame in a row doesn't shrink below its contents, even if it clips them", () => {
    // `as const` keeps the literal type, which a plain string constant inside an object would need
    // to fit the schema.
    const hugging = 'RESIZE_TO_FIT_WITH_IMPLICIT_SIZE' as const
    const frame: EngineNodeChange = { type: 'FRAME', stackMode: 'HORIZONTAL', stackPrimarySizing: hugging }
    // A flex item that clips its contents has an automatic minimum size of zero, so the browser
    // may shrink it below them. `flex: none` prevents that. With `frameMaskDisabled` the frame
    // doesn't clip, and its contents already set the minimum.
    const layout = (node: EngineNodeChange) => written(node, { parentStackMode: 'HORIZONTAL' }).Layout
    expect(layout(frame)).toContain('flex: none;')
    expect(layout({ ...frame, frameMaskDisabled: true })).not.toContain('flex: none;')
  })

  test('writes a row with a variable, a rounded corner and an effect style', () => {
    const row: EngineNodeChange = {
      type: 'FRAME',
      stackMode: 'HORIZONTAL',
      stackPrimarySizing: 'FIXED',
      stackSpacing: 8,
      stackCounterAlignItems: 'CENTER',
      stackHorizontalPadding: 16,
      stackVerticalPadding: 4,
      fillPaints: [solid(), solid({ r: 1, g: 0, b: 0, a: 1 }, { opacity: 0.5 })],
      cornerRadius: 6,
      effects: [
        { type: 'DROP_SHADOW', offset: { x: 0, y: 2 }, radius: 4, color: { ...black, a: 0.2 } },
        { type: 'BACKGROUND_BLUR', radius: 10 },
      ],
    }
    // Paints are listed from bottom to top, but CSS backgrounds from top to bottom, so the
    // half-transparent red comes first. It is written as a gradient of one colour because CSS
    // accepts a plain colour just in the last background. The web syntax of the gap variable is
    // used as it stands, without the fallback that --Colors-Ink gets. The blur radius of 10
    // becomes 5px, and the comment end inside the style's name is broken up so that it can't close
    // the comment early.
    expect(
      written(row, {
        variables: {
          'fillPaints[0].color': variable('Colors/Ink'),
          STACK_SPACING: variable('gap', { WEB: 'var(--g)' }),
        },
        styles: { effect: 'Raised */ high' },
      }),
    ).toEqual({
      Layout: [
        'display: flex;',
        'width: 100px;',
        'height: 50px;',
        'padding: 4px 16px;',
        'align-items: center;',
        'gap: var(--g);',
      ],
      Other: ['box-sizing: border-box;', 'overflow: hidden;'],
      Style: [
        'border-radius: 6px;',
        'background: linear-gradient(0deg, rgba(255, 0, 0, 0.50) 0%, rgba(255, 0, 0, 0.50) 100%), var(--Colors-Ink, #000);',
        '',
        '/* Raised * / high */',
        'box-shadow: 0px 2px 4px 0px rgba(0, 0, 0, 0.20);',
        'backdrop-filter: blur(5px);',
      ],
    })
  })

  test('a rotated layer keeps its centre', () => {
    // CSS turns a layer around its centre, so the offsets must place the unturned box around the
    // same point. The centre (50, 25) lands at x = 60 - 25 = 35 and y = 50 + 10 = 60. Taking off
    // half the size gives left = 35 - 50 = -15 and top = 60 - 25 = 35.
    const turned = { type: 'ROUNDED_RECTANGLE', transform: matrix(0, -1, 60, 1, 0, 10) } as const
    expect(written(turned, { parent: { type: 'FRAME' } }).Position).toEqual([
      'position: absolute;',
      'left: -15px;',
      'top: 35px;',
      'transform: rotate(90deg);',
    ])
    // In a stack, the parent's layout places the layer, so the offsets go and the rotation stays.
    expect(written(turned, { parent: { type: 'FRAME' }, parentStackMode: 'VERTICAL' }).Position).toEqual([
      'transform: rotate(90deg);',
    ])
  })

  test.each([
    ['MIN', ['left: 30px;'], 'width: 100px;'],
    ['MAX', ['right: 270px;'], 'width: 100px;'],
    ['CENTER', ['left: calc(50% - 170px);'], 'width: 100px;'],
    ['STRETCH', ['left: 30px;', 'right: 270px;'], undefined],
    ['SCALE', ['left: 7.5%;'], 'width: 25%;'],
  ] as const)(
    'a layer tied to its parent by %s stays so at any width',
    (horizontalConstraint, edges, width) => {
      // The layer is 100 wide and starts at 30 in a parent 400 wide. That leaves 400 - 30 - 100 =
      // 270 on the right. From the middle, its left edge is at 30 - 200 = -170. As shares of the
      // parent, 30 is 7.5% and 100 is 25%.
      const tied = { type: 'ROUNDED_RECTANGLE', transform: matrix(1, 0, 30, 0, 1, 10) } as const
      const parent = { type: 'FRAME', size: { x: 400, y: 300 } } as const
      const { Layout, Position } = written({ ...tied, horizontalConstraint }, { parent })
      expect(Position).toEqual(['position: absolute;', ...edges, 'top: 10px;'])
      // With STRETCH, both edges determine the width. `find` then returns undefined, which is what
      // the table expects.
      expect(Layout.find((line) => line.startsWith('width'))).toBe(width)
      // The size of a group depends on its children, so they can't depend on it.
      const inGroup = written({ ...tied, horizontalConstraint }, { parent: { ...parent, type: 'GROUP' } })
      expect(inGroup.Position).toContain('left: 30px;')
    },
  )

  test('writes skewed layers as a matrix, and empty frames with a fixed size', () => {
    // The skew of 0.4 is m01, the second number here but the third in CSS.
    const skewed = { type: 'ROUNDED_RECTANGLE', transform: matrix(1, 0.4, 0, 0, 1, 0) } as const
    expect(written(skewed).Position).toEqual(['transform: matrix(1, 0, 0.4, 1, 0, 0);'])
    // A hugging frame takes its size from its children. With none it would collapse, so the fixed
    // 100px is written if `isEmpty` is set.
    const slot: EngineNodeChange = {
      type: 'FRAME',
      stackMode: 'HORIZONTAL',
      stackPrimarySizing: 'RESIZE_TO_FIT_WITH_IMPLICIT_SIZE',
    }
    const row = { parentStackMode: 'HORIZONTAL' }
    expect(written(slot, { ...row, isEmpty: true }).Layout).toContain('width: 100px;')
    expect(written(slot, row).Layout).not.toContain('width: 100px;')
  })

  test('uses z-index if the first layer of a row is on top', () => {
    const row: EngineNodeChange = { type: 'FRAME', stackMode: 'HORIZONTAL', stackSpacing: -8 }
    // The `Other` section is missing when it has no lines, hence the fallback to an empty list.
    // The value of `after` comes out as the z-index.
    const order = (parent: EngineNodeChange) =>
      written({ type: 'ELLIPSE' }, { parent, parentStackMode: 'HORIZONTAL', after: 2 }).Other ?? []
    expect(order({ ...row, stackReverseZIndex: true })).toContain('z-index: 2;')
    expect(order(row)).not.toContain('z-index: 2;')
    // Isolation gives the row its own stacking context, so the z-index values of its children
    // don't compete with layers outside it.
    expect(written({ ...row, stackReverseZIndex: true }).Other).toContain('isolation: isolate;')
  })

  test('truncates text with an ellipsis, also if it is right-aligned', () => {
    const text: EngineNodeChange = {
      type: 'TEXT',
      size: { x: 100, y: 20 },
      textAutoResize: 'NONE',
      textTruncation: 'ENDING',
      textData: { characters: 'Some words' },
    }
    // Joins the lines of all sections, so the checks hold wherever a declaration is placed.
    const lines = (more: EngineNodeChange) => Object.values(written({ ...text, ...more })).flat()
    expect(lines({})).toEqual(expect.arrayContaining(['-webkit-line-clamp: 1;', 'overflow-wrap: anywhere;']))
    // Right-aligned text takes the other way to truncate: no wrapping and `text-overflow`, in
    // place of the `-webkit-box` that line clamping needs.
    const right = lines({ textAlignHorizontal: 'RIGHT' })
    expect(right).toEqual(expect.arrayContaining(['white-space: nowrap;', 'text-overflow: ellipsis;']))
    expect(right).not.toContain('display: -webkit-box;')
  })

  test('writes a text, its style and parts that are styled differently', () => {
    // The 21 style IDs match the 21 characters one to one. ID 3 covers "loud" and "LOUDER", and ID
    // 4 covers just the spaces on both sides of "and".
    const text: EngineNodeChange = {
      type: 'TEXT',
      textAutoResize: 'WIDTH_AND_HEIGHT',
      fontName: { family: 'Open Sans', style: 'Semi Bold Italic', postscript: '' },
      fontSize: 16,
      lineHeight: { value: 1.5, units: 'RAW' },
      fillPaints: [solid(white, { visible: false }), solid()],
      textData: {
        characters: 'plain loud and LOUDER',
        characterStyleIDs: [...Array(6).fill(0), ...Array(4).fill(3), 4, 0, 0, 0, 4, ...Array(6).fill(3)],
        styleOverrideTable: [
          { styleID: 3, fontSize: 20, lineHeight: { value: 24, units: 'PIXELS' } },
          { styleID: 4, fontSize: 99 },
        ],
      },
    }
    // The index in `fillPaints[1]` counts the hidden paint before it, so indexes must be taken
    // before invisible paints are dropped.
    const sections = written(text, {
      styles: { text: 'Body' },
      variables: { 'fillPaints[1].color': variable('ink'), FONT_SIZE: variable('size') },
    })
    // Style 4 gets no section, as it applies to spaces alone. "LOUDER" shares the style of "loud"
    // and adds no second section, and the section is named after the first text that has the
    // style.
    expect(Object.keys(sections)).toEqual(['Layout', 'Typography', 'loud'])
    // The raw line height of 1.5 is written as 150%, with the pixels beside it: 1.5 × 16 = 24.
    // Weight 600 and the italics are read from the name of the font style.
    expect(sections.Typography).toEqual([
      'color: var(--ink, #000);',
      '',
      '/* Body */',
      'font-family: "Open Sans";',
      'font-size: var(--size, 16px);',
      'font-style: italic;',
      'font-weight: 600;',
      'line-height: 150%; /* 24px */',
      'letter-spacing: 0px;',
    ])
    // Here pixels are given and the percentage is derived from the run's own font size: 24 / 20 =
    // 120%.
    expect(sections.loud).toContain('line-height: 24px; /* 120% */')
    // The run has the colour as a plain value, without the variable that the layer's own section
    // refers to.
    expect(sections.loud[0]).toBe('color: #000;')
  })

  test('writes font features and decorations', () => {
    // KERN is both on and off, and off wins. TNUM is covered by `font-variant-numeric`, so it must
    // not be repeated in the feature settings.
    const { Typography } = written({
      type: 'TEXT',
      toggledOnOTFeatures: ['KERN', 'TNUM', 'SS01'],
      toggledOffOTFeatures: ['KERN', 'LIGA'],
      fontVariantNumericSpacing: 'TABULAR',
      textDecoration: 'UNDERLINE',
      textUnderlineOffset: { value: 3, units: 'PIXELS' },
      textCase: 'TITLE',
      fillPaints: [{ type: 'GRADIENT_LINEAR', stops }, solid()],
    })
    // No font size is given, and the 25% beside the underline offset shows the size that is
    // assumed: 3px is a quarter of 12px.
    expect(Typography).toEqual(
      expect.arrayContaining([
        'font-kerning: none;',
        'font-variant-numeric: tabular-nums;',
        "font-feature-settings: 'ss01' on, 'liga' off;",
        'line-height: normal;',
        'text-decoration-thickness: auto;',
        'text-underline-offset: 3px; /* 25% */',
        'text-transform: capitalize;',
      ]),
    )
    // Joining makes this a search within the text. On the list itself, `toContain` would look for
    // a whole line equal to the property name and pass without proving anything.
    expect(Typography.join()).not.toContain('text-decoration-color')
  })

  test('writes the name of a style above its declarations', () => {
    // Shadow and effect parts share the effect style, so its name appears once, above the first of
    // them. The colour has no part and stays above the comment, separated by an empty line.
    const lines = formatDeclarations(
      [
        { property: 'color', value: 'a' },
        { property: 'filter', value: 'b', part: 'shadow' },
        { property: 'filter', value: 'c', part: 'effect' },
      ],
      { effect: 'Soft' },
    )
    expect(lines.map((line) => line.code)).toEqual([
      'color: a;',
      '',
      '/* Soft */',
      'filter: b;',
      'filter: c;',
    ])
  })

  test.each<[string, string, EngineNodeChange]>([
    [
      'unsupported_fill_look',
      'background',
      { fillPaints: [{ type: 'IMAGE', rotation: 90, imageScaleMode: 'TILE' }] },
    ],
    ['unsupported_fill_look', 'background', { fillPaints: [solid(black, { blendMode: 'MULTIPLY' })] }],
    ['negative_gap', 'gap', { stackMode: 'HORIZONTAL', stackSpacing: -8 }],
  ])('%s is said where CSS falls short', (id, property, node) => {
    // Each hint belongs to the line that it explains, so the line is looked up by its property. If
    // no such line is written, the lookup gives undefined and the comparison fails.
    const lines = generateCssCode(input({ type: 'FRAME', ...node })).flatMap((section) => section.lines)
    expect(lines.find(({ code }) => code.startsWith(`${property}:`))?.hint).toEqual({ id })
  })

  test("uses pseudo-elements for what backgrounds and borders can't express", () => {
    // A background can't be turned or faded on its own, so this picture needs a pseudo-element,
    // and the black fill below it stays in Style.
    const turned = { type: 'IMAGE', rotation: 90, opacity: 0.5 } as const
    const node: EngineNodeChange = {
      type: 'RECTANGLE',
      rectangleCornerRadiiIndependent: true,
      rectangleTopLeftCornerRadius: 8,
      fillPaints: [solid(), turned],
      strokePaints: [gradient('GRADIENT_LINEAR')],
      strokeWeight: 2,
      strokeAlign: 'OUTSIDE',
    }
    const { Style, Picture, Border } = written(node)
    // The picture's box has the swapped size of 50 × 100, which covers the layer once it is
    // turned. To share the centre (50, 25), it starts at left = 50 - 25 = 25 and top = 25 - 50 =
    // -25.
    expect(Style).toEqual(['border-radius: 8px 0px 0px;', 'background: #000;'])
    // A quarter turn clockwise moves the last corner to the position of the first.
    expect(Picture).toEqual([
      '&::before {',
      'content: "";',
      'position: absolute;',
      'z-index: -1;',
      'left: 25px;',
      'top: -25px;',
      'width: 50px;',
      'height: 100px;',
      'border-radius: 0px 0px 0px 8px;',
      'background: url(<path-to-image>) 50% / cover no-repeat;',
      'opacity: 0.5;',
      'transform: rotate(90deg);',
      '}',
    ])
    // Skips the first three lines of the rule. The stroke lies outside, so its box extends 2px
    // beyond the layer on each side, and the rounded corner grows from 8px to 10px. Square corners
    // stay at 0, or the outline would turn round there.
    expect(Border.slice(3, 7)).toEqual([
      'inset: -2px;',
      'padding: 2px;',
      'border-radius: 10px 0px 0px;',
      'background: linear-gradient(90deg, #000 0%, #fff 100%);',
    ])
    // By default, a background image is sized to the area inside the border and repeats beneath
    // it. Starting at the border box makes the gradient span the whole layer.
    const bordered = { ...node, fillPaints: [gradient('GRADIENT_LINEAR')], strokePaints: [solid()] }
    expect(written({ ...bordered, strokeAlign: 'INSIDE' }).Style).toContain('background-origin: border-box;')
    // A frame that clips its contents would clip the pseudo-element too.
    expect(written({ ...node, type: 'FRAME' }).Style[1]).toBe('outline: 2px solid #000;')
  })

  test('writes no border for a divider that is thinner than its strokes', () => {
    const stroke: EngineNodeChange = {
      type: 'RECTANGLE',
      strokePaints: [solid()],
      strokeAlign: 'INSIDE',
    }
    // Borders of 1px at the top and bottom need 2px, and a box can't be smaller than its borders.
    // At a height of 1px, a border would thicken the divider, whereas an inset shadow takes no
    // space. At 2px the borders just fit.
    expect(written({ ...stroke, size: { x: 100, y: 1 } }).Style).toEqual([
      'box-shadow: inset 0px 0px 0px 1px #000;',
    ])
    expect(written({ ...stroke, size: { x: 100, y: 2 } }).Style).toContain('border: 1px solid #000;')
  })

  test.each<[string, EngineNodeChange, string]>([
    ['an ellipse', { type: 'ELLIPSE' }, 'clip-path: ellipse(20px 10px at 10px 30px);'],
    [
      'a card',
      { type: 'ROUNDED_RECTANGLE', cornerRadius: 4 },
      'clip-path: inset(20px 70px 10px -10px round 4px);',
    ],
    [
      'brightness',
      { type: 'ELLIPSE', maskType: 'LUMINANCE' },
      'mask: url(<path-to-mask>) -10px 20px / 40px 20px no-repeat luminance;',
    ],
    ['a drawing', { type: 'STAR' }, 'mask: url(<path-to-mask>) -10px 20px / 40px 20px no-repeat;'],
  ])('a layer shows through %s', (_, shape, css) => {
    // The mask starts at (20, 20) and the layer at (30, 0), so seen from the layer the mask is at
    // (-10, 20). The ellipse has radii 20 and 10, which puts its centre at (10, 30). For the card,
    // the insets are 20 at the top, 100 - 30 = 70 on the right, 50 - 40 = 10 at the bottom and -10
    // on the left.
    const mask = {
      ...shape,
      size: { x: 40, y: 20 },
      transform: matrix(1, 0, 20, 0, 1, 20),
      fillPaints: [solid()],
    }
    const node: EngineNodeChange = { type: 'RECTANGLE', transform: matrix(1, 0, 30, 0, 1, 0) }
    expect(written(node, { mask }).Style).toEqual([css])
    // The layer that serves as a mask isn't drawn itself, but `visibility: hidden` keeps its place
    // in the layout.
    expect(written({ ...mask, mask: true }).Style).toContain('visibility: hidden;')
  })

  test('layers in a grid keep their size unless they fill their cell', () => {
    // Grid items without a fixed size stretch by default in CSS, so the container has to say
    // `start`. A child that grows then asks for `stretch` itself.
    expect(written({ type: 'FRAME', stackMode: 'GRID' }).Layout).toEqual(
      expect.arrayContaining(['justify-items: start;', 'align-items: start;']),
    )
    const filling = written({ type: 'FRAME', stackChildPrimaryGrow: 1 }, { parentStackMode: 'GRID' })
    expect(filling.Layout).toContain('justify-self: stretch;')
  })

  test('hints that an absolutely positioned layer needs a positioned parent', () => {
    // Yields pairs of code and hint ID, leaving out lines without a hint. An exact match therefore
    // also proves that no other line has one.
    const hints = (parentInFlow: boolean) =>
      generateCssCode(input({ type: 'FRAME' }, { parent: { type: 'FRAME' }, parentInFlow }))
        .flatMap(({ lines }) => lines)
        .flatMap(({ code, hint }) => (hint ? [[code, hint.id]] : []))
    expect(hints(true)).toEqual([['position: absolute;', 'parent_not_positioned']])
    expect(hints(false)).toEqual([])
  })

  test('writes vector shapes as SVG', () => {
    // Mixes both kinds of line breaks and stray spaces. The self-closing path and the text that
    // closes on its own line must not deepen the indentation of what follows.
    const markup = '<svg>\r\n <g>\n<path d="M0 0"/>\n<text>a</text>\n</g>\n</svg>'
    const { lines } = createSvgSection(markup, true)
    expect(lines.map((line) => line.indent)).toEqual([0, 1, 2, 2, 1, 0])
    expect(lines[0].hint?.id).toBe('transform_included_in_svg')
    const star: EngineNodeChange = { type: 'STAR', fillPaints: [solid()] }
    expect(Object.keys(written(star, { svg: { markup, transformed: false } }))).toEqual([
      'Layout',
      'Style',
      'SVG',
    ])
    // Vector shapes are coloured with `fill` instead of a background, even when no markup is
    // given.
    expect(written(star).Style).toEqual(['fill: #000;'])
  })
})

const size = { x: 200, y: 100 }
/**
 * Tests further up use this before its definition, which works because their bodies run after the
 * module has loaded. The table below calls it at once, so it must stay above that.
 */
const gradient = (type: EnginePaint['type'], transform?: EnginePaint['transform']): EnginePaint => ({
  type,
  stops,
  transform,
})
// A paint's matrix maps the layer to the paint, both measured from 0 to 1, so the CSS needs the
// inverse. With x' = 2x - 1, the gradient starts at x = 0.5 and ends at 1, hence 50% to 100%. The
// cropped picture shows half its width: it is drawn at 200%, or 400px, and a quarter of that,
// 100px, is cut off on the left. With a scale of 0 there is no inverse, and the picture falls back
// to `cover`.
test.each<[string, EnginePaint, string]>([
  ['left to right', gradient('GRADIENT_LINEAR'), 'linear-gradient(90deg, #000 0%, #fff 100%)'],
  [
    'downwards',
    gradient('GRADIENT_LINEAR', matrix(0, 1, 0, -1, 0, 1)),
    'linear-gradient(180deg, #000 0%, #fff 100%)',
  ],
  [
    'over the right half',
    gradient('GRADIENT_LINEAR', matrix(2, 0, -1, 0, 1, 0)),
    'linear-gradient(90deg, #000 50%, #fff 100%)',
  ],
  ['round', gradient('GRADIENT_RADIAL'), 'radial-gradient(50% 50% at 50% 50%, #000 0%, #fff 100%)'],
  [
    'a flat ellipse, a quarter turned',
    gradient('GRADIENT_RADIAL', matrix(0, 2, -0.5, -1, 0, 1)),
    'radial-gradient(50% 25% at 50% 50%, #000 0%, #fff 100%)',
  ],
  [
    'from red to clear blue, which browsers would leave red',
    {
      type: 'GRADIENT_LINEAR',
      stops: [
        { position: 0, color: { r: 1, g: 0, b: 0, a: 1 } },
        { position: 1, color: { r: 0, g: 0, b: 1, a: 0 } },
      ],
    },
    'linear-gradient(90deg, #f00 0%, rgba(191, 0, 64, 0.75) 25%, rgba(128, 0, 128, 0.50) 50%, rgba(64, 0, 191, 0.25) 75%, rgba(0, 0, 255, 0.00) 100%)',
  ],
  ['a picture', { type: 'IMAGE' }, 'url(<path-to-image>) lightgray 50% / cover no-repeat'],
  [
    'a cropped picture',
    { type: 'IMAGE', imageScaleMode: 'STRETCH', transform: matrix(0.5, 0, 0.25, 0, 1, 0) },
    'url(<path-to-image>) lightgray -100px 0px / 200% 100% no-repeat',
  ],
  [
    'a picture squashed to a line',
    { type: 'IMAGE', imageScaleMode: 'STRETCH', transform: matrix(0, 0, 0, 0, 1, 0) },
    'url(<path-to-image>) lightgray 50% / cover no-repeat',
  ],
])('background: %s', (_, paint, css) => {
  expect(backgroundCss(paint, { variables: {} }, 0, size, false)).toBe(css)
})

// Transparent ends are otherwise approximated by extra stops with computed colours. Such colours
// wouldn't follow the variable when it changes, so the two given stops are kept as they are.
test.each<[string, Partial<EnginePaint>, string]>([
  ['plainly', {}, '90deg, var(--Ink, #f00) 0%, rgba(0, 0, 255, 0.00) 100%'],
  [
    'in a space of its own',
    { interpolationColorSpace: 'OKLCH', interpolationHueMethod: 'LONGER' },
    '90deg in oklch longer hue, var(--Ink, #f00) 0%, rgba(0, 0, 255, 0.00) 100%',
  ],
])('a gradient from a variable has no fixed colours beside it, mixed %s', (_, more, css) => {
  const stops = [
    { position: 0, color: { r: 1, g: 0, b: 0, a: 1 } },
    { position: 1, color: { r: 0, g: 0, b: 1, a: 0 } },
  ]
  // The paint index in this key has to match the third argument of `backgroundCss`, which is 0
  // below.
  const variables = { 'fillPaints[0].stops[0].color': variable('Ink') }
  expect(backgroundCss({ type: 'GRADIENT_LINEAR', stops, ...more }, { variables }, 0, size, false)).toBe(
    `linear-gradient(${css})`,
  )
})

test('an angular gradient is stretched with its layer, and reversed if mirrored', () => {
  const css = (layer: typeof size, transform?: EnginePaint['transform']) =>
    backgroundCss(gradient('GRADIENT_ANGULAR', transform), { variables: {} }, 0, layer, false)
  const square = { x: 100, y: 100 }
  expect(css(square)).toBe('conic-gradient(from 90deg at 50% 50%, #000 0%, #fff 100%)')
  // This matrix flips the paint vertically, so its colours run anticlockwise. A conic gradient
  // runs clockwise, so the order of the stops is reversed instead.
  expect(css(square, matrix(1, 0, 0, 0, -1, 1))).toBe(
    'conic-gradient(from 90deg at 50% 50%, #fff 0%, #000 100%)',
  )
  // The colour at an eighth of the turn appears in the corner. On a wide layer, the angle to the corner is smaller.
  expect(css(size)).toContain('#202020 7.379%')
})

test('writes backgrounds above other ones', () => {
  // The last argument says that other backgrounds lie below. A plain colour must then be a
  // gradient, and the picture loses its light grey, which would hide them.
  const top = (paint: EnginePaint) => backgroundCss(paint, { variables: {} }, 0, size, true)
  expect(top(solid())).toBe('linear-gradient(0deg, #000 0%, #000 100%)')
  expect(top({ type: 'IMAGE' })).toBe('url(<path-to-image>) 50% / cover no-repeat')
  expect(top({ type: 'VIDEO' })).toBeNull()
  // The two rows are equal, so the determinant is 0 and the matrix can't be inverted to find the
  // handles.
  expect(gradientHandles({ transform: matrix(1, 1, 0, 1, 1, 0) })).toBeNull()
})

test('the shadow of a transparent image has the shape of its visible parts', () => {
  const effects = [{ type: 'DROP_SHADOW' as const, radius: 8, offset: { x: 0, y: 4 } }]
  // The two hashes differ in one byte, which decides between a filter that follows the picture's
  // visible pixels and a shadow of the whole box. The same radius of 8 is written as 4px in the
  // filter and 8px in the box shadow.
  const style = (thumbHash: number[]) =>
    written({ type: 'ROUNDED_RECTANGLE', fillPaints: [{ type: 'IMAGE', thumbHash }], effects }).Style.join(
      ' ',
    )
  expect(style([0, 0, 0x80, 0, 0])).toContain('filter: drop-shadow(0px 4px 4px')
  expect(style([0, 0, 0, 0, 0])).toContain('box-shadow: 0px 4px 8px')
})

test('formats colours, names and ratios', () => {
  // Channels become two hexadecimal digits each, 336699 here, and shorten to three when both
  // digits of each pair are equal. Values outside 0 to 1 are clamped, as the third case shows.
  expect(formatCssColor({ r: 0.2, g: 0.4, b: 0.6, a: 1 })).toBe('#369')
  expect(formatCssColor({ ...black, a: 0.5 })).toBe('rgba(0, 0, 0, 0.50)')
  expect(formatCssColor({ r: 1.2, g: -0.1, b: 0, a: 1 })).toBe('#f00')
  // A name with nothing usable still has to give a valid variable, hence --unnamed. The name with
  // "ü" comes out in lower case, while the plain one keeps its capitals.
  expect(['Colors/Primary 500', 'Farbe/Grün 500', '★'].map(cssVariableName)).toEqual([
    '--Colors-Primary-500',
    '--farbe-grün-500',
    '--unnamed',
  ])
  expect(splitAtVariables('color: var(--text-primary);', 'css')).toEqual([
    { text: 'color: var(' },
    { text: '--text-primary', variable: true },
    { text: ');' },
  ])
  // Empty code gives one empty piece, not an empty list.
  expect(splitAtVariables('', 'css')).toEqual([{ text: '' }])
  expect(splitAtVariables('.fill(Constants.ink)', 'swift')[1]).toEqual({
    text: 'Constants.ink',
    variable: true,
  })
  // Whole numbers are divided by their greatest common divisor: 1440 and 1024 share 32, which
  // leaves 45/32. Fractions are written with two decimals instead.
  expect(
    [
      [1920, 1080],
      [1440, 1024],
      [100, 100],
      [33.3, 10],
    ].map(([x, y]) => aspectRatioFraction(x, y)),
  ).toEqual(['16/9', '45/32', '1/1', '33.30/10.00'])
})

test('computes sizes, corners and rotation', () => {
  const text = { type: 'TEXT', textAutoResize: 'HEIGHT', stackChildPrimaryGrow: 1 } as const
  const within = { parentStackMode: 'HORIZONTAL' }
  expect(sizingModesOf(input(text, within))).toEqual({ width: 'Fill', height: 'Hug' })
  // An absolutely positioned layer takes no part in the stack, so its wish to grow is ignored.
  expect(sizingModesOf(input({ ...text, stackPositioning: 'ABSOLUTE' }, within))).toEqual({
    width: 'Fixed',
    height: 'Hug',
  })
  // The flag for independent corners makes the shared radius of 9 irrelevant, and no single corner
  // has one.
  expect(cornerRadiiOf({ rectangleCornerRadiiIndependent: true, cornerRadius: 9 })).toBeNull()
  // A flip has a negative determinant, which no rotation can produce, so it is reported as a
  // mirror with a rotation of 0.
  expect(rotationAndMirror({ transform: matrix(1, 0, 0, 0, -1, 0) })).toEqual({ rotate: 0, mirror: 'Y' })
  expect(rotationAndMirror({ transform: matrix(-1, 0, 0, 0, 1, 0) })).toEqual({ rotate: 0, mirror: 'X' })
  const flex = (value: number) => ({ sizing: { type: 'FLEX', value } })
  // Equal tracks are folded into `repeat`, but a single one is not.
  expect(
    [[flex(1)], [flex(1), flex(1), flex(1)], [flex(1.5), { sizing: { type: 'HUG', value: 1 } }]].map(
      cssGridTemplate,
    ),
  ).toEqual(['minmax(0,1fr)', 'repeat(3,minmax(0,1fr))', 'minmax(0,1.50fr) auto'])
  const [hug, fixed] = ['HUG', 'FIXED'].map((type) => ({ sizing: { type, value: 40 } }))
  // Rows that hug are what CSS does by default, so nothing is written. Equal rows need one value
  // without `repeat`, because `grid-auto-rows` repeats its pattern by itself.
  expect(
    [
      [hug, hug],
      [flex(1), flex(1)],
      [flex(1), fixed],
    ].map(cssGridAutoRows),
  ).toEqual([null, 'minmax(0,1fr)', 'minmax(0,1fr) 40px'])
  // Both flags are set here, and `resizeToFit` takes precedence.
  expect(layerTypeLabel({ type: 'FRAME', resizeToFit: true, isStateGroup: true })).toBe('Group')
})
