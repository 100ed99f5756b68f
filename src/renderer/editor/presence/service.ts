/*
 * Joins the editor of one open file to its multiplayer room. A `Presence` gets a room connection
 * that passes on just this file's events, callbacks that read and move the editor's view, and the
 * browser's audio devices. The people it wants drawn go through the file's `PresenceSink` to the
 * engine. Sink and presence are both obtained through `perFileService`, so callers pass the
 * controller and construct neither themselves.
 */
import type { MultiplayerEvent } from '../../../shared/store/index.ts'
import { getStoreClient } from '../../../store/page/index.ts'
import type { EditorController } from '../controller/controller.ts'
import { preferenceValue } from '../controller/preferences.ts'
import { perFileService } from '../file-services.ts'
import { createBrowserAudioDevices } from './audio-devices.ts'
import { Presence, type RoomConnection, type RoomEvent } from './presence.ts'
import { PresenceSink } from './presence-sink.ts'

/**
 * Merges the field into the interface of the controller's module, so `ui.get()` is typed with it
 * here.
 */
declare module '../controller/ui-state.ts' {
  interface EditorUiState {
    /** Whether other people's pointers are shown. True if undefined. */
    multiplayerCursors?: boolean
  }
}

/** Calls the listener with all events about one file and its room. Returns a function that stops this. */
export function watchFileEvents(fileKey: string, listener: (event: MultiplayerEvent) => void): () => void {
  return getStoreClient().multiplayer.watch((event) => {
    if (event.fileKey === fileKey) listener(event)
  })
}

function createRoomConnection(fileKey: string): RoomConnection {
  const { multiplayer } = getStoreClient()
  return {
    fileState: () => multiplayer.fileState(fileKey),
    watch: (listener) =>
      watchFileEvents(fileKey, ({ state, message }) => {
        // For another kind of message, or none, this is `false`. Spreading `false` adds no key, so
        // the listener then gets `state` alone.
        const signal = message?.t === 'signal' && { signal: { from: message.from, data: message.data } }
        listener({ state, ...signal } satisfies RoomEvent)
      }),
    sendPresence: (data) => multiplayer.presence(fileKey, data),
    signal: (to, data) => multiplayer.signal(fileKey, to, data),
  }
}

export const presenceSinkOf = perFileService(
  ({ engine }: Pick<EditorController, 'engine'>) => new PresenceSink(engine),
)

function createPresence(ed: EditorController, fileKey: string): Presence {
  const { engine, store, ui } = ed
  return new Presence(
    createRoomConnection(fileKey),
    {
      page: () => store.page,
      selection: () => store.selection.refs,
      view() {
        // The centre can't be read from a destroyed engine, so null means that there is no view.
        if (engine.destroyed) return null
        const { x, y } = engine.viewCenter()
        return { x, y, zoom: store.camera.zoom }
      },
      show(page, view) {
        if (engine.destroyed) return
        // The page changes first, so that the centring below applies to the page that was asked
        // for.
        if (page !== store.page) engine.setCurrentPage(page)
        if (view) engine.centerOn(view.x, view.y, view.zoom)
      },
      drawPeople: (people) => presenceSinkOf(ed).set('people', people),
      showsCursors: () => ui.get().multiplayerCursors !== false,
      followsSpotlight: () => preferenceValue(ui.get(), 'spotlightAutoFollow'),
    },
    createBrowserAudioDevices(),
  )
}

const presenceHolderOf = perFileService((ed: EditorController) => {
  const { fileKey } = ed.source
  // Without a file key there is no room to join. The holder object then carries null, and its
  // `dispose` does nothing.
  const presence = fileKey ? createPresence(ed, fileKey) : null
  return { presence, dispose: () => presence?.stop() }
})

/** Returns the presence service of an open file, or null for a document that exists only in this page. */
export const presenceOf = (ed: EditorController): Presence | null => presenceHolderOf(ed).presence
