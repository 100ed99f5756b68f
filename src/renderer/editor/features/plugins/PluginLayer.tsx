import { lazy, Suspense, useLayoutEffect, useRef, useSyncExternalStore } from 'react'
import { Portal, Toast, useT } from '../../../design/index.ts'
import { onToasts, toastSnapshot } from '../../../design/overlay/toasts.ts'
import { useEditor } from '../../controller/hooks.ts'
import type { PluginUiStore } from '../../plugins/windows/ui-store.ts'
import { ManagePluginsDialog } from './ManagePluginsDialog.tsx'
import { NewPluginDialog } from './NewPluginDialog.tsx'
import { PluginWindow } from './PluginWindow.tsx'
import { editorPluginsOf } from './plugins.ts'
import './plugins.css'

/** Between two messages, in px. */
const GAP = 8

// long, and only for those who make plugins
const ApiDialog = lazy(() => import('./ApiDialog.tsx'))

/** What plugins show over the editor, and the dialogs of those who make them. */
export function PluginLayer() {
  const service = editorPluginsOf(useEditor())
  const { creating, managing, documented } = useSyncExternalStore(service.subscribe, service.get)
  return (
    <>
      <Windows ui={service.ui} />
      {creating && <NewPluginDialog service={service} onClose={() => service.open('creating', false)} />}
      {documented && (
        <Suspense>
          <ApiDialog onClose={() => service.open('documented', false)} />
        </Suspense>
      )}
      {managing && <ManagePluginsDialog service={service} onClose={() => service.open('managing', false)} />}
    </>
  )
}

/** Keeps an element above the message that the page shows just now, however many lines that has. */
function useAboveToast() {
  const element = useRef<HTMLDivElement>(null)
  useSyncExternalStore(onToasts, toastSnapshot)
  useLayoutEffect(() => {
    const toast = document.querySelector('.ds-toast-host')?.getBoundingClientRect()
    if (element.current) element.current.style.bottom = toast ? `${innerHeight - toast.top + GAP}px` : ''
  })
  return element
}

function Windows({ ui }: { ui: PluginUiStore }) {
  const t = useT()
  const { windows, running } = useSyncExternalStore(ui.subscribe, ui.get)
  const aboveToast = useAboveToast()
  const floating = windows.filter(({ docked }) => !docked)
  // frames load anew when they change places in the page: only what lies in front does
  const placed = floating.toSorted((a, b) => (a.runId < b.runId ? -1 : 1))
  return (
    <>
      {placed.map((window) => (
        <PluginWindow key={window.runId} window={window} layer={floating.indexOf(window)} ui={ui} />
      ))}
      {running.length > 0 && (
        <Portal>
          <div ref={aboveToast} className="plugins-running">
            {running.map(({ runId, name, state }) => (
              <Toast
                key={runId}
                static
                message={t('Running {name}', { name })}
                {...(state === 'done'
                  ? { kind: 'success' }
                  : {
                      spinner: true,
                      action: { label: t('Cancel'), onAction: () => ui.stoppers.get(runId)?.() },
                    })}
              />
            ))}
          </div>
        </Portal>
      )}
    </>
  )
}
