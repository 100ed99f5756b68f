/*
 * Lets the user publish the file's components, styles and variables as a library, or first move
 * the file out of Drafts. Opening the dialog creates one draft, runs the checks on it and turns
 * both into rows, which stay fixed while the user ticks them. The plan is derived again from the
 * draft and the ticked keys, so it also covers dependencies. Publishing hands the draft and the
 * user's choices to a background job and closes the dialog at once. For a file in Drafts no draft
 * is created until the move has changed `inDrafts`.
 */
import { useEffect, useMemo, useState } from 'react'
import { tp, t as translate } from '../../../../shared/i18n/index.ts'
import {
  Button,
  Dialog,
  EmptyState,
  Select,
  Spinner,
  showToast,
  TextArea,
  TextInput,
  useT,
} from '../../../design/index.ts'
import { useDraft } from '../../../form-drafts.ts'
import { useEditor, useUi } from '../../controller/hooks.ts'
import { useLibraries } from '../../libraries/hooks.ts'
import { checkDraft, componentErrorText, type PublishChecks } from '../../libraries/publishing/checks.ts'
import { createPublishDraft, type PublishDraft } from '../../libraries/publishing/publish-draft.ts'
import { publishErrorText, publishInBackground } from '../../libraries/publishing/publish-in-background.ts'
import { isChangedItem, planPublication } from '../../libraries/publishing/publish-plan.ts'
import { ChangeList, type ChangeRow } from './ChangeList.tsx'

/**
 * The content is mounted only while `publishOpen` is set, so its state starts afresh and a new
 * draft is created each time the dialog opens.
 */
export function PublishDialog() {
  const ed = useEditor()
  const open = useUi((ui) => ui.publishOpen)
  return open ? <PublishDialogContent onClose={() => ed.ui.set({ publishOpen: false })} /> : null
}

/**
 * The keys are the limit codes that the checks report. The texts stay untranslated here and go
 * through `translate` when a row is built, so they follow the language in use at that moment.
 */
const LIMIT_MESSAGES = {
  TOO_MANY_MODES_ERROR: 'This collection has too many modes to be published',
  TOO_MANY_VARIABLES_ERROR: 'This collection has too many variables to be published',
}

/**
 * Converts the changes that can be published into rows for the dialog. Each row includes the errors that prevent its
 * asset from being published.
 */
function changeRowsOf({ items, removed, movedOut, moves }: PublishDraft, checks: PublishChecks): ChangeRow[] {
  // Maps the key an item has in this file to the name of the library it came from. Items that
  // didn't move have no entry and therefore get no note.
  const from = new Map(moves.map(({ item, fromName }) => [item.key, fromName]))
  return [
    ...items.filter(isChangedItem).map(({ key, name, kind, status, guid }): ChangeRow => {
      // A limit belongs to a collection as a whole, so its message is put before the other errors.
      // Either kind of error makes the row unpublishable.
      const limit = checks.limits.get(key)
      const errors = (checks.errors.get(key) ?? []).map(componentErrorText)
      const fromName = from.get(key)
      return {
        key,
        name,
        kind,
        status: status === 'created' ? 'created' : 'modified',
        node: guid,
        errors: limit ? [translate(LIMIT_MESSAGES[limit]), ...errors] : errors,
        ...(fromName && { note: translate('From {name}', { name: fromName }) }),
      }
    }),
    ...removed.map(
      (asset): ChangeRow => ({
        key: asset.key,
        name: asset.name,
        kind: asset.kind,
        status: 'removed',
        asset,
        errors: [],
      }),
    ),
    ...movedOut.map(
      ({ key, name, kind, asset, toName }): ChangeRow => ({
        key,
        name,
        kind,
        status: 'moved',
        ...(asset && { asset }),
        errors: [],
        note: translate('To {name}', { name: toName }),
      }),
    ),
  ]
}

