/*
 * Answers the calls that load, export and change the document, and those that set the selection,
 * page, file and viewing mode. Loads go straight into `engine.doc` and then reset the engine, so
 * they are refused while a step is open. Edits by the user are checked first and then run inside
 * `engine.steps.run`, which hands them the `write` they use. Messages from outside arrive as
 * objects or bytes and meet in `applyMessageByOrigin`, where their origin decides the checks and
 * the path. Refusals are returned as a status, or as 0 or null by calls that answer with a value,
 * and some also leave a text in `engine.lastError`.
 */
import {
  DecodeError,
  decodeMessage,
  encodeMessage,
  FIELDS_WITHOUT_EFFECT_ON_GROUPS,
  guidKey,
  type Message,
  messageToStoredForm,
  type NodeChange,
} from '../../src/shared/schema/index.ts'
import { moveIntoSections } from '../commands/free-space.ts'
import { removeEmptyGroups } from '../commands/structure.ts'
import { indexesInWriteOrder } from '../commands/write-order.ts'
import { transferInteractionsAndBindings } from '../components/replace-layer.ts'
import {
  canMoveInto,
  canMoveIntoSlot,
  isLibraryCopy,
  isPositionedByComponent,
  withAncestors,
  withoutDescendants,
} from '../doc/layer-tree.ts'
import {
  applyMessage,
  collectSubtree,
  createMessageFromNodes,
  createsParentCycle,
  hasInvalidParent,
  loadFromBytes,
  loadMessage,
} from '../doc/message.ts'
import type { DocNode } from '../doc/node.ts'
import { InvalidValueError, toValidFields } from '../doc/record-values.ts'
import {
  type ChangeKind,
  type DocumentState,
  E_BUSY,
  E_INVALID,
  E_NOT_FOUND,
  E_READONLY,
  type LoadOptions,
  OK,
  type Status,
} from '../engine.ts'
import { hooks } from '../hooks.ts'
import { DEFAULT_VIEW, type EngineInstance } from '../instance.ts'
import type { Layer } from '../layer.ts'
import {
  applyPositionFields,
  positionFieldsForReplacement,
  positionFieldsInFrontOf,
} from '../layout/position-fields.ts'
import { sortByPaintOrder } from '../scene/page-scenes.ts'
import { DEV_FIELDS } from '../steps/dev-fields.ts'
import { forEachPathShape } from '../steps/unused-path-shapes.ts'
import type { Write } from '../steps/write.ts'
import { addStoredGlyphs, allStoredGlyphs } from '../text/stored-glyphs.ts'
import type { CallTable } from './run-call.ts'

