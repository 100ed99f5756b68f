import type { EditorController } from '../controller/controller.ts'
import { openFile } from '../links/open-file.ts'

/**
 * Opens the file from which a library is published, and shows one of its layers. Throws an error if the file can't be
 * found.
 */
export async function openLibraryFile(
  { source }: EditorController,
  libraryKey: string,
  title?: string,
  nodeId?: string,
): Promise<void> {
  if (!source.libraries) throw new Error('no libraries in reach')
  const fileKey = await source.libraries.fileOf(libraryKey)
  const name = title ?? (await source.libraries.fileName(libraryKey))
  await openFile(fileKey, { title: name ?? undefined, nodeId })
}
