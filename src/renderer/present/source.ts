import { type Engine, OK } from '../../../engine/index.ts'

/** Where a presentation takes its page from. */
export interface PresentationSource {
  fileName: string
  /** Stays the same for a file whatever it is called: what players keep hangs on it. */
  stateKey?: string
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
  engine.loadKiwi(loaded.bytes, page ? { page } : undefined)
  for (const frame of loaded.frames ?? []) engine.applyChangesKiwi(frame, 'load')
}

/** Keeps an engine in step with its source. Answers what ends that. */
export function followSource(
  engine: Engine,
  source: PresentationSource,
  page?: string,
  presenting: () => boolean = () => false,
  after: () => void = () => {},
): () => void {
  if (!source.subscribe) return () => {}
  const again = async () => {
    const on = presenting()
    const screen = on ? engine.presentState({ peek: true })?.screen : null
    if (on) engine.presentStop()
    await fill(engine, source, page)
    if (engine.destroyed) return
    // the viewer stays where he is
    const start = { ...(page && { page }), ...(screen && { node: screen }) }
    if (on && engine.presentStart({ ...start, resume: true }) !== OK) engine.presentStart(start)
    after()
  }
  return source.subscribe((bytes) => {
    if (engine.destroyed) return
    engine.applyChangesKiwi(bytes, 'remote')
    if (source.partial && engine.takeLacking().some((id) => source.partial!.has(id))) void again()
  })
}
