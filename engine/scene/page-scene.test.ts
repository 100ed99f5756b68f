/*
 * Checks that a page's scene, which changes step by step while a document is edited, gives the
 * answers a newly built one would. Each test builds a small document, edits it through the engine
 * and then reads hit tests, layer boxes or the areas noted for repainting. Tests that read boxes
 * or areas fetch the scene with `pageSceneOf` again after an edit, as that call brings it up to
 * date. Reading the areas also empties them, so tests call `take()` once before the change they
 * are about.
 */
import { expect, test } from 'vitest'
import { runCommandOrThrow } from '../components/fixture.ts'
import type { DocNode } from '../doc/node.ts'
import { documentOf, layer, testEngine } from '../fixture.ts'
import { pageSceneOf } from './page-scenes.ts'

const fillPaints = [{ type: 'SOLID' as const, color: { r: 1, g: 0, b: 0, a: 1 } }]
/**
 * A pure shift in the parent's coordinates: `m02` and `m12` hold the offset, the rest is the
 * identity.
 */
const at = (x: number, y: number) => ({ transform: { m00: 1, m01: 0, m02: x, m10: 0, m11: 1, m12: y } })

// The position strings sort by character code, so 1:1 lies lowest and 1:6 on top. A mask works on
// the siblings above it up to the next mask: 1:2 cuts 1:3, while 1:6 is cut by 1:5 alone.
test('hit tests skip layers that a mask hides, and their children', () => {
  const engine = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', { fillPaints, size: { x: 200, y: 200 } }),
      layer('1:2', '0:1', '"', { fillPaints, mask: true, size: { x: 50, y: 50 } }),
      layer('1:3', '0:1', '#', { type: 'FRAME', size: { x: 100, y: 100 } }),
      layer('1:4', '1:3', '!', { fillPaints, size: { x: 90, y: 90 } }),
      layer('1:5', '0:1', '$', { fillPaints, mask: true, size: { x: 20, y: 20 }, ...at(100, 0) }),
      layer('1:6', '0:1', '%', { fillPaints, size: { x: 200, y: 20 } }),
    ),
  )
  // The mask 1:2 covers 0 to 50, so 1:3 and its child show here. A mask is itself found, as it
  // isn't tested against other masks.
  expect(engine.hitTest(30, 30)).toEqual(['1:4', '1:3', '1:2', '1:1'])
  // The point lies in 1:3 and 1:4 but outside the mask 1:2. The child has no mask among its own
  // siblings and drops out through its parent.
  expect(engine.hitTest(70, 70)).toEqual(['1:1'])
  // The point is inside 1:2 but outside 1:5, which starts at x 100. This would fail if a mask
  // further down counted for 1:6.
  expect(engine.hitTest(10, 10)).not.toContain('1:6')
  expect(engine.hitTest(110, 10)).toEqual(['1:6', '1:5', '1:1'])
  // Without masks the same point reaches the frame and its child. 1:2 stays out because it ends at
  // 50.
  engine.setProps(['1:2', '1:5'], { mask: false })
  expect(engine.hitTest(70, 70)).toEqual(['1:4', '1:3', '1:1'])
})

test('dragging a layer beyond the edge of its group doesn’t repaint the group’s other layers', () => {
  const group = { type: 'FRAME', resizeToFit: true, frameMaskDisabled: true }
  const engine = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', { ...group, size: { x: 400, y: 100 }, ...at(50, 50) }),
      ...[0, 1, 2, 3].map((i) => layer(`1:${i + 2}`, '1:1', '!"#$'[i]!, { fillPaints, ...at(i * 100, 0) })),
      layer('1:6', '1:1', '%', { ...group, size: { x: 50, y: 50 }, ...at(0, 200) }),
      layer('1:7', '1:6', '!', { fillPaints, size: { x: 50, y: 50 } }),
    ),
  )
  const scene = pageSceneOf(engine.it, engine.it.page!)
  // The second `pageSceneOf` call is made for its effect: the scene takes in the changes, and
  // their areas can then be taken.
  const damaged = () => {
    engine.it.updateDerivedState()
    pageSceneOf(engine.it, engine.it.page!)
    return scene.repaintAreas.take()?.map(({ x, y, width, height }) => [x, y, width, height].map(Math.round))
  }
  engine.txnBegin('Move')
  engine.setProps(['1:2'], at(-10, 0))
  // Drops the areas of the first move, so that the next call reports the second one alone.
  damaged()
  engine.setProps(['1:2'], at(-30, -20))
  const [before, after] = damaged()!
  // The second offset counts from the group's new origin. After the first move the group begins at
  // x 40 instead of 50, so −30 leads to 10, and y is 50 − 20 = 30.
  expect([before, after]).toEqual([
    [40, 50, 100, 100],
    [10, 30, 100, 100],
  ])
  // also a layer whose appearance changes, and a layer in a nested group
  engine.setProps(['1:2'], at(-60, -20))
  engine.setProps(['1:4'], { cornerRadius: 9 })
  engine.setProps(['1:7'], { size: { x: 60, y: 50 } })
  // Three changed layers with a former and a new area each make 6. Areas for the groups or for
  // untouched siblings would raise the number.
  expect(damaged()).toHaveLength(6)
  engine.txnCommit()
})

