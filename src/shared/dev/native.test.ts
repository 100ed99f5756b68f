/*
 * Renders sample layers as SwiftUI, UIKit, Compose and Android XML and looks for telling fragments
 * in the result. The sample nodes are shared between the tables, and written turns a node into the
 * full text for one language. Later tests call the helpers for escaping, naming, paints and unit
 * conversion directly. The converted units come from one parsed settings object, rem, which mixes
 * valid and invalid entries on purpose of the last test.
 */
import { expect, test } from 'vitest'
import type { EngineNodeChange } from '../schema/index.ts'
import { codeSections, sectionsText } from './code.ts'
import type { CodeLanguage, InspectInput } from './inspection.ts'
import { toAndroidResourceName, toKotlinString, toSwiftString, VariableBindings } from './native.ts'
import { swiftColor, swiftPaintView } from './swiftui.ts'
import {
  convertCssLineUnits,
  convertSwiftUILineUnits,
  DEFAULT_UNITS,
  parseUnitSettings,
  type UnitSettings,
} from './units.ts'

const black = { r: 0, g: 0, b: 0, a: 1 }
/**
 * In hexadecimal these channels are 33, 66 and 99, which is why Compose and XML are expected to
 * contain FF336699.
 */
const blue = { r: 0.2, g: 0.4, b: 0.6, a: 1 }
const stops = [
  { color: black, position: 0 },
  { color: blue, position: 1 },
]
const ink = { name: 'Colors/Ink', codeSyntax: {}, collection: null, mode: null }
/**
 * Keys are the property paths under which a variable is bound. The ink variable has no code name
 * and must become a constant, whereas the gap has one for each platform. The spaces around the
 * Android name are expected to be trimmed.
 */
const variables: InspectInput['variables'] = {
  'fillPaints[0].color': ink,
  'strokePaints[0].color': ink,
  STACK_SPACING: { ...ink, name: 'gap', codeSyntax: { ANDROID: ' Space.s ', iOS: 'Space.small' } },
}
/**
 * Renders the node as a layer without a parent. The same variables are passed for each node, so a
 * first fill can come out as a constant's name instead of its colour.
 */
const written = (node: EngineNodeChange, language: CodeLanguage, units?: UnitSettings) =>
  sectionsText(
    codeSections(
      { node, parentStackMode: null, parent: null, childrenFill: false, variables, styles: {} },
      language,
      units,
    ),
  )

/**
 * The transform is a quarter turn, written as 90 degrees or 1.5708 radians depending on the
 * language. The gradient's own transform makes its position equal to y, so it runs from top to
 * bottom. Only the first fill is bound to a variable; the gradient keeps literal colours. The
 * shadow radius of 4 is expected as 2 in UIKit. The accented name must be reduced to plain letters
 * for Android resources.
 */
const button: EngineNodeChange = {
  type: 'FRAME',
  name: 'Ödeme düğmesi',
  size: { x: 120, y: 40 },
  transform: { m00: 0, m01: -1, m02: 60, m10: 1, m11: 0, m12: 10 },
  stackMode: 'HORIZONTAL',
  stackPrimarySizing: 'FIXED',
  stackCounterAlignItems: 'CENTER',
  stackHorizontalPadding: 16,
  cornerRadius: 8,
  fillPaints: [
    { type: 'SOLID', color: blue },
    { type: 'GRADIENT_LINEAR', stops, transform: { m00: 0, m01: 1, m02: 0, m10: -1, m11: 0, m12: 1 } },
  ],
  strokePaints: [{ type: 'SOLID', color: blue }],
  effects: [{ type: 'DROP_SHADOW', radius: 4, offset: { x: 0, y: 2 }, color: { ...black, a: 0.2 } }],
}
/**
 * The text holds quotes, a line break and a dollar sign, which Kotlin must escape as well because
 * it starts a template. Letter spacing of 2% at size 16 is 0.32 points in SwiftUI, but 0.02 in
 * XML, where the unit is the em.
 */
