import { lazy, Suspense, useLayoutEffect, useRef, useSyncExternalStore } from 'react'
import { Portal, Toast, useT } from '../../../design/index.ts'
import { getToastSnapshot, subscribeToToasts } from '../../../design/overlay/toasts.ts'
import { useEditor } from '../../controller/hooks.ts'
import type { PluginUiStore } from '../../plugins/windows/ui-store.ts'
import { ManagePluginsDialog } from './ManagePluginsDialog.tsx'
import { NewPluginDialog } from './NewPluginDialog.tsx'
import { PluginWindow } from './PluginWindow.tsx'
import { editorPluginsOf } from './plugins.ts'
import './plugins.css'

/** Distance between the list of running plugins and the toast below it, in px. */
const TOAST_GAP_PX = 8

// loaded on demand, because it contains long type declarations that only authors of plugins need
const ApiDialog = lazy(() => import('./ApiDialog.tsx'))

/** The windows of running plugins, and the dialogs for authors of plugins. */
export function PluginWindowsAndDialogs() {
  const service = editorPluginsOf(useEditor())
  const { creating, managing, documented } = useSyncExternalStore(service.subscribe, service.get)
  return (
    <>
      <PluginWindows ui={service.ui} />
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

/** Keeps an element above the current toast, whose height varies. Returns the ref for that element. */
function useAboveToastRef() {
  const element = useRef<HTMLDivElement>(null)
  useSyncExternalStore(subscribeToToasts, getToastSnapshot)
  useLayoutEffect(() => {
    const toast = document.querySelector('.ds-toast-host')?.getBoundingClientRect()
    if (element.current)
      element.current.style.bottom = toast ? `${innerHeight - toast.top + TOAST_GAP_PX}px` : ''
  })
  return element
}

function PluginWindows({ ui }: { ui: PluginUiStore }) {
  const t = useT()
  const { windows, running } = useSyncExternalStore(ui.subscribe, ui.get)
  const aboveToast = useAboveToastRef()
  const floating = windows.filter(({ docked }) => !docked)
  // A frame loads its page again if its position in the DOM changes. The order here is therefore fixed, and `layer`
  // determines which window is in front.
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
