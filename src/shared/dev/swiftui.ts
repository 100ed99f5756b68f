import { effective } from '../document/absent.ts'
import { isFlow, isGroup, isText } from '../document/kinds.ts'
import { isGradient } from '../look/gradient.ts'
import type { BlendMode, Color, EngineNodeChange, EnginePaint, Vector } from '../schema/index.ts'
import { cornersOf, rotationAndMirror, sizingOf, turnedSize } from './box.ts'
import { isVectorClass } from './css-layer.ts'
import { blendCss, gradientAngle, gradientHandles } from './css-paints.ts'
import { COLLAPSE_AFTER, type CodeLine, type CodeSection, type InspectInput, sizeOf } from './inspection.ts'
import { Bindings, charactersOf, DRAWING, indented, line, swiftString } from './native.ts'
import { paddingOf } from './notes.ts'
import { num, rounded } from './numbers.ts'
import { visibleEffects } from './paints.ts'
import { typographyOf } from './type-info.ts'

const PATH_TO_IMAGE = 'PATH_TO_IMAGE'
const near = (a: number, b: number) => Math.abs(a - b) < 0.00001

export function swiftColor(color: Color, opacity = 1): string {
  const { r, g, b, a = 1 } = color
  const all = (value: number) => near(r, value) && near(g, value) && near(b, value)
  const plain = all(0)
    ? '.black'
    : all(1)
      ? '.white'
      : `Color(red: ${num(r)}, green: ${num(g)}, blue: ${num(b)})`
  return a * opacity === 1 ? plain : `${plain}.opacity(${num(a * opacity)})`
}

/** Returns the code for a fill as a SwiftUI view. Returns null for fills that SwiftUI has no view for. */
export function swiftPaint(
  paint: EnginePaint,
  index: number,
  size: Vector,
  bindings: Bindings,
  indent: number,
): CodeLine[] | null {
  const { opacity = 1 } = paint
  if (paint.type === 'SOLID') {
    if (!paint.color) return null
    return [
      line(bindings.use(`fillPaints[${index}].color`, 'Color', swiftColor(paint.color, opacity)), indent),
    ]
  }
  if (isGradient(paint)) return gradientLines(paint, size, indent)
  if (paint.type !== 'IMAGE') return null
  const { rotation = 0 } = paint
  const frame = ({ x, y }: Vector) => `.frame(width: ${num(x)}, height: ${num(y)})`
  const lies = rotation % 180 !== 0
  const fitted = {
    FIT: ['.resizable()', '.aspectRatio(contentMode: .fit)'],
    TILE: ['.resizable(resizingMode: .tile)'],
  }[paint.imageScaleMode as string] ?? [
    '.resizable()',
    '.aspectRatio(contentMode: .fill)',
    frame(lies ? { x: size.y, y: size.x } : size),
    '.clipped()',
    // `rotationEffect` only rotates the visible image. The space that it takes up stays the same.
    ...(rotation ? [`.rotationEffect(.degrees(${num(rotation)}))`] : []),
    ...(lies ? [frame(size)] : []),
  ]
  return [
    line(`Image("${PATH_TO_IMAGE}")`, indent),
    ...fitted.map((code) => line(code, indent + 1)),
    ...(opacity === 1 ? [] : [line(`.opacity(${rounded(opacity, 4)})`, indent + 1)]),
  ]
}

function gradientLines(paint: EnginePaint, size: Vector, indent: number): CodeLine[] {
  const handles = gradientHandles(paint) ?? {
    start: { x: 0, y: 0.5 },
    end: { x: 1, y: 0.5 },
    center: { x: 0.5, y: 0.5 },
  }
  const point = ({ x, y }: Vector) => `UnitPoint(x: ${num(x)}, y: ${num(y)})`
  const [name, ...rest] =
    paint.type === 'GRADIENT_LINEAR'
      ? ['LinearGradient', `startPoint: ${point(handles.start)},`, `endPoint: ${point(handles.end)}`]
      : paint.type === 'GRADIENT_ANGULAR'
        ? [
            'AngularGradient',
            `center: ${point(handles.center)},`,
            `angle: Angle(degrees: ${num(gradientAngle(paint, size) - 90)})`,
          ]
        : ['EllipticalGradient', `center: ${point(handles.center)}`]
  return [
    line(`${name}(`, indent),
    line('stops: [', indent + 1),
    ...(paint.stops ?? []).map(({ color, position }) =>
      line(
        `Gradient.Stop(color: ${swiftColor(color, paint.opacity)}, location: ${position.toFixed(2)}),`,
        indent + 2,
      ),
    ),
    line('],', indent + 1),
    ...rest.map((code) => line(code, indent + 1)),
    line(')', indent),
  ]
}

