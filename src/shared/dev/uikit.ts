import { isText } from '../document/kinds.ts'
import { isGradient } from '../look/gradient.ts'
import type { Color, EnginePaint } from '../schema/index.ts'
import { cornersOf } from './box.ts'
import { gradientHandles } from './css-paints.ts'
import { COLLAPSE_AFTER, type CodeLine, type CodeSection, type InspectInput, sizeOf } from './inspection.ts'
import { charactersOf, line, rotationOf, swiftString } from './native.ts'
import { num, rounded } from './numbers.ts'
import { firstSolid, visibleEffects, visiblePaints } from './paints.ts'
import { typographyOf } from './type-info.ts'

const NOTICE = 'A starting point: check fonts, images and constraints in your project'
const BLACK: Color = { r: 0, g: 0, b: 0, a: 1 }

const uiColor = ({ r, g, b, a = 1 }: Color, opacity = 1) =>
  `UIColor(red: ${num(r)}, green: ${num(g)}, blue: ${num(b)}, alpha: ${num(a * opacity)})`

/** What a text's height is to its size where nobody chose a line height. */
const NATURAL_HEIGHT = 1.21

export function uikitSections({ node }: Pick<InspectInput, 'node'>): CodeSection[] {
  const text = isText(node.type)
  const view = text ? 'UILabel' : 'UIView'
  const { x: width, y: height } = sizeOf(node)
  const { opacity = 1, transform } = node
  const rotation = rotationOf(node)
  const codes = [
    `var view = ${view}()`,
    `view.frame = CGRect(x: 0, y: 0, width: ${num(width)}, height: ${num(height)})`,
  ]
  const constraint = (anchor: string, to: string) => `view.${anchor}Anchor.constraint(${to}).isActive = true`
  const lines: CodeLine[] = [
    line(`// ${NOTICE}`),
    ...codes.map((code) => line(code)),
    ...(text ? labelCodes({ node }).map((code) => line(code)) : sublayers({ node })),
    ...(opacity !== 1 ? [line(`view.alpha = ${rounded(opacity, 4)}`)] : []),
    ...(rotation
      ? [
          line(
            `view.transform = CGAffineTransform(rotationAngle: ${rounded((-rotation * Math.PI) / 180, 4)})`,
          ),
        ]
      : []),
    ...[
      '',
      'var parent = self.view!',
      'parent.addSubview(view)',
      'view.translatesAutoresizingMaskIntoConstraints = false',
      constraint('width', `equalToConstant: ${num(width)}`),
      constraint('height', `equalToConstant: ${num(height)}`),
      constraint('leading', `equalTo: parent.leadingAnchor, constant: ${num(transform?.m02 ?? 0)}`),
      constraint('top', `equalTo: parent.topAnchor, constant: ${num(transform?.m12 ?? 0)}`),
    ].map((code) => line(code)),
  ]
  return [{ name: view, language: 'swift', lines, collapseAfterIndex: COLLAPSE_AFTER }]
}

const ALIGNMENT: Partial<Record<string, string>> = {
  CENTER: '.center',
  RIGHT: '.right',
  JUSTIFIED: '.justified',
}

function labelCodes({ node }: Pick<InspectInput, 'node'>): string[] {
  const type = typographyOf(node)
  const fill = firstSolid(node.fillPaints)
  const plain = (name: string) => name.replace(/\s+/g, '')
  const font = swiftString(`${plain(type.family)}-${plain(type.style)}`)
  const spaced = type.lineHeightPx !== null
  const style = (key: string) => `NSAttributedString.Key.${key}: NSUnderlineStyle.single.rawValue`
  const attributes = [
    type.letterSpacingPx && `NSAttributedString.Key.kern: ${num(type.letterSpacingPx)}`,
    type.decoration === 'UNDERLINE' && style('underlineStyle'),
    type.decoration === 'STRIKETHROUGH' && style('strikethroughStyle'),
    spaced && 'NSAttributedString.Key.paragraphStyle: paragraphStyle',
  ].filter(Boolean)
  const align = ALIGNMENT[type.align]
  return [
    `view.textColor = ${fill?.color ? uiColor(fill.color, fill.opacity) : uiColor(BLACK)}`,
    `view.font = UIFont(name: ${font}, size: ${num(type.size)})`,
    ...(spaced
      ? [
          'var paragraphStyle = NSMutableParagraphStyle()',
          `paragraphStyle.lineHeightMultiple = ${num(type.lineHeightPx! / (type.size * NATURAL_HEIGHT))}`,
        ]
      : []),
    // a dictionary without entries has a colon
    `view.attributedText = NSMutableAttributedString(string: ${swiftString(charactersOf(node))}, attributes: [${attributes.join(', ') || ':'}])`,
    ...(align ? [`view.textAlignment = ${align}`] : []),
  ]
}

