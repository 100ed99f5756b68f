/*
 * Shows the Vuzir connection dialog while `ui.vuzirConnect` holds a prompt, and sets it to null on
 * close.
 */
import { VuzirConnectDialog } from '../../../vuzir/VuzirConnectDialog.tsx'
import { useEditor, useUi } from '../../controller/hooks.ts'
import './pasted-images.ts'

export function VuzirConnectDialogHost() {
  const ed = useEditor()
  const prompt = useUi((ui) => ui.vuzirConnect)
  return prompt && <VuzirConnectDialog {...prompt} onClose={() => ed.ui.set({ vuzirConnect: null })} />
}
