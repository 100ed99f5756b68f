/*
 * Runs the motion tools through a test agent, as an agent would call them, and checks both their
 * JSON replies and the text of their refusals. The tools are registered once for the whole run,
 * while `scene` builds a new document for each test that needs one, so no edits carry over. Within
 * a test the calls build on each other, and their order matters. The last test calls the
 * frame-time and contact-sheet functions directly, without a document.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import { createTestAgent } from '../../../agents/tools/fixture.ts'
import { registerFeature } from '../../../registry.ts'
import { drawContactSheet, sheetLayout } from './contact-sheet.ts'
import { parseFrameTimes } from './frames.ts'
import { tools } from './index.ts'

/**
 * Starts as an empty function so that the cleanup has something to call even if the registration
 * fails.
 */
let forget = () => {}
beforeAll(() => {
  forget = registerFeature('motion', { tools: async () => tools })
})
// The arrow function reads `forget` when cleanup runs. Passing `forget` itself would hand over the
// empty function from before `beforeAll`.
afterAll(() => forget())

/**
 * Returns the agent's helpers along with the ids of a 100 × 100 frame, Film, and its two children.
 * Film is the top-level frame, so it holds the timeline that Box and Title share.
 */
async function scene() {
  // the hidden page on which a file stores its custom animation styles
  const kept = { guid: '0:2', type: 'CANVAS', name: 'Internal', internalOnly: true }
  const it = await createTestAgent([{ ...kept, parentIndex: { guid: '0:0', position: '~' } }])
  const { created, nodes } = await it.json('create_nodes', {
    nodes: [
      {
        type: 'FRAME',
        name: 'Film',
        width: 100,
        height: 100,
        children: [
          { type: 'RECTANGLE', name: 'Box' },
          { type: 'TEXT', name: 'Title', characters: 'Hello' },
        ],
      },
    ],
  })
  // `nodes` is searched by name, so the names in a scene have to be unique.
  const id = (name: string) => nodes.find((each: { name: string }) => each.name === name).nodeId as string
  return { ...it, film: created[0].id as string, box: id('Box'), title: id('Title') }
}

/**
 * Builds a keyframe for single-number fields such as opacity. A field that takes a vector needs
 * its value written out.
 */
const key = (timelinePosition: number, value: number) => ({
  timelinePosition,
  value: { type: 'FLOAT', value },
})

test('sets keyframes and extends the timeline for them; an invalid keyframe changes nothing', async () => {
  const { json, text, film, box, title } = await scene()
  const set = await json('set_keyframes', {
    nodeIds: [box, title],
    field: 'OPACITY',
    keyframes: [key(0, 0), key(9, 1)],
  })
  expect(set.timeline).toMatchObject({ frame: 'Film', duration: 9 })
  expect(set.tracks[title].keyframes).toMatchObject([{ timelinePosition: 0 }, { timelinePosition: 9 }])
  // With `merge`, the keyframe at 4 joins those at 0 and 9, which gives the three counted below.
  await json('set_keyframes', { nodeId: box, field: 'OPACITY', keyframes: [key(4, 0.5)], merge: true })
  const motion = await json('get_motion', { nodeId: film })
  const tracks = motion.layers.find(({ id }: { id: string }) => id === box).manualKeyframeTracks
  expect(tracks.OPACITY.keyframes).toHaveLength(3)
  // Title alone would be valid, but Film is a top-level frame, so the whole call has to fail
  // without giving Title a rotation track.
  const wrong = { nodeIds: [title, film], field: 'ROTATION', keyframes: [key(0, 0)] }
  expect(await text('set_keyframes', wrong)).toContain('Do not animate top-level frames')
  expect((await json('get_motion', { nodeId: film })).layers).toHaveLength(2)
  // 700 s lies beyond the 600 s that `extendTimelineTo` allows.
  expect(await text('set_keyframes', { nodeId: box, field: 'ROTATION', keyframes: [key(700, 1)] })).toContain(
    'at most 600 s',
  )
  // Both fields are asked for but only the opacity tracks are reported, which confirms that the
  // two refused calls above left no rotation track behind.
  expect(await json('remove_keyframes', { nodeIds: [box, title], fields: ['OPACITY', 'ROTATION'] })).toEqual({
    removedKeyframes: 0,
    removedTracks: [`${box} OPACITY`, `${title} OPACITY`],
  })
  // Keyframes only ever lengthen a timeline, whereas `set_timeline` can shorten it, here from 9 s
  // to 3 s. The playback name is also normalized, from "ping-pong" to "PING_PONG".
  expect(
    (await json('set_timeline', { nodeId: box, duration: 3, playback: 'ping-pong' })).timeline,
  ).toMatchObject({ duration: 3, playback: 'PING_PONG' })
  expect(await text('set_timeline', { nodeId: film })).toMatch(/^set_timeline: give duration/)
  expect(await text('get_motion')).toContain('Nothing is selected')
})

