import { useEffect, useMemo, useState } from 'react'
import type { NodeRecord } from '../../../../../engine/index.ts'
import { useEditor, useNodes } from '../../controller/hooks.ts'
import type { ImportedImage } from '../../images/import-media.ts'
import { paintImageHash } from '../../images/paints.ts'

/** An image that was placed while others are still waiting to be placed. */
interface PlacedImage {
  image: ImportedImage
  layer: string
  /** Whether placing the image was undone, so that it is waiting again. */
  isBack: boolean
}

const hasImageFill = (node: NodeRecord | null | undefined, { hash }: ImportedImage): boolean =>
  node?.fillPaints?.some((paint) => paintImageHash(paint) === hash) === true

/**
 * If the user undoes placing an image, adds it to the images that are waiting to be placed. Returns a function to call
 * for each image that is placed.
 */
export function usePlacementUndoTracker(
  queue: readonly ImportedImage[],
): (image: ImportedImage, layer?: string) => void {
  const ed = useEditor()
  const [all, setAll] = useState<readonly PlacedImage[]>([])
  const nodes = useNodes(useMemo(() => all.map(({ layer }) => layer), [all]))
  useEffect(() => {
    // The image may be missing because of an undo, after which redo is possible. Otherwise, the user has deleted it and
    // doesn't want to place it again.
    const isUndone = ed.store.undo.canRedo
    const at = all.findIndex(
      ({ image, isBack }, i) => hasImageFill(nodes[i], image) === isBack && (isBack || isUndone),
    )
    const changed = all[at]
    if (!changed) return
    const { image, isBack } = changed
    setAll(all.with(at, { ...changed, isBack: !isBack }))
    const waiting = isBack ? queue.toSpliced(queue.indexOf(image), 1) : [image, ...queue]
    ed.ui.set({ placingImages: waiting.length > 0 ? waiting : null })
  }, [ed, all, nodes, queue])
  return (image, layer) =>
    setAll((before) => [
      // These images can't be restored by redo any more, because another one was placed.
      ...before.filter(({ isBack }) => !isBack),
      ...(layer ? [{ image, layer, isBack: false }] : []),
    ])
}
