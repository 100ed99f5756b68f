import { type ArgumentValues, flag, number, oneOf, optional, text } from '../../src/shared/calls/arguments.ts'
import { type AnnotationMeasurement, type GUID, guidKey, parseGuid } from '../../src/shared/schema/index.ts'
import { pageOf as pageAround } from '../doc/layer-tree.ts'
import type { DocNode } from '../doc/node.ts'
import type { Command } from '../hooks.ts'
import type { EngineInstance } from '../instance.ts'
import type { Layer } from '../layer.ts'
import { defineCommand } from './command.ts'

const POSITION_ARGS = {
  page: optional(text('its id')),
  inner: optional(number('share of the side, where the line lies')),
  outer: optional(number('px outside the side; rules out inner')),
  freeText: optional(text('instead of the measured value, which "" shows')),
}
const ADD_ARGS = {
  from: text('a layer'),
  to: text('a layer'),
  side: oneOf('TOP', 'BOTTOM', 'LEFT', 'RIGHT'),
  toSameSide: optional(flag()),
  ...POSITION_ARGS,
}
const MEASUREMENT_ARGS = { id: text(), page: POSITION_ARGS.page }

const idOf = ({ id }: AnnotationMeasurement) => (id ? guidKey(id) : '')

/** Returns the layer at one end of a measurement. It must be on the page. */
function requireLayerOnPage(engine: EngineInstance, layerId: string, page: DocNode): Layer {
  const layer = engine.doc.layer(layerId)
  if (!layer || pageAround(layer) !== page || layer === page) engine.refuse({ code: 'not-found' })
  return layer!
}

const endFieldsFor = (layer: Layer): Pick<AnnotationMeasurement, 'toNode' | 'toNodeStablePath'> => {
  if (!layer.containingInstance) return { toNode: layer.node.guid }
  const [top, ...path] = layer.id.slice(1).split(';').map(parseGuid)
  return { toNode: top, toNodeStablePath: { guids: path } }
}

function requirePage(engine: EngineInstance, pageId: string | undefined): DocNode {
  const page = pageId === undefined ? engine.page : engine.doc.node(pageId)
  if (page?.type !== 'CANVAS') engine.refuse({ code: 'not-found' })
  return page!
}

/** Returns the page that contains a measurement. If the command doesn't name a page, searches all of them. */
function requirePageOfMeasurement(
  engine: EngineInstance,
  { id, page: asked }: ArgumentValues<typeof MEASUREMENT_ARGS>,
): DocNode {
  // start with the current page, as pages duplicated by earlier versions have measurements with equal ids
  const pages =
    asked === undefined
      ? [...(engine.page ? [engine.page] : []), ...engine.doc.pages]
      : [requirePage(engine, asked)]
  const page = pages.find((each) => each.rec.annotationMeasurements?.some((one) => idOf(one) === id))
  if (!page) engine.refuse({ code: 'not-found' })
  return page!
}

/**
 * Converts arguments to the position of a measurement's line: either relative to the layer's side (`inner`), or at a
 * distance outside it (`outer`).
 */
function toMeasurementFields({
  inner,
  outer,
  freeText,
}: ArgumentValues<typeof POSITION_ARGS>): Partial<AnnotationMeasurement> {
  const fields: Partial<AnnotationMeasurement> = {}
  if (inner !== undefined || outer !== undefined) {
    // some callers pass 0 for the option that they don't use, so an `outer` of 0 means that `inner` applies
    fields.innerOffsetRelative = outer ? undefined : (inner ?? 0.5)
    fields.outerOffsetFixed = outer || undefined
  }
  if (freeText !== undefined) fields.freeText = freeText || undefined
  return fields
}

/**
 * Stores a page's measurements without those whose layers were deleted. They are only removed at the next change, so
 * that undo can restore layers together with their measurements.
 */
function storeValidMeasurements(engine: EngineInstance, page: DocNode, list: AnnotationMeasurement[]) {
  const isThere = (id: GUID | undefined) => engine.doc.node(id)?.page === page
  const kept = list.filter(({ fromNode, toNode }) => isThere(fromNode) && isThere(toNode))
  engine.steps.write!.set(page, { annotationMeasurements: kept.length ? kept : undefined })
}

/** Deletes the measurement that the user clicked last. Returns false if there is none. */
export function deleteSelectedMeasurement(engine: EngineInstance): boolean {
  const page = engine.shownPage
  const list = page?.rec.annotationMeasurements
  if (!engine.measurement || !list?.some((one) => idOf(one) === engine.measurement)) return false
  storeValidMeasurements(
    engine,
    page!,
    list.filter((one) => idOf(one) !== engine.measurement),
  )
  engine.measurement = null
  return true
}

/** Allows a command in Dev Mode, even if the user can't edit the file. */
const allowInDevMode = (made: Command): Command => ({ ...made, dev: true })

export const measurementCommands: Record<string, Command> = {
  MEASUREMENT_ADD: allowInDevMode(
    defineCommand('Add measurement', ADD_ARGS, (it, args) => {
      const page = requirePage(it, args.page)
      const from = requireLayerOnPage(it, args.from, page)
      const to = requireLayerOnPage(it, args.to, page)
      if (from.containingInstance) it.refuse({ code: 'inside-instance' })
      const { side, toSameSide = false } = args
      if (from === to && toSameSide) it.refuse({ code: 'wrong-arguments', name: 'to' })
      const id = it.doc.newGuid()
      const made = { id, fromNode: from.node.guid, ...endFieldsFor(to), fromNodeSide: side, toSameSide }
      storeValidMeasurements(it, page, [
        ...(page.rec.annotationMeasurements ?? []),
        { ...made, ...toMeasurementFields(args) },
      ])
      return [guidKey(id)]
    }),
  ),
  MEASUREMENT_UPDATE: allowInDevMode(
    defineCommand('Change measurement', { ...MEASUREMENT_ARGS, ...POSITION_ARGS }, (it, args) => {
      const page = requirePageOfMeasurement(it, args)
      const fields = toMeasurementFields(args)
      const list = page.rec.annotationMeasurements!
      storeValidMeasurements(
        it,
        page,
        list.map((one) => (idOf(one) === args.id ? { ...one, ...fields } : one)),
      )
    }),
  ),
  MEASUREMENT_DELETE: allowInDevMode(
    defineCommand('Delete measurement', MEASUREMENT_ARGS, (it, args) => {
      const page = requirePageOfMeasurement(it, args)
      storeValidMeasurements(
        it,
        page,
        page.rec.annotationMeasurements!.filter((one) => idOf(one) !== args.id),
      )
    }),
  ),
}
