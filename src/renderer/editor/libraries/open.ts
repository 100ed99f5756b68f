import type { EditorController } from '../controller/controller.ts'
import { openFile } from '../links/open-file.ts'

/** Opens the file that a library is published from, which bears the library's key. Fails when there is none here. */
export async function openLibraryFile(
  { source }: EditorController,
  library: string,
  title?: string,
): Promise<void> {
  if (!source.libraries) throw new Error('no libraries in reach')
  const name = await source.libraries.fileName(library)
  await openFile(library, { title: title ?? name ?? undefined })
}
