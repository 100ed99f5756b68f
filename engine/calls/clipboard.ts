import {
  canContainLayers,
  isComponentSet,
  isInstantiable,
  isLayer,
  isPlainFrame,
  isSizedByContent,
  isText,
  withStoredType,
} from '../../src/shared/document/layer-kinds.ts'
import {
  boxContains,
  boxesOverlap,
  extendBox,
  IDENTITY_MATRIX,
  invert,
  multiply,
  transformedBounds,
  transformPoint,
  translateMatrix,
  translation,
} from '../../src/shared/geometry/matrix.ts'
import { hugsContent, type SizingNode } from '../../src/shared/geometry/sizing.ts'
import {
  decodeMessage,
  encodeMessage,
  type GUID,
  INTERNAL_CANVAS_GUID,
  type Message,
  messageToStoredForm,
  type NodeChange,
} from '../../src/shared/schema/index.ts'
import { readSocialRecord } from '../../src/shared/social/post-data.ts'
import {
  arrangesChildrenFreely,
  growToContain,
  moveIntoSections,
  offsetToFreeSpace,
  shouldPlaceCopiesBeside,
} from '../commands/free-space.ts'
import { addCopiedMeasurements, measurementsBetween } from '../commands/moved-measurements.ts'
import type { Doc } from '../doc/doc.ts'
import { isKeyOfFile } from '../doc/file-keys.ts'
import {
  boundingBoxOnPage,
  compareTreeOrder,
  isPositionedByComponent,
  isTopDesign,
  storedNodeOf,
  withAncestors,
} from '../doc/layer-tree.ts'
import { createMessageFromNodes, createRecordImporter } from '../doc/message.ts'
import { compareSiblings, type DocNode, MAX_NESTING } from '../doc/node.ts'
import { replaceIdsInCopy } from '../doc/record-values.ts'
import type { PasteOptions } from '../engine.ts'
import { hooks } from '../hooks.ts'
import { scrollIntoView, visiblePartOfPage } from '../input/camera.ts'
import { addToAutoLayout } from '../input/pick-layers.ts'
import { type EngineInstance, Refused } from '../instance.ts'
import type { Box, Layer, Matrix, Vector } from '../layer.ts'
import { removeRedundantSize, withVisibleSize } from '../layout/keep-instance-sizes.ts'
import {
  constraintReferenceSize,
  hasSizeBoundToVariable,
  rememberPastedSize,
} from '../layout/store-layout.ts'
import { allocatePositionKeys } from '../steps/position-keys.ts'
import type { Write } from '../steps/write.ts'
import { contrastingFillAt } from '../text/default-fill.ts'
import { addLinkUrls, createReferenceAdapter } from './pasted-links.ts'
import type { CallTable } from './run-call.ts'

export const clipboardCalls = {
  encodeSelectionKiwi: (engine, options) => {
    const message = createClipboardMessage(engine, options?.cut ?? false, options?.refs)
    return message && encodeMessage(message)
  },
  selectionWords(engine) {
    engine.updateDerivedState()
    const known = new Map<Layer, readonly string[]>()
    return sortByTreeOrder(engine.selected)
      .flatMap((layer) => collectVisibleTexts(layer, known))
      .join('\n')
  },
  paste: (engine, message, options) => pasteMessage(engine, messageToStoredForm(message), options),
  pasteKiwi(engine, bytes, options) {
    try {
      return pasteMessage(engine, decodeMessage(bytes), options)
    } catch (error) {
      engine.lastError = error instanceof Error ? error.message : String(error)
      return 0
    }
  },
} satisfies CallTable

/** Returns the layers with these ids, except for layers that are inside another one of them. */
function withoutNestedLayers(engine: EngineInstance, layerIds: readonly string[]): Layer[] {
  const layers = new Set(engine.layers(layerIds))
  const within = (layer: Layer) => {
    for (let around = layer.parent; around; around = around.parent) if (layers.has(around)) return true
    return false
  }
  return [...layers].filter((layer) => !within(layer))
}

const sortByTreeOrder = (layers: readonly Layer[]): Layer[] =>
  [...layers].sort((a, b) => compareTreeOrder(storedNodeOf(a), storedNodeOf(b)))

/**
 * Returns the text of a layer and of its visible descendants. The layer's own text is included even if the layer is
 * hidden. Equal instances share their inner layers, whose texts are read only once: creating separate layers for each
 * instance would take longer than the copying itself.
 */
