/*
 * Runs vector commands on small drawings and checks what they leave behind: flattening, outlining,
 * boolean shapes, masks, pathfinder, repeats, brushes, the path tool and image tracing. A typical
 * test builds an engine from plain layer descriptions, runs a command by name, and compares
 * rendered pixels or stored records from before and after. The fixture numbers its layers from
 * 1:10 in drawing order, children directly after their parent, and many tests rely on those keys.
 * Pixel checks show that the look is kept, while record checks show that undo, cancelling or a
 * refusal restores the document. Each test makes its own engine; only the CanvasKit instance is
 * shared.
 */
import type { CanvasKit } from 'canvaskit-wasm'
import { beforeAll, describe, expect, it } from 'vitest'
import type { Paint } from '../../src/shared/schema/index.ts'
import { runCommand } from '../commands/run.ts'
import { type CommandName, E_READONLY, OK } from '../engine.ts'
import { regionPixels } from '../export/thumbnails.ts'
import { CanvasInput } from '../input/input.ts'
import type { EngineInstance } from '../instance.ts'
import { createTestEngine, type Drawn, solidPaint, startPaintingInNode } from '../look/fixture.ts'
import { networkOf } from '../look/outline.ts'
import { hooks } from '../parts.ts'

/**
 * Assigned in `beforeAll`, which runs after the tests have been registered. Use it inside test
 * bodies only, as it is still undefined while the `describe` callbacks run.
 */
let kit: CanvasKit
beforeAll(async () => {
  kit = await startPaintingInNode()
})

/**
 * Renders the 200 by 200 units from (-20, -20) at one pixel per unit. The margin of 20 catches
 * strokes and shadows that reach over the top or left edge, and every pixel lookup below has to
 * add it.
 */
const picture = (engine: EngineInstance): Uint8ClampedArray =>
  regionPixels(engine, { x: -20, y: -20, w: 200, h: 200, width: 200, height: 200 })?.pixels ??
  new Uint8ClampedArray()

/**
 * Counts the pixels that differ clearly. Outlines that are drawn in another way may differ slightly along their edges.
 */
function different(a: Uint8ClampedArray, b: Uint8ClampedArray): number {
  let count = 0
  for (let i = 0; i < a.length; i += 4) {
    // Compares red, green and blue, but not alpha. A pixel counts once, however many channels
    // differ: 100 against 190 is still equal enough, 100 against 191 is not.
    if ([0, 1, 2].some((k) => Math.abs(a[i + k] - b[i + k]) > 90)) count++
  }
  return count
}

/**
 * Takes a snapshot of the stored fields of all nodes. Each record is copied, because a later
 * change to a field of the live record would otherwise show up in the snapshot too.
 */
const records = (engine: EngineInstance) =>
  Object.fromEntries([...engine.doc.all()].map((n) => [n.key, { ...n.rec }]))

const blue = [solidPaint(0, 0, 1)]
const red = [solidPaint(1, 0, 0)]
/**
 * Half see-through, so that a part painted twice or a lost backdrop changes the picture.
 */
const half = [solidPaint(0, 0.6, 0, 0.5)]

/**
 * A pure rotation, as 0.8² + 0.6² = 1, so sizes stay the same. The layer's origin lands on (60,
 * 10), and no straight edge of an upright shape stays parallel to the pixels.
 */
const turned = { m00: 0.8, m01: -0.6, m02: 60, m10: 0.6, m11: 0.8, m12: 10 }
/**
 * Each scene is a list of page layers from back to front. They combine features whose look is
 * easily lost when a shape becomes a path: rotation, gradients, effects, wavy strokes, clipping,
 * masks, mirroring and text.
 */
const scenes: Record<string, Drawn[]> = {
  'a stroked box': [{ cornerRadius: 12, fillPaints: blue, strokePaints: red, strokeWeight: 6 }],
  'a turned star in a frame': [
    {
      type: 'FRAME',
      x: 10,
      y: 5,
      w: 150,
      h: 150,
      fillPaints: half,
      children: [
        { type: 'STAR', transform: turned, fillPaints: red, strokePaints: blue, strokeAlign: 'CENTER' },
      ],
    },
  ],
  'a turned star with a gradient and a shadow': [
    {
      type: 'STAR',
      transform: turned,
      fillPaints: [
        {
          type: 'GRADIENT_LINEAR',
          stops: [
            { color: { r: 1, g: 0, b: 0, a: 1 }, position: 0.45 },
            { color: { r: 0, g: 0, b: 1, a: 1 }, position: 0.55 },
          ],
        },
      ],
      effects: [
        { type: 'DROP_SHADOW', offset: { x: 30, y: 0 }, radius: 0, color: { r: 0, g: 0, b: 0, a: 1 } },
      ],
    },
  ],
  'a wavy line outside of a box': [
    {
      x: 20,
      y: 20,
      fillPaints: blue,
      strokePaints: red,
      strokeWeight: 6,
      strokeAlign: 'OUTSIDE',
      dynamicStrokeSettings: { frequency: 5, wiggle: 15, smoothen: 0.5 },
    },
  ],
  'a see-through union with a shadow inside': [
    {
      type: 'BOOLEAN_OPERATION',
      booleanOperation: 'UNION',
      w: 120,
      h: 120,
      fillPaints: half,
      effects: [
        { type: 'INNER_SHADOW', offset: { x: 12, y: 12 }, radius: 2, color: { r: 1, g: 0, b: 0, a: 1 } },
      ],
      children: [
        { w: 80, h: 80 },
        { x: 40, y: 40, w: 80, h: 80 },
      ],
    },
  ],
  'a blurred line': [
    {
      type: 'ELLIPSE',
      x: 20,
      y: 20,
      fillPaints: [],
      strokePaints: red,
      strokeWeight: 20,
      effects: [{ type: 'FOREGROUND_BLUR', radius: 30 }],
    },
  ],
  'a frame that cuts and a mask': [
    {
      type: 'FRAME',
      w: 120,
      h: 120,
      fillPaints: half,
      children: [
        { x: 80, y: 80, w: 80, h: 80, fillPaints: red },
        { type: 'ELLIPSE', w: 70, h: 70, mask: true, fillPaints: blue },
        { x: 20, w: 100, h: 60, fillPaints: blue },
      ],
    },
  ],
  'mirrored halves that overlap': [
    { w: 60, h: 60, fillPaints: blue },
    {
      w: 60,
      h: 60,
      fillPaints: blue,
      transform: { m00: -1, m01: 0, m02: 100, m10: 0, m11: 1, m12: 10 },
    },
  ],
  'unlike shapes': [
    { w: 80, h: 80, fillPaints: blue },
    { type: 'ELLIPSE', x: 40, y: 40, w: 80, h: 80, fillPaints: red, strokePaints: half, strokeWeight: 9 },
    { type: 'TEXT', x: 5, y: 90, fontSize: 40, textData: { characters: 'Ag' }, fillPaints: half },
  ],
}