export const writeCalls = {
  setProps: (engine, layerIds, fields, options) =>
    writeFieldsToLayers(engine, [{ refs: layerIds, fields }], options),
  setEach: (engine, writes) => writeFieldsToLayers(engine, writes),

  applyChanges(engine, message, origin) {
    try {
      for (const node of message.nodeChanges ?? []) {
        // `phase` and `clearedFields` describe the change and are not values of the layer, so they
        // are left out of the check.
        const { phase, clearedFields, guid, ...fields } = node
        // Called only for the error it throws; its result is dropped. As this loop ends before
        // anything is applied, one invalid value leaves the document untouched.
        toValidFields({ ...fields, guid })
      }
      return applyMessageByOrigin(engine, messageToStoredForm(message), origin)
    } catch (error) {
      if (error instanceof InvalidValueError) return failWithMessage(engine, E_INVALID, error.message)
      throw error
    }
  },
  applyChangesKiwi(engine, bytes, origin) {
    const message = tryDecodeMessage(engine, bytes)
    return message ? applyMessageByOrigin(engine, message, origin) : E_INVALID
  },

  load: (engine, message) => loadDocument(engine, messageToStoredForm(message)),
  loadKiwi(engine, bytesOrMessage, options) {
    if (!(bytesOrMessage instanceof Uint8Array)) return loadDocument(engine, bytesOrMessage, options)
    // `loadFromBytes` works on the document directly, so the check that `loadDocument` makes would
    // come too late.
    if (engine.steps.open) return E_BUSY
    if (loadFromBytes(engine.doc, bytesOrMessage)) {
      engine.resetAfterLoad(options?.page ?? null, options?.again)
      return OK
    }
    // Bytes that `loadFromBytes` doesn't accept are decoded as a whole message. If that fails too,
    // `lastError` already holds the reason.
    const message = tryDecodeMessage(engine, bytesOrMessage)
    return message ? loadDocument(engine, message, options) : E_INVALID
  },

  takeMoment: (engine) => withoutPrototypeChanges(engine, () => captureState(engine)),
  loadMoment(engine, documentState, options) {
    if (engine.steps.open) return E_BUSY
    loadState(engine, documentState, options?.page ?? null)
    return OK
  },

  encodeDocumentKiwi: (engine, options) =>
    withoutPrototypeChanges(engine, () => encodeMessage(engine.encode(options))),
  encodePageKiwi(engine, pageId) {
    // Without an id, the current page is exported. An id that isn't found gives null and doesn't
    // fall back to the current page.
    const node = pageId === undefined ? engine.page : engine.doc.node(pageId)
    if (!node) return null
    return withoutPrototypeChanges(engine, () =>
      encodeMessage(createMessageFromNodes(engine.doc, nodesNeededForPage(node))),
    )
  },

  // Answers how many layers were moved; 0 means that nothing was changed. Ids that aren't found,
  // layers placed by their component and layers that the target can't hold are left out, and the
  // rest still move.
  moveNodes(engine, layerIds, parentId, index, options) {
    const asked = engine.doc.layer(parentId)
    if (!asked || engine.readOnly || engine.steps.open === 'gesture') return 0
    // layers can only be added to an instance through its slots
    const slot = asked.containingInstance && asked.get('isSlot') ? asked : null
    if (asked.containingInstance && !slot) return 0
    const nodes = layerIds
      .flatMap((ref) => engine.doc.node(ref) ?? [])
      .filter((node) => !isPositionedByComponent(node))
    const free = nodes.filter((node) =>
      slot ? canMoveIntoSlot(node, slot) : canMoveInto(node, asked as DocNode),
    )
    if (!free.length) return 0
    // keep the order of the layers on the page, regardless of the order of `layerIds`
    const movable = sortByPaintOrder(engine, free)
    const { inPlaceOf, inFrontOf } = options ?? {}
    const [replaced, covered] = [engine.doc.node(inPlaceOf), engine.doc.node(inFrontOf)]
    // `inPlaceOf` wins if both options are given. The fields are read before the step starts,
    // while the layer they come from is still where it was.
    const standing = replaced
      ? positionFieldsForReplacement([replaced])
      : covered && positionFieldsInFrontOf(covered)
    engine.steps.run('Move', (write) => {
      // The slot's content may be created here, so this has to happen inside the step for it to
      // belong to the same 'Move'.
      const target = (slot ? hooks.getOrCreateSlotContent(engine, slot) : asked) as DocNode | null
      if (!target) return
      // `index` doesn't count the moved layers and hidden pages, so convert it to an index among all children
      const moving = new Set(movable)
      const others = target.nodes.filter((node) => !moving.has(node))
      let at = index
      if (target === engine.doc.root) {
        const listed = engine.doc.pages.filter((page) => !moving.has(page))
        const next = listed[index]
        const last = listed.at(-1)
        // For children A, H, B, C with H hidden, moving C to index 1 gives the listed pages A, B.
        // The page at 1 is B, which is at 2 in A, H, B, so `at` is 2. An index past the end lands
        // right after the last listed page.
        at = next ? others.indexOf(next) : last ? others.indexOf(last) + 1 : 0
      }
      // The old parents must be noted before the move, since `parent` gives the new one
      // afterwards. They are needed to remove groups that the move has emptied.
      const left = movable.flatMap((node) => node.parent ?? [])
      if (standing) for (const node of movable) applyPositionFields(write, node, standing)
      write.moveNodes(movable, target, at, options)
      if (options?.joinSections) moveIntoSections(write, target, movable)
      // Only the first moved layer takes over from the replaced one, even if several layers move.
      if (replaced) transferInteractionsAndBindings(engine, replaced, movable[0]!)
      removeEmptyGroups(write, left)
    })
    return movable.length
  },

  slotContent(engine, slotId) {
    const slot = engine.doc.layer(slotId)
    if (!slot?.containingInstance || engine.readOnly || engine.steps.open === 'gesture') return null
    // Asking for the content can create it, which is why this runs as a step and is refused in
    // read-only mode.
    return engine.steps.run('Edit', () => hooks.getOrCreateSlotContent(engine, slot))?.key ?? null
  },

  setSelection: (engine, layerIds) => engine.selectAsUser(layerIds),
  // The first id is the hovered layer and the others are passed separately. An empty list clears
  // the hovered layer.
  setHover: (engine, layerIds) => engine.setHover(layerIds[0] ?? null, layerIds.slice(1)),
  setCurrentPage(engine, pageId) {
    const node = engine.doc.node(pageId)
    if (!node || node.type !== 'CANVAS' || node.page !== node) return E_NOT_FOUND
    if (engine.steps.open === 'gesture') return E_BUSY
    engine.showPage(node)
    return OK
  },
  setSessionID(engine, sessionID) {
    engine.doc.sessionID = sessionID
  },
  setFileKey(engine, key, { isLibrary = true, address = key, others = [] } = {}) {
    engine.doc.file = { key, address, others, isLibrary }
  },
  setViewerMode(engine, isViewer, { devEdits = false, inspect = false } = {}) {
    // Must be read before `viewer` changes, so that input is cancelled only on the switch to
    // strictly read-only and not on later calls that keep it.
    const wasViewing = engine.isStrictlyReadOnly
    engine.viewer = isViewer ? { devEdits, inspect } : null
    // the user may lose the right to edit in the middle of a drag
    if (engine.isStrictlyReadOnly && !wasViewing) engine.cancelUserInput()
    engine.redraw()
  },
  setTheme(engine, theme) {
    if (engine.theme === theme) return
    engine.theme = theme
    // cached pixels contain the page colour, which can depend on the theme
    engine.canvas?.discardCachedPixels()
    engine.redraw()
  },
  setViewOptions(engine, options) {
    // options that default to true are only turned off by an explicit `false`
    const view: Record<string, unknown> = {}
    // Going through the defaults ignores unknown names. It also means that an omitted option
    // returns to its default instead of keeping its current value.
    for (const name in DEFAULT_VIEW) {
      const given = options[name as keyof typeof options]
      const usual = DEFAULT_VIEW[name as keyof typeof DEFAULT_VIEW]
      // `pixelPreview` keeps the value it is given, with 0 if there is none, while the other
      // options become booleans.
      view[name] = name === 'pixelPreview' ? (given ?? 0) : usual ? given !== false : !!given
    }
    engine.setViewOptions(view as typeof engine.view)
  },
} satisfies CallTable

