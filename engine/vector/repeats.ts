/*
 * Adds, changes, removes, reorders and applies the repeats stored in the `transformModifiers` list
 * of TRANSFORM layers. The commands that edit one repeat find it by layer and index, alter a copy
 * of the list and store that copy whole in a write. Adding a repeat extends the list of a single
 * TRANSFORM layer or wraps the given layers in a new one. Applying goes the other way and replaces
 * the layer with a frame that holds real copies of its children.
 */
import {
  anything,
  number,
  optional,
  layerRefs as REFS,
  valuesByName,
} from '../../src/shared/calls/arguments.ts'
import { multiply } from '../../src/shared/geometry/matrix.ts'
import { REPEAT_COUNT_RANGE } from '../../src/shared/look/option-ranges.ts'
import type { TransformModifier } from '../../src/shared/schema/index.ts'
import { defineCommand, defineLayerCommand } from '../commands/command.ts'
import { wrapInContainer } from '../commands/structure.ts'
import type { DocNode } from '../doc/node.ts'
import type { Hooks } from '../hooks.ts'
import type { EngineInstance } from '../instance.ts'
import { positionFieldsForReplacement } from '../layout/position-fields.ts'
import { childrenBoxOf, computeCopyTransforms } from '../look/repeat-transforms.ts'
import { indexInParent, resolveTargetLayers } from './target-layers.ts'

/**
 * These are the starting settings of a new repeat. Fields that the caller passes to the add
 * command override them one by one.
 */
const FRESH: TransformModifier = {
  type: 'REPEAT',
  repeatType: 'LINEAR',
  axis: 'X',
  unitType: 'PIXELS',
  order: 'FORWARD',
  count: 3,
  offset: { x: 10, y: 0 },
  visible: true,
}

/** Returns a repeat's settings after some changes. The count is limited to the allowed range. */
function applyRepeatChanges(current: TransformModifier, changes: object = {}): TransformModifier {
  // The merge is shallow, so a changed `offset` replaces the old one whole: passing only {y: 5}
  // loses the earlier x.
  const next: TransformModifier = { ...current, ...changes }
  const [least, most] = REPEAT_COUNT_RANGE
  // The count is limited first and rounded afterwards, so 2.6 becomes 3 if the range allows it.
  if (next.count !== undefined) next.count = Math.round(Math.min(most, Math.max(least, next.count)))
  // Only linear repeats use the axis. Reset it for radial ones.
  if (next.repeatType === 'RADIAL') next.axis = 'X'
  return next
}

/**
 * Finds the repeat that a command is about. If several TRANSFORM layers are given, only the
 * backmost in paint order is used. A fractional, negative or too large index is refused. The
 * returned list is a copy, so callers can splice it freely, but nothing changes in the document
 * until they write it back.
 */
function requireRepeat(
  engine: EngineInstance,
  { index: at }: { index: number },
  refs: readonly string[],
): { node: DocNode; list: TransformModifier[]; at: number } {
  const node = resolveTargetLayers(engine, refs).find((n) => n.type === 'TRANSFORM')
  if (!node) return engine.refuse({ code: 'nothing-to-apply' })
  const list = [...(node.get('transformModifiers') ?? [])]
  if (!Number.isInteger(at) || at < 0 || at >= list.length) return engine.refuse({ code: 'not-found' })
  return { node, list, at }
}

/**
 * Looks up the references directly and refuses nothing, unlike `requireRepeat`. A reference
 * without a node simply doesn't count.
 */
const includesRepeat = (engine: EngineInstance, refs: readonly string[]) =>
  refs.some((ref) => engine.doc.node(ref)?.type === 'TRANSFORM')

const index = number('among the layer’s repeats, from 0')
const modifier = valuesByName(
  anything(),
  'repeatType LINEAR | RADIAL, axis X | Y, count, offset {x, y}, unitType PIXELS | PERCENT, order, visible',
)