describe.each(Object.entries(scenes))('%s', (_name, layers) => {
  // Searches the whole description, nested layers included, so `OUTLINE_STROKE` is only tried on
  // scenes in which some layer has a stroke.
  const stroked = JSON.stringify(layers).includes('strokePaints')
  it.each(stroked ? (['FLATTEN', 'OUTLINE_STROKE'] as const) : (['FLATTEN'] as const))(
    'looks the same after %s and is restored by undo',
    (command) => {
      const engine = createTestEngine(kit, layers)
      const before = picture(engine)
      const stored = records(engine)
      const refs = engine.doc.pages[0].nodes.map((n) => n.key)
      // A scene whose first layer has exactly one child aims at that child. This way the turned
      // star is converted inside its frame, where its position depends on the parent; other scenes
      // use all page layers.
      const target = layers[0].children?.length === 1 ? [engine.doc.pages[0].nodes[0].nodes[0].key] : refs
      const result = runCommand(engine, command, { refs: target })
      expect(result.status).toBe(0)
      expect(result.created.map((ref) => engine.doc.node(ref)?.type)).toContain('VECTOR')
      // Allows for a few edge pixels out of 40,000, since a path may be smoothed differently from
      // the original shape.
      expect(different(before, picture(engine))).toBeLessThan(12)
      expect(engine.steps.undo()).toBe(true)
      // A single undo has to bring back every record, so the command must form exactly one step.
      expect(records(engine)).toEqual(stored)
    },
  )
})

// The last column is the largest number of points that the outline may have.
it.each([
  ['LINE', { w: 140, h: 0, y: 60 }, 10],
  ['ELLIPSE', { w: 140, h: 90 }, 40],
] as const)('outlining a %s of varying width gives few points and the same appearance', (type, box, most) => {
  const variableWidthPoints = [0, 0.5, 1].map((position) => {
    // Gives 0 at both ends and 0.5 in the middle, so the stroke swells from a point to its full
    // width and narrows again.
    const side = 0.5 - Math.abs(position - 0.5)
    return { position, ascent: side, descent: side }
  })
  const stroke: Drawn = { strokePaints: blue, strokeWeight: 16, strokeAlign: 'CENTER', variableWidthPoints }
  const engine = createTestEngine(kit, [{ type, ...box, ...stroke, fillPaints: [] }])
  const before = picture(engine)
  const { created } = runCommand(engine, 'OUTLINE_STROKE', { refs: [engine.doc.pages[0].nodes[0].key] })
  expect(networkOf(engine.doc.node(created[0])!)!.vertices.length).toBeLessThanOrEqual(most)
  // No tolerance here: few points must not be bought with a visible change.
  expect(different(before, picture(engine))).toBe(0)
})

// The stroke is centred, so its outline has an outer and an inner edge. A circle needs 4 points
// for each; a box with round corners needs 8, two for each corner.
it.each([
  ['circle', { type: 'ELLIPSE' }, 4 + 4],
  ['box with round corners', { cornerRadius: 20 }, 8 + 8],
] as const)('outlining the stroke of a %s gives no needless points', (_, shape, count) => {
  const stroke: Drawn = { strokePaints: blue, strokeWeight: 8, strokeAlign: 'CENTER' }
  const engine = createTestEngine(kit, [{ w: 100, h: 100, ...shape, ...stroke }], [])
  const { created } = runCommand(engine, 'OUTLINE_STROKE', { refs: [engine.doc.pages[0].nodes[0].key] })
  expect(networkOf(engine.doc.node(created[0])!)!.vertices.length).toBe(count)
})

// Half the stroke, 100 units, lies on each side of the line, far more than the corner radius of
// 30. The inner edge therefore folds over itself at the bends, which could easily leave many tiny
// segments.
it('outlining a wide stroke around narrow bends gives few points', () => {
  const star: Drawn = { type: 'STAR', w: 1000, h: 300, cornerRadius: 30, fillPaints: [] }
  const engine = createTestEngine(kit, [
    { ...star, strokePaints: blue, strokeWeight: 200, strokeAlign: 'CENTER' },
  ])
  const { created } = runCommand(engine, 'OUTLINE_STROKE', { refs: [engine.doc.pages[0].nodes[0].key] })
  expect(networkOf(engine.doc.node(created[0])!)!.vertices.length).toBeLessThan(50)
})

it.each(['FLATTEN', 'BOOLEAN_UNION', 'PATHFINDER_DIVIDE', 'GROUP', 'FRAME_SELECTION'] as const)(
  '%s leaves no empty group behind',
  (command) => {
    // A frame with `resizeToFit` acts as a group here.
    const group = (x: number, ...children: Drawn[]): Drawn => ({
      type: 'FRAME',
      resizeToFit: true,
      x,
      children,
    })
    // The red box sits two groups deep. Once it has been moved out, removing the inner group also
    // empties the outer one, so the clean-up has to work its way upwards.
    const engine = createTestEngine(kit, [
      group(0, group(0, { fillPaints: red })),
      group(40, { fillPaints: blue }),
    ])
    // Only the boxes are passed as refs, not the groups around them.
    const refs = [...engine.doc.all()]
      .filter(({ type }) => type === 'ROUNDED_RECTANGLE')
      .map(({ key }) => key)
    const { created } = runCommand(engine, command, { refs })
    // The group of the front box survives and holds the result. The two nested groups of the red
    // box are gone.
    expect(engine.doc.pages[0].nodes).toHaveLength(1)
    expect(engine.doc.pages[0].nodes[0].nodes.map(({ key }) => key)).toEqual(created)
  },
)

