import { type AnnotationMeasurement, guidKey } from '../../src/shared/schema/index.ts'
import type { DocNode } from '../doc/node.ts'
import type { Command } from '../hooks.ts'
import type { EngineInstance } from '../instance.ts'
import { flag, type Given, number, oneOf, optional, text } from './args.ts'
import { command } from './command.ts'

const PLACE = {
  page: optional(text('its id')),
  inner: optional(number('share of the side, where the line lies')),
  outer: optional(number('px outside the side; rules out inner')),
  freeText: optional(text('instead of the measured value, which "" shows')),
}
const ADD = {
  from: text('a layer'),
  to: text('a layer'),
  side: oneOf('TOP', 'BOTTOM', 'LEFT', 'RIGHT'),
  toSameSide: optional(flag()),
  ...PLACE,
}
const KNOWN = { id: text(), page: PLACE.page }

const idOf = ({ id }: AnnotationMeasurement) => (id ? guidKey(id) : '')

function measured(it: EngineInstance, ref: string, page: DocNode): DocNode {
  const node = it.doc.node(ref)
  if (!node || node.page !== page || node === page) it.refuse({ code: 'not-found' })
  return node!
}

function pageOf(it: EngineInstance, id: string | undefined): DocNode {
  const page = id === undefined ? it.page : it.doc.node(id)
  if (page?.type !== 'CANVAS') it.refuse({ code: 'not-found' })
  return page!
}

/** The page that keeps a measurement: the canvas names only the measurement. */
function holderOf(it: EngineInstance, { id, page: asked }: Given<typeof KNOWN>): DocNode {
  const pages = asked === undefined ? it.doc.pages : [pageOf(it, asked)]
  const page = pages.find((each) => each.rec.annotationMeasurements?.some((one) => idOf(one) === id))
  if (!page) it.refuse({ code: 'not-found' })
  return page!
}

/** A line lies at a share of the layer's side, or at a distance outside it: one rules out the other. */
function options({ inner, outer, freeText }: Given<typeof PLACE>): Partial<AnnotationMeasurement> {
  const fields: Partial<AnnotationMeasurement> = {}
  if (inner !== undefined || outer !== undefined) {
    // some say 0 for the one that they don't mean
    const outside = inner === undefined || !!outer
    fields.innerOffsetRelative = outside ? undefined : inner
    fields.outerOffsetFixed = outside ? outer : undefined
  }
  if (freeText !== undefined) fields.freeText = freeText || undefined
  return fields
}

function write(it: EngineInstance, page: DocNode, list: AnnotationMeasurement[]) {
  it.steps.write!.set(page, { annotationMeasurements: list.length ? list : undefined })
}

/** Dev Mode may measure in files that are merely viewed. */
const dev = (made: Command): Command => ({ ...made, dev: true })

export const measurementCommands: Record<string, Command> = {
  MEASUREMENT_ADD: dev(
    command('Add measurement', ADD, (it, args) => {
      const page = pageOf(it, args.page)
      const from = measured(it, args.from, page)
      const to = measured(it, args.to, page)
      const { side, toSameSide = false } = args
      if (from === to && toSameSide) it.refuse({ code: 'wrong-arguments', name: 'to' })
      const id = it.doc.newGuid()
      const made = { id, fromNode: from.guid, toNode: to.guid, fromNodeSide: side, toSameSide }
      write(it, page, [...(page.rec.annotationMeasurements ?? []), { ...made, ...options(args) }])
      return [guidKey(id)]
    }),
  ),
  MEASUREMENT_UPDATE: dev(
    command('Change measurement', { ...KNOWN, ...PLACE }, (it, args) => {
      const page = holderOf(it, args)
      const fields = options(args)
      const list = page.rec.annotationMeasurements!
      write(
        it,
        page,
        list.map((one) => (idOf(one) === args.id ? { ...one, ...fields } : one)),
      )
    }),
  ),
  MEASUREMENT_DELETE: dev(
    command('Delete measurement', KNOWN, (it, args) => {
      const page = holderOf(it, args)
      write(
        it,
        page,
        page.rec.annotationMeasurements!.filter((one) => idOf(one) !== args.id),
      )
    }),
  ),
}