test.each([true, false])(
  'hit tests find added, removed and moved layers as in a newly opened document (after each step: %s)',
  (often) => {
    const engine = testEngine(
      documentOf(
        ...['1:1', '1:2', '1:3'].flatMap((frame, i) => [
          layer(frame, '0:1', '!"#'[i]!, { type: 'FRAME', size: { x: 50, y: 50 }, ...at(i * 100, 0) }),
          layer(`${frame}0`, frame, '!', { fillPaints, size: { x: 80, y: 20 }, frameMaskDisabled: true }),
          layer(`${frame}1`, frame, '"', { fillPaints, size: { x: 20, y: 20 }, ...at(0, 30) }),
          // the boxes inside a clipping frame are computed only when needed, so the test has frames with few and with
          // many layers
          ...(i === 1
            ? []
            : ['2', '3', '4', '5'].map((k) =>
                layer(frame + k, frame, k, { fillPaints, size: { x: 5, y: 5 }, ...at(10 * Number(k), 30) }),
              )),
        ]),
      ),
    )
    // Samples x from 0 to 390 in steps of 10, along two lines: y 10 crosses the wide layers at the
    // top of the frames, y 35 those that start at y 30.
    const seen = (of = engine) =>
      Array.from({ length: 40 }, (_, x) => of.hitTest(x * 10, 10).concat(of.hitTest(x * 10, 35)))
    // The copy is loaded from the encoded document, so its scene has no earlier state that could
    // be out of date.
    const fresh = () => {
      const copy = testEngine(documentOf())
      copy.loadKiwi(engine.encodeDocumentKiwi())
      return seen(copy)
    }
    const steps = [
      () => engine.moveNodes(['1:11'], '1:2', 0),
      () => engine.setProps(['1:2'], at(130, 0)),
      () => engine.runCommand('DUPLICATE', { refs: ['1:3'] }),
      () => {
        // `DELETE` is called without refs here and works on the selection, so that must be set
        // first.
        engine.setSelection(['1:1'])
        engine.command('DELETE')
      },
      () => engine.moveNodes(['1:3'], '0:1', 0),
      () => engine.setProps(['1:20'], { size: { x: 5, y: 5 } }),
      () => engine.undo(),
      () => engine.undo(),
      () => engine.undo(),
    ]
    for (const step of steps) {
      // a hit test far away builds the list of layers, but doesn't compute the boxes inside frames
      engine.hitTest(-9000, 0)
      step()
      if (often) expect(seen()).toEqual(fresh())
    }
    // If `often` is false, this is the one full comparison, and the changes before it have piled
    // up without a look inside the frames.
    expect(seen()).toEqual(fresh())
  },
)

