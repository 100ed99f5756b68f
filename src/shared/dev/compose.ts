/*
 * Turns the inspected layer into Jetpack Compose code, given as Kotlin lines grouped into
 * sections. The entry point picks one of three generators: text, an image resource, or a container
 * that is a `Row`, `Column` or `Box`. Helpers return modifier calls as plain strings, and the
 * order in which a generator lists them matters, because Compose applies a modifier chain from the
 * outside in. One `VariableBindings` object is passed through the generators and chooses between a
 * variable and a literal for many of the values. Its constants are read only after the layer's
 * lines have been generated.
 */
import { valueOrDefault } from '../document/default-values.ts'
import { isAutoLayoutMode, isText } from '../document/layer-kinds.ts'
import { isGradient } from '../look/gradient.ts'
import type { Color, EngineNodeChange, EnginePaint } from '../schema/index.ts'
import { boundingSizeOf, cornerRadiiOf, rotationAndMirror, sizingModesOf } from './box.ts'
import { isVectorClass } from './css-layer.ts'
import { cssGradientAngle } from './css-paints.ts'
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
  textCharactersOf,
  toAndroidResourceName,
  toKotlinString,
  VariableBindings,
} from './native.ts'
import { layerPaddingOf } from './notes.ts'
import { formatShortNumber } from './numbers.ts'
import { colorToHexCode, coveringPaint, visibleEffects } from './paints.ts'
import { typographyOf } from './type-info.ts'

/**
 * Compose reads the literal as alpha, red, green, blue, so the alpha digits go in front of the hex
 * code without its first character. The colour's own alpha is multiplied by the paint's opacity,
 * then clamped: alpha 1 at opacity 0.5 gives 127.5, rounded to 128, written as `80`.
 */
const composeColor = (color: Color, opacity = 1): string => {
  const alpha = Math.round(Math.min(1, Math.max(0, (color.a ?? 1) * opacity)) * 255)
  return `Color(0x${`${alpha.toString(16).padStart(2, '0')}${colorToHexCode(color).slice(1)}`.toUpperCase()})`
}
const dp = (value: number) => `${formatShortNumber(value)}.dp`
const sp = (value: number) => `${formatShortNumber(value)}.sp`
const fraction = (value: number) => `${formatShortNumber(value)}f`

export function generateComposeCode(input: InspectInput): CodeSection[] {
  const bindings = new VariableBindings(input, 'ANDROID')
  const text = isText(input.node.type)
  // Text is tested first, so a text layer never reaches the image or container generators.
  const lines = text
    ? generateTextCode(input, bindings)
    : isVectorClass(input.node)
      ? generateImageCode(input.node)
      : generateContainerCode(input, bindings)
  const sections: CodeSection[] = [
    { name: text ? 'Text' : 'View', language: 'kotlin', lines, collapseAfterIndex: VISIBLE_SECTION_LINES },
  ]
  // Read this after `lines` is complete. Without constants, the result has a single section.
  if (bindings.constants.length) {
    const constants = [
      codeLine('object Variables {'),
      ...bindings.constants.map(({ name, type, value }) => codeLine(`val ${name}: ${type} = ${value}`, 1)),
      codeLine('}'),
    ]
    sections.push({
      name: 'Variables',
      language: 'kotlin',
      lines: constants,
      collapseAfterIndex: VISIBLE_SECTION_LINES,
    })
  }
  return sections
}

/**
 * `LEFT` has no entry, so the lookup yields undefined and no `textAlign` line is written.
 */
const ALIGN: Partial<Record<string, string>> = { CENTER: 'Center', RIGHT: 'Right', JUSTIFIED: 'Justify' }
const DECORATIONS: Partial<Record<string, string>> = { UNDERLINE: 'Underline', STRIKETHROUGH: 'LineThrough' }