describe('boolean shapes', () => {
  // Two squares of 80 units that overlap between 40 and 80 on both axes. Their keys are 1:10 for
  // the blue one at the back and 1:11 for the red one in front.
  const two: Drawn[] = [
    { w: 80, h: 80, fillPaints: blue },
    { x: 40, y: 40, w: 80, h: 80, fillPaints: red },
  ]
  // Reads the colour at a page position, without alpha. For (10, 10) the index is (30 * 200 + 30)
  // * 4 = 24120.
  const at = (engine: EngineInstance, x: number, y: number) => {
    const i = ((y + 20) * 200 + x + 20) * 4
    return [...picture(engine).slice(i, i + 3)]
  }
  // The colour of the bare page, which shows where nothing is drawn.
  const ground = [245, 245, 245]
  const [r, b] = [
    [255, 0, 0],
    [0, 0, 255],
  ]
  // The columns are the colours expected in the back square only, in the overlap and in the front
  // square only. Subtracting keeps the paint of the back layer; the other operations take that of
  // the front layer.
  it.each([
    ['BOOLEAN_UNION', r, r, r],
    ['BOOLEAN_SUBTRACT', b, ground, ground],
    ['BOOLEAN_INTERSECT', ground, r, ground],
    ['BOOLEAN_EXCLUDE', r, ground, r],
  ] as [CommandName, number[], number[], number[]][])('%s', (command, back, both, front) => {
    const engine = createTestEngine(kit, two)
    const { created } = runCommand(engine, command, { refs: ['1:10', '1:11'] })
    // The points 10, 60 and 110 on the diagonal lie in the back square only, in both, and in the
    // front square only.
    expect([at(engine, 10, 10), at(engine, 60, 60), at(engine, 110, 110)]).toEqual([back, both, front])
    expect(engine.selection).toEqual(created)
    // A second boolean operation on the result changes its type instead of wrapping it again.
    expect(runCommand(engine, 'BOOLEAN_UNION').created).toEqual(created)
  })

  // In these cases the top layer has no fill of its own. The boolean shape must find its paint in
  // a visible child or, for lines, in the stroke.
  it.each([
    ['groups', { type: 'FRAME', resizeToFit: true }, { fillPaints: red }],
    ['a repeat', { type: 'TRANSFORM' }, { fillPaints: red }],
    ['a frame without a fill', { type: 'FRAME', fillPaints: [] }, { fillPaints: red }],
    [
      'lines',
      {},
      {
        type: 'LINE',
        y: 50,
        h: 0,
        fillPaints: [],
        strokePaints: red,
        strokeWeight: 20,
        strokeAlign: 'CENTER',
      },
    ],
  ] as [string, Drawn, Drawn][])('of %s look like the visible content', (_, around, shape) => {
    // Puts the shape into the container if one is given. For lines there is none, so the line
    // itself moves to x. The pieces at 0 and 60 are 100 wide and overlap by 40.
    const piece = (x: number): Drawn => {
      const drawn = { x: 0, y: 0, w: 100, h: 100, ...shape }
      return around.type ? { x, y: 0, w: 100, h: 100, ...around, children: [drawn] } : { ...drawn, x }
    }
    const engine = createTestEngine(kit, [piece(0), piece(60)])
    const before = picture(engine)
    const refs = engine.doc.pages[0].nodes.map(({ key }) => key)
    runCommand(engine, 'BOOLEAN_UNION', { refs })
    // Both pieces are red and opaque, so joining them must not change a single pixel.
    expect(different(before, picture(engine))).toBe(0)
  })

  it('are named after their operation unless the user has renamed them', () => {
    const engine = createTestEngine(kit, two)
    const [shape] = runCommand(engine, 'BOOLEAN_UNION', { refs: ['1:10', '1:11'] }).created
    const name = () => engine.doc.node(shape!)?.get('name')
    runCommand(engine, 'BOOLEAN_SUBTRACT')
    // The name still equalled that of the current operation, so it follows the change.
    expect(name()).toBe('Subtract')
    engine.write('Rename', (write) => write.set(engine.doc.node(shape!)!, { name: 'Pin' }))
    runCommand(engine, 'BOOLEAN_EXCLUDE')
    // "Pin" differs from the name of the current operation, which marks it as the user's own.
    expect(name()).toBe('Pin')
  })

  it.each(['BOOLEAN_UNION', 'FLATTEN', 'USE_AS_MASK', 'PATHFINDER_TRIM', 'ADD_TRANSFORM_MODIFIER'] as const)(
    '%s puts its result at the index of the front layer',
    (command) => {
      // The layers get the keys 1:10 to 1:13. The refs below name the front layer first, so the
      // outcome can't depend on the order of the refs.
      const engine = createTestEngine(kit, [two[0], { name: 'between' }, two[1], { name: 'above' }])
      const [made] = runCommand(engine, command, { refs: ['1:12', '1:10'] }).created
      // The result stands between 1:11 and 1:13, where the front layer 1:12 was, and not at the
      // place of 1:10 below "between".
      expect(engine.doc.pages[0].nodes.map((node) => node.key)).toEqual(['1:11', made, '1:13'])
    },
  )

  it('refuses an empty intersection and leaves the layers unchanged', () => {
    // The first box ends at x 80 and the second starts at 200, so they have no common area.
    const engine = createTestEngine(kit, [two[0], { ...two[1], x: 200 }])
    const stored = records(engine)
    const result = runCommand(engine, 'BOOLEAN_INTERSECT', { refs: ['1:10', '1:11'] })
    expect(result.error).toEqual({ code: 'no-overlap' })
    // The overlap is only known after the layers have been wrapped, so the refusal comes in the
    // middle of the write. Equal records show that the wrapping was taken back.
    expect(records(engine)).toEqual(stored)
    // A single layer that isn't a boolean shape yet can't be combined with anything.
    expect(runCommand(engine, 'BOOLEAN_UNION', { refs: ['1:10'] }).error).toEqual({
      code: 'needs-two-shapes',
    })
  })

  it('uses the backmost layer as a mask and removes the mask again', () => {
    const engine = createTestEngine(kit, two)
    // Passes the front layer first; the blue box at the back must become the mask all the same.
    runCommand(engine, 'USE_AS_MASK', { refs: ['1:11', '1:10'] })
    // The mask itself isn't painted, so its own corner shows the page, and red remains only where
    // both boxes overlap.
    expect([at(engine, 10, 10), at(engine, 60, 60), at(engine, 110, 110)]).toEqual([ground, r, ground])
    // Used on a layer that is already a mask, the same command takes the mask off, and the red box
    // shows in full again.
    runCommand(engine, 'USE_AS_MASK', { refs: ['1:10'] })
    expect(at(engine, 110, 110)).toEqual(r)
  })
})

