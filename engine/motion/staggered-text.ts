import { IDENTITY_MATRIX, multiply } from '../../src/shared/geometry/matrix.ts'
import { transformChangeToMatrix } from '../../src/shared/motion/animated-transform.ts'
import type { KeyframeField } from '../../src/shared/motion/keyframe-fields.ts'
import { keyframeFieldKey } from '../../src/shared/motion/keyframe-fields.ts'
import {
  type AnimatedFieldValue,
  animatedValuesAt,
  type LayerAnimations,
  toTransformChange,
} from '../../src/shared/motion/layer-animation.ts'
import { staggerSteps } from '../../src/shared/motion/stagger-order.ts'
import type { Color, TextElementDelayBehaviour } from '../../src/shared/schema/index.ts'
import type { Box, Layer, TextElementAnimation } from '../layer.ts'
import { splitIntoElements, type TextElement } from '../text/text-elements.ts'
import type { TextLayout } from '../text/text-types.ts'
import { isTextStarted, textLayoutOf } from '../text/texts.ts'
import type { AnimationPlan } from './layer-plan.ts'

/** Staggered text animation: the characters, words or lines of a text move one after the other. */

/** Matches the properties that are animated for each text element separately. All others apply to the whole layer. */
const ELEMENT_PROPERTIES = /^(TRANSLATION|ROTATION|SCALE|MOTION_SHEAR|OPACITY)/
const isAnimatedPerElement = (field: KeyframeField) =>
  field.type === 'PROPERTY' ? ELEMENT_PROPERTIES.test(field.name) : field.collection === 'fills'

/** Returns the animations that apply to the whole layer, without those of its separate text elements. */
export function wholeLayerMotion(plan: AnimationPlan): LayerAnimations {
  const { tracks, clips, stagger, staggered } = plan
  if (!stagger && !staggered.length) return plan
  const rest = staggered.flatMap(({ fields }) => fields.filter(({ field }) => !isAnimatedPerElement(field)))
  return {
    tracks: stagger ? tracks.filter(({ field }) => !isAnimatedPerElement(field)) : tracks,
    clips: [...clips, ...rest],
  }
}

interface Row {
  elements: readonly TextElement[]
  /** For each element, how many delays it waits before it starts to move. */
  ranks: readonly number[]
}

function rankedElementsOf(layer: Layer, { grouping, order }: TextElementDelayBehaviour): Row {
  const elements = splitIntoElements(layer, grouping ?? 'CHARACTER')
  return { elements, ranks: staggerSteps(elements.length, order) }
}

/**
 * Returns how many elements of a text (characters, words or lines) move one after the other, and how many delays the
 * last one waits.
 */
export function staggerCountsOf(layer: Layer, behaviour: TextElementDelayBehaviour) {
  if (!isTextStarted()) return { elements: 0, delays: 0 }
  const { elements, ranks } = rankedElementsOf(layer, behaviour)
  return { elements: elements.length, delays: largestRank(ranks) }
}
const largestRank = (ranks: readonly number[]) => ranks.reduce((a, b) => Math.max(a, b), 0)

/**
 * One animation of a text element, such as a character. `part` is the character, word or line that the animation moves.
 * `delayUs` is how much later it starts than the animation of the first element.
 */
interface ElementPart {
  behaviour: TextElementDelayBehaviour
  part: TextElement
  motion: LayerAnimations
  delayUs: number
}

type MovingElement = { element: TextElement; parts: ElementPart[] }
const movingElements = new WeakMap<AnimationPlan, { layout: TextLayout; all: MovingElement[] }>()

/**
 * Returns the smallest parts of a text that move separately, each with its animations. Null for texts that move as a
 * whole.
 */
export function movingElementsOf(layer: Layer, plan: AnimationPlan): MovingElement[] | null {
  if ((!plan.stagger && !plan.staggered.length) || !isTextStarted()) return null
  const layout = textLayoutOf(layer)
  let known = movingElements.get(plan)
  if (known?.layout !== layout)
    movingElements.set(plan, (known = { layout, all: computeMovingElements(layer, plan) }))
  return known.all
}