function generateTextCode(input: InspectInput, bindings: VariableBindings): CodeLine[] {
  const { node } = input
  const type = typographyOf(node)
  const fill = coveringPaint(node.fillPaints)
  // `indexOf` compares by identity, so the key names the right paint only as long as
  // `coveringPaint` returns an element of `fillPaints` itself.
  const color = fill && paintCode(fill, `fillPaints[${node.fillPaints!.indexOf(fill)}].color`, node, bindings)
  const upright = UPRIGHT[node.textAlignVertical ?? '']
  // Only text with a fixed box can have spare height to align in. Top alignment has no entry in
  // `UPRIGHT` and needs no modifier.
  const place = upright &&
    (node.textAutoResize ?? 'NONE') === 'NONE' && [`.wrapContentHeight(Alignment.${upright})`]
  // Entries whose value is false, undefined or empty are dropped when the lines are built, so each
  // condition below also decides whether its argument appears. An image fill, for example, gives
  // no colour code and therefore no `brush` line.
  const style: [name: string, value: string | false | undefined][] = [
    ['fontFamily', `FontFamily(Font(R.font.${toAndroidResourceName(type.family)}))`],
    ['fontSize', bindings.variableOrLiteral('FONT_SIZE', 'TextUnit', sp(type.size))],
    ['fontWeight', `FontWeight(${type.weight})`],
    ['fontStyle', type.italic && 'FontStyle.Italic'],
    [
      'lineHeight',
      type.lineHeightPx !== null &&
        bindings.variableOrLiteral('LINE_HEIGHT', 'TextUnit', sp(type.lineHeightPx)),
    ],
    [
      'letterSpacing',
      type.letterSpacingPx !== 0 &&
        bindings.variableOrLiteral('LETTER_SPACING', 'TextUnit', sp(type.letterSpacingPx)),
    ],
    [fill?.type === 'SOLID' ? 'color' : 'brush', color],
    ['textAlign', ALIGN[type.align] && `TextAlign.${ALIGN[type.align]}`],
    ['fontFeatureSettings', SMALL_CAPS[type.textCase]],
    ['textDecoration', DECORATIONS[type.decoration] && `TextDecoration.${DECORATIONS[type.decoration]}`],
  ]
  return [
    codeLine('Text('),
    codeLine(`text = ${toKotlinString(textCharactersOf(node))}${CASES[type.textCase] ?? ''},`, 1),
    codeLine('style = TextStyle(', 1),
    ...style.flatMap(([name, value]) => (value ? [codeLine(`${name} = ${value},`, 2)] : [])),
    codeLine('),', 1),
    ...(node.textTruncation === 'ENDING'
      ? [
          ...(node.maxLines ? [codeLine(`maxLines = ${node.maxLines},`, 1)] : []),
          codeLine('overflow = TextOverflow.Ellipsis,', 1),
        ]
      : []),
    ...modifierLines([
      ...sizeModifiers(input, bindings),
      ...(place || []),
      ...transformAndEffectModifiers(node, bindings),
    ]),
    codeLine(')'),
  ]
}

/**
 * `TextStyle` can't change the case of letters, so these calls are appended to the string literal.
 * The title variant only touches the first character of each word: "hello big world" becomes
 * "Hello Big World".
 */
const CASES: Partial<Record<string, string>> = {
  UPPER: '.uppercase()',
  LOWER: '.lowercase()',
  TITLE: '.split(" ").joinToString(" ") { it.replaceFirstChar(Char::titlecase) }',
}
/**
 * The inner quotes belong to the value, since it is copied into the Kotlin code as it is.
 */
const SMALL_CAPS: Partial<Record<string, string>> = {
  SMALL_CAPS: '"smcp"',
  SMALL_CAPS_FORCED: '"smcp, c2sc"',
}
const UPRIGHT: Partial<Record<string, string>> = { CENTER: 'CenterVertically', BOTTOM: 'Bottom' }

/** Returns code that shows the layer as an image from a file, because Compose can't draw its shape. */
function generateImageCode(node: EngineNodeChange): CodeLine[] {
  // Uses the bounding size instead of the layer size, and writes no rotation, opacity or blur
  // modifier. The lengths are plain literals that aren't looked up in the bindings.
  const { x, y } = boundingSizeOf(node)
  return [
    codeLine('Image('),
    codeLine(
      `painter = painterResource(id = R.drawable.${toAndroidResourceName(node.name ?? '')}),`,
      1,
      EXPORTED_IMAGE_HINT,
    ),
    codeLine('contentDescription = null,', 1),
    ...modifierLines([`.width(${dp(x)})`, `.height(${dp(y)})`]),
    codeLine(')'),
  ]
}

