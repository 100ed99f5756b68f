/*
 * Turns one design layer into SwiftUI source text, returned as code sections. A layer becomes an
 * image reference, a text view or a container, and the modifiers for frame, fills, stroke, effects
 * and transform are then appended below it. Their sequence matters, since a SwiftUI modifier acts
 * on the result of the ones above it. One bindings object passes through the generators and
 * supplies either a variable or a literal for a value. Its collected constants are read last and
 * become a second section.
 */
import { valueOrDefault } from '../document/default-values.ts'
import { isAutoLayoutMode, isGroup, isText } from '../document/layer-kinds.ts'
import { isGradient } from '../look/gradient.ts'
import type { BlendMode, Color, EngineNodeChange, EnginePaint, Vector } from '../schema/index.ts'
import { boundingSizeOf, cornerRadiiOf, rotationAndMirror, sizingModesOf } from './box.ts'
import { isVectorClass } from './css-layer.ts'
import { blendCss, cssGradientAngle, gradientHandles } from './css-paints.ts'
import {
  type CodeLine,
  type CodeSection,
  type InspectInput,
  layerSize,
  VISIBLE_SECTION_LINES,
} from './inspection.ts'
import {
  codeLine,
  EXPORTED_IMAGE_HINT,
  indentLines,
  textCharactersOf,
  toSwiftString,
  VariableBindings,
} from './native.ts'
import { layerPaddingOf } from './notes.ts'
import { formatShortNumber, roundToDigits } from './numbers.ts'
import { coveringPaint, visibleEffects } from './paints.ts'
import { typographyOf } from './type-info.ts'

const PATH_TO_IMAGE = 'PATH_TO_IMAGE'
/**
 * Colour channels are fractions, so a tiny rounding error must not stop 0.999995 from counting as
 * 1.
 */
const near = (a: number, b: number) => Math.abs(a - b) < 0.00001

/**
 * The result starts either with a dot, as in `.black.opacity(0.25)`, or with `Color(`. The shadow
 * code in effectAndTransformModifiers tests for that leading dot, so a new form here must keep the
 * distinction.
 */
export function swiftColor(color: Color, opacity = 1): string {
  const { r, g, b, a = 1 } = color
  const all = (value: number) => near(r, value) && near(g, value) && near(b, value)
  const plain = all(0)
    ? '.black'
    : all(1)
      ? '.white'
      : `Color(red: ${formatShortNumber(r)}, green: ${formatShortNumber(g)}, blue: ${formatShortNumber(b)})`
  // The colour's own alpha and the paint's opacity multiply: 0.5 and 0.5 give `.opacity(0.25)`.
  // Only a product of exactly 1 leaves the modifier out.
  return a * opacity === 1 ? plain : `${plain}.opacity(${formatShortNumber(a * opacity)})`
}

