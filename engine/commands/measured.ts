import { isShownPage } from '../../src/shared/document/kinds.ts'
import { type AnnotationMeasurement, guidKey, type NodeChange } from '../../src/shared/schema/index.ts'
import type { DocNode } from '../doc/node.ts'
import type { Notes } from '../hooks.ts'
import type { Write } from '../steps/write.ts'

/** Pages keep the distances that were measured between their layers, wherever those go. */

const listed = (list: readonly AnnotationMeasurement[]): Partial<NodeChange> => ({
  annotationMeasurements: list.length ? [...list] : undefined,
})

/** The distances between layers that are all among some. */
export const measuredAmong = (page: DocNode, ids: ReadonlySet<string>): AnnotationMeasurement[] =>
  (page.rec.annotationMeasurements ?? []).filter(({ fromNode, toNode }) =>
    [fromNode, toNode].every((end) => end && ids.has(guidKey(end))),
  )

/** Gives a page what is measured between layers that were copied there, under ids of its own. */
export function measureCopies(write: Write, page: DocNode, measured: readonly AnnotationMeasurement[]) {
  const isThere = ({ fromNode, toNode }: AnnotationMeasurement) =>
    [fromNode, toNode].every((end) => write.doc.node(end)?.page === page)
  const own = measured.filter(isThere)
  const others = (page.rec.annotationMeasurements ?? []).filter(
    (one) => isThere(one) && !measured.includes(one),
  )
  write.set(page, listed([...others, ...own.map((one) => ({ ...one, id: write.doc.newGuid() }))]))
}

/** A step ends: what was measured between layers that went to another page goes there, too. */
export function followMeasured(write: Write, written: Notes) {
  const { doc } = write
  const left = new Set<DocNode>()
  written.forEach(({ created, removed, before }, { page }) => {
    if (created || removed || !before.parentIndex) return
    const from = doc.node(before.parentIndex.guid)?.page
    // what it lay in may be gone by now
    for (const each of from ? [from] : doc.pages)
      if (each !== page && each.rec.annotationMeasurements?.length) left.add(each)
  })
  for (const page of left) {
    const gone = new Map<DocNode, AnnotationMeasurement[]>()
    for (const one of page.rec.annotationMeasurements!) {
      const [from, to] = [one.fromNode, one.toNode].map((end) => doc.node(end)?.page)
      if (from && from === to && from !== page && isShownPage(from.rec))
        gone.set(from, [...(gone.get(from) ?? []), one])
    }
    for (const [other, list] of gone) {
      write.set(other, listed([...(other.rec.annotationMeasurements ?? []), ...list]))
      write.set(page, listed(page.rec.annotationMeasurements!.filter((one) => !list.includes(one))))
    }
  }
}
