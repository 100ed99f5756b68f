/** Tools whose pictures a provider makes: Expand, Edit with prompt, Make an image. */
import { AiRunError } from '../../../../shared/ai/errors.ts'
import type { AiRoute } from '../../../../shared/ai/settings.ts'
import { effective } from '../../../../shared/document/absent.ts'
import { isFlow, takesPicture } from '../../../../shared/document/kinds.ts'
import { multiply, translation } from '../../../../shared/geometry/matrix.ts'
import { ownSize } from '../../../../shared/geometry/sizing.ts'
import { t } from '../../../../shared/i18n/index.ts'
import { clip } from '../../../../shared/text/clip.ts'
import { IDENTITY_MATRIX, imagePaint } from '../../images/paints.ts'
import { placedFile, type Run, type ToolEnv, writeStep } from '../env.ts'
import type { Insets } from '../pixels/picture.ts'
import { apiImage, routeFor } from '../provider-run.ts'
import { type ImageTarget, targetName } from '../target.ts'
import type { FileBytes } from '../worker/files.ts'
import {
  appendFill,
  fillPicture,
  gone,
  insertInView,
  isBound,
  moveInside,
  mustTake,
  setFill,
  withPicture,
} from '../writes.ts'

export interface PromptOptions extends Run {
  /** A picture's file. */
  reference?: FileBytes
  route?: AiRoute
}

/**
 * Answers an object to spread into the question, so without a reference the question has no
 * `reference` key at all. The worker gets a slice of the bytes, and the caller keeps its own.
 */
const referenceOf = async ({ pictures }: ToolEnv, { reference, signal }: PromptOptions) =>
  reference ? { reference: await pictures('reference', { file: reference.slice() }, { signal }) } : {}

/** A flow lays its layers out by these. */
const grownPaddings = (node: ImageTarget['node'], { left, top, right, bottom }: Insets) => ({
  stackHorizontalPadding: effective(node, 'stackHorizontalPadding') + left,
  stackVerticalPadding: effective(node, 'stackVerticalPadding') + top,
  stackPaddingRight: effective(node, 'stackPaddingRight') + right,
  stackPaddingBottom: effective(node, 'stackPaddingBottom') + bottom,
})

/**
 * Grows a layer by the insets and fills it with a picture that a provider has extended.
 * `askExpand` and `takeExpand` get the same placement, insets and ratios, because the answer has
 * to be fitted to what was asked. Instances and layers that can't be written are refused before
 * credits are checked or a provider is asked.
 */
export async function expandImage(
  env: ToolEnv,
  target: ImageTarget,
  insets: Insets,
  run: Run & { prompt?: string; route?: AiRoute },
): Promise<void> {
  const { left, top, right, bottom } = insets
  // With nothing to add, this ends quietly before any check or request.
  if (left + top + right + bottom <= 0) return
  const { hooks, io, pictures, ed } = env
  const { signal, prompt } = run
  if (isBound(target))
    throw new AiRunError('unsupported', t("Expand doesn't work on instances. Detach the instance first."))
  await mustTake(ed, target)
  await hooks.checkCredits('expand-image')
  const { route, ratios } = await routeFor(hooks, 'expand-image', run.route)
  const placed = await placedFile(env, target)
  const asked = await pictures('askExpand', { ...placed, insets, ratios }, { signal })
  if (!asked) throw new AiRunError('unsupported', t("Expand doesn't work on images with transparent pixels."))
  const question = { action: 'expand-image', route, ...asked, ...(prompt && { prompt }) } as const
  const picture = await apiImage(hooks, question, signal, (answer) =>
    pictures('takeExpand', { ...placed, insets, ratios, answer }, { signal }),
  )
  // Stored before the step, because the function given to `writeStep` is synchronous and can't
  // wait for it.
  const made = await io.put(picture, targetName(target))
  await writeStep(env, 'Expand', run, () => {
    // Read again, because the layer may have been moved or resized during the request. The node
    // from the start only stands in if this read finds nothing.
    const node = ed.engine.readNode(target.id) ?? target.node
    const parent = node.parentIndex?.guid ? ed.engine.readNode(node.parentIndex.guid) : null
    const size = node.size ?? { x: placed.placement.size.width, y: placed.placement.size.height }
    // With a layer of 200 × 100 and insets of 20 left, 10 top, 30 right and 0 bottom, the size
    // becomes 250 × 110 and the origin shifts by -20, -10. `ownSize` is applied only to an axis
    // that grows, here both.
    setFill(
      ed,
      target,
      (paint) => fillPicture(paint, made, 'STRETCH'),
      {
        size: { x: size.x + left + right, y: size.y + top + bottom },
        // what was there stays where it was, also what lies in a frame
        transform: multiply(node.transform ?? IDENTITY_MATRIX, translation(-left, -top)),
        ...(isFlow(node.stackMode) && grownPaddings(node, insets)),
        ...(left + right > 0 && ownSize(node, parent, 'x')),
        ...(top + bottom > 0 && ownSize(node, parent, 'y')),
      },
      { keepChildren: true },
    )
    // Children are placed relative to the layer's origin, which has just shifted by -left, -top.
    // This offsets that shift, and belongs in the same undo step.
    moveInside(ed, target.id, left, top)
  })
}

