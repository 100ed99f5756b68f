/*
 * Shows the preview window over the editor and adds the command that toggles it. The command only
 * sets or clears `preview`; the component copies that value to `previewKept` and goes on rendering
 * the copy, hidden, after `preview` is cleared.
 */
import { useEffect } from 'react'
import { useEditor, useUi } from '../../controller/hooks.ts'
import type { Feature } from '../../registry.ts'
import { presentationStartNode } from '../presentation/start.ts'
import { type Preview, PreviewWindow } from './PreviewWindow.tsx'

/**
 * The preview window. When the user closes it, it's only hidden, so that it can continue at once when it's opened
 * again.
 */
function InlinePreview() {
  const ed = useEditor()
  const preview = useUi((ui) => ui.preview)
  const kept = useUi((ui) => ui.previewKept)
  const presenting = useUi((ui) => ui.presenting)
  // Starting a presentation while the preview is closed drops the kept one, which unmounts its
  // player. The comparison is by identity, so storing the same object ends the updates.
  useEffect(() => {
    if (preview && preview !== kept) ed.ui.set({ previewKept: preview })
    else if (presenting && !preview && kept) ed.ui.set({ previewKept: null })
  }, [ed, preview, kept, presenting])
  const shown = preview ?? kept
  // Only a change of page mounts a new window; another node reaches the existing one as a prop.
  return shown && <PreviewWindow key={shown.page} {...shown} open={!!preview} />
}

const previewOfPage = ({ store }: { store: { page: string } }, node: string | null): Preview => ({
  page: store.page,
  node,
})

export const feature: Feature = {
  places: { 'over.inline-preview': InlinePreview },
  commands: [
    {
      id: 'view.preview',
      label: 'Preview',
      checked: (ed) => ed.ui.get().preview !== null,
      run: (ed) =>
        ed.ui.set({
          preview: ed.ui.get().preview ? null : previewOfPage(ed, presentationStartNode(ed) ?? null),
        }),
    },
  ],
}
