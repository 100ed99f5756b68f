/**
 * A page that was made for a file asks for it and for the engine before it renders anything: the store and the
 * browser work on both meanwhile. What fails here is told when the editor asks for the same.
 */
import { prepareStage } from '../shell/stage.ts'
import { mark } from './marks.ts'
import { openAhead } from './open-documents.ts'

const query = new URLSearchParams(location.search)
const fileKey = query.get('file')
if (fileKey) {
  mark('attached')
  openAhead(fileKey, query.get('tab'))
  void prepareStage().catch(() => {})
}
