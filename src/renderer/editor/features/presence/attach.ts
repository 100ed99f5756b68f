import type { EditorController } from '../../controller/controller.ts'
import { presenceOf } from '../../presence/service.ts'
import type { EditorParts } from '../../registry.ts'

/**
 * Sends the user's pointer, selection and view to the other users in the file, and draws their pointers on the canvas.
 */
export function attachPresence(ed: EditorController, { area, view }: EditorParts): (() => void) | undefined {
  const presence = presenceOf(ed)
  if (!presence) return
  presence.start()
  const end = new AbortController()
  const passive = { passive: true, signal: end.signal }
  const onCanvas = ({ target }: Event) => target === ed.canvas
  area.addEventListener(
    'pointermove',
    (event) => {
      if (!onCanvas(event) || ed.engine.destroyed || !presence.get().shared) return
      const { left = 0, top = 0 } = ed.canvas?.getBoundingClientRect() ?? {}
      presence.setPointer(ed.engine.screenToWorld(event.clientX - left, event.clientY - top))
    },
    passive,
  )
  area.addEventListener('pointerleave', () => presence.setPointer(null), passive)
  for (const type of ['pointerdown', 'wheel'] as const)
    area.addEventListener(type, (event) => onCanvas(event) && presence.stopFollowing(), {
      ...passive,
      capture: true,
    })
  const offs = (['selection', 'camera', 'page'] as const).map((topic) =>
    ed.store.subscribe(topic, () => presence.scheduleSend()),
  )

  // request animation frames only while a pointer moves or a chat bubble fades
  let frame = 0
  let rest: ReturnType<typeof setTimeout> | undefined
  const wake = () => {
    clearTimeout(rest)
    frame ||= requestAnimationFrame(draw)
  }
  const draw = () => {
    frame = 0
    const wait = presence.drawAndGetNextDelay()
    if (wait <= 0) wake()
    else if (wait < Number.POSITIVE_INFINITY) rest = setTimeout(wake, wait)
  }
  offs.push(presence.needsRedraw.on(wake), ed.ui.subscribe(wake), ed.store.subscribe('page', wake))

  // minimise the panels while the user follows someone, so that the canvas has more space
  let before: boolean | null = null
  offs.push(
    presence.subscribe(() => {
      const follows = presence.get().following !== null
      if (follows === (before !== null)) return
      const { uiMinimized } = ed.ui.get()
      ed.ui.set({ uiMinimized: follows || before === true })
      before = follows ? uiMinimized : null
    }),
  )
  // when panels appear or disappear, the centre of the canvas moves, so show the followed user's view again
  const room = new ResizeObserver(() => requestAnimationFrame(() => presence.showFollowedView()))
  room.observe(view)
  return () => {
    for (const off of offs) off()
    room.disconnect()
    end.abort()
    cancelAnimationFrame(frame)
    clearTimeout(rest)
    presence.stop()
  }
}
