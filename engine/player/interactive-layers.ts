import { flattenActions } from '../../src/shared/prototype/actions.ts'
import { liveInteractions } from '../../src/shared/prototype/interactions.ts'
import type { DocNode } from '../doc/node.ts'
import type { GUID, Layer } from '../layer.ts'
import { backdropReach } from '../look/painted-bounds.ts'
import { isVisiblePaint } from '../look/paints.ts'

/** Layers of a design with special behaviour in a prototype, collected in one pass. */
export interface InteractiveLayers {
  /** Frames with contents that can be scrolled. */
  readonly scrollers: readonly Layer[]
  readonly sticky: readonly Layer[]
  /** Layers with interactions that start after a delay. */
  readonly timed: readonly Layer[]
  /** Layers with interactions that are triggered by keys. */
  readonly keyed: readonly Layer[]
  readonly media: readonly Layer[]
  readonly fields: readonly Layer[]
  /** Layers that blur or distort the content behind them. */
  readonly glasses: readonly Layer[]
  /** Layers that the design's interactions lead to. */
  readonly targets: readonly GUID[]
}

const surveys = new WeakMap<DocNode, { rev: number; survey: InteractiveLayers }>()

export function interactiveLayersOf(screen: DocNode): InteractiveLayers {
  const known = surveys.get(screen)
  if (known?.rev === screen.rev) return known.survey
  const [scrollers, sticky, timed, keyed, media, fields, glasses]: Layer[][] = [[], [], [], [], [], [], []]
  const targets: GUID[] = []
  const visit = (layer: Layer) => {
    if ((layer.get('scrollDirection') ?? 'NONE') !== 'NONE') scrollers!.push(layer)
    if (layer.get('scrollBehavior') === 'STICKY') sticky!.push(layer)
    if (layer.get('prototypeTextInput')) fields!.push(layer)
    if (playsMedia(layer)) media!.push(layer)
    if (backdropReach(layer)) glasses!.push(layer)
    const interactions = layer.get('prototypeInteractions')
    if (interactions?.length)
      for (const { event, actions } of liveInteractions(interactions)) {
        for (const { transitionNodeID } of flattenActions(actions ?? []))
          if (transitionNodeID) targets.push(transitionNodeID)
        const type = event?.interactionType
        if (type === 'AFTER_TIMEOUT' && timed!.at(-1) !== layer) timed!.push(layer)
        if (type === 'ON_KEY_DOWN' && keyed!.at(-1) !== layer) keyed!.push(layer)
      }
    for (const child of layer.children) if (child.get('visible')) visit(child)
  }
  visit(screen)
  const survey = { scrollers, sticky, timed, keyed, media, fields, glasses, targets } as InteractiveLayers
  surveys.set(screen, { rev: screen.rev, survey })
  return survey
}

/** Returns the fill that shows a layer's video or animated image, or null if the topmost visible fill is neither. */
export function mediaFillOf(layer: Layer) {
  const paint = layer.get('fillPaints').findLast(isVisiblePaint)
  return paint && (paint.type === 'VIDEO' || paint.animatedImage) ? paint : null
}

const playsMedia = (layer: Layer) => mediaFillOf(layer) !== null