interface FieldWrite {
  refs: readonly string[]
  fields: Record<string, unknown>
}

/**
 * Shared by `setProps` and `setEach`. All checks come before the step starts, so a write refused
 * by one of them changes nothing. After that, layers can be refused one by one.
 */
function writeFieldsToLayers(
  engine: EngineInstance,
  writes: readonly FieldWrite[],
  options?: { keepChildren?: boolean },
): Status {
  // Runs parallel to `given`: the same index stands for one layer and its fields. A layer named in
  // two writes appears twice.
  const layers: Layer[] = []
  /** The fields to write to each of `layers`. */
  const given: Partial<NodeChange>[] = []
  try {
    for (const { refs, fields } of writes) {
      const checked = toValidFields(fields)
      for (const ref of refs) {
        const layer = engine.doc.layer(ref)
        if (!layer) continue
        layers.push(layer)
        const { type, rec } = layer.node
        // A frame with `resizeToFit` is a group, so it gets a reduced copy of the fields. Other
        // layers of the same write share the `checked` object.
        given.push(rec.resizeToFit && type === 'FRAME' ? withoutFrameOnlyFields(checked) : checked)
      }
    }
  } catch (error) {
    if (error instanceof InvalidValueError) return failWithMessage(engine, E_INVALID, error.message)
    throw error
  }
  // Unknown ids are skipped above, so this is the answer only if none of them was found.
  if (!layers.length) return E_NOT_FOUND
  if (engine.readOnly) {
    // In read-only mode, a single field outside `DEV_FIELDS` refuses the whole call, even if the
    // others are allowed.
    const allowed = writes.every(({ fields }) => Object.keys(fields).every((field) => DEV_FIELDS.has(field)))
    if (!engine.canWriteAnnotations || !allowed) return E_READONLY
  }
  // One library copy among the layers is enough to refuse the write for the others too.
  if (layers.some(isLibraryCopy)) return E_READONLY
  if (engine.steps.open === 'gesture') return E_BUSY
  if (writes.some(({ fields }) => fields.parentIndex)) {
    // The moves are checked together, because two that are harmless alone can form a cycle: A into
    // B and B into A.
    const moves = layers.map(({ node }, i) => ({ guid: node.guid, parentIndex: given[i]!.parentIndex }))
    if (createsParentCycle(engine.doc, moves))
      return failWithMessage(engine, E_INVALID, 'a layer would lie in itself')
  }
  let written = false
  let refused: Status = OK
  const write = (into: Write) => {
    // Yields indexes and not layers, so that the fields in `given` still match once the order has
    // changed.
    for (const i of indexesInWriteOrder(engine, layers)) {
      const answer = into.setVisibleFields(layers[i]!, given[i]!, options)
      if (answer === OK) written = true
      else refused = answer
    }
  }
  engine.asShown(() => engine.steps.run('Edit', write))
  // One successful layer makes the call OK. If two of three are refused, the answer is still OK;
  // if all three are, it is the status of the last one refused.
  return written ? OK : refused
}

