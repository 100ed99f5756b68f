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
  setProps: (it, refs, fields, options) => writeFieldsToLayers(it, [{ refs, fields }], options),
  setEach: (it, writes) => writeFieldsToLayers(it, writes),

  applyChanges(it, message, kind) {
    try {
      for (const node of message.nodeChanges ?? []) {
        const { phase, clearedFields, guid, ...fields } = node
        toValidFields({ ...fields, guid })
      }
      return applyMessageByOrigin(it, messageToStoredForm(message), kind)
    } catch (error) {
      if (error instanceof InvalidValueError) return failWithMessage(it, E_INVALID, error.message)
      throw error
    }
  },
  applyChangesKiwi(it, bytes, kind) {
    const message = tryDecodeMessage(it, bytes)
    return message ? applyMessageByOrigin(it, message, kind) : E_INVALID
  },

  load: (it, message) => loadDocument(it, messageToStoredForm(message)),
  loadKiwi(it, document, options) {
    if (!(document instanceof Uint8Array)) return loadDocument(it, document, options)
    if (it.steps.open) return E_BUSY
    if (loadFromBytes(it.doc, document)) {
      it.resetAfterLoad(options?.page ?? null, options?.again)
      return OK
    }
    const message = tryDecodeMessage(it, document)
    return message ? loadDocument(it, message, options) : E_INVALID
  },

  takeMoment: (it) => withoutPrototypeChanges(it, () => captureState(it)),
  loadMoment(it, moment, options) {
    if (it.steps.open) return E_BUSY
    loadState(it, moment, options?.page ?? null)
    return OK
  },

  encodeDocumentKiwi: (it, options) => withoutPrototypeChanges(it, () => encodeMessage(it.encode(options))),
  encodePageKiwi(it, page) {
    const node = page === undefined ? it.page : it.doc.node(page)
    if (!node) return null
    return withoutPrototypeChanges(it, () =>
      encodeMessage(createMessageFromNodes(it.doc, nodesNeededForPage(node))),
    )
  },

  moveNodes(it, refs, parent, index, options) {
    const asked = it.doc.layer(parent)
    if (!asked || it.readOnly || it.steps.open === 'gesture') return 0
    // layers can only be added to an instance through its slots
    const slot = asked.holder && asked.get('isSlot') ? asked : null
    if (asked.holder && !slot) return 0
    const nodes = refs
      .flatMap((ref) => it.doc.node(ref) ?? [])
      .filter((node) => !isPositionedByComponent(node))
    const free = nodes.filter((node) =>
      slot ? canMoveIntoSlot(node, slot) : canMoveInto(node, asked as DocNode),
    )
    if (!free.length) return 0
    // keep the order of the layers on the page, regardless of the order of `refs`
    const movable = sortByPaintOrder(it, free)
    const { inPlaceOf, inFrontOf } = options ?? {}
    const [replaced, covered] = [it.doc.node(inPlaceOf), it.doc.node(inFrontOf)]
    const standing = replaced
      ? positionFieldsForReplacement([replaced])
      : covered && positionFieldsInFrontOf(covered)
    it.steps.run('Move', (write) => {
      const target = (slot ? hooks.getOrCreateSlotContent(it, slot) : asked) as DocNode | null
      if (!target) return
      // `index` ignores the moved layers themselves, and hidden pages
      const moving = new Set(movable)
      const others = target.nodes.filter((node) => !moving.has(node))
      let at = index
      if (target === it.doc.root) {
        const listed = it.doc.pages.filter((page) => !moving.has(page))
        const next = listed[index]
        const last = listed.at(-1)
        at = next ? others.indexOf(next) : last ? others.indexOf(last) + 1 : 0
      }
      const left = movable.flatMap((node) => node.parent ?? [])
      if (standing) for (const node of movable) applyPositionFields(write, node, standing)
      write.moveNodes(movable, target, at, options)
      if (options?.joinSections) moveIntoSections(write, target, movable)
      if (replaced) transferInteractionsAndBindings(it, replaced, movable[0]!)
      removeEmptyGroups(write, left)
    })
    return movable.length
  },

  slotContent(it, ref) {
    const slot = it.doc.layer(ref)
    if (!slot?.holder || it.readOnly || it.steps.open === 'gesture') return null
    return it.steps.run('Edit', () => hooks.getOrCreateSlotContent(it, slot))?.key ?? null
  },

  setSelection: (it, refs) => it.selectAsUser(refs),
  setHover: (it, refs) => it.setHover(refs[0] ?? null, refs.slice(1)),
  setCurrentPage(it, page) {
    const node = it.doc.node(page)
    if (!node || node.type !== 'CANVAS' || node.page !== node) return E_NOT_FOUND
    if (it.steps.open === 'gesture') return E_BUSY
    it.showPage(node)
    return OK
  },
  setSessionID(it, sessionID) {
    it.doc.sessionID = sessionID
  },
  setFileKey(it, key, { isLibrary = true, address = key, others = [] } = {}) {
    it.doc.file = { key, address, others, isLibrary }
  },
  setViewerMode(it, on, { devEdits = false, inspect = false } = {}) {
    const wasViewing = it.isStrictlyReadOnly
    it.viewer = on ? { devEdits, inspect } : null
    // the user may lose the right to edit in the middle of a drag
    if (it.isStrictlyReadOnly && !wasViewing) it.cancelUserInput()
    it.redraw()
  },
  setTheme(it, theme) {
    if (it.theme === theme) return
    it.theme = theme
    // cached pixels contain the page colour, which can depend on the theme
    it.canvas?.discardCachedPixels()
    it.redraw()
  },
  setViewOptions(it, options) {
    // options that default to true are only turned off by an explicit `false`
    const view: Record<string, unknown> = {}
    for (const name in DEFAULT_VIEW) {
      const given = options[name as keyof typeof options]
      const usual = DEFAULT_VIEW[name as keyof typeof DEFAULT_VIEW]
      view[name] = name === 'pixelPreview' ? (given ?? 0) : usual ? given !== false : !!given
    }
    it.setViewOptions(view as typeof it.view)
  },
} satisfies CallTable