export function installRepeatCommands(hooks: Hooks): void {
  Object.assign(hooks.commands, {
    ADD_TRANSFORM_MODIFIER: defineLayerCommand(
      'Add repeat',
      { modifier: optional(modifier) },
      (it, args, refs) => {
        const nodes = resolveTargetLayers(it, refs)
        const modifier = applyRepeatChanges(FRESH, args.modifier)
        return it.write('Add repeat', (write) => {
          // A single TRANSFORM layer gets the repeat at the end of its own list, which avoids
          // nesting another container. Everything else is wrapped together, including two
          // TRANSFORM layers.
          if (nodes.length === 1 && nodes[0].type === 'TRANSFORM') {
            const list = nodes[0].get('transformModifiers') ?? []
            write.set(nodes[0], { transformModifiers: [...list, modifier] })
            return [nodes[0].key]
          }
          const holder = wrapInContainer(it, nodes, {
            type: 'TRANSFORM',
            name: 'Repeat',
            transformModifiers: [modifier],
          })
          it.select([holder.key])
          return [holder.key]
        })
      },
    ),
    SET_TRANSFORM_MODIFIER: defineCommand(
      'Change repeat',
      { refs: REFS, index, modifier },
      (it, args, refs) => {
        const { node, list, at } = requireRepeat(it, args, refs)
        // The changes go on top of the repeat's present settings, not on top of `FRESH`, so fields
        // that aren't passed keep their values.
        list[at] = applyRepeatChanges(list[at], args.modifier)
        it.write('Change repeat', (write) => write.set(node, { transformModifiers: list }))
      },
      includesRepeat,
    ),
    REMOVE_TRANSFORM_MODIFIER: defineCommand(
      'Remove repeat',
      { refs: REFS, index },
      (it, args, refs) => {
        const { node, list, at } = requireRepeat(it, args, refs)
        list.splice(at, 1)
        it.write('Remove repeat', (write) => write.set(node, { transformModifiers: list }))
      },
      includesRepeat,
    ),
    MOVE_TRANSFORM_MODIFIER: defineCommand(
      'Reorder',
      { refs: REFS, index, to: number('its new index') },
      (it, args, refs) => {
        const { node, list, at } = requireRepeat(it, args, refs)
        const [moving] = list.splice(at, 1)
        // The entry is already out of the list here, so `to` is its index in the final order.
        // Moving index 0 of [A, B, C] to 2 leaves [B, C] and then gives [B, C, A]. Values outside
        // the list are limited to its ends.
        list.splice(Math.max(0, Math.min(list.length, Math.round(args.to))), 0, moving)
        it.write('Reorder', (write) => write.set(node, { transformModifiers: list }))
      },
      includesRepeat,
    ),
    APPLY_TRANSFORMS: defineCommand(
      'Apply transforms',
      { refs: REFS },
      (it, _args, refs) => {
        const nodes = resolveTargetLayers(it, refs).filter((n) => n.type === 'TRANSFORM')
        if (nodes.length === 0) it.refuse({ code: 'nothing-to-apply' })
        return it.write('Apply transforms', (write) => {
          const groups = nodes.map((node) => {
            const places = computeCopyTransforms(childrenBoxOf(node), node.get('transformModifiers'))
            // The frame takes over the parent, index, size, transform and look of the repeat
            // layer, so that the result appears in the same place in the layer order.
            const group = write.create(
              node.parent!,
              {
                ...positionFieldsForReplacement([node]),
                type: 'FRAME',
                name: node.get('name'),
                resizeToFit: true,
                frameMaskDisabled: true,
                size: node.get('size'),
                transform: node.transform,
                opacity: node.get('opacity'),
                blendMode: node.get('blendMode'),
                effects: [...node.get('effects')],
              },
              indexInParent(node),
            )
            const sources = [...node.nodes]
            for (const place of places) {
              // All children are copied once for each place: two children and three places give
              // six layers. `place` is the left factor, so it acts after the copy's own transform,
              // in the coordinates of the container.
              for (const copy of write.copy(sources, group)) {
                write.set(copy, { transform: multiply(place, copy.transform) })
              }
            }
            // The old layer has to stay until now, because its children are the source of every
            // copy.
            write.remove(node)
            return group.key
          })
          it.select(groups)
          return groups
        })
      },
      includesRepeat,
    ),
  } satisfies Hooks['commands'])
}
