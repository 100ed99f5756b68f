import type { Ops } from '../run/run.ts'
import { type PluginContext, refuse } from './context.ts'
import {
  addComponentProperty,
  booleanOperation,
  cloneNode,
  combineAsVariants,
  create,
  createComponentFromNode,
  createInstance,
  createNodeFromSvg,
  editComponentProperty,
  group,
  mainComponent,
  selectionColors,
  setProperties,
  setViewport,
  viewport,
} from './create.ts'
import { createTextPath, loadBrushes, transformGroup } from './drawing.ts'
import { appendChildAt, placeInGrid, reorderGrid } from './grids.ts'
import { createImage, exportNode, originalOf, sizeOfImage } from './images.ts'
import { addMeasurement, editMeasurement } from './measurements.ts'
import { motionOperations } from './motion.ts'
import { styleOperations } from './motion-styles.ts'
import { handleAt, isPage, mustNode, readNode } from './nodes.ts'
import { getProp, getProps, setProp } from './properties.ts'
import { setReactions } from './reactions.ts'
import { editResource, readResources } from './resources.ts'
import { createStyle, localStyles, removeStyle, styleGet, styleSet } from './styles.ts'
import {
  allFontNames,
  availableFonts,
  deleteCharacters,
  getRange,
  insertCharacters,
  setRange,
  styledSegments,
} from './text.ts'
import {
  descendants,
  insertChild,
  nodeCss,
  pluginData,
  pluginDataKeys,
  relaunchData,
  removeNode,
  rescale,
  resize,
  setPluginData,
  setRelaunchData,
  topLevelFrame,
} from './tree.ts'
import {
  bindVariable,
  collectionGet,
  collectionMode,
  collectionSet,
  createCollection,
  createVariable,
  localCollections,
  localVariables,
  removeCollection,
  removeVariable,
  setMode,
  variableGet,
  variableSet,
  variableSetValue,
} from './variables.ts'

type Operation = (context: PluginContext, ...args: never[]) => unknown

