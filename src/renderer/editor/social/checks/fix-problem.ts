/*
 * Turns a stored problem into a change that removes it. `planFix` chooses by the kind of problem
 * and calculates all new values while only reading, then returns a function that writes them.
 * `fixProblem` runs that function as an undo step and checks the post again. Plans hold values
 * from the moment of planning, so nothing may change the document between the two.
 */
import type { NodeRecord, WrittenFields } from '../../../../../engine/index.ts'
import { type Rgba, rgbToHex } from '../../../../shared/design/color.ts'
import { IDENTITY_MATRIX, translateMatrix } from '../../../../shared/geometry/matrix.ts'
import { createGreyFill } from '../../../../shared/look/new-layer-defaults.ts'
import { findFormat, parseProblemId, safeAreaOf } from '../../../../shared/social/index.ts'
import { findLoadedBrand } from '../../../brands/brands-repository.ts'
import type { EditorController } from '../../controller/controller.ts'
import { localAssets } from '../../variables/variable-index.ts'
import { BRAND_COLLECTION } from '../brand-library/brand-modes.ts'
import { runCommandOrThrow } from '../brand-library/run-or-throw.ts'
import { newStepRunner, openStepRunner, readPost, type UndoStepRunner } from '../post-data.ts'
import { updatePostData } from '../posts.ts'
import { checkPost, storeProblemsWithoutUndo } from './check-post.ts'
import {
  chooseLegibleColor,
  estimateColorBehindText,
  FINE_SAMPLE_SIZE,
  minimumContrast,
  renderPostForSampling,
  textColour,
} from './contrast.ts'
import {
  canMoveLayer,
  isLogo,
  offsetIntoSafeArea,
  outermostLogos,
  type PostLayer,
  visibleLayersOf,
} from './post-layers.ts'

/**
 * Applies a planned fix and returns the id of the post. Call it in an open undo step and right after `planFix`: the new
 * values were calculated there, and later changes could make them wrong.
 */
export type Fix = () => string

/** Plans a change that fixes a problem automatically. Returns null if a person has to decide what to do. */
export function planFix(ed: EditorController, postId: string, problemId: string): Fix | null {
  const post = readPost(ed, postId)
  const size = ed.engine.readNode(postId, { fields: ['size'] })?.size
  // The problem has to be stored in the post. An id that `checkPost` has just returned isn't
  // enough until its findings are stored.
  const found = post?.problems.some((problem) => problem.id === problemId) && parseProblemId(problemId)
  if (!post || !size || !found) return null
  const { kind, about } = found
  const box = { width: size.x, height: size.y }
  if (kind === 'safe-area') return planSafeAreaFix(ed, postId, post.formatId, box, about)
  if (kind === 'contrast') {
    const colors = findLoadedBrand(post.brandId)?.colors ?? []
    return planContrastFix(
      ed,
      postId,
      box.width,
      about,
      colors.map(({ hex }) => hex),
    )
  }
  if (kind === 'logo') return planLogoFix(ed, postId, about)
  const most = findFormat(post.formatId)?.caption.hashtags
  // Of the caption's problems, only surplus hashtags can be fixed without rewriting the text. Its
  // length, its mentions and all video problems are left to a person.
  if (kind !== 'caption' || about !== 'hashtags' || !most || post.hashtags.length <= most) return null
  // The first hashtags are kept: with 8 of them and a limit of 5, the last 3 go.
  const hashtags = post.hashtags.slice(0, most)
  return () => {
    // The step is already open when a fix runs, so this must not start one of its own.
    updatePostData(ed, openStepRunner, [postId], { hashtags })
    return postId
  }
}

const translated = ({ transform = IDENTITY_MATRIX }: NodeRecord, dx: number, dy: number) =>
  translateMatrix(transform, dx, dy)

function planSafeAreaFix(
  ed: EditorController,
  postId: string,
  formatId: string,
  size: { width: number; height: number },
  layerId: string,
): Fix | null {
  const { insets } = safeAreaOf(formatId, size.width, size.height)
  // Indexed by guid, so that the loop below can climb from a layer to its parents.
  const layers = new Map(visibleLayersOf(ed, postId).map((layer) => [layer.node.guid, layer]))
  const layer = layers.get(layerId)
  if (!layer) return null
  const write = (ref: string, fields: WrittenFields) => () => {
    ed.engine.setProps([ref], fields)
    return postId
  }
  let carrier: PostLayer | undefined = layer
  // If the layer itself can't be moved, the nearest parent that can carries it along. The search
  // ends without a carrier when a parent isn't among the visible layers.
  while (carrier && !canMoveLayer(ed, carrier)) carrier = layers.get(carrier.parent)
  // The offset is measured from the box of the reported layer, even when a parent is moved by it.
  const move = carrier && offsetIntoSafeArea(layer.box, insets, size)
  if (carrier && move && (move.dx || move.dy))
    return write(carrier.node.guid, { transform: translated(carrier.node, move.dx, move.dy) })
  // the text is too wide for the free area, so make its lines shorter
  if (layer.node.type !== 'TEXT' || carrier !== layer) return null
  const { box, node } = layer
  // A post 1080 wide with insets of 60 on both sides leaves 960 units for the lines.
  const width = size.width - insets.left - insets.right
  // The vertical offset is calculated for the box as it will be, at the left inset and with the
  // new width. Without the new width, a text that is too wide would give no usable offset.
  const down = offsetIntoSafeArea({ ...box, x: insets.left, width }, insets, size)?.dy ?? 0
  return () => {
    // This comes first, so that the width set next holds and only the height follows the text.
    ed.engine.setProps([layerId], { textAutoResize: 'HEIGHT' })
    ed.engine.setProps([layerId], {
      size: { x: width, y: node.size?.y ?? box.height },
      transform: translated(node, insets.left - box.x, down),
    })
    return postId
  }
}

