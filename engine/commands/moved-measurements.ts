import { isVisiblePage } from '../../src/shared/document/layer-kinds.ts'
import { type AnnotationMeasurement, guidKey, type NodeChange } from '../../src/shared/schema/index.ts'
import type { DocNode } from '../doc/node.ts'
import type { ChangeLog } from '../hooks.ts'
import type { Write } from '../steps/write.ts'

/** Keeps each pinned measurement on the same page as the two layers that it connects. */

const measurementFields = (list: readonly AnnotationMeasurement[]): Partial<NodeChange> => ({
  annotationMeasurements: list.length ? [...list] : undefined,
})

/** Returns the page's measurements between layers that are both in `layerIds`. */
export const measurementsBetween = (page: DocNode, layerIds: ReadonlySet<string>): AnnotationMeasurement[] =>
  (page.rec.annotationMeasurements ?? []).filter(({ fromNode, toNode }) =>
    [fromNode, toNode].every((end) => end && layerIds.has(guidKey(end))),
  )

/** Adds copied measurements to the page onto which their layers were pasted, with new ids. */
export function addCopiedMeasurements(
  write: Write,
  page: DocNode,
  copiedMeasurements: readonly AnnotationMeasurement[],
) {
  const isThere = ({ fromNode, toNode }: AnnotationMeasurement) =>
    [fromNode, toNode].every((end) => write.doc.node(end)?.page === page)
  const own = copiedMeasurements.filter(isThere)
  const others = (page.rec.annotationMeasurements ?? []).filter(
    (one) => isThere(one) && !copiedMeasurements.includes(one),
  )
  write.set(page, measurementFields([...others, ...own.map((one) => ({ ...one, id: write.doc.newGuid() }))]))
}

/** Moves measurements to another page after both of their layers were moved there. Runs when an undo step ends. */
export function moveMeasurementsWithLayers(write: Write, changes: ChangeLog) {
  const { doc } = write
  const left = new Set<DocNode>()
  changes.forEach(({ created, removed, before }, { page }) => {
    if (created || removed || !before.parentIndex) return
    const from = doc.node(before.parentIndex.guid)?.page
    // the former parent may have been deleted since, so check all pages
    for (const each of from ? [from] : doc.pages)
      if (each !== page && each.rec.annotationMeasurements?.length) left.add(each)
  })
  for (const page of left) {
    const gone = new Map<DocNode, AnnotationMeasurement[]>()
    for (const one of page.rec.annotationMeasurements!) {
      const [from, to] = [one.fromNode, one.toNode].map((end) => doc.node(end)?.page)
      if (from && from === to && from !== page && isVisiblePage(from.rec))
        gone.set(from, [...(gone.get(from) ?? []), one])
    }
    for (const [other, list] of gone) {
      write.set(other, measurementFields([...(other.rec.annotationMeasurements ?? []), ...list]))
      write.set(
        page,
        measurementFields(page.rec.annotationMeasurements!.filter((one) => !list.includes(one))),
      )
    }
  }
}
