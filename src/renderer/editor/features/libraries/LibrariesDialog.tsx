/*
 * Builds the libraries dialog of the editor from the shared UI state and the library index. The
 * `librariesDialog` state decides whether anything shows, which tab is active and whether one
 * update is under review, while the dialog's content keeps the current view and the search text
 * for itself. Lists hand a library key up through callbacks, and the content answers by switching
 * from the list to a preview, a swap or the missing libraries. The section for the open file leads
 * to publishing, which replaces this dialog, or to a confirmation that unpublishes the library and
 * then reloads the list.
 */
import { type ReactNode, useEffect, useState } from 'react'
import { tp } from '../../../../shared/i18n/index.ts'
import {
  Button,
  Dialog,
  Icon,
  IconButton,
  SearchField,
  Spinner,
  showToast,
  Tabs,
  useT,
} from '../../../design/index.ts'
import { runEditorCommand } from '../../commands/index.ts'
import { useEditor, useUi } from '../../controller/hooks.ts'
import { isViewOnly } from '../../controller/modes.ts'
import { useLibraries } from '../../libraries/hooks.ts'
import { LibraryThumb } from '../../libraries/LibraryThumb.tsx'
import { librariesOf } from '../../libraries/library-index.ts'
import { findMissingLibraries } from '../../libraries/swap-library.ts'
import { withoutRemovals } from '../../libraries/updates.ts'
import './libraries.css'
import { canShowLibraryAnalytics } from './EditorLibraryAnalytics.tsx'
import {
  AvailableLibraries,
  LibraryRow,
  LibraryToggle,
  SearchResults,
  useLibraryEntries,
} from './LibraryList.tsx'
import { LibraryPreview } from './LibraryPreview.tsx'
import { LibraryUpdatesTab } from './LibraryUpdatesTab.tsx'
import { ReviewUpdateDialog } from './ReviewUpdateDialog.tsx'
import { MissingLibraries, SwapLibraryView } from './Swap.tsx'

/**
 * An `update` id in the UI state takes precedence over the tab and puts the review dialog in place
 * of the tabbed one. The tabbed content is unmounted by that, so its view and search text start
 * afresh when the user comes back from a review.
 */
export function LibrariesDialog() {
  const open = useUi((ui) => ui.librariesDialog)
  if (!open) return null
  return open.update ? <ReviewUpdateDialog id={open.update} /> : <LibrariesDialogContent tab={open.tab} />
}

/**
 * The preview and swap views can't exist without a library key, so the type ties the key to those
 * names. The tab isn't part of this type, because it lives in the shared UI state where commands
 * and other components can set it.
 */
type View = { name: 'list' } | { name: 'preview' | 'swap'; library: string } | { name: 'missing' }

function LibrariesDialogContent({ tab }: { tab: 'libraries' | 'updates' }) {
  const t = useT()
  const ed = useEditor()
  useLibraries()
  // load the list of libraries again, because there is no event when one becomes available through a folder or a link
  useEffect(() => void librariesOf(ed).refresh(), [ed])
  // View and query sit above the switch of `body`, so a user who opens a preview from search
  // results and goes back finds the same results again.
  const [view, setView] = useState<View>({ name: 'list' })
  const [query, setQuery] = useState('')
  // Setting the shared state to null is what unmounts the dialog; there is no local open flag to
  // keep in step.
  const close = () => ed.ui.set({ librariesDialog: null })
  // Going back leads to the list from each view. A swap that was started from the missing
  // libraries therefore doesn't return to those.
  const back = () => setView({ name: 'list' })
  // These are the updates of all pages, whatever scope the updates tab has selected. The badge
  // leaves removals out, so with two changed assets and one removed asset it shows 2, although the
  // tab lists three rows.
  const updates = librariesOf(ed).availableUpdates()
  const preview = (library: string) => setView({ name: 'preview', library })

  // The tabs and the search field belong to the list view alone. The other views bring their own
  // way back and replace the whole body, title bar excepted.
  let body: ReactNode
  if (view.name === 'preview')
    body = (
      <LibraryPreview
        library={view.library}
        onBack={back}
        onSwap={() => setView({ name: 'swap', library: view.library })}
      />
    )
  else if (view.name === 'swap') body = <SwapLibraryView library={view.library} onBack={back} />
  else if (view.name === 'missing')
    body = <MissingLibraries onBack={back} onSwap={(library) => setView({ name: 'swap', library })} />
  else
    body = (
      <>
        <div className="libraries-head">
          <Tabs
            label={t('Libraries')}
            value={tab}
            tabs={[
              { value: 'libraries', label: t('Libraries') },
              { value: 'updates', label: t('Updates'), badge: withoutRemovals(updates).length },
            ]}
            onChange={(next) => ed.ui.set({ librariesDialog: { tab: next } })}
          />
          {tab === 'libraries' && (
            <SearchField
              value={query}
              onChange={setQuery}
              label={t('Search libraries')}
              placeholder={t('Search libraries')}
              // the dialog opens with the focus in this field, so Escape also has to close the dialog from here
              onExit={(reason) => reason === 'escape' && close()}
            />
          )}
        </div>
        {tab === 'updates' ? (
          <LibraryUpdatesTab />
        ) : query.trim() ? (
          <SearchResults query={query.trim()} onOpen={preview} />
        ) : (
          <AddedLibraries onOpen={preview} onMissing={() => setView({ name: 'missing' })} />
        )}
      </>
    )
  return (
    <Dialog open title={t('Libraries')} className="libraries-dialog" onClose={close}>
      {body}
    </Dialog>
  )
}

