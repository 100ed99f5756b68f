import { useSyncExternalStore } from 'react'
import type { EditorController } from '../../controller/controller.ts'
import { useEditor } from '../../controller/hooks.ts'
import { perFileService } from '../../file-services.ts'
import { ViewerDoc } from '../../inspect/viewer-doc.ts'
import { runCleanups } from '../../run-cleanups.ts'

/** Changes that follow each other within this time, in ms, cause only one update. */
const UPDATE_DELAY_MS = 120

/**
 * Provides the document to all panels of Dev Mode. They share one `ViewerDoc`, which caches what it has computed and is
 * replaced after the document has changed. Selecting, hovering and panning don't affect it.
 */
export class DocumentReader {
  #doc: ViewerDoc | null = null
  #updateTimer: ReturnType<typeof setTimeout> | undefined
  readonly #readers = new Set<() => void>()
  readonly #offs: (() => void)[]

  constructor(private readonly ed: Pick<EditorController, 'engine' | 'store'>) {
    const { engine, store } = ed
    const changed = () => this.#changed()
    this.#offs = [
      engine.on('DOCUMENT_CHANGED', changed),
      engine.on('NODES_CHANGED', changed),
      ...(['structure', 'pages', 'page'] as const).map((topic) => store.subscribe(topic, changed)),
    ]
  }

  readonly get = (): ViewerDoc => (this.#doc ??= new ViewerDoc(this.ed.engine))

  readonly subscribe = (reader: () => void): (() => void) => {
    this.#readers.add(reader)
    return () => void this.#readers.delete(reader)
  }

  dispose(): void {
    clearTimeout(this.#updateTimer)
    runCleanups(this.#offs)
    this.#readers.clear()
  }

  #changed() {
    if (this.#readers.size === 0) {
      this.#doc = null
      return
    }
    this.#updateTimer ??= setTimeout(() => {
      this.#updateTimer = undefined
      if (this.ed.engine.destroyed) return
      this.#doc = null
      for (const reader of [...this.#readers]) reader()
    }, UPDATE_DELAY_MS)
  }
}

const documentReaderOf = perFileService(
  (ed: Pick<EditorController, 'engine' | 'store'>) => new DocumentReader(ed),
)

/**
 * Returns the document for reading. It is a new object after each change, so it can be used as a dependency of React
 * hooks.
 */
export function useViewerDoc(): ViewerDoc {
  const reader = documentReaderOf(useEditor())
  return useSyncExternalStore(reader.subscribe, reader.get)
}
