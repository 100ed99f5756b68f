/*
 * Shows the links attached to a layer, together with those of an instance's main component, and
 * lets users with permission add, edit and delete the layer's own. A hook loads both lists and
 * loads them again when resources change or the user retries. After a successful change, the local
 * list is updated with the returned record, without waiting for another load. The fields for new
 * and edited links only validate text and report it upwards, while the requests and most error
 * messages are handled in one place.
 */
import { useEffect, useState } from 'react'
import type { ComponentInfo } from '../../../../../../engine/index.ts'
import {
  linkNameFromUrl,
  linkSiteOf,
  parseHttpLink,
  SITE_ABBREVIATIONS,
  validateLinkEdit,
  validateNewLink,
} from '../../../../../shared/dev/panel/links.ts'
import type { DevResourceRecord } from '../../../../../shared/dev/resource.ts'
import { errorMessageForUsers } from '../../../../../shared/store/index.ts'
import {
  Button,
  type ExitReason,
  Icon,
  IconButton,
  MenuButton,
  PanelSection,
  showToast,
  TextInput,
  tooltipProps,
  useT,
} from '../../../../design/index.ts'
import { useEditor, useUi } from '../../../controller/hooks.ts'
import { codeConnectTargetOf } from '../../../inspect/code-connect.ts'
import { followLink } from '../../../links/follow-link.ts'
import { editorBridge } from '../../../route/spare-page.ts'
import type { DevModeAccess } from '../../../source/document-source.ts'
import { canEditDevResources } from '../state.ts'

interface Links {
  own: readonly DevResourceRecord[]
  /** Links of the instance's main component. */
  inherited: readonly DevResourceRecord[]
}
const NO_LINKS: Links = { own: [], inherited: [] }

const showFailure = (error: unknown) =>
  showToast({ kind: 'error', message: errorMessageForUsers(error as Error) ?? String(error) })

/**
 * Finds a name for a new link. The name is derived from the URL if there is no bridge, if the
 * request fails, or if the title is empty, which is why this uses `||` and not `??`.
 */
const loadLinkTitle = async (url: string) => {
  const found = await editorBridge()
    ?.linkTitle(url)
    .catch(() => null)
  return found?.title || linkNameFromUrl(url)
}

interface LinksProps {
  id: string
  info: ComponentInfo | null
  adding: boolean
  onAdding: (adding: boolean) => void
}

/** Links from a layer to code, tickets and other resources. */
export function LinksSection(props: LinksProps) {
  // The check is in a component of its own so that the hooks in `DevResourceLinks` can rely on
  // having an access object.
  const { devMode } = useEditor().source
  return devMode ? <DevResourceLinks {...props} access={devMode} /> : null
}

/** Loads a layer's links. If that fails, `failed` contains the error, and calling `again` repeats the request. */
function useDevResourceLinks(access: DevModeAccess, layerId: string, info: ComponentInfo | null) {
  const { engine, source } = useEditor()
  const [links, setLinks] = useState<Links | null>(null)
  const [failed, setFailed] = useState<{ code?: string } | null>(null)
  // The number itself has no meaning. It's a dependency of the loading effect, so raising it
  // repeats the request for the same layer.
  const [round, setRound] = useState(0)
  const again = () => setRound((now) => now + 1)
  // What `onChange` returns becomes the cleanup of this effect, so it has to be a function that
  // ends the subscription. Using `again` from an earlier render is fine, because it updates the
  // counter with a function.
  useEffect(() => access.onChange((what) => what === 'resources' && again()), [access])
  const key = source.fileKey ?? null
  const isInstance = info?.kind === 'INSTANCE' || info?.kind === 'NESTED_INSTANCE'
  // Only instances inherit links. For other layers `main` is null, and no second request is made.
  const main = isInstance ? codeConnectTargetOf(engine, layerId, info, key) : null
  const mainId = main?.nodeIds[0]
  // `main` is determined again on every render, so the dependencies are the two strings taken from
  // it. A new object with the same contents then doesn't cause another request.
  useEffect(() => {
    let current = true
    // Failing to load inherited links counts as having none, so only a failure with the layer's
    // own links reaches `failed`. Without a file key, the own links aren't requested and the list
    // is empty.
    const read = async () => ({
      own: key ? await access.links(key, [layerId]) : [],
      inherited: main && mainId ? await access.links(main.fileKey, [mainId]).catch(() => []) : [],
    })
    read().then(
      (found) => {
        // The layer has changed, a newer request has started or the section is gone, so this
        // answer is outdated.
        if (!current) return
        setLinks(found)
        // Removes the error message after a successful retry. A failed request, on the other hand,
        // leaves the links that were loaded before in the state.
        setFailed(null)
      },
      (error) => current && setFailed(error),
    )
    return () => {
      current = false
    }
  }, [access, key, layerId, main?.fileKey, mainId, round])
  return {
    links: links ?? NO_LINKS,
    failed,
    again,
    // Replaces only the layer's own links, and keeps the inherited ones.
    setOwn: (own: Links['own']) => setLinks({ ...(links ?? NO_LINKS), own }),
  }
}

