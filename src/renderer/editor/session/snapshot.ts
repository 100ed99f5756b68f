import { DERIVED_DATA_VERSION } from '../../../shared/schema/index.ts'
import type { EditorController, FlushReason } from '../controller/controller.ts'
import { fonts } from '../fonts/index.ts'
import { whenIdle } from './scheduling.ts'

/** Time without changes before a snapshot is saved, in ms. */
const SNAPSHOT_DELAY_MS = 20_000
/** Minimum time between two snapshots, in ms. */
const SNAPSHOT_MIN_INTERVAL_MS = 120_000
/**
 * If the last snapshot took longer than this, none is saved when the tab is closed, so that the user doesn't have to
 * wait. In ms.
 */
const SNAPSHOT_FLUSH_BUDGET_MS = 1500
/**
 * Maximum number of nodes for saving a snapshot and thumbnail at once when the tab is hidden. For larger documents,
 * both wait until the user is inactive.
 */
export const MAX_NODES_WHEN_HIDDEN = 5000
const IDLE_MS = 4000
/** Delay after opening a file or loading a font before missing text outlines are computed, in ms. */
const SNAPSHOT_AFTER_OPEN_MS = 3000
const SLICE_MS = 8

/**
 * Encodes the whole document, with the outlines of its texts. Returns null while the user is in the middle of an
 * action.
 */
export function encodeSnapshot({ engine }: EditorController): Uint8Array | null {
  if (engine.destroyed || !engine.idle()) return null
  const bytes = engine.encodeDocumentKiwi({ derived: true })
  return bytes.length > 0 ? bytes : null
}

/**
 * Saves a snapshot of the document when the user is inactive. It has three purposes: the file opens faster than from a
 * long journal, changes that the store refused are saved after all, and texts keep their appearance on devices without
 * their fonts.
 */
export function autosaveSnapshots(ed: EditorController): () => void {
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

  /** Computes the outlines of texts in short steps, because a large document would block the page. */
  const prepare = () => {
    cancelIdle = whenIdle(() => {
      if (engine.destroyed || refused) return
      if (ed.isUserDragging) return schedule(SNAPSHOT_DELAY_MS)
      const more = engine.deriveNext(SLICE_MS)
      if (engine.stats().outlinedTexts > outlined) stale = true
      if (more) prepare()
      else void write('idle')
    }, IDLE_MS)
  }

  // The stored file may lack the outlines of some texts, because it was last saved without their fonts or wasn't closed
  // properly.
  const checkOutlines = () => {
    if (fonts.usesNonBundledFonts && !stale) schedule(SNAPSHOT_AFTER_OPEN_MS)
  }
  checkOutlines()

  const write = async (reason: 'idle' | 'flush' | 'repair'): Promise<void> => {
    if (saving) await (reason === 'flush' ? saving.sent : saving.done)
    if (!stale || refused || engine.destroyed) return
    if (reason === 'flush' && cost > SNAPSHOT_FLUSH_BUDGET_MS) return
    const rest = savedAt + SNAPSHOT_MIN_INTERVAL_MS - performance.now()
    if (reason === 'idle' && rest > 0 && !source.saveState?.().failed) return schedule(rest)
    const start = performance.now()
    const bytes = ed.gestureActive ? null : encodeSnapshot(ed)
    if (!bytes)
      return reason === 'flush' ? undefined : schedule(reason === 'repair' ? 500 : SNAPSHOT_DELAY_MS)
    stale = false
    outlined = engine.stats().outlinedTexts
    // Send the snapshot without waiting for anything after encoding it. The source records at this moment which changes
    // the snapshot contains, so no other change may come in between.
    const own = save(bytes)
    saving = own
    void own.done.then(() => {
      if (saving === own) saving = null
    })
    void own.sent.then(() => (cost = performance.now() - start))
    // a user who closes the file needn't wait until the store has checked the snapshot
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
      // Save a snapshot only if the store refused a change. If it currently accepts nothing, for example because the
      // disk is full, wait until it reports that this is over.
      if (!state?.failed || state.held || refused) return
      stale = true
      void write('repair')
    }),
  ]
  const flush = async (why?: FlushReason) => {
    if (source.saveState?.().failed) return write('repair')
    // Don't save a large document when the tab is only hidden. All its changes are in the journal anyway, and the page
    // would still be busy if the user returned soon.
    if (why !== 'hide' || engine.stats().nodes <= MAX_NODES_WHEN_HIDDEN) return write('flush')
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
