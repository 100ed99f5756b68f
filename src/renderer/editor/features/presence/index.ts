import type { EditorController } from '../../controller/controller.ts'
import { presenceOf } from '../../presence/service.ts'
import type { EditorParts, Feature } from '../../registry.ts'
import { runCleanups } from '../../run-cleanups.ts'
import { AvatarsOrAccountMenu } from './AvatarsOrAccountMenu.tsx'
import { attachPresence } from './attach.ts'
import { attachPresenceToasts } from './notices.ts'
import { PresenceOverlay } from './PresenceOverlay.tsx'

declare module '../../controller/ui-state.ts' {
  interface EditorUiState {
    /** Screen position at which the user opened the chat at the pointer, or null if it's closed. */
    cursorChat?: { x: number; y: number } | null
  }
}

let pointer = { x: 0, y: 0 }

/** Working together in a file: avatars and pointers of other users, chat, spotlights and audio conversations. */
export const feature: Feature = {
  places: { 'view.multiplayer': PresenceOverlay, 'header.people': AvatarsOrAccountMenu },
  commands: [
    {
      id: 'canvas.cursor-chat',
      label: 'Cursor chat',
      enabled: (ed) => presenceOf(ed)?.chatAllowed !== false,
      run: (ed) => ed.ui.set({ cursorChat: pointer }),
    },
    {
      id: 'view.multiplayer-cursors',
      label: 'Multiplayer cursors',
      checked: (ed) => ed.ui.get().multiplayerCursors !== false,
      run: (ed) => ed.ui.set({ multiplayerCursors: ed.ui.get().multiplayerCursors === false }),
    },
    {
      id: 'view.spotlight',
      label: 'Spotlight me',
      enabled: (ed) => (presenceOf(ed)?.get().peers.length ?? 0) > 0,
      checked: (ed) => presenceOf(ed)?.get().spotlightSince != null,
      run(ed) {
        const presence = presenceOf(ed)
        presence?.setSpotlight(presence.get().spotlightSince === null)
      },
    },
  ],
  attach(ed: EditorController, parts: EditorParts) {
    const follow = ({ target, clientX: x, clientY: y }: PointerEvent) => {
      if (target === ed.canvas) pointer = { x, y }
    }
    window.addEventListener('pointermove', follow, { passive: true })
    // keep the page loaded during an audio conversation, even while the user looks at another file
    const talks = () => presenceOf(ed)?.get().audio.inCall === true
    ed.backgroundWork.add(talks)
    const offs = [attachPresence(ed, parts), attachPresenceToasts(ed)].filter((off) => off !== undefined)
    return () => {
      window.removeEventListener('pointermove', follow)
      ed.backgroundWork.delete(talks)
      runCleanups(offs)
    }
  },
}