const label: EngineNodeChange = {
  type: 'TEXT',
  name: 'Total',
  size: { x: 80, y: 24 },
  textData: { characters: 'Pay "$5"\nsize: 12' },
  fontName: { family: 'Open Sans', style: 'Bold Italic', postscript: '' },
  fontSize: 16,
  lineHeight: { value: 24, units: 'PIXELS' },
  letterSpacing: { value: 2, units: 'PERCENT' },
  textAlignHorizontal: 'JUSTIFIED',
}

/**
 * At 80 by 40 UIKit needs an elliptical mask, while the 40 by 40 copy in the cases above the table
 * is expected to use a corner radius of 20, half its side.
 */
const oval: EngineNodeChange = {
  type: 'ELLIPSE',
  size: { x: 80, y: 40 },
  fillPaints: [{ type: 'SOLID', color: blue }],
}
/**
 * Half a ring is expected as an exported image rather than drawn code. The quarter turn makes the
 * area it covers 40 by 80, so width and height of the image swap compared with the node's size.
 */
const ring: EngineNodeChange = {
  ...oval,
  name: 'Half ring',
  transform: { m00: 0, m01: -1, m02: 40, m10: 1, m11: 0, m12: 0 },
  arcData: { startingAngle: 0, endingAngle: Math.PI, innerRadius: 0.5 },
}
/**
 * The box is fixed and larger than its text, so both alignments have to show in the code. Upper
 * case is applied by a call, which leaves the characters as they were typed.
 */
const middle: EngineNodeChange = {
  type: 'TEXT',
  size: { x: 200, y: 100 },
  textData: { characters: 'Paper cloud' },
  textCase: 'UPPER',
  textAutoResize: 'NONE',
  textAlignHorizontal: 'CENTER',
  textAlignVertical: 'CENTER',
  textTruncation: 'ENDING',
  maxLines: 2,
}
/**
 * No stroke weight is set, and a width of 1 is expected. A UIKit layer border takes a single
 * colour, so the gradient stroke is reduced to black there, the colour of its first stop.
 */
const rimmed: EngineNodeChange = {
  type: 'ROUNDED_RECTANGLE',
  size: { x: 80, y: 40 },
  cornerRadius: 6,
  fillPaints: [
    { type: 'SOLID', color: blue },
    { type: 'SOLID', color: blue, blendMode: 'COLOR_BURN' },
  ],
  strokePaints: [{ type: 'GRADIENT_LINEAR', stops }],
}
/** Cases in which a missing property would be clearly visible. */
const drawnCases = (): [CodeLanguage, EngineNodeChange, string[]][] => [
  ['uikit', button, ['layer1.cornerRadius = 8', 'layer2.cornerRadius = 8', 'view.layer.cornerRadius = 8']],
  ['uikit', oval, ['UIBezierPath(ovalIn: view.bounds).cgPath\nlayer0.mask = layer0Mask']],
  ['uikit', { ...oval, size: { x: 40, y: 40 } }, ['layer0.cornerRadius = 20']],
  ['uikit', ring, ['layer0.contents = UIImage(named: "Half ring")']],
  ['uikit', middle, ['string: "Paper cloud".uppercased()', 'view.numberOfLines = 2']],
  ['uikit', rimmed, ['view.layer.borderColor = UIColor(red: 0, green: 0, blue: 0, alpha: 1).cgColor']],
  ['swiftui', ring, ['Image("PATH_TO_IMAGE")', '.frame(width: 40, height: 80)']],
  [
    'swiftui',
    { ...oval, type: 'RECTANGLE', fillPaints: [{ type: 'IMAGE', rotation: 90 }] },
    ['.frame(width: 40, height: 80)\n', '.rotationEffect(.degrees(90))\n      .frame(width: 80, height: 40)'],
  ],
  ['swiftui', middle, ['.frame(width: 200, height: 100, alignment: .center)', '.lineLimit(2)']],
  [
    'swiftui',
    rimmed,
    ['.strokeBorder(\n        LinearGradient(', '),\n        lineWidth: 1\n', '.blendMode(.colorBurn)'],
  ],
  ['compose', ring, ['painterResource(id = R.drawable.half_ring)', '.width(40.dp)\n    .height(80.dp)']],
  ['compose', oval, ['addOval(Rect(Offset.Zero, size))']],
  ['compose', middle, ['"Paper cloud".uppercase()', 'maxLines = 2,', 'Alignment.CenterVertically']],
  ['compose', rimmed, ['.border(width = 1.dp, brush = Brush.horizontalGradient(']],
  [
    'xml',
    middle,
    ['android:gravity="center_horizontal|center_vertical"', 'android:maxLines="2"', 'textAllCaps'],
  ],
]

