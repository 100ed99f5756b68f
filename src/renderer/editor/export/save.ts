import { exportMime } from '../../../shared/export/describe.ts'
import { planExportPaths } from '../../../shared/export/paths.ts'
import { zipStored } from '../../../shared/export/zip.ts'
import { downloadBytes, safeFileName } from '../../boot/download.ts'
import type { EditorController } from '../controller/controller.ts'
import { editorBridge } from '../route/adoption.ts'
import type { ExportedFile } from './render.ts'

/** To a place that the user chooses: a file, or a folder for several. False when there is none, or he thinks better of it. */
export async function saveFiles(
  ed: Pick<EditorController, 'ui'>,
  files: readonly ExportedFile[],
): Promise<boolean> {
  if (files.length === 0) return false
  const bridge = editorBridge()
  if (bridge) return !('cancelled' in (await bridge.files.exportAssets([...files])))
  const paths = planExportPaths(files.map(({ name }) => name))
  if (files.length === 1) {
    const name = paths[0]!.split('/').pop()!
    downloadBytes(files[0]!.bytes, name, exportMime(name))
  } else {
    const archive = zipStored(files.map(({ bytes }, at) => ({ name: paths[at]!, bytes })))
    const { fileName } = ed.ui.get()
    downloadBytes(archive, `${fileName ? safeFileName(fileName) : 'Export'}.zip`, 'application/zip')
  }
  return true
}