/** Returns the code for a fill as a SwiftUI view. Returns null for fills that SwiftUI has no view for. */
export function swiftPaintView(
  paint: EnginePaint,
  fillIndex: number,
  size: Vector,
  bindings: VariableBindings,
  indent: number,
): CodeLine[] | null {
  const { opacity = 1 } = paint
  if (paint.type === 'SOLID') {
    if (!paint.color) return null
    // The index becomes part of the key that looks up a bound variable, so callers must pass the
    // position in the layer's full fill list, not in a filtered or reversed one.
    return [
      codeLine(
        bindings.variableOrLiteral(
          `fillPaints[${fillIndex}].color`,
          'Color',
          swiftColor(paint.color, opacity),
        ),
        indent,
      ),
    ]
  }
  if (isGradient(paint)) return gradientCodeLines(paint, size, indent)
  if (paint.type !== 'IMAGE') return null
  const { rotation = 0 } = paint
  const frame = ({ x, y }: Vector) =>
    `.frame(width: ${formatShortNumber(x)}, height: ${formatShortNumber(y)})`
  // True for a quarter turn in either direction, where width and height trade places. 0 and 180
  // leave a remainder of 0.
  const lies = rotation % 180 !== 0
  // Scale modes other than FIT and TILE, including a missing one, take the fallback, which fills
  // and crops. For a 200 by 100 layer with an image turned by 90 degrees, it crops to 100 by 200,
  // rotates, and then sets a 200 by 100 frame so that the layout sees the layer's real size.
  const fitted = {
    FIT: ['.resizable()', '.aspectRatio(contentMode: .fit)'],
    TILE: ['.resizable(resizingMode: .tile)'],
  }[paint.imageScaleMode as string] ?? [
    '.resizable()',
    '.aspectRatio(contentMode: .fill)',
    frame(lies ? { x: size.y, y: size.x } : size),
    '.clipped()',
    // `rotationEffect` only rotates the visible image. The space that it takes up stays the same.
    ...(rotation ? [`.rotationEffect(.degrees(${formatShortNumber(rotation)}))`] : []),
    ...(lies ? [frame(size)] : []),
  ]
  return [
    codeLine(`Image("${PATH_TO_IMAGE}")`, indent),
    ...fitted.map((code) => codeLine(code, indent + 1)),
    ...(opacity === 1 ? [] : [codeLine(`.opacity(${roundToDigits(opacity, 4)})`, indent + 1)]),
  ]
}

/**
 * Unlike swiftPaintView, this doesn't need a fill index, because the stops are written as literal
 * colours. That lets strokeOverlayModifier use it for strokes too.
 */
function gradientCodeLines(paint: EnginePaint, size: Vector, indent: number): CodeLine[] {
  // Without usable handles, the gradient runs from left to right through the middle. Points are
  // fractions of the view's size, from 0 to 1 inside it.
  const handles = gradientHandles(paint) ?? {
    start: { x: 0, y: 0.5 },
    end: { x: 1, y: 0.5 },
    center: { x: 0.5, y: 0.5 },
  }
  const point = ({ x, y }: Vector) => `UnitPoint(x: ${formatShortNumber(x)}, y: ${formatShortNumber(y)})`
  // The first entry is the view's name and the others are the arguments that follow `stops`. Each
  // argument except the last carries its own comma. CSS measures a conic angle from the top and
  // SwiftUI from the right, hence the 90 degrees subtracted: a CSS angle of 90 becomes 0.
  // Gradients that are neither linear nor angular become elliptical and keep only their centre.
  const [name, ...rest] =
    paint.type === 'GRADIENT_LINEAR'
      ? ['LinearGradient', `startPoint: ${point(handles.start)},`, `endPoint: ${point(handles.end)}`]
      : paint.type === 'GRADIENT_ANGULAR'
        ? [
            'AngularGradient',
            `center: ${point(handles.center)},`,
            `angle: Angle(degrees: ${formatShortNumber(cssGradientAngle(paint, size) - 90)})`,
          ]
        : ['EllipticalGradient', `center: ${point(handles.center)}`]
  // The paint's opacity is merged into the colour of each stop, so no separate opacity modifier is
  // needed. Swift accepts the comma after the last stop.
  return [
    codeLine(`${name}(`, indent),
    codeLine('stops: [', indent + 1),
    ...(paint.stops ?? []).map(({ color, position }) =>
      codeLine(
        `Gradient.Stop(color: ${swiftColor(color, paint.opacity)}, location: ${position.toFixed(2)}),`,
        indent + 2,
      ),
    ),
    codeLine('],', indent + 1),
    ...rest.map((code) => codeLine(code, indent + 1)),
    codeLine(')', indent),
  ]
}

const viewSection = (lines: CodeLine[], name = 'View'): CodeSection => ({
  name,
  language: 'swift',
  lines,
  collapseAfterIndex: VISIBLE_SECTION_LINES,
})

/**
 * The frame takes the bounding size instead of the layer size. generateSwiftUICode returns
 * straight after this, so no rotation, fill or effect modifiers are added to the image.
 */
