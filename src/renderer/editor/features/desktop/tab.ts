import type { EditorBridge } from '../../../../shared/bridge.ts'
import type { EditorController } from '../../controller/controller.ts'
import { editorBridge } from '../../route/spare-page.ts'
import { openLinkedItem } from '../sharing/link-target.ts'
import { attachMenuBar } from './menu-bar.ts'

/**
 * Gives the store a version of the document from which it can write the file's local copy. Unsupported artwork is
 * replaced in it. The code is loaded on demand, because few files contain such artwork.
 */
const provideLocalCopy = async (ed: EditorController): Promise<void> => {
  const { storeCompatibleDocument } = await import('../../export/compatible-document.ts')
  await storeCompatibleDocument(ed)
}

/** Leaves the file in a plain browser, and opens the file list instead. Saves everything that was typed until then. */
async function saveAndOpenFileList(ed: EditorController): Promise<void> {
  const { body } = document
  try {
    await ed.flush('leave')
    // Block input while saving, because anything typed now would be lost.
    body.inert = true
    await ed.source.flush()
  } catch {
    // Saving fails if the file was deleted permanently. Leave the file anyway.
    body.inert = false
  }
  location.assign(location.pathname)
}

/**
 * Connects an open file to its tab in the desktop app or browser. The tab shows the file's name, and closes or leaves
 * the file when it is deleted.
 */
export function syncTabWithFile(ed: EditorController): (() => void) | undefined {
  const bridge = editorBridge()
  let title = ed.ui.get().fileName
  const tell = () => (bridge ? bridge.tab.report({ title }) : void (document.title = title))
  const offs = [
    ed.ui.subscribe(() => {
      const { fileName } = ed.ui.get()
      if (fileName === title) return
      title = fileName
      tell()
    }),
    ed.source.onMetaChanged?.(({ fileName, trashed, deleted }) => {
      ed.ui.set({ fileName })
      if (!trashed && !deleted) return
      if (bridge) bridge.tab.close()
      else void saveAndOpenFileList(ed)
    }),
  ]
  if (bridge) offs.push(...attachToDesktopApp(ed, bridge, title))
  else tell()
  return () => offs.forEach((off) => void off?.())
}

function attachToDesktopApp(ed: EditorController, { tab, menu }: EditorBridge, title: string) {
  // If the tab was only opened in the background to create the file's local copy, create it now.
  if (new URLSearchParams(location.search).has('localCopy')) void provideLocalCopy(ed)
  tab.report({ title, status: 'ready' })
  return [
    // If this callback fails, the tab stays open and the application shows an error message.
    tab.onFlush((reason, works) => {
      const staysOpen = reason === 'hide' || reason === 'copy'
      if (reason === 'discard' && [...ed.backgroundWork].some((isBusy) => isBusy()))
        throw new Error('Something is still at work in the file')
      const flushed = ed.flush(staysOpen ? 'hide' : 'leave', works)
      return reason === 'copy' ? flushed.then(() => provideLocalCopy(ed)) : flushed
    }),
    attachMenuBar(ed, menu),
    tab.onNavigate((place) => void openLinkedItem(ed, place)),
  ]
}