function PublishDialogContent({ onClose }: { onClose: () => void }) {
  const t = useT()
  const ed = useEditor()
  const { inDrafts, own, org } = useLibraries()
  // Null means that the user hasn't touched the setting. The select then shows the organisation's
  // current scope, and `publish` leaves `scope` out instead of sending a value nobody chose.
  const [scope, setScope] = useState<'team' | 'org' | null>(null)
  const name = useUi((ui) => ui.fileName)
  const [found, setFound] = useState<{ draft: PublishDraft; rows: ChangeRow[] } | null>(null)
  const [selected, setSelected] = useState<ReadonlySet<string>>(new Set())
  // The description is kept as a form draft under the file's key. It is forgotten on Cancel and
  // after a successful publication, but not when the dialog is closed through its own `onClose`.
  const [description, setDescription, forget] = useDraft(`publish:${ed.source.fileKey}`, '')
  // Holds the old keys of the moved items that are to be published as copies. A key that isn't in
  // the set means a move, which is the default.
  const [copies, setCopies] = useState<ReadonlySet<string>>(new Set())
  // Reads the draft and its errors once per editor and `inDrafts` value. Moving the file out of
  // Drafts changes `inDrafts`, so the effect runs again and gets past the early return.
  useEffect(() => {
    if (inDrafts) return
    let wanted = true
    const read = async () => {
      const draft = await createPublishDraft(ed)
      const rows = changeRowsOf(draft, await checkDraft(ed, draft))
      if (!wanted) return
      setFound({ draft, rows })
      // Rows without errors start out ticked. With three rows of which one has an error, two keys
      // are selected, so a faulty asset doesn't block the others unless one of them depends on it.
      setSelected(new Set(rows.flatMap(({ key, errors }) => (errors.length > 0 ? [] : [key]))))
    }
    // A failure is logged even if the dialog is already closed, but the message and the closing
    // are skipped then. Otherwise a late error could close a dialog that was opened again in the
    // meantime.
    read().catch((error) => {
      console.error('editor: nothing to publish from', error)
      if (!wanted) return
      showToast({ kind: 'error', message: publishErrorText(error) })
      onClose()
    })
    // Results that arrive after the cleanup are dropped, so they can't overwrite the state of a
    // newer run.
    return () => {
      wanted = false
    }
    // the draft is created only once, so the dialog doesn't list changes that are made while it is open
  }, [ed, inDrafts])
  // This hook has to stay above the early return for Drafts, because React needs the same hooks in
  // the same order on every render.
  const plan = useMemo(() => (found ? planPublication(found.draft, selected) : null), [found, selected])
  if (inDrafts) return <MoveOutOfDraftsDialog onClose={onClose} />

  // Without a draft there are no rows, so nothing is going to be published and the main button
  // stays disabled while the spinner is shown.
  const rows = found?.rows ?? []
  // assets that the selected ones depend on are published too
  const going = rows.filter(
    ({ key, status }) => status === 'moved' || selected.has(key) || plan?.chosen.has(key),
  )
  // Errors count for dependencies as well. If a ticked component is fine but needs a style with an
  // error, the plan adds the style to `going` and publishing is blocked.
  const blocked = going.some(({ errors }) => errors.length > 0)
  // an unpublished library can be published again even if nothing has changed
  const isBack = own?.status === 'unpublished' && !!found && found.draft.items.length > 0
  // Collects the choices and starts the publication without waiting for it.
  const publish = () => {
    if (!found) return
    // Every move gets an explicit mode, looked up by its old key. With moves A and B and only B in
    // `copies`, the map is A to 'move' and B to 'copy'.
    const moveModes = new Map(
      found.draft.moves.map(({ from }) => [from.oldKey, copies.has(from.oldKey) ? 'copy' : 'move'] as const),
    )
    const choices = {
      selected,
      description: description.trim(),
      moveModes,
      ...(scope && { scope }),
    }
    // The description is forgotten only when the job reports success. After a failure the text is
    // still there when the dialog is opened again.
    void publishInBackground(ed, found.draft, choices, { name }).done.then((done) => done && forget())
    onClose()
  }
  const cancel = () => {
    forget()
    onClose()
  }
  const hidden = found?.draft.hidden.length ?? 0
  // The count includes dependencies and moved assets, not just ticked rows: two ticked rows, one
  // dependency and one asset that moved away give "Publish 4 changes". With a count of zero the
  // button works only for bringing back an unpublished library.
  const footer = (
    <>
      <span className="publish-note">
        {hidden > 0 &&
          tp(hidden, '{n} asset is hidden from publishing', '{n} assets are hidden from publishing')}
      </span>
      <Button onClick={cancel}>{t('Cancel')}</Button>
      <Button variant="primary" disabled={(going.length === 0 && !isBack) || blocked} onClick={publish}>
        {going.length > 0 ? tp(going.length, 'Publish {n} change', 'Publish {n} changes') : t('Publish')}
      </Button>
    </>
  )
  return (
    <Dialog
      open
      size="medium"
      title={own?.status === 'published' ? t('Publish changes') : t('Publish as library')}
      className="libraries-dialog"
      onClose={onClose}
      footer={footer}
    >
      {!found ? (
        <Spinner />
      ) : rows.length === 0 && !isBack ? (
        <EmptyState
          icon="24.check"
          title={t('Nothing to publish')}
          body={t('Components, styles and variables that you add or change show up here.')}
        />
      ) : (
        <>
          <TextArea
            label={t('Description')}
            placeholder={t('What changed? People who use this library read it.')}
            value={description}
            onChange={setDescription}
            minRows={2}
          />
          {org && (
            <div className="library-row">
              <span className="library-row-name">
                <strong>{t('Who can use this library')}</strong>
              </span>
              <Select
                label={t('Who can use this library')}
                width={240}
                disabled={!org.canShare}
                value={scope ?? org.scope ?? 'team'}
                options={[
                  { value: 'team', label: t('Files of this team') },
                  { value: 'org', label: t('All files of {org}', { org: org.orgName }) },
                ]}
                onChange={setScope}
              />
            </div>
          )}
          {found.draft.moves.map(({ item, from, fromName }) => (
            <div key={item.key} className="library-row">
              <span className="library-row-name">
                <strong>{item.name}</strong>
                <small>{t('Came from {name}', { name: fromName })}</small>
              </span>
              <Select
                label={t('What becomes of {name}', { name: item.name })}
                width={180}
                value={copies.has(from.oldKey) ? 'copy' : 'move'}
                options={[
                  { value: 'move', label: t('Move it here') },
                  { value: 'copy', label: t('Publish a copy') },
                ]}
                onChange={(mode) => {
                  // The set is copied before it is changed, because React skips the render if it
                  // gets the same object back.
                  const next = new Set(copies)
                  if (mode === 'copy') next.add(from.oldKey)
                  else next.delete(from.oldKey)
                  setCopies(next)
                }}
              />
            </div>
          ))}
          {rows.length === 0 && (
            <p>{t('Nothing changed since this library was removed. It comes back as it was.')}</p>
          )}
          <ChangeList rows={rows} selected={selected} plan={plan!} onSelect={setSelected} />
        </>
      )}
    </Dialog>
  )
}

