import { useEffect, useRef } from 'react'
import type { FromFrame } from '../../../../shared/plugins/frame.ts'
import { PLUGIN_IFRAME_SANDBOX } from '../../plugins/windows/document.ts'
import type { PluginUiStore, PluginWindow } from '../../plugins/windows/ui-store.ts'

const number = (value: unknown) => (typeof value === 'number' && Number.isFinite(value) ? value : 0)

/** The page of a plugin's window. It reaches the editor by messages alone. */
export function PluginFrame({ window: shown, ui }: { window: PluginWindow; ui: PluginUiStore }) {
  const frame = useRef<HTMLIFrameElement>(null)
  const { runId, src, title } = shown
  const served = src !== null && 'url' in src

  useEffect(() => {
    const hear = (event: MessageEvent) => {
      const handlers = ui.handlers.get(runId)
      if (!handlers || event.source !== frame.current?.contentWindow) return
      // a page with an address of its own lies in a frame that says where each message came from
      const told: FromFrame = served ? event.data : { t: 'message', origin: event.origin, data: event.data }
      if (told.t === 'open') {
        const bridge = window.quorix
        if (bridge && 'openExternal' in bridge) bridge.openExternal(told.url)
        return
      }
      const { data } = told
      if (typeof data !== 'object' || data === null) return
      const { pluginMessage, pluginDrop } = data as Record<string, unknown>
      if ('pluginMessage' in data) handlers.message(pluginMessage, told.origin)
      else if (typeof pluginDrop === 'object' && pluginDrop !== null) {
        const drop = pluginDrop as Record<string, unknown>
        const box = frame.current.getBoundingClientRect()
        handlers.drop(drop, { x: box.x + number(drop.clientX), y: box.y + number(drop.clientY) })
      }
    }
    window.addEventListener('message', hear)
    return () => window.removeEventListener('message', hear)
  }, [ui, runId, served])

  if (src === null) return null
  const onLoad = () => {
    const target = frame.current?.contentWindow
    if (!target) return
    ui.frames.set(runId, { post: (message) => target.postMessage(message, '*') })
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