test('after random changes, hit tests find the same layers as in a newly opened document', () => {
  let seed = 7
  // The fixed seed makes a failing sequence repeatable. Products stay far below 2^53, so the
  // arithmetic is exact; a seed of 0 would stay 0. The first call turns 7 into 337897, so
  // `below(4)` would give 1.
  const below = (limit: number) => (seed = (seed * 48_271) % 2_147_483_647) % limit
  // Frames with an even number don't clip. The last child of each runs from 40 to 52 in a frame of
  // 50, so clipping makes a difference at the edge.
  const engine = testEngine(
    documentOf(
      ...[1, 2, 3, 4, 5, 6].flatMap((i) => [
        layer(`1:${i}`, '0:1', `${i}`, {
          type: 'FRAME',
          size: { x: 50, y: 50 },
          frameMaskDisabled: i % 2 === 0,
          ...at(i * 60, 0),
        }),
        ...[0, 1, 2, 3, 4].map((k) =>
          layer(`1:${i}${k}`, `1:${i}`, `${k + 1}`, {
            fillPaints,
            size: { x: 12, y: 12 },
            ...at(k * 10, k * 10),
          }),
        ),
      ]),
    ),
  )
  // A grid of 50 by 5 points, 10 apart: `i` = 57 is the point 73, 13. Joined ids keep one string
  // per point, so a mismatch shows where it is.
  const seen = (of: typeof engine) =>
    Array.from({ length: 250 }, (_, i) => of.hitTest((i % 50) * 10 + 3, Math.floor(i / 50) * 10 + 3).join())
  for (let round = 0; round < 150; round++) {
    const all = engine.readNodes(['0:1'], { subtree: true })
    const holders = all.filter(({ type }) => type === 'FRAME' || type === 'CANVAS')
    // Index 0 is the page itself, which must not be moved or deleted.
    const ref = all[1 + below(all.length - 1)]!.guid
    engine.setSelection([ref])
    // The random numbers inside these functions are drawn when one runs, so the choice of a change
    // also shapes the rounds after it. `holders` can contain the chosen layer or one inside it, so
    // such moves are asked for too. Deleting stops at 30 nodes, so that deletions don't gradually
    // empty the page.
    const changes = [
      () => engine.moveNodes([ref], holders[below(holders.length)]!.guid, below(4)),
      () => engine.setProps([ref], at(below(60), below(30))),
      () => engine.command('DUPLICATE'),
      () => engine.command('GROUP'),
      () => engine.setProps([ref], { frameMaskDisabled: below(2) === 0 }),
      () => all.length > 30 && engine.command('DELETE'),
      () => engine.undo(),
    ]
    changes[below(changes.length)]!()
    // In about two of three rounds nothing is compared, and further changes meet a list whose
    // frames haven't been measured inside.
    if (below(3)) {
      engine.hitTest(-9000, 0)
      continue
    }
    const copy = testEngine(documentOf())
    copy.loadKiwi(engine.encodeDocumentKiwi())
    expect(seen(engine)).toEqual(seen(copy))
  }
})

test('an instance’s box includes layers that extend beyond it, also if many instances change at once', () => {
  const flow = { stackMode: 'HORIZONTAL', stackPrimarySizing: 'FIXED', stackCounterSizing: 'FIXED' }
  const row = { type: 'SYMBOL', size: { x: 100, y: 40 }, ...flow, frameMaskDisabled: true }
  const copies = Array.from({ length: 150 }, (_, i) => i)
  // The order of the instances is written with two characters, for the upper and lower four bits
  // of `i`, so that they sort by number: 17 gives `$$`.
  const engine = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', { ...row, ...at(0, -500) }),
      layer('1:2', '1:1', '!', { fillPaints, size: { x: 80, y: 20 } }),
      ...copies.map((i) =>
        layer(`2:${i}`, '0:1', `"${String.fromCharCode(35 + (i >> 4), 35 + (i & 15))}`, {
          type: 'INSTANCE',
          size: row.size,
          symbolData: { symbolID: '1:1' },
          ...at(0, i * 50),
        }),
      ),
    ),
  )
  const widths = (refs = copies) => {
    const scene = pageSceneOf(engine.it, engine.it.page!)
    return refs.map((i) => scene.pageBoxAt(scene.indexOf(engine.it.doc.node(`2:${i}`)!))!.width)
  }
  // The refs name layer 1:2 inside one instance, so the component and the other instances keep
  // their width.
  const widen = (refs: readonly number[], x: number) =>
    engine.setProps(
      refs.map((i) => `I2:${i};1:2`),
      { size: { x, y: 20 } },
    )
  expect(widths([0, 1])).toEqual([100, 100])
  // The row doesn't clip, so its box grows with the child: 300 instead of 100. At 90 the child
  // fits again, and the instance's own 100 counts.
  widen([0], 300)
  expect(widths([0, 1])).toEqual([300, 100])
  widen([0], 90)
  expect(widths([0])).toEqual([100])

  // the boxes of so many instances are updated only after the next frame, so that they don't delay it
  widen(copies, 200)
  // The smallest width shows that at least one box still waits; after the loop it shows that none
  // was left behind.
  expect(Math.min(...widths())).toBe(100)
  expect(engine.it.hasPendingLayout).toBe(true)
  while (engine.deriveNext(1000));
  expect(engine.it.hasPendingLayout).toBe(false)
  expect(Math.min(...widths())).toBe(200)

  // the former area of an instance that became narrower is repainted, even if all other instances that wait for an
  // update are deleted
  const { repaintAreas } = pageSceneOf(engine.it, engine.it.page!)
  // The boxes are 200 wide at this point. Reading the widths brings the scene up to date, and
  // taking the areas clears what was noted so far.
  widen(copies, 90)
  widths()
  repaintAreas.take()
  // Keeps the first waiting instance and deletes the others, so the expected area must come from
  // the one that is left.
  const [{ laid }, ...others] = [...engine.it.doc.instancesToMeasure] as [DocNode, ...DocNode[]]
  engine.it.continuePendingLayout(0)
  engine.runCommand('DELETE', { refs: others.map(({ key }) => key) })
  while (engine.deriveNext(1000));
  // The width is the former 200, not the new 100: the strip that the instance no longer covers has
  // to be painted too.
  expect(repaintAreas.take()).toContainEqual({ x: 0, y: laid.transform.m12, width: 200, height: 40 })
})