test('adds, changes, detaches and removes animations and styles', async () => {
  const { ed, json, text, film, box, title } = await scene()
  const { animations } = await json('add_animation', {
    nodeId: box,
    style: 'Opacity',
    duration: 1,
    timelineOffset: 6,
  })
  const animationId = animations[box].id
  // An animation of 1 s starting at 6 s ends at 7 s, so the timeline grows to 7 and the resolved
  // keyframes sit at 6 and 7.
  const played = await json('get_motion', { nodeId: film, resolved: true })
  expect(played.timeline.duration).toBe(7)
  const [moved] = played.resolved.layers.filter(({ node }: { node: string }) => node === box)
  expect(moved.properties[0].keyframes.map(({ time }: { time: number }) => time)).toEqual([6, 7])
  const { animation } = await json('edit_animation', { nodeId: box, animationId, duration: 2 })
  expect(animation).toMatchObject({ id: animationId, duration: 2 })
  expect(await text('edit_animation', { animationId })).toContain('Pass nodeId')
  expect(await json('remove_animations', { nodeId: box, animationIds: [animationId] })).toEqual({
    removed: [animationId],
  })
  await json('apply_animation_style', { nodeIds: [box, title], style: 'fade in' })
  const { layers } = await json('get_motion', { nodeId: film })
  const [binding] = layers[0].animationStyles
  // Wrapping Film in a section means it is no longer a direct child of the page. The entry must
  // still be found from its id alone, with no layer given.
  ed.engine.setSelection([film])
  ed.engine.command('WRAP_IN_SECTION')
  expect(await json('detach_animation_style', { styleEntryId: binding.id })).toEqual({ detached: binding.id })
  // A second detach of the same entry fails, which shows that the first one really removed it.
  expect(await text('detach_animation_style', { styleEntryId: binding.id })).toContain(
    'No animation style entry',
  )
  expect(await text('apply_animation_style', { nodeIds: [box], style: 'textEnter' })).toContain(
    'text layers only',
  )
  expect(await text('apply_animation_style', { nodeIds: [box], style: 'shake' })).toContain(
    'fadeIn ("Fade in")',
  )
  expect(await text('edit_audio', { nodeId: film, audioId: '1:1' })).toContain('this timeline has no audio')
  // The agent passes only a path, so the tool has no bytes to work with and says that the path
  // wasn't read.
  expect(await text('add_audio', { nodeId: film, path: 'a.mp3' })).toContain("wasn't read by the app")
  // An exact match, so the permission and timeline checks must have passed and the frame rate is
  // the first thing refused.
  expect(await text('export_animation', { nodeId: film, fps: 12 })).toBe('fps: one of 24, 25, 30, 50, 60')
})

