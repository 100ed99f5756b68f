/*
 * Follows the sharing state of the open file and keeps the editor's rights in line with it. States
 * arrive in two ways, from the events of the multiplayer service and from one request at the
 * start, and both are handled by the same method. That method updates the ui flag and, if the
 * viewer status has changed, applies the mode to the engine. The mode code reads the status back
 * through the viewOnly provider registered here. Events can also report that the file was replaced
 * or is gone, which leads to a message.
 */
import { t } from '../../../../shared/i18n/index.ts'
import type { MultiplayerEvent } from '../../../../shared/store/index.ts'
import { hasViewerRole } from '../../../../shared/store/multiplayer.ts'
import { getStoreClient } from '../../../../store/page/index.ts'
import { showToast } from '../../../design/index.ts'
import { openFile } from '../../../files/open-file.ts'
import type { EditorController } from '../../controller/controller.ts'
import { applyModeToEngine, provideForModes } from '../../controller/modes.ts'
import { mayManageFile } from '../../controller/permissions.ts'
import { perFileService } from '../../file-services.ts'

/**
 * Adapts the open file to the user's rights, for example when they may only view it from now on. Also tells the user if
 * the file was deleted, or replaced by a newer version.
 */
class AccessChanges {
  isViewer: boolean
  #stop = () => {}

  constructor(private readonly ed: EditorController) {
    // The starting value comes from how the file was opened. A file without a key keeps it, since
    // nothing is watched then.
    this.isViewer = ed.source.viewOnly === true
    const { fileKey } = ed.source
    if (!fileKey) return
    const { multiplayer } = getStoreClient()
    // Watching starts before the state is requested, so a change in between isn't missed.
    this.#stop = multiplayer.watch((event) => {
      const { state, replacedBy, replacedWhy, isOver } = event
      // The watcher also receives events of other files.
      if (event.fileKey !== fileKey) return
      this.#take(state)
      if (replacedBy) showFileReplacedToast(replacedBy, replacedWhy)
      if (isOver)
        showToast({
          message: t('This file was deleted, or isn’t shared with you any more. You keep this copy.'),
          duration: 0,
        })
    })
    // fails if there is no service for shared files; nothing has to be adapted then
    multiplayer.fileState(fileKey).then(
      (state) => this.#take(state),
      () => {},
    )
  }

  #take(state: MultiplayerEvent['state']): void {
    const { shared, role } = state
    // The viewer role restricts the editor only while the file is shared.
    const isViewer = shared && role === 'viewer'
    // The flag is written only if both answers are equal. For example, a user who may manage the
    // file but now has the viewer role gives true and true, so onlyViews becomes true. If the
    // answers differ, the flag is left alone.
    if (mayManageFile(this.ed) === hasViewerRole(state)) this.ed.ui.set({ onlyViews: hasViewerRole(state) })
    if (isViewer === this.isViewer) return
    // Must be set before the mode is applied, because the viewOnly provider reads this field.
    this.isViewer = isViewer
    applyModeToEngine(this.ed)
  }

  dispose(): void {
    this.#stop()
  }
}

export const accessChangesOf = perFileService((ed: EditorController) => new AccessChanges(ed))
provideForModes({ viewOnly: (ed) => accessChangesOf(ed).isViewer })

/**
 * The key is that of the replacing file, which the button opens. A missing or different reason
 * gets the last, general text.
 */
function showFileReplacedToast(fileKey: string, reason: MultiplayerEvent['replacedWhy']): void {
  const message =
    reason === 'read-only'
      ? t(
          'Your changes couldn’t be saved: you can only view this file now. They’re kept in this copy, in your drafts; the latest version is in your files.',
        )
      : reason === 'too-large'
        ? t(
            'A change was too large to save to this file. It’s kept in this copy, in your drafts; the latest version is in your files.',
          )
        : reason === 'parted'
          ? t(
              'The server was set back to an earlier state and lacks changes that were made in this file. They’re kept in this copy, in your drafts; the latest version is in your files.',
            )
          : t(
              'This file changed a lot while you were away. The latest version is in your files; this copy is no longer shared.',
            )
  showToast({
    message,
    duration: 0,
    action: { label: t('Open latest'), onAction: () => void openFile(fileKey) },
  })
}