describe('pathfinder', () => {
  // The first two boxes overlap between x 30 and 60. The red one overlaps the second between x 60
  // and 90 and only touches the first along x 60.
  const three: Drawn[] = [
    { w: 60, h: 60, fillPaints: blue },
    { x: 30, w: 60, h: 60, fillPaints: blue },
    { x: 60, y: 30, w: 60, h: 60, fillPaints: red },
  ]
  // Dividing gives five pieces: three parts that belong to one box and two overlaps. Trimming
  // leaves one piece for each box, and merging also joins the two blue ones. The flag tells
  // whether the picture must stay the same.
  it.each([
    ['PATHFINDER_DIVIDE', 5, true],
    ['PATHFINDER_TRIM', 3, true],
    ['PATHFINDER_MERGE', 2, true],
    ['PATHFINDER_CROP', 1, false],
    ['PATHFINDER_OUTLINE', 3, false],
    ['PATHFINDER_MINUS_BACK', 1, false],
  ] as [CommandName, number, boolean][])('%s makes %d shapes', (command, count, looksSame) => {
    const engine = createTestEngine(kit, three)
    const before = picture(engine)
    const stored = records(engine)
    const { created, status } = runCommand(engine, command, { refs: ['1:10', '1:11', '1:12'] })
    expect(status).toBe(0)
    // The command creates one container, and the shapes are counted as its children.
    expect(engine.doc.node(created[0])?.nodes).toHaveLength(count)
    if (looksSame) expect(different(before, picture(engine))).toBeLessThan(12)
    engine.steps.undo()
    expect(records(engine)).toEqual(stored)
  })
})

/**
 * `satisfies` checks the shape of the object but keeps its narrow type, so the cases below can
 * spread it and replace single fields.
 */
const icon = { type: 'FRAME', x: 20, y: 20, w: 80, h: 80, fillPaints: [] } satisfies Drawn
/**
 * The second shape runs from x 60 to 120 in a frame 80 wide, so a part of it lies outside the
 * frame's bounds.
 */
const shapesInside: Drawn[] = [
  { w: 40, h: 60, fillPaints: red },
  { x: 60, y: 30, w: 60, h: 20, fillPaints: [solidPaint(0, 0.6, 0)] },
]
it.each<[string, Drawn]>([
  ['an icon without a ground', { ...icon, children: shapesInside }],
  ['a button with words', { ...icon, fillPaints: blue, children: shapesInside }],
  ['an icon of lines', { ...icon, children: [{ w: 60, h: 60, strokePaints: red, strokeWeight: 8 }] }],
  [
    'a mask group',
    {
      ...icon,
      resizeToFit: true,
      frameMaskDisabled: true,
      children: [{ type: 'ELLIPSE', w: 50, h: 50, mask: true, fillPaints: blue }, ...shapesInside],
    },
  ],
])('dividing, trimming or merging a shape and %s keeps the appearance', (_, layer) => {
  // Each command gets a new engine, since the result of one would be the input of the next. The
  // command is also passed as the message of the pixel check, so a failure tells which one it was.
  for (const command of ['PATHFINDER_DIVIDE', 'PATHFINDER_TRIM', 'PATHFINDER_MERGE'] as const) {
    const engine = createTestEngine(kit, [
      { w: 60, h: 60, fillPaints: blue },
      layer,
      { y: 99, visible: false },
    ])
    const [ground, drawn, hidden] = engine.doc.pages[0].nodes.map(({ key }) => key)
    const before = picture(engine)
    expect(runCommand(engine, command, { refs: [ground, drawn, hidden] }).status).toBe(OK)
    expect(different(before, picture(engine)), command).toBeLessThan(20)
    // The hidden layer was among the refs, but it must stay on the page instead of being used up.
    expect(engine.doc.node(hidden)?.page).toBeTruthy()
  }
})

it.each<[string, Drawn[]]>([
  [
    'a group of one colour',
    [{ type: 'GROUP', w: 100, h: 40, children: [{ fillPaints: red }, { x: 60, fillPaints: red }] }],
  ],
  [
    'shapes in a see-through frame',
    [{ type: 'FRAME', w: 99, h: 99, fillPaints: [], children: [{ fillPaints: blue }] }],
  ],
  [
    'joined shapes with a line and no fill',
    [
      {
        type: 'BOOLEAN_OPERATION',
        booleanOperation: 'UNION',
        w: 100,
        h: 100,
        fillPaints: [],
        strokePaints: red,
        strokeWeight: 2,
        children: [
          { w: 60, h: 60 },
          { x: 40, y: 40, w: 60, h: 60 },
        ],
      },
    ],
  ],
])('%s can be recoloured after flattening', (_, layers) => {
  const engine = createTestEngine(kit, layers)
  // The first created layer has to be one path that holds the paint itself. If it were a container
  // with painted children, the new fill below would not recolour them.
  const { created } = runCommand(engine, 'FLATTEN', { refs: [engine.doc.pages[0].nodes[0].key] })
  const path = engine.doc.node(created[0])!
  engine.write('Colour', (write) => write.set(path, { fillPaints: [solidPaint(0, 1, 0)] }))
  const pixels = picture(engine)
  // Index 1 of each pixel is green and the one before it is red, so this counts pure green pixels.
  // In the case of the joined shapes, the line alone would cover only about 800 pixels, an outline
  // of 400 units times 2, so passing 900 means that the area was filled.
  expect(pixels.filter((v, i) => i % 4 === 1 && v === 255 && pixels[i - 1] === 0).length).toBeGreaterThan(900)
})