const viewSection = (lines: CodeLine[], name = 'View'): CodeSection => ({
  name,
  language: 'swift',
  lines,
  collapseAfterIndex: COLLAPSE_AFTER,
})

function drawingLines(node: EngineNodeChange): CodeLine[] {
  const { x, y } = turnedSize(node)
  return [
    line(`Image("${PATH_TO_IMAGE}")`, 0, DRAWING),
    line('.resizable()', 1),
    line(`.frame(width: ${num(x)}, height: ${num(y)})`, 1),
  ]
}

/**
 * Returns the SwiftUI code for a layer. Modifiers are written below the view that they change, in the order in which
 * they are applied.
 */
export function swiftUISections(input: InspectInput): CodeSection[] {
  const { node } = input
  const bindings = new Bindings(input, 'iOS')
  const text = isText(node.type)
  if (isVectorClass(node)) return [viewSection(drawingLines(node))]
  const lines = [
    ...(text ? textLines(input, bindings) : viewLines(input, bindings)),
    ...indented(frameLines(input, bindings)),
    ...(text ? [] : indented(appearanceModifiers(input, bindings))),
    ...indented(effectLines(input, bindings)),
  ]
  const sections = [viewSection(lines, text ? 'Text' : 'View')]
  if (bindings.constants.length) {
    const constants = [
      line('enum Constants {'),
      ...bindings.constants.map(({ name, type, value }) => line(`static let ${name}: ${type} = ${value}`, 1)),
      line('}'),
    ]
    sections.push({
      name: 'Constants',
      language: 'swift',
      lines: constants,
      collapseAfterIndex: COLLAPSE_AFTER,
    })
  }
  return sections
}

const WEIGHTS: Readonly<Record<number, string>> = {
  100: '.ultraLight',
  200: '.thin',
  300: '.light',
  500: '.medium',
  600: '.semibold',
  700: '.bold',
  800: '.heavy',
  900: '.black',
}
const TEXT_ALIGN: Partial<Record<string, string>> = { CENTER: '.center', RIGHT: '.trailing' }
const CASES: Partial<Record<string, string>> = { UPPER: '.uppercase', LOWER: '.lowercase' }

const SMALL_CAPS: Partial<Record<string, string>> = {
  SMALL_CAPS: '.lowercaseSmallCaps()',
  SMALL_CAPS_FORCED: '.smallCaps()',
}

function textLines({ node }: InspectInput, bindings: Bindings): CodeLine[] {
  const type = typographyOf(node)
  const index = node.fillPaints?.findIndex((paint) => paint.visible !== false) ?? -1
  const fill = node.fillPaints?.[index]
  const paint = fill && swiftPaint(fill, index, sizeOf(node), bindings, 1)
  const size = bindings.use('FONT_SIZE', 'CGFloat', num(type.size))
  const weight = WEIGHTS[type.weight]
  // By default, the system's line height is about 1.2 times the font size.
  const spacing = type.lineHeightPx === null ? 0 : type.lineHeightPx - type.size * 1.2
  const codes = [
    `.font(.custom(${bindings.use('FONT_FAMILY', 'String', swiftString(type.family))}, size: ${size})${weight ? `.weight(${weight})` : ''}${SMALL_CAPS[type.textCase] ?? ''})`,
    type.italic && '.italic()',
    type.letterSpacingPx &&
      `.kerning(${bindings.use('LETTER_SPACING', 'CGFloat', num(type.letterSpacingPx))})`,
    spacing > 0 && `.lineSpacing(${num(spacing)})`,
    type.decoration === 'UNDERLINE' && '.underline()',
    type.decoration === 'STRIKETHROUGH' && '.strikethrough()',
    CASES[type.textCase] && `.textCase(${CASES[type.textCase]})`,
    node.textTruncation === 'ENDING' && node.maxLines && `.lineLimit(${node.maxLines})`,
    TEXT_ALIGN[type.align] && `.multilineTextAlignment(${TEXT_ALIGN[type.align]})`,
  ]
  return [
    line(`Text(${swiftString(charactersOf(node))}${type.textCase === 'TITLE' ? '.capitalized' : ''})`),
    ...codes.flatMap((code) => (code ? [line(code, 1)] : [])),
    ...(paint ? indented(callWithArgument('.foregroundStyle', paint), 1) : []),
  ]
}

