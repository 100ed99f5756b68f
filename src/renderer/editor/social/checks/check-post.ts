/*
 * Gathers what is wrong with a post from five groups of checks, and stores the result in the
 * post's plugin data. `checkPost` only reads: it takes the post's data, size and visible layers
 * once, hands them to the groups and drops what the user ignored. The two storing functions take
 * such a list, leave a post alone whose stored findings are already the same, and differ in
 * whether the change becomes an undo step. Neither runs the checks itself, so callers pass fresh
 * findings.
 */
import { E_BUSY, type EngineCalls } from '../../../../../engine/index.ts'
import { contrastRatio } from '../../../../shared/design/contrast.ts'
import {
  checkCaption,
  createProblem,
  findFormat,
  isFromAutomaticCheck,
  isVideoLengthInvalid,
  type PostData,
  type PostProblem,
  parseProblems,
  problemKey,
  readPostWithProblems,
  type SocialFormat,
  safeAreaOf,
  withCheckResults,
} from '../../../../shared/social/index.ts'
import type { EditorController } from '../../controller/controller.ts'
import { isAnimated } from '../board.ts'
import { isLaterSlide } from '../carousels.ts'
import { pluginDataOf, readPost, type UndoStepRunner, writePost } from '../post-data.ts'
import { estimateColorBehindText, minimumContrast, renderPostForSampling, textColour } from './contrast.ts'
import { outermostLogos, overlappedSafeAreaSides, type PostLayer, visibleLayersOf } from './post-layers.ts'

type HasEngine = Pick<EditorController, 'engine'>

/**
 * Returns the problems of a post, except for problems that the user chose to ignore. The list is empty if the layer
 * isn't a post.
 */
export function checkPost(ed: HasEngine, postId: string): PostProblem[] {
  const post = readPost(ed, postId)
  if (!post) return []
  const format = findFormat(post.formatId)
  // `||` also replaces a size of 0, first by the format's size and at last by 1, so that the sizes
  // below are not zero.
  const size = ed.engine.readNode(postId, { fields: ['size'] })?.size
  const width = size?.x || format?.width || 1
  const height = size?.y || format?.height || 1
  // The comparisons are strict, so a layer that merely touches an edge is left out: in a post 1080
  // wide, a box that starts at x = 1080 isn't seen. A logo out there counts as missing.
  const isSeen = ({ box }: PostLayer) =>
    box.x < width && box.x + box.width > 0 && box.y < height && box.y + box.height > 0
  const layers = visibleLayersOf(ed, postId).filter(isSeen)
  // Logos are picked from the filtered list because `safeAreaProblems` looks for the same layer
  // objects in both lists.
  const logos = outermostLogos(layers)
  const found = [
    ...captionProblems(post, format),
    ...safeAreaProblems(post.formatId, { width, height }, layers, logos),
    ...logoProblems(post, logos),
    ...videoProblems(ed, postId, format),
    ...contrastProblems(ed, postId, width, layers),
  ]
  // The key covers more than the id. A caption ignored at 281 characters is reported again at 290,
  // and stays ignored when it is back at 281.
  return found.filter((each) => !post.ignored.includes(problemKey(each)))
}

/**
 * Checks the length of a caption and its numbers of hashtags and mentions. In a carousel, only the first slide has a
 * caption.
 */
function captionProblems(post: PostData, format: SocialFormat | null): PostProblem[] {
  // Without a known format there are no limits to compare with.
  if (!format || isLaterSlide(post)) return []
  const { count, max, over, hashtags, mentions } = checkCaption(post.caption, post.hashtags, format)
  const params = (n: number, most: number | null) => ({
    count: String(n),
    format: format.name,
    max: String(most),
  })
  // The three limits are tested independently, so one caption can have up to three problems.
  const found: PostProblem[] = []
  if (over) found.push(createProblem('caption', 'count', { key: 'captionCount', params: params(count, max) }))
  if (hashtags.over)
    found.push(
      createProblem('caption', 'hashtags', {
        key: 'captionHashtags',
        params: params(hashtags.count, hashtags.max),
      }),
    )
  if (mentions.over)
    found.push(
      createProblem('caption', 'mentions', {
        key: 'captionMentions',
        params: params(mentions.count, mentions.max),
      }),
    )
  return found
}

const SAFE_KEYS = { platform: 'safePlatform', grid: 'safeGrid', margin: 'safeMargin' } as const

function safeAreaProblems(
  formatId: string,
  size: { width: number; height: number },
  layers: readonly PostLayer[],
  logos: readonly PostLayer[],
): PostProblem[] {
  const { insets, why } = safeAreaOf(formatId, size.width, size.height)
  return layers.flatMap((layer) => {
    const { node, box } = layer
    // Only texts and logos have to stay clear of covered areas. A photo may fill the whole post.
    if (node.type !== 'TEXT' && !logos.includes(layer)) return []
    const sides = overlappedSafeAreaSides(box, insets, size)
    if (!sides.length) return []
    // One message is made for each layer, however many sides overlap. Its reason is the strongest
    // one: if the top is covered by the platform and the left is a mere margin, the platform is
    // named.
    const reason = (['platform', 'grid'] as const).find((each) => sides.some((side) => why[side] === each))
    const params = { name: node.name ?? '', sides: sides.join(',') }
    // The layer's guid becomes part of the problem's id, from which `planFix` later finds the
    // layer again.
    return [createProblem('safe-area', node.guid, { key: SAFE_KEYS[reason ?? 'margin'], params }, box)]
  })
}