function generateImageCode(node: EngineNodeChange): CodeLine[] {
  const { x, y } = boundingSizeOf(node)
  return [
    codeLine(`Image("${PATH_TO_IMAGE}")`, 0, EXPORTED_IMAGE_HINT),
    codeLine('.resizable()', 1),
    codeLine(`.frame(width: ${formatShortNumber(x)}, height: ${formatShortNumber(y)})`, 1),
  ]
}

/**
 * Returns the SwiftUI code for a layer. Modifiers are written below the view that they change, in the order in which
 * they are applied.
 */
export function generateSwiftUICode(input: InspectInput): CodeSection[] {
  const { node } = input
  // The same object must go to each generator below, because its constants are read once at the
  // end.
  const bindings = new VariableBindings(input, 'iOS')
  const text = isText(node.type)
  if (isVectorClass(node)) return [viewSection(generateImageCode(node))]
  // The frame comes before the backgrounds so that they fill the whole frame and not just the
  // contents. Effects follow the clip shape, which would otherwise cut off a shadow. Text skips
  // the fill and stroke step because generateTextCode has already used its fill as the foreground
  // style.
  const lines = [
    ...(text ? generateTextCode(input, bindings) : generateContainerCode(input, bindings)),
    ...indentLines(frameModifiers(input, bindings)),
    ...(text ? [] : indentLines(fillAndStrokeModifiers(input, bindings))),
    ...indentLines(effectAndTransformModifiers(input, bindings)),
  ]
  const sections = [viewSection(lines, text ? 'Text' : 'View')]
  // This check has to stay below the code that builds the lines, since that code is what asks the
  // bindings for values.
  if (bindings.constants.length) {
    const constants = [
      codeLine('enum Constants {'),
      ...bindings.constants.map(({ name, type, value }) =>
        codeLine(`static let ${name}: ${type} = ${value}`, 1),
      ),
      codeLine('}'),
    ]
    sections.push({
      name: 'Constants',
      language: 'swift',
      lines: constants,
      collapseAfterIndex: VISIBLE_SECTION_LINES,
    })
  }
  return sections
}

/**
 * 400 is left out on purpose of the lookup's use: a weight without an entry writes no `.weight`
 * call, and the font keeps its regular weight.
 */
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
/**
 * Alignments without an entry, such as LEFT, write no modifier, as leading is SwiftUI's default.
 */
const TEXT_ALIGN: Partial<Record<string, string>> = { CENTER: '.center', RIGHT: '.trailing' }
const CASES: Partial<Record<string, string>> = { UPPER: '.uppercase', LOWER: '.lowercase' }

/**
 * These are changes to the font, so they are chained inside `.font(...)`, while the entries of
 * CASES become a modifier of the view.
 */
const SMALL_CAPS: Partial<Record<string, string>> = {
  SMALL_CAPS: '.lowercaseSmallCaps()',
  SMALL_CAPS_FORCED: '.smallCaps()',
}

