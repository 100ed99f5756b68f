import { type Engine, OK } from '../../../engine/index.ts'
import { t } from '../../shared/i18n/index.ts'

/** Where a presentation takes its page from. */
export interface PresentationSource {
  fileName: string
  /** Stays the same for a file whatever it is called: what players keep hangs on it. */
  stateKey?: string
  /** The workspace's file, once it is known which that is. */
  fileKey?: string
  /** The document's bytes, and the changes made since. */
  load?(): Promise<{ bytes: Uint8Array; frames?: readonly Uint8Array[] }>
  /** Takes the page straight from another engine of this window. */
  loadInto?(engine: Engine): void
  subscribe?(apply: (bytes: Uint8Array) => void): () => void
  images?: ((hash: string) => Promise<Uint8Array | null>) | null
  /** Only a part of the document is given; `has` says whether the rest holds a layer. */
  partial?: { has(id: string): boolean }
  /** An engine that runs on from the last view of this page. */
  takeEngine?(): Engine | null
  /** True when the source keeps the engine of a view that closes; `back`: that view never showed it. */
  keepEngine?(engine: Engine, back: boolean): boolean
}

/** Puts the source's page into an engine. */
export async function fill(engine: Engine, source: PresentationSource, page?: string): Promise<void> {
  if (source.loadInto) return source.loadInto(engine)
  const loaded = await source.load?.()
  if (!loaded || engine.destroyed) return
  const status = engine.loadKiwi(loaded.bytes, page ? { page } : undefined)
  if (status !== OK) throw new Error(t("The file can't be read"))
  // one that is refused is left out, as in the editor
  for (const frame of loaded.frames ?? []) engine.applyChangesKiwi(frame, 'load')
}

/** Changes that an engine hasn't heard of, because nothing plays on it. */
interface Missed {
  messages: Uint8Array[]
  bytes: number
}
const missed = new WeakMap<Engine, Missed>()
/** Past so many bytes it costs less to take the page anew. */
const MOST_MISSED = 1 << 20

function miss(engine: Engine, { loadInto }: PresentationSource, bytes: Uint8Array) {
  let own = missed.get(engine)
  if (!own) missed.set(engine, (own = { messages: [], bytes: 0 }))
  own.bytes += bytes.length
  own.messages.push(bytes)
  if (loadInto && own.bytes > MOST_MISSED) own.messages = []
}

const lacks = (engine: Engine, { partial }: PresentationSource) =>
  !!partial && engine.takeLacking().some((id) => partial.has(id))

/** Brings an engine that rested up to date: before a run begins on it. */
export function catchUp(engine: Engine, source: PresentationSource) {
  const own = missed.get(engine)
  if (!own) return
  missed.delete(engine)
  for (const bytes of own.messages) engine.applyChangesKiwi(bytes, 'remote')
  if (source.loadInto && (!own.messages.length || lacks(engine, source))) source.loadInto(engine)
}

/**
 * Keeps an engine in step with its source while a prototype plays on it; what changes meanwhile waits for `catchUp`.
 * Answers what ends that.
 */
export function followSource(
  engine: Engine,
  source: PresentationSource,
  page?: string,
  presenting: () => boolean = () => false,
  after: () => void = () => {},
): () => void {
  if (!source.subscribe) return () => {}
  const again = async () => {
    const screen = engine.presentState({ peek: true })?.screen
    engine.presentStop()
    // with what is there, if the rest doesn't come
    await fill(engine, source, page).catch(() => {})
    if (engine.destroyed) return
    // the viewer stays where he is
    const start = { ...(page && { page }), ...(screen && { node: screen }) }
    if (presenting() && engine.presentStart({ ...start, resume: true }) !== OK) engine.presentStart(start)
    after()
  }
  return source.subscribe((bytes) => {
    if (engine.destroyed) return
    if (!presenting()) return miss(engine, source, bytes)
    engine.applyChangesKiwi(bytes, 'remote')
    if (lacks(engine, source)) void again()
  })
}
