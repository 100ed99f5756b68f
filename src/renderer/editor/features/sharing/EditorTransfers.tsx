import { getStoreClient } from '../../../../store/page/index.ts'
import { Transfers } from '../../../transfers/Transfers.tsx'

/** Beside the editor, also while its file still opens. */
export const EditorTransfers = () => <Transfers source={getStoreClient().multiplayer} placement="editor" />
