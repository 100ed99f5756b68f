import { effective } from '../document/absent.ts'
import { isFlow, isText } from '../document/kinds.ts'
import { isGradient } from '../look/gradient.ts'
import type { Color, EngineNodeChange, EnginePaint } from '../schema/index.ts'
import { cornersOf, rotationAndMirror, sizingOf, turnedSize } from './box.ts'
import { isVectorClass } from './css-layer.ts'
import { gradientAngle } from './css-paints.ts'
import { COLLAPSE_AFTER, type CodeLine, type CodeSection, type InspectInput, sizeOf } from './inspection.ts'
import { Bindings, charactersOf, DRAWING, kotlinString, line, resourceName } from './native.ts'
import { paddingOf } from './notes.ts'
import { num } from './numbers.ts'
import { hexOf, visibleEffects, visiblePaints } from './paints.ts'
import { typographyOf } from './type-info.ts'

const composeColor = (color: Color, opacity = 1): string => {
  const alpha = Math.round(Math.min(1, Math.max(0, (color.a ?? 1) * opacity)) * 255)
  return `Color(0x${`${alpha.toString(16).padStart(2, '0')}${hexOf(color).slice(1)}`.toUpperCase()})`
}
const dp = (value: number) => `${num(value)}.dp`
const sp = (value: number) => `${num(value)}.sp`
const fraction = (value: number) => `${num(value)}f`

export function composeSections(input: InspectInput): CodeSection[] {
  const bindings = new Bindings(input, 'ANDROID')
  const text = isText(input.node.type)
  const lines = text
    ? textLines(input, bindings)
    : isVectorClass(input.node)
      ? drawingLines(input.node)
      : viewLines(input, bindings)
  const sections: CodeSection[] = [
    { name: text ? 'Text' : 'View', language: 'kotlin', lines, collapseAfterIndex: COLLAPSE_AFTER },
  ]
  if (bindings.constants.length) {
    const constants = [
      line('object Variables {'),
      ...bindings.constants.map(({ name, type, value }) => line(`val ${name}: ${type} = ${value}`, 1)),
      line('}'),
    ]
    sections.push({
      name: 'Variables',
      language: 'kotlin',
      lines: constants,
      collapseAfterIndex: COLLAPSE_AFTER,
    })
  }
  return sections
}

const ALIGN: Partial<Record<string, string>> = { CENTER: 'Center', RIGHT: 'Right', JUSTIFIED: 'Justify' }
const DECORATIONS: Partial<Record<string, string>> = { UNDERLINE: 'Underline', STRIKETHROUGH: 'LineThrough' }

function textLines(input: InspectInput, bindings: Bindings): CodeLine[] {
  const { node } = input
  const type = typographyOf(node)
  const index = node.fillPaints?.findIndex((paint) => paint.visible !== false) ?? -1
  const fill = node.fillPaints?.[index]
  const color = fill && paintCode(fill, `fillPaints[${index}].color`, node, bindings)
  const upright = UPRIGHT[node.textAlignVertical ?? '']
  const place = upright &&
    (node.textAutoResize ?? 'NONE') === 'NONE' && [`.wrapContentHeight(Alignment.${upright})`]
  const style: [name: string, value: string | false | undefined][] = [
    ['fontFamily', `FontFamily(Font(R.font.${resourceName(type.family)}))`],
    ['fontSize', bindings.use('FONT_SIZE', 'TextUnit', sp(type.size))],
    ['fontWeight', `FontWeight(${type.weight})`],
    ['fontStyle', type.italic && 'FontStyle.Italic'],
    [
      'lineHeight',
      type.lineHeightPx !== null && bindings.use('LINE_HEIGHT', 'TextUnit', sp(type.lineHeightPx)),
    ],
    [
      'letterSpacing',
      type.letterSpacingPx !== 0 && bindings.use('LETTER_SPACING', 'TextUnit', sp(type.letterSpacingPx)),
    ],
    [fill?.type === 'SOLID' ? 'color' : 'brush', color],
    ['textAlign', ALIGN[type.align] && `TextAlign.${ALIGN[type.align]}`],
    ['fontFeatureSettings', SMALL_CAPS[type.textCase]],
    ['textDecoration', DECORATIONS[type.decoration] && `TextDecoration.${DECORATIONS[type.decoration]}`],
  ]
  return [
    line('Text('),
    line(`text = ${kotlinString(charactersOf(node))}${CASES[type.textCase] ?? ''},`, 1),
    line('style = TextStyle(', 1),
    ...style.flatMap(([name, value]) => (value ? [line(`${name} = ${value},`, 2)] : [])),
    line('),', 1),
    ...(node.textTruncation === 'ENDING'
      ? [
          ...(node.maxLines ? [line(`maxLines = ${node.maxLines},`, 1)] : []),
          line('overflow = TextOverflow.Ellipsis,', 1),
        ]
      : []),
    ...modifierLines([
      ...sizeModifiers(input, bindings),
      ...(place || []),
      ...transformModifiers(node, bindings),
    ]),
    line(')'),
  ]
}

