/*
 * Writes UIKit setup code for one layer as a single Swift section. The generated code creates a
 * view with a frame, fills it, and finally adds it to a parent with constraints for size and
 * position. Text is set up as a label, vector layers as an image in a sublayer, and other layers
 * as a pile of sublayers for shadows, fills and an oval's stroke. The generated statements depend
 * on their order, because sublayers read the view's bounds and centre as soon as they are placed.
 * Values are written as literals.
 */
import { valueOrDefault } from '../document/default-values.ts'
import { isText } from '../document/layer-kinds.ts'
import { isGradient } from '../look/gradient.ts'
import type { Color, EngineNodeChange, EnginePaint } from '../schema/index.ts'
import { boundingSizeOf, type CornerRadii, cornerRadiiOf } from './box.ts'
import { isVectorClass } from './css-layer.ts'
import { gradientHandles } from './css-paints.ts'
import {
  type CodeLine,
  type CodeSection,
  type InspectInput,
  layerSize,
  VISIBLE_SECTION_LINES,
} from './inspection.ts'
import {
  codeLine,
  counterClockwiseRotation,
  EXPORTED_IMAGE_HINT,
  textCharactersOf,
  toSwiftString,
} from './native.ts'
import { formatShortNumber, roundToDigits } from './numbers.ts'
import { coveringPaint, isSolidPaint, visibleEffects, visiblePaints } from './paints.ts'
import { DEFAULT_LINE_HEIGHT_RATIO, lineHeightOf, type Typography, typographyOf } from './type-info.ts'

const NOTICE = 'A starting point: check fonts, images and constraints in your project'
const BLACK: Color = { r: 0, g: 0, b: 0, a: 1 }

/**
 * Alpha and paint opacity are multiplied into one number, so 0.5 and 0.5 give an alpha of 0.25.
 */
const uiColor = ({ r, g, b, a = 1 }: Color, opacity = 1) =>
  `UIColor(red: ${formatShortNumber(r)}, green: ${formatShortNumber(g)}, blue: ${formatShortNumber(b)}, alpha: ${formatShortNumber(a * opacity)})`

export function generateUIKitCode({ node }: Pick<InspectInput, 'node'>): CodeSection[] {
  const text = isText(node.type)
  const drawing = isVectorClass(node)
  const view = text ? 'UILabel' : 'UIView'
  const { x: width, y: height } = drawing ? boundingSizeOf(node) : layerSize(node)
  // For a vector layer only the transform is taken over. Opacity then falls back to 1 and the
  // rotation below is 0, so neither an alpha nor a transform line is written for the image, which
  // is sized by its bounding box.
  const { opacity = 1, transform } = drawing ? { transform: node.transform } : node
  const rotation = drawing ? 0 : counterClockwiseRotation(node)
  const codes = [
    `var view = ${view}()`,
    `view.frame = CGRect(x: 0, y: 0, width: ${formatShortNumber(width)}, height: ${formatShortNumber(height)})`,
  ]
  const constraint = (anchor: string, to: string) => `view.${anchor}Anchor.constraint(${to}).isActive = true`
  // The frame has to be set before the contents, which copy its bounds. `addSubview` has to run
  // before the leading and top constraints become active, because UIKit needs both views in one
  // hierarchy by then. In UIKit a positive angle turns clockwise on screen, so the
  // counterclockwise rotation is negated: 90 degrees become -1.5708 radians.
  const lines: CodeLine[] = [
    codeLine(`// ${NOTICE}`),
    ...codes.map((code) => codeLine(code)),
    ...(text
      ? labelSetupLines({ node }).map((code) => codeLine(code))
      : drawing
        ? imageLayerLines(node.name)
        : sublayerLines({ node })),
    ...(opacity !== 1 ? [codeLine(`view.alpha = ${roundToDigits(opacity, 4)}`)] : []),
    ...(rotation
      ? [
          codeLine(
            `view.transform = CGAffineTransform(rotationAngle: ${roundToDigits((-rotation * Math.PI) / 180, 4)})`,
          ),
        ]
      : []),
    ...[
      '',
      'var parent = self.view!',
      'parent.addSubview(view)',
      'view.translatesAutoresizingMaskIntoConstraints = false',
      constraint('width', `equalToConstant: ${formatShortNumber(width)}`),
      constraint('height', `equalToConstant: ${formatShortNumber(height)}`),
      constraint(
        'leading',
        `equalTo: parent.leadingAnchor, constant: ${formatShortNumber(transform?.m02 ?? 0)}`,
      ),
      constraint('top', `equalTo: parent.topAnchor, constant: ${formatShortNumber(transform?.m12 ?? 0)}`),
    ].map((code) => codeLine(code)),
  ]
  return [{ name: view, language: 'swift', lines, collapseAfterIndex: VISIBLE_SECTION_LINES }]
}

