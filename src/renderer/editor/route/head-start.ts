/**
 * A page that was made for a file asks for it and for the engine before it renders anything: the workers of
 * the view's first script have been at both for a while. What fails here is told when the editor asks for the same.
 */
import { indexAhead } from '../../../../engine/index.ts'
import { canReplayJournal } from '../load/table.ts'
import { prepareStage } from '../shell/stage.ts'
import { mark } from './marks.ts'
import { openAhead } from './open-documents.ts'

const query = new URLSearchParams(location.search)
const fileKey = query.get('file')
if (fileKey) {
  mark('attached')
  const stage = prepareStage().catch(() => null)
  // the engine's libraries are mostly the last to come
  void Promise.race([stage.then(() => null), openAhead(fileKey, query.get('tab'))]).then((source) => {
    const raw = source?.prepare?.('kiwi').raw
    if (raw && canReplayJournal(raw.frames.map((message) => ({ message })))) indexAhead(raw.snapshot)
  })
}