function collectVisibleTexts(
  layer: Layer,
  textsBySharedLayer: Map<Layer, readonly string[]>,
): readonly string[] {
  const words = isText(layer.get('type')) && layer.get('textData')?.characters
  const shared = hooks.sharedLayerOf(layer)
  const inside =
    (shared && textsBySharedLayer.get(shared)) ??
    (shared ?? layer).children
      .filter((child) => child.get('visible'))
      .flatMap((child) => collectVisibleTexts(child, textsBySharedLayer))
  if (shared) textsBySharedLayer.set(shared, inside)
  return words ? [words, ...inside] : inside
}

/**
 * Creates the clipboard message for the layers in `layerIds`, or else for the selection. It contains their descendants
 * and the assets that they need. Returns null if there is nothing to copy.
 */
function createClipboardMessage(
  engine: EngineInstance,
  isCutting: boolean,
  layerIds?: readonly string[],
): Message | null {
  const page = engine.page
  if (!page) return null
  engine.updateDerivedState()
  const layers = sortByTreeOrder(layerIds ? withoutNestedLayers(engine, layerIds) : engine.selected)
  const [tops, nodes]: DocNode[][] = [[], []]
  const add = (node: DocNode) => {
    nodes.push(node)
    for (const child of [...node.nodes, ...node.motion].sort(compareSiblings)) add(child)
  }
  for (const layer of layers) {
    const first = nodes.length
    if (isPositionedByComponent(layer))
      for (const node of hooks.copyAsIndependentLayers(layer)) nodes.push(node)
    else add(layer as DocNode)
    if (nodes[first]) tops.push(nodes[first])
  }
  if (!tops.length) return null
  const measured = isCutting ? measurementsBetween(page, new Set(nodes.map(({ key }) => key))) : []
  const regions = new Map<DocNode, GUID[]>()
  for (const node of tops) {
    const list = regions.get(node.parent!)
    if (list) list.push(node.guid)
    else regions.set(node.parent!, [node.guid])
  }
  // the message stores a parent's position as an offset, which can't express rotation, so layers in rotated parents get
  // their position on the page instead
  const turned = new Map<DocNode, Matrix>()
  for (const parent of regions.keys()) {
    const m = parent.type === 'CANVAS' ? IDENTITY_MATRIX : engine.doc.pageMatrix(parent)
    if (m.m00 !== 1 || m.m01 !== 0 || m.m10 !== 0 || m.m11 !== 1) turned.set(parent, m)
  }
  const { file } = engine.doc
  const assets = hooks.assetsNeededBy(engine.doc, nodes) as DocNode[]
  const inside = new Set(assets)
  const copied = createMessageFromNodes(engine.doc, [...nodes, ...assets], {
    sessionID: engine.doc.sessionID,
  })
  // other files expect visible positions, but the stored positions of layers in a group are relative to the group's
  // original origin
  copied.nodeChanges = copied.nodeChanges!.map((each, i) => {
    const node = nodes[i]
    return node && each.transform
      ? { ...each, transform: engine.doc.toVisibleTransform(each.transform, node) }
      : each
  })
  // put the needed components, styles and variables onto the message's internal page, so that they are pasted as hidden
  // assets
  copied.nodeChanges = copied.nodeChanges!.map((each, i) => {
    const node = nodes[i]
    const top = node && regions.has(node.parent!) ? node : null
    const change: NodeChange = top
      ? { ...withVisibleSize(top, each), ...hooks.fieldsWithoutParent(top) }
      : each
    if (top && hasSizeBoundToVariable(top)) change.size = constraintReferenceSize(engine.doc, top)
    // pinned measurements are stored on the page, which isn't copied, so add them to the first copied layer
    if (!i && measured.length) change.annotationMeasurements = measured
    if (change.publishedVersion && !file.isLibrary) change.publishedVersion = undefined
    const around = turned.size > 0 && turned.get(node?.parent!)
    if (around) return { ...change, transform: multiply(around, change.transform ?? IDENTITY_MATRIX) }
    const asset = assets[i - nodes.length]
    if (!asset || (asset.parent && inside.has(asset.parent))) return change
    // an asset that is copied without its component set, such as a deleted variant that instances still show, takes the
    // set's properties with it
    change.version = hooks.assetVersionOf(asset)
    const { componentPropDefs } = hooks.fieldsWithoutParent(asset) ?? {}
    if (componentPropDefs) Object.assign(change, { componentPropDefs, variantPropSpecs: undefined })
    return { ...change, parentIndex: { guid: INTERNAL_CANVAS_GUID, position: '!' } }
  })
  // keep the fields in the schema's order, or encoding would need a second pass
  return {
    ...copied,
    nodeChanges: addLinkUrls(file, copied.nodeChanges),
    pasteID: Math.floor(Math.random() * 2 ** 31),
    ...(file.key && { pasteFileKey: file.key }),
    pastePageId: page.guid,
    isCut: isCutting,
    clipboardSelectionRegions: [...regions].map(([parent, guids]) => {
      const { m02: x, m12: y } =
        parent.type === 'CANVAS' || turned.has(parent) ? IDENTITY_MATRIX : engine.doc.pageMatrix(parent)
      return {
        parent: parent.guid,
        nodes: guids,
        enclosingFrameOffset: { x, y },
        ...(isPartlyOutside(engine.doc, guids, parent) && { pasteIsPartiallyOutsideEnclosingFrame: true }),
      }
    }),
  }
}