function generateTextCode({ node }: InspectInput, bindings: VariableBindings): CodeLine[] {
  const type = typographyOf(node)
  const fill = coveringPaint(node.fillPaints)
  // The paint is looked up in the full fill list because swiftPaintView needs that position for
  // its variable key. If there is no covering fill, or SwiftUI has no view for it, the text gets
  // no foreground style.
  const paint = fill && swiftPaintView(fill, node.fillPaints!.indexOf(fill), layerSize(node), bindings, 1)
  const size = bindings.variableOrLiteral('FONT_SIZE', 'CGFloat', formatShortNumber(type.size))
  const weight = WEIGHTS[type.weight]
  // By default, the system's line height is about 1.2 times the font size.
  const spacing = type.lineHeightPx === null ? 0 : type.lineHeightPx - type.size * 1.2
  // Entries that are false, 0, empty or undefined are dropped below, so a letter spacing of 0
  // writes no kerning. SwiftUI's line spacing is the extra gap between lines: size 20 with a line
  // height of 30 gives 30 - 24 = 6. A line height of 22 gives -2, which is left out.
  const codes = [
    `.font(.custom(${bindings.variableOrLiteral('FONT_FAMILY', 'String', toSwiftString(type.family))}, size: ${size})${weight ? `.weight(${weight})` : ''}${SMALL_CAPS[type.textCase] ?? ''})`,
    type.italic && '.italic()',
    type.letterSpacingPx &&
      `.kerning(${bindings.variableOrLiteral('LETTER_SPACING', 'CGFloat', formatShortNumber(type.letterSpacingPx))})`,
    spacing > 0 && `.lineSpacing(${formatShortNumber(spacing)})`,
    type.decoration === 'UNDERLINE' && '.underline()',
    type.decoration === 'STRIKETHROUGH' && '.strikethrough()',
    CASES[type.textCase] && `.textCase(${CASES[type.textCase]})`,
    node.textTruncation === 'ENDING' && node.maxLines && `.lineLimit(${node.maxLines})`,
    TEXT_ALIGN[type.align] && `.multilineTextAlignment(${TEXT_ALIGN[type.align]})`,
  ]
  // Title case is applied to the string itself, because `.textCase` only knows upper and lower
  // case.
  return [
    codeLine(
      `Text(${toSwiftString(textCharactersOf(node))}${type.textCase === 'TITLE' ? '.capitalized' : ''})`,
    ),
    ...codes.flatMap((code) => (code ? [codeLine(code, 1)] : [])),
    ...(paint ? indentLines(formatCallLines('.foregroundStyle', paint), 1) : []),
  ]
}

/** Returns a function call whose argument can have several lines. */
function formatCallLines(functionName: string, argumentLines: readonly CodeLine[]): CodeLine[] {
  // The argument's first line sets the base indent, so callers can pass lines at any depth. Text
  // passes depth 1, which shifts by 0, and backgrounds pass depth 0, which shifts by 1. The list
  // must have at least one line.
  const from = argumentLines[0].indent
  if (argumentLines.length === 1) return [codeLine(`${functionName}(${argumentLines[0].code})`)]
  return [codeLine(`${functionName}(`), ...indentLines(argumentLines, 1 - from), codeLine(')')]
}

/**
 * The second and third entries name the two ends of the cross axis: top and bottom for a row,
 * leading and trailing for a column.
 */
const STACKS: Partial<Record<string, readonly [stack: string, start: string, end: string]>> = {
  HORIZONTAL: ['HStack', '.top', '.bottom'],
  VERTICAL: ['VStack', '.leading', '.trailing'],
}

function generateContainerCode({ node }: InspectInput, bindings: VariableBindings): CodeLine[] {
  // A stack has no setting for distributed spacing, so the placeholder tells the reader to put
  // spacers between the layers.
  const spread = node.stackPrimaryAlignItems?.startsWith('SPACE')
  const inside = codeLine(
    spread ? '// Layers inside, each two with a Spacer() between them' : '// Layers inside',
    1,
  )
  const stack = STACKS[node.stackMode ?? '']
  if (stack) {
    const [name, start, end] = stack
    // A row with MAX aligns to `.bottom`, and a column with MAX to `.trailing`. A missing value
    // counts as MIN.
    const align = { MIN: start, CENTER: '.center', MAX: end, BASELINE: '.firstTextBaseline' }
    const spacing = bindings.variableOrLiteral(
      'STACK_SPACING',
      'CGFloat',
      formatShortNumber(valueOrDefault(node, 'stackSpacing')),
    )
    return [
      codeLine(`${name}(alignment: ${align[node.stackCounterAlignItems ?? 'MIN']}, spacing: ${spacing}) {`),
      inside,
      codeLine('}'),
      ...paddingModifiers(node, bindings),
    ]
  }
  // Rows and columns have returned by now, so the auto layout modes that get here are written as a
  // grid.
  if (isAutoLayoutMode(node.stackMode))
    return [
      codeLine(
        `Grid(horizontalSpacing: ${bindings.variableOrLiteral('GRID_COLUMN_GAP', 'CGFloat', formatShortNumber(node.gridColumnGap ?? 0))}, verticalSpacing: ${bindings.variableOrLiteral('GRID_ROW_GAP', 'CGFloat', formatShortNumber(node.gridRowGap ?? 0))}) {`,
      ),
      inside,
      codeLine('}'),
      ...paddingModifiers(node, bindings),
    ]
  // Without auto layout, positions count from the top left corner, so the stack is anchored there.
  if (node.type === 'FRAME' || node.type === 'SYMBOL' || node.type === 'INSTANCE' || isGroup(node))
    return [codeLine('ZStack(alignment: .topLeading) {'), inside, codeLine('}')]
  // Other layers, such as plain shapes, have no contents. An invisible view gives the later
  // background, clip and overlay modifiers something to attach to.
  return [codeLine('Color.clear')]
}