/** Returns a function call whose argument can have several lines. */
function callWithArgument(name: string, argument: readonly CodeLine[]): CodeLine[] {
  const from = argument[0].indent
  if (argument.length === 1) return [line(`${name}(${argument[0].code})`)]
  return [line(`${name}(`), ...indented(argument, 1 - from), line(')')]
}

const STACKS: Partial<Record<string, readonly [stack: string, start: string, end: string]>> = {
  HORIZONTAL: ['HStack', '.top', '.bottom'],
  VERTICAL: ['VStack', '.leading', '.trailing'],
}

function viewLines({ node }: InspectInput, bindings: Bindings): CodeLine[] {
  const spread = node.stackPrimaryAlignItems?.startsWith('SPACE')
  const inside = line(
    spread ? '// Layers inside, each two with a Spacer() between them' : '// Layers inside',
    1,
  )
  const stack = STACKS[node.stackMode ?? '']
  if (stack) {
    const [name, start, end] = stack
    const align = { MIN: start, CENTER: '.center', MAX: end, BASELINE: '.firstTextBaseline' }
    const spacing = bindings.use('STACK_SPACING', 'CGFloat', num(effective(node, 'stackSpacing')))
    return [
      line(`${name}(alignment: ${align[node.stackCounterAlignItems ?? 'MIN']}, spacing: ${spacing}) {`),
      inside,
      line('}'),
      ...paddingLines(node, bindings),
    ]
  }
  if (isFlow(node.stackMode))
    return [
      line(
        `Grid(horizontalSpacing: ${bindings.use('GRID_COLUMN_GAP', 'CGFloat', num(node.gridColumnGap ?? 0))}, verticalSpacing: ${bindings.use('GRID_ROW_GAP', 'CGFloat', num(node.gridRowGap ?? 0))}) {`,
      ),
      inside,
      line('}'),
      ...paddingLines(node, bindings),
    ]
  if (node.type === 'FRAME' || node.type === 'SYMBOL' || node.type === 'INSTANCE' || isGroup(node))
    return [line('ZStack(alignment: .topLeading) {'), inside, line('}')]
  return [line('Color.clear')]
}

function paddingLines(node: InspectInput['node'], bindings: Bindings): CodeLine[] {
  const edges = ['top', 'trailing', 'bottom', 'leading']
  const targets = ['TOP', 'RIGHT', 'BOTTOM', 'LEFT']
  return paddingOf(node).flatMap((side, i) =>
    side
      ? [
          line(
            `.padding(.${edges[i]}, ${bindings.use(`STACK_PADDING_${targets[i]}`, 'CGFloat', num(side))})`,
            1,
          ),
        ]
      : [],
  )
}

/** Returns the alignment of the contents within a layer's frame, such as `.topLeading`. */
function frameAlignment(node: EngineNodeChange): string {
  const [x, y] = contentAlignments(node)
  const side = (align: string, start: string, end: string) =>
    align === 'CENTER' ? '' : align === 'MAX' ? end : start
  const place = side(y, 'top', 'bottom') + side(x, 'Leading', 'Trailing')
  return `.${place ? place[0].toLowerCase() + place.slice(1) : 'center'}`
}

function contentAlignments(node: EngineNodeChange): string[] {
  if (isText(node.type))
    return [node.textAlignHorizontal, node.textAlignVertical].map(
      (align = 'TOP') => TEXT_PLACES[align] ?? 'MIN',
    )
  if (!STACKS[node.stackMode ?? '']) return ['MIN', 'MIN']
  const aligned = [node.stackPrimaryAlignItems ?? 'MIN', node.stackCounterAlignItems ?? 'MIN']
  return node.stackMode === 'HORIZONTAL' ? aligned : aligned.reverse()
}
const TEXT_PLACES: Partial<Record<string, string>> = { CENTER: 'CENTER', RIGHT: 'MAX', BOTTOM: 'MAX' }

function frameLines(input: InspectInput, bindings: Bindings): CodeLine[] {
  const { node } = input
  const size = sizeOf(node)
  const { width, height } = sizingOf(input)
  const fixed = [
    width === 'Fixed' && `width: ${bindings.use('WIDTH', 'CGFloat', num(size.x))}`,
    height === 'Fixed' && `height: ${bindings.use('HEIGHT', 'CGFloat', num(size.y))}`,
  ].filter(Boolean)
  const filled = [
    width === 'Fill' && 'maxWidth: .infinity',
    height === 'Fill' && 'maxHeight: .infinity',
  ].filter(Boolean)
  // SwiftUI accepts either a fixed size or limits in one call, but not both.
  return [fixed, filled].flatMap((sides) =>
    sides.length ? [line(`.frame(${[...sides, `alignment: ${frameAlignment(node)}`].join(', ')})`)] : [],
  )
}