interface FieldWrite {
  refs: readonly string[]
  fields: Record<string, unknown>
}

function writeFieldsToLayers(
  it: EngineInstance,
  writes: readonly FieldWrite[],
  options?: { keepChildren?: boolean },
): Status {
  const layers: Layer[] = []
  /** The fields to write to each of `layers`. */
  const given: Partial<NodeChange>[] = []
  try {
    for (const { refs, fields } of writes) {
      const checked = toValidFields(fields)
      for (const ref of refs) {
        const layer = it.doc.layer(ref)
        if (!layer) continue
        layers.push(layer)
        const { type, rec } = layer.node
        given.push(rec.resizeToFit && type === 'FRAME' ? withoutFrameOnlyFields(checked) : checked)
      }
    }
  } catch (error) {
    if (error instanceof InvalidValueError) return failWithMessage(it, E_INVALID, error.message)
    throw error
  }
  if (!layers.length) return E_NOT_FOUND
  if (it.readOnly) {
    const allowed = writes.every(({ fields }) => Object.keys(fields).every((field) => DEV_FIELDS.has(field)))
    if (!it.canWriteAnnotations || !allowed) return E_READONLY
  }
  if (layers.some(isLibraryCopy)) return E_READONLY
  if (it.steps.open === 'gesture') return E_BUSY
  if (writes.some(({ fields }) => fields.parentIndex)) {
    const moves = layers.map(({ node }, i) => ({ guid: node.guid, parentIndex: given[i]!.parentIndex }))
    if (createsParentCycle(it.doc, moves))
      return failWithMessage(it, E_INVALID, 'a layer would lie in itself')
  }
  let written = false
  let refused: Status = OK
  const write = (into: Write) => {
    for (const i of indexesInWriteOrder(it, layers)) {
      const answer = into.setVisibleFields(layers[i]!, given[i]!, options)
      if (answer === OK) written = true
      else refused = answer
    }
  }
  it.asShown(() => it.steps.run('Edit', write))
  return written ? OK : refused
}