/**
 * Returns a copy without the fields that have no effect on a group, such as fills. If the write also turns the group
 * into a frame, all fields are kept.
 */
function withoutFrameOnlyFields(fields: Partial<NodeChange>): Partial<NodeChange> {
  if ('resizeToFit' in fields) return fields
  // The fields are shared by the layers of a write, so deleting from them directly would also take
  // fills from layers that aren't groups.
  const held = { ...fields }
  for (const field of FIELDS_WITHOUT_EFFECT_ON_GROUPS) if (held[field] !== undefined) delete held[field]
  return held
}

/**
 * Null means that the bytes couldn't be decoded and that `lastError` is set, so callers only have
 * to return `E_INVALID`.
 */
function tryDecodeMessage(engine: EngineInstance, bytes: Uint8Array): Message | null {
  try {
    return decodeMessage(bytes)
  } catch (error) {
    if (!(error instanceof DecodeError) && !(error instanceof Error)) throw error
    failWithMessage(engine, E_INVALID, (error as Error).message)
    return null
  }
}

function failWithMessage(engine: EngineInstance, status: Status, text: string): Status {
  engine.lastError = text
  return status
}

/**
 * The engine is reset only after the message is in the document, because the page to show is one
 * of the new document. Options may be omitted, which passes null as the page.
 */
export function loadDocument(
  engine: EngineInstance,
  message: Message,
  { page, again }: LoadOptions = {},
): Status {
  if (engine.steps.open) return E_BUSY
  loadMessage(engine.doc, message)
  engine.resetAfterLoad(page ?? null, again)
  return OK
}

/** Exports the document without the changes that a running prototype has made to it. */
const withoutPrototypeChanges = <T>(engine: EngineInstance, encode: () => T): T =>
  engine.player ? engine.player.withoutPrototypeChanges(encode) : encode()

