/** The page that plays one prototype: `?present&file=KEY&page=…&node=…`. */
import { useState } from 'react'
import { FileBlocked } from '../account/FileBlocked.tsx'
import { useFileAccessRejection } from '../account/use-file-block.ts'
import { isWebVisitor } from '../account/web-session.ts'
import { EmptyState, showToast, ToastHost, TooltipManager, useApplyTheme, useT } from '../design/index.ts'
import { fonts } from '../editor/fonts/index.ts'
import { useIsPrototypeOnly } from '../editor/route/PrototypeOnlyView.tsx'
import { editorUrl } from '../files/open-file.ts'
import { errorMessageOf } from '../load-and-run.ts'
import { useAccessErrorToasts } from './access-messages.ts'
import { openInNewTab } from './link.ts'
import { PresentationView } from './PresentationView.tsx'
import { SharePrototypeDialog } from './SharePrototypeDialog.tsx'
import { createStorePresentationSource } from './store-source.ts'
import { parsePlayerUrlOptions } from './url-options.ts'

/**
 * Opens the file in the editor. In a browser, the editor opens in a new tab. It gets `keyFromUrl`, the file's key from
 * this page's URL, which also works there.
 */
function openEditor(fileKey: string, keyFromUrl: string, page: string | undefined) {
  const bridge = window.quorix
  // With the desktop bridge in the `editor` role, the bridge opens the file at `page` under its
  // `fileKey`, and the code below is skipped.
  if (bridge?.role === 'editor') return void bridge.nav.openFile({ fileKey, pageId: page })
  // `openInNewTab` must run directly in the click, so nothing may be awaited before it. It rejects
  // when the browser opens no tab or the server can't be reached, and the toast then shows why.
  openInNewTab(async () => editorUrl(keyFromUrl)).catch((error) =>
    showToast({ kind: 'error', message: errorMessageOf(error) }),
  )
}

export default function PresentRoute() {
  useApplyTheme()
  const t = useT()
  // Stays null until the source reports a key through `setOpened`. Until then there is no "Open in
  // editor" button and the blocked page can't appear.
  const [opened, setOpened] = useState<string | null>(null)
  useAccessErrorToasts(opened)
  const closed = useFileAccessRejection(opened)
  // users who may only play the prototype get no "Open in editor" button
  const mayOpenFile = useIsPrototypeOnly(opened) === false && opened !== null
  // The initializer reads the URL on mount and keeps the result, so re-rendering doesn't create a
  // second source. Later changes to the query are not picked up.
  const [given] = useState(() => {
    const query = new URLSearchParams(location.search)
    const file = query.get('file')
    // True in a browser without the desktop bridge whose main pointer is a finger. The controls
    // then start hidden, unless the URL options, which are spread later, set `hideUi` themselves.
    const startsBare = typeof window.quorix !== 'object' && matchMedia('(pointer: coarse)').matches
    return {
      file,
      source: file ? createStorePresentationSource(file, setOpened) : null,
      page: query.get('page') ?? undefined,
      node: query.get('node') ?? undefined,
      options: { ...(startsBare && { hideUi: true }), ...parsePlayerUrlOptions(query) },
    }
  })
  const { file, source, page, node, options } = given
  // The object tells an open dialog without a screen, `{ screen: null }`, from a closed one,
  // `null`.
  const [shared, setShared] = useState<{ screen: string | null } | null>(null)
  // A function, so that each call reads the source's current key. `file!` holds because the
  // callbacks and the dialog that use it exist only when the URL names a file.
  const fileKey = () => source?.fileKey ?? file!
  // This return must stay below all hooks, because React needs the same hooks in the same order on
  // each render.
  if (closed && opened) return <FileBlocked fileKey={opened} {...closed} />
  return (
    <>
      {source && file ? (
        <PresentationView
          source={source}
          page={page}
          node={node}
          urlOptions={options}
          fonts={fonts}
          onOpenEditor={mayOpenFile ? (shown) => openEditor(fileKey(), file, shown) : undefined}
          onShare={isWebVisitor() ? undefined : (screen) => setShared({ screen })}
        />
      ) : (
        <EmptyState size="page" icon="24.play" title={t('No file to present.')} />
      )}
      {shared && (
        <SharePrototypeDialog fileKey={fileKey()} nodeId={shared.screen} onClose={() => setShared(null)} />
      )}
      <TooltipManager />
      <ToastHost />
    </>
  )
}