/**
 * Returns the fields without those that a group can't show, such as fills. If the write also turns the group into a
 * frame, all fields are kept.
 */
function withoutFrameOnlyFields(fields: Partial<NodeChange>): Partial<NodeChange> {
  if ('resizeToFit' in fields) return fields
  const held = { ...fields }
  for (const field of FIELDS_WITHOUT_EFFECT_ON_GROUPS) if (held[field] !== undefined) delete held[field]
  return held
}

function tryDecodeMessage(it: EngineInstance, bytes: Uint8Array): Message | null {
  try {
    return decodeMessage(bytes)
  } catch (error) {
    if (!(error instanceof DecodeError) && !(error instanceof Error)) throw error
    failWithMessage(it, E_INVALID, (error as Error).message)
    return null
  }
}

function failWithMessage(it: EngineInstance, status: Status, text: string): Status {
  it.lastError = text
  return status
}

export function loadDocument(
  it: EngineInstance,
  message: Message,
  { page, again }: LoadOptions = {},
): Status {
  if (it.steps.open) return E_BUSY
  loadMessage(it.doc, message)
  it.resetAfterLoad(page ?? null, again)
  return OK
}

/** Runs an export of the document without the changes that a running prototype made to it. */
const withoutPrototypeChanges = <T>(it: EngineInstance, encode: () => T): T =>
  it.player ? it.player.withoutPrototypeChanges(encode) : encode()

/**
 * Returns a page with everything that it needs to look the same alone. Components from other pages are included without
 * their page.
 */
function nodesNeededForPage(page: DocNode): DocNode[] {
  const { doc } = page
  const kept = new Set<DocNode>(doc.root ? [doc.root] : [])
  collectSubtree(page, kept)
  const needed = hooks.assetsNeededBy(doc, [...kept])
  if (doc.internalPage) collectSubtree(doc.internalPage, kept)
  for (const node of needed) kept.add(node)
  return [...kept]
}

function captureState({ doc }: EngineInstance): DocumentState {
  // decode the shapes of paths that undo has restored now, as they are stored as differences to later shapes
  if (doc.blobs.hasDifferences)
    for (const rec of doc.recordsInMemory()) forEachPathShape(rec, (shape) => void doc.blob(shape))
  return { ...doc.captureState(), letters: allStoredGlyphs(doc) }
}

function loadState(it: EngineInstance, state: DocumentState, page: string | null) {
  it.doc.loadState(state)
  addStoredGlyphs(it.doc, state.letters)
  it.resetAfterLoad(page)
}

/**
 * Loads one page of another open document, with the assets that all pages share. Values are shared between both
 * engines, not copied.
 */
export function loadPageFrom(it: EngineInstance, sourceEngine: EngineInstance, page: string): Status {
  const source = sourceEngine.doc.node(page)
  if (!source) return E_NOT_FOUND
  if (it.steps.open) return E_BUSY
  const moment = captureState(sourceEngine)
  // a page's records are enough if they are in memory; otherwise both engines read from the same opened file
  const records = moment.opened ? moment.records : nodesNeededForPage(source).map(({ rec }) => rec)
  loadState(it, { ...moment, records }, page)
  return OK
}