/**
 * LEFT has no entry, so the label keeps its natural alignment.
 */
const ALIGNMENT: Partial<Record<string, string>> = {
  CENTER: '.center',
  RIGHT: '.right',
  JUSTIFIED: '.justified',
}

function labelSetupLines({ node }: Pick<InspectInput, 'node'>): string[] {
  const type = typographyOf(node)
  // A label's text colour is a single colour, so only solid fills are considered. Without one, the
  // text is written in black.
  const fill = coveringPaint(node.fillPaints?.filter(isSolidPaint))
  // Builds a font name in the usual PostScript form, without spaces: family `Open Sans` and style
  // `Semi Bold` become `OpenSans-SemiBold`.
  const plain = (name: string) => name.replace(/\s+/g, '')
  const font = toSwiftString(`${plain(type.family)}-${plain(type.style)}`)
  // Controls both the declaration of `paragraphStyle` and the attribute that refers to it. The two
  // must appear together, with the declaration first, or the generated code won't compile.
  const spaced = type.lineHeightPx !== null
  const style = (key: string) => `NSAttributedString.Key.${key}: NSUnderlineStyle.single.rawValue`
  const attributes = [
    type.letterSpacingPx && `NSAttributedString.Key.kern: ${formatShortNumber(type.letterSpacingPx)}`,
    type.decoration === 'UNDERLINE' && style('underlineStyle'),
    type.decoration === 'STRIKETHROUGH' && style('strikethroughStyle'),
    spaced && 'NSAttributedString.Key.paragraphStyle: paragraphStyle',
  ].filter(Boolean)
  const align = ALIGNMENT[type.align]
  const lines = maxLabelLines(node, type)
  // The line height is expressed as a multiple of the default one: size 20 with a line height of
  // 36.3 gives 36.3 / 24.2 = 1.5.
  return [
    `view.textColor = ${fill?.color ? uiColor(fill.color, fill.opacity) : uiColor(BLACK)}`,
    `view.font = UIFont(name: ${font}, size: ${formatShortNumber(type.size)})`,
    ...(spaced
      ? [
          'var paragraphStyle = NSMutableParagraphStyle()',
          `paragraphStyle.lineHeightMultiple = ${formatShortNumber(type.lineHeightPx! / (type.size * DEFAULT_LINE_HEIGHT_RATIO))}`,
        ]
      : []),
    // Swift writes an empty dictionary as "[:]".
    `view.attributedText = NSMutableAttributedString(string: ${toSwiftString(textCharactersOf(node))}${CASES[type.textCase] ?? ''}, attributes: [${attributes.join(', ') || ':'}])`,
    ...(align ? [`view.textAlignment = ${align}`] : []),
    // By default, a label only shows one line.
    ...(lines !== 1 ? [`view.numberOfLines = ${lines}`] : []),
  ]
}

/**
 * These are appended to the string literal, so they change the characters themselves. Cases
 * without an entry leave the text as it is.
 */