function DevResourceLinks({ id, info, adding, onAdding, access }: LinksProps & { access: DevModeAccess }) {
  const t = useT()
  const ed = useEditor()
  const mayKeep = useUi(() => canEditDevResources(ed))
  const { links, failed, again, setOwn } = useDevResourceLinks(access, id, info)
  // The ID of the link whose row is replaced by the editor. Since there is only one ID, two links
  // can't be edited at the same time.
  const [editing, setEditing] = useState<string | null>(null)
  const { own, inherited } = links
  // This file doesn't support links, so hide the section.
  if (failed?.code === 'unavailable') return null
  // After a failed request the list may be empty or outdated, so nothing can be changed until
  // loading works again.
  const edits = mayKeep && !failed
  const empty = own.length + inherited.length === 0 && !adding
  // While the links are loading, both lists are empty. Users who can't edit therefore don't see
  // the section until a link is found or the request fails.
  if (empty && !edits && !failed) return null

  // The title is looked up first, because the link is saved together with its name. The field is
  // closed only after saving has worked. A failure shows a message and returns false, so the field
  // can keep its text.
  const add = async (url: string) => {
    try {
      const added = await access.addLink(id, { name: await loadLinkTitle(url), url })
      // Removes a record with the same ID first. Otherwise a link that is already in the list
      // would appear twice, with the same React key.
      setOwn([...own.filter((each) => each.id !== added.id), added])
      onAdding(false)
      return true
    } catch (error) {
      showFailure(error)
      return false
    }
  }
  const remove = (link: DevResourceRecord) =>
    access.removeLink(link.id).then(() => setOwn(own.filter((each) => each !== link)), showFailure)
  // Without a patch, nothing is sent and the editor just closes. If the request fails,
  // `setEditing` isn't reached, so the editor stays open with the user's text.
  const change = async (link: DevResourceRecord, patch: { name?: string; url?: string } | null) => {
    try {
      const edited = patch && (await access.editLink(link.id, patch))
      if (edited) setOwn(own.map((each) => (each === link ? edited : each)))
      setEditing(null)
    } catch (error) {
      showFailure(error)
    }
  }
  const open = ({ url }: DevResourceRecord) => {
    // The link was stored by another user, so check its URL before opening it.
    const safe = parseHttpLink(url)
    if (safe) followLink(ed, { kind: 'url', url: safe })
  }
  return (
    <PanelSection
      title={t('Dev resources')}
      empty={empty && !failed}
      actions={
        edits && (
          <IconButton
            icon="24.plus.small"
            label={t('Add a dev resource link')}
            onClick={() => onAdding(true)}
          />
        )
      }
    >
      {failed && (
        <div className="dev-failed" role="alert">
          <p>{t("The links couldn't be loaded.")}</p>
          <Button onClick={again}>{t('Retry')}</Button>
        </div>
      )}
      {own.map((link) =>
        editing === link.id ? (
          <LinkEditor key={link.id} link={link} onDone={(patch) => void change(link, patch)} />
        ) : (
          <LinkRow key={link.id} link={link} onOpen={() => open(link)}>
            {edits && (
              <MenuButton
                label={t('More options')}
                align="end"
                entries={[
                  { id: 'edit', label: t('Edit') },
                  { id: 'delete', label: t('Delete link') },
                ]}
                onSelect={(choice) => (choice === 'edit' ? setEditing(link.id) : void remove(link))}
              >
                <Icon name="16.more" />
              </MenuButton>
            )}
          </LinkRow>
        ),
      )}
      {inherited.map((link) => (
        <LinkRow key={link.id} link={link} onOpen={() => open(link)}>
          <small>{t('Main component')}</small>
        </LinkRow>
      ))}
      {adding && <NewLinkField own={own} onAdd={add} onClose={() => onAdding(false)} />}
    </PanelSection>
  )
}