describe('a frame in another variable mode', () => {
  // The value of the dark mode. It differs from all other colours of the scene, so finding it
  // proves that the mode was applied.
  const night = { r: 0, g: 0, b: 0.5, a: 1 }
  /**
   * Layer 1:11 is a frame in dark mode with a child, 1:12. Its siblings are a visible box (1:10) and a hidden box with
   * a stroke (1:13).
   */
  function scene(): EngineInstance {
    const engine = createTestEngine(kit, [
      { x: 120, w: 40, h: 40, fillPaints: blue },
      {
        type: 'FRAME',
        fillPaints: blue,
        strokePaints: red,
        strokeWeight: 8,
        children: [{ w: 50, fillPaints: red }],
      },
      { y: 120, visible: false, fillPaints: blue, strokePaints: red, strokeWeight: 8 },
    ])
    // Runs a command and returns the keys it created, which the next steps of the set-up need.
    const make = (name: CommandName, args: object) => runCommand(engine, name, { ...args }).created
    // Creating a collection returns two keys: the collection and its first mode.
    const [collection, light] = make('CREATE_VARIABLE_COLLECTION', { name: 'Theme' })
    const [dark] = make('ADD_VARIABLE_MODE', { collection, name: 'Dark' })
    const [variable] = make('CREATE_VARIABLE', { collection, type: 'COLOR', name: 'Ground' })
    // A new variable has the same value in every mode, so both modes are set to tell them apart:
    // yellow for light and dark blue for dark.
    make('SET_VARIABLE_VALUE', { variable, mode: light, value: { r: 1, g: 1, b: 0, a: 1 } })
    make('SET_VARIABLE_VALUE', { variable, mode: dark, value: night })
    make('BIND_VARIABLE', { refs: ['1:11'], target: 'fillPaints[0].color', variable })
    make('BIND_VARIABLE', { refs: ['1:11'], target: 'strokePaints[0].color', variable })
    // The mode is set on the frame alone. A result that lost it and used the light value would
    // turn yellow, which the pixel checks would notice.
    make('SET_VARIABLE_MODE', { refs: ['1:11'], collection, mode: dark })
    return engine
  }
  it.each<[CommandName, string[]]>([
    ['FLATTEN', ['1:11']],
    ['FLATTEN', ['1:10', '1:11', '1:13']],
    ['OUTLINE_STROKE', ['1:11', '1:13']],
  ])('keeps its colours after %s of %s, and leaves hidden layers unchanged', (command, refs) => {
    const engine = scene()
    const before = picture(engine)
    expect(runCommand(engine, command, { refs }).status).toBe(OK)
    expect(different(before, picture(engine))).toBeLessThan(20)
    // Two of the cases pass the hidden layer 1:13 along with the others, and it must still be on
    // the page afterwards.
    expect(engine.doc.node('1:13')?.page).toBeTruthy()
  })
  it.each(['BOOLEAN_UNION', 'PATHFINDER_DIVIDE'] as const)(
    'passes its colours on to the result of %s',
    (command) => {
      const engine = scene()
      const [made] = runCommand(engine, command, { refs: ['1:10', '1:11'] }).created
      // The union carries the colour itself, while dividing puts it on the pieces inside the
      // container, so both places are collected.
      const colors = [engine.doc.node(made)!, ...engine.doc.node(made)!.nodes].map(
        (node) => node.get('fillPaints')[0]?.color,
      )
      expect(colors).toContainEqual(night)
    },
  )
})

describe('repeats', () => {
  it('keep whole-pixel positions for a vertical line, and are all included in a boolean union', () => {
    // A vertical line stored as a path that is only 0.01 wide, so a position taken from its centre
    // or rounded size could stray from whole pixels.
    const upright = { type: 'VECTOR', w: 0.01, h: 40, strokePaints: red, strokeWeight: 2 } as Drawn
    const engine = createTestEngine(kit, [
      upright,
      { w: 20, h: 20, fillPaints: red },
      { x: 5, w: 9, h: 9, fillPaints: red },
    ])
    const modifier = { repeatType: 'LINEAR', count: 3, offset: { x: 10, y: 0 }, unitType: 'PIXELS' }
    const line = runCommand(engine, 'ADD_TRANSFORM_MODIFIER', { refs: ['1:10'], modifier }).created
    const apart = engine.doc.node(runCommand(engine, 'APPLY_TRANSFORMS', { refs: line }).created[0])!
    // Three copies at steps of 10 pixels, with exact values and no small fraction from the line's
    // width.
    expect(apart.nodes.map((node) => node.get('transform').m02)).toEqual([0, 10, 20])
    const boxes = runCommand(engine, 'ADD_TRANSFORM_MODIFIER', { refs: ['1:11'], modifier }).created
    // Counts pixels with full red and no green.
    const pixels = () =>
      picture(engine).filter((v, i, all) => i % 4 === 0 && v === 255 && all[i + 1] === 0).length
    const before = pixels()
    // The repeat covers x 0 to 40, and the small box from 5 to 14 lies inside it. The count
    // therefore stays the same only if the union takes in all three copies; with the first copy
    // alone it would end at 20.
    runCommand(engine, 'BOOLEAN_UNION', { refs: [...boxes, '1:12'] })
    expect(pixels()).toBe(before)
  })

  it('can be turned into real layers', () => {
    const engine = createTestEngine(kit, [{ w: 20, h: 20, fillPaints: red }])
    // The count is a fraction on purpose: 4.4 must give four copies.
    const modifier = { repeatType: 'LINEAR', count: 4.4, offset: { x: 50, y: 0 }, unitType: 'RELATIVE' }
    const { created } = runCommand(engine, 'ADD_TRANSFORM_MODIFIER', { refs: ['1:10'], modifier })
    const repeated = picture(engine)
    const red4 = repeated.filter((v, i) => i % 4 === 0 && v === 255 && repeated[i + 1] === 0).length
    // Each copy is 20 by 20, so four copies that don't overlap make 1600 red pixels.
    expect(red4).toBe(4 * 400)
    const applied = runCommand(engine, 'APPLY_TRANSFORMS', { refs: created })
    expect(engine.doc.node(applied.created[0])?.nodes).toHaveLength(4)
    expect(different(repeated, picture(engine))).toBe(0)
  })
})

