/** Putting new and changed images into layers. */
import { E_READONLY, OK, refusalSentence, type Status, type WrittenFields } from '../../../../engine/index.ts'
import { AiRunError } from '../../../shared/ai/errors.ts'
import { isAutoLayoutMode, isIdInsideInstance, isInstance } from '../../../shared/document/layer-kinds.ts'
import { type Matrix, multiply, translation } from '../../../shared/geometry/matrix.ts'
import { t } from '../../../shared/i18n/index.ts'
import { type EngineNodeChange, keyBetween } from '../../../shared/schema/index.ts'
import { showToast } from '../../design/index.ts'
import type { EditorController } from '../controller/controller.ts'
import { createNode } from '../controller/create-layers.ts'
import type { ImportedImage } from '../images/import-media.ts'
import { createImagePaint, IDENTITY_MATRIX, type Paint, paintImageHash } from '../images/paints.ts'
import type { ImageTarget } from './image-target.ts'
import { type ImageToolEnv, type ToolRun, writeInOneStep } from './tool-env.ts'

const refusalError = (message: string, status: Status): AiRunError =>
  new AiRunError('unsupported', status === E_READONLY ? t(refusalSentence({ code: 'read-only' })) : message)

const assertChanged = (status: Status): void => {
  if (status !== OK)
    throw refusalError(t("This layer can't be changed (status {status}).", { status }), status)
}

/**
 * Fields of a paint that only apply to its old image. They are removed when the image is replaced, so an animated image
 * becomes a still one.
 */
const OLD_IMAGE_FIELDS = ['imageThumbnail', 'thumbHash', 'animatedImage', 'animationFrame'] as const

function replaceImageFields(paint: Paint, picture: ImportedImage): Paint {
  const rest = { ...paint }
  for (const field of OLD_IMAGE_FIELDS) delete rest[field]
  const { image, originalImageWidth, originalImageHeight, imageThumbnail, thumbHash } = createImagePaint(
    picture.hash,
    picture,
    picture.name,
  )
  return {
    ...rest,
    image,
    originalImageWidth,
    originalImageHeight,
    ...(imageThumbnail && { imageThumbnail }),
    ...(thumbHash && { thumbHash }),
  }
}

/** Replaces the image of a paint. The new image keeps the position of the old one, and tiles keep their size. */
export function replaceImage(paint: Paint, picture: ImportedImage): Paint {
  const next = replaceImageFields(paint, picture)
  if (paint.imageScaleMode === 'TILE' && paint.originalImageWidth)
    next.scale = ((paint.scale || 1) * paint.originalImageWidth) / picture.width
  return next
}

/** Replaces the image of a paint with an image that covers the whole layer, neither tiled nor rotated. */
export function coverWithImage(
  paint: Paint,
  picture: ImportedImage,
  scaleMode: 'FILL' | 'STRETCH' = 'FILL',
): Paint {
  const { rotation: _, scale: __, ...rest } = replaceImageFields(paint, picture)
  return { ...rest, imageScaleMode: scaleMode, transform: IDENTITY_MATRIX }
}

export const layerMissingError = () => new AiRunError('apply', t("This layer isn't there any more."))

/**
 * Returns the layer's current fills, and the index of the fill with the tool's image. Both may have changed since the
 * tool was opened, because colleagues can edit the layer.
 */
function findFillOfTarget(ed: EditorController, target: ImageTarget): { fills: Paint[]; index: number } {
  const node = ed.engine.readNode(target.id, { fields: ['fillPaints'] })
  if (!node) throw layerMissingError()
  const fills = [...(node.fillPaints ?? [])] as Paint[]
  const shows = (paint: Paint | undefined) =>
    paint?.type === 'IMAGE' && paint.visible !== false && paintImageHash(paint) === target.hash
  const index = shows(fills[target.index]) ? target.index : fills.findLastIndex(shows)
  if (index < 0) throw new AiRunError('apply', t('This layer shows another picture by now.'))
  return { fills, index }
}

/**
 * Tells the user if a tool has turned an animated GIF into a still image. Tools change only the GIF's current frame.
 */