function sublayers({ node }: Pick<InspectInput, 'node'>): CodeLine[] {
  const lines: CodeLine[] = []
  const add = (...codes: string[]) => lines.push(...codes.map((code) => line(code)))
  let count = 0
  const placed = (layer: string) =>
    add(
      `${layer}.bounds = view.bounds`,
      `${layer}.position = view.center`,
      `view.layer.addSublayer(${layer})`,
    )
  const corners = cornersOf(node)
  for (const { type, color, radius = 0, offset } of visibleEffects(node)) {
    if (type !== 'DROP_SHADOW') continue
    const layer = `layer${count++}`
    const shade = color ?? { ...BLACK, a: 0.25 }
    add(
      '',
      `let ${layer} = CALayer()`,
      `${layer}.shadowPath = UIBezierPath(roundedRect: view.bounds, cornerRadius: ${num(corners?.tl ?? 0)}).cgPath`,
      `${layer}.shadowColor = ${uiColor({ ...shade, a: 1 })}.cgColor`,
      `${layer}.shadowOpacity = ${num(shade.a ?? 1)}`,
      `${layer}.shadowRadius = ${num(radius / 2)}`,
      `${layer}.shadowOffset = CGSize(width: ${num(offset?.x ?? 0)}, height: ${num(offset?.y ?? 0)})`,
    )
    placed(layer)
  }
  for (const paint of visiblePaints(node.fillPaints)) {
    const layer = `layer${count++}`
    if (paint.type === 'SOLID' && paint.color)
      add(
        '',
        `let ${layer} = CALayer()`,
        `${layer}.backgroundColor = ${uiColor(paint.color, paint.opacity)}.cgColor`,
      )
    else if (isGradient(paint)) lines.push(...gradientLayer(layer, paint))
    else if (paint.type === 'IMAGE')
      add(
        '',
        `let ${layer} = CALayer()`,
        `${layer}.contents = UIImage(named: ${swiftString(node.name || 'image')})?.cgImage`,
      )
    else continue
    placed(layer)
  }
  if (corners) add('', `view.layer.cornerRadius = ${num(corners.tl)}`)
  const stroke = firstSolid(node.strokePaints)
  if (stroke?.color)
    add(
      `view.layer.borderWidth = ${num(node.strokeWeight ?? 1)}`,
      `view.layer.borderColor = ${uiColor(stroke.color, stroke.opacity)}.cgColor`,
    )
  return lines
}

function gradientLayer(layer: string, paint: EnginePaint): CodeLine[] {
  const { stops = [], opacity } = paint
  const handles = gradientHandles(paint) ?? {
    start: { x: 0, y: 0.5 },
    end: { x: 1, y: 0.5 },
    center: { x: 0.5, y: 0.5 },
    width: { x: 0.5, y: 1 },
  }
  const linear = paint.type === 'GRADIENT_LINEAR'
  const angular = paint.type === 'GRADIENT_ANGULAR'
  const from = linear ? handles.start : handles.center
  // a round one reaches from its middle to the corner of the box around it
  const to =
    linear || angular
      ? handles.end
      : { x: handles.end.x + handles.width.x - from.x, y: handles.end.y + handles.width.y - from.y }
  const point = ({ x, y }: typeof from) => `CGPoint(x: ${num(x)}, y: ${num(y)})`
  return [
    line(''),
    line(`let ${layer} = CAGradientLayer()`),
    ...(linear ? [] : [line(`${layer}.type = ${angular ? '.conic' : '.radial'}`)]),
    line(`${layer}.colors = [`),
    ...stops.map(({ color }) => line(`${uiColor(color, opacity)}.cgColor,`, 1)),
    line(']'),
    line(`${layer}.locations = [${stops.map(({ position }) => num(position)).join(', ')}]`),
    line(`${layer}.startPoint = ${point(from)}`),
    line(`${layer}.endPoint = ${point(to)}`),
  ]
}
