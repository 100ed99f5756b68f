/*
 * Plays edits on small documents and expects that no fault is found in what the canvas shows. A
 * play consists of the initial layers and a list of steps, each a list of calls. The fixed cases
 * spell out both with the small builders below, `documentOf` turns the layers into node changes,
 * and `findFaultInPlay` runs the play. Two further tests look at repeated frames and at large
 * changes in quick succession. The last one gets its edits from seeds and, on a fault, reduces the
 * play before it reports it. All of them need the stage to be started first.
 */
import { beforeAll, expect, test } from 'vitest'
import type { EngineNodeChange } from '../../src/shared/schema/index.ts'
import { documentOf, layer, page } from '../fixture.ts'
import { findRandomFault, shrink } from './random-tests/hunt.ts'
import {
  type Call,
  describePixelDifference,
  findFaultInPlay,
  openStage,
  PICTURE,
} from './random-tests/play.ts'
import { startStage } from './random-tests/stage.ts'

// Runs once before the first test, but after the tables below were built. Their entries may
// therefore only be plain data and can't use anything that the stage sets up.
beforeAll(startStage)

/**
 * Returns a list, because fills and strokes both take several paints. Channels go from 0 to 1, and
 * the alpha of 1 keeps what lies below from mixing into the colour.
 */
const fill = (r: number, g: number, b: number) => [{ type: 'SOLID', color: { r, g, b, a: 1 } }]
/**
 * Refers to its source by guid only, so the source may come later in the list, and circles are
 * possible. In one case below, 1:3 is filled with 1:4, and 1:4 is then filled with 1:5, an
 * instance of 1:3.
 */
const patternOf = (guid: string) => [{ type: 'PATTERN', sourceNodeId: guid, scale: 0.5 }]
/**
 * A matrix that only shifts. Given to `setProps` it replaces the whole transform, so `at(200,
 * 150)` puts a layer at that place in its parent rather than moving it by that much.
 */
const at = (x: number, y: number) => ({ m00: 1, m01: 0, m02: x, m10: 0, m11: 1, m12: y })
/**
 * `more` is spread last and so wins over the defaults: `fillPaints: []` takes away the red fill,
 * and a `transform` of its own makes the given x and y meaningless.
 */
const box = (guid: string, parent: string, x: number, y: number, more = {}) =>
  layer(guid, parent, guid, { transform: at(x, y), fillPaints: fill(1, 0, 0), ...more })

