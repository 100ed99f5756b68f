/*
 * Plays a page's prototype over the editor while `presenting` is set in the UI state, and
 * registers the two commands that lead there. Both commands call `presentPrototype`, which opens
 * the prototype elsewhere or sets `presenting`; closing the player sets it back to null.
 */
import { useMemo, useState } from 'react'
import { PresentationView } from '../../../present/PresentationView.tsx'
import { SharePrototypeDialog } from '../../../present/SharePrototypeDialog.tsx'
import { useEditor, useUi } from '../../controller/hooks.ts'
import { fonts } from '../../fonts/index.ts'
import type { Feature } from '../../registry.ts'
import { createEditorPresentationSource, handOverPlayerEngine } from './source.ts'
import { presentPrototype } from './start.ts'

function Presenting() {
  const presenting = useUi((ui) => ui.presenting)
  // The key gives another page a new player with its own source, while a new start node on the
  // same page only changes the props.
  return presenting && <Presentation key={presenting.page} {...presenting} />
}

function Presentation({ page, node }: { page: string; node?: string | null }) {
  const ed = useEditor()
  const source = useMemo(() => createEditorPresentationSource(ed, page), [ed, page])
  const { fileKey } = ed.source
  // Null means that the dialog is closed; `{ screen: null }` opens it without a particular screen.
  const [shared, setShared] = useState<{ screen: string | null } | null>(null)
  const close = () => {
    // This has to precede the reset of `presenting`, which removes the player. A kept preview
    // already has its own player, so nothing is handed over then.
    if (!ed.ui.get().previewKept) handOverPlayerEngine(ed, page)
    ed.ui.set({ presenting: null })
    ed.engine.canvas?.focus({ preventScroll: true })
  }
  return (
    <div className="presenting">
      <PresentationView
        source={source}
        page={page}
        node={node ?? undefined}
        fonts={fonts}
        onShare={fileKey ? (screen) => setShared({ screen }) : undefined}
        onClose={close}
      />
      {shared && fileKey && (
        <SharePrototypeDialog fileKey={fileKey} nodeId={shared.screen} onClose={() => setShared(null)} />
      )}
    </div>
  )
}

export const feature: Feature = {
  places: { 'over.presenting': Presenting },
  commands: [
    { id: 'view.present', label: 'Present', run: (ed) => void presentPrototype(ed) },
    {
      id: 'view.present-here',
      label: 'Present in this tab',
      run: (ed) => void presentPrototype(ed, { here: true }),
    },
  ],
}
