/*
 * Tries the checks, the storing of their results and the fixes on a board that is created anew for
 * each test. Most tests build a post with a few layers, run `checkPost`, and read the stored
 * problems back with `readPost`. One lets the automatic check run on its timers instead. The last
 * two pass numbers and pixels straight to the helpers and need no post.
 */
import { afterEach, beforeEach, expect, test } from 'vitest'
import { createGreyFill, GREY_FILL, WHITE_FILL } from '../../../../shared/look/new-layer-defaults.ts'
import { addTestLayer, closeBoard, createTestBoard, type TestBoard } from '../fixture.ts'
import { newStepRunner, readPost, type UndoStepRunner } from '../post-data.ts'
import { addPostToPage, changePostFormat, ignoreProblems, updatePostData } from '../posts.ts'
import { attachAutoCheck } from './auto-check.ts'
import { checkPost, storeProblemsWithoutUndo, storeProblemsWithUndo } from './check-post.ts'
import { chooseLegibleColor, estimateColorBehindText } from './contrast.ts'
import { fixProblem, planFix } from './fix-problem.ts'
import { isLogo, overlappedSafeAreaSides } from './post-layers.ts'

let ed: TestBoard
/**
 * The step runner is bound to one board, so it is renewed together with it.
 */
let write: UndoStepRunner
beforeEach(async () => {
  ed = await createTestBoard()
  write = newStepRunner(ed)
})
afterEach(() => closeBoard(ed))

/**
 * White text at size 40 is below the large size of 66, so it needs a contrast of 4.5.
 */
const text = (name: string) => ({
  type: 'TEXT' as const,
  name,
  fillPaints: [WHITE_FILL],
  fontSize: 40,
  textData: { characters: name },
})
/**
 * Removes a trailing pair of numbers such as ":4:12", so that ids that name a layer can be
 * compared without knowing its guid.
 */
const kinds = (id: string) => checkPost(ed, id).map((problem) => problem.id.replace(/:\d+:\d+$/, ''))

test('finds covered and illegible texts, and fixes each in one undo step', () => {
  const story = addPostToPage(ed, write, { formatId: 'instagram.story' })
  // The photo covers the whole post but is neither text nor logo, so it isn't reported itself. It
  // is the light background that makes the white title illegible.
  addTestLayer(ed, story, [0, 0, 1080, 1920], {
    type: 'ROUNDED_RECTANGLE',
    name: 'Photo',
    fillPaints: [GREY_FILL],
  })
  const title = addTestLayer(ed, story, [100, 100, 600, 90], text('Title'))
  // This hidden text lies in the top corner. It would add a problem to the list below if hidden
  // layers were checked.
  addTestLayer(ed, story, [0, 0, 10, 10], { ...text('Gone'), visible: false })
  const found = checkPost(ed, story)
  expect(found).toMatchObject([
    { kind: 'safe-area', params: { say: 'safePlatform', name: 'Title', sides: 'top' } },
    { kind: 'contrast', params: { ratio: '1.4', min: '4.5' } },
  ])
  expect(storeProblemsWithUndo(ed, write, story, found)).toBe(true)
  // The same findings a second time change nothing, so no further undo step is made.
  expect(storeProblemsWithUndo(ed, write, story, checkPost(ed, story))).toBe(false)
  // Each fix checks the post again and stores the result. The second id still works because it
  // names the kind and the layer, not the position.
  for (const { id } of found) expect(fixProblem(ed, story, id)).toBe(true)
  const { transform, fillPaints } = ed.engine.readNode(title)!
  // The title moves down by 170 units and not sideways, since only the top was covered.
  expect(transform).toMatchObject({ m02: 100, m12: 270 })
  // The post has no brand, so the choice is between black and white, and black stands out more
  // from the light grey.
  expect(fillPaints?.[0]?.color).toMatchObject({ r: 0, g: 0, b: 0 })
  expect(readPost(ed, story)?.problems).toEqual([])
  // The problem is no longer stored in the post, so there is nothing to plan.
  expect(planFix(ed, story, found[0]!.id)).toBeNull()
})