const CASES: Partial<Record<string, string>> = {
  UPPER: '.uppercased()',
  LOWER: '.lowercased()',
  TITLE: '.capitalized',
}

/** Returns the maximum number of lines. 0 means that there is no limit. */
function maxLabelLines(node: EngineNodeChange, type: Typography): number {
  if (node.textTruncation === 'ENDING' && node.maxLines) return node.maxLines
  // A box that is tall enough for two lines is taken as wrapping text. At size 12 without a line
  // height of its own, one line is 14.52 high, so a label of height 30 passes the limit of 29.04
  // and gets 0, while one of height 20 gets 1.
  return textCharactersOf(node).includes('\n') || layerSize(node).y >= 2 * lineHeightOf(type) ? 0 : 1
}

/** Returns code that shows the layer as an image from a file, because UIKit can't draw its shape. */
const imageLayerLines = (name = ''): CodeLine[] => [
  codeLine(''),
  codeLine('let layer0 = CALayer()'),
  codeLine(
    `layer0.contents = UIImage(named: ${toSwiftString(name || 'image')})?.cgImage`,
    0,
    EXPORTED_IMAGE_HINT,
  ),
  ...placeSublayer('layer0').map((code) => codeLine(code)),
]
/**
 * `center` is measured in the parent's coordinates. It matches the middle of the bounds here only
 * because the frame starts at 0, 0: a 200 by 100 view has its centre at 100, 50. These lines must
 * therefore run before the view is moved.
 */
const placeSublayer = (layer: string) => [
  `${layer}.bounds = view.bounds`,
  `${layer}.position = view.center`,
  `view.layer.addSublayer(${layer})`,
]

/**
 * In UIKit's coordinates y grows downwards, so MinY is the top edge.
 */
const CORNERS = [
  ['tl', 'layerMinXMinYCorner'],
  ['tr', 'layerMaxXMinYCorner'],
  ['br', 'layerMaxXMaxYCorner'],
  ['bl', 'layerMinXMaxYCorner'],
] as const

/**
 * Returns the code that rounds the corners of a sublayer. Each sublayer needs this, because the corner radius of its
 * view doesn't clip it.
 */
function cornerRadiusLines(node: EngineNodeChange, layerVariable: string): CodeLine[] {
  const corners = uikitCornerRadii(node)
  if (!corners) return []
  // A CALayer has one radius plus a list of the corners that use it. Radii of 8, 8, 0, 0 are
  // written as radius 8 with only the two top corners listed.
  const round = CORNERS.filter(([corner]) => corners[corner] > 0)
  const radii = round.map(([corner]) => corners[corner])
  const radius = Math.max(...radii)
  // If the rounded corners differ, such as 8 and 4, the largest is used for all of them and the
  // line carries a hint. Square corners don't count as a difference.
  const hint = radii.some((each) => each !== radius) ? { id: 'one_corner_radius' } : undefined
  return [
    codeLine(`${layerVariable}.cornerRadius = ${formatShortNumber(radius)}`, 0, hint),
    ...(round.length < 4
      ? [codeLine(`${layerVariable}.maskedCorners = [${round.map(([, name]) => `.${name}`).join(', ')}]`)]
      : []),
  ]
}

/**
 * Only an ellipse with unequal sides needs a path. A circle can be drawn with a corner radius.
 */
const isOval = (node: EngineNodeChange) => node.type === 'ELLIPSE' && layerSize(node).x !== layerSize(node).y
/** Returns the corner radii of a layer. A circle is treated as a square with the largest possible radii. */
function uikitCornerRadii(node: EngineNodeChange): CornerRadii | null {
  if (node.type !== 'ELLIPSE') return cornerRadiiOf(node)
  // Half the width is enough, because this value is only used when width and height are equal. A
  // 60 by 60 circle gets a radius of 30 at each corner.
  const r = layerSize(node).x / 2
  return isOval(node) ? null : { tl: r, tr: r, br: r, bl: r }
}

