import type { EditorController } from '../../controller/controller.ts'
import { agentPresenceOf } from './host.ts'

const MODIFIERS: ReadonlySet<string> = new Set(['Shift', 'Control', 'Alt', 'Meta'])

/** Whether a key press means that the user continues to work, and no longer wants to follow an agent. */
function keyStopsFollowing({ key, target }: Pick<KeyboardEvent, 'key' | 'target'>): boolean {
  if (key === 'Escape') return true
  if (MODIFIERS.has(key)) return false
  const field = target as HTMLElement | null
  return !field?.closest?.('input, textarea, select, [contenteditable]:not([contenteditable="false"])')
}

/** Shows agents on the canvas. If the user is following an agent, using the canvas or the keyboard ends that. */
export function startAgentPresence(ed: EditorController): () => void {
  const presence = agentPresenceOf(ed)
  const end = new AbortController()
  const follows = () => presence.get().following !== null
  const stopOnCanvas = ({ target }: Event) => {
    if (follows() && target === ed.canvas) presence.stopFollowing()
  }
  const early = { capture: true, passive: true, signal: end.signal }
  window.addEventListener('pointerdown', stopOnCanvas, early)
  window.addEventListener('wheel', stopOnCanvas, early)
  window.addEventListener(
    'keydown',
    (event) => {
      if (follows() && keyStopsFollowing(event)) presence.stopFollowing()
    },
    early,
  )
  const offs = [
    ed.store.subscribe('camera', () => presence.stopFollowingIfViewMoved()),
    ed.store.subscribe('page', () => {
      presence.stopFollowingIfPageChanged()
      presence.redraw()
    }),
    ed.ui.subscribe(() => presence.redraw()),
  ]
  presence.start()
  return () => {
    end.abort()
    for (const off of offs) off()
    presence.stop()
  }
}