/** A layer in a message from the clipboard. */
interface CopiedLayer {
  change: NodeChange
  key: string
  /** The id of its parent. */
  around: string
}

/** Adds copied layers to the document, with new ids. Returns the number of top-level layers. */
function pasteMessage(
  engine: EngineInstance,
  message: Message,
  { inPlace = false, pointed, into }: PasteOptions = {},
): number {
  if (message.type === 'STYLE' || engine.readOnly || engine.steps.open === 'gesture' || !engine.page) return 0
  const { pasteFileKey } = message
  const same = isKeyOfFile(engine.doc.file, pasteFileKey)
  const copied = (message.nodeChanges ?? []).flatMap((change): CopiedLayer | [] =>
    change.guid && change.phase !== 'REMOVED'
      ? { change, key: keyOf(change.guid), around: change.parentIndex ? keyOf(change.parentIndex.guid) : '' }
      : [],
  )
  const byKey = new Map(copied.map((each) => [each.key, each]))
  /** Whether a condition applies to a copied layer or one of its ancestors. */
  const lies = (layer: CopiedLayer | undefined, where: (up: CopiedLayer) => boolean): boolean => {
    let up = layer
    for (let depth = 0; up && depth < 1000; depth++) {
      if (where(up)) return true
      up = byKey.get(up.around)
    }
    return false
  }
  const internal = new Set(['0:2'])
  for (const { change, key } of copied) if (change.type === 'CANVAS' && change.internalOnly) internal.add(key)
  const isInternal = ({ around }: CopiedLayer) => internal.has(around)
  const offsets = new Map<string, Vector>()
  const listed: string[] = []
  for (const region of message.clipboardSelectionRegions ?? [])
    for (const guid of region.nodes ?? []) {
      listed.push(keyOf(guid))
      offsets.set(keyOf(guid), region.enclosingFrameOffset ?? { x: 0, y: 0 })
    }
  const isListed = ({ key }: CopiedLayer) => offsets.has(key)
  const layers: CopiedLayer[] = []
  const assets: NodeChange[] = []
  const met = new Set<string>()
  for (const each of copied) {
    if (!isLayer(each.change.type)) continue
    // the message contains the layers of a copied component twice if copied instances need the component too: first as
    // normal layers, then as part of the asset
    if (lies(each, isInternal) && (met.has(each.key) || !lies(each, isListed))) assets.push(each.change)
    else layers.push(each)
    met.add(each.key)
  }
  let tops = listed.filter((key) => byKey.has(key))
  // each region lists the layers of only one parent; if there are several parents, use the stacking order from the
  // message
  if (!tops.length || (message.clipboardSelectionRegions?.length ?? 0) > 1) {
    const order = new Map(layers.map(({ key }, i) => [key, i]))
    if (tops.length) tops.sort((a, b) => (order.get(a) ?? 0) - (order.get(b) ?? 0))
    else tops = layers.flatMap(({ key, around }) => (order.has(around) ? [] : key))
  }
  if (!tops.length) return 0

  const putIn = (write: Write) => {
    const { doc } = engine
    const sources = same ? tops.flatMap((key) => doc.node(key) ?? []) : []
    const last = lastPaste.get(engine)
    const again = last && last.id === message.pasteID ? last.keys.flatMap((key) => doc.node(key) ?? []) : []
    // on a board, posts are always pasted next to each other and never into a selected post
    const isPost = (key: string) => readSocialRecord(byKey.get(key)?.change.pluginData, 'post') !== null
    const board = engine.board.length > 0 && tops.every(isPost) ? engine.page : null
    const changes = tops.map((key) => byKey.get(key)!.change)
    const covered = inPlace ? [] : findCoveredScreen(engine, changes, message)
    const { parent, index } =
      prepareTargetInContainer(engine, into ?? board?.key) ??
      preparePasteTarget(engine, [...sources, ...again, ...covered])
    refuseInvalidNesting(engine, sources, parent)
    const others = same
      ? findComponentReplacements(engine, layers, tops, parent)
      : new Map<string, NodeChange>()
    const isOther = ({ key }: CopiedLayer) => others.has(key)
    const pasted = others.size ? layers.filter(({ around }) => !lies(byKey.get(around), isOther)) : layers
    const guids = new Map<string, GUID>()
    const elsewhere = same ? undefined : { file: pasteFileKey ?? '', isCut: !!message.isCut }
    const back =
      elsewhere &&
      hooks.findReturningComponents(
        doc,
        pasted.map(({ change }) => change),
        elsewhere,
      )
    for (const { change, key } of pasted) {
      if (others.has(key)) continue
      // a layer that was cut gets its old id again, so that references to it work
      const isBack = same && message.isCut && !doc.node(change.guid)
      guids.set(key, back?.get(key)?.guid ?? (isBack ? change.guid! : doc.newGuid()))
    }
    const instances = new Map([...others].map(([key, { guid }]) => [key, guid!]))
    if (assets.length) {
      const inAssets = new Map(guids)
      hooks.pasteAssets(write, assets, message, same, inAssets)
      for (const [key, guid] of inAssets) if (!guids.has(key)) guids.set(key, guid)
    }
    const places = allocatePositionKeys(doc, parent.nodes, index, tops.length)
    const taken = createRecordImporter(doc, message)
    const linked = createReferenceAdapter(doc, pasteFileKey, (id) => guids.has(id) || instances.has(id))
    const made: DocNode[] = []
    const copies = new Map<DocNode, NodeChange>()
    // reversed, so that the first entry wins if a layer is listed twice
    const topIndex = new Map(tops.map((key, i) => [key, i] as const).reverse())
    doc.batch(() => {
      for (const { change, key } of pasted) {
        const other = others.get(key)
        const { parentIndex, annotationMeasurements } = change
        const from = other ? { ...other, parentIndex, annotationMeasurements } : linked(taken(change))
        const rec = withStoredType(replaceIdsInCopy(from, guids, instances))
        if (rec.layerKey) rec.layerKey = undefined
        const before = back?.get(key)
        if (before) rec.publishedVersion = before.rec.publishedVersion
        const top = topIndex.get(key)
        if (top !== undefined) rec.parentIndex = { guid: parent.guid, position: places[top]! }
        const node = doc.putRecord(rec)
        copies.set(node, change)
        if (top !== undefined) made[top] = node
      }
    })
    for (const main of back?.values() ?? [])
      for (const left of [...main.nodes]) if (!copies.has(left)) write.remove(left)
    hooks.settleCopies(write, copies, elsewhere)
    const nodes = made.filter(Boolean)
    for (const node of nodes) rememberPastedSize(doc, node)
    for (const node of nodes) {
      const { annotationMeasurements: measured } = node.rec
      if (!measured) continue
      write.set(node, { annotationMeasurements: undefined })
      if (parent.page) addCopiedMeasurements(write, parent.page, measured)
    }
    // components from another file exist here only now, so check for circular nesting after adding them
    if (!same) refuseInvalidNesting(engine, nodes, parent)
    const space = parent.type === 'CANVAS' ? null : invert(doc.pageMatrix(parent))
    const onPage = new Map<DocNode, Matrix>(
      nodes.map((node, i) => {
        const offset = offsets.get(tops[i]!) ?? { x: 0, y: 0 }
        return [node, translateMatrix(node.transform, offset.x, offset.y)]
      }),
    )
    // pasting a component that was cut restores the original, so there is no other layer next to which to place it
    const pastedTops = new Set(nodes)
    const originals = sources.filter((node) => !pastedTops.has(node))
    const beside = inPlace ? null : findBoxToPasteBeside(engine, parent, nodes, [again, covered, originals])
    const by = inPlace
      ? { x: 0, y: 0 }
      : beside
        ? offsetBetween(beside, combinedBoxOf(onPage))
        : offsetIntoView(
            engine,
            onPage,
            parent,
            same || wasPartlyOutsideSameFrame(message, parent, doc.pageMatrix(parent)),
          )
    for (const [node, matrix] of onPage) {
      const placed = multiply(translation(by.x, by.y), matrix)
      write.set(node, { transform: space ? multiply(space, placed) : placed })
    }
    if (inPlace && pointed)
      // insert the layers in reverse order, because each one is inserted before the previous one
      for (const [node, matrix] of [...onPage].reverse())
        addToAutoLayout(engine, write, node, transformPoint(matrix, 0, 0))
    else if (inPlace)
      for (const [node, matrix] of onPage)
        addToAutoLayout(engine, write, node, transformPoint(matrix, node.size.x / 2, node.size.y / 2))
    else if (beside) moveToFreeSpaceAndReveal(engine, parent, nodes)
    // layers that are moved to the middle of the view go in front of everything, so that nothing covers them
    else if ((by.x || by.y) && parent.type === 'CANVAS')
      write.moveNodes(nodes, parent, Number.POSITIVE_INFINITY, { keepLocal: true })
    else if (same && parent === engine.page && !engine.selection.length && !into && !board)
      moveIntoSections(write, parent, nodes)
    for (const node of nodes) removeRedundantSize(write, node)
    // text from other applications has no colour, so choose a colour that is visible on the background
    if (message.pasteID == null)
      for (const node of nodes)
        if (node.type === 'TEXT' && !node.rec.fillPaints)
          write.set(node, {
            fillPaints: contrastingFillAt(engine, transformPoint(doc.pageMatrix(node), 0, 0), node),
          })
    const keys = nodes.map((node) => node.key)
    if (message.pasteID != null) lastPaste.set(engine, { id: message.pasteID, keys })
    if (parent.page === engine.page) engine.select(keys)
    return nodes.length
  }
  engine.leaveMode()
  try {
    return engine.steps.run('Paste', putIn)
  } catch (error) {
    if (!(error instanceof Refused)) throw error
    engine.emit({ type: 'REFUSED', ...error.refusal })
    return 0
  }
}

