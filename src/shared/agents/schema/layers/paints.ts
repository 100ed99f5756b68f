import { colorToHex, parseColorValue } from '../../../design/tool-colors.ts'
import { isObject } from '../../../json.ts'
import { type Color, DEFAULTS, type EngineNodeChange } from '../../../schema/index.ts'
import { validateList } from '../limits.ts'
import { convertForAgents, convertFromAgents } from '../values.ts'

export type Paint = NonNullable<EngineNodeChange['fillPaints']>[number]

const { transform: IDENTITY } = DEFAULTS.Paint
const OPAQUE_BLACK = { r: 0, g: 0, b: 0, a: 1 }

const MORE: Readonly<Record<string, Paint>> = {
  IMAGE: { imageScaleMode: 'FILL', transform: IDENTITY },
  VIDEO: { imageScaleMode: 'FILL', transform: IDENTITY },
  PATTERN: {
    scale: 1,
    patternSpacing: { x: 0, y: 0 },
    patternTileType: 'RECTANGULAR',
    horizontalAlignment: 'START',
    verticalAlignment: 'START',
    transform: IDENTITY,
  },
  NOISE: {
    color: { ...OPAQUE_BLACK, a: 0.25 },
    noiseType: 'MONOTONE',
    density: 1,
    noiseSize: { x: 0.5, y: 0.5 },
  },
}

const isGradient = (type: string | undefined) => type?.startsWith('GRADIENT_') === true

/**
 * Returns the default values of a new paint. Gradients run from left to right by default, so linear ones need no
 * rotation.
 */
function paintDefaults(type: string): Paint {
  const common = { type, opacity: 1, visible: true, blendMode: 'NORMAL' } as Paint
  if (isGradient(type)) return { ...common, transform: IDENTITY }
  return { ...common, ...(Object.hasOwn(MORE, type) ? MORE[type] : { color: OPAQUE_BLACK }) }
}

/** Makes a solid paint's colour opaque, and moves the transparency to the paint's opacity. */
function moveAlphaToOpacity(paint: Paint): Paint {
  const { a = 1, ...color } = paint.color ?? OPAQUE_BLACK
  return { ...paint, color: { ...color, a: 1 }, opacity: (paint.opacity ?? 1) * a }
}

/**
 * Checks whether a paint has everything that is needed to draw it. If not, returns the end of an error message that
 * starts with the paint's path. Returns null if the paint is complete.
 */
function findPaintProblem(paint: Paint): string | null {
  const { type } = paint
  if (isGradient(type) && (paint.stops?.length ?? 0) < 2)
    return '.stops: a gradient needs at least two stops [{color, position}]'
  if ((type === 'IMAGE' || type === 'VIDEO') && !paint.image && !paint.video)
    return ".imageRef: an image's hash (read one with get_design_context, or place an image in the app)"
  if (type === 'VIDEO' && !paint.video) return ".videoRef: the video's hash"
  if (type === 'PATTERN' && !paint.sourceNodeId) return '.sourceNodeId: the layer to tile ("123:456")'
  if (type === 'CUSTOM' && !paint.customEffectId)
    return '.customEffectId: a shader paint needs its shader (copy one read from get_design_context)'
  return null
}

function parsePaint(value: unknown, path: string, errors: string[]): Paint | null {
  if (typeof value === 'string') {
    const color = parseColorValue(value)
    if (color) return moveAlphaToOpacity({ ...paintDefaults('SOLID'), color })
    errors.push(`${path}: ${JSON.stringify(value)} is not a colour`)
    return null
  }
  if (!isObject(value)) {
    errors.push(`${path}: a paint object`)
    return null
  }
  const hasImage = value.imageRef !== undefined || value.imageHash !== undefined
  const type = typeof value.type === 'string' ? value.type.toUpperCase() : hasImage ? 'IMAGE' : 'SOLID'
  const before = errors.length
  const given = convertFromAgents('Paint', false, { ...value, type }, path, errors) as Paint
  if (errors.length > before) return null
  const whole = { ...paintDefaults(type), ...given }
  const paint = type === 'SOLID' ? moveAlphaToOpacity(whole) : whole
  const problem = findPaintProblem(paint)
  if (problem) errors.push(`${path}${problem}`)
  return problem ? null : paint
}

/**
 * Keeps a translucent colour that comes from a variable. Agents only see a single opacity, the product of the colour's
 * and the paint's. If an agent didn't change the colour, only the paint's opacity is changed.
 */
function restoreColorAlpha(paint: Paint, currentPaints: readonly Paint[]): Paint {
  const isIt = ({ type, color }: Paint) =>
    type === 'SOLID' && color && color.a > 0 && color.a < 1 && hasSameRgb(color, paint.color!)
  const color = paint.type === 'SOLID' && currentPaints.find(isIt)?.color
  const { opacity = 1 } = paint
  // agents write the opacity with two hexadecimal digits, so it may be wrong by 1/255
  if (!color || opacity > color.a + 1 / 255) return paint
  return { ...paint, color, opacity: Math.min(1, opacity / color.a) }
}

const hasSameRgb = (a: Color, b: Color) => colorToHex({ ...a, a: 1 }) === colorToHex({ ...b, a: 1 })

/**
 * Parses the paints that an agent wrote, the bottom one first. Invalid paints are reported in `errors` and left out.
 * Returns undefined if the value isn't a list. `currentPaints` contains the layer's current paints.
 */
export function parsePaints(
  value: unknown,
  path: string,
  errors: string[],
  currentPaints: readonly Paint[] = [],
): Paint[] | undefined {
  if (value === null) return []
  const list = typeof value === 'string' ? [value] : value
  return validateList('Paint', list, path, errors, '"#RRGGBB" or a list of paints')?.flatMap((each, i) => {
    const paint = parsePaint(each, `${path}[${i}]`, errors)
    return paint ? restoreColorAlpha(paint, currentPaints) : []
  })
}

const COLORED: ReadonlySet<string | undefined> = new Set(['SOLID', 'NOISE', 'CUSTOM'])

/** Describes paints for agents in the form that `parsePaints` reads. */
export const describePaints = (paints: readonly Paint[] = []): Record<string, unknown>[] =>
  paints.map((paint) => {
    const { color, opacity, ...rest } = convertForAgents('Paint', false, paint) as Record<string, unknown>
    const { type = 'SOLID' } = paint
    if (type !== 'SOLID')
      return {
        ...rest,
        ...(COLORED.has(type) && color !== undefined && { color }),
        ...(opacity !== undefined && { opacity }),
      }
    const { a = 1, ...rgb } = paint.color ?? OPAQUE_BLACK
    return { type, ...rest, color: colorToHex({ ...rgb, a: a * (paint.opacity ?? 1) }) }
  })