/**
 * Later sublayers lie on top of earlier ones, so shadows are added first, then the fills, then the
 * stroke of an oval.
 */
function sublayerLines({ node }: Pick<InspectInput, 'node'>): CodeLine[] {
  const lines: CodeLine[] = []
  const add = (...codes: string[]) => lines.push(...codes.map((code) => codeLine(code)))
  // One counter serves shadows, fills and the oval's stroke, so that no variable name is declared
  // twice in the generated code.
  let count = 0
  const corners = uikitCornerRadii(node)
  // Either the code for the oval path or false. The shadow, the fill mask and the stroke share it
  // so that their outlines agree.
  const oval = isOval(node) && 'UIBezierPath(ovalIn: view.bounds).cgPath'
  for (const { type, color, radius = 0, offset } of visibleEffects(node)) {
    if (type !== 'DROP_SHADOW') continue
    const layer = `layer${count++}`
    const shade = color ?? { ...BLACK, a: 0.25 }
    // The colour is written opaque because its alpha goes into `shadowOpacity`. Core Animation
    // multiplies the two, so keeping both would turn 0.25 into 0.0625. The blur radius is halved,
    // from 10 to 5 for example.
    add(
      '',
      `let ${layer} = CALayer()`,
      `${layer}.shadowPath = ${oval || `UIBezierPath(roundedRect: view.bounds, cornerRadius: ${formatShortNumber(corners?.tl ?? 0)}).cgPath`}`,
      `${layer}.shadowColor = ${uiColor({ ...shade, a: 1 })}.cgColor`,
      `${layer}.shadowOpacity = ${formatShortNumber(shade.a ?? 1)}`,
      `${layer}.shadowRadius = ${formatShortNumber(radius / 2)}`,
      `${layer}.shadowOffset = CGSize(width: ${formatShortNumber(offset?.x ?? 0)}, height: ${formatShortNumber(offset?.y ?? 0)})`,
      ...placeSublayer(layer),
    )
  }
  for (const paint of visiblePaints(node.fillPaints)) {
    // The number is taken before the paint type is known. A paint that is skipped below leaves a
    // gap in the numbering, but the names stay unique.
    const layer = `layer${count++}`
    if (paint.type === 'SOLID' && paint.color)
      add(
        '',
        `let ${layer} = CALayer()`,
        `${layer}.backgroundColor = ${uiColor(paint.color, paint.opacity)}.cgColor`,
      )
    else if (isGradient(paint)) lines.push(...gradientLayerLines(layer, paint))
    else if (paint.type === 'IMAGE')
      add(
        '',
        `let ${layer} = CALayer()`,
        `${layer}.contents = UIImage(named: ${toSwiftString(node.name || 'image')})?.cgImage`,
        // Without this, the image would be stretched.
        `${layer}.contentsGravity = ${paint.imageScaleMode === 'FIT' ? '.resizeAspect' : '.resizeAspectFill'}`,
        `${layer}.masksToBounds = true`,
      )
    else continue
    // The lines from here on refer to the layer's variable, so each branch above must have
    // declared it. Paints that declare nothing leave through `continue`.
    lines.push(...cornerRadiusLines(node, layer))
    // An oval can't be described by a corner radius, so each fill gets its own mask layer, named
    // after it, such as `layer0Mask`.
    if (oval)
      add(`let ${layer}Mask = CAShapeLayer()`, `${layer}Mask.path = ${oval}`, `${layer}.mask = ${layer}Mask`)
    add(...placeSublayer(layer))
  }
  // The view's own layer is rounded as well, because the border from strokeLines is drawn on it
  // and follows its corner radius.
  if (corners) lines.push(codeLine(''), ...cornerRadiusLines(node, 'view.layer'))
  lines.push(...strokeLines(node, oval, `layer${count}`))
  return lines
}