/**
 * Returns what to paste instead of copied components that this document still contains. That is an instance of the
 * component, or the component itself if it was cut and is only kept, hidden, because instances use it.
 */
function findComponentReplacements(
  { doc }: EngineInstance,
  layers: readonly CopiedLayer[],
  topLayerIds: readonly string[],
  parent: DocNode,
): Map<string, NodeChange> {
  const sets = new Set(layers.flatMap(({ change, key }) => (isComponentSet(change) ? key : [])))
  const topKeys = new Set(topLayerIds)
  const found = new Map<string, NodeChange>()
  for (const { change, around } of layers) {
    const { guid, transform } = change
    const main = isInstantiable(change) && doc.node(guid)
    if (!main || !main.page) continue
    const top = topKeys.has(main.key)
    // variants in a copied set are copied with it, not replaced by instances
    if (!top && sets.has(around)) continue
    if (main.rec.isSoftDeleted) found.set(main.key, { ...main.rec, isSoftDeleted: undefined, transform })
    const fields = !main.page.rec.internalOnly && hooks.instanceFieldsForCopy(main, top ? parent : null)
    if (fields) found.set(main.key, { ...fields, guid: doc.newGuid(), transform })
  }
  return found
}

/**
 * The layers that the last paste created. They are still selected, so pasting the same content again must not put it
 * inside them.
 */