test('checks text on a photo when the photo is loaded, or counts as missing', async () => {
  const stop = attachAutoCheck(ed)
  const post = addPostToPage(ed, write, { formatId: 'x.post' })
  // Twenty bytes of 7 are the same hash as the hex string that is passed to `imageFailed` below.
  const image = { hash: Array<number>(20).fill(7), name: 'night' }
  addTestLayer(ed, post, [0, 0, 1600, 900], {
    type: 'ROUNDED_RECTANGLE',
    fillPaints: [{ type: 'IMAGE', image }],
  })
  addTestLayer(ed, post, [300, 300, 600, 90], { ...text('Grey'), fillPaints: [createGreyFill(0.8)] })
  const found = () => readPost(ed, post)?.problems.map(({ kind }) => kind)
  // Two seconds are longer than the 800 ms of quiet, so the check has had its turn. They are too
  // short for twenty looks, as another quiet period precedes each new look.
  await new Promise((done) => setTimeout(done, 2000))
  expect(found()).toEqual([])
  ed.engine.imageFailed('07'.repeat(20))
  await expect.poll(found, { timeout: 5000 }).toEqual(['contrast'])
  // The timers have to end before the board is closed.
  stop()
})

test('ignored problems stay ignored until the post gets another format', () => {
  const post = addPostToPage(ed, write, { formatId: 'x.post' })
  // One character more than the format allows.
  updatePostData(ed, write, [post], { caption: 'x'.repeat(281) })
  storeProblemsWithUndo(ed, write, post, checkPost(ed, post))
  ignoreProblems(ed, write, post, ['check:caption:count'])
  // Ignoring a problem also removes it from the stored list, not only from later results.
  expect([checkPost(ed, post), readPost(ed, post)?.problems]).toEqual([[], []])
  updatePostData(ed, write, [post], { caption: 'x'.repeat(290) })
  // The problem was ignored for 281 characters, so a longer caption brings it back. The older
  // choice is kept and applies again below.
  expect(kinds(post)).toEqual(['check:caption:count'])
  updatePostData(ed, write, [post], { caption: 'x'.repeat(281) })
  expect(kinds(post)).toEqual([])
  changePostFormat(ed, write, [post], 'instagram.post')
  // The format is the same as at first, but the change in between has dropped what was ignored.
  changePostFormat(ed, write, [post], 'x.post')
  expect(kinds(post)).toEqual(['check:caption:count'])
})

test('stores problems without an undo step, and keeps those that people reported', () => {
  const post = addPostToPage(ed, write, { formatId: 'x.post' })
  // The source tells this problem apart from those of the automatic checks.
  const noted = { id: 'n', kind: 'label', detail: 'Blurred', fix: 'blur', source: 'review' }
  updatePostData(ed, write, [post], { caption: 'x'.repeat(281), problems: [noted] })
  const { undoLabel } = ed.engine.undoState()
  expect(storeProblemsWithoutUndo(ed, post, checkPost(ed, post))).toBe(true)
  expect(readPost(ed, post)?.problems.map(({ id }) => id)).toEqual(['n', 'check:caption:count'])
  expect(ed.engine.undoState().undoLabel).toBe(undoLabel)
  // Undo takes back the step that added the reported problem. The check's result was stored
  // outside the history and stays.
  ed.engine.undo()
  expect(readPost(ed, post)?.problems.map(({ id }) => id)).toEqual(['check:caption:count'])
  // problems can't be stored while another change is in progress
  ed.engine.txnBegin('Drag')
  // The empty list differs from what is stored, so a write is really attempted. An equal list
  // would return true even now.
  expect(storeProblemsWithoutUndo(ed, post, [])).toBe(false)
  ed.engine.txnCancel()
})

