import { isComponentSet, isMain } from '../../src/shared/document/kinds.ts'
import { groupBy } from '../../src/shared/group-by.ts'
import { guidKey, RESERVED_SESSION_LIMIT } from '../../src/shared/schema/index.ts'
import { isStyleNode } from '../../src/shared/styles/styles.ts'
import { readCollection } from '../../src/shared/variables/records.ts'
import { assetKey, keyHere } from '../assets/keys.ts'
import { ownAssets } from '../assets/list.ts'
import { pairedByKey } from '../assets/pairs.ts'
import { originKey } from '../assets/stand-ins.ts'
import type { Doc } from '../doc/doc.ts'
import { type Elsewhere, isCalled } from '../doc/names.ts'
import type { DocNode } from '../doc/node.ts'
import type { NodeChange } from '../layer.ts'
import type { Write } from '../steps/write.ts'
import { internalCanvas } from '../variables/lists.ts'
import { assetRefs, keyRef } from '../variables/refs.ts'
import { shelfOf } from '../variables/shelf.ts'
import { definerOf, effectiveKey, familyOf, mainAround } from './mains.ts'
import { leaveSet, settleCopied } from './membership.ts'

/** What makes a node a published asset: a copy is a new one. */
const UNPUBLISHED: Partial<NodeChange> = {
  key: undefined,
  publishedVersion: undefined,
  publishID: undefined,
  sharedSymbolVersion: undefined,
  libraryMoveInfo: undefined,
}

/** Gives copies their keys and their marks as assets. `elsewhere` is the file they were pasted from, when that isn't this one. */
export function copied(write: Write, copies: ReadonlyMap<DocNode, NodeChange>, elsewhere?: Elsewhere) {
  const here = !elsewhere
  const keys = new TakenKeys(write.doc)
  for (const [copy, rec] of copies) {
    const source = here ? write.doc.node(rec.guid!) : null
    // a component that was cut and is back, or one that was cut while nothing showed it, is the asset it was
    const isSame = () => source === copy || (here && !source && !keys.isTaken(copy, rec.key))
    if (elsewhere && isMain(rec)) {
      write.set(copy, { ...UNPUBLISHED, ...marksFrom(elsewhere, copy, rec, keys) })
      keys.note(copy)
    } else if ((rec.key || rec.publishedVersion) && !isSame()) write.set(copy, UNPUBLISHED)
    const withSet = isComponentSet(copy.parent) && copies.has(copy.parent!)
    if (copy.type === 'SYMBOL' && !withSet)
      settleCopied(write, copy, here ? write.doc.node(rec.parentIndex?.guid) : null)
    const main = mainAround(copy.parent)
    const keeps = main
      ? copies.has(main) || (here && continues(source, main, effectiveKey(rec)))
      : // by which a variant is the one it was, once its set is back
        withSet && elsewhere?.isCut
    if (keeps || copy.rec.layerKey)
      write.set(copy, { layerKey: keeps ? (rec.layerKey ?? rec.guid) : undefined })
  }
}

/** The keys of a document's assets, while copies get theirs. */
class TakenKeys {
  #holders: Map<string | undefined, DocNode[]> | null = null

  constructor(private readonly doc: Doc) {}

  isTaken(asset: DocNode, key: string | undefined): boolean {
    this.#holders ??= groupBy(ownAssets(this.doc), keyHere)
    return !!this.#holders.get(key)?.some((other) => other !== asset && keyHere(other) === key)
  }

  /** It may have another key by now. */
  note(asset: DocNode) {
    const key = this.#holders && keyHere(asset)
    if (key) this.#holders!.set(key, [...(this.#holders!.get(key) ?? []), asset])
  }
}

/** What a component was called in the file where it was made an asset, and whether that is this file. */
function firstKey(doc: Doc, rec: NodeChange, { file }: Elsewhere): string | undefined {
  const { oldKey, pasteFileKey } = rec.libraryMoveInfo ?? {}
  return isCalled(doc.file, pasteFileKey)
    ? oldKey
    : originKey(rec) || (file && assetKey(file, guidKey(rec.guid!)))
}

/** A published component moves here with this file's next publishing; any other that was cut is the same one here. */
function marksFrom(
  elsewhere: Elsewhere,
  copy: DocNode,
  rec: NodeChange,
  keys: TakenKeys,
): Partial<NodeChange> {
  const { key, publishedVersion, libraryMoveInfo } = rec
  const { file, isCut } = elsewhere
  if (file && key && publishedVersion) return { libraryMoveInfo: { oldKey: key, pasteFileKey: file } }
  const isBack = isCalled(copy.doc.file, libraryMoveInfo?.pasteFileKey)
  const first = file && (isCut || isBack) ? firstKey(copy.doc, rec, elsewhere) : undefined
  return {
    ...(!isBack && { libraryMoveInfo }),
    // what is the same as before is published as before
    ...(first && !keys.isTaken(copy, first) && { key: first, publishedVersion: copy.rec.publishedVersion }),
  }
}

/**
 * Components that were cut out of this file while something showed them, and come back from another one: which of the
 * hidden ones they are, by their ids there.
 */