function planContrastFix(
  ed: EditorController,
  postId: string,
  postWidth: number,
  layerId: string,
  brandHexes: readonly string[],
): Fix | null {
  const layer = visibleLayersOf(ed, postId).find(({ node }) => node.guid === layerId && node.type === 'TEXT')
  const own = layer && textColour(layer.node)
  // The larger picture gives a more exact background than the one used for checking, and it is
  // drawn only if the text has a solid colour.
  const picture = own && renderPostForSampling(ed, postId, FINE_SAMPLE_SIZE)
  const backdrop =
    picture && estimateColorBehindText(picture, picture.width / Math.max(1, postWidth), layer.box, own)
  if (!backdrop) return null
  const { r, g, b } = chooseLegibleColor(backdrop, minimumContrast(layer.node), brandHexes)
  // The contrast was calculated for an opaque colour, so the fill is written as opaque too.
  const color = { r, g, b, a: 1 }
  const paints = layer.node.fillPaints ?? []
  // The same condition as in `textColour`, so that the fill replaced is the one that was measured.
  const at = paints.findIndex(({ type = 'SOLID', visible }) => type === 'SOLID' && visible !== false)
  // Clearing both variables keeps an earlier binding from deciding the colour or opacity instead
  // of the new values.
  const plain = { color, opacity: 1, colorVar: undefined, opacityVar: undefined }
  // `with` returns a copy, so the other fills keep their places and the array that was read isn't
  // changed.
  const fillPaints =
    at < 0 ? [{ ...createGreyFill(0), color }] : paints.with(at, { ...paints[at]!, ...plain })
  const variable = findBrandVariableByColor(ed, layerId, color)
  return () => {
    ed.engine.setProps([layerId], { fillPaints })
    const target = `fillPaints[${Math.max(0, at)}].color`
    // The binding comes after the fills are written, because its target is a place in that list
    // and writing them clears `colorVar`.
    if (variable) runCommandOrThrow(ed, 'BIND_VARIABLE', { refs: [layerId], target, variable })
    return postId
  }
}

/**
 * Returns the brand variable that has this colour on a layer. If the fix uses the variable, the colour changes with the
 * post's brand.
 */
function findBrandVariableByColor(ed: EditorController, layerId: string, color: Rgba): string | null {
  const { variables, library, lookup } = localAssets(ed)
  // The document's own variables are searched before those of libraries, and the first match is
  // taken.
  const own = [...variables, ...library.variables].find(
    ({ id, type, collection }) =>
      type === 'COLOR' &&
      lookup.collection(collection)?.name === BRAND_COLLECTION &&
      isSameColor(ed.engine.resolveVariable(id, layerId), color),
  )
  return own?.id ?? null
}

/**
 * Comparing hex values ignores tiny differences between floating-point channels.
 */
const isSameColor = (value: unknown, color: Rgba): boolean =>
  !!value && typeof value === 'object' && rgbToHex(value as Rgba) === rgbToHex(color)

function planLogoFix(ed: EditorController, postId: string, issue: string): Fix | null {
  const show = (refs: readonly string[], visible: boolean) => () => {
    ed.engine.setProps(refs, { visible })
    return postId
  }
  if (issue === 'several') {
    // The first logo stays and the others are hidden, not deleted, so they can be shown again.
    const others = outermostLogos(visibleLayersOf(ed, postId)).slice(1)
    return others.length
      ? show(
          others.map(({ node }) => node.guid),
          false,
        )
      : null
  }
  const fields = ['name', 'visible', 'pluginData']
  // `visibleLayersOf` can't help with hidden layers, so the whole subtree is read. The post itself
  // is left out, as its own name could look like that of a logo.
  const hidden = ed.engine
    .readNodes([postId], { fields, subtree: true })
    .find((node) => node.guid !== postId && node.visible === false && isLogo(node))
  // Only the first hidden logo is shown, since showing them all could lead to the problem of
  // several logos.
  return hidden ? show([hidden.guid], true) : null
}

/** Plans and applies the fix for a problem, as one undo step. Returns false if a person has to decide what to do. */
export function fixProblem(
  ed: EditorController,
  postId: string,
  problemId: string,
  runStep: UndoStepRunner = newStepRunner(ed),
): boolean {
  // Planning happens before the step is opened, so a problem without a fix leaves no empty entry
  // in the history.
  const fix = planFix(ed, postId, problemId)
  if (!fix) return false
  const post = runStep('Fix post', fix)
  // check the post at once, so that the problem's pin disappears without a delay
  storeProblemsWithoutUndo(ed, post, checkPost(ed, post))
  return true
}