function computeMovingElements(layer: Layer, { stagger, staggered, tracks }: AnimationPlan): MovingElement[] {
  const rows = staggered.map((clip) => ({ ...clip, row: rankedElementsOf(layer, clip.behaviour) }))
  const own = stagger && rankedElementsOf(layer, stagger)
  // If one animation moves words and another moves characters, the characters are drawn, and each also moves with its
  // word.
  const finest = [own, ...rows.map(({ row }) => row)].reduce((a, b) =>
    (b?.elements.length ?? 0) > (a?.elements.length ?? 0) ? b : a,
  )!
  return finest.elements.map((element) => {
    const parts: ElementPart[] = []
    if (own) {
      const i = indexOfPartContaining(own, element)
      const motion = { tracks: tracks.filter(({ field }) => isAnimatedPerElement(field)), clips: [] }
      const delayUs = own.ranks[i]! * (stagger!.delayMs ?? 0) * 1000
      parts.push({ behaviour: stagger!, part: own.elements[i]!, motion, delayUs })
    }
    for (const { row, behaviour, delay, fields } of rows) {
      const i = indexOfPartContaining(row, element)
      const most = largestRank(row.ranks)
      const clips = fields
        .filter(({ field }) => isAnimatedPerElement(field))
        .map(({ field, clip: each }) => {
          // Shortens each element's animation, so that the last element ends exactly with the clip.
          const durationUs = each.durationUs / (1 + delay * most)
          return {
            field,
            clip: { ...each, durationUs, startUs: each.startUs + row.ranks[i]! * delay * durationUs },
          }
        })
      parts.push({ behaviour, part: row.elements[i]!, motion: { tracks: [], clips }, delayUs: 0 })
    }
    return { element, parts }
  })
}

export function elementPosesAt(
  layer: Layer,
  plan: AnimationPlan,
  timeUs: number,
): TextElementAnimation[] | null {
  const all = movingElementsOf(layer, plan)
  if (!all) return null
  const { size } = layer.laid
  const origin = { x: plan.anchor.x * size.x, y: plan.anchor.y * size.y }
  return all.map(({ element, parts }) => {
    let matrix = IDENTITY_MATRIX
    let opacity = 1
    let colors: (Color | null)[] | null = null
    let clips = false
    for (const { behaviour, part, motion, delayUs } of parts) {
      const values = animatedValuesAt(motion, timeUs - delayUs, (field) => initialElementValue(layer, field))
      matrix = multiply(
        matrix,
        transformChangeToMatrix(toTransformChange(values), pivotOf(behaviour, part.box, origin)),
      )
      opacity *= floatOf(values.get('OPACITY')) ?? 1
      colors = animatedFillColors(layer, values) ?? colors
      clips ||= behaviour.clipContent === true
    }
    return { ...element, matrix, opacity, colors, clips }
  })
}

function indexOfPartContaining({ elements }: Row, { from }: TextElement): number {
  return Math.max(
    0,
    elements.findIndex((part) => from >= part.from && from < part.to),
  )
}

function pivotOf(
  { transformOriginMode, transformOrigin }: TextElementDelayBehaviour,
  { x, y, width, height }: Box,
  layerOrigin: { x: number; y: number },
) {
  if (transformOriginMode === 'LAYER') return layerOrigin
  const { x: across, y: down } = transformOrigin ?? { x: 0.5, y: 0.5 }
  return { x: x + width * across, y: y + height * down }
}

const floatOf = (at: AnimatedFieldValue | undefined) => (at?.value.type === 'FLOAT' ? at.value.value : null)

/**
 * Returns the value that an element's field has without animation. Opacity is 1, since the layer's own opacity is
 * applied to the whole text anyway.
 */
function initialElementValue(layer: Layer, field: KeyframeField) {
  if (field.type === 'PROPERTY') return { type: 'FLOAT', value: 1 } as const
  const paint = layer.get('fillPaints')[field.index]
  if (!paint) return null
  if (field.opacity) return { type: 'FLOAT', value: paint.opacity ?? 1 } as const
  return paint.color ? ({ type: 'COLOR', value: paint.color } as const) : null
}

function animatedFillColors(
  layer: Layer,
  values: ReadonlyMap<string, AnimatedFieldValue>,
): (Color | null)[] | null {
  const colors = layer.get('fillPaints').map((_, index) => {
    const found = values.get(keyframeFieldKey({ type: 'INDEXED_ITEM', collection: 'fills', index }))
    return found?.value.type === 'COLOR' ? found.value.value : null
  })
  return colors.some(Boolean) ? colors : null
}