function shapeOf({ node }: InspectInput, bindings: Bindings): string | null {
  if (node.type === 'ELLIPSE') return 'Ellipse()'
  const corners = cornersOf(node)
  if (!corners) return null
  const { tl, tr, br, bl } = corners
  if (!node.rectangleCornerRadiiIndependent)
    return `RoundedRectangle(cornerRadius: ${bindings.use('CORNER_RADIUS', 'CGFloat', num(tl))})`
  const radii = `topLeadingRadius: ${num(tl)}, bottomLeadingRadius: ${num(bl)}, bottomTrailingRadius: ${num(br)}, topTrailingRadius: ${num(tr)}`
  return `UnevenRoundedRectangle(${radii})`
}

function appearanceModifiers(input: InspectInput, bindings: Bindings): CodeLine[] {
  const { node } = input
  const size = sizeOf(node)
  const lines: CodeLine[] = []
  // Each background is drawn behind the previous one, so the topmost fill comes first.
  const fills = (node.fillPaints ?? []).map((paint, i) => ({ paint, i })).reverse()
  for (const { paint, i } of fills) {
    const view = paint.visible === false ? null : swiftPaint(paint, i, size, bindings, 0)
    const blend = blendModifier(paint)
    if (view) lines.push(...callWithArgument('.background', blend ? [...view, line(blend, 1)] : view))
  }
  const shape = shapeOf(input, bindings)
  if (shape) lines.push(line(`.clipShape(${shape})`))
  lines.push(...strokeLines(node, shape ?? 'Rectangle()', bindings))
  return lines
}

/** Returns the modifier for a blend mode, or null for normal blending. */
function blendModifier(from: { blendMode?: BlendMode }): string | null {
  const mode = blendCss(from).replace(/-(.)/g, (_, letter: string) => letter.toUpperCase())
  return mode === 'normal' ? null : `.blendMode(.${mode})`
}

function strokeLines(node: EngineNodeChange, shape: string, bindings: Bindings): CodeLine[] {
  const paints = node.strokePaints ?? []
  const index = paints.findIndex(
    (paint) => paint.visible !== false && (isGradient(paint) || (paint.type === 'SOLID' && paint.color)),
  )
  const weight = effective(node, 'strokeWeight')
  if (index < 0 || !(weight > 0)) return []
  const { color, opacity } = paints[index]
  const width = `lineWidth: ${bindings.use('STROKE_WEIGHT', 'CGFloat', num(weight))}`
  const name = node.strokeAlign === 'CENTER' ? '.stroke(' : '.strokeBorder('
  const gradient = isGradient(paints[index]) && gradientLines(paints[index], sizeOf(node), 3)
  const stroke = gradient
    ? [
        line(name, 2),
        ...gradient.map((each, i) => (i < gradient.length - 1 ? each : { ...each, code: `${each.code},` })),
        line(width, 3),
        line(')', 2),
      ]
    : [
        line(
          `${name}${bindings.use(`strokePaints[${index}].color`, 'Color', swiftColor(color!, opacity))}, ${width})`,
          2,
        ),
      ]
  return [line('.overlay('), line(shape, 1), ...stroke, line(')')]
}

function effectLines({ node }: InspectInput, bindings: Bindings): CodeLine[] {
  const lines: CodeLine[] = []
  for (const { type, color, radius = 0, offset } of visibleEffects(node)) {
    const shade = swiftColor(color ?? { r: 0, g: 0, b: 0, a: 0.25 })
    if (type === 'DROP_SHADOW')
      lines.push(
        line(
          `.shadow(color: ${shade.startsWith('.') ? `Color${shade}` : shade}, radius: ${num(radius / 2)}, x: ${num(offset?.x ?? 0)}, y: ${num(offset?.y ?? 0)})`,
        ),
      )
    if (type === 'FOREGROUND_BLUR') lines.push(line(`.blur(radius: ${num(radius / 2)})`))
  }
  const { rotate, mirror } = rotationAndMirror(node)
  if (mirror) lines.push(line(`.scaleEffect(x: ${mirror === 'X' ? -1 : 1}, y: ${mirror === 'Y' ? -1 : 1})`))
  if (rotate) lines.push(line(`.rotationEffect(Angle(degrees: ${num(rotate)}))`))
  const { opacity = 1 } = node
  if (opacity !== 1) lines.push(line(`.opacity(${bindings.use('OPACITY', 'Double', num(opacity))})`))
  const blend = blendModifier(node)
  if (blend) lines.push(line(blend))
  return lines
}
