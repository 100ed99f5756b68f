/*
 * Loads the file's cloud record on opening and draws one of three states from `info`: a spinner
 * while it is null, a hint when it is 'unshared', and otherwise the invitation field, the list of
 * members and the choice of audience. Members are read only once a record was found, and again
 * after a round of invitations. Choosing an audience saves the link settings first and then
 * patches the local record, so the select follows `info` without another read. Failures to invite,
 * save or copy are reported in a toast, whereas a failed read of the members is silent.
 */
import { type KeyboardEvent, useEffect, useState } from 'react'
import { isEmail, splitEmailList } from '../../shared/cloud/emails.ts'
import type { FileInfo } from '../../shared/cloud/records.ts'
import { addIntentToLink } from '../../shared/shared-link.ts'
import type { PrototypeMember } from '../../shared/store/index.ts'
import { getStoreClient } from '../../store/page/index.ts'
import { Button, Dialog, Select, Spinner, showToast, TextInput, useT } from '../design/index.ts'
import { errorMessageOf } from '../load-and-run.ts'
import { sentInvitationsText } from '../sharing/invitation-texts.ts'
import { AUDIENCES, type Audience, audienceSettings, prototypeAudiencesOf } from './sharing.ts'

interface Props {
  fileKey: string
  /** Id of the screen that the copied link opens. */
  nodeId: string | null
  onClose: () => void
}

const COPIED_MS = 1500