function logoProblems({ brandId }: PostData, logos: readonly PostLayer[]): PostProblem[] {
  // A missing logo matters only in a post with a brand, whereas several logos are reported without
  // one too.
  if (!logos.length) return brandId ? [createProblem('logo', 'missing', { key: 'logoMissing' })] : []
  if (logos.length < 2) return []
  const message = { key: 'logoSeveral' as const, params: { count: String(logos.length) } }
  // The box is that of the second logo, as the first is the one that may stay.
  return [createProblem('logo', 'several', message, logos[1]!.box)]
}

function videoProblems(ed: HasEngine, postId: string, format: SocialFormat | null): PostProblem[] {
  const limits = format?.video
  // The timeline is read only if the format has video limits and the post is animated.
  const timeline = limits && isAnimated(ed, postId) ? ed.engine.motionTimeline(postId) : null
  if (!limits || !timeline) return []
  const { durationUs, snappingFps } = timeline
  // Microseconds are rounded to hundredths of a second: 15,004,000 becomes 1500 hundredths, so 15
  // s.
  const sec = Math.round(durationUs / 10_000) / 100
  const found: PostProblem[] = []
  const params = (values: Record<string, number>) => ({
    format: format.name,
    ...Object.fromEntries(Object.entries(values).map(([name, value]) => [name, String(value)])),
  })
  if (isVideoLengthInvalid(sec, limits)) {
    const { minSec: min, maxSec: max } = limits
    found.push(createProblem('video', 'length', { key: 'videoLength', params: params({ sec, min, max }) }))
  }
  const [min, max] = limits.fps
  // Both limits are themselves allowed frame rates.
  if (snappingFps < min || snappingFps > max)
    found.push(
      createProblem('video', 'fps', { key: 'videoFps', params: params({ fps: snappingFps, min, max }) }),
    )
  return found
}

function contrastProblems(
  ed: HasEngine,
  postId: string,
  postWidth: number,
  layers: readonly PostLayer[],
): PostProblem[] {
  const texts = layers.filter(({ node, box }) => node.type === 'TEXT' && box.width > 0 && box.height > 0)
  // One picture serves all texts, and none is drawn for a post without text. If drawing fails, the
  // list is empty, just as if the contrast were sufficient.
  const picture = texts.length ? renderPostForSampling(ed, postId) : null
  if (!picture) return []
  // Boxes are in units of the post, the picture in pixels. A story of 1080 x 1920 drawn 512 high
  // is 288 wide, which gives a scale of about 0.27.
  const scale = picture.width / Math.max(1, postWidth)
  return texts.flatMap(({ node, box }) => {
    const color = textColour(node)
    const backdrop = color && estimateColorBehindText(picture, scale, box, color)
    // Texts without a visible solid fill are skipped, and so are those around which no other
    // colour shows.
    if (!backdrop) return []
    const [ratio, min] = [contrastRatio(color, backdrop), minimumContrast(node)]
    // compare the numbers as they are displayed, so that no message says that 4.5 is less than 4.5
    if (ratio >= min || ratio.toFixed(1) === min.toFixed(1)) return []
    const params = { name: node.name ?? '', ratio: ratio.toFixed(1), min: String(min) }
    return [createProblem('contrast', node.guid, { key: 'contrast', params }, box)]
  })
}

/**
 * The order of the problems and of their keys counts here. Both callers pass the detected problems
 * through `parseProblems` before comparing.
 */
const sameProblems = (a: readonly PostProblem[], b: readonly PostProblem[]) =>
  JSON.stringify(a) === JSON.stringify(b)

/**
 * Stores the problems found by the checks in the post, as an undo step. Problems that people or agents reported are
 * kept. Returns false if nothing has changed.
 */
export function storeProblemsWithUndo(
  ed: EditorController,
  runStep: UndoStepRunner,
  postId: string,
  detectedProblems: readonly PostProblem[],
): boolean {
  const post = readPost(ed, postId)
  if (!post) return false
  // Reported problems come first and the detected ones replace all earlier automatic ones, so
  // solved problems vanish.
  const problems = [
    ...post.problems.filter((each) => !isFromAutomaticCheck(each)),
    ...parseProblems(detectedProblems),
  ]
  if (sameProblems(problems, post.problems)) return false
  runStep('Check posts', () => writePost(ed, postId, { ...post, problems }))
  return true
}

/**
 * Stores the problems found by the checks in the post, without an undo step. Returns false if the document can't be
 * changed now; the caller then has to try again.
 */
export function storeProblemsWithoutUndo(
  { engine, source }: Pick<EditorController, 'engine' | 'source'>,
  postId: string,
  detectedProblems: readonly PostProblem[],
): boolean {
  const entries = pluginDataOf({ engine }, postId)
  const post = readPostWithProblems(entries)
  // True means that there is nothing left to do, also if the layer is no post, so that the caller
  // doesn't try again.
  if (!post || sameProblems(post.problems.filter(isFromAutomaticCheck), parseProblems(detectedProblems)))
    return true
  const message = {
    type: 'NODE_CHANGES',
    sessionID: source.sessionID ?? 1,
    nodeChanges: [{ guid: postId, pluginData: withCheckResults(entries, detectedProblems) }],
  } as Parameters<EngineCalls['applyChanges']>[0]
  // Only a busy engine gives false, for example during an open transaction.
  return engine.applyChanges(message, 'system') !== E_BUSY
}