/**
 * Names for the alignment across each direction: a row aligns its children vertically.
 * `arrangementCode` reads the opposite entry, because it needs the names along the direction.
 */
const PLACES: Partial<Record<string, readonly [start: string, middle: string, end: string]>> = {
  HORIZONTAL: ['Top', 'CenterVertically', 'Bottom'],
  VERTICAL: ['Start', 'CenterHorizontally', 'End'],
}

function generateContainerCode(input: InspectInput, bindings: VariableBindings): CodeLine[] {
  const { node } = input
  const places = PLACES[node.stackMode ?? '']
  // The order decides the look. Opacity and rotation come first, so they affect everything after
  // them. The size precedes the background, which then fills that size, and the padding comes
  // last, so that the background also extends under it.
  const modifiers = modifierLines([
    ...transformAndEffectModifiers(node, bindings),
    ...sizeModifiers(input, bindings),
    ...shadowFillStrokeModifiers(node, bindings),
    ...paddingModifiers(node, bindings),
  ])
  const inside = [codeLine(') {'), codeLine('// Layers inside', 1), codeLine('}')]
  // Layers without a row or column direction, grids included, become a `Box` without arrangement
  // or alignment.
  if (!places) return [codeLine('Box('), ...modifiers, ...inside]
  const row = node.stackMode === 'HORIZONTAL'
  const [start, middle, end] = places
  // Compose has no baseline value among the vertical alignments of a `Row`, so `BASELINE` is
  // written like `MIN`.
  const across = { MIN: start, CENTER: middle, MAX: end, BASELINE: start }[
    node.stackCounterAlignItems ?? 'MIN'
  ]
  return [
    codeLine(row ? 'Row(' : 'Column('),
    codeLine(`${row ? 'horizontal' : 'vertical'}Arrangement = ${arrangementCode(node, row, bindings)},`, 1),
    codeLine(`${row ? 'vertical' : 'horizontal'}Alignment = Alignment.${across},`, 1),
    ...modifiers,
    ...inside,
  ]
}

const SPREAD: Partial<Record<string, string>> = {
  SPACE_BETWEEN: 'SpaceBetween',
  SPACE_EVENLY_CSS: 'SpaceEvenly',
  SPACE_AROUND: 'SpaceAround',
}

function arrangementCode(node: EngineNodeChange, isRow: boolean, bindings: VariableBindings): string {
  const along = node.stackPrimaryAlignItems ?? 'MIN'
  // These arrangements distribute the free space themselves, so the stored gap is neither written
  // nor looked up in the bindings.
  if (SPREAD[along]) return `Arrangement.${SPREAD[along]}`
  // Takes the entry of the other direction. A centred row with an unbound gap of 8 gives
  // `Arrangement.spacedBy(8.dp, Alignment.CenterHorizontally)`.
  const [start, middle, end] = PLACES[isRow ? 'VERTICAL' : 'HORIZONTAL']!
  const gap = bindings.variableOrLiteral('STACK_SPACING', 'Dp', dp(valueOrDefault(node, 'stackSpacing')))
  return `Arrangement.spacedBy(${gap}, Alignment.${along === 'CENTER' ? middle : along === 'MAX' ? end : start})`
}

/**
 * The calls form one chained expression, so only the last one gets the comma that ends the
 * argument. An empty list writes no `modifier` argument at all.
 */
const modifierLines = (codes: readonly string[]): CodeLine[] =>
  codes.length
    ? [
        codeLine('modifier = Modifier', 1),
        ...codes.map((code, i) => codeLine(i === codes.length - 1 ? `${code},` : code, 2)),
      ]
    : []