/** Cases that were once painted wrongly: the initial layers, then the calls made before each frame. */
test.each<[string, EngineNodeChange[], ...Call[][]]>([
  [
    'a layer that moves while another one comes',
    [box('1:1', '0:1', 20, 20)],
    [
      ['setProps', ['1:1'], { transform: at(200, 150) }],
      ['applyChanges', { nodeChanges: [box('1:2', '0:1', 300, 20)] }, 'user'],
    ],
  ],
  [
    'a layer that comes to a page that changes itself',
    [page('0:3', 'Page 2', '"'), box('1:1', '0:3', 20, 20)],
    [
      ['setProps', ['0:1'], { backgroundEnabled: true }],
      [
        'applyChanges',
        { nodeChanges: [{ guid: '1:1', parentIndex: { guid: '0:1', position: '!' } }] },
        'peer',
      ],
    ],
  ],
  [
    'a half clear frame in another blend mode, in which something small comes to lie',
    [
      box('1:1', '0:1', 20, 20, {
        type: 'FRAME',
        opacity: 0.5,
        size: { x: 200, y: 100 },
        fillPaints: [{ ...fill(0, 0.6, 1)[0], blendMode: 'DIFFERENCE' }],
      }),
    ],
    [['applyChanges', { nodeChanges: [box('1:2', '1:1', 10, 10, { size: { x: 20, y: 20 } })] }, 'user']],
  ],
  [
    'a star with a stroke whose sides have no weight',
    [box('1:1', '0:1', 100, 100, { type: 'STAR' })],
    [
      [
        'setProps',
        ['1:1'],
        {
          strokePaints: fill(0, 0, 1),
          strokeWeight: 20,
          strokeAlign: 'OUTSIDE',
          borderStrokeWeightsIndependent: true,
          borderTopWeight: 0,
          borderRightWeight: 0,
          borderBottomWeight: 0,
          borderLeftWeight: 0,
        },
      ],
    ],
  ],
  [
    'a list of words that rested near by, from far',
    [
      box('1:1', '0:1', 100, 100, { type: 'FRAME', size: { x: 800, y: 400 }, fillPaints: [] }),
      ...[0, 1, 2, 3].map((i) =>
        box(`1:${i + 2}`, '1:1', i * 200, 0, {
          type: 'TEXT',
          size: { x: 180, y: 200 },
          textData: { characters: 'brown\nfox\njumps\nover\na\nlazy\ndog' },
        }),
      ),
    ],
    [['wait', 600]],
    [['setCamera', { x: 0, y: 0, zoom: 0.1 }]],
  ],
  [
    'a line that wiggles around a box, wherever it is aligned, moved',
    [
      box('1:1', '0:1', 80, 80, {
        strokePaints: fill(0, 0, 1),
        strokeWeight: 12,
        strokeAlign: 'INSIDE',
        dynamicStrokeSettings: { frequency: 40 },
      }),
    ],
    [['setProps', ['1:1'], { transform: at(300, 180) }]],
  ],
  [
    'outlines of frames',
    [box('1:1', '0:1', 20, 20, { type: 'FRAME' })],
    [['setViewOptions', { frameOutlines: true }]],
  ],
  [
    'the outline of what a frame cuts off',
    [box('1:1', '0:1', 20, 20, { type: 'FRAME' }), box('1:2', '1:1', 200, 20), box('1:3', '1:1', 200, 150)],
    [['setViewOptions', { outlines: true }]],
    [['setProps', ['1:2'], { size: { x: 40, y: 40 } }]],
  ],
  [
    'the outline of what a component cuts off and hides, in its instance',
    [
      box('1:1', '0:1', 0, -300, { type: 'SYMBOL' }),
      box('1:2', '1:1', 20, 20, { type: 'FRAME', size: { x: 50, y: 50 }, visible: false }),
      box('1:3', '1:2', 150, 0),
      box('1:4', '0:1', 20, 20, { type: 'INSTANCE', symbolData: { symbolID: '1:1' } }),
    ],
    [['setViewOptions', { outlines: true, outlineHiddenLayers: true }]],
    [['setProps', ['1:3'], { size: { x: 40, y: 40 } }]],
  ],
  [
    'a mask from near',
    [
      box('1:1', '0:1', 0, 0, { mask: true }),
      box('1:2', '0:1', 10, 10, { type: 'ELLIPSE', fillPaints: fill(0, 0, 1) }),
    ],
    [['setCamera', { x: 0, y: 0, zoom: 6 }]],
    [['setCamera', { x: -400, y: -400, zoom: 6 }]],
  ],
  [
    'a pattern of a layer on a page that nobody opened',
    [
      page('0:3', 'Page 2', '"'),
      box('1:1', '0:3', 0, 0, {
        type: 'FRAME',
        size: { x: 10, y: 10 },
        stackMode: 'HORIZONTAL',
        stackPrimarySizing: 'RESIZE_TO_FIT',
      }),
      box('1:2', '1:1', 0, 0, { size: { x: 40, y: 5 }, fillPaints: fill(0, 0, 1) }),
      box('1:3', '0:1', 20, 20, {
        fillPaints: [{ type: 'PATTERN', sourceNodeId: '1:1', patternSpacing: { x: 1, y: 0 } }],
      }),
    ],
    [['readNodes', ['0:3'], { subtree: true }]],
  ],
  [
    'an instance that shows more than its box, moved',
    [
      box('1:1', '0:1', 0, -300, { type: 'SYMBOL', size: { x: 50, y: 50 }, frameMaskDisabled: true }),
      box('1:2', '1:1', 150, 0, { size: { x: 40, y: 40 }, fillPaints: fill(0, 0, 1) }),
      box('1:3', '0:1', 50, 50, {
        type: 'INSTANCE',
        size: { x: 50, y: 50 },
        symbolData: { symbolID: '1:1' },
      }),
    ],
    [['setProps', ['1:3'], { transform: at(50, 200) }]],
  ],
  [
    'components and instances filled with each other, whose colours change',
    [
      box('1:1', '0:1', 20, 20, { type: 'SYMBOL' }),
      box('1:2', '1:1', 10, 10, { size: { x: 60, y: 60 }, fillPaints: fill(0, 0, 1) }),
      box('1:3', '0:1', 200, 20, { type: 'SYMBOL', fillPaints: patternOf('1:4') }),
      box('1:4', '0:1', 20, 200, { type: 'INSTANCE', symbolData: { symbolID: '1:1' } }),
      box('1:5', '0:1', 200, 200, { type: 'INSTANCE', symbolData: { symbolID: '1:3' } }),
    ],
    [['setProps', ['1:4'], { fillPaints: patternOf('1:5') }]],
    [['setProps', ['1:2'], { fillPaints: fill(0, 1, 0) }]],
    [['setProps', ['1:1'], { fillPaints: patternOf('1:4') }]],
  ],
  [
    "instances of a component whose own fill's picture comes late",
    [
      box('1:1', '0:1', 20, 20, {
        type: 'SYMBOL',
        fillPaints: [{ type: 'IMAGE', image: { hash: `${PICTURE}1` } }],
      }),
      box('1:2', '0:1', 200, 20, { type: 'INSTANCE', symbolData: { symbolID: '1:1' } }),
    ],
    [['pictureComes', `${PICTURE}1`]],
  ],
  [
    'the shadow of turned layers in a frame, towards which the view moves',
    [
      box('1:1', '0:1', 40, 10, {
        type: 'FRAME',
        size: { x: 250, y: 140 },
        fillPaints: [],
        effects: [
          { type: 'DROP_SHADOW', radius: 8, offset: { x: 18, y: 9 }, color: { r: 0, g: 0, b: 0, a: 1 } },
        ],
      }),
      ...[0, 20, 40].map((y, i) =>
        box(`1:${i + 2}`, '1:1', 0, 0, {
          size: { x: 190, y: 80 },
          transform: { m00: 0, m01: -1, m02: 70, m10: 1, m11: 0, m12: y },
        }),
      ),
    ],
    [['setCamera', { x: -250, y: 0, zoom: 2 }]],
    [['setCamera', { x: 0, y: 0, zoom: 2 }]],
  ],
  [
    'a wide line without a colour that joins a shape',
    [
      box('1:1', '0:1', 40, 200, { type: 'LINE', size: { x: 60, y: 0 }, strokeWeight: 16, fillPaints: [] }),
      box('1:2', '0:1', 200, 100, { type: 'ELLIPSE' }),
    ],
    [['wait', 600]],
    [['runCommand', 'BOOLEAN_UNION', { refs: ['1:1', '1:2'] }]],
  ],
  [
    'words that leave their box when their letters move apart',
    [
      box('1:1', '0:1', 20, 20, {
        type: 'TEXT',
        size: { x: 65, y: 33 },
        textData: { characters: 'fox jumps over a lazy dog while nobody looks' },
      }),
    ],
    [['setProps', ['1:1'], { letterSpacing: { value: 9, units: 'PIXELS' } }]],
  ],
  [
    'a text of so many lines that its box is too low for, moved',
    [
      box('1:1', '0:1', 40, 200, {
        type: 'TEXT',
        size: { x: 82, y: 17 },
        textData: { characters: 'over\na\nlazy' },
        textTruncation: 'ENDING',
        maxLines: 2,
      }),
      box('1:2', '0:1', 200, 20, {
        type: 'FRAME',
        fillPaints: [],
        effects: [{ type: 'BACKGROUND_BLUR', visible: true, radius: 17 }],
      }),
    ],
    [['wait', 600]],
    [['setProps', ['1:1'], { transform: at(300, 200) }]],
  ],
  [
    'words in a face that is missing, below the box that was measured for it',
    [
      box('1:1', '0:1', 20, 3, {
        type: 'TEXT',
        size: { x: 72, y: 25 },
        fontName: { family: 'Absent', style: 'Regular', postscript: '' },
        textData: { characters: 'fox jumps over a lazy dog while nobody looks' },
        textAutoResize: 'HEIGHT',
      }),
    ],
    [['setCamera', { x: 0, y: -40, zoom: 1 }]],
    [['setCamera', { x: 0, y: 0, zoom: 1 }]],
  ],
  [
    'a group around a layer that a variable places',
    [
      layer('5:1', '0:2', '!', {
        type: 'VARIABLE',
        variableDataValues: { entries: [{ modeID: '5:2', variableData: { value: { floatValue: 40 } } }] },
      }),
      box('1:1', '0:1', 50, 50, { type: 'FRAME', resizeToFit: true }),
      box('1:2', '1:1', 0, 0),
    ],
    [['runCommand', 'BIND_VARIABLE', { refs: ['1:2'], target: 'X_POSITION', variable: '5:1' }]],
  ],
  [
    'layers that move into groups which a variable places',
    [
      layer('5:1', '0:2', '!', {
        type: 'VARIABLE',
        variableDataValues: { entries: [{ modeID: '5:2', variableData: { value: { floatValue: 90 } } }] },
      }),
      box('1:1', '0:1', 50, 50, { type: 'BOOLEAN_OPERATION' }),
      box('1:2', '1:1', 0, 0),
      box('1:3', '0:1', 300, 50, {
        type: 'FRAME',
        resizeToFit: true,
        transform: { m00: 0.8, m01: -0.6, m02: 300, m10: 0.6, m11: 0.8, m12: 50 },
      }),
      box('1:4', '1:3', 0, 0),
      box('1:5', '0:1', 20, 20),
      box('1:6', '0:1', 200, 20, { fillPaints: fill(0, 0, 1) }),
    ],
    [['runCommand', 'BIND_VARIABLE', { refs: ['1:1', '1:3'], target: 'X_POSITION', variable: '5:1' }]],
    [['moveNodes', ['1:5'], '1:1', 0, {}]],
    [['moveNodes', ['1:6'], '1:3', 0, {}]],
  ],
])('%s', (_, layers, ...steps) => {
  // Everything in a case after its layers is collected into `steps`. Calls in the same inner list
  // belong to one step, as the move and the new layer of the first case do; a `wait` in a list of
  // its own is a step before the next one. Looking at `what` instead of the whole fault makes a
  // failure print its description.
  expect(findFaultInPlay({ layers: documentOf(...layers).nodeChanges, steps })?.what).toBeUndefined()
})