/**
 * Adds the edited picture as a further fill, where `expandImage` changes the existing one. The
 * size and position of the layer aren't touched.
 */
export async function editWithPrompt(
  env: ToolEnv,
  target: ImageTarget,
  prompt: string,
  run: PromptOptions,
): Promise<void> {
  const { hooks, io, pictures, ed } = env
  const { signal } = run
  await mustTake(ed, target)
  await hooks.checkCredits('edit-image')
  const { route, ratios } = await routeFor(hooks, 'edit-image', run.route)
  const file = await io.read(target.hash)
  const asked = await pictures('askEdit', { file, ratios }, { signal })
  const question = {
    action: 'edit-image',
    route,
    prompt,
    ...asked,
    ...(await referenceOf(env, run)),
  } as const
  // The answer is read with the same file and ratios that the question was prepared with.
  const picture = await apiImage(hooks, question, signal, (answer) =>
    pictures('takeEdit', { file, ratios, answer }, { signal }),
  )
  const made = await io.put(picture, targetName(target))
  await writeStep(env, 'Edit image', run, () => appendFill(ed, target, (paint) => withPicture(paint, made)))
}

const DEFAULT_SIDE = 1024
const NAME_LENGTH = 60

/** Answers the layer that shows the picture. `target` null: none of those that are selected. */
export async function makeImage(
  env: ToolEnv,
  prompt: string,
  run: PromptOptions & { target?: string | null },
): Promise<string> {
  const { hooks, io, pictures, ed } = env
  const { signal } = run
  // Remembered before the first wait, to tell at the end whether the selection has changed.
  const chosen = ed.selection.join()
  // Undefined means the current selection, null means no layer, and an id means that layer.
  const ids = run.target === undefined ? ed.selection : run.target === null ? [] : [run.target]
  // With two or more layers selected, none is filled and the picture becomes a new layer.
  const only = ids.length === 1 ? ed.store.readNode(ids[0]!) : null
  const layer = only && takesPicture(only) ? only : null
  await mustTake(ed, layer && { id: layer.guid, node: layer })
  await hooks.checkCredits('make-image')
  const { route } = await routeFor(hooks, 'make-image', run.route)
  const side = (length: number | undefined) => Math.max(1, Math.round(length ?? DEFAULT_SIDE))
  // Whole pixels, at least 1: a layer of 300.4 × 0.2 asks for 300 × 1. Without a layer or a size,
  // it is 1024 × 1024.
  const size = { width: side(layer?.size?.x), height: side(layer?.size?.y) }
  const question = { action: 'make-image', route, prompt, size, ...(await referenceOf(env, run)) } as const
  const picture = await apiImage(hooks, question, signal, (answer) =>
    pictures('takeMade', { answer }, { signal }),
  )
  // Line breaks and runs of spaces become one space. The second trim removes a space left at the
  // cut, and a blank prompt falls back to the translated "Image".
  const name = clip(prompt.trim().replace(/\s+/g, ' '), NAME_LENGTH).trim() || t('Image')
  const made = await io.put(picture, name)
  const id = await writeStep(env, 'Make an image', run, () => {
    if (!layer) return insertInView(ed, made)
    // The layer may have been deleted while the provider was working.
    if (!ed.store.readNode(layer.guid)) throw gone()
    // Replaces the whole list of fills with this one picture.
    const status = ed.engine.setProps([layer.guid], { fillPaints: [imagePaint(made.hash, made, name)] })
    if (status !== 0)
      throw new AiRunError(
        'unsupported',
        t("This layer can't take the picture (status {status}).", { status }),
      )
    return layer.guid
  })
  // the next key is meant for what somebody chose meanwhile
  if (!layer && ed.selection.join() === chosen) ed.engine.setSelection([id])
  return id
}