/** Lets the user invite people to a prototype, choose who else can open it, and copy its link. */
export function SharePrototypeDialog({ fileKey, nodeId, onClose }: Props) {
  const t = useT()
  const { multiplayer, devMode } = getStoreClient()
  const [info, setInfo] = useState<FileInfo | 'unshared' | null>(null)
  const [members, setMembers] = useState<readonly PrototypeMember[]>([])
  const [typed, setTyped] = useState('')
  const [busy, setBusy] = useState(false)
  const [copied, setCopied] = useState(false)
  // A failed read keeps the earlier list. Because the rejection is swallowed here, `invite` can
  // await this and still reach the line that clears `busy`.
  const readMembers = () => devMode.prototypeMembers(fileKey).then(setMembers, () => {})
  useEffect(() => {
    // Set by the cleanup, so that a reply for an earlier `fileKey`, or one that comes after the
    // dialog was closed, doesn't overwrite `info`.
    let gone = false
    multiplayer
      .fileInfo(fileKey)
      .catch(() => null)
      .then((found) => {
        if (gone) return
        // The `catch` above turned a failed request into null, so a failure and a missing record
        // both end in the 'unshared' hint.
        setInfo(found ?? 'unshared')
        if (found) void readMembers()
      })
    return () => {
      gone = true
    }
  }, [fileKey])
  // Puts the button's label back after `COPIED_MS`. Copying again while `copied` is still true
  // doesn't change the state, so the running timer isn't extended.
  useEffect(() => {
    if (!copied) return
    const timer = setTimeout(() => setCopied(false), COPIED_MS)
    return () => clearTimeout(timer)
  }, [copied])

  const written = splitEmailList(typed)
  const emails = written.filter(isEmail)
  const invite = async () => {
    // The Enter key calls this function directly and bypasses the button's disabled and loading
    // states, so both conditions are checked again here.
    if (!emails.length || busy) return
    setBusy(true)
    // Addresses are invited one after another and dropped from the front, so `left` is the part
    // not yet done. If the second of a, b and c fails, the loop stops and `left` holds b and c. No
    // success message appears then, although a was invited.
    let left = emails
    const untold: string[] = []
    try {
      for (const email of emails) {
        const { noLetter } = await devMode.invitePrototype(fileKey, email)
        if (noLetter) untold.push(email)
        left = left.slice(1)
      }
      showToast({ message: sentInvitationsText(emails, untold) })
    } catch (error) {
      showToast({ kind: 'error', message: t('Couldn’t invite: {error}', { error: errorMessageOf(error) }) })
    }
    // addresses that couldn't be invited stay in the text field
    setTyped([...left, ...written.filter((part) => !isEmail(part))].join(', '))
    // Runs after a failure too, because the addresses before the failing one may already have been
    // added.
    await readMembers()
    setBusy(false)
  }
  const choose = async (audience: Audience, shared: FileInfo) => {
    try {
      // The local record changes only after this call succeeds. If it throws, `info` is untouched
      // and the select keeps showing the previous audience.
      await multiplayer.updateLink(fileKey, audienceSettings(audience, isInOrganisation(shared)))
      setInfo({ ...shared, ...audienceSettings(audience, isInOrganisation(shared)) })
    } catch (error) {
      showToast({ kind: 'error', message: errorMessageOf(error) })
    }
  }
  const copy = async (shared: FileInfo) => {
    try {
      // Without a `nodeId` the spread adds nothing, and the link carries only the mode.
      const link = addIntentToLink(shared.link, { mode: 'proto', ...(nodeId && { nodeId }) })
      await navigator.clipboard.writeText(link)
      setCopied(true)
    } catch (error) {
      showToast({
        kind: 'error',
        message: t('Couldn’t copy the link: {error}', { error: errorMessageOf(error) }),
      })
    }
  }
  const shared = info === 'unshared' ? null : info
  // The fallback only keeps the values below defined while there is no record, since the select
  // isn't drawn then.
  const { own, byFile } = shared ? prototypeAudiencesOf(shared) : { own: 'invited' as const, byFile: null }
  const labels: Record<Audience, string> = {
    invited: t('Only people invited'),
    org: t('Everyone in the organization'),
    anyone: t('Anyone with the link'),
  }
  // The saved choice is kept even if the other conditions would drop it, so the select has an
  // option for its value. 'org' needs a file that belongs to an organization. 'anyone' disappears
  // only when the policy says `publicLinks` is false, so a missing policy allows it.
  const offered = AUDIENCES.filter(
    (each) =>
      each === own ||
      each === 'invited' ||
      (each === 'org' ? shared && isInOrganisation(shared) : shared?.policy?.publicLinks !== false),
  )
  return (
    <Dialog
      open
      size="small"
      title={t('Share prototype')}
      onClose={onClose}
      footer={
        shared && (
          <Button icon="24.link" onClick={() => void copy(shared)}>
            {copied ? t('Copied') : t('Copy link')}
          </Button>
        )
      }
    >
      {!info && <Spinner />}
      {info === 'unshared' && (
        <p>{t('Share this file from the editor first. Then people can open its prototype.')}</p>
      )}
      {shared && (
        <div className="present-share">
          <div
            className="present-invite"
            onKeyDown={(event: KeyboardEvent) => {
              if (event.key !== 'Enter') return
              // Keeps the key press from reaching handlers further up, which could otherwise act
              // on the same Enter.
              event.stopPropagation()
              void invite()
            }}
          >
            <TextInput
              autoFocus
              label={t('Invite by email')}
              placeholder={t('Invite by email')}
              value={typed}
              onChange={setTyped}
            />
            <Button variant="primary" disabled={!emails.length} loading={busy} onClick={() => void invite()}>
              {t('Invite')}
            </Button>
          </div>
          {members.length > 0 && (
            <ul>
              {members.map(({ email, name }) => (
                <li key={email}>
                  {name || email}
                  {name && <span>{email}</span>}
                </li>
              ))}
            </ul>
          )}
          <Select<Audience>
            variant="outlined"
            label={t('Who can open the prototype')}
            value={own}
            // If the file's own link lets in more people than the chosen option, the field shows those people instead.
            // The chosen option stays saved, and applies again when the file's link is closed.
            options={offered.map((value) => ({
              value,
              label: labels[value],
              ...(byFile && { valueLabel: labels[byFile] }),
            }))}
            onChange={(audience) => void choose(audience, shared)}
          />
          {byFile && (
            <p className="present-share-note">
              {t('The file’s own link lets these people in. Its share dialog can change that.')}
            </p>
          )}
        </div>
      )}
    </Dialog>
  )
}

const isInOrganisation = ({ org }: FileInfo) => org !== undefined
