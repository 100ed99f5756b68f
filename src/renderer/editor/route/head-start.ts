/**
 * Starts to load the engine and the file named in the URL, before anything is rendered. Errors are ignored here: the
 * editor makes the same requests later and reports them.
 */
import { prepareDocumentIndex } from '../../../../engine/index.ts'
import { canReplayJournal } from '../load/table.ts'
import { prepareStage } from '../shell/stage.ts'
import { mark } from './marks.ts'
import { openAhead } from './open-documents.ts'

const query = new URLSearchParams(location.search)
const fileKey = query.get('file')
if (fileKey) {
  mark('attached')
  const stage = prepareStage().catch(() => null)
  // the document usually arrives before the engine, so use the time to index it
  void Promise.race([stage.then(() => null), openAhead(fileKey, query.get('tab'))]).then((source) => {
    const raw = source?.prepare?.('kiwi').raw
    if (raw && canReplayJournal(raw.frames.map((message) => ({ message }))))
      prepareDocumentIndex(raw.snapshot)
  })
}