describe('brushes', () => {
  const line: Drawn = {
    type: 'LINE',
    w: 100,
    h: 0,
    y: 50,
    strokePaints: red,
    strokeWeight: 20,
    strokeAlign: 'CENTER',
  }

  it('are added to the file at their first use, and only once', () => {
    const engine = createTestEngine(kit, [line, { ...line, y: 100 }])
    for (const ref of ['1:10', '1:11']) runCommand(engine, 'SET_STROKE_BRUSH', { refs: [ref], brush: 'drop' })
    // Both lines use the same built-in brush, and the array match also checks the length, so a
    // second entry would fail.
    expect(hooks.calls.listBrushes?.(engine)).toMatchObject([{ name: 'Drop', type: 'STRETCH' }])
    const thin = picture(engine)
    runCommand(engine, 'SET_BRUSH_SETTINGS', { refs: ['1:10'], stretch: { orientation: 'REVERSE' } })
    // The brush is not symmetrical along the line, so reversing it must visibly change the
    // picture.
    expect(different(thin, picture(engine))).toBeGreaterThan(200)
    runCommand(engine, 'SET_STROKE_KIND', { refs: ['1:10'], kind: 'BASIC' })
    expect(engine.doc.node('1:10')?.get('strokeBrush')).toBeUndefined()
    // 1:11 is the key of a line and not of a brush, so it is refused although the node exists.
    expect(runCommand(engine, 'SET_STROKE_BRUSH', { refs: ['1:10'], brush: '1:11' }).error).toEqual({
      code: 'not-found',
    })
  })

  it('store only the settings that a layer overrides', () => {
    const engine = createTestEngine(kit, [line])
    // Reads the stored settings of the layer anew on each call.
    const own = () => engine.doc.node('1:10')?.get('scatterStrokeSettings')
    const refs = ['1:10']
    runCommand(engine, 'SET_STROKE_BRUSH', { refs, brush: 'leaves', scatter: { wiggle: 2 } })
    runCommand(engine, 'SET_BRUSH_SETTINGS', { refs, scatter: { rotation: 30 } })
    runCommand(engine, 'SET_STROKE_BRUSH', { refs, brush: 'dots', scatter: { rotation: 40 } })
    // The change from one scatter brush to another keeps `wiggle` and replaces `rotation`. The
    // exact match also shows that no defaults of the brushes were copied into the layer.
    expect(own()).toEqual({ wiggle: 2, rotation: 40 })
    runCommand(engine, 'SET_STROKE_BRUSH', { refs, brush: 'ink', stretch: { direction: 'BACKWARD' } })
    // The last brush is of the stretch type, so the scatter settings have no use any more and are
    // dropped.
    expect(own()).toBeUndefined()
    // The command takes a direction, but the layer stores it as an orientation.
    expect(engine.doc.node('1:10')?.get('stretchStrokeSettings')).toEqual({ orientation: 'REVERSE' })
  })

  it('are identified by name and type, not by their artwork', () => {
    const engine = createTestEngine(kit, [{ type: 'STAR', fillPaints: red, name: 'Ink' }])
    // Installs a brush whose name is always "Mine", so the calls below differ only in artwork and
    // type.
    const install = (artwork: string, type = 'STRETCH') =>
      hooks.calls.installBrush?.(engine, { name: 'Mine', type, artwork } as never)
    const first = install('M 0 0 L 10 0 L 10 10 Z')
    expect(first).toBeTruthy()
    // Other artwork under the same name and type returns the brush that is already there.
    expect(install('M 0 0 L 9 0 L 5 10 Z')).toBe(first)
    expect(install('M 0 0 L 9 0 L 5 10 Z', 'SCATTER')).not.toBe(first)
    // Artwork that can't be read as a path gives null instead of an empty brush.
    expect(install('no path')).toBeNull()
    // A brush created from a layer is always added as a new one, with a number if its name is taken.
    runCommand(engine, 'CREATE_BRUSH', { refs: ['1:10'], type: 'STRETCH' })
    expect(hooks.calls.listBrushes?.(engine)).toContainEqual(expect.objectContaining({ name: 'Ink 2' }))
  })

  it('allow width profiles only for plain strokes', () => {
    // One plain line, one dashed line and one without a stroke paint.
    const engine = createTestEngine(kit, [
      line,
      { ...line, dashPattern: [4, 4] },
      { ...line, strokePaints: [] },
    ])
    // The state is asked for the selection, so the layer has to be selected first. 1 means that
    // the command is available, 0 that it isn't.
    const state = (ref: string) => {
      engine.select([ref])
      return hooks.calls.commandState?.(engine, 'SET_WIDTH_PROFILE')
    }
    expect(['1:10', '1:11', '1:12'].map(state)).toEqual([1, 0, 0])
    runCommand(engine, 'SET_STROKE_KIND', { refs: ['1:10'], kind: 'DYNAMIC' })
    // The line was allowed a profile before; changing its stroke kind alone takes that away.
    expect(state('1:10')).toBe(0)
  })

  it('can be created from any shape', () => {
    const engine = createTestEngine(kit, [{ type: 'STAR', fillPaints: red }, line])
    const { created } = runCommand(engine, 'CREATE_BRUSH', { refs: ['1:10'], type: 'SCATTER' })
    runCommand(engine, 'SET_STROKE_BRUSH', { refs: ['1:11'], brush: created[0], scatter: { gap: 99 } })
    // The gap of 99 is limited to 10 when it is stored.
    expect(engine.doc.node('1:11')?.get('scatterStrokeSettings')?.gap).toBe(10)
    // The requested size of 5000 by 0 is brought into range at both ends: at most 4096 and at
    // least 1.
    expect(hooks.calls.brushPreview?.(engine, { brush: created[0] }, 5000, 0, 9)).toMatchObject({
      width: 4096,
      height: 1,
    })
  })
})