test('round edges look the same in the first frame as in later ones, also next to a background blur', () => {
  // A curved outline covers many pixels only in part, and it is in those that two frames could
  // differ slightly even if the shape is right.
  const ellipse = box('1:1', '0:1', 245, 78, { type: 'ELLIPSE', size: { x: 73, y: 85 } })
  const effects = [{ type: 'BACKGROUND_BLUR', visible: true, radius: 12 }]
  // The empty list replaces the red fill of `box`, so this layer has nothing to show but its blur.
  const glass = box('1:2', '0:1', 20, 20, { fillPaints: [], effects })
  // Two stages with the same ellipse, the second one also with the blurring layer. Neither has any
  // steps, so differences can't come from an edit.
  const [alone, beside] = [[ellipse], [ellipse, glass]].map((layers) =>
    openStage({ layers: documentOf(...layers).nodeChanges, steps: [] }),
  )
  // Has to be taken before any other picture of this stage, as it stands for the first frame. All
  // others are compared with it.
  const first = alone!.pixelsAtRest()
  // The list is evaluated from left to right: the second picture of the stage without the blur,
  // then the first and the second of the one with it. Comparing all three with the same picture
  // also shows that the blur leaves the ellipse as it was.
  for (const shown of [alone!.pixelsAtRest(), beside!.pixelsAtRest(), beside!.pixelsAtRest()])
    expect(describePixelDifference(first, shown, alone!.it.visibleCanvasArea)).toBeNull()
  // Both stages stay open until here, because the loop still reads the visible area of the first
  // one at each comparison.
  alone!.end()
  beside!.end()
})