// Each row gives a language, a node and the fragments to find. Fragments keep a row independent of
// the surrounding code, so unrelated output can change without breaking it.
test.each<[CodeLanguage, EngineNodeChange, string[]]>([
  [
    'swiftui',
    button,
    [
      'HStack(alignment: .center, spacing: Space.small) {',
      '.frame(width: 120, height: 40, alignment: .leading)',
      'endPoint: UnitPoint(x: 0.5, y: 1)',
      '.background(Constants.colorsInk)',
      '.rotationEffect(Angle(degrees: 90))',
      'static let colorsInk: Color = Color(red: 0.2, green: 0.4, blue: 0.6)',
    ],
  ],
  ['swiftui', label, [String.raw`Text("Pay \"$5\"\nsize: 12")`, '.weight(.bold))', '.kerning(0.32)']],
  [
    'compose',
    button,
    [
      'Arrangement.spacedBy(Space.s, Alignment.Start)',
      '.background(color = Variables.colorsInk, shape = RoundedCornerShape(size = 8.dp))',
      'Brush.verticalGradient(0f to Color(0xFF000000), 1f to Color(0xFF336699))',
      'val colorsInk: Color = Color(0xFF336699)',
    ],
  ],
  ['compose', label, [String.raw`text = "Pay \"\$5\"\nsize: 12",`, 'lineHeight = 24.sp,']],
  [
    'uikit',
    button,
    [
      'layer0.shadowOpacity = 0.2\nlayer0.shadowRadius = 2',
      'layer2.startPoint = CGPoint(x: 0.5, y: 0)',
      'view.transform = CGAffineTransform(rotationAngle: 1.5708)',
    ],
  ],
  [
    'uikit',
    label,
    [
      'UIColor(red: 0, green: 0, blue: 0, alpha: 1)',
      'UIFont(name: "OpenSans-BoldItalic", size: 16)',
      'view.textAlignment = .justified',
    ],
  ],
  [
    'xml',
    button,
    [
      'android:id="@+id/odeme_dugmesi"',
      'android:rotation="90"',
      'android:background="@drawable/odeme_dugmesi" />',
    ],
  ],
  [
    'xml',
    label,
    [
      'android:gravity="left|top" />',
      '<item name="android:letterSpacing">0.02</item>',
      '<item name="android:textStyle">bold|italic</item>',
    ],
  ],
  ...drawnCases(),
])('%s', (language, node, expected) => {
  // The parts may occur in any order. A part that contains a line break also pins down that its
  // lines follow one another.
  const code = written(node, language)
  for (const part of expected) expect(code).toContain(part)
})

