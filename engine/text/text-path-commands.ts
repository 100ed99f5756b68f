/*
 * Creates text that follows a shape's outline, and later moves its start or reverses it. The
 * create command folds segment and position into one number and passes it to `createTextOnPath`,
 * which writes the path into a new TEXT_PATH layer, so the text can replace its shape. The other
 * commands change only `textPathStart`, which `textPathOf` turns into a distance along the path
 * during layout.
 */
import { flag, layerRefs, number, optional } from '../../src/shared/calls/arguments.ts'
import { isShape } from '../../src/shared/document/layer-kinds.ts'
import { multiply, transformPoint, translation } from '../../src/shared/geometry/matrix.ts'
import type { NodeChange } from '../../src/shared/schema/index.ts'
import { defineCommand } from '../commands/command.ts'
import type { DocNode } from '../doc/node.ts'
import type { Hooks } from '../hooks.ts'
import type { EngineInstance } from '../instance.ts'
import { positionFieldsForReplacement, positionFieldsInFrontOf } from '../layout/position-fields.ts'
import { outlineOf } from '../look/outline.ts'
import { networkFromPath, networkLayerFields } from '../vector/network.ts'
import { editableNetwork } from '../vector/path-styles.ts'
import { contrastingFillAt } from './default-fill.ts'

/** Creates a text along the outline of a shape. The text replaces the shape, or is placed in front of it. */
export function createTextOnPath(
  engine: EngineInstance,
  source: DocNode,
  tValue: number,
  replaceSource: boolean,
): DocNode {
  // The caller must pass a layer that has a parent; CREATE_TEXT_PATH checks this first.
  const parent = source.parent!
  const path = outlineOf(source)
  const net = editableNetwork(source) ?? networkFromPath(path.line, false)
  // Spreading into a new object empties the regions without changing the network that was read
  // from the source.
  const scaled = { ...net, regions: [] }
  const { x, y } = source.laid.size
  const box = source.get('vectorData')?.normalizedSize
  // The size of a stored vector network can differ from the layer's size, so scale the network to fit the layer
  const scale = box && box.x > 0 && box.y > 0 ? { x: x / box.x, y: y / box.y } : { x: 1, y: 1 }
  // A network stored at 100 by 50 in a layer of 200 by 50 gets m00 = 2 and m11 = 1.
  const stretch = { ...translation(0, 0), m00: scale.x, m11: scale.y }
  const fields: Partial<NodeChange> = {
    ...(replaceSource ? positionFieldsForReplacement([source]) : positionFieldsInFrontOf(source)),
    type: 'TEXT_PATH',
    name: 'Text',
    autoRename: true,
    textData: { characters: 'Text' },
    fontName: { family: 'Inter', style: 'Regular', postscript: '' },
    fontSize: 16,
    fillPaints: contrastingFillAt(engine, transformPoint(engine.doc.pageMatrix(source), 0, 0), source),
    textPathStart: { tValue, forward: true },
    ...networkLayerFields(engine.doc, scaled, multiply(source.laid.transform, stretch)),
  }
  // The index is read while the source is still among its siblings, and the source is removed only
  // after the text is created right behind it. Removing it first would make `indexOf` return -1
  // and put the text at index 0.
  return engine.write('Text on path', (write) => {
    const index = parent.nodes.indexOf(source) + 1
    const node = write.create(parent, fields, index)
    if (replaceSource) write.remove(source)
    return node
  })
}

const textPathNode = (it: EngineInstance, ref: unknown): DocNode | null => {
  const node = typeof ref === 'string' ? it.doc.node(ref) : null
  return node?.type === 'TEXT_PATH' ? node : null
}

export const textPathCommands: Hooks['commands'] = {
  CREATE_TEXT_PATH: defineCommand(
    'Text on path',
    {
      refs: layerRefs,
      segment: optional(number()),
      position: optional(number('0 to 1 in the segment')),
      replace: optional(flag('the text takes the place of its shape')),
    },
    (it, { segment = 0, position = 0, replace = false }, refs) => {
      const source = it.doc.node(refs[0])
      if (!source || !isShape(source.type) || !source.parent) it.refuse({ code: 'needs-path' })
      // Segment 2 with position 0.25 gives 2.25. Position 1 gives 3, the start of the next
      // segment; on a path of three curves, `textPathOf` reads it as the end of the last one.
      const tValue = Math.max(0, segment) + Math.min(1, Math.max(0, position))
      const node = createTextOnPath(it, source!, tValue, replace)
      it.select([node.key])
      // Start editing so that the user can replace the placeholder text; agents and plugins don't need that
      const { input, isProgramActing } = it
      if (!isProgramActing) input?.startEditing(node, null)
      return [node.key]
    },
    (it, refs) => refs.length === 1 && isShape(it.doc.node(refs[0])?.type),
  ),
  SET_TEXT_PATH_START: defineCommand(
    'Text start',
    { refs: layerRefs, position: number('the index of a segment plus the place in it, 0 to 1') },
    (it, { position }, refs) => {
      const node = textPathNode(it, refs[0])
      if (!node) it.refuse({ code: 'nothing-to-apply' })
      // The spread keeps the direction. Only negative values are limited here, because
      // `textPathOf` caps values past the last segment at its end.
      const start = { ...node?.get('textPathStart'), tValue: Math.max(0, position) }
      it.write('Text start', (write) => write.set(node!, { textPathStart: start }))
    },
  ),
  FLIP_TEXT_PATH: defineCommand(
    'Flip text',
    { refs: layerRefs },
    (it, _args, refs) => {
      // Other layers in the selection are skipped, and the command is refused only if no text on a
      // path remains.
      const nodes = refs.map((ref) => textPathNode(it, ref)).filter((node) => node !== null)
      if (!nodes.length) it.refuse({ code: 'nothing-to-apply' })
      it.write('Flip text', (write) => {
        for (const node of nodes) {
          const start = node.get('textPathStart')
          // A missing `forward` counts as true, so the first flip stores false and the next one
          // true. Keeping `tValue` makes the text turn around at its starting point.
          write.set(node, {
            textPathStart: { tValue: start?.tValue ?? 0, forward: start?.forward === false },
          })
        }
      })
    },
    (it, refs) => refs.some((ref) => textPathNode(it, ref)),
  ),
}

/**
 * Looks only at the type, so a shape without a parent passes here although CREATE_TEXT_PATH
 * refuses it.
 */
export const canCarryText = (node: DocNode) => isShape(node.type)
