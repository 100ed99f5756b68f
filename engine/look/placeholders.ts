import { mapNestedValues } from '../../src/shared/document/index.ts'
import { MODEL, type NodeChange, type Paint } from '../../src/shared/schema/index.ts'
import { isLibraryCopy } from '../doc/layer-tree.ts'
import type { DocNode } from '../doc/node.ts'
import { Trait } from '../doc/traits.ts'
import { E_BUSY, E_READONLY, type ImagePreview, OK, type Status } from '../engine.ts'
import type { EngineInstance } from '../instance.ts'
import { imageHashToHex } from './images.ts'

const PAINTS: ReadonlySet<string> = new Set(['Paint'])
/** Maximum number of layers to update in one step, so that the user notices no delay. */
const MAX_LAYERS_PER_STEP = 200

const bytesFromHex = (hex: string) =>
  Uint8Array.from(hex.match(/../g) ?? [], (digits) => Number.parseInt(digits, 16))

/**
 * Returns a paint with its missing placeholders added: a blurred preview and a small copy of the image. Returns the
 * same object if nothing can be added.
 */
function withImagePlaceholders(paint: Paint, previewsByHash: ReadonlyMap<string, ImagePreview>): Paint {
  const found = paint.image && previewsByHash.get(imageHashToHex(paint.image.hash))
  if (!found) return paint
  const { thumbHash, thumbnail } = found
  const blur = !paint.thumbHash?.length && thumbHash?.length ? { thumbHash } : null
  const small = !imageHashToHex(paint.imageThumbnail?.hash) && thumbnail ? bytesFromHex(thumbnail) : null
  return blur || small
    ? { ...paint, ...blur, ...(small && { imageThumbnail: { ...paint.imageThumbnail, hash: small } }) }
    : paint
}

/**
 * Adds placeholders to image paints that lack them, without an undo step. Only paints that are stored on the layers
 * themselves are completed, so instances get no new overrides. `more` says whether another call is needed for the
 * remaining layers.
 */
export function addImagePlaceholders(
  engine: EngineInstance,
  previews: readonly ImagePreview[],
): { status: Status; more: boolean } {
  if (engine.readOnly) return { status: E_READONLY, more: false }
  if (engine.steps.open) return { status: E_BUSY, more: true }
  const known = new Map(previews.map((picture) => [picture.hash.toLowerCase(), picture]))
  const changes = new Map<DocNode, Partial<NodeChange>>()
  let more = false
  for (const node of engine.doc.nodesWithTraits(Trait.PICTURE)) {
    const { rec } = node
    const next = mapNestedValues(MODEL, 'NodeChange', rec, PAINTS, (_def, paint) =>
      withImagePlaceholders(paint as Paint, known),
    ) as NodeChange
    if (next === rec || isLibraryCopy(node)) continue
    if (changes.size === MAX_LAYERS_PER_STEP) {
      more = true
      break
    }
    const fields = Object.entries(next).filter(([field, value]) => value !== rec[field as keyof NodeChange])
    changes.set(node, Object.fromEntries(fields))
  }
  if (changes.size > 0)
    engine.writeSystem(() => {
      for (const [node, fields] of changes) engine.doc.setFields(node, fields)
    })
  return { status: OK, more }
}