/**
 * Padding is written with the container, ahead of the frame modifiers, so a fixed width or height
 * includes it.
 */
function paddingModifiers(node: InspectInput['node'], bindings: VariableBindings): CodeLine[] {
  const edges = ['top', 'trailing', 'bottom', 'leading']
  const targets = ['TOP', 'RIGHT', 'BOTTOM', 'LEFT']
  // The sides are matched by position, so `edges` and `targets` must keep the order that
  // layerPaddingOf uses. A third side of 8 gives `.padding(.bottom, 8)` if no variable is bound,
  // and a side of 0 writes nothing.
  return layerPaddingOf(node).flatMap((side, i) =>
    side
      ? [
          codeLine(
            `.padding(.${edges[i]}, ${bindings.variableOrLiteral(`STACK_PADDING_${targets[i]}`, 'CGFloat', formatShortNumber(side))})`,
            1,
          ),
        ]
      : [],
  )
}

/** Returns the alignment of the contents within a layer's frame, such as `.topLeading`. */
function frameAlignment(node: EngineNodeChange): string {
  const [x, y] = contentAlignments(node)
  // Values other than CENTER and MAX count as the start, which covers BASELINE and the SPACE
  // values.
  const side = (align: string, start: string, end: string) =>
    align === 'CENTER' ? '' : align === 'MAX' ? end : start
  // SwiftUI names the vertical part first. A centred axis adds nothing: middle and right give
  // `Trailing`, which is then lowercased to `.trailing`, and two centred axes leave an empty
  // string, written as `.center`.
  const place = side(y, 'top', 'bottom') + side(x, 'Leading', 'Trailing')
  return `.${place ? place[0].toLowerCase() + place.slice(1) : 'center'}`
}

/**
 * Returns the horizontal alignment first and the vertical one second, as MIN, CENTER or MAX where
 * the value is known.
 */
function contentAlignments(node: EngineNodeChange): string[] {
  if (isText(node.type))
    return [node.textAlignHorizontal, node.textAlignVertical].map(
      (align = 'TOP') => TEXT_PLACES[align] ?? 'MIN',
    )
  if (!STACKS[node.stackMode ?? '']) return ['MIN', 'MIN']
  const aligned = [node.stackPrimaryAlignItems ?? 'MIN', node.stackCounterAlignItems ?? 'MIN']
  // The primary axis is horizontal only in a row, so a column swaps the pair. A column with
  // primary MAX and counter CENTER becomes CENTER, MAX, and frameAlignment turns that into
  // `.bottom`.
  return node.stackMode === 'HORIZONTAL' ? aligned : aligned.reverse()
}
const TEXT_PLACES: Partial<Record<string, string>> = { CENTER: 'CENTER', RIGHT: 'MAX', BOTTOM: 'MAX' }

/**
 * An axis that is neither Fixed nor Fill adds no argument, so SwiftUI sizes it by its contents.
 * With a fixed width and a filling height, two `.frame` calls are written, the fixed one first,
 * and both repeat the alignment.
 */
