/*
 * Checks how posts on a board become export files: how they are grouped, named, sized and warned
 * about, how image quality drops to meet a size limit, and which names the finished files get.
 * Each test builds its own posts on a fresh board, through helpers that read the shared `ed` and
 * `write`, so they work only once the setup hook has run. Where files are rendered, fakes with a
 * predictable size stand in for real images.
 */
import { afterEach, beforeEach, expect, test } from 'vitest'
import { addTestLayer, closeBoard, createTestBoard, type TestBoard } from '../fixture.ts'
import { newStepRunner, type UndoStepRunner } from '../post-data.ts'
import { addPostToPage, updatePostData } from '../posts.ts'
import { exportPosts, type PostRenderers, renderWithinSizeLimit } from './export-posts.ts'
import { planExports } from './plan-export.ts'

let ed: TestBoard
let write: UndoStepRunner
beforeEach(async () => {
  ed = await createTestBoard()
  write = newStepRunner(ed)
})
afterEach(() => closeBoard(ed))

const post = (formatId: string, name?: string) =>
  addPostToPage(ed, write, { formatId, ...(name && { name }) })
function carousel(formatId: string, count: number): string[] {
  const ids = Array.from({ length: count }, () => post(formatId))
  // The format id doubles as the group id, so calling this twice with one format in a test would
  // give both sets of slides the same group.
  for (const [index, id] of ids.entries()) updatePostData(ed, write, [id], { group: { id: formatId, index } })
  return ids
}

test('exports slides as files in one folder, and documents as one PDF', () => {
  const [slides, pages] = [carousel('instagram.carousel', 4), carousel('linkedin.document', 3)]
  // The order is deliberate: a middle page comes first, so the PDF must be planned again from
  // `pages[0]`, and the last id must add nothing because that PDF already covers it. One selected
  // slide brings in all four.
  const plans = planExports(ed, [pages[1]!, slides[2]!, pages[0]!])
  expect(plans.map(({ file }) => file)).toEqual([
    'LinkedIn document.pdf',
    ...[1, 2, 3, 4].map((n) => `Instagram carousel/0${n}.jpg`),
  ])
  expect(plans[0]).toMatchObject({ post: pages[0], slides: pages, warnings: [] })
  // With a PDF preset for every slide, the carousel becomes one plan instead of four.
  const [all] = planExports(ed, slides, 'pdf')
  expect(all).toMatchObject({ still: { imageType: 'PDF' }, slides })
  // The count is one above the maximum of 35. The warning is attached to the first slide's plan
  // only.
  expect(planExports(ed, carousel('tiktok.photo', 36))[0]?.warnings).toEqual([
    '36 slides: TikTok photo takes 1–35',
  ])
})