/** All operations on the document that plugins can call. `../interface/members.ts` refers to them by these names. */
const OPERATIONS: Readonly<Record<string, Operation>> = {
  'node.find': handleAt,
  'node.get': getProp,
  'node.getAll': getProps,
  'node.set': setProp,
  'node.insertChild': insertChild,
  'node.remove': removeNode,
  'node.descendants': descendants,
  'node.resize': resize,
  'node.resizeAlone': (it, id: string, width: unknown, height: unknown) =>
    resize(it, id, width, height, false),
  'node.rescale': rescale,
  'node.pluginData': pluginData,
  'node.pluginDataKeys': pluginDataKeys,
  'node.setPluginData': setPluginData,
  'node.relaunchData': relaunchData,
  'node.setRelaunchData': setRelaunchData,
  'node.css': nodeCss,
  'node.topLevelFrame': topLevelFrame,
  'node.setReactions': setReactions,
  'devResources.read': readResources,
  'devResources.edit': editResource,

  'grid.place': (it, id: string, rows: unknown, columns: unknown) =>
    placeInGrid(it, mustNode(it, id), { rows, columns }, 'setGridChildPosition'),
  'grid.append': appendChildAt,
  'grid.reorderRows': (it, id: string, from: unknown, to: unknown) => reorderGrid(it, id, 'rows', from, to),
  'grid.reorderColumns': (it, id: string, from: unknown, to: unknown) =>
    reorderGrid(it, id, 'columns', from, to),

  'create.node': create,
  'create.clone': cloneNode,
  'create.svg': createNodeFromSvg,
  'create.component': createComponentFromNode,
  'create.instance': createInstance,
  'create.variants': combineAsVariants,
  'create.group': group,
  'create.transformGroup': transformGroup,
  'create.textPath': createTextPath,
  ...Object.fromEntries(
    (['UNION', 'SUBTRACT', 'INTERSECT', 'EXCLUDE'] as const).map((operation): [string, Operation] => [
      `create.${operation.toLowerCase()}`,
      (it, nodes: unknown, parent: unknown, index: unknown) =>
        booleanOperation(it, operation, nodes, parent, index),
    ]),
  ),
  'component.addProperty': addComponentProperty,
  'component.editProperty': editComponentProperty,
  'instance.mainComponent': mainComponent,
  'instance.setProperties': setProperties,

  'text.getRange': (it, id: string, name: string, start: unknown, end: unknown) =>
    getRange(it, id, name, start, end),
  'text.setRange': (it, id: string, name: string, start: unknown, end: unknown, value: unknown) =>
    setRange(it, id, name, start, end, value),
  'text.insert': insertCharacters,
  'text.delete': deleteCharacters,
  'text.segments': styledSegments,
  'text.fontNames': allFontNames,
  'text.availableFonts': availableFonts,
  // nothing to do: the engine loads the fonts that it draws with by itself
  'text.loadFont': () => undefined,

  'image.create': createImage,
  'image.export': exportNode,
  'image.size': sizeOfImage,
  'image.bytes': originalOf,
  'draw.loadBrushes': loadBrushes,

  'page.current': (it) => handleAt(it, it.ed.engine.getSelection().pageId),
  'page.setCurrent'(it, id: string) {
    if (!isPage(mustNode(it, id, []))) refuse('in setCurrentPageAsync: Expected a page')
    it.ed.engine.setCurrentPage(id)
  },
  // pages are always loaded, so this only checks that the page exists
  'page.load': (it, id: string) => void mustNode(it, id, []),
  'page.viewport': viewport,
  'page.setViewport': setViewport,
  'page.showNodes'(it, nodes: unknown) {
    const given = Array.isArray(nodes) ? nodes.map((id) => readNode(it, String(id), [], true)) : []
    // a page has no position of its own, so show the layers on it
    const refs = given.flatMap((node) => (node && isPage(node) ? (node.childIds ?? []) : (node?.guid ?? [])))
    it.ed.engine.command('ZOOM_TO_SELECTION', { refs })
  },
  'page.selectionColors': selectionColors,
  'page.addMeasurement': addMeasurement,
  'page.editMeasurement': editMeasurement,

  'style.create': createStyle,
  'style.get': styleGet,
  'style.set': styleSet,
  'style.remove': removeStyle,
  'style.local': localStyles,

  'variable.bind': bindVariable,
  'variable.setMode': setMode,
  'variable.create': createVariable,
  'variable.get': variableGet,
  'variable.set': variableSet,
  'variable.setValue': variableSetValue,
  'variable.remove': removeVariable,
  'variable.local': localVariables,
  'collection.create': createCollection,
  'collection.get': collectionGet,
  'collection.set': collectionSet,
  'collection.mode': collectionMode,
  'collection.remove': removeCollection,
  'collection.local': localCollections,

  ...motionOperations,
  ...styleOperations,
}

/** Operations that can change the document in Dev Mode. All other changes are refused. */
const DEV_OPERATIONS: readonly string[] = ['page.addMeasurement', 'page.editMeasurement']
/** Properties of nodes that plugins can write in Dev Mode. */
const DEV_PROPERTIES: readonly unknown[] = ['devStatus', 'annotations']

export function documentOps(context: PluginContext): Ops {
  if (context.editorType !== 'dev')
    return Object.fromEntries(
      Object.entries(OPERATIONS).map(([name, run]) => [name, (...args: never[]) => run(context, ...args)]),
    )
  const inspecting = { ...context, write: () => refuse('Cannot write to the document in Dev Mode') }
  const run =
    (name: string, operation: Operation) =>
    (...args: never[]) => {
      const allowed =
        DEV_OPERATIONS.includes(name) || (name === 'node.set' && DEV_PROPERTIES.includes(args[1]))
      return operation(allowed ? context : inspecting, ...args)
    }
  return Object.fromEntries(Object.entries(OPERATIONS).map(([name, each]) => [name, run(name, each)]))
}
