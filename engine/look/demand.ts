import { imageMap } from '../../src/shared/look/imageMap.ts'
import type { Paint } from '../../src/shared/schema/index.ts'
import type { Instance } from '../kernel.ts'
import type { Layer } from '../layer.ts'
import { isFailed, onPicture, pictureHash, pictureOf } from './pictures.ts'

interface Use {
  /** Layers that show the picture; a changed picture draws them anew */
  layers: Set<Layer>
  paint: Paint
  /** Longest side of the whole picture in units of its layer */
  side: number
  /** Device pixels last asked for; -1 never */
  asked: number
  /** Nothing came since */
  waiting: boolean
}

const uses = new WeakMap<Instance, Map<string, Use>>()
/** The scale at which all that shows was last looked through; forgotten when something changes. */
const settled = new WeakMap<Instance, number>()
/** Engines that show pictures; weak, since nobody tells when one goes. */
const watching = new Set<WeakRef<Instance>>()

function usesOf(instance: Instance): Map<string, Use> {
  let found = uses.get(instance)
  if (!found) {
    uses.set(instance, (found = new Map()))
    watching.add(new WeakRef(instance))
  }
  return found
}

/** Remembers that a layer shows a picture, and how large: `density` is picture pixels per unit. */
export function noteShown(
  instance: Instance,
  layer: Layer,
  paint: Paint,
  hash: string,
  density: number,
): void {
  const all = usesOf(instance)
  const original = Math.max(paint.originalImageWidth ?? 0, paint.originalImageHeight ?? 0)
  const held = pictureOf(hash)
  const pixels = original || Math.max(held?.width ?? 0, held?.height ?? 0)
  const side = pixels && density > 0 ? pixels / density : Math.max(layer.laid.size.x, layer.laid.size.y)
  const use = all.get(hash)
  if (!use || side > use.side) settled.delete(instance)
  if (!use) all.set(hash, { layers: new Set([layer]), paint, side, asked: -1, waiting: false })
  else {
    use.layers.add(layer)
    if (side > use.side) use.side = side
  }
}

/**
 * Asks for the pictures that are missing or too small at `scale` device pixels per page unit; answers how many
 * are still to come. Each is asked for once a size, never once a frame.
 */
export function askForPictures(instance: Instance, scale: number, only?: ReadonlySet<string>): number {
  let coming = 0
  for (const [hash, use] of usesOf(instance)) {
    if (isFailed(hash) || (only && !only.has(hash))) continue
    const picture = pictureOf(hash)
    const drawn = Math.ceil(use.side * scale)
    const original = Math.max(use.paint.originalImageWidth ?? 0, use.paint.originalImageHeight ?? 0)
    const held = picture?.held ?? 0
    const wanting =
      held === 0
        ? use.asked < 0 || drawn > 1.25 * use.asked
        : drawn > 1.25 * held && (original === 0 || held < original) && drawn > 1.25 * use.asked
    if (!wanting) {
      if (use.waiting) coming++
      continue
    }
    coming++
    use.waiting = true
    use.asked = drawn
    const thumbnailHash = pictureHash(use.paint.imageThumbnail?.hash)
    const thumbHash = use.paint.thumbHash
    instance.raise({
      type: 'REQUEST_IMAGE',
      hash,
      maxDevicePx: drawn,
      ...(thumbnailHash ? { thumbnailHash } : {}),
      ...(thumbHash?.length ? { thumbHash: btoa(String.fromCharCode(...thumbHash)) } : {}),
    })
  }
  return coming
}

/** The same once a frame: nearly always there is nothing to do. */
export function followDemand(instance: Instance, scale: number): void {
  if ((settled.get(instance) ?? -1) >= scale) return
  askForPictures(instance, scale)
  settled.set(instance, scale)
}

/** Asks for what an export at `scale` needs; answers how many pictures it has to wait for. */
export function pendingPictures(instance: Instance, layers: Iterable<Layer>, scale: number): number {
  const hashes = new Set<string>()
  for (const layer of layers) {
    for (const paint of [...layer.get('fillPaints'), ...layer.get('strokePaints')]) {
      const hash = paint.visible === false ? '' : pictureHash(paint.image?.hash)
      if (!hash) continue
      hashes.add(hash)
      noteShown(instance, layer, paint, hash, imageMap(paint, layer.laid.size.x, layer.laid.size.y).density)
    }
  }
  return hashes.size ? askForPictures(instance, scale, hashes) : 0
}

/** Draws the layers of a picture anew when it comes, gets better or fails. */
onPicture((hash) => {
  for (const ref of watching) {
    const instance = ref.deref()
    if (!instance) {
      watching.delete(ref)
      continue
    }
    const use = uses.get(instance)?.get(hash)
    if (!use) continue
    settled.delete(instance)
    if (isFailed(hash) || pictureOf(hash)?.placeholder === false) use.waiting = false
    for (const layer of use.layers) instance.doc.touch(layer.node, 0)
    use.layers.clear()
    instance.redraw()
  }
})