test('gives carousels with the same name separate folders, and a single slide none', () => {
  const named = (count: number, id: string) =>
    Array.from({ length: count }, (_, index) => {
      const slide = post('instagram.carousel')
      updatePostData(ed, write, [slide], { group: { id, index } })
      return slide
    })
  // Group c has one slide, so its file name has no folder part and can't clash with the two
  // folders.
  const ids = [named(2, 'a'), named(2, 'b'), named(1, 'c')].flat()
  expect(planExports(ed, ids).map(({ file }) => file)).toEqual([
    ...['Instagram carousel/01.jpg', 'Instagram carousel/02.jpg'],
    ...['Instagram carousel 2/01.jpg', 'Instagram carousel 2/02.jpg'],
    'Instagram carousel.jpg',
  ])
  // whole carousels copied in a design file, where no board corrects the numbers of the slides
  ed.ui.set({ mode: 'design' })
  // Both copies share group id d and have the indexes 0, 1, 0, 1. Without the corrected slide
  // data, they would be planned as one carousel of four.
  const copies = [named(2, 'd'), named(2, 'd')].flat()
  expect(planExports(ed, copies).map(({ post, file }) => [post, file.replace(/^.*\//, '')])).toEqual([
    ...[0, 1, 2, 3].map((at) => [copies[at], `0${(at % 2) + 1}.jpg`]),
  ])
})

test('exports an animated post as a video, and warns if its length isn’t allowed', () => {
  const story = post('instagram.story')
  const ball = addTestLayer(ed, story, [0, 0, 99, 99], { type: 'ELLIPSE', name: 'Ball' })
  // Two keyframes with different values make the layer move, so the automatic preset picks a
  // video.
  for (const [timeUs, value] of [
    [0, 0],
    [1_000_000, 100],
  ])
    ed.engine.runMotionCommand('MOTION_ADD_KEYFRAME', {
      nodes: [ball],
      field: 'TRANSLATION_X',
      timeUs,
      value,
    })
  ed.engine.runMotionCommand('MOTION_SET_TIMELINE', { root: story, durationUs: 2_000_000 })
  // Odd sides test the rounding up to even numbers: 1081 / 2 = 540.5, which becomes 541 × 2 =
  // 1082, and 1349 becomes 1350.
  ed.engine.setProps([story], { size: { x: 1081, y: 1349 } })
  const [plan] = planExports(ed, [story])
  // No codec detection has run here, so the plan reports the usual codec for MP4.
  expect(plan).toMatchObject({ width: 1082, height: 1350, fps: 30, codec: 'H.264', durationSec: 2 })
  expect(plan!.warnings).toEqual(['2 s is outside Instagram story’s 3 s – 60 s'])
  // The check for movement comes first in the video plan, so its warning is at index 0 whatever
  // else is reported.
  expect(planExports(ed, [post('instagram.story')], 'mp4')[0]!.warnings[0]).toMatch(/one still picture/)
  expect(
    planExports(
      ed,
      ['youtube.short', 'x.post'].map((id) => post(id)),
    ).map((each) => each.warnings),
  ).toEqual([['YouTube short takes videos: this is a still picture'], []])
})

/** Returns fake files whose size depends on their type and quality. */
const weigh: PostRenderers['still'] = async (_, __, { imageType, quality = 1 }) => ({
  bytes: new Uint8Array(imageType === 'PNG' ? 900 : Math.round(1000 * quality)),
})
/**
 * Leaves `quality` out when none is given, so a JPEG or PDF then weighs 1000 bytes, and a PNG 900.
 */
const fit = (imageType: 'PNG' | 'JPEG' | 'PDF', max: number | null, jpeg = true, quality?: number) =>
  renderWithinSizeLimit(
    (settings) => weigh(ed, [], settings),
    { imageType, ...(quality && { quality }) },
    max,
    jpeg,
  )

test('reduces the quality of an image that is too large, if the platform accepts JPEG', async () => {
  // The PNG's 900 bytes exceed 800, so it turns into a JPEG, which fits at 0.75 with 750 bytes.
  expect(await fit('PNG', 800)).toMatchObject({ over: false, settings: { imageType: 'JPEG', quality: 0.75 } })
  expect(await fit('PNG', 800, false)).toMatchObject({ over: true, settings: { imageType: 'PNG' } })
  // The quality starts at 0.85, or 850 bytes, and must drop to 0.65, because 0.75 would still give
  // 750.
  expect(await fit('JPEG', 700, true, 0.85)).toMatchObject({ over: false, settings: { quality: 0.65 } })
  // Even 500 bytes is too much here, and the quality stays at 0.5: the result is marked as over
  // the limit rather than reduced further.
  expect(await fit('JPEG', 100, true, 0.5)).toMatchObject({ over: true, settings: { quality: 0.5 } })
  expect(await fit('PDF', 100)).toMatchObject({ over: true, settings: { imageType: 'PDF' } })
  expect(await fit('JPEG', null)).toMatchObject({ over: false })
})

test('keeps files in the target folder, whatever the posts’ names, and their names unique', async () => {
  // Covers a name that climbs out of the folder, a duplicate, and a device name that Windows
  // reserves.
  const ids = ['../../x', 'Same', 'Same', 'CON'].map((name) => post('x.post', name))
  const renderers: PostRenderers = { still: weigh, animated: async () => ({ error: 'none' }) }
  const { files, posts, exported } = await exportPosts(ed, ids, { renderers, zip: false })
  expect(files.map(({ name }) => name)).toEqual([
    ...['_..-..-x - X post.jpg', 'Same - X post.jpg', 'Same - X post1.jpg', 'CON - X post.jpg'],
  ])
  expect(exported).toEqual(ids)
  // The returned plans must carry the final names, including the number added to the duplicate.
  expect(posts.map(({ file }) => file)).toEqual(files.map(({ name }) => name))
  const end = new AbortController()
  // The signal is aborted before the export starts, so not even the first file may be returned.
  end.abort()
  expect((await exportPosts(ed, ids, { renderers, signal: end.signal })).files).toEqual([])
})