function notifyIfGifBecameStill(old: Paint, made: Paint): void {
  if (old.animatedImage && !made.animatedImage)
    showToast({ message: t('The GIF is a still picture now, made from one of its frames.') })
}

export type ChangePaint = (paint: Paint) => Paint

/** Adds the changed image as a new fill. The old fill stays below it, but is hidden. */
export function addFillAndHideOriginal(
  ed: EditorController,
  target: ImageTarget,
  repaint: ChangePaint,
): void {
  const { fills, index } = findFillOfTarget(ed, target)
  const old = fills[index]!
  const made = { ...repaint(old), visible: true }
  fills.splice(index, 1, { ...old, visible: false }, made)
  assertChanged(ed.engine.setProps([target.id], { fillPaints: fills }))
  notifyIfGifBecameStill(old, made)
}

/**
 * Adds changed images to several layers. Layers that were deleted in the meantime are skipped. If all of them were
 * deleted, the first error is thrown.
 */
function addFillsAndHideOriginals(
  ed: EditorController,
  newImages: readonly (readonly [ImageTarget, ImportedImage])[],
): void {
  const refusals: unknown[] = []
  for (const [target, picture] of newImages)
    try {
      addFillAndHideOriginal(ed, target, (paint) => replaceImage(paint, picture))
    } catch (error) {
      refusals.push(error)
    }
  if (refusals.length === newImages.length) throw refusals[0]
}

/**
 * Changes images one after another, and puts the results into their layers in a single undo step. Returns the number of
 * changed images. If something fails:
 * - An image that the tool can't process is skipped, and the reason is thrown at the end.
 * - Any other error stops the run. Images finished before it are still used, because they have been paid for.
 */
export async function changeImagesInTurn<One extends { target: ImageTarget }>(
  { ed }: Pick<ImageToolEnv, 'ed'>,
  undoLabel: string,
  run: Pick<ToolRun, 'signal'>,
  items: readonly One[],
  createImage: (one: One, index: number) => Promise<ImportedImage>,
): Promise<number> {
  const made: [ImageTarget, ImportedImage][] = []
  let failure: { error: unknown } | undefined
  for (const [i, one] of items.entries())
    try {
      made.push([one.target, await createImage(one, i)])
    } catch (error) {
      run.signal.throwIfAborted()
      // The tool can't process this image, but may be able to process the others.
      const isItsOwn = error instanceof AiRunError && error.code === 'unsupported'
      failure = isItsOwn ? (failure ?? { error }) : { error }
      if (!isItsOwn) break
    }
  if (made.length > 0) await writeInOneStep({ ed }, undoLabel, run, () => addFillsAndHideOriginals(ed, made))
  if (failure) throw failure.error
  return made.length
}

export function replaceFill(
  ed: EditorController,
  target: ImageTarget,
  repaint: ChangePaint,
  otherFields: WrittenFields = {},
  options?: { keepChildren?: boolean },
): void {
  const { fills, index } = findFillOfTarget(ed, target)
  const old = fills[index]!
  fills[index] = repaint(old)
  assertChanged(ed.engine.setProps([target.id], { ...otherFields, fillPaints: fills }, options))
  notifyIfGifBecameStill(old, fills[index])
}

/**
 * Moves the children of a layer, in the layer's units. Children that are positioned by auto layout stay where they are.
 */
export function moveChildrenOutsideAutoLayout(
  { engine }: EditorController,
  parentId: string,
  dx: number,
  dy: number,
): void {
  const { childIds = [], stackMode } =
    engine.readNode(parentId, { fields: ['stackMode'], childIds: true }) ?? {}
  for (const { guid, transform, stackPositioning } of engine.readNodes(childIds, {
    fields: ['transform', 'stackPositioning'],
  }))
    if (!isAutoLayoutMode(stackMode) || stackPositioning === 'ABSOLUTE')
      engine.setProps([guid], { transform: multiply(translation(dx, dy), transform ?? IDENTITY_MATRIX) })
}

interface NewLayer {
  parent: string
  /** The position among the parent's children. Without it, the new layer is in front of them all. */
  position?: string
  size: { width: number; height: number }
  transform: Matrix
  /** The layer's constraints, and whether it is excluded from its parent's auto layout. */
  standing?: Pick<EngineNodeChange, 'stackPositioning' | 'horizontalConstraint' | 'verticalConstraint'>
}