function sizeModifiers(input: InspectInput, bindings: VariableBindings): string[] {
  const { width, height } = sizingModesOf(input)
  const size = layerSize(input.node)
  const side = (name: 'width' | 'height', sizing: string, value: number) => {
    if (sizing === 'Fixed')
      return [`.${name}(${bindings.variableOrLiteral(name.toUpperCase(), 'Dp', dp(value))})`]
    // A side that hugs its contents gets no modifier, because Compose wraps contents by default.
    return sizing === 'Fill' ? [`.fillMax${name === 'width' ? 'Width' : 'Height'}()`] : []
  }
  return [...side('width', width, size.x), ...side('height', height, size.y)]
}

function paddingModifiers(node: EngineNodeChange, bindings: VariableBindings): string[] {
  if (!isAutoLayoutMode(node.stackMode)) return []
  // The values arrive as top, right, bottom, left, whereas the code names them start, top, end,
  // bottom. Sides of zero are left out, and if all are zero there is no padding modifier.
  const [top, right, bottom, left] = layerPaddingOf(node)
  const sides = [
    ['start', 'LEFT', left],
    ['top', 'TOP', top],
    ['end', 'RIGHT', right],
    ['bottom', 'BOTTOM', bottom],
  ] as const
  const written = sides.flatMap(([name, side, value]) =>
    value ? [`${name} = ${bindings.variableOrLiteral(`STACK_PADDING_${side}`, 'Dp', dp(value))}`] : [],
  )
  return written.length ? [`.padding(${written.join(', ')})`] : []
}

function shapeCode(node: EngineNodeChange, bindings: VariableBindings): string {
  const { x, y } = layerSize(node)
  // `CircleShape` rounds by half of the shorter side, so it would turn an unequal ellipse into a
  // pill. Those get an oval path instead.
  if (node.type === 'ELLIPSE')
    return x === y ? 'CircleShape' : 'GenericShape { size, _ -> addOval(Rect(Offset.Zero, size)) }'
  const corners = cornerRadiiOf(node)
  if (!corners) return 'RectangleShape'
  const { tl, tr, br, bl } = corners
  // With linked corners, the top left radius stands for all four and can come from a variable.
  // Independent radii are written as literals.
  if (!node.rectangleCornerRadiiIndependent)
    return `RoundedCornerShape(size = ${bindings.variableOrLiteral('CORNER_RADIUS', 'Dp', dp(tl))})`
  return `RoundedCornerShape(topStart = ${dp(tl)}, topEnd = ${dp(tr)}, bottomEnd = ${dp(br)}, bottomStart = ${dp(bl)})`
}

function shadowFillStrokeModifiers(node: EngineNodeChange, bindings: VariableBindings): string[] {
  const shape = shapeCode(node, bindings)
  const codes: string[] = []
  // Only the first visible drop shadow is used, and only its radius and colour are written. It
  // comes before the fills, so it is drawn below them.
  const shadow = visibleEffects(node).find(({ type }) => type === 'DROP_SHADOW')
  if (shadow) {
    const color = composeColor(shadow.color ?? { r: 0, g: 0, b: 0, a: 0.25 })
    codes.push(`.shadow(elevation = ${dp(shadow.radius ?? 0)}, shape = ${shape}, spotColor = ${color})`)
  }
  // Fills are stored from bottom to top, and each later `background` draws over the earlier ones,
  // so the order is kept. Hidden paints are skipped inside the loop, not filtered out beforehand,
  // because `i` must stay the index in the stored list that the property key refers to.
  for (const [i, paint] of (node.fillPaints ?? []).entries()) {
    if (paint.visible === false) continue
    const code = paintCode(paint, `fillPaints[${i}].color`, node, bindings)
    if (code)
      codes.push(`.background(${paint.type === 'SOLID' ? 'color' : 'brush'} = ${code}, shape = ${shape})`)
    else if (paint.type === 'IMAGE') {
      const scale = paint.imageScaleMode === 'FIT' ? 'Fit' : 'Crop'
      const picture = `painterResource(id = R.drawable.${toAndroidResourceName(node.name || 'image')})`
      // `paint` takes no shape, so a `clip` before it cuts the picture to the layer's corners.
      codes.push(`.clip(${shape})`, `.paint(${picture}, contentScale = ContentScale.${scale})`)
    }
  }
  const strokeWeight = valueOrDefault(node, 'strokeWeight')
  const stroke = coveringPaint(node.strokePaints)
  const target = `strokePaints[${stroke ? node.strokePaints!.indexOf(stroke) : 0}].color`
  // Without a stroke, or with a weight of zero, `paintCode` isn't called and no border is written.
  // The fallback index 0 above is therefore never looked up.
  const code = stroke && strokeWeight > 0 && paintCode(stroke, target, node, bindings)
  if (code) {
    const width = bindings.variableOrLiteral('STROKE_WEIGHT', 'Dp', dp(strokeWeight))
    const kind = stroke.type === 'SOLID' ? 'color' : 'brush'
    codes.push(`.border(width = ${width}, ${kind} = ${code}, shape = ${shape})`)
  }
  return codes
}

