/**
 * Starts to load the engine and the file named in the URL, before anything is rendered. Errors are ignored here: the
 * editor makes the same requests later and reports them.
 */
import { cacheDocumentIndex } from '../../../../engine/index.ts'
import { isJournalShort } from '../load/engine-document.ts'
import { prepareEngineCanvas } from '../shell/prepared-canvas.ts'
import { openDocumentAhead } from './open-documents.ts'
import { noteOpeningStep } from './opening-steps.ts'

const query = new URLSearchParams(location.search)
const fileKey = query.get('file')
if (fileKey) {
  noteOpeningStep('attached')
  const stage = prepareEngineCanvas().catch(() => null)
  // the document usually arrives before the engine, so use the time to index it
  void Promise.race([stage.then(() => null), openDocumentAhead(fileKey, query.get('tab'))]).then((source) => {
    const raw = source?.prepare?.('kiwi').raw
    if (raw && isJournalShort(raw.frames.map((message) => ({ message })))) cacheDocumentIndex(raw.snapshot)
  })
}
