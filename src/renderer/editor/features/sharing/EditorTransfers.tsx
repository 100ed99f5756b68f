import { getStoreClient } from '../../../../store/page/index.ts'
import { Transfers } from '../../../transfers/Transfers.tsx'

/** A panel with the progress of uploads and downloads. It's also shown while the file is still being opened. */
export const EditorTransfers = () => <Transfers source={getStoreClient().multiplayer} placement="editor" />
