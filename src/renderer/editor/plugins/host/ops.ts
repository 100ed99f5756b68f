/*
 * Builds the functions through which a plugin reads and changes the document. OPERATIONS maps each
 * name to a function that takes the plugin's context first; many entries are imported functions,
 * others are small adapters that fix or rearrange arguments. createDocumentOps binds all of them
 * to one context, so that callers pass only the remaining arguments. In Dev Mode, it gives an
 * operation a context whose write() throws unless the call is on the short list of allowed
 * changes, so the same functions serve for reading there.
 */
import type { Ops } from '../run/run.ts'
import { type PluginContext, refuse } from './context.ts'
import {
  addComponentProperty,
  applyBooleanOperation,
  cloneNode,
  combineAsVariants,
  createComponentFromNode,
  createInstance,
  createNodeFromSvg,
  createNodeOfType,
  editComponentProperty,
  getSelectionColors,
  getViewport,
  groupNodes,
  mainComponent,
  setInstanceProperties,
  setViewportProperty,
} from './create.ts'
import { createTextPath, createTransformGroup, installBuiltinBrushes } from './drawing.ts'
import { appendChildAt, placeInGrid, reorderGridTracks } from './grids.ts'
import { createImage, exportNode, getImageSize, getOriginalImageBytes } from './images.ts'
import { addMeasurement, editMeasurement } from './measurements.ts'
import { motionOperations } from './motion.ts'
import { styleOperations } from './motion-styles.ts'
import { findHandle, isPage, readNode, requireNode } from './nodes.ts'
import { getProp, getProps, setProp } from './properties.ts'
import { setReactions } from './reactions.ts'
import { editDevResource, getDevResources } from './resources.ts'
import { createStyle, getStyleProperty, localStyles, removeStyle, setStyleProperty } from './styles.ts'
import {
  deleteCharacters,
  fontNamesInText,
  getStyledSegments,
  getTextRangeProperty,
  insertCharacters,
  listAvailableFonts,
  setTextRangeProperty,
} from './text.ts'
import {
  findDescendantsAsJson,
  findTopLevelFrame,
  getPluginData,
  getPluginDataKeys,
  getRelaunchData,
  insertChild,
  nodeCss,
  removeNode,
  resizeNode,
  scaleNode,
  setPluginData,
  setRelaunchData,
} from './tree.ts'
import {
  createCollection,
  createVariable,
  editCollectionModes,
  getCollectionProperty,
  getVariableProperty,
  listLocalVariables,
  localCollections,
  removeCollection,
  removeVariable,
  setBoundVariable,
  setCollectionProperty,
  setNodeVariableMode,
  setVariableProperty,
  setVariableValue,
} from './variables.ts'

/**
 * With never[] as the type of the remaining arguments, functions with any parameter types fit into
 * one table. The price is that the compiler doesn't check calls made through the table, so
 * operations have to validate values that come from a plugin; parameters declared as unknown mark
 * these.
 */
type Operation = (context: PluginContext, ...args: never[]) => unknown

/**
 * All operations on the document that plugins can call, by name. `../interface/members.ts` defines which function of
 * the plugin interface calls which operation.
 */
