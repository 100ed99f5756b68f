import {
  type ArgumentShape,
  type ArgumentValues,
  anything,
  argumentsSchema,
  list,
  microseconds,
  text,
} from '../../../src/shared/calls/arguments.ts'
import type { KeyframeField, KeyframeValue } from '../../../src/shared/motion/keyframe-fields.ts'
import {
  type EasingOrVariable,
  type FindVariable,
  MotionInputError,
  parseEasingOrVariable,
  parseKeyframeField,
  parseKeyframeValue,
} from '../../../src/shared/motion/parse-input.ts'
import { isLibraryCopy } from '../../doc/layer-tree.ts'
import type { DocNode } from '../../doc/node.ts'
import type { Command } from '../../hooks.ts'
import type { EngineInstance } from '../../instance.ts'
import type { Write } from '../../steps/write.ts'
import { assetRegistryOf } from '../../variables/asset-registry.ts'
import { type AnimatableLayer, isInsideInstance, trackParentOf } from '../animatable-layer.ts'
import { mergeDuplicateTracks } from '../keyframes.ts'
import { timelineFrameOf } from '../timeline.ts'

/** Arguments of the motion commands: their types, and functions that check and convert them. */

type Run<A> = (it: EngineInstance, args: A, write: Write) => readonly string[] | void

// Fields, values and easings can be written in several forms, so these arguments accept anything. `parse-input.ts`
// parses them and reports errors.
export const FIELD = anything(
  'the name of a property as "OPACITY", or {type "INDEXED_ITEM", collection "fills" | "strokes" | "effects", index, field?}',
)
export const VALUE = anything('a number, {x, y} or {r, g, b, a}, also as {type, value}')
export const EASING = anything('a name as "EASE_OUT", {type, …} or {variable}')
export const ids = list(text())
export const layers = list(text(), 'layers')
export const timeUs = microseconds()

/**
 * Defines a motion command. Such a command sees layers at their animated positions, and may also edit local copies of
 * library assets.
 */
export function defineMotionCommand<S extends ArgumentShape>(
  label: string,
  argumentShape: S,
  run: Run<ArgumentValues<S>>,
): Command {
  return {
    label,
    args: argumentsSchema(argumentShape),
    copies: true,
    shown: true,
    run(it, given) {
      try {
        for (const host of trackParentsIn(it, given)) mergeDuplicateTracks(it.steps.write!, host)
        return run(it, given as ArgumentValues<S>, it.steps.write!)
      } catch (error) {
        if (!(error instanceof MotionInputError)) throw error
        it.refuse({ code: 'wrong-arguments', name: error.message })
      }
    },
  }
}

/**
 * Returns the nodes whose duplicate tracks must be merged before a command runs. These are the layers and clips that
 * its arguments name, directly or by one of their keyframes. Nodes with a single track are left out, since they can't
 * have duplicates.
 */
function trackParentsIn(
  engine: EngineInstance,
  commandArguments: Readonly<Record<string, unknown>>,
): Set<DocNode> {
  const found = new Set<DocNode>()
  for (const id of Object.values(commandArguments).flat()) {
    if (typeof id !== 'string') continue
    const layer = engine.doc.layer(id)
    let node: DocNode | null = layer ? trackParentOf(layer as AnimatableLayer) : engine.doc.node(id)
    while (node?.type?.startsWith('KEYFRAME')) node = node.parent
    if (node && node.motion.length > 1) found.add(node)
  }
  return found
}

export function refuseArguments(it: EngineInstance, reason: string): never {
  it.refuse({ code: 'wrong-arguments', name: reason })
}

/** Rounds a time to whole microseconds, and raises it to at least `minimum`. */
export const roundedTimeUs = (value: number, minimum = 0): number => Math.max(minimum, Math.round(value))

const variableFinder =
  (it: EngineInstance): FindVariable =>
  (id) =>
    assetRegistryOf(it.doc).variable(id) ?? null

export const readFieldArgument = (value: unknown): KeyframeField => parseKeyframeField(value)
export const readValueArgument = (field: KeyframeField, value: unknown): KeyframeValue | undefined =>
  value == null ? undefined : parseKeyframeValue(field, value, 'value')
export const readEasingArgument = (it: EngineInstance, value: unknown): EasingOrVariable | undefined =>
  value == null ? undefined : parseEasingOrVariable(variableFinder(it), value)

/**
 * Returns the layers that can be animated, and refuses the command if there are none. Layers inside instances, local
 * copies of library assets and top-level frames can't be animated.
 */
export function requireAnimatableLayers(engine: EngineInstance, layerIds: readonly string[]): DocNode[] {
  const layers = engine.layers(layerIds)
  if (!layers.length)
    engine.refuse({ code: layerIds.length ? 'not-found' : 'nothing-selected', name: 'The layer' })
  const free = layers.filter(({ containingInstance }) => !containingInstance).map(({ node }) => node)
  if (!free.length) engine.refuse({ code: 'inside-instance' })
  const own = free.filter((node) => !isLibraryCopy(node))
  if (!own.length) engine.refuse({ code: 'read-only' })
  const designs = own.map((node) => timelineFrameOf(node))
  const taken = own.filter((node, i) => designs[i] && designs[i] !== node)
  if (!taken.length) engine.refuse({ code: designs.some(Boolean) ? 'is-timeline' : 'no-timeline' })
  return taken
}

/**
 * Returns the layers that can have keyframes, including layers inside instances. Refuses the command if there are none.
 */
export function requireKeyframeLayers(
  engine: EngineInstance,
  layerIds: readonly string[],
): AnimatableLayer[] {
  const inside = engine.layers(layerIds).filter(isInsideInstance)
  const found = inside.filter(({ top }) => !isLibraryCopy(top) && timelineFrameOf(top))
  const stored = layerIds.filter((ref) => !inside.some(({ id }) => id === ref))
  return found.length && !stored.length ? found : [...found, ...requireAnimatableLayers(engine, stored)]
}

/**
 * Returns the keyframes, tracks or clips with these ids. Unknown ids are skipped, but the command is refused if none is
 * found.
 */
export function requireMotionNodes(engine: EngineInstance, ids: readonly string[], type: string): DocNode[] {
  const found = ids.flatMap((id) => {
    const node = engine.doc.node(id)
    return node?.type === type && !isLibraryCopy(node) ? node : []
  })
  if (!found.length)
    engine.refuse({ code: 'not-found', name: type === 'KEYFRAME' ? 'The keyframe' : 'The animation' })
  return found
}

/**
 * Returns the design (a top-level frame) whose timeline a command refers to. `layerId` is the id of the design or of
 * any layer in it.
 */
export function requireTimelineFrame(engine: EngineInstance, layerId: string): DocNode {
  const layer = engine.doc.node(layerId)
  const design = layer && timelineFrameOf(layer)
  if (!design) engine.refuse({ code: 'no-timeline' })
  if (isLibraryCopy(design)) engine.refuse({ code: 'read-only' })
  return design
}
