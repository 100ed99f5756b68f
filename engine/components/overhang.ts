import { deepEqual } from '../../src/shared/document/index.ts'
import { boxContains, transformedBounds } from '../../src/shared/geometry/matrix.ts'
import type { DocNode } from '../doc/node.ts'
import type { Box, Layer, Vector } from '../layer.ts'
import { paintedBoundsOf } from '../look/painted-bounds.ts'
import { modeScopeOf } from '../variables/mode-scope.ts'
import type { InstanceContent } from './instance-content.ts'
import { resolvedInstanceOf, sharedLayersOf } from './visible-values.ts'

/**
 * Maximum number of instances that are measured between two reports of changes. The remaining ones keep their former
 * box until the engine is idle. Otherwise, a change in a component could build the layers of thousands of instances at
 * once and block the display.
 */
const MAX_MEASURED_AT_ONCE = 100

/**
 * The number of instances measured since changes were last reported. The key is the document's `changes` object, which
 * is replaced with each report.
 */
const measuredCounts = new WeakMap<object, number>()

interface MeasuredBox {
  content: InstanceContent
  size: Vector
  box: Box
}

/**
 * Measures how far the layers of instances extend beyond the instances' boxes. With `lines`, it measures for outline
 * mode, where nothing is clipped.
 */
class OverhangMeasurer {
  readonly #mains = new WeakMap<DocNode, { look: number; sticksOut: boolean }>()
  readonly #boxes = new WeakMap<Layer, { rev: number; box: Box }>()
  readonly #last = new WeakMap<DocNode, MeasuredBox>()

  constructor(readonly lines: boolean) {}

  /**
   * Whether any layer of a component extends beyond the component's box. In most components none does, so the layers of
   * their instances don't have to be created for measuring.
   */
  #hasProtrudingLayers(main: DocNode): boolean {
    const known = this.#mains.get(main)
    if (known?.look === main.appearanceVersion) return known.sticksOut
    const room = { x: -0.5, y: -0.5, width: main.size.x + 1, height: main.size.y + 1 }
    const answer = main.nodes.some((child) => {
      if (!this.lines && !child.get('visible')) return false
      const { x, y, width, height } = paintedBoundsOf(child, this.lines)
      return !boxContains(room, transformedBounds(child.transform, x, y, width, height))
    })
    this.#mains.set(main, { look: main.appearanceVersion, sticksOut: answer })
    return answer
  }

  measure(instance: DocNode): Box | null {
    const { content } = resolvedInstanceOf(instance)
    if (!content) return null
    // measure animated instances each time, because their layers can leave the box at any time
    if (!instance.animationDelayKey && !this.#hasProtrudingLayers(content.main.node)) {
      if (!differsFromComponent(instance, content)) return null
      const last = this.#last.get(instance)
      if (!content.hasLayoutFor(instance.size)) {
        if (last && isStillValid(last, instance, content)) return last.box
        if (!tryReserveMeasurement(instance)) return last?.box ?? null
      }
    }
    return this.#look(instance, content)
  }

  /**
   * Measures an instance whose measurement was postponed. Returns true if the result differs from the box that
   * `measure` returned.
   */
  remeasureAndDetectChange(instance: DocNode): boolean {
    const { content } = resolvedInstanceOf(instance)
    const last = this.#last.get(instance)?.box ?? null
    return !!content && !deepEqual(this.#look(instance, content), last)
  }

  #look(instance: DocNode, content: InstanceContent): Box | null {
    const box = this.#measure(instance)
    if (box) this.#last.set(instance, { content, size: instance.size, box })
    return box
  }

  #measure(instance: DocNode): Box | null {
    const root = sharedLayersOf(instance)?.root
    if (!root) return null
    // an instance's own slot contents can change without the shared layers, so don't cache its box
    const known = instance.nodes.length ? undefined : this.#boxes.get(root)
    if (known?.rev === root.rev) return known.box
    const box = paintedBoundsOf(root, this.lines)
    this.#boxes.set(root, { rev: root.rev, box })
    return box
  }
}

/**
 * Whether an instance differs from its component in overrides, property values, variable modes or size. If it does, the
 * component's measurement doesn't apply to it.
 */
function differsFromComponent({ size }: DocNode, content: InstanceContent): boolean {
  const { propertyValues, overrideLevels, main } = content
  const { x, y } = main.node.size
  return (
    overrideLevels.length > 0 ||
    propertyValues.size > 0 ||
    size.x !== x ||
    size.y !== y ||
    usesOtherVariableModes(content)
  )
}

const inOtherModes = new WeakMap<InstanceContent, boolean>()

/**
 * Whether an instance uses other variable modes than its component, for example another language. This can change its
 * texts and sizes.
 */
function usesOtherVariableModes(content: InstanceContent): boolean {
  let answer = inOtherModes.get(content)
  if (answer === undefined) {
    const { main, valueContext } = content
    const own = modeScopeOf(main.node, main.node.doc)
    answer = main.collections.some(
      (id) => !deepEqual(valueContext.scope.chosenMode(id)?.mode, own.chosenMode(id)?.mode),
    )
    inOtherModes.set(content, answer)
  }
  return answer
}

const isStillValid = ({ content, size }: MeasuredBox, instance: DocNode, now: InstanceContent) =>
  content === now && size.x === instance.size.x && size.y === instance.size.y && !instance.nodes.length

function tryReserveMeasurement(instance: DocNode): boolean {
  const { changes, instancesToMeasure } = instance.doc
  const count = measuredCounts.get(changes) ?? 0
  if (count >= MAX_MEASURED_AT_ONCE) instancesToMeasure.add(instance)
  else measuredCounts.set(changes, count + 1)
  return count < MAX_MEASURED_AT_ONCE
}

const paintedOverhangs = new OverhangMeasurer(false)
const outlineOverhangs = new OverhangMeasurer(true)

const overhangMeasurer = (lines: boolean) => (lines ? outlineOverhangs : paintedOverhangs)

/**
 * Returns the box around everything that an instance shows, or null if nothing extends beyond the instance's own box.
 */
export const contentOutsideBox = (instance: DocNode, lines: boolean): Box | null =>
  overhangMeasurer(lines).measure(instance)

export const remeasureOverhang = (instance: DocNode, lines: boolean): boolean =>
  overhangMeasurer(lines).remeasureAndDetectChange(instance)