test('only the first slide of a carousel has a caption, and a brand needs one logo', () => {
  const [first, second] = [0, 1].map(() => addPostToPage(ed, write, { formatId: 'instagram.carousel' }))
  // Both slides get the same overlong caption, so that only their index can explain the different
  // results.
  for (const [index, id] of [first!, second!].entries())
    updatePostData(ed, write, [id], { group: { id: 'g', index }, caption: 'x'.repeat(2300), brandId: 'b' })
  expect(kinds(first!)).toEqual(['check:caption:count', 'check:logo:missing'])
  expect(kinds(second!)).toEqual(['check:logo:missing'])
  const logo = addTestLayer(ed, second!, [400, 400, 100, 100], { type: 'FRAME', name: 'Our logo' })
  // A logo inside a logo belongs to the outer one, so the two count as one.
  addTestLayer(ed, logo, [0, 0, 50, 50], { type: 'ELLIPSE', name: 'Logo' })
  expect(kinds(second!)).toEqual([])
  addTestLayer(ed, second!, [600, 400, 100, 100], { type: 'ELLIPSE', name: 'logo 2' })
  expect(kinds(second!)).toEqual(['check:logo:several'])
  // The name must contain "logo" as a word of its own, in upper or lower case.
  expect(['Logo', 'our-logo', 'Logos', 'Catalogo'].map((name) => isLogo({ name }))).toEqual([
    true,
    true,
    false,
    false,
  ])
})

test('accepts small text that is legible', () => {
  const post = addPostToPage(ed, write, { formatId: 'instagram.post' })
  // White on this grey has a contrast of about 4.9, little more than the required 4.5. Counting
  // soft edges as background would easily push it below.
  addTestLayer(ed, post, [0, 0, 1080, 1350], {
    type: 'ROUNDED_RECTANGLE',
    name: 'Ground',
    fillPaints: [createGreyFill(0.44)],
  })
  const small = { ...text('NEWS today MMM'), fontSize: 24, textAutoResize: 'WIDTH_AND_HEIGHT' as const }
  addTestLayer(ed, post, [100, 360, 40, 34], small)
  expect(kinds(post)).toEqual([])
})

test('accepts a layer that reaches up to half a unit into a covered band', () => {
  const bands = { top: 10, right: 0, bottom: 0, left: 0 }
  const at = (y: number) =>
    overlappedSafeAreaSides({ x: 0, y, width: 5, height: 5 }, bands, { width: 100, height: 100 })
  // At 9.6 the layer reaches 0.4 into the band of 10, at 9.4 it reaches 0.6.
  expect([at(9.6), at(9.4)]).toEqual([[], ['top']])
})

test('ignores the soft edges of characters when measuring the colour behind them', () => {
  const [width, height] = [10, 10]
  const white = { r: 1, g: 1, b: 1, a: 1 }
  const pixels = new Uint8ClampedArray(width * height * 4)
  // Of the 100 pixels, 35 are characters, 21 edges and 44 background. The median of the remaining
  // 65 is the background, while an average would be near 140 instead of 118.
  for (let i = 0; i < width * height; i++) {
    // one third of the pixels are characters, one fifth their soft edges, and the rest the background #767676
    const level = i % 15 < 5 ? 255 : i % 15 < 8 ? 187 : 0x76
    pixels.set([level, level, level, 255], i * 4)
  }
  // The scale of 0.5 maps the box of 20 units onto all 10 pixels.
  const behind = estimateColorBehindText(
    { pixels, width, height },
    0.5,
    { x: 0, y: 0, width: 20, height: 20 },
    white,
  )
  expect(behind).toMatchObject({ r: 0x76 / 255 })
  // Now every pixel has the text's colour, so no background is left to measure. The buffer is
  // overwritten here, so this has to follow the first measurement.
  expect(
    estimateColorBehindText(
      { pixels: pixels.fill(255), width, height },
      1,
      { x: 0, y: 0, width: 9, height: 9 },
      white,
    ),
  ).toBeNull()
  const pale = { r: 0.8, g: 0.8, b: 0.8, a: 1 }
  // White is too close to the pale background, so the second brand colour is taken.
  expect(chooseLegibleColor(pale, 4.5, ['#ffffff', '#0b3d91'])).toMatchObject({ r: 0x0b / 255 })
  expect(chooseLegibleColor(pale, 4.5, [])).toMatchObject({ r: 0, g: 0, b: 0 })
})