describe('the path tool', () => {
  it('previews a limited offset, and leaves no change or undo step when cancelled', () => {
    const engine = createTestEngine(kit, [{ w: 40, h: 80, x: 20, y: 20, fillPaints: red }])
    const stored = records(engine)
    const tool = (options: { op: 'state' | 'set' | 'apply' | 'cancel'; offset?: number }) =>
      hooks.calls.pathTool?.(engine, options)
    // Without an offset the command opens the tool instead of changing the shape at once.
    runCommand(engine, 'VECTOR_OFFSET', { refs: ['1:10'] })
    // The lower limit is half of the shorter side: at -20 a box 40 wide has no width left.
    expect(tool({ op: 'set', offset: 10 })).toMatchObject({
      active: true,
      offset: 10,
      minOffset: -20,
      maxOffset: 80,
    })
    // The preview is already written to the document. An offset of 10 adds 10 on each side, so 40
    // by 80 becomes 60 by 100.
    expect(engine.doc.node('1:10')?.laid.size).toEqual({ x: 60, y: 100 })
    expect(tool({ op: 'cancel' })).toEqual({ active: false })
    expect(records(engine)).toEqual(stored)
    // Cancelling must leave neither changed records nor an empty step in the history.
    expect(engine.steps.undoState().canUndo).toBe(false)
  })

  it('closes on undo, but stays open when a pointer is cancelled or the window loses focus', () => {
    const engine = createTestEngine(kit, [{ w: 40, h: 80, fillPaints: red }])
    // Blur and pointer cancellation arrive through the input object, so this test needs a real
    // one.
    engine.input = new CanvasInput(engine)
    const stored = records(engine)
    const tool = (options: { op: 'state' | 'set' | 'apply'; offset?: number }) =>
      hooks.calls.pathTool?.(engine, options)
    runCommand(engine, 'VECTOR_OFFSET', { refs: ['1:10'] })
    engine.input.handleBlur()
    engine.input.cancel()
    expect(tool({ op: 'set', offset: 10 })).toMatchObject({ active: true })
    runCommand(engine, 'UNDO')
    // After the undo the tool is closed, so a further offset is ignored and the records stay as
    // they were.
    expect(tool({ op: 'set', offset: 20 })).toEqual({ active: false })
    expect(records(engine)).toEqual(stored)

    runCommand(engine, 'VECTOR_OFFSET', { refs: ['1:10'] })
    tool({ op: 'set', offset: 10 })
    // Cancelling the pointer between the preview and applying must not discard the offset.
    engine.input.cancel()
    tool({ op: 'apply' })
    expect(engine.doc.node('1:10')?.laid.size).toEqual({ x: 60, y: 100 })
    expect(engine.steps.undoState().undoLabel).toBe('Offset')
  })

  it('fills the hole of a ring that grows by more than the hole’s radius', () => {
    // A full ring whose hole has 30% of the outer radius.
    const arcData = { startingAngle: 0, endingAngle: 2 * Math.PI, innerRadius: 0.3 }
    const engine = createTestEngine(kit, [{ type: 'ELLIPSE', x: 50, y: 50, fillPaints: red, arcData }])
    runCommand(engine, 'VECTOR_OFFSET', { refs: ['1:10'], offset: 25, join: 'ROUND' })
    // A ring has a region with two loops, the outer edge and the hole. One region with one loop
    // means that the hole has closed and left no stray contour.
    expect(networkOf(engine.doc.node('1:10')!)?.regions.map(({ loops }) => loops.length)).toEqual([1])
  })

  it('grows a flower evenly into its hole', () => {
    // Six ellipses, each turned 60° further than the last.
    const petals = Array.from({ length: 6 }, (_, i): Drawn => {
      const [c, s] = [Math.cos((i * Math.PI) / 3), Math.sin((i * Math.PI) / 3)]
      // The translation cancels the rotation of the point (0, 15), the middle of the ellipse's
      // left end, so it always lands on (80, 80). All petals thus start at the centre of the
      // flower.
      const transform = { m00: c, m01: -s, m02: 80 + s * 15, m10: s, m11: c, m12: 80 - c * 15 }
      return { type: 'ELLIPSE', w: 80, h: 30, transform }
    })
    // A circle of radius 25 around the same centre (80, 80).
    const hole: Drawn = { type: 'ELLIPSE', x: 55, y: 55, w: 50, h: 50 }
    const flower: Drawn = {
      type: 'BOOLEAN_OPERATION',
      booleanOperation: 'UNION',
      w: 160,
      h: 160,
      children: petals,
    }
    const engine = createTestEngine(kit, [
      {
        type: 'BOOLEAN_OPERATION',
        booleanOperation: 'SUBTRACT',
        w: 160,
        h: 160,
        fillPaints: red,
        children: [flower, hole],
      },
    ])
    // Turns the nested boolean shapes into one path first. The path keeps the key 1:10, which the
    // next command uses.
    runCommand(engine, 'FLATTEN', { refs: ['1:10'] })
    runCommand(engine, 'VECTOR_OFFSET', { refs: ['1:10'] })
    // Growing by 8 narrows the hole from a radius of 25 to 17, which lies between the two radii
    // sampled below.
    hooks.calls.pathTool?.(engine, { op: 'set', offset: 8 })
    hooks.calls.pathTool?.(engine, { op: 'apply' })
    const shot = picture(engine)
    // Samples circles just inside and just outside the hole's new edge, in steps of 10°.
    const reds = [15, 19].map(
      (radius) =>
        Array.from({ length: 36 }, (_, i) => {
          // Dividing by 5.73 turns the index into steps of 10° in radians. The centre is at 100,
          // as the picture adds its margin of 20 to 80.
          const [x, y] = [Math.cos(i / 5.73), Math.sin(i / 5.73)].map((v) => Math.round(100 + v * radius))
          // The page has a light green channel and the shape has none, so a low value means red.
          return shot[(y * 200 + x) * 4 + 1] < 128
        }).filter(Boolean).length,
    )
    // None of the 36 points at radius 15 may be covered, and all of them at radius 19. A single
    // dent or spike in the edge would change a count.
    expect(reds).toEqual([0, 36])
  })

  it('offsets a star with round corners by a large distance', () => {
    const star = { type: 'STAR', w: 90, h: 30, count: 12, starInnerScale: 0.38, cornerRadius: 10 } as const
    const engine = createTestEngine(kit, [{ ...star, x: 50, y: 80, fillPaints: red }])
    runCommand(engine, 'VECTOR_OFFSET', { refs: ['1:10'], offset: 39, join: 'ROUND' })
    const { x, y } = engine.doc.node('1:10')!.laid.size
    // Less than the box plus twice the offset, which would be 168 by 108, because the rounded tips
    // of the star don't reach the edges of its box.
    expect([Math.round(x), Math.round(y)]).toEqual([141, 101])
  })

  it('stays open when it is chosen again, and applies its changes when the other path tool is chosen', () => {
    const engine = createTestEngine(kit, [{ w: 40, h: 80, fillPaints: red }])
    const choose = (name: 'VECTOR_OFFSET' | 'VECTOR_SIMPLIFY') =>
      expect(runCommand(engine, name, { refs: ['1:10'] }).status).toBe(OK)
    choose('VECTOR_OFFSET')
    hooks.calls.pathTool?.(engine, { op: 'set', offset: 10 })
    choose('VECTOR_OFFSET')
    // Choosing the same tool again must not start over, so the offset of 10 is still there.
    expect(hooks.calls.pathTool?.(engine, { op: 'state' })).toMatchObject({ kind: 'OFFSET', offset: 10 })
    choose('VECTOR_SIMPLIFY')
    expect(hooks.calls.pathTool?.(engine, { op: 'state' })).toMatchObject({ kind: 'SIMPLIFY' })
    // Switching to the other tool has applied the offset as a step of its own, rather than
    // dropping the preview.
    expect(engine.steps.undoState().undoLabel).toBe('Offset')
    expect(engine.doc.node('1:10')?.laid.size).toEqual({ x: 60, y: 100 })
  })

  it('doesn’t open for scripts, which must pass all values, or for viewers', () => {
    const engine = createTestEngine(kit, [{ w: 40, h: 80, fillPaints: red }])
    const offset = (args: object) => runCommand(engine, 'VECTOR_OFFSET', { refs: ['1:10'], ...args })
    // An offset without a join is incomplete and is refused; it isn't filled up with a default.
    expect(offset({ offset: 10 })).toMatchObject({ error: { code: 'wrong-arguments' } })
    // Inside an open transaction nobody can work the tool, so a call without values is refused
    // where it would otherwise open it.
    engine.steps.txnBegin('Program')
    expect(offset({})).toMatchObject({ error: { code: 'wrong-arguments' } })
    expect(offset({ offset: 10, join: 'ROUND' }).status).toBe(OK)
    engine.steps.txnCommit()
    // A call with all values changes the shape directly and leaves no tool open.
    expect(engine.mode).toBeNull()
    expect(engine.doc.node('1:10')?.laid.size).toEqual({ x: 60, y: 100 })
    engine.viewer = { devEdits: false, inspect: false }
    expect(offset({}).status).toBe(E_READONLY)
  })

  it('keeps the shape when it simplifies a circle', () => {
    const engine = createTestEngine(kit, [{ type: 'ELLIPSE', w: 100, h: 100, fillPaints: red }])
    const before = picture(engine)
    runCommand(engine, 'VECTOR_SIMPLIFY', { refs: ['1:10'] })
    hooks.calls.pathTool?.(engine, { op: 'apply' })
    // A circle of radius 50 covers about 7,850 pixels, so the simplified outline may stray by
    // roughly 2% of that.
    expect(different(before, picture(engine))).toBeLessThan(160)
    expect(engine.steps.undoState().undoLabel).toBe('Simplify')
  })
})

