import {
  type AnnotationMeasurement,
  type AnnotationMeasurementNodeSide,
  guidKey,
} from '../../src/shared/schema/index.ts'
import type { DocNode } from '../doc/node.ts'
import type { Command } from '../hooks.ts'
import type { EngineInstance } from '../instance.ts'

type Args = Record<string, unknown>
const SIDES = new Set<unknown>(['TOP', 'BOTTOM', 'LEFT', 'RIGHT'])

const idOf = ({ id }: AnnotationMeasurement) => (id ? guidKey(id) : '')

function measured(it: EngineInstance, ref: unknown, page: DocNode): DocNode {
  const node = typeof ref === 'string' ? it.doc.node(ref) : null
  if (!node || node.page !== page || node === page) it.refuse({ code: 'not-found' })
  return node!
}

function pageOf(it: EngineInstance, args: Args): DocNode {
  const page = typeof args.page === 'string' ? it.doc.node(args.page) : it.page
  if (page?.type !== 'CANVAS') it.refuse({ code: 'not-found' })
  return page!
}

/** The page that keeps a measurement: the canvas names only the measurement. */
function holderOf(it: EngineInstance, args: Args): DocNode {
  const pages = typeof args.page === 'string' ? [pageOf(it, args)] : it.doc.pages
  const page = pages.find((each) => each.rec.annotationMeasurements?.some((one) => idOf(one) === args.id))
  if (!page) it.refuse({ code: 'not-found' })
  return page!
}

/** A line lies at a share of the layer's side, or at a distance outside it: one rules out the other. */
function options(it: EngineInstance, { inner, outer, freeText }: Args): Partial<AnnotationMeasurement> {
  for (const [name, value] of Object.entries({ inner, outer }))
    if (value != null && !Number.isFinite(value)) it.refuse({ code: 'wrong-arguments', name })
  if (freeText != null && typeof freeText !== 'string')
    it.refuse({ code: 'wrong-arguments', name: 'freeText' })
  const fields: Partial<AnnotationMeasurement> = {}
  if (inner != null || outer != null) {
    fields.innerOffsetRelative = inner != null ? (inner as number) : undefined
    fields.outerOffsetFixed = inner != null ? undefined : (outer as number)
  }
  if (freeText != null) fields.freeText = (freeText as string) || undefined
  return fields
}

function write(it: EngineInstance, page: DocNode, list: AnnotationMeasurement[]) {
  it.steps.write!.set(page, { annotationMeasurements: list.length ? list : undefined })
}

export const measurementCommands: Record<string, Command> = {
  MEASUREMENT_ADD: {
    args: 'from, to, side (TOP, BOTTOM, LEFT or RIGHT of from), toSameSide?, page?, inner? or outer?, freeText?',
    label: 'Add measurement',
    dev: true,
    run(it, args) {
      const page = pageOf(it, args)
      const from = measured(it, args.from, page)
      const to = measured(it, args.to, page)
      const side = args.side as AnnotationMeasurementNodeSide
      if (!SIDES.has(side)) it.refuse({ code: 'wrong-arguments', name: 'side' })
      const toSameSide = args.toSameSide === true
      if (from === to && toSameSide) it.refuse({ code: 'wrong-arguments', name: 'to' })
      const id = it.doc.newGuid()
      write(it, page, [
        ...(page.rec.annotationMeasurements ?? []),
        {
          id,
          fromNode: from.guid,
          toNode: to.guid,
          fromNodeSide: side,
          toSameSide,
          ...options(it, args),
        },
      ])
      return [guidKey(id)]
    },
  },
  MEASUREMENT_UPDATE: {
    args: 'id, page?, inner? or outer?, freeText? ("" shows the measured value)',
    label: 'Change measurement',
    dev: true,
    run(it, args) {
      const page = holderOf(it, args)
      const fields = options(it, args)
      write(
        it,
        page,
        page.rec.annotationMeasurements!.map((one) => (idOf(one) === args.id ? { ...one, ...fields } : one)),
      )
    },
  },
  MEASUREMENT_DELETE: {
    args: 'id, page?',
    label: 'Delete measurement',
    dev: true,
    run(it, args) {
      const page = holderOf(it, args)
      write(
        it,
        page,
        page.rec.annotationMeasurements!.filter((one) => idOf(one) !== args.id),
      )
    },
  },
}
