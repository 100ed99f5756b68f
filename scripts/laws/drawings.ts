import { greatestDifference, type Picture } from '../../e2e/image-difference.ts'
import { drawPixels, pictureLook } from '../../engine/export/pixels.ts'
import { documentOf, layer, type TestEngine, testEngine } from '../../engine/fixture.ts'
import { kit } from '../../engine/look/kit.ts'
import { paintLayersWithMasks } from '../../engine/look/masks.ts'
import { color, type Dice } from '../../engine/paint/random-tests/layers.ts'
import type { EngineNodeChange } from '../../src/shared/schema/index.ts'
import { svgToMessage } from '../../src/shared/svg/message.ts'
import { Fault, type PropertyTest } from './law.ts'

type Fields = Record<string, unknown>

interface Case {
  layers: EngineNodeChange[]
}

const SIDE = 240
const BOARD = '1:1'
const WHITE = { r: 1, g: 1, b: 1, a: 1 }
/** Tolerated difference between two images. An edge that is off by one pixel gives 0.25, different smoothing less. */
const SMOOTHING_TOLERANCE = 0.2
const SHAPES = ['ROUNDED_RECTANGLE', 'ROUNDED_RECTANGLE', 'ELLIPSE', 'STAR', 'REGULAR_POLYGON', 'LINE']

function randomTransform(d: Dice): Fields {
  const turn = d.is(0.2) ? (d.int(1, 11) * Math.PI) / 6 : 0
  const flip = d.is(0.1) ? -1 : 1
  const [cos, sin] = [Math.cos(turn), Math.sin(turn)]
  const [x, y] = [d.int(0, 160), d.int(0, 160)]
  return { m00: cos * flip, m01: -sin, m02: x, m10: sin * flip, m11: cos, m12: y }
}

const randomSolidFill = (d: Dice): Fields => ({
  type: 'SOLID',
  color: color(d),
  opacity: d.of([1, 1, 0.4]),
})

const randomGradient = (d: Dice, kinds: readonly string[]): Fields => ({
  type: d.of(kinds),
  stops: [0, 0.4, 1].map((position) => ({ position, color: color(d, d.of([1, 1, 0.3])) })),
  transform: d.of([
    { m00: 1, m01: 0, m02: 0, m10: 0, m11: 1, m12: 0 },
    { m00: 0.8, m01: 0.5, m02: -0.1, m10: -0.5, m11: 0.8, m12: 0.2 },
  ]),
})

function randomAppearance(d: Dice, type: string): Fields {
  const [plain, all] = [
    ['GRADIENT_LINEAR', 'GRADIENT_RADIAL'],
    ['GRADIENT_LINEAR', 'GRADIENT_RADIAL', 'GRADIENT_ANGULAR', 'GRADIENT_DIAMOND'],
  ]
  if (type === 'LINE')
    return { fillPaints: [], strokePaints: [randomSolidFill(d)], strokeWeight: d.of([1, 4, 9]) }
  return {
    fillPaints: d.is(0.85) ? [d.is(0.7) ? randomSolidFill(d) : randomGradient(d, all)] : [],
    ...(d.is(0.45) && {
      strokePaints: [d.is(0.7) ? randomSolidFill(d) : randomGradient(d, plain)],
      strokeWeight: d.of([1, 3, 8]),
      strokeAlign: d.of(['INSIDE', 'CENTER', 'OUTSIDE']),
      ...(d.is(0.3) && { strokeJoin: d.of(['ROUND', 'BEVEL']) }),
      // An odd fraction prevents dashes from ending exactly with the line, where a rounding error would decide whether
      // another dash begins.
      ...(d.is(0.2) && { dashPattern: [d.int(3, 12), d.int(3, 9) + 0.37] }),
    }),
    ...(d.is(0.25) && { opacity: d.of([0.3, 0.6]) }),
  }
}

const OWN: Record<string, (d: Dice) => Fields> = {
  ROUNDED_RECTANGLE: (d) => ({ cornerRadius: d.of([0, 0, 4, 20, 60]) }),
  FRAME: (d) => ({ cornerRadius: d.of([0, 0, 20]), frameMaskDisabled: d.is(0.4) }),
  STAR: (d) => ({ count: d.int(3, 9), starInnerScale: d.int(2, 9) / 10 }),
  REGULAR_POLYGON: (d) => ({ count: d.int(3, 9) }),
}

/** Returns random layers for a parent, nested three levels deep at most. */
function randomChildren(d: Dice, parent: string, count: number, depth = 0): EngineNodeChange[] {
  return Array.from({ length: count }).flatMap((_, i) => {
    const guid = `${parent}${i + 1}`
    const type = d.of(depth < 3 ? [...SHAPES, 'FRAME', 'FRAME', 'GROUP'] : SHAPES)
    const size = { x: d.int(8, 140), y: type === 'LINE' ? 0 : d.int(8, 120) }
    const fields = {
      type,
      size,
      transform: randomTransform(d),
      ...randomAppearance(d, type),
      ...OWN[type]?.(d),
    }
    const group = {
      type: 'FRAME',
      resizeToFit: true,
      frameMaskDisabled: true,
      fillPaints: [],
      strokePaints: [],
    }
    const own = layer(
      guid,
      parent,
      String.fromCharCode(34 + i),
      type === 'GROUP' ? { ...fields, ...group } : fields,
    )
    return [
      own,
      ...(['FRAME', 'GROUP'].includes(type) ? randomChildren(d, guid, d.int(1, 3), depth + 1) : []),
    ]
  })
}

function renderPage({ it }: TestEngine): Picture {
  it.updateDerivedState()
  const box = { x: 0, y: 0, width: SIDE, height: SIDE }
  const paint = (canvas: Parameters<typeof paintLayersWithMasks>[0]) =>
    paintLayersWithMasks(canvas, it.shownPage!.children, pictureLook(it, 1))
  return drawPixels(box, SIDE, SIDE, WHITE, false, paint)!
}

/** Exports a random design as SVG and imports it again. The import must look like the original. */
export const svgRoundTrip: PropertyTest<Case> = {
  generateCase: (d) => ({ layers: randomChildren(d, BOARD, d.int(1, 4)) }),
  checkCase({ layers }) {
    const board = layer(BOARD, '0:1', '!', {
      type: 'FRAME',
      size: { x: SIDE, y: SIDE },
      fillPaints: [{ type: 'SOLID', color: WHITE }],
    })
    const engine = testEngine(documentOf(board, ...layers), 1, kit())
    const answer = engine.exportNodes([BOARD], { imageType: 'SVG' })
    if (!('bytes' in answer)) throw new Fault('nothing is exported')
    const svg = new TextDecoder().decode(answer.bytes)
    const { message } = svgToMessage(svg, undefined, { frame: true, asShown: true })
    if (!message) throw new Fault('nothing comes back')
    const back = testEngine(undefined, 1, kit())
    back.paste(message, { inPlace: true })
    const by = greatestDifference(renderPage(engine), renderPage(back))
    if (by > SMOOTHING_TOLERANCE) throw new Fault(`it comes back with another look: ${by}\n${svg}`)
  },
}