/**
 * Returns the code for a paint: a colour, or a brush for a gradient. Returns undefined for paints that need an image
 * file.
 */
function paintCode(
  paint: EnginePaint,
  propertyKey: string,
  node: EngineNodeChange,
  bindings: VariableBindings,
): string | undefined {
  if (paint.type === 'SOLID' && paint.color)
    return bindings.variableOrLiteral(propertyKey, 'Color', composeColor(paint.color, paint.opacity))
  if (!isGradient(paint)) return undefined
  // In CSS angles, 0 points up, 90 right, 180 down and 270 left. Other gradient kinds get 0, which
  // would count as turned, so the uses of `turned` below also check `linear`.
  const angle = paint.type === 'GRADIENT_LINEAR' ? cssGradientAngle(paint, layerSize(node)) : 0
  // The brushes only run to the right or downwards. Gradients in other directions are written in reverse.
  const turned = angle > 225 || angle < 45
  const linear = paint.type === 'GRADIENT_LINEAR'
  const stops = (paint.stops ?? []).map(({ color, position }) => ({
    at: linear && turned ? 1 - position : position,
    code: composeColor(color, paint.opacity),
  }))
  // Mirroring the positions also reverses their order, so the list is turned round to ascend
  // again: stops at 0, 0.25 and 1 become 1, 0.75 and 0, and then 0, 0.75 and 1.
  if (linear && turned) stops.reverse()
  // Snaps the angle to the nearer axis. At 180 the sine is 0, which gives a vertical brush. At 120
  // it is about 0.87, above 0.71, which gives a horizontal one.
  const upright = Math.abs(Math.sin((angle * Math.PI) / 180)) < Math.SQRT1_2
  const brush = linear
    ? upright
      ? 'verticalGradient'
      : 'horizontalGradient'
    : paint.type === 'GRADIENT_ANGULAR'
      ? 'sweepGradient'
      : 'radialGradient'
  return `Brush.${brush}(${stops.map(({ at, code }) => `${fraction(at)} to ${code}`).join(', ')})`
}

function transformAndEffectModifiers(node: EngineNodeChange, bindings: VariableBindings): string[] {
  const { rotate, mirror } = rotationAndMirror(node)
  const { opacity = 1 } = node
  // Stored blur radii are halved below, as in the CSS code: 8 becomes `4.dp`. Neutral values, such
  // as opacity 1 or no rotation, add no modifier.
  const blur = visibleEffects(node).find(({ type }) => type === 'FOREGROUND_BLUR')
  return [
    ...(opacity !== 1
      ? [`.alpha(${bindings.variableOrLiteral('OPACITY', 'Float', fraction(opacity))})`]
      : []),
    ...(rotate ? [`.rotate(${fraction(rotate)})`] : []),
    ...(mirror ? [`.scale(scaleX = ${mirror === 'X' ? -1 : 1}f, scaleY = ${mirror === 'Y' ? -1 : 1}f)`] : []),
    ...(blur ? [`.blur(radius = ${dp((blur.radius ?? 0) / 2)})`] : []),
  ]
}
