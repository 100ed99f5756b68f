/*
 * Shows a team's shared fonts by family and runs the upload in two steps. Picking files yields
 * candidates, conflicts and failures; while such a result is held, the upload dialog takes the
 * place of the list. Confirming there sends the candidates' tokens with a choice for conflicting
 * families, then reloads the list and returns to it. Picking, uploading and removing share one
 * busy marker, so they can't overlap, and their errors end up as toasts.
 */
import { useEffect, useState } from 'react'
import type { OrgTeam } from '../../../../shared/cloud/orgs/records.ts'
import type { FontScope, SharedFontFace } from '../../../../shared/fonts/face.ts'
import { tp } from '../../../../shared/i18n/index.ts'
import {
  groupByFamily,
  type PickedFonts,
  type SharedFonts,
  uploadErrorMessage,
  uploadResultMessage,
} from '../../../admin/fonts.ts'
import {
  Button,
  Checkbox,
  Dialog,
  EmptyState,
  IconButton,
  Select,
  Spinner,
  type ToastOptions,
  useT,
} from '../../../design/index.ts'
import { orgErrorMessage } from '../errors.ts'

const styleCountText = (n: number) => tp(n, '{n} style', '{n} styles')

interface TeamFontsProps {
  fonts: SharedFonts
  orgId: string
  team: Pick<OrgTeam, 'id' | 'name'>
  /** Whether the user may upload and remove fonts. */
  canManage: boolean
  toast: (options: ToastOptions) => void
  onClose: () => void
}

/** Lists the fonts that a team shares, and lets the user upload and remove fonts. */
export function TeamFontsDialog({ fonts, orgId, team, canManage, toast, onClose }: TeamFontsProps) {
  const t = useT()
  // This object is new on every render. The effect below therefore builds its own from the ids;
  // with `scope` as a dependency it would load the list again after every render.
  const scope: FontScope = { type: 'team', orgId, teamId: team.id }
  // Null means that no list has arrived yet, while an empty array means that the team has no
  // fonts. The dialog shows a spinner or the load error for the first and a note for the second.
  const [faces, setFaces] = useState<readonly SharedFontFace[] | null>(null)
  const [error, setError] = useState<string | null>(null)
  const [picked, setPicked] = useState<PickedFonts | null>(null)
  // Names the running action: 'pick', 'upload' or the family that is being removed. Null means
  // idle.
  const [busy, setBusy] = useState<string | null>(null)
  useEffect(() => {
    // Cleared on unmount and when the team changes, so that a late answer can't put another team's
    // fonts into the list.
    let isShown = true
    fonts.sharedList({ scope: { type: 'team', orgId, teamId: team.id } }).then(
      (answer) => isShown && setFaces(answer.faces),
      (reason) => isShown && setError(orgErrorMessage(reason)),
    )
    return () => {
      isShown = false
    }
  }, [fonts, orgId, team.id])

  /**
   * Runs an action, unless another action is running. `what` identifies the button that shows a spinner during the
   * action.
   */
  const runAction = async (what: string, run: () => Promise<void>) => {
    if (busy !== null) return
    setBusy(what)
    try {
      await run()
    } catch (reason) {
      toast({ kind: 'error', message: orgErrorMessage(reason) })
    }
    // Reached after a failure too, because the error was caught above; otherwise the buttons would
    // stay blocked.
    setBusy(null)
  }
  const pick = () =>
    runAction('pick', async () => {
      const answer = await fonts.sharedPick({ scope })
      if ('cancelled' in answer) return
      // One usable font is enough to go on. If 3 files were picked and 1 failed, the upload dialog
      // opens with the candidates and lists the failure; a toast appears only if there are no
      // candidates at all.
      if (answer.candidates.length > 0) return setPicked(answer)
      const message = answer.failed.length > 0 ? uploadErrorMessage(answer.failed) : t('No fonts to upload')
      toast({ kind: 'error', message })
    })
  const upload = (choices: FontChoices) =>
    runAction('upload', async () => {
      const tokens = picked?.candidates.map(({ token }) => token) ?? []
      // The licence flag can be a constant because the upload button stays disabled until the user
      // ticks the rights checkbox.
      const answer = await fonts.sharedUpload({ scope, tokens, choices, licenceConfirmed: true })
      // The list is fetched again before `picked` is cleared. If either request throws, `picked`
      // stays set, so the upload dialog remains open with the user's choices.
      setFaces((await fonts.sharedList({ scope })).faces)
      setPicked(null)
      toast(uploadResultMessage(answer))
    })
  const remove = (family: string) =>
    runAction(family, async () => {
      // The answer to a removal carries the list of faces itself, so no second request is needed
      // here, unlike after an upload.
      setFaces((await fonts.sharedRemove({ scope, family })).faces)
      toast({ message: t('Removed {name}', { name: family }) })
    })

  // This return must stay below the hooks, which have to run in the same order on every render.
  // The component stays mounted meanwhile, so cancelling shows the list again without loading it.
  if (picked)
    return (
      <UploadFontsDialog
        picked={picked}
        busy={busy === 'upload'}
        onUpload={(choices) => void upload(choices)}
        onClose={() => setPicked(null)}
      />
    )
  // A missing list counts as empty here; the markup below checks `faces` itself to tell the two
  // apart. It looks at `error` only while there is no list, so a list that arrives later wins over
  // an earlier load error.
  const families = groupByFamily(faces ?? []).sort((a, b) => a.name.localeCompare(b.name))
  return (
    <Dialog
      open
      size="medium"
      title={t('Fonts')}
      onClose={onClose}
      footer={
        canManage && (
          <Button size="large" variant="primary" loading={busy === 'pick'} onClick={() => void pick()}>
            {t('Upload fonts')}
          </Button>
        )
      }
    >
      {families.length > 0 ? (
        <ul className="org-fonts" aria-label={t('{name} fonts', { name: team.name })}>
          {families.map(({ name, faces }) => (
            <li key={name}>
              <span className="org-font">
                <strong>{name}</strong>
                <small>{styleCountText(faces.length)}</small>
              </span>
              {canManage && (
                <IconButton
                  icon="24.trash.outline"
                  label={t('Remove {name}', { name })}
                  disabled={busy !== null}
                  onClick={() => void remove(name)}
                />
              )}
            </li>
          ))}
        </ul>
      ) : faces ? (
        <p className="org-note">
          {t(
            'No fonts have been uploaded to {name} yet. Fonts uploaded here show up in the font picker for the team’s files.',
            { name: team.name },
          )}
        </p>
      ) : error ? (
        <EmptyState icon="24.text" title={t('Couldn’t load the team’s fonts')} body={error} />
      ) : (
        <div className="org-fonts-waiting">
          <Spinner size={24} />
        </div>
      )}
    </Dialog>
  )
}