/**
 * Returns all nodes that a page needs to look the same in a separate file. Components from other pages are included,
 * but not those pages themselves.
 */
function nodesNeededForPage(page: DocNode): DocNode[] {
  const { doc } = page
  const kept = new Set<DocNode>(doc.root ? [doc.root] : [])
  collectSubtree(page, kept)
  // Has to be asked before the internal page is added. Otherwise it would also collect what the
  // components there need, and not just what this page needs.
  const needed = hooks.assetsNeededBy(doc, [...kept])
  if (doc.internalPage) collectSubtree(doc.internalPage, kept)
  for (const node of needed) kept.add(node)
  return [...kept]
}

function captureState({ doc }: EngineInstance): DocumentState {
  // paths that were restored by undo are stored as differences from later shapes, so decode them before capturing the
  // state
  if (doc.blobs.hasDifferences)
    for (const rec of doc.recordsInMemory()) forEachPathShape(rec, (shape) => void doc.blob(shape))
  // Stored glyphs aren't part of the document's own state, so they travel as `letters`.
  // `loadState` adds them back.
  return { ...doc.captureState(), letters: allStoredGlyphs(doc) }
}

function loadState(engine: EngineInstance, state: DocumentState, pageId: string | null) {
  engine.doc.loadState(state)
  addStoredGlyphs(engine.doc, state.letters)
  engine.resetAfterLoad(pageId)
}

/**
 * Loads one page of a document that is open in another engine, with the assets that it uses. Both engines share the
 * same values, so nothing is copied.
 */
export function loadPageFrom(engine: EngineInstance, sourceEngine: EngineInstance, pageId: string): Status {
  const source = sourceEngine.doc.node(pageId)
  if (!source) return E_NOT_FOUND
  if (engine.steps.open) return E_BUSY
  const moment = captureState(sourceEngine)
  // if all records are in memory, load only the records that the page needs; otherwise both engines read from the same
  // opened file
  const records = moment.opened ? moment.records : nodesNeededForPage(source).map(({ rec }) => rec)
  // The captured state is kept except for its records, which may be fewer than in the source
  // document.
  loadState(engine, { ...moment, records }, pageId)
  return OK
}

/**
 * The origin decides how a message enters the document. 'load' applies it without a step, 'peer'
 * and 'remote' go through the handling of remote changes, and 'system' and 'restore' run as steps
 * of their own. What remains runs as an 'Edit', with extra checks for 'user'.
 */
function applyMessageByOrigin(engine: EngineInstance, message: Message, origin: ChangeKind): Status {
  if (origin === 'load') {
    if (engine.steps.open) return E_BUSY
    applyMessage(engine.doc, message)
    return OK
  }
  if (origin === 'peer' || origin === 'remote') {
    if (engine.steps.open) return E_BUSY
    const apply = () => {
      // Needs the document as it was before the message, so it comes right before `applyMessage`.
      // `handleRemoteMessage` is its counterpart once the message is applied.
      engine.steps.prepareForRemoteMessage(message)
      applyMessage(engine.doc, message, { removed: engine.steps.removed })
    }
    // While a prototype is running, the player makes the change itself, as the document also holds
    // the prototype's own changes at that time.
    if (engine.player) engine.player.applyRemoteChange(apply)
    else apply()
    engine.steps.handleRemoteMessage(message)
    engine.peerChanged(message)
    engine.steps.tidy()
    hooks.joinConcurrentSlotContents(engine)
    return OK
  }
  if (origin === 'system') {
    if (engine.steps.open) return E_BUSY
    if (engine.readOnly) return E_READONLY
    engine.steps.run('', () => applyMessage(engine.doc, message), 'system')
    return OK
  }
  // From here on, only an open gesture blocks the message; other open steps don't.
  if (engine.steps.open === 'gesture') return E_BUSY
  if (origin === 'user' && engine.readOnly) return E_READONLY
  if (origin === 'user' && createsParentCycle(engine.doc, message.nodeChanges ?? []))
    return failWithMessage(engine, E_INVALID, 'a layer would lie in itself')
  if (origin === 'user' && hasInvalidParent(engine.doc, message.nodeChanges ?? []))
    return failWithMessage(engine, E_INVALID, 'a layer would lie in one that holds none')
  if (origin === 'restore') {
    engine.steps.run('Restore version', () => applyMessage(engine.doc, message))
    return OK
  }
  if (changesLibraryCopy(engine, message)) return E_READONLY
  engine.steps.run('Edit', (write) => {
    // The order matters: components in use are hidden first, and the parents are then read from
    // the deletions that remain, while the removed layers still have parents. Groups can only be
    // checked for emptiness after the message is applied.
    const spared = softDeleteInsteadOfRemoving(write, message)
    const left = parentsOfRemoved(engine, spared)
    applyMessage(engine.doc, withStoredTransforms(engine, spared), { whole: true })
    removeEmptyGroups(write, left)
  })
  return OK
}