function applyMessageByOrigin(it: EngineInstance, message: Message, origin: ChangeKind): Status {
  if (origin === 'load') {
    if (it.steps.open) return E_BUSY
    applyMessage(it.doc, message)
    return OK
  }
  if (origin === 'peer' || origin === 'remote') {
    if (it.steps.open) return E_BUSY
    const apply = () => {
      it.steps.meet(message)
      applyMessage(it.doc, message, { removed: it.steps.removed })
    }
    if (it.player) it.player.applyRemoteChange(apply)
    else apply()
    it.steps.handleRemoteMessage(message)
    it.peerChanged(message)
    it.steps.tidy()
    hooks.joinConcurrentSlotContents(it)
    return OK
  }
  if (origin === 'system') {
    if (it.steps.open) return E_BUSY
    if (it.readOnly) return E_READONLY
    it.steps.run('', () => applyMessage(it.doc, message), 'system')
    return OK
  }
  if (it.steps.open === 'gesture') return E_BUSY
  if (origin === 'user' && it.readOnly) return E_READONLY
  if (origin === 'user' && createsParentCycle(it.doc, message.nodeChanges ?? []))
    return failWithMessage(it, E_INVALID, 'a layer would lie in itself')
  if (origin === 'user' && hasInvalidParent(it.doc, message.nodeChanges ?? []))
    return failWithMessage(it, E_INVALID, 'a layer would lie in one that holds none')
  if (origin === 'restore') {
    it.steps.run('Restore version', () => applyMessage(it.doc, message))
    return OK
  }
  if (changesLibraryCopy(it, message)) return E_READONLY
  it.steps.run('Edit', (write) => {
    const spared = softDeleteInsteadOfRemoving(write, message)
    const left = parentsOfRemoved(it, spared)
    applyMessage(it.doc, withStoredTransforms(it, spared), { whole: true })
    removeEmptyGroups(write, left)
  })
  return OK
}

/**
 * Converts positions of layers in groups. Pages use visible positions, but records are relative to the group's original
 * origin, which differs once the group's content has moved.
 */
function withStoredTransforms({ doc }: EngineInstance, message: Message): Message {
  const nodeChanges = message.nodeChanges?.map((change) => {
    const { guid, transform, parentIndex } = change
    const node = transform ? doc.node(guid) : null
    const parent = transform && parentIndex ? doc.node(parentIndex.guid) : node?.parent
    if (!transform || !parent) return change
    doc.completePendingLayout(parent)
    return { ...change, transform: doc.toRecordedTransform(transform, node, parent, true) }
  })
  return { ...message, nodeChanges }
}

const parentsOfRemoved = ({ doc }: EngineInstance, { nodeChanges = [] }: Message): DocNode[] =>
  nodeChanges.flatMap(({ guid, phase }) => (phase === 'REMOVED' && guid && doc.node(guid)?.parent) || [])

const changesLibraryCopy = ({ doc }: EngineInstance, { nodeChanges = [] }: Message) =>
  nodeChanges.some(({ guid, parentIndex }) =>
    [guid, parentIndex?.guid].some((each) => {
      const node = each && doc.node(each)
      return !!node && isLibraryCopy(node)
    }),
  )

/**
 * Returns the message without the removal of components that are still used. Those are hidden instead, as the Delete
 * command does.
 */
function softDeleteInsteadOfRemoving(write: Write, message: Message): Message {
  const { doc } = write
  const changes = message.nodeChanges ?? []
  const made = new Set(
    changes.flatMap(({ guid, phase }) => (guid && phase === 'CREATED' ? guidKey(guid) : [])),
  )
  const going = changes.flatMap(({ guid, phase }) => {
    const node = phase === 'REMOVED' && guid && !made.has(guidKey(guid)) ? doc.node(guid) : null
    return node ?? []
  })
  const kept = going.length ? hooks.hideUsedComponents(write, withoutDescendants(going)) : null
  if (!kept?.size) return message
  const spared = new Set(
    going.filter((node) => withAncestors(node).some((up) => kept.has(up))).map(({ key }) => key),
  )
  return {
    ...message,
    nodeChanges: changes.filter(({ guid, phase }) => phase !== 'REMOVED' || !spared.has(guidKey(guid!))),
  }
}