const lastPaste = new WeakMap<EngineInstance, { id: number; keys: readonly string[] }>()

/**
 * Returns the insert position in front of all layers in a container. Returns null if the container doesn't exist any
 * more or can't contain layers.
 */
function prepareTargetInContainer(
  engine: EngineInstance,
  containerId: string | undefined,
): { parent: DocNode; index: number } | null {
  const layer = containerId ? engine.doc.layer(containerId) : null
  const parent = layer?.containingInstance
    ? hooks.getOrCreateSlotContent(engine, layer)
    : engine.doc.node(containerId)
  return parent?.page && canContainPasted(parent) ? { parent, index: parent.nodes.length } : null
}

function refuseInvalidNesting(engine: EngineInstance, nodes: readonly DocNode[], parent: DocNode) {
  const barred = hooks.nestingProblem(nodes, parent)
  if (barred === 'circular') engine.refuse({ code: barred, name: parent.get('name') })
  if (barred === 'too-deep') engine.refuse({ code: barred, n: MAX_NESTING })
}

/**
 * Returns where to insert pasted layers: in the selected container if exactly one is selected, else in front of the
 * selection, else on the page. `copiesAndOriginals` are the copied layers and the results of earlier pastes. They don't
 * count as a selected container: a frame is still selected after copying or pasting, and must not receive a copy of
 * itself.
 */
