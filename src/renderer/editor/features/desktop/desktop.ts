import type { EditorController } from '../../controller/controller.ts'
import { editorBridge } from '../../route/adoption.ts'
import { showPlace } from '../sharing/intent.ts'
import { attachMenuBar } from './menu.ts'

/** Few files hold what it is about. */
const giveCopy = async (ed: EditorController): Promise<void> => {
  const { giveForCopy } = await import('../../export/plain-document.ts')
  await giveForCopy(ed)
}

/** Joins an open file to its tab of the desktop application; nothing happens in a plain browser. */
export function attachDesktop(ed: EditorController): (() => void) | undefined {
  const bridge = editorBridge()
  if (!bridge) return undefined
  // opened unseen, for nothing else
  if (new URLSearchParams(location.search).has('localCopy')) void giveCopy(ed)
  let title = ed.ui.get().fileName
  bridge.tab.report({ title, status: 'ready' })
  const offs = [
    // a failure keeps the tab open and reaches the user in the application's own words
    bridge.tab.onFlush((reason) => {
      const staysOpen = reason === 'hide' || reason === 'copy'
      if (reason === 'discard' && [...ed.atWork].some((works) => works()))
        throw new Error('Something is still at work in the file')
      const flushed = ed.flush(staysOpen ? 'hide' : 'leave')
      return reason === 'copy' ? flushed.then(() => giveCopy(ed)) : flushed
    }),
    ed.ui.subscribe(() => {
      const { fileName } = ed.ui.get()
      if (fileName === title) return
      title = fileName
      bridge.tab.report({ title })
    }),
    ed.source.onMetaChanged?.(({ fileName, trashed, deleted }) => {
      ed.ui.set({ fileName })
      if (trashed || deleted) bridge.tab.close()
    }),
    attachMenuBar(ed, bridge.menu),
    bridge.tab.onNavigate((place) => void showPlace(ed, place)),
  ]
  return () => offs.forEach((off) => void off?.())
}
