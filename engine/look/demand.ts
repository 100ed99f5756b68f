import { imageMap } from '../../src/shared/look/imageMap.ts'
import type { Paint } from '../../src/shared/schema/index.ts'
import { boundsOf } from '../doc/matrix.ts'
import type { Box, Instance } from '../kernel.ts'
import type { Layer } from '../layer.ts'
import { isFailed, onPicture, pictureHash, pictureOf, picturesSize, SMALL, shrink } from './pictures.ts'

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
/** The box of the page that each shows. */
const views = new WeakMap<Instance, Box>()
/** Engines that show pictures; weak, since nobody tells when one goes. */
const watching = new Set<WeakRef<Instance>>()

/** What decoded pictures may take, in bytes, before those out of sight are made small. */
const BUDGET = 512 * 2 ** 20
let grown = false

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
function askForPictures(instance: Instance, scale: number, wanted: (hash: string, use: Use) => boolean) {
  let coming = 0
  for (const [hash, use] of usesOf(instance)) {
    if (isFailed(hash)) continue
    const picture = pictureOf(hash)
    const drawn = Math.ceil(use.side * scale)
    const original = Math.max(use.paint.originalImageWidth ?? 0, use.paint.originalImageHeight ?? 0)
    const held = picture?.held ?? 0
    const wanting =
      held === 0
        ? use.asked < 0 || drawn > 1.25 * use.asked
        : drawn > 1.25 * held && (original === 0 || held < original) && drawn > 1.25 * use.asked
    if (!wanting) {
      if (use.waiting && wanted(hash, use)) coming++
      continue
    }
    if (!wanted(hash, use)) continue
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

/** The same once a frame for what `view` shows, a box of the page: nearly always there is nothing to do. */
export function followDemand(instance: Instance, scale: number, view: Box): void {
  views.set(instance, view)
  if (grown) keepWithinBudget()
  if ((settled.get(instance) ?? -1) >= scale) return
  let hidden = false
  askForPictures(instance, scale, (_, use) => {
    const seen = inView(instance, use, view)
    hidden ||= !seen
    return seen
  })
  // what lies outside the view is asked for when it comes into it
  if (!hidden) settled.set(instance, scale)
}

function keepWithinBudget(): void {
  grown = false
  let over = picturesSize() - BUDGET
  if (over <= 0) return
  const shown = [...watching].flatMap((ref) => ref.deref() ?? [])
  const seen = (hash: string) =>
    shown.some((instance) => {
      const [use, view] = [usesOf(instance).get(hash), views.get(instance)]
      return use && view && inView(instance, use, view)
    })
  const hashes = new Set(shown.flatMap((instance) => [...usesOf(instance).keys()]))
  for (const hash of hashes) {
    const { held = 0, width = 0, height = 0 } = pictureOf(hash) ?? {}
    if (held <= SMALL || seen(hash)) continue
    for (const instance of shown) {
      const use = usesOf(instance).get(hash)
      if (use) use.asked = -1
    }
    void shrink(hash).catch(() => {})
    over -= width * height * 4
    if (over <= 0) return
  }
}

function inView(instance: Instance, use: Use, view: Box): boolean {
  for (const layer of use.layers) {
    // shared by instances that may lie anywhere
    if (layer.shared) return true
    if (layer.node.page !== instance.page) continue
    const { x, y } = layer.laid.size
    const box = boundsOf(instance.doc.pageMatrix(layer), 0, 0, x, y)
    const apart =
      box.x > view.x + view.width ||
      box.y > view.y + view.height ||
      box.x + box.width < view.x ||
      box.y + box.height < view.y
    if (!apart) return true
  }
  return false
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
  return hashes.size ? askForPictures(instance, scale, (hash) => hashes.has(hash)) : 0
}

/** Draws the layers of a picture anew when it comes, gets better or fails. */
onPicture((hash) => {
  grown = true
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
    for (const layer of use.layers) instance.doc.refresh(layer)
    use.layers.clear()
    instance.redraw()
  }
})