const red = { r: 1, g: 0, b: 0, a: 1 }
// The last paint in a list lies on top. Blue is the expected colour in each row: first because it
// is topmost, then because the red above it is hidden, almost transparent or merely blended in.
test.each<[string, EngineNodeChange['fillPaints']]>([
  ['the topmost', [{ color: red }, { color: blue }]],
  ['the one below a hidden one', [{ color: blue }, { color: red, visible: false }]],
  ['the one below a faint tint', [{ color: blue }, { color: red, opacity: 0.1 }]],
  ['the one below a transparent colour', [{ color: blue }, { color: { ...red, a: 0.1 } }]],
  ['the one below a multiplied one', [{ color: blue }, { color: red, blendMode: 'MULTIPLY' }]],
])('writes one of several colours of a text or stroke: %s', (_, colors) => {
  const paints = colors!.map((paint) => ({ type: 'SOLID' as const, ...paint }))
  const text = { ...label, fillPaints: paints }
  // The fills are emptied so that the colour found can only come from the stroke.
  const frame = { ...rimmed, fillPaints: [], strokePaints: paints }
  // Without variables the colours are written as literals, which makes them comparable across
  // languages.
  const input = { parentStackMode: null, parent: null, childrenFill: false, variables: {}, styles: {} }
  const cases: [CodeLanguage, EngineNodeChange, string][] = [
    ['uikit', text, 'view.textColor = UIColor(red: 0.2, green: 0.4, blue: 0.6, alpha: 1)'],
    ['uikit', frame, 'borderColor = UIColor(red: 0.2, green: 0.4, blue: 0.6, alpha: 1)'],
    ['swiftui', text, 'Color(red: 0.2, green: 0.4, blue: 0.6)'],
    ['swiftui', frame, '.strokeBorder(Color(red: 0.2, green: 0.4, blue: 0.6), lineWidth: 1)'],
    ['compose', text, ' color = Color(0xFF336699),'],
    ['compose', frame, '.border(width = 1.dp, color = Color(0xFF336699)'],
    ['xml', text, '<item name="android:textColor">#FF336699</item>'],
  ]
  for (const [language, node, code] of cases)
    expect(sectionsText(codeSections({ ...input, node }, language))).toContain(code)
})

test('lists each constant once, and uses CSS for an unknown language', () => {
  // The fill and the stroke are both bound to the ink variable, yet VariableBindings adds a
  // constant only if its name isn't in the list yet.
  expect(written(button, 'swiftui').match(/static let/g)).toHaveLength(1)
  // The cast lets a language through that the type forbids, as a stored setting might hold one.
  expect(written(button, 'other' as CodeLanguage)).toBe(written(button, 'css'))
  // A text layer without any data must still give valid Swift, where an empty dictionary is
  // written [:] and not [].
  expect(written({ type: 'TEXT' }, 'uikit')).toContain('attributes: [:])')
})

test('escapes special characters in strings and names', () => {
  // The doubled backslash keeps the bracket from starting an interpolation. Swift writes a control
  // character with as many hex digits as it needs, Kotlin with exactly four.
  expect(toSwiftString('a\\(b)\u2028\u0007')).toBe(String.raw`"a\\(b)\u{2028}\u{7}"`)
  expect(toKotlinString('$x\u0007')).toBe(String.raw`"\$x\u0007"`)
  // An empty name and one without usable characters both fall back to "layer"; a leading digit
  // only gets a prefix.
  expect(['', '404 page', '★'].map(toAndroidResourceName)).toEqual(['layer', 'layer_404_page', 'layer'])
  // One name is a reserved word and the other starts with a digit, so both constants get an
  // underscore. No variable is bound to C, which leaves its literal.
  const named = new VariableBindings(
    { variables: { A: { ...ink, name: 'default' }, B: { ...ink, name: '8 px' } } },
    'iOS',
  )
  expect([
    named.variableOrLiteral('A', 'CGFloat', '1'),
    named.variableOrLiteral('B', 'CGFloat', '8'),
    named.variableOrLiteral('C', '', '9'),
  ]).toEqual(['Constants._default', 'Constants._8Px', '9'])
  // A channel this close to 0 has to count as 0, or the short name for black would be missed.
  expect([swiftColor({ ...black, r: 0.000001 }), swiftColor(black, 0.5)]).toEqual([
    '.black',
    '.black.opacity(0.5)',
  ])
  // A matrix of zeros has no inverse, so the direction of the gradient can't be derived from it.
  // The expected start is the middle of the left edge.
  const flat = { m00: 0, m01: 0, m02: 0, m10: 0, m11: 0, m12: 0 }
  const lines = swiftPaintView(
    { type: 'GRADIENT_LINEAR', stops, transform: flat },
    0,
    { x: 1, y: 1 },
    named,
    0,
  )!
  expect(lines.map(({ code }) => code)).toContain('startPoint: UnitPoint(x: 0, y: 0.5),')
  expect(swiftPaintView({ type: 'VIDEO' }, 0, { x: 1, y: 1 }, named, 0)).toBeNull()
})

