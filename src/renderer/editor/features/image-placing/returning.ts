import { useEffect, useMemo, useState } from 'react'
import type { NodeRecord } from '../../../../../engine/index.ts'
import { useEditor, useNodes } from '../../controller/hooks.ts'
import type { ImportedImage } from '../../images/import.ts'
import { paintImageHash } from '../../images/paints.ts'

/** A picture that was put down while others wait. */
interface PutDown {
  image: ImportedImage
  layer: string
  /** It was undone, and waits again. */
  isBack: boolean
}

const shows = (node: NodeRecord | null | undefined, { hash }: ImportedImage): boolean =>
  node?.fillPaints?.some((paint) => paintImageHash(paint) === hash) === true

/** While pictures wait, one whose placing is undone waits with them again. Answers whom to tell of each that is put down. */
export function useReturning(
  queue: readonly ImportedImage[],
): (image: ImportedImage, layer?: string) => void {
  const ed = useEditor()
  const [all, setAll] = useState<readonly PutDown[]>([])
  const nodes = useNodes(useMemo(() => all.map(({ layer }) => layer), [all]))
  useEffect(() => {
    // who deletes one doesn't want it back
    const isUndone = ed.store.undo.canRedo
    const at = all.findIndex(
      ({ image, isBack }, i) => shows(nodes[i], image) === isBack && (isBack || isUndone),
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
      // it can't be redone once another one is put down
      ...before.filter(({ isBack }) => !isBack),
      ...(layer ? [{ image, layer, isBack: false }] : []),
    ])
}
