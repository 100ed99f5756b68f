import { writeZip } from '../../../shared/container/zip.ts'
import { planExportPaths } from '../../../shared/export/file-names.ts'
import { mimeOfExport } from '../../../shared/export/setting-labels.ts'
import { downloadBytes, safeFileName } from '../../boot/download.ts'
import type { EditorController } from '../controller/controller.ts'
import { editorBridge } from '../route/spare-page.ts'
import type { ExportedFile } from './render.ts'

/**
 * Saves exported files where the user chooses: a single file under any name, several files in a folder. In a browser,
 * the files are downloaded instead, several as one archive. Returns the names of the saved files, or null if there are
 * no files or the user cancels.
 */
export async function saveFiles(
  ed: Pick<EditorController, 'ui'>,
  files: readonly ExportedFile[],
): Promise<readonly string[] | null> {
  if (files.length === 0) return null
  const bridge = editorBridge()
  if (bridge) {
    const answer = await bridge.files.exportAssets([...files])
    return 'cancelled' in answer ? null : answer.paths.map((path) => path.split(/[/\\]/).at(-1)!)
  }
  const paths = planExportPaths(files.map(({ name }) => name))
  if (files.length === 1) {
    const name = paths[0]!.split('/').pop()!
    downloadBytes(files[0]!.bytes, name, mimeOfExport(name))
    return [name]
  }
  const archive = writeZip(files.map(({ bytes }, at) => ({ name: paths[at]!, data: bytes })))
  const { fileName } = ed.ui.get()
  const name = `${fileName ? safeFileName(fileName) : 'Export'}.zip`
  downloadBytes(archive, name, 'application/zip')
  return [name]
}