const CASES: Partial<Record<string, string>> = {
  UPPER: '.uppercase()',
  LOWER: '.lowercase()',
  TITLE: '.split(" ").joinToString(" ") { it.replaceFirstChar(Char::titlecase) }',
}
const SMALL_CAPS: Partial<Record<string, string>> = {
  SMALL_CAPS: '"smcp"',
  SMALL_CAPS_FORCED: '"smcp, c2sc"',
}
const UPRIGHT: Partial<Record<string, string>> = { CENTER: 'CenterVertically', BOTTOM: 'Bottom' }

/** Returns code that shows the layer as an image from a file, because Compose can't draw its shape. */
function drawingLines(node: EngineNodeChange): CodeLine[] {
  const { x, y } = turnedSize(node)
  return [
    line('Image('),
    line(`painter = painterResource(id = R.drawable.${resourceName(node.name ?? '')}),`, 1, DRAWING),
    line('contentDescription = null,', 1),
    ...modifierLines([`.width(${dp(x)})`, `.height(${dp(y)})`]),
    line(')'),
  ]
}

const PLACES: Partial<Record<string, readonly [start: string, middle: string, end: string]>> = {
  HORIZONTAL: ['Top', 'CenterVertically', 'Bottom'],
  VERTICAL: ['Start', 'CenterHorizontally', 'End'],
}

function viewLines(input: InspectInput, bindings: Bindings): CodeLine[] {
  const { node } = input
  const places = PLACES[node.stackMode ?? '']
  const modifiers = modifierLines([
    ...transformModifiers(node, bindings),
    ...sizeModifiers(input, bindings),
    ...appearanceModifiers(node, bindings),
    ...paddingModifiers(node, bindings),
  ])
  const inside = [line(') {'), line('// Layers inside', 1), line('}')]
  if (!places) return [line('Box('), ...modifiers, ...inside]
  const row = node.stackMode === 'HORIZONTAL'
  const [start, middle, end] = places
  const across = { MIN: start, CENTER: middle, MAX: end, BASELINE: start }[
    node.stackCounterAlignItems ?? 'MIN'
  ]
  return [
    line(row ? 'Row(' : 'Column('),
    line(`${row ? 'horizontal' : 'vertical'}Arrangement = ${arrangementCode(node, row, bindings)},`, 1),
    line(`${row ? 'vertical' : 'horizontal'}Alignment = Alignment.${across},`, 1),
    ...modifiers,
    ...inside,
  ]
}

const SPREAD: Partial<Record<string, string>> = {
  SPACE_BETWEEN: 'SpaceBetween',
  SPACE_EVENLY_CSS: 'SpaceEvenly',
  SPACE_AROUND: 'SpaceAround',
}

function arrangementCode(node: EngineNodeChange, row: boolean, bindings: Bindings): string {
  const along = node.stackPrimaryAlignItems ?? 'MIN'
  if (SPREAD[along]) return `Arrangement.${SPREAD[along]}`
  const [start, middle, end] = PLACES[row ? 'VERTICAL' : 'HORIZONTAL']!
  const gap = bindings.use('STACK_SPACING', 'Dp', dp(effective(node, 'stackSpacing')))
  return `Arrangement.spacedBy(${gap}, Alignment.${along === 'CENTER' ? middle : along === 'MAX' ? end : start})`
}

const modifierLines = (codes: readonly string[]): CodeLine[] =>
  codes.length
    ? [
        line('modifier = Modifier', 1),
        ...codes.map((code, i) => line(i === codes.length - 1 ? `${code},` : code, 2)),
      ]
    : []

function sizeModifiers(input: InspectInput, bindings: Bindings): string[] {
  const { width, height } = sizingOf(input)
  const size = sizeOf(input.node)
  const side = (name: 'width' | 'height', sizing: string, value: number) => {
    if (sizing === 'Fixed') return [`.${name}(${bindings.use(name.toUpperCase(), 'Dp', dp(value))})`]
    return sizing === 'Fill' ? [`.fillMax${name === 'width' ? 'Width' : 'Height'}()`] : []
  }
  return [...side('width', width, size.x), ...side('height', height, size.y)]
}

