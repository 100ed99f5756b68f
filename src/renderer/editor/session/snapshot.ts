import { DERIVED_DATA_VERSION } from '../../../shared/schema/index.ts'
import type { EditorController, FlushFor } from '../controller/controller.ts'
import { fonts } from '../fonts/index.ts'
import { whenIdle } from './idle.ts'

const SNAPSHOT_DELAY_MS = 20_000
const SNAPSHOT_MIN_INTERVAL_MS = 120_000
/** A snapshot that once took longer isn't taken while somebody waits for the tab to close. */
const SNAPSHOT_FLUSH_BUDGET_MS = 1500
/** Of a document of more nodes, snapshot and thumbnail wait for a quiet time when its tab only goes behind another. */
export const MOST_IN_PASSING = 5000
const IDLE_MS = 4000
/** A file that was opened, or a font that came, is looked at for texts without outlines after so long. */
const SNAPSHOT_AFTER_OPEN_MS = 3000
const SLICE_MS = 8

/** The whole document as the engine has it, with the outlines of its texts; null while a step is open. */
export function captureSnapshot({ engine }: EditorController): Uint8Array | null {
  if (engine.destroyed || !engine.idle()) return null
  const bytes = engine.encodeDocumentKiwi({ derived: true })
  return bytes.length > 0 ? bytes : null
}

/**
 * Hands the store the engine's document after quiet times: the next open then reads one piece instead of a long
 * journal, a change the store refused gets there after all, and texts keep their look where their fonts are missing.
 */
export function trackSnapshot(ed: EditorController): () => void {
  const { source, engine } = ed
  if (!source.saveSnapshot) return () => {}
  let stale = false
  let refused = false
  let cost = 0
  let savedAt = Number.NEGATIVE_INFINITY
  let timer: ReturnType<typeof setTimeout> | undefined
  let cancelIdle = () => {}
  let saving: { sent: Promise<void>; done: Promise<void> } | null = null
  let outlined = engine.stats().outlinedTexts

  const schedule = (wait: number) => {
    clearTimeout(timer)
    cancelIdle()
    timer = setTimeout(prepare, wait)
  }

  /** Outlines are made in slices: all at once they would hold a large document up. */
  const prepare = () => {
    cancelIdle = whenIdle(() => {
      if (engine.destroyed || refused) return
      if (ed.handsBusy) return schedule(SNAPSHOT_DELAY_MS)
      const more = engine.deriveNext(SLICE_MS)
      if (engine.stats().outlinedTexts > outlined) stale = true
      if (more) prepare()
      else void write('idle')
    }, IDLE_MS)
  }

  // the file may have been written where its fonts were missing, or not been closed
  const checkOutlines = () => {
    if (fonts.hasOwnFaces && !stale) schedule(SNAPSHOT_AFTER_OPEN_MS)
  }
  checkOutlines()

  const write = async (reason: 'idle' | 'flush' | 'repair'): Promise<void> => {
    if (saving) await (reason === 'flush' ? saving.sent : saving.done)
    if (!stale || refused || engine.destroyed) return
    if (reason === 'flush' && cost > SNAPSHOT_FLUSH_BUDGET_MS) return
    const rest = savedAt + SNAPSHOT_MIN_INTERVAL_MS - performance.now()
    if (reason === 'idle' && rest > 0 && !source.saveState?.().failed) return schedule(rest)
    const start = performance.now()
    const bytes = ed.gestureActive ? null : captureSnapshot(ed)
    if (!bytes)
      return reason === 'flush' ? undefined : schedule(reason === 'repair' ? 500 : SNAPSHOT_DELAY_MS)
    stale = false
    outlined = engine.stats().outlinedTexts
    // handed over in the task that encoded it: the source notes which changes it holds
    const own = save(bytes)
    saving = own
    void own.done.then(() => {
      if (saving === own) saving = null
    })
    void own.sent.then(() => (cost = performance.now() - start))
    // who closes the file needn't wait until the store has looked through it
    await (reason === 'flush' ? own.sent : own.done)
  }

  const save = (bytes: Uint8Array) => {
    let onSent = () => {}
    const handed = new Promise<void>((resolve) => (onSent = resolve))
    const done = (async () => {
      const answer = await source
        .saveSnapshot?.(bytes, { derivedDataVersion: DERIVED_DATA_VERSION, onSent })
        .catch(() => false)
      if (answer === 'refused') refused = true
      else if (answer) savedAt = performance.now()
      else if (!engine.destroyed) {
        stale = true
        schedule(SNAPSHOT_DELAY_MS)
      }
    })()
    return { done, sent: Promise.race([handed, done]) }
  }

  const offs = [
    fonts.onChange(checkOutlines),
    engine.on('DOCUMENT_CHANGED', () => {
      stale = true
      schedule(SNAPSHOT_DELAY_MS)
    }),
    source.onSaveState?.(() => {
      const state = source.saveState?.()
      // a store that takes no changes for now takes no snapshot either, and says when that is over
      if (!state?.failed || state.held || refused) return
      stale = true
      void write('repair')
    }),
  ]
  const flush = async (why?: FlushFor) => {
    if (source.saveState?.().failed) return write('repair')
    // the journal has every change, and whoever looks into another tab for a moment would come back to a busy page
    if (why !== 'hide' || engine.stats().nodes <= MOST_IN_PASSING) return write('flush')
  }
  ed.beforeFlush.add(flush)
  return () => {
    for (const off of offs) off?.()
    ed.beforeFlush.delete(flush)
    clearTimeout(timer)
    cancelIdle()
    void flush()
  }
}
