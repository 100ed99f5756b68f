import { getStoreClient } from '../../store/page/index.ts'
import { downloadBytes, figFileName } from '../boot/download.ts'

/** Saves a file as a `.fig` download: for pages that have no dialog of the application to choose a place. */
export async function downloadFig(fileKey: string): Promise<void> {
  const { files, workspace } = getStoreClient()
  const [bytes, { name }] = await Promise.all([files.exportFigBytes(fileKey), workspace.getFile(fileKey)])
  downloadBytes(bytes, figFileName(name))
}
