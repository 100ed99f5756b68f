import { flag, layerRefs, optional } from '../../src/shared/calls/arguments.ts'
import { isDesign, isText } from '../../src/shared/document/layer-kinds.ts'
import { IDENTITY_MATRIX } from '../../src/shared/geometry/matrix.ts'
import type { BooleanOperation } from '../../src/shared/schema/index.ts'
import { defineCommand, defineLayerCommand } from '../commands/command.ts'
import { insertPositionInFront } from '../commands/place-in-front.ts'
import { removeEmptyGroups, wrapInContainer } from '../commands/structure.ts'
import { paintsChildren, visibleKindOf } from '../doc/layer-tree.ts'
import type { DocNode } from '../doc/node.ts'
import type { Command, Hooks } from '../hooks.ts'
import type { EngineInstance } from '../instance.ts'
import type { Layer, Matrix, NodeChange } from '../layer.ts'
import { outlineOf } from '../look/outline.ts'
import { isVisiblePaint } from '../look/paints.ts'
import type { Write } from '../steps/write.ts'
import { appearanceWithInheritedOpacity, resolveTargetLayers, variableModesToKeep } from './target-layers.ts'

const NAMES: Record<BooleanOperation, string> = {
  UNION: 'Union',
  SUBTRACT: 'Subtract',
  INTERSECT: 'Intersect',
  XOR: 'Exclude',
}

/** Returns the matrix from the space of a parent's children to the page. `parent` may be the page itself. */
export const childrenToPageMatrix = (engine: EngineInstance, parent: DocNode): Matrix =>
  parent.type === 'CANVAS' ? IDENTITY_MATRIX : engine.doc.pageMatrix(parent)

export const parentsOf = (nodes: readonly DocNode[]): Set<DocNode> =>
  new Set(nodes.flatMap((node) => node.parent ?? []))

/**
 * Removes groups that have lost their last child. `formerParents` lists the former parents of the moved or removed
 * layers.
 */
export const removeEmptiedParents = (write: Write, formerParents: ReadonlySet<DocNode>): void =>
  removeEmptyGroups(write, formerParents)

/**
 * Returns the layer from which a boolean shape takes its paints. This is the given layer itself or, for a group, repeat
 * or frame without a visible fill, its frontmost visible child.
 */
function frontmostPaintedLayer(layer: Layer): Layer {
  const isGround = isDesign(visibleKindOf(layer)) && layer.get('fillPaints').some(isVisiblePaint)
  const inner =
    paintsChildren(layer) && !isGround
      ? layer.children.findLast((child) => child.get('visible') && !child.get('mask'))
      : undefined
  return inner ? frontmostPaintedLayer(inner) : layer
}

/**
 * Returns the paints and variable modes that a new boolean shape takes over from one of its layers. For a layer without
 * a filled area, such as an open line, the paint of its stroke becomes the fill.
 */
function appearanceForBooleanShape(layer: Layer, parent: DocNode): Partial<NodeChange> {
  const painter = frontmostPaintedLayer(layer)
  const look = { ...appearanceWithInheritedOpacity(painter, layer), ...variableModesToKeep(painter, parent) }
  if (isText(painter.get('type')) || outlineOf(painter).filled) return look
  return {
    ...look,
    fillPaints: look.strokePaints,
    styleIdForFill: look.styleIdForStrokeFill,
    strokePaints: [],
    styleIdForStrokeFill: undefined,
  }
}

function createBooleanCommand(operation: BooleanOperation): Command {
  const label = NAMES[operation]
  return defineLayerCommand(
    label,
    { wrap: optional(flag('makes a new group of boolean groups too')) },
    (it, { wrap: again }, refs) => {
      const nodes = resolveTargetLayers(it, refs)
      if (again !== true && nodes.every((n) => n.type === 'BOOLEAN_OPERATION')) {
        return it.write(label, (write) => {
          for (const node of nodes) {
            const isNamed = node.get('name') !== NAMES[node.get('booleanOperation') ?? 'UNION']
            write.set(node, { booleanOperation: operation, ...(!isNamed && { name: label }) })
          }
          return nodes.map((n) => n.key)
        })
      }
      if (nodes.length < 2) it.refuse({ code: 'needs-two-shapes' })
      return it.write(label, (write) => {
        const { parent } = insertPositionInFront(it, nodes)
        const look = appearanceForBooleanShape(
          operation === 'SUBTRACT' ? nodes[0] : nodes[nodes.length - 1],
          parent,
        )
        const holder = wrapInContainer(it, nodes, {
          type: 'BOOLEAN_OPERATION',
          booleanOperation: operation,
          name: label,
          ...look,
        })
        it.updateDerivedState()
        // An empty intersection would leave an invisible layer that can't be clicked.
        if (operation === 'INTERSECT' && !outlineOf(holder).filled) it.refuse({ code: 'no-overlap' })
        it.select([holder.key])
        return [holder.key]
      })
    },
  )
}

const maskCommand: Command = {
  checked: (it, refs) => refs.length > 0 && refs.every((ref) => it.doc.node(ref)?.get('mask') === true),
  ...defineLayerCommand('Use as mask', {}, (it, _args, refs) => {
    const nodes = resolveTargetLayers(it, refs)
    if (nodes.every((n) => n.get('mask'))) {
      return it.write('Remove mask', (write) => {
        write.label = 'Remove mask'
        for (const node of nodes) write.set(node, { mask: undefined, maskType: undefined })
        return nodes.map((n) => n.key)
      })
    }
    return it.write('Use as mask', (write) => {
      const group = wrapInContainer(it, nodes, {
        type: 'FRAME',
        name: 'Mask group',
        resizeToFit: true,
        frameMaskDisabled: true,
      })
      write.set(nodes[0], { mask: true })
      it.select([group.key])
      return [group.key]
    })
  }),
}

export function installBooleanCommands(hooks: Hooks): void {
  Object.assign(hooks.commands, {
    BOOLEAN_UNION: createBooleanCommand('UNION'),
    BOOLEAN_SUBTRACT: createBooleanCommand('SUBTRACT'),
    BOOLEAN_INTERSECT: createBooleanCommand('INTERSECT'),
    BOOLEAN_EXCLUDE: createBooleanCommand('XOR'),
    USE_AS_MASK: maskCommand,
    UPGRADE_VECTOR_OPERATION: defineCommand(
      'Update boolean',
      { refs: layerRefs },
      (it, _args, refs) => {
        const old = resolveTargetLayers(it, refs).filter(
          (n) => n.get('booleanOperationVersion') !== undefined,
        )
        if (old.length === 0) it.refuse({ code: 'nothing-to-apply' })
        it.write('Update boolean', (write) => {
          for (const node of old) write.set(node, { booleanOperationVersion: undefined })
        })
      },
      (it, refs) => refs.some((ref) => it.doc.node(ref)?.get('booleanOperationVersion') !== undefined),
    ),
  } satisfies Hooks['commands'])
}