test('creates, updates, renames, applies and deletes a file’s own animation style', async () => {
  const { json, text, film, box } = await scene()
  const entries = [{ style: 'Opacity', props: { delay: 1, duration: 2 } }, { style: 'Scale' }]
  const { style } = await json('save_animation_style', { name: 'Ours', entries })
  expect(style).toMatchObject({ name: 'Ours', entries: [{ name: 'Opacity' }, { name: 'Scale' }] })
  await json('apply_animation_style', { nodeId: box, style: 'Ours' })
  // The applied style has two entries but is listed as a single animation.
  const animations = (await json('get_motion', { nodeId: film })).layers[0].animations
  expect(animations).toHaveLength(1)
  await json('add_animation', { nodeId: box, style: 'Rotation' })
  // Updating from the layer replaces the style's content and keeps its id. The three entries are
  // the two that came with the applied style plus the Rotation added to the layer itself.
  const made = await json('save_animation_style', { styleId: style.id, name: 'New', fromNodeId: box })
  expect(made.style).toMatchObject({ id: style.id, name: 'New' })
  expect(made.style.entries).toHaveLength(3)
  expect(await text('save_animation_style', { name: 'Bad', entries: [{ style: 'Nothing' }] })).toContain(
    'No animation style',
  )
  expect(await json('save_animation_style', { styleId: style.id, delete: true })).toEqual({
    deleted: style.id,
  })
  // The list is empty because the style was deleted and the refused "Bad" style was never created;
  // its entry failed to parse before the write.
  expect((await json('get_motion', { nodeId: film })).customAnimationStyles).toEqual([])
  expect(await text('save_animation_style', {})).toContain('give fromNodeId')
})

test('a script animates several layers, and rotates clockwise as CSS does', async () => {
  const { ed, json, text, film, box, title } = await scene()
  // A single vector keyframe gives Box a position at 1 s before the script runs, so the merge has
  // existing motion to work around.
  const both = { timelinePosition: 1, value: { type: 'VECTOR', value: { x: 3, y: 4 } } }
  await json('set_keyframes', { nodeId: box, field: 'TRANSLATION_XY', keyframes: [both] })
  const tweens = [
    { targets: 'Box', from: { opacity: 0, x: -40 }, to: { rotate: 90 }, ease: 'back.out', label: 'in' },
    { targets: ['Title', 'Nobody'], from: { y: 20 }, split: 'chars', stagger: 0.1, position: 'in+=6' },
    { targets: 'Box', to: { fill: '#00FF00', width: 50 }, transformOrigin: 'left top', position: '<' },
  ]
  // The second tween starts 6 s after the label "in", which is at 0. "Hello" has five characters,
  // so the last starts 4 × 0.1 s later and runs for 0.5 s: 6 + 0.4 + 0.5 = 6.9.
  const made = await json('animate', { nodeId: film, tweens, mode: 'merge' })
  expect(made).toMatchObject({ end: 6.9, timeline: { duration: 6.9 }, labels: { in: 0 } })
  // A target that matches no layer gives a warning, not a refusal, and the rest of the tween still
  // applies to Title.
  expect(made.warnings).toEqual(['tweens[1].targets: no layer named "Nobody" in this frame'])
  const motion = await json('get_motion', { nodeId: film })
  const tracks = motion.layers.find(({ id }: { id: string }) => id === box).manualKeyframeTracks
  const values = (name: string) =>
    tracks[name].keyframes.map(
      ({ timelinePosition: t, value }: { timelinePosition: number; value: { value: number } }) => [
        t,
        value.value,
      ],
    )
  // CSS counts clockwise angles as positive, while the document stores them as negative, so
  // `rotate: 90` becomes -90.
  expect(values('ROTATION')).toEqual([
    [0, 0],
    [0.5, -90],
  ])
  // The combined track has been split into X and Y. The tween runs from -40 to the layer's
  // existing 3 at 0.5 s, and the earlier keyframe at 1 s is kept.
  expect(values('TRANSLATION_X')).toEqual([
    [0, -40],
    [0.5, 3],
    [1, 3],
  ])
  // The script doesn't move Box vertically, so Y keeps only the value from the original vector.
  expect(values('TRANSLATION_Y')).toEqual([[1, 4]])
  expect(tracks.fills[0].keyframes).toHaveLength(2)
  // The stagger of 0.1 s is stored on the text layer as a delay of 100 ms between its characters.
  expect(ed.engine.readNode(title)?.textElementDelayBehaviour).toMatchObject({ enabled: true, delayMs: 100 })
  expect(await text('animate', { tweens: [{ targets: 'Box', to: { x: 1 } }] })).toContain('animate: nodeId')
  expect(await text('animate', { nodeId: film, tweens: [{ targets: 'Box', to: { z: 1 } }] })).toMatch(
    /^animate: tweens\[0\]\.to\.z: not a property/,
  )
})