function AddedLibraries({ onOpen, onMissing }: { onOpen: (library: string) => void; onMissing: () => void }) {
  const t = useT()
  const ed = useEditor()
  const state = useLibraries()
  const { entries, enabled } = useLibraryEntries()
  // Filters the entries rather than mapping the enabled keys, so the rows keep the order of the
  // entries. Libraries that are enabled but can't be found are among the entries too, which lets
  // the user switch them off here.
  const added = entries.filter(({ fileKey }) => enabled.includes(fileKey))
  const own = ed.source.libraries?.libraryKey ?? ''
  // Derived from the copies in the file as well as from the library state. At zero the warning
  // button isn't rendered at all.
  const missing = findMissingLibraries(state, librariesOf(ed).copies(), own).length
  // This return has to stay below the hooks, since React needs the same hooks in the same order
  // both while loading and afterwards.
  if (state.loading) return <Spinner />
  return (
    <>
      <ThisFileSection />
      {missing > 0 && (
        <button type="button" className="libraries-missing" onClick={onMissing}>
          <Icon name="24.warning" />
          {tp(missing, '{n} missing library', '{n} missing libraries')}
          <Icon name="16.chevron.right" />
        </button>
      )}
      {added.length > 0 && (
        <section>
          <h3>{t('Added to this file')}</h3>
          <ul>
            {added.map((entry) => (
              <LibraryRow key={entry.fileKey} entry={entry} onOpen={onOpen}>
                <LibraryToggle entry={entry} />
              </LibraryRow>
            ))}
          </ul>
        </section>
      )}
      <AvailableLibraries onOpen={onOpen} />
    </>
  )
}

/** Shows whether this file is published as a library, with buttons to publish it or to remove it from the libraries. */
function ThisFileSection() {
  const t = useT()
  const ed = useEditor()
  const { own } = useLibraries()
  const name = useUi((ui) => ui.fileName)
  const [removing, setRemoving] = useState(false)
  const published = own?.status === 'published'
  // True for view-only access. It hides the publish and remove buttons, but the name and the
  // status stay visible.
  const looks = isViewOnly(ed)
  // The comparison with the published state is skipped for a file that isn't published, so
  // `changed` implies `published`. The status text and the button style below build on that.
  const changed = published && librariesOf(ed).hasUnpublishedChanges()
  const status = !published
    ? t('Not published as a library')
    : changed
      ? t('Changed since it was published')
      : t('Published')
  // The publish button is prominent when there is something to publish: a first version or
  // changes. Its handler closes this dialog and opens the publish dialog in one state update, so
  // the two aren't open together.
  return (
    <section>
      <h3>{t('This file')}</h3>
      <div className="library-row">
        <span className="library-thumb">
          {published ? (
            <LibraryThumb library={ed.source.libraries?.libraryKey ?? null} />
          ) : (
            <Icon name="24.file" />
          )}
        </span>
        <span className="library-row-name">
          <strong>{name}</strong>
          <small>{status}</small>
        </span>
        {canShowLibraryAnalytics(ed) && (
          <IconButton
            icon="24.chart"
            label={t('Library analytics')}
            onClick={() => runEditorCommand(ed, 'file.library-analytics')}
          />
        )}
        {published && !looks && (
          <IconButton icon="24.trash" label={t('Remove library')} onClick={() => setRemoving(true)} />
        )}
        {!looks && (
          <Button
            variant={changed || !published ? 'primary' : 'secondary'}
            onClick={() => ed.ui.set({ librariesDialog: null, publishOpen: true })}
          >
            {t('Publish…')}
          </Button>
        )}
      </div>
      {removing && <UnpublishLibraryDialog onClose={() => setRemoving(false)} />}
    </section>
  )
}

function UnpublishLibraryDialog({ onClose }: { onClose: () => void }) {
  const t = useT()
  const ed = useEditor()
  const [busy, setBusy] = useState(false)
  // The order matters: the list is loaded again after the unpublishing has finished, and the
  // dialog closes after that, so the section behind it doesn't reappear with the old status.
  const remove = async () => {
    setBusy(true)
    try {
      await ed.source.libraries?.unpublish()
      await librariesOf(ed).refresh()
      showToast({ kind: 'success', message: t('Library unpublished') })
      onClose()
    } catch (error) {
      console.error('editor: the library stays published', error)
      showToast({ kind: 'error', message: t("The library couldn't be unpublished") })
      // The error path has to release the buttons, because the dialog stays open for another
      // attempt. After a success `onClose` removes the dialog, and the busy state goes with it.
      setBusy(false)
    }
  }
  const footer = (
    <>
      <Button disabled={busy} onClick={onClose}>
        {t('Cancel')}
      </Button>
      <Button variant="destructive" loading={busy} onClick={() => void remove()}>
        {t('Remove library')}
      </Button>
    </>
  )
  return (
    <Dialog open title={t('Remove library')} onClose={onClose} footer={footer}>
      {t(
        'This action will remove all of the components in this file from the library. Files that use them keep their copies.',
      )}
    </Dialog>
  )
}