function preparePasteTarget(
  engine: EngineInstance,
  copiesAndOriginals: readonly DocNode[],
): { parent: DocNode; index: number } {
  const [first] = engine.selected
  const slot =
    first?.containingInstance && engine.selection.length === 1 && hooks.getOrCreateSlotContent(engine, first)
  if (slot) return { parent: slot, index: slot.nodes.length }
  const inSlot = prepareTargetInSlot(engine)
  if (inSlot) return inSlot
  const node = first && storedNodeOf(first)
  if (
    node &&
    !copiesAndOriginals.includes(node) &&
    engine.selection.length === 1 &&
    !isSizedByContent(node) &&
    canContainPasted(node)
  )
    return { parent: node, index: node.nodes.length }
  const parent = node?.parent && canContainPasted(node.parent) ? node.parent : engine.page!
  const selected = new Set(engine.selected.map(storedNodeOf))
  const isSelected = (each: DocNode) => selected.has(each)
  return {
    parent,
    index: node && parent === node.parent ? parent.nodes.findLastIndex(isSelected) + 1 : parent.nodes.length,
  }
}

/**
 * Returns the selected screen if the pasted screens would cover it completely. In that case they are placed next to it,
 * not inside.
 */
function findCoveredScreen(
  engine: EngineInstance,
  copies: readonly NodeChange[],
  { pastePageId, clipboardSelectionRegions: regions = [] }: Message,
): DocNode[] {
  const screen = engine.selection.length === 1 && engine.selected[0] && storedNodeOf(engine.selected[0])
  if (!screen || !isTopDesign(screen) || !isPlainFrame(screen) || !pastePageId) return []
  // a screen that hugs its content grows to make room for the pasted screens
  if (hugsContent(screen.rec as SizingNode, 'x') || hugsContent(screen.rec as SizingNode, 'y')) return []
  // only applies to screens that were copied from the page itself: a frame that filled another screen is probably meant
  // to fill this one too
  const wereScreens = regions.every(({ parent }) => parent && keyOf(parent) === keyOf(pastePageId))
  const { x, y } = screen.size
  const cover = (copy: NodeChange) => isPlainFrame(copy) && copy.size && copy.size.x >= x && copy.size.y >= y
  return wereScreens && copies.every(cover) ? [screen] : []
}

/**
 * Returns the insert position in front of a selected layer that is part of a slot's default content. This content first
 * becomes the instance's own, so that layers can be added. Returns null if no such layer is selected.
 */
function prepareTargetInSlot(engine: EngineInstance): { parent: DocNode; index: number } | null {
  const before = engine.selected
  const after = hooks.copySlotLayersForEditing(engine, before)
  const moved = new Set(after.filter((layer, i) => layer !== before[i] && !layer.containingInstance))
  const parent = [...moved][0]?.node.parent
  if (!parent || !canContainPasted(parent)) return null
  return { parent, index: parent.nodes.findLastIndex((node) => moved.has(node)) + 1 }
}

const canContainPasted = (parent: DocNode) =>
  canContainLayers(parent.type) &&
  !withAncestors(parent).some((up) => up.rec.locked || up.rec.sourceLibraryKey)

/**
 * Returns how far to move pasted layers from their original position. They stay if they are visible there, and
 * otherwise move to the centre of the view or container. If `allowPartlyVisible` is false, being partly visible isn't
 * enough.
 */