/**
 * The unknown SwiftUI unit and the negative XML scale are replaced one by one, while the valid
 * entries beside them are kept.
 */
const rem = parseUnitSettings(
  '{"unit":{"css":"rem","swiftui":"ell"},"rootFontSize":16,"scale":{"swiftui":2,"xml":-1}}',
)
// Divides by the root size of 16, so 24px becomes 1.5rem. The 8px inside a variable's name is no
// length and stays, and so do the lengths of a shadow.
test.each([
  ['font-size: 24px;', 'font-size: 1.5rem;'],
  ['letter-spacing: -8px; /* 0px */', 'letter-spacing: -0.5rem; /* 0rem */'],
  ['gap: var(--gap-8px, 8px);', 'gap: var(--gap-8px, 0.5rem);'],
  ['box-shadow: 0px 2px;', 'box-shadow: 0px 2px;'],
])('%s in rem', (code, converted) => {
  expect(convertCssLineUnits(code, rem)).toBe(converted)
  expect(convertCssLineUnits(code, DEFAULT_UNITS)).toBe(code)
})
// A scale of 2 halves lengths, so 24.5 becomes 12.25. Numbers in quoted text, unit points and
// scale factors aren't lengths and must survive unchanged.
test.each([
  ['.cornerRadius(12)', '.cornerRadius(6)'],
  ['.clipShape(RoundedRectangle(cornerRadius: 12))', '.clipShape(RoundedRectangle(cornerRadius: 6))'],
  ['Grid(horizontalSpacing: 8, verticalSpacing: 5) {', 'Grid(horizontalSpacing: 4, verticalSpacing: 2.5) {'],
  ['.padding(.top, 16)', '.padding(.top, 8)'],
  ['.frame(width: 100, height: 24.5, alignment: .top)', '.frame(width: 50, height: 12.25, alignment: .top)'],
  ['static let gap: CGFloat = 8', 'static let gap: CGFloat = 4'],
  ['Text("size: 12")', 'Text("size: 12")'],
  ['startPoint: UnitPoint(x: 2, y: 2)', 'startPoint: UnitPoint(x: 2, y: 2)'],
  ['.scaleEffect(x: -1, y: 1)', '.scaleEffect(x: -1, y: 1)'],
])('%s at twice the density', (code, converted) => {
  expect(convertSwiftUILineUnits(code, rem)).toBe(converted)
  expect(convertSwiftUILineUnits(code, DEFAULT_UNITS)).toBe(code)
})

test('replaces invalid stored units by the defaults', () => {
  // Two of these are valid JSON but no object, and one can't be parsed. toBe checks that the
  // shared defaults object itself is returned.
  for (const stored of [null, 'null', '{', '7']) expect(parseUnitSettings(stored)).toBe(DEFAULT_UNITS)
  const read = parseUnitSettings(
    '{"unit":3,"scale":{"css":"10","xml":0},"rootFontSize":20,"remOnText":"true"}',
  )
  // The root font size of 20 ends up as the CSS scale, as the "10" beside it is a string and not a
  // number. The other entries have a wrong type or a scale of 0 and give way to the defaults.
  expect(read).toEqual({ ...DEFAULT_UNITS, scale: { ...DEFAULT_UNITS.scale, css: 20 } })
  expect([rem.unit.swiftui, rem.scale.xml]).toEqual(['pt', 1])
})