function insertImageLayer(ed: EditorController, picture: ImportedImage, layer: NewLayer): string {
  const { parent, position, size, transform, standing } = layer
  const fields = {
    type: 'ROUNDED_RECTANGLE',
    name: picture.name,
    ...(position !== undefined && { parentIndex: { guid: parent, position } }),
    size: { x: size.width, y: size.height },
    transform,
    fillPaints: [createImagePaint(picture.hash, picture, picture.name)],
    strokeWeight: 1,
    strokeAlign: 'INSIDE',
    visible: true,
    opacity: 1,
    ...standing,
  } as EngineNodeChange
  return createNode(ed, parent, fields, (status) =>
    refusalError(t("The new layer couldn't be added (status {status}).", { status }), status),
  )
}

const childPositions = (ed: EditorController, parent: string): string[] => {
  const ids = ed.engine.readNode(parent, { fields: [], childIds: true })?.childIds ?? []
  return ed.engine
    .readNodes(ids, { fields: ['parentIndex'] })
    .flatMap(({ parentIndex }) => parentIndex?.position ?? [])
}

/** Adds an image to the page, in front of all layers and in the centre of the view. */
export function insertImageAtViewCenter(ed: EditorController, picture: ImportedImage): string {
  const middle = ed.engine.viewCenter()
  const [x, y] = [middle.x - picture.width / 2, middle.y - picture.height / 2].map(Math.round) as [
    number,
    number,
  ]
  return insertImageLayer(ed, picture, {
    parent: ed.store.page,
    size: picture,
    transform: translation(x, y),
  })
}

/**
 * Adds an image directly in front of a layer. `rectInLayer` is the image's position and size, in the units of this
 * layer.
 */
export function insertImageAbove(
  ed: EditorController,
  layerId: string,
  picture: ImportedImage,
  rectInLayer: { x: number; y: number; width: number; height: number },
): string {
  const node = ed.engine.readNode(layerId, {
    fields: ['parentIndex', 'transform', 'horizontalConstraint', 'verticalConstraint'],
  })
  const parent = node?.parentIndex
  if (!node || !parent?.guid) throw new AiRunError('unsupported', t('This layer has no parent.'))
  const own = parent.position ?? ''
  const next = childPositions(ed, parent.guid)
    .filter((position) => position > own)
    .sort()[0]
  const holder = ed.engine.readNode(parent.guid, { fields: ['stackMode'] })
  return insertImageLayer(ed, picture, {
    parent: parent.guid,
    position: keyBetween(own, next ?? null),
    size: rectInLayer,
    transform: multiply(node.transform ?? IDENTITY_MATRIX, translation(rectInLayer.x, rectInLayer.y)),
    standing: {
      // Exclude the new layer from the parent's auto layout, where it would push its neighbours aside.
      ...(isAutoLayoutMode(holder?.stackMode) && { stackPositioning: 'ABSOLUTE' }),
      horizontalConstraint: node.horizontalConstraint,
      verticalConstraint: node.verticalConstraint,
    },
  })
}

/**
 * Throws an error with the reason if a layer can't be changed. Call this before running a model or paying a provider.
 * To find out, this function tries a change and reverts it.
 */
export async function assertWritableWhenFree(
  ed: EditorController,
  target: Pick<ImageTarget, 'id' | 'node'> | null,
): Promise<void> {
  await ed.whenFree()
  const tried = {}
  try {
    ed.batch('Change image', () => {
      if (target) assertChanged(ed.engine.setProps([target.id], { fillPaints: target.node.fillPaints ?? [] }))
      throw tried
    })
  } catch (error) {
    if (error === tried) return
    throw error instanceof AiRunError ? error : new AiRunError('busy', (error as Error).message)
  }
}

/** Whether the layer is an instance or part of one. Tools can't enlarge such a layer or add another one next to it. */
export const isInInstance = ({ id, node }: ImageTarget): boolean => isIdInsideInstance(id) || isInstance(node)