test('several changes of most of the view before one frame, and the frames after it', () => {
  // Six columns and four rows, 80 apart: box 7 is at 80, 80. The corner radius grows from 0 to 23,
  // so the first box is square and no two are alike.
  const boxes = Array.from({ length: 24 }, (_, i) =>
    box(`1:${i + 1}`, '0:1', (i % 6) * 80, Math.floor(i / 6) * 80, { cornerRadius: i, strokeWeight: 2 }),
  )
  const layers = [...boxes, box('2:1', '0:1', 30, 30, { type: 'STAR', fillPaints: fill(0, 0, 1) })]
  // Includes the star, so that each of the changes below touches all 25 layers at once.
  const refs = layers.map(({ guid }) => guid)
  const steps: Call[][] = [[['wait', 200]]]
  // Each round adds a step that changes size and colour together, from 40 × 60 to 61 × 48. Both
  // sides stay below the distance of 80, so the boxes of the grid never overlap each other. The
  // star gets the same new fill and loses its blue.
  for (let i = 0; i < 4; i++)
    steps.push([
      ['setProps', refs, { size: { x: 40 + i * 7, y: 60 - i * 4 }, fillPaints: fill(i / 4, 0.5, 0) }],
    ])
  // Two alternatives, not a sequence: the first only shifts the view, the second also zooms. Each
  // is played in a run of its own.
  const then: Call[] = [
    ['setCamera', { x: 40, y: 20, zoom: 1 }],
    ['setCamera', { x: 40, y: 20, zoom: 1.2 }],
  ]
  // Three runs: one that ends with the last change, and one for each camera call. `[[call]]` is a
  // list of steps with a single step that holds a single call, so the runs have 5, 6 and 6 steps.
  for (const last of [[], ...then.map((call) => [[call]])]) {
    // The steps are copied into a new list for each run, so that the camera call of one run
    // doesn't end up in the next.
    const play = { layers: documentOf(...layers).nodeChanges, steps: [...steps, ...last] }
    expect(findFaultInPlay(play, true)?.what).toBeUndefined()
  }
})

/**
 * How many steps each seed is run for. It affects how long a run takes, and the seeds below were
 * picked by that.
 */
const STEPS = 30

// Seeds whose run takes less than a second. Others happen to create many slow blurs in patterns.
const SEEDS = [5, 7, 19, 24, 41, 42, 43, 54, 56, 57]

// Each seed is a test of its own with the seed in its name, so a failing one can be run again
// alone.
test.each(SEEDS)(
  'after random edits the canvas equals that of a newly opened document (seed %i)',
  (seed) => {
    const found = findRandomFault(seed, STEPS)
    if (!found) return
    // The second argument is a point in time, 15 seconds from now, not a duration. It is far below
    // the 120 seconds that the test may take, which leaves time for the report.
    const { fault, play } = shrink(found, Date.now() + 15_000)
    // Prints the fault as first found and the one that the reduced play shows, since their
    // descriptions may differ. The play follows as JSON, so that it can be taken from the output
    // and played again.
    expect.fail(`${found.fault.what}\nwith as little as needed: ${fault.what}\n${JSON.stringify(play)}`)
  },
  120_000,
)