export function comingBack(
  doc: Doc,
  layers: readonly NodeChange[],
  elsewhere: Elsewhere,
): Map<string, DocNode> {
  const found = new Map<string, DocNode>()
  const hidden =
    (elsewhere.isCut && internalCanvas(doc)?.nodes.filter(({ rec }) => isMain(rec) && rec.isSoftDeleted)) ||
    []
  if (!hidden.length) return found
  const childrenOf = groupBy(layers, ({ parentIndex }) => (parentIndex ? guidKey(parentIndex.guid) : ''))
  const below = (rec: NodeChange): NodeChange[] => [
    rec,
    ...(childrenOf.get(guidKey(rec.guid!)) ?? []).flatMap(below),
  ]
  const named = groupBy(hidden, keyHere)
  for (const rec of layers) {
    const key = isMain(rec) && firstKey(doc, rec, elsewhere)
    const first = key && named.get(key)?.find(({ type }) => type === rec.type)
    if (first)
      for (const [layer, node] of pairedByKey(below(rec), first)) found.set(guidKey(layer.guid!), node)
  }
  return found
}

/**
 * Copied layers are new to instances, except in another variant of their set, where changes made on an instance must
 * find them after a switch, and where they were cut out before.
 */
function continues(source: DocNode | null, main: DocNode, key: string): boolean {
  const from = source && mainAround(source.parent)
  if (source && (!from || definerOf(from) !== definerOf(main))) return false
  return ![...below(main)].some(({ rec }) => effectiveKey(rec) === key)
}

/**
 * Components that something still shows are hidden away instead of deleted, and go on being shown. Answers the outermost
 * of them among `going`, what else lies in that may go.
 */
export function keepShown(write: Write, tops: readonly DocNode[]): ReadonlySet<DocNode> {
  const internal = internalCanvas(write.doc)
  if (!internal) return NONE
  const { saved, going } = stillShown(write.doc, tops)
  for (const main of saved) {
    write.move(main, internal, Number.POSITIVE_INFINITY, { keepLocal: true })
    write.set(main, { isSoftDeleted: true })
  }
  const sets = [...going].filter(isComponentSet)
  // variants that were deleted before and still show take along what they had from their set
  for (const main of sets.length ? internal.nodes : [])
    if (main.rec.isSoftDeleted && main.type === 'SYMBOL' && sets.includes(familyOf(main)))
      leaveSet(write, main, null, familyOf(main).rec.name)
  return saved
}

const NONE: ReadonlySet<DocNode> = new Set()

/** The outermost components and sets from some nodes down that something shows which stays, and what really goes. */
function stillShown(doc: Doc, tops: readonly DocNode[]): { saved: Set<DocNode>; going: Set<DocNode> } {
  const going = new Set(tops.flatMap((top) => [top, ...below(top)]))
  const mains = [...going].filter(isMain)
  spareUsed(doc, going, mains)
  const saved = new Set(
    mains.filter((main) => !going.has(main) && (tops.includes(main) || going.has(main.parent!))),
  )
  return { saved, going }
}

/** Leaves in `going` what nothing uses that stays: no component, variable or style that somebody works with. */
export function keepUsed(doc: Doc, going: Set<DocNode>) {
  const assets = [...going].filter((node) => isMain(node) || isVariable(node) || isStyleNode(node.rec))
  // a library's are the same for everybody: somebody else may have brought them in, too, at the same moment
  for (const asset of assets)
    if (asset.rec.sourceLibraryKey && asset.guid.sessionID < RESERVED_SESSION_LIMIT)
      for (const node of [asset, ...below(asset)]) going.delete(node)
  spareUsed(doc, going, assets)
}

const isVariable = ({ type }: DocNode) => type === 'VARIABLE' || type === 'VARIABLE_SET'

/** Takes out of `going` those of the assets that something uses which stays, with all in them. */
function spareUsed(doc: Doc, going: Set<DocNode>, assets: readonly DocNode[]) {
  const shelf = shelfOf(doc)
  const known = new Set(assets)
  // a component that stays in one that ends is used for itself
  const isApart = (node: DocNode) => isMain(node) && !known.has(node)
  // instances keep what was changed in other variants; elsewhere such a key may be one of another file's layers
  const isUsed = (asset: DocNode) => {
    const family = familyOf(asset)
    const isVariant = family !== asset && !going.has(family)
    // a chosen mode alone says nothing, unless an extension gives it values
    const byMode = asset.type !== 'VARIABLE_SET' || !!readCollection(asset.rec).parent
    return [asset, ...below(asset, isComponentSet(asset) ? undefined : isApart)]
      .flatMap(({ key, rec }) => (rec.layerKey || !isVariant ? [key] : [key, keyRef(key)]))
      .some((ref) =>
        shelf.users(ref).some((user) => !going.has(user) && user.page && refersTo(user, ref, byMode)),
      )
  }
  // what stays may use assets that were passed over before
  for (let count = 0; count !== going.size; ) {
    count = going.size
    for (const asset of assets)
      if (going.has(asset) && isUsed(asset)) for (const node of [asset, ...below(asset)]) going.delete(node)
  }
}

/** Whether it still does: the shelf hears of changes when the document settles, which an undo does at its end. */
const refersTo = ({ rec }: DocNode, ref: string, byMode: boolean) =>
  assetRefs(byMode ? rec : withoutModes(rec)).includes(ref)

/** Without the modes that were chosen for the layer, and for those in an instance. */
function withoutModes(rec: Readonly<NodeChange>): Readonly<NodeChange> {
  const own = { ...rec, variableModeBySetMap: undefined }
  const { symbolData } = rec
  if (!symbolData?.symbolOverrides) return own
  const symbolOverrides = symbolData.symbolOverrides.map((each) => ({
    ...each,
    variableModeBySetMap: undefined,
  }))
  return { ...own, symbolData: { ...symbolData, symbolOverrides } }
}

function* below(node: DocNode, isApart?: (node: DocNode) => boolean): Generator<DocNode> {
  for (const child of node.nodes) {
    if (isApart?.(child)) continue
    yield child
    yield* below(child, isApart)
  }
}