function frameModifiers(input: InspectInput, bindings: VariableBindings): CodeLine[] {
  const { node } = input
  const size = layerSize(node)
  const { width, height } = sizingModesOf(input)
  const fixed = [
    width === 'Fixed' &&
      `width: ${bindings.variableOrLiteral('WIDTH', 'CGFloat', formatShortNumber(size.x))}`,
    height === 'Fixed' &&
      `height: ${bindings.variableOrLiteral('HEIGHT', 'CGFloat', formatShortNumber(size.y))}`,
  ].filter(Boolean)
  const filled = [
    width === 'Fill' && 'maxWidth: .infinity',
    height === 'Fill' && 'maxHeight: .infinity',
  ].filter(Boolean)
  // SwiftUI accepts either a fixed size or limits in one call, but not both.
  return [fixed, filled].flatMap((sides) =>
    sides.length ? [codeLine(`.frame(${[...sides, `alignment: ${frameAlignment(node)}`].join(', ')})`)] : [],
  )
}

/**
 * Null means that nothing has to be clipped. fillAndStrokeModifiers then writes no clip shape and
 * draws the stroke along a plain rectangle.
 */
function clipShapeCode({ node }: InspectInput, bindings: VariableBindings): string | null {
  if (node.type === 'ELLIPSE') return 'Ellipse()'
  const corners = cornerRadiiOf(node)
  if (!corners) return null
  const { tl, tr, br, bl } = corners
  // With linked corners, the top left radius stands for all four and can come from a single
  // variable.
  if (!node.rectangleCornerRadiiIndependent)
    return `RoundedRectangle(cornerRadius: ${bindings.variableOrLiteral('CORNER_RADIUS', 'CGFloat', formatShortNumber(tl))})`
  // Swift requires arguments in their declared order, which goes down the leading side before the
  // trailing one. It differs from the order of the radii above.
  const radii = `topLeadingRadius: ${formatShortNumber(tl)}, bottomLeadingRadius: ${formatShortNumber(bl)}, bottomTrailingRadius: ${formatShortNumber(br)}, topTrailingRadius: ${formatShortNumber(tr)}`
  return `UnevenRoundedRectangle(${radii})`
}

/**
 * The clip shape comes after the backgrounds, so it cuts them to the outline, and before the
 * stroke overlay, because a centred stroke reaches half its width beyond the outline and would
 * lose that half.
 */
function fillAndStrokeModifiers(input: InspectInput, bindings: VariableBindings): CodeLine[] {
  const { node } = input
  const size = layerSize(node)
  const lines: CodeLine[] = []
  // Each background is drawn behind the previous one, so the topmost fill comes first.
  const fills = (node.fillPaints ?? []).map((paint, i) => ({ paint, i })).reverse()
  // Each paint kept its original index before the list was reversed. Three fills are visited as 2,
  // 1, 0, and each still finds its own variable. Hidden fills and those without a view are
  // skipped.
  for (const { paint, i } of fills) {
    const view = paint.visible === false ? null : swiftPaintView(paint, i, size, bindings, 0)
    // This blend mode belongs to one fill, so it goes inside the `.background` call. The layer's
    // own blend mode is added in effectAndTransformModifiers.
    const blend = blendModifier(paint)
    if (view) lines.push(...formatCallLines('.background', blend ? [...view, codeLine(blend, 1)] : view))
  }
  const shape = clipShapeCode(input, bindings)
  if (shape) lines.push(codeLine(`.clipShape(${shape})`))
  lines.push(...strokeOverlayModifier(node, shape ?? 'Rectangle()', bindings))
  return lines
}

/** Returns the modifier for a blend mode, or null for normal blending. */
function blendModifier(from: { blendMode?: BlendMode }): string | null {
  // CSS names have hyphens and SwiftUI names use camel case, so `color-burn` becomes `.colorBurn`.
  const mode = blendCss(from).replace(/-(.)/g, (_, letter: string) => letter.toUpperCase())
  return mode === 'normal' ? null : `.blendMode(.${mode})`
}