describe('tracing an image', () => {
  it('places the shapes in an unrotated frame over a rotated layer', () => {
    // A quarter turn: the point (x, y) goes to (60 - y, x + 10). The box of 100 by 40 therefore
    // covers x 20 to 60 and y 10 to 110, which is the upright frame expected below.
    const turned = { m00: 0, m01: -1, m02: 60, m10: 1, m11: 0, m12: 10 }
    const engine = createTestEngine(kit, [{ w: 100, h: 40, transform: turned, fillPaints: blue }])
    // One transparent pixel is enough, as only the frame is checked and nothing is traced.
    const image = { pixels: new Uint8ClampedArray(4), width: 1, height: 1 }
    const begun = hooks.calls.vectorizeBegin?.(engine, '1:10', image) as { frame: string }
    const frame = engine.doc.node(begun.frame)!
    expect([engine.doc.pageMatrix(frame), frame.laid.size]).toEqual([
      { m00: 1, m01: 0, m02: 20, m10: 0, m11: 1, m12: 10 },
      { x: 40, y: 100 },
    ])
  })

  it('keeps a layer’s opacity and blend mode', () => {
    const fillPaints: Paint[] = [{ ...blue[0], blendMode: 'MULTIPLY' }]
    const engine = createTestEngine(kit, [{ w: 100, h: 100, fillPaints }])
    // Fills all four channels with 51, alpha included, and 51 / 255 is the opacity of 0.2 expected
    // below.
    const pixels = new Uint8ClampedArray(20 * 20 * 4).fill(51)
    const begun = hooks.calls.vectorizeBegin?.(engine, '1:10', { pixels, width: 20, height: 20 })
    expect(hooks.calls.vectorizeUpdate?.(engine, { colors: 8 })?.layers).toBe(1)
    const frame = engine.doc.node((begun as { frame: string }).frame)!
    expect(frame.get('opacity')).toBeCloseTo(0.2)
    // The blend mode was set on the paint, and the frame that stands in for the layer has to take
    // it over.
    expect(frame.get('blendMode')).toBe('MULTIPLY')
  })

  it('finds colours and areas, and leaves no changes when cancelled', () => {
    const engine = createTestEngine(kit, [{ w: 100, h: 100, fillPaints: blue }])
    const stored = records(engine)
    const [width, height] = [50, 50]
    const pixels = new Uint8ClampedArray(width * height * 4)
    for (let y = 0; y < height; y++) {
      for (let x = 0; x < width; x++) {
        // The image has 50 pixels for 100 units, so the yellow square from 10 to 30 covers 20 to
        // 60 on the page.
        const inside = x >= 10 && x < 30 && y >= 10 && y < 30
        pixels.set(inside ? [250, 200, 0, 255] : [0, 100, 0, 255], (y * width + x) * 4)
      }
    }
    const begin = () => hooks.calls.vectorizeBegin?.(engine, '1:10', { pixels, width, height })
    expect(begin()).toMatchObject({ status: 'ok' })
    // Only one tracing can be open at a time, and a second start doesn't disturb the first.
    expect(begin()).toEqual({ status: 'busy' })
    // Up to eight colours are allowed, but the image has two, so two layers are made.
    expect(hooks.calls.vectorizeUpdate?.(engine, { colors: 8 })).toEqual({ layers: 2, exceeded: false })
    hooks.calls.vectorizeEnd?.(engine, false)
    expect(records(engine)).toEqual(stored)
    begin()
    runCommand(engine, 'UNDO')
    // Undo ends the tracing as well, so an update finds nothing to work on and returns null.
    expect(hooks.calls.vectorizeUpdate?.(engine, { colors: 8 })).toBeNull()
    expect(records(engine)).toEqual(stored)
    begin()
    hooks.calls.vectorizeUpdate?.(engine, { colors: 8 })
    // Ending with true keeps the result and returns the key of the layer that is then selected.
    expect(hooks.calls.vectorizeEnd?.(engine, true)).toBe(engine.selection[0])
    const shot = picture(engine)
    const at = (x: number, y: number) => [...shot.slice(((y + 20) * 200 + x + 20) * 4).slice(0, 3)]
    // The third point, at x 62, lies just outside the square's edge at 60, so it would turn yellow
    // if the shapes were scaled or placed wrongly.
    expect([at(2, 2), at(40, 40), at(62, 40), at(97, 97)]).toEqual([
      [0, 100, 0],
      [250, 200, 0],
      [0, 100, 0],
      [0, 100, 0],
    ])
  })
})
