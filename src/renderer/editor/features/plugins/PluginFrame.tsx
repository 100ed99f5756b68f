import { useEffect, useLayoutEffect, useRef } from 'react'
import { t } from '../../../../shared/i18n/index.ts'
import type {
  MessageFromPluginFrame,
  MessageToPluginFrame,
} from '../../../../shared/plugins/plugin-frame-messages.ts'
import { dismissToast, showToast } from '../../../design/index.ts'
import { PLUGIN_IFRAME_SANDBOX } from '../../plugins/windows/plugin-page.ts'
import type { PluginUiStore, PluginWindow } from '../../plugins/windows/ui-store.ts'

/**
 * Maximum number of messages per second that pages nested in a plugin's page may send directly to the editor. Plugins
 * don't need such messages. If there are more, the plugin is stopped, because they would slow the editor down.
 */
const MAX_STRAY_MESSAGES = 1000

const finiteNumber = (value: unknown) => (typeof value === 'number' && Number.isFinite(value) ? value : 0)

function openExternalUrl(url: string) {
  const bridge = window.quorix
  if (bridge && 'openExternal' in bridge) bridge.openExternal(url)
  else if (/^(https?|mailto|tel):/i.test(url)) window.open(url, '_blank', 'noopener')
}

let openLinkToast = 0

/**
 * Opens a link in a plugin. Each click can open one link immediately. If the plugin tries to open more, a toast shows
 * the URL, and the user decides.
 */
function openOrConfirmPluginLink(
  pluginName: string,
  { url, again }: Extract<MessageFromPluginFrame, { t: 'open' }>,
) {
  if (!again) return openExternalUrl(url)
  const address = url.length > 80 ? `${url.slice(0, 80)}…` : url
  // show only one of these questions at a time, however many links the plugin tries to open
  dismissToast(openLinkToast)
  openLinkToast = showToast({
    message: t('{name} wants to open {address}', { name: pluginName, address }),
    action: { label: t('Open'), onAction: () => openExternalUrl(url) },
  })
}

const isNestedFrame = (source: MessageEventSource | null, frame: Window) => {
  for (let at = source as Window | null; at && at.parent !== at; at = at.parent) if (at === frame) return true
  return false
}

/** The page of a plugin, in a sandboxed frame. It can only communicate with the editor through messages. */
export function PluginFrame({ window: shown, ui }: { window: PluginWindow; ui: PluginUiStore }) {
  const frame = useRef<HTMLIFrameElement>(null)
  const { runId, src, title, name, visible } = shown

  // If the plugin's page has the focus when it's hidden or removed, return the focus to the editor. Otherwise, the
  // editor wouldn't receive key presses.
  useLayoutEffect(
    () => () => {
      if (!frame.current || document.activeElement !== frame.current) return
      frame.current.blur()
      window.focus()
    },
    [visible],
  )

  useEffect(() => {
    let strays = 0
    let second = 0
    const onMessage = async (event: MessageEvent) => {
      const handlers = ui.handlers.get(runId)
      const source = frame.current?.contentWindow
      if (!handlers || !source) return
      if (event.source !== source) {
        if (event.timeStamp - second > 1000) [second, strays] = [event.timeStamp, 0]
        // A plugin can also send messages to the window that contains the editor's page. That window counts them
        // itself, and reports the frame that sends too many.
        const flooded =
          event.source === window.parent
            ? window[Number(event.data?.flooding)] === source
            : isNestedFrame(event.source, source) && ++strays === MAX_STRAY_MESSAGES
        if (!flooded) return
        showToast({ kind: 'error', message: t('{name} sent too many messages and was stopped', { name }) })
        return handlers.stop()
      }
      const told = event.data as MessageFromPluginFrame
      if (told.t === 'open') return openOrConfirmPluginLink(name, told)
      try {
        await handlePluginMessage(told.data, told.origin)
      } finally {
        source.postMessage({ t: 'taken' } satisfies MessageToPluginFrame, '*')
      }
    }
    async function handlePluginMessage(data: unknown, origin: string) {
      const handlers = ui.handlers.get(runId)
      if (typeof data !== 'object' || data === null) return
      const { pluginMessage, pluginDrop } = data as Record<string, unknown>
      if ('pluginMessage' in data) return handlers?.message(pluginMessage, origin)
      if (typeof pluginDrop !== 'object' || pluginDrop === null || !frame.current) return
      const drop = pluginDrop as Record<string, unknown>
      const box = frame.current.getBoundingClientRect()
      handlers?.drop(drop, { x: box.x + finiteNumber(drop.clientX), y: box.y + finiteNumber(drop.clientY) })
    }
    window.addEventListener('message', onMessage)
    return () => window.removeEventListener('message', onMessage)
  }, [ui, runId, name])

  if (src === null) return null
  const onLoad = () => {
    const target = frame.current?.contentWindow
    if (!frame.current || !target) return
    frame.current.dataset.loaded = ''
    ui.frames.set(runId, {
      post: (data) => target.postMessage({ t: 'message', data } satisfies MessageToPluginFrame, '*'),
    })
    ui.handlers.get(runId)?.loaded()
  }
  return (
    <iframe
      ref={frame}
      title={title}
      sandbox={PLUGIN_IFRAME_SANDBOX}
      allow="clipboard-write"
      onLoad={onLoad}
      {...('url' in src ? { src: src.url } : { srcDoc: src.srcdoc })}
    />
  )
}