function strokeLines(
  node: EngineNodeChange,
  ovalPathCode: string | false,
  layerVariable: string,
): CodeLine[] {
  const { strokePaints } = node
  const strokeWeight = valueOrDefault(node, 'strokeWeight')
  // A solid stroke wins over a gradient one, wherever they are in the list. Borders take a single
  // colour, so a gradient is reduced to its first stop and marked with a hint.
  const stroke =
    coveringPaint(strokePaints?.filter(isSolidPaint)) ?? coveringPaint(strokePaints?.filter(isGradient))
  const shade = stroke?.color ?? stroke?.stops?.[0]?.color
  if (!stroke || !shade) return []
  const color = `${uiColor(shade, stroke.opacity)}.cgColor`
  const hint = isGradient(stroke) ? { id: 'unsupported_gradient_paint' } : undefined
  // A layer border follows a rectangle with rounded corners, which also covers circles. Only an
  // oval needs the separate shape layer below.
  if (!ovalPathCode)
    return [
      codeLine(`view.layer.borderWidth = ${formatShortNumber(strokeWeight)}`),
      codeLine(`view.layer.borderColor = ${color}`, 0, hint),
    ]
  // `fillColor` is set to nil because a shape layer is filled with black by default, which would
  // hide the fills underneath.
  return [
    codeLine(''),
    codeLine(`let ${layerVariable} = CAShapeLayer()`),
    codeLine(`${layerVariable}.path = ${ovalPathCode}`),
    codeLine(`${layerVariable}.fillColor = nil`),
    codeLine(`${layerVariable}.lineWidth = ${formatShortNumber(strokeWeight)}`),
    codeLine(`${layerVariable}.strokeColor = ${color}`, 0, hint),
    ...placeSublayer(layerVariable).map((code) => codeLine(code)),
  ]
}

function gradientLayerLines(layerVariable: string, paint: EnginePaint): CodeLine[] {
  const { stops = [], opacity } = paint
  const handles = gradientHandles(paint) ?? {
    start: { x: 0, y: 0.5 },
    end: { x: 1, y: 0.5 },
    center: { x: 0.5, y: 0.5 },
    width: { x: 0.5, y: 1 },
  }
  const linear = paint.type === 'GRADIENT_LINEAR'
  const angular = paint.type === 'GRADIENT_ANGULAR'
  // Angular and radial gradients start at their centre. With the fallback handles, a radial
  // gradient ends at x = 1 + 0.5 - 0.5 = 1 and y = 0.5 + 1 - 0.5 = 1, the bottom right corner.
  const from = linear ? handles.start : handles.center
  // A radial gradient reaches from its centre to the corner of its bounding box.
  const to =
    linear || angular
      ? handles.end
      : { x: handles.end.x + handles.width.x - from.x, y: handles.end.y + handles.width.y - from.y }
  const point = ({ x, y }: typeof from) => `CGPoint(x: ${formatShortNumber(x)}, y: ${formatShortNumber(y)})`
  // A linear gradient needs no type line, since axial is the default of CAGradientLayer. Colours
  // and locations are built from the same stops in the same order, so the two lists match entry by
  // entry.
  return [
    codeLine(''),
    codeLine(`let ${layerVariable} = CAGradientLayer()`),
    ...(linear ? [] : [codeLine(`${layerVariable}.type = ${angular ? '.conic' : '.radial'}`)]),
    codeLine(`${layerVariable}.colors = [`),
    ...stops.map(({ color }) => codeLine(`${uiColor(color, opacity)}.cgColor,`, 1)),
    codeLine(']'),
    codeLine(
      `${layerVariable}.locations = [${stops.map(({ position }) => formatShortNumber(position)).join(', ')}]`,
    ),
    codeLine(`${layerVariable}.startPoint = ${point(from)}`),
    codeLine(`${layerVariable}.endPoint = ${point(to)}`),
  ]
}