test('an instance’s box includes a layer that is longer in the instance’s own variable mode', () => {
  const flow = { stackMode: 'HORIZONTAL', stackPrimarySizing: 'FIXED', stackCounterSizing: 'FIXED' }
  const size = { x: 100, y: 40 }
  const engine = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', { type: 'SYMBOL', size, ...flow, frameMaskDisabled: true, ...at(0, -500) }),
      layer('1:2', '1:1', '!', { fillPaints, size: { x: 80, y: 20 } }),
      layer('1:3', '0:1', '"', { type: 'INSTANCE', size, symbolData: { symbolID: '1:1' } }),
    ),
  )
  const [collection] = runCommandOrThrow(engine, 'CREATE_VARIABLE_COLLECTION', { name: 'Language' })
  const [variable] = runCommandOrThrow(engine, 'CREATE_VARIABLE', {
    collection,
    type: 'FLOAT',
    name: 'length',
    value: 80,
  })
  const [mode] = runCommandOrThrow(engine, 'ADD_VARIABLE_MODE', { collection, name: 'German' })
  // The variable is 80 in the first mode and 300 in the added one. The mode is later set on the
  // instance alone, so its box must follow its own layout and not the component's.
  runCommandOrThrow(engine, 'SET_VARIABLE_VALUE', { variable, mode, value: 300 })
  runCommandOrThrow(engine, 'BIND_VARIABLE', { refs: ['1:2'], target: 'WIDTH', variable })
  const width = () => {
    const scene = pageSceneOf(engine.it, engine.it.page!)
    return scene.pageBoxAt(scene.indexOf(engine.it.doc.node('1:3')!))!.width
  }
  expect(width()).toBe(100)
  runCommandOrThrow(engine, 'SET_VARIABLE_MODE', { refs: ['1:3'], collection, mode })
  expect(width()).toBe(300)
})

const frosted = [{ type: 'BACKGROUND_BLUR' as const, visible: true, radius: 4, startRadius: 10 }]
/**
 * Components stand at y 900, far from the layers under test. The id also serves as the position
 * among siblings.
 */
const component = (id: string) =>
  layer(id, '0:1', id, { type: 'SYMBOL', size: { x: 100, y: 40 }, ...at(0, 900) })
const shows = (symbolID: string, symbolOverrides: object[] = []) => ({
  type: 'INSTANCE',
  size: { x: 100, y: 40 },
  symbolData: { symbolID, symbolOverrides },
})

// The blur comes from three places: a layer of the component, an override on a nested instance,
// and the instance itself when it has no component to show.
test.each([
  [
    'in the component',
    [component('1:2'), layer('1:3', '1:2', '!', { effects: frosted, size: { x: 100, y: 40 } })],
    shows('1:2'),
  ],
  [
    'given to a layer of an instance in the component',
    [
      component('1:2'),
      layer('1:3', '1:2', '!', { size: { x: 100, y: 40 } }),
      component('1:5'),
      layer('1:6', '1:5', '!', shows('1:2', [{ guidPath: { guids: ['1:3'] }, effects: frosted }])),
    ],
    shows('1:5'),
  ],
  ['of one whose component is missing', [], { ...shows('7:7'), effects: frosted }],
])(
  'a background blur in an instance is repainted when a layer moves behind it: %s',
  (_, others, instance) => {
    const engine = testEngine(
      documentOf(
        layer('1:1', '0:1', '!', { fillPaints, size: { x: 20, y: 20 }, ...at(110, 110) }),
        ...others,
        layer('1:4', '0:1', '~', { ...instance, ...at(100, 140) }),
      ),
    )
    const scene = pageSceneOf(engine.it, engine.it.page!)
    scene.repaintAreas.take()
    // The moved layer ends at y 130 and the instance begins at 140, so they don't touch. A
    // background blur draws in what lies near its edge, so the instance must be repainted all the
    // same.
    engine.setProps(['1:1'], at(115, 110))
    engine.it.updateDerivedState()
    pageSceneOf(engine.it, engine.it.page!)
    expect(scene.repaintAreas.take()).toContainEqual({ x: 100, y: 140, width: 100, height: 40 })
  },
)

