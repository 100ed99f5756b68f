import type { EditorController } from '../controller/controller.ts'
import { whenIdle } from './idle.ts'

const QUIET_MS = 20_000
const LEAST_INTERVAL_MS = 120_000
/** A snapshot that once took longer isn't taken while somebody waits for the tab to close. */
const FLUSH_BUDGET_MS = 1500
const IDLE_MS = 4000

/**
 * The whole document as the engine has it; null while a step is open. Without the outlines of its texts: nobody
 * reads them back, and making them holds a large document up for seconds.
 */
export function captureSnapshot({ engine }: EditorController): Uint8Array | null {
  if (engine.destroyed || !engine.idle()) return null
  const bytes = engine.encodeDocumentKiwi()
  return bytes.length > 0 ? bytes : null
}

/**
 * Hands the store the engine's document after quiet times: the next open then reads one piece instead of a long
 * journal, and a change the store refused gets there after all.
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
  let saving: Promise<void> | null = null

  const schedule = (wait: number) => {
    clearTimeout(timer)
    cancelIdle()
    timer = setTimeout(() => {
      cancelIdle = whenIdle(() => void write('idle'), IDLE_MS)
    }, wait)
  }

  const write = async (reason: 'idle' | 'flush' | 'repair'): Promise<void> => {
    if (saving) await saving
    if (!stale || refused || engine.destroyed) return
    if (reason === 'flush' && cost > FLUSH_BUDGET_MS) return
    const rest = savedAt + LEAST_INTERVAL_MS - performance.now()
    if (reason === 'idle' && rest > 0) return schedule(rest)
    const start = performance.now()
    const bytes = ed.gestureActive ? null : captureSnapshot(ed)
    if (!bytes) return reason === 'flush' ? undefined : schedule(reason === 'repair' ? 500 : QUIET_MS)
    stale = false
    // handed over in the task that encoded it: the source notes which changes it holds
    saving = (async () => {
      const answer = await source.saveSnapshot?.(bytes, { derivedDataVersion: 0 }).catch(() => false)
      cost = performance.now() - start
      if (answer === 'refused') refused = true
      else if (answer) savedAt = performance.now()
      else if (!engine.destroyed) {
        stale = true
        schedule(QUIET_MS)
      }
    })()
    await saving
    saving = null
  }

  const offs = [
    engine.on('DOCUMENT_CHANGED', () => {
      stale = true
      schedule(QUIET_MS)
    }),
    source.onSaveState?.(() => {
      if (!source.saveState?.().failed || refused) return
      stale = true
      void write('repair')
    }),
  ]
  const flush = () => write(source.saveState?.().failed ? 'repair' : 'flush')
  ed.beforeFlush.add(flush)
  return () => {
    for (const off of offs) off?.()
    ed.beforeFlush.delete(flush)
    clearTimeout(timer)
    cancelIdle()
    void flush()
  }
}
