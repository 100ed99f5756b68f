import { type Engine, OK } from '../../../engine/index.ts'
import { t } from '../../shared/i18n/index.ts'

/** Provides the player with a page of a document, and with later changes to it. */
export interface PresentationSource {
  fileName: string
  /** Identifies the file, even after it was renamed. The player's settings and progress are saved under this key. */
  stateKey?: string
  /** Key of the local file, as soon as it is known. */
  fileKey?: string
  /** Returns the stored document and the changes that were made since then. */
  load?(): Promise<{ bytes: Uint8Array; frames?: readonly Uint8Array[] }>
  /** Copies the page directly from another engine in this window. */
  loadInto?(engine: Engine): void
  subscribe?(apply: (bytes: Uint8Array) => void): () => void
  images?: ((hash: string) => Promise<Uint8Array | null>) | null
  /** Set if the player gets only a part of the document. `has` returns whether the whole document contains a layer. */
  partial?: { has(id: string): boolean }
  /**
   * Returns the engine that the previous player of this page has left behind, so that the prototype continues where it
   * was. Null if there is none.
   */
  takeEngine?(): Engine | null
  /**
   * Offers the engine of a closing player. Returns true if the source keeps the engine for the next player. `back` is
   * true if the closing player had taken over an engine, but was closed before it showed anything.
   */
  keepEngine?(engine: Engine, back: boolean): boolean
}

/** Loads the page of a source into an engine. */
export async function loadSource(engine: Engine, source: PresentationSource, pageId?: string): Promise<void> {
  if (source.loadInto) return source.loadInto(engine)
  const loaded = await source.load?.()
  if (!loaded || engine.destroyed) return
  const status = engine.loadKiwi(loaded.bytes, pageId ? { page: pageId } : undefined)
  if (status !== OK) throw new Error(t("The file can't be read"))
  // changes that the engine refuses are skipped, as in the editor
  for (const frame of loaded.frames ?? []) engine.applyChangesKiwi(frame, 'load')
}

/** Changes that an engine hasn't received yet, because no prototype is running on it. */
interface MissedChanges {
  messages: Uint8Array[]
  bytes: number
}
const missedChanges = new WeakMap<Engine, MissedChanges>()
/** Above this number of bytes, loading the whole page again is faster than applying the changes. */
const MAX_MISSED_BYTES = 1 << 20

function collectMissedChange(engine: Engine, { loadInto }: PresentationSource, bytes: Uint8Array) {
  let own = missedChanges.get(engine)
  if (!own) missedChanges.set(engine, (own = { messages: [], bytes: 0 }))
  own.bytes += bytes.length
  own.messages.push(bytes)
  if (loadInto && own.bytes > MAX_MISSED_BYTES) own.messages = []
}

const lacksLayers = (engine: Engine, { partial }: PresentationSource) =>
  !!partial && engine.takeLacking().some((id) => partial.has(id))

/** Applies all missed changes to an engine. Call it before a prototype starts to run on the engine. */
export function applyMissedChanges(engine: Engine, source: PresentationSource) {
  const own = missedChanges.get(engine)
  if (!own) return
  missedChanges.delete(engine)
  for (const bytes of own.messages) engine.applyChangesKiwi(bytes, 'remote')
  if (source.loadInto && (!own.messages.length || lacksLayers(engine, source))) source.loadInto(engine)
}

/**
 * Passes the source's changes to an engine while a prototype runs on it. At other times the changes are collected for
 * `applyMissedChanges`. Returns a function that stops this.
 */
export function subscribeToSource(
  engine: Engine,
  source: PresentationSource,
  pageId?: string,
  isPresenting: () => boolean = () => false,
  onReloaded: () => void = () => {},
): () => void {
  if (!source.subscribe) return () => {}
  const again = async () => {
    const screen = engine.presentState({ peek: true })?.screen
    engine.presentStop()
    // if loading fails, continue with the layers that the engine has
    await loadSource(engine, source, pageId).catch(() => {})
    if (engine.destroyed) return
    // start again at the screen that the viewer was on
    const start = { ...(pageId && { page: pageId }), ...(screen && { node: screen }) }
    if (isPresenting() && engine.presentStart({ ...start, resume: true }) !== OK) engine.presentStart(start)
    onReloaded()
  }
  return source.subscribe((bytes) => {
    if (engine.destroyed) return
    if (!isPresenting()) return collectMissedChange(engine, source, bytes)
    engine.applyChangesKiwi(bytes, 'remote')
    if (lacksLayers(engine, source)) void again()
  })
}