function strokeOverlayModifier(
  node: EngineNodeChange,
  shape: string,
  bindings: VariableBindings,
): CodeLine[] {
  const paints = node.strokePaints ?? []
  // Solid paints without a colour are removed here, which is what allows the solid branch below to
  // rely on `color`. The variable key still uses the position in the unfiltered list.
  const paint = coveringPaint(
    paints.filter((each) => isGradient(each) || (each.type === 'SOLID' && each.color)),
  )
  const weight = valueOrDefault(node, 'strokeWeight')
  // Written as a negated comparison so that NaN also ends here, not just 0 and negative weights.
  if (!paint || !(weight > 0)) return []
  const { color, opacity } = paint
  const width = `lineWidth: ${bindings.variableOrLiteral('STROKE_WEIGHT', 'CGFloat', formatShortNumber(weight))}`
  // `.stroke` straddles the outline, while `.strokeBorder` keeps the whole line inside it.
  const name = node.strokeAlign === 'CENTER' ? '.stroke(' : '.strokeBorder('
  const gradient = isGradient(paint) && gradientCodeLines(paint, layerSize(node), 3)
  // The gradient is the first argument and the line width follows it, so its closing line needs a
  // comma. That line is copied with the new code and not changed in place.
  const stroke = gradient
    ? [
        codeLine(name, 2),
        ...gradient.map((each, i) => (i < gradient.length - 1 ? each : { ...each, code: `${each.code},` })),
        codeLine(width, 3),
        codeLine(')', 2),
      ]
    : [
        codeLine(
          `${name}${bindings.variableOrLiteral(`strokePaints[${paints.indexOf(paint)}].color`, 'Color', swiftColor(color!, opacity))}, ${width})`,
          2,
        ),
      ]
  return [codeLine('.overlay('), codeLine(shape, 1), ...stroke, codeLine(')')]
}

function effectAndTransformModifiers({ node }: InspectInput, bindings: VariableBindings): CodeLine[] {
  const lines: CodeLine[] = []
  for (const { type, color, radius = 0, offset } of visibleEffects(node)) {
    const shade = swiftColor(color ?? { r: 0, g: 0, b: 0, a: 0.25 })
    // The radius is halved for shadows and blurs, so 8 is written as 4. A shorthand such as
    // `.black.opacity(0.25)` gets `Color` in front to make it a complete expression.
    if (type === 'DROP_SHADOW')
      lines.push(
        codeLine(
          `.shadow(color: ${shade.startsWith('.') ? `Color${shade}` : shade}, radius: ${formatShortNumber(radius / 2)}, x: ${formatShortNumber(offset?.x ?? 0)}, y: ${formatShortNumber(offset?.y ?? 0)})`,
        ),
      )
    if (type === 'FOREGROUND_BLUR') lines.push(codeLine(`.blur(radius: ${formatShortNumber(radius / 2)})`))
  }
  const { rotate, mirror } = rotationAndMirror(node)
  // Mirroring must come before the rotation. The other way round, the mirror would also flip the
  // turn, and 30 degrees would look like -30.
  if (mirror)
    lines.push(codeLine(`.scaleEffect(x: ${mirror === 'X' ? -1 : 1}, y: ${mirror === 'Y' ? -1 : 1})`))
  if (rotate) lines.push(codeLine(`.rotationEffect(Angle(degrees: ${formatShortNumber(rotate)}))`))
  // Opacity comes after the shadows and blurs, so it fades them together with the layer.
  const { opacity = 1 } = node
  if (opacity !== 1)
    lines.push(
      codeLine(`.opacity(${bindings.variableOrLiteral('OPACITY', 'Double', formatShortNumber(opacity))})`),
    )
  const blend = blendModifier(node)
  if (blend) lines.push(codeLine(blend))
  return lines
}