function offsetIntoView(
  engine: EngineInstance,
  layers: ReadonlyMap<DocNode, Matrix>,
  parent: DocNode,
  allowPartlyVisible: boolean,
): Vector {
  const box = combinedBoxOf(layers)
  const view = visiblePartOfPage(engine)
  const room = parent.type === 'CANVAS' ? view : boundingBoxOnPage(parent)
  const shows = allowPartlyVisible ? boxesOverlap : showsAsMuchAsFits
  if (shows(room, box) && (parent.type === 'CANVAS' || boxesOverlap(view, box))) return { x: 0, y: 0 }
  return {
    x: Math.round(room.x + room.width / 2 - box.x - box.width / 2),
    y: Math.round(room.y + room.height / 2 - box.y - box.height / 2),
  }
}

function isPartlyOutside(doc: Doc, guids: readonly GUID[], parent: DocNode): boolean {
  if (parent.type === 'CANVAS') return false
  const room = boundingBoxOnPage(parent)
  return guids.some((guid) => !boxContains(room, boundingBoxOnPage(doc.node(guid)!)))
}

/**
 * Whether the copied layers were partly outside a frame that had the same page position as `frame`. In that case,
 * `frame` is probably the same frame in a duplicate of the file, and the layers should stay partly outside it.
 */
function wasPartlyOutsideSameFrame(
  { clipboardSelectionRegions: regions, pastePageId }: Message,
  frame: DocNode,
  { m02: x, m12: y }: Matrix,
): boolean {
  if (frame.type === 'CANVAS' || !regions?.length || !pastePageId) return false
  const page = keyOf(pastePageId)
  return regions.every(
    ({ parent, enclosingFrameOffset: at, pasteIsPartiallyOutsideEnclosingFrame: reachedOut }) =>
      reachedOut && parent && keyOf(parent) !== page && at?.x === x && at.y === y,
  )
}

/**
 * Whether as much of a box as possible is visible. In each direction, either the whole box must be inside the view, or
 * the box must fill the view.
 */
function showsAsMuchAsFits(view: Box, box: Box): boolean {
  const across = { ...box, y: view.y, height: view.height }
  const down = { ...box, x: view.x, width: view.width }
  return [across, down].every((side) => boxContains(view, side) || boxContains(side, view))
}

const combinedBoxOf = (layers: ReadonlyMap<DocNode, Matrix>): Box =>
  [...layers].map(([{ size }, matrix]) => transformedBounds(matrix, 0, 0, size.x, size.y)).reduce(extendBox)

const offsetBetween = (to: Vector, from: Vector): Vector => ({ x: to.x - from.x, y: to.y - from.y })

/**
 * Returns the box next to which pasted screens or variants are placed. That is the box around the first candidate group
 * that is at least partly in view, such as the previous copies or the originals. Returns null for layers that are
 * pasted in place.
 */
function findBoxToPasteBeside(
  engine: EngineInstance,
  parent: DocNode,
  nodes: readonly DocNode[],
  candidateGroups: readonly (readonly DocNode[])[],
): Box | null {
  if (!shouldPlaceCopiesBeside(parent, nodes)) return null
  const view = visiblePartOfPage(engine)
  for (const layers of candidateGroups) {
    const boxes = layers.flatMap((layer) => {
      const shown = childContaining(parent, layer)
      return shown ? boundingBoxOnPage(shown) : []
    })
    if (boxes.some((box) => boxesOverlap(view, box))) return boxes.reduce(extendBox)
  }
  return null
}

/**
 * Returns the direct child of `parent` that contains a layer, or the layer itself if it is one. When a variant or a
 * frame in a section is pasted onto the page, that is the original's component set or section.
 */
function childContaining(parent: DocNode, layer: DocNode): DocNode | null {
  let up: DocNode | null = layer
  while (
    up?.parent &&
    up.parent !== parent &&
    (arrangesChildrenFreely(up.parent) || isComponentSet(up.parent))
  )
    up = up.parent
  return up?.parent === parent ? up : null
}

/** Moves pasted layers from the position of their originals to the next free space, and scrolls them into view. */
function moveToFreeSpaceAndReveal(engine: EngineInstance, parent: DocNode, nodes: readonly DocNode[]) {
  const step = offsetToFreeSpace(engine, parent, nodes)!
  for (const node of nodes)
    engine.steps.write!.set(node, { transform: translateMatrix(node.transform, step.x, step.y) })
  growToContain(engine.steps.write!, parent, nodes)
  scrollIntoView(engine, nodes.map((node) => boundingBoxOnPage(node)).reduce(extendBox))
}

const keyOf = ({ sessionID, localID }: GUID) => `${sessionID}:${localID}`