interface RowProps {
  link: DevResourceRecord
  onOpen: () => void
  children: React.ReactNode
}

function LinkRow({ link: { name, url }, onOpen, children }: RowProps) {
  const site = linkSiteOf(url)
  const glyph = SITE_ABBREVIATIONS[site]
  return (
    <div className="dev-link">
      <button type="button" onClick={onOpen} {...tooltipProps(url)}>
        {glyph ? <abbr aria-hidden>{glyph}</abbr> : <Icon name={site === 'vuzir' ? '24.vuzir' : '24.link'} />}
        <span>{name || url}</span>
      </button>
      {children}
    </div>
  )
}

interface NewLinkProps {
  own: readonly DevResourceRecord[]
  /** Resolves to false if the link couldn't be saved. */
  onAdd: (url: string) => Promise<boolean>
  onClose: () => void
}

/** The field for a new link. If the text isn't a valid link or can't be saved, it stays in the field. */
function NewLinkField({ own, onAdd, onClose }: NewLinkProps) {
  const t = useT()
  const [text, setText] = useState('')
  const [refused, setRefused] = useState('')
  // The last text that was refused or couldn't be saved, and the number of such attempts. The
  // number is the key of the input, so going from 0 to 1 creates the input again and `autoFocus`
  // brings the focus back to it.
  const [tried, setTried] = useState({ text: '', times: 0 })
  // Escape closes the field whatever it contains. Enter also checks a text that has failed before,
  // so the user can try again after a failed request. A field with only spaces is closed without
  // an error.
  const leave = async (how: ExitReason) => {
    if (how === 'escape') return onClose()
    // If the user leaves the field with a text that was already refused, don't check it again.
    if (how !== 'enter' && text === tried.text) return
    if (!text.trim()) return onClose()
    const found = validateNewLink(text, own)
    setRefused('url' in found ? '' : found.refused)
    // A refused link isn't sent, because `||` stops before `onAdd`. After a successful save
    // nothing is left to do here, since the parent removes the field.
    if (!('url' in found) || !(await onAdd(found.url))) setTried(({ times }) => ({ text, times: times + 1 }))
  }
  return (
    <div className="dev-new-link">
      <TextInput
        key={tried.times}
        autoFocus
        label={t('Dev resource link')}
        placeholder={t('Paste a link')}
        value={text}
        invalid={refused !== ''}
        onChange={setText}
        onExit={(how) => void leave(how)}
      />
      {refused && <p role="alert">{t(refused)}</p>}
    </div>
  )
}

interface EditedProps {
  link: DevResourceRecord
  /**
   * Null closes the editor without saving.
   */
  onDone: (patch: { name?: string; url?: string } | null) => void
}

function LinkEditor({ link, onDone }: EditedProps) {
  const t = useT()
  const [name, setName] = useState(link.name)
  const [url, setUrl] = useState(link.url)
  const save = () => {
    // The result contains either a reason for refusing, which is shown while the editor stays
    // open, or the patch to save.
    const edited = validateLinkEdit(link, { name, link: url })
    if ('refused' in edited) showToast({ kind: 'error', message: t(edited.refused) })
    else onDone(edited.patch)
  }
  return (
    <div
      className="dev-new-link"
      onKeyDownCapture={(event) => {
        // Enter and Escape apply to both fields together, so they are caught in the capture phase,
        // before the focused input gets them. Other keys pass through, so typing works as usual.
        if (event.key !== 'Enter' && event.key !== 'Escape') return
        event.preventDefault()
        // Keeps the key from the input's own handler and from React handlers further up, which
        // could otherwise react to it a second time.
        event.stopPropagation()
        if (event.key === 'Enter') save()
        else onDone(null)
      }}
    >
      <TextInput autoFocus label={t('Name')} value={name} onChange={setName} />
      <TextInput label={t('Link')} value={url} onChange={setUrl} />
    </div>
  )
}