function paddingModifiers(node: EngineNodeChange, bindings: Bindings): string[] {
  if (!isFlow(node.stackMode)) return []
  const [top, right, bottom, left] = paddingOf(node)
  const sides = [
    ['start', 'LEFT', left],
    ['top', 'TOP', top],
    ['end', 'RIGHT', right],
    ['bottom', 'BOTTOM', bottom],
  ] as const
  const written = sides.flatMap(([name, side, value]) =>
    value ? [`${name} = ${bindings.use(`STACK_PADDING_${side}`, 'Dp', dp(value))}`] : [],
  )
  return written.length ? [`.padding(${written.join(', ')})`] : []
}

function shapeCode(node: EngineNodeChange, bindings: Bindings): string {
  const { x, y } = sizeOf(node)
  if (node.type === 'ELLIPSE')
    return x === y ? 'CircleShape' : 'GenericShape { size, _ -> addOval(Rect(Offset.Zero, size)) }'
  const corners = cornersOf(node)
  if (!corners) return 'RectangleShape'
  const { tl, tr, br, bl } = corners
  if (!node.rectangleCornerRadiiIndependent)
    return `RoundedCornerShape(size = ${bindings.use('CORNER_RADIUS', 'Dp', dp(tl))})`
  return `RoundedCornerShape(topStart = ${dp(tl)}, topEnd = ${dp(tr)}, bottomEnd = ${dp(br)}, bottomStart = ${dp(bl)})`
}

function appearanceModifiers(node: EngineNodeChange, bindings: Bindings): string[] {
  const shape = shapeCode(node, bindings)
  const codes: string[] = []
  const shadow = visibleEffects(node).find(({ type }) => type === 'DROP_SHADOW')
  if (shadow) {
    const color = composeColor(shadow.color ?? { r: 0, g: 0, b: 0, a: 0.25 })
    codes.push(`.shadow(elevation = ${dp(shadow.radius ?? 0)}, shape = ${shape}, spotColor = ${color})`)
  }
  for (const [i, paint] of (node.fillPaints ?? []).entries()) {
    if (paint.visible === false) continue
    const code = paintCode(paint, `fillPaints[${i}].color`, node, bindings)
    if (code)
      codes.push(`.background(${paint.type === 'SOLID' ? 'color' : 'brush'} = ${code}, shape = ${shape})`)
    else if (paint.type === 'IMAGE') {
      const scale = paint.imageScaleMode === 'FIT' ? 'Fit' : 'Crop'
      const picture = `painterResource(id = R.drawable.${resourceName(node.name || 'image')})`
      codes.push(`.clip(${shape})`, `.paint(${picture}, contentScale = ContentScale.${scale})`)
    }
  }
  const strokeWeight = effective(node, 'strokeWeight')
  const stroke = visiblePaints(node.strokePaints)[0]
  const target = `strokePaints[${stroke ? node.strokePaints!.indexOf(stroke) : 0}].color`
  const code = stroke && strokeWeight > 0 && paintCode(stroke, target, node, bindings)
  if (code) {
    const width = bindings.use('STROKE_WEIGHT', 'Dp', dp(strokeWeight))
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
  target: string,
  node: EngineNodeChange,
  bindings: Bindings,
): string | undefined {
  if (paint.type === 'SOLID' && paint.color)
    return bindings.use(target, 'Color', composeColor(paint.color, paint.opacity))
  if (!isGradient(paint)) return undefined
  const angle = paint.type === 'GRADIENT_LINEAR' ? gradientAngle(paint, sizeOf(node)) : 0
  // The brushes only run to the right or downwards. Gradients in other directions are written in reverse.
  const turned = angle > 225 || angle < 45
  const linear = paint.type === 'GRADIENT_LINEAR'
  const stops = (paint.stops ?? []).map(({ color, position }) => ({
    at: linear && turned ? 1 - position : position,
    code: composeColor(color, paint.opacity),
  }))
  if (linear && turned) stops.reverse()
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

function transformModifiers(node: EngineNodeChange, bindings: Bindings): string[] {
  const { rotate, mirror } = rotationAndMirror(node)
  const { opacity = 1 } = node
  const blur = visibleEffects(node).find(({ type }) => type === 'FOREGROUND_BLUR')
  return [
    ...(opacity !== 1 ? [`.alpha(${bindings.use('OPACITY', 'Float', fraction(opacity))})`] : []),
    ...(rotate ? [`.rotate(${fraction(rotate)})`] : []),
    ...(mirror ? [`.scale(scaleX = ${mirror === 'X' ? -1 : 1}f, scaleY = ${mirror === 'Y' ? -1 : 1}f)`] : []),
    ...(blur ? [`.blur(radius = ${dp((blur.radius ?? 0) / 2)})`] : []),
  ]
}
