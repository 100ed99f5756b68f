import type { EditorBridge } from '../../../../shared/bridge.ts'
import type { EditorController } from '../../controller/controller.ts'
import { editorBridge } from '../../route/adoption.ts'
import { showPlace } from '../sharing/intent.ts'
import { attachMenuBar } from './menu.ts'

/** Few files hold what it is about. */
const giveCopy = async (ed: EditorController): Promise<void> => {
  const { giveForCopy } = await import('../../export/plain-document.ts')
  await giveForCopy(ed)
}

/** Leaves a browser's page to the list of files. All that was typed until then comes back with the file. */
async function goHome(ed: EditorController): Promise<void> {
  const { body } = document
  try {
    await ed.flush('leave')
    // whoever types on sees no letter that isn't kept
    body.inert = true
    await ed.source.flush()
  } catch {
    // a file that is gone for good takes nothing
    body.inert = false
  }
  location.assign(location.pathname)
}

/** Joins an open file to its tab: the desktop application's, or the browser's. */
export function attachDesktop(ed: EditorController): (() => void) | undefined {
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
      else void goHome(ed)
    }),
  ]
  if (bridge) offs.push(...joinDesktop(ed, bridge, title))
  else tell()
  return () => offs.forEach((off) => void off?.())
}

function joinDesktop(ed: EditorController, { tab, menu }: EditorBridge, title: string) {
  // opened unseen, for nothing else
  if (new URLSearchParams(location.search).has('localCopy')) void giveCopy(ed)
  tab.report({ title, status: 'ready' })
  return [
    // a failure keeps the tab open and reaches the user in the application's own words
    tab.onFlush((reason, works) => {
      const staysOpen = reason === 'hide' || reason === 'copy'
      if (reason === 'discard' && [...ed.atWork].some((isBusy) => isBusy()))
        throw new Error('Something is still at work in the file')
      const flushed = ed.flush(staysOpen ? 'hide' : 'leave', works)
      return reason === 'copy' ? flushed.then(() => giveCopy(ed)) : flushed
    }),
    attachMenuBar(ed, menu),
    tab.onNavigate((place) => void showPlace(ed, place)),
  ]
}