/** Asks the user to move the file out of Drafts first. Only files in a folder can be published as libraries. */
function MoveOutOfDraftsDialog({ onClose }: { onClose: () => void }) {
  const t = useT()
  const ed = useEditor()
  const ops = ed.source.fileOps
  // folders of an organisation belong to teams, so they can't be created here, only in the file browser
  const isOrgs = useLibraries().org !== null
  // Null means that the folders are still being read, which keeps the button disabled. An empty
  // array means that there are none to choose from.
  const [folders, setFolders] = useState<{ value: string; label: string }[] | null>(null)
  // Null stands for a new folder, or in an organisation for the lack of a usable one.
  const [folder, setFolder] = useState<string | null>(null)
  const [name, setName] = useState(t('Libraries'))
  const [busy, setBusy] = useState(false)
  // A missing `fileOps` and a failed request both end in an empty list, so outside an organisation
  // the user can still create a folder. The first folder found is selected in advance.
  useEffect(() => {
    let wanted = true
    void (ops?.folders() ?? Promise.resolve([]))
      .catch(() => [])
      .then((list) => {
        // Entries without an id are left out. They couldn't be a target, and the select already
        // uses the empty value for "New folder".
        const found = list.flatMap((each) => (each.id ? [{ value: each.id, label: each.name }] : []))
        if (!wanted) return
        setFolders(found)
        setFolder(found[0]?.value ?? null)
      })
    return () => {
      wanted = false
    }
  }, [ops])
  // Creates the folder first if none is selected, then moves the file into it. If the move fails
  // after that, the new folder remains.
  const move = async () => {
    if (!ops) return
    setBusy(true)
    try {
      // after the move `inDrafts` changes, and the dialog then shows what can be published
      await ops.moveTo(folder ?? (await ops.newFolder(name.trim())).id)
    } catch (error) {
      console.error('editor: the file stays in Drafts', error)
      showToast({ kind: 'error', message: t("The file couldn't be moved") })
    }
    // Reached after success and failure alike, because the catch block doesn't rethrow.
    setBusy(false)
  }
  // Outside an organisation, no folder and the name "Libraries" enable the button, while a name of
  // spaces doesn't. In an organisation a selected folder is required, so `newFolder` is never
  // reached there.
  const footer = (
    <>
      <Button onClick={onClose}>{t('Cancel')}</Button>
      <Button
        variant="primary"
        loading={busy}
        disabled={!folders || !(folder || (!isOrgs && name.trim()))}
        onClick={() => void move()}
      >
        {folder || isOrgs ? t('Move file') : t('Create folder and move')}
      </Button>
    </>
  )
  return (
    <Dialog open title={t('Publish as library')} onClose={onClose} footer={footer}>
      <p>{t('Move this file to a folder to publish it')}</p>
      {folders && (
        <div className="publish-folder">
          {folders.length > 0 && (
            <Select
              label={t('Folder')}
              value={folder ?? ''}
              options={isOrgs ? folders : [...folders, '-', { value: '', label: t('New folder') }]}
              onChange={(next) => setFolder(next || null)}
            />
          )}
          {isOrgs
            ? !folder && t('None of your teams has a folder for it. Create one in Home first.')
            : !folder && <TextInput label={t('Name of the folder')} value={name} onChange={setName} />}
        </div>
      )}
    </Dialog>
  )
}