test('lists the cues of an animation for sound, and warns if the timeline is silent', async () => {
  const { json, text, film, box } = await scene()
  await json('animate', {
    nodeId: film,
    tweens: [{ targets: 'Box', from: { x: -90, opacity: 0 }, duration: 1 }],
  })
  // Box is enough to find the timeline; the reply still names the top-level frame, Film.
  const score = await json('score_motion', { nodeId: box })
  expect(score.cues.length).toBeGreaterThan(0)
  expect(score).toMatchObject({ frame: 'Film', audio: [] })
  expect(await json('get_sound_mix', { nodeId: film })).toMatchObject({
    frame: 'Film',
    clips: [],
    warnings: ['The timeline has no audible sound.'],
  })
  expect(await text('generate_sound', { nodeId: film, sounds: [] })).toContain('sounds: a list')
  // An unknown sound type is refused while the list is being parsed, and the message starts with
  // the index of the sound.
  expect(await text('generate_sound', { nodeId: film, sounds: [{ type: 'moo' }] })).toMatch(/^sounds\[0\]: /)
})

test('draws frames on one sheet, each below its time', () => {
  // Without arguments, six times are spread evenly with both ends included: 3 s in five steps is
  // 0.6 s each. `closeTo` allows for floating-point error in the multiples.
  expect(parseFrameTimes({}, 3)).toEqual([0, 0.6, 1.2, 1.8, 2.4, 3].map((time) => expect.closeTo(time)))
  // A time past the end is moved to the end, so 99 becomes 3.
  expect(parseFrameTimes({ times: [0.5, 99] }, 3)).toEqual([0.5, 3])
  expect(parseFrameTimes({ count: 0 }, 3)).toEqual([0])
  expect(sheetLayout(6, { width: 1920, height: 1080 }, 1024)).toMatchObject({ columns: 2, rows: 3 })
  expect(sheetLayout(4, { width: 100, height: 100 }, 1024, 10)).toMatchObject({ columns: 4, rows: 1 })
  // The layout doesn't keep its scale above 0: sixteen tall frames on such a small sheet give a
  // negative one, so callers can't assume a positive value.
  expect(sheetLayout(16, { width: 10, height: 1000 }, 128, 1).scale).toBeLessThan(0)
  const frame = { width: 20, height: 10, pixels: new Uint8ClampedArray(20 * 10 * 4) }
  const sheet = drawContactSheet([frame, frame], [0, 1.5], { columns: 2, rows: 1, scale: 1 })
  // Two frames of 20 pixels take 40 of the 64 in width, and one row of 10 takes 10 of the 42 in
  // height. The rest is spacing and labels.
  expect([sheet.width, sheet.height]).toEqual([64, 42])
  // Reads one pixel as four bytes from rows that are 64 pixels wide: (9, 11) is pixel 11 × 64 + 9
  // = 713, so its bytes start at 2852.
  const at = (x: number, y: number) => [...sheet.pixels.slice((y * 64 + x) * 4, (y * 64 + x) * 4 + 4)]
  // the sheet's background, a square of the first label, and a transparent frame, which is drawn on white
  expect([at(0, 0), at(9, 11), at(10, 25)]).toEqual([
    [228, 228, 228, 255],
    [24, 24, 24, 255],
    [255, 255, 255, 255],
  ])
})