/**
 * Converts the positions of layers in groups to stored positions. The user interface uses visible positions, while
 * stored ones are relative to the group's original origin. The two differ once the group's content has moved.
 */
function withStoredTransforms({ doc }: EngineInstance, message: Message): Message {
  const nodeChanges = message.nodeChanges?.map((change) => {
    const { guid, transform, parentIndex } = change
    const node = transform ? doc.node(guid) : null
    // A change that also moves the layer is converted for its new parent, not its current one. If
    // that parent isn't in the document yet, for example because the same message creates it, the
    // change stays as it is.
    const parent = transform && parentIndex ? doc.node(parentIndex.guid) : node?.parent
    if (!transform || !parent) return change
    // The conversion depends on the parent's layout, so pending layout has to be finished first.
    doc.completePendingLayout(parent)
    return { ...change, transform: doc.toRecordedTransform(transform, node, parent, true) }
  })
  return { ...message, nodeChanges }
}

const parentsOfRemoved = ({ doc }: EngineInstance, { nodeChanges = [] }: Message): DocNode[] =>
  nodeChanges.flatMap(({ guid, phase }) => (phase === 'REMOVED' && guid && doc.node(guid)?.parent) || [])

/**
 * Looks at both the changed layer and its new parent, so adding a layer to a library copy counts
 * as changing it.
 */
const changesLibraryCopy = ({ doc }: EngineInstance, { nodeChanges = [] }: Message) =>
  nodeChanges.some(({ guid, parentIndex }) =>
    [guid, parentIndex?.guid].some((each) => {
      const node = each && doc.node(each)
      return !!node && isLibraryCopy(node)
    }),
  )

/**
 * Returns the message without deletions of components that instances still use. Hides these components instead, as the
 * Delete command does.
 */
function softDeleteInsteadOfRemoving(write: Write, message: Message): Message {
  const { doc } = write
  const changes = message.nodeChanges ?? []
  // A layer that the same message also creates is being replaced, not deleted, so its removal must
  // not lead to hiding it.
  const made = new Set(
    changes.flatMap(({ guid, phase }) => (guid && phase === 'CREATED' ? guidKey(guid) : [])),
  )
  const going = changes.flatMap(({ guid, phase }) => {
    const node = phase === 'REMOVED' && guid && !made.has(guidKey(guid)) ? doc.node(guid) : null
    return node ?? []
  })
  // Only the topmost deleted layers are passed on, as their descendants go with them.
  const kept = going.length ? hooks.hideUsedComponents(write, withoutDescendants(going)) : null
  if (!kept?.size) return message
  // Deletions below a kept component are dropped as well. If component C and its child T are both
  // deleted but C is still used, T must stay too, or the hidden C would lose its content.
  const spared = new Set(
    going.filter((node) => withAncestors(node).some((up) => kept.has(up))).map(({ key }) => key),
  )
  return {
    ...message,
    nodeChanges: changes.filter(({ guid, phase }) => phase !== 'REMOVED' || !spared.has(guidKey(guid!))),
  }
}