test.each([
  ['a layer', '1:5'],
  ['a layer in a component', '1:3'],
  ['an instance', '1:4'],
])('when a style gets a background blur, layers that move behind %s cause a repaint', (_, user) => {
  // `fields` comes last, so it can replace the defaults, such as the place.
  const box = (id: string, position: string, y: number, fields = {}) =>
    layer(id, '0:1', position, { fillPaints, size: { x: 100, y: 40 }, ...at(100, y), ...fields })
  const engine = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', { fillPaints, size: { x: 20, y: 20 }, ...at(110, 110) }),
      box('1:2', '"', 900, { type: 'SYMBOL' }),
      layer('1:3', '1:2', '!', { fillPaints, size: { x: 100, y: 40 } }),
      box('1:4', '#', 140, { type: 'INSTANCE', symbolData: { symbolID: '1:2' } }),
      box('1:5', '$', 60),
    ),
  )
  const [style] = runCommandOrThrow(engine, 'CREATE_STYLE', { type: 'EFFECT' }) as [string]
  const scene = pageSceneOf(engine.it, engine.it.page!)
  runCommandOrThrow(engine, 'APPLY_STYLE', { refs: [user], style })
  engine.it.updateDerivedState()
  pageSceneOf(engine.it, engine.it.page!)
  scene.repaintAreas.take()
  // The style is applied while it has no blur and gets one afterwards, so the scene must notice a
  // blur that arrives without an edit to the layer that uses it.
  engine.setProps([style], { effects: [{ type: 'BACKGROUND_BLUR', visible: true, radius: 15 }] })
  engine.it.updateDerivedState()
  pageSceneOf(engine.it, engine.it.page!)
  // Drops the areas caused by the style's change; otherwise they could satisfy the check without
  // any move.
  scene.repaintAreas.take()
  engine.setProps(['1:1'], at(115, 110))
  engine.it.updateDerivedState()
  pageSceneOf(engine.it, engine.it.page!)
  // 1:5 ends at y 100 and the instance begins at 140, each 10 away from the moved layer at 110 to
  // 130. A blur on 1:3 shows up in the instance 1:4, hence 140 for both other cases.
  const y = user === '1:5' ? 60 : 140
  expect(scene.repaintAreas.take()).toContainEqual({ x: 100, y, width: 100, height: 40 })
})

test('a group’s box includes the shadows of its repeated layers', () => {
  // Without a radius the shadow has a sharp edge, so the expected height is a plain sum.
  const shadow = { type: 'DROP_SHADOW' as const, visible: true, radius: 0, offset: { x: 0, y: 30 } }
  // The offset is the gap between copies: a layer 20 high plus 10 gives a step of 30.
  const transformModifiers = [
    {
      type: 'REPEAT',
      repeatType: 'LINEAR',
      axis: 'Y',
      unitType: 'PIXELS',
      count: 3,
      offset: { x: 10, y: 0 },
    },
  ]
  const engine = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', {
        type: 'FRAME',
        resizeToFit: true,
        frameMaskDisabled: true,
        effects: [shadow],
        size: { x: 20, y: 20 },
      }),
      layer('1:2', '1:1', '!', { type: 'TRANSFORM', size: { x: 20, y: 20 }, transformModifiers }),
      layer('1:3', '1:2', '!', { fillPaints, size: { x: 20, y: 20 } }),
    ),
  )
  // The shadow belongs to the group, whose own size is just 20 by 20. Its reach of 30 must be
  // added to the box of the repeated content, which ends at 80; added to the group's size alone,
  // it would end at 50.
  const scene = pageSceneOf(engine.it, engine.it.page!)
  // the repeats are at 0, 30 and 60, each 20 high, and the last one's shadow is 30 lower
  expect(scene.pageBoxAt(engine.it.doc.node('1:1')!.paintIndex)!.height).toBe(110)
})