/**
 * Maps the name of a conflicting family to what should happen to it. Families without a conflict
 * have no entry.
 */
type FontChoices = Record<string, 'skip' | 'replace'>

interface UploadFontsProps {
  picked: PickedFonts
  busy: boolean
  onUpload: (choices: FontChoices) => void
  onClose: () => void
}

/**
 * Asks for confirmation before the picked fonts are uploaded. It only collects choices and
 * consent; the parent does the upload and decides when the dialog goes away. A family and style
 * that occurs in several faces of one file is listed once.
 */
function UploadFontsDialog({ picked, busy: isUploading, onUpload, onClose }: UploadFontsProps) {
  const t = useT()
  const { candidates, conflicts, failed } = picked
  const [hasRights, setRights] = useState(false)
  // Starts with 'skip' for each conflict, so nothing is replaced unless the user asks for it. With
  // conflicts for Inter and Lora, choosing Replace for Inter gives { Inter: 'replace', Lora:
  // 'skip' }.
  const [choices, setChoices] = useState<FontChoices>(() =>
    Object.fromEntries(conflicts.map(({ family }) => [family, 'skip'])),
  )
  return (
    <Dialog
      open
      size="medium"
      title={t('Upload fonts')}
      onClose={onClose}
      footer={
        <>
          <Button size="large" onClick={onClose}>
            {t('Cancel')}
          </Button>
          <Button
            size="large"
            variant="primary"
            disabled={!hasRights}
            loading={isUploading}
            onClick={() => onUpload(choices)}
          >
            {t('Upload')}
          </Button>
        </>
      }
    >
      <div className="org-form">
        <ul className="org-fonts" aria-label={t('Fonts to upload')}>
          {candidates.map(({ token, fileName, faces }) => (
            <li key={token}>
              <span className="org-font">
                <strong>{fileName}</strong>
                <small>
                  {[...new Set(faces.map(({ family, style }) => `${family} ${style}`))].join(', ')}
                </small>
              </span>
            </li>
          ))}
        </ul>
        {conflicts.map(({ family, existing }) => (
          <div key={family} className="org-setting">
            <span>
              {t('{name} is already uploaded ({styles})', { name: family, styles: styleCountText(existing) })}
            </span>
            <Select
              label={t('{name}: Skip or Replace', { name: family })}
              size="large"
              width={120}
              value={choices[family] ?? 'skip'}
              options={[
                { value: 'skip', label: t('Skip') },
                { value: 'replace', label: t('Replace') },
              ]}
              onChange={(choice) => setChoices({ ...choices, [family]: choice })}
            />
          </div>
        ))}
        {failed.map(({ fileName, reason }) => (
          <p key={fileName} className="org-error">
            {fileName}: {reason}
          </p>
        ))}
        <Checkbox
          label={t('I have the necessary rights and licenses to use the font(s)')}
          checked={hasRights}
          onChange={setRights}
        />
      </div>
    </Dialog>
  )
}