const OPERATIONS: Readonly<Record<string, Operation>> = {
  'node.find': findHandle,
  'node.get': getProp,
  'node.getAll': getProps,
  'node.set': setProp,
  'node.insertChild': insertChild,
  'node.remove': removeNode,
  'node.descendants': findDescendantsAsJson,
  'node.resize': resizeNode,
  'node.resizeAlone': (it, id: string, width: unknown, height: unknown) =>
    resizeNode(it, id, width, height, false),
  'node.rescale': scaleNode,
  'node.pluginData': getPluginData,
  'node.pluginDataKeys': getPluginDataKeys,
  'node.setPluginData': setPluginData,
  'node.relaunchData': getRelaunchData,
  'node.setRelaunchData': setRelaunchData,
  'node.css': nodeCss,
  'node.topLevelFrame': findTopLevelFrame,
  'node.setReactions': setReactions,
  'devResources.read': getDevResources,
  'devResources.edit': editDevResource,

  'grid.place': (it, id: string, rows: unknown, columns: unknown) =>
    placeInGrid(it, requireNode(it, id), { rows, columns }, 'setGridChildPosition'),
  'grid.append': appendChildAt,
  'grid.reorderRows': (it, id: string, from: unknown, to: unknown) =>
    reorderGridTracks(it, id, 'rows', from, to),
  'grid.reorderColumns': (it, id: string, from: unknown, to: unknown) =>
    reorderGridTracks(it, id, 'columns', from, to),

  'create.node': createNodeOfType,
  'create.clone': cloneNode,
  'create.svg': createNodeFromSvg,
  'create.component': createComponentFromNode,
  'create.instance': createInstance,
  'create.variants': combineAsVariants,
  'create.group': groupNodes,
  'create.transformGroup': createTransformGroup,
  'create.textPath': createTextPath,
  ...Object.fromEntries(
    (['UNION', 'SUBTRACT', 'INTERSECT', 'EXCLUDE'] as const).map((operation): [string, Operation] => [
      `create.${operation.toLowerCase()}`,
      (it, nodes: unknown, parent: unknown, index: unknown) =>
        applyBooleanOperation(it, operation, nodes, parent, index),
    ]),
  ),
  'component.addProperty': addComponentProperty,
  'component.editProperty': editComponentProperty,
  'instance.mainComponent': mainComponent,
  'instance.setProperties': setInstanceProperties,

  'text.getRange': (it, id: string, name: string, start: unknown, end: unknown) =>
    getTextRangeProperty(it, id, name, start, end),
  'text.setRange': (it, id: string, name: string, start: unknown, end: unknown, value: unknown) =>
    setTextRangeProperty(it, id, name, start, end, value),
  'text.insert': insertCharacters,
  'text.delete': deleteCharacters,
  'text.segments': getStyledSegments,
  'text.fontNames': fontNamesInText,
  'text.availableFonts': listAvailableFonts,
  // nothing to do, because the engine itself loads all fonts that it needs
  'text.loadFont': () => undefined,

  'image.create': createImage,
  'image.export': exportNode,
  'image.size': getImageSize,
  'image.bytes': getOriginalImageBytes,
  'draw.loadBrushes': installBuiltinBrushes,

  'page.current': (it) => findHandle(it, it.ed.engine.getSelection().pageId),
  'page.setCurrent'(it, id: string) {
    // The empty field list is enough, because only the node's type is needed. An id that doesn't
    // exist, or that of the internal page, already fails in requireNode; this check catches ids of
    // other nodes, such as layers.
    if (!isPage(requireNode(it, id, []))) refuse('in setCurrentPageAsync: Expected a page')
    it.ed.engine.setCurrentPage(id)
  },
  // pages are always loaded, so this only checks that the page exists
  'page.load': (it, id: string) => void requireNode(it, id, []),
  'page.viewport': getViewport,
  'page.setViewport': setViewportProperty,
  'page.showNodes'(it, nodes: unknown) {
    // Anything but an array counts as an empty list, and ids that don't exist become null and drop
    // out below. Child ids are read too, because a page is replaced with its children. For
    // example, with a page 0:1 that contains 1:2 and 1:3, a layer 1:5 and a missing 9:9, the refs
    // are 1:2, 1:3 and 1:5.
    const given = Array.isArray(nodes) ? nodes.map((id) => readNode(it, String(id), [], true)) : []
    // a page has no position, so show the layers on it
    const refs = given.flatMap((node) => (node && isPage(node) ? (node.childIds ?? []) : (node?.guid ?? [])))
    it.ed.engine.command('ZOOM_TO_SELECTION', { refs })
  },
  'page.selectionColors': getSelectionColors,
  'page.addMeasurement': addMeasurement,
  'page.editMeasurement': editMeasurement,

  'style.create': createStyle,
  'style.get': getStyleProperty,
  'style.set': setStyleProperty,
  'style.remove': removeStyle,
  'style.local': localStyles,

  'variable.bind': setBoundVariable,
  'variable.setMode': setNodeVariableMode,
  'variable.create': createVariable,
  'variable.get': getVariableProperty,
  'variable.set': setVariableProperty,
  'variable.setValue': setVariableValue,
  'variable.remove': removeVariable,
  'variable.local': listLocalVariables,
  'collection.create': createCollection,
  'collection.get': getCollectionProperty,
  'collection.set': setCollectionProperty,
  'collection.mode': editCollectionModes,
  'collection.remove': removeCollection,
  'collection.local': localCollections,

  ...motionOperations,
  ...styleOperations,
}

/** Operations that can change the document in Dev Mode. All other changes are refused. */
const DEV_OPERATIONS: readonly string[] = ['page.addMeasurement', 'page.editMeasurement']
/** Properties of nodes that plugins can write in Dev Mode. */
const DEV_PROPERTIES: readonly unknown[] = ['devStatus', 'annotations']

/**
 * The returned object has the same names as OPERATIONS, in both modes. Results and errors of an
 * operation reach the caller unchanged, including a promise that it returns.
 */
export function createDocumentOps(context: PluginContext): Ops {
  if (context.editorType !== 'dev')
    return Object.fromEntries(
      Object.entries(OPERATIONS).map(([name, run]) => [name, (...args: never[]) => run(context, ...args)]),
    )
  // A shallow copy: it shares the editor and all other members with the real context, and only
  // write differs. This stops a change only if the operation calls write() before it touches the
  // engine, so new operations that change the document must do that first. Switching the page
  // doesn't call it and therefore works in Dev Mode too.
  const inspecting = { ...context, write: () => refuse('Cannot write to the document in Dev Mode') }
  const run =
    (name: string, operation: Operation) =>
    (...args: never[]) => {
      // For node.set, the arguments are the node's id, the property's name and the value, so
      // args[1] is the name. Setting 'annotations' gets the real context. Setting 'opacity' gets
      // the inspecting one, and setProp refuses it by itself before anything is written.
      const allowed =
        DEV_OPERATIONS.includes(name) || (name === 'node.set' && DEV_PROPERTIES.includes(args[1]))
      // The context is chosen for each call, not once per operation, because for node.set it
      // depends on the arguments. A call that isn't allowed still runs, so operations that only
      // read work as usual.
      return operation(allowed ? context : inspecting, ...args)
    }
  return Object.fromEntries(Object.entries(OPERATIONS).map(([name, each]) => [name, run(name, each)]))
}
